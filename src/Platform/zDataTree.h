// Trees of named values and objects, and files that hold such a tree or a single object.
//
// A key is a path of item names with backslashes between them: "Entries\Line 0". Readers fail for a null
// item, a missing one and one that holds another kind of value, and leave the value as it was.
#pragma once

#include "Platform/Declare.h"

struct zDataTree;
struct zDataItem; // valid as long as its tree
SXL_API zType* xxzDataTree_type;
SXL_BASIC_TYPE(zDataTree);

SXL_API zResult zDataTree_Construct(zDataTree** tree, zAlloc* allocator);
// Appends an item. A null parent makes the root.
SXL_API zResult zDataTree_Add(zDataTree* tree, zDataItem* parent, const char* name, zDataItem** item);
SXL_API zDataItem* zDataTree_Root(const zDataTree* tree); // null for an empty tree

SXL_API zDataItem* zDataTree_Child(const zDataTree* tree, zDataItem* item, const char* key); // or null
SXL_API zDataItem* zDataTree_FirstChild(const zDataTree* tree, zDataItem* item);
SXL_API zDataItem* zDataTree_NextSibling(const zDataTree* tree, zDataItem* item);
SXL_API const char* zDataTree_ItemName(const zDataTree* tree, zDataItem* item);

// These make the levels that are missing, and replace the value of an item that exists.
SXL_API zResult zDataTree_SetChild32s(zDataTree* tree, zDataItem* item, const char* key, z32s value);
SXL_API zResult zDataTree_SetChild32u(zDataTree* tree, zDataItem* item, const char* key, z32u value);
SXL_API zResult zDataTree_SetChild64s(zDataTree* tree, zDataItem* item, const char* key, z64s value);
SXL_API zResult zDataTree_SetChild64f(zDataTree* tree, zDataItem* item, const char* key, z64f value);
// Keeps a copy of the object: an array of plain items, an image or a string.
SXL_API zResult zDataTree_SetChildData(zDataTree* tree, zDataItem* item, const char* key, const void* object);

SXL_API zResult zDataTree_Child32s(const zDataTree* tree, zDataItem* item, const char* key, z32s* value);
SXL_API zResult zDataTree_Child32u(const zDataTree* tree, zDataItem* item, const char* key, z32u* value);
SXL_API zResult zDataTree_Child64s(const zDataTree* tree, zDataItem* item, const char* key, z64s* value);
SXL_API zResult zDataTree_Child64f(const zDataTree* tree, zDataItem* item, const char* key, z64f* value);
// `object` is the address of a handle. It receives a copy that belongs to the caller, who tests its class.
SXL_API zResult zDataTree_ChildData(const zDataTree* tree, zDataItem* item, const char* key, void* object,
                                    zAlloc* allocator);

// ---- stored objects: data trees, arrays of plain items, images, strings

// `object` is the address of a handle. The file is known by its content, and both read what either way of
// saving wrote. The caller tests the class of what was loaded.
SXL_API zResult zLoad5(void* object, const char* path, zAlloc* allocator);
SXL_API zResult zLoad6(void* object, const char* path, zAlloc* allocator);
SXL_API zResult zSave5(const void* object, const char* path);
// The last two arguments have no effect.
SXL_API zResult zDat6Serializer_SaveCompressed(const void* object, const char* path, z32s method, z32s level);
