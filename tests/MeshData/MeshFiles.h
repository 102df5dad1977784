// Files of meshes for tests.
#pragma once

#include "MeshData/Meshes.h"
#include "Scratch.h"

// A bumpy surface without any symmetry.
inline z64f dunes(z32s x, z32s y) { return 0.3 * x - 0.1 * y + ((x * 7 + y * 13) % 5) * 0.05; }

inline std::vector<zPoint3d32f> verticesOf(RvoGeomBcd* mesh) {
    const auto all = items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    return {all.data, all.data + RvoGeomBcd_VertexCount(mesh)};
}
inline std::vector<RvoBcdFacet> facetsOf(RvoGeomBcd* mesh) {
    const auto all = items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
    return {all.data, all.data + RvoGeomBcd_FacetCount(mesh)};
}
inline bool isAt(zPoint3d32f p, zPoint3d64f expected, z64f tolerance = 1e-5) {
    return lengthOf(toDouble(p) - expected) <= tolerance;
}

// Loads the file cut off at any length, and with each of its first words set to extreme values. What loads
// has facets of its own vertices only.
template <class Load>
void loadDamaged(const Scratch& scratch, const std::string& name, const std::string& bytes, size_t wordsEnd,
                 Load&& load) {
    const auto check = [&](const std::string& damaged) {
        scratch.write(name, damaged);
        Owned<RvoGeomBcd> mesh;
        const zResult status = load(mesh.out(), scratch.path(name).c_str());
        EXPECT_EQ(status == 1, mesh.get() != nullptr);
        if (!mesh) return;
        const z32s vertices = RvoGeomBcd_VertexCount(mesh);
        for (const RvoBcdFacet f : facetsOf(mesh))
            ASSERT_TRUE((f.a == 0 && f.b == 0 && f.c == 0) || std::max({f.a, f.b, f.c}) < vertices);
    };
    for (size_t length = 0; length < bytes.size(); length += 1 + length / 100) check(bytes.substr(0, length));
    for (size_t at = 0; at + 4 <= std::min(wordsEnd, bytes.size()); at += 4)
        for (const z32s value : {-1, 0, 1, 0x7FFFFFFF, -0x7FFFFFFF - 1, 0x00FFFFFF, 0x7F800000}) {
            std::string damaged = bytes;
            setValue(damaged, at, value);
            check(damaged);
        }
}
