// What the factory calibrations of all sensors have in common: they come from a file, are condensed into a
// block of fixed layout, and that is kept in the calibration pool and in the sensor configuration.
#pragma once

#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "Filtering/SurfaceFit.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Files/RvoSystemPool.h"
#include "Utilities/Fits/PolynomialRow.h"

// A polynomial of order 8 as blocks hold it.
struct StoredPolynomial {
    z32f coefficients[polynomialTerms];

    z64f at(z64f x, z64f y) const { return Polynomial32f_Value8(coefficients, x, y); }
    PolynomialRow row(z64f y) const { // for loops over pixels
        constexpr z32s order = 8;
        z64f factors[order + 1];
        for (z32s i = 0; i <= order; ++i) {
            factors[i] = 0;
            for (z32s j = order - i; j >= 0; --j)
                factors[i] = factors[i] * y + coefficients[polynomialTerm(i, j)];
        }
        return {factors, order};
    }
    // 0 when the samples don't determine it.
    zResult take(const SurfaceFit& fit, z32s series) {
        z64f solved[polynomialTerms];
        if (!fit.solve(series, solved)) return 0;
        std::copy_n(solved, polynomialTerms, coefficients);
        return 1;
    }
};

// Of any class whose calibration has a block.
template <class Block> struct FactoryCalibration : zObject {
    RvoSystemPool* pool = nullptr; // these aren't owned, and any may be missing
    RvoSensorConfig* config = nullptr;
    RvoGlobalParams* params = nullptr;
    RVOElementSurfaceData* surface = nullptr;
    RvoJobQueue* queue = nullptr;
    z32u sensor = 0;

    Owned<zArray1> bytes;      // of the block
    bool isComplete = false;   // the file that was read last has all that a calibration needs
    bool isCalculated = false; // and was condensed into the block

    Block& block() { return *static_cast<Block*>(zArray_Data(bytes)); }
    zResult init() { return makeArray<z8u>(bytes, sizeof(Block)); }
    z32s model() const { return RvoSensorConfig_SensorType(config, z32s(sensor)); }
    z32s serial() const { return RvoSensorConfig_SensorSeriesNumber(config, z32s(sensor)); }

    // Takes the calibration of a sensor from the pool, or, unless `isExact`, that of another one of its
    // model. 1 when it was there, 0 when it wasn't. After a complete file only the same calibration counts: a
    // sensor that was calibrated anew mustn't get its old one.
    zResult findInPool(z32s model, z32s serial, bool isExact) {
        if (!pool) return 0;
        TRY(RvoSystemPool_SetFileName(pool, RvoGlobalParams_SystemFileName(params)));
        Owned<zArray1> found;
        TRY(RvoSystemPool_FindSensorCalibration(pool, found.out(), model, serial, isExact || isComplete));
        if (!found || zArray_Count(found.get()) != z64s(sizeof(Block))) return 0;
        Block& stored = *static_cast<Block*>(zArray_Data(found));
        stored.Timestamp[sizeof stored.Timestamp - 1] = 0; // the file may hold anything
        if (isComplete && !zStrEquals(stored.Timestamp, block().Timestamp)) return 0;
        bytes = std::move(found);
        return 1;
    }
    zResult addToPool() {
        if (!pool || !isComplete || !isCalculated) return 1;
        TRY(RvoSystemPool_SetFileName(pool, RvoGlobalParams_SystemFileName(params)));
        block().SensorType = z32u(model());
        block().Id = z32u(serial());
        return RvoSystemPool_AddSensorCalibration(pool, bytes, model());
    }
    zResult copyToConfig() {
        isCalculated = true;
        return RvoSensorConfig_CopyCalibrationParams(config, bytes, z32s(sensor));
    }

    // Shows a map as a frame of the surface data. heightAt(row, column) gives mm, `step` is that of the
    // heights; a mask, when there is one, says what counts.
    template <class HeightAt>
    zResult drawFrame(z32s frame, const char* label, z32s unit, zPoint3d64f scale, zPoint3d64f offset,
                      z64s rows, z64s columns, HeightAt&& heightAt, const Map<z16s>& mask = {}) {
        Owned<zArray2> heights, labels;
        TRY(makeMap<z32s>(heights, rows, columns));
        TRY(makeMap<z16s>(labels, rows, columns));
        const Map<z32s> to = mapOf<z32s>(heights);
        const Map<z16s> marks = mapOf<z16s>(labels);
        TRY(runInBands(queue, rows, [&](z64s row) {
            const auto along = heightAt(row);
            for (z64s column = 0; column < columns; ++column) {
                to.at(row, column) = roundInt32(along(column) / scale.z);
                marks.at(row, column) = mask ? mask.at(row, column) : 1;
            }
        }));
        TRY(RVOElementSurfaceData_SetFrameIndex(surface, frame));
        TRY(RVOElementSurfaceData_SetUnitZ(surface, unit));
        TRY(RVOElementSurfaceData_SetLabel(surface, label));
        TRY(RVOElementSurfaceData_SetScale(surface, scale));
        TRY(RVOElementSurfaceData_SetOffset(surface, offset));
        TRY(RVOElementSurfaceData_SetHeightMap(surface, heights.release()));
        return RVOElementSurfaceData_SetMaskMap(surface, labels.release());
    }
    zResult setFrames(z32s count) {
        TRY(RVOElementSurfaceData_SetFrameCount(surface, count));
        return RvoGlobalParams_SetFrameCount(params, count, count,
                                             RvoGlobalParams_FrameCountEditable(params));
    }
};

// The functions that have the same meaning for all classes.
#define DEFINE_FACTORY_CALIBRATION(Class)                                                                    \
    zResult Class##_Construct(Class** made, zAlloc* allocator) {                                             \
        return construct(made, allocator, [](Class& object) { return object.init(); });                      \
    }                                                                                                        \
    FACTORY_CALIBRATION_SETTER(Class, SystemPool, RvoSystemPool*, pool)                                      \
    FACTORY_CALIBRATION_SETTER(Class, SensorConfig, RvoSensorConfig*, config)                                \
    FACTORY_CALIBRATION_SETTER(Class, GlobalParams, RvoGlobalParams*, params)                                \
    FACTORY_CALIBRATION_SETTER(Class, SurfaceData, RVOElementSurfaceData*, surface)                          \
    FACTORY_CALIBRATION_SETTER(Class, JobQueue, RvoJobQueue*, queue)                                         \
    FACTORY_CALIBRATION_SETTER(Class, SensorIndex, z32u, sensor)                                             \
    z32u Class##_CheckInConfigPool(Class* object, z32u isExact) {                                            \
        CHECK(object);                                                                                       \
        return z32u(object->findInPool(object->model(), object->serial(), isExact != 0));                    \
    }                                                                                                        \
    zResult Class##_AddToConfigPool(Class* object) {                                                         \
        CHECK(object);                                                                                       \
        return object->addToPool();                                                                          \
    }
#define FACTORY_CALIBRATION_SETTER(Class, Name, Type, field)                                                 \
    zResult Class##_Set##Name(Class* object, Type value) {                                                   \
        CHECK(object);                                                                                       \
        object->field = value;                                                                               \
        return 1;                                                                                            \
    }
