// Scans of scenes whose shapes are known exactly, for jobs and for single tools.
//
//     SimulatedScan scan;
//     scan.add(Box{30, 20, 5}, {.Z = 2, .A = 6});           // centred on its pose
//     scan.add(Sphere{8}, {.X = 20});                       // and Plane, Cylinder, Cone, or any mesh
//     scan.add(Relief{[](z64f x, z64f y) { return x > 0 ? 2.0 : 0.1 * y; }});
//     scan.sensors = {{.pose = {.X = -10}}, {.pose = {.X = 10, .A = 3}}};
//     scan.noise = 0.002;
//     scan.feed(job);                                       // then RvoElement_Apply(job)
//
// Lengths are millimetres, angles degrees. A sensor looks down its z axis. Without any, there is one that
// looks down on the origin. Points are exact: the ray through each pixel meets the shape itself, not a mesh
// of it.
#pragma once

#include "Library.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElement.h"
#include "MeshData/HeightMaps/RvoGeomBcdProjection.h"
#include "Utilities/SeededRandom.h"

#include <cmath>
#include <functional>
#include <limits>
#include <numbers>
#include <vector>

// ---- solids around the origin. top(from, up) is the largest t for which from + t up lies in the solid, or
// `missed`. They are convex: a line lies in one from t0 to t1.

constexpr z64f missed = -1e30;

struct LinePart {
    z64f t0 = missed, t1 = -missed;

    // Keeps what lies where |start + t slope| <= half.
    void clip(z64f start, z64f slope, z64f half) {
        if (std::abs(slope) < 1e-12) {
            if (std::abs(start) > half) t1 = t0 - 1;
            return;
        }
        const z64f a = (-half - start) / slope, b = (half - start) / slope;
        t0 = std::max(t0, std::min(a, b));
        t1 = std::min(t1, std::max(a, b));
    }
    // Keeps what lies where a t^2 + 2 b t + c <= 0, for a > 0.
    void clipRound(z64f a, z64f b, z64f c) {
        if (a < 1e-12) {
            if (c > 0) t1 = t0 - 1;
            return;
        }
        const z64f root = b * b - a * c;
        t0 = root < 0 ? 1 : std::max(t0, (-b - std::sqrt(root)) / a);
        t1 = root < 0 ? 0 : std::min(t1, (-b + std::sqrt(root)) / a);
    }
    z64f top() const { return t0 <= t1 ? t1 : missed; }
};

struct Box {
    z64f x, y, z;
    z64f top(zPoint3d64f p, zPoint3d64f up) const {
        LinePart part;
        part.clip(p.x, up.x, x / 2);
        part.clip(p.y, up.y, y / 2);
        part.clip(p.z, up.z, z / 2);
        return part.top();
    }
};
struct Plane { // z = 0
    z64f x = 1e4, y = 1e4;
    z64f top(zPoint3d64f p, zPoint3d64f up) const { return Box{x, y, 0}.top(p, up); }
};
struct Sphere {
    z64f radius;
    z64f top(zPoint3d64f p, zPoint3d64f up) const {
        LinePart part;
        part.clipRound(dot(up, up), dot(p, up), dot(p, p) - radius * radius);
        return part.top();
    }
};
struct Cylinder { // along z
    z64f radius, height;
    z64f top(zPoint3d64f p, zPoint3d64f up) const {
        LinePart part;
        part.clip(p.z, up.z, height / 2);
        part.clipRound(up.x * up.x + up.y * up.y, p.x * up.x + p.y * up.y,
                       p.x * p.x + p.y * p.y - radius * radius);
        return part.top();
    }
};
struct Cone { // along z
    z64f bottomRadius, topRadius, height;
    // The side meets a line once or twice; the highest point within the solid is on the side or on an end.
    z64f top(zPoint3d64f p, zPoint3d64f up) const {
        LinePart part;
        part.clip(p.z, up.z, height / 2);
        if (part.t0 > part.t1) return missed;
        const z64f slope = (topRadius - bottomRadius) / height, middle = (topRadius + bottomRadius) / 2;
        const auto inside = [&](z64f t) {
            const z64f r = middle + slope * (p.z + t * up.z);
            return std::hypot(p.x + t * up.x, p.y + t * up.y) <= r * (1 + 1e-12);
        };
        z64f best = missed;
        const auto consider = [&](z64f t) {
            if (t >= part.t0 && t <= part.t1 && t > best && inside(t)) best = t;
        };
        const z64f r = middle + slope * p.z, k = slope * up.z; // the radius at t is r + k t
        const z64f a = up.x * up.x + up.y * up.y - k * k, b = p.x * up.x + p.y * up.y - r * k,
                   c = p.x * p.x + p.y * p.y - r * r, root = b * b - a * c;
        if (std::abs(a) > 1e-12 && root >= 0) {
            consider((-b + std::sqrt(root)) / a);
            consider((-b - std::sqrt(root)) / a);
        } else if (std::abs(a) <= 1e-12 && std::abs(b) > 1e-12) {
            consider(-c / (2 * b));
        }
        consider(part.t0);
        consider(part.t1);
        return best;
    }
};

