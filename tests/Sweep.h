// Measures a part as it is, then once under each hardship of real parts and scans. Every result has to be
// right each time, or absent.
//
//     SimulatedScan scan;                               // the part at the origin, and its sensors
//     scan.add(Relief{[](z64f x, z64f y) { return std::hypot(x, y) < 4.5 ? -5.0 : 0.0; }});
//     Sweep sweep{scan};
//     sweep.excuse("strays", "why the tool can't bear them");
//     sweep.run([](SweptJob& job) {                     // called for each hardship, with a new job
//         RvoElementItem* const hole =
//             job.add(RvoItemType_Circle, RvoCommand_CircleHole, {job.region(0, 0, 14, 14)});
//         job.apply();                                  // feeds the scan and runs the job
//         job.expect("diameter", hole, RvoElementItem_DimensionX, 9, 0.02);
//         job.expectAt("centre", hole, {0, 0, 0}, 0.02);
//     });
//
// SWEEP=1 in the environment prints the table of all errors, SWEEP=strays that hardship alone. Take small
// maps: each sweep runs the job some 40 times.
#pragma once

#include "ElementTree/Job.h"
#include "Scratch.h"
#include "SimulatedScan.h"

#include "MeasureFeature/RvoElemFeature.h"
#include "Utilities/Names/RvoCommand.h"

#include <cstdlib>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

// ---- what happens to a scan. Heights are mm, row by row, `missed` where there is nothing.

using Heights = std::vector<z64f>;

// spoil(column, row, height) for each pixel that has one; it sees what it has done before.
template <class Spoil> void spoilEach(const SimulatedSensor& sensor, Heights& heights, Spoil&& spoil) {
    z64u i = 0;
    for (z32s row = 0; row < sensor.rows; ++row)
        for (z32s column = 0; column < sensor.columns; ++column, ++i)
            if (heights[i] > missed) spoil(column, row, heights[i]);
}
constexpr z64f evenAt(z64u index) { return 2 * randomAt(17, index) - 1; } // -1 to 1

