// The container's mesh, moved, and as working maps.
#include "DataManage/RVOElementSurfaceData.x.h"
#include "Filtering/RvoAverageMap.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "Platform/Class.h"

// Changes the mesh itself, while RVOElementSurfaceData_UpdateBcdTransform leaves its scale as it
// was and makes maps from it.
zResult RVOElementSurfaceData_TransformBcd(RVOElementSurfaceData* surface, const RvoTransform3D& transform,
                                           z32s mode) {
    CHECK(surface);
    RvoGeomBcd* mesh = surface->mesh.get();
    surface->MeshTransform = transform;
    RvoGeomBcd_SetJobQueue(mesh, surface->JobQueue);
    if (RvoGeomBcd_CheckVertexNormal(mesh) != 1) return 1; // it stays where it is
    return RvoGeomBcd_Transformation(mesh, transform, mode);
}

// The scale of the projected maps.
static zPoint3d64f projectionScale(zPoint3d64f own, zPoint3d64f working) {
    // Decides x and y separately. Own scales of 0.02 and working scales of 0.05 and 0 give 0.05
    // and 0.02; a working y of 0.00005 is raised to 0.0001.
    constexpr z64f unset = 1e-7, finestY = 0.0001; // mm
    return {working.x > unset ? working.x : own.x, working.y > unset ? std::max(working.y, finestY) : own.y,
            own.z};
}

// Each bit of `maps` asks for one pair of height map and mask: 5 renews frames 0 and 2 and leaves
// frame 1 alone.
zResult RVOElementSurfaceData_UpdateBcdTransform(RVOElementSurfaceData* surface,
                                                 const RvoTransform3D& transform, z32s maps, z32s option) {
    CHECK(surface);
    RvoGeomBcd* mesh = surface->mesh.get();
    CHECK(mesh);
    TRY(RvoGeomBcd_SetJobQueue(mesh, surface->JobQueue));
    surface->MeshTransform = transform;
    const zPoint3d64f own = RvoGeomBcd_Scale(mesh); // counts again when the user chooses none
    if (RvoGlobalParams_WorkingScaleEditable(surface->GlobalParams))
        TRY(RvoGeomBcd_SetScale(mesh,
                                projectionScale(own, RvoGlobalParams_WorkingScale(surface->GlobalParams))));
    // The status is kept and looked at only after the mesh has its own scale back, so a failed
    // projection doesn't leave the working scale in it.
    const zResult projection = RvoGeomBcd_MeshProjectionHeightMap(mesh, transform, 1, maps, option);
    TRY(RvoGeomBcd_SetScale(mesh, own));
    TRY(projection);

    RvoSurfaceDataSensor& sensor = surface->sensor();
    // References to the mesh's owners, not copies, so that the loop can take the maps out of them.
    const struct {
        Owned<zArray2>&heights, &mask;
    } projected[] = {{mesh->HeightMap, mesh->MaskMap},
                     {mesh->HeightMap1, mesh->MaskMap1},
                     {mesh->HeightMap2, mesh->MaskMap2}};
    for (const z32s i : {0, 1, 2}) {
        if (!(maps & 1 << i)) continue;
        RvoSurfaceDataFrame& frame = sensor.frames[i];
        // The frame takes over the map and the mesh lets go of it, so it has one owner and isn't
        // copied.
        frame.takeMask(projected[i].mask.release());
        frame.takeHeights(projected[i].heights.release());
        frame.Scale = mesh->HeightMapScale;
        frame.Offset = mesh->HeightMapOffset;
    }
    sensor.MaskIntensityUsed = mesh->MaskIntensityUsed;

    for (const z32s i : {0, 1}) { // the third one holds deviations: there a gap means something
        if (!(maps & 1 << i) || !sensor.frames[i].WorkingDataExists) continue;
        // RVOElementSurfaceData_FillFrameGaps works on the current frame, so each one is selected
        // in turn. The index goes back to 0 before the status is checked, so that a failure
        // doesn't leave another frame selected.
        surface->FrameIndex = i;
        const zResult status = RVOElementSurfaceData_FillFrameGaps(surface);
        surface->FrameIndex = 0;
        TRY(status);
    }
    // Pixels times their size: 2000 columns of 0.05 are 100 wide.
    surface->Width = sensor.frames[0].ImageSizeX * sensor.frames[0].Scale.x;
    surface->Length = sensor.frames[0].ImageSizeY * sensor.frames[0].Scale.y;
    surface->OutputTransformed = 1;
    return 1;
}

zResult RVOElementSurfaceData_FillFrameGaps(RVOElementSurfaceData* surface) {
    CHECK(surface);
    Owned<RvoAverageMap> filter;
    TRY(RvoAverageMap_Construct(filter.out(), nullptr));
    TRY(RvoAverageMap_SetJobQueue(filter, surface->JobQueue));
    TRY(RvoAverageMap_SetRepeat(filter, 2));
    // Filling changes heights, so normals from before would no longer match them.
    surface->frame().NormalMap.reset();
    return RvoAverageMap_FillInvalidMap(filter, surface->frame().HeightMap, surface->frame().MaskMap, 5, 5,
                                        1);
}
