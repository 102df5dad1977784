/*
 * Builds, copies and compares meshes, gives access to their fields, and keeps their extent, grid
 * and colour range up to date. The surface itself lies in Core, while Params holds the settings
 * and the room for the arrays, so counts in use and counts of room are different numbers. Vertices
 * are measured into VertexRange, and the grid in Params is then derived from that range; the
 * functions that fit a grid trust the stored range, so it has to be measured first. The colour
 * range is kept in JobRecords[0] as whole steps of the z scale and becomes a length again only
 * when it is read.
 */
#include "MeshData/RvoGeomBcd.x.h"

#include "Platform/Accessors.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/BandSums.h"
#include "Utilities/Geometry/PointLanes.h"

#include <atomic>
#include <cmath>

DEFINE_CLASS(RvoGeomBcd)

RvoGeomBcd::~RvoGeomBcd() { RvoGeomBcd_ClearMarking(this); }

// ---- the object

namespace {

// The transform and the field of the given settings are dropped, so a new mesh starts unmoved
// whatever mesh the settings came from.
zResult initialise(RvoGeomBcd& mesh, const RvoGeomBcdSettings& settings) {
    mesh.Params = settings;
    mesh.Params.transform = unitTransform;
    mesh.Params.field = {};

    const zPoint3d32f scale = settings.scale;
    const z32f halfX = z32f(settings.fieldSize.x / 2) * scale.x;
    const z32f halfY = z32f(settings.fieldSize.y / 2) * scale.y;
    // Until real vertices are measured, the range is the field centred on zero. Its z range takes
    // the smaller half: a field with halves of 500 and 300 gets -300 to 300 in z.
    mesh.VertexRange = {-halfX, halfX, -halfY, halfY, std::max(-halfX, -halfY), std::min(halfX, halfY)};
    mesh.ViewScale = {scale.x, scale.x, scale.x / 1000.0};

    TRY(RvoGeomBcdCore_Construct(mesh.Core.out(), nullptr));
    // The content flags in DataInitMode count only within their group: without room for facets, a
    // flag for facet normals or texture facets has no effect, and the same goes for the vertex
    // flags.
    if (settings.facetCount >= 1) {
        TRY(RvoGeomBcd_InitFacetArrays(&mesh));
        if (settings.DataInitMode & RvoBcdContent_FacetNormals) TRY(RvoGeomBcd_InitFacetNormal(&mesh));
        if (settings.DataInitMode & RvoBcdContent_TextureFacets) TRY(RvoGeomBcd_InitTextureFacet(&mesh));
    }
    if (settings.vertexCount >= 1) {
        TRY(RvoGeomBcd_InitVertexArray(&mesh));
        if (settings.DataInitMode & RvoBcdContent_VertexNormals) TRY(RvoGeomBcd_InitVertexNormal(&mesh));
        if (settings.DataInitMode & RvoBcdContent_TextureUV) TRY(RvoGeomBcd_InitTextureUV(&mesh));
        if (settings.DataInitMode & RvoBcdContent_VertexColours)
            TRY(RvoGeomBcd_InitVertexTexture(&mesh, settings.TextureMode));
    }
    TRY(makeList<RvoGeomBcdMarking>(mesh.Marking));
    return RvoGeomBcd_SetElementMapIO(&mesh, nullptr);
}

// The array of the copy gets room for `capacity` items, of which the first `count` come from the source.
template <class T> zResult copyItems(const zArray1* from, Owned<zArray1>& array, z64s capacity, z64u count) {
    // The old array goes first, so a source without this array leaves the copy without one too.
    array.reset();
    if (!from) return 1;
    const Items<T> source = inUse<T>(from, count);
    // The room is never less than what gets copied: with a capacity of 0 and 500 items in use, the
    // array still holds 500.
    TRY(makeArray<T>(array, std::max(capacity, source.count)));
    std::copy(source.begin(), source.end(), itemsOf<T>(array).data);
    return 1;
}

}

