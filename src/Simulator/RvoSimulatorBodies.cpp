// Bodies that elements describe: each is built in its own frame and placed at the element's pose. An element
// without an extent has no body.
#include "InfoManage/Items/ConeItem.h"
#include "Platform/Numbers.h"
#include "Simulator/PartMesh.h"
#include "Simulator/RvoSimulatorBcd.h"
#include "Utilities/Geometry/RvoGeomMath.h"
#include "Utilities/Geometry/Vector.h"

#include <numbers>

using std::numbers::pi;

namespace {

// Each size must be above 0 and below 1e9, so zero, negative, infinite and NaN values all fail,
// the last because comparisons with NaN are false. Most makers below answer a failure with 1
// before they build anything.
bool isExtent(std::initializer_list<z64f> sizes) {
    return std::all_of(sizes.begin(), sizes.end(), [](z64f size) { return size > 0 && size < 1e9; });
}

// About 250,000 vertices for a face of any size.
z64f densityOf(z64f area) { return std::sqrt(62500 / (std::abs(area) / 4 + 1)); }

// The sixths of a circle whose chords stay close to it.
z32s sixthsOf(z64f cosine, z64f turns, z32s fewest, z32s most) {
    // The cosine is that of half a sector: 1 - gap / radius, where the gap is the distance between
    // chord and arc. Pi / acos sectors would just keep that gap; this takes 4 * turns times as
    // many. The clamp admits gaps wider than the circle, the 1e-9 prevents a division by zero at
    // cosine 1, and the 1e6 keeps the conversion to an integer in range. The limits count sectors,
    // the result sixths of them: cosine 0.999 with 2 turns gives about 563 sectors, cut to 384 by
    // the disc's limit, hence 64.
    const z64f sectors = turns * 4 * pi / std::max(std::acos(std::clamp(cosine, -1.0, 1.0)), 1e-9) + 1;
    return std::clamp(toInt32(std::min(sectors, 1e6)), fewest, most) / 6;
}

// Rings of a side, about as far apart as their vertices.
z32s ringsOf(z64f height, z64f radius, z32s sixths) {
    // The divisor is the arc of one sector. Radius 10, height 20 and 32 sixths (192 sectors) give
    // an arc of 0.327 and so 61 rings. The cap holds rings times sectors to about 300,000 on long
    // thin bodies. At least 2 rings remain, which the cylinder relies on when it divides by rings
    // - 1.
    const z64f rings = height / (2 * pi * radius / (6 * sixths));
    return std::max(roundInt32(std::min(rings, 3e5 / (6 * sixths))), 2);
}

// ---- flat bodies

zResult makePlanePart(RvoSimulator* simulator, RvoElementItem* item) {
    // Only x and y are needed for an extent. The z of a checkerboard is the wanted size of its
    // squares and may be 0, since the grid sets a lower limit for it.
    const zPoint3d64f size = RvoElementItem_Dimension(item);
    if (!isExtent({size.x, size.y})) return 1;
    const z64f density = densityOf(size.x * size.y);
    const GridSide x(size.x, density), y(size.y, density);
    BodyMesh body;
    TRY(makeRectangle(body, x, y));
    TRY(makePart(simulator, body, sceneStepOf(simulator, std::hypot(size.x, size.y) / 2, Detail::Face)));
    if (RvoElementItem_Type(item) == RvoItemType_Checkerboard) {
        // A square spans at least five grid steps, or the vertices would be too sparse to show its
        // edges.
        const z64f square = std::max({size.z, 5 * x.step(), 5 * y.step()});
        // Light beyond the last whole squares, which end in the middle between two vertices of the pattern.
        const z64f endX = square * (std::trunc(x.half / square) - 0.5),
                   endY = square * (std::trunc(y.half / square) - 0.5);
        // The light margin needs an end at least one square from the middle. With squares of 10, a
        // half side of 52 gives an end of 45 and a margin beyond it; a half side of 15 gives 5, so
        // the pattern runs to the edge.
        const auto isOutside = [=](z64f at, z64f end) { return square <= end && std::abs(at) >= end; };
        const CheckerBoard board = {square, 1e9, 1e9, square / 4};
        TRY(paint(simulator->partBcd, [&](const zPoint3d32f& p) {
            return isOutside(p.x, endX) || isOutside(p.y, endY) ? lightCell : board.at(p.x, p.y);
        }));
    }
    return placePart(simulator, RvoElementItem_Coordinate(item));
}

zResult makeBoxPart(RvoSimulator* simulator, RvoElementItem* item) {
    const zPoint3d64f size = RvoElementItem_Dimension(item);
    if (!isExtent({size.x, size.y, size.z})) return 1;
    // One face of each pair goes into the area, so the three share the vertex budget: a cube of
    // 100 has an area of 30,000 and a density of about 2.9, where a single face of 100 by 100
    // would get 5.
    const z64f density = densityOf(size.x * size.y + size.x * size.z + size.y * size.z);
    const GridSide x(size.x, density), y(size.y, density), z(size.z, density);
    BodyMesh body;
    TRY(makeBox(body, x, y, z));
    TRY(makePart(simulator, body, sceneStepOf(simulator, lengthOf(size) / 2, Detail::Solid)));
    // The pattern's measures follow the grid of this very box: half of its finest step and five of
    // its coarsest, because the three sides may have different steps.
    const z64f largest = std::max({x.step(), y.step(), z.step()}),
               smallest = std::min({x.step(), y.step(), z.step()});
    TRY(paintPart(simulator, BoxPattern(size, smallest / 2, squareOf(simulator, 5 * largest))));
    return placePart(simulator, RvoElementItem_Coordinate(item));
}

zResult makePyramidPart(RvoSimulator* simulator, RvoElementItem* item) {
    const auto [bottom, top, height] = RvoElementItem_Dimension(item);
    // One end may be 0, which gives a point, but not both, and neither may be negative: bottom 10,
    // top 0 passes, 0 and 0 does not.
    if (!isExtent({std::max(bottom, top), height}) || std::min(bottom, top) < 0) return 1;
    BodyMesh body;
    TRY(makePyramid(body, bottom, top, height));
    const z64f size = lengthOf({bottom / 2, top / 2, height / 2});
    TRY(makePart(simulator, body, sceneStepOf(simulator, size, Detail::Solid)));
    TRY(refinePart(simulator, 5000));
    TRY(placePart(simulator, RvoElementItem_Coordinate(item)));
    // In the scene's frame: the pattern goes on that of the bottom plane.
    const z64f square = simulator->parameter.CheckerBoardSpacing;
    // Painting has to follow the placing here, as the colours come from scene coordinates. A
    // spacing of 0 or less makes the whole body light.
    return paintPart(simulator, [board = CheckerBoard{square, 1e9, 1e9, square / 4}](const zPoint3d32f& p) {
        return board.square > 0 ? board.at(p.x, p.y) : lightCell;
    });
}

// ---- round bodies

zResult makeDiscPart(RvoSimulator* simulator, RvoElementItem* item) {
    const z64f diameter = RvoElementItem_Dimension(item).x, radius = diameter / 2;
    if (!isExtent({diameter})) return 1;
    const z64f step = sceneStepOf(simulator, diameter, Detail::Round);
    BodyMesh body;
    // The step serves as the gap allowed between chord and arc. The limits of 96 and 384 sectors
    // give 16 to 64 sixths.
    TRY(body.addDiscInwards(sixthsOf(1 - step / radius, 2, 96, 384), radius, 0));
    TRY(makePart(simulator, body, step));
    return placePart(simulator, RvoElementItem_Coordinate(item));
}

zResult makeConePart(RvoSimulator* simulator, RvoElementItem* item) {
    const auto [bottom, top, height] = ConeShape::of(RvoElementItem_Dimension(item));
    // The ends are sorted, so the rest works with a larger and a smaller radius whichever end is
    // up. Equal ends pass and give a straight side.
    const auto [tip, radius] = std::minmax({bottom, top});
    if (!isExtent({radius, height}) || tip < 0) return 1;
    const bool isTurned = bottom < top; // built from the larger end
    // This raises the measure for single cones, too, which don't go through the first pass of
    // RvoSimulator_AddElements. It only grows, and it counts the full diameter where that pass
    // counts half of the width.
    simulator->maxBodySize = std::max({simulator->maxBodySize, 2 * radius, height});
    // The geometric mean of radius and slant height stands for the size: radius 3 and height 4
    // have a slant of 5 and a size of about 3.87.
    const z64f size = std::sqrt(radius * std::hypot(radius, height)),
               step = stepOf(simulator, size, Detail::Round);
    // As many sectors at least as make the volume right within a ten-thousandth. Cones have fewer near the
    // tip.
    const bool isPointed = tip < step;
    const z32s sixths = sixthsOf(1 - step / size / 4, 1, isPointed ? 504 : 288, 768);
    BodyMesh body;
    if (isPointed)
        TRY(makeCone(body, radius, height, sixths));
    else
        TRY(makeFrustum(body, radius, tip, height, sixths, ringsOf(height, radius, sixths)));
    // Changing the sign of both y and z is a half turn, which swaps the ends and keeps the winding
    // of the triangles. Changing z alone would mirror the body and turn its faces inside out.
    if (isTurned) // about the x axis
        for (zPoint3d64f& p : body.vertices) p = {p.x, -p.y, -p.z};
    TRY(makePart(simulator, body, step));
    return placePart(simulator, RvoElementItem_Coordinate(item));
}

zResult makeCylinderPart(RvoSimulator* simulator, RvoElementItem* item, z32s fine) {
    const zPoint3d64f size = RvoElementItem_Dimension(item);
    const z64f radius = size.x / 2, height = size.z;
    if (!isExtent({radius, height})) return 1;
    const z64f step = sceneStepOf(simulator, std::max(size.x, height), Detail::Round);
    // 192 sectors at least: the volume is right within a ten-thousandth then.
    const z32s sixths =
        fine ? sixthsOf(1 - step / radius, 6, 384, 1152) : sixthsOf(1 - step / radius, 2, 192, 384);
    const z32s rings = ringsOf(height, radius, sixths);
    BodyMesh body;
    TRY(makeFrustum(body, radius, radius, height, sixths, rings));
    // Flat facets don't enclose the volume of the true cylinder, so the vertices are scaled to pi
    // * r * r * h. This must come before makePart, which takes the mesh from the body.
    body.scaleToVolume(pi * radius * radius * height);
    TRY(makePart(simulator, body, step));

    const z64f ringStep = height / (rings - 1), square = squareOf(simulator, 5 * ringStep);
    const RoundPattern pattern(radius, square);
    // The tolerance of a tenth of a ring step lets the end rings count as ends despite the scaling
    // and the rounding to z32f. With height 20 and 61 rings the limit is 9.967, while the next
    // ring stands at 9.667 and stays part of the side.
    TRY(paintPart(simulator, [&](const zPoint3d32f& p) {
        return pattern.at(std::abs(p.z) >= height / 2 - ringStep / 10, p.x, p.y, p.z);
    }));
    return placePart(simulator, RvoElementItem_Coordinate(item));
}

zResult makeSpherePart(RvoSimulator* simulator, RvoElementItem* item, z32s fine) {
    const z64f diameter = RvoElementItem_Dimension(item).x, radius = diameter / 2;
    if (!isExtent({diameter})) return 1;
    BodyMesh body;
    TRY(makeSphere(body, radius, fine ? 7 : 6));
    // Scaled for the same reason as the cylinder, here to 4/3 * pi * r^3.
    body.scaleToVolume(4 * pi / 3 * radius * radius * radius);
    TRY(makePart(simulator, body, sceneStepOf(simulator, diameter, Detail::Round)));

    // Rows from pole to pole, and columns around them. The first and the last row are single cells.
    const z64f spacing = simulator->parameter.CheckerBoardSpacing;
    // Spacings that would give too many or too few cells are replaced by 20 rows and 40 columns.
    // Otherwise both counts are rounded down to even ones, so that the colours still alternate
    // where the last column meets the first: radius 25 and spacing 5 give 16 rows and 30 columns.
    const bool fits = radius / 50 < spacing && spacing < radius / 2;
    const z32s rows = fits ? roundInt32(pi * radius / spacing) / 2 * 2 : 20;
    const z32s columns = fits ? roundInt32(2 * pi * radius / spacing) / 2 * 2 : 40;
    // The angles are taken from the origin, which is the sphere's centre only until the part is
    // placed; so paint first. They are in degrees: with 16 rows and 30 columns, tilt 45 and
    // direction 100 fall in row 4 and column 8, a dark cell.
    TRY(paintPart(simulator, [=](const zPoint3d32f& p) {
        z64f tilt = 0, direction = 0;
        RvoGeomCommon_AngleFromNormal32f(&tilt, &direction, p);
        const z32s row = z32s(tilt * rows / 180);
        const z32s column = row == 0 || row >= rows - 1 ? 0 : z32s(direction * columns / 360);
        return (row + column) % 2 == 0 ? darkCell : lightCell;
    }));
    return placePart(simulator, RvoElementItem_Coordinate(item));
}

// Only the dimension's x counts, as the edge. The body gets no pattern of its own.
zResult makeTetrahedronPart(RvoSimulator* simulator, RvoElementItem* item, z32s fine) {
    const z64f edge = RvoElementItem_Dimension(item).x;
    if (!isExtent({edge})) return 1;
    BodyMesh body;
    TRY(makeTetrahedron(body, edge, fine ? 7 : 5));
    TRY(makePart(simulator, body, sceneStepOf(simulator, 2 * edge, Detail::Round)));
    return placePart(simulator, RvoElementItem_Coordinate(item));
}

zResult makeColumnPart(RvoSimulator* simulator, RvoElementItem* item, z32s corners) {
    // The x is a radius here, not a width as for the box, and y is ignored.
    const auto [radius, unused, height] = RvoElementItem_Dimension(item);
    if (!isExtent({radius, height})) return 1;
    BodyMesh body;
    TRY(makePrism(body, corners, radius, height));
    TRY(makePart(simulator, body, sceneStepOf(simulator, radius / 2 + height, Detail::Solid)));
    TRY(refinePart(simulator, 10000));
    return placePart(simulator, RvoElementItem_Coordinate(item));
}

zResult makeFramePart(RvoSimulator* simulator, RvoElementItem* item) {
    const zPoint3d64f size = RvoElementItem_Dimension(item), opening = RvoElementItem_NominalDim(item);
    // The opening must be smaller than the box in both directions, or no wall would be left: an
    // opening of 100 in a box 100 wide is refused. Unlike the makers above, this one reports a bad
    // argument and not 1.
    if (!isExtent({size.x, size.y, size.z, opening.x, opening.y}) || opening.x >= size.x ||
        opening.y >= size.y)
        return zFailure_BadArgument;
    BodyMesh body;
    TRY(makeFrame(body, size, opening.x, opening.y));
    TRY(makePart(simulator, body, sceneStepOf(simulator, std::hypot(size.x, size.y) / 2, Detail::Solid)));
    TRY(refinePart(simulator, 10000));
    return placePart(simulator, RvoElementItem_Coordinate(item));
}

// ---- the elements of a job

template <zResult (*make)(RvoSimulator*, RvoElementItem*, z32s)>
zResult makeCoarse(RvoSimulator* simulator, RvoElementItem* item) {
    // Fixes the mesh to the coarse one, so that makers with three parameters fit the two-parameter
    // pointers of the table.
    return make(simulator, item, 0);
}

z64f halfDiagonal(zPoint3d64f size) { return lengthOf(size) / 2; }
z64f halfFace(zPoint3d64f size) { return std::hypot(size.x, size.y) / 2; }
z64f halfWidth(zPoint3d64f size) { return size.x / 2; }
// Half the width but the full height: 20 wide and 30 high gives 30.
z64f halfWidthOrHeight(zPoint3d64f size) { return std::max(size.x / 2, size.z); }

// A new kind of element needs a row in the table below: its type, its maker and a measure. With a
// null measure the body is built but doesn't count for maxBodySize.
struct ElementBody {
    z32s type;
    zResult (*make)(RvoSimulator*, RvoElementItem*);
    z64f (*sizeOf)(zPoint3d64f dimension); // for the scene's measure
};
constexpr ElementBody elementBodies[] = {
    {RvoItemType_Region, makeBoxPart, halfDiagonal},
    {RvoItemType_Circle, makeDiscPart, halfWidth},
    {RvoItemType_Rectangle, makePlanePart, halfFace},
    {RvoItemType_Plane, makePlanePart, halfFace},
    {RvoItemType_Sphere, makeCoarse<makeSpherePart>, halfWidth},
    {RvoItemType_Cylinder, makeCoarse<makeCylinderPart>, halfWidthOrHeight},
    {RvoItemType_Cone, makeConePart, halfWidthOrHeight},
    {RvoItemType_Pyramid, makePyramidPart, halfWidthOrHeight},
    {RvoItemType_Checkerboard, makePlanePart, halfWidthOrHeight},
    {tetrahedronItem, makeCoarse<makeTetrahedronPart>, nullptr},
};

// Null for a null item as well as for a type without a body, so callers need only one test. The
// result points into the constant table and stays valid.
const ElementBody* bodyOf(RvoElementItem* item) {
    if (!item) return nullptr;
    const z32s type = RvoElementItem_Type(item);
    const auto found = std::find_if(std::begin(elementBodies), std::end(elementBodies),
                                    [=](const ElementBody& body) { return body.type == type; });
    return found == std::end(elementBodies) ? nullptr : found;
}

}

