#include "Simulator/RvoProfileGenerator.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Maps/NoHeight.h"

namespace {

constexpr z32s recordCount = 16, mostPoints = 1 << 24;

}

struct RvoProfileGenerator : zObject {
    struct Record {
        z32s pointCount = 0, profileCount = 0;
        z64f pitch = 0.025; // mm from point to point
        Owned<zArray2> uniform, raw;
        Buffer<zPoint16s> points;
    };
    RvoJobQueue* queue = nullptr;
    RvoGeomBcd* mesh = nullptr;
    RvoSensorConfig* config = nullptr;
    Record records[recordCount];
};

DEFINE_CLASS(RvoProfileGenerator)

zResult RvoProfileGenerator_Construct(RvoProfileGenerator** generator, zAlloc* allocator) {
    return construct(generator, allocator, [](RvoProfileGenerator&) { return zResult(1); });
}

DEFINE_SETTER(RvoProfileGenerator, JobQueue, RvoJobQueue*, queue);
DEFINE_SETTER(RvoProfileGenerator, SensorConfig, RvoSensorConfig*, config);
DEFINE_SETTER(RvoProfileGenerator, BcdFile, RvoGeomBcd*, mesh);

namespace {

using Record = RvoProfileGenerator::Record;

zResult setSurface(RvoProfileGenerator* generator, zArray2* surface, z32s sensor,
                   Owned<zArray2> Record::*kind) {
    CHECK(generator);
    if (sensor < 0 || sensor >= recordCount) return 1;
    Record& record = generator->records[sensor];
    (record.*kind).reset(surface);
    if (!surface) return 1;
    record.pointCount = z32s(zArray_Length(surface, 1));
    record.profileCount = z32s(zArray_Length(surface, 0));
    return 1;
}

// Records of the sensors and frames that there are.
z32s recordsInUse(RvoProfileGenerator* generator) {
    if (!generator->config) return 0;
    return std::clamp(std::max(RvoSensorConfig_SensorCount(generator->config),
                               RvoSensorConfig_FrameCount(generator->config)),
                      0, recordCount);
}

template <class Height> bool readHeights(const Record& record, z32s profile, z64f scale, Height missing) {
    const Map<Height> map = mapOf<Height>(record.uniform);
    if (profile >= map.rows || map.columns < record.pointCount) return false;
    const Height* const heights = map.row(profile);
    zPoint16s* const points = const_cast<zPoint16s*>(record.points.data());
    for (z32s i = 0; i < record.pointCount; ++i) {
        const bool isMissing = heights[i] == missing;
        points[i] = isMissing ? zPoint16s{noHeight, noHeight}
                              : zPoint16s{z16s(toInt32(i * record.pitch / scale)), z16s(heights[i])};
    }
    return true;
}

}

zResult RvoProfileGenerator_SetSensorInputUniformSurface(RvoProfileGenerator* generator, zArray2* surface,
                                                         z32s sensor) {
    return setSurface(generator, surface, sensor, &Record::uniform);
}
zResult RvoProfileGenerator_SetSensorInputRawSurface(RvoProfileGenerator* generator, zArray2* surface,
                                                     z32s sensor) {
    return setSurface(generator, surface, sensor, &Record::raw);
}

zResult RvoProfileGenerator_InputProfileMap(RvoProfileGenerator* generator, z32s) {
    CHECK(generator);
    constexpr z64f finest = 0.001; // mm
    RvoSensorConfig* const config = generator->config;
    for (z32s i = 0; i < recordsInUse(generator); ++i) {
        Record& record = generator->records[i];
        const z64f length = std::abs(RvoSensorConfig_AxisEndPosition(config, RvoAxisSlot_Y) -
                                     RvoSensorConfig_AxisStartPosition(config, RvoAxisSlot_Y));
        record.pitch = std::max(RvoSensorConfig_SensorXResolution(config, i), finest);
        const z64f points = RvoSensorConfig_SensorProfileRangeX(config, i) / record.pitch;
        const z64f profiles = std::max(length, finest) / RvoSensorConfig_AxisStep(config, RvoAxisSlot_Y);
        if (!(points < mostPoints) || !(profiles < mostPoints)) return zFailure_BadArgument;
        record.pointCount = std::max(toInt32(points), 0);
        record.profileCount = std::max(toInt32(profiles), 0);
    }
    return 1;
}

zResult RvoProfileGenerator_DrawAffineMap(RvoProfileGenerator*, void*, void*, void*) { return 1; }

z32s RvoProfileGenerator_InputPointCount(RvoProfileGenerator* generator, z32s sensor) {
    CHECK(generator);
    return sensor >= 0 && sensor < recordCount ? generator->records[sensor].pointCount : 0;
}

void* RvoProfileGenerator_InputPoints(RvoProfileGenerator* generator, z32s sensor, z32s profile,
                                      const z64f* scale, z64f* offset) {
    CHECK(generator);
    if (sensor < 0 || sensor >= recordsInUse(generator) || !scale || !(*scale > 0)) return nullptr;
    if (offset) std::fill_n(offset, 3, 0);
    Record& record = generator->records[sensor];
    if (profile < 0 || profile >= record.profileCount || record.points.resize(record.pointCount) != 1)
        return nullptr;
    if (readHeights<z16s>(record, profile, *scale, noHeight) ||
        readHeights<z32s>(record, profile, *scale, std::numeric_limits<z32s>::min()))
        return record.points.data();

    const Map<zPoint3d16s> raw = mapOf<zPoint3d16s>(record.raw);
    if (profile >= raw.rows || raw.columns < record.pointCount) return nullptr;
    std::transform(raw.row(profile), raw.row(profile) + record.pointCount, record.points.begin(),
                   [](const zPoint3d16s& point) {
                       return zPoint16s{point.x, point.z};
                   });
    return record.points.data();
}
