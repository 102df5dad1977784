#pragma once

#include "ElementTree/RVOElement.h"

// After a run that left no message: tells why the first result in use is missing, if one is. A message that
// stood before, as of the input, stays.
zResult tellMissingResult(RvoElement* element);
zResult tellNotStarted(RvoElement* element); // instead of a run, unless a message stands
