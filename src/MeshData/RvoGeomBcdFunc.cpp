// Takes meshes apart and makes them smaller.
#include "MeshData/RvoGeomBcd.x.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Drawing/RvoGeomFacet.h"

namespace {

// Moves the items with a place to it. Places ascend, so that no item is overwritten before it has moved.
template <class T> void moveItems(const zArray1* array, const Buffer<z32s>& places) {
    const Items<T> items = itemsOf<T>(array);
    // The array and the places may differ in length; only the common part moves. Behind the last
    // place the old items remain, so the count in use must be lowered afterwards.
    for (z64s i = 0; i < std::min(items.count, places.size()); ++i)
        if (places[i] >= 0) items[places[i]] = items[i];
}

// Replaces marks (1: stays) by places, ascending, and those of other items by -1. Returns the number that
// stay.
z32s toPlaces(Buffer<z32s>& marks) {
    // Marks 1, 0, 1, 1 become places 0, -1, 1, 2, and the result is 3.
    z32s count = 0;
    for (z32s& mark : marks) mark = mark > 0 ? count++ : -1;
    return count;
}

}

// Starts with no vertex marked, so that only corners of valid facets survive.
zResult RvoGeomBcd_Cleanup(RvoGeomBcd* mesh) {
    CHECK(mesh);
    Buffer<z32s> unmarked;
    TRY(unmarked.allocate(verticesOf(mesh).count));
    return cleanUp(mesh, unmarked);
}

// On entry a mark of 1 keeps a vertex even if no facet uses it. On return the buffer holds the new
// place of each vertex, or -1, so a caller can renumber its own data.
zResult cleanUp(RvoGeomBcd* mesh, Buffer<z32s>& vertices) {
    // On this path the buffer still holds marks, not places.
    if (!hasData(*mesh->Core)) return 1;
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const z32s vertexCount = z32s(vertices.size());
    const Items<RvoBcdFacetDev> records = itemsOf<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    Buffer<z32s> kept;
    TRY(kept.allocate(facets.count));
    for (z64s i = 0; i < facets.count; ++i) {
        const RvoBcdFacet f = facets[i];
        kept[i] = isValid(f, vertexCount);
        // Each corner of a kept facet is marked here, which guarantees it a place when the facets
        // are renumbered below.
        if (kept[i]) vertices[f.a] = vertices[f.b] = vertices[f.c] = 1;
    }
    const z32s newVertexCount = toPlaces(vertices), newFacetCount = toPlaces(kept);

    RvoGeomBcdCore& core = *mesh->Core;
    // The members are used directly, because the core's readers would make arrays that are
    // missing.
    moveItems<zPoint3d32f>(core.Vertex, vertices);
    moveItems<zPoint3d32f>(core.VertexNormal, vertices);
    moveItems<zRgb>(core.VertexTexture, vertices);
    moveItems<z32f>(core.VertexCurvature, vertices);
    // Texture facets have their own indexes into the coordinates, so only they move and the
    // coordinates stay as they are. Without them there is one coordinate per vertex, which must
    // move along with it.
    if (mesh->TextureFacet) {
        moveItems<RvoBcdFacet>(mesh->TextureFacet, kept);
    } else if (mesh->TextureUV) {
        moveItems<zPoint32f>(mesh->TextureUV, vertices);
        mesh->TextureUVCount = newVertexCount;
    }
    // Values and marks are cleared for dropped and kept facets alike; what moves afterwards is the
    // rest of the record, such as Index.
    for (RvoBcdFacetDev& record : records) record.Value = 0, record.State = 0;
    moveItems<RvoBcdFacetDev>(mesh->FacetDev, kept);
    moveItems<zPoint3d32f>(core.FacetNormal, kept);
    // With vertex places 0, -1, 1, 2 the facet {0, 2, 3} becomes {0, 1, 2}. A facet's place is
    // never above its old index, so no facet is overwritten before it is read.
    for (z64s i = 0; i < facets.count; ++i)
        if (kept[i] >= 0)
            facets[kept[i]] = {vertices[facets[i].a], vertices[facets[i].b], vertices[facets[i].c]};

    // View points are cleared rather than moved, so their values must be computed again.
    if (mesh->ViewPoint) TRY(zArray1_Zero(mesh->ViewPoint));
    mesh->VertexNet.reset(); // of the old numbers
    // The counts change last, since the steps above work on the old numbers. No array is shortened
    // here.
    TRY(RvoGeomBcd_SetVertexCount(mesh, newVertexCount));
    return RvoGeomBcd_SetFacetCount(mesh, newFacetCount);
}

