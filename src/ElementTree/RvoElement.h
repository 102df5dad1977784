// The old name of this header.
#pragma once

#include "ElementTree/RVOElement.h"
