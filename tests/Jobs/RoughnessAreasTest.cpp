#include "Jobs/RoughnessAreas.h"
#include "Jobs/JobTruth.h"
#include "Scratch.h"

#include <cstring>

namespace {

class RoughnessAreas : public testing::Test {
protected:
    RoughnessAreas() {
        EXPECT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_SurfaceRoughness), 1);
        job.start();
    }
    RvoRoughnessParams areaAt(z32s index) const {
        RvoRoughnessParams params;
        EXPECT_EQ(RvoElement_GetRoughnessParams(job, &params, index), 1) << index;
        return params;
    }
    bool isSet(const RvoRoughnessParams& params, z32s index) const {
        return RvoElement_SetRoughnessParams(job, &params, index) == 1;
    }
    // The host goes through its list of settings twice.
    void refresh() const {
        for (z32s i = 0; i < 2; ++i) EXPECT_EQ(RvoElement_UpdateInputs(job), 1);
    }
    z64s areasInUse() const {
        return std::ranges::count_if(itemsOf<RvoElementItem*>(RvoElement_ElementMap(job)),
                                     [](RvoElementItem* item) {
                                         return RvoElementItem_Command(item) == RvoCommand_PlaneRoughness &&
                                                RvoElementItem_ItemUsed(item);
                                     });
    }

    MadeJob job;
};

void expectSame(const RvoRoughnessParams& found, const RvoRoughnessParams& expected) {
    EXPECT_EQ(std::memcmp(&found, &expected, sizeof found), 0)
        << "order " << found.formOrder << ", cut-off " << found.cutOff << ", margins " << found.marginX << " "
        << found.marginY << ", scaling " << found.scaling << ", region from " << found.region.corner.x;
}

TEST_F(RoughnessAreas, KeepWhatTheHostSets) {
    EXPECT_EQ(RvoElement_GetRoughnessAreaMaximumCount(job), 20);
    ASSERT_EQ(RvoElement_SetRoughnessAreaCount(job, 3), 1);
    const RvoRoughnessParams untouched = areaAt(0);
    RvoRoughnessParams params = areaAt(1);
    params.formOrder = 5;
    params.cutOff = 0.8;
    params.marginX = 0.7, params.marginY = 0.6;
    params.usesRegion = 1;
    params.region = {{2, -1, -1}, {3, 2, 2}};
    params.scaling = 1.25;
    ASSERT_TRUE(isSet(params, 1));
    refresh();
    EXPECT_EQ(RvoElement_GetRoughnessAreaCount(job), 3);
    EXPECT_EQ(areasInUse(), 3);
    expectSame(areaAt(1), params);
    EXPECT_EQ(areaAt(0).formOrder, untouched.formOrder);
    EXPECT_EQ(areaAt(0).scaling, 1.25); // of the group

    // All areas alike, but for where they lie.
    params.isSameForAll = 1;
    ASSERT_TRUE(isSet(params, 1));
    refresh();
    EXPECT_EQ(areaAt(2).cutOff, 0.8);
    EXPECT_EQ(areaAt(2).region.corner.x, untouched.region.corner.x);

    params.isSameForAll = 0;
    EXPECT_FALSE(isSet(params, 3));
    EXPECT_EQ(RvoElement_GetRoughnessParams(job, &params, 3), 0);
    EXPECT_EQ(RvoElement_SetRoughnessAreaCount(job, 20), 0);
    EXPECT_EQ(RvoElement_GetRoughnessAreaCount(job), 3);
}

TEST_F(RoughnessAreas, StoreAndLoad) {
    const Scratch scratch;
    const std::string path = scratch.path("areas.bin");
    ASSERT_EQ(RvoElement_SetRoughnessAreaCount(job, 3), 1);
    RvoRoughnessParams params = areaAt(2);
    params.cutOff = 0.08;
    ASSERT_TRUE(isSet(params, 2));
    ASSERT_EQ(RvoElement_StoreRoughnessConfig(job, path.c_str()), 1);
    EXPECT_EQ(RvoElement_StoreRoughnessConfig(job, scratch.path("missing/areas.bin").c_str()), 0);

    ASSERT_EQ(RvoElement_SetRoughnessAreaCount(job, 4), 1);
    RvoRoughnessParams changed = params;
    changed.cutOff = 2;
    ASSERT_TRUE(isSet(changed, 2));

    const std::string whole = scratch.read("areas.bin");
    ASSERT_EQ(whole.size(), 36 + 3 * sizeof(RvoRoughnessParams));
    scratch.write("cut.bin", whole.substr(0, whole.size() - 10));
    scratch.write("other.bin", std::string(whole.size(), 'x'));
    for (const char* spoiled : {"cut.bin", "other.bin", "none.bin"}) {
        EXPECT_EQ(RvoElement_LoadRoughnessConfig(job, scratch.path(spoiled).c_str()), 0) << spoiled;
        EXPECT_TRUE(std::strstr(RvoGlobalParams_ErrorMessage(job.params()), spoiled));
        EXPECT_EQ(RvoElement_GetRoughnessAreaCount(job), 4);
        expectSame(areaAt(2), changed);
    }

    ASSERT_EQ(RvoElement_LoadRoughnessConfig(job, path.c_str()), 1);
    refresh();
    EXPECT_EQ(RvoElement_GetRoughnessAreaCount(job), 3);
    expectSame(areaAt(2), params);
}

// The mirror and the standard lie behind the areas that are measured.
TEST_F(RoughnessAreas, ReachFartherWhileTeaching) {
    enum : z32s { measures, teachesMirror = 3, teachesStandard };
    ASSERT_EQ(RvoElement_SetRoughnessAreaCount(job, 2), 1);
    for (const auto& [mode, used] : {std::pair{measures, 2}, {teachesMirror, 3}, {teachesStandard, 4}}) {
        RvoRoughnessParams params = areaAt(0);
        params.workingMode = mode;
        ASSERT_TRUE(isSet(params, 0));
        refresh();
        EXPECT_EQ(areasInUse(), used) << mode;
    }
}

}
