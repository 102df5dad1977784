// A job in which sensors stand around a part. Each looks at a fixed band, and at one of the part beside it.
#pragma once

#include "ElementTree/Job.h"
#include "SimulatedScan.h"

struct BandsLayout {
    z64f tilt = 20;        // of the sensors, outwards
    Box band = {2, 24, 4}; // standing on z = 0
    z64f ground = -6;
    zPoint64f region = {8, 26}; // of each band
    z64f width = 2;             // of the bands, as the job is told; 0: nothing
};

class BandsJob : public Job {
public:
    static constexpr z64f radius = 100, apart = 16; // mm: of the sensors about the origin, and of the bands
    static constexpr z64f turned = 0.7;             // of the sensors, against the bands

    BandsJob(const std::vector<z64f>& sensorDirections, z32s command, const BandsLayout& layout = {})
        : layout_(layout), count_(z32s(sensorDirections.size())) {
        scan.sensors.clear();
        for (const z64f direction : sensorDirections) {
            const zPoint64f along = alongOf(direction);
            scan.sensors.push_back({.pose = {.X = radius * along.x,
                                             .Y = radius * along.y,
                                             .A = layout.tilt,
                                             .B = direction,
                                             .C = direction + turned}});
            directions_.push_back(direction);
        }
        RvoElementItem* const contours[] = {add(RvoItemType_Contour, 0), add(RvoItemType_Contour, 0)};
        measured = contours[0];
        moved = contours[1];
        item = add(RvoItemType_Transform, command,
                   {add(RvoItemType_Group, RvoCommand_GroupContours, {measured, moved})});
        for (z32s s = 0; s < count_; ++s) {
            RvoElementItem* const planes[] = {addPlane(-apart / 2), addPlane(apart / 2)};
            groups.push_back(add(RvoItemType_Group, RvoCommand_GroupPlaneLines, {planes[0], planes[1]}));
            EXPECT_EQ(RvoElementItem_AddChildItem(item, groups.back()), 1);
        }
        RvoElementItem_SetFilterWidth(item, apart);
        RvoElementItem_SetDecision2(item, 1);
    }

    // The part is turned about the origin (degrees) and then shifted.
    void place(z64f turn, z64f x, z64f y) {
        const zPoint64f c = alongOf(turn);
        scan.clear();
        for (const z64f direction : directions_) {
            const zPoint64f along = alongOf(direction);
            const z64f fixed = radius - apart / 2, free = radius + apart / 2;
            scan.add(layout_.band, {.X = fixed * along.x, .Y = fixed * along.y, .C = direction});
            scan.add(layout_.band, {.X = free * (c.x * along.x - c.y * along.y) + x,
                                    .Y = free * (c.y * along.x + c.x * along.y) + y,
                                    .C = direction + turn});
        }
        scan.add(Plane{}, {.Z = layout_.ground});
        scan.feed(get());
    }

    SimulatedScan scan;
    RvoElementItem* item = nullptr;
    RvoElementItem *measured = nullptr, *moved = nullptr;
    std::vector<RvoElementItem*> groups;

private:
    static zPoint64f alongOf(z64f degrees) {
        return {std::cos(degrees * radiansPerDegree), std::sin(degrees * radiansPerDegree)};
    }
    RvoElementItem* addPlane(z64f x) {
        RvoElementItem* const region = add(RvoItemType_Region, RvoCommand_RegionMask);
        RvoElementItem_SetCoordinate(region, {.X = x});
        RvoElementItem_SetDimension(region, {layout_.region.x, layout_.region.y, 0});
        RvoElementItem_SetDecision(region, 1);
        RvoElementItem_SetDeviation(region, 1);
        RvoElementItem* const plane = add(RvoItemType_Plane, RvoCommand_PlaneLine, {region});
        RvoElementItem_SetAngleMin(plane, layout_.width);
        return plane;
    }

    BandsLayout layout_;
    z32s count_;
    std::vector<z64f> directions_;
};
