// The lists of an item: its profile, its extra parameters and what the host draws. In files a code names the
// type of their items.
#include "InfoManage/Items/RvoElementItem.x.h"
#include "Platform/Class.h"
#include "Platform/ObjectCopy.h"

#include <limits>

namespace {

// Indexed by RvoItemDataType.
zType* const* const basicTypes[] = {nullptr,
                                    &xxz32s_type, // zBool
                                    &xxz8u_type,
                                    &xxz8s_type,
                                    &xxz16u_type,
                                    &xxz16s_type,
                                    &xxz32u_type,
                                    &xxz32s_type,
                                    &xxz64u_type,
                                    &xxz64s_type,
                                    &xxz32f_type,
                                    &xxz64f_type,
                                    &xxzPoint16s_type,
                                    &xxzPoint32s_type,
                                    &xxzPoint32f_type,
                                    &xxzPoint64f_type,
                                    &xxzPoint3d16s_type,
                                    &xxzPoint3d32s_type,
                                    &xxzPoint3d32f_type,
                                    &xxzPoint3d64f_type};
// 20 with the empty entry in front, so the basic codes run from 1 to 19.
constexpr z32s basicTypeCount = std::size(basicTypes);
// The records follow one another from this code on, without gaps. Codes between the basic types
// and this one, if there are any, have no type.
constexpr z32s firstRecord = RvoItemDataType_ProfilePoint;
// In bytes, in the order of the codes from firstRecord on. The sizes all differ, which lets
// dataTypeOf tell the records apart by their type alone. A new record needs its size here at the
// place of its code.
constexpr z32s recordSizes[] = {32, 756, 168, 56, 96, 24, 192, 280};
// One past the last valid code. It grows with the table of sizes.
constexpr z32s dataTypeEnd = firstRecord + z32s(std::size(recordSizes));

// The reverse of RvoElementItem_DataTypeItemType. Types are compared by pointer. The type of z32s
// stands in the table at 1 and at 7, and the search downwards meets 7 first, so a list made for
// zBool comes back as z32s.
z32s dataTypeOf(const zArrayList* list) {
    const zType* type = zArrayList_ItemType(list);
    z32s code = dataTypeEnd - 1; // from the end, because z32s comes behind zBool
    while (code > 0 && RvoElementItem_DataTypeItemType(code) != type) --code;
    // 0 when no code names the type, since the loop ends there without a comparison.
    return code;
}

// Slowest dimension first, the reverse of the block, where ProfileDim1 is the fastest. Lengths
// that an array has no use for are ignored.
struct Lengths {
    z64s first = 0, second = 0, third = 0;
};
// 0 for other kinds.
zResult makeArrayOf(Owned<zObject>& array, z32s kind, zType* type, Lengths lengths) {
    if (kind == RvoProfileContainer_Array1) {
        zArray1* made = nullptr;
        TRY(zArray1_Construct(&made, type, lengths.first, nullptr));
        array.reset(asObject(made));
    } else if (kind == RvoProfileContainer_Array2) {
        zArray2* made = nullptr;
        TRY(zArray2_Construct(&made, type, lengths.first, lengths.second, nullptr));
        array.reset(asObject(made));
    } else if (kind == RvoProfileContainer_Array3) {
        zArray3* made = nullptr;
        TRY(zArray3_Construct(&made, type, lengths.first, lengths.second, lengths.third, nullptr));
        array.reset(asObject(made));
    } else {
        return 0;
    }
    return 1;
}

// Empty when the block describes another container, as it may after SetParams.
ContainerItems profileOf(const RvoElementItem& item) {
    const ContainerItems profile = itemsInside(item.ProfileData);
    return profile.kind == item.block.ProfileKind ? profile : ContainerItems{};
}

// Whether the stored lengths of a line or a map ask for exactly the stored bytes.
bool sizeIsRight(const RvoElementItemParams& block) {
    // Every kind but a map is measured as a single row here. The caller keeps lists and
    // three-dimensional arrays away.
    const bool isMap = block.ProfileKind == RvoProfileContainer_Array2;
    const z64s rows = isMap ? block.ProfileDim2 : 1;
    z64s bytes = 0;
    // The comparison with isMap demands at least 1 column of a map but lets a line be empty. The
    // stored numbers may be anything, so the last multiplication is checked for overflow. A line
    // of 100 z32f has to come with exactly 400 bytes.
    return rows > 0 && block.ProfileDim1 >= isMap &&
           !__builtin_mul_overflow(rows * block.ProfileDim1,
                                   z64s(RvoElementItem_DataTypeSize(block.ProfileDataType)), &bytes) &&
           bytes == block.ProfileDataSize;
}

// The member pointer picks which of the two lists is made. Both share the one ExtraType of the
// block, so making either list changes the code that describes the other as well.
zResult createExtraList(RvoElementItem* item, Owned<zArrayList> RvoElementItem::*list, z32s dataType,
                        z32s capacity) {
    CHECK(item);
    item->block.ExtraType = z8u(dataType);
    (item->*list).reset();
    // Reads the code back from the block, so that the list agrees with what was stored after the
    // cut to 8 bits. An unknown code gives 0, and the old list is gone by then.
    zType* type = RvoElementItem_DataTypeItemType(item->block.ExtraType);
    return type ? zArrayList_Construct((item->*list).out(), type, capacity, nullptr) : 0;
}

}

