#include "MeshData/MeshFiles.h"

#include "MeshData/Planes/RvoBcdCurvature.h"
#include "MeshData/Repair/RvoGeomBcdSmooth.h"
#include "MeshData/RvoGeomBcdDeviation.h"

#include <cmath>
#include <random>

namespace {

constexpr z64f radius = 10;
constexpr zPoint3d64f centre = {300, -200, 50};

// Mean distance to the centre, less the radius, and the spread.
std::pair<z64f, z64f> sphereErrors(RvoGeomBcd* mesh) {
    z64f sum = 0, squares = 0;
    const auto vertices = verticesOf(mesh);
    for (const zPoint3d32f p : vertices) {
        const z64f error = lengthOf(toDouble(p) - centre) - radius;
        sum += error;
        squares += error * error;
    }
    const z64f mean = sum / z64f(vertices.size());
    return {mean, std::sqrt(squares / z64f(vertices.size()) - mean * mean)};
}

void addNoise(RvoGeomBcd* mesh, z64f spread) {
    std::mt19937 random(7);
    std::normal_distribution<z64f> noise(0, spread);
    for (zPoint3d32f& p : items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh)))
        p = toFloat(centre + (1 + noise(random) / radius) * (toDouble(p) - centre));
}

enum Way { fast2, fast5, full2, full2Lateral };
zResult smooth(RvoGeomBcd* mesh, Way way) {
    switch (way) {
    case fast2:
        return RvoGeomBcd_SmoothFast(mesh, 2, 0.75, 0);
    case fast5:
        return RvoGeomBcd_SmoothFast(mesh, 5, 0.75, 0);
    default:
        return RvoGeomBcd_Smooth(mesh, 2, way == full2Lateral, 0);
    }
}

// On a sphere with edges of length h, vertices lie h^2 / 3r above the centres of their facets. Each pass
// takes three quarters of that away, and no more.
TEST(MeshSmoothingTest, KeepsSpheresAndTakesNoiseAway) {
    for (const Way way : {fast2, fast5, full2, full2Lateral}) {
        SCOPED_TRACE(way);
        const Owned<RvoGeomBcd> mesh = sphereMesh(radius, centre, 6);
        const z64f edge = 0.297, passes = way == fast5 ? 5 : 2; // of 32768 facets
        const z64f shrinkage = passes * 0.75 * edge * edge / (3 * radius);
        ASSERT_EQ(smooth(mesh, way), 1);
        const auto [mean, spread] = sphereErrors(mesh);
        EXPECT_NEAR(mean, -shrinkage, 0.25 * shrinkage);
        EXPECT_LT(spread, 0.4 * shrinkage);

        const Owned<RvoGeomBcd> noisy = sphereMesh(radius, centre, 6);
        addNoise(noisy, 0.02);
        ASSERT_EQ(smooth(noisy, way), 1);
        const auto [noisyMean, noisySpread] = sphereErrors(noisy);
        const bool leavesHighPoints = way == fast5;
        EXPECT_NEAR(noisyMean, -shrinkage, leavesHighPoints ? 0.008 : 0.003);
        EXPECT_LT(noisySpread, leavesHighPoints ? 0.013 : 0.009);
    }
}

TEST(MeshSmoothingTest, KeepsPlanesAndTheirBorders) {
    const auto tilted = [](z32s x, z32s y) { return 0.5 * x - 0.25 * y; };
    for (const Way way : {fast2, fast5, full2, full2Lateral}) {
        const Owned<RvoGeomBcd> mesh = gridMesh(9, 7, tilted);
        const auto before = verticesOf(mesh);
        ASSERT_EQ(smooth(mesh, way), 1);
        const auto after = verticesOf(mesh);
        for (size_t i = 0; i < after.size(); ++i) {
            EXPECT_NEAR(after[i].z, 0.5 * after[i].x - 0.25 * after[i].y, 1e-5);
            const size_t x = i % 9, y = i / 9;
            const bool isInside = x > 0 && x < 8 && y > 0 && y < 6;
            EXPECT_TRUE(isAt(after[i], toDouble(before[i])) || (isInside && way == full2Lateral)) << i;
        }
    }
}

TEST(MeshSmoothingTest, SmoothsScansThatAreAsRoughAsTheyAreFine) {
    std::mt19937 random(3);
    std::normal_distribution<z64f> noise(0, 1);
    for (const z32s passes : {2, 5}) {
        const Owned<RvoGeomBcd> mesh = gridMesh(40, 40, [&](z32s, z32s) { return noise(random); });
        const auto spread = [&] {
            z64f sum = 0;
            for (const zPoint3d32f& p : verticesOf(mesh)) sum += p.z * p.z;
            return std::sqrt(sum / 1600);
        };
        const z64f before = spread();
        ASSERT_EQ(RvoGeomBcd_SmoothFast(mesh, passes, 0.75, 0), 1);
        EXPECT_LT(spread(), 0.8 * before);
    }
}

