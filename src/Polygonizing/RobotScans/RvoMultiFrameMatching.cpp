#include "Polygonizing/RobotScans/RvoMultiFrameMatching.h"

#include "Calibration/System/RvoSensorConfig.x.h"
#include "DataManage/RVOElementSurfaceData.x.h"
#include "MeshData/HeightMaps/GridMesh.h"
#include "MeshData/HeightMaps/RvoBcdPointCloud.h"
#include "Polygonizing/RobotScans/RobotScan.h"
#include "Polygonizing/ScanGaps.h"
#include "Utilities/Names/RvoCommand.h"

#include <algorithm>

namespace {

// Where data is missing beside a pixel, its height may come from one side only: on slopes it is wrong. At the
// map's border data may be missing beyond it.
bool isSure(const Map<z16s>& mask, z64s row, z64s column) {
    const bool isOnBorder = row == 0 || column == 0 || row + 1 == mask.rows || column + 1 == mask.columns;
    const z64s reach = isOnBorder ? 3 : 1;
    for (z64s y = std::max<z64s>(row - reach, 0); y <= std::min(row + reach, mask.rows - 1); ++y)
        for (z64s x = std::max<z64s>(column - reach, 0); x <= std::min(column + reach, mask.columns - 1); ++x)
            if (mask.at(y, x) <= 0) return false;
    return true;
}

// The rows of a frame are placed along a straight line, all in one position.
bool turnsOnTheWay(const RvoSensorConfig* config, z32s frame) {
    constexpr z64f steady = 0.1; // degrees: the border of its field is off by 0.02 mm then
    const RvoSensorConfigFrame& travel = config->block.frames[frame];
    for (const RvoSensorConfigAxis& axis : config->block.axes) {
        const auto a = &axis - config->block.axes;
        if (axis.Used && axis.MoveMode == RvoAxisMoveMode_Rotary &&
            std::abs(travel.ProfileEndPosition[a] - travel.ProfileStartPosition[a]) > steady)
            return true;
    }
    return false;
}

// A frame's scan, and where the machine says that it was taken.
struct PlacedScan {
    Map<z32s> heights;
    Map<z16s> mask;
    zPoint3d64f scale, offset;
    RvoTransform3D toSensor, toPart; // the axes needn't be square
    z32s frame;

