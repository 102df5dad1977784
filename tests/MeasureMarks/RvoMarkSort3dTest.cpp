#include "MeasureMarks/Marks/RvoMarkSort3d.h"

#include "Library.h"
#include "Utilities/Geometry/RvoMark.h"
#include "Utilities/Geometry/Vector.h"

#include <random>

namespace {

constexpr z64f pixel = 0.005, focalLength = 25, distance = 600, markRadius = 3;

zPoint3d64f moved(const RvoTransform3D& t, zPoint3d64f p) {
    return {t.r00 * p.x + t.r01 * p.y + t.r02 * p.z + t.tx, t.r10 * p.x + t.r11 * p.y + t.r12 * p.z + t.ty,
            t.r20 * p.x + t.r21 * p.y + t.r22 * p.z + t.tz};
}

// A cube with marks on five sides, and a camera that sees some of them and others that aren't there.
class MarkSort3dTest : public testing::Test {
protected:
    void SetUp() override {
        constexpr zPoint3d64f scale = {pixel, pixel, focalLength};
        ASSERT_EQ(RvoMarkSort3d_Construct(sorter.out(), nullptr), 1);
        RvoMarkSort3d_SetCameraScale(sorter, &scale);
        RvoMarkSort3d_SetCameraDistance(sorter, distance);
        RvoMarkSort3d_SetMarkerRadius(sorter, markRadius);
    }
    z64f upTo(z64f most) { return std::uniform_real_distribution<z64f>(-most, most)(random); }

    void makeTarget(z32s count) {
        makeList<RvoMark>(target);
        constexpr zPoint3d64f normals[] = {{0, 0, 1}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}};
        for (z32s i = 0; i < count; ++i) {
            RvoMark mark;
            mark.planeNormal = normals[i % 5];
            const zPoint3d64f across = normals[i % 5 == 0];
            const zPoint3d64f p =
                100 * mark.planeNormal + upTo(90) * across + upTo(90) * cross(across, mark.planeNormal);
            mark.markX = p.x, mark.markY = p.y, mark.markZ = p.z;
            zArrayList_Add(target, &mark);
        }
    }
    void see(z32s falseMarks, bool isReversed) {
        makeList<RvoMark>(seen);
        truth.clear();
        pose = RvoGeomCommon_GetZYX_Trans({upTo(20), upTo(20), upTo(20), upTo(35), upTo(35), upTo(180)});
        std::normal_distribution<z64f> noise(0, 0.1 * pixel);
        const Items<RvoMark> marks = itemsOf<RvoMark>(target.get());
        const auto add = [&](z64f u, z64f v, z64f w, z32s number) {
            RvoMark mark;
            mark.spareA = {u + noise(random), (isReversed ? -1 : 1) * v + noise(random), 0};
            mark.planeNormal = {};
            mark.radius = markRadius / w / pixel * (1 + upTo(0.06));
            zArrayList_Add(seen, &mark);
            truth.push_back(number);
        };
        for (z32s i = 0; i < marks.count; ++i) {
            const zPoint3d64f place = moved(pose, {marks[i].markX, marks[i].markY, marks[i].markZ});
            const zPoint3d64f n = marks[i].planeNormal;
            const z64f w = (distance - place.z) / focalLength;
            if (pose.r20 * n.x + pose.r21 * n.y + pose.r22 * n.z > 0.4) add(place.x / w, place.y / w, w, i);
        }
        for (z32s i = 0; i < falseMarks; ++i) add(upTo(5), upTo(5), distance / focalLength, -1);
    }

    std::mt19937 random{7};
    Owned<RvoMarkSort3d> sorter;
    Owned<zArrayList> target, seen;
    std::vector<z32s> truth;
    RvoTransform3D pose;
};

TEST_F(MarkSort3dTest, FindsTheCameraAndItsMarksWhicheverWayTheImageLies) {
    for (z32s run = 0; run < 8; ++run) {
        SCOPED_TRACE(run);
        const bool isReversed = run % 2;
        makeTarget(run < 6 ? 30 : 160);
        see(6, isReversed);
        ASSERT_EQ(RvoMarkSort3d_Run(sorter, target, seen), 1);
        ASSERT_EQ(RvoMarkSort3d_HasTransform(sorter), 1);
        EXPECT_EQ(RvoMarkSort3d_IsYReversed(sorter), isReversed);
        const RvoTransform3D toTarget = RvoMarkSort3d_Transform(sorter);
        const Items<RvoMark> marks = itemsOf<RvoMark>(target.get()), found = itemsOf<RvoMark>(seen.get());
        for (const RvoMark& mark : marks) {
            const zPoint3d64f p = {mark.markX, mark.markY, mark.markZ};
            EXPECT_LT(lengthOf(moved(toTarget, moved(pose, p)) - p), 0.5);
        }
        for (z32s i = 0; i < found.count; ++i) {
            if (found[i].identifier < 0) continue;
            EXPECT_EQ(found[i].identifier, truth[z64u(i)]);
            EXPECT_EQ(marks[found[i].identifier].runningIndex, i);
            EXPECT_LT(found[i].spareC.z, pixel);
        }
    }
}

