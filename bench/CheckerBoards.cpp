// A checker board in scans and images of 12 megapixels.
#include "ElementTree/SxlLib.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeasureMarks/Boards/RvoCheckerBoard.h"
#include "MeasureMarks/Boards/RvoCheckerBoardLine.h"
#include "Platform/Class.h"

#include <benchmark/benchmark.h>

#include <cmath>

namespace {

// Draws a turned checker board into a set of maps and times two detectors on it: one takes
// heights, mask and greys together, the other only the greys, wrapped as an image. Each benchmark
// keeps its own Scan and redraws it for every size of square before the clock starts.
constexpr z64s rows = 3000, columns = 4000;

struct Scan {
    Scan() {
        SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RvoGlobalParams_Construct(params.out(), nullptr);
        makeMap<z32s>(heights, rows, columns);
        makeMap<z16s>(mask, rows, columns);
        makeMap<z8u>(greys, rows, columns);
    }
    // Squares of this many pixels, turned by 10 degrees, with soft edges.
    void draw(z64f square) {
        // The fixed seed gives the same grain in each drawing, so timings can be compared.
        z32u random = 1;
        const z64f c = 0.985, s = 0.174;
        for (z64s i = 0; i < rows * columns; ++i) {
            random = random * 1664525 + 1013904223;
            const z64f x = z64f(i % columns), y = z64f(i / columns);
            const auto wave = [&](z64f position) {
                const z64f t = position / square, nearest = std::round(t);
                // The ramp is measured in pixels, 2 to either side of an edge whatever the square:
                // at 40, position 41 gives 0.025 * 40 / 2 = 0.5. Negative positions work too,
                // since an odd negative number leaves -1, which also counts as true.
                const z64f side = std::clamp((t - nearest) * square / 2, -1.0, 1.0);
                return z64s(nearest) % 2 ? side : -side;
            };
            // The sum stays within a byte: 120 - 80 = 40 at the least, 120 + 80 + 15 = 215 at the
            // most.
            itemsOf<z8u>(greys)[i] =
                z8u(120 + 80 * wave(x * c + y * s) * wave(y * c - x * s) + z64f(random >> 28));
            itemsOf<z16s>(mask)[i] = 1;
        }
    }

    zAssembly* library = nullptr;
    Owned<RvoJobQueue> queue;
    Owned<RvoGlobalParams> params;
    Owned<zArray2> heights, mask, greys;
};

void Calibration(benchmark::State& state) {
    // Made once and never destroyed, so the maps are allocated a single time although the library
    // calls this function repeatedly.
    static Scan& scan = *new Scan;
    scan.draw(z64f(state.range(0)));
    const zPoint3d64f scale = {0.05, 0.05, 0.001}, offset = {};
    Owned<RvoCheckerBoard> board;
    RvoCheckerBoard_Construct(board.out(), nullptr);
    RvoCheckerBoard_SetJobQueue(board, scan.queue);
    for (auto _ : state) {
        RvoCheckerBoard_SetInputSurface(board, scan.params, scan.heights, scan.mask, scan.greys, &scale,
                                        &offset, 1, 5, 1, 4, 0);
        if (RvoCheckerBoard_Apply(board) != 1) state.SkipWithError("no board");
        // Puts the mask back as draw left it, so that each run starts from the same input. This
        // loop is part of the time measured.
        for (z16s& value : itemsOf<z16s>(scan.mask)) value = 1;
    }
}
BENCHMARK(Calibration)
    ->ArgName("square")
    ->Arg(40)
    ->Arg(150)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

void CameraImage(benchmark::State& state) {
    static Scan& scan = *new Scan;
    scan.draw(z64f(state.range(0)));
    Owned<RvoCheckerBoardLine> detector;
    Owned<zImage> image;
    RvoCheckerBoardLine_Construct(detector.out(), nullptr);
    RvoCheckerBoardLine_SetJobQueue(detector, scan.queue);
    // The image is given the map's own pixels, which outlive it because the scan is never
    // destroyed.
    zImage_Wrap(image.out(), typeOf<z8u>(), columns, rows, columns, zArray_Data(scan.greys.get()), nullptr);
    for (auto _ : state)
        if (RvoCheckerBoardLine_RunImport2D(detector, image, 1, 1) != 1) state.SkipWithError("no board");
}
BENCHMARK(CameraImage)
    ->ArgName("square")
    ->Arg(40)
    ->Arg(150)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

}
