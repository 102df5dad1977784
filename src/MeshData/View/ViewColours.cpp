#include "MeshData/View/RvoGeomBcdView.x.h"

#include <cmath>

namespace {

const z8u* barOf(const zArray2* colours) { return mapOf<z8u>(colours).data; }

// Changes each of the three bytes.
template <class Change> z32u eachByte(z32u colour, const Change& change) {
    return change(colour & 255) | change(colour >> 8 & 255) << 8 | change(colour >> 16 & 255) << 16;
}
z32u lit(z32u colour, z32s shade) {
    return eachByte(colour, [=](z32u byte) { return byte * z32u(shade + 255) >> 9; });
}
z32u mixed(z32u a, z32u b) { return (a >> 1 & 0x7F7F7F) + (b >> 1 & 0x7F7F7F); }

}

ViewColours::ViewColours(RvoGeomBcd* mesh, z32s style) : style_(style) {
    RvoPalette* palette = RvoGeomBcd_Palette(mesh);
    front_ = barOf(RvoPalette_RgbArray(palette, paletteFront));
    back_ = barOf(RvoPalette_RgbArray(palette, paletteBack));
    markedFront_ = barOf(RvoPalette_RgbMarkFront(palette));
    markedBack_ = barOf(RvoPalette_RgbMarkBack(palette));

    const z32s mode = mesh->ViewImageMode;
    const RvoGeomBcdJobRecord& range = mesh->JobRecords[0];
    const auto setValues = [&](z32s slot, z64f low, z64f high) {
        values_ = {barOf(RvoPalette_RgbArray(palette, slot)), low, 255 / (std::abs(high - low) + 0.0001)};
    };
    if (mode == RvoBcdImageMode_Depth || mode == RvoBcdImageMode_PointDepth)
        setValues(paletteDepth, range.viewMinimum.z, range.viewMaximum.z);
    else if (mode == RvoBcdImageMode_Values)
        setValues(paletteDifference, range.rangeMinimum, range.rangeMaximum);
    else if (mode == RvoBcdImageMode_Segments) {
        setValues(paletteLabels, 0, 0);
        values_.labels = 120;
    }
    allHaveValues_ = mode != RvoBcdImageMode_Values;
    isLit_ = mode == RvoBcdImageMode_Depth;
}

z32u ViewColours::tinted(z32s shade, bool isFront) const {
    const z32u s = z32u(shade), darker = s * 4 / 5;
    const auto colour = [](z32u first, z32u second, z32u third) { return first | second << 8 | third << 16; };
    if (style_ == Greenish) return isFront ? colour(s * 3 / 5, s, s) : colour(s, darker, darker);
    return isFront ? colour(s, s, s * 3 / 5) : colour(darker, darker, s);
}

z32u ViewColours::operator()(z32u flags, z32s value) const {
    const z32s shade = shadeOf(flags);
    const bool isFront = flags & RvoBcdFlag_Front, isMarked = flags & RvoBcdFlag_Marked;
    const bool hasValue =
        values_ && (allHaveValues_ || flags & RvoBcdFlag_HasDeviation) && !(values_.labels > 0 && value < 0);
    if (hasValue && (isFront || isLit_)) {
        const z32s index = values_.entryOf(value);
        const z32u colour = lit(entry(values_.bar, index), shade);
        return isMarked ? mixed(colour, entry(markedFront_, index)) : colour;
    }
    if (style_ == Greenish || style_ == Bluish) return tinted(shade, isFront);
    if (isMarked) return entry(isFront ? markedFront_ : markedBack_, shade);
    return entry(isFront ? front_ : back_, shade);
}

z32u ViewColours::ofPoint(z32s shade, bool isFront, z32s depth) const {
    return values_ ? lit(entry(values_.bar, values_.entryOf(depth)), shade)
                   : entry(isFront ? front_ : back_, shade);
}
