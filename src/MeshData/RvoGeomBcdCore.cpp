/*
 * Keeps a mesh's six arrays, its counts, and its offset, range and transform, and hands the arrays
 * out on demand. Readers and the Init functions pass through fit, which brings an array to the
 * allocated count of its kind; setters pass through take, which may change that count instead. The
 * vertex arrays share one allocated count and the facet arrays another, so a count changed through
 * one array reaches its siblings at their next access. The counts in use are plain numbers here,
 * which callers must keep in step with the contents.
 */
#include "MeshData/RvoGeomBcdCore.x.h"

#include "Platform/Accessors.h"
#include "Platform/Class.h"

DEFINE_CLASS(RvoGeomBcdCore)

namespace {

// Brings an array to its allocated length. The caller hears whether the items are still what they were.
template <class T> zResult fit(Owned<zArray1>& array, z64u allocated, zBool* unchanged) {
    *unchanged = 1;
    // An allocated count of 0 makes nothing, and an array that is already there is left alone.
    if (allocated == 0) return 1;
    const z64u count = z64u(zArray_Count(array));
    // Lengthening counts as a change just as making the array does; only an exact fit, or a count
    // of 0, reports unchanged items.
    if (array && count == allocated) return 1;
    if (array)
        TRY(zArray1_Append(array, allocated - count));
    else
        TRY(makeArray<T>(array, z64s(allocated)));
    *unchanged = 0;
    return 1;
}

zResult replace(const Owned<zArray1>& from, Owned<zArray1>& array) {
    if (!from) {
        array.reset();
        return 1;
    }
    // The copy starts without items but with the source's item type, and the assignment then fills
    // it.
    TRY(zArray1_Construct(array.out(), zArray_ItemType(from), 0, nullptr));
    return zArray1_Assign(array, from);
}

// With 100 allocated, a given array of 80 items lowers the count to 80 (ofArray), is lengthened to
// 100 (kept), or is refused (notShorter). One of 120 items raises the count to 120, except under
// kept, which leaves both the count and the array as they are.
enum class Length { ofArray, kept, notShorter }; // what a new array does to the allocated count

template <class T> zResult take(Owned<zArray1>& array, zArray1* given, z64u& allocated, Length length) {
    const z64u count = z64u(zArray_Count(given));
    if (!given || (length == Length::notShorter && count < allocated)) return 0;
    // Only the item size is compared, so another type of the same size passes.
    if (zArray_ItemSize(given) != z64s(sizeof(T))) return zFailure_BadArgument;
    // Until here the caller still owns the array, whichever way the function returned; from here
    // on the core does, even if lengthening it fails.
    array.reset(given);
    if (length != Length::kept)
        allocated = count;
    else if (count < allocated)
        return zArray1_Append(given, allocated - count);
    return 1;
}

}

zResult RvoGeomBcdCore_Construct(RvoGeomBcdCore** core, zAlloc* allocator) {
    return construct(core, allocator);
}

// Assign leaves the transform out, so the clone starts with unitTransform whatever the source
// holds.
zResult RvoGeomBcdCore_Clone(RvoGeomBcdCore* source, RvoGeomBcdCore** core) {
    CHECK(source);
    return construct(core, nullptr,
                     [&](RvoGeomBcdCore& made) { return RvoGeomBcdCore_Assign(&made, source); });
}

zResult RvoGeomBcdCore_Assign(RvoGeomBcdCore* core, RvoGeomBcdCore* source) {
    CHECK(core, source);
    // Without this, replace would remake each array before reading from it.
    if (core == source) return 1;
    core->VertexCount = source->VertexCount;
    core->FacetCount = source->FacetCount;
    core->AllocVertexCount = source->AllocVertexCount;
    core->AllocFacetCount = source->AllocFacetCount;
    core->Offset = source->Offset;
    core->Range = source->Range;
    for (const auto array :
         {&RvoGeomBcdCore::Vertex, &RvoGeomBcdCore::VertexTexture, &RvoGeomBcdCore::VertexNormal,
          &RvoGeomBcdCore::VertexCurvature, &RvoGeomBcdCore::Facet, &RvoGeomBcdCore::FacetNormal})
        TRY(replace(source->*array, core->*array));
    return 1;
}