zResult RvoGeomBcd_Construct(RvoGeomBcd** mesh, const RvoGeomBcdSettings& settings, zAlloc* allocator) {
    return construct(mesh, allocator, [&](RvoGeomBcd& made) { return initialise(made, settings); });
}

zResult RvoGeomBcd_Clone(RvoGeomBcd* source, RvoGeomBcd** mesh) {
    CHECK(source);
    return construct(mesh, nullptr, [&](RvoGeomBcd& made) -> zResult {
        // The empty settings only bring the object into a valid state; Assign then replaces them
        // with those of the source.
        TRY(initialise(made, {}));
        return RvoGeomBcd_Assign(&made, source);
    });
}

zResult RvoGeomBcd_Assign(RvoGeomBcd* mesh, RvoGeomBcd* source) {
    CHECK(mesh, source);
    // Assigning a mesh to itself would reset the very arrays it is about to read.
    if (mesh == source) return 1;
    mesh->Params = source->Params;
    // The place for jobs restarts from where the source lies now, not from the source's own
    // JobPlace.
    mesh->JobPlace = source->Params.transform;
    mesh->LaidByJob = source->LaidByJob;
    // Copies just the view state, the base part of the mesh; the members outside of it are handled
    // one by one.
    static_cast<RvoBcdViewState&>(*mesh) = *source;
    mesh->VertexRange = source->VertexRange;
    mesh->MaxSmooth = source->MaxSmooth;
    mesh->Step = source->Step;
    mesh->StepX = source->StepX;
    mesh->StepY = source->StepY;
    mesh->TextureUVCount = source->TextureUVCount;
    mesh->IsPlaced = source->IsPlaced;

    // What a deviation map left: the colours come from it, and files hold it only when it is current.
    mesh->VertexCurvatureState = source->VertexCurvatureState;
    RvoGeomBcdJobRecord& record = mesh->JobRecords[0];
    const RvoGeomBcdJobRecord& from = source->JobRecords[0];
    record.deviationMinimum = from.deviationMinimum;
    record.deviationMaximum = from.deviationMaximum;
    record.rangeMinimum = from.rangeMinimum;
    record.rangeMaximum = from.rangeMaximum;

    // These would describe the old surface.
    mesh->VertexNormalState = mesh->FacetNormalState = 0;
    mesh->VertexNet.reset();

    TRY(RvoGeomBcdCore_Clone(source->Core, mesh->Core.out()));
    const z64u facets = source->Core->FacetCount;
    // Room comes from Params and the count in use from Core, so the copy can grow as far as the
    // source could.
    const z64s room = source->Params.facetCount;
    TRY(copyItems<RvoBcdFacetDev>(source->FacetDev, mesh->FacetDev, room, facets));
    TRY(copyItems<RvoBcdFacet>(source->TextureFacet, mesh->TextureFacet, room, facets));
    // Texture coordinates have a count of their own, which needn't equal the number of vertices,
    // though their room follows the vertices.
    const z64u coordinates = source->Params.TextureUVCount;
    TRY(copyItems<zPoint32f>(source->TextureUV, mesh->TextureUV, source->Params.vertexCount, coordinates));

    // Has to come before the early return, or a mesh that had an image would keep it after taking
    // over a source without one.
    mesh->TextureImage.reset();
    if (!source->TextureImage) return 1;
    const zImage* image = source->TextureImage;
    // The image is made with the type and size of the source first, and the pixels follow in a
    // second step.
    TRY(zImage_Construct(mesh->TextureImage.out(), zImage_PixelType(image), zImage_Width(image),
                         zImage_Height(image), nullptr));
    return xzImage_Assign(mesh->TextureImage, image);
}

