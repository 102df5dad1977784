// Stored blocks and their accessors, one line a field.
//
// A class lists the fields of its block in a table of its own, `<Class>.fields.h`:
//
//     FIELD(GET,  0x0980, z32s, VersionNo, 25)
//     FIELD(EDIT, 0x0A9C, z32s, ResampleMode, ResampleModeEditable, 3)
//
// accessors, offset, type, name, default (zero where none stands). The accessors are
//
//     NONE    none, or written by hand
//     GET     <Class>_<Name>(object)
//     PUT     <Class>_Set<Name>(object, value)
//     SET     both
//     EDIT    both, for the field and the flag behind it, which says whether the host may change the field:
//             the setter takes the two of them, and each has a getter
//     REF     both; the getter gives the record's address, so that its parts can be changed in place
//     VALUE   both; the setter takes the record by value
//
// and these lines have other columns:
//
//     FIELD(GAP, 0x0AA4, 4)                                             unused bytes
//     FIELD(GET_AS, z32s, SmoothingUsed, Filter.SmoothingUsed)          one more getter, here for a part
//     FIELD(PUT_AS, z64f, WorkingScaleX, WorkingScale.x)                one more setter
//     FIELD(SET_AS, z64f, WorkingScaleX, WorkingScale.x)                both
//     FIELD(EDIT_AS, z32s, Mode, WorkingMode, WorkingModeEditable)      one more setter with a flag
//     FIELD(GET_POSE, SensorCoord, SensorCoordinate)                    six getters, X to C, for a pose
//     FIELD(PUT_POSE, SensorCoord, SensorCoordinate)                    six setters
//     FIELD(GET_SIZE, Dimension, Dimension)                             three getters, X to Z, for a size
//     FIELD(PUT_SIZE, Dimension, Dimension)                             three setters
//
// A block may hold tables of records. The table of a record's fields has these lines for their accessors,
// which take an index and go by one of the rules `clamped`, `orFirst` and `checked` when it lies outside:
//
//     FIELD(GET_AT, clamped, z64f, SensorZRange, ZRange)                getter(object, index)
//     FIELD(PUT_AT, checked, z64f, SensorZRange, ZRange)                setter(object, index, value)
//     FIELD(PUT_OF, checked, z64f, SensorZRange, ZRange)                setter(object, value, index)
//     FIELD(SET_AT, clamped, z64f, SensorZRange, ZRange)                GET_AT and PUT_AT; the setter checks
//     FIELD(SET_OF, clamped, z64f, SensorZRange, ZRange)                GET_AT and PUT_OF; the setter checks
//     FIELD(REF_AT, orFirst, RvoCoordinate, FramePose, Pose)            as SET_AT, but both go by address
//     FIELD(POSE_OF, clamped, SensorCoord, Coordinate)                  SET_OF for the parts X to C of a pose
//
// They take and give records by value.
//
// Everything else comes from including the table, each time with another meaning of FIELD(kind, ...):
//
//     DECLARE_##kind(Class, __VA_ARGS__)         declares the accessors
//     DEFINE_##kind(Class, block, __VA_ARGS__)   defines them, for fields of object->block
//     BLOCK_##kind(MEMBER, __VA_ARGS__)          the members of the block's struct
//     BLOCK_##kind(PROVE, __VA_ARGS__)           proves that the struct called Block is laid out like this
//     BLOCK_##kind(REPAIR, __VA_ARGS__)          makes a `block` that comes from outside safe to use
//
// The table ends with #undef FIELD.
#pragma once

#include "Platform/Declare.h"

#include <algorithm>

// A number that is a type of its own, so that its field can have limits or a setter of its own.
struct OwnNumber {
    using Value = z32s;
    constexpr OwnNumber(Value value_ = 0) : value(value_) {}
    constexpr operator Value() const { return value; }
    Value value;
};
// The used entries of a table that has `limit_` of them.
template <z32s limit_> struct Count : OwnNumber {
    static constexpr z32s limit = limit_;
    using OwnNumber::OwnNumber;
};

// What accessors give and take. Numbers go by value, small integers as z32s; a type of field that has a
// `Value` goes as that. Records are given by value and taken by address, texts are pointers.
template <class T> struct Accessed {
    using Given = std::conditional_t<std::is_integral_v<T> && sizeof(T) < 4, z32s, T>;
    using Taken = std::conditional_t<std::is_class_v<T>, const T*, Given>;
};
template <class T>
requires requires { typename T::Value; }
struct Accessed<T> {
    using Given = typename T::Value;
    using Taken = typename T::Value;
};
template <z64u capacity> struct Accessed<char[capacity]> {
    using Given = const char*;
    using Taken = const char*;
};
template <class T> using Given = typename Accessed<T>::Given;
template <class T> using Taken = typename Accessed<T>::Taken;

