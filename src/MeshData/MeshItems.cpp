#include "MeshData/MeshItems.x.h"

#include "MeshData/RvoGeomBcd.x.h"

#include <algorithm>

RvoElementItem* surfaceInTheMaking(const RvoGeomBcd* mesh) {
    const auto elements = itemsOf<RvoElementItem*>(RvoElementMapIO_ElementMap(mesh->ElementMapIO.get()));
    const bool isThere = std::find(elements.begin(), elements.end(), mesh->SurfaceElement) != elements.end();
    return isThere ? mesh->SurfaceElement : nullptr;
}

template <auto create, class... Arguments>
static zResult createByStore(RvoGeomBcd* mesh, Arguments... arguments) {
    CHECK(mesh);
    RvoElementMapIO* const store = mesh->ElementMapIO.get();
    return store ? create(store, arguments...) : 1;
}

zResult RvoGeomBcd_CreateBoundingBoxElement(RvoGeomBcd* mesh, RvoElementItem** item, RvoElementItem* source,
                                            z32s command, z32s intoMap) {
    return createByStore<RvoElementMapIO_CreateBoundingBoxElement>(mesh, item, source, command, intoMap);
}
zResult RvoGeomBcd_CreatePlaneElement(RvoGeomBcd* mesh, RvoElementItem** item, RvoElementItem* source,
                                      z32s command, z32s intoMap) {
    return createByStore<RvoElementMapIO_CreatePlaneElement>(mesh, item, source, command, intoMap);
}
zResult RvoGeomBcd_CreateVolumeElement(RvoGeomBcd* mesh, RvoElementItem** item, RvoElementItem* source,
                                       z32s command, z32s intoMap) {
    return createByStore<RvoElementMapIO_CreateVolumeElement>(mesh, item, source, command, intoMap);
}
zResult RvoGeomBcd_CreateGroupSegmentSurface(RvoGeomBcd* mesh, RvoElementItem** group, z32s count,
                                             z32s intoMap) {
    return createByStore<RvoElementMapIO_CreateGroupSegmentSurface>(mesh, group, count, intoMap);
}
zResult RvoGeomBcd_CreateGroupBorderContour(RvoGeomBcd* mesh, RvoElementItem** group, z32s count,
                                            z32s intoMap) {
    return createByStore<RvoElementMapIO_CreateGroupBorderContour>(mesh, group, count, intoMap);
}