// The height above z = 0 at each x and y, NaN or `missed` for none. Its lowest and highest places within
// `field` of the origin are looked for on a grid of `field` / 200. Slanting rays may miss what is narrower
// than `finest`, mm.
class Relief {
public:
    explicit Relief(std::function<z64f(z64f x, z64f y)> height, z64f field = 50, z64f finest = 0.02)
        : height_(std::move(height)), finest_(finest) {
        for (z32s row = -200; row <= 200; ++row)
            for (z32s column = -200; column <= 200; ++column) {
                const z64f z = height_(column * field / 200, row * field / 200);
                if (z > missed) lowest_ = std::min(lowest_, z), highest_ = std::max(highest_, z);
            }
    }
    z64f top(zPoint3d64f p, zPoint3d64f up) const {
        const z64f slope = std::hypot(up.x, up.y) / up.z;
        if (slope < 1e-9) {
            const z64f z = height_(p.x, p.y);
            return z > missed ? (z - p.z) / up.z : missed;
        }
        const auto isInside = [&](z64f t) {
            return p.z + t * up.z <= height_(p.x + t * up.x, p.y + t * up.y);
        };
        const z64f step = finest_ / slope / up.z, end = (lowest_ - 1e-6 - p.z) / up.z;
        for (z64f t = (highest_ + 1e-6 - p.z) / up.z; t > end - step; t -= step) {
            if (!isInside(t - step)) continue;
            z64f low = t - step, high = t;
            while (high - low > 1e-6) (isInside((low + high) / 2) ? low : high) = (low + high) / 2;
            return low;
        }
        return missed;
    }

private:
    std::function<z64f(z64f, z64f)> height_;
    z64f finest_, lowest_ = 1e30, highest_ = missed;
};

// ---- sensors

struct SimulatedSensor {
    RvoCoordinate pose;
    z32s columns = 400, rows = 300;
    zPoint3d64f pitch = {0.1, 0.1, 0.001}; // mm for a column, a row and a height step
    z64f startX = 1e30, startY = 1e30;     // of column 0 and row 0; else the field is centred

    // On a turntable: rows are angles about the z axis of `table`, and the laser plane is the sensor's y = 0.
    z64f turn = 0; // degrees a row
    RvoCoordinate table;

    // It counts these coordinates the other way round, and the job knows.
    bool isXReversed = false, isYReversed = false, isZReversed = false;
    bool isBlind = false; // sees nothing

    // Below the pose: how it stands askew on the way of the part, which is the pose's y axis; at a turntable,
    // its main coordinate.
    RvoCoordinate main;

    z64f stepY() const { return turn != 0 ? std::abs(turn) : pitch.y; } // mm or degrees
    zPoint3d64f offset() const {
        const auto start = [](z64f given, z32s count, z64f step) {
            return given < 1e29 ? given : -0.5 * (count - 1) * step;
        };
        return {start(startX, columns, pitch.x), turn != 0 ? 0 : start(startY, rows, pitch.y), 0};
    }
    // The frame in which row `row` lies at y = 0, seen from the part.
    RvoTransform3D frameOf(z64f row) const {
        const RvoTransform3D sensor = RvoGeomCommon_Transform3d(pose);
        if (turn != 0) {
            const RvoTransform3D axis = RvoGeomCommon_Transform3d(table);
            return axis * aboutZ(-row * turn * radiansPerDegree) * rigidInverse(axis) * sensor *
                   RvoGeomCommon_SetSensorAffineMatrix(main);
        }
        return sensor * RvoTransform3D{1, 0, 0, 0, 0, 1, 0, offset().y + row * pitch.y, 0, 0, 1, 0} *
               RvoGeomCommon_SetSensorAffineMatrix(main);
    }
};

