// Job files: archives of customers, and jobs beside meshes and height maps.
#include "ElementTree/Job.h"
#include "MeshData/MeshFiles.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "DataManage/RVOSurfaceIO.h"
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementIO.h"
#include "ElementTree/RVOelementRecording.h"
#include "MeshData/Files/RvOGeomBcdIO.h"

#include <map>

namespace {

// ---- archives

template <class T> std::string bytesOf(T value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

z32u checkSum(const std::string& data) {
    z32u sum = ~0u;
    for (const char c : data) {
        sum ^= z8u(c);
        for (z32s bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320u : 0);
    }
    return ~sum;
}

using Entries = std::vector<std::pair<std::string, std::string>>;

// A ZIP file of entries that aren't packed, made longer by its comment.
std::string zip(const Entries& entries, size_t length = 1000) {
    std::string file, directory;
    for (const auto& [name, data] : entries) {
        const std::string sizes = bytesOf(checkSum(data)) + bytesOf(z32u(data.size())) +
                                  bytesOf(z32u(data.size())) + bytesOf(z16u(name.size())) + bytesOf(z16u(0));
        const std::string common = std::string("\x14\0\0\0\0\0\0\0\0\0", 10) + sizes;
        directory += "PK\x01\x02" + std::string("\x14\0", 2) + common + std::string(10, '\0') +
                     bytesOf(z32u(file.size())) + name;
        file += "PK\x03\x04" + common + name + data;
    }
    const std::string end = "PK\x05\x06" + std::string(4, '\0') + bytesOf(z16u(entries.size())) +
                            bytesOf(z16u(entries.size())) + bytesOf(z32u(directory.size())) +
                            bytesOf(z32u(file.size()));
    file += directory + end;
    const size_t comment = length > file.size() + 2 ? length - file.size() - 2 : 0;
    return file + bytesOf(z16u(comment)) + std::string(comment, ' ');
}
std::string xml(const std::string& value) { return "<A><B>" + value + "</B></A>"; }

class JobArchiveTest : public testing::Test {
protected:
    // What a conversion leaves beside the archive: names and values.
    std::map<std::string, std::string> convert(const std::string& archive, zResult expected = 1) {
        scratch.write("in/job.zip", archive);
        EXPECT_EQ(RvoElement_ConvertJobFile(job, scratch.path("in/job.zip").c_str()), expected);
        EXPECT_EQ(scratch.read("in/job.zip"), archive);
        std::map<std::string, std::string> files;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(scratch.path())) {
            const std::string name = entry.path().lexically_relative(scratch.path("in")).generic_string();
            if (entry.is_directory() || name == "job.zip") continue;
            const std::string text = scratch.read("in/" + name);
            const size_t start = text.find("<B>") + 3;
            files[name] = text.substr(start, text.find("</B>") - start);
        }
        return files;
    }
    void SetUp() override { std::filesystem::create_directory(scratch.path("in")); }

    Scratch scratch;
    Job job;
};

using Files = std::map<std::string, std::string>;

TEST_F(JobArchiveTest, UnpacksSettingsAndModels) {
    const Entries entries = {{"models/a.xml", xml("a")},      {"transform.tfm", xml("t")},
                             {"models/b.xml", xml("b")},      {"models/sub/c.xml", xml("c")},
                             {"Models/d.xml", xml("d")},      {"other.xml", xml("o")},
                             {"configuration.cfg", xml("s")}, {"models/", ""}};
    EXPECT_EQ(convert(zip(entries)),
              (Files{{"a.xml", "a"}, {"b.xml", "b"}, {"configuration.cfg", "s"}, {"transform.tfm", "t"}}));
}

TEST_F(JobArchiveTest, RefusesWhatIsTooShort) {
    const Entries entries = {{"transform.tfm", xml("t")}};
    EXPECT_EQ(convert(zip(entries, 560), 0), Files{});
    EXPECT_EQ(RvoElement_ConvertJobFile(job, scratch.path("none.zip").c_str()), 0);
    EXPECT_EQ(convert(zip(entries, 561)), (Files{{"transform.tfm", "t"}}));
}

TEST_F(JobArchiveTest, NamesLeadNowhereElse) {
    const Files before = {{"../precious.xml", "old"}, {"kept.xml", "old"}};
    scratch.write("precious.xml", xml("old"));
    scratch.write("in/kept.xml", xml("old"));
    for (const char* name :
         {"models/../precious.xml", "../precious.xml", "/precious.xml", "models\\..\\precious.xml"})
        EXPECT_EQ(convert(zip({{name, xml("new")}})), before) << name;
    for (const char* name :
         {"models/..", "models/.", "models/c:precious.xml", "models/JOB.zip", "models/job.zip"})
        EXPECT_EQ(convert(zip({{name, xml("new")}}), zFailure_BadFormat), before) << name;
}

TEST_F(JobArchiveTest, ADamagedEntryLeavesTheOldFile) {
    scratch.write("in/a.xml", xml("old"));
    const std::string good = zip({{"models/a.xml", xml("new")}});
    std::string damaged = good;
    damaged[damaged.find("new")] = 'N'; // the check sum tells
    for (const std::string& archive :
         {damaged, zip({{"models/a.xml", "<A><B>new</A>"}}), std::string(600, 'x')}) {
        scratch.write("in/job.zip", archive);
        EXPECT_NE(RvoElement_ConvertJobFile(job, scratch.path("in/job.zip").c_str()), 1);
        EXPECT_EQ(scratch.read("in/a.xml"), xml("old"));
    }
    EXPECT_EQ(convert(good), (Files{{"a.xml", "new"}}));
}

// ---- job files

class JobFileTest : public testing::Test {
protected:
    JobFileTest() : file(scratch.path("job.bcd")) {
        point = job.add(RvoItemType_Point, RvoCommand_PointManual);
        RvoElementItem_SetName(point, "first");
    }
    std::string nameInFile() const {
        Job other;
        EXPECT_EQ(RvoElement_LoadConfigration(other, file.c_str()), 1);
        EXPECT_EQ(RvoElement_Count(other), 1);
        return RvoElementItem_Name(RvoElement_FindElemetItemIndex(other, 0));
    }

