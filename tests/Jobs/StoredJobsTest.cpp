// Whoever stores a job and opens it tomorrow measures as today. Nothing here knows a single setting.
#include "Jobs/JobTruth.h"
#include "Scratch.h"

#include "Calibration/System/RvoSensorConfig.x.h"
#include "InfoManage/Definitions/RvoElemDefine.h"
#include "InfoManage/Definitions/RvoSettingGroup.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "InfoManage/Job/RvoGlobalParams.x.h"
#include "MeasureFeature/RvoElemFeature.x.h"
#include "Utilities/Fits/RvoPolynomial.h"

#include <algorithm>
#include <sstream>

namespace {

// ---- what a user sees

Items<RvoElemDefine*> listOf(const MadeJob& job) {
    return itemsOf<RvoElemDefine*>(RvoElementMapIO_OrderMap(RvoElement_ElementMapIO(job)));
}

std::string valueOf(const RvoElemDefineParams& block) {
    const RvoRegion3d& box = block.Reg3dValue;
    std::ostringstream text;
    text.precision(9);
    switch (block.Type) {
    case RvoDefineType_Float:
        text << block.FloatValue;
        break;
    case RvoDefineType_Text:
        text << block.StringValue;
        break;
    case RvoDefineType_Bool:
        text << (block.BoolValue ? "on" : "off");
        break;
    case RvoDefineType_Region:
        text << box.corner.x << " " << box.corner.z << " " << box.size.y << " " << box.C;
        break;
    default:
        text << block.IntValue;
    }
    return text.str();
}

// Something else that the user could choose.
void change(RvoElemDefine* shown) {
    const RvoElemDefineParams block = RvoElemDefine_Params(shown);
    const auto codes = itemsOf<z32s>(RvoElemDefine_OptionsNumber(shown));
    const z32s options = z32s(zArrayList_Count(RvoElemDefine_OptionsInt(shown)));
    const RvoRegion3d box = {.corner = {1, 2, 3}, .size = {4, 5, 6}, .C = 7};
    switch (block.Type) {
    case RvoDefineType_Float:
        RvoElemDefine_SetFloatValue(shown, 0.25 + 0.5 * block.FloatValue);
        break;
    case RvoDefineType_Text:
        RvoElemDefine_SetStringValue(shown, "changed");
        break;
    case RvoDefineType_Bool:
        RvoElemDefine_SetBoolValue(shown, !block.BoolValue);
        break;
    case RvoDefineType_Region:
        RvoElemDefine_SetReg3dValue(shown, &box);
        break;
    default:
        if (codes.count)
            RvoElemDefine_SetIntValue(shown,
                                      codes[codes[codes.count - 1] == block.IntValue ? 0 : codes.count - 1]);
        else
            RvoElemDefine_SetIntValue(shown, options ? (block.IntValue + 1) % options : block.IntValue + 1);
    }
}

// ---- what a job measures with, by the names of its fields

struct Number {
    std::string name;
    z64f* value;
};
using Numbers = std::vector<Number>;

template <class T> void add(Numbers& numbers, const std::string& name, T& field) {
    if constexpr (std::is_same_v<std::remove_all_extents_t<T>, z64f>)
        for (z64u i = 0; i < sizeof field / sizeof(z64f); ++i)
            numbers.push_back({name + " " + std::to_string(i), reinterpret_cast<z64f*>(&field) + i});
    if constexpr (std::is_same_v<T, zPoint3d64f>)
        for (z64f* value : {&field.x, &field.y, &field.z}) numbers.push_back({name, value});
    if constexpr (std::is_same_v<T, RvoCoordinate>)
        for (z64f* value : {&field.X, &field.Y, &field.Z, &field.A, &field.B, &field.C})
            numbers.push_back({name, value});
}

// Codes, switches and texts, too, but for what tells where the values of an item stand in a file.
struct Content {
    std::string name, bytes;
};
using Contents = std::vector<Content>;

template <class T> void add(Contents& contents, const std::string& name, T& field) {
    for (const char* const place : {"RefIndexStart", "RefIndexCount", "ExtraDataSize"})
        if (name.ends_with(place)) return;
    if constexpr (std::is_same_v<std::remove_extent_t<T>, char>)
        contents.push_back({name, field});
    else
        contents.push_back({name, {reinterpret_cast<const char*>(&field), sizeof field}});
}

#define ADD(offset, Type, Name, ...) add(all, owner + #Name, block.Name);

template <class All> void addAll(All& all, const std::string& owner, RvoGlobalParamsBlock& block) {
#define FIELD(kind, ...) BLOCK_##kind(ADD, __VA_ARGS__)
#include "InfoManage/Job/RvoGlobalParams.fields.h"
}
template <class All> void addAll(All& all, const std::string& owner, RvoSensorConfigBlock& block) {
#define FIELD(kind, ...) BLOCK_##kind(ADD, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfig.fields.h"
}
template <class All> void addAll(All& all, const std::string& owner, RvoSensorConfigSensor& block) {
#define FIELD(kind, ...) BLOCK_##kind(ADD, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigSensor.fields.h"
}
template <class All> void addAll(All& all, const std::string& owner, RvoSensorConfigAxis& block) {
#define FIELD(kind, ...) BLOCK_##kind(ADD, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigAxis.fields.h"
}
template <class All> void addAll(All& all, const std::string& owner, RvoSensorConfigFrame& block) {
#define FIELD(kind, ...) BLOCK_##kind(ADD, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigFrame.fields.h"
}
template <class All> void addAll(All& all, const std::string& owner, RvoSensorConfigCamera& block) {
#define FIELD(kind, ...) BLOCK_##kind(ADD, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigCamera.fields.h"
}
template <class All> void addAll(All& all, const std::string& owner, RvoElementItemParams& block) {
#define FIELD(kind, ...) BLOCK_##kind(ADD, __VA_ARGS__)
#include "InfoManage/Items/RvoElementItem.fields.h"
}
template <class All> void addAll(All& all, const std::string& owner, RvoElemFeatureParams& block) {
#define FIELD(kind, ...) BLOCK_##kind(ADD, __VA_ARGS__)
#include "MeasureFeature/RvoElemFeature.fields.h"
}
template <class All, class T> void addEach(All& all, const char* owner, T&& records) {
    z32s i = 0;
    for (auto& record : records) addAll(all, owner + std::to_string(i++) + " ", record);
}

// As far as they count: beyond their order they say nothing.
void addPolynomials(Numbers& numbers, RvoGlobalParams* params) {
    if (!RvoGlobalParams_DistortionCorrectionUsed(params)) return;
    z32s number = 0;
    for (const auto polynomial :
         {RvoGlobalParams_PolynMCX, RvoGlobalParams_PolynMCY, RvoGlobalParams_PolynMCZ,
          RvoGlobalParams_PolynCMX, RvoGlobalParams_PolynCMY, RvoGlobalParams_PolynCMZ}) {
        z64f* const coefficients = RvoPolynomial_Coefficients(polynomial(params));
        const std::string name = "polynomial " + std::to_string(number++);
        for (z32s i = 0; i < polynomialTermsOf(RvoGlobalParams_PolynOrder(params)); ++i)
            numbers.push_back({name, coefficients + i});
    }
    RvoGlobalParamsState& state = params->state;
    for (z64f* const value : {&state.PolynRangeX, &state.PolynRangeY, &state.BoardWidth, &state.PolynRadius,
                              &state.CalibDeviation, &state.PolynAffine, &state.PolynXm, &state.PolynYm})
        numbers.push_back({"of the polynomials", value});
}
void addPolynomials(Contents&, RvoGlobalParams*) {}

template <class All> All allOf(const MadeJob& job) {
    All all;
    RvoSensorConfigBlock& system = RvoElement_SensorConfig(job)->block;
    addAll(all, "", job.params()->block);
    addAll(all, "", system);
    addEach(all, "sensor ", system.sensors);
    addEach(all, "axis ", system.axes);
    addEach(all, "frame ", system.frames);
    addEach(all, "camera ", system.cameras);
    for (RvoElementItem* item : itemsOf<RvoElementItem*>(RvoElement_ElementMap(job)))
        addAll(all, "item " + std::to_string(item->block.ID) + " ", item->block);
    for (RvoElemFeature* feature : itemsOf<RvoElemFeature*>(RvoElement_FeatureMap(job)))
        addAll(all, std::string("feature ") + feature->block.Label + " ", feature->block);
    addPolynomials(all, job.params());
    return all;
}

// ---- all ready-made jobs, in parts that can run at the same time

constexpr z32s parts = 8;

class StoredJobs : public testing::TestWithParam<z32s> {
protected:
    template <class Check> void forEachJob(Check&& check) {
        for (z32s command = 7001 + GetParam(); command < 8200; command += parts) {
            MadeJob job;
            if (!RvoElement_CreateBuildInTree(job, command)) continue;
            SCOPED_TRACE(command);
            check(command);
        }
    }
    // As a user interface does it, twice.
    static void refresh(const MadeJob& job) {
        EXPECT_EQ(RvoElement_CreatDescribeMap(job), 1);
        for (z32s i = 0; i < 2; ++i) EXPECT_EQ(RvoElement_UpdateInputs(job), 1);
    }
    void make(const MadeJob& job, z32s command) {
        RvoGlobalParams_SetSettingPath(job.params(), scratch.path().c_str()); // no files of other jobs
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, command), 1);
        refresh(job);
    }
    void pass(const MadeJob& job, const MadeJob& loaded) {
        const std::string path = scratch.path("job.bcd");
        ASSERT_EQ(RvoElement_StoreJobFileOnly(job, path.c_str()), 1);
        ASSERT_EQ(RvoElement_LoadConfigration(loaded, path.c_str()), 1);
    }
    static void expectSameList(const MadeJob& job, const MadeJob& other, const std::string& step) {
        ASSERT_EQ(listOf(job).count, listOf(other).count) << step;
        for (z64s i = 0; i < listOf(job).count; ++i) {
            const RvoElemDefineParams one = RvoElemDefine_Params(listOf(job)[i]),
                                      two = RvoElemDefine_Params(listOf(other)[i]);
            EXPECT_EQ(valueOf(one), valueOf(two))
                << step << ": " << one.Key << " " << one.Ident << " " << one.Label;
            EXPECT_EQ(one.Visible, two.Visible)
                << step << ": " << one.Key << " " << one.Ident << " " << one.Label;
        }
    }
    static void expectSameContent(const MadeJob& job, const MadeJob& other, const std::string& step) {
        const Contents one = allOf<Contents>(job), two = allOf<Contents>(other);
        ASSERT_EQ(one.size(), two.size()) << step;
        for (size_t i = 0; i < one.size(); ++i) EXPECT_EQ(one[i].bytes, two[i].bytes) << step << one[i].name;
    }
    // All numbers of the job, over refreshes and in a file.
    void expectToStay(const MadeJob& job) {
        std::vector<z64f> values;
        for (const Number& number : allOf<Numbers>(job)) values.push_back(*number.value);
        const auto expectSame = [&](const MadeJob& kept, const char* step) {
            const Numbers numbers = allOf<Numbers>(kept);
            ASSERT_EQ(numbers.size(), values.size());
            for (size_t i = 0; i < values.size(); ++i)
                EXPECT_NEAR(*numbers[i].value, values[i], 1e-12 * std::abs(values[i]))
                    << step << " " << numbers[i].name;
        };
        MadeJob loaded;
        refresh(job);
        expectSame(job, "refreshed");
        pass(job, loaded);
        refresh(loaded);
        expectSame(loaded, "loaded");
    }

    Scratch scratch;
};

