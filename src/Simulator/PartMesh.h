// From the surface of a body to a part of the scene. A builder makes the part, paints and places it, and adds
// it.
#pragma once

#include "Simulator/BodyMesh.h"
#include "Simulator/RvoSimulator.x.h"

constexpr z8u darkCell = 96, lightCell = 240, plainBody = 160; // greys of vertices

// How fine a part is: its step is the size of the largest body over some parts of the simulated image.
enum class Detail { Face, Solid, Round };
z64f stepOf(const RvoSimulator* simulator, z64f size, Detail detail);
// The same for a body that belongs to the scene's measure: the largest so far counts.
z64f sceneStepOf(RvoSimulator* simulator, z64f size, Detail detail);

// Makes the part mesh. `step` becomes its lateral scale.
zResult makePart(RvoSimulator* simulator, const BodyMesh& body, z64f step);
// Halves edges down to twice the step, or until there are `factor` times as many vertices or facets.
zResult refinePart(RvoSimulator* simulator, z64f factor);
zResult placePart(RvoSimulator* simulator, const RvoCoordinate& pose);

// Gives vertices the grey that greyAt(vertex) tells. Colours are on for the whole scene or not at all: see
// addPainted.
template <class GreyAt> zResult paint(RvoGeomBcd* mesh, GreyAt&& greyAt) {
    TRY(RvoGeomBcd_InitVertexTexture(mesh, 1));
    const Items<zPoint3d32f> vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    const Items<zRgb> colours = itemsOf<zRgb>(RvoGeomBcd_VertexTexture(mesh));
    const z64s count = std::min<z64s>({RvoGeomBcd_VertexCount(mesh), vertices.count, colours.count});
    for (z64s i = 0; i < count; ++i) {
        const z8u grey = greyAt(vertices[i]);
        colours[i].blue = colours[i].green = colours[i].red = grey;
    }
    return 1;
}
// The checker board of a body's own. It is plain above a bottom plane, which has the pattern then.
template <class GreyAt> zResult paintPart(RvoSimulator* simulator, GreyAt&& greyAt) {
    if (!simulator->parameter.SimulatorCheckBoardUsed) return 1;
    if (simulator->parameter.UseBottomPlane)
        return paint(simulator->partBcd, [](const zPoint3d32f&) { return plainBody; });
    return paint(simulator->partBcd, greyAt);
}

// The width of the job's checker board, but not below what the mesh can show.
inline z64f squareOf(const RvoSimulator* simulator, z64f smallest) {
    return std::max<z64f>(smallest, simulator->parameter.CheckerBoardSpacing);
}

// Squares of a face, counted from its middle. Beyond `lastU` or `lastV` full squares all is light.
struct CheckerBoard {
    z64f square;
    z64f lastU, lastV;
    z64f mark; // radius of a light disc in the middle
    z8u at(z64f u, z64f v) const;
};
// The patterns of a box's faces. Slanted faces between them have that of the top.
struct BoxPattern {
    BoxPattern(zPoint3d64f size, z64f margin, z64f square);
    z8u operator()(const zPoint3d32f& vertex) const;
    zPoint3d64f half, last;
    z64f margin, square;
};

// Rings on the ends of a round body and bands along its side, cut into the same sectors.
struct RoundPattern {
    RoundPattern(z64f radius, z64f square);
    z8u at(bool isEnd, z64f x, z64f y, z64f along) const;
    z64f square;
    z32s sectors;
};

// Adds the part, if there is one, and gives what has no colours yet the plain grey when the other has some.
zResult addPainted(RvoSimulator* simulator);