inline void spoilJumps(const SimulatedSensor& sensor, Heights& heights) {
    for (z64u i = 0; i + 1 < heights.size(); ++i) {
        const z64f step = heights[i + 1] - heights[i];
        if (heights[i] > missed && heights[i + 1] > missed && std::abs(step) > 3 * sensor.pitch.x &&
            randomAt(3, i) < 0.07)
            heights[i] += step * randomAt(4, i);
    }
}
inline void spoilClusters(const SimulatedSensor& sensor, Heights& heights) {
    constexpr z32s cell = 20;
    spoilEach(sensor, heights, [&](z32s column, z32s row, z64f& height) {
        const z64u index = z64u(row / cell) << 20 | z64u(column / cell);
        const z64f x = column % cell - cell * randomAt(5, index), y = row % cell - cell * randomAt(6, index);
        if (std::hypot(x, y) < 4 * randomAt(7, index)) height = missed;
    });
}
// Light comes from one side, 60 degrees steep.
inline void spoilShadows(const SimulatedSensor& sensor, Heights& heights) {
    z64f shadow = missed;
    z32s last = -1;
    spoilEach(sensor, heights, [&](z32s column, z32s row, z64f& height) {
        static constexpr z64f steepness = 1.73;
        if (std::exchange(last, row) != row) shadow = missed;
        const z64f lit = height + steepness * column * sensor.pitch.x;
        if (lit < shadow - 2 * sensor.pitch.x) height = missed;
        shadow = std::max(shadow, lit);
    });
}
// Light comes from a corner of the field, and half of every rim lies in shadow: 1.2 mm of it for each mm
// above.
inline void spoilHalfRims(const SimulatedSensor& sensor, Heights& heights) {
    constexpr z64f length = 1.2, towardsX = -0.8, towardsY = 0.6;
    const Heights lit = heights;
    const z64f step = sensor.pitch.x, highest = *std::ranges::max_element(lit);
    spoilEach(sensor, heights, [&](z32s column, z32s row, z64f& height) {
        for (z64f away = step;; away += step) {
            const z64f ray = height + away / length + 2 * step;
            const z64s x = column + std::lround(towardsX * away / sensor.pitch.x),
                       y = row + std::lround(towardsY * away / sensor.pitch.y);
            if (ray > highest || x < 0 || y < 0 || x >= sensor.columns || y >= sensor.rows) return;
            if (lit[z64u(y * sensor.columns + x)] > ray) return void(height = missed);
        }
    });
}
// Nothing is seen `width` pixels wide round every rim. Most of that lies below.
inline void spoilRims(const SimulatedSensor& sensor, Heights& heights, z32s width) {
    const Heights whole = heights;
    const z32s below = (width + 1) / 2, above = width / 2;
    const z64f jump = 3 * sensor.pitch.x;
    spoilEach(sensor, heights, [&](z32s column, z32s row, z64f& height) {
        const z64f own = height;
        for (z32s y = std::max(row - below, 0); y <= std::min(row + below, sensor.rows - 1); ++y)
            for (z32s x = std::max(column - below, 0); x <= std::min(column + below, sensor.columns - 1);
                 ++x) {
                const z64f other = whole[z64u(y) * z64u(sensor.columns) + z64u(x)],
                           away = std::hypot(x - column, y - row);
                if (other > missed && ((other > own + jump && away < below + 0.5) ||
                                       (other < own - jump && away < above + 0.5)))
                    height = missed;
            }
    });
}
inline void smearEdges(const SimulatedSensor& sensor, Heights& heights) {
    const Heights sharp = heights;
    const z64u columns = z64u(sensor.columns);
    spoilEach(sensor, heights, [&](z32s column, z32s row, z64f& height) {
        if (column == 0 || row == 0 || column == sensor.columns - 1 || row == sensor.rows - 1) return;
        const z64u i = z64u(row) * columns + z64u(column);
        z64f sum = 0;
        for (const z64u j : {i - columns, i, i + columns})
            for (const z64u k : {j - 1, j, j + 1}) sum += sharp[k];
        if (sum > missed) height = sum / 9;
    });
}
inline void spoilPatches(const SimulatedSensor& sensor, Heights& heights) {
    spoilEach(sensor, heights, [&](z32s column, z32s row, z64f& height) {
        const z64f x = column / 7.0, y = row / 7.0, a = x - std::floor(x), b = y - std::floor(y);
        const z64u i = z64u(y) << 20 | z64u(x), below = i + (1 << 20);
        height += 0.05 * sensor.pitch.x *
                  ((1 - b) * ((1 - a) * evenAt(i) + a * evenAt(i + 1)) +
                   b * ((1 - a) * evenAt(below) + a * evenAt(below + 1)));
    });
}
// Shows the left half on the right, too.
inline void spoilTwin(const SimulatedSensor& sensor, Heights& heights) {
    const z32s half = sensor.columns / 2;
    for (auto row = heights.begin(); row != heights.end(); row += sensor.columns)
        std::copy_n(row, half, row + half);
}

// Another part: the mirror image, less high.
inline void showAnother(const SimulatedSensor& sensor, Heights& heights) {
    for (auto row = heights.begin(); row != heights.end(); row += sensor.columns)
        std::reverse(row, row + sensor.columns);
    spoilEach(sensor, heights, [](z32s, z32s, z64f& height) { height *= 0.7; });
}

// ---- the list

struct Hardship {
    const char* name;
    std::function<void(SimulatedScan&)> change = [](SimulatedScan&) {}; // the part, the sensors, the scan
    z64f slack = 1;        // tolerances count as many times: some cost accuracy, whatever the tool
    bool isSame = false;   // the values are those of the part as it is, to a hundredth of the tolerance
    z32s sensor = 0;       // the one that all items belong to
    bool asPoints = false; // a cloud instead of a map
    // What the job goes through.
    bool oneWorker = false, stored = false, withOthers = false, partIsGone = false, hadAnother = false;
};