// ---- size

namespace {

// With 50 items used and a length of 60, the new array gets those 50 and has 10 to spare. The old
// one is replaced only after the copy, so a failure to make the new array leaves it intact.
template <class T> zResult shorten(Owned<zArray1>& array, z64u used, z64u length) {
    if (!array) return 1;
    const Items<T> items = inUse<T>(array, std::min(used, length));
    Owned<zArray1> shorter;
    TRY(makeArray<T>(shorter, z64s(length)));
    std::copy(items.begin(), items.end(), itemsOf<T>(shorter.get()).data);
    array = std::move(shorter);
    return 1;
}

// What isn't kept is made again when it is needed.
zResult shortenVertices(RvoGeomBcd* mesh, z64u room) {
    RvoGeomBcdCore& core = *mesh->Core;
    const z64u used = core.VertexCount, coordinates = z64u(textureCount(mesh));
    TRY(shorten<zPoint3d32f>(core.Vertex, used, room));
    TRY(shorten<zPoint3d32f>(core.VertexNormal, used, room));
    TRY(shorten<zRgb>(core.VertexTexture, used, room));
    // With 500 coordinates and room for 300 vertices, the coordinates keep room for 500.
    const z64u coordinateRoom = std::max(coordinates, room); // there may be more of them than vertices
    TRY(shorten<zPoint32f>(mesh->TextureUV, coordinates, coordinateRoom));
    if (mesh->TextureUV) mesh->Params.TextureUVCount = z32u(coordinateRoom);
    for (Owned<zArray1>* array :
         {&mesh->VertexMap, &mesh->VertexBack, &mesh->VertexNormalBack, &mesh->ViewPoint})
        array->reset();
    // This is the room for vertices, not the number in use.
    mesh->Params.vertexCount = z32s(room);
    // Set only once the arrays have their new length: the core's readers fit arrays to this count,
    // and the old one would lengthen them again.
    core.AllocVertexCount = room;
    return RvoGeomBcd_DeleteVertexCurvature(mesh);
}

zResult shortenFacets(RvoGeomBcd* mesh, z64u room) {
    RvoGeomBcdCore& core = *mesh->Core;
    const z64u used = core.FacetCount;
    TRY(shorten<RvoBcdFacet>(core.Facet, used, room));
    TRY(shorten<zPoint3d32f>(core.FacetNormal, used, room));
    TRY(shorten<RvoBcdFacet>(mesh->TextureFacet, used, room));
    TRY(shorten<RvoBcdFacetDev>(mesh->FacetDev, used, room));
    mesh->FacetMap.reset();
    mesh->Params.facetCount = z32s(room);
    core.AllocFacetCount = room;
    return 1;
}

}

// With 1000 vertices in use and a reserve of 200, an allocation of 5000 shrinks to 1200, while one
// of 1100 stays. Vertices and facets are judged separately, and neither gains room.
zResult RvoGeomBcd_ReduceDataSize(RvoGeomBcd* mesh, z32s vertexReserve, z32s facetReserve) {
    CHECK(mesh);
    if (vertexReserve < 0 || facetReserve < 0) return zFailure_BadArgument;
    const RvoGeomBcdCore& core = *mesh->Core;
    const z64u vertexRoom = core.VertexCount + z64u(vertexReserve);
    const z64u facetRoom = core.FacetCount + z64u(facetReserve);
    const bool fewerVertices = vertexRoom < core.AllocVertexCount,
               fewerFacets = facetRoom < core.AllocFacetCount;
    if (!hasData(core) || (!fewerVertices && !fewerFacets)) return 1;
    mesh->VertexLinkFacets.reset();
    if (fewerVertices) TRY(shortenVertices(mesh, vertexRoom));
    return fewerFacets ? shortenFacets(mesh, facetRoom) : 1;
}

// ---- parts

