// The platform layer: types, objects, memory, containers and text.
//
// Every function has C linkage and reports failure by status alone. 1 is success. Failures that the layer
// itself meets are the negative codes of zFailure; 0 is left to the library for its own refusals.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#if !defined(_WIN32)
#define SXL_API extern "C" __attribute__((visibility("default")))
#elif defined(SXL_BUILD)
#define SXL_API extern "C" __declspec(dllexport)
#else
#define SXL_API extern "C" __declspec(dllimport)
#endif

#if defined(__GNUC__)
#define Z_PRINTF(text, values) __attribute__((format(gnu_printf, text, values)))
#define Z_SCANF(text, values) __attribute__((format(gnu_scanf, text, values)))
#else
#define Z_PRINTF(text, values)
#define Z_SCANF(text, values)
#endif

// ---- scalars, points, colours, fixed texts

using z8s = std::int8_t;
using z8u = std::uint8_t;
using z16s = std::int16_t;
using z16u = std::uint16_t;
using z32s = std::int32_t;
using z32u = std::uint32_t;
using z64s = std::int64_t;
using z64u = std::uint64_t;
using z32f = float;
using z64f = double;
using zChar = char;
using zBool = z32s;
using zResult = z32s;

struct zPoint16s {
    z16s x, y;
};
struct zPoint32s {
    z32s x, y;
};
struct zPoint32f {
    z32f x, y;
};
struct zPoint64f {
    z64f x, y;
};
struct zPoint3d16s {
    z16s x, y, z;
};
struct zPoint3d32s {
    z32s x, y, z;
};
struct zPoint3d32f {
    z32f x, y, z;
};
struct zPoint3d64f {
    z64f x, y, z;
};
struct zRgb {
    z8u blue, green, red, unused;
};
struct zArgb {
    z8u blue, green, red, alpha;
};
using zText32 = char[32];
using zText64 = char[64];
using zText256 = char[256];

enum zFailure : zResult {
    zFailure_NoMemory = -1,
    zFailure_BadArgument = -2,
    zFailure_NotFound = -3, // no such file, folder, entry
    zFailure_CannotOpen = -4,
    zFailure_CannotRead = -5,
    zFailure_CannotWrite = -6,
    zFailure_BadFormat = -7, // the content isn't what it should be
    zFailure_TimeOut = -8,
    zFailure_NotStarted = -9, // the class isn't registered: the library hasn't been brought up
    zFailure_TextTooLong = -10,
    zFailure_System = -11,
    zFailure_CannotClone = -996,
    zFailure_NoInput = -997,    // nothing usable to work on; the job often has a message that says why
    zFailure_UnknownKind = -999 // a file of another kind, or of a version that nobody knows
};

// ---- objects

struct zAlloc {                                      // an allocator; null stands for the default one
    void* (*allocate)(zAlloc* allocator, z64u size); // zeroed memory, or null
    void (*release)(zAlloc* allocator, void* memory);
};

struct zType; // the record of a class or an item type; compared by address

struct zObject {
    zType* type;
    zAlloc* allocator;
    z32s references;
    z32s reserved;
};

struct zAssembly; // a zObject that holds the registered classes of one library
struct zVersion {
    z16u parts[4];
};
using zRegister = zResult (*)(zAssembly* assembly, void* unused);

SXL_API zType* xxzObject_type;

SXL_API zResult zVersion_Parse(zVersion* version, const char* text);
// The assembly starts with one reference and is also stored in `live`, which is null again when the last
// reference goes. The type handles that its classes filled are null again then as well.
SXL_API zResult xzAssembly_ConstructInternal(zAssembly** assembly, zAssembly** live, const char* name,
                                             zVersion version, zVersion platformVersion);
SXL_API zResult xzAssembly_AddType(zAssembly* assembly, zRegister registerFunction, const char* name);
SXL_API zResult xzAssembly_AddClass(zAssembly* assembly, zType** type, const char* name, zType* base,
                                    const char* baseName, z64u instanceSize);
