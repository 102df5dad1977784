/* Finds out where a line sensor stands beside a turning table, with a square bar that turns there. Then
   meshes what the sensor has scanned. The sensor's place lies in sensors.xml, for other programs. */
#include "SxlLib.h"

#include <math.h>
#include <stdio.h>
#include <stdlib.h>

static void check(zResult status, const char* step, RvoElement* job) {
    if (status == 1) return;
    fprintf(stderr, "%s failed (%d). %s\n", step, status,
            RvoGlobalParams_ErrorMessage(RvoElement_GlobalParams(job)));
    exit(1);
}

/* ---- the scan: a profile for every half degree, seen from the side */

enum { columns = 200, rows = 720 };
static const zPoint3d64f scale = {0.1, 360. / rows, 0.002}; /* mm, degrees, mm */
static const zPoint3d64f offset = {-10, 0, 0};

/* The bar is 40 mm thick and stands 1.5 mm beside the table's axis. The sensor was to stand 50 mm away from
   the axis and to look straight at it, which is a roll of 90 degrees; it stands 50.8 mm away and leans by 1
   more. */
static void scanBar(z16s* heights) {
    const double radians = acos(-1) / 180, distance = 50.8, lean = 1 * radians;
    for (int row = 0; row < rows; ++row) {
        const double x = cos(row * scale.y * radians), y = sin(row * scale.y * radians);
        const double toSide = (1.5 + copysign(20, x)) / x, toFront = copysign(20, y) / y;
        for (int column = 0; column < columns; ++column) {
            const double along = offset.x + column * scale.x;
            const double height = (fmin(toSide, toFront) - distance + along * sin(lean)) / cos(lean);
            heights[row * columns + column] = (z16s)lround(height / scale.z);
        }
    }
}

/* ---- the jobs */

/* The scan has to live until the job has run. */
static void run(RvoElement* job, const z16s* heights) {
    RVOElementSurfaceData* surface = RvoElement_SurfaceData(job);
    RvoGlobalParams_SetStartProcessing(RvoElement_GlobalParams(job), 1, 1); /* presses start */
    RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights, NULL, 0, 0, 0);
    RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, scale, offset, columns, rows, 0);
    check(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), "Taking the scan", job);
    check(RvoElement_Apply(job), "Running the job", job);
}

static void calibrate(RvoElement* job, const z16s* heights) {
    const zPoint3d64f bar = {40, 40, 100};
    RvoGlobalParams* settings = RvoElement_GlobalParams(job);
    check(RvoElement_CreateBuildInTree(job, RvoCommand_AlignRadial), "Making the job", job);
    /* This is the bar's size. Another body has to be chosen, too: RvoGlobalParams_SetCalibrationBodyType. */
    RvoGlobalParams_SetCalibrationBody(settings, &bar, RvoCalibrationBodyType_SquareBar);
    RvoGlobalParams_SetOutputTransMode(settings, RvoCoordinateMode_AffineYZX, 1);
    /* From row to row, the sensor sees what lies further from x towards y. On a table that turns the other
       way parts come out mirrored, unless the job knows before it calibrates:
       RvoSensorConfig_SetSensorYReversed(RvoElement_SensorConfig(job), 1, 0); */
    run(job, heights);
    for (int i = 0; i < GetElement_FeatureCount(job); ++i) {
        RvoElemFeature* feature = GetElement_FeatureItem(job, i);
        const char* name = RvoElemFeature_Name(feature);
        if (!RvoElemFeature_IsUsed(feature)) continue; /* of sensors that aren't there */
        if (!RvoElemFeature_IsMeasured(feature)) check(0, "The calibration", job);
        printf("%-12s %9.4f %s\n", RvoElemFeature_Label(feature), GetElement_FeatureValue(job, name),
               GetElement_FeatureUnit(job, name));
    }
    check(RvoSensorConfig_StoreXmlFile(RvoElement_SensorConfig(job), "sensors.xml"), "Storing", job);
}

static void mesh(RvoElement* job, const z16s* heights) {
    check(RvoElement_CreateBuildInTree(job, RvoCommand_RadialMeshScan), "Making the job", job);
    check(RvoElement_LoadSensorConfigFile(job, "sensors.xml"), "Reading the sensor's place", job);
    run(job, heights);
    /* Its vertices lie around z: how far from it is the radius there. */
    check(RvoElement_StoreSTLFile(job, "bar.stl", RvoStlKind_Binary, 0), "Storing the mesh", job);
    printf("bar.stl has %d triangles.\n", RvoGeomBcd_FacetCount(RvoElement_MeasuredBcdFile(job)));
}

int main(void) {
    static z16s heights[rows * columns];
    scanBar(heights);
    zAssembly* library = NULL;
    if (SxlLib_Construct(&library) != 1) return 1;
    void (*const steps[])(RvoElement*, const z16s*) = {calibrate, mesh};
    for (int i = 0; i < 2; ++i) {
        RvoElement* job = NULL;
        if (RvoElement_Construct(&job, NULL) != 1) return 1;
        steps[i](job, heights);
        xzObject_DestroyImpl(job);
    }
    xzObject_DestroyImpl(library);
    return 0;
}