// Tests of the hardware, and switches that only open a part of the list, aren't stored.
bool isPassing(const RvoElemDefineParams& block) {
    const auto isOneOf = [&](z32s key, std::initializer_list<z32s> idents) {
        return block.Key == key && std::ranges::find(idents, block.Ident) != idents.end();
    };
    return isOneOf(RvoSettingGroup_Job, {RvoJobSetting_StressTestCount, RvoJobSetting_RobotStart,
                                         RvoJobSetting_RobotCenter, RvoJobSetting_RobotEnd}) ||
           isOneOf(RvoSettingGroup_Simulator, {21}) || isOneOf(RvoSettingGroup_Stage, {0});
}

// Stored before the job has taken the change, which then comes from the definition.
TEST_P(StoredJobs, BringEachSettingBack) {
    forEachJob([&](z32s command) {
        for (z64s i = 0;; ++i) {
            MadeJob job, loaded;
            make(job, command);
            if (i >= listOf(job).count) break; // some jobs have no settings
            RvoElemDefine* const shown = listOf(job)[i];
            const RvoElemDefineParams block = RvoElemDefine_Params(shown);
            if (!block.Visible || !*block.Name || isPassing(block)) continue;
            const std::string what =
                std::to_string(block.Key) + " " + std::to_string(block.Ident) + " " + block.Label;
            change(shown);
            const std::string changed = valueOf(RvoElemDefine_Params(shown));
            pass(job, loaded);
            refresh(job);
            refresh(loaded);
            EXPECT_EQ(valueOf(RvoElemDefine_Params(listOf(job)[i])), changed) << what;
            expectSameList(job, loaded, what);
            expectSameContent(job, loaded, what + ": ");
            for (const MadeJob* each : {&job, &loaded}) { // as after a new item
                RvoGlobalParams_SetDefineChangeStatus(each->params(), 1);
                refresh(*each);
            }
            expectSameList(job, loaded, "listed anew " + what);
        }
    });
}

