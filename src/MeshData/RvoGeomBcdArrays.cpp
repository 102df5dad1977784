// The arrays of a mesh: made when they are needed, lengthened when the mesh grows.
#include "MeshData/RvoGeomBcd.x.h"

#include "Platform/Class.h"

#include <limits>

namespace {

// A new, zeroed array in place of one that is missing or too short.
template <class T> zResult ensure(Owned<zArray1>& array, z64s count) {
    return zArray_Count(array) < count ? makeArray<T>(array, count) : 1;
}

template <class T> void copyItems(const zArray1* from, const zArray1* to) {
    const Items<T> source = itemsOf<T>(from), target = itemsOf<T>(to);
    std::copy_n(source.data, std::min(source.count, target.count), target.data);
}

void setContent(RvoGeomBcd* mesh, z8u content, bool present) {
    z8u& flags = mesh->Params.DataInitMode;
    flags = present ? flags | content : flags & ~content;
}

bool hasContent(const RvoGeomBcd* mesh, z8u content) { return mesh->Params.DataInitMode & content; }

}

// ---- in the core

#define CORE_ARRAY(Name)                                                                                     \
    zArray1* RvoGeomBcd_##Name(RvoGeomBcd* mesh) {                                                           \
        CHECK(mesh);                                                                                         \
        return RvoGeomBcdCore_##Name(mesh->Core);                                                            \
    }
CORE_ARRAY(Vertex)
CORE_ARRAY(VertexNormal)
CORE_ARRAY(VertexTexture)
CORE_ARRAY(VertexCurvature)
CORE_ARRAY(Facet)
CORE_ARRAY(FacetNormal)

zResult RvoGeomBcd_InitFacetArrays(RvoGeomBcd* mesh) {
    CHECK(mesh);
    zBool unchanged;
    TRY(RvoGeomBcdCore_SetAllocFacetCount(mesh->Core, mesh->Params.facetCount));
    TRY(RvoGeomBcdCore_InitFacet(mesh->Core, &unchanged));
    return ensure<RvoBcdFacetDev>(mesh->FacetDev, mesh->Params.facetCount);
}

zResult RvoGeomBcd_InitVertexArray(RvoGeomBcd* mesh) {
    CHECK(mesh);
    zBool unchanged;
    TRY(RvoGeomBcdCore_SetAllocVertexCount(mesh->Core, mesh->Params.vertexCount));
    return RvoGeomBcdCore_InitVertex(mesh->Core, &unchanged);
}

zResult RvoGeomBcd_InitFacetNormal(RvoGeomBcd* mesh) {
    CHECK(mesh);
    zBool unchanged;
    TRY(RvoGeomBcdCore_SetAllocFacetCount(mesh->Core, mesh->Params.facetCount));
    TRY(RvoGeomBcdCore_InitFacetNormal(mesh->Core, &unchanged));
    if (!unchanged) mesh->FacetNormalState = 0;
    return 1;
}

zResult RvoGeomBcd_InitVertexNormal(RvoGeomBcd* mesh) {
    CHECK(mesh);
    zBool unchanged;
    TRY(RvoGeomBcdCore_SetAllocVertexCount(mesh->Core, mesh->Params.vertexCount));
    TRY(RvoGeomBcdCore_InitVertexNormal(mesh->Core, &unchanged));
    if (!unchanged) mesh->VertexNormalState = 0;
    return 1;
}

zResult RvoGeomBcd_InitVertexCurvature(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    return RvoGeomBcdCore_InitVertexCurvature(mesh->Core, &mesh->VertexCurvatureState);
}

zResult RvoGeomBcd_InitVertexTexture(RvoGeomBcd* mesh, z8u textureMode) {
    CHECK(mesh);
    zBool unchanged;
    mesh->Params.TextureMode = textureMode;
    TRY(RvoGeomBcdCore_SetAllocVertexCount(mesh->Core, mesh->Params.vertexCount));
    TRY(RvoGeomBcdCore_InitVertexTexture(mesh->Core, &unchanged));
    setContent(mesh, RvoBcdContent_VertexColours, true);
    return 1;
}

zResult RvoGeomBcd_DeleteVertexNormal(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return RvoGeomBcdCore_DeleteVertexNormal(mesh->Core);
}