// The reader fits the array as well, so a new allocated count takes effect at the next read, and a
// failure to make the array shows as null.
#define ARRAY(Name, Item, allocated, length)                                                                 \
    zResult RvoGeomBcdCore_Init##Name(RvoGeomBcdCore* core, zBool* unchanged) {                              \
        CHECK(core);                                                                                         \
        return unchanged ? fit<Item>(core->Name, core->allocated, unchanged) : zFailure_BadArgument;         \
    }                                                                                                        \
    zResult RvoGeomBcdCore_Set##Name(RvoGeomBcdCore* core, zArray1* array) {                                 \
        CHECK(core);                                                                                         \
        return take<Item>(core->Name, array, core->allocated, Length::length);                               \
    }                                                                                                        \
    zArray1* RvoGeomBcdCore_##Name(RvoGeomBcdCore* core) {                                                   \
        CHECK(core);                                                                                         \
        zBool unchanged;                                                                                     \
        return fit<Item>(core->Name, core->allocated, &unchanged) == 1 ? core->Name.get() : nullptr;         \
    }                                                                                                        \
    zResult RvoGeomBcdCore_Delete##Name(RvoGeomBcdCore* core) {                                              \
        CHECK(core);                                                                                         \
        core->Name.reset();                                                                                  \
        return 1;                                                                                            \
    }
// Facets, vertices and curvatures dictate the allocated count of their kind, while normals adapt
// to it. If 100 vertices are allocated and a Vertex array of 120 is set, the count becomes 120,
// and the next read of VertexNormal lengthens the normals to 120.
ARRAY(Facet, RvoBcdFacet, AllocFacetCount, ofArray)
ARRAY(FacetNormal, zPoint3d32f, AllocFacetCount, kept)
ARRAY(Vertex, zPoint3d32f, AllocVertexCount, ofArray)
ARRAY(VertexNormal, zPoint3d32f, AllocVertexCount, kept)
ARRAY(VertexTexture, zRgb, AllocVertexCount, notShorter)
ARRAY(VertexCurvature, z32f, AllocVertexCount, ofArray)

#define COUNT(Name)                                                                                          \
    DEFINE_GET(RvoGeomBcdCore, all(), , z64u, Name)                                                          \
    zResult RvoGeomBcdCore_Set##Name(RvoGeomBcdCore* core, z32s count) {                                     \
        CHECK(core);                                                                                         \
        core->Name = z64u(z64s(count));                                                                      \
        return 1;                                                                                            \
    }
COUNT(VertexCount)
COUNT(FacetCount)
COUNT(AllocVertexCount)
COUNT(AllocFacetCount)

DEFINE_VALUE(RvoGeomBcdCore, all(), , zPoint3d64f, Offset)
DEFINE_VALUE(RvoGeomBcdCore, all(), , zPoint3d64f, Range)
DEFINE_GET(RvoGeomBcdCore, all(), , RvoTransform3D, TransformMatrix)
zResult RvoGeomBcdCore_SetTransformMatrix(RvoGeomBcdCore* core, const RvoTransform3D& transform) {
    CHECK(core);
    core->TransformMatrix = transform;
    return 1;
}

zResult RvoGeomBcdCore_CheckHasData(RvoGeomBcdCore* core) {
    CHECK(core);
    return 1; // nothing is stored that could be out of date
}

// Unlike the readers, this makes no array: Vertex and Facet must exist already. Room for exactly
// 10 is not enough, 11 is.
zBool RvoGeomBcdCore_HasData(RvoGeomBcdCore* core) {
    CHECK(core);
    return core->AllocVertexCount > 10 && core->AllocFacetCount > 10 && hasData(*core);
}

// The allocated counts stay, so the next read makes a dropped array again at full length, but its
// contents must be computed anew by the caller.
zResult RvoGeomBcdCore_Sleep(RvoGeomBcdCore* core) {
    CHECK(core);
    core->VertexNormal.reset();
    core->FacetNormal.reset();
    core->VertexCurvature.reset();
    return 1;
}

zResult RvoGeomBcdCore_DeleteAll(RvoGeomBcdCore* core) {
    CHECK(core);
    RvoGeomBcdCore_Sleep(core);
    core->Facet.reset();
    core->Vertex.reset();
    core->VertexTexture.reset();
    // The allocated counts must go to 0 too, or the next read would make the arrays again. Offset,
    // range and transform stay.
    core->VertexCount = core->FacetCount = core->AllocVertexCount = core->AllocFacetCount = 0;
    return 1;
}
