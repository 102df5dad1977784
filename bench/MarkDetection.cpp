// Marks and contours in an image of 12 megapixels.
#include "ElementTree/SxlLib.h"
#include "MeasureMarks/Marks/RvoMarksDetection.h"
#include "Platform/Class.h"
#include "Utilities/SeededRandom.h"

#include <benchmark/benchmark.h>

#include <cmath>

namespace {

// Paints a grey image of equal discs on a square grid and times two searches of the detector on
// it. eachLoad picks the grid pitch and the number of workers; a Detection then holds the library,
// queue, detector and image for one call of a benchmark and is built before the timing loop. The
// number found is reported as a counter, so a run that is faster because it finds less can be
// noticed.
constexpr z64s rows = 3000, columns = 4000;

// Blurred discs in rows, on ground with noise.
void paint(const Map<z8u>& image, z64f pitch, z64f radius) {
    for (z64s y = 0; y < rows; ++y)
        for (z64s x = 0; x < columns; ++x) {
            // Position within the grid cell, seen from the disc in its middle. A pitch of 250
            // gives 12 rows of 16 discs, one of 120 gives 25 rows of 33 whole discs.
            const z64f column = std::fmod(z64f(x), pitch) - pitch / 2,
                       row = std::fmod(z64f(y), pitch) - pitch / 2;
            // A soft step across the rim: 1 well inside, 0.5 on the radius, 0 well outside. Before
            // noise the grey thus falls from 200 through 115 to 30.
            const z64f share = std::erfc((std::hypot(column, row) - radius) / 1.5) / 2;
            image.at(y, x) = z8u(30 + 170 * share + 8 * randomAt(1, z64u(y * columns + x)));
        }
}

struct Detection {
    Detection(z64f pitch, z64s workers) {
        SxlLib_Construct(&library);
        RvoMarksDetection_Construct(detector.out(), nullptr);
        RvoJobQueue_Construct(queue.out(), z64u(workers), nullptr);
        RvoMarksDetection_SetjobQueue(detector, queue);
        makeMap<z8u>(image, rows, columns);
        paint(mapOf<z8u>(image), pitch, pitch / 6);
    }
    ~Detection() {
        // Members are destroyed only after this body has run, so they are released by hand here:
        // they must be gone before the library is.
        detector.reset();
        queue.reset();
        image.reset();
        xzObject_DestroyImpl(library);
    }

    zAssembly* library = nullptr;
    Owned<RvoMarksDetection> detector;
    Owned<RvoJobQueue> queue;
    Owned<zArray2> image;
};

void findMarks(benchmark::State& state) {
    Detection detection(z64f(state.range(0)), state.range(1));
    z64s count = 0;
    for (auto _ : state) {
        Owned<zArrayList> marks;
        RvoMarksDetection_RunCameraImage(detection.detector, detection.image, marks.out());
        count = zArrayList_Count(marks);
    }
    state.counters["marks"] = z64f(count);
}

void findContours(benchmark::State& state) {
    Detection detection(z64f(state.range(0)), state.range(1));
    RvoMarksDetection_SetContourThreshold(detection.detector, 0.7);
    // More than the 825 whole discs of the denser grid, which leaves room for a contour on each.
    RvoMarksDetection_SetContourMaxCount(detection.detector, 1000);
    z32s count = 0;
    for (auto _ : state) {
        Owned<zArray1> points;
        RvoMarksDetection_RunImageContour(detection.detector, detection.image, points.out(), &count);
    }
    state.counters["contours"] = count;
}

void eachLoad(benchmark::internal::Benchmark* bench) {
    // The third load repeats the first on one worker, to show what the other seven gain.
    bench->ArgNames({"pitch", "workers"})->Args({250, 8})->Args({120, 8})->Args({250, 1});
    bench->Unit(benchmark::kMillisecond)->UseRealTime();
}
BENCHMARK(findMarks)->Apply(eachLoad);
BENCHMARK(findContours)->Apply(eachLoad);

}