// Rows and rings can be turned. Two marks beside them tell how they lie.
TEST_F(MarkSort3dTest, RefusesTargetsThatLookAlikeFromSeveralSides) {
    using Places = std::vector<zPoint3d64f>;
    const auto rowsOf = [](z32s count, z32s without) {
        Places places;
        for (z32s i = 0; i < count * count; ++i)
            if (i % (count * count - 1) != without)
                places.push_back({40. * (i % count), 40. * (i / count), 0});
        return places;
    };
    Places marked = rowsOf(4, -1);
    marked.insert(marked.end(), {{28, 25, 0}, {95, 62, 0}});
    const struct {
        const char* name;
        Places places;
        bool isClear;
    } layouts[] = {
        {"rows", rowsOf(4, -1), false}, {"a corner missing", rowsOf(3, 0), false}, {"marked", marked, true}};
    for (const auto& [name, places, isClear] : layouts)
        for (z32s run = 0; run < 6; ++run) {
            SCOPED_TRACE(testing::Message() << name << ", " << run);
            makeList<RvoMark>(target);
            for (const zPoint3d64f& p : places) {
                const RvoMark mark = {.markX = p.x - 60, .markY = p.y - 60, .planeNormal = {0, 0, 1}};
                zArrayList_Add(target, &mark);
            }
            see(0, run % 2);
            ASSERT_EQ(RvoMarkSort3d_Run(sorter, target, seen), 1);
            ASSERT_EQ(RvoMarkSort3d_HasTransform(sorter), isClear);
            const RvoTransform3D toTarget = RvoMarkSort3d_Transform(sorter);
            for (const zPoint3d64f& p : {zPoint3d64f{0, 0, 0}, {60, 0, 0}, {0, 60, 0}})
                EXPECT_TRUE(!isClear || lengthOf(moved(toTarget, moved(pose, p)) - p) < 0.5);
        }
    makeTarget(4); // too few, and no earlier pose is left
    EXPECT_EQ(RvoMarkSort3d_Run(sorter, target, seen), 0);
    EXPECT_EQ(RvoMarkSort3d_HasTransform(sorter), 0);
}

// Any few marks can be brought together in some way.
TEST_F(MarkSort3dTest, FindsNoPoseInForeignMarks) {
    const struct {
        z32s target, strays;
        z32u seed;
    } scenes[] = {{14, 0, 7}, {14, 12, 7}, {30, 8, 49}, {30, 8, 50}}; // in the last ones some fit
    for (const auto& [targetCount, count, seed] : scenes) {
        random.seed(seed);
        makeTarget(targetCount);
        makeList<RvoMark>(seen);
        see(count, false);
        const Items<RvoMark> marks = itemsOf<RvoMark>(seen.get());
        for (RvoMark& mark : marks) mark.spareA = {upTo(5), upTo(5), 0};
        ASSERT_EQ(RvoMarkSort3d_Run(sorter, target, seen), 1);
        EXPECT_EQ(RvoMarkSort3d_HasTransform(sorter), 0);
        for (const RvoMark& mark : marks) EXPECT_EQ(mark.identifier, -1);
    }
}

TEST_F(MarkSort3dTest, NeedsFiveMarksOfBothKinds) {
    makeTarget(4);
    see(20, false);
    EXPECT_EQ(RvoMarkSort3d_Run(sorter, target, seen), 0);
    makeTarget(20);
    EXPECT_EQ(RvoMarkSort3d_Run(sorter, target, nullptr), 0);
    for (RvoMark& mark : itemsOf<RvoMark>(seen.get())) mark.radius = 0; // nothing tells how far away they are
    EXPECT_EQ(RvoMarkSort3d_Run(sorter, target, seen), 1);
    EXPECT_EQ(RvoMarkSort3d_HasTransform(sorter), 0);
}

}
