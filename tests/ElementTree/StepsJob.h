// The job of a milled face with a step: two planes, their flatness and normals, and the height difference.
#pragma once

#include "ElementTree/Job.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElementGroups.h"
#include "InfoManage/ToolParams/RvoPlaneParams.h"
#include "MeasureFeature/RvoElemFeature.h"

#include <cmath>
#include <limits>
#include <random>
#include <string>
#include <vector>

class StepsJob : public Job {
public:
    static constexpr z64s rows = 400, columns = 600;
    static constexpr zPoint3d64f scale = {0.02, 0.02, 0.001};
    static constexpr z64f notMeasured = std::numeric_limits<z64f>::lowest();

    // `prepare` sets what the planes' settings still need.
    template <class Prepare> void addPlanes(z32s count, Prepare&& prepare) {
        Owned<RvoPlaneParams> planes;
        EXPECT_EQ(RvoPlaneParams_Construct(planes.out(), nullptr), 1);
        RvoPlaneParams_SetCommand(planes, 4502);
        RvoPlaneParams_SetCount(planes, count, count);
        RvoPlaneParams_SetOutputFlatness(planes, 1);
        RvoPlaneParams_SetOutputNormal(planes, 1);
        RvoPlaneParams_SetOutputDistance(planes, 1);
        prepare(planes.get());
        EXPECT_EQ(RvoElement_AddElementPlaneGroup(get(), nullptr, nullptr, nullptr, planes, 0), 1);
    }
    void addPlanes(z32s count = 2) {
        addPlanes(count, [](RvoPlaneParams*) {});
    }

    // A scan of level parts side by side: two halves, 0.5 mm apart, unless levels are given. Noise is in
    // height steps.
    zResult scan(zPoint3d64f itsScale = scale, z32s sensor = 0, std::vector<z64f> levels = {1, 1.5},
                 z64f noise = 2.5) {
        const z64f width = columns * scale.x / z64f(levels.size());
        return scanForm([&](z64f x, z64f) { return levels[z64u((x + scale.x / 2) / width)]; }, noise, sensor,
                        itsScale);
    }
    // Of any form, in mm.
    template <class Form>
    zResult scanForm(const Form& form, z64f noise = 2.5, z32s sensor = 0, zPoint3d64f itsScale = scale) {
        std::mt19937 random(11);
        std::normal_distribution<z64f> normal(0, noise > 0 ? noise : 1e-9);
        std::vector<z16s>& heights = heights_[sensor];
        heights.clear();
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x)
                heights.push_back(
                    z16s(std::lround(form(z64f(x) * scale.x, z64f(y) * scale.y) / scale.z + normal(random))));
        return feed(itsScale, sensor);
    }
    std::vector<z16s>& heights(z32s sensor = 0) { return heights_[sensor]; }
    zResult feed(zPoint3d64f itsScale = scale, z32s sensor = 0) {
        RVOElementSurfaceData* const surface = RvoElement_SurfaceData(get());
        TRY(RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights_[sensor].data(), nullptr, 0, 0,
                                                         sensor));
        TRY(RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, itsScale, {}, columns, rows, sensor));
        return RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0);
    }

    RvoElemFeature* feature(const std::string& label) const {
        for (z32s i = 0; i < GetElement_FeatureCount(get()); ++i)
            if (RvoElemFeature_Label(GetElement_FeatureItem(get(), i)) == label)
                return GetElement_FeatureItem(get(), i);
        ADD_FAILURE() << "no feature " << label;
        return nullptr;
    }
    // What the user reads.
    z64f value(const std::string& label) const {
        return GetElement_FeatureValue(get(), RvoElemFeature_Name(feature(label)));
    }

private:
    std::vector<z16s> heights_[16];
};