zResult RvoSimulator_AddElements(RvoSimulator* simulator, RvoElementMapIO* store) {
    CHECK(simulator);
    if (!store) return 1;
    TRY(RvoSimulator_SetElementMapIO(simulator, store));
    TRY(makeScene(simulator));
    // The measure is gathered from the whole list before the first body is made. Hidden elements
    // count, so showing or hiding one doesn't alter what this pass finds.
    simulator->maxBodySize = 0;
    const Items<RvoElementItem*> items = itemsOf<RvoElementItem*>(RvoElementMapIO_ElementMap(store));
    for (RvoElementItem* item : items) // hidden ones count, too
        if (const ElementBody* body = bodyOf(item); body && body->sizeOf)
            simulator->maxBodySize =
                std::max(simulator->maxBodySize, body->sizeOf(RvoElementItem_Dimension(item)));
    for (RvoElementItem* item : items) {
        // Drops what an earlier builder may have left, so that a maker which ends without a mesh
        // can't leave an old part to be added again.
        simulator->partBcd.reset();
        const ElementBody* body = bodyOf(item);
        // The test for a body comes first because it also catches null items, before the flags are
        // read from them.
        if (!body || !RvoElementItem_ItemUsed(item) || !RvoElementItem_DisplayStatus(item)) continue;
        TRY(body->make(simulator, item));
        TRY(addPainted(simulator));
    }
    // Set once, when the last body is in; a failure in the loop returns before this, with the
    // bodies added so far still in the scene.
    return RvoGeomBcd_SetRange(simulator->bcdFile.get());
}