    zPoint3d64f seenAt(z64s row, z64s column) const {
        return {offset.x + z64f(column) * scale.x, offset.y + z64f(row) * scale.y,
                offset.z + heights.at(row, column) * scale.z};
    }
    StitchedSensor points() const {
        StitchedSensor points = {.number = frame, .pose = toPart};
        points.input.workingHeights = heights.data;
        points.input.mask = mask.data;
        points.input.columns = points.input.stride = heights.columns;
        points.input.rows = heights.rows;
        points.input.scale = scale;
        points.input.offset = offset;
        return points;
    }
    // False when the frame has no scan or the machine didn't move in it.
    bool take(const RvoSurfaceDataFrame& scan, RvoSensorConfig* config, z32s number) {
        heights = mapOf<z32s>(scan.HeightMap), mask = mapOf<z16s>(scan.MaskMap);
        scale = scan.Scale, offset = scan.Offset;
        frame = number;
        z64f length = 0;
        if (!heights || !mask || !haveSameSize(scan.HeightMap, scan.MaskMap) ||
            RvoSensorConfig_SensorAxisFrameTransform(config, 0, frame, 1, &toSensor, &length) != 1)
            return false;
        toPart = RvoGeomCommon_Affine_T(toSensor);
        return true;
    }
};

// A part that has moved on the way, a machine that isn't calibrated, or mixed up scans.
zResult compareScans(RvoJobQueue* queue, const Buffer<PlacedScan>& scans, RvoGlobalParams* params) {
    WidestGap gap;
    StitchedSensor points[surfaceFrames];
    for (z64s i = 0; i < scans.size(); ++i) points[i] = scans[i].points();
    TRY(gap.compare(queue, {points, scans.size()}));
    if (!(gap.width > 0)) return 1;
    return RvoGlobalParams_SetErrorMessage(
        params, RvoMessageKind_Warning,
        "Scans %d and %d show the same surface %.*f mm apart: the part has "
        "moved, or the machine needs an alignment.",
        gap.first + 1, gap.second + 1, gap.decimals(), gap.width);
}

// The frame's pixels in the part's coordinates.
zResult meshFrame(const PlacedScan& scan, Owned<RvoGeomBcd>& mesh) {
    const Map<z32s>& heights = scan.heights;
    Owned<zArray2> points, numbers;
    TRY(makeMap<zPoint3d32f>(points, heights.rows, heights.columns));
    TRY(makeMap<z32s>(numbers, heights.rows, heights.columns));
    const Map<zPoint3d32f> placed = mapOf<zPoint3d32f>(points);
    const Map<z32s> number = mapOf<z32s>(numbers);
    z32s count = 0;
    for (z64s row = 0; row < heights.rows; ++row)
        for (z64s column = 0; column < heights.columns; ++column) {
            const bool isValid = isSure(scan.mask, row, column);
            number.at(row, column) = isValid ? count++ : -1;
            if (isValid)
                placed.at(row, column) = toFloat(pointToOuter(scan.toPart, scan.seenAt(row, column)));
        }
    if (count == 0) return 1;

    constexpr z32s gapFill = 10;
    RvoGeomBcdSettings settings = gridSettings(heights.columns, heights.rows, scan.scale);
    settings.vertexCount = count;
    TRY(RvoGeomBcd_Construct(mesh.out(), settings, nullptr));
    TRY(RvoGeomBcd_PolygonizeFromPoint3d32f(mesh, points, numbers, nullptr, nullptr, gapFill));
    return turnToSensor(mesh, numbers, [&](z64s) { return axisZ(scan.toPart); });
}

zResult joinFrames(RVOElementSurfaceData* surface, RvoElementItem* item) {
    RvoGlobalParams* const params = RVOElementSurfaceData_GlobalParams(surface);
    RvoSensorConfig* const config = RVOElementSurfaceData_RvoSensorConfig(surface);
    Owned<RvoGeomBcd> joined;
    Buffer<PlacedScan> scans;
    const z32s frames = params && config ? std::min(RvoGlobalParams_FrameCount(params), surfaceFrames) : 0;
    bool isComplete = true;
    z32s empty = -1;
    for (z32s frame = 0; frame < frames; ++frame) {
        if (surface->sensors[0].frames[frame].HeightMap && turnsOnTheWay(config, frame)) {
            isComplete = false;
            TRY(RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Warning,
                                                "Scan %d was left out: the machine turns while it is taken.",
                                                frame + 1));
            continue;
        }
        PlacedScan scan;
        Owned<RvoGeomBcd> mesh;
        if (scan.take(surface->sensors[0].frames[frame], config, frame)) {
            TRY(meshFrame(scan, mesh));
            TRY(scans.append(scan));
        }
        if (!mesh && empty < 0) empty = frame;
        if (joined && mesh)
            TRY(RvoGeomBcd_Add(joined, mesh));
        else if (mesh)
            joined = std::move(mesh);
    }
    TRY(RvoElementItem_SetMeasureStatus(item, !!joined));
    TRY(RvoElementItem_SetProcessStatus(item, 1));
    if (!joined) {
        if (isComplete) refuseInput(surface);
        return 1;
    }
    if (empty >= 0 && isComplete) // machines that turn leave out more
        TRY(RvoGlobalParams_SetErrorMessage(
            params, RvoMessageKind_Warning,
            "The mesh has a gap at scan %d: it shows nothing, or the machine stood still.", empty + 1));
    TRY(compareScans(surface->JobQueue, scans, params));
    TRY(RvoGeomBcd_SetRange(joined));
    return RVOElementSurfaceData_SetBcdFile(surface, joined.release(), 1);
}

zResult joinOrStitch(RvoRobotTrans* robot, RVOElementSurfaceData* surface, RvoElementItem* item) {
    if (item && !surface) surface = RvoElementItem_Surface(item);
    return surface && item && RvoElementItem_Command(item) == RvoCommand_GluePath
               ? joinFrames(surface, item)
               : stitchRobotScan(robot, surface, item);
}

}

DEFINE_ROBOT_STITCHING(RvoMultiFrameMatching, joinOrStitch)
