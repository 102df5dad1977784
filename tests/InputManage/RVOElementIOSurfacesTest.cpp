// Meshes of single height maps.
#include "ElementTree/Job.h"
#include "Maps.h"
#include "Scratch.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementIO.h"
#include "InputManage/RvoDebugSurfaceIO.h"
#include "MeshData/RvoGeomBcd.h"
#include "SurfaceGeometry/Files/RvoSurfaceOmc.h"

namespace {

using MeshMaker = zResult(RvoElement*, const char*, z32s);

class MapMeshTest : public testing::Test {
protected:
    // More than one sensor to begin with, so that the tests can see whether an import sets the
    // count to 1.
    MapMeshTest() { RvoGlobalParams_SetSensorCount(job.params(), 3); }

    std::string omcFile() const {
        // Rises by 100 per column and 7 per row, up to 3033 in the last corner, so no two
        // neighbours are equal.
        const auto map = mapFrom<z32s>(20, 30, [](z64s y, z64s x) { return z32s(100 * x + 7 * y); });
        const std::string path = scratch.path("map.omc");
        EXPECT_EQ(RvoSurfaceOmc_SaveArray2ToOmc(map, path.c_str(), {0.1, 0.2, 0.001}, 0), 1);
        return path;
    }
    // Of the sixth frame of the fourth sensor.
    std::string treeFile() const {
        std::vector<z16s> heights(20 * 30);
        for (size_t i = 0; i < heights.size(); ++i) heights[i] = z16s(i);
        const std::string path = scratch.path("map.zdat");
        // Sensor 3 and frame 5 count from zero. The width of 30 comes before the height of 20
        // here, unlike in mapFrom() above.
        EXPECT_EQ(RvoDebugSurfaceIO_ExportHeightMapTozDat(heights.data(), nullptr, 3, 5, 30, 20,
                                                          {0.1, 0.2, 0.001}, {}, {}, path.c_str()),
                  1);
        return path;
    }

    Scratch scratch;
    Job job;
};

TEST_F(MapMeshTest, BadFilesChangeNothing) {
    // The first 40 bytes of a valid file, so reading starts but can't be completed.
    scratch.write("damaged", omcFile().substr(0, 40));
    for (MeshMaker* make : {RvoElement_CreateBcdFromOmc, RvoElement_CreateBcdFromZDAT})
        for (const char* name : {"missing", "damaged"}) {
            EXPECT_NE(make(job, scratch.path(name).c_str(), 0), 1) << name;
            EXPECT_EQ(RvoGlobalParams_SensorCount(job.params()), 3);
            EXPECT_FALSE(job->MeasuredBcdFile.get());
        }
}

TEST_F(MapMeshTest, FilesBecomeTheMeasuredMeshOrTheTemplate) {
    const struct {
        MeshMaker* make;
        std::string path;
    } files[] = {{RvoElement_CreateBcdFromOmc, omcFile()}, {RvoElement_CreateBcdFromZDAT, treeFile()}};
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    // Stays 3 through the first template and drops to 1 with the first measured mesh. Later
    // templates leave it at 1.
    z32s sensors = 3;
    for (const auto& file : files)
        for (const bool asTemplate : {true, false, true, false}) {
            // Noted before the import: a measured mesh has to replace the height map, a template
            // has to leave it.
            const zArray2* const scan = RVOElementSurfaceData_HeightMap(surface);
            // The mesh in the place that isn't being filled, which must be the very same object
            // afterwards.
            RvoGeomBcd* const other = (asTemplate ? job->MeasuredBcdFile : job->TemplateBcdFile).get();
            ASSERT_EQ(file.make(job, file.path.c_str(), asTemplate), 1);
            if (!asTemplate) sensors = 1;
            EXPECT_EQ(RvoGlobalParams_SensorCount(job.params()), sensors);
            EXPECT_EQ(RVOElementSurfaceData_HeightMap(surface) == scan, asTemplate); // is still measured
            const auto& place = asTemplate ? job->TemplateBcdFile : job->MeasuredBcdFile;
            ASSERT_TRUE(place.get());
            EXPECT_TRUE(place.isOwned());
            // The maps have 20 by 30, that is 600 points, so a few may be missing from the mesh.
            EXPECT_GT(RvoGeomBcd_VertexCount(place.get()), 500);
            EXPECT_EQ((asTemplate ? job->MeasuredBcdFile : job->TemplateBcdFile).get(), other);
        }
}

}