// A calibration, a taught part or a program has changed the job, and the user's list knows nothing of it.
TEST_P(StoredJobs, KeepWhatChangesBehindTheList) {
    forEachJob([&](z32s command) {
        if (command == RvoCommand_MeshVolume) return; // its direction gives its angles
        MadeJob job;
        make(job, command);
        for (const Number& number : allOf<Numbers>(job)) *number.value = 0.875 * *number.value + 0.125;
        for (z32s sensor = 0; sensor < 16; ++sensor) { // a sensor's own field and size come from its model
            RvoSensorConfig* const config = RvoElement_SensorConfig(job);
            RvoSensorConfig_SetSensorType(config, RvoSensorConfig_SensorType(config, sensor), sensor);
        }
        RvoSensorConfig_ResetAxisPosition(RvoElement_SensorConfig(job), 0); // as after loading
        expectToStay(job);
    });
}

// Codes and switches, too, as setters change them: here they come from a twin, whose user has changed all
// that the list shows.
TEST_P(StoredJobs, KeepWhatSettersChange) {
    forEachJob([&](z32s command) {
        MadeJob job, twin, loaded;
        make(job, command);
        make(twin, command);
        for (RvoElemDefine* shown : listOf(twin)) {
            const RvoElemDefineParams block = RvoElemDefine_Params(shown);
            const bool isInputFeature = block.Key == RvoSettingGroup_Job && block.Ident < 4;
            const bool isOnlyListed = block.Key == RvoSettingGroup_InputFiles || isInputFeature;
            if (block.Visible && *block.Name && !isOnlyListed && !isPassing(block)) change(shown);
        }
        for (z32s i = 0; i < 2; ++i) refresh(twin); // settings show and set others
        EXPECT_EQ(RvoGlobalParams_Assign(job.params(), twin.params()), 1);
        EXPECT_EQ(RvoSensorConfig_Assign(RvoElement_SensorConfig(job), RvoElement_SensorConfig(twin)), 1);
        const auto itemsOfJob = [](const MadeJob& made) {
            return itemsOf<RvoElementItem*>(RvoElement_ElementMap(made));
        };
        ASSERT_EQ(itemsOfJob(job).count, itemsOfJob(twin).count);
        for (z64s i = 0; i < itemsOfJob(job).count; ++i)
            itemsOfJob(job)[i]->block = itemsOfJob(twin)[i]->block;
        pass(job, loaded);
        for (const MadeJob* each : {&job, &loaded}) {
            refresh(*each);
            expectSameList(twin, *each, each == &job ? "refreshed" : "loaded");
        }
    });
}

