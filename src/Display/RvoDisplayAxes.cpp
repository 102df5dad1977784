// The coordinate system and its planes, and the markings that the user drew on a mesh.
#include "Display/RvoDisplay.x.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "MeshData/RvoGeomBcd.h"
#include "Platform/Class.h"

namespace {

// In a view whose middle shows the origin of the screen.
zPoint3d64f pixelOf(zPoint3d64f onScreen, const zPoint3d64f& scale, z32s width, z32s height) {
    // Depth is divided by the x scale too, which makes it a length in pixels like the other two.
    // At 0.5 mm a pixel and a width of 800, x = 10 mm lands in column 420.
    return {onScreen.x / scale.x + width / 2, onScreen.y / scale.y + height / 2, onScreen.z / scale.x};
}

}

zResult RvoDisplay_DrawCoordinate(RvoDisplayMapRecord* displayMap, z8u* picture, z32s width, z32s height,
                                  const RvoTransform3D* transform, const zPoint3d64f* scale, z64f length,
                                  z64f radius, z32u axes, z32s inCorner, z32s darkBackground) {
    DisplayCanvas canvas = {displayMap, picture, width, height};
    if (!canvas || !transform || !scale) return zFailure_BadArgument;
    constexpr z32u white = 0xFFFFFFFF, yellow = 0xFFFFFF00, black = 0xFF000000;
    constexpr zPoint3d64f letterMiddle = {4, -6, 0};
    const struct {
        const char* label;
        z32u colour;
        zPoint3d64f direction;
    } arrows[] = {{"X", 0xFFFF0000, axisX(*transform)},
                  {"Y", 0xFF008000, axisY(*transform)},
                  {"Z", 0xFF0000FF, axisZ(*transform)}};
    // The distance from an arrow's tip to the middle of its letter, in whole pixels: a radius of
    // 3.5 gives 11.
    const z64f gap = std::trunc(radius + 8);

    zPoint3d64f origin = originOf(*transform);
    Buffer<RvoDisplayMapRecord> ownDepths; // in the corner, nothing hides the arrows and they hide nothing
    if (inCorner) {
        // The corner needs only the first rows: length 50 and gap 11 give 242, or the picture's
        // height if that is less. The width must stay the same, since pixels and depths share one
        // index.
        const z64f rows = 2 * (60 + length + gap);
        canvas.height = std::clamp<z64s>(clampToInt32(rows), 1, height);
        TRY(ownDepths.allocate(canvas.width * canvas.height));
        for (RvoDisplayMapRecord& record : ownDepths) record = {};
        canvas.records = ownDepths.data();

        z64f right = 0, below = 0; // of the labels, from the origin
        for (const auto& arrow : arrows) {
            right = std::max(right, (length + gap) * arrow.direction.x);
            below = std::min(below, (length + gap) * arrow.direction.y);
        }
        // The label farthest to the right ends up 40 pixels from the right edge and the one with
        // the lowest row in row 60. With width 800 and a reach of 61, the origin is in column 699
        // and the letter in 760.
        origin = {width - 40 - right, 60 - below, 0};
    } else if (scale->x > 0 && scale->y > 0) {
        origin = pixelOf(origin, *scale, width, height);
    } else {
        // Without a positive scale, the transform's origin is taken as pixels already.
        origin.z = 0;
    }

    const z64f depthFactor = scale->x / scale->z;
    const auto write = [&](const char* label, zPoint3d64f middle, z32u colour) {
        // Text starts at its upper left corner, so the start is moved 4 columns to the left and 6
        // rows up to centre the letter.
        drawText(canvas, label, toFloat(origin + middle - letterMiddle), {colour, depthFactor});
    };
    for (z32s i = 0; i < 3; ++i) {
        if (!(axes >> i & 1)) continue;
        const auto& [label, colour, direction] = arrows[i];
        fillArrow(canvas, toFloat(origin), toFloat(origin + length * direction), radius,
                  {colour, depthFactor});
        write(label, (length + gap) * direction, colour);
    }
    // Without an arrow there is neither a ball nor a zero.
    if ((axes & 7) == 0) return 1;
    fillSphere(canvas, toFloat(origin), 2 * radius, {darkBackground ? white : yellow, depthFactor});
    // The zero is moved by the same amount in x and y, against the sign of the sum: a sum of 1 and
    // a gap of 11 give -11.
    const z64f away = -gap * (transform->r00 + transform->r01 + transform->r02);
    write("0", {away, away, away}, darkBackground ? white : black);
    return 1;
}

