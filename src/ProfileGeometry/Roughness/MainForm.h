// The form that most of a surface has. Steps, welds and chamfers bend that of least squares.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

struct MainForm {
    bool isOther = false; // than what was off already
    z64f deviation = 0;   // of most means over many pixels
};
// Takes it off heights that one of least squares is off already. What is marked with 0 doesn't count.
zResult subtractMainForm(RvoJobQueue* queue, const Map<z16s>& marks, const Map<z32f>& heights,
                         MainForm& form);
