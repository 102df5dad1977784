// Finds out where a sensor sits on the robot that carries it. The host runs the job once for each frame, with
// the scan of a ball bar and where the robot stands; the last frame gives the result.
#include "Calibration/Runs/Machines/RvoMatrixAX_XB.x.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/ToolLifetime.h"
#include "InfoManage/Job/RvoGlobalParams.x.h"
#include "Utilities/Names/RvoCommand.h"

namespace {

// The bar's frame has its origin in one ball, and its y axis leads to the other one. Which is which changes
// as the robot turns.
RvoTransform3D fromOtherBall(const RvoElementItem* item, const RvoTransform3D& body) {
    const RvoElementItem* const second = referencesOf(*referencesOf(*item)[1])[1];
    const RvoTransform3D grid = RVOElementSurfaceData_RotationTrans(item->links.Surface);
    const zPoint3d64f other = pointToOuter(grid, positionOf(second->block.Coordinate));
    return transformOf(-axisX(body), -axisY(body), axisZ(body), other);
}

// Pairs the scan with where the robot stands. A frame without a ball bar counts, too: the next scan belongs
// to the next frame.
zResult addFrame(RvoElement* element, RvoElementItem* item, z32s frame) {
    RvoMatrixAX_XB* const solver = element->HandEyeSolver;
    TRY(RvoElementItem_SetMeasureStatus(item, 0)); // of an earlier run: the bar may be gone
    TRY(RvoElement_RunBallBarPlaneTransform(element, item));
    TRY(RvoMatrixAX_XB_AddFrameIndex(solver));
    if (!RvoElementItem_IsMeasured(item)) return 1;
    const RvoTransform3D body = RvoGeomCommon_Transform3d(item->block.Coordinate);
    const RvoTransform3D robot =
        RvoGeomCommon_GetZYX_Trans(*RvoSensorConfig_FrameRobotCoordinate(element->SensorConfig, frame));
    TRY(addBar(solver, body, fromOtherBall(item, body), robot));
    TRY(RvoElementItem_SetMeasureStatus(item, 0));
    TRY(RvoElementItem_SetProcessStatus(item, 0));
    return RvoGlobalParams_SetErrorMessage(element->GlobalParams, RvoMessageKind_Info, "Scan %d of %d",
                                           frame + 1, RvoGlobalParams_FrameCount(element->GlobalParams));
}

// The user reads it at the items that measure nothing themselves.
zResult showResult(RvoElement* element) {
    const RvoCoordinate place =
        RvoGeomCommon_CoordinateParams(RvoMatrixAX_XB_MatrixEffector(element->HandEyeSolver));
    for (RvoElementItem* item : itemsOf<RvoElementItem*>(RvoElement_ElementMap(element))) {
        if (!item || item->block.Type != RvoItemType_Transform ||
            item->block.Command != RvoCommand_EyeHandAlign || referencesOf(*item).count > 0)
            continue;
        item->block.Coordinate = place;
        TRY(RvoElementItem_SetMeasureStatus(item, 1));
    }
    return 1;
}

bool isShownMirrored(const RvoElementItem* item) {
    const RvoTransform3D grid = RVOElementSurfaceData_RotationTrans(item->links.Surface);
    return dot(cross(axisX(grid), axisY(grid)), axisZ(grid)) < 0;
}

}

zResult RvoElement_RunBallBarPlaneEyeHandCalib(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    if (referencesOf(*item).count == 0 || isChosenAgain(element, item)) return 1; // an item for the result
    const z32u messages = element->GlobalParams->message.Count;
    Owned<RvoMatrixAX_XB>& solver = element->HandEyeSolver;
    TRY(keepTool(solver, RvoMatrixAX_XB_Construct));
    const z32s frame = RvoMatrixAX_XB_FrameIndex(solver),
               frameCount = RvoGlobalParams_FrameCount(element->GlobalParams);
    const bool isNew = frame < frameCount; // else the place is found again from the same scans
    if (isNew) TRY(addFrame(element, item, frame));
    if (RvoMatrixAX_XB_FrameIndex(solver) != frameCount) return 1;

    TRY(RvoMatrixAX_SetSensorConfig(solver, element->SensorConfig));
    expectMirrored(solver, isShownMirrored(item));
    TRY(RvoMatrixAX_XB_Run(solver, item));
    TRY(RvoElementItem_SetProcessStatus(item, 1));
    if (!RvoElementItem_IsMeasured(item)) return 1;
    if (!isNew)
        TRY(tellHint(element->GlobalParams,
                     "The place is that of the %d scans from before, without this one: choose the job again "
                     "to align anew",
                     frameCount));
    TRY(showResult(element));
    TRY(RvoGlobalParams_SetUpdated(element->GlobalParams, 1));
    return recordCalibration(element, RvoGeomCommon_FileBackUpUsed(), messages);
}
