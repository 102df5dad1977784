// Cones stand the same way round for all who make, show or measure them.
#include "Maps.h"
#include "Scratch.h"

#include "ElementTree/Job.h"
#include "Simulator/Scenes.h"

#include "Display/RvoDisplay.h"
#include "MeasureFeature/RvoFeatureApply.h"
#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "Utilities/Names/RvoCommand.h"
#include "Utilities/Names/RvoFeatureType.h"

#include <numbers>

namespace {

// 20 mm wide at its foot, 8 mm at the top, 14 mm high.
constexpr z64f foot = 10, top = 4, height = 14;
z64f radiusAt(z64f z) { return (foot + top) / 2 - z * (foot - top) / height; }

RvoCoordinate placeOf(zPoint3d64f at, zPoint3d64f axis) {
    RvoTransform3D frame = RvoGeomCommon_TiltTransform3D(axis.x, axis.y, axis.z);
    frame.tx = at.x, frame.ty = at.y, frame.tz = at.z;
    return RvoGeomCommon_CoordinateParams(frame);
}

class ConesTest : public testing::TestWithParam<RvoCoordinate> {
protected:
    ConesTest() : pose(RvoGeomCommon_Transform3d(GetParam())) {}

    RvoCoordinate placed(zPoint3d64f at, zPoint3d64f along) const {
        return placeOf(pointToOuter(pose, at), vectorToOuter(pose, along));
    }
    RvoElementItem* fittedCone(z64f side) {
        RvoElementItem* const cone = job.add(RvoItemType_Cone, RvoCommand_ConeFromPoints);
        for (z32s i = 0; i < 24; ++i) {
            const z64f c = std::cos(2.4 * i), s = std::sin(2.4 * i), z = height * (i / 23. - 0.5);
            RvoElementItem* const point = job.add(RvoItemType_Point, RvoCommand_PointTouch);
            RvoElementItem_SetCoordinate(point, placed({radiusAt(z) * c, radiusAt(z) * s, z},
                                                       side * zPoint3d64f{c, s, (foot - top) / height}));
            EXPECT_EQ(RvoElementItem_AddChildItem(cone, point), 1);
        }
        EXPECT_EQ(RvoGeomBcd_CalculateElementFromPoints(cone), 1);
        return cone;
    }
    z64f valueOf(z32s type, zResult (*evaluate)(RvoElemFeature*), RvoElementItem* a, RvoElementItem* b) {
        RvoElemFeature* const feature = job.addFeature(a, type);
        if (b) zArrayList_Add(RvoElemFeature_RefTab(feature), &b);
        EXPECT_EQ(evaluate(feature), 1);
        return RvoElemFeature_Value(feature);
    }
    void expectMeasured(RvoElementItem* cone) {
        RvoElementItem_SetMeasureStatus(cone, 1);
        RvoElementItem* const beside = job.add(RvoItemType_Point, RvoCommand_PointManual);
        RvoElementItem_SetCoordinate(beside, placed({12, 5, 3}, {0, 0, 1}));
        RvoElementItem_SetMeasureStatus(beside, 1);
        RvoElementItem* const onCone = job.add(RvoItemType_Point, RvoCommand_PointOnCone, {beside, cone});
        ASSERT_EQ(RvoElementItem_UpdateItemCoordinate(onCone, nullptr), 1);
        const RvoCoordinate found = RvoElementItem_Coordinate(onCone);
        const z64f share = radiusAt(3) / 13;
        EXPECT_LT(lengthOf(pointToInner(pose, positionOf(found)) - zPoint3d64f{12 * share, 5 * share, 3}),
                  1e-4);
        const zPoint3d64f normal = vectorToInner(pose, RvoGeomCommon_Normal_FromAB(found.A, found.B));
        EXPECT_NEAR(std::abs(dot(normal, normalized({12. / 13, 5. / 13, (foot - top) / height}))), 1, 1e-6);
        EXPECT_NEAR(valueOf(RvoFeatureType_Distance3D, RvoElement_FeatureDistance3d, beside, onCone),
                    13 - radiusAt(3), 1e-4);
        EXPECT_NEAR(valueOf(RvoFeatureType_ConeHalfAngle, RvoElement_FeatureConeAngle, cone, nullptr),
                    std::atan((foot - top) / height) * 180 / std::numbers::pi, 1e-3);
    }
    // Seen from its side, the foot on the left, at 4 pixels a millimetre.
    void expectDrawn(RvoElementItem* cone) {
        const auto records = mapFrom<RvoDisplayMapRecord>(150, 200, [](z64s, z64s) {
            return RvoDisplayMapRecord{RvoDisplayMapRecord::nothing, 0, -1, 0};
        });
        const auto picture = mapFrom<z8u>(150, 600, [](z64s, z64s) { return 0; });
        constexpr RvoTransform3D fromSide = {0, 0, 4, 100, 4, 0, 0, 75, 0, 1000, 0, 0};
        const RvoTransform3D toPixels = fromSide * rigidInverse(pose);
        const zPoint3d64f scale = {0.25, 0.25, 0.001};
        ASSERT_EQ(RvoDisplay_DrawOneElement(cone, records, picture, &toPixels, &scale, 250, 3, 0.5, 0), 1);
        for (const z64f z : {-6.5, -3., 3., 6.5})
            for (const z64f off : {-0.6, 0.6}) {
                const auto& record = mapOf<RvoDisplayMapRecord>(records).at(
                    std::lround(75 + 4 * (radiusAt(z) + off)), std::lround(100 + 4 * z));
                EXPECT_EQ(record.Depth != RvoDisplayMapRecord::nothing, off < 0) << z;
            }
    }
    void expectSimulated(RvoElementItem* cone) {
        Owned<RvoSimulator> simulator;
        ASSERT_EQ(RvoSimulator_Construct(simulator.out(), nullptr), 1);
        ASSERT_EQ(RvoSimulator_AddCone(simulator, cone), 1);
        const Solid solid = solidOf(RvoSimulator_BcdFile(simulator));
        const z64f squares = foot * foot + foot * top + top * top;
        const z64f centre = height * (squares + 2 * top * top + foot * top) / (4 * squares) - height / 2;
        EXPECT_NEAR(solid.volume, std::numbers::pi * height / 3 * squares, 1);
        EXPECT_LT(lengthOf(pointToInner(pose, solid.centre) - zPoint3d64f{0, 0, centre}), 0.002);
    }