SXL_API zResult xzAssembly_Finalize(zAssembly* assembly);
SXL_API zResult xzAssembly_VRelease(zAssembly* assembly); // drops an assembly that was never finished
SXL_API const char* zAssembly_Name(zAssembly* assembly);
SXL_API zResult zAssembly_Versions(zAssembly* assembly, zVersion* version, zVersion* platformVersion);
// A class of the library or an item type ("z16s"), for hosts that can't read exported data. Null for any
// other name.
SXL_API zType* zAssembly_FindType(zAssembly* assembly, const char* name);
SXL_API zBool xzCheckBase(const char* prefix, const char* name, const char* base, const char* rootBase);

enum zMethod : z32s { zMethod_VRelease = 0, zMethod_VInitClone = 2, zMethod_VSize = 7 };
SXL_API zResult xzType_AddVMethod(zType* type, z32s slot, void (*function)(), const char* name);
SXL_API zBool zType_Overrides(zType* type, z32s slot);
SXL_API const char* zType_Name(zType* type);
SXL_API z64s zType_Size(zType* type);         // bytes of one item; 8 for handles to objects
SXL_API zBool zType_IsReference(zType* type); // items are handles to objects

// Allocates zeroed instance memory and fills its header; the class's own fields come next.
SXL_API zResult xzObject_Allocate(zObject** object, zType* type, zAlloc* allocator);
SXL_API zResult zObject_Share(void* object);        // one more reference
SXL_API zResult xzObject_DestroyImpl(void* object); // one reference less; null is fine
SXL_API zResult
xzObject_DestroyAndClear(void* handle); // `handle` is the address of a handle, null afterwards
SXL_API z32s zObject_References(const void* object);
SXL_API zAlloc* zObject_Allocator(const void* object);
SXL_API zBool xzCastClass_ObjectIs(const void* object, zType* type); // of this class or derived from it
SXL_API z64s zObject_Size(const void* object);                       // by VSize, else the registered size

using zCastFailHandler = void* (*)(void* object, const char* file, z32s line);
SXL_API zCastFailHandler xzBaseLib_SetCastFailHandler(zCastFailHandler handler); // null: the default one
SXL_API void* xzBaseLib_CastFailHandler(void* object, zType* type, const char* file, z32s line);

// ---- memory

SXL_API zResult zMemAlloc(z64u size, void* pointer); // `pointer` is the address of a pointer; zeroed memory
SXL_API zResult zMemFree(void* memory);
SXL_API zResult zMemCopy(void* destination, const void* source, z64u size); // the two may overlap
SXL_API zResult zMemSet(void* destination, z32s byte, z64u size);

// ---- item types

SXL_API zType *xxz8s_type, *xxz8u_type, *xxz16s_type, *xxz16u_type, *xxz32s_type, *xxz32u_type, *xxz64s_type,
    *xxz64u_type, *xxz32f_type, *xxz64f_type, *xxzChar_type, *xxzPointer_type, *xxzPoint16s_type,
    *xxzPoint32s_type, *xxzPoint32f_type, *xxzPoint64f_type, *xxzPoint3d16s_type, *xxzPoint3d32s_type,
    *xxzPoint3d32f_type, *xxzPoint3d64f_type, *xxzRgb_type, *xxzArgb_type, *xxzText32_type, *xxzText64_type,
    *xxzText256_type;
SXL_API zType* zBytes_GetType(z64u size); // the one type of plain blocks of this size

// ---- arrays: one contiguous block of zeroed items, the last dimension running fastest

struct zArray1;
struct zArray2; // rows (y) before columns (x)
struct zArray3;
SXL_API zType *xxzArray1_type, *xxzArray2_type, *xxzArray3_type;

SXL_API zResult zArray1_Construct(zArray1** array, zType* itemType, z64s count, zAlloc* allocator);
SXL_API zResult zArray2_Construct(zArray2** array, zType* itemType, z64s rows, z64s columns,
                                  zAlloc* allocator);
SXL_API zResult zArray3_Construct(zArray3** array, zType* itemType, z64s length0, z64s length1, z64s length2,
                                  zAlloc* allocator);
