#include "Calibration/Sensors/RvoQbSensorParams.h"

#include "Calibration/Sensors/StereoCalibration.h"
#include "Utilities/Names/RvoGeomUnits.h"

#include <array>

struct RvoQbSensorParams : FactoryCalibration<RvoQbCalibrationParams> {
    StereoFile file; // the last one that was read
};
DEFINE_CLASS(RvoQbSensorParams)
DEFINE_FACTORY_CALIBRATION(RvoQbSensorParams)

// What the file doesn't say comes from the configuration.
zResult RvoQbSensorParams_Import(RvoQbSensorParams* params, const char* path) {
    CHECK(params);
    params->isComplete = params->isCalculated = false;
    StereoFile file;
    TRY(file.load(path));
    const z32s sensor = z32s(params->sensor);
    RvoQbCalibrationParams& block = file.block;
    for (z32s i = 0; i < 2; ++i) {
        const zPoint3d64f scale = RvoSensorConfig_SensorCameraScale(params->config, sensor, i);
        StereoCamera& camera = block.cameras[i];
        camera.pixelX = scale.x, camera.pixelY = scale.y, camera.constant = scale.z;
    }
    block.cameras[2] = {};
    block.fieldOfView = RvoSensorConfig_SensorFOV(params->config, sensor);
    TRY(RvoSensorConfig_SetSensorCameraSizeX(params->config, block.cameras[0].width, sensor));
    TRY(RvoSensorConfig_SetSensorCameraSizeY(params->config, block.cameras[0].height, sensor));
    params->block() = block;
    params->file = std::move(file);
    params->isComplete = true;
    return 1;
}

zResult RvoQbSensorParams_LoadSensorCalInConfigPool(RvoQbSensorParams* params, z32u model, z32u serial,
                                                    z32u exact) {
    CHECK(params);
    return params->findInPool(z32s(model), z32s(serial), exact != 0);
}

zResult RvoQbSensorParams_CalculateConfig(RvoQbSensorParams* params) {
    CHECK(params);
    if (!params->isComplete) return 1;
    RvoQbCalibrationParams block = params->file.block;
    block.SensorType = z32u(params->model());
    const z32s sensor = z32s(params->sensor);
    const RvoCoordinate starts[] = {RvoSensorConfig_SensorCameraCoord(params->config, sensor, 0),
                                    RvoSensorConfig_SensorCameraCoord(params->config, sensor, 1)};
    TRY(calculateStereo(params->queue, params->file, starts, block));
    params->block() = block;
    return params->copyToConfig();
}

zResult RvoQbSensorParams_Export(RvoQbSensorParams* params, const char* path, z32u model, z32u serial) {
    CHECK(params);
    params->isComplete = false; // the pool's calibration is wanted
    const zResult found = params->findInPool(z32s(model), z32s(serial), true);
    if (found == 0) return 1;
    TRY(found);
    StereoFile file;
    file.block = params->block();
    TRY(fillStereoFile(params->queue, file));
    return file.save(path);
}

// ---- maps for the host

namespace {

struct DrawnMap {
    const char* label;
    z32s unit;
    const StoredPolynomial* polynomial;
    const LayeredPolynomial* layers;
};

// Over the pixels of a camera.
zResult drawOverCamera(RvoQbSensorParams& params, z32s frame, const DrawnMap& map) {
    constexpr z64f step = 0.0001; // mm, or pixels
    const StereoCamera& camera = params.block().cameras[0];
    const zPoint3d64f offset = {-(camera.width / 2) * camera.pixelX, -(camera.height / 2) * camera.pixelY, 0};
    const z64f factor = map.unit == RvoUnit_Points ? 1 / camera.pixelX : 1;
    return params.drawFrame(frame, map.label, map.unit, {camera.pixelX, camera.pixelY, step}, offset,
                            camera.height, camera.width, [&](z64s row) {
                                return [&, along = map.polynomial->row(offset.y + z64f(row) * camera.pixelY)](
                                           z64s column) {
                                    return factor * along(offset.x + z64f(column) * camera.pixelX);
                                };
                            });
}

// Without that of the model, what the first camera sees of the plane z = 0.
zPoint3d64f fieldOf(const RvoQbCalibrationParams& block) {
    if (block.fieldOfView.x > 0 && block.fieldOfView.y > 0) return block.fieldOfView;
    const StereoCamera& camera = block.cameras[0];
    const z64f x = camera.width * camera.pixelX / 2, y = camera.height * camera.pixelY / 2;
    return {std::abs(camera.planeX.at(x, 0) - camera.planeX.at(-x, 0)),
            std::abs(camera.planeY.at(0, y) - camera.planeY.at(0, -y)), 0};
}

// Rows that cover the field of view when `columns` do so: a multiple of four.
struct FieldGrid {
    z64f pitch = 0;
    z64s rows = 0;

