// Transform items of machines with five axes. Their tool stays with the element until an item with another
// command needs its place: a calibration collects its frames in several runs.
#include "Calibration/Runs/Machines/RvoBallPlate5AxesCalib.h"
#include "Calibration/Runs/Machines/RvoExternalAlign.h"
#include "ElementTree/RVOElementIO.h"
#include "ElementTree/RVOelementRecording.h"
#include "ElementTree/ToolLifetime.h"
#include "InfoManage/Job/RvoGlobalParams.x.h"
#include "Polygonizing/RobotScans/RvoMultiFrameMatching.h"

namespace {

template <class Tool, class SetUp>
zResult keepMachineTool(RvoElement* element, const RvoElementItem* item, Tool** kept,
                        zResult (*construct)(Tool**, zAlloc*), SetUp&& setUp) {
    const z32s command = item->block.Command;
    TRY(RvoElement_UpdateSurfaceDataConfig(element));
    if (!element->FiveAxesTool || element->FiveAxesToolCommand != command) {
        element->FiveAxesTool.reset();
        Owned<Tool> tool;
        TRY(construct(tool.out(), nullptr));
        TRY(setUp(tool.get()));
        element->FiveAxesTool.reset(reinterpret_cast<zObject*>(tool.release()));
        element->FiveAxesToolCommand = command;
    }
    *kept = reinterpret_cast<Tool*>(element->FiveAxesTool.get());
    return 1;
}

}

zResult RvoElement_RunBallPlate5AxesCalibration(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    const z32u messages = element->GlobalParams->message.Count;
    RvoBallPlate5AxesCalib* tool = nullptr;
    TRY(keepMachineTool(element, item, &tool, RvoBallPlate5AxesCalib_Construct,
                        [=](RvoBallPlate5AxesCalib* made) {
                            return setReport(element, made, RvoBallPlate5AxesCalib_SetReportFileName);
                        }));
    TRY(RvoBallPlate5AxesCalib_SetSurface(tool, item->links.Surface));
    TRY(RvoBallPlate5AxesCalib_SetSphereArrayPlate(tool, element->SphereArrayPlate));
    TRY(RvoBallPlate5AxesCalib_SetFrameCount(tool, RvoGlobalParams_FrameCount(element->GlobalParams)));
    TRY(RvoBallPlate5AxesCalib_SetUseMultiFrames(tool,
                                                 item->block.Command == RvoCommand_FiveAxesAlignExternal));
    TRY(RvoGlobalParams_SetCalibrationPerformed(element->GlobalParams, 0));
    TRY(RvoBallPlate5AxesCalib_Run(tool, item));
    return storePerformed(element, messages);
}

zResult RvoElement_Run5AxesExternalSensorAlign(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    RvoExternalAlign* tool = nullptr;
    TRY(keepMachineTool(element, item, &tool, RvoExternalAlign_Construct,
                        [](RvoExternalAlign*) { return 1; }));
    TRY(RvoExternalAlign_SetSurface(tool, item->links.Surface));
    return RvoExternalAlign_Run(tool, item);
}

zResult RvoElement_RunGluePath5AxesMeasure(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    TRY(dropMeshOfScan(element));
    RvoMultiFrameMatching* tool = nullptr;
    TRY(keepMachineTool(element, item, &tool, RvoMultiFrameMatching_Construct,
                        [](RvoMultiFrameMatching*) { return 1; }));
    TRY(RvoMultiFrameMatching_SetSurface(tool, item->links.Surface));
    TRY(RvoMultiFrameMatching_Run(tool, item));
    return RvoElementItem_IsMeasured(item) ? RvoElement_AttachElementMapToBcdFile(element) : 1;
}
