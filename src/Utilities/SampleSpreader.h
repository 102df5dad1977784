// Samples at any positions become a map: each one is spread over the pixels around it, with weights that fall
// off with the distance, and a pixel's height is the weighted mean. Samples that lie far off their
// surroundings are taken back before the means are formed.
#pragma once

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/RvoSubPixEllipseLut.h"

#include <algorithm>

class SampleSpreader {
public:
    // The weights must outlive the spreader.
    zResult setUp(RvoSubPixEllipseLut* weights, z64s width, z64s height) {
        TRY(RvoSubPixEllipseLut_CheckSetup(weights, 1));
        table_ = itemsOf<z16s>(RvoSubPixEllipseLut_Data(weights, 0)).data;
        reachX_ = RvoSubPixEllipseLut_ThickX(weights);
        reachY_ = RvoSubPixEllipseLut_ThickY(weights);
        positions_ = 1 << RvoSubPixEllipseLut_WidthShift(weights);
        threshold_ = RvoSubPixEllipseLut_Threshold(weights);
        width_ = width;
        height_ = height;
        if (width < 0 || height < 0) return zFailure_BadArgument;
        return pixels_.allocate(width * height);
    }

    // forEach(visit) calls visit(x, y, height) for all samples, each time in the same order; heights are
    // whole numbers or floats. Whether one is an outlier is told from the mean around it, without the
    // outliers before it.
    template <class ForEach, class IsOutlier> void spread(ForEach&& forEach, IsOutlier&& isOutlier) {
        forEach([&](z64f x, z64f y, auto height) {
            if (const Place place = placeOf(x, y)) add(place, height, 1);
        });
        forEach([&](z64f x, z64f y, auto height) {
            const Place place = placeOf(x, y);
            if (place && place.pixel->weight > 0 && isOutlier(place.pixel->mean(), height))
                add(place, height, -1);
        });
    }

    // Calls visit(index, mean) for the pixels that samples lie close to.
    template <class Visit> void forEachMean(Visit&& visit) const {
        for (z64s i = 0; i < pixels_.size(); ++i)
            if (pixels_[i].weight > threshold_) visit(i, pixels_[i].mean());
    }

private:
    struct Pixel {
        z64s sum = 0; // of height times weight
        z64s weight = 0;
        z64s mean() const { return sum / weight; }
    };
    struct Place {
        Pixel* pixel = nullptr;
        const z16s* weights = nullptr;
        explicit operator bool() const { return pixel != nullptr; }
    };

    // No place near the border, from where a sample would reach beyond it.
    Place placeOf(z64f x, z64f y) {
        const z32s column = roundInt32(x), row = roundInt32(y);
        if (column <= reachX_ + 1 || column >= width_ - reachX_ - 1 || row <= reachY_ + 1 ||
            row >= height_ - reachY_ - 1)
            return {};
        const z64s cells = z64s(2 * reachX_ + 1) * (2 * reachY_ + 1);
        const z64s position = z64s(positionIn(y - row)) * positions_ + positionIn(x - column);
        return {pixels_.data() + row * width_ + column, table_ + position * cells};
    }
    z32s positionIn(z64f fraction) const {
        return std::clamp(z32s(fraction * positions_ + positions_ / 2), 0, positions_ - 1);
    }
    template <class Height> void add(Place place, Height height, z32s sign) {
        using Product = std::conditional_t<std::is_floating_point_v<Height>, Height, z64s>;
        const z16s* weight = place.weights;
        for (z32s j = -reachY_; j <= reachY_; ++j) {
            Pixel* const row = place.pixel + j * width_;
            for (z32s i = -reachX_; i <= reachX_; ++i) {
                const z32s share = *weight++ * sign;
                row[i].sum += z64s(Product(height) * Product(share));
                row[i].weight += share;
            }
        }
    }

    const z16s* table_ = nullptr;
    z32s reachX_ = 0, reachY_ = 0, positions_ = 0, threshold_ = 0;
    z64s width_ = 0, height_ = 0;
    Buffer<Pixel> pixels_;
};