// ---- single bodies. Without an item there is none.

namespace {

// The common path of the single bodies: null arguments are refused, the old part is dropped, then
// the new one is made and added. The used and display flags are not consulted. The trailing
// argument is whatever the maker wants as its third, the fine flag or the number of corners.
template <class Make, class... Fine>
zResult addSingle(RvoSimulator* simulator, RvoElementItem* item, Make&& make, Fine... fine) {
    CHECK(simulator, item);
    simulator->partBcd.reset();
    TRY(make(simulator, item, fine...));
    return addPainted(simulator);
}

}

// The function called decides on the body, not the type of the item. Only the plane's maker looks
// at the type, to paint a checkerboard.
#define DEFINE_ADD(Name, makeItsPart)                                                                        \
    zResult RvoSimulator_Add##Name(RvoSimulator* simulator, RvoElementItem* item) {                          \
        return addSingle(simulator, item, makeItsPart);                                                      \
    }
DEFINE_ADD(Plane, makePlanePart)
DEFINE_ADD(Cube, makeBoxPart)
DEFINE_ADD(Pyramid, makePyramidPart)
DEFINE_ADD(Cone, makeConePart)
DEFINE_ADD(HollowSquareColumn, makeFramePart)

#define DEFINE_ADD_FINE(Name, makeItsPart)                                                                   \
    zResult RvoSimulator_Add##Name(RvoSimulator* simulator, RvoElementItem* item, z32s fine) {               \
        return addSingle(simulator, item, makeItsPart, fine);                                                \
    }