zResult RvoGeomBcd_DeleteVertexTexture(RvoGeomBcd* mesh) {
    CHECK(mesh);
    setContent(mesh, RvoBcdContent_VertexColours, false);
    return RvoGeomBcdCore_DeleteVertexTexture(mesh->Core);
}

zResult RvoGeomBcd_DeleteVertexCurvature(RvoGeomBcd* mesh) {
    CHECK(mesh);
    mesh->VertexCurvatureState = 0;
    return RvoGeomBcdCore_DeleteVertexCurvature(mesh->Core);
}

zBool RvoGeomBcd_HasVertexTexture(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return hasContent(mesh, RvoBcdContent_VertexColours) && RvoGeomBcdCore_VertexTexture(mesh->Core);
}

zBool RvoGeomBcd_HasCurvature(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return hasContent(mesh, RvoBcdContent_VertexCurvature) && mesh->VertexCurvatureState > 0;
}

// ---- records for each vertex and facet

zResult RvoGeomBcd_InitVertexMap(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return hasData(*mesh->Core) ? ensure<RvoBcdVertexRecord>(mesh->VertexMap, mesh->Params.vertexCount) : 1;
}

zResult RvoGeomBcd_InitFacetMap(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return hasData(*mesh->Core) ? ensure<RvoBcdFacetMapRecord>(mesh->FacetMap, mesh->Params.facetCount) : 1;
}

zResult RvoGeomBcd_InitViewPoint(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const z32s count = mesh->Params.vertexCount;
    return count > 0 ? ensure<RvoBcdViewPoint>(mesh->ViewPoint, count) : 1;
}

zResult RvoGeomBcd_InitTextureFacet(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (mesh->TextureFacet && zArray_Count(mesh->TextureFacet) >= mesh->Params.facetCount) return 1;
    TRY(makeArray<RvoBcdFacet>(mesh->TextureFacet, mesh->Params.facetCount));
    setContent(mesh, RvoBcdContent_TextureFacets, true);
    return 1;
}

// The array that an Init function sees to.
#define ARRAY(Name)                                                                                          \
    zArray1* RvoGeomBcd_##Name(RvoGeomBcd* mesh) {                                                           \
        CHECK(mesh);                                                                                         \
        return RvoGeomBcd_Init##Name(mesh) == 1 ? mesh->Name.get() : nullptr;                                \
    }
ARRAY(VertexMap)
ARRAY(FacetMap)
ARRAY(ViewPoint)
ARRAY(TextureFacet)
ARRAY(VertexBack)
ARRAY(VertexNormalBack)

zArray1* RvoGeomBcd_FacetDev(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return ensure<RvoBcdFacetDev>(mesh->FacetDev, mesh->Params.facetCount) == 1 ? mesh->FacetDev.get()
                                                                                : nullptr;
}

#define DELETE(Name)                                                                                         \
    zResult RvoGeomBcd_Delete##Name(RvoGeomBcd* mesh) {                                                      \
        CHECK(mesh);                                                                                         \
        mesh->Name.reset();                                                                                  \
        return 1;                                                                                            \
    }
DELETE(VertexMap)
DELETE(FacetMap)
DELETE(VertexBack)
DELETE(VertexNormalBack)

zResult RvoGeomBcd_InitMeshNode(RvoGeomBcd* mesh, z32s count) {
    CHECK(mesh);
    TRY(makeArray<zPoint3d32s>(mesh->MeshNode, count));
    mesh->MeshNodeValid = 1;
    return 1;
}

DEFINE_GETTER(RvoGeomBcd, MeshNode, zArray1*, MeshNode);

zResult RvoGeomBcd_DeleteMeshNode(RvoGeomBcd* mesh) {
    CHECK(mesh);
    mesh->MeshNode.reset();
    mesh->MeshNodeValid = 0;
    return 1;
}

// ---- backups. They are never shortened, and hold the room to spare, too.