    FieldGrid(zPoint3d64f field, z64s columns) {
        if (!(field.x > 0 && field.y > 0) || columns < 1) return;
        pitch = field.y / z64f(columns);
        rows = (toInt32(field.x / pitch) + 3) / 4 * 4;
    }
    explicit operator bool() const { return rows > 0 && rows < 1 << 16; }
};

zResult drawOverField(RvoQbSensorParams& params, z32s frame, const DrawnMap& map) {
    constexpr z64f step = 0.001; // in the map's own unit
    const z64s columns = params.block().cameras[0].width;
    const FieldGrid grid(fieldOf(params.block()), columns);
    if (!grid) return 0;
    const zPoint3d64f offset = {-z64f(columns / 2) * grid.pitch, -z64f(grid.rows / 2) * grid.pitch, 0};
    return params.drawFrame(frame, map.label, map.unit, {grid.pitch, grid.pitch, step}, offset, grid.rows,
                            columns, [&](z64s row) {
                                return
                                    [&, along = map.polynomial->row(offset.y + z64f(row) * grid.pitch)](
                                        z64s column) { return along(offset.x + z64f(column) * grid.pitch); };
                            });
}

// The eleven heights side by side, three in a row.
zResult drawLayers(RvoQbSensorParams& params, z32s frame, const DrawnMap& map) {
    constexpr z64f step = 0.0001; // mm
    constexpr z64s width = 500, across = 3, down = 4;
    const FieldGrid grid(fieldOf(params.block()), width);
    if (!grid) return 0;
    Owned<zArray2> mask;
    TRY(makeMap<z16s>(mask, down * grid.rows, across * width));
    const Map<z16s> drawn = mapOf<z16s>(mask);
    for (z64s row = 0; row < drawn.rows; ++row)
        for (z64s column = 0; column < drawn.columns; ++column)
            drawn.at(row, column) = row / grid.rows * across + column / width < LayeredPolynomial::count;
    const zPoint3d64f offset = {-z64f(across * width / 2) * grid.pitch,
                                -z64f(down * grid.rows / 2) * grid.pitch, 0};
    return params.drawFrame(
        frame, map.label, map.unit, {grid.pitch, grid.pitch, step}, offset, drawn.rows, drawn.columns,
        [&](z64s row) {
            std::array<PolynomialRow, across> tiles;
            const z64f y = z64f(row % grid.rows - grid.rows / 2) * grid.pitch;
            for (z64s i = 0; i < across; ++i)
                if (const z64s layer = row / grid.rows * across + i; layer < LayeredPolynomial::count)
                    tiles[z64u(i)] = map.layers->layers[layer].row(y);
            return [=](z64s column) {
                return tiles[z64u(column / width)](z64f(column % width - width / 2) * grid.pitch);
            };
        },
        drawn);
}

}

zResult RvoQbSensorParams_DrawLutMaps(RvoQbSensorParams* params) {
    CHECK(params);
    const zResult found = params->findInPool(params->model(), params->serial(), false);
    if (found == 0) {
        TRY(RvoQbSensorParams_CalculateConfig(params));
        TRY(params->addToPool());
    } else {
        TRY(found);
    }
    if (!params->surface) return 1;
    const RvoQbCalibrationParams& b = params->block();
    const StereoCamera &first = b.cameras[0], &second = b.cameras[1];
    if (!first.hasPicture()) return 0;
    const DrawnMap maps[] = {
        {"Residual Distortion X 1", RvoUnit_Points, &first.residualX, nullptr},
        {"Residual Distortion Y 1", RvoUnit_Points, &first.residualY, nullptr},
        {"Residual Distortion X 2", RvoUnit_Points, &second.residualX, nullptr},
        {"Residual Distortion Y 2", RvoUnit_Points, &second.residualY, nullptr},
        {"Rectify Function X 1", RvoUnit_Millimetre, &first.planeX, nullptr},
        {"Rectify Function Y 1", RvoUnit_Millimetre, &first.planeY, nullptr},
        {"Rectify Function X 2", RvoUnit_Millimetre, &second.planeX, nullptr},
        {"Rectify Function Y 2", RvoUnit_Millimetre, &second.planeY, nullptr},
        {"Camera-Camera Distortion X", RvoUnit_Millimetre, nullptr, &b.correctionX},
        {"Camera-Camera Distortion Y", RvoUnit_Millimetre, nullptr, &b.correctionY},
        {"Camera-Camera Distortion Z", RvoUnit_Millimetre, nullptr, &b.correctionZ},
        {"Zero Plane Phase Function 1", RvoUnit_Points, &b.phase1[0], nullptr},
        {"Phase Scaling Function 1", RvoUnit_None, &b.phase2[0], nullptr},
        {"Phase Non-Linear Function 1", RvoUnit_None, &b.phase3[0], nullptr},
        {"Zero Plane Phase Function 2", RvoUnit_Points, &b.phase1[1], nullptr},
        {"Phase Scaling Function 2", RvoUnit_None, &b.phase2[1], nullptr},
        {"Phase Non-Linear Function 2", RvoUnit_None, &b.phase3[1], nullptr},
        {"Camera-Projector Distortion Z 1", RvoUnit_Millimetre, nullptr, &b.phaseCorrection[0]},
        {"Camera-Projector Distortion Z 2", RvoUnit_Millimetre, nullptr, &b.phaseCorrection[1]},
    };
    constexpr z32s cameraMaps = 8;
    TRY(RVOElementSurfaceData_SetSensorIndex(params->surface, z32s(params->sensor)));
    z32s frame = 0;
    for (const DrawnMap& map : maps) {
        const auto draw = map.layers ? drawLayers : frame < cameraMaps ? drawOverCamera : drawOverField;
        TRY(draw(*params, frame, map));
        ++frame;
    }
    return params->setFrames(frame);
}