// ---- the scan

class SimulatedScan {
public:
    static constexpr z16s noHeight = -32768;

    std::vector<SimulatedSensor> sensors{1};
    z64f noise = 0;       // mm, standard deviation
    z64f missing = 0;     // share of the pixels without data
    z64f outliers = 0;    // share of the pixels that lie off by up to outlierSize
    z64f outlierSize = 1; // mm
    z64u seed = 1;
    RvoTransform3D part = RvoGeomCommon_Transform3d({}); // where all shapes lie together
    // Spoils a sensor's heights as the real ones do: mm, row by row, `missed` where there is nothing.
    std::function<void(const SimulatedSensor&, std::vector<z64f>& heights)> spoil;

    // The brightness of a place on the part. Without it the sensors see none.
    std::function<z8u(zPoint3d64f place)> grey;

    template <class Shape> void add(const Shape& shape, RvoCoordinate pose = {}) {
        const RvoTransform3D frame = RvoGeomCommon_Transform3d(pose);
        shapes_.push_back([=](zPoint3d64f from, zPoint3d64f up) {
            return shape.top(pointToInner(frame, from), vectorToInner(frame, up));
        });
    }
    // Borrowed until the scan is fed. Turntables don't show meshes.
    void add(RvoGeomBcd* mesh, RvoCoordinate pose = {}) {
        meshes_.push_back({mesh, RvoGeomCommon_Transform3d(pose)});
    }
    void clear() { shapes_.clear(), meshes_.clear(); }
    bool isEmpty() const { return shapes_.empty() && meshes_.empty(); }

    // The true height above the sensor's x-y plane, or `missed`. Columns and rows may lie between pixels.
    // Meshes don't count.
    z64f heightAt(const SimulatedSensor& sensor, z64f column, z64f row) const {
        const RvoTransform3D frame = rigidInverse(part) * sensor.frameOf(row);
        return highest(pointToOuter(frame, {sensor.offset().x + column * sensor.pitch.x, 0, 0}),
                       axisZ(frame));
    }

    // Heights in steps, row by row.
    std::vector<z16s> heightsOf(z32s index) const {
        const SimulatedSensor& sensor = sensors[z64u(index)];
        const Owned<zArray2> drawn = drawMeshes(sensor);
        const z32s* const steps = itemsOf<z32s>(drawn.get()).data;
        std::vector<z64f> heights(z64u(sensor.columns) * z64u(sensor.rows), missed);
        z64u i = 0;
        for (z32s row = 0; row < sensor.rows; ++row) {
            const RvoTransform3D frame = rigidInverse(part) * sensor.frameOf(row);
            for (z32s column = 0; column < sensor.columns; ++column, ++i) {
                const zPoint3d64f from =
                    pointToOuter(frame, {sensor.offset().x + column * sensor.pitch.x, 0, 0});
                z64f height = highest(from, axisZ(frame));
                if (steps && steps[i] == tooSteep)
                    height = missed;
                else if (steps && steps[i] != nothing)
                    height = std::max<z64f>(height, steps[i] * sensor.pitch.z);
                const z64u pixel = z64u(index) << 40 | i;
                if (sensor.isBlind || height < missed / 2 || randomAt(seed, 4 * pixel) < missing) continue;
                height += noise * normalAt(2 * pixel + 1);
                if (const z64f chance = randomAt(seed + 1, 4 * pixel); chance < outliers)
                    height += outlierSize * (2 * chance / outliers - 1);
                heights[i] = height;
            }
        }
        if (spoil) spoil(sensor, heights);
        std::vector<z16s> result(heights.size(), noHeight);
        for (i = 0; i < heights.size(); ++i)
            if (const z64f height = heights[i] / sensor.pitch.z; std::abs(height) < 32767)
                result[i] = z16s(std::lround(height));
        return result;
    }

