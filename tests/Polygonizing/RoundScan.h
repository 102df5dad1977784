// Clouds of sensors that look at a round part from all sides. Columns are steps along a sensor's line; what a
// row is, the test says.
#pragma once

#include "ElementTree/Job.h"
#include "SimulatedScan.h"

#include "Calibration/System/RvoSensorConfig.h"

class RoundScan {
public:
    static constexpr z16s none = -32768;

    z32s columns = 480, rows = 120;
    zPoint3d64f scale = {0.05, 0.1, 0.001};
    zPoint3d64f offset = {-12, -6, 0};
    std::vector<RvoCoordinate> sensors; // the y axis of each is that of the common frame
    z64f noise = 0, missing = 0, outliers = 0, outlierSize = 1;
    z64u seed = 1;

    // Sensors that look at the y axis, evenly around it.
    void surround(z32s count, z64f first = 0) {
        for (z32s s = 0; s < count; ++s) sensors.push_back({.B = first + 360.0 * s / count});
    }

    // height(from, up, row) is how far the surface lies from a point on the sensor's line, or `missed`.
    template <class Height> void feed(RvoElement* job, Height&& height) {
        RvoGlobalParams* const params = RvoElement_GlobalParams(job);
        RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
        RvoSensorConfig* const config = RvoElement_SensorConfig(job);
        const z32s count = z32s(sensors.size());
        RvoGlobalParams_SetSensorCountEdit(params, count, 16, 1);
        RvoGlobalParams_SetInputSurfaceMode(params, RvoInputSurfaceMode_SharedClouds, 0);
        clouds.assign(sensors.size(), {});
        for (z32s s = 0; s < count; ++s) {
            RvoSensorConfig_SetSensorCoordinate(config, s, sensors[z64u(s)]);
            const RvoTransform3D pose = RvoGeomCommon_SetAffineMatrix(sensors[z64u(s)]);
            std::vector<zPoint3d16s>& cloud = clouds[z64u(s)];
            for (z32s row = 0; row < rows; ++row)
                for (z32s column = 0; column < columns; ++column) {
                    const z64u pixel = z64u(s) << 40 | cloud.size();
                    const zPoint3d64f from = pointToOuter(pose, {offset.x + column * scale.x, 0, 0});
                    z64f z = height(from, axisZ(pose), row);
                    cloud.push_back({none, none, none});
                    if (z < missed / 2 || randomAt(seed, 4 * pixel) < missing) continue;
                    z += noise * std::sqrt(-2 * std::log(1 - randomAt(seed, 4 * pixel + 1))) *
                         std::cos(2 * std::numbers::pi * randomAt(seed, 4 * pixel + 2));
                    if (const z64f chance = randomAt(seed, 4 * pixel + 3); chance < outliers)
                        z += outlierSize * (2 * chance / outliers - 1);
                    const z64f steps = (z - offset.z) / scale.z;
                    if (std::abs(steps) < 32767)
                        cloud.back() = {z16s(column), z16s(row), z16s(std::lround(steps))};
                }
            ASSERT_EQ(RVOElementSurfaceData_SetRawSurfaceInput(surface, cloud.data(), nullptr, nullptr, 0, s),
                      1);
            ASSERT_EQ(RVOElementSurfaceData_SetRawSurfaceInputInfos(surface, scale, offset, {}, z32u(columns),
                                                                    z32u(rows), s),
                      1);
        }
        ASSERT_EQ(RVOElementSurfaceData_UpdateSensorRawSurfaceInput(surface, 0), 1);
    }

private:
    std::vector<std::vector<zPoint3d16s>> clouds; // the job reads them
};
