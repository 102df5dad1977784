// Planes that are looked for on a mesh.
#pragma once

#include "MeshData/Meshes.h"

#include "InfoManage/Items/PlaneItem.h"
#include "MeshData/Planes/RvoMeshPlanes.h"
#include "MeshData/RvoGeomBcd.x.h"

#include <functional>
#include <random>

enum Choice : z8u { largest, highest, lowest, withoutOutliers, withAll };
constexpr z8u upwards = 0, anyDirection = 7;

using Height = std::function<z64f(z64f x, z64f y)>;

inline Owned<RvoElementItem> planeItemFor(z32s command, Choice choice, z8u direction) {
    Owned<RvoElementItem> item;
    EXPECT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
    RvoElementItem_SetType(item, RvoItemType_Plane);
    RvoElementItem_SetCommand(item, command);
    planeItem::choice.in(item->block) = choice;
    planeItem::searchDirection.in(item->block) = direction;
    return item;
}

// The largest face, or the outermost one in a direction.
inline Owned<RvoElementItem> findPlane(RvoGeomBcd* mesh, Choice choice, z8u direction = upwards) {
    auto plane = choice == largest ? planeItemFor(RvoCommand_PlaneOnMark, choice, anyDirection)
                                   : planeItemFor(RvoCommand_PlaneOnMarkDirected, choice, direction);
    EXPECT_EQ(RvoGeomMesh_RunOnePlane(mesh, plane, 1), 1);
    return plane;
}

inline z64f degreesBetween(zPoint3d64f a, zPoint3d64f b) {
    return std::asin(lengthOf(cross(a, b))) * degreesPerRadian;
}
