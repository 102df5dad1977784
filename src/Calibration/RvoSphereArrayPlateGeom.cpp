/*
 * Turns the settings of a sphere plate into corner points, planes, display elements and a mesh.
 * buildNominal makes the lists anew: the plate first, then a row of spheres on each of its four
 * sides, whose centres join the corners in one point list that planes refer to by index.
 * buildWorking also copies the nominal points and planes as input. The mesh function asks for the
 * calibration planes first, so that the nominal ones it draws exist.
 */
#include "Calibration/RvoSphereArrayPlate.x.h"

#include "ElementTree/RVOElemUtilities.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "Platform/Class.h"

using Geometry = RvoSphereArrayPlate::Geometry;

namespace {

// A row of spheres on each slanted side, with the elements that show them.
class SphereRows {
public:
    explicit SphereRows(Geometry& geometry)
        : geometry_(geometry), plate_(geometry.settings.Parameter), rows_(rowsOf(plate_)) {}

    zResult add() {
        RvoTransform3D frames[4];
        frameSides(formOf(plate_), frames);
        for (z32s side = 0; side < 4; ++side) {
            RvoElementItem* group = nullptr;
            z32s itemCount = 0;
            TRY(addGroup(side, &group, &itemCount));
            for (z32s i = 0; i < rows_.count(side); ++i) {
                // Added in the side's own frame, before the transform, so that the lift follows
                // the slant of the side.
                const zPoint3d64f above = {0, 0, plate_.SphereCenterHeight};
                const zPoint3d32f centre =
                    RvoGeomCommon_TransFormPoint32f(frames[side], toFloat(rows_.at(side, i) + above));
                // Without a group the sphere gets no element, but it still belongs to the
                // geometry, so addSphere runs either way.
                if (group) TRY(addItem(group, centre, i, &itemCount));
                TRY(addSphere(centre));
            }
        }
        return 1;
    }

private:
    zResult addGroup(z32s side, RvoElementItem** group, z32s* itemCount) {
        constexpr z32s sphereGroup = 8517;
        zText64 name, title;
        TRY(RVOElemUtilities_SetDefaultItemTitle(name, sizeof name, nullptr, RvoItemType_Sphere));
        TRY(RVOElemUtilities_SetGroupeTitle(title, sizeof title, name, side));
        TRY(RvoElementMapIO_AddNewElementItem(geometry_.ElementMap, group, title, RvoItemType_Group,
                                              RvoItemType_Sphere, geometry_.settings.GlobalParams, nullptr,
                                              itemCount, 0));
        if (!*group) return 1;
        TRY(RvoElementItem_SetCommand(*group, sphereGroup));
        return RvoElementItem_SetItemUsed(*group, 1);
    }

    zResult addItem(RvoElementItem* group, zPoint3d32f centre, z32s index, z32s* itemCount) {
        RvoElementItem* sphere = nullptr;
        TRY(RvoElementMapIO_AddChildItem(geometry_.ElementMap, group, &sphere, RvoItemType_Sphere, index,
                                         itemCount, 0));
        if (!sphere) return 1;
        const z64f diameter = 2 * plate_.SphereRadius;
        TRY(RvoElementItem_SetCommand(sphere, sphereCommand));
        TRY(RvoElementItem_SetDimension(sphere, {diameter, diameter, diameter}));
        TRY(RvoElementItem_SetCoordinate(sphere, {.X = centre.x, .Y = centre.y, .Z = centre.z}));
        return RvoElementItem_SetItemUsed(sphere, 1);
    }

    zResult addSphere(zPoint3d32f centre) {
        RvoCalibPlane sphere;
        sphere.mode = RvoPlaneMode_Sphere;
        sphere.radius = plate_.SphereRadius;
        sphere.point = toDouble(centre);
        // A sphere has no corners, so all four indexes name its centre, which joins the points
        // only after this. With 12 points in the list the count gives 12, just the place the
        // centre then takes.
        std::fill_n(sphere.vertexIndex, 4, z32s(zArrayList_Count(geometry_.VertexRefPoints)));
        TRY(zArrayList_Add(geometry_.NominalPlanes, &sphere));
        return zArrayList_Add(geometry_.VertexRefPoints, &centre);
    }

    // rows_ is computed from plate_, so it has to be declared after it.
    Geometry& geometry_;
    const RvoSphereArrayPlateParams& plate_;
    SideRows rows_;
};

}

zResult buildNominal(Geometry& geometry) {
    // Refused before the lists are touched, so the geometry built earlier survives such settings.
    if (hasTooManyPlanes(rowsOf(geometry.settings.Parameter), 1)) return zFailure_BadArgument;
    TRY(makeList<zPoint3d32f>(geometry.VertexRefPoints));
    TRY(makeList<RvoCalibPlane>(geometry.NominalPlanes));
    TRY(makeList<RvoCalibPlane>(geometry.CalibrationPlanes));
    TRY(makeList<RvoElementItem*>(geometry.ElementMap));
    TRY(addFrustumPlate(formOf(geometry.settings.Parameter), geometry.VertexRefPoints,
                        geometry.NominalPlanes));
    TRY(SphereRows(geometry).add());
    updatePlanes(geometry.NominalPlanes, geometry.VertexRefPoints);
    // Cleared last: when a step fails, changed settings still count as changed.
    geometry.isOutdated = false;
    return 1;
}

zResult buildWorking(Geometry& geometry) {
    TRY(buildNominal(geometry));
    TRY(zArrayList_Assign(geometry.CalibrationPlanes, geometry.NominalPlanes));
    TRY(makeList<zPoint3d32f>(geometry.InputPoints));
    return zArrayList_Assign(geometry.InputPoints, geometry.VertexRefPoints);
}

zResult RvoSphereArrayPlate_CreatePyramidInputPoints(RvoSphereArrayPlate* body) {
    CHECK(body);
    return buildNominal(body->geometry);
}

// Measured planes outlive a change of the settings, copies of nominal ones don't.
zResult RvoSphereArrayPlate_CreateCalibrationPlanes(RvoSphereArrayPlate* body) {
    CHECK(body);
    Geometry& geometry = body->geometry;
    // Without InputPoints this test never holds, so a plate with nominal geometry alone is built
    // anew on each call.
    if (geometry.VertexRefPoints && geometry.InputPoints &&
        (!geometry.isOutdated || geometry.settings.UsingInputPoints))
        return 1;
    if (geometry.InputPoints) return buildWorking(geometry);
    TRY(buildNominal(geometry));
    return zArrayList_Assign(geometry.CalibrationPlanes, geometry.NominalPlanes);
}

zResult RvoSphereArrayPlate_CreateMeshNetwork(RvoSphereArrayPlate* body) {
    CHECK(body);
    TRY(RvoSphereArrayPlate_CreateCalibrationPlanes(body));
    TRY(body->mesh.renew());
    for (const RvoCalibPlane& plane : itemsOf<RvoCalibPlane>(body->geometry.NominalPlanes.get())) {
        // Other planes become the triangles 0 1 2 and 0 2 3. A sphere's would have no area, as its
        // four indexes are the same.
        if (plane.mode == RvoPlaneMode_Sphere) continue;
        const auto& corner = plane.vertexIndex;
        TRY(body->mesh.add({corner[0], corner[1], corner[2]}, toFloat(plane.normal)));
        TRY(body->mesh.add({corner[0], corner[2], corner[3]}, toFloat(plane.normal)));
    }
    return 1;
}
