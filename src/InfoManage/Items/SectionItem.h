// What the general settings mean for sections of meshes. The item's pose is the plane, its dimension the
// region in it.
#pragma once

#include "InfoManage/Items/ItemField.h"

#include <algorithm>

constexpr z32s RvoCommand_ContourArea = 3512; // what a stretch of a section encloses

namespace sectionItem {

inline constexpr ItemField usesTemplate = ITEM_FIELD(Decision1);
inline constexpr ItemField searchWidth = ITEM_FIELD(FilterWidth); // to either side of the template, mm
inline constexpr ItemField datumIndex = ITEM_FIELD(Sensitivity4); // of the next datum that is drawn, 0 for A

// A section without a template states these, the next one with a template keeps to them.
inline constexpr ItemField columns = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField rows = ITEM_FIELD(Sensitivity2);
inline constexpr ItemField spacing = ITEM_FIELD(LowThreshold); // of the points and of the grid, mm
constexpr z32s mostCells = 2048;                               // along the longer side of the region

}

// The points that the user has set on a section remember where that was, in its plane.
namespace touchPoint {

inline constexpr ItemField x = ITEM_FIELD(AngleMin); // mm
inline constexpr ItemField y = ITEM_FIELD(AngleMax);
inline constexpr ItemField direction = ITEM_FIELD(StartAngle); // of the contour's outside, degrees

}

// These points, and the hidden ones where something that was picked starts, also remember the part.
namespace contourPoint {

// How far away it had something that looks like what the point is on, mm. 0: there is none.
inline constexpr ItemField lookalike = ITEM_FIELD(FilterWidth);

// By how many degrees the part has turned since then, as the last run found it.
inline constexpr ItemField turn = ITEM_FIELD(HighThreshold);

// A few hundred samples of the whole contour, in its plane.
inline Items<RvoProfilePoint> contourOf(const RvoElementItem& point) {
    const bool isOne = point.block.Command == RvoCommand_PointContourStart ||
                       point.block.Command == RvoCommand_PointOnContour;
    return isOne ? itemsOf<RvoProfilePoint>(point.ExtraParams.get()) : Items<RvoProfilePoint>{};
}

}

// The hidden points that find a drawn element again. No run measures them.
inline bool isMarkingPoint(const RvoElementItem& item) {
    return item.block.Command == RvoCommand_PointContourStart ||
           item.block.Command == RvoCommand_PointContourEnd;
}

// Whether the item was drawn on a section: it is measured right after that, and only then.
inline bool isDrawnOnSection(const RvoElementItem& item) {
    constexpr z32s drawn[] = {
        RvoCommand_PointCircleCenter, RvoCommand_PointOnContour,   RvoCommand_PointContourStart,
        RvoCommand_PointContourEnd,   RvoCommand_PointLineLine,    RvoCommand_LineFromContour,
        RvoCommand_LineFromContours,  RvoCommand_LineTwoPoints,    RvoCommand_LinePointNormalToLine,
        RvoCommand_CircleFromContour, RvoCommand_CircleFromPoints, RvoCommand_ContourArea};
    if (std::find(std::begin(drawn), std::end(drawn), item.block.Command) == std::end(drawn)) return false;
    for (const RvoElementItem* parent = item.ParentItem; parent; parent = parent->ParentItem)
        if (parent->block.Command == RvoCommand_ContourSection) return true;
    return false;
}
