// A camera of 12 megapixels is calibrated with 20 pictures of a board.
#include "Calibration/Runs/Cameras/RvoCameraCheckerCal.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/TransformItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace {

// Draws the pictures with a pinhole model of known constant, hands them to a calibration tool and
// times its runs. The setup wires params, config, queue and surface together before the tool gets
// them, and the pictures are drawn before the clock starts. The constant found is reported as a
// counter, to be held against the one used for drawing.
constexpr z32s rows = 3000, columns = 4000, frames = 20;
constexpr z64f constant = 3800; // pixels

// 14 x 10 squares of 20 mm, tilted by 30 degrees in another direction each time.
std::vector<z8u> pictureOf(z32s frame) {
    std::vector<z8u> pixels(z64u(rows) * columns, 110);
    // Angles are in radians. The first turn sends the direction of the tilt around with the frame,
    // and the last takes that spin back, so the board itself stays turned by about 0.2 in the
    // picture.
    const RvoTransform3D turn = aboutZ(frame) * aboutY(0.5) * aboutZ(0.2 - frame);
    const zPoint3d64f middle = {5, -3, 400.0 + 5 * frame}, normal = axisZ(turn);
    for (z32s y = 0; y < rows; ++y)
        for (z32s x = 0; x < columns; ++x) {
            const zPoint3d64f ray = {(x - columns / 2) / constant, (y - rows / 2) / constant, 1};
            // The ray is stretched until it meets the board's plane, and the point is then
            // expressed from the board's middle along its own axes.
            const zPoint3d64f at = vectorToInner(turn, dot(normal, middle) / dot(normal, ray) * ray - middle);
            // Counts in squares from a corner: x = -140 gives u = 0 and x = 140 gives u = 14.
            const z64f u = at.x / 20 + 7, v = at.y / 20 + 5;
            // A white rim one square wide stays around the board; beyond it the grey of 110
            // remains.
            if (u < -1 || v < -1 || u > 15 || v > 11) continue;
            const auto wave = [](z64f place) { // soft edges
                // The sign flips from square to square, and the edge is a ramp of 0.01 squares to
                // either side: 0.2 mm, or about 1.9 pixels at a distance of 400.
                const z64f nearest = std::round(place), side = std::clamp((place - nearest) * 100, -1.0, 1.0);
                return z64s(nearest) % 2 ? side : -side;
            };
            const bool isBoard = u > 0 && v > 0 && u < 14 && v < 10;
            pixels[z64u(y) * columns + z64u(x)] = isBoard ? z8u(120 + 80 * wave(u) * wave(v)) : 230;
        }
    return pixels;
}

void TwentyPictures(benchmark::State& state) {
    zAssembly* library = nullptr;
    SxlLib_Construct(&library);
    // The owners are destroyed from the last to the first, so the tool goes before the surface,
    // config and params it was given.
    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
    Owned<RvoJobQueue> queue;
    Owned<RVOElementSurfaceData> surface;
    Owned<RvoElementItem> item;
    Owned<RvoCameraCheckerCal> tool;
    RvoGlobalParams_Construct(params.out(), nullptr);
    RvoSensorConfig_Construct(config.out(), nullptr);
    RvoJobQueue_Construct(queue.out(), 8, nullptr);
    RVOElementSurfaceData_Construct(surface.out(), nullptr);
    RvoElementItem_Construct(item.out(), nullptr);
    RvoCameraCheckerCal_Construct(tool.out(), nullptr);
    RvoSensorConfig_SetGlobalParams(config, params);
    RVOElementSurfaceData_SetGlobalParams(surface, params);
    RVOElementSurfaceData_SetRvoSensorConfig(surface, config);
    RVOElementSurfaceData_SetJobQueue(surface, queue);
    RvoGlobalParams_SetCalibrationBodyZ(params, 20, RvoCalibrationBodyType_Checkerboard);
    RvoGlobalParams_SetFrameCount(params, frames, 100, 1);
    RvoSensorConfig_SetCameraScale(config, 0, {0.003, 0.003, 12});
    RvoSensorConfig_SetCameraFocus(config, 0, 11);
    transformItem::cameraMode.in(item->block) = 1;
    RvoCameraCheckerCal_SetSurface(tool, surface);
    RvoCameraCheckerCal_SetSensorConfig(tool, config);
    RvoCameraCheckerCal_Setup(tool);
    // Must outlive the timed loop, since the surface is handed bare pointers to these pixels.
    std::vector<std::vector<z8u>> pictures;
    for (z32s frame = 0; frame < frames; ++frame) pictures.push_back(pictureOf(frame));
    for (z32s frame = 0; frame < frames; ++frame)
        RVOElementSurfaceData_SetCameraImageBuffer(surface, pictures[z64u(frame)].data(), columns, rows,
                                                   zPixelFormat_Grey8, 0, 0, frame, 0);
    RVOElementSurfaceData_SetCameraFrameCount(surface, frames);
    for (auto _ : state)
        if (RvoCameraCheckerCal_Run(tool, item) != 1 || !RvoCameraCheckerCal_IsCalibSuccess(tool))
            state.SkipWithError("not calibrated");
    // The scale set above starts at 12 / 0.003 = 4000. A good calibration brings z to about 11.4,
    // which gives the 3800 of the drawing.
    state.counters["constant"] = RvoSensorConfig_CameraScale(config, 0).z / 0.003;
}
BENCHMARK(TwentyPictures)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

}