// What every setter does. A type of field that needs more has an overload with its class in place of `void`.
template <class T> zResult storeField(void*, T& field, Taken<T> value) {
    if constexpr (std::is_array_v<T>) {
        return zStrCopy(field, sizeof field, value);
    } else if constexpr (std::is_class_v<T> && std::is_pointer_v<Taken<T>>) {
        if (!value) return zFailure_BadArgument;
        field = *value;
    } else {
        field = T(value);
    }
    return 1;
}

// For blocks that come from outside: texts end within their field, counts fit their table.
template <class T> void repairField(T& field) {
    if constexpr (std::is_same_v<std::remove_extent_t<T>, char>)
        field[sizeof field - 1] = 0;
    else if constexpr (std::is_array_v<T>)
        for (auto& item : field) repairField(item);
    else if constexpr (requires { T::limit; })
        field = std::clamp<z32s>(field, 0, T::limit);
}

// ---- tables of records: what an index outside the table means

template <class T, z64u count> T* checked(T (&records)[count], z32s index) { // none
    return index >= 0 && z64u(index) < count ? records + index : nullptr;
}
template <class T, z64u count> T* orFirst(T (&records)[count], z32s index) {
    return index >= 0 && z64u(index) < count ? records + index : records;
}
template <class T, z64u count> T* clamped(T (&records)[count], z32s index) { // the nearest one
    return records + std::clamp<z32s>(index, 0, count - 1);
}

template <class T, class V> zResult storePart(T& part, const V& value) {
    if constexpr (std::is_array_v<T>)
        return zStrCopy(part, sizeof part, value);
    else
        part = static_cast<T>(value);
    return 1;
}

// ---- the fields of a block, each handed to USE(offset, type, name, default)

#define BLOCK_NONE(USE, offset, Type, Name, ...) USE(offset, Type, Name, __VA_ARGS__)
#define BLOCK_GET BLOCK_NONE
#define BLOCK_PUT BLOCK_NONE
#define BLOCK_SET BLOCK_NONE
#define BLOCK_REF BLOCK_NONE
#define BLOCK_VALUE BLOCK_NONE
#define BLOCK_EDIT(USE, offset, Type, Name, Flag, ...)                                                       \
    USE(offset, Type, Name, __VA_ARGS__) USE(offset + sizeof(Type), z32s, Flag, )
#define BLOCK_GAP(USE, offset, size) USE(offset, z8u[size], gap##offset, )
#define BLOCK_GET_AS(USE, ...)
#define BLOCK_PUT_AS(USE, ...)
#define BLOCK_SET_AS(USE, ...)
#define BLOCK_EDIT_AS(USE, ...)
#define BLOCK_GET_POSE(USE, ...)
#define BLOCK_PUT_POSE(USE, ...)
#define BLOCK_GET_SIZE(USE, ...)
#define BLOCK_PUT_SIZE(USE, ...)
#define BLOCK_GET_AT(USE, ...)
#define BLOCK_PUT_AT(USE, ...)
#define BLOCK_PUT_OF(USE, ...)
#define BLOCK_SET_AT(USE, ...)
#define BLOCK_SET_OF(USE, ...)
#define BLOCK_REF_AT(USE, ...)
#define BLOCK_POSE_OF(USE, ...)

#define MEMBER(offset, Type, Name, ...) std::type_identity_t<Type> Name{__VA_ARGS__};
#define PROVE(offset, Type, Name, ...) static_assert(offsetof(Block, Name) == offset, #Name " has moved");
#define REPAIR(offset, Type, Name, ...) repairField(block.Name);

