// What the host fetches after a run beside features: the mesh as a file, a point cloud, the state of the
// maps.
#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.x.h"
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementIO.h"
#include "MeshData/Files/RvOGeomBcdIO.x.h"
#include "MeshData/Repair/RvoGeomBcdSmooth.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "Platform/Class.h"
#include "Platform/zFile.h"

namespace {

RvoGeomBcd* withData(RvoGeomBcd* mesh) { return mesh && RvoGeomBcd_FacetCount(mesh) > 0 ? mesh : nullptr; }

// The measured mesh, the input's, or one of the map that all sensors were joined in; null when there is none.
zResult findMesh(RvoElement* element, RvoGeomBcd** mesh) {
    RVOElementSurfaceData* const surface = element->SurfaceData;
    *mesh = withData(element->MeasuredBcdFile.get());
    if (*mesh || !surface) return 1;
    *mesh = withData(RVOElementSurfaceData_BcdFile(surface));
    if (*mesh || RvoGlobalParams_ProfileRecordingMode(element->GlobalParams) != RvoCommand_MergeWide ||
        !mapOf<z16s>(surface->sensors[0].slots[0].SurfaceMap) || meshOfOutput(element, 0) != 1)
        return 1;
    *mesh = withData(RVOElementSurfaceData_BcdFile(surface));
    return *mesh ? RvoGeomBcd_SmoothFast(*mesh, 5, 0.75, 0) : 1;
}

zResult storeNumbered(RvoElement* element, RvoGeomBcd* mesh) {
    RvoGlobalParams* const params = element->GlobalParams;
    if (!std::exchange(mesh->HasFileOfRun, false)) RvoGlobalParams_SetCurrentBcdFileName(params, 0);
    TRY(RvoGeomBcd_SetElementMapIO(mesh, element->ElementMapIO)); // is stored with it
    const char* path = RvoGlobalParams_CurrentBcdFileName(params);
    return storeResult(params, mesh, path) ? tellOfFile(params, RvoMessageKind_Info, fileSaved, path) : 1;
}

// A mesh that can't be shown isn't a failure.
void showInViewer(RvoGlobalParams* params, RvoGeomBcd* mesh) {
    if (RvoGlobalParams_SetCurrentBcdFileName(params, 1) != 1) return;
    const char* path = RvoGlobalParams_CurrentBcdFileName(params);
    if (RvoGeomBcd_Store(mesh, path, 1) != 1) return;
    zProcess_Start(RvoGlobalParams_BcdViewerName(params), path, "protocol");
}

}

zResult RvoElement_StoreMeasurementBcdFile(RvoElement* element) {
    CHECK(element);
    RvoGlobalParams* const params = element->GlobalParams;
    const bool store = RvoGlobalParams_StoreBcdFile(params),
               show = RvoGlobalParams_UseBcdViewerEnabled(params);
    if (!RvoGlobalParams_StartEenabled(params) || RvoElement_RecordingState(element) == 5) return 1;
    if (!store && !show) return 1;
    RvoGeomBcd* mesh = nullptr;
    TRY(findMesh(element, &mesh));
    if (mesh && store) TRY(storeNumbered(element, mesh));
    if (mesh && show) showInViewer(params, mesh);
    return 1;
}

zArray2* RvoElement_OutputPointCloud(RvoElement* element, zPoint3d64f* scale, zPoint3d64f* offset) {
    CHECK(element);
    RVOElementSurfaceData* const surface = element->SurfaceData;
    if (!surface) return nullptr;
    const z32s slots = RvoGlobalParams_UsedSurfaceOutputCount(element->GlobalParams);
    for (z32s slot = 0; slot < slots; ++slot) {
        const RvoOutputItem* output = RvoGlobalParams_SurfaceOutputItem(element->GlobalParams, slot, 1);
        if (!output || output->Type != RvoSurfaceOutputType_PointCloud) continue;
        zArray2* const cloud = RVOElementSurfaceData_SurfaceOutputMap(surface, slot);
        if (!cloud || zArray_ItemType(cloud) != xxzPoint3d16s_type) return nullptr;
        *scale = RVOElementSurfaceData_OutputScale(surface, slot);
        *offset = RVOElementSurfaceData_OutputOffset(surface, slot);
        return cloud;
    }
    return nullptr;
}

zBool RvoElement_IsAffineCorrected(RvoElement* element) {
    CHECK(element);
    const z32s sensors = RvoGlobalParams_SensorCount(element->GlobalParams);
    const z32s frames = RvoGlobalParams_FrameCount(element->GlobalParams);
    for (z32s sensor = 0; sensor < sensors; ++sensor)
        for (z32s frame = 0; frame < frames; ++frame)
            if (!RVOElementSurfaceData_AffineCorrected(element->SurfaceData, sensor, frame)) return 0;
    return 1;
}

zBool RvoElement_HasCalibrationFile(RvoElement* element) {
    CHECK(element);
    return RvoSensorConfig_CalibrationStatus(element->SensorConfig);
}
