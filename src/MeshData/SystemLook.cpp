// The look is a coarse picture: of each cell, how much of the surface lies there, and how high. A quarter
// turn renames the cells.
#include "MeshData/SystemLook.x.h"

#include "InfoManage/Job/RvoGlobalParams.h"

#include <algorithm>

namespace {

constexpr z32s size = 16; // cells along x and y
constexpr z64f middle = (size - 1) / 2.;

using Cell = zPoint3d32f; // area, mean height times area, in cells; z: the reach, mm

struct Picture {
    Cell cells[size * size] = {};

    void add(zPoint3d64f at, z64f area) { // in cells, and spread over four
        const z32s x = z32s(std::floor(at.x)), y = z32s(std::floor(at.y));
        for (const z32s i : {x, x + 1})
            for (const z32s j : {y, y + 1}) {
                if (i < 0 || i >= size || j < 0 || j >= size) continue;
                const z64f share = area * (1 - std::abs(at.x - i)) * (1 - std::abs(at.y - j));
                cells[j * size + i].x += z32f(share);
                cells[j * size + i].y += z32f(share * std::clamp(at.z, -1., 1.));
            }
    }
};

// Half of what the picture shows. 0: the element has no sides.
z64f reachFor(const RvoElementItem& system) {
    if (system.block.Command != RvoCommand_SystemOfElement) return 0;
    const Items<RvoElementItem*> elements = referencesOf(system);
    if (elements.count == 0 || !elements[0]) return 0;
    const RvoElementItemParams& element = elements[0]->block;
    const bool hasSides = element.Type == RvoItemType_Region || element.Type == RvoItemType_Plane;
    return hasSides ? 0.55 * std::max(element.Dimension.x, element.Dimension.y) : 0;
}

void takePicture(RvoGeomBcd* mesh, const RvoTransform3D& frame, z64f reach, Picture& picture) {
    constexpr z64s enough = 200000; // facets
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const z64s step = facets.count / enough + 1;
    const z64f cell = 2 * reach / size;
    for (z64s i = 0; i < facets.count; i += step) {
        if (!isValid(facets[i], z32s(vertices.count))) continue;
        const zPoint3d64f a = toDouble(vertices[facets[i].a]), b = toDouble(vertices[facets[i].b]),
                          c = toDouble(vertices[facets[i].c]);
        const zPoint3d64f at = 1 / cell * pointToInner(frame, 1. / 3 * (a + b + c));
        if (std::max({std::abs(at.x), std::abs(at.y), std::abs(at.z)}) > size) continue;
        picture.add(at + zPoint3d64f{middle, middle, 0},
                    z64f(step) / 2 / (cell * cell) * std::abs(dot(cross(b - a, c - a), axisZ(frame))));
    }
}

// Between the kept picture and this one, seen from a frame that lies turned in its own.
z64f differenceOf(Items<Cell> kept, const Picture& picture, const RvoTransform3D& turn) {
    z64f sum = 0;
    for (z32s y = 0; y < size; ++y)
        for (z32s x = 0; x < size; ++x) {
            const zPoint3d64f at = vectorToOuter(turn, {x - middle, y - middle, 0});
            const Cell &then = kept[y * size + x],
                       &now = picture.cells[std::lround(at.y + middle) * size + std::lround(at.x + middle)];
            const z64f area = now.x - then.x, height = turn.r22 * now.y - then.y;
            sum += area * area + height * height;
        }
    return sum;
}

}

zResult keepLook(RvoGeomBcd* mesh, RvoElementItem* system, const RvoCoordinate& place) {
    const z64f reach = reachFor(*system);
    if (!(reach > 0) || system->ExtraParams) return 1;
    Picture picture;
    takePicture(mesh, RvoGeomCommon_Transform3d(place), reach, picture);
    picture.cells[0].z = z32f(reach);
    Owned<zArrayList> list;
    TRY(makeList<Cell>(list, size * size));
    for (const Cell& cell : picture.cells) TRY(zArrayList_Add(list, &cell));
    return RvoElementItem_SetExtraParams(system, list.release());
}

zResult turnToLook(RvoGeomBcd* mesh, const RvoElementItem* system, RvoCoordinate& place) {
    const Items<Cell> kept = itemsOf<Cell>(system->ExtraParams.get());
    if (kept.count != size * size || !(kept[0].z > 0) || !(reachFor(*system) > 0)) return 1;
    const RvoTransform3D frame = RvoGeomCommon_Transform3d(place);
    Picture picture;
    takePicture(mesh, frame, kept[0].z, picture);
    z64f all = 0;
    for (const Cell& cell : kept) all += cell.x * cell.x + cell.y * cell.y;
    const z64f varied = 0.035 * all, other = 0.06 * all; // good parts differ less
    constexpr z64f clear = 0.5;
    z64f least = differenceOf(kept, picture, unitTransform), limit = clear * least;
    if (!(least > varied)) return 1;
    for (const z64f flip : {0., 180.})
        for (const z64f angle : {0., 90., 180., 270.}) {
            const RvoTransform3D turn = aboutX(flip * radiansPerDegree) * aboutZ(angle * radiansPerDegree);
            const z64f difference = differenceOf(kept, picture, turn);
            if (!(difference < limit)) continue;
            least = limit = difference;
            place = RvoGeomCommon_CoordinateParams(frame * turn);
        }
    if (!(least > other)) return 1;
    return RvoGlobalParams_SetErrorMessage(
        system->links.GlobalParams, RvoMessageKind_Warning,
        "\"%s\" may lie otherwise than on the part where it was made: this one looks different from there.",
        system->block.Label);
}
