#include "InfoManage/Features/FeatureJob.h"

#include "InfoManage/Features/RvoToolFeatureIO.h"
#include "InfoManage/Job/RvoGlobalParams.h"

#include <limits>
#include <vector>

namespace {

constexpr z64f missing = std::numeric_limits<z64f>::lowest(), h = 0.70710678118654752;

RvoInputFeatureRecord point(zPoint3d64f position) { return {.kind = 0, .position = position}; }
RvoInputFeatureRecord line(zPoint3d64f position, zPoint3d64f direction) {
    return {.kind = 1, .direction = direction, .position = position};
}
RvoInputFeatureRecord plane(zPoint3d64f normal, z64f offset) {
    return {.kind = 3, .direction = normal, .planeOffset = offset};
}

struct Frame {
    zPoint3d64f x = {1, 0, 0}, y = {0, 1, 0}, z = {0, 0, 1}, origin = {};
};
void expectFrame(const RvoTransform3D& m, const Frame& expected, z64s number) {
    const std::pair<zPoint3d64f, zPoint3d64f> axes[] = {{axisX(m), expected.x},
                                                        {axisY(m), expected.y},
                                                        {axisZ(m), expected.z},
                                                        {originOf(m), expected.origin}};
    for (const auto& [axis, wanted] : axes)
        EXPECT_LT(lengthOf(axis - wanted), 1e-12)
            << "case " << number << ": " << axis.x << " " << axis.y << " " << axis.z;
}

TEST(ToolFeatureTest, AlignsToTheElementsOfTheHost) {
    const struct {
        std::vector<RvoInputFeatureRecord> given;
        Frame onElements, atPoint;
    } cases[] = {
        {{}, {}, {}},
        {{point({1, 2, 3})}, {.origin = {1, 2, 3}}, {.origin = {1, 2, 3}}},
        {{point({1, missing, 3})}, {}, {}},
        {{line({0, 5, 0}, {1, 0, 0}), point({2, 0, 0})}, {.origin = {2, 5, 0}}, {.origin = {2, 0, 0}}},
        {{line({0, 0, 0}, {0.6, 0, 0.8})}, {{0.6, 0, 0.8}, {0, 1, 0}, {-0.8, 0, 0.6}}, {}},
        {{line({1, 1, 1}, {0, 0, 1})}, {}, {}},
        // the plane z = -3, the other way round
        {{line({1, 1, 1}, {0, 1, 0}), plane({0, 0, -1}, 3)},
         {{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}, {1, 0, -3}},
         {{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}, {0, 0, -3}}},
        {{plane({0, 0, 1}, 4), point({1, 1, 9})}, {.origin = {1, 1, 4}}, {.origin = {1, 1, 9}}},
        {{plane({0, h, h}, 0)}, {{1, 0, 0}, {0, h, -h}, {0, h, h}}, {{1, 0, 0}, {0, h, -h}, {0, h, h}}},
        // the line is projected into the plane z = 4, and the point onto it
        {{plane({0, 0, 1}, 4), line({7, 0, 0}, {0, 0.6, 0.8}), point({1, 2, 9})},
         {{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}, {7, 2, 4}},
         {{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}, {1, 2, 9}}},
        // a line across the plane gives no direction
        {{plane({0, h, h}, 1), line({}, {0, h, h}), point({1, 2, 3})},
         {.origin = {1, 2, 3}},
         {{1, 0, 0}, {0, h, -h}, {0, h, h}, {1, 2, 3}}},
    };
    for (z64s i = 0; i < z64s(std::size(cases)); ++i) {
        FeatureJob element;
        for (const RvoInputFeatureRecord& record : cases[i].given)
            ASSERT_EQ(RvoGlobalParams_AddInputFeature(element.params(), &record), 1);
        RvoTransform3D frame;
        ASSERT_EQ(RvoElement_TransformUsingFeatures(element, &frame), 1);
        expectFrame(frame, cases[i].onElements, i);
        ASSERT_EQ(RvoElement_TransformUsingFeaturesNew(element, &frame, 0, 0), 1);
        expectFrame(frame, cases[i].atPoint, i);
    }
}

TEST(ToolFeatureTest, ReversesLinesAndPlanes) {
    FeatureJob element;
    const RvoInputFeatureRecord ground = plane({0, 0, 1}, 4), edge = line({}, {1, 0, 0});
    RvoTransform3D frame;
    ASSERT_EQ(RvoGlobalParams_AddInputFeature(element.params(), &ground), 1);
    ASSERT_EQ(RvoElement_TransformUsingFeaturesNew(element, &frame, 0, 1), 1);
    expectFrame(frame, {{1, 0, 0}, {0, -1, 0}, {0, 0, -1}, {0, 0, 4}}, 0);
    ASSERT_EQ(RvoGlobalParams_AddInputFeature(element.params(), &edge), 1);
    ASSERT_EQ(RvoElement_TransformUsingFeaturesNew(element, &frame, 1, 0), 1);
    expectFrame(frame, {{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, 4}}, 1);
}

}
