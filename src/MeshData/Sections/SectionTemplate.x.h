// Compares a section with an earlier one, its template.
#pragma once

#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"

struct SectionSearch {
    z64f spacing; // of the section's points
    z64f width;   // how far from the template the section may be
};

// One point for each of the template's, where the section crosses the template's normal, and its deviation
// along that. Points between measured ones less than ten steps apart are interpolated, the others missing.
// The template's points get their deviations, too. `fits` is false, and nothing changed, when no
// point of the section lies near the template.
zResult compareSection(const Buffer<RvoProfilePoint>& section, Items<RvoProfilePoint> reference,
                       SectionSearch search, Buffer<RvoProfilePoint>& compared, bool& fits);