// clang-format off
// These hand each part of a pose or a size to ACCESSOR(..., type, name, field).
#define EACH_AXIS(ACCESSOR, Name, field, ...)                                                                \
    ACCESSOR(__VA_ARGS__, z64f, Name##X, field.X) ACCESSOR(__VA_ARGS__, z64f, Name##Y, field.Y)              \
    ACCESSOR(__VA_ARGS__, z64f, Name##Z, field.Z) ACCESSOR(__VA_ARGS__, z64f, Name##A, field.A)              \
    ACCESSOR(__VA_ARGS__, z64f, Name##B, field.B) ACCESSOR(__VA_ARGS__, z64f, Name##C, field.C)
#define EACH_SIZE(ACCESSOR, Name, field, ...)                                                                \
    ACCESSOR(__VA_ARGS__, z64f, Name##X, field.x) ACCESSOR(__VA_ARGS__, z64f, Name##Y, field.y)              \
    ACCESSOR(__VA_ARGS__, z64f, Name##Z, field.z)

// ---- declarations

#define DECLARE_GET_AS(Class, Type, Name, field) SXL_API Given<Type> Class##_##Name(Class* object);
#define DECLARE_PUT_AS(Class, Type, Name, field)                                                             \
    SXL_API zResult Class##_Set##Name(Class* object, Taken<Type> value);
#define DECLARE_SET_AS(Class, ...) DECLARE_GET_AS(Class, __VA_ARGS__) DECLARE_PUT_AS(Class, __VA_ARGS__)
#define DECLARE_EDIT_AS(Class, Type, Name, field, Flag)                                                      \
    SXL_API zResult Class##_Set##Name(Class* object, Taken<Type> value, z32s editable);
#define DECLARE_GET_POSE(Class, Name, field) EACH_AXIS(DECLARE_GET_AS, Name, field, Class)
#define DECLARE_PUT_POSE(Class, Name, field) EACH_AXIS(DECLARE_PUT_AS, Name, field, Class)
#define DECLARE_GET_SIZE(Class, Name, field) EACH_SIZE(DECLARE_GET_AS, Name, field, Class)
#define DECLARE_PUT_SIZE(Class, Name, field) EACH_SIZE(DECLARE_PUT_AS, Name, field, Class)

#define DECLARE_NONE(Class, ...)
#define DECLARE_GAP(Class, ...)
#define DECLARE_GET(Class, offset, Type, Name, ...) DECLARE_GET_AS(Class, Type, Name, )
#define DECLARE_PUT(Class, offset, Type, Name, ...) DECLARE_PUT_AS(Class, Type, Name, )
#define DECLARE_SET(Class, offset, Type, Name, ...)                                                          \
    DECLARE_GET_AS(Class, Type, Name, ) DECLARE_PUT_AS(Class, Type, Name, )
#define DECLARE_EDIT(Class, offset, Type, Name, Flag, ...)                                                   \
    DECLARE_GET_AS(Class, Type, Name, ) DECLARE_GET_AS(Class, z32s, Flag, )                                  \
    DECLARE_EDIT_AS(Class, Type, Name, , )
#define DECLARE_REF(Class, offset, Type, Name, ...)                                                          \
    SXL_API Type* Class##_##Name(Class* object); DECLARE_PUT_AS(Class, Type, Name, )
#define DECLARE_VALUE(Class, offset, Type, Name, ...)                                                        \
    DECLARE_GET_AS(Class, Type, Name, ) SXL_API zResult Class##_Set##Name(Class* object, Type value);

#define DECLARE_GET_AT(Class, rule, Type, Name, part)                                                        \
    SXL_API Given<Type> Class##_##Name(Class* object, z32s index);
#define DECLARE_PUT_AT(Class, rule, Type, Name, part)                                                        \
    SXL_API zResult Class##_Set##Name(Class* object, z32s index, Given<Type> value);
#define DECLARE_PUT_OF(Class, rule, Type, Name, part)                                                        \
    SXL_API zResult Class##_Set##Name(Class* object, Given<Type> value, z32s index);
#define DECLARE_SET_AT(Class, ...) DECLARE_GET_AT(Class, __VA_ARGS__) DECLARE_PUT_AT(Class, __VA_ARGS__)
#define DECLARE_SET_OF(Class, ...) DECLARE_GET_AT(Class, __VA_ARGS__) DECLARE_PUT_OF(Class, __VA_ARGS__)
#define DECLARE_REF_AT(Class, rule, Type, Name, part)                                                        \
    SXL_API Type* Class##_##Name(Class* object, z32s index);                                                 \
    SXL_API zResult Class##_Set##Name(Class* object, z32s index, const Type* value);
#define DECLARE_POSE_OF(Class, rule, Name, part) EACH_AXIS(DECLARE_SET_OF, Name, part, Class, rule)

// ---- definitions. `in` is the member of the class that holds the fields.

#define DEFINE_GET_AS(Class, in, Type, Name, field)                                                          \
    Given<Type> Class##_##Name(Class* object) {                                                              \
        CHECK(object);                                                                                       \
        return object->in.field;                                                                             \
    }
#define DEFINE_PUT_AS(Class, in, Type, Name, field)                                                          \
    zResult Class##_Set##Name(Class* object, Taken<Type> value) {                                            \
        CHECK(object);                                                                                       \
        return storeField(object, object->in.field, value);                                                  \
    }
#define DEFINE_SET_AS(Class, in, ...)                                                                        \
    DEFINE_GET_AS(Class, in, __VA_ARGS__) DEFINE_PUT_AS(Class, in, __VA_ARGS__)
#define DEFINE_EDIT_AS(Class, in, Type, Name, field, Flag)                                                   \
    zResult Class##_Set##Name(Class* object, Taken<Type> value, z32s editable) {                             \
        CHECK(object);                                                                                       \
        object->in.Flag = editable;                                                                          \
        return storeField(object, object->in.field, value);                                                  \
    }
#define DEFINE_GET_POSE(Class, in, Name, field) EACH_AXIS(DEFINE_GET_AS, Name, field, Class, in)
#define DEFINE_PUT_POSE(Class, in, Name, field) EACH_AXIS(DEFINE_PUT_AS, Name, field, Class, in)
#define DEFINE_GET_SIZE(Class, in, Name, field) EACH_SIZE(DEFINE_GET_AS, Name, field, Class, in)
#define DEFINE_PUT_SIZE(Class, in, Name, field) EACH_SIZE(DEFINE_PUT_AS, Name, field, Class, in)

#define DEFINE_NONE(Class, in, ...)
#define DEFINE_GAP(Class, in, ...)
#define DEFINE_GET(Class, in, offset, Type, Name, ...) DEFINE_GET_AS(Class, in, Type, Name, Name)
#define DEFINE_PUT(Class, in, offset, Type, Name, ...) DEFINE_PUT_AS(Class, in, Type, Name, Name)
#define DEFINE_SET(Class, in, offset, Type, Name, ...)                                                       \
    DEFINE_GET_AS(Class, in, Type, Name, Name) DEFINE_PUT_AS(Class, in, Type, Name, Name)
#define DEFINE_EDIT(Class, in, offset, Type, Name, Flag, ...)                                                \
    DEFINE_GET_AS(Class, in, Type, Name, Name)                                                               \
    DEFINE_GET_AS(Class, in, z32s, Flag, Flag)                                                               \
    DEFINE_EDIT_AS(Class, in, Type, Name, Name, Flag)
#define DEFINE_REF(Class, in, offset, Type, Name, ...)                                                       \
    Type* Class##_##Name(Class* object) {                                                                    \
        CHECK(object);                                                                                       \
        return &object->in.Name;                                                                             \
    }                                                                                                        \
    DEFINE_PUT_AS(Class, in, Type, Name, Name)
#define DEFINE_VALUE(Class, in, offset, Type, Name, ...)                                                     \
    DEFINE_GET_AS(Class, in, Type, Name, Name)                                                               \
    zResult Class##_Set##Name(Class* object, Type value) {                                                   \
        CHECK(object);                                                                                       \
        return storeField(object, object->in.Name, &value);                                                  \
    }

