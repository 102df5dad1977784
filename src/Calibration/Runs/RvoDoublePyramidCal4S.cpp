#include "Calibration/Runs/RvoDoublePyramidCal4S.h"

#include "Calibration/Runs/PlateAlignment.h"

struct RvoDoublePyramidCal4S : PlateAlignmentTool {};
DEFINE_CALIBRATION_TOOL(RvoDoublePyramidCal4S);
DEFINE_SETTER(RvoDoublePyramidCal4S, Plate, RvoCuboidGaugePlate*, plate);
DEFINE_SETTER(RvoDoublePyramidCal4S, BcdFile, RvoGeomBcd*, mesh);

zResult RvoDoublePyramidCal4S_SetSensorConfig(RvoDoublePyramidCal4S* tool, RvoSensorConfig*) {
    CHECK(tool); // the surface data know theirs
    return 1;
}

zResult RvoDoublePyramidCal4S_Run(RvoDoublePyramidCal4S* tool, RvoElementItem* item) {
    CHECK(tool);
    CHECK(item);
    if (!tool->surface) return zFailure_BadArgument;
    const z64f size = tool->plate ? RvoCuboidGaugePlate_PlateParameter(tool->plate)->PlateSizeX : 0;
    TRY(PlateAlignment(*tool, {.mostDeviation = 0.003 * size, .needsAllSensors = false, .movesMain = false},
                       item)
            .run());
    return RvoElementItem_SetProcessStatus(item, 1);
}
