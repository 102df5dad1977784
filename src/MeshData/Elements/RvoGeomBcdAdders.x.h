// The steps that all creators of elements share: one adder for each kind of element that a marked shape
// becomes.
//
// New items wait in the store's list of new items until the host accepts them. An adder may adapt the marking
// to its element, and `item` is null when there was none to make.
#pragma once

#include "InfoManage/Items/RvoElementItem.x.h"
#include "MeshData/MeshItems.x.h"
#include "MeshData/RvoGeomBcd.x.h"

// A new item with its command in one of the store's lists, and the mesh's counter behind it.
zResult addNewItem(RvoGeomBcd* mesh, zArrayList* items, RvoElementItem** item, z32s itemType, z32s command,
                   z32s registered = 0);
// Gives the item the marking's pose and size, or none, and makes it a child of `parent`. Both may be null. An
// item that was placed refers to nothing: its own children come afterwards.
zResult placeNewItem(RvoElementItem* item, RvoElementItem* parent, const RvoGeomBcdMarking* marking);

// A line, circle, ellipse or rectangle as it was marked; into the new items unless a list is given.
zResult addShapeItem(RvoGeomBcd* mesh, RvoElementItem** item, RvoElementItem* parent,
                     const RvoGeomBcdMarking& marking, zArrayList* items = nullptr);
// A point on the surface, or in the middle of a marked shape, which becomes its child.
zResult addSurfacePoint(RvoGeomBcd* mesh, RvoElementItem** item, RvoElementItem* parent,
                        RvoGeomBcdMarking& marking, bool intoElementMap);
// One for each marked point.
zResult addSurfacePoints(RvoGeomBcd* mesh, RvoElementItem* parent, bool intoElementMap);
// A plane across the view through a marked line, through the foot of `through` when it is given; or the plane
// of another marked shape.
zResult addPlaneItem(RvoGeomBcd* mesh, RvoElementItem** item, RvoElementItem* parent,
                     RvoGeomBcdMarking& marking, const RvoGeomBcdMarking* through = nullptr);
// A region, stick marker, sphere, cylinder, cone, pyramid, checkerboard, ball bar, contour, or cone on a
// body.
zResult addBodyItem(RvoGeomBcd* mesh, RvoElementItem** item, RvoElementItem* parent,
                    RvoGeomBcdMarking& marking, z32s itemType);

// The surface of a cut or a crop, with the marked shape, region or plane that it cuts by. Null when there is
// none.
zResult addCutSurface(RvoGeomBcd* mesh, RvoElementItem** item, z32s command,
                      const RvoGeomBcdMarking* marking);

// ---- what creators have in common

// Circles, ellipses and rectangles.
constexpr bool isShape(z32s itemType) {
    return itemType >= RvoItemType_Circle && itemType <= RvoItemType_Rectangle;
}
constexpr z32u shapeOf(z32s itemType) { return 1u << itemType; }
inline bool isOneOf(const RvoGeomBcdMarking& marking, z32u shapes) {
    return marking.type >= 0 && marking.type < 32 && (shapes >> marking.type & 1) != 0;
}

// A group for items of a type, named after them.
zResult addGroup(RvoGeomBcd* mesh, zArrayList* items, RvoElementItem** group, z32s itemType,
                 z32s registered = 0);
// Takes the markings away and shows the new items.
zResult finishMarkings(RvoGeomBcd* mesh);

// Replaces the new items by one for each marking of these shapes, in their order and below a group when there
// are several: add(parent, marking) makes it. Without such markings all of them stay. The group is among the
// new items unless a list is given.
template <class Add>
zResult createFromMarkings(RvoGeomBcd* mesh, z32s itemType, z32u shapes, Add&& add,
                           zArrayList* groupItems = nullptr, z32s groupCommand = 0) {
    TRY(RvoElementMapIO_ClearNewItemMap(mesh->ElementMapIO.get()));
    const Items<RvoGeomBcdMarking> markings = itemsOf<RvoGeomBcdMarking>(mesh->Marking.get());
    z64s count = 0;
    for (const RvoGeomBcdMarking& marking : markings) count += isOneOf(marking, shapes);
    if (count == 0) return 1;
    RvoElementItem* group = nullptr;
    if (count > 1) {
        TRY(addGroup(mesh, groupItems ? groupItems : RvoElementMapIO_NewItemMap(mesh->ElementMapIO.get()),
                     &group, itemType));
        if (groupCommand) TRY(RvoElementItem_SetCommand(group, groupCommand));
    }
    for (RvoGeomBcdMarking& marking : markings)
        if (isOneOf(marking, shapes)) TRY(add(group, marking));
    return finishMarkings(mesh);
}
