// Steps, ramps, chamfers and wide things, which lie off the form of a profile.
#pragma once

#include "ProfileGeometry/Roughness/ProfileFamilies.h"

// Takes the marks of parts that lie clearly above or below the line or circle which most of a profile
// follows. The cut-off and the height step are in samples. `rough` is the roughness, with what such parts do
// to it.
zResult dropPartsOffForm(const z64f* heights, const z32f* rough, z64s count, z64f cutOff, z64f stepHeight,
                         z16s* marks);
