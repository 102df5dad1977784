// Jobs that move a map or a mesh by a fixed pose.
#include "InfoManage/Items/TransformItem.h"
#include "Jobs/JobTruth.h"
#include "MeshData/Meshes.h"
#include "Scratch.h"

#include "ElementTree/RVOelementRecording.h"
#include "InputManage/RVOElementInputFiles.h"
#include "MeshData/Files/RvoGeomStl.h"

namespace {

void setPose(MadeJob& job) {
    for (RvoElementItem* item : itemsOf<RvoElementItem*>(RvoElement_ElementMap(job))) {
        if (item->block.Type != RvoItemType_Transform) continue;
        EXPECT_EQ(transformItem::usesPose.offer(item, 1), 1);
        item->block.Coordinate.X = 3;
        item->block.Coordinate.Z = 2;
    }
}
void feedMesh(MadeJob& job, SimulatedScan&) {
    if (job.part) RvoElement_SetInputMeshBcd(job, job.part.release(), 0);
}
void expectBox(MadeJob& job, zPoint3d64f low, zPoint3d64f high) {
    RvoGeomBcd* const mesh = RvoElement_MeasuredBcdFile(job);
    ASSERT_TRUE(mesh);
    zPoint3d64f least = {1e9, 1e9, 1e9}, most = {-1e9, -1e9, -1e9};
    for (const zPoint3d32f& vertex : items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))) {
        const zPoint3d64f p = toDouble(vertex);
        least = {std::min(least.x, p.x), std::min(least.y, p.y), std::min(least.z, p.z)};
        most = {std::max(most.x, p.x), std::max(most.y, p.y), std::max(most.z, p.z)};
    }
    EXPECT_LT(lengthOf(least - low), 0.001) << least.x << " " << least.y << " " << least.z;
    EXPECT_LT(lengthOf(most - high), 0.001) << most.x << " " << most.y << " " << most.z;
}

// The slope z = 0.1 x + 2 around the origin, in a file that the user chooses.
void chooseFile(MadeJob& job, const Scratch& folder) {
    const Owned<RvoGeomBcd> slope = gridMesh(41, 41, [](z32s x, z32s) { return 0.1 * (x - 20) + 2; });
    for (zPoint3d32f& vertex : items<zPoint3d32f>(RvoGeomBcd_Vertex(slope))) vertex.x -= 20, vertex.y -= 20;
    ASSERT_EQ(RvoGeomBcd_StoreStl(slope, folder.path("slope.stl").c_str(), RvoStlKind_Binary), 1);
    ASSERT_EQ(RvoGlobalParams_SetOutputPath(job.params(), (folder.path() + "/").c_str()), 1);
    ASSERT_EQ(RvoElement_CreatDescribeMap(job), 1);
    ASSERT_EQ(RVOElementInputFiles_SetCurrentFileIndex(RvoElement_InputFiles(job, 0), 0), 1);
}

z64f dune(z64f x, z64f y) { return 0.1 * x + std::cos(y / 5); }

const bool added = add({
    {"Moved map", RvoCommand_SurfaceTransform,
     [](MadeJob& job, SimulatedScan& scan) {
         scan.add(Relief{dune});
         setPose(job);
     },
     [](MadeJob& job) {
         job.expectMap(
             RvoSurfaceOutputType_Transformed, [](z64f x, z64f y) { return dune(x + 3, y) - 2; }, 0.002,
             0.01);
     }},
    {"Moved slope", RvoCommand_ImportTransform, [](MadeJob&, SimulatedScan& scan) { scan.add(Plane{}); },
     [](MadeJob& job) {
         expectBox(job, {-23, -20, -2}, {17, 20, 2});
     },
     [](MadeJob& job, SimulatedScan& scan) {
         if (scan.isEmpty()) return;
         static const Scratch folder;
         chooseFile(job, folder);
         setPose(job);
         EXPECT_EQ(RvoElement_CheckExternalDataFile(job, 0), 1);
     },
     true},
    {"Ball", RvoCommand_MeshProjection,
     [](MadeJob& job, SimulatedScan&) {
         setPose(job);
         job.part = sphereMesh(10, {}, 6);
     },
     [](MadeJob& job) {
         job.expectMap(
             RvoSurfaceOutputType_Transformed,
             [](z64f x, z64f y) {
                 const z64f r = std::hypot(x + 3, y);
                 return r < 8 ? std::sqrt(100 - r * r) - 2 : missed;
             },
             0.02, 0.1, 0.2);
     },
     feedMesh, true},
});

}
