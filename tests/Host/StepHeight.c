/* A host in plain C: measures the step between two level faces. */
#include "SxlLib.h"

#include <string.h>

const z32s recordSizes[] = {
#define RECORD(Name) sizeof(Name),
#include "SxlLib.h.records"
#undef RECORD
};

static zResult addPlanes(RvoElement* job) {
    RvoPlaneParams* planes = NULL;
    zResult status = RvoPlaneParams_Construct(&planes, NULL);
    if (status != 1) return status;
    RvoPlaneParams_SetCommand(planes, RvoCommand_PlaneDetect);
    RvoPlaneParams_SetCount(planes, 2, 2);
    RvoPlaneParams_SetOutputDistance(planes, 1);
    status = RvoElement_AddElementPlaneGroup(job, NULL, NULL, NULL, planes, 0);
    xzObject_DestroyImpl(planes);
    return status;
}

static zResult feed(RvoElement* job, const z16s* heights, z32s columns, z32s rows) {
    RVOElementSurfaceData* surface = RvoElement_SurfaceData(job);
    const zPoint3d64f scale = {0.02, 0.02, 0.001}, offset = {0, 0, 0};
    RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights, NULL, 0, 0, 0);
    RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, scale, offset, columns, rows, 0);
    return RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0);
}

zResult measureStepHeight(const z16s* heights, z32s columns, z32s rows, double* height) {
    RvoElement* job = NULL;
    zResult status = RvoElement_Construct(&job, NULL);
    if (status == 1) status = addPlanes(job);
    if (status == 1) status = feed(job, heights, columns, rows);
    if (status == 1) status = RvoElement_Apply(job);
    for (z32s i = 0; status == 1 && i < GetElement_FeatureCount(job); ++i) {
        RvoElemFeature* feature = GetElement_FeatureItem(job, i);
        if (strcmp(RvoElemFeature_Label(feature), "Height Difference 1") != 0) continue;
        status =
            RvoElemFeature_IsMeasured(feature) ? 1 : zFailure_NoInput; /* a feature keeps its last value */
        if (status == 1) *height = RvoElemFeature_Value(feature);
    }
    xzObject_DestroyImpl(job);
    return status;
}
