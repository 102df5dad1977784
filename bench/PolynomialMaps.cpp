// Fits of 4096 x 4096 heights and what is drawn with them, with eight workers, beside a plain copy of the
// map.
#include "Shared.h"

#include "ElementTree/SxlLib.h"
#include "Filtering/RvoInhomogenPolyn.h"
#include "Filtering/RvoPolynomMap.h"
#include "Platform/Class.h"
#include "Utilities/Maps/RvoArrayValue.h"

#include <benchmark/benchmark.h>

namespace {

// Times fitting a polynomial to a height map, drawing or subtracting it, and inverting a pair of
// coordinate polynomials. The benchmarks share their maps and one polynomial through maps().
// measure() sets up the map tool and fits the shared polynomial once before the timing loop; Fit
// then repeats that fit, while SubtractForm and DrawForm use its result. What is drawn goes to the
// map "copy", so that the heights stay the same input for all benchmarks.
constexpr z64s side = 4096;
constexpr zPoint3d64f scale = {0.02, 0.02, 0.001};

struct Maps {
    Maps() {
        SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RvoPolynomial_Construct(polynomial.out(), nullptr);
        makeMap<z32s>(heights, side, side);
        makeMap<z32s>(copy, side, side);
        makeMap<z16s>(mask, side, side);
        z32u noise = 1;
        for (z64s i = 0; i < side * side; ++i) {
            noise = noise * 1664525 + 1013904223;
            // A ramp of one step every four columns plus 0 to 1023 steps of noise: column 4000
            // gives 1000 to 2023.
            itemsOf<z32s>(heights)[i] = z32s(i % side / 4 + (noise >> 22));
            // Zero for about one point in 16, when the top four bits are all zero.
            itemsOf<z16s>(mask)[i] = noise >> 28 != 0;
        }
    }

    zAssembly* library = nullptr;
    Owned<RvoJobQueue> queue;
    Owned<RvoPolynomial> polynomial;
    Owned<zArray2> heights, copy, mask;
};

Maps& maps() { return shared<Maps>(); }

void Copy(benchmark::State& state) {
    const Items<z32s> from = itemsOf<z32s>(maps().heights), to = itemsOf<z32s>(maps().copy);
    for (auto _ : state)
        runInBands(maps().queue, 8, 0, from.count, [&](z64s begin, z64s end) {
            // The range counts heights, the copy wants bytes.
            return zMemCopy(&to[begin], &from[begin], z64u(end - begin) * sizeof(z32s));
        });
}
BENCHMARK(Copy)->Unit(benchmark::kMillisecond)->UseRealTime();

template <class Work> void measure(benchmark::State& state, Work&& work) {
    Owned<RvoPolynomMap> map;
    RvoPolynomMap_Construct(map.out(), nullptr);
    RvoPolynomMap_SetJobQueue(map, maps().queue);
    // Passed by address; the constant lives at namespace scope and so outlasts the tool.
    RvoPolynomMap_SetScale(map, &scale);
    // The benchmark's argument is the order of the polynomial. It has to be set before the fit
    // below.
    RvoPolynomMap_SetOrder(map, z32s(state.range(0)));
    // Gives the shared polynomial a fit of this order, outside the timing. Without it the drawing
    // benchmarks would use whatever the benchmark before them left, or a polynomial without a fit
    // when run alone.
    RvoPolynomMap_ValidPolynMap(map, maps().heights, maps().mask, maps().polynomial, RvoArrayValueCode_32s);
    for (auto _ : state) work(map);
}

void Fit(benchmark::State& state) {
    measure(state, [](RvoPolynomMap* map) {
        RvoPolynomMap_ValidPolynMap(map, maps().heights, maps().mask, maps().polynomial,
                                    RvoArrayValueCode_32s);
    });
}
void SubtractForm(benchmark::State& state) {
    measure(state, [](RvoPolynomMap* map) {
        RvoPolynomMap_DrawValidPolynomialDifference32s(map, maps().copy, maps().mask, maps().polynomial);
    });
}
void DrawForm(benchmark::State& state) {
    measure(state, [](RvoPolynomMap* map) {
        RvoPolynomMap_DrawPolynomial(map, maps().copy, maps().polynomial, RvoArrayValueCode_32s);
    });
}
void InvertCoordinates(benchmark::State& state) {
    Owned<RvoPolynomial> x, y, backX, backY;
    for (Owned<RvoPolynomial>* polynomial : {&x, &y, &backX, &backY})
        RvoPolynomial_Construct(polynomial->out(), nullptr);
    // Only x and y get an order and terms here; backX and backY stay as constructed until the
    // conversion is given them for its result. The fit in measure() runs for this benchmark too,
    // but its polynomial is not passed to the conversion.
    RvoPolynomial_SetOrder(x, 3);
    RvoPolynomial_SetOrder(y, 3);
    RvoPolynomial_AddItem(x, 1, 1.01);
    RvoPolynomial_AddItem(x, 6, 1e-6);
    RvoPolynomial_AddItem(y, 2, 0.99);
    measure(state, [&](RvoPolynomMap* map) {
        RvoPolynomMap_ConvertPolynomialFunctions(map, maps().heights, backX, backY, x, y);
    });
}
// Three orders show how the time of the fit grows with the order; the other benchmarks are timed
// at one.
BENCHMARK(Fit)->Arg(1)->Arg(5)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(SubtractForm)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(DrawForm)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(InvertCoordinates)->Arg(5)->Unit(benchmark::kMillisecond)->UseRealTime();

// Works on one thread.
void RemoveForm(benchmark::State& state) {
    Owned<RvoInhomogenPolyn> fit;
    RvoInhomogenPolyn_Construct(fit.out(), nullptr);
    // Input and output are different maps, so each iteration starts from the same heights.
    RvoInhomogenPolyn_SetInputMap(fit, maps().heights);
    RvoInhomogenPolyn_SetOutputMap(fit, maps().copy);
    for (auto _ : state) RvoInhomogenPolyn_Run(fit, nullptr);
}
BENCHMARK(RemoveForm)->Unit(benchmark::kMillisecond)->UseRealTime();

}