// Compares counts, scales and image sizes but no coordinates, so two different surfaces with the
// same layout count as equal.
zBool RvoGeomBcd_Compare(RvoGeomBcd* mesh, RvoGeomBcd* other) {
    CHECK(mesh, other);
    // For scales around 0.1 neighbouring z32f values lie about 7e-9 apart, so there the tolerance
    // amounts to exact equality; it gives way only for much smaller scales.
    const auto agree = [](z32f a, z32f b) { return std::abs(z64f(a) - b) < 1e-9; };
    const RvoGeomBcdSettings &a = mesh->Params, &b = other->Params;
    return mesh->Core->FacetCount == other->Core->FacetCount &&
           mesh->Core->VertexCount == other->Core->VertexCount && agree(a.scale.x, b.scale.x) &&
           agree(a.scale.y, b.scale.y) && agree(a.scale.z, b.scale.z) && a.ImageSizeX == b.ImageSizeX &&
           a.ImageSizeY == b.ImageSizeY;
}

// Small meshes don't gain from the queue.
zResult RvoGeomBcd_SetJobQueue(RvoGeomBcd* mesh, RvoJobQueue* queue) {
    CHECK(mesh);
    mesh->JobQueue = queue;
    // At least one job remains even if the queue reports no threads, and never more than bcdJobs.
    mesh->JobQueueCount = z32s(std::clamp<z64s>(RvoJobQueue_ThreadCount(queue), 1, bcdJobs));
    const bool parallel = mesh->JobQueueCount > 1, sorted = mesh->Params.sortMode == 1;
    const z64u facets = mesh->Core->FacetCount, vertices = mesh->Core->VertexCount;
    // The sorted path needs both counts to be large, the general one just one of them or a sorted
    // mesh. With 4 threads, an unsorted mesh of 300000 facets and 100000 vertices gets
    // ParallelGeneral but not ParallelSorted. Both flags reflect the counts at this call, so a
    // mesh that is filled later needs the queue set again.
    mesh->ParallelSorted = parallel && sorted && facets > 500000 && vertices > 250000;
    mesh->ParallelGeneral = parallel && (sorted || facets > 250000 || vertices > 125000);
    return 1;
}

DEFINE_GETTER(RvoGeomBcd, Range, RvoGeomBcdJobRecord*, JobRecords);

// ---- fields

#define FIELD(kind, in, ...) DEFINE_##kind(RvoGeomBcd, in, , __VA_ARGS__)
#include "MeshData/RvoGeomBcd.fields.h"

// These two counts are the room taken from Params; VertexCount and FacetCount below read what is
// in use from Core.
DEFINE_GET_AS(RvoGeomBcd, Params, z32s, AllocVertexCount, vertexCount)
DEFINE_GET_AS(RvoGeomBcd, Params, z32s, AllocFacetCount, facetCount)
DEFINE_GET_AS(RvoGeomBcd, Params, RvoTransform3D, CurrentTransformation, transform)
DEFINE_GET_AS(RvoGeomBcd, Params, z8u, IsSorted, sortMode)
DEFINE_GET_AS(RvoGeomBcd, JobRecords[0], z64f, AverageArea, area)

#define COUNT(Name)                                                                                          \
    z32s RvoGeomBcd_##Name(RvoGeomBcd* mesh) {                                                               \
        CHECK(mesh);                                                                                         \
        return z32s(mesh->Core->Name);                                                                       \
    }                                                                                                        \
    zResult RvoGeomBcd_Set##Name(RvoGeomBcd* mesh, z32s count) {                                             \
        CHECK(mesh);                                                                                         \
        return RvoGeomBcdCore_Set##Name(mesh->Core, count);                                                  \
    }
COUNT(VertexCount)
COUNT(FacetCount)

zBool RvoGeomBcd_HasData(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return RvoGeomBcdCore_HasData(mesh->Core);
}

// Hands out the live settings, so a change through the pointer takes effect at once and passes
// none of the setters.
RvoGeomBcdSettings* RvoGeomBcd_Params(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return &mesh->Params;
}

