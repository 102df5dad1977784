// Random good parts of one kind, scanned as usual: each gets its right values, and no message.
//
//     TEST(GoodParts, Holes) {
//         measureGoodParts([](GoodPart& part) {
//             const z64f radius = part.between(2, 8);
//             part.scan.add(Relief{[=](z64f x, z64f y) { return std::hypot(x, y) < radius ? -5.0 : 0.0; }});
//             part.scanAsUsual();
//             MadeJob job;                                     // makes the job, feeds part.scan and runs it
//             ...
//             part.expect("radius", job.value("Radius"), radius, 0.01);
//             part.expectNoMessage(job.message());
//         });
//     }
//
// Every run of the tests measures the same 20. SWEEP=1 in the environment measures 100, PARTS=500 as many,
// and prints all values and how long a part takes.
#pragma once

#include "SimulatedScan.h"

#include <chrono>
#include <cstdlib>
#include <string>

class GoodPart {
public:
    explicit GoodPart(z32s itsNumber) : number(itsNumber) { scan.seed = z64u(itsNumber) + 1; }

    // ---- what is drawn at random: the same each time for a part's number

    z64f between(z64f low, z64f high) { return low + (high - low) * randomAt(z64u(number) + 1000, drawn_++); }
    z32s oneOf(z32s count) { return std::min(z32s(between(0, count)), count - 1); } // 0 to count - 1
    bool happens(z64f chance) { return between(0, 1) < chance; }

    // The part lies as a hand lays it down, up to `tilt` degrees aslant. The scan has noise and lost pixels.
    void scanAsUsual(z64f tilt = 2) {
        const z64f pitch = scan.sensors[0].pitch.x;
        scan.part = RvoGeomCommon_Transform3d({.X = between(-5, 5) * pitch,
                                               .Y = between(-5, 5) * pitch,
                                               .A = between(-tilt, tilt), // towards B
                                               .B = between(-180, 180),
                                               .C = between(-180, 180)});
        scan.noise = between(0.01, 0.05) * pitch;
        scan.missing = between(0, 0.03);
    }

    // ---- what came out

    void expect(const std::string& name, z64f value, z64f truth, z64f tolerance) {
        const bool isMissing = !(value > std::numeric_limits<z64f>::lowest());
        const bool isRight = !isMissing && std::abs(value - truth) <= tolerance;
        isWrong_ |= !isRight && !isMissing;
        isMissing_ |= isMissing;
        char text[200];
        if (isMissing)
            std::snprintf(text, sizeof text, "%s %-20s    absent, is %.6g", isRight ? " " : "!", name.c_str(),
                          truth);
        else
            std::snprintf(text, sizeof text, "%s %-20s %10.6g, off by %10.3g, allowed %.3g",
                          isRight ? " " : "!", name.c_str(), value, value - truth, tolerance);
        lines_ += "\n  " + std::string(text);
    }
    void expectNoMessage(const std::string& message) {
        if (message.empty()) return;
        isDoubted_ = true;
        lines_ += "\n  ! \"" + message + '"';
    }
    // The same after a calibration, which says where it was saved.
    void expectNoDoubt(const std::string& message) {
        if (message.find("has been saved successfully") == message.npos) expectNoMessage(message);
    }

    const z32s number;
    SimulatedScan scan;

private:
    friend class GoodPartTally;
    bool isWrong_ = false, isMissing_ = false, isDoubted_ = false;
    z64u drawn_ = 0;
    std::string lines_;
};

class GoodPartTally {
public:
    void add(const GoodPart& part, bool isPrinted) {
        ++(part.isWrong_ ? wrong : part.isMissing_ ? absent : part.isDoubted_ ? doubted : right);
        const bool isGood = !part.isWrong_ && !part.isMissing_ && !part.isDoubted_;
        const std::string text = "part " + std::to_string(part.number) + part.lines_;
        if (isPrinted) std::printf("%s\n", text.c_str());
        if (!isGood) bad += '\n' + text;
    }
    z32s right = 0, wrong = 0, absent = 0, doubted = 0;
    std::string bad;
};

// `known` is how many of the 20 are known to fail; say why at the call.
template <class Measure> void measureGoodParts(Measure&& measure, z32s known = 0) {
    const char* const asked = std::getenv("PARTS");
    const bool isPrinted = asked || std::getenv("SWEEP");
    const z32s count = asked ? std::atoi(asked) : isPrinted ? 100 : 20;
    GoodPartTally tally;
    std::chrono::duration<z64f, std::milli> time{};
    for (z32s number = 0; number < count; ++number) {
        GoodPart part(number);
        const auto start = std::chrono::steady_clock::now();
        measure(part);
        time += std::chrono::steady_clock::now() - start;
        tally.add(part, isPrinted);
    }
    if (isPrinted)
        std::printf(
            "%d right, %d wrong, %d absent, %d right with a message; %.0f ms each, scanning included\n",
            tally.right, tally.wrong, tally.absent, tally.doubted, time.count() / count);
    const z32s allowed = isPrinted ? count : known;
    EXPECT_LE(count - tally.right, allowed) << tally.bad;
}
