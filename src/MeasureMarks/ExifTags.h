// The tags that are read from TIFF and Exif data, in the order in which they are shown.
#pragma once

#include "Platform/zBase.h"

enum class ExifKind { LineFeed, Letter, Text, Whole16, Whole32, Real, Gain, ExposureTime, Aperture };

struct ExifTag {
    z16u number;
    ExifKind kind;
    z32u types;       // a bit for each type that the values may have
    z32s least, most; // number of values in the file
    z32s first;       // of these, the first one that is kept
    z32s capacity;    // values or characters that are kept
    const char* label;
};

namespace ExifTable {

enum Type : z32u {
    Byte = 1,
    Ascii = 2,
    Short = 3,
    Long = 4,
    Rational = 5,
    Undefined = 7,
    SignedRational = 10
};

constexpr z32u anyType = ~0u, byteType = 1 << Byte, shortType = 1 << Short,
               shortOrLong = 1 << Short | 1 << Long;
constexpr z32u unsignedRational = 1 << Rational, rational = 1 << Rational | 1 << SignedRational;
constexpr z32u characters = 1 << Ascii | 1 << Byte | 1 << Undefined;
constexpr z32s many = 0x7FFFFFFF;

constexpr ExifTag lineFeed() { return {0, ExifKind::LineFeed, 0, 0, 0, 0, 0, "\n"}; }
constexpr ExifTag text(z16u number, z32s capacity, const char* label) {
    return {number, ExifKind::Text, characters, 1, many, 0, capacity, label};
}
constexpr ExifTag whole16(z16u number, z32u types, const char* label) {
    return {number, ExifKind::Whole16, types, 1, many, 0, 1, label};
}
constexpr ExifTag whole32(z16u number, z32u types, const char* label) {
    return {number, ExifKind::Whole32, types, 1, many, 0, 1, label};
}
constexpr ExifTag real(z16u number, const char* label) {
    return {number, ExifKind::Real, rational, 1, many, 0, 1, label};
}
// Several values: all of them, `least` to `most`, or as many as there is room for.
constexpr ExifTag wholes(z16u number, z32s least, z32s most, z32u types, const char* label) {
    return {number, ExifKind::Whole16, types, least, most, 0, most == many ? 1024 : most, label};
}
constexpr ExifTag reals(z16u number, z32s capacity, const char* label) {
    return {number, ExifKind::Real, rational, 1, many, 0, capacity, label};
}
constexpr ExifTag exactReals(z16u number, z32s count, const char* label) {
    return {number, ExifKind::Real, unsignedRational, count, count, 0, count, label};
}
constexpr ExifTag lens(z16u number, z32s which, const char* label) {
    return {number, ExifKind::Real, unsignedRational, 4, 4, which, 1, label};
}
// Shown in the line of the next tag.
constexpr ExifTag letter(z16u number) { return {number, ExifKind::Letter, 1 << Ascii, 2, 2, 0, 2, ""}; }
constexpr ExifTag special(z16u number, ExifKind kind, z32u types, const char* label) {
    return {number, kind, types, 1, many, 0, 1, label};
}

constexpr ExifTag tags[] = {
    whole32(256, shortOrLong, "ImageWidth:             "),
    whole32(257, shortOrLong, "ImageLength:            "),
    whole16(258, anyType, "BitsPerSample:          "),
    whole32(259, anyType, "Compression:            "),
    whole16(262, anyType, "PhotometricInterpretation:"),
    text(270, 1024, "ImageDescription:       "),
    text(271, 1024, "Make:                   "),
    text(272, 1024, "Model:                  "),
    whole16(274, shortOrLong, "Orientation:            "),
    whole16(277, shortOrLong, "SamplesPerPixel:        "),
    real(282, "XResolution:            "),
    real(283, "YResolution:            "),
    whole16(284, anyType, "PlanarConfiguration:    "),
    whole16(296, shortOrLong, "ResolutionUnit:         "),
    text(305, 1024, "Software:               "),
    text(306, 21, "DateTime:               "),
    text(315, 1024, "Artist:                 "),
    whole32(278, shortOrLong, "RowsPerStrip:           "),
    whole32(279, shortOrLong, "StripByteCounts:        "),
    whole32(273, shortOrLong, "StripOffsets:           "),
    reals(318, 2, "WhitePoint:             "),
    reals(319, 6, "PrimaryChromaticities:  "),
    whole32(513, anyType, "JPEGInterchangeFormat:  "),
    whole32(514, anyType, "JPEGInterchangeFormatLength:"),
    reals(529, 3, "YCbCrCoefficients       "),
    wholes(530, 2, 2, anyType, "YCbCrSubSampling:       "),
    whole16(531, shortOrLong, "YCbCrPositioning:       "),
    reals(532, 6, "ReferenceBlackWhite:    "),
    lineFeed(),
    text(33432, 1024, "Copyright:              "),
    real(33434, "ExposureTime:           "),
    real(33437, "FNumber:                "),
    whole16(34850, shortOrLong, "ExposureProgram:        "),
    text(34852, 1024, "SpectralSensitivity:    "),
    wholes(34855, 1, many, anyType, "ISOSpeedRatings:        "),
    text(34856, 1024, "OECF:                   "),
    text(36867, 21, "DateTimeOriginal:       "),
    text(36868, 21, "DateTimeDigitized:      "),
    real(37122, "CompressedBitsPerPixel: "),
    special(37377, ExifKind::ExposureTime, rational, "ShutterSpeedValue:      "),
    special(37378, ExifKind::Aperture, rational, "ApertureValue:          "),
    real(37379, "BrightnessValue:        "),
    real(37380, "ExposureBiasValue:      "),
    real(37381, "MaxApertureValue:       "),
    real(37382, "SubjectDistance:        "),
    whole16(37383, anyType, "MeteringMode:           "),
    whole16(37384, anyType, "LightSource:            "),
    whole16(37385, anyType, "Flash:                  "),
    real(37386, "FocalLength:            "),
    wholes(37396, 2, 4, shortType, "SubjectArea:            "),
    text(37500, 1024, "MakerNote:              "),
    text(37510, 2048, "UserComment:            "),
    text(37520, 1024, "SubSecTime:             "),
    text(37521, 1024, "SubSecTimeOriginal:     "),
    text(37522, 1024, "SubSecTimeDigitized:    "),
    whole16(40961, shortOrLong, "ColorSpace:             "),
    whole32(40962, shortOrLong, "PixelXDimension:        "),
    whole32(40963, shortOrLong, "PixelYDimension:        "),
    real(41483, "FlashEnergy:            "),
    text(41484, 1024, "SpatialFrequencyResponse:"),
    whole16(41495, shortOrLong, "SensingMethod:          "),
    real(41486, "FocalPlaneXResolution:  "),
    real(41487, "FocalPlaneYResolution:  "),
    whole16(41488, shortOrLong, "FocalPlaneResolutionUnit:"),
    wholes(41492, 2, 2, shortType, "SubjectLocation:        "),
    real(41493, "ExposureIndex:          "),
    text(41728, 1024, "FileSource:             "),
    text(41729, 1024, "SceneType:              "),
    text(41730, 1024, "CFAPattern:             "),
    whole16(41985, anyType, "CustomRendered:         "),
    whole16(41986, shortOrLong, "ExposureMode:           "),
    whole16(41987, shortOrLong, "WhiteBalance:           "),
    real(41988, "DigitalZoomRatio:       "),
    whole16(41989, shortOrLong, "FocalLengthIn35mmFilm:  "),
    whole16(41990, shortOrLong, "SceneCaptureType:       "),
    special(41991, ExifKind::Gain, anyType, "GainControl:            "),
    whole16(41992, anyType, "Contrast:               "),
    whole16(41993, anyType, "Saturation:             "),
    whole16(41994, anyType, "Sharpness:              "),
    text(41995, 1024, "DeviceSettingDescription:"),
    whole16(41996, anyType, "SubjectDistanceRange:"),
    text(42016, 34, "ImageUniqueID:          "),
    text(42033, 1024, "SerialNumber:           "),
    lens(42034, 0, "FocalLengthMin:         "),
    lens(42034, 1, "FocalLengthMax:         "),
    lens(42034, 2, "FStopMin:               "),
    lens(42034, 3, "FStopMax:               "),
    text(42035, 1024, "LensMake:               "),
    text(42036, 1024, "LensModel:              "),
    lineFeed(),
    letter(1),
    exactReals(2, 3, "GPS Lar:                "),
    letter(3),
    exactReals(4, 3, "GPS Lon:                "),
    wholes(5, 1, 1, byteType, "GPS AltitudeRef:        "),
    exactReals(6, 1, "GPS Altitude:           "),
    exactReals(7, 3, "GPS Time:               "),
    real(11, "GPS DOP:                "),
    text(29, 21, "GpsDate                 "),
    whole16(30, anyType, "GPSDifferential         "),
};

}
