/*
 * Fills gaps ring by ring from seen cells within the outline, which grows along; `known` stays as
 * it was, so filled cells still count as unseen.
 */
#include "VolumeGeometry/Chamber/HiddenPlaces.x.h"

// From the rims of the gaps to their middles, each cell becomes the mean of its neighbours that are known.
zResult spreadIntoGaps(Map<z32s> heights, Map<z8u> known, ChamberOutline& outline) {
    constexpr z32s widestShadow = 16; // cells
    Buffer<z8u>& isInside = outline.isInside;
    Buffer<z8u> isFilled;
    Buffer<z32s> waiting, next, filled;
    TRY(isFilled.allocate(heights.count()));
    // The map's border is left out, so all four neighbours exist.
    for (z64s y = 1; y + 1 < heights.rows; ++y)
        for (z64s x = 1; x + 1 < heights.columns; ++x) {
            const z32s i = z32s(y * heights.columns + x);
            isFilled[i] = isInside[i] && known.data[i];
            if (!known.data[i]) TRY(waiting.append(i));
        }
    // Ends with the first round that fills nothing; what no ring reached keeps its height.
    for (z32s round = 0; round == 0 || !filled.empty(); ++round) {
        next.clear();
        filled.clear();
        for (const z32s i : waiting) {
            // Rounds 0 to 15 may fill cells outside, so the outline grows by 16 cells at most.
            if (!isInside[i] && round >= widestShadow) continue;
            z64f sum = 0, count = 0;
            for (const z64s other : {z64s(-1), z64s(1), -heights.columns, heights.columns})
                if (isFilled[i + other]) sum += heights.data[i + other], count += 1;
            if (count > 0) heights.data[i] = roundInt32(sum / count);
            TRY((count > 0 ? filled : next).append(i));
        }
        // Only now, or cells would lean on others of their own round and depend on their order.
        for (const z32s i : filled) isFilled[i] = isInside[i] = 1;
        std::swap(waiting, next);
    }
    return 1;
}
