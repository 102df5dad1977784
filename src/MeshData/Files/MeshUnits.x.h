// STL and OBJ files name no unit: their numbers count as millimetres.
#pragma once

#include "InfoManage/Job/FileMessages.h"
#include "MeshData/RvoGeomBcd.x.h"

// Tells the user when a loaded part is so small that its file must have been written in metres.
inline zResult checkUnit(RvoGlobalParams* params, RvoGeomBcd* mesh, const char* path) {
    constexpr z64f smallest = 0.5; // mm
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    RvoBcdRange r;
    TRY(findRange(nullptr, vertices, facetsOf(mesh), r));
    const z64f size = lengthOf({r.maximumX - r.minimumX, r.maximumY - r.minimumY, r.maximumZ - r.minimumZ});
    if (!params || vertices.count == 0 || !(size < smallest)) return 1;
    zText256 name;
    TRY(zPath_BaseName(name, sizeof name, path));
    return RvoGlobalParams_SetErrorMessage(
        params, RvoMessageKind_Warning,
        "The part in the file \"%s\" is only %.3g mm large. Files have to be in millimetres.", name, size);
}
