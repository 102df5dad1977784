// Bodies as sensors see them.
#include "Calibration/BodyChecks.h"

#include "Calibration/Bodies/RvoInclinedPyramid.h"
#include "Calibration/Bodies/RvoSphereArrayPlate.h"
#include "Utilities/Drawing/RvoGeomDraw.h"

#include <random>

namespace {

using Plane = RvoPlaneRecord;

// What a sensor looking along -z measures of a body: parts of the faces that it sees, in any order, with
// noise.
struct SensorView {
    RvoTransform3D frame = RvoGeomCommon_Transform3d({5, -8, 30, 4, 20, 7});
    RvoTransform3D sensor = RvoGeomCommon_Transform3d({-40, 12, 100, 3, 200, 170});
    zPoint3d64f displaced = {};
    z64f noise = 0;
    z64f share = 1;  // of the records
    z64f turned = 0; // degrees

    std::vector<z32s> measure(Items<Plane> planes, Owned<zArrayList>& records) const {
        std::minstd_rand random(7);
        const RvoTransform3D turn =
            RvoGeomCommon_RotationAroundAxis({0.6, 0.8, 0}, turned * radiansPerDegree);
        const auto error = [&] { return noise * (2 * z64f(random()) / z64f(std::minstd_rand::max()) - 1); };
        std::vector<z32s> order(size_t(planes.count)), seen;
        for (z32s i = 0; i < planes.count; ++i) order[size_t(i)] = i;
        std::shuffle(order.begin(), order.end(), random);
        EXPECT_EQ(makeList<Plane>(records), 1);
        for (const z32s i : order) {
            Plane record = planes[i];
            const bool isSphere = record.mode == RvoPlaneMode_Sphere;
            const zPoint3d64f normal =
                vectorToOuter(turn, vectorToOuter(sensor, vectorToOuter(frame, record.normal)));
            if ((!isSphere && normal.z < 0.3) || z64f(random()) > share * z64f(std::minstd_rand::max()))
                continue;
            record.point = pointToOuter(turn, pointToOuter(sensor, pointToOuter(frame, record.point))) +
                           displaced + zPoint3d64f{error(), error(), error()};
            record.normal =
                isSphere ? zPoint3d64f{} : normalized(normal + 0.1 * zPoint3d64f{error(), error(), 0});
            record.mode = isSphere ? RvoPlaneMode_Sphere : RvoPlaneMode_Measured;
            record.planeIndex = -5;
            EXPECT_EQ(zArrayList_Add(records, &record), 1);
            seen.push_back(i);
        }
        return seen;
    }
};

template <class Order> void expectOrder(const SensorView& view, Items<Plane> planes, Order&& order) {
    Owned<zArrayList> records;
    const std::vector<z32s> seen = view.measure(planes, records);
    ASSERT_EQ(order(records, view), 1);
    const Items<Plane> found = itemsOf<Plane>(records.get());
    z32s wrong = 0;
    for (size_t i = 0; i < seen.size(); ++i) wrong += found[z64s(i)].planeIndex != seen[i];
    EXPECT_EQ(wrong, 0) << "of " << seen.size();
}

const SensorView views[] = {{},
                            {.displaced = {4, -3, 2}, .noise = 0.05},
                            {.displaced = {-5, 5, -4}, .noise = 0.02, .share = 0.5},
                            {.displaced = {1, 2, -2}, .noise = 0.05, .turned = 1.5},
                            {.frame = unitTransform, .sensor = unitTransform, .displaced = {0, 6, 0}}};

TEST(PlaneOrderTest, SphereplatesAreFoundWhereTheyLie) {
    Owned<RvoSphereArrayPlate> plate;
    ASSERT_EQ(RvoSphereArrayPlate_Construct(plate.out(), nullptr), 1);
    ASSERT_EQ(RvoSphereArrayPlate_CreateCalibrationPlanes(plate), 1);
    for (const SensorView& view : views) {
        const Items<Plane> planes = itemsOf<Plane>(RvoSphereArrayPlate_CalibrationPlanes(plate));
        Owned<zArrayList> kept;
        expectOrder(view, planes, [&](Owned<zArrayList>& records, const SensorView& v) {
            kept = std::move(records);
            const zResult result =
                RvoSphereArrayPlate_OrderPlaneIndex(plate, kept, 0, 0, &v.frame, &v.sensor);
            if (v.turned > 0) {
                records = std::move(kept);
                return result;
            }
            const zPoint3d64f offset = RvoSphereArrayPlate_CenterOffset(plate);
            EXPECT_LT(lengthOf(offset + v.displaced), 0.02 + v.noise);
            RvoTransform3D back;
            EXPECT_EQ(RvoSphereArrayPlate_Transform(plate, &back), 1);
            EXPECT_LT(lengthOf(pointToOuter(back, {10, 20, 30}) - zPoint3d64f{10, 20, 30} + v.displaced),
                      0.02 + 2 * v.noise);
            records = std::move(kept);
            return result;
        });
    }

    // Nothing of it, or something else.
    Owned<zArrayList> records;
    ASSERT_EQ(makeList<Plane>(records), 1);
    EXPECT_EQ(RvoSphereArrayPlate_OrderPlaneIndex(plate, records, 0, 0, &unitTransform, &unitTransform), 0);
    EXPECT_EQ(RvoSphereArrayPlate_Transform(plate, nullptr) == 1, false);
    EXPECT_EQ(lengthOf(RvoSphereArrayPlate_CenterOffset(plate)), 0);
}

TEST(PlaneOrderTest, PyramidsOnSlopesAreTheirOwn) {
    Owned<RvoInclinedPyramid> plate;
    ASSERT_EQ(RvoInclinedPyramid_Construct(plate.out(), nullptr), 1);
    ASSERT_EQ(RvoInclinedPyramid_CreateCalibrationPlanes(plate), 1);
    for (const SensorView& view : views)
        expectOrder(view, itemsOf<Plane>(RvoInclinedPyramid_CalibrationPlanes(plate)),
                    [&](Owned<zArrayList>& records, const SensorView& v) {
                        return RvoInclinedPyramid_OrderPlaneIndex(plate, records, 0, 0, &v.frame, &v.sensor);
                    });
}

TEST(PlaneOrderTest, TheMapOfAPlateShowsItsPlanesAndSpheres) {
    Owned<RvoSphereArrayPlate> plate;
    ASSERT_EQ(RvoSphereArrayPlate_Construct(plate.out(), nullptr), 1);
    ASSERT_EQ(RvoSphereArrayPlate_TransformLocalPlane(plate, &unitTransform, &unitTransform), 1);
    const z64f scale[] = {0.5, 0.5, 0.01};
    ASSERT_EQ(RvoSphereArrayPlate_DrawLocalHeightMap(plate, 400, 200, scale, -99, 0, 1), 1);
    const auto heights = mapOf<z32s>(RvoSphereArrayPlate_LocalHeightMap(plate));
    Owned<zArray2> mask(RvoSphereArrayPlate_LocalMaskMap(plate, 1));
    const auto labels = mapOf<z16s>(mask.get());
    EXPECT_EQ(RvoSphereArrayPlate_LocalMaskMap(plate, 0), nullptr);
    EXPECT_EQ(labels.at(100, 200), 9); // the top
    EXPECT_NEAR(heights.at(100, 200), 1500, 1);
    EXPECT_EQ(labels.at(0, 0), -1);
    EXPECT_EQ(heights.at(0, 0), -99);
    const Plane& ball = itemsOf<Plane>(RvoSphereArrayPlate_CalibrationPlanes(plate))[20];
    const z64s row = 100 + std::lround(ball.point.y / 0.5), column = 200 + std::lround(ball.point.x / 0.5);
    EXPECT_EQ(labels.at(row, column), 20);
    EXPECT_NEAR(heights.at(row, column), 100 * (ball.point.z + ball.radius), 3);
}

}
