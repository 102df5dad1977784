// The items that the segmentation makes of its parts.
#include "ElementTree/RVOElement.h"
#include "InfoManage/Items/SegmentationItem.h"
#include "Platform/Numbers.h"
#include "SurfaceGeometry/PartsOnTable/RvoGeomSegment.x.h"
#include "Utilities/Names/RVOElemUtilities.h"

namespace {

// A contour has a radius for each of many directions from the centre.
struct Ray {
    z64f weight = 0, radius = 0;
};

// Adds the border pixels to the rays near them.
void collectBorder(Segmentation& run, const Buffer<z64s>& firstRay, Buffer<Ray>& rays) {
    const z64f pitch = run.rowPitch();
    visitBorder(run, [&](SegmentPart& part, z64s y, z64s x) {
        const z64s index = &part - run.parts.data(), first = firstRay[index],
                   count = firstRay[index + 1] - first;
        const z64f u = z64f(x) - part.centreX, v = z64f(y) * pitch - part.centreY,
                   distance = std::hypot(u, v);
        const z64f direction = std::atan2(v, u);
        if (count < 3 || distance < part.ellipseRadius(direction) / 2) return; // in a hole
        const z64f place = direction / (2 * std::numbers::pi) * z64f(count) + z64f(count);
        const z64s reach = z64s(z64f(count) / std::numbers::pi / (distance + 0.1) + 1);
        for (z64s i = z64s(place) - reach; i <= z64s(place) + reach; ++i) {
            const z64f away = z64f(i) - place, weight = 1 / (1 + 4 * away * away);
            Ray& ray = rays[first + (i % count + count) % count];
            ray.weight += weight;
            ray.radius += weight * distance;
        }
    });
}

// Makes the contour, in pixels with the radius as z: the ellipse, or the border smoothed `passes` times.
zResult makeContour(const Segmentation& run, const SegmentPart& part, Ray* rays, z64s count, bool isRefined,
                    z32s passes, Owned<zArray1>& contour) {
    const auto directionOf = [=](z64s i) { return 2 * std::numbers::pi * z64f(i) / z64f(count); };
    Buffer<z64f> radii, old; // how far the border lies outside of the ellipse
    TRY(radii.allocate(count));
    TRY(old.allocate(count));
    if (isRefined) {
        z64s last = count - 1;
        while (last > 0 && rays[last].weight <= 0) --last;
        for (z64s i = 0; i < count; ++i) {
            if (rays[i].weight > 0) last = i;
            if (rays[last].weight > 0)
                radii[i] = rays[last].radius / rays[last].weight - part.ellipseRadius(directionOf(last));
        }
        for (z32s pass = 0; pass < 2 * passes; ++pass) {
            std::swap(radii, old);
            for (z64s i = 0; i < count; ++i)
                radii[i] = (old[(i + count - 1) % count] + old[i] + old[(i + 1) % count]) / 3;
        }
    }
    TRY(makeArray<zPoint3d32f>(contour, count));
    const Items<zPoint3d32f> points = itemsOf<zPoint3d32f>(contour.get());
    for (z64s i = 0; i < count; ++i) {
        const z64f direction = directionOf(i), radius = radii[i] + part.ellipseRadius(direction);
        const z64f x = part.centreX + radius * std::cos(direction),
                   y = (part.centreY + radius * std::sin(direction)) / run.rowPitch();
        points[i] = {z32f(std::clamp(x, 0.0, z64f(run.labels().columns - 1))),
                     z32f(std::clamp(y, 0.0, z64f(run.labels().rows - 1))), z32f(radius)};
    }
    return 1;
}

// How far apart the sides of a part's box lie, in columns. The outermost pixels of a side that runs along the
// pixels lie up to one of them before it; where it runs aslant across some, the outermost lie on it.
zPoint64f sidesOf(const Segmentation& run, const SegmentPart& part) {
    const z64f cosine = std::abs(part.cosine), sine = std::abs(part.sine),
               slope = std::min(cosine, sine) / std::max(cosine, sine), along = part.length(),
               across = part.width();
    const auto add = [&](z64f distance, z64f length, z64f pixel) {
        const z64f same = std::max(1 - slope * length / pixel, 0.0);
        return distance + same * same * pixel;
    };
    const bool isAlongX = cosine > sine;
    return {add(along, across, isAlongX ? 1 : run.rowPitch()),
            add(across, along, isAlongX ? run.rowPitch() : 1)};
}

zResult addItem(RvoElement* element, RvoElementItem* parent, const char* name, z32s number, z32s type,
                RvoElementItem** item) {
    char label[64];
    TRY(RVOElemUtilities_SetItemLabel(RvoElementItem_Label(parent), name, label, sizeof label, number));
    TRY(RvoElement_AddElementItem(element, item, label, type));
    TRY(RvoElementItem_SetDynamic(*item, 1));
    (*item)->block.SensorIndex = parent->block.SensorIndex;
    return RvoElementItem_SetItemUsed(*item, 1);
}

zResult addVolume(const Segmentation& run, const SegmentPart& part, RvoElement* element,
                  Owned<zArray1>& contour) {
    const zPoint3d64f &scale = run.scale, &offset = run.offset;
    const z64f degrees = part.angle * 180 / std::numbers::pi, pixelArea = scale.x * scale.y;
    const z8u display = run.item->block.DisplayMode;
    RvoElementItem* volume = nullptr;
    TRY(addItem(element, run.item, "Volume", RvoElementItem_RefItemCount(run.item) + 1, RvoItemType_Volume,
                &volume));
    volume->block.Coordinate = {
        .X = part.centreX * scale.x + offset.x,
        .Y = part.centreY * scale.x + offset.y,
        .A = part.pixels * pixelArea,
        .B = part.counted > 0 ? part.heights / part.counted * part.pixels * pixelArea * scale.z : 0,
        .C = degrees};
    volume->block.Dimension = {part.major * scale.x, part.minor * scale.x, part.top * scale.z};
    TRY(RvoElementItem_SetMeasureStatus(volume, !part.isCut));
    if (contour) {
        TRY(RvoElementItem_SetProfileData(volume, contour.release(), RvoItemDataType_zPoint3d32f));
        if (display == RvoDisplayMode_Outline || display == RvoDisplayMode_Profile) {
            TRY(RvoElementItem_CreateContourFromProfile(volume, &scale, &offset,
                                                        display == RvoDisplayMode_Outline ? 10 : 1));
            volume->block.DisplayMode = display;
        }
    }
    TRY(RvoElementItem_AddChildItem(run.item, volume));

    RvoElementItem* region = nullptr;
    TRY(addItem(element, volume, "Region", 0, RvoItemType_Region, &region));
    TRY(RvoElementItem_SetCommand(region, RvoCommand_RegionAround));
    const z64f along = (part.left + part.right) / 2, across = (part.low + part.high) / 2;
    region->block.Coordinate = {
        .X = (part.centreX + part.cosine * along - part.sine * across) * scale.x + offset.x,
        .Y = (part.centreY + part.sine * along + part.cosine * across) * scale.x + offset.y,
        .Z = offset.z,
        .C = part.boxAngle * 180 / std::numbers::pi};
    const zPoint64f sides = sidesOf(run, part);
    region->block.Dimension = {sides.x * scale.x, sides.y * scale.x, part.top * scale.z};
    TRY(RvoElementItem_SetMeasureStatus(region, 1));
    TRY(RvoElementItem_AddChildItem(volume, region));
    TRY(RvoElementItem_SetRefItemCount(volume, 1));
    if (display == RvoDisplayMode_Region) {
        region->block.DisplayMode = RvoDisplayMode_Region;
        TRY(RvoElementItem_CreateRegionRectangle(region));
    }
    return RvoElementItem_SetRefItemCount(run.item, z32s(referencesOf(*run.item).count));
}

}

