#include "InfoManage/Items/MapStore.h"
#include "MeshData/MeshFiles.h"

#include "MeshData/Files/RvOGeomBcdIO.h"

namespace {

constexpr size_t settingsStart = 20, recordsStart = 252;

class MeshFileTest : public testing::Test {
protected:
    std::string store(RvoGeomBcd* mesh) {
        EXPECT_EQ(RvoGeomBcd_Store(mesh, path("mesh.bcd").c_str(), 0), 1);
        return scratch.read("mesh.bcd");
    }
    Owned<RvoGeomBcd> load(const std::string& bytes, RvoElementMapIO* map = nullptr, zBool withMap = 0) {
        Owned<RvoGeomBcd> mesh;
        scratch.write("load.bcd", bytes);
        EXPECT_EQ(RvoGeomBcd_Load(mesh.out(), path("load.bcd").c_str(), map, withMap), 1);
        return mesh;
    }
    std::string path(const char* name) const { return scratch.path(name); }

    Scratch scratch;
};

void expectSameSurface(RvoGeomBcd* mesh, RvoGeomBcd* expected) {
    const auto a = verticesOf(mesh), b = verticesOf(expected);
    const auto f = facetsOf(mesh), g = facetsOf(expected);
    ASSERT_EQ(a.size(), b.size());
    ASSERT_EQ(f.size(), g.size());
    for (size_t i = 0; i < a.size(); ++i) ASSERT_TRUE(isAt(a[i], toDouble(b[i]), 0.00006)) << i;
    EXPECT_EQ(std::memcmp(f.data(), g.data(), f.size() * sizeof f[0]), 0);
}

TEST_F(MeshFileTest, GivesBackSurfacePoseAndColours) {
    for (const z8u mode : {1, 3}) {
        const Owned<RvoGeomBcd> mesh = gridMesh(9, 5, dunes);
        RvoGeomBcd_InitVertexTexture(mesh, mode);
        const auto colours = items<zRgb>(RvoGeomBcd_VertexTexture(mesh));
        for (z32s i = 0; i < colours.count; ++i) colours[i] = {z8u(i), z8u(2 * i), z8u(5 * i), 9};
        RvoGeomBcd_Params(mesh)->transform = {0, -1, 0, 4, 1, 0, 0, 5, 0, 0, 1, 6};
        const Owned<RvoGeomBcd> loaded = load(store(mesh));
        expectSameSurface(loaded, mesh);
        EXPECT_EQ(std::memcmp(RvoGeomBcd_Params(loaded), RvoGeomBcd_Params(mesh), sizeof(RvoGeomBcdSettings)),
                  0);
        const zRgb c = items<zRgb>(RvoGeomBcd_VertexTexture(loaded))[40];
        EXPECT_EQ(c.red, 200);
        EXPECT_EQ(c.green, mode == 1 ? 200 : 80);
        EXPECT_EQ(c.blue, mode == 1 ? 200 : 40);
        EXPECT_GT(items<zPoint3d32f>(RvoGeomBcd_VertexNormal(loaded))[20].z, 0.5);
    }
}

TEST_F(MeshFileTest, GivesBackTexture) {
    const Owned<RvoGeomBcd> mesh = gridMesh(6, 4, dunes);
    zImage* image = nullptr;
    ASSERT_EQ(zImage_Construct(&image, typeOf<zRgb>(), 50, 30, nullptr), 1);
    for (zRgb& pixel : Items<zRgb>{static_cast<zRgb*>(zImage_Data(image)), 1500}) pixel = {200, 100, 50, 0};
    RvoGeomBcd_SetTextureImage(mesh, image);
    RvoGeomBcd_Params(mesh)->TextureUVCount = 70; // more than vertices
    RvoGeomBcd_InitTextureUV(mesh);
    RvoGeomBcd_SetTextureUVCount(mesh, 70);
    const auto points = items<zPoint32f>(RvoGeomBcd_TextureUV(mesh));
    for (z32s i = 0; i < 70; ++i) points[i] = {i * 0.5f + 0.07f, i * 0.25f};
    const auto corners = items<RvoBcdFacet>(RvoGeomBcd_TextureFacet(mesh));
    for (z32s i = 0; i < corners.count; ++i) corners[i] = {2 * i, 2 * i + 1, 69};
    corners[7].b = 70; // there is none

    const Owned<RvoGeomBcd> loaded = load(store(mesh));
    EXPECT_EQ(RvoGeomBcd_TextureUVCount(loaded), 70);
    EXPECT_NEAR(items<zPoint32f>(RvoGeomBcd_TextureUV(loaded))[69].x, 34.5, 1e-4);
    EXPECT_NEAR(items<zPoint32f>(RvoGeomBcd_TextureUV(loaded))[69].y, 17.2, 1e-4);
    const auto loadedCorners = items<RvoBcdFacet>(RvoGeomBcd_TextureFacet(loaded));
    EXPECT_EQ(loadedCorners[8].b, 17);
    EXPECT_EQ(loadedCorners[7].b, 0);
    ASSERT_TRUE(RvoGeomBcd_HasTextureImage(loaded));
    EXPECT_EQ(zImage_Width(RvoGeomBcd_TextureImage(loaded)), 50);
    const auto* pixel = static_cast<zRgb*>(zImage_Pixel(RvoGeomBcd_TextureImage(loaded), 20, 10));
    EXPECT_NEAR(pixel->blue, 200, 4);
    EXPECT_NEAR(pixel->red, 50, 4);
}

TEST_F(MeshFileTest, GivesBackDeviations) {
    const Owned<RvoGeomBcd> mesh = gridMesh(6, 4, dunes, RvoBcdContent_VertexCurvature);
    RvoGeomBcd_SetVertexCurvatureState(mesh, 1);
    const auto records = items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    for (z32s i = 0; i < 8; ++i) records[i] = {i - 4, RvoBcdFlag_HasDeviation, 0, 0};
    const Owned<RvoGeomBcd> loaded = load(store(load(store(mesh))));
    const z32s expected[] = {-4, -3, -2, 0, 0, 1, 2, 3, 0}; // files know no -1
    for (z32s i = 0; i < 9; ++i) {
        EXPECT_EQ(items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(loaded))[i].Value, expected[i]);
        EXPECT_EQ(items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(loaded))[i].State,
                  i < 8 ? RvoBcdFlag_HasDeviation : 0u);
    }
    // Vertex 1 has the corners of facets 0, 2 and 3.
    EXPECT_EQ(items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(loaded))[1].Value, (-4 - 2 + 0) / 3);
    EXPECT_NEAR(items<z32f>(RvoGeomBcd_VertexCurvature(loaded))[1], -0.0002, 1e-9);
    EXPECT_TRUE(RvoGeomBcd_HasCurvature(loaded));
}

