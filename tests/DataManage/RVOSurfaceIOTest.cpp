// Surface packages.
#include "DataManage/RVOSurfaceIO.h"

#include "DataManage/SurfaceFixture.h"
#include "ElementTree/Job.h"
#include "MeshData/Files/RvOGeomBcdIO.h"
#include "MeshData/Meshes.h"
#include "Platform/zFile.h"
#include "Scratch.h"

#include <cstring>

namespace {

// Stores a job's surface maps in a package and loads them into another job, mostly as bytes, so
// that a test can cut or change them in between.
class SurfacePackageTest : public testing::Test {
protected:
    static RvoSurfaceDataFrame& frameOf(const Job& job, z32s sensor, z32s frame = 0) {
        return RvoElement_SurfaceData(job)->sensors[sensor].frames[frame];
    }
    static void setCounts(const Job& job, z32s sensors, z32s frames) {
        RvoGlobalParams_SetSensorCount(job.params(), sensors);
        RvoGlobalParams_SetFrameCount(job.params(), frames, frames, 1);
    }
    // The rows follow from the number of values, 6 heights in 3 columns being 2 rows, and heights
    // and mask each have their own. An ASSERT here leaves this function and not the test that
    // calls it.
    static void fill(RvoSurfaceDataFrame& frame, z64s columns, const std::vector<z32s>& heights,
                     const std::vector<z16s>& mask) {
        Owned<zArray2> heightMap, maskMap;
        ASSERT_EQ(makeMap<z32s>(heightMap, z64s(heights.size()) / columns, columns), 1);
        ASSERT_EQ(makeMap<z16s>(maskMap, z64s(mask.size()) / columns, columns), 1);
        std::copy(heights.begin(), heights.end(), itemsOf<z32s>(heightMap.get()).data);
        std::copy(mask.begin(), mask.end(), itemsOf<z16s>(maskMap.get()).data);
        frame.HeightMap = std::move(heightMap);
        frame.MaskMap = std::move(maskMap);
    }
    // Two sensors whose maps have different sizes, the second one with intensities and a second frame.
    static void fillJob(const Job& job) {
        setCounts(job, 2, 2);
        RvoSurfaceDataFrame& first = frameOf(job, 0);
        // Mask values above 0 mean valid and come back as 1, while 0 and -1 come back as 0. The
        // heights -9 and 1 under these are then replaced by ValidMinZ, -4.
        fill(first, 3, {-9, -3, 0, 7, 1, 1073741823}, {0, 1, 5, 32767, -1, 1});
        first.ValidMinZ = -4;
        first.ValidMaxZ = 8;
        first.Scale = {0.1, 0.2, 0.3};
        first.Offset = {1, 2, 3};
        fill(frameOf(job, 1), 2, {1, 2}, {1, 1});
        frameOf(job, 1).IntensityMap.reset(numberedMap<z8u>(1, 2, 254));
        frameOf(job, 1, 1).IntensityMap.reset(numberedMap<z8u>(2, 3));
    }
    // Written under another name, so that the package of store() stays as it is.
    zResult load(const Job& job, const std::string& bytes) {
        scratch.write("load.bcd", bytes);
        return RvoLoadSurfacePackage(job, scratch.path("load.bcd").c_str());
    }
    // Adds to the package at path if there is one, as LastStoredMapsCount shows, so the bytes
    // returned may hold earlier maps too.
    std::string store(const Job& job) {
        EXPECT_EQ(RvoStoreSurfacePackage(job, path.c_str()), 1);
        return scratch.read("job.bcd");
    }

    // Must come before path, which is made from it.
    Scratch scratch;
    const std::string path = scratch.path("job.bcd");
};

}

