// A setting counts from the next scan on, whoever changes it, and whether the job has measured before or not.
// So does another kind of scan, and a disk that is full.
#include "Jobs/JobTruth.h"
#include "Scratch.h"

#include "InfoManage/Definitions/RvoElemDefine.h"
#include "InfoManage/Definitions/RvoSettingGroup.h"
#include "InfoManage/Items/RvoElementMapIO.h"

namespace {

enum class Way { UserInterface, Name };

class ChangedJob : public MadeJob {
public:
    explicit ChangedJob(z32s command) : truth_(*std::ranges::find(jobTruths(), command, &JobTruth::command)) {
        EXPECT_EQ(RvoElement_AddItemWithCommand(*this, command), 1);
        truth_.arrange(*this, scan);
        start();
    }

    bool shows(const char* name) const { return RvoElemDefine_Visible(settingOf(name)); }
    void set(const char* name, z32s value, Way way) {
        if (way == Way::Name) {
            EXPECT_EQ(GetElement_SetDefineInt(*this, name, value), 1);
        } else {
            RvoElemDefine_SetIntValue(settingOf(name), value);
            EXPECT_EQ(RvoElement_UpdateInputs(*this), 1);
        }
    }
    std::vector<z64f> measure() {
        truth_.feed(*this, scan);
        RvoElement_Apply(*this);
        std::vector<z64f> found;
        for (RvoElemFeature* feature : itemsOf<RvoElemFeature*>(RvoElement_FeatureMap(*this)))
            found.push_back(RvoElemFeature_IsMeasured(feature) ? RvoElemFeature_Value(feature) : notMeasured);
        return found;
    }

    SimulatedScan scan;

private:
    RvoElemDefine* settingOf(const std::string& name) const {
        for (RvoElemDefine* shown :
             itemsOf<RvoElemDefine*>(RvoElementMapIO_OrderMap(RvoElement_ElementMapIO(*this))))
            if (RvoElemDefine_Name(shown) == name) return shown;
        ADD_FAILURE() << "no setting " << name;
        return nullptr;
    }

    const JobTruth& truth_;
};

// The second region lies elsewhere.
TEST(ChangedSettings, RegionsCountAtOnce) {
    ChangedJob unchanged(RvoCommand_AffineMaps);
    const std::vector<z64f> before = unchanged.measure();
    for (const Way way : {Way::UserInterface, Way::Name}) {
        SCOPED_TRACE(way == Way::Name ? "by name" : "by the user");
        ChangedJob early(RvoCommand_AffineMaps), late(RvoCommand_AffineMaps);
        const char* const regions = "Plane_5Count";
        early.set(regions, 2, way);
        const std::vector<z64f> expected = early.measure();
        EXPECT_NE(expected, before);
        EXPECT_EQ(late.measure(), before);
        late.set(regions, 2, way);
        EXPECT_EQ(late.shows("Region_7"), way == Way::UserInterface); // a name tells nobody to list more
        EXPECT_EQ(late.measure(), expected);
        late.set(regions, 1, way);
        EXPECT_EQ(late.measure(), before);
    }
}

TEST(ChangedSettings, AreasCountAtOnce) {
    std::vector<z64f> found[2];
    for (const Way way : {Way::UserInterface, Way::Name}) {
        ChangedJob job(RvoCommand_SurfaceRoughness);
        job.set("Group_1Count", 2, way);
        found[z32s(way)] = job.measure();
    }
    EXPECT_EQ(found[0], found[1]);
}

// What is switched off isn't given out any more, and comes again.
TEST(ChangedSettings, OutputsFollowTheirSwitches) {
    ChangedJob job(RvoCommand_PlaneFit);
    const auto shows = [&] {
        job.measure();
        z64s shown = 0;
        for (const z16s height : itemsOf<z16s>(RvoElement_SurfaceOutputMap(job, 0)))
            shown += height != noHeight;
        return shown > 0;
    };
    for (const z32s isOn : {1, 0, 1}) {
        RvoGlobalParams_SetSurfaceOutputDiffUsed(job.params(), isOn);
        EXPECT_EQ(shows(), isOn != 0);
    }
}

TEST(ChangedSettings, SensorsWithoutAScanHaveNoPose) {
    ChangedJob job(RvoCommand_AlignRadial);
    RvoGlobalParams_SetSensorCount(job.params(), 2);
    EXPECT_EQ(RvoElement_UpdateInputs(job), 1);
    job.measure(); // of one sensor
    EXPECT_GT(job.value("X Offset1"), notMeasured);
    EXPECT_EQ(job.value("X Offset2"), notMeasured);
}

TEST(ChangedScans, WithoutTextureShowNone) {
    ChangedJob job(RvoCommand_AffineMaps);
    for (const bool isTextured : {true, false}) {
        if (isTextured)
            job.scan.grey = [](zPoint3d64f) { return z8u(100); };
        else
            job.scan.grey = nullptr;
        job.measure();
        EXPECT_EQ(RvoElement_SurfaceData(job)->sensors[0].slots[0].IntensityMap.get() != nullptr, isTextured);
    }
}

TEST(FullDisks, LeaveNoReportUnmentioned) {
    if (!FullDisk::isPossible) GTEST_SKIP();
    const Scratch scratch;
    ChangedJob job(RvoCommand_AlignRadial);
    RvoGlobalParams_SetReportPath(job.params(), scratch.path().c_str());
    RvoGlobalParams_SetSettingPath(job.params(), scratch.path().c_str());
    {
        const FullDisk disk;
        job.measure();
    }
    EXPECT_GT(job.value("X Offset1"), notMeasured);
    EXPECT_NE(job.message().find("CalibrationReport"), std::string::npos) << job.message();
}

}