inline const std::vector<Hardship>& allHardships() {
    using Scan = SimulatedScan;
    using Sensor = SimulatedSensor;
    const auto place = [](const RvoTransform3D& pose) { return [=](Scan& scan) { scan.part = pose; }; };
    const auto turn = [=](auto about, z64f degrees) { return place(about(degrees * radiansPerDegree)); };
    const auto sensors = [](auto change) {
        return [=](Scan& scan) {
            for (Sensor& sensor : scan.sensors) change(sensor);
        };
    };
    const auto rowsApart = [=](z64f times) {
        return sensors(
            [=](Sensor& sensor) { sensor.pitch.y *= times, sensor.rows = z32s(sensor.rows / times); });
    };
    const auto spoil = [](auto change) { return [=](Scan& scan) { scan.spoil = change; }; };
    const auto spoilPixels = [=](auto change) {
        return spoil([=](const Sensor& sensor, Heights& heights) {
            spoilEach(sensor, heights,
                      [&](z32s column, z32s row, z64f& height) { change(sensor, column, row, height); });
        });
    };
    const auto round = [=](z64f pitches) {
        return spoilPixels([=](const Sensor& sensor, z32s, z32s, z64f& height) {
            const z64f step = pitches * sensor.pitch.x;
            height = step * std::round(height / step);
        });
    };
    const auto loseRims = [=](z32s width) {
        return spoil([=](const Sensor& sensor, Heights& heights) { spoilRims(sensor, heights, width); });
    };
    static const std::vector<Hardship> all = {
        {"as it is"},
        // where the part lies
        {"tilted by 1 about x", turn(aboutX, 1)},
        {"tilted by 3 about y", turn(aboutY, 3)},
        {"tilted by 10 about x", turn(aboutX, 10)},
        {"tilted by 25 about y", turn(aboutY, -25)},
        {"turned by 37", turn(aboutZ, 37)},
        {"turned by 90", turn(aboutZ, 90)},
        {"moved by half a field",
         [](Scan& scan) { scan.part.tx = 0.5 * scan.sensors[0].columns * scan.sensors[0].pitch.x; }},
        {"far away from the origin",
         [](Scan& scan) {
             const RvoTransform3D away = {1, 0, 0, 2500, 0, 1, 0, -4000, 0, 0, 1, 0};
             scan.part = away * scan.part;
             for (Sensor& sensor : scan.sensors) {
                 const z64f x = sensor.turn != 0 ? 0 : 3000; // on the map, too
                 const auto moved = [&](const RvoCoordinate& pose, z64f back) {
                     return RvoGeomCommon_CoordinateParams(
                         away * RvoGeomCommon_Transform3d(pose) *
                         RvoTransform3D{1, 0, 0, -back, 0, 1, 0, 0, 0, 0, 1, 0});
                 };
                 sensor.startX = sensor.offset().x + x;
                 sensor.pose = moved(sensor.pose, x);
                 sensor.table = moved(sensor.table, 0);
             }
         }},
        {"an equal part beside it",
         [](Scan& scan) {
             for (Sensor& sensor : scan.sensors) {
                 sensor.startX = sensor.offset().x;
                 sensor.columns *= 2;
             }
             scan.spoil = spoilTwin;
         }},
        // the sensors
        {"rows 1.5 times as far apart", rowsApart(1.5), 1.5},
        {"rows 3 times as far apart", rowsApart(3), 3},
        {"pixels 4 times as large", sensors([](Sensor& sensor) {
             sensor.pitch.x *= 4, sensor.pitch.y *= 4, sensor.columns /= 4, sensor.rows /= 4;
         }),
         4},
        {"heights in steps of a fifth of a pixel", round(0.2), 2},
        {"heights in steps of 2 pixels", round(2), 25},
        {"the second sensor",
         [](Scan& scan) {
             scan.sensors.insert(scan.sensors.begin(), scan.sensors[0]);
             Sensor& other = scan.sensors[0];
             other.pitch.x *= 1.5, other.pitch.y *= 1.2, other.pitch.z *= 2;
         },
         1, false, 1},
        {"a leaning sensor", sensors([](Sensor& sensor) {
             sensor.pose = RvoGeomCommon_CoordinateParams(RvoGeomCommon_Transform3d(sensor.pose) *
                                                          aboutY(25 * radiansPerDegree));
         })},
        {"a cloud of points", [](Scan&) {}, 2, false, 0, true},
        {"x reversed", sensors([](Sensor& sensor) { sensor.isXReversed = true; })},
        {"y reversed", sensors([](Sensor& sensor) { sensor.isYReversed = true; })},
        {"z reversed", sensors([](Sensor& sensor) { sensor.isZReversed = true; })},
        {"another sensor that sees nothing",
         [](Scan& scan) {
             scan.sensors.push_back(scan.sensors[0]);
             scan.sensors.back().isBlind = true;
         }},
        // the scan
        {"strays", [](Scan& scan) { scan.outliers = 0.02, scan.outlierSize = 50 * scan.sensors[0].pitch.x; }},
        {"points between both sides of jumps", spoil(spoilJumps)},
        {"smeared edges", spoil(smearEdges), 5},
        {"a fifth of the pixels missing", [](Scan& scan) { scan.missing = 0.2; }},
        {"clusters missing", spoil(spoilClusters)},
        {"every fifth row missing", spoilPixels([](const Sensor&, z32s, z32s row, z64f& height) {
             if (row % 5 == 0) height = missed;
         })},
        {"a border missing", spoilPixels([](const Sensor& sensor, z32s column, z32s row, z64f& height) {
             if (column < sensor.columns / 12 || row >= sensor.rows * 11 / 12) height = missed;
         })},
        {"shadows", spoil(spoilShadows)},
        {"half of every rim in shadow", spoil(spoilHalfRims)},
        {"a gap of a pixel round every rim", loseRims(1), 6},
        {"a gap of 2 pixels round every rim", loseRims(2), 6},
        {"a gap of 3 pixels round every rim", loseRims(3), 6},
        {"shaking rows", spoilPixels([](const Sensor& sensor, z32s, z32s row, z64f& height) {
             height += 0.17 * sensor.pitch.x * evenAt(z64u(row)); // deviation 0.1 pixels
         })},
        {"noise in patches", spoil(spoilPatches)},
        {"a sensor that bends", spoilPixels([](const Sensor& sensor, z32s column, z32s, z64f& height) {
             const z64f x = 2.0 * column / sensor.columns - 1;
             height += 0.001 * sensor.columns * sensor.pitch.x * x * x;
         })},
        // the job
        {.name = "one worker", .isSame = true, .oneWorker = true},
        {.name = "stored and loaded", .isSame = true, .stored = true},
        {.name = "other items around", .isSame = true, .withOthers = true},
        {.name = "another part in the run before", .isSame = true, .hadAnother = true},
        {.name = "the part is gone", .partIsGone = true},
    };
    return all;
}

