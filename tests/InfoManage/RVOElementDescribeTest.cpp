/*
 * Makes a job offer as many settings as it can, changes the entries of its definition list and
 * checks what comes back. Values go from the job into the list when it is built, from a changed
 * definition into the job through write(), and out again with the next build. One test rebuilds
 * after each change, the other changes the entries in one go and then writes the whole list back
 * untouched. Entries are looked up anew by key and ident after a rebuild, since pointers to the
 * former definitions aren't kept.
 */
#include "Definitions.h"
#include "ElementTree/Job.h"

#include "Calibration/RvoSensorConfig.x.h"
#include "InfoManage/RVOElementDescribe.h"
#include "InfoManage/RvoElementMapIO.h"
#include "InfoManage/RVOElementToolInfo.h"
#include "InfoManage/RvoGlobalParams.x.h"

#include <map>
#include <string_view>

namespace {

// The host may edit everything. Some of these flags are bits for several things.
template <class T> void offer(T& field, std::string_view name) {
    // The name decides: fields that neither end in Editable nor begin with Edit keep their value,
    // and of the others only those of type z32s and z8u are set.
    if (!name.ends_with("Editable") && !name.starts_with("Edit")) return;
    // The 22 low bits, so a field used as a mask has them all on and one used as a plain flag is
    // simply not zero.
    if constexpr (std::is_same_v<T, z32s>) field = 0x3FFFFF;
    if constexpr (std::is_same_v<T, z8u>) field = 1;
}
// Hands over the field and its name as text. It expects a variable called block where it is
// expanded.
#define OFFER(offset, Type, Name, ...) offer(block.Name, #Name);

void offerAll(RvoGlobalParams* params) {
    auto& block = *static_cast<RvoGlobalParamsBlock*>(RvoGlobalParams_Parameters(params));
// The included list expands to the offer() calls, so a field added there is reached without a
// change here.
#define FIELD(kind, ...) BLOCK_##kind(OFFER, __VA_ARGS__)
#include "InfoManage/RvoGlobalParams.fields.h"
}
void offerAll(RvoSimulatorParameter& block) {
#define FIELD(kind, ...) BLOCK_##kind(OFFER, __VA_ARGS__)
#include "InfoManage/RvoSimulatorParameter.fields.h"
}
void offerAll(RvoSensorConfig* config) {
    auto& block = *static_cast<RvoSensorConfigBlock*>(RvoSensorConfig_Params(config));
#define FIELD(kind, ...) BLOCK_##kind(OFFER, __VA_ARGS__)
#include "Calibration/RvoSensorConfig.fields.h"
}

// Bits 0 to 9, 13 to 15 and 19 to 21 are set. The types in the gaps aren't offered.
constexpr z32s simpleBodies = 0x38E3FF; // a bit for each RvoCalibrationBodyType

class DescribeTest : public testing::Test {
protected:
    Items<RvoElemDefine*> definitions() const {
        return itemsOf<RvoElemDefine*>(RvoElementMapIO_OrderMap(RvoElement_ElementMapIO(job)));
    }
    void build() {
        RvoGlobalParams_SetDefineChangeStatus(params, 1);
        ASSERT_EQ(RvoElement_CreatDescribeMap(job), 1);
        ASSERT_FALSE(RvoGlobalParams_DefineChanged(params));
    }
    void buildWithStage() {
        build();
        ASSERT_EQ(RvoElement_AddAxesX1X2YConfigParameter(job), 1);
    }
    RvoElemDefine* find(z32s key, z32s ident) const {
        for (RvoElemDefine* definition : definitions())
            if (RvoElemDefine_Key(definition) == key && RvoElemDefine_Ident(definition) == ident)
                return definition;
        return nullptr;
    }

    zResult write(RvoElemDefine* definition) {
        RvoGlobalParams_SetUpdated(params, 0);
        return RvoElement_UpdateDefineValue(job, definition);
    }
    void offerEverything();