DEFINE_ADD_FINE(Cylinder, makeCylinderPart)
DEFINE_ADD_FINE(Sphere, makeSpherePart)
DEFINE_ADD_FINE(Tetrahedron, makeTetrahedronPart)

#define DEFINE_ADD_COLUMN(Name, corners)                                                                     \
    zResult RvoSimulator_Add##Name(RvoSimulator* simulator, RvoElementItem* item, z32s) {                    \
        return addSingle(simulator, item, makeColumnPart, corners);                                          \
    }
DEFINE_ADD_COLUMN(SquareColumn, 4)
DEFINE_ADD_COLUMN(PentagonColumn, 5)
DEFINE_ADD_COLUMN(HexagonColumn, 6)

zResult RvoSimulator_AddConcaveSemiSphere(RvoSimulator* simulator) {
    CHECK(simulator);
    // The setting is a diameter. The bowl is never placed, which leaves its centre at the origin,
    // and without a valid radius the call fails with a bad argument.
    const z64f radius = simulator->parameter.Sphere.x / 2;
    if (!isExtent({radius})) return zFailure_BadArgument;
    BodyMesh body;
    TRY(makeBowl(body, radius, 4));
    TRY(makePart(simulator, body, stepOf(simulator, radius, Detail::Round)));
    return addPainted(simulator);
}
