// What the planar contour tool leaves besides its results: contours that the host draws, and a sensor's data.
#include "ProfileGeometry/RvoPlanarContour.x.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "Platform/Numbers.h"
#include "Platform/zDataTree.h"
#include "Platform/zFile.h"
#include "Platform/zThread.h"

namespace planarContour {

namespace {

// ---- contours

enum PointKind : z32s { emptyContour, firstPoint, lastPoint, otherPoint };

struct Mean {
    z64f x = 0, y = 0, weight = 0;
};

// The mean place of a band's points in each pixel of its length. Empty ones repeat the one before.
zResult findContour(const RvoPlanarContour* tool, const Sensor& sensor, z32s face, Buffer<Mean>& contour) {
    const Band& band = sensor.bands[face];
    TRY(contour.allocate(band.length));
    for (const zArray1* points : {sensor.measured.get(), sensor.reference.get()})
        for (const BandPoint& p : itemsOf<BandPoint>(points)) {
            if (p.face != face || !p.counts()) continue;
            const z64f along =
                band.direction.x * (p.x - band.centre.x) + band.direction.y * (p.y - band.centre.y);
            const z64s place = toInt64(z64f(band.length / 2) + along / tool->scale.y);
            if (place < 0 || place >= band.length) continue;
            Mean& mean = contour[place];
            mean = {mean.x + p.weight * p.x, mean.y + p.weight * p.y, mean.weight + p.weight};
        }
    for (Mean& mean : contour)
        if (mean.weight > 0) mean = {mean.x / mean.weight, mean.y / mean.weight, 1};
    for (z64s i = 1; i < contour.size(); ++i)
        if (!contour[i].weight) contour[i] = contour[i - 1];
    for (z64s i = contour.size() - 2; i >= 0; --i)
        if (!contour[i].weight) contour[i] = contour[i + 1];
    return 1;
}

zResult handOver(RvoElementItem* item, const Buffer<RvoProfilePoint>& points, const zPoint3d64f& size) {
    Owned<zArray1> profile;
    TRY(makeArray<RvoProfilePoint>(profile, points.size()));
    std::copy(points.begin(), points.end(), itemsOf<RvoProfilePoint>(profile.get()).begin());
    TRY(RvoElementItem_SetProfileData(item, profile.release(), RvoItemDataType_ProfilePoint));
    item->block.Dimension = size;
    TRY(RvoElementItem_SetDisplayStatus(item, 1));
    return RvoElementItem_SetMeasureStatus(item, 1);
}

// ---- data

struct NamedValue {
    const char* key;
    z64f value;
};

zResult addBand(zDataTree* tree, zDataItem* root, z32s number, const Band& band) {
    zText64 key;
    TRY(zStrPrintf(key, sizeof key, "Contour%d\\Length", number));
    TRY(zDataTree_SetChild32s(tree, root, key, band.length));
    const auto &c = band.centre, &d = band.direction;
    for (const NamedValue& entry : {NamedValue{"Center\\x", c.x},
                                    {"Center\\y", c.y},
                                    {"Center\\z", c.z},
                                    {"Normal\\x", d.x},
                                    {"Normal\\y", d.y},
                                    {"Normal\\z", d.z}}) {
        TRY(zStrPrintf(key, sizeof key, "Contour%d\\%s", number, entry.key));
        TRY(zDataTree_SetChild64f(tree, root, key, entry.value));
    }
    return 1;
}

zResult fillTree(const Sensor& sensor, zDataTree* tree) {
    zDataItem* root = nullptr;
    TRY(zDataTree_Add(tree, nullptr, "RvoSidePyramidSensorCal", &root));
    TRY(zDataTree_SetChild64s(tree, root, "MeausreTimeStamp", zDateTime_Now()));
    const RvoTransform3D& m = sensor.pose;
    const zPoint3d64f &c = sensor.centre, &n = sensor.normal;
    const NamedValue values[] = {
        {"Pose\\Transform\\xx", m.r00}, {"Pose\\Transform\\xy", m.r01}, {"Pose\\Transform\\xz", m.r02},
        {"Pose\\Transform\\xt", m.tx},  {"Pose\\Transform\\yx", m.r10}, {"Pose\\Transform\\yy", m.r11},
        {"Pose\\Transform\\yz", m.r12}, {"Pose\\Transform\\yt", m.ty},  {"Pose\\Transform\\zx", m.r20},
        {"Pose\\Transform\\zy", m.r21}, {"Pose\\Transform\\zz", m.r22}, {"Pose\\Transform\\zt", m.tz},
        {"Reference\\Center\\x", c.x},  {"Reference\\Center\\y", c.y},  {"Reference\\Center\\z", c.z},
        {"Reference\\Normal\\x", n.x},  {"Reference\\Normal\\y", n.y},  {"Reference\\Normal\\z", n.z}};
    for (const auto& [key, value] : values) TRY(zDataTree_SetChild64f(tree, root, key, value));
    const struct {
        const char* key;
        z64s value;
    } counts[] = {{"ReferenceCount", zArray_Count(sensor.reference)},
                  {"MeasurementCount", zArray_Count(sensor.measured)},
                  {"ReferenceMask", sensor.referenceMask},
                  {"MeasurementMask", sensor.measuredMask},
                  {"ContourCount", sensor.bandCount}};
    for (const auto& [key, value] : counts) TRY(zDataTree_SetChild32s(tree, root, key, z32s(value)));
    for (z32s i = 0; i < sensor.bandCount; ++i) TRY(addBand(tree, root, i, sensor.bands[i]));
    TRY(zDataTree_SetChildData(tree, root, "ReferenceData", sensor.reference));
    return zDataTree_SetChildData(tree, root, "MeasurementData", sensor.measured);
}

}

// The contours go into two items: as they were measured, and where the motion brings them.
zResult showProfiles(RvoPlanarContour* tool, bool& found) {
    const Items<RvoElementItem*> references = referencesOf(*tool->item);
    RvoElementItem* const group = references.count ? references[0] : nullptr;
    if (!group || group->block.Type != RvoItemType_Group || group->block.Command != RvoCommand_GroupContours)
        return 1;
    RvoElementItem* const items[] = {RvoElementItem_ReferenceItem(group, RvoItemType_Contour, 0, 0),
                                     RvoElementItem_ReferenceItem(group, RvoItemType_Contour, 0, 1)};
    if (!items[0] || !items[1]) return 1;
    if (!planarContourItem::showsProfiles.of(tool->item)) {
        for (RvoElementItem* item : items) TRY(RvoElementItem_SetProcessStatus(item, 1));
        return 1;
    }
    Buffer<RvoProfilePoint> measured, moved;
    Buffer<Mean> contour;
    z32s number = 0;
    zPoint64f low = {}, high = {};
    for (z32s s = 0; s < tool->sensorCount; ++s) {
        const Sensor& sensor = tool->sensors[s];
        for (z32s face = 0; face < sensor.bandCount; ++face, ++number) {
            TRY(findContour(tool, sensor, face, contour));
            const bool isEmpty = !contour.empty() && !contour[0].weight;
            for (z64s i = 0; i < contour.size(); ++i) {
                const z32s kind = isEmpty                   ? emptyContour
                                  : i == 0                  ? firstPoint
                                  : i == contour.size() - 1 ? lastPoint
                                                            : otherPoint;
                zPoint64f p = {contour[i].x, contour[i].y};
                const auto add = [&](Buffer<RvoProfilePoint>& points) {
                    return points.append({z32f(p.x), z32f(p.y), 0, z32f(sensor.normal.x),
                                          z32f(sensor.normal.y), 0, number, kind});
                };
                TRY(add(measured));
                if (sensor.bands[face].plane != referencePlane) p = tool->motion.apply(p.x, p.y);
                TRY(add(moved));
                low = {std::min(low.x, p.x), std::min(low.y, p.y)};
                high = {std::max(high.x, p.x), std::max(high.y, p.y)};
            }
        }
    }
    found = !measured.empty();
    if (!found) return 1;
    const zPoint3d64f size = {high.x - low.x, high.y - low.y, 0};
    TRY(handOver(items[0], measured, size));
    return handOver(items[1], moved, size);
}

// Into the sensor's file for temporary data, when it has a name.
zResult storeBands(RvoPlanarContour* tool, bool& found) {
    const char* const path = RvoSensorConfig_TempName(tool->config, tool->sensorIndex);
    if (!path || !*path) return 1;
    Owned<zDataTree> tree;
    TRY(zDataTree_Construct(tree.out(), nullptr));
    TRY(fillTree(tool->sensor(), tree));
    found = renewFile(path, [&](const char* newPath) {
                return zDat6Serializer_SaveCompressed(tree, newPath, 1, -3);
            }) == 1;
    return 1;
}

}
