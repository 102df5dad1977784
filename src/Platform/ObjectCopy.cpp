/*
 * Copies arrays, images, strings and lists. For single objects, copyObject first asks isPlainData
 * and then picks the copier by class. The array copier builds an array of the same shape and
 * copies the bytes at once, while those for images and strings hold the new object in an Owned
 * until it is complete, so a failure on the way frees it.
 */
#include "Platform/ObjectCopy.h"

#include "Platform/Class.h"

namespace {

// Must only get plain items, since the bytes are copied without counting references. All three
// lengths are read whatever the rank, and makeArray ignores those beyond it.
zResult copyArray(zObject** copy, const void* array, zAlloc* allocator) {
    const z64s lengths[3] = {zArray_Length(array, 0), zArray_Length(array, 1), zArray_Length(array, 2)};
    TRY(makeArray(copy, rankOf(array), zArray_ItemType(array), lengths, allocator));
    return zMemCopy(zArray_Data(*copy), zArray_Data(array),
                    z64u(zArray_Count(array) * zArray_ItemSize(array)));
}

zResult copyImage(zObject** copy, const zImage* image, zAlloc* allocator) {
    Owned<zImage> made;
    TRY(zImage_Construct(made.out(), typeOf<z8u>(), 0, 0, allocator));
    TRY(xzImage_Assign(made, image));
    *copy = asObject(made.release());
    return 1;
}

zResult copyString(zObject** copy, const zString* string, zAlloc* allocator) {
    Owned<zString> made;
    TRY(zString_Construct(made.out(), "", allocator));
    TRY(zString_AddSubstring(made, zString_Text(string), 0, z64u(zString_Length(string))));
    *copy = asObject(made.release());
    return 1;
}

}

z32s rankOf(const void* object) {
    zType* const classes[] = {xxzArray1_type, xxzArray2_type, xxzArray3_type};
    for (z32s i = 0; i < 3; ++i)
        if (xzCastClass_ObjectIs(object, classes[i])) return i + 1;
    return 0;
}

// The handle is written only after a constructor succeeded. Each constructor takes a handle of its
// own class, hence the typed locals. Rank 0, which rankOf gives for objects that are no arrays, is
// refused.
zResult makeArray(zObject** array, z32s rank, zType* itemType, const z64s (&lengths)[3], zAlloc* allocator) {
    const auto [length0, length1, length2] = lengths;
    zArray1* array1;
    zArray2* array2;
    zArray3* array3;
    switch (rank) {
    case 1:
        TRY(zArray1_Construct(&array1, itemType, length0, allocator));
        *array = asObject(array1);
        return 1;
    case 2:
        TRY(zArray2_Construct(&array2, itemType, length0, length1, allocator));
        *array = asObject(array2);
        return 1;
    case 3:
        TRY(zArray3_Construct(&array3, itemType, length0, length1, length2, allocator));
        *array = asObject(array3);
        return 1;
    default:
        return zFailure_BadArgument;
    }
}

bool isPlainData(const void* object) {
    if (xzCastClass_ObjectIs(object, xxzString_type)) return true;
    zType* itemType = nullptr;
    if (xzCastClass_ObjectIs(object, xxzImage_type))
        itemType = zImage_PixelType(static_cast<const zImage*>(object));
    else if (rankOf(object))
        itemType = zArray_ItemType(object);
    // A byte copy of a handle would refer to an object without having added a reference to it. The
    // item type is still null for null and for objects of other classes, so they are refused here
    // too.
    return itemType && !zType_IsReference(itemType) && itemType != xxzPointer_type;
}

zResult copyObject(zObject** copy, const void* object, zAlloc* allocator) {
    if (!isPlainData(object)) return zFailure_BadArgument;
    if (xzCastClass_ObjectIs(object, xxzImage_type))
        return copyImage(copy, static_cast<const zImage*>(object), allocator);
    if (xzCastClass_ObjectIs(object, xxzString_type))
        return copyString(copy, static_cast<const zString*>(object), allocator);
    return copyArray(copy, object, allocator);
}

zResult copyList(Owned<zArrayList>& target, const zArrayList* source) {
    if (!source) return 1;
    Owned<zArrayList> copy;
    TRY(zArrayList_Construct(copy.out(), zArrayList_ItemType(source), zArrayList_Count(source), nullptr));
    TRY(zArrayList_Assign(copy, source));
    // The old list goes only when the copy is complete, so a failure leaves the target as it was.
    target = std::move(copy);
    return 1;
}
