#include "Calibration/Runs/RvoCubeCal4S.h"

#include "Calibration/Runs/CubeScene.h"

DEFINE_CALIBRATION_TOOL(RvoCubeCal4S);
DEFINE_SETTER(RvoCubeCal4S, Plate, RvoCuboidGaugePlate*, plate);

zResult RvoCubeCal4S_SetSensorConfig(RvoCubeCal4S* tool, RvoSensorConfig*) {
    CHECK(tool); // the surface data know theirs
    return 1;
}
zResult RvoCubeCal4S_SetPolySphare(RvoCubeCal4S* tool, RvoPolygonSphere* column) {
    CHECK(tool);
    if (column) tool->polygonSphere = column;
    return 1;
}

zResult RvoCubeCal4S_Run(RvoCubeCal4S* tool, RvoElementItem* item) {
    CHECK(tool);
    CHECK(item);
    if (!tool->surface) tool->surface = RvoElementItem_Surface(item);
    if (!tool->surface || !RVOElementSurfaceData_GlobalParams(tool->surface)) return zFailure_BadArgument;
    return CubeScene(*tool, item).run();
}
