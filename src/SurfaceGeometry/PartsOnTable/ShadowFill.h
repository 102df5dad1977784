// Fills what lies in the shadow of something higher.
#pragma once

#include "Platform/Class.h"

struct RvoJobQueue;

// Where a gap ends at something high and begins at something lower, the lower surface goes on in its shadow:
// its pixels get that height, and their mask becomes 1. Above `lowest`, where parts begin, only within one
// part as it is seen: the ground between two parts may lie in shadow as well. Gaps in one surface stay, as
// they may be holes. Edges lie in the middle of narrow gaps. Where gaps lie on all sides of most
// parts, they are flanks too steep to be seen, and slope as far as the narrowest goes. The mask is 0 for
// pixels without data.
zResult fillShadows(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, z32s lowest,
                    const zPoint3d64f& scale);
