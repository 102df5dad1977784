#include "MeshData/MeshFiles.h"

#include "MeshData/Files/RvoGeomObjIO.h"
#include "MeshData/Files/RvoGeomStl.h"

#include <chrono>
#include <sstream>

namespace {

class ObjTest : public testing::Test {
protected:
    Owned<RvoGeomBcd> load(const std::string& text) {
        Owned<RvoGeomBcd> mesh;
        scratch.write("load.obj", text);
        EXPECT_EQ(RvoGeomBcd_LoadObjFile(mesh.out(), scratch.path("load.obj").c_str(), -1), 1);
        return mesh;
    }
    // A picture of its column and row numbers.
    template <class T> void writeImage(const char* name, z64s width, z64s height) {
        Owned<zImage> image;
        ASSERT_EQ(zImage_Construct(image.out(), typeOf<T>(), width, height, nullptr), 1);
        for (z64s y = 0; y < height; ++y)
            for (z64s x = 0; x < width; ++x) {
                auto* pixel = static_cast<z8u*>(zImage_Pixel(image, x, y));
                pixel[0] = z8u(x);
                if (sizeof(T) == 4) pixel[1] = z8u(y), pixel[2] = 77;
            }
        ASSERT_EQ(zImage_Export(image, scratch.path(name).c_str()), 1);
    }

