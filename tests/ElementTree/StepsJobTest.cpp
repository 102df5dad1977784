// What a host of the step's job sees beside the values.
#include "ElementTree/StepsJob.h"
#include "Scratch.h"

#include "InfoManage/Definitions/RvoElemDefine.h"
#include "InfoManage/Definitions/RVOElementDescribe.h"
#include "InfoManage/Items/RvoElementItem.x.h"

namespace {

class StepsJobTest : public testing::Test {
protected:
    StepsJob job;
};

TEST_F(StepsJobTest, ShowsValuesInTheChosenUnit) {
    constexpr z32s micrometres = 14;
    RvoGlobalParams_SetUnitMode(job.params(), RvoUnitSlot_Length, micrometres, 1);
    job.addPlanes();
    ASSERT_EQ(job.scan(), 1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    RvoElemFeature* const difference = job.feature("Height Difference 1");
    const z64f value = RvoElemFeature_Value(difference);
    EXPECT_NEAR(value, 0.5, 0.001);
    EXPECT_NEAR(job.value("Height Difference 1"), 1000 * value, 1e-9);
    EXPECT_STREQ(GetElement_FeatureUnit(job, RvoElemFeature_Name(difference)), "um");
}

// Both are taken across the face, however it is tilted; flatness is what 0.3 to 99.7 % of the pixels lie
// within.
TEST(TiltedFace, HasTheFlatnessOfItsNoise) {
    const struct {
        z64f slope, noise; // mm per mm, height steps
    } cases[] = {{0.0135, 1}, {0.0135, 2}, {0.0135, 10}, {1, 3}, {1.7320508, 10}};
    for (const auto& [slope, noise] : cases) {
        SCOPED_TRACE(testing::Message() << "slope " << slope << ", noise " << noise);
        StepsJob job;
        job.addPlanes(1, [](RvoPlaneParams* planes) { RvoPlaneParams_SetOutputStdDev(planes, 1); });
        ASSERT_EQ(job.scanForm([=](z64f x, z64f) { return slope * x - 10; }, noise), 1);
        ASSERT_EQ(RvoElement_Apply(job), 1);

        const z64f cosine = 1 / std::sqrt(1 + slope * slope);
        std::vector<z64f> residuals;
        z64f squares = 0;
        for (z64s i = 0; i < StepsJob::rows * StepsJob::columns; ++i) {
            const z64f form = (slope * z64f(i % StepsJob::columns) * StepsJob::scale.x - 10) / 0.001;
            residuals.push_back(cosine * (job.heights()[z64u(i)] - form));
            squares += residuals.back() * residuals.back();
        }
        std::sort(residuals.begin(), residuals.end());
        const auto quantile = [&](z64f share) { return residuals[z64u(share * z64f(residuals.size()))]; };
        EXPECT_NEAR(job.value("Flatness") / 0.001, quantile(0.997) - quantile(0.003), 0.1);
        EXPECT_NEAR(job.value("Standard Deviation") / 0.001, std::sqrt(squares / z64f(residuals.size())),
                    0.01);
    }
}

// A job that ends with a bare number helps nobody.
// They are found one after the other.
TEST(PlanesOfAGroup, StayWhenTheHostTakesOverTheSettingsOfOne) {
    StepsJob job;
    job.addPlanes(3);
    job.scan(StepsJob::scale, 0, {1, 1, 1, 2.3, 2.3, 0.4});
    ASSERT_EQ(RvoElement_Apply(job), 1);
    const auto height = [&](z32s item) {
        return RvoElementItem_Coordinate(RvoElement_FindElemetItemIndex(job, item)).Z;
    };
    std::vector<z64f> before;
    for (z32s i = 0; i < RvoElement_Count(job); ++i) before.push_back(height(i));
    for (z32s edited = 0; edited < RvoElement_Count(job); ++edited) {
        EXPECT_EQ(RvoElement_CreatItemDescribeMap(job, edited), 1);
        EXPECT_EQ(RvoElement_UpdateItemDefineMap(job, edited), 1);
        for (size_t i = 0; i < before.size(); ++i)
            EXPECT_NEAR(height(z32s(i)), before[i], 0.001) << edited << ", " << i;
    }
}

TEST_F(StepsJobTest, TellsWhichItemStoppedIt) {
    RvoElementItem* const cylinder = job.add(RvoItemType_Cylinder, 0);
    cylinder->block.Coordinate = {.X = 1, .Y = 2, .Z = 3}; // it stands, and gives no frame
    RvoElementItem* const item = job.add(RvoItemType_Transform, 7012, {cylinder});
    RvoElementItem_SetLabel(item, "Shaft frame");
    RvoElementItem_SetSurface(item, RvoElement_SurfaceData(job));
    RvoElementItem_SetMeasureStatus(cylinder, 1);
    EXPECT_EQ(RvoElement_RunItem(job, item, 0), 0);
    EXPECT_EQ(RvoGlobalParams_HasErrorMessage(job.params()), 3);
    const std::string message = RvoGlobalParams_ErrorMessage(job.params());
    EXPECT_TRUE(message.ends_with("Error: \"Shaft frame\" could not be measured.")) << message;
}

// A refresh of the settings neither hides nor resets them.
TEST_F(StepsJobTest, KeepsSettingsWithoutABoxInView) {
    job.addPlanes(1, [](RvoPlaneParams* planes) {
        RvoPlaneParams_SetTolerance(planes, 0.2, 1);
        RvoPlaneParams_SetTrimBorder(planes, 0, 1);
        RvoPlaneParams_SetUseEditBox(planes, 0);
    });
    ASSERT_EQ(RvoElement_CreatDescribeMap(job), 1);
    for (const bool isChanged : {false, true}) {
        if (isChanged) {
            EXPECT_EQ(GetElement_SetDefineFloat(job, "Plane_0StartAngle", 0.05), 1);
            EXPECT_EQ(GetElement_SetDefineBoolean(job, "Plane_0Decision2", 1), 1);
        }
        ASSERT_EQ(RvoElement_UpdateInputs(job), 1);
        std::vector<z64f> shown;
        for (z32s i = 0; i < GetElement_DefineCount(job); ++i) {
            RvoElemDefine* const setting = GetElement_DefineItem(job, i);
            if (!RvoElemDefine_Visible(setting)) continue;
            shown.push_back(RvoElemDefine_FloatValue(setting) + RvoElemDefine_BoolValue(setting));
        }
        EXPECT_EQ(shown, isChanged ? std::vector({0.05, 1.}) : std::vector({0.2, 0.}));
    }
}

// A job whose settings the host can edit.
class EditableJobTest : public StepsJobTest {
protected:
    EditableJobTest() {
        RvoGlobalParams* const params = job.params();
        RvoGlobalParams_SetSensorCountEdit(params, 1, 4, 1);
        RvoGlobalParams_SetFrameCount(params, 1, 4, 1);
        RvoGlobalParams_SetResampleMode(params, RvoResolutionMode_Uniform, 1);
        RvoGlobalParams_SetSmoothing(params, 0, 2, 1);
        job.addPlanes(2, [](RvoPlaneParams* planes) {
            RvoPlaneParams_SetTolerance(planes, 0.02, 1);
            RvoPlaneParams_SetUseEditBox(planes, 1);
        });
        EXPECT_EQ(RvoElement_CreatDescribeMap(job), 1);
    }
    RvoElementItem* plane() { return RvoElement_FindElemetItemIndex(job, 1); }
    z64f shownTolerance() {
        z64f value = 0;
        EXPECT_EQ(GetElement_GetDefineFloat(job, toleranceName(), &value), 1);
        return value;
    }
    const char* toleranceName() {
        for (z32s i = 0; i < GetElement_DefineCount(job); ++i) {
            const RvoElemDefineParams block = RvoElemDefine_Params(GetElement_DefineItem(job, i));
            if (block.Key == 1 && block.Ident == editSlotStartAngle)
                return RvoElemDefine_Name(GetElement_DefineItem(job, i));
        }
        ADD_FAILURE() << "no tolerance";
        return "";
    }
    std::string visibleSettings() {
        std::string text;
        for (z32s i = 0; i < GetElement_DefineCount(job); ++i)
            if (RvoElemDefine_Visible(GetElement_DefineItem(job, i)))
                text += std::string(RvoElemDefine_Label(GetElement_DefineItem(job, i))) + ", ";
        return text;
    }
};

TEST_F(EditableJobTest, ARefreshKeepsWhatAProgramHasSet) {
    RvoGlobalParams* const params = job.params();
    RvoGlobalParams_SetSensorCount(params, 3);
    RvoGlobalParams_SetFrameCount(params, 3, 4, 1);
    RvoGlobalParams_SetResampleMode(params, RvoResolutionMode_Fine, 1);
    RvoGlobalParams_SetSmoothing(params, 1, 2, 1);
    RvoElementItem_SetStartAngle(plane(), 0.09);
    for (const z32s refresh : {1, 2}) {
        ASSERT_EQ(RvoElement_UpdateInputs(job), 1);
        EXPECT_EQ(RvoGlobalParams_SensorCount(params), 3) << refresh;
        EXPECT_EQ(RvoGlobalParams_FrameCount(params), 3) << refresh;
        EXPECT_EQ(RvoGlobalParams_ResampleMode(params), 1) << refresh;
        EXPECT_TRUE(RvoGlobalParams_SmoothingUsed(params)) << refresh;
        EXPECT_EQ(RvoElementItem_StartAngle(plane()), 0.09) << refresh;
        EXPECT_EQ(shownTolerance(), 0.09) << refresh;
    }
    // What the host has edited in its list counts more.
    RvoElementItem_SetStartAngle(plane(), 0.07);
    for (z32s i = 0; i < GetElement_DefineCount(job); ++i)
        if (zStrEquals(RvoElemDefine_Name(GetElement_DefineItem(job, i)), toleranceName()))
            RvoElemDefine_SetFloatValue(GetElement_DefineItem(job, i), 0.05);
    ASSERT_EQ(RvoElement_UpdateInputs(job), 1);
    EXPECT_EQ(RvoElementItem_StartAngle(plane()), 0.05);
}

TEST_F(EditableJobTest, AStoredJobKeepsItsSettings) {
    RvoGlobalParams_SetStoreBcdFile(job.params(), 1);
    RvoGlobalParams_SetStoreBcdFileEditable(job.params(), 1);
    ASSERT_EQ(RvoGlobalParams_SetDefineChangeStatus(job.params(), 1), 1);
    ASSERT_EQ(RvoElement_CreatDescribeMap(job), 1);
    RvoGlobalParams_SetBcdCoreFileName(job.params(), "mine");
    RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_ReferToTemplate, 0);
    RvoElementItem_SetStartAngle(plane(), 0.09);
    ASSERT_EQ(RvoElement_UpdateInputs(job), 1);
    const Scratch scratch;
    const std::string map = scratch.path("job.bcd"), settings = scratch.path("job.xml");
    ASSERT_EQ(RvoElementMapIO_Store(RvoElement_ElementMapIO(job), map.c_str()), 1);
    ASSERT_EQ(RvoElementMapIO_StoreXmlFile(RvoElement_ElementMapIO(job), settings.c_str()), 1);
    const auto expectKept = [](const StepsJob& loaded) {
        ASSERT_EQ(RvoElement_UpdateInputs(loaded), 1);
        EXPECT_STREQ(RvoGlobalParams_BcdCoreFileName(loaded.params()), "mine");
        EXPECT_EQ(RvoGlobalParams_MatchingOption(loaded.params()), 2);
        EXPECT_EQ(RvoElementItem_StartAngle(RvoElement_FindElemetItemIndex(loaded, 1)), 0.09);
    };
    StepsJob loaded;
    ASSERT_EQ(RvoElement_LoadConfigration(loaded, map.c_str()), 1);
    expectKept(loaded);
    RvoElementItem_SetStartAngle(plane(), 0.01);
    ASSERT_EQ(RvoElementMapIO_LoadXmlFile(RvoElement_ElementMapIO(job), settings.c_str()), 1);
    expectKept(job);
}

TEST_F(EditableJobTest, TakesNumbersOnly) {
    for (const z64f value : {z64f(NAN), z64f(INFINITY)})
        EXPECT_EQ(GetElement_SetDefineFloat(job, toleranceName(), value), zFailure_BadArgument);
    EXPECT_EQ(shownTolerance(), 0.02);
    EXPECT_EQ(GetElement_SetDefineFloat(job, toleranceName(), 0.05), 1);
    EXPECT_EQ(RvoElementItem_StartAngle(plane()), 0.05);
}

TEST_F(EditableJobTest, EveryRefreshShowsTheSameSettings) {
    ASSERT_EQ(RvoElement_UpdateInputs(job), 1);
    const std::string first = visibleSettings();
    EXPECT_NE(first.find("Tolerance"), std::string::npos) << first;
    for (const z32s refresh : {2, 3}) {
        ASSERT_EQ(RvoElement_UpdateInputs(job), 1);
        EXPECT_EQ(visibleSettings(), first) << refresh;
    }
}

}
