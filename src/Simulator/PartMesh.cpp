/*
 * Turns a BodyMesh into the simulator's current part, refines and places it, and joins it to the
 * scene. The step functions choose how finely a body is meshed, and makePart takes such a step for
 * its settings. All later stages work on simulator->partBcd, so makePart has to come before
 * refinePart, placePart and addPainted. The patterns stand apart from this: they map a point of a
 * body to a dark or light cell.
 */
#include "Simulator/PartMesh.h"

#include "MeshData/Repair/RvOGeomBcdRefine.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "Platform/Numbers.h"
#include "Utilities/Geometry/RvoGeomMath.h"
#include "Utilities/Geometry/Vector.h"

#include <numbers>

z64f stepOf(const RvoSimulator* simulator, z64f size, Detail detail) {
    const z64f pixels = std::max({simulator->parameter.InputSizeX, simulator->parameter.InputSizeY, 1});
    // For 640 pixels and a size of 641 the step is 1 for Face, about 0.71 for Solid and about 2
    // otherwise.
    const z64f parts = detail == Detail::Face    ? pixels
                       : detail == Detail::Solid ? 1.4 * pixels
                                                 : std::floor(pixels / 2);
    return size / (parts + 1);
}

// The largest size so far sets the step, so a small body that follows a large one is meshed as
// coarsely. The result depends on the order of calls.
z64f sceneStepOf(RvoSimulator* simulator, z64f size, Detail detail) {
    simulator->maxBodySize = std::max(simulator->maxBodySize, size);
    return stepOf(simulator, simulator->maxBodySize, detail);
}

namespace {

// Needs at least one vertex, as the first one starts both corners of the box.
z64f largestExtent(const BodyMesh& body) {
    zPoint3d64f low = body.vertices[0], high = low;
    for (const zPoint3d64f& p : body.vertices) {
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
    return std::max({high.x - low.x, high.y - low.y, high.z - low.z});
}

}

zResult makePart(RvoSimulator* simulator, const BodyMesh& body, z64f step) {
    simulator->partBcd.reset();
    if (body.facets.empty()) return zFailure_BadArgument;
    constexpr z64s spare = 1000;
    const z64s vertexCount = body.vertices.size(), facetCount = body.facets.size();
    // Compared in 64 bits, before the counts are narrowed to z32s below.
    if (std::max(vertexCount, facetCount) + spare > std::numeric_limits<z32s>::max())
        return zFailure_NoMemory;

    RvoGeomBcdSettings& settings = simulator->meshSettings;
    // Room for the spare ones too; the counts in use are set after construction.
    settings.vertexCount = z32s(vertexCount + spare);
    settings.facetCount = z32s(facetCount + spare);
    settings.LateralScale = settings.scale.x = settings.scale.y = z32f(step);
    // With a step of 0.5 and an extent of 100 this is the smaller of 0.005 and 0.001.
    settings.DigResolution = z32f(std::min(step / 100, largestExtent(body) / 100000));
    settings.DataInitMode = RvoBcdContent_FacetNormals;
    settings.sortMode = 0;
    TRY(RvoGeomBcd_Construct(simulator->partBcd.out(), settings, nullptr));

    RvoGeomBcd* const part = simulator->partBcd;
    TRY(RvoGeomBcd_SetVertexCount(part, z32s(vertexCount)));
    TRY(RvoGeomBcd_SetFacetCount(part, z32s(facetCount)));
    std::transform(body.vertices.begin(), body.vertices.end(),
                   itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(part)).data, toFloat);
    std::copy(body.facets.begin(), body.facets.end(), itemsOf<RvoBcdFacet>(RvoGeomBcd_Facet(part)).data);
    // Comes last because the normals follow from the vertices and facets just copied.
    return RvoGeomBcd_SetFaceNormal(part);
}