// Replaces all settings including transform and field, which initialise would reset. The arrays
// keep their size, so the new counts have to match the room that is really there.
zResult RvoGeomBcd_SetParameter(RvoGeomBcd* mesh, const RvoGeomBcdSettings& settings) {
    CHECK(mesh);
    mesh->Params = settings;
    return 1;
}

DEFINE_SETTER(RvoGeomBcd, SortMode, z8u, Params.sortMode);

zResult RvoGeomBcd_SetVertexNormalStatus(RvoGeomBcd* mesh, z32s state) {
    return RvoGeomBcd_SetVertexNormalState(mesh, state);
}

zResult RvoGeomBcd_SetSegmentCount(RvoGeomBcd* mesh, z32s count) {
    CHECK(mesh);
    // Zero and negative counts become 1.
    mesh->SegmentCount = std::max(count, 1);
    return 1;
}

zResult RvoGeomBcd_SetStep(RvoGeomBcd* mesh, z32s step) {
    CHECK(mesh);
    mesh->Step = std::max(step, 1);
    return 1;
}

zResult RvoGeomBcd_SetStepXY(RvoGeomBcd* mesh, z32s stepX, z32s stepY) {
    CHECK(mesh);
    mesh->StepX = stepX;
    mesh->StepY = stepY;
    return 1;
}

// A setter leaves the old map to whoever has fetched it.
#define MAP(Name)                                                                                            \
    zArray2* RvoGeomBcd_##Name(RvoGeomBcd* mesh) {                                                           \
        CHECK(mesh);                                                                                         \
        return mesh->Name;                                                                                   \
    }                                                                                                        \
    zResult RvoGeomBcd_Set##Name(RvoGeomBcd* mesh, zArray2* map) {                                           \
        CHECK(mesh);                                                                                         \
        mesh->Name.release();                                                                                \
        mesh->Name.reset(map);                                                                               \
        return 1;                                                                                            \
    }
// The setter calls release before reset, so passing the map that is already held doesn't destroy
// it.
MAP(HeightMap)
MAP(HeightMap1)
MAP(HeightMap2)
MAP(MaskMap)
MAP(MaskMap1)
MAP(MaskMap2)

void clearWildFacets(RvoGeomBcd* mesh) {
    // The cast to unsigned lets one comparison catch both ends: an index of -1 becomes 4294967295
    // and fails like one that is too large. Bad facets are emptied in place and not removed,
    // because records and texture facets are matched to them by index.
    const z64u vertices = mesh->Core->VertexCount;
    for (RvoBcdFacet& f : inUse<RvoBcdFacet>(mesh->Core->Facet, mesh->Core->FacetCount))
        if (z32u(f.a) >= vertices || z32u(f.b) >= vertices || z32u(f.c) >= vertices) f = {};
}

// One time for the whole process, shared by all meshes. Being atomic, it can be set and read from
// different threads without a lock.
static std::atomic<z64s> templateReadTime = 0;

zResult RvoGeomBcd_SetBcdTemplateReadTimeStamp(z64s time) {
    templateReadTime = time;
    return 1;
}
z64s RvoGeomBcd_BcdTemplateReadTimeStamp() { return templateReadTime; }

// ---- extent and scale

