#include "ProfileGeometry/Roughness/AreaRoughness.h"
#include "ProfileGeometry/Roughness/RoughScene.h"

#include "DataManage/RVOElementSurfaceData.h"

namespace {

constexpr z64f um = 0.001;

// Fields of 0.4 mm side by side, each with waves of its own height.
class GeomRoughness : public testing::Test {
protected:
    enum : z32s { measures, teachesMirror = 3, teachesStandard };

    GeomRoughness() {
        for (z32s i = 0; i < 4; ++i) {
            areas[i] = scene.addArea(group);
            RvoElementItem* const region = scene.add(RvoItemType_Region, RvoCommand_RegionMask, areas[i]);
            RvoElementItem_SetDecision(region, 1);
            RvoElementItem_SetCoordinateX(region, 0.2 + 0.4 * i);
            RvoElementItem_SetCoordinateY(region, 0.1);
            RvoElementItem_SetDimension(region, {0.36, 0.16, 1});
        }
        RvoElementItem_SetReferenceItemCount(group, 2);
        RvoElementItem_SetFilterWidth(group, 1);
        EXPECT_EQ(RvoGeomRoughness_Construct(tool.out(), nullptr), 1);
    }
    // The amplitudes of the areas' waves, in um; 0 for an area without pixels.
    void run(std::array<z64f, 4> amplitudes, z32s mode = measures) {
        RvoElementItem_SetSensitivity2(group, mode);
        scene.make(200, 1600,
                   [&](z64f x, z64f) { return amplitudes[z64u(x / 0.4)] * um * std::sin(turn * x / 0.04); });
        const Map<z16s> mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(scene.surface()));
        for (z64s i = 0; i < mask.count(); ++i)
            if (amplitudes[z64u(i % 1600 / 400)] == 0) mask.data[i] = 0;
        if (prepare) prepare();
        ASSERT_EQ(RvoGeomRoughness_Run(tool, nullptr, group), 1);
    }
    z64f square(z32s area) const { return areaValue(areas[area], RvoFeatureType_Sq) / um; }

    RoughScene scene;
    RvoElementItem* group = scene.add(RvoItemType_Group, RvoCommand_GroupSurfaceRoughness);
    RvoElementItem* areas[4];
    std::function<void()> prepare; // the surface
    Owned<RvoGeomRoughness> tool;
};

constexpr z64f squareOfSine = 1 / std::numbers::sqrt2;

// The mirror shows the sensor's own noise, the standard how much too low heights are.
TEST_F(GeomRoughness, LearnsFromAMirrorAndAStandard) {
    run({5, 3, 1, 0}, teachesMirror);
    EXPECT_EQ(RvoElementItem_Sensitivity3(group), 1);
    run({5, 3, 0, 0}, teachesMirror); // nothing to learn from
    EXPECT_EQ(RvoElementItem_Sensitivity3(group), 1);
    run({5, 3, 1, 0});
    EXPECT_NEAR(square(0), 4 * squareOfSine, 0.02);
    EXPECT_NEAR(square(1), 2 * squareOfSine, 0.02);
    run({5, 0.5, 1, 0}); // the second is smoother than the mirror was
    EXPECT_NEAR(square(0), 4 * squareOfSine, 0.02);
    for (const z32s value : {RvoFeatureType_Sq, RvoFeatureType_ArealRoughness})
        EXPECT_TRUE(std::isnan(areaValue(areas[1], value)));

    RvoElementItem_SetDecision2(group, 1);
    RvoElementItem_SetAngleMax(group, 2 * squareOfSine * um);
    run({5, 3, 0, 2}, teachesStandard);
    run({5, 3, 0, 0}, teachesStandard);
    EXPECT_NEAR(RvoElementItem_FilterWidth(group), 2, 0.02);
    EXPECT_EQ(RvoElementItem_Sensitivity4(group), 1);
    RvoElementItem_SetDecision2(group, 0); // no value is known, but the run counts
    run({5, 3, 0, 2}, teachesStandard);
    EXPECT_NEAR(RvoElementItem_FilterWidth(group), 2, 0.02);
    EXPECT_EQ(RvoElementItem_Sensitivity4(group), 2);
    run({5, 3, 0, 0});
    EXPECT_NEAR(square(0), 2 * 4 * squareOfSine, 0.05);
    RvoElementItem_SetFilterWidth(group, 0); // never set
    run({5, 3, 0, 0});
    EXPECT_NEAR(square(0), 4 * squareOfSine, 0.02);
}

