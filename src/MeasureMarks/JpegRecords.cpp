// Those functions of the record codec that need the JPEG coder.
#include "MeasureMarks/RvoJpegIO.h"
#include "Platform/Class.h"
#include "Utilities/Files/RvoHuffmanCode.x.h"

zResult RvoHuffmanCode_WriteJpg(RvoHuffmanCode* codec, zImage* image, zStream* stream) {
    CHECK(codec, stream);
    Owned<RvoJpegIO> coder;
    TRY(RvoJpegIO_Construct(coder.out(), nullptr));
    TRY(RvoJpegIO_SetImageQuality(coder, 100));
    z32s size = 0;
    const Items<z8u> bytes = itemsOf<z8u>(RvoJpegIO_WriteBuffer(coder, &size, image));
    if (size < 1 || bytes.count < size) return 1; // an image that can't be coded has no record
    TRY(RvoHuffmanCode_SetIdent(codec, jpegImageRecord));
    TRY(RvoHuffmanCode_SetCount(codec, size));
    return RvoHuffmanCode_WriteDirect(codec, stream, bytes.data);
}

zResult RvoHuffmanCode_ReadImage(RvoHuffmanCode* codec, zImage* image, zStream* stream) {
    zFile* file = static_cast<zFile*>(stream);
    CHECK(codec, image, file);
    Owned<zArray1> jpeg;
    TRY(readImageRecord(codec, image, file, jpeg));
    if (!jpeg) return 1;
    Owned<RvoJpegIO> coder;
    TRY(RvoJpegIO_Construct(coder.out(), nullptr));
    return RvoJpegIO_ReadBuffer(coder, jpeg, image);
}