zResult RvoGeomBcd_ExtractPartBcd(RvoGeomBcd* mesh, RvoGeomBcd* target, zBool remove) {
    CHECK(mesh, target);
    // The target's arrays are written while those of the source are still being read.
    if (mesh == target) return zFailure_BadArgument;
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const Items<RvoBcdFacetDev> records =
        inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), z64u(facets.count));
    const z32s vertexCount = z32s(vertices.count);

    Buffer<z32s> places;
    TRY(places.allocate(vertexCount));
    z32s newFacetCount = 0;
    // The first pass numbers the marked facets and marks their vertices; the second needs both
    // results to write the part. Marked facets 4, 7 and 9 get the indexes 0, 1 and 2.
    for (z64s i = 0; i < records.count; ++i) {
        if (!(records[i].State & RvoBcdFlag_Marked)) continue;
        records[i].Index = newFacetCount++;
        for (const z32s vertex : {facets[i].a, facets[i].b, facets[i].c})
            if (vertex >= 0 && vertex < vertexCount) places[vertex] = 1;
    }
    const z32s newVertexCount = toPlaces(places);

    const RvoGeomBcdSettings& room = target->Params;
    // AddItem takes differences: a target with room for 100 vertices that needs 130 is given 30,
    // and one that needs 70 is given -30.
    TRY(RvoGeomBcd_AddItem(target, newVertexCount - room.vertexCount, newFacetCount - room.facetCount));
    TRY(RvoGeomBcd_InitVertexArray(target));
    TRY(RvoGeomBcd_InitFacetArrays(target));
    // Taken only after the calls above have settled the size of the target's arrays.
    const Items<RvoBcdFacet> newFacets = itemsOf<RvoBcdFacet>(RvoGeomBcd_Facet(target));
    const Items<zPoint3d32f> newVertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(target));
    for (z64s i = 0; i < vertexCount; ++i)
        if (places[i] >= 0) newVertices[places[i]] = vertices[i];
    for (z64s i = 0; i < records.count; ++i) {
        RvoBcdFacet& f = facets[i];
        if (!(records[i].State & RvoBcdFlag_Marked)) continue;
        // An invalid facet still fills its slot, with zeros, because it was counted and numbered
        // in the first pass.
        newFacets[records[i].Index] =
            isValid(f, vertexCount) ? RvoBcdFacet{places[f.a], places[f.b], places[f.c]} : RvoBcdFacet{};
        // Three equal corners make the facet invalid, so that the cleanup below drops it. This has
        // to follow the copy, as f refers to the source's own facet.
        if (remove) f = {f.a, f.a, f.a};
    }
    TRY(RvoGeomBcd_SetVertexCount(target, newVertexCount));
    TRY(RvoGeomBcd_SetFacetCount(target, newFacetCount));
    target->VertexNormalState = target->FacetNormalState = 0; // those of the old surface
    target->VertexNet.reset();

    // The marks are used up even when the part stays in the source.
    for (RvoBcdFacetDev& record : records) record.State = 0;
    if (!remove) return 1;
    // The cleanup renumbers the vertices and facets that are left, so indexes into the source
    // taken earlier no longer hold.
    TRY(RvoGeomBcd_Cleanup(mesh));
    return RvoGeomBcd_SetRange(mesh);
}

// ---- angles

zResult RvoGeomBcd_SumVertexAngles(RvoGeomBcd* mesh) {
    // Angles are added to what Value already holds, so it must be 0 at the start;
    // RvoGeomBcd_SetVertexAngleDefect leaves it that way.
    CHECK(mesh);
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<zPoint3d32f> normals = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh));
    const Items<RvoBcdVertexRecord> sums = itemsOf<RvoBcdVertexRecord>(RvoGeomBcd_VertexMap(mesh));
    // The smallest of the three lengths is the limit, so that an index below it fits all of them.
    const z64s count = std::min({vertices.count, normals.count, sums.count});
    return eachCorner(queueWhen(mesh->ParallelSorted, mesh), mesh, facetsOf(mesh), count,
                      [&](z32s at, z32s next, z32s last, z64s) {
                          sums[at].Value += z32f(RvoGeomCommon_VertexAngle(normals[at], vertices[at],
                                                                           vertices[next], vertices[last]));
                      });
}

// Needs the sums of RvoGeomBcd_SumVertexAngles. On a flat surface the angles around a vertex add
// up to 360 and give 0; at the corner of a cube they add up to 270 and give 90 * 256 = 23040. A
// saddle with a sum above 360 is held at 0, and a vertex without facets gets the full 360 * 256.
zResult RvoGeomBcd_SetVertexAngleDefect(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const auto records = inUse<RvoBcdVertexRecord>(RvoGeomBcd_VertexMap(mesh), mesh->Core->VertexCount);
    for (RvoBcdVertexRecord& record : records) {
        record.State = std::max(roundInt32(360 - record.Value), 0) * 256;
        // Clearing the sum makes the record ready for the next summing, but a second call without
        // one would find 360 everywhere.
        record.Value = 0;
    }
    return 1;
}

// ---- kept for callers: there is nothing to do

