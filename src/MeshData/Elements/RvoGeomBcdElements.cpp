// The element map of a mesh, and the element that the user works on. That one is the same in the mesh and in
// the map.
#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/View/RvoGeomBcdView.h"
#include "Platform/Class.h"

#include "Calibration/System/RvoSensorConfig.h"

namespace {

zResult attach(RvoGeomBcd* mesh, RvoElementMapIO* store, bool owned) {
    mesh->ActiveElement = nullptr; // an item of the old store
    mesh->ElementMapIO.set(store, owned);
    return 1;
}

}

zResult RvoGeomBcd_SetElementMapIO(RvoGeomBcd* mesh, RvoElementMapIO* store) {
    CHECK(mesh);
    RvoElementMapIO* current = mesh->ElementMapIO.get();
    if (store) return store == current ? 1 : attach(mesh, store, false);
    return current ? 1 : leaveElementMap(mesh);
}

zResult leaveElementMap(RvoGeomBcd* mesh) {
    RvoElementMapIO* store = nullptr;
    TRY(RvoElementMapIO_Construct(&store, nullptr));
    return attach(mesh, store, true);
}

zResult RvoGeomBcd_CopyElementMapIO(RvoGeomBcd* mesh, RvoElementMapIO* store) {
    CHECK(mesh);
    if (!store) return RvoGeomBcd_SetElementMapIO(mesh, nullptr);
    RvoElementMapIO* copy = nullptr;
    TRY(RvoElementMapIO_Clone(store, &copy));
    TRY(attach(mesh, copy, true));
    return RvoElementMapIO_SetElementReference(copy);
}

// What the store has.
#define OF_STORE(Result, Name)                                                                               \
    Result RvoGeomBcd_##Name(RvoGeomBcd* mesh) {                                                             \
        CHECK(mesh);                                                                                         \
        return RvoElementMapIO_##Name(mesh->ElementMapIO.get());                                             \
    }
OF_STORE(RvoGlobalParams*, GlobalParams)
OF_STORE(RvoSensorConfig*, SensorConfig)
OF_STORE(zArrayList*, ElementMap)
OF_STORE(zArrayList*, FeatureMap)
OF_STORE(zArrayList*, SelectedItems)
OF_STORE(RvoElemFeature*, ActiveFeature)

DEFINE_GETTER(RvoGeomBcd, ElementMapIO, RvoElementMapIO*, ElementMapIO.get());

zResult RvoGeomBcd_SetElementRange(RvoGeomBcd* mesh) {
    CHECK(mesh);
    RvoBcdRange& range = mesh->VertexRange;
    return RvoElementMapIO_SetRange(mesh->ElementMapIO.get(), &range.minimumX, &range.minimumY,
                                    &range.minimumZ, &range.maximumX, &range.maximumY, &range.maximumZ);
}

zResult RvoGeomBcd_UpdateElementCoordinate(RvoGeomBcd* mesh, const RvoTransform3D& moved) {
    CHECK(mesh);
    RvoElementMapIO* store = mesh->ElementMapIO.get();
    return store ? RvoElementMapIO_UpdateElementCoordinate(store, moved) : 1;
}

// ---- selection and active element

zResult RvoGeomBcd_ClearSelectedItems(RvoGeomBcd* mesh) {
    CHECK(mesh);
    mesh->ActiveElement = nullptr;
    return RvoElementMapIO_ClearSelectedItems(mesh->ElementMapIO.get());
}

zResult RvoGeomBcd_AddSelectedItem(RvoGeomBcd* mesh, RvoElementItem* item) {
    CHECK(mesh);
    return RvoElementMapIO_AddSelectedItem(mesh->ElementMapIO.get(), item);
}

zResult RvoGeomBcd_AddSelectedItemIndex(RvoGeomBcd* mesh, z32s index) {
    CHECK(mesh);
    return RvoElementMapIO_AddSelectedItemIndex(mesh->ElementMapIO.get(), index);
}

zResult RvoGeomBcd_SetActiveElement(RvoGeomBcd* mesh, RvoElementItem* item) {
    CHECK(mesh);
    TRY(RvoGeomBcd_ClearSelectedItems(mesh));
    mesh->ActiveElement = item;
    TRY(RvoGeomBcd_AddSelectedItem(mesh, item));
    return RvoElementMapIO_SetActiveElement(mesh->ElementMapIO.get(), item);
}

zResult RvoGeomBcd_SetActiveElementWithIndex(RvoGeomBcd* mesh, z32s index) {
    CHECK(mesh);
    const Items<RvoElementItem*> items = itemsOf<RvoElementItem*>(RvoGeomBcd_ElementMap(mesh));
    if (index >= 0 && index < items.count) return RvoGeomBcd_SetActiveElement(mesh, items[index]);
    mesh->ActiveElement = nullptr; // what is selected stays so
    return RvoElementMapIO_SetActiveElement(mesh->ElementMapIO.get(), nullptr);
}

zResult RvoGeomBcd_ClearActiveElement(RvoGeomBcd* mesh) {
    CHECK(mesh);
    TRY(RvoGeomBcd_ClearSelectedItems(mesh));
    TRY(RvoElementMapIO_ClearNewItemMap(mesh->ElementMapIO.get()));
    mesh->NewElement = nullptr;
    mesh->SurfaceElement = nullptr;
    TRY(RvoGeomBcd_ResetSurfaceBit(mesh, ~z32u(RvoBcdFlag_Marked)));
    mesh->MarkedOnly = 0;
    return 1;
}

const char* RvoGeomBcd_ActiveElementLabel(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return mesh->ActiveElement ? RvoElementItem_Label(mesh->ActiveElement) : "";
}

zResult RvoGeomBcd_SetActiveElementLabel(RvoGeomBcd* mesh, const char* label) {
    CHECK(mesh);
    return mesh->ActiveElement ? RvoElementItem_SetLabel(mesh->ActiveElement, label) : 1;
}

z32u RvoGeomBcd_ActiveElementColor(RvoGeomBcd* mesh, z32u fallback) {
    CHECK(mesh);
    return mesh->ActiveElement ? RvoElementItem_Color(mesh->ActiveElement) : fallback;
}

zResult RvoGeomBcd_SetActiveElementColor(RvoGeomBcd* mesh, z32u color) {
    CHECK(mesh);
    return mesh->ActiveElement ? RvoElementItem_SetColor(mesh->ActiveElement, color) : 1;
}

zResult RvoGeomBcd_SetActiveFeatureIndex(RvoGeomBcd* mesh, z32s index) {
    CHECK(mesh);
    return RvoElementMapIO_SetActiveFeatureIndex(mesh->ElementMapIO.get(), index);
}

// ---- axes and sensors

zResult RvoGeomBcd_SetAxisPosition(RvoGeomBcd* mesh, z32s axis, z64f position) {
    RvoSensorConfig* config = RvoGeomBcd_SensorConfig(mesh);
    return config ? RvoSensorConfig_SetAxisCurrentPosition(config, axis, position) : 1;
}

zResult RvoGeomBcd_SetSensorPosition(RvoGeomBcd* mesh, z32s sensor, z64f position) {
    RvoSensorConfig* config = RvoGeomBcd_SensorConfig(mesh);
    return config ? RvoSensorConfig_SetSensorCurrentPosition(config, sensor, position) : 1;
}

zResult RvoGeomBcd_ResetSensorPosition(RvoGeomBcd* mesh, z32s sensor) {
    RvoSensorConfig* config = RvoGeomBcd_SensorConfig(mesh);
    return config ? RvoSensorConfig_SetSensorZeroPosition(config, sensor) : 1;
}
