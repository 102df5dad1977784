// A mouse move over a contour of 100,000 samples, with 500 dimensions on it, and what the host does then: it
// takes the whole picture anew.
#include "Display/ContourView/RvoContourCad2D.h"
#include "ElementTree/RVOElement.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "MeshData/RvoGeomBcd.h"
#include "Platform/Class.h"

#include <benchmark/benchmark.h>

#include <cmath>

namespace {

// Sets up a contour view on a synthetic job and plays the host: it sends mouse events and then
// fetches every drawing again. The constructor fills a contour item, hands it to the mesh, gives
// job and mesh to the view, and adds the dimensions last, once the view has its drawing range. In
// mouseMove each event is followed by paint, so both are timed; mark times the clicks alone.
struct Host {
    Host() {
        static zAssembly* library = nullptr;
        if (!library) SxlLib_Construct(&library);
        RvoElement_Construct(job.out(), nullptr);
        RvoElementItem* contour = nullptr;
        RvoElement_AddElementItem(job, &contour, nullptr, RvoItemType_Contour);
        RvoElementItem_SetCommand(contour, RvoCommand_ContourSection);
        constexpr z64s samples = 100000;
        Owned<zArray1> profile;
        makeArray<RvoProfilePoint>(profile, samples);
        for (z64s i = 0; i < samples; ++i) {
            // The samples go around once without repeating the first: the last turn is just short
            // of 2 pi. The radius swings between 49 and 51 in seven waves.
            const z64f turn = 2e-5 * 3.14159265 * z64f(i), radius = 50 + std::cos(7 * turn);
            const z32f x = z32f(std::cos(turn)), y = z32f(std::sin(turn));
            itemsOf<RvoProfilePoint>(profile.get())[i] = {
                z32f(radius) * x, z32f(radius) * y, 0, x, y, 0, 0, 3};
        }
        // After release the profile here no longer owns the array.
        RvoElementItem_SetProfileData(contour, profile.release(), RvoItemDataType_ProfilePoint);
        RvoElementItem_SetMeasureStatus(contour, 1);
        RvoGeomBcd_Construct(mesh.out(), {}, nullptr);
        RvoGeomBcd_SetElementMapIO(mesh, RvoElement_ElementMapIO(job));
        RvoGeomBcd_SetActiveElement(mesh, contour);

        RvoContourCad2D_Construct(view.out(), nullptr);
        RvoContourCad2D_SetElement(view, job);
        RvoContourCad2D_SetBcdFile(view, mesh);
        RvoContourCad2D_ProfileExists(view);
        RvoContourCad2D_SetDrawingRange(view, 0, 0, 1920, 1080);
        drawing = RvoContourCad2D_ContourDrawing(view);
        for (z32s i = 0; i < 500; ++i) {
            // Set before each add, so that no dimension depends on the flag outlasting the one
            // before it.
            RvoContourDrawing_Params(drawing)->isValid = 1;
            RvoContourDrawing_AddActiveDrawing(drawing);
        }
    }
    void paint() {
        benchmark::DoNotOptimize(RvoContourCad2D_DrawLine(view));
        RvoContourDrawing_UpdateElements(drawing);
        RvoContourDrawing_UpdateActiveDrawing(drawing);
        for (z32s i = 0; i < 500; ++i) RvoContourDrawing_UpdateListDrawing(drawing, i);
    }
    // The view is destroyed first, then the mesh and the job it was given. The drawing is borrowed
    // from the view.
    Owned<RvoElement> job;
    Owned<RvoGeomBcd> mesh;
    Owned<RvoContourCad2D> view;
    RvoContourDrawing* drawing = nullptr;
};

void mouseMove(benchmark::State& state, z32s mode) {
    Host host;
    RvoContourCad2D_SetDrawMode(host.view, mode);
    z32s x = 100;
    for (auto _ : state) {
        // The button goes down at the start and again after every hundred moves, always at 100, so
        // the distance from there grows up to 1700 before x jumps back from 1800.
        if (x % 100 == 0) RvoContourCad2D_SetMouseDown(host.view, 100, 500, 1);
        x = x < 1800 ? x + 1 : 100;
        RvoContourCad2D_SetMouseMove(host.view, x, 500);
        host.paint();
    }
}
BENCHMARK_CAPTURE(mouseMove, pan, RvoDrawMode_Pan)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(mouseMove, dimension, RvoDrawMode_PointDistance)->Unit(benchmark::kMillisecond);

void mark(benchmark::State& state) {
    Host host;
    RvoContourCad2D_SetDrawMode(host.view, RvoDrawMode_Mark);
    for (auto _ : state) {
        RvoContourCad2D_SetMouseDown(host.view, 700, 500, 1);
        RvoContourCad2D_SetMouseUp(host.view, 700, 500);
    }
}
BENCHMARK(mark)->Unit(benchmark::kMillisecond);

}
