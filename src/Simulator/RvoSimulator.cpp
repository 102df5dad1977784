#include "Simulator/RvoSimulator.x.h"

DEFINE_CLASS(RvoSimulator)

// ---- the object

zResult RvoSimulator_Construct(RvoSimulator** simulator, zAlloc* allocator) {
    return construct(simulator, allocator, [](RvoSimulator& made) -> zResult {
        constexpr zPoint3d64f scale = {0.025, 0.025, 0.001};
        made.parameter.BodyScaleX = scale.x;
        made.parameter.BodyScaleY = scale.y;
        made.parameter.BodyScaleZ = scale.z;
        made.maxBodySize = 5 * scale.x;
        for (RvoSimulatorSlot& slot : made.slots) slot.grid.pitch = scale;
        return 1;
    });
}

DEFINE_SETTER(RvoSimulator, SensorConfig, RvoSensorConfig*, sensorConfig);
DEFINE_SETTER(RvoSimulator, ElementMapIO, RvoElementMapIO*, elementMapIO);
DEFINE_SETTER(RvoSimulator, JobQueue, RvoJobQueue*, jobQueue);

z32s RvoSimulator_SensorArrangement(RvoSimulator* simulator) {
    CHECK(simulator);
    return RvoSensorConfig_SensorArrangement(simulator->sensorConfig);
}

// ---- settings

zResult RvoSimulator_SetGlobalParams(RvoSimulator* simulator, RvoGlobalParams* params) {
    CHECK(simulator);
    simulator->globalParams = params;
    return params ? RvoSimulator_SetParameter(simulator, RvoGlobalParams_SimulatorParameter(params)) : 1;
}

DEFINE_SETTER(RvoSimulator, Parameter, const RvoSimulatorParameter*, parameter);

RvoSimulatorParameter* RvoSimulator_Parameter(RvoSimulator* simulator) {
    CHECK(simulator);
    return &simulator->parameter;
}

#define FIELD(kind, ...) DEFINE_##kind(RvoSimulator, parameter, __VA_ARGS__)
#include "Platform/Accessors.h"
#include "Simulator/RvoSimulator.fields.h"

DEFINE_GET_AS(RvoSimulator, all(), RvoSensorConfig*, RvoSensorConfig, sensorConfig)
DEFINE_GET_AS(RvoSimulator, all(), z32s, RvoDataSource, dataSource)
DEFINE_SET_AS(RvoSimulator, all(), z32s, DataType, dataType)
DEFINE_PUT_AS(RvoSimulator, all(), zBool, Changed, changed)

// ---- the scene

DEFINE_GETTER(RvoSimulator, BcdFile, RvoGeomBcd*, bcdFile.get());

zResult RvoSimulator_SetBcdFile(RvoSimulator* simulator, RvoGeomBcd* mesh) {
    CHECK(simulator);
    simulator->bcdFile.set(mesh, false);
    return 1;
}

zResult RvoSimulator_SetBcdFileNull(RvoSimulator* simulator) {
    CHECK(simulator);
    simulator->bcdFile.set(simulator->bcdFile.get(), false); // doesn't own it any more
    simulator->bcdFile.set(nullptr, false);
    return 1;
}

zResult RvoSimulator_Clear(RvoSimulator* simulator) {
    CHECK(simulator);
    if (simulator->bcdFile.isOwned()) simulator->bcdFile.set(nullptr, false);
    return 1;
}

zResult makeScene(RvoSimulator* simulator) {
    if (simulator->bcdFile.isOwned()) return 1;
    RvoGeomBcd* scene = nullptr;
    TRY(RvoGeomBcd_Construct(&scene, simulator->meshSettings, nullptr));
    simulator->bcdFile.set(scene, true);
    return 1;
}

zResult addPartToScene(RvoSimulator* simulator) {
    if (!simulator->partBcd) return 1;
    TRY(makeScene(simulator));
    TRY(RvoGeomBcd_Add(simulator->bcdFile.get(), simulator->partBcd));
    simulator->partBcd.reset();
    return RvoGeomBcd_SetRange(simulator->bcdFile.get());
}

// A generator that the simulator owns may be handed back to it: it stays.
#define GENERATOR(Class, Name, field)                                                                        \
    Class* RvoSimulator_##Name(RvoSimulator* simulator) {                                                    \
        CHECK(simulator);                                                                                    \
        return simulator->field.get();                                                                       \
    }                                                                                                        \
    zResult RvoSimulator_Set##Name(RvoSimulator* simulator, Class* body) {                                   \
        CHECK(simulator);                                                                                    \
        if (body != simulator->field.get()) simulator->field.set(body, false);                               \
        return 1;                                                                                            \
    }