// ---- the job

class SweptJob : public Job {
public:
    struct Result {
        std::string name;
        std::optional<z64f> value;
        z64f truth, tolerance;
    };

    SweptJob(const Hardship& hardship, const SimulatedScan& itsScan, const SimulatedScan* without)
        : scan(itsScan), hardship_(hardship), without_(without) {
        hardship.change(scan);
        RvoGlobalParams_SetJobQueueCount(params(), hardship.oneWorker ? 1 : 4, 1);
        if (hardship.withOthers) add(RvoItemType_Sphere, RvoCommand_SphereDetect);
    }

    // The item owns its references, as in jobs that hosts make: they are in use when it is.
    RvoElementItem* add(z32s itemType, z32s command, std::initializer_list<RvoElementItem*> references = {}) {
        RvoElementItem* const item = Job::add(itemType, command);
        for (RvoElementItem* reference : references)
            EXPECT_EQ(RvoElementItem_AddChildItem(item, reference), 1);
        RvoElementItem_SetRefItemCount(item, z32s(references.size()));
        return item;
    }

    // From the part to the map of its sensor, in which items are measured.
    RvoTransform3D place(z32s sensor = 0) const {
        const z64u index = z64u(sensor + hardship_.sensor);
        return rigidInverse(RvoGeomCommon_Transform3d(scan.sensors[index].pose)) * scan.part;
    }
    // A region around a place of the part. It lies and turns with it: its box turns about the origin, not
    // about its own middle.
    RvoElementItem* region(z64f x, z64f y, z64f width, z64f height, z64f z = 0) {
        const RvoTransform3D at = place();
        const z64f turn = std::atan2(axisX(at).y, axisX(at).x);
        const zPoint3d64f middle = vectorToInner(aboutZ(turn), pointToOuter(at, {x, y, z}));
        RvoElementItem* const item = add(RvoItemType_Region, RvoCommand_RegionSingle);
        RvoElementItem_SetCoordinate(item, {.X = middle.x, .Y = middle.y, .C = turn / radiansPerDegree});
        RvoElementItem_SetDimension(item, {width, height, 1000});
        RvoElementItem_SetDecision(item, 1);
        return item;
    }