SXL_API zResult zArray1_Zero(zArray1* array);
SXL_API zResult zArray2_Zero(zArray2* array);
SXL_API zResult zArray3_Zero(zArray3* array);
// Lengthens the array; the added items are zero. The count wraps: one that is negative as a signed number
// shortens the array, which keeps its storage. The data may move.
SXL_API zResult zArray1_Append(zArray1* array, z64u count);
// The destination takes the source's item type, shape and items; its data may move.
SXL_API zResult zArray1_Assign(zArray1* destination, const zArray1* source);
SXL_API zResult zArray2_Assign(zArray2* destination, const zArray2* source);
SXL_API zResult xzArray1_Assign(zArray1* destination, const zArray1* source); // other names of the same
SXL_API zResult xzArray2_Assign(zArray2* destination, const zArray2* source);

// These take an array of any rank. Null reads as an empty array.
SXL_API zType* zArray_ItemType(const void* array);
SXL_API z64s zArray_ItemSize(const void* array);
SXL_API z64s zArray_Count(const void* array);                  // of all items
SXL_API z64s zArray_Length(const void* array, z32s dimension); // 0 rows, 1 columns, ...
SXL_API void* zArray_Data(const void* array);

// ---- growable lists

struct zArrayList;
SXL_API zType* xxzArrayList_type;
SXL_API zResult zArrayList_Construct(zArrayList** list, zType* itemType, z64s capacity, zAlloc* allocator);
SXL_API zResult zArrayList_Add(zArrayList* list, const void* item); // for handles: the handle's address
SXL_API zResult zArrayList_Insert(zArrayList* list, z64s index, const void* item);
SXL_API zResult zArrayList_Remove(zArrayList* list, z64s index); // a removed object stays alive
SXL_API zResult zArrayList_SetItem(zArrayList* list, z64s index, const void* item);
SXL_API zResult zArrayList_Assign(zArrayList* destination,
                                  const zArrayList* source); // copies handles as such
SXL_API zResult zArrayList_Clear(zArrayList* list);          // the storage stays
SXL_API zResult zArrayList_Shorten(zArrayList* list, z64s count);
SXL_API zType* zArrayList_ItemType(const zArrayList* list);
SXL_API z64s zArrayList_Count(const zArrayList* list); // 0 for null
SXL_API void* zArrayList_Data(const zArrayList* list);
SXL_API void* zArrayList_Item(const zArrayList* list, z64s index); // its address; null outside the list

// Destroys the objects that the items of an array or a list point to, then the container.
SXL_API zResult zDestroyWithItems(void* container);

// ---- text. Capacities count the terminator. A text that doesn't fit is cut, which is a success. Source and
// destination may overlap. Numbers have a decimal point whatever the host's locale.

SXL_API zResult zStrCopy(char* destination, z64u capacity, const char* source);
SXL_API zResult zStrCat(char* destination, z64u capacity, const char* source);
SXL_API zResult zStrPrintf(char* destination, z64u capacity, const char* format, ...) Z_PRINTF(3, 4);
SXL_API zResult zStrPrintfV(char* destination, z64u capacity, const char* format, va_list arguments)
    Z_PRINTF(3, 0);
SXL_API z32s zStrScanf(const char* text, const char* format, ...) Z_SCANF(2, 3); // the number of values read
SXL_API z64s zStrLength(const char* text);                                       // 0 for null
SXL_API z32s zStrCompare(const char* a, const char* b);                          // 0 when equal
SXL_API z32s zStrCompareLower(const char* a, const char* b); // 0 when equal, A to Z read as a to z
SXL_API zBool zStrEquals(const char* a, const char* b);
// Read the number at *text and move *text behind it; both stay as they are when there is none.
SXL_API zResult zStrParse64f(const char** text, z64f* value);
SXL_API zResult zStrParse64s(const char** text, z64s* value);

struct zString;
SXL_API zType* xxzString_type;
SXL_API zResult zString_Construct(zString** string, const char* text, zAlloc* allocator);
SXL_API zResult zString_Set(zString* string, const char* text);
SXL_API zResult zString_Setvf(zString* string, const char* format, va_list arguments) Z_PRINTF(2, 0);
SXL_API zResult zString_AddSubstring(zString* string, const char* bytes, z64u start, z64u count);
SXL_API const char* zString_Text(const zString* string); // valid until the next change
SXL_API z64s zString_Length(const zString* string);
