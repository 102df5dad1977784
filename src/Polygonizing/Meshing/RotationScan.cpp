/*
 * Makes a mesh of a part that turned in front of a sensor and gives it to the surface data.
 * Profiles picks one source of heights, turnOf() finds the angle of the rows, numberVertices()
 * labels every second pixel, and placeRow() turns each profile back so that all meet in the frame
 * of the part. The label map ties these steps together: a label of 0 or more is the index of a
 * vertex among the placed points. Vertices have to be placed before their labels spread, since
 * afterwards several pixels share one.
 */
#include "Polygonizing/Meshing/RotationScan.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/SensorPoints.h"
#include "Filtering/LabelGrowth.h"
#include "Filtering/PixelNoise.h"
#include "MeshData/HeightMaps/GridMesh.h"
#include "MeshData/HeightMaps/RvoBcdPointCloud.h"
#include "MeshData/RvoGeomBcd.h"
#include "Platform/Numbers.h"
#include "Utilities/Maps/NoHeight.h"

#include <cmath>

namespace {

// Both are negative, so a test for 0 or more finds the vertices. Only noVertex may be replaced
// when labels spread; noData stays a hole.
constexpr z32s noData = -5, noVertex = -1; // labels

// One source serves a whole scan: heights first, then workingHeights, then points. Ask has()
// before using height(), which returns the stored number even where there is no data.
struct Profiles : SensorPoints {
    zResult read(RVOElementSurfaceData* surface, bool readsPoints) {
        heights = RVOElementSurfaceData_UniformStreamInput(surface, 0);
        if (heights) {
            columns = RVOElementSurfaceData_UniformStreamInputSizeX(surface, 0);
            rows = RVOElementSurfaceData_UniformStreamInputSizeY(surface, 0);
            scale = RVOElementSurfaceData_UniformStreamInputScale(surface, 0);
            offset = RVOElementSurfaceData_UniformStreamInputOffset(surface, 0);
        } else if (readsPoints) {
            points = RVOElementSurfaceData_RawStreamInput(surface, 0);
            if (!points) return readWorking(surface); // of a file, or from the host
            columns = RVOElementSurfaceData_RawStreamInputSizeX(surface, 0);
            rows = RVOElementSurfaceData_RawStreamInputSizeY(surface, 0);
            scale = RVOElementSurfaceData_RawStreamInputScale(surface, 0);
            offset = RVOElementSurfaceData_RawStreamInputOffset(surface, 0);
        }
        return (heights || points) && columns > 0 && rows > 0 ? 1 : zFailure_NoInput;
    }
    bool has(z64s i) const {
        if (heights) return heights[i] != noHeight;
        if (workingHeights) return mask[i] > 0;
        return points[i].x != noHeight && points[i].y != noHeight && points[i].z != noHeight;
    }
    z32s height(z64s i) const {
        return heights ? heights[i] : workingHeights ? workingHeights[i] : points[i].z;
    }
};

struct Turn {
    z64f start = 0, step = 0; // degrees, by the rotary axis
    bool isFull = false;