// ---- types

zType* RvoElementItem_DataTypeItemType(z32s dataType) {
    // Code 0 is left out because its entry is null and must not be dereferenced. The table holds
    // addresses of the type pointers, so their values are read at the call and not when the table
    // is set up.
    if (dataType > 0 && dataType < basicTypeCount) return *basicTypes[dataType];
    if (dataType < firstRecord || dataType >= dataTypeEnd) return nullptr;
    // Records are plain blocks of bytes here, known only by their size.
    return zBytes_GetType(z64u(recordSizes[dataType - firstRecord]));
}

// In bytes, and 0 for an unknown code, which the callers use as their test for a valid type.
z32s RvoElementItem_DataTypeSize(z32s dataType) {
    zType* type = RvoElementItem_DataTypeItemType(dataType);
    return type ? z32s(zType_Size(type)) : 0;
}

z32s RvoElementItem_IsDataTypeValid(z32s dataType) {
    return RvoElementItem_DataTypeItemType(dataType) != nullptr;
}

// ---- containers

ContainerItems itemsInside(const zObject* container) {
    // The result only borrows the container's memory, so it must not outlive the container or a
    // change to it. Null and objects of other classes give an empty result of kind None.
    const void* object = container;
    if (!object) return {};
    if (xzCastClass_ObjectIs(object, xxzArrayList_type)) {
        const auto* list = static_cast<const zArrayList*>(object);
        return {RvoProfileContainer_List, zArrayList_Data(list), zArrayList_Count(list),
                zType_Size(zArrayList_ItemType(list))};
    }
    // The count taken from an array covers all its dimensions together, so count times itemSize is
    // the whole of its data.
    const std::pair<zType*, RvoProfileContainerKind> ranks[] = {{xxzArray1_type, RvoProfileContainer_Array1},
                                                                {xxzArray2_type, RvoProfileContainer_Array2},
                                                                {xxzArray3_type, RvoProfileContainer_Array3}};
    for (const auto& [type, kind] : ranks)
        if (xzCastClass_ObjectIs(object, type))
            return {kind, zArray_Data(object), zArray_Count(object), zArray_ItemSize(object)};
    return {};
}

// Makes an independent copy. The target is replaced only after the copy is complete, so a failure
// leaves its old content in place.
zResult copyContainer(Owned<zObject>& target, const zObject* source) {
    const ContainerItems items = itemsInside(source);
    const void* object = source;
    // Nothing to copy counts as success, and the target keeps what it had.
    if (items.kind == RvoProfileContainer_None) return 1;
    if (items.kind == RvoProfileContainer_List) {
        Owned<zArrayList> copy;
        TRY(copyList(copy, static_cast<const zArrayList*>(object)));
        target.reset(asObject(copy.release()));
        return 1;
    }
    Owned<zObject> copy;
    TRY(makeArrayOf(copy, items.kind, zArray_ItemType(object),
                    {zArray_Length(object, 0), zArray_Length(object, 1), zArray_Length(object, 2)}));
    // Copies the items as raw bytes. The sizes agree because the copy was made with the same type
    // and lengths.
    TRY(zMemCopy(itemsInside(copy).data, items.data, z64u(items.count * items.itemSize)));
    target = std::move(copy);
    return 1;
}

// ---- the profile