    const RvoTransform3D pose;
    Job job;
};

TEST_P(ConesTest, StandTheSameWayForAll) {
    for (const z64f side : {1., -1.}) // a plug, a countersink
        for (const bool isOld : {false, true}) {
            SCOPED_TRACE(testing::Message() << "side " << side << " old " << isOld);
            RvoElementItem* cone = fittedCone(side);
            EXPECT_NEAR(RvoElementItem_Dimension(cone).x, 2 * foot, 1e-4);
            if (isOld) { // as jobs of earlier versions may hold it
                const RvoCoordinate place = RvoElementItem_Coordinate(cone);
                RvoElementItem_SetCoordinate(cone, placeOf(positionOf(place), -RvoGeomCommon_Normale(place)));
            }
            const Scratch scratch;
            const std::string path = scratch.path("job.bcd");
            const z32s index = RvoElementItem_ID(cone);
            ASSERT_EQ(RvoElementMapIO_Store(RvoElement_ElementMapIO(job), path.c_str()), 1);
            if (!isOld) {
                expectMeasured(cone);
                expectDrawn(cone);
                expectSimulated(cone);
            }
            job = Job();
            ASSERT_EQ(RvoElement_LoadConfigration(job, path.c_str()), 1);
            cone = RvoElement_FindElemetItemIndex(job, index);
            ASSERT_EQ(RvoElementItem_Type(cone), RvoItemType_Cone);
            expectMeasured(cone);
            expectDrawn(cone);
            expectSimulated(cone);
            job = Job();
        }
}

INSTANTIATE_TEST_SUITE_P(Poses, ConesTest,
                         testing::Values(RvoCoordinate{}, RvoCoordinate{.Z = 5, .A = 180},
                                         RvoCoordinate{120, -35, 40, 33, 70, -15}));

}
