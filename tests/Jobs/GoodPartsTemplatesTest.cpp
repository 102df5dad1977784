// Parts laid on their CAD model, or on the scan of another one, and compared with it.
#include "GoodParts.h"
#include "Jobs/JobTruth.h"
#include "Jobs/PartModels.h"

namespace {

constexpr z64f pitch = 0.4;

struct Part {
    PartModel model;
    Ring outline;
    zPoint3d64f free = {}; // a place on a face with 4 mm around it
    z64f height = 0;
};

// Two bosses of several heights, joined by an arm.
Part lever(GoodPart& part) {
    Part made;
    const z64f length = part.between(26, 34), chamfer = 0.4;
    const z64f large = part.between(9, 12), small = part.between(6, 8);
    const zPoint3d64f a = {0, 0, part.between(10, 14)}, b = {length, 0, part.between(8, 12)};
    const Ring ofA = made.model.addBoss(a, large, 0.5 * large, chamfer),
               ofB = made.model.addBoss(b, small, 0.5 * small, chamfer);
    const z64f thickness = part.between(5, 7);
    const auto onA = [&](z32s i, z64f z) {
        return zPoint3d64f{ofA[z64u(i + 48) % 48].x, ofA[z64u(i + 48) % 48].y, z};
    };
    const auto onB = [&](z32s i, z64f z) { return zPoint3d64f{ofB[z64u(24 + i)].x, ofB[z64u(24 + i)].y, z}; };
    constexpr z32s half = 5; // of 48 steps around a boss
    Ring face;
    for (z32s i = half; i >= -half; --i) face.push_back(onA(i, thickness));
    for (z32s i = half; i >= -half; --i) face.push_back(onB(i, thickness));
    made.model.addFace(face);
    const z64f low = thickness - chamfer;
    made.model.addFace(
        {onA(-half - 1, low), onB(half + 1, low), onB(half, thickness), onA(-half, thickness)});
    made.model.addFace(
        {onA(half, thickness), onB(-half, thickness), onB(-half - 1, low), onA(half + 1, low)});
    made.outline = ofA;
    made.outline.insert(made.outline.end(), ofB.begin(), ofB.end());
    made.free = {0.5 * (large + length - small), 0, thickness};
    made.height = thickness;
    return made;
}

// A plate with two holes and a leg.
Part bracket(GoodPart& part) {
    Part made;
    const z64f length = part.between(36, 46), width = part.between(22, 30), leg = part.between(4, 6);
    const z64f thickness = part.between(5, 8), height = thickness + part.between(8, 18);
    const Ring whole = roundedBox({0, 0, 0}, {length, width, thickness}, 3);
    Ring plate = {{leg, width, thickness}, {leg, 0, thickness}};
    for (z64u i = 18; i < 24; ++i) plate.push_back(whole[i]);
    for (z64u i = 0; i <= 6; ++i) plate.push_back(whole[i]);
    std::vector<Ring> holes;
    holes.push_back(made.model.addBore({length - 8, width - 8, thickness}, part.between(2, 3), 0.5));
    holes.push_back(made.model.addBore({leg + 7, 7, thickness}, part.between(3, 4), 0.5));
    made.model.addFace(plate, holes);
    const z64f chamfer = 0.6;
    made.model.addFace({{0, 0, height - chamfer},
                        {chamfer, 0, height},
                        {chamfer, width, height},
                        {0, width, height - chamfer}});
    made.model.addFace(
        {{chamfer, 0, height}, {leg, 0, height}, {leg, width, height}, {chamfer, width, height}});
    made.outline = whole;
    made.outline.push_back({}), made.outline.push_back({0, width, 0});
    made.free = {0.5 * (length + leg), 0.5 * width, thickness};
    made.height = thickness;
    return made;
}

// A tray with a rim and two bosses.
Part housing(GoodPart& part) {
    Part made;
    const z64f length = part.between(38, 46), width = part.between(28, 34), rim = part.between(2.5, 4);
    const z64f height = part.between(10, 16), ground = part.between(3, 5), chamfer = 0.4;
    const Ring outer = roundedBox({}, {length, width, height}, 5),
               top = roundedBox({chamfer, chamfer, 0}, {length - chamfer, width - chamfer, height},
                                5 - chamfer);
    const Ring inner = roundedBox({rim, rim, 0}, {length - rim, width - rim, height}, 2);
    made.model.addStrip(lifted(outer, -chamfer), top);
    made.model.addFace(top, {inner});
    std::vector<Ring> bosses;
    for (const zPoint3d64f at :
         {zPoint3d64f{rim + 6, rim + 6, ground}, {length - rim - 7, width - rim - 6, ground}}) {
        const z64f radius = part.between(3, 4.5);
        made.model.addBoss({at.x, at.y, ground + part.between(2, 5)}, radius, 0.4 * radius, chamfer);
        bosses.push_back(circle(at, radius));
    }
    made.model.addFace(lifted(inner, ground - height), bosses);
    made.outline = outer;
    made.free = {0.5 * length, 0.5 * width, ground};
    made.height = height;
    return made;
}

// Round, with a hub and one hole that tells how it is turned.
Part flange(GoodPart& part) {
    Part made;
    const z64f radius = part.between(17, 23), hub = part.between(7, 9), thickness = part.between(5, 8);
    const Ring rim = circle({0, 0, thickness}, radius - 0.5, 72);
    made.model.addStrip(lifted(circle({0, 0, thickness}, radius, 72), -0.5), rim);
    made.model.addBoss({0, 0, thickness + part.between(2, 8)}, hub, 0.6 * hub, 0.5);
    const z64f middle = 0.5 * (hub + radius);
    made.model.addFace(rim, {circle({0, 0, thickness}, hub),
                             made.model.addBore({middle, 0, thickness}, part.between(1.5, 2.5), 0.3)});
    made.outline = circle({}, radius, 72);
    made.free = {-middle, 0, thickness};
    made.height = thickness;
    return made;
}

enum Scene { alone, onTable, besideClamp, inNest, sceneCount };
constexpr const char* sceneNames[] = {"alone", "on a table", "beside a clamp", "in a nest"};
constexpr struct {
    const char* name;
    Part (*make)(GoodPart& part);
} kinds[] = {{"lever", lever}, {"bracket", bracket}, {"housing", housing}, {"flange", flange}};

// A part in its scene. The scan borrows the meshes.
struct Scanned {
    Part made;
    Owned<RvoGeomBcd> model, nest;
    zPoint3d64f middle = {};
    std::string name;

