#include "InputManage/RvoDebugSurfaceIO.h"
#include "Maps.h"
#include "Scratch.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "Platform/Pixels.h"
#include "SurfaceGeometry/Files/RvoGeomBitmap.h"
#include "SurfaceGeometry/Files/RvoSurfaceOmc.h"
#include "Utilities/Drawing/RvoPalette.h"

namespace {

class DebugSurfaceTest : public testing::Test {
protected:
    // What an import gives out, with values that show whether it wrote them.
    struct Import {
        Owned<zArray2> heights, intensity;
        z32s format = -1, sensor = -1, frame = -1, sensors = -1;
        zPoint3d64f scale{}, offset{};
        RvoCoordinate coordinate{.X = 77, .C = 78};
        zResult status = 0;
    };
    Import load(const std::string& path) {
        Import i;
        i.status = RvoDebugSurfaceIO_ImportHeightMapFromzDat(i.heights.out(), i.intensity.out(), &i.format,
                                                             &i.scale, &i.offset, &i.coordinate, &i.sensor,
                                                             &i.frame, &i.sensors, path.c_str());
        return i;
    }
    // A stored height map of a version; 0 for none. Its intensity has `intensityColumns` columns.
    std::string store(z32s version, z64s intensityColumns = 3) {
        Owned<zDataTree> tree;
        zDataItem* root = nullptr;
        EXPECT_EQ(zDataTree_Construct(tree.out(), nullptr), 1);
        EXPECT_EQ(zDataTree_Add(tree, nullptr, "Any", &root), 1);
        if (version) zDataTree_SetChild32s(tree, root, "Version", version);
        for (const char* name : {"SensorIndex", "FrameIndex", "Format", "SensorCount", "HasIntensity"})
            zDataTree_SetChild32s(tree, root, name, 2);
        for (const char* name :
             {"Scale\\x", "Scale\\y", "Scale\\z", "Offset\\x", "Offset\\y", "Offset\\z", "Coordinate\\X"})
            zDataTree_SetChild64f(tree, root, name, 0.5);
        zDataTree_SetChildData(tree, root, "Data", mapOfRows<z16s>({{1, 2, 3}, {4, 5, 6}}));
        const Owned<zArray2> intensity = mapFrom<z8u>(2, intensityColumns, [](z64s, z64s x) { return x; });
        zDataTree_SetChildData(tree, root, "Intensity", intensity);
        EXPECT_EQ(zDat6Serializer_SaveCompressed(tree, path.c_str(), 1, -3), 1);
        return path;
    }