TEST_F(MeshFileTest, ReadsOlderVersions) {
    const Owned<RvoGeomBcd> mesh = gridMesh(9, 5, dunes);
    std::string bytes = store(mesh);
    for (const char* tag : {"TRV_BCD_1.2", "TRV_BCD_1.4", "TRV_BCD_2.0"}) {
        std::memcpy(&bytes[0], tag, 12);
        std::memset(&bytes[12], 0x55, 8);
        expectSameSurface(load(bytes), mesh);
    }

    std::memcpy(&bytes[0], "TRV_BCD_1.0", 12);
    std::string old(232, 0);
    const auto put = [&](size_t at, auto value) { setValue(old, at, value); };
    put(0, 45), put(4, 64), put(8, 0.0001f), put(12, 0.25f);
    put(16, 11), put(20, 12), put(24, 13), put(28, 14), put(32, 3);
    put(40, 1), put(48, 7); // texture coordinates, vertex normals
    put(56 + 8 * 3, 2.5), put(152, 1);
    bytes.replace(settingsStart, 232, old);
    const Owned<RvoGeomBcd> loaded = load(bytes);
    expectSameSurface(loaded, mesh);
    const RvoGeomBcdSettings& settings = *RvoGeomBcd_Params(loaded);
    EXPECT_EQ(settings.DataInitMode, RvoBcdContent_TextureUV | RvoBcdContent_VertexNormals);
    EXPECT_EQ(settings.scale.y, 0.25f);
    EXPECT_EQ(settings.scale.z, 0.0001f);
    EXPECT_EQ(settings.fieldSize.y, 12);
    EXPECT_EQ(settings.ImageSizeX, 13);
    EXPECT_EQ(settings.TextureMode, 3);
    EXPECT_EQ(settings.transform.tx, 2.5);
    EXPECT_EQ(settings.sortMode, 1);

    std::memcpy(&bytes[0], "TRV_BCD_9.9", 12);
    scratch.write("other.bcd", bytes);
    RvoGeomBcd* none = mesh;
    EXPECT_EQ(RvoGeomBcd_Load(&none, path("other.bcd").c_str(), nullptr, 0), -999);
    EXPECT_EQ(none, nullptr);
}

