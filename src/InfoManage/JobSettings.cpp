#include "InfoManage/JobSettings.h"

#include "ElementTree/RVOElement.x.h"
#include "InfoManage/JobSettingTables.h"
#include "InfoManage/RvoElemDefine.x.h"
#include "InfoManage/RvoElementMapIO.h"
#include "Platform/Numbers.h"
#include "Utilities/RvoGeomUnits.h"

namespace {

constexpr const SettingTable* tables[] = {
    &unitSettings,   &filterSettings, &polynomialSettings, &simulatorSettings, &processingSettings,
    &ownMeshSetting, &jobSettings,    &robotSettings,      &bodyChoice,        &templateName,
    &outputFileName, &viewSettings,   &sensorChoice,       &sensorSettings,    &axisChoice,
    &axisSettings,   &frameChoice,    &systemSettings,     &lineCount,         &frameSettings,
    &cameraChoice,   &cameraSettings, &stageSettings,
};

// How many idents each sensor, axis, frame or camera has, or each setting of the polynomials.
z32s identsOfEach(z32s key) {
    switch (key) {
    case -6:
    case -14:
    case -34:
        return 100;
    default:
        return 0;
    }
}

constexpr z32s polynomialKey = -24, polynomialIdents = 21;

const JobSetting* findIn(const SettingTable& table, z32s number) {
    for (const JobSetting& row : table.rows)
        if (row.number == number) return &row;
    return nullptr;
}

z32s unitOf(const SettingPlace& at, const SettingKind& kind) {
    const bool isRotary = at.index >= RvoAxisSlot_R && at.index <= RvoAxisSlot_RY;
    const z32s slot = kind.unitSlot != slotOfAxis ? kind.unitSlot
                      : isRotary                  ? RvoUnitSlot_Angle
                                                  : RvoUnitSlot_Length;
    return slot < 0 ? kind.unit : RvoGlobalParams_UnitMode(at.params, slot);
}

z32s ask(JobSetting::Ask own, JobSetting::Ask common, const SettingPlace& at, z32s otherwise) {
    if (own) return own(at);
    return common ? common(at) : otherwise;
}

}

SettingValue::operator z32s() const { return toInt32(number); }

SettingPlace placeOf(RvoElement* element, z32s key, z32s ident) {
    const z32s each = identsOfEach(key);
    return {element, element->GlobalParams, element->SensorConfig, key, each ? ident / each : 0};
}

const JobSetting* findSetting(z32s key, z32s ident) {
    const z32s each = identsOfEach(key);
    const z32s number = key == polynomialKey ? ident / polynomialIdents : each ? ident % each : ident;
    if (ident < 0) return nullptr;
    for (const SettingTable* table : tables)
        if (table->key == key)
            if (const JobSetting* row = findIn(*table, number)) return row;
    for (const SettingTable& body : bodySettings())
        if (body.key == key) return findIn(body, number);
    return nullptr;
}

zResult readSetting(RvoElement* element, RvoElemDefine* definition) {
    CHECK(element);
    CHECK(definition);
    RvoElemDefineParams& block = definition->block;
    const JobSetting* row = findSetting(block.Key, block.Ident);
    if (!row) return 1;
    const SettingValue value = row->read(placeOf(element, block.Key, block.Ident));
    switch (row->kind.type) {
    case RvoDefineType_Text:
        return RvoElemDefine_SetStringValue(definition, value);
    case RvoDefineType_Float:
        return RvoElemDefine_SetFloatValue(definition,
                                           RvoGeomCommon_FeatureUnitConversion(value, z32u(block.Unit)));
    case RvoDefineType_Bool:
        return RvoElemDefine_SetBoolValue(definition, value);
    default:
        return RvoElemDefine_SetIntValue(
            definition, toInt32(value.number - (row->kind.isStoredPlain ? 0 : block.OptionOffset)));
    }
}

zResult writeSetting(RvoElement* element, RvoElemDefine* definition) {
    CHECK(element);
    CHECK(definition);
    const RvoElemDefineParams& block = definition->block;
    const JobSetting* row = findSetting(block.Key, block.Ident);
    if (!row || !row->write) return 1;
    const SettingPlace at = placeOf(element, block.Key, block.Ident);
    switch (row->kind.type) {
    case RvoDefineType_Text:
        return row->write(at, RvoElemDefine_StringValue(definition));
    case RvoDefineType_Float:
        return row->write(at, RvoGeomCommon_FeatureUnitBackConversion(block.FloatValue, z32u(block.Unit)));
    case RvoDefineType_Bool:
        return row->write(at, block.BoolValue);
    default:
        return row->write(at, z64f(block.IntValue) + (row->kind.isStoredPlain ? 0 : block.OptionOffset));
    }
}

zResult addDefinition(zArrayList* list, Owned<RvoElemDefine>& definition) {
    RvoElemDefine* added = definition;
    TRY(zArrayList_Add(list, &added));
    definition.release();
    return 1;
}

zResult addSettings(RvoElement* element, zArrayList* list, const SettingTable& table, z32s index) {
    const SettingPlace at = {element, element->GlobalParams, element->SensorConfig, table.key, index};
    for (const JobSetting& row : table.rows) {
        if (row.offered && !row.offered(at)) continue;
        Owned<RvoElemDefine> definition;
        TRY(RvoElemDefine_Construct(definition.out(), nullptr));
        const SettingValue value = row.read(at);
        const z32s unit = unitOf(at, row.kind);
        const bool isMeasure = row.kind.type == RvoDefineType_Float;
        TRY((row.show ? row.show : table.show)(
            {definition, at, row.number, row.kind.type, value,
             isMeasure ? SettingValue(RvoGeomCommon_FeatureUnitConversion(value, z32u(unit))) : value, unit,
             ask(row.count, table.count, at, 0), ask(row.shown, table.shown, at, 1)}));
        TRY(addDefinition(list, definition));
    }
    return 1;
}
