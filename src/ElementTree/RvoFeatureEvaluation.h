// Sends a feature to the evaluator of its type.
#pragma once

#include "ElementTree/RVOElement.h"

struct RvoElemFeature;

// Does nothing for a feature that isn't used or was evaluated in this run already.
SXL_API zResult RvoElement_EvaluateFeature(RvoElement* element, RvoElemFeature* feature);