    // The 0.5 rounds to the nearest count: a step of 0.7 gives 514.29, so 514. The step must not
    // be 0, which mesh() rules out first.
    z64s profiles() const { return toInt64(std::max(360 / std::abs(step) + 0.5, 1.0)); } // of a full turn
};

// The axis tells where the first and the last profile were taken, or where the turn began and ended. Its step
// tells which. Where it doesn't turn in this frame, the scan itself knows its angles.
Turn turnOf(RvoSensorConfig* config, z32s frame, const Profiles& input) {
    constexpr z32s axis = RvoAxisSlot_R;
    const z64s profiles = input.rows;
    const z64f zero = RvoSensorConfig_AxisZeroPosition(config, axis);
    const z64f nominal = std::abs(RvoSensorConfig_AxisStep(config, axis));
    const z64f start = RvoSensorConfig_FrameProfileStartPosition(config, frame, axis) - zero;
    // Keeps its sign, so that the step made from it tells which way the table turned.
    const z64f range = RvoSensorConfig_FrameProfileEndPosition(config, frame, axis) - zero - start;
    if (range == 0) {
        const z64f step = input.scale.y;
        // Half a step of slack: 720 rows of 0.4997 degrees cover only 359.78, but 720.5 steps
        // reach 360.03, so the turn counts as full.
        return {input.offset.y, step, std::abs(step) * (z64f(profiles) + 0.5) >= 360};
    }
    // The candidate closer to the nominal step wins: 360 profiles over 359 degrees at a nominal 1
    // give 0.997 and 1, so 1 is taken. A single profile has no gap to divide by, and a tie goes to
    // the whole range.
    const z64f whole = range / z64f(profiles), between = profiles > 1 ? range / z64f(profiles - 1) : whole;
    const auto error = [=](z64f step) { return std::abs(std::abs(step) - nominal); };
    return {start, error(between) < error(whole) ? between : whole, std::abs(range) >= 360 - nominal};
}

// Larger steps between neighbours are jumps.
z32s jumpOf(const Profiles& input) {
    constexpr z64s meanSteps = 200;
    z64s across = 0, along = 0, acrossCount = 0, alongCount = 0;
    // Both loops start at 1, so the pixel to the left and the one in the row before exist.
    for (z64s y = 1; y < input.rows; ++y)
        for (z64s x = 1; x < input.columns; ++x) {
            const z64s i = y * input.columns + x;
            if (!input.has(i)) continue;
            if (input.has(i - 1)) {
                across += std::abs(input.height(i) - input.height(i - 1));
                ++acrossCount;
            }
            if (input.has(i - input.columns)) {
                along += std::abs(input.height(i) - input.height(i - input.columns));
                ++alongCount;
            }
        }
    // A direction that is flat or has no pairs counts as 1, so the limit is at least 200. Means of
    // 3 and 7 give 1400.
    const auto mean = [](z64s sum, z64s count) { return count > 0 ? std::max<z64s>(sum / count, 1) : 1; };
    return z32s(meanSteps * std::max(mean(across, acrossCount), mean(along, alongCount)));
}

// How much single heights are off by chance, mm.
zResult findNoise(const Profiles& input, z64f& noise) {
    Owned<zArray2> heightMap, maskMap;
    TRY(makeMap<z32s>(heightMap, input.rows, input.columns));
    TRY(makeMap<z16s>(maskMap, input.rows, input.columns));
    const Map<z32s> heights = mapOf<z32s>(heightMap);
    const Map<z16s> mask = mapOf<z16s>(maskMap);
    for (z64s i = 0; i < heights.count(); ++i) heights.data[i] = input.height(i), mask.data[i] = input.has(i);
    z64f steps = 0;
    TRY(findPixelNoise(heights, mask, &steps));
    // The noise comes in height steps; a negative scale must not make it negative.
    noise = steps * std::abs(input.scale.z);
    return 1;
}

// Numbers rise row by row, so no two rows share one. Two full rows of four pixels become -1 0 -1 1
// and 2 -1 3 -1. Only the input's rows are filled, not the extra one that mesh() adds after a full
// turn.
z32s numberVertices(const Profiles& input, Map<z32s> labels) {
    z32s count = 0;
    for (z64s y = 0; y < input.rows; ++y)
        for (z64s x = 0; x < input.columns; ++x) {
            z32s& label = labels.at(y, x);
            label = !input.has(y * input.columns + x) ? noData : (x + y) % 2 == 1 ? count++ : noVertex;
        }
    return count;
}

// Vertices take the pixels around them.
zResult spread(RvoJobQueue* queue, const Profiles& input, Map<z32s> labels) {
    const z32s jump = jumpOf(input);
    LabelGrowth growth{.passes = 2};
    // The map is cut to the input's rows, because the heights compared here don't have the
    // repeated row.
    return growLabels(queue, Map<z32s>{labels.data, input.rows, labels.columns}, growth,
                      [&](z32s own, z32s near, z64s to, z64s from) {
                          return own == noVertex && near >= 0 &&
                                 std::abs(input.height(to) - input.height(from)) < jump;
                      });
}

// Where the sensor stands, and which way it and the table count.
struct Stand {
    RvoTransform3D pose;
    zPoint3d64f view; // the direction of the sensor
    z64f signY;
};

// Working maps are turned the right way already.
zResult findStand(const RotationScan& scan, const Profiles& input, Stand& stand) {
    RvoSensorConfig* const config = scan.config;
    const RvoTransform3D pose =
        RvoGeomCommon_SetAffineMatrix(RvoSensorConfig_SensorCoordinate(config, scan.sensor));
    zPoint3d64f moved;
    TRY(RvoSensorConfig_SetTranslatePosition(config, &moved, scan.frame));
    const bool usesReversals = scan.usesReversals && !input.workingHeights;
    const auto signOf = [=](z32s isReversed) { return usesReversals && isReversed != 0 ? -1. : 1.; };
    const z64f signX = signOf(RvoSensorConfig_SensorXReversed(config, scan.sensor));
    const z64f signZ = signOf(RvoSensorConfig_SensorZReversed(config, scan.sensor));
    // Two reversals cancel each other.
    stand.signY = signOf(RvoSensorConfig_SensorYReversed(config, scan.sensor)) *
                  signOf(RvoGlobalParams_InvertY(RVOElementSurfaceData_GlobalParams(scan.surface)));
    // Taken without signZ: a reversed height axis mirrors the heights, but the sensor still stands
    // on the same side.
    stand.view = axisZ(pose);
    stand.pose = transformOf(signX * axisX(pose), axisY(pose), signZ * axisZ(pose), originOf(pose) + moved);
    return 1;
}

// Turns the vertices of a profile back with the part. Returns where the sensor was then.
zPoint3d64f placeRow(const Profiles& input, const Turn& turn, const Stand& stand, z64s y, const z32s* labels,
                     Buffer<zPoint3d32f>& placed) {
    // Row 20 of a turn from 10 degrees in steps of 0.5 was taken at 20, so with signY 1 it is
    // turned by -20. The turn is about the z axis of the frame that the pose leads to.
    RvoTransform3D back = aboutZ(-stand.signY * (turn.start + z64f(y) * turn.step) * radiansPerDegree);
    for (z64s x = 0; x < input.columns; ++x) {
        if (labels[x] < 0) continue;
        const z64s i = y * input.columns + x;
        // A profile lies in the plane y = 0 of its sensor; the second direction of the scan is the
        // angle.
        zPoint3d64f p = {input.offset.x + z64f(x) * input.scale.x, 0,
                         input.offset.z + input.height(i) * input.scale.z};
        if (input.points) { // which know their angles, but not which way the table turned
            p.x = input.offset.x + input.points[i].x * input.scale.x;
            const z64f angle = input.offset.y + input.points[i].y * input.scale.y;
            // Replaces the angle of the row for each vertex. The direction returned at the end is
            // thus that of the last vertex, or that of the row if it has none.
            back = aboutZ((turn.step < 0 ? stand.signY : -stand.signY) * angle * radiansPerDegree);
        }
        placed[labels[x]] = toFloat(vectorToOuter(back, pointToOuter(stand.pose, p)));
    }
    return vectorToOuter(back, stand.view);
}

}