zResult RvoElementItem_SetProfileData(RvoElementItem* item, void* container, z32s dataType) {
    // The item takes ownership of the container and keeps it even when the result is 0.
    CHECK(item);
    item->ProfileData.reset(asObject(container));
    item->block.ProfileDataType = z8u(dataType);
    // Needed for a null container: RvoElementItem_CheckProfileData then returns before it sets the
    // kind, and the old kind would remain.
    item->block.ProfileKind = RvoProfileContainer_None;
    // With the offset 0 the returned end equals the size in bytes, so an empty profile, an unknown
    // type and one too large for a file all give 0.
    return RvoElementItem_CheckProfileData(item, 0) > 0;
}

// Brings the description in the block into line with the container and returns the offset behind
// the profile's bytes, from which the next data can go on. Without a profile the offset comes back
// unchanged.
z32u RvoElementItem_CheckProfileData(RvoElementItem* item, z32u offset) {
    CHECK(item);
    if (!item->ProfileData) return offset;
    RvoElementItemParams& block = item->block;
    const ContainerItems profile = itemsInside(item->ProfileData);
    block.ProfileKind = profile.kind;
    if (profile.kind == RvoProfileContainer_None) return offset;

    const void* array = item->ProfileData.get();
    const bool isList = profile.kind == RvoProfileContainer_List;
    const z32s last = profile.kind - RvoProfileContainer_Array1; // the array's last dimension
    // An array of 5 rows with 100 items each gives ProfileDim1 = 100 and ProfileDim2 = 5. The
    // first length of a three-dimensional array isn't stored; RvoElementItem_CreateProfileArray
    // works it out from the size.
    block.ProfileDim1 = z32s(isList ? profile.count : zArray_Length(array, last));
    block.ProfileDim2 = last > 0 ? z32s(zArray_Length(array, last - 1)) : 0;

    // A profile that is too large for a file has the size 0 there.
    const z64s bytes = profile.count * RvoElementItem_DataTypeSize(block.ProfileDataType);
    block.ProfileDataSize = bytes <= std::numeric_limits<z32s>::max() ? z32s(bytes) : 0;
    block.ProfileDataOffset = z32s(offset);
    return offset + z32u(block.ProfileDataSize);
}

void* RvoElementItem_ProfileArrayData(RvoElementItem* item) {
    CHECK(item);
    return profileOf(*item).data;
}

z64s RvoElementItem_ProfileArrayCount(RvoElementItem* item) {
    CHECK(item);
    return profileOf(*item).count;
}

// Without data only the description is judged. With data the container must also match it, hold at
// least one item and stay within the bytes that a z32s can count. Three-dimensional arrays are
// refused either way.
z32s RvoElementItem_IsProlfileTypeValid(RvoElementItem* item, z32s withData) {
    CHECK(item);
    const RvoElementItemParams& block = item->block;
    const z64s itemSize = RvoElementItem_DataTypeSize(block.ProfileDataType);
    if (withData) {
        const ContainerItems profile = profileOf(*item);
        // Divides instead of multiplying, so a huge count can't overflow. The maximum with 1
        // prevents a division by zero for an unknown type.
        const bool fits = profile.count <= std::numeric_limits<z32s>::max() / std::max<z64s>(itemSize, 1);
        if (profile.count < 1 || profile.itemSize != itemSize || !fits) return 0;
    }
    return itemSize > 0 && block.ProfileKind >= RvoProfileContainer_List &&
           block.ProfileKind <= RvoProfileContainer_Array2;
}

// Builds the array from the block alone, after dropping the old profile. Gives 0 for a list, an
// unknown type or unusable dimensions.
zResult RvoElementItem_CreateProfileArray(RvoElementItem* item) {
    CHECK(item);
    item->ProfileData.reset();
    const RvoElementItemParams& block = item->block;
    zType* type = RvoElementItem_DataTypeItemType(block.ProfileDataType);
    if (!type) return 0;
    Lengths lengths = {block.ProfileDim1};
    if (block.ProfileKind == RvoProfileContainer_Array2) lengths = {block.ProfileDim2, block.ProfileDim1};
    if (block.ProfileKind == RvoProfileContainer_Array3) {
        // Both are divisors below.
        if (block.ProfileDim1 < 1 || block.ProfileDim2 < 1) return 0;
        const z64s items = block.ProfileDataSize / zType_Size(type);
        // With 4000 bytes of z32f, ProfileDim1 = 100 and ProfileDim2 = 5 there are 1000 items, so
        // the first length is 1000 / 5 / 100 = 2.
        lengths = {items / block.ProfileDim2 / block.ProfileDim1, block.ProfileDim2, block.ProfileDim1};
    }
    return makeArrayOf(item->ProfileData, block.ProfileKind, type, lengths);
}

