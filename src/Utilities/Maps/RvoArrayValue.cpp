#include "Utilities/Maps/RvoArrayValue.h"

#include "Platform/Class.h"
#include "Utilities/Maps/ArrayComponent.h"

#include <algorithm>

// ---- single items

z32f RvoGeomCommon_Array2Value(const zArray2* array, z32s row, z32s column, z32s code) {
    z32f value = 0;
    withComponent(array, code,
                  [&](const auto& values) { value = values.read(row * zArray_Length(array, 1) + column); });
    return value;
}

z32f RvoGeomCommon_Array2ValueCheckValid(const zArray2* array, z32s row, z32s column, z32s code) {
    z32f value = missingValue<z32f>;
    withComponent(array, code, [&](const auto& values) {
        value = values.readValid(row * zArray_Length(array, 1) + column);
    });
    return value;
}

zResult RvoGeomCommon_SetArray2Value(zArray2* array, z32f value, z32s row, z32s column, z32s code) {
    return withComponent(array, code, [&](const auto& values) {
        values.write(row * zArray_Length(array, 1) + column, value);
    });
}

// ---- whole arrays

zResult RvoGeomCommon_SetInvalidMap(zArray2* array, z32s code) {
    if (code == RvoArrayValueCode_32f) return 1;
    if (code == RvoArrayValueCode_8s || code == RvoArrayValueCode_8u) return zArray2_Zero(array);
    return onComponents(array, code, [&]<class T>(T* data, const ArrayComponent& component) -> zResult {
        const z64s count = zArray_Count(array) * component.step;
        if (component.isWhole || component.step == 1)
            std::fill_n(data, count, missingValue<T>);
        else
            for (z64s i = component.index; i < count; i += component.step) data[i] = missingValue<T>;
        return 1;
    });
}

zResult RvoGeomCommon_SetArray2Value32f(zArray2* array, z32f value) {
    const Items<z32f> items = itemsOf<z32f>(array);
    std::fill_n(items.data, items.count, value);
    return 1;
}

zResult RvoGeomCommon_SetHeightMapInvalidValue(zArray2* heights, const zArray2* mask) {
    const Items<z32s> values = itemsOf<z32s>(heights);
    const Items<z16s> masks = itemsOf<z16s>(mask);
    if (masks.count < values.count) return zFailure_BadArgument;
    z32s lowest = 32767;
    for (z64s i = 0; i < values.count; ++i) lowest = std::min(lowest, masks[i] > 0 ? values[i] : lowest);
    const z32s below = std::max(lowest, missingValue<z32s> + 1) - 1;
    for (z64s i = 0; i < values.count; ++i) values[i] = masks[i] ? values[i] : below;
    return 1;
}

z32s RvoGeomCommon_ElementValueType(const void* array) {
    const auto is = [&](zType* type) { return xzCastClass_ObjectIs(array, type); };
    zType* type = nullptr;
    if (is(xxzArray1_type) || is(xxzArray2_type) || is(xxzArray3_type))
        type = zArray_ItemType(array);
    else if (is(xxzArrayList_type))
        type = zArrayList_ItemType(static_cast<const zArrayList*>(array));
    if (!type) return RvoElementValueType_None;
    zType* const types[] = {xxz8u_type,         xxz8s_type,        xxz16u_type,        xxz16s_type,
                            xxz32u_type,        xxz32s_type,       xxz64u_type,        xxz64s_type,
                            xxz32f_type,        xxz64f_type,       xxzPoint16s_type,   xxzPoint32s_type,
                            xxzPoint32f_type,   xxzPoint64f_type,  xxzPoint3d16s_type, xxzPoint3d32s_type,
                            xxzPoint3d32f_type, xxzPoint3d64f_type};
    const auto found = std::find(std::begin(types), std::end(types), type);
    return found == std::end(types) ? RvoElementValueType_None
                                    : RvoElementValueType_8u + z32s(found - std::begin(types));
}

// ---- colours

zResult RvoGeomCommon_SetArgbValue(zArgb* colour, z32u rgb) {
    return RvoGeomCommon_SetArgScaledValue(colour, rgb, 256);
}

zResult RvoGeomCommon_SetArgScaledValue(zArgb* colour, z32u rgb, z32u factor) {
    if (!colour) return zFailure_BadArgument;
    const auto part = [&](z32u shift) { return z8u((rgb >> shift & 255) * factor >> 8); };
    *colour = {part(0), part(8), part(16), 255};
    return 1;
}

zResult RvoGeomCommon_SetArgbValue8U(zArgb* colour, z8u grey) {
    if (!colour) return zFailure_BadArgument;
    *colour = {grey, grey, grey, 255};
    return 1;
}
