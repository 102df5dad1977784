// A height map of a scene whose heights are a formula, with what a sensor adds to it.
#pragma once

#include "Filtering/TestSurface.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"

#include <cmath>
#include <functional>

constexpr z64f noHeight = -1e9;

using Heights = std::function<z64f(z64f x, z64f y)>; // mm, from the first pixel; noHeight where nothing is

// A ball, and nothing around it.
inline z64f ballAt(z64f x, z64f y, const zPoint3d64f& centre, z64f radius) {
    const z64f square = radius * radius - (x - centre.x) * (x - centre.x) - (y - centre.y) * (y - centre.y);
    return square > 0 ? centre.z + std::sqrt(square) : noHeight;
}

struct HeightScan {
    z64f noise = 2;                 // height steps
    z64f missing = 0, outliers = 0; // shares of the pixels
    z64f shaking = 0;               // of whole rows, steps
    z32u seed = 0;
    z64s rows = 600, columns = 800;
    zPoint3d64f scale = {0.05, 0.05, 0.001};
    z64u threads = 4;
    z64f steepest = 2.75; // slope: surfaces steeper than 70 degrees give no light
};

// The surface data of a job with one sensor, and an item that stands for it.
class HeightScene {
public:
    explicit HeightScene(const Heights& heightAt, const HeightScan& scan = {})
        : queue_(makeQueue(scan.threads)),
          surface(
              scan.rows, scan.columns, [](z64s, z64s) { return 0; }, [](z64s, z64s) { return false; }) {
        constexpr z64f nowhere = noHeight / 2, farthest = 2000; // of outliers, steps
        std::mt19937 random(3 + scan.seed);
        std::uniform_real_distribution<z64f> uniform(0, 1);
        std::normal_distribution<z64f> normal;
        std::mt19937 shakes(5 + scan.seed);
        for (z64s row = 0; row < scan.rows; ++row) {
            const z64f shake = scan.shaking * std::normal_distribution<z64f>()(shakes);
            for (z64s column = 0; column < scan.columns; ++column) {
                const z64f x = z64f(column) * scan.scale.x, y = z64f(row) * scan.scale.y,
                           d = scan.scale.x / 10;
                const z64f height = heightAt(x, y);
                const z64f slope = std::hypot(heightAt(x + d, y) - heightAt(x - d, y),
                                              heightAt(x, y + d) - heightAt(x, y - d)) /
                                   (2 * d);
                const z64f error = scan.noise * normal(random), chance = uniform(random),
                           off = uniform(random) - 0.5;
                const bool isSeen = height > nowhere && !(chance < scan.missing) && slope < scan.steepest;
                surface.mask().at(row, column) = isSeen;
                surface.heights().at(row, column) =
                    isSeen ? z32s(std::lround(height / scan.scale.z + shake + error +
                                              (chance > 1 - scan.outliers ? 2 * farthest * off : 0)))
                           : -30000;
            }
        }
        EXPECT_EQ(RvoGlobalParams_Construct(job.out(), nullptr), 1);
        EXPECT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
        RvoGlobalParams_SetSensorCount(job, 1);
        RVOElementSurfaceData_SetGlobalParams(surface.data, job);
        RVOElementSurfaceData_SetJobQueue(surface.data, queue_);
        RVOElementSurfaceData_SetScale(surface.data, scan.scale);
        RvoElementItem_SetGlobalParams(item, job);
        RvoElementItem_SetSurface(item, surface.data);
        RvoElementItem_SetSensorIndex(item, 0);
    }

private:
    Owned<RvoJobQueue> queue_;

public:
    TestSurface surface;
    Owned<RvoGlobalParams> job;
    Owned<RvoElementItem> item;
};
