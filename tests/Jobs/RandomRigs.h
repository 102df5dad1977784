// Calibrations among clamps, posts and hands: random rigs whose places are known.
//
//     TEST(RingAlignment, AmongOtherThings) {
//         tryRigs([](Chance& chance) -> RigResult { ... });
//     }
//
// None may be stored wrong, and nearly all have to be accepted. A test tries a few of them.
// RIGS=100 scripts/check ... tries as many and prints how they went, RIGS=7-9 prints these three.
#pragma once

#include "Jobs/JobTruth.h"

#include <cstdlib>

class Chance {
public:
    explicit Chance(z64u seed) : seed_(seed) {}
    z64f between(z64f low, z64f high) { return low + (high - low) * randomAt(seed_, ++index_); }
    z64f about(z64f most) { return between(-most, most); }
    bool happens(z64f share) { return randomAt(seed_, ++index_) < share; }
    z32s below(z32s count) { return z32s(randomAt(seed_, ++index_) * count); }
    z64f side() { return happens(0.5) ? 1 : -1; }

private:
    z64u seed_, index_ = 0;
};

struct RigResult {
    std::string scene; // what makes it hard
    bool isAccepted;
    z64f error, allowed; // mm
    std::string message;
};

template <class Try> void tryRigs(Try&& tryOne, z32s few = 6) {
    const char* const asked = std::getenv("RIGS");
    const std::string range = asked ? asked : std::to_string(few);
    const z64u dash = range.find('-');
    const z32s first = dash == range.npos ? 0 : std::stoi(range),
               end = dash == range.npos ? std::stoi(range) : std::stoi(range.substr(dash + 1)) + 1;
    z32s accepted = 0, wrong = 0;
    z64f worst = 0;
    for (z32s i = first; i < end; ++i) {
        Chance chance(z64u(i) + 1);
        const RigResult rig = tryOne(chance);
        const bool isWrong = rig.isAccepted && !(rig.error < rig.allowed);
        accepted += rig.isAccepted, wrong += isWrong;
        if (rig.isAccepted) worst = std::max(worst, rig.error);
        EXPECT_FALSE(isWrong) << "rig " << i << ", " << rig.scene << ": " << rig.error << " mm off";
        if (asked && (end - first < 4 || isWrong || !rig.isAccepted))
            std::printf("%c %3d: %.4f mm, %s %s\n",
                        isWrong          ? '!'
                        : rig.isAccepted ? ' '
                                         : '-',
                        i, rig.error, rig.scene.c_str(), rig.isAccepted ? "" : rig.message.c_str());
    }
    if (asked)
        std::printf("%d of %d accepted, %d wrong, worst %.4f mm\n", accepted, end - first, wrong, worst);
    EXPECT_GE(accepted, 0.95 * (end - first) - 1);
}

// Something else beside or below a body that reaches so far from the origin. Returns what it is.
inline std::string addOther(SimulatedScan& scan, Chance& chance, zPoint3d64f half) {
    const z64f size = std::min(half.x, half.y), turn = chance.happens(0.5) ? 0 : chance.about(5);
    const z64f side = chance.side(), width = chance.between(0.2, 1) * size,
               high = chance.between(0.4, 2) * size;
    const bool isAlongX = chance.happens(0.5);
    const auto beside = [&](z64f depth, z64f slip, z64f z) -> RvoCoordinate {
        const z64f away = side * ((isAlongX ? half.x : half.y) + depth / 2);
        return {.X = isAlongX ? away : slip, .Y = isAlongX ? slip : away, .Z = z, .A = turn};
    };
    switch (chance.below(4)) {
    case 0: {
        const z64f depth = chance.between(0.2, 0.5) * size;
        const RvoCoordinate at = beside(depth, chance.about(size / 4), chance.about(half.z));
        scan.add(isAlongX ? Box{depth, width, high} : Box{width, depth, high}, at);
        return "a jaw";
    }
    case 1: {
        const z64f thick = chance.between(0.1, 0.4) * size, angle = chance.between(0, 2 * std::numbers::pi),
                   away = chance.between(1.5, 1.8) + thick / size;
        scan.add(Box{thick, thick, 2 * size + 2 * half.z},
                 {.X = away * half.x * std::cos(angle), .Y = away * half.y * std::sin(angle), .A = turn});
        return "a post";
    }
    case 2:
        for (const z64f finger : {-0.3, 0., 0.3})
            scan.add(Cylinder{0.14 * size, 2 * size}, {.X = side * (half.x + 0.9 * size),
                                                       .Y = finger * size,
                                                       .Z = chance.about(half.z / 2),
                                                       .A = chance.between(70, 90),
                                                       .B = side > 0 ? 0. : 180.});
        return "a hand";
    default:
        scan.add(Box{width, width, high}, {.Z = -half.z - high / 2});
        return "a stand";
    }
}

// Where a sensor looks at a surface from the side, it sees nothing.
inline void loseSteep(const SimulatedSensor& sensor, std::vector<z64f>& heights, z64f steepest) {
    const std::vector<z64f> all = heights;
    const z64f limit = std::tan(steepest * radiansPerDegree);
    const z64u columns = z64u(sensor.columns);
    for (z64u row = 1; row + 1 < z64u(sensor.rows); ++row)
        for (z64u i = row * columns + 1; i + 1 < (row + 1) * columns; ++i)
            if (std::hypot((all[i + 1] - all[i - 1]) / sensor.pitch.x,
                           (all[i + columns] - all[i - columns]) / sensor.pitch.y) > 2 * limit)
                heights[i] = missed;
}