zResult RotationScan::mesh() const {
    constexpr z32s fewestFromPoints = 100;
    RvoJobQueue* const queue = RVOElementSurfaceData_JobQueue(surface);
    Profiles input;
    TRY(input.read(surface, readsPoints));
    TRY(RvoSensorConfig_SetSensorIndex(config, sensor));
    TRY(RvoSensorConfig_SetFrameIndex(config, frame));
    const Turn turn = turnOf(config, frame, input);
    // Without a step all profiles would fall on one angle, and profiles() would divide by 0.
    if (turn.step == 0) return 0;
    if (turn.isFull) input.rows = std::min(input.rows, turn.profiles()); // the others see the same again

    // After a full turn the first profile follows the last one again.
    Owned<zArray2> pointMap, labelMap;
    TRY(makeMap<zPoint3d32f>(pointMap, input.rows + turn.isFull, input.columns));
    TRY(makeMap<z32s>(labelMap, input.rows + turn.isFull, input.columns));
    const Map<zPoint3d32f> points = mapOf<zPoint3d32f>(pointMap);
    const Map<z32s> labels = mapOf<z32s>(labelMap);
    const z32s vertices = numberVertices(input, labels);
    // No mesh is made here, and the surface data stays without a new one.
    if (vertices == 0 || (input.points && vertices < fewestFromPoints)) return 0;

    Stand stand;
    TRY(findStand(*this, input, stand));
    Buffer<zPoint3d32f> placed;
    TRY(placed.allocate(vertices));
    Buffer<zPoint3d64f> towards; // the sensor, from each row
    TRY(towards.allocate(input.rows));
    // Rows can be placed side by side, as each writes only its own entry of towards and its own
    // vertex numbers.
    TRY(runInBands(queue, input.rows,
                   [&](z64s y) { towards[y] = placeRow(input, turn, stand, y, labels.row(y), placed); }));
    // Not earlier: placeRow() would move a vertex to whichever pixel took its label last.
    if (fillsBySurface) TRY(spread(queue, input, labels));
    // After the spreading, so that the repeated row gets the final labels. It repeats labels, not
    // vertices, so the seam closes on the same points and the vertex count stays.
    if (turn.isFull) std::copy_n(labels.data, labels.columns, labels.row(input.rows));
    for (z64s i = 0; i < labels.count(); ++i)
        if (labels.data[i] >= 0) points.data[i] = placed[labels.data[i]];

    RvoGeomBcdSettings settings =
        gridSettings(points.columns, points.rows, {input.scale.x, turn.step, input.scale.z});
    settings.vertexCount = vertices;
    Owned<RvoGeomBcd> mesh;
    TRY(RvoGeomBcd_Construct(mesh.out(), settings, nullptr));
    // Narrow bumps and dents are no noise: they keep their height.
    constexpr z64f deviations = 1.5;
    // The limit is lowered only while the mesh is made, and put back after it. Noise of 0.02
    // allows 0.03, unless the usual limit is smaller.
    const z64f usual = RvoGeomBcd_MaxSmooth(mesh);
    z64f noise = 0;
    TRY(findNoise(input, noise));
    TRY(RvoGeomBcd_SetMaxSmooth(mesh, std::min(deviations * noise, usual)));
    TRY(RvoGeomBcd_PolygonizeFromPoint3d32f(mesh, pointMap, labelMap, nullptr, nullptr, !fillsBySurface));
    TRY(RvoGeomBcd_SetMaxSmooth(mesh, usual));
    // The repeated row has no direction of its own; with 720 rows, row 720 takes that of row 0.
    TRY(turnToSensor(mesh, labelMap, [&](z64s row) { return towards[row % input.rows]; }));
    if (store) {
        TRY(RvoGeomBcd_SetJobQueue(mesh, queue));
        TRY(RvoGeomBcd_SetElementMapIO(mesh, store));
    }
    // release() gives up the ownership, so the mesh isn't destroyed at the end of this method.
    return RVOElementSurfaceData_SetBcdFile(surface, mesh.release(), 1);
}
