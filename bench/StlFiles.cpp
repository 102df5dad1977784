// Reads a binary STL file of a million facets and merges its vertices, at the speed of a plain read of the
// file.

#include "WaveMesh.h"

#include "ElementTree/SxlLib.h"
#include "MeshData/Files/RvoGeomStl.h"
#include "Platform/Class.h"
#include "Platform/zFile.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <vector>

namespace {

constexpr z32s columns = 1000, rows = 501; // points: two facets for each cell between them

class StlFile {
public:
    StlFile() {
        SxlLib_Construct(&assembly_);
        const Owned<RvoGeomBcd> mesh = waveMesh(columns, rows);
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
