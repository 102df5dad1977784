// What is measured of a pane in its housing, as items and features.
#pragma once

#include "MeasureFeature/RvoElemFeature.x.h"
#include "SurfaceGeometry/RawPlanes/PaneFit.h"
#include "SurfaceGeometry/RawPlanes/RawView.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

// ---- planes and edges, below the item

struct SideView {
    RvoTransform3D pose; // of what is seen, in the common frame
    z32s side;           // 0 to 3: left, top, right, bottom
    bool isFromSide;
    z32s sensor;
};
// The side of the housing becomes a reference, or the nominal plane that references are compared with.
zResult writeView(RvoElementItem* item, const RawView& seen, const SideView& view, bool isNominal);

// The plane of a side in one of the item's groups, or null.
RvoElementItem* planeIn(RvoElementItem* item, const char* group, z32s side);

// ---- results

constexpr z64f noValue = std::numeric_limits<z64f>::quiet_NaN();

struct MeanGap {
    z64f sum = 0;
    z32s count = 0;

    void add(z64f gap) {
        sum += gap;
        ++count;
    }
    z64f value() const { return count > 0 ? sum / count : noValue; }
};

struct PaneValues {
    z32s sides = 0; // that are seen: a bit for each
    z64f reliability = 0;
    RvoCoordinate motion; // of the axes: X, Y and C
    MeanGap allGaps, gaps[sideCount][mostGaps];
    FittedRectangle pane, housing;
};
zResult writeValues(RvoElementItem* item, const PaneValues& values);
zResult writeNoValues(RvoElementItem* item); // all features count as processed
// Those of the gaps, and how reliable they are.
void writeGaps(RvoElementItem* item, const PaneValues& values);

// ---- the edges themselves, for debugging

// As the profile of the item below `item` that has this name, and as text files with this number. `motion`
// moves those of the pane; null for edges as they were measured.
zResult writeContours(RvoElementItem* item, const char* name, const EdgeContours& contours,
                      const PlaneMotion* motion, z32s number);
