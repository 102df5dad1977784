// The settings of a chamber, its valves and its spark plugs.
#pragma once

#include "Platform/Declare.h"

#define DECLARE_SETTING(Class, Type, Name)                                                                   \
    SXL_API Type Class##_##Name(Class* object);                                                              \
    SXL_API zResult Class##_Set##Name(Class* object, Type value);
#define DECLARE_HOLE_SETTING(Class, Type, Name)                                                              \
    SXL_API Type Class##_##Name(Class* object, z32u index);                                                  \
    SXL_API zResult Class##_Set##Name(Class* object, Type value, z32u index);
