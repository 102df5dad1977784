// A surface whose roughness is known from a formula, with the items that it is measured by.
#pragma once

#include "Filtering/TestSurface.h"

#include "InfoManage/Items/RoughnessItem.h"
#include "ProfileGeometry/Roughness/AreaRoughness.h"
#include "ProfileGeometry/Roughness/ProfileRoughness.h"
#include "Utilities/Names/RvoFeatureType.h"
#include "Utilities/SeededRandom.h"

#include <cmath>
#include <functional>
#include <list>
#include <numbers>
#include <optional>
#include <vector>

constexpr z64f turn = 2 * std::numbers::pi;

// Independent random numbers with a deviation of 1.
inline z64f normalAt(z64u seed, z64u index) {
    return std::sqrt(-2 * std::log(1 - randomAt(seed, 2 * index))) *
           std::cos(turn * randomAt(seed, 2 * index + 1));
}

// A random surface with a deviation of 1: white noise smoothed by a Gaussian. The correlation is
// exp(-d^2 / (4 sigma^2)) over d pixels.
class RandomSurface {
public:
    RandomSurface(z64s rows, z64s columns, z64f sigma, z64u seed) : columns_(columns) {
        const z64s reach = z64s(4 * sigma) + 1, width = columns + 2 * reach;
        std::vector<z64f> weights, noise(z64u((rows + 2 * reach) * width)), half(z64u(rows * width));
        z64f squares = 0;
        for (z64s o = -reach; o <= reach; ++o) {
            weights.push_back(std::exp(-z64f(o * o) / (2 * sigma * sigma)));
            squares += weights.back() * weights.back();
        }
        for (z64u i = 0; i < noise.size(); ++i) noise[i] = normalAt(seed, i);
        for (z64u i = 0; i < half.size(); ++i)
            for (z64u k = 0; k < weights.size(); ++k) half[i] += weights[k] * noise[i + k * z64u(width)];
        heights_.resize(z64u(rows * columns));
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x)
                for (z64u k = 0; k < weights.size(); ++k)
                    heights_[z64u(y * columns + x)] += weights[k] * half[z64u(y * width + x) + k] / squares;
    }
    z64f at(z64s y, z64s x) const { return heights_[z64u(y * columns_ + x)]; }

private:
    z64s columns_;
    std::vector<z64f> heights_;
};

class RoughScene {
public:
    zPoint3d64f scale = {0.001, 0.001, 0.00001};
    z64f missing = 0; // share of the pixels
    std::function<bool(z64s y, z64s x)> isLost;
    z64u seed = 1;

    // height(x, y) is mm, as x and y, which count from the first pixel.
    template <class Height> void make(z64s rows, z64s columns, Height&& height) {
        surface_.emplace(
            rows, columns,
            [&](z64s y, z64s x) {
                return z32s(std::lround(height(z64f(x) * scale.x, z64f(y) * scale.y) / scale.z));
            },
            [&](z64s y, z64s x) {
                return randomAt(seed, z64u(y * columns + x)) < missing || (isLost && isLost(y, x));
            });
        RVOElementSurfaceData_SetScale(surface_->data, scale);
        RVOElementSurfaceData_SetOffset(surface_->data, {});
        RVOElementSurfaceData_SetGlobalParams(surface_->data, params());
        for (RvoElementItem* const item : items_) link(item);
    }
    RvoElementItem* add(z32s type, z32s command, RvoElementItem* parent = nullptr) {
        Owned<RvoElementItem>& item = items_.emplace_back();
        EXPECT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
        RvoElementItem_SetType(item, type);
        RvoElementItem_SetCommand(item, command);
        link(item);
        if (parent) RvoElementItem_AddChildItem(parent, item);
        return item;
    }
    // With everything switched off but the values.
    RvoElementItem* addArea(RvoElementItem* group = nullptr) {
        RvoElementItem* const area = add(RvoItemType_Plane, RvoCommand_PlaneRoughness, group);
        RvoElementItem_SetSensitivity4(area, 1023);
        RvoElementItem_SetSearchMode(area, 3);
        RvoElementItem_SetAngleMax(area, 0.25);
        RvoElementItem_SetFilterWidth(area, 0.2);
        return area;
    }
    RVOElementSurfaceData* surface() const { return surface_->data; }
    RvoGlobalParams* params() {
        if (!params_) RvoGlobalParams_Construct(params_.out(), nullptr);
        return params_;
    }

private:
    void link(RvoElementItem* item) {
        if (surface_) RvoElementItem_SetSurface(item, surface_->data);
        RvoElementItem_SetGlobalParams(item, params());
    }

    Owned<RvoGlobalParams> params_;
    std::optional<TestSurface> surface_;
    std::list<Owned<RvoElementItem>> items_;
};

inline z64f valueOf(RvoElementItem* item, z32s type, z32s first) {
    const Items<z32f> values = itemsOf<z32f>(item->ExtraParams.get());
    if (!RvoElementItem_IsMeasured(item) || type - first >= values.count ||
        !hasRoughness(values[type - first]))
        return NAN;
    return values[type - first];
}
inline z64f areaValue(RvoElementItem* area, z32s type) {
    return valueOf(area, type, RvoFeatureType_ArealRoughness);
}
inline z64f profileValue(RvoElementItem* contour, z32s type) {
    return valueOf(contour, type, RvoFeatureType_ProfileRoughness);
}