zResult writeVolumes(Segmentation& run, RvoElement* element) {
    const RvoElementItemParams& block = run.item->block;
    const z32s passes =
        toInt32(std::clamp(segmentationItem::smoothing.in(block) / run.scale.x / 2 + 1, 0.0, 500.0));
    Buffer<z64s> firstRay;
    TRY(firstRay.allocate(run.parts.size() + 1));
    for (z64s i = 0; i < run.parts.size(); ++i) {
        const SegmentPart& part = run.parts[i];
        firstRay[i + 1] = firstRay[i] + z64s(part.minor * std::numbers::pi + (part.major - part.minor) * 2);
    }
    Buffer<Ray> rays;
    TRY(rays.allocate(firstRay[run.parts.size()] + 1));
    if (segmentationItem::followsBorder.in(block)) collectBorder(run, firstRay, rays);
    for (z64s i = 0; i < run.parts.size(); ++i) {
        Owned<zArray1> contour;
        const z64s count = firstRay[i + 1] - firstRay[i];
        if (count >= 3)
            TRY(makeContour(run, run.parts[i], &rays[firstRay[i]], count,
                            segmentationItem::followsBorder.in(block) != 0, passes, contour));
        TRY(addVolume(run, run.parts[i], element, contour));
    }
    return 1;
}
