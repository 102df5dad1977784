// How an item is run with a tool. A runner shows only what its tool needs.
#pragma once

#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementTools.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "Utilities/Files/RvoFileNames.h"

// With a tool that lives for one run.
template <class Tool, class Run> zResult withTool(zResult (*construct)(Tool**, zAlloc*), Run&& run) {
    Owned<Tool> tool;
    TRY(construct(tool.out(), nullptr));
    return run(tool.get());
}

// With a tool that the job keeps. The first run makes it; `setUp` gives it what doesn't change.
template <class Tool, class SetUp>
zResult keepTool(Owned<Tool>& kept, zResult (*construct)(Tool**, zAlloc*), SetUp&& setUp) {
    if (kept) return 1;
    Owned<Tool> tool;
    TRY(construct(tool.out(), nullptr));
    TRY(setUp(tool.get()));
    kept = std::move(tool);
    return 1;
}
template <class Tool> zResult keepTool(Owned<Tool>& kept, zResult (*construct)(Tool**, zAlloc*)) {
    return kept ? 1 : construct(kept.out(), nullptr);
}

// A calibration that was chosen again has its items twice. The first ones take the scan.
bool isChosenAgain(const RvoElement* element, const RvoElementItem* item);

// Makes a frame in the job's coordinates that of the job, which the item has measured, and draws it. `onGrid`
// is the same frame as the maps lie.
zResult showFrame(RvoElement* element, RvoElementItem* item, const RvoTransform3D& frame,
                  RvoTransform3D& onGrid);
// The points of the surface data's mesh, in the output for them.
zResult renewPointCloud(RVOElementSurfaceData* surface);

// Before a tool makes a mesh of a scan: whatever it will find, the mesh of the scan before goes. One that
// came as the input stays.
zResult dropMeshOfScan(RvoElement* element);
// Before a run, whose tools may make none: drops what a tool has made of an earlier scan.
zResult dropMeshOfLastScan(RvoElement* element);

// Stores the sensor configuration if the settings ask for it. A file that can't be written is no failure: the
// request stays.
zResult storeRequestedConfig(RvoElement* element, zBool withDatedCopy);
// The same, but what a tool has said since there were `earlierMessages`, such as of a camera that it couldn't
// place, outlasts the notice of the stored file if it weighs enough or is a hint.
zResult storeWithComplaint(RvoElement* element, zBool withDatedCopy, z32u earlierMessages, z32s leastKind);
inline zResult storePerformed(RvoElement* element,
                              z32u earlierMessages) { // after tools that note the calibration themselves
    return RvoGlobalParams_CalibrationPerformed(element->GlobalParams)
               ? storeWithComplaint(element, 1, earlierMessages, RvoMessageKind_Warning)
               : 1;
}
// Notes that the measuring system is calibrated now, and stores it so.
zResult recordCalibration(RvoElement* element, zBool withDatedCopy, z32u earlierMessages,
                          z32s leastKind = RvoMessageKind_Warning);

// Gives a calibration tool, or one that writes a similar report, the path of a new one.
template <class Tool>
zResult setReport(RvoElement* element, Tool* tool, zResult (*setReportFileName)(Tool*, const char*)) {
    zText256& path = element->ReportFile;
    TRY(claimCalibrationReport(RvoElement_ReportPath(element), path, sizeof path));
    return setReportFileName(tool, path);
}

// The path of a new mesh file among the results. False when there can't be one.
inline bool findMeshFile(RvoElement* element, zText256& path) {
    return RvoGeomCommon_SetOutputBcdFileName(path, sizeof path, RvoElement_OutputPath(element), nullptr,
                                              1000) == 1;
}