TEST_F(MeshFileTest, CarriesAJob) {
    MapStore job;
    job.add(RvoItemType_Point, RvoCommand_PointTouch);
    job.add(RvoItemType_Line, RvoCommand_LineFromPoints);
    const Owned<RvoGeomBcd> mesh = gridMesh(9, 5, dunes), alone = emptyMesh(0, 0);
    for (RvoGeomBcd* stored : {mesh.get(), alone.get()}) {
        RvoGeomBcd_SetElementMapIO(stored, job);
        const std::string bytes = store(stored);
        const auto itemsIn = [](RvoGeomBcd* loaded) {
            return zArrayList_Count(RvoGeomBcd_ElementMap(loaded));
        };
        EXPECT_EQ(itemsIn(load(bytes, nullptr, 1)), 2);
        EXPECT_EQ(itemsIn(load(bytes, nullptr, 0)), 0);
        MapStore other;
        const Owned<RvoGeomBcd> loaded = load(bytes, other, 1);
        EXPECT_EQ(RvoGeomBcd_ElementMapIO(loaded), static_cast<RvoElementMapIO*>(other));
        EXPECT_EQ(itemsIn(loaded), 2);
        EXPECT_EQ(RvoGeomBcd_Params(loaded)->elementCount, 2);
    }
}

TEST_F(MeshFileTest, StoresOnlyWhatCanBeLoaded) {
    struct {
        const char* what;
        z64f height, width;
        zResult status;
    } const cases[] = {{"flat", 0, 1, 0},
                       {"thin", 0.0009, 1, 0},
                       {"low", 0.0013, 1, 1},
                       {"wide", 1, 2600, 0},
                       {"long", 1, 2400, 1}};
    for (const auto& c : cases) {
        const Owned<RvoGeomBcd> mesh = gridMesh(9, 5, [&](z32s x, z32s) { return x == 3 ? c.height : 0; });
        for (zPoint3d32f& p : items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))) p.x *= z32f(c.width);
        scratch.write("mesh.bcd", "old");
        EXPECT_EQ(RvoGeomBcd_Store(mesh, path("mesh.bcd").c_str(), 0), c.status) << c.what;
        EXPECT_EQ(scratch.read("mesh.bcd") == "old", c.status == 0) << c.what;
        if (c.status == 1) load(scratch.read("mesh.bcd"));
    }
    const Owned<RvoGeomBcd> mesh = gridMesh(9, 5, dunes);
    items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))[4].y = std::nanf("");
    EXPECT_EQ(RvoGeomBcd_Store(mesh, path("nan.bcd").c_str(), 0), 0);
    EXPECT_FALSE(std::filesystem::exists(path("nan.bcd")));
}

TEST_F(MeshFileTest, SurvivesDamage) {
    const Owned<RvoGeomBcd> mesh = gridMesh(9, 5, dunes);
    zImage* image = nullptr;
    ASSERT_EQ(zImage_Construct(&image, typeOf<z8u>(), 8, 8, nullptr), 1);
    RvoGeomBcd_SetTextureImage(mesh, image);
    RvoGeomBcd_TextureUV(mesh);
    RvoGeomBcd_TextureFacet(mesh);
    const std::string bytes = store(mesh);
    loadDamaged(scratch, "damaged.bcd", bytes, recordsStart + 40, [](RvoGeomBcd** loaded, const char* path) {
        return RvoGeomBcd_Load(loaded, path, nullptr, 1);
    });
}

TEST_F(MeshFileTest, ImportsOtherFiles) {
    std::string bytes(76, 0);
    const z64f points[][3] = {{0, 0, 0}, {100, 0, 1}, {100, 50, 0}, {0, 50, 2}};
    const z32s facets[][3] = {{0, 1, 2}, {0, 2, 3}, {0, 2, 4}};
    setValue(bytes, 48, 4);
    setValue(bytes, 52, 3);
    bytes.append(reinterpret_cast<const char*>(points), sizeof points);
    bytes.append(reinterpret_cast<const char*>(facets), sizeof facets);
    scratch.write("part.3D3", bytes);
    scratch.write("part.stl", bytes);
    Owned<RvoGeomBcd> mesh;
    EXPECT_EQ(RvoGeomBcd_Import3D3(mesh.out(), path("part.stl").c_str()), 0);
    ASSERT_EQ(RvoGeomBcd_Import3D3(mesh.out(), path("part.3D3").c_str()), 1);
    EXPECT_EQ(RvoGeomBcd_LateralScale(mesh), 0.05f);
    EXPECT_EQ(RvoGeomBcd_Params(mesh)->fieldSize.x, 2000);
    EXPECT_EQ(RvoGeomBcd_Params(mesh)->fieldSize.y, 1000);
    loadDamaged(scratch, "damaged.3d3", bytes, 76, RvoGeomBcd_Import3D3);
}

TEST_F(MeshFileTest, MarksSortedMeshes) {
    const Owned<RvoGeomBcd> mesh = gridMesh(9, 5, dunes), empty = emptyMesh(0, 0);
    EXPECT_EQ(RvoGeomBcd_SortBcdStructure(mesh), 1);
    EXPECT_EQ(RvoGeomBcd_SortBcdStructure(empty), 1);
    EXPECT_EQ(RvoGeomBcd_IsSorted(mesh), 1);
    EXPECT_EQ(RvoGeomBcd_IsSorted(empty), 0);
}

}
