// The edges of a housing and of its pane, as far as the runs of a measurement have shown them.
//
// Edges 0 to 3 are those of the housing: left, top, right and bottom. 4 to 7 are the pane's, in the same
// order. Each run adds a row of cells along the edge to it: along y for left and right, along x for the
// others.
#pragma once

#include "Utilities/Files/TreeRecords.h"
#include "Utilities/Geometry/Vector.h"

struct RvoGlobalParams;

constexpr z32s sideCount = 4, edgeCount = 2 * sideCount, mostRuns = 16;

constexpr bool runsAlongX(z32s edge) { return edge % 2 == 1; }

struct ContourCell {
    zPoint3d64f place;
    zPoint64f normal; // in the plane, out of the part
    z64f reserved[2];
    z64f points; // that the place is the mean of
    z32s reservedToo;
    z32s status;
};
static_assert(sizeof(ContourCell) == 72);
enum ContourCellStatus : z32s { ContourCell_Empty, ContourCell_Point, ContourCell_PointWithNormal };

struct AxisPositions {
    z64f x = 0, y = 0, r = 0;
};
struct EdgeRun {
    z32s begin = 0, end = 0; // the first and the last cell with a normal
    AxisPositions at;        // of the axes meanwhile
};

class EdgeContours {
public:
    // `reach` is how far the sensors stand from the origin. While a part is scanned, its edges keep their
    // cells.
    void setReach(z64f reach);
    void clear();
    void finish(); // a part was evaluated: what the next scans show replaces it
    bool isFinished() const { return std::ranges::find(isFinished_, 0) == std::end(isFinished_); }
    z32s sidesOfPartBefore() const; // a mask: they haven't been scanned again, but others have
    void beginRun();                // what it adds can be taken back
    void takeBackRun();
    void renew(z32s edge); // of the part before, if it is
    zResult add(z32s edge, const Buffer<zPoint3d64f>& points, const AxisPositions& at);

    bool isEmpty() const {
        return std::all_of(counts_, counts_ + edgeCount, [](z32s n) { return n == 0; });
    }
    z32s runs(z32s edge) const { return counts_[edge]; }
    const EdgeRun& run(z32s edge, z32s index) const { return runs_[edge][index]; }
    const ContourCell* cells(z32s edge, z32s run) const { return cells_[edge].map().row(run); }
    z32s columns() const { return columns_; }
    z64f pitch() const { return pitch_; }

    // The file keeps them for a job that was loaded. What is older than 6000 seconds, damaged, or of other
    // jobs or sensors doesn't count.
    zResult save(const char* path);
    zResult load(const char* path, const RvoGlobalParams* params);

    z64s jobKey = 0;

private:
    template <class Tree> static void describe(Tree& tree, EdgeContours& contours);

    z64s savedAt_ = 0; // microseconds
    z32s steps_ = 0;   // saves since it was empty
    z32s columns_ = 6000;
    z64f pitch_ = 0.05;
    z32s counts_[edgeCount] = {}, countsBefore_[edgeCount] = {}; // now, and when the last run began
    z32s isFinished_[edgeCount] = {};
    EdgeRun runs_[edgeCount][mostRuns];
    StoredMap<ContourCell> cells_[edgeCount];
};