// The tip lies 1 above its neighbours, and so 2/3 above the centres of its facets.
TEST(MeshSmoothingTest, LimitsStepsAndLeavesSpikesToManyPasses) {
    const auto tip = [](z32s x, z32s y) { return x == 6 && y == 6; };
    const auto height = [](RvoGeomBcd* mesh) { return verticesOf(mesh)[6 * 13 + 6].z; };
    const Owned<RvoGeomBcd> limited = gridMesh(13, 13, tip), free = gridMesh(13, 13, tip),
                            spike = gridMesh(13, 13, tip);
    ASSERT_EQ(RvoGeomBcd_SmoothFast(limited, 1, 0.75, 0), 1);
    EXPECT_NEAR(height(limited), 1 - 0.2, 1e-3);
    RvoGeomBcd_SetMaxSmooth(free, 9);
    ASSERT_EQ(RvoGeomBcd_SmoothFast(free, 1, 0.75, 0), 1);
    EXPECT_NEAR(height(free), 1 - 0.75 * 2 / 3, 1e-3);
    ASSERT_EQ(RvoGeomBcd_SmoothFast(spike, 4, 0.75, 0), 1);
    EXPECT_NEAR(height(spike), 1, 1e-6);
}

TEST(MeshSmoothingTest, ShowsHowFarVerticesMoved) {
    const auto tip = [](z32s x, z32s y) { return x == 6 && y == 6; };
    const Owned<RvoGeomBcd> mesh = gridMesh(13, 13, tip),
                            flat = gridMesh(13, 13, [](z32s, z32s) { return 2; });
    ASSERT_EQ(RvoGeomBcd_SmoothFast(mesh, 1, 0.75, 1), 1);
    const z32s at = 6 * 13 + 6;
    EXPECT_NEAR(items<z32f>(RvoGeomBcd_VertexCurvature(mesh))[at], -0.2, 2e-3);
    EXPECT_NEAR(items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh))[at].Value, -2000, 20); // of 0.0001 mm
    EXPECT_EQ(RvoGeomBcd_Params(mesh)->DeviationContent, RvoBcdDeviation_Smoothing);
    EXPECT_LT(RvoGeomBcd_DeviationRangeMin(mesh), -0.01);

    ASSERT_EQ(RvoGeomBcd_Smooth(flat, 3, 1, 1), 1);
    EXPECT_NEAR(RvoGeomBcd_DeviationRangeMin(flat), -0.0002, 1e-9);
    EXPECT_NEAR(RvoGeomBcd_DeviationRangeMax(flat), 0.0002, 1e-9);
}

TEST(MeshSmoothingTest, GivesTheSameWithAnyNumberOfJobs) {
    const auto run = [](Way way, z64u jobs) {
        const Owned<RvoGeomBcd> mesh = gridMesh(720, 360, dunes, RvoBcdContent_FacetNormals, 1);
        if (way == full2Lateral) // facets may also join vertices whose numbers lie far apart
            for (RvoBcdFacet& facet : items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh)))
                if (facet.a % 7919 == 0) facet.c = 360 * 720 - 1 - facet.a;
        Owned<RvoJobQueue> queue;
        if (jobs > 1) RvoJobQueue_Construct(queue.out(), jobs, nullptr);
        RvoGeomBcd_SetJobQueue(mesh, queue);
        EXPECT_EQ(smooth(mesh, way), 1);
        return verticesOf(mesh);
    };
    for (const Way way : {fast5, full2Lateral}) {
        const auto expected = run(way, 1);
        for (const z64u jobs : {2, 5, 8}) {
            const auto vertices = run(way, jobs);
            ASSERT_EQ(vertices.size(), expected.size());
            EXPECT_EQ(std::memcmp(vertices.data(), expected.data(), vertices.size() * sizeof(zPoint3d32f)),
                      0);
        }
    }
}

// The same, facet by facet.
struct PlainMesh {
    std::vector<zPoint3d32f> vertices;
    std::vector<RvoBcdFacet> facets; // all of them with an area, facing the same way
    std::vector<zPoint3d32f> normals{facets.size()}, vertexNormals{vertices.size()};

