// Visits items and what they refer to, each once: references may share items and even lead in circles.
//
//     ReferenceWalk walk;
//     TRY(walk.visit(item, isUsed, before, after));   // and what only other calls have not reached yet
#pragma once

#include "InfoManage/Items/RvoElementItem.x.h"

#include <algorithm>

class ReferenceWalk {
public:
    // Calls `before` with an item when it is reached, and `after` when its references are done. What `enters`
    // refuses is left out, with everything behind it.
    template <class Enters, class Before, class After>
    zResult visit(RvoElementItem* first, Enters&& enters, Before&& before, After&& after) {
        struct Open {
            RvoElementItem* item;
            z64s next; // among its references
        };
        Buffer<Open> open;
        const auto reach = [&](RvoElementItem* item) -> zResult {
            if (!item || std::find(seen_.begin(), seen_.end(), item) != seen_.end() || !enters(item))
                return 1;
            TRY(seen_.append(item));
            TRY(before(item));
            return open.append({item, 0});
        };
        TRY(reach(first));
        while (!open.empty()) {
            Open& last = open[open.size() - 1];
            const Items<RvoElementItem*> references = referencesOf(*last.item);
            if (last.next < references.count) {
                TRY(reach(references[last.next++]));
            } else {
                RvoElementItem* const item = last.item;
                TRY(open.resize(open.size() - 1));
                TRY(after(item));
            }
        }
        return 1;
    }

    const Buffer<const RvoElementItem*>& seen() const { return seen_; }

private:
    Buffer<const RvoElementItem*> seen_;
};