GENERATOR(RvoWedgePyramid, WedgePyramid, wedgePyramid)
GENERATOR(RvoPyramidGrid, PyramidGrid, pyramidGrid)
GENERATOR(RvoCuboidGaugePlate, CuboidPlate, cuboidPlate)
GENERATOR(RvoSidePyramid, SidePyramid, sidePyramid)
GENERATOR(RvoSphereArrayPlate, SphereArrayPlate, sphereArrayPlate)
GENERATOR(RvoInclinedPyramid, InclinedPyramidArray, inclinedPyramidArray)

// ---- what the sensors see

namespace {

// Hosts reach only these.
constexpr z32s openSlots = 6;

RvoSimulatorSlot* slotAt(RvoSimulator* simulator, z32s index) {
    return index >= 0 && index < openSlots ? simulator->slots + index : nullptr;
}

void* rowOf(const zArray2* map, z32s row) {
    if (!map || row < 0 || row >= zArray_Length(map, 0)) return nullptr;
    return static_cast<char*>(zArray_Data(map)) + row * zArray_Length(map, 1) * zArray_ItemSize(map);
}

}

#define SLOT_MAP(Name, field)                                                                                \
    zArray2* RvoSimulator_Slot##Name(RvoSimulator* simulator, z32s slot) {                                   \
        CHECK(simulator);                                                                                    \
        const RvoSimulatorSlot* at = slotAt(simulator, slot);                                                \
        return at ? at->field.get() : nullptr;                                                               \
    }                                                                                                        \
    void* RvoSimulator_##Name##RowAt(RvoSimulator* simulator, z32s slot, z32s row) {                         \
        return rowOf(RvoSimulator_Slot##Name(simulator, slot), row);                                         \
    }
SLOT_MAP(Range, Range)
SLOT_MAP(RawRange, RawRange)
SLOT_MAP(Intensity, Intensity)

#define SLOT_SIZE(Name, Map, axis)                                                                           \
    z32s RvoSimulator_##Name(RvoSimulator* simulator, z32s slot) {                                           \
        const zArray2* map = RvoSimulator_Slot##Map(simulator, slot);                                        \
        return map ? z32s(zArray_Length(map, axis)) : 0;                                                     \
    }
SLOT_SIZE(RowCount, Range, 0)
SLOT_SIZE(ColumnCount, Range, 1)
SLOT_SIZE(RawRowCount, RawRange, 0)
SLOT_SIZE(RawColumnCount, RawRange, 1)

zPoint3d64f RvoSimulator_SlotScale(RvoSimulator* simulator, z32s slot) {
    CHECK(simulator);
    const RvoSimulatorSlot* at = slotAt(simulator, slot);
    return at ? at->grid.pitch : zPoint3d64f{};
}

zPoint3d64f RvoSimulator_SlotOffset(RvoSimulator* simulator, z32s slot) {
    CHECK(simulator);
    const RvoSimulatorSlot* at = slotAt(simulator, slot);
    return at ? at->grid.start : zPoint3d64f{};
}

namespace {

RvoSimulatedSensor& nearestSensor(RvoSimulator* simulator, z32s sensor) {
    const z32s count = RvoGlobalParams_SensorCount(simulator->globalParams);
    return simulator->sensors[std::clamp(sensor, 0, std::clamp(count, 1, simulatedSensors) - 1)];
}

}

zPoint3d64f* RvoSimulator_Scale(RvoSimulator* simulator, z32s sensor) {
    CHECK(simulator);
    return &nearestSensor(simulator, sensor).scale;
}

zPoint3d64f* RvoSimulator_Offset(RvoSimulator* simulator, z32s sensor) {
    CHECK(simulator);
    return &nearestSensor(simulator, sensor).offset;
}

DEFINE_GET_AT(RvoSimulator, sensors, orFirst, zPoint3d64f, SensorScale, scale)
DEFINE_GET_AT(RvoSimulator, sensors, orFirst, zPoint3d64f, SensorOffset, offset)

// ---- without effect

zResult RvoSimulator_DrawAffineMap(RvoSimulator* simulator, void*, void*, void*) {
    CHECK(simulator);
    return 1;
}

zResult RvoSimulator_CreateQbSensorHeightMaps(RvoSimulator* simulator) {
    CHECK(simulator);
    return 1;
}

zResult RvoSimulator_InputProfileMap(RvoSimulator* simulator) {
    CHECK(simulator);
    return 1;
}