TEST_F(SurfacePackageTest, MapsComeBack) {
    Job job, other;
    fillJob(job);
    const std::string file = store(job);
    setCounts(other, 2, 1);
    RVOElementSurfaceData* surface = RvoElement_SurfaceData(other);
    // Frame 5 is beyond the counts of either job, yet loading has to clear it too.
    fill(frameOf(other, 0, 5), 1, {1}, {1});
    surface->SurfaceOutCount = 1;
    surface->sensors[1].slots[0].Exists = 1;
    ASSERT_EQ(load(other, file), 1);

    const RvoSurfaceDataFrame& first = frameOf(other, 0);
    EXPECT_EQ(valuesOf<z32s>(first.HeightMap), (std::vector<z32s>{-4, -3, 0, 7, -4, 1073741823}));
    EXPECT_EQ(valuesOf<z16s>(first.MaskMap), (std::vector<z16s>{0, 1, 1, 1, 0, 1}));
    EXPECT_EQ(first.ImageSizeX, 3);
    EXPECT_EQ(first.ValidMaxZ, 8);
    EXPECT_EQ(first.Scale.y, 0.2);
    EXPECT_EQ(first.Offset.z, 3);
    EXPECT_TRUE(first.WorkingDataExists);
    EXPECT_EQ(first.IntensityMap.get(), nullptr);
    EXPECT_EQ(valuesOf<z8u>(frameOf(other, 1).IntensityMap), (std::vector<z8u>{254, 255}));
    EXPECT_EQ(frameOf(other, 1, 1).HeightMap.get(), nullptr);
    EXPECT_EQ(mapOf<z8u>(frameOf(other, 1, 1).IntensityMap).at(1, 0), 4);
    EXPECT_EQ(frameOf(other, 0, 5).HeightMap.get(), nullptr); // what was there before
    EXPECT_FALSE(surface->sensors[1].slots[0].Exists);        // so that the next run makes it anew
    EXPECT_EQ(RvoGlobalParams_SensorCount(other.params()), 2);
    EXPECT_EQ(RvoGlobalParams_FrameCount(other.params()), 2);
    EXPECT_EQ(surface->SensorIndex, 0); // jobs measure the first one
    EXPECT_EQ(surface->FrameIndex, 0);
    EXPECT_TRUE(surface->IntensityUsed);
}

// Not what a run has made of it: it would be corrected twice.
TEST_F(SurfacePackageTest, HoldsTheScanAsItCame) {
    Job job, other;
    fillJob(job);
    RvoSurfaceDataFrame& frame = frameOf(job, 1);
    // The kept maps are the scan before its correction. They are stored as long as the frame is
    // still as Left recorded it, which is how the first load finds 5, 6, 7.
    frame.Kept.HeightMap.reset(numberedMap<z32s>(1, 3, 5));
    frame.Kept.MaskMap.reset(numberedMap<z16s>(1, 3));
    frame.Kept.State.Scale = {0.3, 0.2, 0.1};
    frame.Kept.Left = frame;
    frame.Kept.Exists = true;
    ASSERT_EQ(load(other, store(job)), 1);
    EXPECT_EQ(valuesOf<z32s>(frameOf(other, 1).HeightMap), (std::vector<z32s>{5, 6, 7}));
    EXPECT_EQ(frameOf(other, 1).Scale.x, 0.3);
    // The frame no longer matches Left, so the working maps are stored.
    frame.TimeStamp = 7; // another scan has come since
    ASSERT_EQ(load(other, store(job)), 1);
    EXPECT_EQ(valuesOf<z32s>(frameOf(other, 1).HeightMap), (std::vector<z32s>{1, 2}));
}

TEST_F(SurfacePackageTest, MapsBehindAMesh) {
    Job job, other;
    fillJob(job);
    const auto mesh = gridMesh(
        6, 5, [](z32s x, z32s y) { return x * y; }, RvoBcdContent_VertexColours);
    zImage* image = nullptr;
    ASSERT_EQ(zImage_Construct(&image, typeOf<zRgb>(), 20, 10, nullptr), 1);
    RvoGeomBcd_SetTextureImage(mesh, image);
    // The mesh has to be there first; its colours and texture are what the loader must get past to
    // reach the maps that store() puts behind.
    ASSERT_EQ(RvoGeomBcd_Store(mesh, path.c_str(), 0), 1);
    setCounts(other, 2, 2);
    ASSERT_EQ(load(other, store(job)), 1);
    EXPECT_EQ(valuesOf<z32s>(frameOf(other, 1).HeightMap), (std::vector<z32s>{1, 2}));
}

