// Working maps that are kept, packed, as items of the element map.
#include "DataManage/RVOElementSurfaceData.x.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "InfoManage/Items/SurfaceItem.h"
#include "Platform/Class.h"
#include "Platform/zThread.h"
#include "SurfaceGeometry/Files/RvoSurfaceOmc.h"

// Clock values of 31 bits; no two maps get the same one.
z32u timeStampNow() { return z32u(zDateTime_Now()) & 0x7FFFFFFF; }

zResult RVOElementSurfaceData_AddUniformSurfaceItem(RVOElementSurfaceData* surface) {
    CHECK(surface);
    if (!surface->ElementMapIO) return 1;
    RvoElementItem* item = nullptr;
    TRY(RvoElementMapIO_AddSurfaceFrameItem(surface->ElementMapIO, &item, RvoCommand_SurfaceUniform,
                                            surface->SensorIndex, surface->FrameIndex));
    if (!item) return 1;
    RvoSurfaceDataFrame& frame = surface->frame();
    frame.TimeStamp = timeStampNow();
    TRY(RvoElementItem_SetDimension(item, frame.Scale));
    TRY(RvoElementItem_SetNominalDim(item, frame.Offset));
    keptMapItem::columns.in(item->block) = z32s(zArray_Length(frame.HeightMap, 1));
    keptMapItem::rows.in(item->block) = z32s(zArray_Length(frame.HeightMap, 0));
    keptMapItem::timeStamp.in(item->block) = z32s(frame.TimeStamp);
    TRY(RvoElementItem_SetEditItemValue(item, 4, 3));
    TRY(RvoElementItem_SetEditItemValue(item, 9, 3));

    Owned<zArray1> packed;
    z32s level = 0;
    TRY(RvoSurfaceOmc_Park(packed.out(), frame.HeightMap, frame.MaskMap, &level));
    keptMapItem::packing.in(item->block) = level;
    return RvoElementItem_SetProfileData(item, packed.release(), RvoItemDataType_z8u);
}

zResult RVOElementSurfaceData_CopyItemSurfaceToWorking(RVOElementSurfaceData* surface, RvoElementItem* item) {
    CHECK(surface);
    if (!item || RvoElementItem_Command(item) != RvoCommand_SurfaceUniform ||
        !RvoElementItem_ProfileData(item))
        return 1;
    const z32s sensor = RvoElementItem_SensorIndex(item), index = RvoElementItem_FrameIndex(item);
    if (!checked(surface->sensors, sensor) || !checked(surface->sensors[sensor].frames, index)) return 1;
    RvoSurfaceDataFrame& frame = surface->sensors[sensor].frames[index];
    const z32u stamp = z32u(keptMapItem::timeStamp.of(item));
    if (stamp == frame.TimeStamp && frame.HeightMap) return 1; // the maps are there already

    // The item may come from a file: the maps are replaced only when it can be unpacked.
    Owned<zArray2> heights, mask;
    TRY(RvoSurfaceOmc_UnPark(heights.out(), mask.out(), RvoElementItem_ProfileData(item),
                             keptMapItem::columns.of(item), keptMapItem::rows.of(item),
                             keptMapItem::packing.of(item)));
    surface->SensorIndex = sensor;
    surface->FrameIndex = index;
    frame.dropMaps();
    frame.takeHeights(heights.release());
    frame.takeMask(mask.release());
    frame.Scale = RvoElementItem_Dimension(item);
    frame.Offset = RvoElementItem_NominalDim(item);
    frame.TimeStamp = stamp;
    surface->IntensityUsed = 0;
    surface->OutputTransformed = 0;
    return 1;
}
