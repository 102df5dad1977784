// The settings of a job that the host sees as definitions, apart from those of its items: one table for each
// group.
//
// A row says how a setting is read, written and shown. The list of definitions is built by the rows
// (RVOElementDescribe), and refreshed and written back by the same ones (RVOElementToolInfo), so that a
// definition which the host leaves alone never changes the job.
//
//     {38, choice, EDIT(CmmCoordinate, CmmCoordinateEditable)},
//     {94, choice, VALUE(SensorTopCount), IF(SensorCountEditable), HAS_TOP, BY(SensorMaxCount)},
#pragma once

#include "InfoManage/Definitions/RvoElemDefine.h"

#include <span>

struct RvoElement;

// Where a setting lies: the objects of the job, and which sensor, axis, frame or camera.
struct SettingPlace {
    RvoElement* element;
    RvoGlobalParams* params;
    RvoSensorConfig* config; // null when the job has none
    z32s key;                // of the group
    z32s index;              // 0 for what there is only once
    z32s number = 0;         // of the setting, where a rule stands for several
};

// A value in the job's own form: codes, millimetres, degrees, milliseconds.
struct SettingValue {
    constexpr SettingValue(z64f value) : number(value) {}
    constexpr SettingValue(z32s value) : number(value) {}
    constexpr SettingValue(z32u value) : number(value) {}
    constexpr SettingValue(const char* value) : text(value) {}
    operator z64f() const { return number; }
    operator z32s() const;
    operator z32u() const { return z32u(z32s(*this)); }
    operator const char*() const { return text; }

    z64f number = 0;
    const char* text = nullptr;
};

struct SettingKind {
    RvoDefineType type;
    z32s unitSlot = -1;         // of a number: the RvoUnitSlot whose unit the host sees
    z32s unit = 2;              // where no slot stands
    bool isStoredPlain = false; // a choice whose offset of options doesn't count
};

// Everything that the builders of definitions ask for.
struct NewDefinition {
    RvoElemDefine* definition;
    SettingPlace place;
    z32s number;
    RvoDefineType type;
    SettingValue value;     // in the job's own form
    SettingValue converted; // a number in the unit, else the same
    z32s unit, count, visible;
};

struct JobSetting {
    using Read = SettingValue (*)(const SettingPlace& at);
    using Write = zResult (*)(const SettingPlace& at, SettingValue value);
    using Ask = z32s (*)(const SettingPlace& at);
    using Show = zResult (*)(const NewDefinition& made);

    z32s number; // the ident, without what the index adds to it
    SettingKind kind;
    Read read;
    Write write;           // null for what the host can't change
    Ask offered = nullptr; // null: always
    Ask shown = nullptr; // when the list is built; later the visibility pass decides. Null: as the table says
    Ask count = nullptr; // or bits: what the options go by. Null: as the table says
    Show show = nullptr; // the builder. Null: the table's
};

// The place and the row that a definition stands for; the row is null when no table has it.
SettingPlace placeOf(RvoElement* element, z32s key, z32s ident);
const JobSetting* findSetting(z32s key, z32s ident);

// Between the job's own form of a value and that of a definition: a choice less the offset of its options, a
// number in its unit.
SettingValue valueOf(RvoElemDefine* definition, const SettingKind& kind);
zResult setValue(RvoElemDefine* definition, const SettingKind& kind, const SettingValue& value);

// The value of a setting into its definition, in the definition's unit, and back. They leave settings that no
// table has alone and return 1.
zResult readSetting(RvoElement* element, RvoElemDefine* definition);
zResult writeSetting(RvoElement* element, RvoElemDefine* definition);
// The same with the value of another setting's definition.
zResult writeSettingAs(RvoElement* element, RvoElemDefine* definition, z32s key, z32s ident);