    static zPoint3d32f sum(zPoint3d32f a, zPoint3d32f b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
    static zPoint3d32f difference(zPoint3d32f a, zPoint3d32f b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
    static zPoint3d32f unit(zPoint3d32f p) {
        const z64f length = lengthOf(toDouble(p));
        return {z32f(p.x / length), z32f(p.y / length), z32f(p.z / length)};
    }

    void addUpNormals() {
        for (size_t i = 0; i < facets.size(); ++i)
            for (const z32s corner : {facets[i].a, facets[i].b, facets[i].c})
                vertexNormals[corner] = sum(vertexNormals[corner], normals[i]);
        for (zPoint3d32f& normal : vertexNormals) normal = unit(normal);
    }
    void setNormals() {
        for (size_t i = 0; i < facets.size(); ++i) {
            const zPoint3d32f a = vertices[facets[i].a], u = difference(vertices[facets[i].b], a),
                              v = difference(vertices[facets[i].c], a);
            normals[i] = unit({u.y * v.z - u.z * v.y, u.z * v.x - u.x * v.z, u.x * v.y - u.y * v.x});
        }
        std::fill(vertexNormals.begin(), vertexNormals.end(), zPoint3d32f{});
        addUpNormals();
    }
    void smoothNormals() {
        for (size_t i = 0; i < facets.size(); ++i) {
            const RvoBcdFacet f = facets[i];
            normals[i] =
                unit(sum(normals[i], sum(sum(vertexNormals[f.a], vertexNormals[f.b]), vertexNormals[f.c])));
        }
        addUpNormals();
    }
    void smooth(z64f weight, z64f mostStep) {
        std::vector<z32f> offsets(vertices.size());
        std::vector<z32s> counts(vertices.size());
        for (const RvoBcdFacet f : facets)
            for (const auto [corner, next, last] :
                 {RvoBcdFacet{f.a, f.b, f.c}, RvoBcdFacet{f.b, f.c, f.a}, RvoBcdFacet{f.c, f.a, f.b}}) {
                const zPoint3d64f p = toDouble(vertices[corner]);
                const zPoint3d64f toCentre =
                    1 / 3.0 * ((toDouble(vertices[next]) - p) + (toDouble(vertices[last]) - p));
                offsets[corner] += z32f(-dot(toCentre, toDouble(vertexNormals[corner])));
                ++counts[corner];
            }
        for (size_t i = 0; i < vertices.size(); ++i) {
            const z64f step = std::clamp(offsets[i] / counts[i] * weight, -mostStep, mostStep);
            vertices[i] = toFloat(toDouble(vertices[i]) - step * toDouble(vertexNormals[i]));
        }
        setNormals();
    }
};

template <class T> bool areSame(const std::vector<T>& a, const std::vector<T>& b) {
    return a.size() == b.size() && std::memcmp(a.data(), b.data(), a.size() * sizeof(T)) == 0;
}

TEST(MeshSmoothingTest, GivesTheSameToTheLastBit) {
    for (const z64u jobs : {1, 3}) {
        const Owned<RvoGeomBcd> mesh = gridMesh(211, 190, dunes, RvoBcdContent_FacetNormals, 1);
        Owned<RvoJobQueue> queue;
        if (jobs > 1) RvoJobQueue_Construct(queue.out(), jobs, nullptr);
        RvoGeomBcd_SetJobQueue(mesh, queue);
        PlainMesh plain = {verticesOf(mesh), facetsOf(mesh)};
        const auto vertexNormals = [&] {
            const auto all = items<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh));
            return std::vector(all.begin(), all.end());
        };

        plain.setNormals();
        for (z32s i = 0; i < 4; ++i) plain.smoothNormals();
        ASSERT_EQ(RvoGeomBcd_SmoothNormal(mesh, 4), 1);
        EXPECT_TRUE(areSame(vertexNormals(), plain.vertexNormals));

        plain.setNormals();
        for (z32s i = 0; i < 3; ++i) plain.smooth(0.75, 0.05);
        RvoGeomBcd_SetMaxSmooth(mesh, 0.05);
        ASSERT_EQ(RvoGeomBcd_UpdateNormal(mesh), 1);
        ASSERT_EQ(RvoGeomBcd_SmoothFast(mesh, 3, 0.75, 0), 1);
        EXPECT_TRUE(areSame(verticesOf(mesh), plain.vertices));
        EXPECT_TRUE(areSame(vertexNormals(), plain.vertexNormals));
    }
}

