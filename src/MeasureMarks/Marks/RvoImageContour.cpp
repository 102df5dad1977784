#include "MeasureMarks/Marks/RvoImageContour.h"

#include "DataManage/RVOElementSurfaceData.x.h"
#include "InfoManage/Items/MarkItem.h"
#include "InfoManage/Job/RvoGlobalParams.x.h"
#include "MeasureMarks/Marks/RvoMarksDetection.x.h"
#include "MeasureMarks/RvoImageConvert.x.h"
#include "Platform/Class.h"

struct RvoImageContour : zObject {};
DEFINE_CLASS(RvoImageContour)

zResult RvoImageContour_Construct(RvoImageContour** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

// The number of contours is the item's deviation as well: hosts read it there.
zResult RvoImageContour_Run(RvoImageContour* tool, RvoElementItem* item) {
    CHECK(tool);
    RVOElementSurfaceData* const surface = item ? RvoElementItem_Surface(item) : nullptr;
    RvoGlobalParams* const params = RVOElementSurfaceData_GlobalParams(surface);
    if (!params) return 1;
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, 0));
    TRY(RVOElementSurfaceData_SetFrameIndex(surface, 0));
    TRY(RVOElementSurfaceData_ResetArrayedDataItem(surface));

    Owned<zArray2> image;
    TRY(takePicture(surface, image));
    zArray2* const greys = image ? image.get() : RVOElementSurfaceData_IntensityMap(surface); // of a scan

    Owned<zArray1> points;
    z32s count = 0;
    if (!mapOf<z8u>(greys)) { // pictures from files are only shown
        refuseInput(surface);
    } else {
        Owned<RvoMarksDetection> detector;
        TRY(RvoMarksDetection_Construct(detector.out(), nullptr));
        TRY(RvoMarksDetection_SetjobQueue(detector, RVOElementSurfaceData_JobQueue(surface)));
        TRY(RvoMarksDetection_SetSurfaceData(detector, surface));
        TRY(RvoMarksDetection_SetContourThreshold(detector, imageContourItem::threshold.of(item)));
        TRY(RvoMarksDetection_SetContourMaxCount(detector, imageContourItem::most.of(item)));
        TRY(RvoMarksDetection_SetOrderingMode(detector, imageContourItem::order.of(item)));
        TRY(RvoMarksDetection_RunImageContour(detector, greys, points.out(), &count));
        if (const z32s others = detector->contours.beyondMost; others > 0)
            TRY(tellHint(params, "%d outlines were left out: there are more than the set maximum.", others));
    }
    TRY(RvoElementItem_SetDisplayMode(item, RvoDisplayMode_ImageContours));
    TRY(RvoElementItem_SetOutputData(item, points.release()));
    TRY(RvoElementItem_SetRefItemCount(item, count));
    TRY(RvoElementItem_SetMeasureStatus(item, count > 0));
    TRY(RvoElementItem_SetDeviation(item, count));
    return RvoGlobalParams_SetCalibDeviation(params, count);
}
