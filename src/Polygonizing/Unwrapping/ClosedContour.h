// The outline of a part at one height: the ellipse that it is like, and its radii about the middle of that.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Fits/ConicFit.h"

struct ClosedContour {
    static constexpr z64s columns = 2048; // of a full turn

    FittedConic ellipse;         // the angle of a round one is 0
    z64f deviation = 0;          // of the outline from the ellipse, mm
    z64f radii[columns] = {};    // from the long axis on; gaps are filled
    bool isFilled[columns] = {}; // of these radii: nothing was seen there
    bool isHidden[columns] = {}; // of the given radii: by a jaw or a wall beside the part
    z64f leftOut[columns] = {};  // like `radii`, but what was seen of the hidden ones; 0 elsewhere

    // From radii about any axis inside, at as many equal steps; 0 where nothing was seen. False when too
    // little was.
    bool fit(const z64f* seen);

private:
    void findHidden(const z64f* seen, z64f x, z64f y, z64f limit);
};

// The same outline about another place, which lies at (x, y), from the direction `angle` on. 0 in gaps.
void moveOutline(const z64f* seen, z64f x, z64f y, z64f angle, z64f* radii);
