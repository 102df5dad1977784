#pragma once

#include "ElementTree/RVOElement.h"

// After a run that left no message: tells why the first result in use is missing, if one is.
zResult tellMissingResult(RvoElement* element);
