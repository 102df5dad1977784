// Which pieces of a map belong together.
#pragma once

#include "Platform/Class.h"

#include <algorithm>

// The first piece of a group is its host.
class PieceGroups {
public:
    zResult start(z32s count) {
        TRY(host_.allocate(count + 1));
        for (z32s i = 0; i <= count; ++i) host_[i] = i;
        return 1;
    }
    z32s hostOf(z32s piece) const {
        while (host_[piece] != piece) piece = host_[piece];
        return piece;
    }
    bool unite(z32s a, z32s b) {
        a = hostOf(a), b = hostOf(b);
        if (a == b) return false;
        host_[std::max(a, b)] = std::min(a, b);
        return true;
    }
    // Numbers the groups in the order of their hosts.
    zResult relabel(const Map<z16s>& labels, z32s& count) const {
        Buffer<z16s> labelOf;
        TRY(labelOf.allocate(count + 1));
        z32s kept = 0;
        for (z32s i = 1; i <= count; ++i) labelOf[i] = hostOf(i) == i ? z16s(++kept) : labelOf[hostOf(i)];
        for (z64s i = 0; i < labels.count(); ++i)
            if (labels.data[i] > 0) labels.data[i] = labelOf[labels.data[i]];
        count = kept;
        return 1;
    }

private:
    Buffer<z32s> host_;
};