// The same after real runs, which calibrate, teach and measure.
TEST_P(StoredJobs, KeepWhatARunHasFound) {
    for (size_t i = size_t(GetParam()); i < jobTruths().size(); i += parts) {
        const JobTruth& truth = jobTruths()[i];
        SCOPED_TRACE(testing::Message() << truth.command << " " << truth.name);
        MadeJob job;
        SimulatedScan scan;
        scan.noise = 0.001;
        make(job, truth.command);
        truth.arrange(job, scan);
        job.start();
        truth.feed(job, scan);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        expectToStay(job);
    }
}

// Programs rarely say which angles they give: these are always the same.
TEST_P(StoredJobs, FindTheirSensorsInTheirFile) {
    const std::string path = scratch.path("sensors.xml");
    forEachJob([&](z32s command) {
        MadeJob job, other;
        make(job, command);
        make(other, command);
        if (!RvoSensorConfig_SensorType(RvoElement_SensorConfig(job), 0)) return; // its file has no sensors
        const auto placesOf = [](const MadeJob& made) {
            RvoSensorConfig* const config = RvoElement_SensorConfig(made);
            std::vector<RvoCoordinate*> places;
            for (z32s i = 0; i < RvoSensorConfig_SensorCount(config); ++i)
                places.push_back(&config->block.sensors[i].Affine);
            for (z32s i = 0; i < RvoSensorConfig_FrameCount(config); ++i)
                places.push_back(RvoSensorConfig_FrameSensorCoordinate(config, i));
            return places;
        };
        const RvoCoordinate turned = {1, 2, 3, 10, 20, 30};
        for (const bool isPreset : {true, false}) {
            if (!isPreset) {
                RvoSensorConfig_SetSensorCoordinate(RvoElement_SensorConfig(job), 0, turned);
                RvoSensorConfig_SetFrameSensorCoordinate(RvoElement_SensorConfig(job), 0, &turned);
            }
            ASSERT_EQ(RvoElement_StoreSensorConfigrationWithName(job, path.c_str()), 1);
            ASSERT_EQ(RvoElement_OpenSensorConfigration(other, path.c_str()), 1);
            const auto expected = placesOf(job), found = placesOf(other);
            ASSERT_EQ(found.size(), expected.size());
            for (size_t i = 0; i < found.size(); ++i) {
                EXPECT_NEAR(found[i]->A, expected[i]->A, 1e-9) << i << " " << isPreset;
                EXPECT_NEAR(found[i]->B, expected[i]->B, 1e-9) << i << " " << isPreset;
                EXPECT_NEAR(found[i]->C, expected[i]->C, 1e-9) << i << " " << isPreset;
            }
        }
    });
}

INSTANTIATE_TEST_SUITE_P(, StoredJobs, testing::Range(0, parts));

}
