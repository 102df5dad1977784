// Parts that are found by their outline, and parts on whose sections a user has drawn what is to be measured.
#include "Display/ContourView/ContourHost.h"
#include "GoodParts.h"
#include "Jobs/JobTruth.h"
#include "Sweep.h"

#include "Utilities/Geometry/PlaneVector.h"

namespace {

// Reported for what wasn't measured. It is so far from any true value that it can't pass for one.
constexpr z64f absent = std::numeric_limits<z64f>::lowest();

// Positive inside, 0 on the outline, negative outside: in a box of half sizes 5 and 3 the point
// (4, 0) gives 1. The greater of two such values joins shapes, and the lesser with a negated one
// cuts a hole.
z64f insideOfBox(z64f x, z64f y, z64f halfX, z64f halfY) {
    return std::min(halfX - std::abs(x), halfY - std::abs(y));
}

// Brackets, lobed discs, trapezia, frames, T shapes, levers, wedges, discs with a small notch and angles, all
// with broken edges, on a table, a belt or nothing. The first scan makes the template, the next one shows the
// part anywhere.
TEST(GoodParts, FreeContours) {
    // The last name is the count, so new kinds go before it. The frame has no case of its own and
    // is the default below.
    enum Kind { bracket, lobes, trapezium, frame, tee, lever, wedge, notched, angle, kinds };
    measureGoodParts([](GoodPart& part) {
        const z32s kind = part.oneOf(kinds);
        const z64f size = part.between(6, 10), slender = part.between(0.5, 0.8),
                   height = part.between(0.8, 6), chamfer = part.between(0, 0.3);
        const z64f ground = part.happens(0.3) ? missed : 0;
        const auto insideAt = [=](z64f x, z64f y) {
            const z64f phi = std::atan2(y, x), width = slender * size;
            switch (kind) {
            case bracket:
                return std::max(insideOfBox(x + 0.4 * size, y, 0.35 * size, size),
                                insideOfBox(x, y + 0.7 * size, width, 0.3 * size));
            case lobes:
                // Waves of two and three lobes together leave no turn that maps the disc onto
                // itself, so its angle is unique.
                return 0.8 * size * (1 + 0.12 * std::cos(2 * phi) + 0.07 * std::cos(3 * phi)) -
                       std::hypot(x, y);
            case trapezium:
                // The sides lean, so the shape differs from itself after half a turn.
                return insideOfBox(x, y, size - 0.3 * y, width);
            case tee:
                return std::max(insideOfBox(x, y - 0.7 * size, size, 0.4 * width),
                                insideOfBox(x, y + 0.2 * size, 0.3 * width, 0.8 * size));
            case lever:
                return std::max({0.4 * size - std::hypot(x + 0.7 * size, y),
                                 0.25 * size - std::hypot(x - 0.8 * size, y),
                                 insideOfBox(x, y, 0.8 * size, 0.25 * width)});
            case wedge:
                // The half height shrinks from 0.6 sizes at the left end to 0 at the tip.
                return std::min(size + x, 0.3 * (size - x) - std::abs(y));
            case notched: // 6 pixels wide, 5 deep
                return std::min(size - std::hypot(x, y), -insideOfBox(x - size, y, 0.5, 0.3));
            case angle: // its middle lies beside the inner corner
                return std::max(insideOfBox(x, y + 0.8 * size, size, 0.2 * size),
                                insideOfBox(x + size - 0.5 * width, y, 0.5 * width, size));
            default:
                // The outer sides lean here as well, while the window is a plain box.
                return std::min(insideOfBox(x, y, size - 0.2 * y, width),
                                -insideOfBox(x, y, 0.6 * size, 0.6 * width));
            }
        };
        const Relief relief(
            [=](z64f x, z64f y) {
                const z64f inside = insideAt(x, y);
                // Within chamfer of the outline the top is lowered by what is left of it: 0.1
                // inside a chamfer of 0.3, by 0.2.
                return inside < 0 ? ground : height - std::max(chamfer - inside, 0.0);
            },
            12);
        MadeJob job;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_FreeContourAlign), 1);
        job.start();
        part.scan.sensors[0] = {.columns = 280, .rows = 280, .pitch = {0.1, 0.1, 0.001}};
        part.scan.add(relief);
        if (part.happens(0.3)) part.scan.spoil = spoilHalfRims;
        // Kept across both rounds, because the second one needs the pose found in the first.
        RvoCoordinate taught = {};
        // The template has to come first. Both rounds use the same job and the same relief.
        for (const bool isTemplate : {true, false}) {
            RvoGlobalParams_SetMatchingOption(
                job.params(),
                isTemplate ? RvoMatchingOption_CreateTemplate : RvoMatchingOption_ReferToTemplate, 1);
            part.scanAsUsual();
            // The template is scanned unmoved, so the pose taught from it holds in the part's own
            // coordinates.
            if (isTemplate) part.scan.part = RvoGeomCommon_Transform3d({});
            part.scan.feed(job);
            EXPECT_EQ(RvoElement_Apply(job), 1);
            part.expectNoMessage(job.message());
            RvoElementItem* const found = job.item(RvoItemType_Transform);
            const RvoCoordinate at = found->block.Coordinate;
            const bool isMeasured = RvoElementItem_IsMeasured(found);
            if (isTemplate) taught = at;
            // Where the taught pose has gone with the part: taught at (1, 0), turned by 90 degrees
            // and shifted by 5 along x, it is expected at (5, 1). In the template round this is
            // the taught pose itself.
            const RvoTransform3D moved = part.scan.part * RvoGeomCommon_Transform3d(taught);
            const z64f turn = std::atan2(moved.r10, moved.r00) * degreesPerRadian;
            // The remainder takes out full turns, so 359 and -1 degrees agree. Times size it
            // becomes the way in mm that the part's end is off.
            const z64f turned = std::remainder(at.C - turn, 360) * radiansPerDegree;
            part.expect("x", isMeasured ? at.X : absent, moved.tx, 0.1);
            part.expect("y", isMeasured ? at.Y : absent, moved.ty, 0.1);
            // Only the small notch tells how a notched disc is turned, so its angle is less
            // certain.
            part.expect("its end turned by", isMeasured ? turned * size : absent, 0,
                        kind == notched ? 0.3 : 0.1);
        }
    });
}

