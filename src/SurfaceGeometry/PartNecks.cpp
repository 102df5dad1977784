// Each pixel has a depth: how far it is from the outline. Pixels are put down from the deepest ones on:
// islands grow, and meet at the narrow places between them.
#include "SurfaceGeometry/PartNecks.h"

#include "Platform/Numbers.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

struct Island {
    z32s host = 0; // the island that it belongs to, or its own number
    z32s peak = 0; // depth
    z64s pixels = 0;
};

class Necks {
public:
    Necks(const Map<z16s>& labels, const PartSearch& search) : labels_(labels), search_(search) {}

    zResult find(Buffer<z64s>& necks) {
        TRY(measureDepths());
        TRY(sortPixels());
        TRY(islandOf_.allocate(labels_.count()));
        TRY(islands_.append({})); // none
        for (const z32s pixel : order_) {
            bool isNeck = false;
            TRY(putDown(pixel, isNeck));
            if (isNeck) TRY(necks.append(pixel));
        }
        return 1;
    }

private:
    static constexpr z32s unit = 3; // a pixel

    // Steps aslant count 4/3.
    zResult measureDepths() {
        const z64s rows = labels_.rows, columns = labels_.columns;
        const z32s down = std::max(1, toInt32(unit * search_.scale.y / search_.scale.x)),
                   aslant = toInt32(std::hypot(unit, down) * 0.943);
        TRY(depths_.allocate(labels_.count()));
        const auto measure = [&](z64s y, z64s x, z64s step, z32s most) {
            z32s& own = depths_[y * columns + x];
            const auto at = [&](z64s v, z64s u, z32s length) {
                const bool isOn =
                    v >= 0 && u >= 0 && v < rows && u < columns && labels_.at(v, u) == labels_.at(y, x);
                return (isOn ? depths_[v * columns + u] : 0) + length;
            };
            own = labels_.at(y, x) > 0
                      ? std::min({most, at(y, x + step, unit), at(y + step, x, down),
                                  at(y + step, x + step, aslant), at(y + step, x - step, aslant)})
                      : 0;
        };
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x) measure(y, x, -1, 1 << 20);
        for (z64s y = rows - 1; y >= 0; --y)
            for (z64s x = columns - 1; x >= 0; --x) measure(y, x, 1, depths_[y * columns + x]);
        return 1;
    }
    zResult sortPixels() {
        Buffer<z64s> first; // of each depth, the deepest ones first
        const z32s deepest = *std::max_element(depths_.begin(), depths_.end());
        TRY(first.allocate(deepest + 2));
        for (const z32s depth : depths_) ++first[deepest - depth + 1];
        std::partial_sum(first.begin(), first.end(), first.begin());
        TRY(order_.allocate(first[deepest]));
        for (z64s i = 0; i < depths_.size(); ++i)
            if (depths_[i] > 0) order_[first[deepest - depths_[i]]++] = z32s(i);
        return 1;
    }
    zResult putDown(z32s pixel, bool& isNeck) {
        const z32s columns = z32s(labels_.columns), x = pixel % columns;
        z32s own = 0;
        for (z32s v = -1; v <= 1; ++v)
            for (z32s u = -1; u <= 1; ++u) {
                const z32s next = pixel + v * columns + u;
                if (x + u < 0 || x + u >= columns || next < 0 || next >= labels_.count() ||
                    islandOf_[next] == 0 || labels_.data[next] != labels_.data[pixel])
                    continue;
                const z32s other = hostOf(islandOf_[next]);
                own = own == 0 || own == other ? other : meet(own, other, pixel, isNeck);
            }
        if (own == 0) {
            own = z32s(islands_.size());
            TRY(islands_.append({own, depths_[pixel], 0}));
        }
        islandOf_[pixel] = own;
        ++islands_[own].pixels;
        return 1;
    }
    z32s hostOf(z32s island) {
        while (islands_[island].host != island)
            island = islands_[island].host = islands_[islands_[island].host].host;
        return island;
    }
    // The higher island takes in the other one.
    z32s meet(z32s a, z32s b, z32s pixel, bool& isNeck) {
        constexpr z64f narrower = 2.2; // one part is seldom as weak
        if (islands_[a].peak < islands_[b].peak) std::swap(a, b);
        const z64s pixels = std::min(islands_[a].pixels, islands_[b].pixels);
        isNeck |= islands_[b].peak > narrower * depths_[pixel] + unit && pixels > search_.fewestPixels &&
                  opensAt(pixel, a) && opensAt(pixel, b);
        islands_[a].pixels += islands_[b].pixels;
        islands_[b].host = a;
        return a;
    }

    // Parts that touch get wider at once. A shank between two heads has a length.
    bool opensAt(z32s pixel, z32s island) {
        constexpr z64f wider = 1.3, near = 3; // of half the width there
        const z32s depth = depths_[pixel];
        const z64f reach = near * depth / unit + 2;
        const z64s rows = z64s(reach * search_.scale.x / search_.scale.y), columns = z64s(reach),
                   y = pixel / labels_.columns, x = pixel % labels_.columns;
        for (z64s v = std::max<z64s>(y - rows, 0); v <= std::min(y + rows, labels_.rows - 1); ++v)
            for (z64s u = std::max<z64s>(x - columns, 0); u <= std::min(x + columns, labels_.columns - 1);
                 ++u)
                if (const z64s i = v * labels_.columns + u;
                    depths_[i] > wider * depth && islandOf_[i] > 0 && hostOf(islandOf_[i]) == island)
                    return true;
        return false;
    }

    const Map<z16s>& labels_;
    const PartSearch& search_;
    Buffer<z32s> depths_, islandOf_; // of each pixel
    Buffer<z32s> order_;             // pixels
    Buffer<Island> islands_;
};

}

zResult findNecks(const Map<z16s>& labels, const PartSearch& search, Buffer<z64s>& necks) {
    return Necks(labels, search).find(necks);
}
