// Matching and comparing a mesh of 200,000 points with a template of as many.
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "MeshData/Matching/RvoMeshDifference.h"
#include "MeshData/Matching/RvoMeshMatching.h"
#include "Platform/Class.h"

#include <benchmark/benchmark.h>
#include <cmath>

namespace {

// A wavy sheet of 450 x 450 points, moved a little.
Owned<RvoGeomBcd> sheet(z64f moved, RvoJobQueue* queue) {
    // 450 x 450 makes 202,500 points. Each of the 449 x 449 cells between them is cut into two
    // facets, 403,202 in all.
    constexpr z32s side = 450;
    RvoGeomBcdSettings settings;
    settings.vertexCount = side * side;
    settings.facetCount = 2 * (side - 1) * (side - 1);
    settings.DataInitMode = RvoBcdContent_FacetNormals;
    Owned<RvoGeomBcd> mesh;
    RvoGeomBcd_Construct(mesh.out(), settings, nullptr);
    zPoint3d32f* vertex = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh)).data;
    RvoBcdFacet* facet = itemsOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh)).data;
    for (z32s y = 0; y < side; ++y)
        for (z32s x = 0; x < side; ++x) {
            // A moved sheet is also sampled half a grid step further along, so that its points do
            // not fall on those of the reference. With moved = 1 the surface shifts by 1 along x
            // and -1 along y, and rises by 1 plus a hundredth of u, which tilts it; with 0 all
            // these terms vanish.
            const z64f u = 0.2 * x + 0.1 * (moved > 0), v = 0.2 * y;
            *vertex++ = {z32f(u + moved), z32f(v - moved),
                         z32f(5 * std::sin(u / 9) * std::cos(v / 13) + moved + 0.01 * u * moved)};
            // The last column and row start no cell: their facets would join points that are not
            // neighbours or do not exist, and overrun the facet array.
            if (x + 1 == side || y + 1 == side) continue;
            // Both facets share the diagonal from a to a + side + 1 and run the same way round, so
            // that their normals agree. The first cell gives 0, 1, 451 and 0, 451, 450.
            const z32s a = y * side + x;
            *facet++ = {a, a + 1, a + side + 1};
            *facet++ = {a, a + side + 1, a + side};
        }
    RvoGeomBcd_SetVertexCount(mesh, settings.vertexCount);
    RvoGeomBcd_SetFacetCount(mesh, settings.facetCount);
    RvoGeomBcd_SetScale(mesh, {0.001, 0.001, 0.001});
    RvoGeomBcd_SetElementMapIO(mesh, nullptr);
    RvoGeomBcd_SetJobQueue(mesh, queue);
    // Comes after the points, facets and counts are in place, since the normals follow from them.
    RvoGeomBcd_UpdateNormal(mesh);
    return mesh;
}

template <class Run> void compare(benchmark::State& state, z32s command, z64f moved, Run&& run) {
    zAssembly* library = nullptr;
    SxlLib_Construct(&library);
    {
        // The inner block makes sure that the queue and the meshes are released before the library
        // is destroyed below.
        Owned<RvoJobQueue> queue;
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        const Owned<RvoGeomBcd> reference = sheet(0, queue);
        for (auto _ : state) {
            // Each pass gets a fresh mesh and item, so that none starts from the result of the
            // last. Building them is kept out of the time.
            state.PauseTiming();
            const Owned<RvoGeomBcd> mesh = sheet(moved, queue);
            RvoElementItem* item = nullptr;
            RvoGeomBcd_CreateTransformElement(mesh, &item, nullptr, command);
            RvoElementItem_SetSensitivity2(item, 1); // every vertex
            state.ResumeTiming();
            run(mesh, reference, item);
            if (!RvoElementItem_IsMeasured(item)) state.SkipWithError("not measured");
        }
    }
    xzObject_DestroyImpl(library);
}

void fineMatching(benchmark::State& state) {
    // Moved by 1, which is five grid steps of 0.2; the deviation map below uses a quarter of a
    // step.
    compare(state, RvoCommand_FineMatching, 1, RvoGeomMesh_RunFineMatching);
}
void deviationMap(benchmark::State& state) {
    compare(state, RvoCommand_DeviationMap, 0.05, RvoGeomMesh_RunDifferenceMap);
}

}

BENCHMARK(fineMatching)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(deviationMap)->Unit(benchmark::kMillisecond)->UseRealTime();
