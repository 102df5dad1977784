// Parts laid on their CAD model, or on the scan of another one, and compared with it.
#include "GoodParts.h"
#include "Jobs/JobTruth.h"
#include "Jobs/PartModels.h"
#include "MeshData/Files/RvOGeomBcdIO.h"
#include "Scratch.h"

namespace {

constexpr z64f pitch = 0.4;

// What each maker below hands to Scanned. The outline gives the part's middle, the shape of a nest
// or pocket, and the points whose place is checked in the end. The height limits how high a pocket
// stands and how deep a dent gets.
struct Part {
    PartModel model;
    Ring outline;
    zPoint3d64f free = {}; // a place on a face with 4 mm around it
    z64f height = 0;
    // Factors on the 180 by 165 pixels that Scanned::lay gives the sensor. 0.55 leaves 99 by 90
    // pixels, or 39.6 by 36 mm at a pitch of 0.4.
    z64f field = 1, fieldOnScans = 1; // of the usual one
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
    // Point 0 of the ring around a faces b, and point 24 of the ring around b faces a. Adding 48
    // keeps the index from turning negative: -5 becomes 43.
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
    // Chamfers along both long edges of the arm: each falls from the face at step 5 to low at step
    // 6 of both bosses.
    made.model.addFace(
        {onA(-half - 1, low), onB(half + 1, low), onB(half, thickness), onA(-half, thickness)});
    made.model.addFace(
        {onA(half, thickness), onB(-half, thickness), onB(-half - 1, low), onA(half + 1, low)});
    made.outline = ofA;
    made.outline.insert(made.outline.end(), ofB.begin(), ofB.end());
    // Halfway between the edges of the two bosses: with large 10, small 7 and length 30 these are
    // at 10 and 23, and the place is at 16.5.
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
    // The plate begins at the leg with a straight edge. Only its other end takes rounded corners
    // from the ring, whose points 19 to 23 and 0 to 6 follow each other across the ring's start.
    Ring plate = {{leg, width, thickness}, {leg, 0, thickness}};
    for (z64u i = 19; i < 24; ++i) plate.push_back(whole[i]);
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
    // The leg has square corners, which the rounded ring cuts off. Without these two points, a
    // pocket around the outline would cover them.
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
    const Ring inner = roundedBox({rim, rim, 0}, {length - rim, width - rim, height}, 2);
    made.outline = made.model.addRim({}, {length, width, height}, 5, chamfer, inner);
    std::vector<Ring> bosses;
    for (const zPoint3d64f at :
         {zPoint3d64f{rim + 6, rim + 6, ground}, {length - rim - 7, width - rim - 6, ground}}) {
        const z64f radius = part.between(3, 4.5);
        made.model.addBoss({at.x, at.y, ground + part.between(2, 5)}, radius, 0.4 * radius, chamfer);
        bosses.push_back(circle(at, radius));
    }
    // The inner ring was made at the height of the rim and is lowered to the ground here. The
    // circles of the bosses are cut out of the floor, because the bosses bring faces of their own.
    made.model.addFace(lifted(inner, ground - height), bosses);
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

// Cast, with a low rim and two pads. Its floor shows more of itself than the table around it.
Part cover(GoodPart& part) {
    Part made;
    const z64f length = part.between(45, 49), width = part.between(39, 43), rim = part.between(1.5, 3);
    const z64f ground = part.between(3, 6), height = ground + part.between(1, 4);
    const Ring inner = roundedBox({rim, rim, 0}, {length - rim, width - rim, ground}, 3);
    made.outline = made.model.addRim({}, {length, width, height}, 5, 0.5, lifted(inner, height - ground));
    std::vector<Ring> pads;
    for (const zPoint3d64f at :
         {zPoint3d64f{rim + 7, rim + 8, ground}, {length - rim - 8, rim + 6, ground}}) {
        const z64f radius = part.between(2.5, 4);
        made.model.addBoss({at.x, at.y, ground + part.between(0.6, 2)}, radius, 0, 0.3);
        pads.push_back(circle(at, radius));
    }
    made.model.addFace(inner, pads);
    made.free = {0.5 * length, 0.7 * width, ground};
    made.height = height;
    // This leaves 147 by 135 pixels, or 58.8 by 54 mm, around a part of at most 49 by 43.
    made.field = made.fieldOnScans = 0.82;
    return made;
}

// Only its keyway tells how it is turned.
Part gear(GoodPart& part) {
    Part made;
    const z32s teeth = 16 + part.oneOf(13);
    const z64f radius = part.between(17, 23), depth = part.between(1.6, 2.6), bore = part.between(4, 6),
               thickness = part.between(5, 10), key = part.between(0.25, 0.4) * bore;
    // Four points to a tooth, two at its tip and two at its root. The shift by 0.2 puts them at
    // -0.2, 1.2, 1.8 and 3.2 quarters of a tooth, so tips and roots are 1.4 quarters wide and the
    // flanks between them 0.6.
    for (z32s i = 0; i < 4 * teeth; ++i) {
        const z64f turn = 2 * std::numbers::pi * (i + (i % 2 ? 0.2 : -0.2)) / (4 * teeth),
                   at = i % 4 < 2 ? radius : radius - depth;
        made.outline.push_back({at * std::cos(turn), at * std::sin(turn), thickness});
    }
    // The two outer corners of the keyway come first, then the points of the bore from just above
    // the keyway round to just below it. Those in between are left out, or the ring would fold
    // back into the keyway.
    Ring hole = {{bore + key, -key, thickness}, {bore + key, key, thickness}};
    for (const zPoint3d64f p : circle({0, 0, thickness}, bore))
        if (p.x < 0 || std::abs(p.y) > key + 0.1) hole.push_back(p);
    made.model.addFace(made.outline, {hole});
    made.free = {-0.5 * (bore + radius - depth), 0, thickness};
    made.height = thickness;
    return made;
}

// Moulded, seen from within: thin ribs stand on its floor.
Part lid(GoodPart& part) {
    Part made;
    const z64f length = part.between(40, 46), width = part.between(28, 34), wall = part.between(1.2, 2);
    const z64f ground = part.between(1.5, 2.5), height = ground + part.between(4, 8);
    const Ring inner = roundedBox({wall, wall, 0}, {length - wall, width - wall, ground}, 2.5);
    made.outline = made.model.addRim({}, {length, width, height}, 4, 0.4, lifted(inner, height - ground));
    std::vector<Ring> ribs;
    const z64f thin = part.between(1, 1.6), top = part.between(1.5, 3.5);
    // The foot of each rib is kept, to be cut out of the floor later. Only the top of the rib
    // becomes a face, at a height of top above the ground.
    const auto addRib = [&](z64f x, z64f y, z64f wide, z64f high) {
        ribs.push_back(
            {{x, y, ground}, {x + wide, y, ground}, {x + wide, y + high, ground}, {x, y + high, ground}});
        made.model.addFace(lifted(ribs.back(), top));
    };
    addRib(wall + 7, wall + 3, thin, width - 2 * wall - 6);
    addRib(wall + 11, wall + part.between(5, 7), length - 2 * wall - 15, thin);
    made.model.addFace(inner, ribs);
    made.free = {0.6 * length, width - wall - 7, ground};
    made.height = height;
    return made;
}

// Sheet metal, bent twice, with a hole in each level.
Part sheet(GoodPart& part) {
    Part made;
    const z64f width = part.between(22, 32), low = part.between(20, 24), high = part.between(14, 20),
               thickness = part.between(1, 2), step = part.between(4, 9), radius = part.between(1, 2);
    const z64f slope = part.between(45, 75) * radiansPerDegree;
    constexpr z32s facets = 4; // of a bend
    std::vector<zPoint64f> profile = {{0, thickness}};
    // An arc in steps. Side 1 starts level at from and curls up to the slope; side -1 begins with
    // the slope and ends level at from. So from is where the arc meets its flat piece in both
    // cases.
    const auto bend = [&](zPoint64f from, z32s side) {
        for (z32s i = 0; i <= facets; ++i) {
            const z64f turn = slope * (side > 0 ? i : facets - i) / facets;
            profile.push_back(
                {from.x + side * radius * std::sin(turn), from.y + side * radius * (1 - std::cos(turn))});
        }
    };
    // The way in x from the start of the first bend to the end of the second. The straight piece
    // has to climb what the two arcs don't, and the arcs add their own width. With step 5, radius
    // 1 and 60 degrees it is 4 / 1.73 + 1.73 = 4.04.
    const z64f run =
        (step - 2 * radius * (1 - std::cos(slope))) / std::tan(slope) + 2 * radius * std::sin(slope);
    bend({low, thickness}, 1);
    bend({low + run, thickness + step}, -1);
    const z64f length = low + run + high;
    profile.push_back({length, thickness + step});
    const auto bore = [&](z64f x, z64f z) {
        return made.model.addBore({x, part.between(0.3, 0.7) * width, z}, part.between(2, 3.5), 0.3);
    };
    // Each piece of the profile becomes a strip across the width. The first and the last are the
    // flat ones, and only these get a hole.
    for (z64u i = 0; i + 1 < profile.size(); ++i) {
        const auto [x0, z0] = profile[i];
        const auto [x1, z1] = profile[i + 1];
        std::vector<Ring> holes;
        if (i == 0) holes.push_back(bore(5, z0));
        if (i + 2 == profile.size()) holes.push_back(bore(length - 6, z0));
        made.model.addFace({{x0, 0, z0}, {x1, 0, z1}, {x1, width, z1}, {x0, width, z0}}, holes);
    }
    made.outline = {{0, 0, thickness},
                    {length, 0, thickness + step},
                    {length, width, thickness + step},
                    {0, width, thickness}};
    made.free = {low - 5, 0.5 * width, thickness};
    made.height = thickness;
    return made;
}

// Pressed, wavy, with a pad. Larger than the sensor's field, when it is laid onto the scan of another one:
// each shows another piece of it.
Part panel(GoodPart& part) {
    Part made;
    constexpr z64f side = 48, cell = 3, pad = 5;
    const z64f height = part.between(0.6, 1.5), length = part.between(25, 40), width = part.between(25, 40),
               thickness = 2;
    // At the middle the wave is 1, so the pad, at 2 * height, is level with the crest it sits on.
    // The sine is what changes with half a turn of the panel; the product of the cosines stays the
    // same.
    const auto at = [&](z64f x, z64f y) {
        const z64f right = x - 0.5 * side, up = y - 0.5 * side;
        const z64f wave =
            std::cos(2 * std::numbers::pi * right / length) * std::cos(2 * std::numbers::pi * up / width) +
            0.3 * std::sin(2 * std::numbers::pi * right / length);
        return zPoint3d64f{x, y, thickness + height * (std::hypot(right, up) < pad ? 2 : 1 + wave)};
    };
    for (z64f x = 0; x < side; x += cell)
        for (z64f y = 0; y < side; y += cell)
            made.model.addFace({at(x, y), at(x + cell, y), at(x + cell, y + cell), at(x, y + cell)});
    made.outline = {at(0, 0), at(side, 0), at(side, side), at(0, side)};
    made.free = at(0.5 * side, 0.5 * side);
    made.height = thickness;
    made.fieldOnScans = 0.55;
    return made;
}

// Stamped from sheet metal, lower than a millimetre.
Part stamping(GoodPart& part) {
    Part made;
    const z64f length = part.between(24, 36), thickness = part.between(0.5, 1), large = part.between(7, 10),
               small = part.between(4, 6);
    const zPoint3d64f a = {0, 0, thickness}, b = {length, 0, thickness};
    made.outline = circle(a, large);
    for (const zPoint3d64f p : circle(b, small)) made.outline.push_back(p);
    made.outline = hullOf(made.outline);
    const auto holeAt = [&](zPoint3d64f at, z64f radius) { return made.model.addBore(at, radius, 0.05); };
    made.model.addFace(made.outline, {holeAt(a, 0.5 * large), holeAt(b, 0.5 * small)});
    made.free = {0.5 * (large + length - small), 0, thickness};
    made.height = thickness;
    return made;
}

// Flat, with holes, and larger than the sensor's field.
Part plate(GoodPart& part) {
    Part made;
    const z64f length = part.between(44, 50), width = part.between(42, 48), thickness = part.between(1.5, 6);
    made.outline = roundedBox({0, 0, 0}, {length, width, thickness}, 3);
    std::vector<Ring> holes;
    // The holes take roughly three corners of a rectangle. The fourth, at 0.3 and 0.67, stays free
    // for a bump or dent.
    for (const zPoint3d64f at : {zPoint3d64f{0.3, 0.33}, {0.7, 0.3}, {0.67, 0.7}})
        holes.push_back(
            made.model.addBore({at.x * length, at.y * width, thickness}, part.between(3, 4.5), 0.3));
    made.model.addFace(made.outline, holes);
    made.free = {0.3 * length, 0.67 * width, thickness};
    made.height = thickness;
    made.fieldOnScans = 0.55;
    return made;
}

enum Scene { alone, onTable, besideClamp, inNest, inPocket, sceneCount };
constexpr const char* sceneNames[] = {"alone", "on a table", "beside a clamp", "in a nest", "in its pocket"};
constexpr struct {
    const char* name;
    Part (*make)(GoodPart& part);
} kinds[] = {{"lever", lever}, {"bracket", bracket}, {"housing", housing},  {"flange", flange},
             {"cover", cover}, {"lid", lid},         {"sheet", sheet},      {"panel", panel},
             {"plate", plate}, {"gear", gear},       {"stamping", stamping}};
// A search draws from the first 9 of the 11 kinds, so gear and stamping have to stay at the end of
// the table, and a new kind belongs before them.
constexpr z32s alikeBelow = 2; // the last ones: turned over, they fit, too

// Many sensors see nothing at the very ends of their map.
void loseEnds(const SimulatedSensor& sensor, std::vector<z64f>& heights) {
    for (z32s i = 0; i < z32s(heights.size()); ++i) {
        const z32s x = i % sensor.columns, y = i / sensor.columns;
        if (std::min({x, y, sensor.columns - 1 - x, sensor.rows - 1 - y}) < 2) heights[z64u(i)] = missed;
    }
}

// A part in its scene. The scan borrows the meshes.
struct Scanned {
    Part made;
    // Both have to stay alive while the scan is fed. The nest stays empty unless the scene has a
    // nest or a pocket.
    Owned<RvoGeomBcd> model, nest;
    zPoint3d64f middle = {};
    std::string name;

