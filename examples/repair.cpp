// Closes the holes of a mesh and stores it, as STL for other programs.
#include "Example.h"

// A cap whose top reflects, so that nothing is seen of it.
static double part(double x, double y) {
    const double r = std::hypot(x - 20, y - 15);
    return r < 3 ? NAN : 0.02 * (400 - r * r);
}

// Seen from above, mm2.
static double areaOf(RvoGeomBcd* mesh) {
    const RvoBcdFacet* facets = static_cast<RvoBcdFacet*>(zArray_Data(RvoGeomBcd_Facet(mesh)));
    const zPoint3d32f* corners = static_cast<zPoint3d32f*>(zArray_Data(RvoGeomBcd_Vertex(mesh)));
    double area = 0;
    for (int i = 0; i < RvoGeomBcd_FacetCount(mesh); ++i) {
        const zPoint3d32f a = corners[facets[i].a], b = corners[facets[i].b], c = corners[facets[i].c];
        area += std::abs((b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x)) / 2;
    }
    return area;
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    const Scan scan = scanOf(part);
    feed(job, scan);
    // Steep walls stay open. If a table is in view, RvoGeomMesh_CutSurfaceZminZmax takes it off the mesh.
    check(RvoElement_CreateBcdFromHeightMap(job, 0, 0, 0), "Making a mesh of the scan", job);
    RvoGeomBcd* mesh = RvoElement_MeasuredBcdFile(job);
    std::printf("Its area with the hole is %.1f mm2.\n", areaOf(mesh));

    const Object repair(RvoGeomBcdRepair_Construct);
    RvoGeomBcdRepair_SetBcdFile(repair, mesh);
    RvoGeomBcdRepair_SetIrregularThreshold(repair, 10);           // also meshes with few holes
    check(RvoGeomBcdRepair_RunBasic(repair, 2), "Closing holes"); // 2: all, also large ones
    measured("Area", areaOf(mesh), 39.9 * 29.9, 0.5, "mm2");
    // RvoElement_StoreCSVFile writes the points as a table.
    check(RvoElement_StoreSTLFile(job, "closed.stl", RvoStlKind_Binary, 0), "Storing the mesh", job);
    return 0;
}
