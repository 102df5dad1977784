// Elements drawn on a section, on parts and scans as they really are.
#include "Sweep.h"

#include "ElementTree/RVOElementIO.h"

namespace {

// A round ridge on a face: an arc of 120 degrees between two straight lines.
constexpr z64f radius = 6, rise = 3, halfWidth = 5.196152;
z64f ridge(z64f x, z64f) { return std::abs(x) < halfWidth ? std::sqrt(radius * radius - x * x) - rise : 0; }
// Another part: as wide and high, but with an edge, and without the face.
z64f roof(z64f x, z64f) { return std::abs(x) < halfWidth ? rise - std::abs(x) * rise / halfWidth : -20; }

SimulatedScan scanOf(const Relief& relief) {
    SimulatedScan scan;
    scan.sensors[0].columns = 300, scan.sensors[0].rows = 60;
    scan.noise = 0.005;
    scan.add(relief);
    return scan;
}

class Section {
public:
    explicit Section(SweptJob& job)
        : job_(job), frame_(job.place() * transformOf({1, 0, 0}, {0, 0, 1}, {0, -1, 0})) {
        item = job.add(RvoItemType_Contour, RvoCommand_ContourSection);
        RvoElementItem_SetCoordinate(item, RvoGeomCommon_CoordinateParams(frame_));
        RvoElementItem_SetDimension(item, {30, 20, 0});
    }
    // An element between two points of the section, with the outside to the right.
    RvoElementItem* draw(z32s type, z32s command, std::initializer_list<zPoint64f> ends,
                         std::initializer_list<zPoint64f> outsides) {
        RvoElementItem* const element = job_.add(type, command);
        EXPECT_EQ(RvoElementItem_AddChildItem(item, element), 1);
        for (z64u i : {0, 1}) {
            RvoElementItem* const mark =
                job_.add(RvoItemType_Point, i ? RvoCommand_PointContourEnd : RvoCommand_PointContourStart);
            const zPoint64f p = ends.begin()[i], outside = outsides.begin()[i];
            const zPoint3d64f at = pointToOuter(frame_, {p.x, p.y, 0});
            RvoCoordinate place = {.X = at.x, .Y = at.y, .Z = at.z};
            RvoGeomCommon_AngleFromNormal(&place.A, &place.B,
                                          vectorToOuter(frame_, {outside.x, outside.y, 0}));
            RvoElementItem_SetCoordinate(mark, place);
            EXPECT_EQ(RvoElementItem_AddChildItem(element, mark), 1);
        }
        return element;
    }
    RvoElementItem* item;

private:
    SweptJob& job_;
    RvoTransform3D frame_;
};

TEST(SectionSweep, RidgesAndFaces) {
    Sweep sweep(scanOf(Relief{ridge}), scanOf(Relief{roof}));
    sweep.run([](SweptJob& job) {
        Section section(job);
        RvoElementItem* const arc = section.draw(RvoItemType_Circle, RvoCommand_CircleFromContour,
                                                 {{4.5, 0.97}, {-4.5, 0.97}}, {{0.75, 0.66}, {-0.75, 0.66}});
        RvoElementItem* const face =
            section.draw(RvoItemType_Line, RvoCommand_LineFromContour, {{-6, 0}, {-11, 0}}, {{0, 1}, {0, 1}});
        job.apply([&] {
            job.scan.feed(job, false);
            EXPECT_EQ(RvoElement_CreateBcdFromHeightMap(job, 0, 0, 0), 1);
            EXPECT_EQ(RvoElement_AttachElementMapToBcdFile(job), 1);
        });
        job.expect("diameter", arc, RvoElementItem_DimensionX, 2 * radius, 0.05);
        job.expectAt("centre", arc, {0, 0, -rise}, 0.05);
        job.expectAxis("face", face, {1, 0, 0}, 0.2);
    });
}

}