zResult RvoDisplay_DrawCoordinatePlanes(RvoDisplayMapRecord* displayMap, z8u* picture, z32s width,
                                        z32s height, const RvoTransform3D* transform,
                                        const zPoint3d64f* scale, z64f size, z64f opacity, z64f depthFactor,
                                        z32u planes) {
    const DisplayCanvas canvas = {displayMap, picture, width, height};
    if (!canvas || !transform || !scale) return zFailure_BadArgument;
    const zPoint3d64f x = axisX(*transform), y = axisY(*transform), z = axisZ(*transform);
    const zPoint3d64f origin = pixelOf(originOf(*transform), *scale, width, height);
    // The first two axes of each transform span the plane that rectangleOf fills, and the third is
    // its normal. Their cyclic order keeps all three frames equally handed.
    const struct {
        z32u bit, colour;
        RvoTransform3D toView;
    } all[] = {{8, 0xFF00FFFF, transformOf(y, z, x, origin)},
               {16, 0xFFFF00FF, transformOf(z, x, y, origin)},
               {32, 0xFFFFFF00, transformOf(x, y, z, origin)}};
    // The depths from pixelOf are in pixels, so x over z must join the caller's factor to reach
    // those of the map: scales of 0.1 and 0.01 multiply it by 10.
    for (const auto& [bit, colour, toView] : all)
        if (planes & bit)
            drawArea(canvas, rectangleOf(toView, 2 * size, 2 * size), opacity,
                     {colour, depthFactor * scale->x / scale->z});
    return 1;
}

// ---- markings

// A point's cross has the inverse colour of what it lies on. A hidden one isn't drawn.
static void drawPoint(const DisplayCanvas& canvas, zPoint3d64f place, Ink ink) {
    constexpr z64f inFront = 3000; // steps of depth: the surface must not hide the points that lie on it
    const z32s x = roundInt32(place.x), y = roundInt32(place.y);
    // A middle outside the picture has no record to compare and no colour to invert. The cross is
    // still drawn, in the given colour, as its arms may reach into the picture.
    if (canvas.isInside(x, y)) {
        const z64s i = canvas.indexOf(x, y);
        // The cross itself ignores depth, so this test alone can hide it. With a factor of 10, a
        // point at depth 100 counts as 4000, and a surface at 4000 or nearer hides it.
        if (place.z * ink.depthFactor + inFront <= canvas.records[i].Depth) return;
        // The colour read has a zero top byte, so inverting it also sets full alpha: white becomes
        // 0xFF000000.
        ink.colour = ~colourOf(canvas.pixels + 3 * i);
    }
    drawCross(canvas, place, ink);
}

zResult RvoDisplay_DrawMarking(const zArrayList* markings, zArray2* displayMap, zArray2* picture,
                               const RvoTransform3D* transform, const zPoint3d64f* scale, z32s pickIndex) {
    CHECK(markings);
    const DisplayCanvas canvas = canvasOf(displayMap, picture);
    if (!canvas || !transform || !scale) return zFailure_BadArgument;
    constexpr z32u cyan = 0xFF00FFFF;
    const z64f depthFactor = scale->x / scale->z;
    // All markings of a call share this pick value, so the display map can't tell one from
    // another.
    const Ink ink = {cyan, depthFactor, pickValueOf(pickIndex)};
    for (const RvoGeomBcdMarking& marking : itemsOf<RvoGeomBcdMarking>(markings)) {
        // The marking's own frame applies first, then the mesh's transform. Depths are then turned
        // into pixels, which the shapes expect.
        const RvoTransform3D toView = toViewPoints(*transform * marking.frame, depthFactor);
        if (marking.type == RvoItemType_Point)
            drawPoint(canvas, originOf(toView), ink);
        else if (marking.type != RvoItemType_Edge)
            drawShape(canvas, marking.type, toView, marking.size, marking.points, ink, 2);
    }
    return 1;
}
