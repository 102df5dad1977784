#include "Calibration/Runs/RvoCuboidGaugeCal6S.h"

#include "Calibration/Runs/PlateAlignment.h"

struct RvoCuboidGaugeCal6S : PlateAlignmentTool {};
DEFINE_CALIBRATION_TOOL(RvoCuboidGaugeCal6S);
DEFINE_SETTER(RvoCuboidGaugeCal6S, Plate, RvoCuboidGaugePlate*, plate);
DEFINE_SETTER(RvoCuboidGaugeCal6S, BcdFile, RvoGeomBcd*, mesh);

zResult RvoCuboidGaugeCal6S_SetSensorConfig(RvoCuboidGaugeCal6S* tool, RvoSensorConfig*) {
    CHECK(tool); // the surface data know theirs
    return 1;
}

zResult RvoCuboidGaugeCal6S_Run(RvoCuboidGaugeCal6S* tool, RvoElementItem* item) {
    CHECK(tool);
    CHECK(item);
    if (!tool->surface) return zFailure_BadArgument;
    z64f size = 0;
    if (tool->plate) {
        const RvoCuboidGaugePlateParams& plate = *RvoCuboidGaugePlate_PlateParameter(tool->plate);
        size = plate.PlateSizeX + plate.PlateSizeY;
    }
    TRY(PlateAlignment(*tool,
                       {.mostDeviation = size / 500,
                        .needsAllSensors = true,
                        .showsPlate = true,
                        .clearsStatus = true,
                        .movesMain = true},
                       item)
            .run());
    return RvoElementItem_SetProcessStatus(item, 1);
}