    // Gives the scan to a job as its sensors' streams and sets the sensors' poses. The scan must outlive the
    // job's run. With `asPoints` the job gets point clouds. Of several frames, each is fed by itself.
    void feed(RvoElement* job, bool asPoints = false, z32s frame = 0) {
        RvoGlobalParams* const params = RvoElement_GlobalParams(job);
        RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
        RvoSensorConfig* const config = RvoElement_SensorConfig(job);
        const z32s count = z32s(sensors.size());
        RvoGlobalParams_SetSensorCount(params, count);
        ASSERT_EQ(RVOElementSurfaceData_SetFrameIndex(surface, frame), 1);
        for (z32s s = 0; s < count; ++s) {
            const SimulatedSensor& sensor = sensors[z64u(s)];
            ASSERT_EQ(RvoSensorConfig_SetSensorPoseCoordinate(config, s, sensor.pose), 1);
            std::vector<z16s>& heights = heights_.emplace_back(heightsOf(s));
            std::vector<z8u>& greys = greys_.emplace_back(greysOf(sensor, heights));
            const zPoint3d64f offset = reverse(sensor, heights, greys);
            if (sensor.isXReversed) RvoSensorConfig_SetSensorXReversed(config, 1, s);
            if (sensor.isYReversed) RvoSensorConfig_SetSensorYReversed(config, 1, s);
            if (sensor.isZReversed) RvoSensorConfig_SetSensorZReversed(config, 1, s);
            const z8u* const intensity = grey ? greys.data() : nullptr;
            const z32u columns = z32u(sensor.columns), rows = z32u(sensor.rows);
            const zPoint3d64f scale = {sensor.pitch.x, sensor.stepY(), sensor.pitch.z};
            if (!asPoints) {
                ASSERT_EQ(RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), intensity,
                                                                       !!grey, 0, s),
                          1);
                ASSERT_EQ(RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, scale, offset, columns,
                                                                            rows, s),
                          1);
                continue;
            }
            std::vector<zPoint3d16s>& points = points_.emplace_back(heights.size());
            for (z64u i = 0; i < heights.size(); ++i)
                points[i] = heights[i] == noHeight
                                ? zPoint3d16s{noHeight, noHeight, noHeight}
                                : zPoint3d16s{z16s(i % columns), z16s(i / columns), heights[i]};
            ASSERT_EQ(
                RVOElementSurfaceData_SetRawSurfaceInput(surface, points.data(), intensity, nullptr, 0, s),
                1);
            ASSERT_EQ(
                RVOElementSurfaceData_SetRawSurfaceInputInfos(surface, scale, offset, {}, columns, rows, s),
                1);
        }
        const zResult status = asPoints ? RVOElementSurfaceData_UpdateSensorRawSurfaceInput(surface, 0)
                                        : RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0);
        const bool isPartBlind = std::ranges::any_of(sensors, &SimulatedSensor::isBlind);
        ASSERT_TRUE(status == 1 || isEmpty() || isPartBlind) << status; // empty scans may be refused
    }

    // The first sensor's heights as a map that comes from no sensor of the job.
    void copy(RvoElement* job) const {
        const SimulatedSensor& sensor = sensors[0];
        Owned<zArray2> map;
        ASSERT_EQ(makeMap<z16s>(map, sensor.rows, sensor.columns), 1);
        std::ranges::copy(heightsOf(0), itemsOf<z16s>(map.get()).data);
        ASSERT_EQ(RVOElementSurfaceData_CopyInputData16s(RvoElement_SurfaceData(job), map, nullptr,
                                                         sensor.pitch, sensor.offset(), {}),
                  1);
    }

