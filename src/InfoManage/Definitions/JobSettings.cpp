#include "InfoManage/Definitions/JobSettings.h"

#include "ElementTree/RVOElement.x.h"
#include "InfoManage/Definitions/JobSettingTables.h"
#include "InfoManage/Definitions/RvoElemDefine.x.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Names/RvoGeomUnits.h"

#include <algorithm>

namespace {

constexpr const SettingTable* tables[] = {
    &unitSettings,   &filterSettings, &polynomialSettings, &simulatorSettings,   &processingSettings,
    &ownMeshSetting, &jobSettings,    &robotSettings,      &bodyChoice,          &templateName,
    &outputFileName, &viewSettings,   &sensorChoice,       &sensorSettings,      &axisChoice,
    &axisSettings,   &frameChoice,    &systemSettings,     &lineCount,           &frameSettings,
    &cameraChoice,   &cameraSettings, &stageSettings,      &coefficientSettings,
};

// Idents are made of the number of a setting and the index of its sensor, axis, frame or camera. A setting of
// the polynomials has 21 idents, for as many coefficients.
struct IdentParts {
    z32s number, index;
};
IdentParts partsOf(z32s key, z32s ident) {
    switch (key) {
    case RvoSettingGroup_Sensors:
    case RvoSettingGroup_Frames:
    case RvoSettingGroup_Cameras:
        return {ident % 100, ident / 100};
    case RvoSettingGroup_Polynomials:
        return {ident / 21, ident % 21};
    default:
        return {ident, 0};
    }
}

// Simple bodies share the idents from 1 on, apart from two cones with the same ones.
bool isSharedByBodies(z32s key, z32s ident) {
    constexpr z32s plates[] = {
        RvoSettingGroup_SidePyramid, RvoSettingGroup_Frames,           RvoSettingGroup_Stage,
        RvoSettingGroup_Polynomials, RvoSettingGroup_SphereArrayPlate, RvoSettingGroup_InclinedPyramid};
    const bool isSimpleBody = key <= RvoSettingGroup_SquareBar && key >= RvoSettingGroup_SquareBarBalls &&
                              std::ranges::find(plates, key) == std::end(plates);
    return isSimpleBody && ident > 0 && (ident < 38 || ident > 42);
}

const JobSetting* findIn(const SettingTable& table, z32s number) {
    for (const JobSetting& row : table.rows)
        if (row.number == number) return &row;
    return nullptr;
}

struct FoundSetting {
    const SettingTable* table;
    const JobSetting* row;
};
FoundSetting findRow(z32s key, z32s ident) {
    if (ident < 0) return {};
    const z32s number = partsOf(key, ident).number;
    for (const SettingTable* table : tables)
        if (table->key == key)
            if (const JobSetting* row = findIn(*table, number)) return {table, row};
    const bool isShared = isSharedByBodies(key, ident);
    for (const SettingTable& body : bodySettings())
        if (body.key == key || (isShared && isSharedByBodies(body.key, ident)))
            if (const JobSetting* row = findIn(body, number)) return {&body, row};
    return {};
}

}

SettingValue::operator z32s() const { return toInt32(number); }

SettingPlace placeOf(RvoElement* element, z32s key, z32s ident) {
    return {element, element->GlobalParams, element->SensorConfig, key, partsOf(key, ident).index};
}

const JobSetting* findSetting(z32s key, z32s ident) { return findRow(key, ident).row; }

Sight sightOf(RvoElement* element, z32s key, z32s ident) {
    const auto [table, row] = findRow(key, ident);
    if (!row || table->key != key) return Sight::asBuilt;
    const SettingPlace at = placeOf(element, key, ident);
    const Sight group = table->seen ? table->seen(at) : Sight::shown;
    if (group != Sight::shown) return group;
    if (row->seen) return row->seen(at);
    const JobSetting::Ask shown = row->shown ? row->shown : table->shown;
    return sight((!row->offered || row->offered(at)) && (!shown || shown(at)));
}

SettingValue valueOf(RvoElemDefine* definition, const SettingKind& kind) {
    const RvoElemDefineParams& block = definition->block;
    switch (kind.type) {
    case RvoDefineType_Text:
        return RvoElemDefine_StringValue(definition);
    case RvoDefineType_Float:
        return RvoGeomCommon_FeatureUnitBackConversion(block.FloatValue, z32u(block.Unit));
    case RvoDefineType_Bool:
        return block.BoolValue;
    default:
        return z64f(block.IntValue) + (kind.isStoredPlain ? 0 : block.OptionOffset);
    }
}

zResult setValue(RvoElemDefine* definition, const SettingKind& kind, const SettingValue& value) {
    const RvoElemDefineParams& block = definition->block;
    switch (kind.type) {
    case RvoDefineType_Text:
        return RvoElemDefine_SetStringValue(definition, value);
    case RvoDefineType_Float:
        return RvoElemDefine_SetFloatValue(definition,
                                           RvoGeomCommon_FeatureUnitConversion(value, z32u(block.Unit)));
    case RvoDefineType_Bool:
        return RvoElemDefine_SetBoolValue(definition, value);
    default:
        return RvoElemDefine_SetIntValue(
            definition, toInt32(value.number - (kind.isStoredPlain ? 0 : block.OptionOffset)));
    }
}

zResult readSetting(RvoElement* element, RvoElemDefine* definition) {
    CHECK(element, definition);
    const z32s key = definition->block.Key, ident = definition->block.Ident;
    const JobSetting* row = findSetting(key, ident);
    return row ? setValue(definition, row->kind, row->read(placeOf(element, key, ident))) : 1;
}

zResult writeSetting(RvoElement* element, RvoElemDefine* definition) {
    CHECK(definition);
    return writeSettingAs(element, definition, definition->block.Key, definition->block.Ident);
}

zResult writeSettingAs(RvoElement* element, RvoElemDefine* definition, z32s key, z32s ident) {
    CHECK(element, definition);
    const JobSetting* row = findSetting(key, ident);
    if (!row || !row->write) return 1;
    return row->write(placeOf(element, key, ident), valueOf(definition, row->kind));
}