    // Has to stay ahead of the two pointers below, which are taken from it while the fixture is
    // constructed.
    Job job;
    RvoGlobalParams* params = job.params();
    RvoSensorConfig* config = RvoElement_SensorConfig(job);
};

std::string number(z64f value) {
    zText32 text;
    // Nine significant digits hide the rounding of unit conversions: 0.30000000000000004 and 0.3
    // both become 0.3.
    zStrPrintf(text, sizeof text, "%.9g", value);
    return text;
}

std::string valueOf(RvoElemDefine* definition) {
    switch (RvoElemDefine_Type(definition)) {
    case RvoDefineType_Float:
        return number(RvoElemDefine_FloatValue(definition));
    case RvoDefineType_Bool:
        return RvoElemDefine_BoolValue(definition) ? "on" : "off";
    case RvoDefineType_Text:
        return RvoElemDefine_StringValue(definition);
    case RvoDefineType_Region: {
        const RvoRegion3d box = RvoElemDefine_Reg3dValue(definition);
        // Only these four numbers are compared. The box that change() sets reads 1 3 5 7.
        return number(box.corner.x) + " " + number(box.corner.z) + " " + number(box.size.y) + " " +
               number(box.C);
    }
    default:
        return std::to_string(RvoElemDefine_IntValue(definition));
    }
}

// Something else that the host could choose.
void change(RvoElemDefine* definition) {
    const z32s whole = RvoElemDefine_IntValue(definition);
    const std::vector<z32s> codes = codesOf(definition);
    const z32s options = z32s(labelsOf(definition).size());
    switch (RvoElemDefine_Type(definition)) {
    case RvoDefineType_Float:
        // Moves halfway towards 0.5: 3 becomes 1.75 and 0 becomes 0.25. Only 0.5 itself would stay
        // as it is.
        RvoElemDefine_SetFloatValue(definition, 0.25 + 0.5 * RvoElemDefine_FloatValue(definition));
        break;
    case RvoDefineType_Bool:
        RvoElemDefine_SetBoolValue(definition, !RvoElemDefine_BoolValue(definition));
        break;
    case RvoDefineType_Text:
        RvoElemDefine_SetStringValue(definition, "changed");
        break;
    case RvoDefineType_Region: {
        const RvoRegion3d box = {.corner = {1, 2, 3}, .size = {4, 5, 6}, .C = 7};
        RvoElemDefine_SetReg3dValue(definition, &box);
        break;
    }
    default:
        // Codes come first: of 1, 2 and 4 the last is taken, or 1 if 4 is set already. Without
        // codes the labels are cycled through, so 2 of 3 options goes on to 0. With neither, the
        // number grows by one, which also avoids a division by zero.
        if (!codes.empty())
            RvoElemDefine_SetIntValue(definition, codes.back() == whole ? codes.front() : codes.back());
        else
            RvoElemDefine_SetIntValue(definition, options ? (whole + 1) % options : whole + 1);
    }
}

// What doesn't come back as it was given: operations that run once, the selection of measurements and
// switches that open a part of the list, which all start anew with the list, positions that move other axes,
// and the texts of polynomials.
bool isUsedUp(z32s key, z32s ident) {
    const auto isOneOf = [](z32s value, std::initializer_list<z32s> values) {
        return std::ranges::find(values, value) != values.end();
    };
    if (key == -8) return isOneOf(ident, {19, 22, 42, 46, 47, 48, 50});
    if (key == -6) return isOneOf(ident, {663, 763, 863, 1063});
    // The hundreds don't matter here, so 3, 103 and 203 are all left out.
    if (key == -34) return isOneOf(ident % 100, {3, 4, 41, 42});
    return key >= 0 && isOneOf(ident, {1, 24, 25, 40, 43, 49});
}

void DescribeTest::offerEverything() {
    offerAll(params);
    offerAll(*RvoGlobalParams_SimulatorParameter(params));
    offerAll(config);
    RvoGlobalParams_SetCalibrationBodyType(params, 1, simpleBodies);
    RvoGlobalParams_SetBaseCalibType(params, simpleBodies); // else the host couldn't display them all
    RvoGlobalParams_SetSelectCalibFile(params, 0, 0);
    RvoGlobalParams_SetSensorCountEdit(params, 2, 2, 1);
    RvoGlobalParams_SetFrameCount(params, 2, 2, 1);
    RvoGlobalParams_SetCameraCountEdit(params, 2, 2, 1);
    RvoGlobalParams_SetDistortionCorrectionUsed(params, 1);
    RvoGlobalParams_SetProfileRecordingState(params, 1);
    RvoGlobalParams_SetRobotLiveFrameInputUsed(params, 1);
    RvoSensorConfig_SetAllowedAxes(config, 0x7FF);
    RvoGlobalParams_SetLiveFrameCount(params, 1, 3, 1);
    RvoGlobalParams_SetJobQueueCount(params, 1, 1);
    for (z32s type : {RvoItemType_Region, RvoItemType_Line, RvoItemType_Plane}) {
        RvoElementItem* item = job.add(type, 0);
        for (z32s slot = 1; slot < 70; ++slot)
            RvoElementItem_SetEditItemValue(item, slot, RvoEditSlot_Offered);
    }
}

// Whatever the host changes goes into the job and comes back with the next list, in every unit.
TEST_F(DescribeTest, EveryChangeLasts) {
    offerEverything();
    for (z32s unit : {10, 11}) {
        RvoGlobalParams_SetUnitMode(params, RvoUnitSlot_Length, unit, 1);
        RvoGlobalParams_SetUnitMode(params, RvoUnitSlot_Angle, unit + 30, 1);
        buildWithStage();
        // Collected as numbers because the list is rebuilt inside the loop below. The changes add
        // up: an entry is tested in a job that already holds those made before it.
        std::vector<std::pair<z32s, z32s>> idents;
        for (RvoElemDefine* definition : definitions())
            idents.emplace_back(RvoElemDefine_Key(definition), RvoElemDefine_Ident(definition));
        for (const auto& [key, ident] : idents) {
            RvoElemDefine* definition = find(key, ident);
            ASSERT_TRUE(definition) << key << " " << ident;
            // The second unit repeats the test for floating values alone.
            if (unit == 11 && RvoElemDefine_Type(definition) != RvoDefineType_Float) continue;
            if (isUsedUp(key, ident) || !*RvoElemDefine_Name(definition)) continue;
            change(definition);
            // Read back from the definition instead of computed, so that any adjustment made by
            // its setter is part of what is expected.
            const std::string changed = valueOf(definition);
            EXPECT_EQ(write(definition), 1) << key << " " << ident;
            RvoSensorConfig_ResetSensorTypeChanged(config);
            buildWithStage();
            definition = find(key, ident);
            ASSERT_TRUE(definition) << key << " " << ident;
            EXPECT_EQ(valueOf(definition), changed)
                << key << " " << ident << " " << RvoElemDefine_Label(definition);
        }
    }
}

// After every change the list is read from the job and written back as a whole. In units that need rounding.
TEST_F(DescribeTest, WhatTheHostLeavesAloneStays) {
    offerEverything();
    RvoGlobalParams_SetUnitMode(params, RvoUnitSlot_Length, 14, 1);
    RvoGlobalParams_SetUnitMode(params, RvoUnitSlot_Angle, 41, 1);
    buildWithStage();
    for (RvoElemDefine* definition : definitions()) {
        if (isUsedUp(RvoElemDefine_Key(definition), RvoElemDefine_Ident(definition))) continue;
        change(definition);
        EXPECT_EQ(write(definition), 1);
    }
    buildWithStage();
    // Taken after the rebuild, not from the changed definitions, since one change may affect
    // another entry. From here on no value may move.
    std::vector<std::string> before;
    for (RvoElemDefine* definition : definitions()) before.push_back(valueOf(definition));
    const auto expectSame = [&](const char* step) {
        ASSERT_EQ(definitions().count, z64s(before.size()));
        for (z64s i = 0; i < definitions().count; ++i)
            EXPECT_EQ(valueOf(definitions()[i]), before[size_t(i)])
                << step << " " << RvoElemDefine_Key(definitions()[i]) << " "
                << RvoElemDefine_Ident(definitions()[i]) << " " << RvoElemDefine_Label(definitions()[i]);
    };
    EXPECT_EQ(RvoElement_WriteToolConfig(job), 1);
    expectSame("read");
    // Includes the entries that isUsedUp() names, which were skipped above. The results aren't
    // checked here, only the values after the next build.
    for (RvoElemDefine* definition : definitions()) write(definition);
    buildWithStage();
    expectSame("written");
}

}