// Plates with four edges and two bores, cut along the table.
TEST(GoodParts, DrawnSections) {
    measureGoodParts([](GoodPart& part) {
        const auto about = [&](z64f value) { return value + part.between(-4, 4); };
        // They go around counterclockwise, on which the sign of fromEdge depends.
        const zPoint64f corners[] = {{about(-30), about(-18)},
                                     {about(30), about(-18)},
                                     {about(30), about(18)},
                                     {about(-30), about(18)}};
        // With the widest radius and the worst shifts, 1 mm of plate still remains between a bore
        // and the left edge. Wider ranges could break through.
        const zPoint64f bores[] = {{about(-15), about(0)}, {about(13), about(0)}};
        const z64f radii[] = {part.between(2, 6), part.between(2, 6)};
        // The distance from edge i, positive inside the plate. The remainder leads the last edge
        // back to the first corner.
        const auto fromEdge = [&](z32s i, zPoint64f p) {
            return cross(normalized(corners[(i + 1) % 4] - corners[i]), p - corners[i]);
        };
        part.scan.add(Relief([&](z64f x, z64f y) {
            z64f inside = 100;
            // The nearest of all edges and bore walls decides. In a bore the value is negative, as
            // it is outside the plate.
            for (z32s i = 0; i < 4; ++i) inside = std::min(inside, fromEdge(i, {x, y}));
            for (const z32s i : {0, 1})
                inside = std::min(inside, lengthOf(zPoint64f{x, y} - bores[i]) - radii[i]);
            // On an outline inside is 0 and the height -1, which is where the section is laid
            // below. Both numbers must change together.
            return std::clamp(2 * inside - 1, -6.0, 0.0); // the outlines lie 1 mm below the top
        }));
        part.scan.sensors[0] = {.columns = 450, .rows = 450, .pitch = {0.2, 0.2, 0.001}};

        ContourHost host;
        RvoElementItem_SetDimension(host.section, {90, 90, 0});
        RvoElementItem_SetCoordinate(host.section, {.Z = -1});
        // The mesh is made from the scan just fed and attached before the job is applied. Messages
        // are cleared in between, so those read at the end come from applying.
        const auto measure = [&] {
            part.scan.feed(host.job);
            ASSERT_EQ(RvoElement_CreateBcdFromHeightMap(host.job, 0, 0, 0), 1);
            ASSERT_EQ(RvoElement_AttachElementMapToBcdFile(host.job), 1);
            RvoGlobalParams_ResetErrorMessage(host.job.params());
            ASSERT_EQ(RvoElement_Apply(host.job), 1);
        };
        // The first scan gives the section that is shown and drawn on.
        measure();
        ASSERT_EQ(host.show(), 1);
        RvoElementItem *circles[2], *edges[2];
        for (const z32s i : {0, 1}) {
            // The pick is the bore's rightmost point, exactly on its outline.
            host.pick(RvoDrawMode_PickSegment, {{bores[i].x + radii[i], bores[i].y}});
            circles[i] = host.make(RvoDrawMode_CircleFromPicks).at(0);
            const zPoint64f start = corners[i], way = corners[i + 1] - start;
            // The picks keep 15 % of the edge's length away from either corner, so they lie on
            // this edge alone.
            host.pick(RvoDrawMode_PickShorter, {start + 0.15 * way, start + 0.85 * way});
            edges[i] = host.make(RvoDrawMode_LineFromEachPick).at(0);
        }
        // The features are made once, on the first scan. The truths come from the plate's own
        // numbers; edge 1 is the one between corners 1 and 2.
        const struct {
            const char* name;
            RvoElemFeature* feature;
            z64f truth;
        } values[] = {
            {"diameter", host.dimension(RvoDrawMode_Diameter, {circles[0]}, {700, 300}), 2 * radii[0]},
            {"from bore to bore",
             host.dimension(RvoDrawMode_PointDistance, {circles[0], circles[1]}, {500, 300}),
             lengthOf(bores[1] - bores[0])},
            {"from bore to edge",
             host.dimension(RvoDrawMode_PointLineDistance, {circles[1], edges[1]}, {500, 300}),
             fromEdge(1, bores[1])}};

        // The part is scanned anew and nothing is drawn again: the features must find their places
        // on the new section before they are read.
        part.scanAsUsual(0);
        measure();
        for (const auto& [name, feature, truth] : values)
            part.expect(name, RvoElemFeature_IsMeasured(feature) ? RvoElemFeature_Value(feature) : absent,
                        truth, 0.03);
        part.expectNoMessage(RvoGlobalParams_ErrorMessage(host.job.params()));
    });
}

}