    // Gives the scan to the job and runs it. What is to happen after a stored job is loaded stands in `feed`,
    // such as settings that aren't stored, or several frames.
    void apply() {
        apply([this] { feed(); });
    }
    void feed() { scan.feed(*this, hardship_.asPoints); }
    template <class Feed> void apply(Feed&& feed) {
        RvoElementItem* behind = nullptr;
        if (hardship_.withOthers) behind = add(RvoItemType_Plane, RvoCommand_PlaneDetect);
        if (hardship_.sensor)
            for (z32s i = 0; i < RvoElement_Count(*this); ++i)
                RvoElementItem_SetSensorIndex(RvoElement_FindElemetItemIndex(*this, i), hardship_.sensor);
        if (hardship_.stored && !RvoElement_Count(first_)) reload();
        if (hardship_.hadAnother) {
            const auto own = std::exchange(scan.spoil, showAnother);
            run(feed);
            scan.spoil = own;
        }
        run(feed);
        if (hardship_.partIsGone) {
            scan = *without_;
            run(feed);
        }
        EXPECT_TRUE(!behind || RvoElementItem_IsProcessed(behind)) << hardship_.name;
    }

    // The value of an item or a feature that was made before apply().
    template <class Value>
    void expect(const char* name, RvoElementItem* item, Value&& value, z64f truth, z64f tolerance) {
        RvoElementItem* const own = ownOf(item);
        expect(name, RvoElementItem_IsMeasured(own) ? std::optional<z64f>(value(own)) : std::nullopt, truth,
               tolerance);
    }
    void expect(const char* name, RvoElemFeature* feature, z64f truth, z64f tolerance) {
        RvoElemFeature* const own = ownOf(feature);
        expect(name,
               RvoElemFeature_IsMeasured(own) ? std::optional<z64f>(RvoElemFeature_Value(own)) : std::nullopt,
               truth, tolerance);
    }
    // Any other value; none for what wasn't measured.
    void expect(const char* name, std::optional<z64f> value, z64f truth, z64f tolerance) {
        results.push_back({name, value, truth, tolerance * hardship_.slack});
    }
    // Where an item lies on the part: how far off it is.
    void expectAt(const char* name, RvoElementItem* item, zPoint3d64f truth, z64f tolerance) {
        const zPoint3d64f at = pointToOuter(place(), truth);
        const auto miss = [&](RvoElementItem* own) {
            return lengthOf(positionOf(RvoElementItem_Coordinate(own)) - at);
        };
        expect(name, item, miss, 0, tolerance);
    }
    // The angle between the item's z axis, or its opposite, and a direction on the part, in degrees.
    void expectAxis(const char* name, RvoElementItem* item, zPoint3d64f truth, z64f tolerance) {
        const zPoint3d64f axis = normalized(vectorToOuter(place(), truth));
        const auto miss = [&](RvoElementItem* own) {
            const zPoint3d64f found = axisZ(RvoGeomCommon_Transform3d(RvoElementItem_Coordinate(own)));
            return std::asin(std::min(1.0, lengthOf(cross(found, axis)))) / radiansPerDegree;
        };
        expect(name, item, miss, 0, tolerance);
    }