namespace {

// The order of the arguments matters for NaN: std::min and std::max return their first argument
// when a comparison fails, so a NaN in the second range is ignored, while one already in the first
// would stay.
void widen(RvoBcdRange& range, const RvoBcdRange& by) {
    range.minimumX = std::min(range.minimumX, by.minimumX);
    range.maximumX = std::max(range.maximumX, by.maximumX);
    range.minimumY = std::min(range.minimumY, by.minimumY);
    range.maximumY = std::max(range.maximumY, by.maximumY);
    range.minimumZ = std::min(range.minimumZ, by.minimumZ);
    range.maximumZ = std::max(range.maximumZ, by.maximumZ);
}

// Cells of a grid along a length, in whole groups of four.
z32s cellsFor(z32f length, z32f scale) { return (toInt32(length / scale) + 3) / 4 * 4; }

// Derives the field from VertexRange, which must be current. The cell counts are rounded up to a
// multiple of four: a length of 10 at scale 1 gives (10 + 3) / 4 * 4 = 12 cells, and 12 stays 12.
// The z scale isn't touched.
void setGrid(RvoGeomBcd* mesh, z32f scale) {
    RvoGeomBcdSettings& settings = mesh->Params;
    const RvoBcdRange& range = mesh->VertexRange;
    settings.LateralScale = settings.scale.x = settings.scale.y = scale;
    settings.fieldSize = {cellsFor(range.maximumX - range.minimumX, scale),
                          cellsFor(range.maximumY - range.minimumY, scale)};
}

// The bands may run at the same time, so the change may touch only the vertex it is given. Range
// and normals are left to the caller, who has to renew them afterwards.
zResult eachVertex(RvoGeomBcd* mesh, auto&& change) {
    const Items<zPoint3d32f> vertices = inUse<zPoint3d32f>(mesh->Core->Vertex, mesh->Core->VertexCount);
    return runInBands(mesh->JobQueue, mesh->JobQueueCount, 0, vertices.count,
                      [&](z64s begin, z64s end) -> zResult {
                          for (z64s i = begin; i < end; ++i) change(vertices[i]);
                          return 1;
                      });
}

}

// Needs at least one point, because the first one is read before the count is looked at.
RvoBcdRange rangeOf(const zPoint3d32f* points, z64s count) {
    RvoBcdRange range = {points->x, points->x, points->y, points->y, points->z, points->z};
    for (z64s i = 1; i < count; ++i) {
        const zPoint3d32f p = points[i];
        widen(range, {p.x, p.x, p.y, p.y, p.z, p.z});
    }
    return range;
}

namespace {

// Starts inside out, from plus to minus infinity, so the first point sets both ends and a band
// without valid facets changes nothing when it is added to the others.
struct Extent {
    static constexpr z32f far = std::numeric_limits<z32f>::infinity();
    RvoBcdRange range = {far, -far, far, -far, far, -far};

    void operator+=(const Extent& other) { widen(range, other.range); }
    // Written as a negated comparison so that the untouched state, where the minimum lies above
    // the maximum, counts as empty.
    bool isEmpty() const { return !(range.minimumX <= range.maximumX); }
};

}

// Measures the corners of valid facets, so stray vertices that no facet uses don't widen the
// range. Without a valid facet all vertices count instead, and without vertices the range keeps
// its old value.
zResult findRange(RvoJobQueue* queue, Items<zPoint3d32f> vertices, Items<RvoBcdFacet> facets,
                  RvoBcdRange& range) {
    Extent extent;
    TRY(sumInBands(queue, facets.count, extent, [=](z64s begin, z64s end, Extent& band) {
        constexpr z32f far = Extent::far;
        // The fourth lane only fills up the vector and is never read back.
        PointLanes low = {far, far, far, far}, high = -low;
        for (z64s i = begin; i < end; ++i) {
            const RvoBcdFacet f = facets[i];
            if (!isValid(f, z32s(vertices.count))) continue;
            for (const z32s corner : {f.a, f.b, f.c}) {
                const PointLanes p = lanesOf(vertices[corner]);
                // Both choices keep the old value when the comparison fails, so a NaN coordinate
                // is passed over.
                low = p < low ? p : low;
                high = p > high ? p : high;
            }
        }
        band.range = {low[0], high[0], low[1], high[1], low[2], high[2]};
    }));
    if (!extent.isEmpty())
        range = extent.range;
    else if (vertices.count > 0)
        range = rangeOf(vertices.data, vertices.count);
    return 1;
}

zResult measureRange(RvoGeomBcd* mesh) {
    return findRange(mesh->JobQueue, inUse<zPoint3d32f>(mesh->Core->Vertex, mesh->Core->VertexCount),
                     inUse<RvoBcdFacet>(mesh->Core->Facet, mesh->Core->FacetCount), mesh->VertexRange);
}