    explicit Scanned(GoodPart& part, bool searches) {
        const auto& kind = kinds[part.oneOf(std::size(kinds) - (searches ? alikeBelow : 0))];
        made = kind.make(part);
        model = made.model.mesh();
        for (const zPoint3d64f p : made.outline)
            middle += 1 / z64f(made.outline.size()) * zPoint3d64f{p.x, p.y, 0};
        part.scan.sensors[0].pitch = {pitch, pitch, 0.001};
        if (part.number % 2) part.scan.spoil = loseEnds;
        part.scan.add(model.get());
        const Scene scene = Scene(part.oneOf(sceneCount));
        name = std::string(kind.name) + ' ' + sceneNames[scene] + ": ";
        if (scene != alone) part.scan.add(Plane{});
        z64f reach = 0;
        // How far the part reaches from its middle towards -y. The clamp's box is 16 deep, hence
        // the 8 below, which leaves a gap of 1 to 3 before the part. The middle of the box is at
        // the height of the table, so half of it stands above.
        for (const zPoint3d64f p : made.outline) reach = std::max(reach, middle.y - p.y);
        if (scene == besideClamp)
            part.scan.add(
                Box{12, 16, 2 * part.between(10, 20)},
                {.X = middle.x + part.between(-8, 8), .Y = middle.y - reach - part.between(1, 3) - 8});
        if (scene == inNest || scene == inPocket) {
            Ring pocket;
            const bool isLoose = scene == inNest;
            // No sensor sees into the gap around a part that fits.
            const z64f gap = isLoose ? part.between(0.7, 1.5) : 0,
                       height = part.between(0.3, isLoose ? 0.6 : 1) * made.height;
            // The hull of circles with radius gap around each point is the outline widened by gap.
            // A gap of 0 gives the hull of the outline itself.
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
    RvoTransform3D lay(GoodPart& part, bool isNear, z64f field) const {
        part.scanAsUsual();
        part.scan.sensors[0].columns = z32s(180 * field), part.scan.sensors[0].rows = z32s(165 * field);
        // Brings the middle to within 5 pixels, or 2 mm, of the origin along x and y. The turns
        // are about the model's own origin, which moves the middle a bit more: 3 degrees at 20 mm
        // make about 1 mm.
        if (isNear)
            part.scan.part = RvoGeomCommon_Transform3d({.X = part.between(-5, 5) * pitch - middle.x,
                                                        .Y = part.between(-5, 5) * pitch - middle.y,
                                                        .A = part.between(-2, 2),
                                                        .B = part.between(-2, 2),
                                                        .C = part.between(-3, 3)});
        else {
            // Takes off how far the turn alone carries the middle, so that the middle lands where
            // the pose had put the model's origin.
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

// As on the next day.
void storeTemplate(MadeJob& job) {
    const Scratch scratch;
    const std::string path = scratch.path("template.bcd");
    ASSERT_EQ(RvoGeomBcd_Store(RvoElement_TemplateBcdFile(job), path.c_str(), 0), 1);
    ASSERT_EQ(RvoElement_LoadTemplateBcdFile(job, path.c_str()), 1);
}

// Lowers what lies in a circle on the part.
void addDent(SimulatedScan& scan, const RvoTransform3D& pose, zPoint3d64f at, z64f radius, z64f depth) {
    // Keeps a copy of the function that was set before and runs it first, so lost ends stay lost,
    // and a second dent adds to the first.
    scan.spoil = [=, before = scan.spoil](const SimulatedSensor& sensor, std::vector<z64f>& heights) {
        if (before) before(sensor, heights);
        const zPoint3d64f start = sensor.offset();
        for (z32s i = 0; i < z32s(heights.size()); ++i) {
            // The operators % and * bind alike, from the left: this is the column times the pitch,
            // and the next line is the row times the pitch.
            const z64f x = start.x + i % sensor.columns * sensor.pitch.x,
                       y = start.y + i / sensor.columns * sensor.pitch.y;
            // The distance is taken in the part's own coordinates, so the dent goes with the part
            // however it lies. That needs the pose of this very scan.
            const zPoint3d64f p = pointToInner(pose, {x, y, heights[z64u(i)]});
            if (std::hypot(p.x - at.x, p.y - at.y) < radius) heights[z64u(i)] -= depth;
        }
    };
}

enum Template { cadModel, scan, scanOfOtherField };

// Gives the job a template, from the model or from a first scan, then lays the part anew, scans it
// and lets the job match the two. Since both poses are known here, the place it finds can be
// checked against the true one.
void compareGoodPart(GoodPart& part, bool searches, Template on) {
    Scanned scanned(part, searches);
    const bool onScan = on != cadModel;
    z64f field = onScan ? scanned.made.fieldOnScans : scanned.made.field;
    if (searches && !onScan) field = 1; // round turns need more room
    z64f fieldOfTemplate = field;
    if (on == scanOfOtherField) {
        // The two fields are drawn apart, so the template and the scan show pieces of different
        // size. The lower limit is at most 0.85, which leaves room to differ even for parts that
        // otherwise take the full field.
        const z64f least = std::min(field, 0.85);
        field = part.between(least, 1), fieldOfTemplate = part.between(least, 1);
    }
    MadeJob job;
    ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_MeshTemplateMatching), 1);
    RvoElementItem* const matching = job.item(RvoItemType_Transform);
    RvoElementItem_SetDecision(matching, searches);
    job.start();
    RvoTransform3D model = unitTransform; // where the template lies
    if (onScan) {
        model = scanned.lay(part, true, fieldOfTemplate);
        scanInto(job, part.scan, true);
        if (on == scanOfOtherField) storeTemplate(job);
        // Another seed gives the second scan noise of its own. With the same noise in both, the
        // deviations would come out too small.
        part.scan.seed += 1000;
    } else {
        model.tx = -scanned.middle.x, model.ty = -scanned.middle.y;
        // A mesh of its own, because its vertices are moved in place: scanned.model is the one in
        // the scene and has to stay as it is.
        Owned<RvoGeomBcd> placed = scanned.made.model.mesh();
        for (zPoint3d32f& p : items<zPoint3d32f>(RvoGeomBcd_Vertex(placed)))
            p = toFloat(pointToOuter(model, toDouble(p)));
        RvoElement_SetTemplateBcdFile(job, placed.release(), 1);
    }
    const bool isDefective = part.happens(0.3);
    const z64f bump = part.between(0.5, 1.2);
    // Comes after the template was made, so only the second scan has the bump. The cylinder is 2
    // high around its middle: at.z + bump - 1 puts its top at bump above the face and sinks the
    // rest into the part.
    if (isDefective) {
        const zPoint3d64f at = scanned.made.free;
        part.scan.add(Cylinder{part.between(2, 3.5), 2}, {.X = at.x, .Y = at.y, .Z = at.z + bump - 1});
    }
    const RvoTransform3D pose = scanned.lay(part, !searches, field);
    scanInto(job, part.scan, false);
    ASSERT_EQ(RvoElement_Apply(job), 1);

    // Takes the part's own coordinates to where the matching lays them. A perfect match makes this
    // equal to model.
    const RvoTransform3D moved = RvoGeomCommon_GetZYX_Trans(RvoElementItem_Coordinate(matching)) * pose;
    z64f error = 0;
    const z64f inView = onScan ? std::min(field, fieldOfTemplate) : 1;
    for (const zPoint3d64f p : scanned.made.outline) {
        // Draws the outline in towards the middle when the scans show just a piece of the part: at
        // 0.55, a point 20 from the middle is checked at 11. Further out, a slight turn would
        // count for more than the scans can tell.
        const zPoint3d64f seen = scanned.middle + inView * (p - scanned.middle);
        error = std::max(error, lengthOf(pointToOuter(moved, seen) - pointToOuter(model, seen)));
    }
    // Independent noises add as squares, so the difference of two scans has sqrt(2) times the
    // noise of one.
    const z64f scans = onScan ? std::sqrt(2) : 1; // each has its noise, and edges between its points
    const z64f noise = scans * part.scan.noise, edge = scans * 0.15;
    const std::string name = scanned.name + (onScan ? "on a scan: " : searches ? "anywhere: " : "");
    part.expect(name + "place", RvoElementItem_IsMeasured(matching) ? error : notMeasured, 0,
                scans * 0.5 * pitch);
    // In normally distributed noise, 10 in 100 values lie below -1.28 times its standard
    // deviation: -0.0128 for a noise of 0.01.
    part.expect(name + "10 %", job.value("Deviation (10 %)"), -1.28 * noise, 0.02 + noise);
    part.expect(name + "50 %", job.value("Deviation (50 %)"), 0, 0.01 + noise);
    part.expect(name + "least", job.value("Minimum"), -3 * noise, edge);
    part.expect(name + "most", job.value("Maximum"), isDefective ? bump : 3 * noise, edge);
    if (!isDefective) part.expectNoMessage(job.message());
}

}

TEST(GoodParts, NearTheirModels) {
    measureGoodParts([](GoodPart& part) { compareGoodPart(part, false, cadModel); });
}

TEST(GoodParts, NearScansOfOthers) {
    measureGoodParts([](GoodPart& part) { compareGoodPart(part, false, scan); });
}

// Noise of 0.2 to 0.4 pixels tilts the facets of both scans.
TEST(GoodParts, DentsAndBumpsNearNoisyScans) {
    constexpr z32s known = 3; // two low stampings slide; one dent is as low as the nest
    const auto measure = [](GoodPart& part) {
        Scanned scanned(part, false);
        const z64f field = scanned.made.fieldOnScans, noise = part.between(0.2, 0.4) * pitch,
                   depth = part.between(0.2, 0.5) * std::min(scanned.made.height, 4.0),
                   radius = part.between(2, 3.5);
        const bool isBump = part.happens(0.5);
        const zPoint3d64f at = scanned.made.free;
        MadeJob job;
        ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_MeshTemplateMatching), 1);
        job.start();
        scanned.lay(part, true, field);
        // Set after lay, and again after the second one, because lay calls scanAsUsual.
        part.scan.noise = noise;
        scanInto(job, part.scan, true);
        part.scan.seed += 1000;
        // A bump belongs to the scene, so it can be added before the part is laid. A dent is made
        // in the scanned heights and needs the pose, so it has to follow lay.
        if (isBump) part.scan.add(Cylinder{radius, 2}, {.X = at.x, .Y = at.y, .Z = at.z + depth - 1});
        const RvoTransform3D pose = scanned.lay(part, true, field);
        part.scan.noise = noise;
        if (!isBump) addDent(part.scan, pose, at, radius, depth);
        scanInto(job, part.scan, false);
        ASSERT_EQ(RvoElement_Apply(job), 1);
        part.expect(scanned.name + (isBump ? "bump" : "dent"), job.value(isBump ? "Maximum" : "Minimum"),
                    isBump ? depth : -depth, 0.1 + 2.5 * noise);
    };
    measureGoodParts(measure, known);
}

TEST(GoodParts, NearScansOfOtherFields) {
    measureGoodParts([](GoodPart& part) { compareGoodPart(part, false, scanOfOtherField); });
}

// A search takes a second: too long for each run of the tests.
TEST(GoodParts, AnywhereOnTheirTemplates) {
    if (!std::getenv("SWEEP") && !std::getenv("PARTS")) GTEST_SKIP() << "SWEEP=1 or PARTS=100 runs it.";
    // The template goes by the number modulo 3 and the lost ends by whether it is odd, so six
    // parts in a row show all pairs of the two.
    measureGoodParts([](GoodPart& part) { compareGoodPart(part, true, Template(part.number % 3)); });
}