// One area's maps go out, when it was measured.
TEST_F(GeomRoughness, ShowsTheAreaThatWasAskedFor) {
    RVOElementSurfaceData* surface = nullptr;
    prepare = [&] {
        surface = scene.surface();
        RVOElementSurfaceData_SetSurfaceOutCount(surface, 1);
        RVOElementSurfaceData_SetSurfaceOutMode(surface, RvoSurfaceOutputType_Difference, 0);
        RVOElementSurfaceData_SetSurfaceOutEnabled(surface, 1, 0);
        RVOElementSurfaceData_SetOffset(surface, {0, 0, 1}); // the heights count from the form
    };
    RvoElementItem_SetSensitivity1(group, 1);
    run({1, 3, 1, 1});
    ASSERT_TRUE(RVOElementSurfaceData_OutputExists(surface, 0));
    EXPECT_NEAR(RVOElementSurfaceData_OutputOffset(surface, 0).x, 0.42, 0.0021);
    EXPECT_NEAR(RVOElementSurfaceData_OutputOffset(surface, 0).z, 0, um);
    const Map<z16s> heights = mapOf<z16s>(RVOElementSurfaceData_SurfaceOutputMap(surface, 0));
    ASSERT_NEAR(z64f(heights.columns), 360, 1);
    EXPECT_NEAR(*std::max_element(heights.data, heights.data + heights.count()) *
                    RVOElementSurfaceData_OutputScale(surface, 0).z,
                3 * um, 0.02 * um);
    run({1, 0, 1, 1});
    EXPECT_FALSE(RVOElementSurfaceData_OutputExists(surface, 0));
    EXPECT_TRUE(std::isnan(square(1)));
    EXPECT_NEAR(square(0), squareOfSine, 0.01);
}

// The second one sees waves twice as high.
TEST_F(GeomRoughness, MeasuresAreasOfOtherSensors) {
    RvoGlobalParams_SetSensorCount(scene.params(), 2);
    RvoElementItem_SetSensorIndex(areas[1], 1);
    prepare = [&] {
        RVOElementSurfaceData* const surface = scene.surface();
        const Map<z32s> first = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface));
        RVOElementSurfaceData_SetSensorIndex(surface, 1);
        RVOElementSurfaceData_SetHeightMap(surface,
                                           mapFrom<z32s>(first.rows, first.columns, [&](z64s y, z64s x) {
                                               return 2 * first.at(y, x);
                                           }).release());
        RVOElementSurfaceData_SetMaskMap(
            surface, mapFrom<z16s>(first.rows, first.columns, [](z64s, z64s) { return z16s(1); }).release());
        RVOElementSurfaceData_SetScale(surface, scene.scale);
        RVOElementSurfaceData_SetOffset(surface, {});
        RVOElementSurfaceData_SetSensorIndex(surface, 0);
    };
    run({1, 1, 1, 1});
    EXPECT_NEAR(square(0), squareOfSine, 0.01);
    EXPECT_NEAR(square(1), 2 * squareOfSine, 0.02);
    EXPECT_EQ(RVOElementSurfaceData_SensorIndex(scene.surface()), 0);
}

// One that was measured may be wrong although another one has more to say.
TEST_F(GeomRoughness, TellsOfAllAreas) {
    constexpr z64f tooSmooth = 0.1; // for the background
    RvoElementItem_SetLowThreshold(group, 0.1 * um);
    for (const auto& amplitudes : {std::array{tooSmooth, 0.0, 1.0, 1.0}, {0.0, tooSmooth, 1.0, 1.0}}) {
        RvoGlobalParams_ResetErrorMessage(scene.params());
        run(amplitudes);
        const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
        EXPECT_EQ(RvoGlobalParams_HasErrorMessage(scene.params()), RvoMessageKind_Error);
        for (const char* const text : {"has no heights", "smoother than its background"})
            EXPECT_NE(message.find(text), message.npos) << message;
    }
    RvoElementItem_SetReferenceItemCount(group, 4);
    for (const z32s i : {0, 1, 2, 3})
        RvoElementItem_SetLabel(areas[i], ("Area " + std::to_string(i)).c_str());
    RvoGlobalParams_ResetErrorMessage(scene.params());
    run({tooSmooth, tooSmooth, tooSmooth, tooSmooth}); // more than fits
    const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
    for (const char* const text : {"\"Area 0\" is", "There are more remarks"})
        EXPECT_NE(message.find(text), message.npos) << message;
}

}
