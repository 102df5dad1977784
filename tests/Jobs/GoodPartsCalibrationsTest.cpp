// Rigs of sensors and the bodies that they are aligned with, as people build them: the sensors stand right
// afterwards, and nobody is told to check anything.
#include "GoodParts.h"
#include "Jobs/CylinderScene.h"
#include "Jobs/GridScene.h"
#include "Jobs/RadialScene.h"
#include "Jobs/RingScene.h"

namespace {

// ---- sensors around a gauge plate that moves along them

void alignAround(GoodPart& part, z32s command) {
    const zPoint3d64f size = {part.between(80, 115), part.between(80, 100), part.between(8, 16)};
    const Frustums plate = {size, part.between(0.5, 0.7) * size.x, part.between(0.5, 0.7) * size.y,
                            part.between(14, 20)};
    RingAround ring(command, plate);
    static const std::vector<z64f> rings[] = {
        {45, -45, 135, -135}, {45, -45, 135}, {0, 120, -120}, {60, -60, 180}};
    const std::vector<z64f>& angles = rings[part.oneOf(4)];
    // The count follows the ring that was drawn, three or four sensors, and is set before the run.
    RvoGlobalParams_SetSensorCount(ring.job.params(), z32s(angles.size()));
    const auto about = [&](z64f most) { return part.between(-most, most); };
    // The sensors that the ring came with give way to those of the chosen angles, each a little
    // off its nominal place.
    ring.scan.sensors.clear();
    for (const z64f angle : angles)
        ring.scan.sensors.push_back(
            sensorAt(angle + about(4), {.Y = about(4), .A = about(1.5), .B = about(2), .C = about(1.5)}));
    ring.scan.part = aboutX(about(1) * radiansPerDegree) * aboutZ(about(1) * radiansPerDegree);
    ring.scan.noise = part.between(0.003, 0.013);
    ring.scan.missing = part.between(0, 0.03);
    // The noise follows the part's own seed, so a part can be repeated by itself.
    ring.scan.seed = part.scan.seed;
    const bool isAccepted = ring.run();
    // The cube is judged by how far the sensors disagree, the other two commands by their error. A
    // refused alignment reports notMeasured instead of either.
    const z64f error = command == RvoCommand_AlignRingCube ? ring.disagreement() : ring.error();
    part.expect("corners", isAccepted ? error : notMeasured, 0, 0.03);
    part.expectNoDoubt(ring.job.message());
}
void alignRing(GoodPart& part) { alignAround(part, RvoCommand_AlignRing); }
void alignDoublePyramid(GoodPart& part) { alignAround(part, RvoCommand_DoublePyramidAlign); }
void alignCube(GoodPart& part) { alignAround(part, RvoCommand_AlignRingCube); }

// ---- sensors side by side

// They are set as far apart as they are, from wherever their user counts. The plate lies below them by hand.
void alignSideBySide(GoodPart& part) {
    MadeJob job;
    SimulatedScan& scan = part.scan;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_AlignWide), 1);
    const auto about = [&](z64f most) { return part.between(-most, most); };
    constexpr z64f field = 34, way = 113;
    // Neighbouring bodies leave a gap of at least 0.7 feet. A step of 0.6 to 0.9 fields makes
    // neighbouring sensors overlap by 3.4 to 13.6 mm.
    const z64f foot = part.between(10, 14), apart = foot * part.between(1.7, 2.1),
               step = field * part.between(0.6, 0.9), pitch = part.between(0.1, 0.15);
    // There are enough columns to span all fields together: three sensors with a step of 25 see 84
    // mm, which at 24 mm apart takes 4 columns, and up to two more are added.
    const z32s sensors = 2 + part.oneOf(5), rows = 3 + part.oneOf(2),
               columns = z32s(((sensors - 1) * step + field) / apart) + 1 + part.oneOf(3);
    usePlate(job, scan, (rows - 1) * apart + foot + 2 * part.between(4, 10), rows, apart,
             {foot, foot * part.between(0.35, 0.45), foot * part.between(0.32, 0.45)}, columns);
    scan.part = aboutX(about(1) * radiansPerDegree) * aboutZ(about(1.5) * radiansPerDegree);
    scan.part.tx = about(5), scan.part.ty = about(4);
    scan.noise = 0.002, scan.missing = part.between(0, 0.03);
    scan.sensors.clear();
    RvoGlobalParams_SetSensorCount(job.params(), sensors);
    // The sensor from which the user counts, or the middle of the row. For four sensors the middle
    // is 1.5, between two of them.
    const z64f middle = (sensors - 1) / 2., from = part.happens(0.3) ? middle : part.oneOf(sensors);
    for (z32s s = 0; s < sensors; ++s) {
        // Where the sensor really is: centred on the row, with up to 2 mm of play along it and
        // small turns.
        const RvoCoordinate main = {
            (s - middle) * step + about(2), about(3), 30 + about(5), about(1), about(1.5), about(1)};
        scan.sensors.push_back({.columns = z32s(field / pitch),
                                .rows = z32s(way / pitch),
                                .pitch = {pitch, pitch, 0.002},
                                .main = main});
        // What the job is told: the plain step without the play. It may differ from the real place
        // by a shift common to all sensors, as from needn't be the middle.
        RvoSensorConfig_SetSensorCoordX(RvoElement_SensorConfig(job), (s - from) * step, s);
    }
    align(job, scan);
    // A missing standard deviation means that the alignment was refused, and then errorOf isn't
    // asked.
    const bool isAccepted = job.value("Standard Deviation") != notMeasured;
    part.expect("corners", isAccepted ? errorOf(job) : notMeasured, 0, 0.01);
    part.expectNoDoubt(job.message());
}
TEST(GoodParts, SensorsSideBySide) { measureGoodParts(alignSideBySide); }

