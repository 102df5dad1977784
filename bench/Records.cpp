// Writes and reads the record of a 4096 x 4096 height map, at the speed of its raw heights.

#include "ElementTree/SxlLib.h"
#include "Platform/Class.h"
#include "Utilities/Files/RvoHuffmanCode.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <filesystem>
#include <random>
#include <vector>

namespace {

// Times a codec that writes a height map to a file and reads it back. A Record holds the heights,
// the codec and the path of the file. fill() has to put the heights into the codec's buffer before
// write(), and read() needs the file that write() leaves. Both rates count the 64 MiB of raw
// heights per iteration, not the size of the file, so they can be compared between noise levels.
constexpr z32s side = 4096;

// A curved surface in steps of a micrometre, with a sensor's noise.
std::vector<z32s> heightMap(z64f noise) {
    // A fixed seed, so that each run gets the same heights. The noise is the standard deviation in
    // height steps.
    std::mt19937 random(1);
    std::normal_distribution<z64f> normal(0, noise);
    std::vector<z32s> heights;
    heights.reserve(side * side);
    for (z32s y = 0; y < side; ++y)
        for (z32s x = 0; x < side; ++x)
            heights.push_back(z32s(20000 * std::sin(x * 0.002) * std::cos(y * 0.0013) + normal(random)));
    return heights;
}

class Record {
public:
    explicit Record(z64f noise) : heights_(heightMap(noise)) {
        SxlLib_Construct(&assembly_);
        RvoHuffmanCode_Construct(codec_.out(), nullptr);
        // The number of heights is set before Setup, and the buffer is asked for only after it, in
        // fill().
        RvoHuffmanCode_SetCount(codec_, side * side);
        RvoHuffmanCode_Setup(codec_);
    }
    ~Record() {
        std::error_code ignored;
        std::filesystem::remove(path_, ignored);
        // Released by hand, because members are destroyed only after this body, when the library
        // would already be gone.
        codec_.reset();
        xzObject_DestroyImpl(assembly_);
    }
    void fill() {
        std::copy(heights_.begin(), heights_.end(), itemsOf<z32s>(RvoHuffmanCode_Data(codec_)).data);
    }
    bool write() {
        Owned<zFile> file;
        // The file is opened and let go within the call, so both count towards the measured time.
        // If it cannot be opened, the codec is not called.
        return zFile_Construct(file.out(), path_.c_str(), zFileMode_Create, nullptr) == 1 &&
               RvoHuffmanCode_Write(codec_, file) == 1;
    }
    bool read() {
        Owned<zFile> file;
        return zFile_Construct(file.out(), path_.c_str(), zFileMode_Read, nullptr) == 1 &&
               RvoHuffmanCode_Read(codec_, file) == 1;
    }

private:
    std::vector<z32s> heights_;
    std::string path_ = (std::filesystem::temp_directory_path() / "sxl-bench-record").string();
    zAssembly* assembly_ = nullptr;
    Owned<RvoHuffmanCode> codec_;
};

void writeRecord(benchmark::State& state) {
    Record record(z64f(state.range(0)));
    for (auto _ : state) {
        state.PauseTiming();
        // Refilled before each write, so that each pass encodes the same heights whatever the last
        // one did to the buffer. The copying is not timed.
        record.fill();
        state.ResumeTiming();
        if (!record.write()) state.SkipWithError("not written");
    }
    state.SetBytesProcessed(state.iterations() * side * side * z64s(sizeof(z32s)));
}
BENCHMARK(writeRecord)->ArgName("noise")->Arg(3)->Arg(30)->Unit(benchmark::kMillisecond);

void readRecord(benchmark::State& state) {
    Record record(z64f(state.range(0)));
    record.fill();
    // One write serves all the reads. An error set before the loop also keeps the loop from being
    // entered.
    if (!record.write()) state.SkipWithError("not written");
    for (auto _ : state)
        if (!record.read()) state.SkipWithError("not read");
    state.SetBytesProcessed(state.iterations() * side * side * z64s(sizeof(z32s)));
}
BENCHMARK(readRecord)->ArgName("noise")->Arg(3)->Arg(30)->Unit(benchmark::kMillisecond);

}
