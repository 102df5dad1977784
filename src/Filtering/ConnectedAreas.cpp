// Works on runs, the pixels of one value beside each other in a row. Every run points to one before it in the
// same area, or to itself when it is the first. Only joining runs of neighbouring rows isn't done in bands.
#include "Filtering/ConnectedAreas.h"

#include "Utilities/RvoJobQueue.h"

#include <limits>

namespace {

struct Run {
    z32s begin;  // column
    z32s parent; // later the number of the area
};

z32s rootOf(Buffer<Run>& runs, z32s run) {
    while (runs[run].parent != run) run = runs[run].parent = runs[runs[run].parent].parent;
    return run;
}

template <class Work>
void forEachRun(const Map<z16s>& values, z64s y, Work&& work) { // work(its first column)
    const z16s* const row = values.row(y);
    for (z64s x = 0; x < values.columns; ++x)
        if (x == 0 || row[x] != row[x - 1]) work(x);
}

// Joins the runs of row y to those above that have the same value.
void joinRows(const Map<z16s>& values, Buffer<Run>& runs, const Buffer<z32s>& firstRun, z64s y) {
    const auto endOf = [&](z32s run, z64s row) {
        return run + 1 < firstRun[row + 1] ? runs[run + 1].begin : z32s(values.columns);
    };
    for (z32s above = firstRun[y - 1], own = firstRun[y]; above < firstRun[y] && own < firstRun[y + 1];) {
        if (values.at(y - 1, runs[above].begin) == values.at(y, runs[own].begin)) {
            const z32s a = rootOf(runs, above), b = rootOf(runs, own);
            runs[std::max(a, b)].parent = std::min(a, b);
        }
        const z32s aboveEnd = endOf(above, y - 1), ownEnd = endOf(own, y);
        above += aboveEnd <= ownEnd;
        own += ownEnd <= aboveEnd;
    }
}

}

zResult findAreas(RvoJobQueue* queue, const Map<z16s>& values, Owned<zArray2>& numbers,
                  Buffer<ConnectedArea>& areas) {
    areas.clear();
    if (!values || values.count() > std::numeric_limits<z32s>::max()) return zFailure_BadArgument;
    TRY(makeMap<z32s>(numbers, values.rows, values.columns));
    Buffer<z32s> firstRun; // of each row
    TRY(firstRun.allocate(values.rows + 1));
    TRY(runInBands(queue, values.rows,
                   [&](z64s y) { forEachRun(values, y, [&](z64s) { ++firstRun[y + 1]; }); }));
    for (z64s y = 0; y < values.rows; ++y) firstRun[y + 1] += firstRun[y];
    Buffer<Run> runs;
    TRY(runs.allocate(firstRun[values.rows]));
    TRY(runInBands(queue, values.rows, [&](z64s y) {
        z32s run = firstRun[y];
        forEachRun(values, y, [&](z64s x) { runs[run] = {z32s(x), run}, ++run; });
    }));
    for (z64s y = 1; y < values.rows; ++y) joinRows(values, runs, firstRun, y);

    // What a run points to has its number already.
    for (z32s y = 0; y < values.rows; ++y)
        for (z32s run = firstRun[y]; run < firstRun[y + 1]; ++run) {
            const z32s begin = runs[run].begin,
                       end = run + 1 < firstRun[y + 1] ? runs[run + 1].begin : z32s(values.columns);
            const bool isFirst = runs[run].parent == run;
            if (isFirst)
                TRY(areas.append(
                    {y * values.columns + begin, 0, {begin, y, end, y + 1}, values.at(y, begin)}));
            runs[run].parent = isFirst ? z32s(areas.size() - 1) : runs[runs[run].parent].parent;
            ConnectedArea& area = areas[runs[run].parent];
            area.pixels += end - begin;
            area.box.x0 = std::min(area.box.x0, begin);
            area.box.x1 = std::max(area.box.x1, end);
            area.box.y1 = y + 1;
        }
    const Map<z32s> result = mapOf<z32s>(numbers);
    return runInBands(queue, values.rows, [&](z64s y) {
        for (z32s run = firstRun[y]; run < firstRun[y + 1]; ++run) {
            const z32s end = run + 1 < firstRun[y + 1] ? runs[run + 1].begin : z32s(values.columns);
            std::fill(result.row(y) + runs[run].begin, result.row(y) + end, runs[run].parent);
        }
    });
}