zResult refinePart(RvoSimulator* simulator, z64f factor) {
    // New vertices are joined on the grid of the resolution. This one is so fine that they stay where they
    // are.
    RvoGeomBcd* const part = simulator->partBcd;
    TRY(RvoGeomBcd_SetRange(part));
    const RvoBcdRange& range = part->VertexRange;
    const z32f furthest = std::max(
        {-range.minimumX, range.maximumX, -range.minimumY, range.maximumY, -range.minimumZ, range.maximumZ});
    const z32f resolution = part->Params.DigResolution;
    // 64 times finer than the spacing of floats at the furthest coordinate: for 100 it is 2^-23,
    // where floats are 2^-17 apart.
    part->Params.DigResolution = std::ldexp(1.f, std::ilogb(furthest) - 29);
    const zResult result = RvoGeomBcd_RefineSurface(part, factor);
    // Put back before the result is tested, so a failure doesn't leave the fine resolution behind,
    // and the cleanup works with the usual one.
    part->Params.DigResolution = resolution;
    TRY(result);
    return RvoGeomBcd_Cleanup(part); // facets without a width have collapsed
}

zResult placePart(RvoSimulator* simulator, const RvoCoordinate& pose) {
    return RvoGeomBcd_Transformation(simulator->partBcd,
                                     RvoGeomCommon_Matrix_T(RvoGeomCommon_Transform3d(pose)), 1);
}

// ---- checker boards

z8u CheckerBoard::at(z64f u, z64f v) const {
    // Cells are counted from the middle one, which is centred on the origin. With squares of 10, u
    // = 4 is in cell 0, and both 6 and -14 are in cell 1.
    const z64f i = std::floor(std::abs(u) / square + 0.5), j = std::floor(std::abs(v) / square + 0.5);
    // The middle cell is dark but for a light disc of radius mark. Beyond the last cells all is
    // light.
    const bool isDark = i <= lastU && j <= lastV && std::fmod(i + j, 2) == 0 && !(std::hypot(u, v) < mark);
    return isDark ? darkCell : lightCell;
}

BoxPattern::BoxPattern(zPoint3d64f size, z64f margin_, z64f square_)
    : half(0.5 * size), margin(margin_), square(square_) {
    // Keeps a light rim of at least a tenth of a square: half a side of 50 with squares of 10
    // gives 4, whose cell ends at 45. Very short sides truncate to 0 and keep the middle cell.
    const auto lastOf = [&](z64f side) { return std::trunc((side - 0.6 * square) / square); };
    last = {lastOf(half.x), lastOf(half.y), lastOf(half.z)};
}

// The side is found from the position alone, x before y, and whatever is left counts as a z side.
// Points on an edge take the first that fits.
z8u BoxPattern::operator()(const zPoint3d32f& p) const {
    if (std::abs(p.x) >= half.x - margin)
        return CheckerBoard{square, last.y, last.z, square / 5}.at(p.y, p.z);
    if (std::abs(p.y) >= half.y - margin)
        return CheckerBoard{square, last.z, last.x, square / 5}.at(p.z, p.x);
    return CheckerBoard{square, last.x, last.y, square / 5}.at(p.x, p.y);
}

RoundPattern::RoundPattern(z64f radius, z64f square_)
    : square(square_), sectors(std::max(2 * roundInt32(std::numbers::pi * radius / square_), 2)) {}

z8u RoundPattern::at(bool isEnd, z64f x, z64f y, z64f along) const {
    const z32s band = roundInt32((isEnd ? std::hypot(x, y) : std::abs(along)) / square);
    const z64f angle = RvoGeomMath_Atan2InDeg(y, x);
    // The middle of an end is one cell without sectors. An angle rounded up to 360 gives the
    // number of sectors, which is even and so coloured like sector 0.
    const z32s sector = isEnd && band == 0 ? 0 : z32s((angle < 0 ? angle + 360 : angle) * sectors / 360);
    return (band + sector) % 2 == 0 ? darkCell : lightCell;
}

// ---- the scene

zResult addPainted(RvoSimulator* simulator) {
    RvoGeomBcd* const part = simulator->partBcd;
    if (!part) return 1;
    RvoGeomBcd* const scene = simulator->bcdFile.isOwned() ? simulator->bcdFile.get() : nullptr;
    const auto plain = [](const zPoint3d32f&) { return plainBody; };
    if (scene && RvoGeomBcd_VertexCount(scene) > 0) {
        const bool isPainted = RvoGeomBcd_HasVertexTexture(part);
        // Part and scene must agree on having a texture before they are joined, so the one without
        // gets the plain colour. If neither has one, none is added.
        if (RvoGeomBcd_HasVertexTexture(scene) && !isPainted) TRY(paint(part, plain));
        if (!RvoGeomBcd_HasVertexTexture(scene) && isPainted) TRY(paint(scene, plain));
    }
    return addPartToScene(simulator);
}