    Scratch scratch;
};

const std::string corners = "v 0 0 0\nv 3 0 0\nv 3 2 1\nv 0 2 1\nv -1 1 0\n";

TEST_F(ObjTest, ReadsFacesOfOtherPrograms) {
    using Facets = std::vector<std::vector<z32s>>;
    const struct {
        const char* what;
        std::string text;
        Facets facets;
    } cases[] = {
        {"polygon", corners + "f 1 2 3 4 5\n", {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}}},
        {"hollow polygon",
         "f 1 2 3 4 5\nv 0 0 0\nv 4 0 0\nv 4 3 0\nv 3 1 0\nv 0 1 0\n",
         {{4, 0, 1}, {1, 2, 3}, {3, 4, 1}}},
        {"relative",
         "v 0 0 0\nv 3 0 0\nv 3 2 1\nf -3 -2 -1\nv 0 2 1\nf -4/-1 -2//-9 -1/3/4",
         {{0, 1, 2}, {0, 2, 3}}},
        {"forward", "f 1 2 3\n" + corners, {{0, 1, 2}}},
        {"odd spacing",
         "\xEF\xBB\xBF\r\n  v\t0 0   0 1.0\r\n" + corners + "\tf  2/ 3/ \\\r\n 4/  # quad\r\n",
         {{1, 2, 3}}},
        {"no such vertex", corners + "f 1 2 9\nf 0 1 2\nf 1 2\nfo 1 2 3", {{0, 0, 0}, {0, 0, 0}, {0, 1, 2}}},
        {"against the normals",
         "vn 0 0 -1\nvn 0 0 1\n" + corners + "f 1//1 2//1 3//1\nf 1//2 2//2 3//2\nf 1//1 2//1 3//7",
         {{0, 2, 1}, {0, 1, 2}, {0, 1, 2}}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Facets facets;
        const Owned<RvoGeomBcd> mesh = load(c.text);
        for (const RvoBcdFacet f : facetsOf(mesh)) facets.push_back({f.a, f.b, f.c});
        EXPECT_EQ(facets, c.facets);
        EXPECT_FALSE(RvoGeomBcd_HasTextureUV(mesh));
    }
    EXPECT_TRUE(isAt(verticesOf(load("v 1.5 2\nv 1 x -1e1"))[0], {1.5, 2, 0}));
    EXPECT_TRUE(isAt(verticesOf(load("v 1.5 2\nv 1 x -1e1"))[1], {1, 0, -10}));
}

TEST_F(ObjTest, PutsTexturesSideBySide) {
    writeImage<z8u>("grey.bmp", 100, 50);
    writeImage<zRgb>("colour.png", 200, 80);
    scratch.write("my part.mtl", "newmtl first\nmap_Kd C:\\images\\grey.bmp\nnewmtl plain\nKd 1 1 1\n"
                                 "newmtl second one \r\nmap_Kd colour.png\n");
    const Owned<RvoGeomBcd> mesh = load("mtllib my part.mtl\n" + corners +
                                        "vt 0.5 0.25\nvt 0.1 0.9\nvt 1 0\nusemtl first\nf 1/2 2/2 3/2\n"
                                        "usemtl second one\nvn 0 0 -1\nf 1/1/1 2/3/1 3/9/1\n");
    ASSERT_TRUE(RvoGeomBcd_HasTextureImage(mesh));
    EXPECT_EQ(RvoGeomBcd_ImageSizeX(mesh), 300);
    EXPECT_EQ(RvoGeomBcd_ImageSizeY(mesh), 80);
    const auto pixel = [&](z64s x, z64s y) {
        const auto* p = static_cast<z8u*>(zImage_Pixel(RvoGeomBcd_TextureImage(mesh), x, y));
        return std::vector<z32s>{p[0], p[1], p[2]};
    };
    EXPECT_EQ(pixel(7, 49), (std::vector{7, 7, 7}));
    EXPECT_EQ(pixel(7, 50), (std::vector{0, 0, 0}));
    EXPECT_EQ(pixel(107, 79), (std::vector{7, 79, 77}));
    const auto uv = items<zPoint32f>(RvoGeomBcd_TextureUV(mesh));
    EXPECT_NEAR(uv[0].x, 200, 1e-3);
    EXPECT_NEAR(uv[0].y, 60, 1e-3);
    EXPECT_NEAR(uv[1].x, 10, 1e-3);
    EXPECT_NEAR(uv[1].y, 5, 1e-3);
    EXPECT_EQ(uv[2].y, 79); // the lower edge still shows the last row
    // The facet was turned around, and its texture with it. There is no coordinate 9.
    const RvoBcdFacet turned = facetsOf(mesh)[1],
                      texture = items<RvoBcdFacet>(RvoGeomBcd_TextureFacet(mesh))[1];
    EXPECT_EQ(turned.b, 2);
    EXPECT_EQ(texture.b, 0);
    EXPECT_EQ(texture.c, 2);
}

TEST_F(ObjTest, GivesBackTexturedSurfaces) {
    const Owned<RvoGeomBcd> mesh = gridMesh(6, 4, dunes);
    zImage* image = nullptr;
    ASSERT_EQ(zImage_Construct(&image, typeOf<zRgb>(), 64, 32, nullptr), 1);
    static_cast<zRgb*>(zImage_Pixel(image, 5, 9))->green = 123;
    RvoGeomBcd_SetTextureImage(mesh, image);
    const auto uv = items<zPoint32f>(RvoGeomBcd_TextureUV(mesh));
    for (z32s i = 0; i < uv.count; ++i) uv[i] = {2.f * z32f(i), z32f(i) + 1};
    ASSERT_EQ(RvoGeomBcd_StoreObjFile(mesh, scratch.path("my part.obj").c_str()), 1);
    EXPECT_NE(scratch.read("my part.obj").find("\r\nmtllib my part.mtl\r\n"), std::string::npos);
    EXPECT_NE(scratch.read("my part.mtl").find("map_Kd my part.bmp\r\n"), std::string::npos);

    Owned<RvoGeomBcd> loaded;
    ASSERT_EQ(RvoGeomBcd_LoadObjFile(loaded.out(), scratch.path("my part.obj").c_str(), -1), 1);
    const auto a = facetsOf(loaded), b = facetsOf(mesh);
    ASSERT_EQ(a.size(), b.size());
    EXPECT_EQ(std::memcmp(a.data(), b.data(), a.size() * sizeof a[0]), 0);
    EXPECT_TRUE(isAt(verticesOf(loaded)[13], toDouble(verticesOf(mesh)[13]), 1e-5));
    ASSERT_TRUE(RvoGeomBcd_HasTextureImage(loaded));
    EXPECT_EQ(static_cast<zRgb*>(zImage_Pixel(RvoGeomBcd_TextureImage(loaded), 5, 9))->green, 123);
    EXPECT_NEAR(items<zPoint32f>(RvoGeomBcd_TextureUV(loaded))[13].x, 26, 1e-3);
    EXPECT_NEAR(items<zPoint32f>(RvoGeomBcd_TextureUV(loaded))[13].y, 14, 1e-3);

    RvoGeomBcd_DeleteTextureImage(mesh);
    ASSERT_EQ(RvoGeomBcd_StoreObjFile(mesh, scratch.path("plain.obj").c_str()), 1);
    EXPECT_NE(scratch.read("plain.obj").find("\r\nf 1//1 2//2 8//8\r\n"), std::string::npos);
    EXPECT_EQ(scratch.read("plain.obj").find("vt"), std::string::npos);
    EXPECT_EQ(scratch.read("plain.mtl").find("map"), std::string::npos);
    EXPECT_EQ(RvoGeomBcd_StoreObjFile(mesh, scratch.path("no/part.obj").c_str()), 0);
}

// The normals of our own files are means over all facets of a vertex, which some of these oppose.
TEST_F(ObjTest, KeepsFacetsAtSharpEdges) {
    const Owned<RvoGeomBcd> roof = roofMesh();
    ASSERT_EQ(RvoGeomBcd_StoreObjFile(roof, scratch.path("roof.obj").c_str()), 1);
    const std::string text = scratch.read("roof.obj");
    EXPECT_NEAR(volumeInside(load(text)), roofVolume, 0.01);

    // Written the wrong way round, all of them are turned.
    std::string turned;
    std::istringstream lines(text);
    for (std::string line, a, b, c; std::getline(lines, line); turned += line + "\n") {
        if (line.rfind("f ", 0) != 0) continue;
        std::istringstream(line.substr(2)) >> a >> b >> c;
        line = "f " + a + " " + c + " " + b;
    }
    EXPECT_NEAR(volumeInside(load(turned)), roofVolume, 0.01);
}

TEST_F(ObjTest, SmallMeshesHaveNormals) {
    const Owned<RvoGeomBcd> cube =
        load("v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nv 0 0 1\nv 1 0 1\nv 1 1 1\nv 0 1 1\n"
             "f 1 4 3 2\nf 5 6 7 8\nf 1 2 6 5\nf 2 3 7 6\nf 3 4 8 7\nf 4 1 5 8\n");
    const auto expectNormals = [&](const char* name, const char* keyword, long count) {
        std::istringstream words(scratch.read(name));
        long found = 0;
        for (std::string word; words >> word;) {
            if (word != keyword) continue;
            zPoint3d64f normal;
            words >> normal.x >> normal.y >> normal.z;
            EXPECT_NEAR(lengthOf(normal), 1, 1e-5) << name;
            ++found;
        }
        EXPECT_EQ(found, count) << name;
    };
    ASSERT_EQ(RvoGeomBcd_StoreObjFile(cube, scratch.path("cube.obj").c_str()), 1);
    ASSERT_EQ(RvoGeomBcd_StoreStl(cube, scratch.path("cube.stl").c_str(), RvoStlKind_Text), 1);
    expectNormals("cube.obj", "vn", 8);
    expectNormals("cube.stl", "normal", 12);
}

// Many programs give each face vertices of its own. Then a surface isn't torn along all of its edges.
TEST_F(ObjTest, FacesMeetAtEqualVertices) {
    const z32s corners[8][3] = {{0, 0, 0}, {4, 0, 0}, {4, 3, 0}, {0, 3, 0},
                                {0, 0, 2}, {4, 0, 2}, {4, 3, 2}, {0, 3, 2}};
    const z32s faces[6][4] = {{0, 3, 2, 1}, {4, 5, 6, 7}, {0, 1, 5, 4},
                              {1, 2, 6, 5}, {2, 3, 7, 6}, {3, 0, 4, 7}};
    std::ostringstream text;
    for (const auto& face : faces) {
        for (const z32s corner : face) {
            const auto& [x, y, z] = corners[corner];
            text << "v " << x << ' ' << y << ' ' << z << '\n';
        }
        text << "f -4 -3 -2 -1\n";
    }
    const Owned<RvoGeomBcd> box = load(text.str());
    EXPECT_EQ(RvoGeomBcd_VertexCount(box), 8);
    EXPECT_EQ(RvoGeomBcd_FacetCount(box), 12);
    EXPECT_NEAR(volumeInside(box), 24, 1e-4);
}

// Each would load all images again.
TEST_F(ObjTest, ReadsARepeatedMaterialFileOnce) {
    writeImage<zRgb>("large.bmp", 2000, 2000);
    scratch.write("part.mtl", "newmtl a\nmap_Kd large.bmp\n");
    std::string text;
    for (z32s i = 0; i < 2000; ++i) text += "mtllib part.mtl\n";
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(RvoGeomBcd_HasTextureImage(load(text + corners + "vt 0 1\nf 1/1 2/1 3/1\n")));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

TEST_F(ObjTest, SurvivesDamage) {
    writeImage<z8u>("grey.bmp", 10, 5);
    scratch.write("part.mtl", "newmtl a\nmap_Kd grey.bmp\n");
    const std::string text =
        "mtllib part.mtl\nusemtl a\n" + corners + "vt 0 1\nvn 0 0 1\nf 1/1/1 2/1/1 -1/-1/-1 -2/-2\n";
    loadDamaged(scratch, "damaged.obj", text, text.size(),
                [](RvoGeomBcd** mesh, const char* path) { return RvoGeomBcd_LoadObjFile(mesh, path, -1); });
    Owned<RvoGeomBcd> none;
    EXPECT_EQ(RvoGeomBcd_LoadObjFile(none.out(), scratch.path("missing.obj").c_str(), -1), 0);
}

// The texture's coordinates go with the surface: here they are its x and y.
TEST_F(ObjTest, RefinesTexturedSurfaces) {
    const Owned<RvoGeomBcd> mesh = gridMesh(9, 6, dunes);
    zImage* image = nullptr;
    ASSERT_EQ(zImage_Construct(&image, typeOf<zRgb>(), 64, 32, nullptr), 1);
    RvoGeomBcd_SetTextureImage(mesh, image);
    const auto vertices = verticesOf(mesh);
    for (size_t i = 0; i < vertices.size(); ++i)
        items<zPoint32f>(RvoGeomBcd_TextureUV(mesh))[z64s(i)] = {4 * vertices[i].x, 4 * vertices[i].y + 1};
    ASSERT_EQ(RvoGeomBcd_StoreObjFile(mesh, scratch.path("part.obj").c_str()), 1);

    Owned<RvoGeomBcd> loaded;
    ASSERT_EQ(RvoGeomBcd_LoadObjFile(loaded.out(), scratch.path("part.obj").c_str(), 9), 1);
    const auto facets = facetsOf(loaded);
    const auto finer = verticesOf(loaded);
    EXPECT_GT(facets.size(), 4u * 80);
    for (size_t i = 0; i < facets.size(); ++i) {
        const z32s texture = items<RvoBcdFacet>(RvoGeomBcd_TextureFacet(loaded))[z64s(i)].c;
        ASSERT_LT(texture, RvoGeomBcd_TextureUVCount(loaded));
        const zPoint32f at = items<zPoint32f>(RvoGeomBcd_TextureUV(loaded))[texture];
        EXPECT_NEAR(at.x, 4 * finer[size_t(facets[i].c)].x, 0.01);
        EXPECT_NEAR(at.y, 4 * finer[size_t(facets[i].c)].y + 1, 0.01);
    }
}

}