TEST_F(SurfacePackageTest, LastStoredMapsCount) {
    Job job, other;
    fillJob(job);
    const std::string first = store(job);
    itemsOf<z32s>(frameOf(job, 1).HeightMap.get())[0] = 99;
    const std::string both = store(job);
    // Storing adds the new maps behind the old bytes and changes none of them.
    EXPECT_EQ(both.substr(0, first.size()), first);
    setCounts(other, 2, 2);
    ASSERT_EQ(load(other, both), 1);
    EXPECT_EQ(valuesOf<z32s>(frameOf(other, 1).HeightMap), (std::vector<z32s>{99, 2}));
}

TEST_F(SurfacePackageTest, FailedStoreLeavesTheFile) {
    Job job;
    fillJob(job);
    const std::string file = store(job);
    // 3 rows of heights with 2 rows of mask, which can't be stored.
    fill(frameOf(job, 1), 1, {1, 2, 3}, {1, 1}); // after the first sensor has been written
    EXPECT_NE(RvoStoreSurfacePackage(job, path.c_str()), 1);
    EXPECT_EQ(scratch.read("job.bcd"), file);
    EXPECT_NE(RvoStoreSurfacePackage(job, scratch.path("new.bcd").c_str()), 1);
    // Where there was no file, none is left behind either.
    EXPECT_FALSE(zFile_Exists(scratch.path("new.bcd").c_str()));
}

TEST_F(SurfacePackageTest, DamagedFilesChangeNothing) {
    Job empty, job, other;
    // A job without maps gives the length up to where they begin.
    const size_t mapEnd = store(empty).size();
    // Storing adds to a file that is there, so the empty job's package has to go.
    std::filesystem::remove(path);
    fillJob(job);
    const std::string file = store(job);
    setCounts(other, 3, 1);
    fill(frameOf(other, 0), 1, {42}, {1});
    const auto expectOld = [&] {
        EXPECT_EQ(valuesOf<z32s>(frameOf(other, 0).HeightMap), (std::vector<z32s>{42}));
        EXPECT_EQ(RvoGlobalParams_SensorCount(other.params()), 3);
    };

    // The records' places. The maps are behind the element map.
    std::vector<size_t> starts;
    // The size 4 bytes into a record leaves out the 20 bytes of its head.
    for (size_t at = 252; at < file.size();) {
        starts.push_back(at);
        z32s size;
        std::memcpy(&size, &file[at + 4], 4);
        at += 20 + size_t(size);
    }
    // Byte by byte through the maps, then by halves through the rest, as in 100, 49, 24, 11, 5, 2.
    // The step is at most length itself, so the unsigned value ends at 0 and can't wrap.
    for (size_t length = file.size() - 1; length > 0; length -= length > mapEnd ? 1 : length / 2 + 1) {
        if (std::find(starts.begin(), starts.end(), length) != starts.end()) continue; // a shorter package
        ASSERT_NE(load(other, file.substr(0, length)), 1) << length;
        expectOld();
    }
    ASSERT_GE(starts.size(), 4U);
    const size_t heights = starts[starts.size() - 4];
    // Makes sure that the damage below hits the record meant.
    ASSERT_EQ(z8u(file[heights]), 100);
    const struct {
        // Counted from the start of the record; those from 20 on lie in its content.
        size_t at;
        z32s value;
    } damages[] = {{12, 0}, {12, 7}, {12, 0x7FFFFFFF}, {4, -1}, {4, 0x7FFFFFFF}, {20 + 48, 4}, {20 + 52, -2}};
    for (const auto& [at, value] : damages) {
        SCOPED_TRACE(testing::Message() << at << ": " << value);
        std::string damaged = file;
        std::memcpy(&damaged[heights + at], &value, 4);
        EXPECT_NE(load(other, damaged), 1);
        expectOld();
    }

    // A package that isn't there counts as loaded and takes nothing away.
    EXPECT_EQ(RvoLoadSurfacePackage(other, scratch.path("missing").c_str()), 1);
    expectOld();
    std::string old = file;
    old[12] = 19; // files of this version had no maps
    EXPECT_EQ(load(other, old), 1);
    // Unlike a missing file, one without maps clears those of the job.
    EXPECT_EQ(frameOf(other, 0).HeightMap.get(), nullptr);
}
