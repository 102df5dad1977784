#include "Polygonizing/RvoMultiFrameMatching.h"

#include "Calibration/System/RvoSensorConfig.x.h"
#include "DataManage/RVOElementSurfaceData.x.h"
#include "MeshData/GridMesh.h"
#include "MeshData/RvoBcdPointCloud.h"
#include "Polygonizing/RobotScan.h"
#include "Utilities/RvoCommand.h"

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

// The frame's pixels in the part's coordinates. Leaves the mesh empty when the frame has no scan or the
// machine didn't move in it.
zResult meshFrame(const RvoSurfaceDataFrame& scan, RvoSensorConfig* config, z32s frame,
                  Owned<RvoGeomBcd>& mesh) {
    const Map<z32s> heights = mapOf<z32s>(scan.HeightMap);
    const Map<z16s> mask = mapOf<z16s>(scan.MaskMap);
    if (!heights || !mask || !haveSameSize(scan.HeightMap, scan.MaskMap)) return 1;
    RvoTransform3D toSensor;
    z64f length = 0;
    if (RvoSensorConfig_SensorAxisFrameTransform(config, 0, frame, 1, &toSensor, &length) != 1) return 1;
    const RvoTransform3D toPart = RvoGeomCommon_Affine_T(toSensor); // the axes needn't be square

    Owned<zArray2> points, numbers;
    TRY(makeMap<zPoint3d32f>(points, heights.rows, heights.columns));
    TRY(makeMap<z32s>(numbers, heights.rows, heights.columns));
    const Map<zPoint3d32f> placed = mapOf<zPoint3d32f>(points);
    const Map<z32s> number = mapOf<z32s>(numbers);
    z32s count = 0;
    for (z64s row = 0; row < heights.rows; ++row)
        for (z64s column = 0; column < heights.columns; ++column) {
            const bool isValid = isSure(mask, row, column);
            number.at(row, column) = isValid ? count++ : -1;
            if (!isValid) continue;
            const zPoint3d64f seen = {scan.Offset.x + z64f(column) * scan.Scale.x,
                                      scan.Offset.y + z64f(row) * scan.Scale.y,
                                      scan.Offset.z + heights.at(row, column) * scan.Scale.z};
            placed.at(row, column) = toFloat(pointToOuter(toPart, seen));
        }
    if (count == 0) return 1;

    constexpr z32s gapFill = 10;
    RvoGeomBcdSettings settings = gridSettings(heights.columns, heights.rows, scan.Scale);
    settings.vertexCount = count;
    TRY(RvoGeomBcd_Construct(mesh.out(), settings, nullptr));
    TRY(RvoGeomBcd_PolygonizeFromPoint3d32f(mesh, points, numbers, nullptr, nullptr, gapFill));
    return turnToSensor(mesh, numbers, [&](z64s) { return axisZ(toPart); });
}

zResult joinFrames(RVOElementSurfaceData* surface, RvoElementItem* item) {
    RvoGlobalParams* const params = RVOElementSurfaceData_GlobalParams(surface);
    RvoSensorConfig* const config = RVOElementSurfaceData_RvoSensorConfig(surface);
    Owned<RvoGeomBcd> joined;
    const z32s frames = params && config ? std::min(RvoGlobalParams_FrameCount(params), surfaceFrames) : 0;
    bool isComplete = true;
    for (z32s frame = 0; frame < frames; ++frame) {
        if (surface->sensors[0].frames[frame].HeightMap && turnsOnTheWay(config, frame)) {
            isComplete = false;
            TRY(RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Warning,
                                                "Scan %d was left out: the machine turns while it is taken.",
                                                frame + 1));
            continue;
        }
        Owned<RvoGeomBcd> mesh;
        TRY(meshFrame(surface->sensors[0].frames[frame], config, frame, mesh));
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
