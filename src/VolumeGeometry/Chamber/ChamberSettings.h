// The accessors of the classes that have the settings of a chamber: ChamberSettings.fields.h lists them.
#pragma once

#include "Platform/Declare.h"

#define DECLARE_SETTING(Class, Type, Name)                                                                   \
    SXL_API Type Class##_##Name(Class* object);                                                              \
    SXL_API zResult Class##_Set##Name(Class* object, Type value);
#define DECLARE_HOLE_SETTING(Class, Type, Name)                                                              \
    SXL_API Type Class##_##Name(Class* object, z32u index);                                                  \
    SXL_API zResult Class##_Set##Name(Class* object, Type value, z32u index);
