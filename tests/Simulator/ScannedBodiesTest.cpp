// Bodies as sensors see them, against the shapes that they stand for.
#include "SimulatedScan.h"

#include "Simulator/Scenes.h"

namespace {

class ScannedBodiesTest : public SceneTest {
protected:
    struct Errors {
        z64f mean = 0, largest = 0; // mm
        z64s seen = 0, strays = 0;  // pixels; those that only one of both shows
    };
    // Away from edges, where the height doesn't jump within a pixel.
    Errors compare(const SimulatedScan& truth) {
        SimulatedScan scan = truth;
        scan.clear();
        scan.add(scene());
        Errors errors;
        for (z32s s = 0; s < z32s(truth.sensors.size()); ++s) {
            const SimulatedSensor& sensor = truth.sensors[size_t(s)];
            const std::vector<z16s> heights = scan.heightsOf(s);
            for (z32s row = 1; row + 1 < sensor.rows; ++row)
                for (z32s column = 1; column + 1 < sensor.columns; ++column) {
                    const z64f exact = truth.heightAt(sensor, column, row);
                    z64f steepest = 0;
                    for (const auto& [x, y] :
                         {std::pair(-1, 0), {1, 0}, {0, -1}, {0, 1}, {1, 1}, {-1, -1}, {1, -1}, {-1, 1}})
                        steepest = std::max(
                            steepest,
                            std::abs(truth.heightAt(sensor, column + x * 0.8, row + y * 0.8) - exact));
                    if (steepest > 4 * sensor.pitch.x) continue;
                    const z16s height = heights[size_t(row * sensor.columns + column)];
                    const bool isThere = exact > missed / 2;
                    if (isThere != (height != SimulatedScan::noHeight)) ++errors.strays;
                    if (!isThere || height == SimulatedScan::noHeight) continue;
                    const z64f error = height * sensor.pitch.z - exact;
                    errors.mean += error;
                    errors.largest = std::max(errors.largest, std::abs(error));
                    ++errors.seen;
                }
        }
        errors.mean /= z64f(std::max<z64s>(errors.seen, 1));
        return errors;
    }
};

TEST_F(ScannedBodiesTest, LieWhereTheirElementsSay) {
    settings().InputSizeX = settings().InputSizeY = 1600;
    const struct {
        const char* name;
        zPoint3d64f size;
        zResult (*build)(RvoSimulator*, RvoElementItem*);
        void (*add)(SimulatedScan&, RvoCoordinate);
        z64f tolerance; // mm, beyond half a step
    } cases[] = {
        {"plane",
         {30, 20, 0},
         RvoSimulator_AddPlane,
         [](SimulatedScan& s, RvoCoordinate at) {
             s.add(Plane{30, 20}, at);
         },
         1e-5},
        {"box",
         {20, 12, 6},
         RvoSimulator_AddCube,
         [](SimulatedScan& s, RvoCoordinate at) {
             s.add(Box{20, 12, 6}, at);
         },
         1e-5},
        {"cylinder",
         {16, 0, 20},
         [](RvoSimulator* s, RvoElementItem* i) { return RvoSimulator_AddCylinder(s, i, 1); },
         [](SimulatedScan& s, RvoCoordinate at) {
             s.add(Cylinder{8, 20}, at);
         },
         0.001},
        {"cone",
         {20, 8, 14},
         RvoSimulator_AddCone,
         [](SimulatedScan& s, RvoCoordinate at) {
             s.add(Cone{10, 4, 14}, at);
         },
         0.002},
        {"sphere",
         {18, 0, 0},
         [](RvoSimulator* s, RvoElementItem* i) { return RvoSimulator_AddSphere(s, i, 0); },
         [](SimulatedScan& s, RvoCoordinate at) { s.add(Sphere{9}, at); },
         0.004},
    };
    SimulatedScan truth;
    truth.sensors = {
        {.columns = 300, .rows = 150},
        {.pose = {.X = 3, .Y = -2, .Z = 4, .A = 25, .B = 70, .C = 25}, .columns = 250, .rows = 120}};
    for (const auto& [name, size, build, add, tolerance] : cases)
        for (const RvoCoordinate& pose : {RvoCoordinate{}, RvoCoordinate{1.23, -2.1, 3.3, 35, 70, 15}}) {
            RvoSimulator_Clear(simulator);
            RvoElementItem_SetDimension(item, size);
            RvoElementItem_SetCoordinate(item, pose);
            ASSERT_EQ(build(simulator, item), 1) << name;
            truth.clear();
            add(truth, pose);
            const Errors errors = compare(truth);
            EXPECT_GT(errors.seen, 8000) << name;
            EXPECT_LT(errors.largest, 0.0005 + tolerance) << name;
            EXPECT_LT(std::abs(errors.mean), 1e-4 + tolerance / 4) << name;
            EXPECT_LE(errors.strays, 3) << name;
        }
}

}
