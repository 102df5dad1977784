// Tool parameter sets: what a job's items of one kind are like, before they are made.
//
// A job fills a set and hands it to the function that makes the items, which keeps no reference to it. Sets
// are not stored. Their setters return 1 and take any value; what a value means is up to the reader of the
// set.
//
// Each set lists its settings in a table, `<Class>.fields.h`. Platform/Accessors.h explains most lines; there
// are no offsets here. More kinds of lines are
//
//     FIELD(COUNTS, Count, MaxCount)             two numbers, both set by SetCount
//     FIELD(EDITABLE, z64f, Tolerance, 0.2)      Tolerance, and ToleranceEditable, which says if the host
//                                                may change the value in the items; SetTolerance takes both
//     FIELD(EDITABLE_PAIR, WaveLength, z64f, MinWaveLength, 0, z64f, MaxWaveLength, 0)
//                                                two settings and WaveLengthEditable; SetWaveLength takes all
//
// and all of them take and give records by value.
//
// Settings that many sets have:
//
//     Command         of the items that are made: 500 * type + n
//     MaxCount        the items that are made, in a group when there are several
//     Count           those of them that are in use
//     UseIntensity    read by nothing: items are found in heights
//     ExportFeature   what the items hand to other tools, as bits: 1 point, 2 line, 4 circle, 8 plane
//     UseEditBox      the host gets an edit box when there is anything to edit
//     Output...       switches for features, whose names stand behind them
#pragma once

#include "Platform/Accessors.h"
#include "Utilities/Names/RvoCommand.h"

#define TOOL_PARAMS(Class)                                                                                   \
    SXL_CLASS(Class);                                                                                        \
    SXL_API zResult Class##_Construct(Class** params, zAlloc* allocator);                                    \
    SXL_API zResult Class##_Clone(Class* source, Class** copy);                                              \
    SXL_API zResult Class##_Assign(Class* params, Class* source)

// ---- the lines of the tables

// clang-format off
#define BLOCK_EDITABLE(USE, offset, Type, Name, ...)                                                         \
    USE(offset, Type, Name, __VA_ARGS__) USE(offset, zBool, Name##Editable, )
#define BLOCK_EDITABLE_PAIR(USE, offset, Name, Type1, Name1, default1, Type2, Name2, default2)               \
    USE(offset, Type1, Name1, default1) USE(offset, Type2, Name2, default2)                                  \
    USE(offset, zBool, Name##Editable, )
#define BLOCK_COUNTS(USE, offset, Name, Limit) USE(offset, z32s, Name, ) USE(offset, z32s, Limit, )

#define DECLARE_EDITABLE(Class, offset, Type, Name, ...)                                                     \
    DECLARE_GET_AS(Class, Type, Name, ) DECLARE_GET_AS(Class, zBool, Name##Editable, )                       \
    SXL_API zResult Class##_Set##Name(Class* object, Type value, zBool editable);
#define DECLARE_EDITABLE_PAIR(Class, offset, Name, Type1, Name1, default1, Type2, Name2, default2)           \
    DECLARE_GET_AS(Class, Type1, Name1, ) DECLARE_GET_AS(Class, Type2, Name2, )                              \
    DECLARE_GET_AS(Class, zBool, Name##Editable, )                                                           \
    SXL_API zResult Class##_Set##Name(Class* object, Type1 value1, Type2 value2, zBool editable);
#define DECLARE_COUNTS(Class, offset, Name, Limit)                                                           \
    DECLARE_GET_AS(Class, z32s, Name, ) DECLARE_GET_AS(Class, z32s, Limit, )                                 \
    SXL_API zResult Class##_Set##Name(Class* object, z32s count, z32s maxCount);

#define DEFINE_EDITABLE(Class, in, offset, Type, Name, ...)                                                  \
    DEFINE_GET_AS(Class, in, Type, Name, Name)                                                               \
    DEFINE_GET_AS(Class, in, zBool, Name##Editable, Name##Editable)                                          \
    zResult Class##_Set##Name(Class* object, Type value, zBool editable) {                                   \
        CHECK(object);                                                                                       \
        object->in.Name = value;                                                                             \
        object->in.Name##Editable = editable;                                                                \
        return 1;                                                                                            \
    }
#define DEFINE_EDITABLE_PAIR(Class, in, offset, Name, Type1, Name1, default1, Type2, Name2, default2)        \
    DEFINE_GET_AS(Class, in, Type1, Name1, Name1) DEFINE_GET_AS(Class, in, Type2, Name2, Name2)              \
    DEFINE_GET_AS(Class, in, zBool, Name##Editable, Name##Editable)                                          \
    zResult Class##_Set##Name(Class* object, Type1 value1, Type2 value2, zBool editable) {                   \
        CHECK(object);                                                                                       \
        object->in.Name1 = value1;                                                                           \
        object->in.Name2 = value2;                                                                           \
        object->in.Name##Editable = editable;                                                                \
        return 1;                                                                                            \
    }
#define DEFINE_COUNTS(Class, in, offset, Name, Limit)                                                        \
    DEFINE_GET_AS(Class, in, z32s, Name, Name) DEFINE_GET_AS(Class, in, z32s, Limit, Limit)                  \
    zResult Class##_Set##Name(Class* object, z32s count, z32s maxCount) {                                    \
        CHECK(object);                                                                                       \
        object->in.Name = count;                                                                             \
        object->in.Limit = maxCount;                                                                         \
        return 1;                                                                                            \
    }
// clang-format on