    const Scratch scratch;
    const std::string path = scratch.path("map.zdat6");
    const z16s heights[6] = {1, 2, 3, 4, 5, 6};
    const z8u intensity[6] = {9, 8, 7, 6, 5, 4};
    const RvoCoordinate pose{1, 2, 3, 4, 5, 6};
};

TEST_F(DebugSurfaceTest, ReadsWhatItExported) {
    for (const z8u* values : {intensity, static_cast<const z8u*>(nullptr)}) {
        ASSERT_EQ(RvoDebugSurfaceIO_ExportHeightMapTozDat(heights, values, 3, 7, 3, 2, {0.1, 0.2, 0.3},
                                                          {4, 5, 6}, pose, path.c_str()),
                  1);
        const Import i = load(path);
        ASSERT_EQ(i.status, 1);
        EXPECT_EQ(rowsOf<z16s>(i.heights), (std::vector<std::vector<z16s>>{{1, 2, 3}, {4, 5, 6}}));
        EXPECT_EQ(i.intensity != nullptr, values != nullptr);
        EXPECT_TRUE(i.sensor == 3 && i.frame == 7 && i.format == 0 && i.sensors == 1);
        EXPECT_TRUE(i.scale.y == 0.2 && i.offset.z == 6 && i.coordinate.X == 1 && i.coordinate.C == 6);
    }
    const std::string unused = scratch.path("unused");
    EXPECT_EQ(
        RvoDebugSurfaceIO_ExportHeightMapTozDat(nullptr, nullptr, 0, 0, 3, 2, {}, {}, pose, unused.c_str()),
        1);
    EXPECT_FALSE(std::filesystem::exists(unused));
}

TEST_F(DebugSurfaceTest, ReadsEveryVersion) {
    const struct {
        z32s version, format, sensors;
        z64f x, c; // of the coordinate
        bool hasIntensity;
    } cases[] = {{0, 0, 1, 77, 78, false},
                 {19, 0, 1, 77, 78, false},
                 {24, 0, 1, 0.5, 0, true},
                 {25, 2, 2, 0.5, 0, true}};
    for (const auto& [version, format, sensors, x, c, hasIntensity] : cases) {
        SCOPED_TRACE(version);
        const Import i = load(store(version));
        EXPECT_EQ(i.status, 1);
        EXPECT_TRUE(i.format == format && i.sensors == sensors && i.sensor == 2 && i.frame == 2);
        EXPECT_TRUE(i.coordinate.X == x && i.coordinate.C == c);
        EXPECT_EQ(i.intensity != nullptr, hasIntensity);
    }
}

TEST_F(DebugSurfaceTest, RefusesWhatIsNoHeightMap) {
    EXPECT_NE(load(scratch.path("missing")).status, 1);
    EXPECT_NE(load(store(25, 2)).status, 1); // an intensity of another size
    ASSERT_EQ(zSave5(mapOfRows<z16s>({{1}}), path.c_str()), 1);
    EXPECT_NE(load(path).status, 1); // a map without a tree
}

TEST_F(DebugSurfaceTest, FindsTheMapsOfSensorsAndFrames) {
    Owned<zDataTree> tree;
    zDataItem* root = nullptr;
    ASSERT_EQ(zDataTree_Construct(tree.out(), nullptr), 1);
    ASSERT_EQ(zDataTree_Add(tree, nullptr, "RawSurface", &root), 1);
    const Owned<zArray2> data = mapOfRows<z16s>({{1, 2}}), bytes = mapOfRows<z8u>({{3, 4}});
    RvoArrayedDataItem item;
    item.scale = {0.1, 0.2, 0.3}, item.offset = {4, 5, 6}, item.coordinate = pose;
    item.data = data, item.intensity = bytes, item.hasIntensity = 1;
    item.sensorIndex = 2, item.frameIndex = 5;
    ASSERT_EQ(RvoDebugSurfaceIO_WriteArrayedDataToDataTree(tree, &item), 1);

    RvoArrayedDataItem read;
    read.sensorIndex = 2, read.frameIndex = 5;
    ASSERT_EQ(RvoDebugSurfaceIO_ReadDataFromDataTree(tree, &read), 1);
    const Owned<zArray2> readData(read.data), readIntensity(read.intensity);
    EXPECT_EQ(rowsOf<z16s>(readData), rowsOf<z16s>(data));
    EXPECT_EQ(rowsOf<z8u>(readIntensity), rowsOf<z8u>(bytes));
    EXPECT_TRUE(read.scale.z == 0.3 && read.offset.x == 4 && read.coordinate.C == 6);

    RvoArrayedDataItem other;
    other.sensorIndex = 3, other.frameIndex = 5, other.offset.x = 9;
    EXPECT_EQ(RvoDebugSurfaceIO_ReadDataFromDataTree(tree, &other), 0);
    EXPECT_TRUE(other.scale.x == 1 && other.offset.x == 0 && !other.data);

    // Levels for sensor 0 and frame 0 may be missing.
    const std::pair<const char*, z32s> keys[] = {
        {"Count", 1}, {"Sensor3\\Count", 2}, {"Frame2\\Count", 3}, {"Frame2\\Sensor3\\Count", 4}};
    for (const auto& [key, value] : keys) zDataTree_SetChild32s(tree, root, key, value);
    const z32s places[][3] = {{0, 0, 1}, {0, 3, 2}, {2, 0, 3}, {2, 3, 4}, {2, 1, 0}, {1, 0, 0}};
    for (const auto& [frame, sensor, expected] : places) {
        z32s value = 0;
        EXPECT_EQ(RvoDebugSurfaceIO_ReadDataTreeInteger32Item(tree, root, "Count", frame, sensor, &value),
                  expected > 0);
        EXPECT_EQ(value, expected) << frame << ' ' << sensor;
    }
}

TEST_F(DebugSurfaceTest, ExportsPointClouds) {
    const Owned<zArray2> points = mapFrom<zPoint3d16s>(2, 3, [](z64s y, z64s x) {
        return zPoint3d16s{z16s(x), z16s(y), 5};
    });
    ASSERT_EQ(RvoDebugSurfaceIO_ExportPointCloudToPcfs(points, nullptr, 0x100000, 0, 3, 2, {0.1, 0.2, 0.3},
                                                       {4, 5, 6}, pose, path.c_str()),
              1);
    Owned<zDataTree> tree;
    ASSERT_EQ(zLoad6(tree.out(), path.c_str(), nullptr), 1);
    EXPECT_STREQ(zDataTree_ItemName(tree, zDataTree_Root(tree)), "RawSurface");
    RvoArrayedDataItem item;
    item.frameIndex = 3;
    ASSERT_EQ(RvoDebugSurfaceIO_ReadDataFromDataTree(tree, &item), 1);
    const Owned<zArray2> data(item.data);
    EXPECT_EQ(mapOf<zPoint3d16s>(data).at(1, 2).x, 2);
    EXPECT_TRUE(item.scale.y == 0.2 && item.offset.y == 5 && item.coordinate.X == 0);
}

TEST_F(DebugSurfaceTest, ExportsHeightMapFiles) {
    ASSERT_EQ(RvoDebugSurfaceIO_ExportHeightMapToOmc(heights, nullptr, 0, 0, 3, 2, {0.5, 0.25, 0.125}, {},
                                                     pose, path.c_str()),
              1);
    Owned<RvoSurfaceOmc> omc;
    ASSERT_EQ(RvoSurfaceOmc_Load(omc.out(), path.c_str()), 1);
    EXPECT_EQ(rowsOf<z32s>(RvoSurfaceOmc_Data(omc)), (std::vector<std::vector<z32s>>{{1, 2, 3}, {4, 5, 6}}));
    EXPECT_EQ(RvoSurfaceOmc_Scale(omc).y, 0.25);
}

// ---- pictures

TEST(GeomBitmapTest, ShowsHeightsInColours) {
    const auto height = [](z64s y, z64s x) { return 100 * x + 10000 * (y / 8); };
    Owned<RvoPalette> palette;
    ASSERT_EQ(RvoPalette_Construct(palette.out(), nullptr), 1);
    const auto colours = itemsOf<z32u>(RvoPalette_palArray(palette, paletteDifference));
    const Scratch scratch;
    const Owned<zArray2> maps[] = {mapFrom<z16s>(16, 40, height), mapFrom<z32s>(16, 40, height),
                                   mapFrom<z32f>(16, 40, height)};
    for (const Owned<zArray2>& map : maps) {
        ASSERT_EQ(RvoGeomCommon_StoreHeightmapToBitmap(map, {1, 1, 1}, scratch.path("map.png").c_str()), 1);
        Owned<zImage> image;
        ASSERT_EQ(zImage_Import(image.out(), scratch.path("map.png").c_str(), nullptr), 1);
        const Map<zRgb> pixels = pixelsOf<zRgb>(image);
        ASSERT_TRUE(pixels.columns == 40 && pixels.rows == 16);
        const auto wordAt = [&](z64s y, z64s x) {
            const zRgb pixel = pixels.at(y, x);
            return z32u(pixel.red) << 16 | z32u(pixel.green) << 8 | pixel.blue;
        };
        EXPECT_EQ(wordAt(0, 0), colours[0] & 0xFFFFFF); // the lowest heights come first
        EXPECT_EQ(wordAt(15, 39), colours[255] & 0xFFFFFF);
    }
}

TEST(GeomBitmapTest, PaintsAFrame) {
    std::vector<z8u> picture(20 * 24 * 3, 1);
    const auto at = [&](int row, int column) {
        const z8u* p = &picture[z64u(row * 24 + column) * 3];
        return p[0] << 16 | p[1] << 8 | p[2];
    };
    ASSERT_EQ(RvoGeomCommon_DrawBorderLines(picture.data(), 24, 20), 1);
    const struct {
        int row, column, colour;
    } cases[] = {
        {10, 12, 0x010101}, {14, 5, 0x160C0B},  {14, 6, 0x010101},  // beside the corner at the last rows
        {19, 7, 0x57423E},  {19, 12, 0x56413D}, {15, 12, 0x0F0807}, // along them
        {0, 0, 0x523D39},   {0, 5, 0x55403C},   {6, 5, 0x110908},   {7, 5, 0x010101},
        {10, 0, 0x523D39},  {10, 4, 0x0A0505},  {10, 23, 0x55403C}, {9, 19, 0x3D2826},
        {0, 12, 0x55403C},  {3, 12, 0x75605C},  {11, 18, 0x060303}};
    for (const auto& [row, column, colour] : cases)
        EXPECT_EQ(at(row, column), colour) << row << ' ' << column;
    EXPECT_EQ(RvoGeomCommon_DrawBorderLines(nullptr, 24, 20), 0);
    EXPECT_EQ(RvoGeomCommon_DrawBorderLines(picture.data(), 11, 20), 0);
}

TEST(GeomBitmapTest, LeavesOutOtherMaps) {
    zImage* image = nullptr;
    EXPECT_EQ(RvoGeomCommon_CreateBitmap(&image, mapOfRows<z8u>({{1}}), {1, 1, 1}), 1);
    EXPECT_EQ(image, nullptr);
}

}