// Where many are turned, those around them may win, or lose once their neighbours have turned.
TEST(MeshSmoothingTest, TurnsFacetsThatOpposeTheirNeighbours) {
    const Owned<RvoGeomBcd> mesh = gridMesh(211, 190, dunes, RvoBcdContent_FacetNormals, 1);
    z32u random = 1;
    const auto facets = items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
    for (z64s i = 0; i < facets.count; ++i) {
        random = random * 1664525 + 1013904223;
        if (i / 2000 % 3 == 1 && random >> 24 < 110) std::swap(facets[i].b, facets[i].c);
    }

    PlainMesh plain = {verticesOf(mesh), facetsOf(mesh)};
    plain.setNormals();
    std::vector<zPoint3d32f> sums(plain.vertices.size());
    const auto add = [&](const RvoBcdFacet& f, zPoint3d32f normal) {
        for (const z32s corner : {f.a, f.b, f.c}) sums[corner] = PlainMesh::sum(sums[corner], normal);
    };
    for (size_t i = 0; i < plain.facets.size(); ++i) add(plain.facets[i], plain.normals[i]);
    z32s turned = 0;
    for (size_t i = 0; i < plain.facets.size(); ++i) {
        RvoBcdFacet& f = plain.facets[i];
        const zPoint3d32f around = PlainMesh::sum(PlainMesh::sum(sums[f.a], sums[f.b]), sums[f.c]),
                          n = plain.normals[i];
        if (n.x * around.x + n.y * around.y + n.z * around.z >= 0) continue;
        std::swap(f.b, f.c);
        add(f, {-2 * n.x, -2 * n.y, -2 * n.z});
        ++turned;
    }
    EXPECT_GT(turned, 1000);
    RvoGeomBcd_SetFacetNormalState(mesh, 0);
    ASSERT_EQ(RvoGeomBcd_SmoothFast(mesh, 1, 0, 0), 1); // moves nothing
    EXPECT_TRUE(areSame(facetsOf(mesh), plain.facets));
}

TEST(MeshSmoothingTest, SmoothsNormalsAlone) {
    const auto roof = [](z32s x, z32s) { return -std::abs(x - 10); };
    const Owned<RvoGeomBcd> mesh = gridMesh(21, 9, roof);
    const auto before = verticesOf(mesh);
    const auto normalBeside = [&](z32s passes) { // 2 from the ridge
        EXPECT_EQ(RvoGeomBcd_UpdateNormal(mesh), 1);
        EXPECT_EQ(RvoGeomBcd_SmoothNormal(mesh, passes), 1);
        return items<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh))[4 * 21 + 12];
    };
    EXPECT_NEAR(normalBeside(0).x, std::sqrt(0.5), 1e-6);
    EXPECT_LT(normalBeside(4).x, 0.69);
    EXPECT_NEAR(lengthOf(toDouble(normalBeside(4))), 1, 1e-6);
    EXPECT_EQ(std::memcmp(verticesOf(mesh).data(), before.data(), before.size() * sizeof(zPoint3d32f)), 0);
}

TEST(MeshSmoothingTest, BecomesAnElement) {
    const Owned<RvoGeomBcd> mesh = gridMesh(9, 9, dunes), empty = emptyMesh(0, 0);
    ASSERT_EQ(RvoGeomBcd_SmoothFast(mesh, 3, 0.5, 0), 1);
    const auto elements = itemsOf<RvoElementItem*>(RvoElementMapIO_NewItemMap(RvoGeomBcd_ElementMapIO(mesh)));
    ASSERT_EQ(elements.count, 1);
    EXPECT_EQ(RvoElementItem_Command(elements[0]), RvoCommand_MeshSmooth);
    EXPECT_EQ(RvoElementItem_Sensitivity1(elements[0]), 3);
    EXPECT_STREQ(RvoElementItem_Label(elements[0]), "Smooth Mesh Surface 0");

    EXPECT_EQ(RvoGeomBcd_SmoothFast(empty, 3, 0.5, 1), 1);
    EXPECT_EQ(RvoGeomBcd_Smooth(empty, 3, 1, 1), 1);
    EXPECT_EQ(zArrayList_Count(RvoElementMapIO_NewItemMap(RvoGeomBcd_ElementMapIO(empty))), 0);
}