// ---- sensors beside a turning table

// The table shows, too, up to that height. The body lies on it as `part` says.
void addTable(SimulatedScan& scan, const RvoTransform3D& part, z64f radius, z64f top) {
    RvoTransform3D table = unitTransform;
    // The cylinder is 10 high about its middle, so this puts its upper face at top.
    table.tz = top - 5;
    // The scan moves all its bodies by the part's pose. The inverse cancels that, and the table
    // stays level and centred while the body on it is shifted or tilted.
    scan.add(Cylinder{radius, 10}, RvoGeomCommon_CoordinateParams(rigidInverse(part) * table));
}

void alignBesideTable(GoodPart& part) {
    // Only the first five bodies are drawn, so their order in the list matters.
    const Body& body = bodies[part.oneOf(5)]; // boards need finer scans
    MadeJob job = makeJob(body);
    Rig rig(part.number);
    rig.place(body, 1);
    // It stands 6 to 8 mm from the table's axis in a random direction. This has to come before
    // addTable, which works with the final pose.
    if (body.type == RvoCalibrationBodyType_Cylinder) { // stands as the job asks for it
        const z64f around = part.between(0, 2 * std::numbers::pi), beside = part.between(6, 8);
        rig.scan.part.tx = beside * std::cos(around), rig.scan.part.ty = beside * std::sin(around);
    }
    rig.scan.spoil = wobbling(0.002, part.number); // as good tables do
    body.add(rig.scan);
    // The body on balls is recognized by its 300 columns, and its table lies lower, at -11.
    // Whoever changes that number in the list must change it here.
    const bool liesOnBalls = body.columns == 300;
    if (part.happens(0.5))
        addTable(rig.scan, rig.scan.part, part.between(32, 38), liesOnBalls ? -11 : -part.between(6, 9));
    rig.scan.missing = part.between(0, 0.03);
    feed(job, rig.scan);
    RvoElement_Apply(job);
    part.expect(body.name, isMeasured(job) ? rig.errorOf(job) : notMeasured, 0, body.precision);
    part.expectNoDoubt(job.message());
}

void alignBesideAxes(GoodPart& part) {
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_RadialAlignment), 1);
    const z64f radius = part.between(20, 35);
    const zPoint3d64f size = {2 * radius, 2 * radius, 80};
    RvoGlobalParams_SetCalibrationBody(job.params(), &size, RvoCalibrationBodyType_Cylinder);
    RvoGlobalParams_SetStoreConfigFile(job.params(), 0, 1);
    part.scan.noise = 0.002, part.scan.missing = part.between(0, 0.03);
    part.scan.add(Cylinder{radius, 80});
    const auto about = [&](z64f most) { return part.between(-most, most); };
    CylinderRig rig;
    // The offset from the axis has a random direction and a length of 2 to 4 mm.
    const z64f around = part.between(0, 2 * std::numbers::pi),
               beside = part.between(2, 4); // as it is to stand
    rig.body = {beside * std::cos(around), beside * std::sin(around), 0, part.between(0, 1.5), about(180)};
    rig.main = {about(10), about(2), 0, about(3), 90 + about(5), about(4)};
    rig.play = 0.003;
    // The table juts out 6 to 15 mm around the cylinder. That one reaches 40 below its middle, so
    // its lowest 15 to 25 mm are hidden in the table.
    if (part.happens(0.5))
        addTable(part.scan, RvoGeomCommon_Transform3d(rig.body), radius + part.between(6, 15),
                 -part.between(15, 25));
    part.scan.spoil = wobbling(0.002, part.number);
    job.start();
    feed(job, part.scan, rig);
    RvoElement_Apply(job);
    // Without an uncertainty the result doesn't count, and the sensor's place isn't compared.
    const bool isAccepted = job.value("Uncertainty") != notMeasured;
    part.expect("sensor", isAccepted ? distanceOf(mainOf(job), rig.main) : notMeasured, 0, 0.03);
    part.expectNoDoubt(job.message());
}

TEST(GoodParts, Calibrations) {
    constexpr void (*kinds[])(GoodPart&) = {alignRing, alignDoublePyramid, alignCube, alignBesideTable,
                                            alignBesideAxes};
    // The kinds take turns by the part's number: part 7 gets 7 % 5 = 2, alignCube. Adding a kind
    // changes what most numbers stand for.
    measureGoodParts([&](GoodPart& part) { kinds[z64u(part.number) % std::size(kinds)](part); });
}

}