    Scratch scratch;
    std::string file;
    Job job;
    RvoElementItem* point;
};

TEST_F(JobFileTest, EveryStoreReplacesTheJob) {
    EXPECT_EQ(RvoElement_StoreJobFileOnly(job, file.c_str()), 1);
    EXPECT_EQ(nameInFile(), "first");
    RvoElementItem_SetName(point, "second");
    EXPECT_EQ(RvoElement_StoreJobFileOnly(job, file.c_str()), 1);
    EXPECT_EQ(nameInFile(), "second");
}

TEST_F(JobFileTest, AFullDiskIsNamed) {
    if (!FullDisk::isPossible) GTEST_SKIP();
    {
        const FullDisk disk;
        EXPECT_NE(RvoElement_StoreJobFileOnly(job, file.c_str()), 1);
    }
    EXPECT_NE(std::strstr(RvoGlobalParams_ErrorMessage(job.params()), "Saving the file failed"), nullptr);
}

TEST_F(JobFileTest, MeshAndHeightMapsStay) {
    ASSERT_EQ(RvoElement_SetInputMeshBcd(job, gridMesh(20, 10, dunes).release(), 1), 1);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    Owned<zArray2> heights, mask;
    ASSERT_EQ(makeMap<z32s>(heights, 6, 7), 1);
    ASSERT_EQ(makeMap<z16s>(mask, 6, 7), 1);
    for (z64s i = 0; i < 42; ++i)
        mapOf<z32s>(heights).data[i] = z32s(i * i), mapOf<z16s>(mask).data[i] = i % 3 > 0;
    RVOElementSurfaceData_SetHeightMap(surface, heights.release());
    RVOElementSurfaceData_SetMaskMap(surface, mask.release());
    ASSERT_EQ(RvoElement_StoreBcdPackage(job, file.c_str()), 1);

    RvoElementItem_SetName(point, "second");
    EXPECT_EQ(RvoElement_StoreJobFileOnly(job, file.c_str()), 1);
    EXPECT_EQ(nameInFile(), "second");
    Job other;
    ASSERT_EQ(RvoElement_LoadBcdPackage(other, file.c_str()), 1);
    EXPECT_EQ(verticesOf(RvoElement_MeasuredBcdFile(other)).size(),
              verticesOf(RvoElement_MeasuredBcdFile(job)).size());
    RVOElementSurfaceData* const loaded = RvoElement_SurfaceData(other);
    RVOElementSurfaceData_SetSensorIndex(loaded, 0);
    RVOElementSurfaceData_SetFrameIndex(loaded, 0);
    const Map<z32s> map = mapOf<z32s>(RVOElementSurfaceData_HeightMap(loaded));
    ASSERT_EQ(map.count(), 42);
    EXPECT_EQ(map.at(5, 6), 41 * 41);
}

TEST_F(JobFileTest, LeavesOtherFilesAlone) {
    ASSERT_EQ(RvoElement_StoreJobFileOnly(job, file.c_str()), 1);
    const std::string good = scratch.read("job.bcd");
    std::string old = good, other = good;
    setValue(old, 12, z32u(19));
    setValue(other, 4, 'S');
    const struct {
        std::string bytes;
        bool isDamaged;
    } cases[] = {{old, false}, {other, false}, {"text", false}, {good.substr(0, good.size() - 1), true}};
    for (const auto& test : cases) {
        scratch.write("job.bcd", test.bytes);
        const zResult status = RvoElement_StoreJobFileOnly(job, file.c_str());
        EXPECT_TRUE(test.isDamaged ? status < 0 : status == 0) << status;
        EXPECT_EQ(scratch.read("job.bcd"), test.bytes);
        EXPECT_FALSE(scratch.hasUnfinished());
    }
}

TEST_F(JobFileTest, MergesWhatWasMeasured) {
    RvoElementItem_SetMeasureStatus(point, 1);
    RvoElementItem_SetDimension(point, {1, 2, 3});
    ASSERT_EQ(RvoElement_StoreJobFileOnly(job, file.c_str()), 1);
    Job other;
    RvoElementItem* const open = other.add(RvoItemType_Point, RvoCommand_PointManual);
    RvoElemFeature* const size = other.addFeatureOver({open}, RvoFeatureType_DimensionY);
    EXPECT_NE(RvoElement_MergeJobFileItems(other, scratch.path("none.bcd").c_str()), 1);
    EXPECT_EQ(RvoElementItem_Dimension(open).y, RvoElementItemParams().Dimension.y);
    EXPECT_EQ(RvoElement_MergeJobFileItems(other, file.c_str()), 1);
    EXPECT_EQ(RvoElementItem_Dimension(open).y, 2);
    EXPECT_EQ(RvoElemFeature_Value(size), 2);
}

}
