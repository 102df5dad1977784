// Accessors of the fields of a stored block, one line a field.
//
// A class that keeps its settings in a block with fixed offsets lists them in a table file of its own,
// `<Class>.fields.h`:
//
//     FIELD(0x0980, z32s, VersionNo, 25, GET)
//
// offset in the block, type, name, default, and the accessors that the field has:
//     NONE   none, or written by hand
//     GET    <Class>_<Name>(object)
//     SET    that and <Class>_Set<Name>(object, value)
//     EDIT   that with a second argument for the field <Name>Editable, and the getter of that field
// The table is included wherever something is made from it: the block's members, the proof of their offsets,
// the declarations and the definitions.
#pragma once

#include "Platform/Class.h"

// A text is read as a pointer into the object, anything else by value.
template <class T> struct FieldValue { using type = T; };
template <z64u capacity> struct FieldValue<char[capacity]> { using type = const char*; };
template <class T> using ValueOf = typename FieldValue<T>::type;

template <class T> void storeField(T& field, const T& value) { field = value; }
template <z64u capacity> void storeField(char (&field)[capacity], const char* value) {
    zStrCopy(field, capacity, value);
}

#define MEMBER_FIELD(offset, Type, Name, initial, access) Type Name = initial;
#define PROVE_FIELD(Block, offset, Name) static_assert(offsetof(Block, Name) == (offset), #Name " has moved");

#define DECLARE_NONE(Class, Type, Name)
#define DECLARE_GET(Class, Type, Name) SXL_API ValueOf<Type> Class##_##Name(Class* object);
#define DECLARE_SET(Class, Type, Name)                                                                       \
    DECLARE_GET(Class, Type, Name)                                                                           \
    SXL_API zResult Class##_Set##Name(Class* object, ValueOf<Type> value);
#define DECLARE_EDIT(Class, Type, Name)                                                                      \
    DECLARE_GET(Class, Type, Name)                                                                           \
    DECLARE_GET(Class, z32s, Name##Editable)                                                                 \
    SXL_API zResult Class##_Set##Name(Class* object, ValueOf<Type> value, z32s editable);

// The class keeps the block in its member `block`.
#define DEFINE_NONE(Class, Type, Name)
#define DEFINE_GET(Class, Type, Name)                                                                        \
    ValueOf<Type> Class##_##Name(Class* object) {                                                            \
        CHECK(object);                                                                                       \
        return object->block.Name;                                                                           \
    }
#define DEFINE_SET(Class, Type, Name)                                                                        \
    DEFINE_GET(Class, Type, Name)                                                                            \
    zResult Class##_Set##Name(Class* object, ValueOf<Type> value) {                                          \
        CHECK(object);                                                                                       \
        storeField(object->block.Name, value);                                                               \
        return 1;                                                                                            \
    }
#define DEFINE_EDIT(Class, Type, Name)                                                                       \
    DEFINE_GET(Class, Type, Name)                                                                            \
    DEFINE_GET(Class, z32s, Name##Editable)                                                                  \
    zResult Class##_Set##Name(Class* object, ValueOf<Type> value, z32s editable) {                           \
        CHECK(object);                                                                                       \
        storeField(object->block.Name, value);                                                               \
        object->block.Name##Editable = editable;                                                             \
        return 1;                                                                                            \
    }
