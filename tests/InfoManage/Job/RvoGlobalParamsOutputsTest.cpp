#include "Library.h"

#include "InfoManage/Job/RvoGlobalParams.h"

namespace {

class GlobalOutputsTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoGlobalParams_Construct(params.out(), nullptr), 1); }

    // "Name:Index" of each output, with a star when it is used.
    std::string listed() {
        std::string text;
        for (z32s i = 0; i < RvoGlobalParams_SurfaceOutputCount(params); ++i) {
            const RvoOutputItem* item = RvoGlobalParams_SurfaceOutputItem(params, i, 0);
            text += (i ? " " : "") + std::string(item->Name) + ":" + std::to_string(item->Index);
            if (item->Used) text += "*";
        }
        return text;
    }

    Owned<RvoGlobalParams> params;
};

TEST_F(GlobalOutputsTest, ANewListHoldsWhatIsOnOrMayBeSwitchedOn) {
    EXPECT_EQ(RvoGlobalParams_UpdateSurfaceOutMode(params, 1), 1);
    EXPECT_EQ(listed(), "");
    RvoGlobalParams_SetSurfaceOutputDiffEditable(params, 1);
    RvoGlobalParams_UpdateSurfaceOutMode(params, 0); // an empty list is made anew
    EXPECT_EQ(listed(), "DifferenceSurface:0");
    EXPECT_EQ(RvoGlobalParams_UsedSurfaceOutputCount(params), 1);
    RvoGlobalParams_UpdateSurfaceOutMode(params, 0);
    EXPECT_EQ(listed(), "DifferenceSurface:-1");
    EXPECT_EQ(RvoGlobalParams_UsedSurfaceOutputCount(params), 0);

    // Another type of output is switched on in a job that has been loaded.
    RvoGlobalParams_SetPointCloudOutputUsed(params, 1);
    RvoGlobalParams_SetUseSurfaceOutputBmp(params, 1);
    RvoGlobalParams_UpdateSurfaceOutMode(params, 0);
    EXPECT_EQ(listed(), "DifferenceSurface:-1 Image:0* PointCloud:1*");
    RvoGlobalParams_SetProfileOutputRawUsed(params, 1);
    RvoGlobalParams_UpdateSurfaceOutMode(params, 1);
    EXPECT_EQ(listed(), "Image:0* DifferenceSurface:1 PointCloud:2* RawProfile:3*");

    RvoGlobalParams_ResetOutputSurface(params);
    EXPECT_EQ(listed(), "Image:0 DifferenceSurface:1 PointCloud:2 RawProfile:3");
    RvoGlobalParams_UpdateSurfaceOutMode(params, 0);
    EXPECT_EQ(listed(), "Image:-1 DifferenceSurface:-1 PointCloud:-1 RawProfile:0*");
}

TEST_F(GlobalOutputsTest, OnlyTenOutputsHaveASlot) {
    for (const auto set :
         {RvoGlobalParams_SetUseArrayedHeightmap, RvoGlobalParams_SetUseArrayedRawSurface,
          RvoGlobalParams_SetUseSurfaceOutputBmp, RvoGlobalParams_SetUseArrayedOutputBmp,
          RvoGlobalParams_SetSurfaceOutputTransUsed, RvoGlobalParams_SetSurfaceOutputCorrUsed,
          RvoGlobalParams_SetSurfaceOutputFuncUsed, RvoGlobalParams_SetSurfaceOutputDiffUsed,
          RvoGlobalParams_SetSurfaceOutputMaskUsed, RvoGlobalParams_SetPointCloudOutputUsed,
          RvoGlobalParams_SetMeshOutputUsed, RvoGlobalParams_SetGenericOutputUsed,
          RvoGlobalParams_SetTemplateOutputUsed, RvoGlobalParams_SetProfileOutputTransUsed,
          RvoGlobalParams_SetProfileOutputCorrUsed, RvoGlobalParams_SetProfileOutputFuncUsed,
          RvoGlobalParams_SetProfileOutputDiffUsed, RvoGlobalParams_SetProfileOutputRawUsed})
        set(params, 1);
    const z32s types[] = {10, 11, 12, 13, 1, 2, 3, 4, 5, 6, 7, 8, 9, 14, 15, 16, 17, 18};
    for (const z32s force : {1, 0}) {
        RvoGlobalParams_UpdateSurfaceOutMode(params, force);
        EXPECT_EQ(RvoGlobalParams_UsedSurfaceOutputCount(params), 10);
        ASSERT_EQ(RvoGlobalParams_SurfaceOutputCount(params), 18);
        for (z32s i = 0; i < 18; ++i) {
            const RvoOutputItem* item = RvoGlobalParams_SurfaceOutputItem(params, i, 0);
            EXPECT_EQ(item->Type, types[i]);
            EXPECT_EQ(item->Index, i < 10 ? i : -1);
        }
    }

    const std::pair<z32s, const char*> labels[] = {
        {0, "Transformed Surface, Processed Surface, Difference Surface, Transformed Profile"},
        {RvoCommand_MeshPlane, "Front Surface, Back Surface, Difference Surface, Transformed Profile"},
        {RvoCommand_CylinderUnwrap, "Heightmap, Top View Surface, Cylinder Difference, Transformed Profile"},
        {RvoCommand_WireRoughness,
         "Extracted Surface, Form Removed Surface, Roughness Surface, Transformed Profile"},
        {RvoCommand_ProfileRoughness,
         "Extracted Profile, Form Removed Profile, Roughness Profile, Extracted Profile"}};
    for (const auto& [task, expected] : labels) {
        RvoGlobalParams_SetProfileRecordingMode(params, task);
        RvoGlobalParams_UpdateSurfaceOutMode(params, 1);
        std::string text;
        for (const z32s i : {4, 5, 7, 13})
            text += (i > 4 ? ", " : "") + std::string(RvoGlobalParams_SurfaceOutputItem(params, i, 0)->Label);
        EXPECT_EQ(text, expected);
    }
}

