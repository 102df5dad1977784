// Parts that were cut into the same pieces again and again.
#pragma once

#include "Platform/Class.h"

// A few parts never touch twice in exactly the same way. So two pieces that do are one part each time, and so
// are two that together look like another part, unless most pieces of their size lie otherwise. Discs touch
// in one way only, and blocks in a row may all touch alike: they stay apart. Labels count from 1.
zResult joinRepeats(const Map<z16s>& labels, z64f rowPitch, z32s& count);
