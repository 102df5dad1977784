// A job's mesh as height maps in the output slots.
#pragma once

#include "DataManage/OutputSlots.h"
#include "MeshData/RvoGeomBcd.h"

// The slots for the mesh from above, from below, and for its deviations.
class MeshOutputs {
public:
    MeshOutputs(RVOElementSurfaceData* surface, bool withDeviations)
        : surface_(surface),
          slots_{findOutput(surface, RvoSurfaceOutputType_Transformed),
                 findOutput(surface, RvoSurfaceOutputType_Processed),
                 withDeviations ? findOutput(surface, RvoSurfaceOutputType_Difference) : -1} {}
    bool exist() const { return maps() != 0; }

    zResult fill(const RvoTransform3D& toMap, z32s option) const {
        TRY(RVOElementSurfaceData_SetSensorIndex(surface_, 0));
        TRY(RVOElementSurfaceData_SetFrameIndex(surface_, 0));
        TRY(RvoGeomBcd_SetProjectionMode(RVOElementSurfaceData_BcdFile(surface_), 0));
        TRY(RVOElementSurfaceData_UpdateBcdTransform(surface_, toMap, maps(), option));
        for (const z32s map : {0, 1, 2}) {
            if (slots_[map] < 0) continue;
            TRY(RVOElementSurfaceData_SetFrameIndex(surface_, map));
            TRY(RVOElementSurfaceData_CopyOutputSurface(surface_, slots_[map]));
        }
        return RVOElementSurfaceData_SetFrameIndex(surface_, 0);
    }

private:
    z32s maps() const { return (slots_[0] >= 0) + 2 * (slots_[1] >= 0) + 4 * (slots_[2] >= 0); }

    RVOElementSurfaceData* surface_;
    z32s slots_[3];
};