    explicit Scanned(GoodPart& part) {
        const auto& kind = kinds[part.oneOf(std::size(kinds))];
        made = kind.make(part);
        model = made.model.mesh();
        for (const zPoint3d64f p : made.outline)
            middle += 1 / z64f(made.outline.size()) * zPoint3d64f{p.x, p.y, 0};
        part.scan.sensors[0].columns = 180, part.scan.sensors[0].rows = 165;
        part.scan.sensors[0].pitch = {pitch, pitch, 0.001};
        part.scan.add(model.get());
        const Scene scene = Scene(part.oneOf(sceneCount));
        name = std::string(kind.name) + ' ' + sceneNames[scene] + ": ";
        if (scene != alone) part.scan.add(Plane{});
        z64f reach = 0;
        for (const zPoint3d64f p : made.outline) reach = std::max(reach, middle.y - p.y);
        if (scene == besideClamp)
            part.scan.add(
                Box{12, 16, 2 * part.between(10, 20)},
                {.X = middle.x + part.between(-8, 8), .Y = middle.y - reach - part.between(1, 3) - 8});
        if (scene == inNest) {
            Ring pocket;
            const z64f gap = part.between(0.7, 1.5), height = part.between(0.3, 0.6) * made.height;
            for (const zPoint3d64f p : made.outline)
                for (const zPoint3d64f q : circle({p.x, p.y, height}, gap, 12)) pocket.push_back(q);
            PartModel around;
            around.addFace(
                roundedBox({middle.x - 60, middle.y - 60, 0}, {middle.x + 60, middle.y + 60, height}, 1),
                {hullOf(pocket)});
            nest = around.mesh();
            part.scan.add(nest.get());
        }
    }
    // Lies about where its model does, or anywhere.
    RvoTransform3D lay(GoodPart& part, bool isNear) const {
        part.scanAsUsual();
        if (isNear)
            part.scan.part = RvoGeomCommon_Transform3d({.X = part.between(-5, 5) * pitch - middle.x,
                                                        .Y = part.between(-5, 5) * pitch - middle.y,
                                                        .A = part.between(-2, 2),
                                                        .B = part.between(-2, 2),
                                                        .C = part.between(-3, 3)});
        else {
            const zPoint3d64f at = vectorToOuter(part.scan.part, middle);
            part.scan.part.tx -= at.x, part.scan.part.ty -= at.y;
        }
        return part.scan.part;
    }
};

void scanInto(MadeJob& job, SimulatedScan& scan, bool asTemplate) {
    scan.feed(job);
    ASSERT_EQ(RvoElement_CreateBcdFromHeightMap(job, 0, 0, asTemplate), 1);
}

void compareGoodPart(GoodPart& part, bool searches, bool onScan) {
    Scanned scanned(part);
    MadeJob job;
    ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_MeshTemplateMatching), 1);
    RvoElementItem* const matching = job.item(RvoItemType_Transform);
    RvoElementItem_SetDecision(matching, searches);
    job.start();
    RvoTransform3D model = unitTransform; // where the template lies
    if (onScan) {
        model = scanned.lay(part, true);
        scanInto(job, part.scan, true);
        part.scan.seed += 1000;
    } else {
        model.tx = -scanned.middle.x, model.ty = -scanned.middle.y;
        Owned<RvoGeomBcd> placed = scanned.made.model.mesh();
        for (zPoint3d32f& p : items<zPoint3d32f>(RvoGeomBcd_Vertex(placed)))
            p = toFloat(pointToOuter(model, toDouble(p)));
        RvoElement_SetTemplateBcdFile(job, placed.release(), 1);
    }
    const bool isDefective = part.happens(0.3);
    const z64f bump = part.between(0.5, 1.2);
    if (isDefective) {
        const zPoint3d64f at = scanned.made.free;
        part.scan.add(Cylinder{part.between(2, 3.5), 2}, {.X = at.x, .Y = at.y, .Z = at.z + bump - 1});
    }
    const RvoTransform3D pose = scanned.lay(part, !searches);
    scanInto(job, part.scan, false);
    ASSERT_EQ(RvoElement_Apply(job), 1);

    const RvoTransform3D moved = RvoGeomCommon_GetZYX_Trans(RvoElementItem_Coordinate(matching)) * pose;
    z64f error = 0;
    for (const zPoint3d64f p : scanned.made.outline)
        error = std::max(error, lengthOf(pointToOuter(moved, p) - pointToOuter(model, p)));
    const z64f noise = part.scan.noise * (onScan ? std::sqrt(2) : 1);
    const std::string name = scanned.name + (onScan ? "on a scan: " : searches ? "anywhere: " : "");
    part.expect(name + "place", RvoElementItem_IsMeasured(matching) ? error : notMeasured, 0, 0.5 * pitch);
    part.expect(name + "10 %", job.value("Deviation (10 %)"), -1.28 * noise, 0.02 + noise);
    part.expect(name + "50 %", job.value("Deviation (50 %)"), 0, 0.01 + noise);
    part.expect(name + "least", job.value("Minimum"), -3 * noise, 0.15);
    part.expect(name + "most", job.value("Maximum"), isDefective ? bump : 3 * noise, 0.15);
    if (!isDefective) part.expectNoMessage(job.message());
}

}

TEST(GoodParts, NearTheirModels) {
    measureGoodParts([](GoodPart& part) { compareGoodPart(part, false, false); });
}

// In nests, the small hole of two flanges tells too little of how they are turned.
TEST(GoodParts, NearScansOfOthers) {
    measureGoodParts([](GoodPart& part) { compareGoodPart(part, false, true); }, 2);
}

// A search takes a second: too long for each run of the tests.
TEST(GoodParts, AnywhereOnTheirTemplates) {
    if (!std::getenv("SWEEP")) GTEST_SKIP() << "SWEEP=1 runs it.";
    measureGoodParts([](GoodPart& part) { compareGoodPart(part, true, part.number % 2 != 0); });
}