    SimulatedScan scan;
    std::vector<Result> results;
    std::string message; // the last one of the run

private:
    template <class Feed> void run(Feed& feed) {
        feed();
        RvoGlobalParams_ResetErrorMessage(params());
        EXPECT_EQ(RvoElement_Apply(*this), 1) << hardship_.name;
        if (RvoGlobalParams_HasErrorMessage(params())) message = RvoGlobalParams_ErrorMessage(params());
    }
    // This job is the loaded one from now on. The other keeps the items that the test knows.
    void reload() {
        const Scratch scratch;
        const std::string path = scratch.path("job.bcd");
        for (z32s i = 0; i < 2; ++i) EXPECT_EQ(RvoElement_UpdateInputs(*this), 1);
        EXPECT_EQ(RvoElementMapIO_Store(RvoElement_ElementMapIO(*this), path.c_str()), 1);
        std::swap<Owned<RvoElement>>(*this, first_);
        EXPECT_EQ(RvoElement_LoadConfigration(*this, path.c_str()), 1);
        for (z32s i = 0; i < 2; ++i) EXPECT_EQ(RvoElement_UpdateInputs(*this), 1);
    }
    // The object of this job that stands where `known` does in the first one.
    template <class T> T* ownOf(T* known) {
        if (!hardship_.stored) return known;
        const auto list = [](RvoElement* job) {
            if constexpr (std::is_same_v<T, RvoElemFeature>)
                return itemsOf<T*>(RvoElement_FeatureMap(job));
            else
                return itemsOf<T*>(RvoElement_ElementMap(job));
        };
        const auto knowns = list(first_), own = list(*this);
        const z64s index = std::find(knowns.begin(), knowns.end(), known) - knowns.begin();
        EXPECT_LT(index, std::min(knowns.count, own.count));
        return index < std::min(knowns.count, own.count) ? own[index] : known;
    }

    const Hardship& hardship_;
    const SimulatedScan* without_;
    Job first_;
};

// ---- the sweep

class Sweep {
public:
    // `withoutPart` is the scene when the part is missing, or another shape in its place: nothing that the
    // job expects may be measured there.
    explicit Sweep(const SimulatedScan& scan, std::optional<SimulatedScan> withoutPart = {})
        : scan_(scan), without_(std::move(withoutPart)) {}

    // What the tool can't bear, by a name of the list, and why.
    void excuse(const std::string& hardship, const std::string& reason) {
        EXPECT_FALSE(reason.empty());
        for (const Hardship& known : allHardships())
            if (hardship == known.name) return excused_.push_back(hardship);
        ADD_FAILURE() << "no hardship is called " << hardship;
    }

    template <class Measure> void run(Measure&& measure) {
        const char* const asked = std::getenv("SWEEP");
        std::vector<SweptJob::Result> first;
        for (const Hardship& hardship : allHardships()) {
            const bool isPrinted =
                asked && (std::string(asked) == "1" || hardship.name == std::string(asked));
            const bool isExcused = std::ranges::find(excused_, hardship.name) != excused_.end();
            if ((isExcused && !isPrinted) || (hardship.partIsGone && !without_)) continue;
            SweptJob job(hardship, scan_, without_ ? &*without_ : nullptr);
            measure(job);
            if (first.empty()) first = job.results;
            ASSERT_EQ(first.size(), job.results.size()) << hardship.name;
            for (z64u i = 0; i < first.size(); ++i) {
                const SweptJob::Result& result = job.results[i];
                const bool isFirst = &hardship == &allHardships()[0];
                const bool isRight = hardship.partIsGone ? !result.value
                                     : !result.value     ? !isFirst && !hardship.isSame
                                     : hardship.isSame
                                         ? first[i].value && std::abs(*result.value - *first[i].value) <=
                                                                 0.01 * result.tolerance
                                         : std::abs(*result.value - result.truth) <= result.tolerance;
                const std::string line = lineOf(hardship, result, job.message);
                if (isPrinted) std::printf("%s%s\n", isRight ? "  " : isExcused ? "- " : "! ", line.c_str());
                EXPECT_TRUE(isRight || isExcused) << line;
            }
        }
    }

private:
    static std::string lineOf(const Hardship& hardship, const SweptJob::Result& result,
                              const std::string& message) {
        char text[200];
        if (result.value)
            std::snprintf(text, sizeof text, "%-40s %-12s %10.5g  off by %10.3g, allowed %.3g", hardship.name,
                          result.name.c_str(), *result.value, *result.value - result.truth, result.tolerance);
        else
            std::snprintf(text, sizeof text, "%-40s %-12s     absent", hardship.name, result.name.c_str());
        return message.empty() ? text : text + ("  \"" + message + '"');
    }

    SimulatedScan scan_;
    std::optional<SimulatedScan> without_;
    std::vector<std::string> excused_;
};
