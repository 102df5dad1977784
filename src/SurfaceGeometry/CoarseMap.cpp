#include "SurfaceGeometry/CoarseMap.h"

#include "Filtering/PixelNoise.h"
#include "Platform/Numbers.h"

#include <algorithm>
#include <cmath>

zResult CoarseMap::make(const Map<z32s>& all, const Map<z16s>& valid, zPoint3d64f allScale,
                        zPoint3d64f allOffset, zPoint64f pitch) {
    constexpr z64s smallest = 16;
    const auto stepOf = [](z64f wanted, z64f given, z64s pixels) {
        return std::clamp<z64s>(toInt64(wanted / given), 1, std::max<z64s>(pixels / smallest, 1));
    };
    stepX_ = stepOf(pitch.x, allScale.x, all.columns);
    stepY_ = stepOf(pitch.y, allScale.y, all.rows);
    const z64s middleX = stepX_ / 2, middleY = stepY_ / 2;
    TRY(makeMap<z32s>(heightMap, all.rows / stepY_, all.columns / stepX_));
    TRY(makeMap<z16s>(maskMap, all.rows / stepY_, all.columns / stepX_));
    heights = mapOf<z32s>(heightMap), mask = mapOf<z16s>(maskMap);
    for (z64s y = 0; y < mask.rows; ++y)
        for (z64s x = 0; x < mask.columns; ++x) {
            const z64s row = y * stepY_ + middleY, column = x * stepX_ + middleX;
            heights.at(y, x) = all.at(row, column);
            mask.at(y, x) = valid.at(row, column);
        }
    scale = {allScale.x * z64f(stepX_), allScale.y * z64f(stepY_), allScale.z};
    offset = {allOffset.x + allScale.x * z64f(middleX), allOffset.y + allScale.y * z64f(middleY),
              allOffset.z};
    return 1;
}

// Closes single gaps within a shape, by what lies on both sides of them.
zResult CoarseMap::closeGaps(Owned<zArray2>& closedHeights, Owned<zArray2>& closedMask) const {
    constexpr z32s fewestAround = 5;
    TRY(makeMap<z32s>(closedHeights, mask.rows, mask.columns));
    TRY(makeMap<z16s>(closedMask, mask.rows, mask.columns));
    const Map<z32s> newHeights = mapOf<z32s>(closedHeights);
    const Map<z16s> labels = mapOf<z16s>(closedMask);
    std::copy_n(heights.data, mask.count(), newHeights.data);
    std::copy_n(mask.data, mask.count(), labels.data);
    for (z64s y = 1; y + 1 < mask.rows; ++y)
        for (z64s x = 1; x + 1 < mask.columns; ++x) {
            if (mask.at(y, x) > 0) continue;
            z16s label = 0;
            z32s around = 0;
            bool isOne = true;
            for (z64s i = 0; i < 9; ++i) {
                const z16s other = mask.at(y + i / 3 - 1, x + i % 3 - 1);
                if (other <= 0) continue;
                isOne = isOne && (label == 0 || label == other);
                label = other;
                ++around;
            }
            if (!isOne || around < fewestAround) continue;
            constexpr z64s ways[][2] = {{0, 1}, {1, 0}, {1, 1}, {1, -1}};
            for (const auto& [down, right] : ways) {
                if (mask.at(y + down, x + right) <= 0 || mask.at(y - down, x - right) <= 0) continue;
                labels.at(y, x) = label;
                newHeights.at(y, x) =
                    z32s((z64s(heights.at(y + down, x + right)) + heights.at(y - down, x - right)) / 2);
                break;
            }
        }
    return 1;
}

zResult CoarseMap::spread(RvoJobQueue* queue, const Map<z32s>& all, const Map<z16s>& valid) const {
    constexpr z64f nearest = 0.1, deviations = 5; // of the coarse pixels' distance, and of the noise
    if (!isReduced()) {
        std::copy_n(mask.data, mask.count(), valid.data);
        return 1;
    }
    Owned<zArray2> closedHeights, closedMask;
    TRY(closeGaps(closedHeights, closedMask));
    const Map<z32s> coarseHeights = mapOf<z32s>(closedHeights);
    const Map<z16s> labels = mapOf<z16s>(closedMask);
    z64f noise = 0;
    TRY(findPixelNoise(all, valid, &noise));
    const z64f farthest = nearest * std::max(scale.x, scale.y) / scale.z + deviations * noise;
    const auto spreadRow = [&](z64s y, z64s row) {
        const z64f down = z64f(y - stepY_ / 2 - row * stepY_) / z64f(stepY_);
        const z32s *const above = coarseHeights.row(row), *const below = coarseHeights.row(row + 1),
                          *const own = all.row(y);
        z16s* const pixels = valid.row(y);
        const auto heightAt = [&](z64s x) { return above[x] + down * (z64f(below[x]) - above[x]); };
        for (z64s x = 1; x + 2 < labels.columns; ++x) {
            const z16s label = labels.at(row, x);
            if (label <= 0) continue;
            const auto isSame = [&](z64s column) {
                bool all = true;
                for (z64s i = row - 1; i <= row + 2; ++i) all &= labels.at(i, column) == label;
                return all;
            };
            if (!(isSame(x + 2) && isSame(x - 1) && isSame(x) && isSame(x + 1))) continue;
            const z64f left = heightAt(x), slope = (heightAt(x + 1) - left) / z64f(stepX_);
            const z64s first = x * stepX_ + stepX_ / 2;
            for (z64s i = 0; i < stepX_; ++i)
                if (pixels[first + i] > 0 && std::abs(own[first + i] - left - slope * z64f(i)) < farthest)
                    pixels[first + i] = z16s(-label);
        }
    };
    return runInBands(queue, valid.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y) {
            const z64s row = (y + stepY_ - stepY_ / 2) / stepY_ - 1;
            if (row >= 1 && row + 2 < labels.rows) spreadRow(y, row);
            std::transform(valid.row(y), valid.row(y) + valid.columns, valid.row(y),
                           [](z16s label) { return label < 0 ? z16s(-label) : z16s(0); });
        }
        return 1;
    });
}
