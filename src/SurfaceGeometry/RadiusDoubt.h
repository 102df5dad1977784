// From one side, what is oval looks like something round of another radius. But it leaves traces of that in
// the distances of its pixels.
#pragma once

#include "InfoManage/Items/RvoElementItem.h"
#include "Utilities/NormalEquations.h"

// How far the radius may be off, beyond what noise causes, which has patches of some pixels. `form` explains
// the distances by another radius, its first unknown, by another place, and by the waves of an oval. 0 when
// too little is seen to tell, such as the top of a dome.
template <z32s unknowns> z64f doubtOfRadius(LinearFit<unknowns>& form, z64f noise) {
    constexpr z64f patches = 10, loosest = 600;
    z64f found[unknowns];
    if (!form.solve(found) || !(form.looseness(0) < loosest * loosest)) return 0;
    return std::max(std::abs(found[0]) - patches * noise * std::sqrt(form.looseness(0) / form.weight()), 0.0);
}

// Says so, if it matters. With too much doubt the item has no value.
zResult tellOfDoubt(const RvoElementItem* item, z64f radius, z64f doubt, bool& isRefused);
