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
//
// and these lines have other columns:
//
//     FIELD(GAP, 0x0AA4, 4)                                             unused bytes
//     FIELD(GET_AS, z32s, SmoothingUsed, Filter.SmoothingUsed)          one more getter, here for a part
//     FIELD(PUT_AS, z64f, WorkingScaleX, WorkingScale.x)                one more setter
//     FIELD(EDIT_AS, z32s, Mode, WorkingMode, WorkingModeEditable)      one more setter with a flag
//     FIELD(PUT_POSE, SensorCoord, SensorCoordinate)                    setters for the X to C of a pose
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

#include "Platform/Class.h"

#include <algorithm>

// A number that is a type of its own, so that its field can have its own limits or its own setter.
struct OwnNumber {
    constexpr OwnNumber(z32s number_ = 0) : number(number_) {}
    constexpr operator z32s() const { return number; }
    z32s number;
};
// The used entries of a table that has `limit_` of them.
template <z32s limit_> struct Count : OwnNumber {
    static constexpr z32s limit = limit_;
    using OwnNumber::OwnNumber;
};

// What accessors give and take. Texts are pointers, records are given by value and taken by address.
template <class T> struct Accessed {
    static constexpr bool isNumber = !std::is_class_v<T> || std::is_base_of_v<OwnNumber, T>;
    using Given = std::conditional_t<std::is_base_of_v<OwnNumber, T>, z32s, T>;
    using Taken = std::conditional_t<isNumber, Given, const T*>;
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
        zStrCopy(field, sizeof field, value);
    } else if constexpr (Accessed<T>::isNumber) {
        field = value;
    } else {
        if (!value) return zFailure_BadArgument;
        field = *value;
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

// ---- the fields of a block, each handed to USE(offset, type, name, default)

#define BLOCK_NONE(USE, offset, Type, Name, ...) USE(offset, Type, Name, __VA_ARGS__)
#define BLOCK_GET BLOCK_NONE
#define BLOCK_PUT BLOCK_NONE
#define BLOCK_SET BLOCK_NONE
#define BLOCK_REF BLOCK_NONE
#define BLOCK_EDIT(USE, offset, Type, Name, Flag, ...)                                                       \
    USE(offset, Type, Name, __VA_ARGS__) USE(offset + sizeof(Type), z32s, Flag, )
#define BLOCK_GAP(USE, offset, size) USE(offset, z8u[size], gap##offset, )
#define BLOCK_GET_AS(USE, ...)
#define BLOCK_PUT_AS(USE, ...)
#define BLOCK_EDIT_AS(USE, ...)
#define BLOCK_PUT_POSE(USE, ...)

#define MEMBER(offset, Type, Name, ...) std::type_identity_t<Type> Name{__VA_ARGS__};
#define PROVE(offset, Type, Name, ...) static_assert(offsetof(Block, Name) == offset, #Name " has moved");
#define REPAIR(offset, Type, Name, ...) repairField(block.Name);

// ---- declarations

// clang-format off
#define DECLARE_GET_AS(Class, Type, Name, field) SXL_API Given<Type> Class##_##Name(Class* object);
#define DECLARE_PUT_AS(Class, Type, Name, field)                                                             \
    SXL_API zResult Class##_Set##Name(Class* object, Taken<Type> value);
#define DECLARE_EDIT_AS(Class, Type, Name, field, Flag)                                                      \
    SXL_API zResult Class##_Set##Name(Class* object, Taken<Type> value, z32s editable);
#define DECLARE_PUT_POSE(Class, Name, field)                                                                 \
    DECLARE_PUT_AS(Class, z64f, Name##X, ) DECLARE_PUT_AS(Class, z64f, Name##Y, )                            \
    DECLARE_PUT_AS(Class, z64f, Name##Z, ) DECLARE_PUT_AS(Class, z64f, Name##A, )                            \
    DECLARE_PUT_AS(Class, z64f, Name##B, ) DECLARE_PUT_AS(Class, z64f, Name##C, )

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
#define DEFINE_EDIT_AS(Class, in, Type, Name, field, Flag)                                                   \
    zResult Class##_Set##Name(Class* object, Taken<Type> value, z32s editable) {                             \
        CHECK(object);                                                                                       \
        object->in.Flag = editable;                                                                          \
        return storeField(object, object->in.field, value);                                                  \
    }
#define DEFINE_PUT_POSE(Class, in, Name, field)                                                              \
    DEFINE_PUT_AS(Class, in, z64f, Name##X, field.X) DEFINE_PUT_AS(Class, in, z64f, Name##Y, field.Y)        \
    DEFINE_PUT_AS(Class, in, z64f, Name##Z, field.Z) DEFINE_PUT_AS(Class, in, z64f, Name##A, field.A)        \
    DEFINE_PUT_AS(Class, in, z64f, Name##B, field.B) DEFINE_PUT_AS(Class, in, z64f, Name##C, field.C)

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
// clang-format on
