// Tools that join scans, on parts and scans as they really are. Whatever a map or a mesh shows has to lie on
// the part.
#include "Sweep.h"

#include "MeshData/RvoGeomBcd.x.h"

namespace {

// A block on a plane, which two sensors side by side see.
constexpr Box block = {12, 9, 2};

SimulatedScan blockOnPlane() {
    SimulatedScan scan;
    scan.add(Plane{});
    scan.add(block, {.Z = 1});
    scan.noise = 0.002;
    scan.sensors = {{.pose = {.X = -6}, .columns = 180, .rows = 160},
                    {.pose = {.X = 6.03, .Y = 0.4}, .columns = 180, .rows = 160}};
    return scan;
}

SimulatedScan nothing() {
    SimulatedScan scan = blockOnPlane();
    scan.clear();
    return scan;
}

// What 95 % of the points are off by at most, and the share of those that are far off. None without points.
struct Misses {
    std::vector<z64f> all;

    std::optional<z64f> most() {
        if (all.size() < 1000) return {};
        const auto at = all.begin() + std::ptrdiff_t(all.size() * 95 / 100);
        std::nth_element(all.begin(), at, all.end());
        return *at;
    }
    std::optional<z64f> far() const {
        if (all.size() < 1000) return {};
        return z64f(std::ranges::count_if(all, [](z64f miss) { return miss > 0.5; })) / z64f(all.size());
    }
};

Misses missesOfMap(SweptJob& job) {
    Misses misses;
    const Map<z16s> map = mapOf<z16s>(RvoElement_SurfaceOutputMap(job, 0));
    const zPoint3d64f offset = RvoElement_OutputOffset(job, 0), step = RvoElement_OutputScale(job, 0);
    const SimulatedSensor world{.pitch = step, .startX = offset.x, .startY = offset.y};
    for (z32s y = 0; y < map.rows; y += 2)
        for (z32s x = 0; x < map.columns; x += 2) {
            if (map.at(y, x) == SimulatedScan::noHeight) continue;
            const auto heightAt = [&](z64f dx, z64f dy) { // mm beside the pixel
                return job.scan.heightAt(world, x + dx / step.x, y + dy / step.y);
            };
            const z64f height = heightAt(0, 0);
            constexpr z64f beside = 0.6;
            const bool isEdge = std::abs(heightAt(beside, 0) + heightAt(-beside, 0) - 2 * height) > 0.1 ||
                                std::abs(heightAt(0, beside) + heightAt(0, -beside) - 2 * height) > 0.1;
            if (!isEdge) misses.all.push_back(std::abs(map.at(y, x) * step.z + offset.z - height));
        }
    return misses;
}

Misses missesOfMesh(SweptJob& job) {
    Misses misses;
    RvoGeomBcd* const mesh = RvoElement_MeasuredBcdFile(job);
    if (!mesh) return misses;
    for (const zPoint3d32f& vertex : verticesOf(mesh)) {
        const zPoint3d64f p = pointToInner(job.scan.part, toDouble(vertex));
        const z64f x = std::abs(p.x) - block.x / 2, y = std::abs(p.y) - block.y / 2, z = p.z - block.z;
        const z64f outside = std::max({x, y, z});
        misses.all.push_back(std::min(std::abs(p.z), std::abs(outside)));
    }
    return misses;
}

TEST(StitchingSweep, MapsOfSeveralSensors) {
    for (const bool asClouds : {false, true}) {
        Sweep sweep(blockOnPlane(), nothing());
        sweep.excuse("an equal part beside it", "each sensor would see another one");
        if (!asClouds) sweep.excuse("other items around", "the plane behind writes to the same output");
        sweep.run([&](SweptJob& job) {
            RvoGlobalParams_SetProfileRecordingMode(job.params(), RvoCommand_MergeWide);
            RvoGlobalParams_SetInputSurfaceMode(job.params(), asClouds ? 5 : 6, 0);
            RvoGlobalParams_SetSurfaceOutputCorrUsed(job.params(), 1);
            RvoGlobalParams_UpdateSurfaceOutMode(job.params(), 1);
            RvoElementItem* const item = job.add(RvoItemType_Transform, RvoCommand_MergeWide);
            constexpr z32s lowThenHigh = 3; // outliers
            RvoElementItem_SetSensitivity2(item, lowThenHigh);
            job.apply([&] { job.scan.feed(job, asClouds); });
            Misses misses = missesOfMap(job);
            job.expect(asClouds ? "clouds" : "maps", misses.most(), 0, 0.02);
            job.expect("far off", misses.far(), 0, 0.002);
        });
    }
}

TEST(StitchingSweep, MeshesOfSeveralSensors) {
    Sweep sweep(blockOnPlane(), nothing());
    sweep.excuse("an equal part beside it", "each sensor would see another one");
    sweep.run([](SweptJob& job) {
        RvoGlobalParams_SetProfileRecordingMode(job.params(), RvoCommand_MeshStitching);
        RvoGlobalParams_SetInputSurfaceMode(job.params(), 6, 0);
        RvoElementItem* const item = job.add(RvoItemType_Transform, RvoCommand_MeshStitching);
        RvoElementItem_SetSensitivity2(item, 1);
        RvoElementItem_SetHighThreshold(item, 0.3);
        job.apply([&] { job.scan.feed(job); });
        Misses misses = missesOfMesh(job);
        job.expect("vertices", misses.most(), 0, 0.02);
        job.expect("far off", misses.far(), 0, 0.002);
    });
}

}
