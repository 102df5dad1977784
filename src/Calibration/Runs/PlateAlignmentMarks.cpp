// A sensor that looks from the side sees nothing inclined along the way of the plate. Marks that others see,
// too, tell its place there.
#include "Calibration/Runs/PlateAlignment.h"

#include "Utilities/RvoCommand.h"

zResult PlateAlignment::findMarks() {
    RvoElementItem* const group = RvoElementItem_FirstCommandItem(item_, RvoCommand_GroupMarkers, 1, 0);
    if (zArrayList_Count(RvoElementItem_RefTab(group)) > 0) markItems_ = group;
    if (!rules_.usesMarks || !markItems_) return 1;
    marks_.faces = {faces_.data(), z64u(faces_.size())};
    for (z64s i = 0; i < scans_.size(); ++i) {
        TRY(::findMarks(surface_, scans_[i], seen_[i]));
        report_.print("%s\tCheck: %d markers were detected in the height image of sensor %d.\n",
                      report_.now(), z32s(seen_[i].size()), scans_[i].sensor);
    }
    return 1;
}

zResult PlateAlignment::placeByMarks() {
    constexpr z64f nearEnds = 3, anywhere = 1e4; // mm
    constexpr z32s fewest = 3;                   // that don't lie like others by chance
    for (z64s i = 0; i < scans_.size(); ++i)
        if (!isOpen_[i]) TRY(marks_.add(scans_[i], seen_[i], placeOf(fit_.groups[i], fit_.values)));
    const zPoint3d64f way = vectorToInner(plateAt(fit_.values), {0, 1, 0});
    for (z64s i = 0; i < scans_.size(); ++i) {
        if (!isOpen_[i]) continue;
        z64f move = 0;
        if (marks_.findMove(scans_[i], seen_[i], placeOf(fit_.groups[i], fit_.values), way,
                            hasEnds_[i] ? nearEnds : anywhere, hasEnds_[i] ? 1 : fewest, move))
            fit_.values[fit_.groups[i].movedBy[1].first + 1] += move;
        else if (!hasEnds_[i])
            return 0;
    }
    return 1;
}

zResult PlateAlignment::storeMarks() {
    if (!markItems_) return 1;
    report_.print("\n%s\tMarker Position\n\n", report_.now());
    const Items<RvoElementItem*> items = itemsOf<RvoElementItem*>(RvoElementItem_RefTab(markItems_));
    z32s number = 0;
    for (const PlateMark& mark : marks_.marks) {
        report_.print("%d\t%8.3f\t%8.3f\t%8.3f\t%d\n", number, mark.place.x, mark.place.y, mark.place.z,
                      mark.face);
        RvoElementItem* const item = number < items.count ? items[number] : nullptr;
        ++number;
        if (!item || RvoElementItem_Type(item) != RvoItemType_StickMarker) continue;
        RvoCoordinate place = {mark.place.x, mark.place.y, mark.place.z};
        TRY(RvoGeomCommon_AngleFromNormal(&place.A, &place.B, faces_[mark.face].normal));
        TRY(RvoElementItem_SetCoordinate(item, place));
        TRY(RvoElementItem_SetDimension(item, {2 * mark.radius, 2 * mark.radius, 0}));
        TRY(RvoElementItem_SetMeasureStatus(item, 1));
    }
    return 1;
}