// Gives the longer side about 2000 cells: an extent of 2000 by 500 gets a scale of 1 and a field
// of 2000 by 500 cells. Returns false and leaves the grid alone when the range has no width in x
// and y, since the scale would be 0 and cellsFor divides by it.
bool fitGrid(RvoGeomBcd* mesh) {
    const RvoBcdRange& range = mesh->VertexRange;
    const z64f x = range.maximumX - range.minimumX, y = range.maximumY - range.minimumY;
    const z32f scale = z32f(std::max(x, y) / 2000);
    if (!(scale > 0)) return false;
    setGrid(mesh, scale);
    return true;
}

zPoint3d64f RvoGeomBcd_Scale(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return toDouble(mesh->Params.scale);
}

zResult RvoGeomBcd_SetScale(RvoGeomBcd* mesh, const zPoint3d64f& scale) {
    CHECK(mesh);
    mesh->Params.scale = toFloat(scale);
    mesh->Params.DigResolution = mesh->Params.scale.z;
    mesh->Params.LateralScale = mesh->Params.scale.x;
    return 1;
}

// Takes no range but measures it from the vertices. A mesh without data keeps the range it had.
zResult RvoGeomBcd_SetRange(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return hasData(*mesh->Core) ? measureRange(mesh) : 1;
}

// The origin is the lowest corner of the stored range, not its centre. Nothing is measured here,
// so after a change of vertices RvoGeomBcd_SetRange has to come first.
zResult RvoGeomBcd_GetRange(RvoGeomBcd* mesh, zPoint3d64f* origin, zPoint3d64f* size) {
    CHECK(mesh);
    if (!origin || !size) return zFailure_BadArgument;
    const RvoBcdRange& range = mesh->VertexRange;
    *origin = {range.minimumX, range.minimumY, range.minimumZ};
    *size = {range.maximumX - range.minimumX, range.maximumY - range.minimumY,
             range.maximumZ - range.minimumZ};
    return 1;
}

zResult RvoGeomBcd_SetRealSolution(RvoGeomBcd* mesh) {
    CHECK(mesh);
    zPoint3d64f origin, size;
    TRY(RvoGeomBcd_GetRange(mesh, &origin, &size));
    // The grid step follows from the space diagonal and z gets steps a hundred times finer: a
    // diagonal of 204.8 gives 0.1 in x and y and 0.001 in z.
    const z64f step = lengthOf(size) / 2048;
    // The step is tested as z32f because a tiny z64f above 0 can still round to 0 in the settings,
    // where it would become a divisor.
    if (mesh->Params.vertexCount <= 0 || mesh->Params.facetCount <= 0 || !(z32f(step) > 0)) return 1;
    setGrid(mesh, z32f(step));
    mesh->Params.DigResolution = mesh->Params.scale.z = z32f(step / 100);
    return 1;
}

zResult RvoGeomBcd_Scaling(RvoGeomBcd* mesh, z32f factor) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    mesh->Params.field = {};
    TRY(eachVertex(mesh, [=](zPoint3d32f& p) { p = {p.x * factor, p.y * factor, p.z * factor}; }));
    // The range has to be measured again before fitGrid, which reads only the stored one.
    TRY(RvoGeomBcd_SetRange(mesh));
    // The result can be ignored: a mesh without width just keeps its former grid.
    fitGrid(mesh);
    return 1;
}