private:
    // To how the sensor counts. Returns its offset.
    static zPoint3d64f reverse(const SimulatedSensor& sensor, std::vector<z16s>& heights,
                               std::vector<z8u>& greys) {
        zPoint3d64f offset = sensor.offset();
        const auto mirrorRows = [&](auto& values) {
            for (auto row = values.begin(); row != values.end(); row += sensor.columns)
                std::reverse(row, row + sensor.columns);
        };
        if (sensor.isXReversed) {
            mirrorRows(heights), mirrorRows(greys);
            offset.x = -(offset.x + (sensor.columns - 1) * sensor.pitch.x);
        }
        if (sensor.isYReversed) { // all pixels the other way round, and each row back
            std::ranges::reverse(heights), std::ranges::reverse(greys);
            mirrorRows(heights), mirrorRows(greys);
            offset.y = -(offset.y + (sensor.rows - 1) * sensor.stepY());
        }
        for (z16s& height : heights)
            if (sensor.isZReversed && height != noHeight) height = z16s(-height);
        return offset;
    }

    struct PlacedMesh {
        RvoGeomBcd* mesh;
        RvoTransform3D frame;
    };

    std::vector<z8u> greysOf(const SimulatedSensor& sensor, const std::vector<z16s>& heights) const {
        std::vector<z8u> greys;
        if (!grey) return greys;
        greys.resize(heights.size());
        z64u i = 0;
        for (z32s row = 0; row < sensor.rows; ++row) {
            const RvoTransform3D frame = rigidInverse(part) * sensor.frameOf(row);
            for (z32s column = 0; column < sensor.columns; ++column, ++i)
                if (heights[i] != noHeight)
                    greys[i] = grey(pointToOuter(frame, {sensor.offset().x + column * sensor.pitch.x, 0,
                                                         heights[i] * sensor.pitch.z}));
        }
        return greys;
    }
    z64f highest(zPoint3d64f from, zPoint3d64f up) const {
        z64f height = missed;
        for (const auto& shape : shapes_) height = std::max(height, shape(from, up));
        return height;
    }
    z64f normalAt(z64u index) const {
        return std::sqrt(-2 * std::log(1 - randomAt(seed, 2 * index))) *
               std::cos(2 * std::numbers::pi * randomAt(seed, 2 * index + 1));
    }
    static constexpr z32s nothing = std::numeric_limits<z32s>::min(), tooSteep = nothing + 1; // to be seen

    // z32s steps, or one of these. Null without meshes.
    Owned<zArray2> drawMeshes(const SimulatedSensor& sensor) const {
        Owned<zArray2> result, heights, mask;
        if (meshes_.empty()) return result;
        for (Owned<zArray2>* map : {&result, &heights})
            EXPECT_EQ(makeMap<z32s>(*map, sensor.rows, sensor.columns), 1);
        EXPECT_EQ(makeMap<z16s>(mask, sensor.rows, sensor.columns), 1);
        const Items<z32s> all = itemsOf<z32s>(result.get()), one = itemsOf<z32s>(heights.get());
        std::fill(all.begin(), all.end(), nothing);
        std::vector<bool> isSteep(z64u(all.count)); // walls hide what is below them
        for (const PlacedMesh& placed : meshes_) {
            const RvoTransform3D view = rigidInverse(sensor.frameOf(0)) * part * placed.frame;
            const zPoint3d64f p = sensor.pitch;
            const RvoTransform3D grid = {
                view.r00 / p.x, view.r01 / p.x, view.r02 / p.x, (view.tx - sensor.offset().x) / p.x,
                view.r10 / p.y, view.r11 / p.y, view.r12 / p.y, view.ty / p.y,
                view.r20 / p.z, view.r21 / p.z, view.r22 / p.z, view.tz / p.z};

            EXPECT_EQ(RvoGeomBcd_TransformVertexMap32f(placed.mesh, &view, &grid), 1);
            EXPECT_EQ(RvoGeomBcd_DrawMeshHeightMap(placed.mesh, heights, mask, &view, 0.18, 0), 1);
            const z16s* const seen = itemsOf<z16s>(mask.get()).data;
            for (z64s i = 0; i < all.count; ++i)
                if (seen[i] != 0 && one[i] > all[i]) all[i] = one[i], isSteep[z64u(i)] = seen[i] < 0;
        }
        for (z64s i = 0; i < all.count; ++i)
            if (isSteep[z64u(i)]) all[i] = tooSteep;
        return result;
    }

    std::vector<std::function<z64f(zPoint3d64f, zPoint3d64f)>> shapes_;
    std::vector<PlacedMesh> meshes_;
    std::vector<std::vector<z16s>> heights_; // all that were fed: jobs may still read them
    std::vector<std::vector<zPoint3d16s>> points_;
    std::vector<std::vector<z8u>> greys_;
};