// One damaged word in a job file asks for two billion passes.
TEST(MeshSmoothingTest, EndsWhateverIsAskedFor) {
    constexpr z32s all = std::numeric_limits<z32s>::max();
    const auto mesh = gridMesh(12, 12, [](z32s x, z32s y) { return (x * y) % 3 * 0.1; });
    ASSERT_EQ(RvoGeomBcd_SetElementMapIO(mesh, nullptr), 1);
    EXPECT_EQ(RvoGeomBcd_SmoothFast(mesh, all, 0.5, 0), 1);
    EXPECT_EQ(RvoGeomBcd_Smooth(mesh, all, 1, 0), 1);
    EXPECT_EQ(RvoGeomBcd_EliminateSmallMesh(mesh, all), 1);
    EXPECT_EQ(RvoGeomBcd_SetVertexNormal(mesh, all), 1);
    EXPECT_EQ(RvoGeomBcd_SmoothNormal(mesh, all), 1);
    EXPECT_EQ(RvoGeomBcd_ApplyCurvature(mesh, all), 1);
    for (const zPoint3d32f p : items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh)))
        EXPECT_TRUE(std::isfinite(p.x + p.y + p.z));
}

TEST(MeshSmoothingTest, EliminatesUnevenness) {
    const Owned<RvoGeomBcd> mesh = sphereMesh(radius, centre, 5);
    addNoise(mesh, 0.02);
    ASSERT_EQ(RvoGeomBcd_EliminateSmallMesh(mesh, 3), 1);
    EXPECT_LT(sphereErrors(mesh).second, 0.01);
}

// ---- values of vertices

TEST(MeshDeviationTest, SpreadsValuesByRingsOfFacets) {
    const Owned<RvoGeomBcd> mesh = gridMesh(11, 3, dunes);
    const auto points = items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
    const auto facets = items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    const auto set = [&](z32s a, z32s b) {
        for (RvoBcdViewPoint& point : points) point = {0, 0, 0, 0, -1};
        points[0].Value = a, points[0].State = 1;
        points[1].Value = b, points[1].State = 1;
    };
    set(-3, -4);
    ASSERT_EQ(RvoGeomBcd_MeshDeviation(mesh, 1), 1);
    EXPECT_EQ(facets[0].Value, -3); // towards 0
    EXPECT_EQ(facets[4].State, 0u); // it begins at column 2
    EXPECT_EQ(points[3].State & RvoBcdFlag_HasDeviation && points[3].State > 0, false);
    ASSERT_EQ(RvoGeomBcd_MeshDeviation(mesh, 0), 1);
    EXPECT_EQ(facets[0].State, 0u);

    set(3, 4);
    ASSERT_EQ(RvoGeomBcd_MeshDeviation(mesh, 3), 1);
    EXPECT_NE(facets[4].State, 0u);
    EXPECT_EQ(facets[19].State, 0u);
}

TEST(MeshDeviationTest, SummarisesWhatCounts) {
    const Owned<RvoGeomBcd> mesh = gridMesh(11, 3, dunes);
    RvoGeomBcd_SetScale(mesh, {1, 1, 0.5});
    const auto points = items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
    for (z32s i = 0; i < 33; ++i)
        points[i] = {i < 20 ? 4 + 2 * (i % 2) : 1000, 0, 0, 0, i < 20 ? 8 : i % 2 ? 1 : -1};
    ASSERT_EQ(RvoGeomBcd_VertexDeviationRange(mesh), 1); // 2 and 3 mm: mean 2.5, deviation 0.5
    EXPECT_NEAR(RvoGeomBcd_StandardDeviation(mesh), std::sqrt((4 + 9) / 2.0), 1e-9);
    EXPECT_NEAR(RvoGeomBcd_Range(mesh)->deviationMaximum, 2.5 + 2.5 * 0.5 + 0.5, 1e-6);
    EXPECT_NEAR(RvoGeomBcd_DeviationRangeMin(mesh), (2 - 1) * 0.5, 1e-6); // 0.75 mm, and a step
    EXPECT_NEAR(RvoGeomBcd_DeviationRangeMax(mesh), (9 + 1) * 0.5, 1e-6); // 4.25 mm

    ASSERT_EQ(RvoGeomBcd_Smooth(mesh, 1, 0, 1), 1); // has a range of its own, and leaves the RMS
    EXPECT_LT(RvoGeomBcd_Range(mesh)->deviationMaximum, 2);
    EXPECT_NEAR(RvoGeomBcd_StandardDeviation(mesh), std::sqrt((4 + 9) / 2.0), 1e-9);
    ASSERT_EQ(RvoGeomBcd_SetDeviationRange(mesh, 1, 4.5, 1), 1);

    for (RvoBcdViewPoint& point : points) point.State = 1;
    ASSERT_EQ(RvoGeomBcd_VertexDeviationRange(mesh), 1);
    EXPECT_EQ(RvoGeomBcd_StandardDeviation(mesh), 0);
    EXPECT_NEAR(RvoGeomBcd_DeviationRangeMax(mesh), 5, 1e-6);
}

}
