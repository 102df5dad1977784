// Arrays whose item type is chosen at run time: reading, writing and invalidating one component of their
// items.
//
// Missing values are the lowest number of their type, 255 for z8u.
#pragma once

#include "Platform/zBase.h"

// The item type of an array, and the component of an item that is meant.
enum RvoArrayValueCode : z32s {
    RvoArrayValueCode_32f = 0,
    RvoArrayValueCode_Point32fX = 1,
    RvoArrayValueCode_Point32fY = 2,
    RvoArrayValueCode_Point3d32fX = 3,
    RvoArrayValueCode_Point3d32fY = 4,
    RvoArrayValueCode_Point3d32fZ = 5,
    RvoArrayValueCode_32s = 6,
    RvoArrayValueCode_Point32sX = 7,
    RvoArrayValueCode_Point32sY = 8,
    RvoArrayValueCode_Point3d32sX = 9,
    RvoArrayValueCode_Point3d32sY = 10,
    RvoArrayValueCode_Point3d32sZ = 11,
    RvoArrayValueCode_16s = 12,
    RvoArrayValueCode_Point16sX = 13,
    RvoArrayValueCode_Point16sY = 14,
    RvoArrayValueCode_Point3d16sX = 15,
    RvoArrayValueCode_Point3d16sY = 16,
    RvoArrayValueCode_Point3d16sZ = 17,
    RvoArrayValueCode_8s = 18,
    RvoArrayValueCode_8u = 19,
    // Whole points. Those with a z are read and written there, with whole numbers of 16 bits only; the others
    // read as 0 and are never written.
    RvoArrayValueCode_Point3d16s = 20,
    RvoArrayValueCode_Point3d32s = 21,
    RvoArrayValueCode_Point3d32f = 22,
    RvoArrayValueCode_Point3d64f = 23,
    RvoArrayValueCode_Point16s = 24,
    RvoArrayValueCode_Point32s = 25,
    RvoArrayValueCode_Point32f = 26,
    RvoArrayValueCode_Point64f = 27
};

// ---- single items. Loops over whole maps are quicker on what zArray_Data gives.

SXL_API z32f RvoGeomCommon_Array2Value(const zArray2* array, z32s row, z32s column, z32s code);
SXL_API z32f RvoGeomCommon_Array2ValueCheckValid(const zArray2* array, z32s row, z32s column,
                                                 z32s code); // -FLT_MAX for a missing value
// Whole numbers are truncated and keep their lowest bits.
SXL_API zResult RvoGeomCommon_SetArray2Value(zArray2* array, z32f value, z32s row, z32s column, z32s code);

// ---- whole arrays

// Makes the component missing in every item. Maps of z32f stay as they are, 8-bit ones become 0.
SXL_API zResult RvoGeomCommon_SetInvalidMap(zArray2* array, z32s code);
SXL_API zResult RvoGeomCommon_SetArray2Value32f(zArray2* array, z32f value);
// Puts the heights (z32s) whose mask (z16s) is 0 one below the lowest valid one, and below 32767.
SXL_API zResult RvoGeomCommon_SetHeightMapInvalidValue(zArray2* heights, const zArray2* mask);

enum RvoElementValueType : z32s {
    RvoElementValueType_None = 0,
    RvoElementValueType_Bool = 1,
    RvoElementValueType_8u = 2,
    RvoElementValueType_8s = 3,
    RvoElementValueType_16u = 4,
    RvoElementValueType_16s = 5,
    RvoElementValueType_32u = 6,
    RvoElementValueType_32s = 7,
    RvoElementValueType_64u = 8,
    RvoElementValueType_64s = 9,
    RvoElementValueType_32f = 10,
    RvoElementValueType_64f = 11,
    RvoElementValueType_Point16s = 12,
    RvoElementValueType_Point32s = 13,
    RvoElementValueType_Point32f = 14,
    RvoElementValueType_Point64f = 15,
    RvoElementValueType_Point3d16s = 16,
    RvoElementValueType_Point3d32s = 17,
    RvoElementValueType_Point3d32f = 18,
    RvoElementValueType_Point3d64f = 19
};
// Of the items of an array or a list.
SXL_API z32s RvoGeomCommon_ElementValueType(const void* array);

// ---- opaque colours, from the lowest three bytes of a word

SXL_API zResult RvoGeomCommon_SetArgbValue(zArgb* colour, z32u rgb);
SXL_API zResult RvoGeomCommon_SetArgScaledValue(zArgb* colour, z32u rgb, z32u factor); // 256 keeps it
SXL_API zResult RvoGeomCommon_SetArgbValue8U(zArgb* colour, z8u grey);