zResult RvoGeomBcd_CreateSensorFramePath(RvoGeomBcd*) { return 1; }
zResult RvoElement_ClosestDistance(RvoGeomBcd*, RvoElemFeature*) { return 1; }

// ---- texture

namespace {

// Gathers the samples for one vertex; the mean is taken when all facets have been visited.
struct ColourSum {
    z32s count;
    z32s bytes[3];
};

// Adds the image's colour between four pixels. Positions without four pixels around them add nothing.
void addColour(ColourSum& sum, const zImage* image, zPoint32f position) {
    const z32s x = toInt32(position.x), y = toInt32(position.y);
    // The right and lower neighbours are read too, so in an image 100 pixels wide the last usable
    // x is 98.
    if (x < 0 || y < 0 || x >= zImage_Width(image) - 1 || y >= zImage_Height(image) - 1) return;
    const z32f fx = position.x - z32f(x), fy = position.y - z32f(y);
    const z64s pixelSize = zImage_PixelSize(image);
    const auto* upper = static_cast<const z8u*>(zImage_Pixel(image, x, y));
    const auto* lower = static_cast<const z8u*>(zImage_Pixel(image, x, y + 1));
    // Blends along x in both rows, then between the rows, rounding each time. Upper 100 and 200 at
    // fx 0.25 give 125, lower 50 and 50 give 50, and fy 0.4 between them gives 95.
    const auto between = [](z32s from, z32s to, z32f part) {
        return roundInt32(z32f(from) + z32f(to - from) * part);
    };
    for (z32s i = 0; i < 3; ++i) {
        // A pixel of one byte is grey and supplies all three colours.
        const z64s byte = pixelSize == 1 ? 0 : i;
        sum.bytes[i] += between(between(upper[byte], upper[byte + pixelSize], fx),
                                between(lower[byte], lower[byte + pixelSize], fx), fy);
    }
    ++sum.count;
}

}

// Replaces the texture image by a colour for each vertex. The image, its facets and its
// coordinates are deleted at the end, so a second call finds nothing to convert and returns 1.
zResult RvoGeomBcd_ConvertTexture(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const zImage* image = mesh->TextureImage;
    if (!RvoGeomBcd_HasTextureImage(mesh) || !RvoGeomBcd_HasTextureUV(mesh)) return 1;
    // Refused before anything has changed, as addColour is meant for pixels of one or four bytes.
    if (zImage_PixelSize(image) != 1 && zImage_PixelSize(image) != 4) return zFailure_BadFormat;
    TRY(RvoGeomBcd_InitVertexTexture(mesh, mesh->Params.TextureMode));
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const Items<zPoint32f> positions = itemsOf<zPoint32f>(mesh->TextureUV.get());
    // Texture facets count only if there is one for each facet; otherwise a vertex's own index
    // also selects its coordinate.
    const bool hasTextureFacets =
        RvoGeomBcd_HasTextureFacet(mesh) && zArray_Count(mesh->TextureFacet) >= facets.count;
    const RvoBcdFacet* textures =
        hasTextureFacets ? itemsOf<RvoBcdFacet>(mesh->TextureFacet.get()).data : facets.data;

    const Items<zRgb> colours = itemsOf<zRgb>(RvoGeomBcd_VertexTexture(mesh));
    Buffer<ColourSum> sums;
    TRY(sums.allocate(colours.count));
    for (z64s i = 0; i < facets.count; ++i)
        for (const auto corner : facetCorners) {
            // A vertex is sampled once for each facet corner that uses it. Where facets give it
            // different coordinates, as along a seam, its colour becomes the mean of them.
            const z32s vertex = facets[i].*corner, texture = textures[i].*corner;
            if (vertex >= 0 && vertex < sums.size() && texture >= 0 && texture < positions.count)
                addColour(sums[vertex], image, positions[texture]);
        }
    for (z64s i = 0; i < colours.count; ++i) {
        const auto mean = [&](z32s byte) {
            // The division drops the fraction: 301 over 3 samples gives 100. A vertex without
            // samples turns black.
            return z8u(sums[i].count ? sums[i].bytes[byte] / sums[i].count : 0);
        };
        colours[i] = {mean(0), mean(1), mean(2), 0};
    }
    // Deleted only now, because the sampling reads all three.
    TRY(RvoGeomBcd_DeleteTextureImage(mesh));
    TRY(RvoGeomBcd_DeleteTextureFacet(mesh));
    return RvoGeomBcd_DeleteTextureUV(mesh);
}
