/*
 * Finds a checker board on one plane of a scan and gives its corners as points in space.
 * findBoard() paints over the other planes, then searches corners and mark in the same greys. A
 * corner gets x and y from the pixels around it, but z from a plane through the whole board. The
 * corners go to the end of a shared buffer, and a fit through them gives the transform.
 */
#include "Calibration/Runs/SeenBoard.h"

#include "MeasureMarks/Boards/CentreMark.h"
#include "Utilities/Fits/NormalEquations.h"
#include "Utilities/Fits/PlaneFit.h"

namespace {

// Heights come from all pixels of the board: one alone is noisy.
bool fitPlane(const ScanImage& scan, const RvoPlaneRecord& record, FittedPlane& plane) {
    // The sums count from the point of the record, so solve() has to get that same point.
    PlaneSums sums;
    for (z64s row = 0; row < scan.labels.rows; ++row)
        for (z64s column = 0; column < scan.labels.columns; ++column)
            if (scan.labels.at(row, column) == record.planeIndex)
                sums.add(scan.pointAt(row, column) - record.point);
    return sums.solve(record.point, &plane);
}

// Where a board is folded, the squares seem to go on, but bend: corners there have wrong places.
bool isAmidPlane(const ScanImage& scan, const RvoPlaneRecord& record, const CheckerCorner& corner,
                 z64f width) {
    // Squares of 10 mm at a pitch of 0.1 mm make this 35 pixels to each side. A fold right through
    // the corner leaves the plane about half of them, which is too few. Pixels without a label
    // count against it, too.
    constexpr z64f reach = 0.35, leastShare = 0.6; // of a square, and of the pixels around
    const z64s acrossX = std::lround(reach * width / scan.pitch.x),
               acrossY = std::lround(reach * width / scan.pitch.y);
    const z64s column = std::lround(corner.x), row = std::lround(corner.y);
    z64f own = 0, all = 0;
    for (z64s y = std::max<z64s>(row - acrossY, 0); y <= std::min(row + acrossY, scan.labels.rows - 1); ++y)
        for (z64s x = std::max<z64s>(column - acrossX, 0);
             x <= std::min(column + acrossX, scan.labels.columns - 1); ++x) {
            own += scan.labels.at(y, x) == record.planeIndex;
            ++all;
        }
    return own > leastShare * all;
}

}

zResult findBoard(RvoJobQueue* queue, const ScanImage& scan, RvoPlaneRecord& record, z64f width,
                  SeenBoard& board, Buffer<BodyPoint>& corners) {
    constexpr z32s fewestLines = 4;
    // Set first, so that the early return below leaves cornerCount at 0, which means no board.
    board = {.record = &record, .firstCorner = corners.size()};
    // Squares may seem to go on on another board, which is folded away.
    constexpr z8u plain = 128;
    Owned<zArray2> ownGreys;
    TRY(makeMap<z8u>(ownGreys, scan.greys.rows, scan.greys.columns));
    const Map<z8u> own = mapOf<z8u>(ownGreys);
    for (z64s row = 0; row < own.rows; ++row)
        for (z64s column = 0; column < own.columns; ++column) {
            const z16s label = scan.labels.at(row, column);
            own.at(row, column) =
                label > 0 && label != record.planeIndex ? plain : greyAt(scan.greys, row, column);
        }
    CheckerGrid grid;
    TRY(findCheckerCorners(queue, own, grid, scan.labels, record.planeIndex, scan.pitch.y / scan.pitch.x));
    FittedPlane plane;
    // fitPlane() goes through the whole picture, so it comes last.
    if (grid.columns < fewestLines || grid.rows < fewestLines || grid.found < fewestLines * fewestLines ||
        !fitPlane(scan, record, plane))
        return 1;
    CentreMark mark;
    TRY(findCentreMark(queue, own, grid, mark));
    board.hasMark = mark.isSure();
    const z32s firstRow = board.hasMark ? mark.row : 0, firstColumn = board.hasMark ? mark.column : 0;
    // Squares alternate: if the first is bright, the one in row 2 and column 3 is dark, as 5 is
    // odd.
    board.isBright = grid.firstIsBright == ((firstRow + firstColumn) % 2 == 0);

    // How the squares lie: the place of a corner by its column and row.
    LinearFit<3> fits[3];
    for (z32s r = 0; r < grid.rows; ++r)
        for (z32s c = 0; c < grid.columns; ++c) {
            zPoint64f seen;
            if (!grid.has(r, c) || !isAmidPlane(scan, record, grid.at(r, c), width) ||
                !scan.placeAt(grid.at(r, c).x, grid.at(r, c).y, record.planeIndex, seen))
                continue;
            const zPoint3d64f place = {seen.x, seen.y, plane.at(seen.x, seen.y)};
            // In squares from the middle of the origin's square, whose corners lie at -0.5 and
            // 0.5: -5 and 5 mm for a width of 10 mm.
            const zPoint64f at = {c - firstColumn - 0.5, r - firstRow - 0.5};
            const z64f terms[] = {1, at.x, at.y};
            fits[0].add(&terms[0], place.x), fits[1].add(&terms[0], place.y), fits[2].add(&terms[0], place.z);
            TRY(corners.append(
                {.place = toFloat(place), .onBoard = {z32f(at.x * width), z32f(at.y * width)}}));
        }
    z64f found[3][3];
    for (const z32s i : {0, 1, 2}) fits[i].solve(found[i]);
    const auto vectorOf = [&](z32s i) { return zPoint3d64f{found[0][i], found[1][i], found[2][i]}; };
    const zPoint3d64f alongColumns = vectorOf(1), alongRows = vectorOf(2);
    // The fitted rows needn't be quite square to the columns: x keeps the direction of the
    // columns, and y is made from z and x.
    const zPoint3d64f x = normalized(alongColumns), z = normalized(cross(x, alongRows));
    board.toScan = transformOf(x, cross(z, x), z, vectorOf(0));
    board.cornerCount = corners.size() - board.firstCorner;
    return 1;
}
