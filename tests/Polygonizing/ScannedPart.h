// A part of known shape, and what sensors with known poses see of it.
#pragma once

#include "DataManage/SurfaceFixture.h"

#include "Utilities/Geometry/RvoGeomTransform.h"

#include <cmath>
#include <functional>

class ScannedPart : public SurfaceFixture {
protected:
    static constexpr z64f step = 0.001; // of all heights, mm

    // Height of the part in the common frame, mm.
    std::function<z64f(z64f x, z64f y)> part = [](z64f x, z64f y) {
        return 3 + 0.2 * x - 0.05 * y + 0.3 * std::sin(x / 6) * std::cos(y / 7);
    };
    // Pixels that a sensor misses.
    std::function<bool(z32s sensor, z64f x, z64f y)> isMissed = [](z32s, z64f, z64f) { return false; };

    struct Scan {
        z32s columns, rows;
        zPoint3d64f scale, offset;
        std::vector<z16s> heights;
        std::vector<z8u> intensities;
        std::vector<zPoint3d16s> points;
    };
    std::vector<Scan> scans;

    virtual RvoTransform3D poseOf(z32s sensor) {
        const RvoCoordinate pose = RvoSensorConfig_PoseCoordinate(config, sensor);
        return RvoGeomCommon_Transform3dWithMode(pose, pose.Mode) *
               RvoGeomCommon_Transform3d(RvoSensorConfig_SensorRigidCoordinate(config, sensor)) *
               RvoGeomCommon_SetAffineMatrix(RvoSensorConfig_SensorCoordinate(config, sensor));
    }
    // What stands above or below (x, y) of the sensor's frame. No number where that is an upright wall.
    z64f heightSeen(const RvoTransform3D& pose, z64f x, z64f y) const {
        z64f z = 0;
        for (z32s i = 0; i < 40; ++i) {
            const zPoint3d64f p = pointToOuter(pose, {x, y, z});
            const z64f error = (p.z - part(p.x, p.y)) / pose.r22;
            z -= error;
            if (std::abs(error) < 1e-7) return z;
        }
        return NAN;
    }
    void scan(z32s sensor, z32s columns, z32s rows, zPoint3d64f scale, zPoint3d64f offset) {
        if (scans.size() <= size_t(sensor)) scans.resize(size_t(sensor) + 1);
        Scan& scan = scans[size_t(sensor)];
        scan = {columns, rows, scale, offset};
        const RvoTransform3D pose = poseOf(sensor);
        for (z32s row = 0; row < rows; ++row)
            for (z32s column = 0; column < columns; ++column) {
                const z64f x = offset.x + column * scale.x, y = offset.y + row * scale.y;
                const z64f z = heightSeen(pose, x, y);
                const zPoint3d64f place = pointToOuter(pose, {x, y, z});
                const bool isSeen = z == z && !isMissed(sensor, place.x, place.y);
                scan.heights.push_back(isSeen ? z16s(std::lround((z - offset.z) / scale.z)) : noHeight);
                scan.intensities.push_back(z8u(100 + std::lround(place.x)));
            }
    }
    void feedMaps() {
        for (size_t s = 0; s < scans.size(); ++s) {
            const Scan& scan = scans[s];
            RVOElementSurfaceData_SetUniformSurfaceInput(surface, scan.heights.data(),
                                                         scan.intensities.data(), 1, 0, z32s(s));
            RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, scan.scale, scan.offset,
                                                              z32u(scan.columns), z32u(scan.rows), z32s(s));
        }
    }
    // The same as clouds. Their raw y counts rows, their raw x half columns.
    void feedClouds() {
        for (size_t s = 0; s < scans.size(); ++s) {
            Scan& scan = scans[s];
            scan.points.resize(scan.heights.size());
            for (size_t i = 0; i < scan.points.size(); ++i)
                scan.points[i] = {z16s(2 * (z32s(i) % scan.columns)), z16s(z32s(i) / scan.columns),
                                  scan.heights[i]};
            const zPoint3d64f scale = {scan.scale.x / 2, scan.scale.y, scan.scale.z};
            RVOElementSurfaceData_SetRawSurfaceInput(surface, scan.points.data(), scan.intensities.data(),
                                                     nullptr, 0, z32s(s));
            RVOElementSurfaceData_SetRawSurfaceInputInfos(surface, scale, scan.offset, {}, z32u(scan.columns),
                                                          z32u(scan.rows), z32s(s));
            RvoSurfaceDataSensor& sensor = surface->sensors[s];
            sensor.PartSizeX = scan.columns;
            sensor.PartSizeY = scan.rows;
            sensor.InputScale = scan.scale;
        }
    }

    // The map in the first output slot, against the part.
    struct Result {
        z64s columns = 0, rows = 0, count = 0, holes = 0; // holes have valid pixels all around
        z64f mean = 0, worst = 0, rms = 0;                // errors in steps of the output
        z64f minX = 1e9, maxX = -1e9, minY = 1e9, maxY = -1e9;
        z64f intensityError = 0;
    };
    Result compare(z32s border = 0) {
        Result result;
        const auto map = mapOf<z16s>(surface->sensors[0].slots[0].SurfaceMap);
        const auto intensities = mapOf<z8u>(surface->sensors[0].slots[0].IntensityMap);
        const zPoint3d64f scale = RVOElementSurfaceData_OutputScale(surface, 0);
        const zPoint3d64f offset = RVOElementSurfaceData_OutputOffset(surface, 0);
        result.columns = map.columns;
        result.rows = map.rows;
        const auto isSet = [&](z64s x, z64s y) {
            return x >= 0 && y >= 0 && x < map.columns && y < map.rows && map.at(y, x) != noHeight;
        };
        for (z64s y = 0; y < map.rows; ++y)
            for (z64s x = 0; x < map.columns; ++x) {
                if (!isSet(x, y)) {
                    z32s sides = 0;
                    for (const auto& [dx, dy] : {std::pair{1, 0}, {-1, 0}, {0, 1}, {0, -1}})
                        for (z32s i = 1; i < 15; ++i)
                            if (isSet(x + i * dx, y + i * dy)) {
                                ++sides;
                                break;
                            }
                    result.holes += sides == 4;
                    continue;
                }
                const z64f px = offset.x + z64f(x) * scale.x, py = offset.y + z64f(y) * scale.y;
                result.minX = std::min(result.minX, px);
                result.maxX = std::max(result.maxX, px);
                result.minY = std::min(result.minY, py);
                result.maxY = std::max(result.maxY, py);
                if (!isSet(x - border, y) || !isSet(x + border, y) || !isSet(x, y - border) ||
                    !isSet(x, y + border))
                    continue;
                const z64f error = (map.at(y, x) * scale.z + offset.z - part(px, py)) / scale.z;
                ++result.count;
                result.mean += error;
                result.rms += error * error;
                result.worst = std::max(result.worst, std::abs(error));
                if (intensities)
                    result.intensityError =
                        std::max(result.intensityError, std::abs(intensities.at(y, x) - 100 - px));
            }
        result.mean /= z64f(result.count);
        result.rms = std::sqrt(result.rms / z64f(result.count));
        return result;
    }
    friend std::ostream& operator<<(std::ostream& out, const Result& r) {
        return out << r.columns << "x" << r.rows << " n " << r.count << " holes " << r.holes << " mean "
                   << r.mean << " rms " << r.rms << " worst " << r.worst << " x " << r.minX << ".." << r.maxX
                   << " y " << r.minY << ".." << r.maxY << " i " << r.intensityError;
    }
};