TEST_F(GlobalOutputsTest, FeaturesAreCounted) {
    RvoOutputItem feature;
    feature.Used = 1;
    for (int i = 0; i < 3; ++i) RvoGlobalParams_AddOutputFeature(params, &feature, 0);
    EXPECT_EQ(RvoGlobalParams_DynamicFeatureCount(params), 3);
    EXPECT_EQ(RvoGlobalParams_OutputFeatureAt(params, 3), nullptr);
    feature.Used = 0;
    feature.ItemIndex = 8;
    EXPECT_EQ(RvoGlobalParams_AddOutputFeature(params, &feature, 1), 1);
    EXPECT_EQ(RvoGlobalParams_DynamicFeatureMaxCount(params), 1);
    EXPECT_EQ(RvoGlobalParams_DynamicFeatureCount(params), 0);
    EXPECT_EQ(RvoGlobalParams_OutputFeatureAt(params, 0)->ItemIndex, 8);
    EXPECT_EQ(RvoGlobalParams_OutputFeatureAt(params, -1), nullptr);
}

TEST_F(GlobalOutputsTest, WithoutRescalingTheFactorsAreOne) {
    const zPoint3d64f factors = {2, 3, 4};
    RvoGlobalParams_SetRescalingFactor(params, &factors);
    RvoGlobalParams_SetUseRescaling(params, 1);
    EXPECT_EQ(RvoGlobalParams_RescalingFactor(params).z, 4);
    RvoGlobalParams_SetUseRescaling(params, 0);
    EXPECT_EQ(RvoGlobalParams_RescalingFactor(params).z, 1);
}

// ---- protocol

TEST_F(GlobalOutputsTest, ProtocolLinesStayUntilTheNextOneAfterTheyWereRead) {
    const auto lines = [&] {
        std::vector<std::string> texts;
        for (const zText256& line : itemsOf<zText256>(RvoGlobalParams_GetProtocolLines(params)))
            texts.push_back(line);
        return texts;
    };
    using Lines = std::vector<std::string>;
    RvoGlobalParams_SetProtocolLine(params, 0, "one");
    RvoGlobalParams_SetProtocolLine(params, 0, "100 %d");
    EXPECT_EQ(RvoGlobalParams_HasProtocol(params), 1);
    EXPECT_EQ(lines(), (Lines{"one", "100 %d"}));
    EXPECT_EQ(RvoGlobalParams_HasProtocol(params), 0);
    EXPECT_EQ(lines().size(), 2u);

    const RvoTransform3D transform = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    const zPoint3d64f point = {1, 2, 3};
    const RvoCoordinate pose = {1, 2, 3, 4, 5, 6};
    const z64f region[] = {1, 2, 3, 4, 5, 6, 7};
    EXPECT_EQ(RvoGlobalParams_SetProtocolTransform(params, &transform), 1);
    EXPECT_EQ(RvoGlobalParams_SetProtocolPoint3d64f(params, "P", &point), 1);
    EXPECT_EQ(RvoGlobalParams_SetProtocolCoordinate(params, &pose), 1);
    EXPECT_EQ(RvoGlobalParams_SetProtocolToolRegion(params, region), 1);
    EXPECT_EQ(
        lines(),
        (Lines{"\n\t1.000000\t2.000000\t3.000000\t4.000000", "\n\t5.000000\t6.000000\t7.000000\t8.000000",
               "\n\t9.000000\t10.000000\t11.000000\t12.000000", "P:\t1.000000\t2.000000\t3.000000",
               "Coordinate:\t1.000000\t2.000000\t3.000000\t4.000000\t5.000000\t6.000000",
               "Region:\t1.000000\t2.000000\t3.000000\t4.000000\t5.000000\t6.000000\t7.000000"}));

    RvoGlobalParams_SetProtocolLine(params, 1, "late");
    const std::string line = lines().at(0);
    EXPECT_EQ(line.substr(8), "\tlate");
    EXPECT_EQ(line[2], ':');
    EXPECT_EQ(line[5], ':');
}

}
