/* What a host reads from the arrays of a mesh: the area of its facets, in mm2. */
#include "SxlLib.h"

#include <math.h>

static zPoint3d32f edge(zPoint3d32f a, zPoint3d32f b) {
    const zPoint3d32f between = {b.x - a.x, b.y - a.y, b.z - a.z};
    return between;
}

double meshArea(RvoGeomBcd* mesh) {
    const RvoBcdFacet* facets = (const RvoBcdFacet*)zArray_Data(RvoGeomBcd_Facet(mesh));
    const zPoint3d32f* points = (const zPoint3d32f*)zArray_Data(RvoGeomBcd_Vertex(mesh));
    double area = 0;
    for (z32s i = 0; i < RvoGeomBcd_FacetCount(mesh); ++i) {
        const zPoint3d32f u = edge(points[facets[i].a], points[facets[i].b]),
                          v = edge(points[facets[i].a], points[facets[i].c]);
        const double x = u.y * v.z - u.z * v.y, y = u.z * v.x - u.x * v.z, z = u.x * v.y - u.y * v.x;
        area += sqrt(x * x + y * y + z * z) / 2;
    }
    return area;
}
