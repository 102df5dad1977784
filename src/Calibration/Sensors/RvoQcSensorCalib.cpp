#include "Calibration/Sensors/RvoQcSensorCalib.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/CalibrationReport.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeasureMarks/Boards/RvoLineGrid.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/Files/RvoSurfaceOmc.h"
#include "Utilities/Fits/RvoPolynomial.h"
#include "Utilities/Maps/RvoArrayValue.h"
#include "Utilities/Names/RvoCommand.h"

#include <algorithm>

namespace {

using Getter = RvoPolynomial* (*)(RvoGlobalParams*);
constexpr Getter polynomials[] = {RvoGlobalParams_PolynMCX, RvoGlobalParams_PolynMCY,
                                  RvoGlobalParams_PolynMCZ, RvoGlobalParams_PolynCMX,
                                  RvoGlobalParams_PolynCMY, RvoGlobalParams_PolynCMZ};

struct Frame {
    zPoint3d64f scale = {};
    Owned<RvoPolynomial> polynomials[6]; // of the job, when the grid was found
};

}

struct RvoQcSensorCalib : zObject {
    Owned<RvoLineGrid> lineGrid;
    Frame frames[8];
    z32s frame = -1;
    z32s steps = 2;
};
DEFINE_CLASS(RvoQcSensorCalib)

namespace {

// The first of these that is a frame of the job. The tool stays with it.
z32s chooseFrame(z32s current, RVOElementSurfaceData* surface, RvoGlobalParams* params) {
    RvoSensorConfig* const config = RVOElementSurfaceData_RvoSensorConfig(surface);
    for (const z32s frame : {current, config ? RvoSensorConfig_DisplayFrameIndex(config) : -1,
                             RvoGlobalParams_FrameIndex(params), RvoGlobalParams_DebugApplyIndex(params)})
        if (frame >= 0 && frame < RvoGlobalParams_FrameCount(params)) return frame;
    return 0;
}

zResult findGrid(RvoQcSensorCalib* tool, RvoElementItem* grid, RVOElementSurfaceData* surface,
                 RvoGlobalParams* params, Frame& frame) {
    if (!tool->lineGrid) TRY(RvoLineGrid_Construct(tool->lineGrid.out(), nullptr));
    TRY(RvoLineGrid_Run(tool->lineGrid, grid));
    if (RvoElementItem_IsMeasured(grid)) {
        for (z32s i = 0; i < z32s(std::size(polynomials)); ++i)
            TRY(RvoPolynomial_Clone(polynomials[i](params), frame.polynomials[i].out()));
        frame.scale = RVOElementSurfaceData_Scale(surface, 0);
        if (RvoSensorConfig* const config = RVOElementSurfaceData_RvoSensorConfig(surface))
            TRY(RvoSensorConfig_SetCalibrationStatus(config, 1));
    } else {
        TRY(CalibrationReport(nullptr, params).refuse(calibrationError::noElement));
    }
    return RvoElementItem_SetProcessStatus(grid, 1);
}

// For whoever looks into them later: a run goes on when the folder isn't there.
void writeMaps(RVOElementSurfaceData* surface, z32s frame) {
    zPoint3d64f scale = RVOElementSurfaceData_Scale(surface, 0);
    const auto write = [&](const zArray2* map, const char* name, z32s code) {
        char path[64];
        zStrPrintf(path, sizeof path, name, frame);
        RvoSurfaceOmc_SaveArray2ToOmc(map, path, scale, code);
    };
    write(RVOElementSurfaceData_HeightMap(surface), "c:\\temp\\Height_%d.omc", RvoArrayValueCode_32s);
    scale.z = 1;
    write(RVOElementSurfaceData_MaskMap(surface), "c:\\temp\\mask_%d.omc", RvoArrayValueCode_16s);
}

}

zResult RvoQcSensorCalib_Construct(RvoQcSensorCalib** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

zResult RvoQcSensorCalib_Run(RvoQcSensorCalib* tool, RvoElementItem* item, z32s) {
    CHECK(tool, item);
    RvoGlobalParams* const params = RvoElementItem_GlobalParams(item);
    RVOElementSurfaceData* const surface = RvoElementItem_Surface(item);
    if (!params || !surface) return 1;
    const z32s index = tool->frame = chooseFrame(tool->frame, surface, params);
    if (index >= z32s(std::size(tool->frames))) return 1;
    Frame& frame = tool->frames[index];
    for (Owned<RvoPolynomial>& polynomial : frame.polynomials) polynomial.reset();

    RvoElementItem* const grid = RvoElementItem_ChildItemAfterCommand(item, RvoCommand_LineGrid, 0);
    const z32s kind = RvoElementItem_ReservedInt(item, index);
    if (!grid || kind < 0 || kind > 9) return 1;
    if (kind == 2 || kind == 3) return findGrid(tool, grid, surface, params, frame);
    writeMaps(surface, index);
    return 1;
}

zResult RvoQcSensorCalib_RunFinal(RvoQcSensorCalib* tool) {
    CHECK(tool);
    return 1;
}

zBool RvoQcSensorCalib_IsFinal(RvoQcSensorCalib* tool) {
    CHECK(tool);
    return 0;
}

zResult RvoQcSensorCalib_SetStep(RvoQcSensorCalib* tool, z32s steps) {
    CHECK(tool);
    tool->steps = std::max(steps, 1);
    return 1;
}
