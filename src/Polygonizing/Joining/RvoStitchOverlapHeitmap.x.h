#pragma once

#include "Polygonizing/Joining/RvoStitchOverlapHeitmap.h"

// Whether the last map is empty as no part has come to its end: the belt itself was seen.
bool awaitsPart(const RvoStitchOverlapHeitmap* tool);
