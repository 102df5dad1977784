// A template is made of a part, and the part is found where it lies next.
#include "Sweep.h"

namespace {

TEST(FeatureMatchingSweep, PartsAreBroughtBackToTheirTemplate) {
    SimulatedScan scan;
    scan.sensors[0].columns = 300, scan.sensors[0].rows = 240;
    scan.noise = 0.005;
    scan.add(Relief{[](z64f x, z64f y) {
        const bool isBore = std::hypot(x - 6, y - 2) < 2 || std::hypot(x + 6, y + 1) < 1.5;
        return std::abs(x) < 11 && std::abs(y) < 8 && !isBore ? 2.0 : 0.0;
    }});
    Sweep sweep(scan);
    sweep.run([](SweptJob& job) {
        const RvoTransform3D first = job.scan.part, motion = RvoGeomCommon_Transform3d(
                                                        RvoCoordinate{.X = 0.5, .Y = -0.4, .Z = 0.2, .C = 2});
        RvoElementItem* const plane =
            job.add(RvoItemType_Plane, RvoCommand_PlaneDetect, {job.region(0, 0, 6, 14)});
        RvoElementItem* const bores[] = {
            job.add(RvoItemType_Circle, RvoCommand_CircleHole, {job.region(6, 2, 7, 7)}),
            job.add(RvoItemType_Circle, RvoCommand_CircleHole, {job.region(-6, -1, 7, 7)})};
        RvoElementItem* const group =
            job.add(RvoItemType_Group, RvoCommand_GroupCircles, {bores[0], bores[1]});
        RvoElementItem* const match =
            job.add(RvoItemType_Transform, RvoCommand_FeatureMatching, {plane, group});
        for (const z32s option : {RvoMatchingOption_CreateTemplate, RvoMatchingOption_ReferToTemplate}) {
            if (option == RvoMatchingOption_ReferToTemplate) job.scan.part = first * motion;
            job.apply([&] {
                RvoGlobalParams_SetMatchingOption(job.params(), option, 1);
                job.feed();
            });
        }
        const RvoTransform3D sensor = rigidInverse(RvoGeomCommon_Transform3d(job.scan.sensors.back().pose));
        const auto miss = [&](RvoElementItem* own) {
            const RvoTransform3D back = RvoGeomCommon_Transform3d(RvoElementItem_Coordinate(own));
            z64f worst = 0;
            for (const zPoint3d64f corner : {zPoint3d64f{-11, -8, 2}, {11, -8, 2}, {11, 8, 2}, {-11, 8, 2}})
                worst = std::max(worst, lengthOf(pointToOuter(back * sensor * job.scan.part, corner) -
                                                 pointToOuter(sensor * first, corner)));
            return worst;
        };
        job.expect("corners", match, miss, 0, 0.03);
    });
}

}
