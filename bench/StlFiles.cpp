// Reads a binary STL file of a million facets and merges its vertices, at the speed of a plain read of the
// file.

#include "ElementTree/SxlLib.h"
#include "MeshData/RvoGeomBcd.h"
#include "MeshData/RvoGeomStl.h"
#include "Platform/zFile.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <filesystem>
#include <vector>

namespace {

constexpr z32s columns = 1000, rows = 501; // points: two facets for each cell between them

class StlFile {
public:
    StlFile() {
        SxlLib_Construct(&assembly_);
        RvoGeomBcdSettings settings;
        settings.vertexCount = columns * rows;
        settings.facetCount = 2 * (columns - 1) * (rows - 1);
        Owned<RvoGeomBcd> mesh;
        RvoGeomBcd_Construct(mesh.out(), settings, nullptr);
        const Items<zPoint3d32f> vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
        RvoBcdFacet* facet = itemsOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh)).data;
        for (z32s y = 0; y < rows; ++y)
            for (z32s x = 0; x < columns; ++x) {
                const z32s i = y * columns + x;
                vertices[i] = {x * 0.1f, y * 0.1f, z32f(5 * std::sin(x * 0.01) * std::cos(y * 0.013))};
                if (x + 1 == columns || y + 1 == rows) continue;
                *facet++ = {i, i + 1, i + columns + 1};
                *facet++ = {i, i + columns + 1, i + columns};
            }
        RvoGeomBcd_SetVertexCount(mesh, settings.vertexCount);
        RvoGeomBcd_SetFacetCount(mesh, settings.facetCount);
        RvoGeomBcd_StoreStl(mesh, path(), RvoStlKind_Binary);
    }
    ~StlFile() {
        std::error_code ignored;
        std::filesystem::remove(path_, ignored);
        xzObject_DestroyImpl(assembly_);
    }
    const char* path() const { return path_.c_str(); }

private:
    std::string path_ = (std::filesystem::temp_directory_path() / "sxl-bench.stl").string();
    zAssembly* assembly_ = nullptr;
};

void loadStl(benchmark::State& state) {
    const StlFile file;
    for (auto _ : state) {
        Owned<RvoGeomBcd> mesh;
        if (RvoGeomBcd_LoadStl(mesh.out(), file.path(), 0) != 1 ||
            RvoGeomBcd_VertexCount(mesh) != columns * rows)
            state.SkipWithError("not read");
    }
    state.SetBytesProcessed(state.iterations() * zFile_Size(file.path()));
}
BENCHMARK(loadStl)->Unit(benchmark::kMillisecond);

void plainRead(benchmark::State& state) {
    const StlFile file;
    std::vector<char> bytes(size_t(zFile_Size(file.path())));
    for (auto _ : state)
        if (zFile_LoadTo(file.path(), bytes.data(), bytes.size()) != 1) state.SkipWithError("not read");
    state.SetBytesProcessed(state.iterations() * z64s(bytes.size()));
}
BENCHMARK(plainRead)->Unit(benchmark::kMillisecond);

}