zResult RvoGeomBcd_NewScaling(RvoGeomBcd* mesh, z32s command, z64f factor) {
    CHECK(mesh);
    // Stops before any vertex is changed, as coordinates multiplied by NaN or infinity couldn't be
    // brought back.
    if (!std::isfinite(factor)) return zFailure_BadArgument;
    if (!hasData(*mesh->Core)) return 1;
    mesh->Params.field = {};
    // A command that names none of the axes leaves all three factors at 1, so the vertices keep
    // their values and only the normals are dealt with.
    const bool all = command == RvoBcdScaling_All;
    const z64f x = all || command == RvoBcdScaling_X ? factor : 1;
    const z64f y = all || command == RvoBcdScaling_Y ? factor : 1;
    const z64f z = all || command == RvoBcdScaling_Z ? factor : 1;
    TRY(eachVertex(mesh, [=](zPoint3d32f& p) { p = {z32f(p.x * x), z32f(p.y * y), z32f(p.z * z)}; }));
    // The product is negative when an odd number of axes is mirrored: -2 on X alone gives -2, and
    // on all three -8. Swapping two corners turns the winding back, and the texture facets swap
    // too so that their corners still match those of the facets.
    if (x * y * z < 0) // the mirror image would be inside out
        for (const Items<RvoBcdFacet>& facets :
             {facetsOf(mesh), itemsOf<RvoBcdFacet>(mesh->TextureFacet.get())})
            for (RvoBcdFacet& facet : facets) std::swap(facet.b, facet.c);
    // The facet normals belong to the old shape, so they are marked as out of date before the
    // vertex normals are checked.
    mesh->FacetNormalState = 0;
    return RvoGeomBcd_CheckVertexNormal(mesh);
}

// ---- the colours of deviations: whole z steps, with one to spare on each side

namespace {

// Takes the limits in z steps, not as lengths. Limits of 2.4 and 7.6 are rounded to 2 and 8 and
// stored as 1 and 9. The clamp keeps huge quotients, as from a very small step, within z32s.
void setColourRange(RvoGeomBcd* mesh, z64f lowSteps, z64f highSteps) {
    mesh->JobRecords[0].rangeMinimum = clampToInt32(std::round(lowSteps) - 1);
    mesh->JobRecords[0].rangeMaximum = clampToInt32(std::round(highSteps) + 1);
}

}

z64f RvoGeomBcd_DeviationRangeMin(RvoGeomBcd* mesh) {
    CHECK(mesh);
    // The steps are turned into a length with the current z scale, so a later change of scale
    // moves the returned limit although the record stays the same.
    return z32f(mesh->JobRecords[0].rangeMinimum) * mesh->Params.scale.z;
}

z64f RvoGeomBcd_DeviationRangeMax(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return z32f(mesh->JobRecords[0].rangeMaximum) * mesh->Params.scale.z;
}

// With a step of 0.5, limits of 1 and 3 become steps 2 and 6, are stored as 1 and 7 and read back
// as 0.5 and 3.5.
zResult RvoGeomBcd_SetDeviationRange(RvoGeomBcd* mesh, z64f minimum, z64f maximum, zBool keep) {
    CHECK(mesh);
    // These unrounded limits are what RvoGeomBcd_SetDeviationAutoRange returns to; without keep,
    // the new range lasts only until that is called.
    if (keep) {
        mesh->JobRecords[0].deviationMinimum = z32f(minimum);
        mesh->JobRecords[0].deviationMaximum = z32f(maximum);
    }
    const z64f step = mesh->Params.scale.z;
    // Without a positive z step there is nothing to divide by, so the colour range stays, yet the
    // automatic range is switched off all the same.
    if (step > 0) setColourRange(mesh, minimum / step, maximum / step);
    mesh->DeviationAutoRange = 0;
    return 1;
}

zResult RvoGeomBcd_SetDeviationAutoRange(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const z32f step = mesh->Params.scale.z;
    const RvoGeomBcdJobRecord& record = mesh->JobRecords[0];
    // Goes back to the recorded deviations and measures nothing itself, so they must already be in
    // the record from a deviation map, a copy or a call with keep.
    if (step > 0) setColourRange(mesh, record.deviationMinimum / step, record.deviationMaximum / step);
    mesh->DeviationAutoRange = 1;
    return 1;
}
