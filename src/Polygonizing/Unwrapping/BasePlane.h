// How a part stands that was unrolled about an axis: upright on what runs around it, a step or a dark line.
#pragma once

#include "Polygonizing/Unwrapping/PartFaces.h"

enum class BaseMark { None, DarkLine, Step, StepAndLine };
BaseMark baseMarkOf(const RvoElementItem* item);

// Turns the part's axis square to the plane of the mark, whose height becomes 0, and unrolls the part. Looks
// up to `reach` millimetres above and below height 0; for a dark line alone, all over the part. Without a
// mark the axis stays.
zResult standOnMark(PartMap& part, BaseMark mark, z64f reach, bool& isFound);
