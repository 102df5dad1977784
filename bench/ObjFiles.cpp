// Reads an OBJ file of half a million facets, beside a plain read of the file.

#include "WaveMesh.h"

#include "ElementTree/SxlLib.h"
#include "MeshData/Files/RvoGeomObjIO.h"
#include "Platform/Class.h"
#include "Platform/zFile.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <vector>

namespace {

// Times loading a mesh from an OBJ file and, for comparison, loading the same bytes without
// parsing them. An ObjFile writes the file into the temporary directory before the timing loop and
// removes it when the benchmark function ends. Both benchmarks report bytes of the file per
// second, so their rates can be set side by side. The grid has 250,500 points and 2 * 499 * 500 =
// 499,000 facets.
constexpr z32s columns = 500, rows = 501; // points: two facets for each cell between them

class ObjFile {
public:
    ObjFile() {
        SxlLib_Construct(&assembly_);
        const Owned<RvoGeomBcd> mesh = waveMesh(columns, rows);
        RvoGeomBcd_StoreObjFile(mesh, path());
    }
    ~ObjFile() {
        // With an error code, remove() reports a failure instead of throwing, which matters in a
        // destructor. A file that does not exist is no error.
        std::error_code ignored;
        for (const char* extension : {".obj", ".mtl"})
            std::filesystem::remove(std::filesystem::path(path_).replace_extension(extension), ignored);
        xzObject_DestroyImpl(assembly_);
    }
    const char* path() const { return path_.c_str(); }

private:
    std::string path_ = (std::filesystem::temp_directory_path() / "sxl-bench.obj").string();
    zAssembly* assembly_ = nullptr;
};

void loadObj(benchmark::State& state) {
    const ObjFile file;
    for (auto _ : state) {
        Owned<RvoGeomBcd> mesh;
        // The number of points is checked too, so that a file read only in part does not pass for
        // a fast one.
        if (RvoGeomBcd_LoadObjFile(mesh.out(), file.path(), -1) != 1 ||
            RvoGeomBcd_VertexCount(mesh) != columns * rows)
            state.SkipWithError("not read");
    }
    state.SetBytesProcessed(state.iterations() * zFile_Size(file.path()));
}
BENCHMARK(loadObj)->Unit(benchmark::kMillisecond);

void plainRead(benchmark::State& state) {
    const ObjFile file;
    // Allocated before the loop, so that only the read is timed.
    std::vector<char> bytes(size_t(zFile_Size(file.path())));
    for (auto _ : state)
        if (zFile_LoadTo(file.path(), bytes.data(), bytes.size()) != 1) state.SkipWithError("not read");
    state.SetBytesProcessed(state.iterations() * z64s(bytes.size()));
}
BENCHMARK(plainRead)->Unit(benchmark::kMillisecond);

}
