// Bands of a part between fixed ones, which sensors around it see.
#include "ElementTree/BandsJob.h"
#include "GoodParts.h"

namespace {

// They stand on a ground or float above one. The regions show some of that beside them.
TEST(GoodParts, Bands) {
    measureGoodParts([](GoodPart& part) {
        const z64f width = part.between(1, 3), height = part.between(2, 5);
        const BandsLayout layout = {.tilt = part.happens(0.5) ? 0.0 : part.between(5, 30),
                                    .band = {width, part.between(15, 50), 2 * height},
                                    .ground = part.happens(0.5) ? 0.0 : -6.0,
                                    .region = {width + part.between(3, 8), part.between(18, 28)},
                                    .width = part.happens(0.5) ? width : 0};
        const std::vector<z64f> sensors[] = {{0, 90, 180}, {0, 120, 240}, {0, 90, 180, 270}};
        BandsJob job(sensors[part.oneOf(3)], RvoCommand_AffineMapsExternal, layout);
        job.scan.seed = part.scan.seed;
        job.scan.part = RvoGeomCommon_Transform3d({.Z = -height}); // the regions lie at their tops
        job.scan.noise = part.between(0.001, 0.005);
        job.scan.missing = part.between(0, 0.03);
        const z64f turn = part.between(-1, 1), x = part.between(-0.5, 0.5), y = part.between(-0.5, 0.5),
                   c = std::cos(turn * radiansPerDegree), s = std::sin(turn * radiansPerDegree);
        job.place(turn, x, y);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        const RvoCoordinate found = RvoElementItem_Coordinate(job.item);
        const bool isFound = RvoElementItem_IsMeasured(job.item);
        const z64f missing = std::numeric_limits<z64f>::lowest();
        const z64f turned = (found.C + turn) * radiansPerDegree,
                   half = std::min(layout.band.y, layout.region.y) / 2;
        part.expect("x", isFound ? found.X : missing, x * c + y * s, 0.05); // pixels are 0.1 mm wide
        part.expect("y", isFound ? found.Y : missing, y * c - x * s, 0.05);
        part.expect("their ends turned by", isFound ? turned * half : missing, 0, 0.05);
        part.expectNoMessage(RvoGlobalParams_ErrorMessage(RvoElement_GlobalParams(job)));
    });
}

}
