// Marks and boards in scans with intensities, on parts and scans as they really are.
#include "Sweep.h"

#include "Utilities/Geometry/RvoMark.h"

namespace {

// How bright the part is at a place, 0 to 1, and seen by a pixel of this size.
using Pattern = std::function<z64f(z64f x, z64f y, z64f pixel)>;

void feed(SweptJob& job, const Pattern& pattern) {
    const zPoint3d64f pitch = job.scan.sensors.back().pitch;
    job.scan.grey = [=](zPoint3d64f at) {
        const z64f noise =
            4 * (randomAt(5, z64u(1e6 * std::abs(at.x)) << 32 | z64u(1e6 * std::abs(at.y))) - 0.5);
        return z8u(40 + 160 * pattern(at.x, at.y, std::max(pitch.x, pitch.y)) + noise);
    };
    job.scan.feed(job);
}

// Of an edge that a pixel sees this far inside it.
z64f shareOf(z64f inside, z64f pixel) { return std::clamp(0.5 + inside / pixel, 0.0, 1.0); }

SimulatedScan plate() {
    SimulatedScan scan;
    scan.sensors[0].columns = 260, scan.sensors[0].rows = 240;
    scan.noise = 0.002;
    scan.add(Plane{});
    return scan;
}

TEST(MarkSweep, MarksOfScans) {
    constexpr z64f pitch = 6, radius = 1.5;
    const auto nearest = [](z64f x) { return pitch * std::clamp(std::round(x / pitch), -1.0, 1.0); };
    const Pattern marks = [=](z64f x, z64f y, z64f pixel) {
        return shareOf(radius - std::hypot(x - nearest(x), y - nearest(y)), pixel);
    };
    Sweep sweep(plate());
    sweep.run([&](SweptJob& job) {
        RvoElementItem* const item = job.add(RvoItemType_Transform, RvoCommand_MarkerDetection);
        job.apply([&] { feed(job, marks); });
        const auto misses = [&](auto&& countOf) {
            return [&](RvoElementItem* own) {
                z64f result = 0;
                for (const RvoMark& mark : itemsOf<RvoMark>(RvoElementItem_ExtraParams(own))) {
                    const zPoint3d64f at = pointToInner(job.place(), {mark.markX, mark.markY, mark.markZ});
                    countOf(result, lengthOf(at - zPoint3d64f{nearest(at.x), nearest(at.y), 0}));
                }
                return result;
            };
        };
        job.expect("centres", item, misses([](z64f& most, z64f miss) { most = std::max(most, miss); }), 0,
                   0.02);
    });
}

TEST(MarkSweep, BoardsOfScans) {
    constexpr z64f square = 3;
    const Pattern board = [=](z64f x, z64f y, z64f pixel) {
        constexpr z64f halfX = 3.5, halfY = 3.5; // squares
        if (std::abs(x) > halfX * square || std::abs(y) > halfY * square) return 0.0;
        const auto wave = [&](z64f at) { // -1 or 1, with a ramp over the edges
            const z64f part = at / square + 0.5, toEdge = part - std::round(part);
            const z64f sign = z64s(std::round(part) + 1000) % 2 ? 1 : -1;
            return sign * std::clamp(2 * toEdge * square / pixel, -1.0, 1.0);
        };
        return 0.5 + 0.5 * wave(x) * wave(y);
    };
    Sweep sweep(plate());
    sweep.run([&](SweptJob& job) {
        RvoElementItem* const item = job.add(RvoItemType_Checkerboard, RvoCommand_Checkerboard);
        RvoElementItem_SetSensitivity1(item, 1);
        job.apply([&] { feed(job, board); });
        job.expect("square", item, RvoElementItem_DimensionZ, square, 0.01);
    });
}

}
