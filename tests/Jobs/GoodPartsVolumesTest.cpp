// Meshes of whole bodies: their volumes, and the smallest boxes around them.
#include "GoodParts.h"
#include "Jobs/JobTruth.h"
#include "MeshData/Meshes.h"

#include "MeshData/Repair/RvOGeomBcdRefine.h"
#include "MeshData/RvoGeomBcd.x.h"

namespace {

// As joined scans show a part: in any pose, with noise. Standing on its ground, it has none
// there.
void scanMesh(GoodPart& part, RvoGeomBcd* mesh, z64f noise, bool isOpen) {
    Items<zPoint3d32f> vertices = verticesOf(mesh);
    if (isOpen)
        for (RvoBcdFacet& f : facetsOf(mesh))
            if (std::max({vertices[f.a].z, vertices[f.b].z, vertices[f.c].z}) < 1e-6f) f = {};
    const RvoTransform3D pose =
        RvoGeomCommon_Transform3d({.X = part.between(-200, 200),
                                   .Y = part.between(-200, 200),
                                   .Z = part.between(0, 50),
                                   .A = isOpen ? part.between(0, 2) : part.between(0, 180),
                                   .B = part.between(0, 360),
                                   .C = part.between(0, 360)});
    z64u drawn = 0;
    for (zPoint3d32f& p : vertices) {
        const auto shake = [&] {
            return noise * std::sqrt(3) * (2 * randomAt(z64u(part.number) + 77, drawn++) - 1);
        };
        const zPoint3d64f off = {shake(), shake(), shake()};
        p = toFloat(pointToOuter(pose, toDouble(p) + off));
    }
    EXPECT_EQ(RvoGeomBcd_SetRange(mesh), 1);
}

TEST(GoodParts, Bodies) {
    measureGoodParts([](GoodPart& part) {
        const zPoint3d64f size = {part.between(30, 60), part.between(20, 50), part.between(5, 25)};
        const z32s kind = part.oneOf(3);
        const z64f radius = part.between(3, 8);
        constexpr z32s sides = 48;
        const z64f circle = sides / 2. * std::sin(2 * std::numbers::pi / sides); // as a polygon
        z64f volume = 0;
        Owned<RvoGeomBcd> mesh;
        if (kind == 0) mesh = boxMesh(size), volume = size.x * size.y * size.z;
        if (kind == 1) mesh = polygonMesh(sides, radius, size.z), volume = circle * radius * radius * size.z;
        if (kind == 2) {
            mesh = drilledPlateMesh(size, radius, sides);
            volume = size.z * (size.x * size.y - circle * radius * radius);
        }
        ASSERT_EQ(RvoGeomBcd_RefineSurfaceWithDistance(mesh, 1), 1);
        const bool isOpen = part.happens(0.4);
        scanMesh(part, mesh, part.between(0.005, 0.03), isOpen);
        MadeJob job;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_MeshVolume), 1);
        job.start();
        ASSERT_EQ(RvoElement_SetInputMeshBcd(job, mesh.release(), 0), 1);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        part.expect(isOpen ? "open volume" : "volume", job.value("Volume"), volume, 0.005 * volume);
        part.expectNoMessage(job.message());
    });
}

TEST(GoodParts, Boxes) {
    measureGoodParts([](GoodPart& part) {
        const zPoint3d64f size = {part.between(40, 60), part.between(20, 35), part.between(5, 15)};
        const bool isDrilled = part.happens(0.5);
        Owned<RvoGeomBcd> mesh = isDrilled ? drilledPlateMesh(size, 5, 48) : boxMesh(size);
        ASSERT_EQ(RvoGeomBcd_RefineSurfaceWithDistance(mesh, 1), 1);
        const z64f noise = part.between(0.005, 0.03);
        scanMesh(part, mesh, noise, false);
        MadeJob job;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_MeshBoundingBox), 1);
        job.start();
        ASSERT_EQ(RvoElement_SetInputMeshBcd(job, mesh.release(), 0), 1);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        std::vector<z64f> sides = {job.value("Width"), job.value("Length"), job.value("Height")};
        std::ranges::sort(sides, std::greater());
        const z64f truths[] = {size.x, size.y, size.z};
        for (z64u i = 0; i < 3; ++i)
            part.expect("side " + std::to_string(i + 1), sides[i], truths[i], 0.02 + 4 * noise);
        part.expectNoMessage(job.message());
    });
}

}
