#include "MeasureMarks/Marks/RvoImageMarkers.h"

#include "DataManage/RVOElementSurfaceData.x.h"
#include "InfoManage/Items/MarkItem.h"
#include "InfoManage/Job/RvoGlobalParams.x.h"
#include "MeasureFeature/RvoElemFeature.h"
#include "MeasureMarks/Marks/RvoMarksDetection.x.h"
#include "MeasureMarks/RvoImageConvert.x.h"
#include "Platform/Class.h"

#include <algorithm>
#include <cmath>
#include <numbers>

struct RvoImageMarkers : zObject {};
DEFINE_CLASS(RvoImageMarkers)

namespace {

// The order of the marks, by the item's code.
struct Order {
    z64f RvoMark::*key;
    bool isDescending;
};
constexpr Order orders[] = {{&RvoMark::markScore, true}, {&RvoMark::markScore, false},
                            {&RvoMark::radius, false},   {&RvoMark::radius, true},
                            {&RvoMark::markX, false},    {&RvoMark::markX, true},
                            {&RvoMark::markY, false},    {&RvoMark::markY, true}};

struct ListedValue {
    z32s featureType;
    z64f RvoMark::*value;
};
constexpr ListedValue listedValues[] = {{RvoFeatureType_Radius, &RvoMark::radius},
                                        {RvoFeatureType_PositionX, &RvoMark::markX},
                                        {RvoFeatureType_PositionY, &RvoMark::markY},
                                        {RvoFeatureType_PositionZ, &RvoMark::markZ},
                                        {RvoFeatureType_ScoringRate, &RvoMark::markScore}};

void sortMarks(const Items<RvoMark>& marks, z32s code) {
    if (code < 0 || code >= z32s(std::size(orders))) return;
    const Order order = orders[code];
    std::stable_sort(marks.begin(), marks.end(), [&](const RvoMark& a, const RvoMark& b) {
        return order.isDescending ? a.*order.key > b.*order.key : a.*order.key < b.*order.key;
    });
}

// Gives the outline its size and direction in the unit of the positions: pixels needn't be square.
void scaleOutline(RvoMark& mark, const zPoint3d64f& scale) {
    const z64f angle = mark.angleDegrees * std::numbers::pi / 180, c = std::cos(angle), s = std::sin(angle);
    const zPoint64f u = {mark.axisA * c * scale.x, mark.axisA * s * scale.y};
    const zPoint64f v = {-mark.axisB * s * scale.x, mark.axisB * c * scale.y};
    const z64f turn =
        std::atan2(2 * (u.x * v.x + u.y * v.y), u.x * u.x + u.y * u.y - v.x * v.x - v.y * v.y) / 2;
    const z64f ct = std::cos(turn), st = std::sin(turn);
    const zPoint64f a = {u.x * ct + v.x * st, u.y * ct + v.y * st},
                    b = {v.x * ct - u.x * st, v.y * ct - u.y * st};
    mark.axisA = std::hypot(a.x, a.y);
    mark.axisB = std::hypot(b.x, b.y);
    mark.angleDegrees = std::atan2(a.y, a.x) * 180 / std::numbers::pi;
}

// Lengths in pictures are pixels, whatever unit a scan's had.
zResult setUnit(RvoElemFeature* feature, bool isScan) {
    const z32s unit = RvoElemFeature_Unit(feature);
    if (unit == RvoUnit_None || (unit != RvoUnit_Points) == isScan) return 1;
    return RvoElemFeature_SetUnit(feature, isScan ? RvoUnit_Millimetre : RvoUnit_Points);
}

// Several marks have a list of values. The first one's is that of the feature.
zResult fillFeature(RvoElemFeature* feature, const Items<RvoMark>& marks, bool isScan) {
    const z32s type = RvoElemFeature_Type(feature);
    const zBool isMeasured = marks.count > 0;
    if (type == RvoFeatureType_Count) {
        TRY(RvoElemFeature_SetValue(feature, z64f(marks.count)));
        return RvoElemFeature_SetMeasureStatus(feature, isMeasured);
    }
    for (const ListedValue& listed : listedValues) {
        if (listed.featureType != type) continue;
        // The list isn't stored with the job.
        if (!RvoElemFeature_UseArrayedValues(feature)) TRY(RvoElemFeature_SetUseArrayedValues(feature, 1));
        zArrayList* const values = RvoElemFeature_ValueList(feature);
        TRY(zArrayList_Clear(values));
        for (const RvoMark& mark : marks) TRY(zArrayList_Add(values, &(mark.*listed.value)));
        if (isMeasured) {
            TRY(setUnit(feature, isScan));
            TRY(RvoElemFeature_SetValue(feature, marks[0].*listed.value));
        }
        return RvoElemFeature_SetMeasureStatus(feature, isMeasured);
    }
    return 1;
}

// Without marks nothing is measured, and nothing of an earlier image stays.
zResult writeResult(RvoElementItem* item, Owned<zArrayList>& list, const zPoint3d64f* sensorScale) {
    const Items<RvoMark> marks = itemsOf<RvoMark>(list.get());
    sortMarks(marks, markItem::order.of(item));
    if (sensorScale)
        for (RvoMark& mark : marks) scaleOutline(mark, *sensorScale);
    for (RvoElemFeature* feature : itemsOf<RvoElemFeature*>(RvoElementItem_FeatureTab(item)))
        if (feature && RvoElemFeature_IsUsed(feature))
            TRY(fillFeature(feature, marks, sensorScale != nullptr));

    TRY(RvoElementItem_SetExtraParams(item, list.release()));
    TRY(RvoElementItem_SetOutputData(item, nullptr));
    TRY(RvoElementItem_CreateEllipseContourArray(item));
    if (sensorScale) // the outlines were moved from the corner of a pixel to its middle
        for (zPoint3d32f& point : itemsOf<zPoint3d32f>(RvoElementItem_OutputData(item))) {
            point.x -= 0.5f;
            point.y -= 0.5f;
        }
    TRY(RvoElementItem_SetRefItemCount(item, z32s(marks.count)));
    TRY(RvoElementItem_SetDisplayMode(item, RvoDisplayMode_Outline));
    return RvoElementItem_SetMeasureStatus(item, marks.count > 0);
}

}