// Reads a stored profile as the block describes it, so the block has to be filled first. The
// result can be 1 with no profile made.
zResult RvoElementItem_CopyProfileToItem(RvoElementItem* item, const void* bytes) {
    CHECK(item);
    item->ProfileData.reset();
    const RvoElementItemParams& block = item->block;
    if (block.ProfileDataSize < 0) return 1;
    if (block.ProfileKind == RvoProfileContainer_List) {
        zArrayList* list = nullptr;
        TRY(RvoElementItem_CreateListFromBytes(&list, bytes, block.ProfileDataType,
                                               z32u(block.ProfileDataSize)));
        item->ProfileData.reset(asObject(list));
        return 1;
    }
    // An item whose description makes no sense has no profile.
    if (block.ProfileKind != RvoProfileContainer_Array3 && !sizeIsRight(block)) return 1;
    const zResult made = RvoElementItem_CreateProfileArray(item);
    // Only a lack of memory is reported. For any other reason the item simply stays without a
    // profile.
    if (made != 1) return made == zFailure_NoMemory ? made : 1;
    const ContainerItems profile = itemsInside(item->ProfileData);
    // The sizes can differ for three-dimensional arrays, which skip the check above. With 4010
    // bytes in the last example the array still holds 4000, and the 10 left over are not copied.
    return zMemCopy(profile.data, bytes,
                    z64u(std::min<z64s>(block.ProfileDataSize, profile.count * profile.itemSize)));
}

// ---- extra parameters

zResult RvoElementItem_SetExtraParams(RvoElementItem* item, zArrayList* list) {
    // Takes ownership of the list. Null removes the old list but leaves ExtraType as it was.
    CHECK(item);
    item->ExtraParams.reset(list);
    if (list) item->block.ExtraType = z8u(dataTypeOf(list));
    return 1;
}

zResult RvoElementItem_CreateExtraType(RvoElementItem* item, z32s dataType, z32s capacity) {
    return createExtraList(item, &RvoElementItem::ExtraParams, dataType, capacity);
}

zResult RvoElementItem_CreateReferenceExtraType(RvoElementItem* item, z32s dataType, z32s capacity) {
    return createExtraList(item, &RvoElementItem::ReferenceExtraParams, dataType, capacity);
}

z32s RvoElementItem_IsExtraTypeValid(RvoElementItem* item, z32s withData) {
    CHECK(item);
    const z64s itemSize = RvoElementItem_DataTypeSize(item->block.ExtraType);
    const zArrayList* list = item->ExtraParams;
    // Compares sizes and not types, so a list of another type with items of the same size passes.
    if (withData && (zArrayList_Count(list) < 1 || zType_Size(zArrayList_ItemType(list)) != itemSize))
        return 0;
    return itemSize > 0;
}

// The new items replace the old list. An unknown type gives 1 and leaves the item without a list.
zResult RvoElementItem_AddExtraItems(RvoElementItem* item, const void* bytes) {
    CHECK(item);
    item->ExtraParams.reset();
    const RvoElementItemParams& block = item->block;
    // Has to come before the cast to unsigned, which would turn -1 into 4294967295 bytes.
    if (block.ExtraDataSize < 0) return zFailure_BadFormat;
    return RvoElementItem_CreateListFromBytes(item->ExtraParams.out(), bytes, block.ExtraType,
                                              z32u(block.ExtraDataSize));
}

// The caller owns the new list. The old value of *list is overwritten without being released, and
// it is left alone on failure or for an unknown type, which counts as success.
zResult RvoElementItem_CreateListFromBytes(zArrayList** list, const void* bytes, z32s dataType, z32u size) {
    zType* type = RvoElementItem_DataTypeItemType(dataType);
    if (!type) return 1;
    if (!list || (size && !bytes)) return zFailure_BadArgument;
    const z64s itemSize = zType_Size(type);
    // Rounds down, so an incomplete last item is dropped: 10 bytes of z32f give 2 items.
    const z64s count = size / itemSize;
    Owned<zArrayList> made;
    TRY(zArrayList_Construct(made.out(), type, count, nullptr));
    for (z64s i = 0; i < count; ++i)
        TRY(zArrayList_Add(made, static_cast<const char*>(bytes) + i * itemSize));
    *list = made.release();
    return 1;
}

// ---- what the host draws

zResult RvoElementItem_SetOutputData(RvoElementItem* item, zArray1* points) {
    // Takes ownership of the points. Null clears the drawing.
    CHECK(item);
    item->OutputData.reset(points);
    return 1;
}