// Here `in` is the table of the records.
#define DEFINE_GET_AT(Class, in, rule, Type, Name, part)                                                     \
    Given<Type> Class##_##Name(Class* object, z32s index) {                                                  \
        CHECK(object);                                                                                       \
        const auto* record = rule(object->in, index);                                                        \
        return record ? Given<Type>(record->part) : Given<Type>{};                                           \
    }
#define DEFINE_PUT_IN(Class, in, rule, Name, part, ...)                                                      \
    zResult Class##_Set##Name(Class* object, __VA_ARGS__) {                                                  \
        CHECK(object);                                                                                       \
        auto* record = rule(object->in, index);                                                              \
        return record ? storePart(record->part, value) : 1;                                                  \
    }
#define DEFINE_PUT_AT(Class, in, rule, Type, Name, part)                                                     \
    DEFINE_PUT_IN(Class, in, rule, Name, part, z32s index, Given<Type> value)
#define DEFINE_PUT_OF(Class, in, rule, Type, Name, part)                                                     \
    DEFINE_PUT_IN(Class, in, rule, Name, part, Given<Type> value, z32s index)
#define DEFINE_SET_AT(Class, in, rule, ...)                                                                  \
    DEFINE_GET_AT(Class, in, rule, __VA_ARGS__) DEFINE_PUT_AT(Class, in, checked, __VA_ARGS__)
#define DEFINE_SET_OF(Class, in, rule, ...)                                                                  \
    DEFINE_GET_AT(Class, in, rule, __VA_ARGS__) DEFINE_PUT_OF(Class, in, checked, __VA_ARGS__)
#define DEFINE_REF_AT(Class, in, rule, Type, Name, part)                                                     \
    Type* Class##_##Name(Class* object, z32s index) {                                                        \
        CHECK(object);                                                                                       \
        auto* record = rule(object->in, index);                                                              \
        return record ? &record->part : nullptr;                                                             \
    }                                                                                                        \
    zResult Class##_Set##Name(Class* object, z32s index, const Type* value) {                                \
        CHECK(object);                                                                                       \
        auto* record = checked(object->in, index);                                                           \
        return record ? storeField(object, record->part, value) : 1;                                         \
    }
#define DEFINE_POSE_OF(Class, in, rule, Name, part) EACH_AXIS(DEFINE_SET_OF, Name, part, Class, in, rule)
// clang-format on