zResult RvoImageMarkers_Construct(RvoImageMarkers** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

zResult RvoImageMarkers_Run(RvoImageMarkers* tool, RvoElementItem* item) {
    CHECK(tool);
    RVOElementSurfaceData* const surface = item ? RvoElementItem_Surface(item) : nullptr;
    if (!surface || !RVOElementSurfaceData_GlobalParams(surface)) return 1;
    RvoJobQueue* const queue = RVOElementSurfaceData_JobQueue(surface);
    const z32s sensor = std::max(RvoElementItem_SensorIndex(item), 0);
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, sensor));
    TRY(RVOElementSurfaceData_SetFrameIndex(surface, 0));

    Owned<RvoMarksDetection> detector;
    TRY(RvoMarksDetection_Construct(detector.out(), nullptr));
    TRY(RvoMarksDetection_SetjobQueue(detector, queue));
    TRY(RvoMarksDetection_SetSurfaceData(detector, surface));
    TRY(RvoMarksDetection_SetScoreThreshold(detector, markItem::leastScore.of(item)));
    Owned<zArrayList> marks;
    TRY(writeResult(item, marks, nullptr)); // stands when this image can't be searched
    zArray2* const heights = RVOElementSurfaceData_HeightMap(surface);
    zArray2* const mask = RVOElementSurfaceData_MaskMap(surface);
    zArray2* const greys = RVOElementSurfaceData_IntensityMap(surface);
    const bool isSensor = RVOElementSurfaceData_WorkingDataExists(surface) && heights && mask && greys &&
                          !isNewerThanScan(surface, *cameraFrame(surface, 0, 0));
    const zPoint3d64f scale = RVOElementSurfaceData_Scale(surface, sensor);
    if (isSensor) {
        const zPoint3d64f offset = RVOElementSurfaceData_Offset(surface, sensor);
        TRY(RvoMarksDetection_SetScale(detector, &scale));
        TRY(RvoMarksDetection_SetOffset(detector, &offset));
        if (RvoMarksDetection_RunSensorImage(detector, heights, mask, greys, marks.out()) != 1) return 1;
    } else {
        Owned<zArray2> image;
        TRY(takePicture(surface, image));
        if (!image) { // pictures from files are only shown
            refuseInput(surface);
            return 1;
        }
        TRY(RvoMarksDetection_RunCameraImage(detector, image, marks.out()));
    }
    if (!marks || zArrayList_Count(marks) == 0) return 1;
    if (detector->oddSizes > 0)
        TRY(tellHint(RVOElementSurfaceData_GlobalParams(surface),
                     "%d marks were left out: they are much smaller or larger than the others.",
                     detector->oddSizes));
    constexpr z32s many = 1000; // else they are specks of the ground
    if (detector->tooMany > 0 && zArrayList_Count(marks) > many)
        TRY(tellHint(RVOElementSurfaceData_GlobalParams(surface),
                     "%d marks were left out: there are too many. Take a picture of each part of them.",
                     detector->tooMany));
    return writeResult(item, marks, isSensor ? &scale : nullptr);
}
