// Reading and writing JPEG images of 12 million pixels, on all cores. The pictures have the texture of
// photographs: about 3 bits for each pixel at quality 90, without subsampling.
#include "ElementTree/SxlLib.h"
#include "MeasureMarks/RvoJpegIO.h"
#include "Platform/Class.h"

#include <benchmark/benchmark.h>

#include <cmath>

namespace {

// Draws a synthetic picture and times how it is written to JPEG and read back, in grey and in
// colour. Both benchmarks build the Picture before the clock starts and end in report, which turns
// the size of the encoded data into bits per pixel.
constexpr z64s width = 4000, height = 3000;

struct Picture {
    explicit Picture(zType* pixelType) {
        SxlLib_Construct(&library);
        RvoJpegIO_Construct(codec.out(), nullptr);
        RvoJpegIO_SetImageQuality(codec, 90);
        zImage_Construct(image.out(), pixelType, width, height, nullptr);
        z32u noise = 1;
        for (z64s y = 0; y < height; ++y)
            for (z64s x = 0; x < width; ++x) {
                noise = noise * 1664525 + 1013904223;
                const bool shape = (x / 170 + y / 130) % 3 == 0;
                // Light lies between 60 and 200. With a grain of up to 7 and a tint of up to 18
                // the sum reaches at most 225, so no byte overflows.
                const z64f light =
                    110 + 50 * std::sin(z64f(x) * 0.013) * std::cos(z64f(y) * 0.017) + 40 * shape;
                z8u* pixel = static_cast<z8u*>(zImage_Pixel(image, x, y));
                const z32s grain = z32s(noise >> 28) / 2;
                // Grey pixels have one byte and get one value. Wider pixels get three, and a
                // fourth byte is left alone. The channels differ only inside the shapes.
                for (z64s c = 0; c < std::min<z64s>(zImage_PixelSize(image), 3); ++c)
                    pixel[c] = z8u(z32s(light) + grain + c * 9 * shape);
            }
    }

    zAssembly* library = nullptr;
    Owned<RvoJpegIO> codec;
    Owned<zImage> image;
};

void report(benchmark::State& state, z32s bytes) {
    // The counter is given the pixels of one iteration; the library multiplies by the iterations
    // and divides by the time.
    state.counters["pixels"] =
        benchmark::Counter(width * height, benchmark::Counter::kIsIterationInvariantRate);
    // 4.5 million bytes would give 8 * 4.5 / 12 = 3 bits.
    state.counters["bitsPerPixel"] = 8.0 * bytes / (width * height);
}

void decode(benchmark::State& state, bool grey) {
    const Picture picture(grey ? xxz8u_type : xxzArgb_type);
    z32s size = 0;
    // Encoded once, before the loop, because each decoding writes into the same image. A second
    // codec does the reading.
    zArray1* encoded = RvoJpegIO_WriteBuffer(picture.codec, &size, picture.image);
    Owned<RvoJpegIO> reader;
    RvoJpegIO_Construct(reader.out(), nullptr);
    for (auto _ : state) RvoJpegIO_ReadBuffer(reader, encoded, picture.image);
    report(state, size);
}

void encode(benchmark::State& state, bool grey) {
    const Picture picture(grey ? xxz8u_type : xxzArgb_type);
    z32s size = 0;
    for (auto _ : state) RvoJpegIO_WriteBuffer(picture.codec, &size, picture.image);
    report(state, size);
}

// Processor time is summed over all threads of the process, while the rates follow the real time.
#define TIMED(direction, name, grey)                                                                         \
    BENCHMARK_CAPTURE(direction, name, grey)                                                                 \
        ->Unit(benchmark::kMillisecond)                                                                      \
        ->MeasureProcessCPUTime()                                                                            \
        ->UseRealTime()
TIMED(decode, colour, false);
TIMED(decode, grey, true);
TIMED(encode, colour, false);
TIMED(encode, grey, true);

}
