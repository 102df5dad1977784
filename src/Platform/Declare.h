// What a public header needs to declare a class. Platform/Class.h is for the library's own sources.
#pragma once

#include "Platform/zBase.h"

template <class T> struct ClassRecord;

// Declares a class to the library and its hosts.
#define SXL_CLASS(Name)                                                                                      \
    struct Name;                                                                                             \
    SXL_API zType* xx##Name##_type;                                                                          \
    SXL_API zResult xx##Name##_Register(zAssembly* assembly, void* unused);                                  \
    SXL_API zResult Name##_VRelease(Name* object);                                                           \
    template <> struct ClassRecord<Name> {                                                                   \
        static zType* type() { return xx##Name##_type; }                                                     \
    }

// The same for a type that the platform layer registers itself.
#define SXL_BASIC_TYPE(Name)                                                                                 \
    template <> struct ClassRecord<Name> {                                                                   \
        static zType* type() { return xx##Name##_type; }                                                     \
    }