#define BACKUP(Name)                                                                                         \
    zResult RvoGeomBcd_Init##Name##Back(RvoGeomBcd* mesh) {                                                  \
        CHECK(mesh);                                                                                         \
        const z64s count = mesh->Params.vertexCount, length = zArray_Count(mesh->Name##Back);                \
        if (!mesh->Name##Back) return makeArray<zPoint3d32f>(mesh->Name##Back, count);                       \
        return length < count ? zArray1_Append(mesh->Name##Back, z64u(count - length)) : 1;                  \
    }                                                                                                        \
    zResult RvoGeomBcd_Copy##Name##Back(RvoGeomBcd* mesh) {                                                  \
        CHECK(mesh);                                                                                         \
        const zArray1* items = RvoGeomBcdCore_##Name(mesh->Core);                                            \
        if (!items) return 1;                                                                                \
        TRY(RvoGeomBcd_Init##Name##Back(mesh));                                                              \
        copyItems<zPoint3d32f>(items, mesh->Name##Back);                                                     \
        return 1;                                                                                            \
    }
BACKUP(Vertex)
BACKUP(VertexNormal)

// ---- texture

zResult RvoGeomBcd_InitTextureUV(RvoGeomBcd* mesh) {
    CHECK(mesh);
    z32u& count = mesh->Params.TextureUVCount;
    count = std::max(count, z32u(std::max(mesh->Params.vertexCount, 0)));
    TRY(ensure<zPoint32f>(mesh->TextureUV, count));
    setContent(mesh, RvoBcdContent_TextureUV, true);
    return mesh->TextureUV ? zArray1_Zero(mesh->TextureUV) : 1;
}

zArray1* RvoGeomBcd_TextureUV(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (mesh->Params.vertexCount == 0 || mesh->Params.facetCount == 0) return nullptr;
    if (!mesh->TextureUV && RvoGeomBcd_InitTextureUV(mesh) != 1) return nullptr;
    return mesh->TextureUV;
}

zResult RvoGeomBcd_InitTextureImage(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (mesh->TextureImage) return 1;
    const RvoGeomBcdSettings& settings = mesh->Params;
    TRY(zImage_Construct(mesh->TextureImage.out(), settings.TextureMode == 1 ? typeOf<z8u>() : typeOf<zRgb>(),
                         settings.ImageSizeX, settings.ImageSizeY, nullptr));
    setContent(mesh, RvoBcdContent_TextureImage, true);
    return 1;
}

zResult RvoGeomBcd_SetTextureImage(RvoGeomBcd* mesh, zImage* image) {
    CHECK(mesh);
    if (!image) return 1;
    mesh->TextureImage.reset(image);
    mesh->Params.TextureMode = zImage_PixelType(image) == typeOf<z8u>() ? 1 : 3;
    mesh->Params.ImageSizeX = z32s(zImage_Width(image));
    mesh->Params.ImageSizeY = z32s(zImage_Height(image));
    setContent(mesh, RvoBcdContent_TextureImage, true);
    return 1;
}

DEFINE_GETTER(RvoGeomBcd, TextureImage, zImage*, TextureImage);

#define TEXTURE(Name, content)                                                                               \
    zBool RvoGeomBcd_Has##Name(RvoGeomBcd* mesh) {                                                           \
        CHECK(mesh);                                                                                         \
        return hasContent(mesh, content) && mesh->Name;                                                      \
    }                                                                                                        \
    zResult RvoGeomBcd_Delete##Name(RvoGeomBcd* mesh) {                                                      \
        CHECK(mesh);                                                                                         \
        if (mesh->Name || content == RvoBcdContent_TextureFacets) setContent(mesh, content, false);          \
        mesh->Name.reset();                                                                                  \
        return 1;                                                                                            \
    }
TEXTURE(TextureUV, RvoBcdContent_TextureUV)
TEXTURE(TextureImage, RvoBcdContent_TextureImage)
TEXTURE(TextureFacet, RvoBcdContent_TextureFacets)

z32s RvoGeomBcd_TextureType(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const z8u mode = mesh->Params.TextureMode;
    if (mode != 1 && mode != 3) return RvoBcdTexture_None;
    if (RvoGeomBcd_HasTextureImage(mesh) && RvoGeomBcd_HasTextureUV(mesh))
        return mode == 1 ? RvoBcdTexture_GreyImage : RvoBcdTexture_ColourImage;
    if (RvoGeomBcd_HasVertexTexture(mesh))
        return mode == 1 ? RvoBcdTexture_GreyVertices : RvoBcdTexture_ColourVertices;
    return RvoBcdTexture_None;
}

// ---- growth

namespace {

zResult lengthen(Owned<zArray1>& array, z64s count) {
    const z64s length = zArray_Count(array);
    return array && length < count ? zArray1_Append(array, z64u(count - length)) : 1;
}

zResult raise(z32s& capacity, z64s by) {
    if (by < 0 || capacity + by > std::numeric_limits<z32s>::max()) return zFailure_BadArgument;
    capacity += z32s(by);
    return 1;
}

// Lengthens what there is. What depends on how the vertices lie is made anew when it is needed.
zResult growVertices(RvoGeomBcd* mesh, z64s by) {
    TRY(raise(mesh->Params.vertexCount, by));
    const z64s count = mesh->Params.vertexCount;
    RvoGeomBcdCore& core = *mesh->Core;
    TRY(RvoGeomBcd_InitVertexArray(mesh));
    for (Owned<zArray1>* array :
         {&core.VertexNormal, &core.VertexTexture, &core.VertexCurvature, &mesh->ViewPoint, &mesh->TextureUV})
        TRY(lengthen(*array, count));
    if (mesh->TextureUV) mesh->Params.TextureUVCount = std::max(mesh->Params.TextureUVCount, z32u(count));
    mesh->VertexMap.reset();
    mesh->VertexNet.reset();
    return 1;
}

zResult growFacets(RvoGeomBcd* mesh, z64s by) {
    TRY(raise(mesh->Params.facetCount, by));
    for (Owned<zArray1>* array : {&mesh->Core->FacetNormal, &mesh->FacetMap, &mesh->TextureFacet})
        TRY(lengthen(*array, mesh->Params.facetCount));
    mesh->VertexNet.reset();
    return RvoGeomBcd_InitFacetArrays(mesh);
}

}

zResult RvoGeomBcd_AddItem(RvoGeomBcd* mesh, z32s vertices, z32s facets) {
    CHECK(mesh);
    if (vertices >= 1) TRY(growVertices(mesh, vertices));
    if (facets >= 1) TRY(growFacets(mesh, facets));
    return 1;
}

zResult RvoGeomBcd_CheckFacetCount(RvoGeomBcd* mesh, z32s needed, z32s step) {
    CHECK(mesh);
    const z64s capacity = mesh->Params.facetCount, free = capacity - z64s(mesh->Core->FacetCount);
    if (capacity == 0 || free >= needed) return 1;
    const z64s by = std::max<z64s>(step, needed - free);
    TRY(lengthen(mesh->FacetDev, capacity + by));
    return growFacets(mesh, by);
}

zResult RvoGeomBcd_CheckVertexCount(RvoGeomBcd* mesh, z32s needed, z32s step, zBool keepBackup) {
    CHECK(mesh);
    const z64s free = mesh->Params.vertexCount - z64s(mesh->Core->VertexCount);
    if (free > needed) return 1;
    TRY(growVertices(mesh, std::max<z64s>(step, needed - free)));
    mesh->VertexBack.reset();
    mesh->VertexNormalBack.reset();
    return keepBackup ? RvoGeomBcd_InitVertexBack(mesh) : 1;
}

namespace {

// An empty mesh takes over what kind of mesh the source is, and gets exactly its size.
zResult startLike(RvoGeomBcd* mesh, RvoGeomBcd* source, z64s vertices, z64s facets) {
    TRY(RvoGeomBcdCore_DeleteAll(mesh->Core));
    for (Owned<zArray1>* array : {&mesh->FacetDev, &mesh->TextureUV, &mesh->ViewPoint, &mesh->VertexMap})
        array->reset();
    RvoGeomBcdSettings& settings = mesh->Params;
    settings.vertexCount = settings.facetCount = 0;
    settings.TextureUVCount = 0;
    settings.DataInitMode = source->Params.DataInitMode;
    settings.TextureMode = source->Params.TextureMode;
    TRY(growVertices(mesh, vertices));
    TRY(growFacets(mesh, facets));
    if (source->ViewPoint) TRY(RvoGeomBcd_InitViewPoint(mesh));
    if (RvoGeomBcd_HasTextureUV(source)) TRY(RvoGeomBcd_InitTextureUV(mesh));
    if (!RvoGeomBcd_HasVertexTexture(source)) return 1;
    return RvoGeomBcd_InitVertexTexture(mesh, settings.TextureMode);
}

// Copies items behind those of the target, as far as both arrays have them.
template <class T> void appendItems(const zArray1* from, z64s count, const zArray1* to, z64s place) {
    const Items<T> source = itemsOf<T>(from), target = itemsOf<T>(to);
    const z64s copied = std::min({count, source.count, target.count - place});
    if (copied > 0) std::copy_n(source.data, copied, target.data + place);
}

}

zResult RvoGeomBcd_Add(RvoGeomBcd* mesh, RvoGeomBcd* source) {
    CHECK(mesh, source);
    const z64s newVertices = inUse<zPoint3d32f>(RvoGeomBcd_Vertex(source), source->Core->VertexCount).count;
    const z64s newFacets = inUse<RvoBcdFacet>(RvoGeomBcd_Facet(source), source->Core->FacetCount).count;
    z64s vertices = z64s(mesh->Core->VertexCount), facets = z64s(mesh->Core->FacetCount);
    if (vertices == 0 || facets == 0) {
        if (mesh == source) return 1;
        TRY(startLike(mesh, source, newVertices, newFacets));
        vertices = facets = 0;
    } else {
        TRY(RvoGeomBcd_Sleep(mesh, RvoBcdSleep_VertexMap | RvoBcdSleep_VertexNet | RvoBcdSleep_FacetMap |
                                       RvoBcdSleep_DisplayMap));
        TRY(growVertices(mesh, newVertices));
        TRY(lengthen(mesh->FacetDev, mesh->Params.facetCount + newFacets));
        TRY(growFacets(mesh, newFacets));
    }

    mesh->Params.field = {};
    appendItems<zPoint3d32f>(source->Core->Vertex, newVertices, mesh->Core->Vertex, vertices);
    appendItems<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(source), newFacets, mesh->FacetDev, facets);
    const Items<RvoBcdFacet> from = itemsOf<RvoBcdFacet>(source->Core->Facet);
    const Items<RvoBcdFacet> to = itemsOf<RvoBcdFacet>(mesh->Core->Facet);
    const z32s shift = z32s(vertices);
    TRY(runInBands(mesh->JobQueue, mesh->JobQueueCount, 0, newFacets, [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin; i < end; ++i) {
            const RvoBcdFacet f = from[i];
            to[facets + i] = isValid(f, z32s(newVertices))
                                 ? RvoBcdFacet{f.a + shift, f.b + shift, f.c + shift}
                                 : RvoBcdFacet{};
        }
        return 1;
    }));
    appendItems<RvoBcdViewPoint>(source->ViewPoint, newVertices, mesh->ViewPoint, vertices);
    if (RvoGeomBcd_HasTextureUV(mesh) && !mesh->TextureFacet) { // else they aren't those of the vertices
        appendItems<zPoint32f>(source->TextureUV, newVertices, mesh->TextureUV, vertices);
        mesh->TextureUVCount = z32s(vertices + newVertices);
    }
    if (RvoGeomBcd_HasVertexTexture(mesh))
        appendItems<zRgb>(source->Core->VertexTexture, newVertices, mesh->Core->VertexTexture, vertices);

    TRY(RvoGeomBcd_SetVertexCount(mesh, z32s(vertices + newVertices)));
    TRY(RvoGeomBcd_SetFacetCount(mesh, z32s(facets + newFacets)));
    return RvoGeomBcd_UpdateNormal(mesh);
}

zResult RvoGeomBcd_PrepareCalculation(RvoGeomBcd* mesh) {
    CHECK(mesh);
    TRY(RvoGeomBcd_InitFacetMap(mesh));
    TRY(RvoGeomBcd_InitVertexMap(mesh));
    if (mesh->VertexMap) TRY(zArray1_Zero(mesh->VertexMap));
    return RvoGeomBcd_UpdateNormal(mesh);
}

zResult RvoGeomBcd_Sleep(RvoGeomBcd* mesh, z32u mask) {
    CHECK(mesh);
    TRY(RvoGeomBcdCore_Sleep(mesh->Core));
    if (mask & RvoBcdSleep_VertexMap) mesh->VertexMap.reset();
    if (mask & RvoBcdSleep_VertexNet) mesh->VertexNet.reset();
    if (mask & RvoBcdSleep_FacetMap) mesh->FacetMap.reset();
    if (mask & RvoBcdSleep_ViewPoint) mesh->ViewPoint.reset();
    if (mask & RvoBcdSleep_DisplayMap) mesh->DisplayMap.reset();
    mesh->VertexNormalState = mesh->FacetNormalState = 0;
    return 1;
}
