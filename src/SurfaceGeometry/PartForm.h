// What parts look like, however they lie and whichever side is up.
#pragma once

#include "Platform/Class.h"

#include <algorithm>
#include <cmath>

// How far a part's pixels lie from its middle: the distances that equal shares of them don't exceed.
struct PartForm {
    static constexpr z32s shares = 16;
    z64f distances[shares];
    z64f size; // the root of its area

    bool isLike(const PartForm& other, z64f pixel) const {
        constexpr z64f alike = 0.025; // of the farthest
        if (std::abs(size - other.size) > 0.6 * alike * size + pixel / 4) return false;
        const z64f slack = alike * distances[shares - 1] + pixel / 2;
        for (z32s i = 0; i < shares; ++i)
            if (std::abs(distances[i] - other.distances[i]) > slack) return false;
        return true;
    }
};

// Of squared distances, which are sorted.
inline PartForm formOf(Buffer<z64f>& squares, z64f area) {
    PartForm form = {.size = std::sqrt(area)};
    std::sort(squares.begin(), squares.end());
    for (z32s i = 0; i < PartForm::shares && !squares.empty(); ++i)
        form.distances[i] = std::sqrt(squares[z64s((i + 0.5) / PartForm::shares * z64f(squares.size()))]);
    return form;
}
