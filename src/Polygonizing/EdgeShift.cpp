// Along rows and columns of the first scan, a level surface ends where the next thing lies deeper, or at the
// end of a column where there is nothing any more. The other scan should show the same end at the same place.
//
// Sensors lose pixels at edges, or smear them, so that all surfaces seem smaller or larger. That moves the
// two ends of a surface against each other, but a shift moves them together.
#include "Polygonizing/EdgeShift.h"

#include "Utilities/Median.h"

namespace {

constexpr z64s reach = 12;   // pixels to both sides of an end
constexpr z64f thinnest = 5; // pixels; a surface ends where the next thing lies so much deeper

// Half a pixel on along the surface, in the common frame.
struct Edge {
    zPoint3d64f place, step;
    z64f depth; // mm: what lies closer to the surface belongs to it
};

// Where a scan shows that the surface ends, in steps from the place. False when it shows no clear end.
bool findEnd(const ComparedScan& scan, const Edge& edge, z64s& end) {
    constexpr z64s steps = 2 * reach, mostWrong = 2;
    bool isThere[2 * steps + 1];
    z64s count = 0;
    for (z64s i = -steps; i <= steps; ++i) {
        const zPoint3d64f place = edge.place + z64f(i) * edge.step;
        ScanPixel pixel;
        zPoint3d64f seen;
        const bool isSeen = scan.findPixel(place, pixel);
        if (!isSeen && !scan.isInside(pixel)) return false;
        isThere[i + steps] = isSeen && scan.findPlace(pixel, seen) && lengthOf(seen - place) < edge.depth;
        count += isThere[i + steps];
    }
    end = count - steps;
    z64s wrong = 0;
    for (z64s i = 0; i <= 2 * steps; ++i) wrong += isThere[i] != (i < count);
    return wrong <= mostWrong && std::abs(end) < steps - 2;
}

// Where the surface around a pixel ends with it, on the way to the next one.
bool findEdge(const ComparedScan& scan, ScanPixel pixel, ScanPixel way, Edge& edge) {
    constexpr z64s before = 8, farthest = 400;
    const auto find = [&](z64s i, zPoint3d64f& place) {
        const ScanPixel next = {pixel.row + i * way.row, pixel.column + i * way.column};
        return scan.isInside(next) && scan.findPlace(next, place);
    };
    zPoint3d64f last, next, middle;
    if (!find(0, edge.place) || !find(-before, last) || !find(-before / 2, middle)) return false;
    const z64f pitch = scan.pitch();
    edge.step = 0.5 / before * (edge.place - last);
    edge.depth = 1.3 * pitch;
    const auto heightOver = [&](z64s i) {
        return dot(next - edge.place - 2 * z64f(i) * edge.step, scan.up());
    };
    if (find(1, next) && heightOver(1) > -pitch) return false;
    if (lengthOf(0.5 * (last + edge.place) - middle) > pitch / 4 ||
        std::abs(dot(edge.place - last, scan.up())) > z64f(before) * pitch)
        return false;
    for (z64s i = 4; i < farthest; ++i) {
        if (!find(i, next)) continue;
        const z64f height = heightOver(i) / pitch; // the foot of a wall may lie in its shadow
        return height < -thinnest || (i > 2 * reach && height < thinnest);
    }
    return way.row != 0; // along a row, the sensor's field may end there
}

// How far the ends of surfaces lie on in the other scan, on the way along a row or a column and on the way
// back.
zResult findShifts(const ComparedScan& scan, const ComparedScan& other, bool isDown,
                   Buffer<z64f> (&shifts)[2]) {
    constexpr z64s mostLines = 64;
    const SharedPart shared(scan, other);
    const ScanPixel begin = shared.begin, end = shared.end;
    const z64s lines = isDown ? end.column - begin.column : end.row - begin.row,
               length = isDown ? end.row - begin.row : end.column - begin.column;
    for (z64s k = 0; k < std::min(lines, mostLines); ++k) {
        const z64s line = (2 * k + 1) * lines / (2 * std::min(lines, mostLines));
        for (z64s i = 0; i < length; ++i) {
            const ScanPixel pixel = {begin.row + (isDown ? i : line), begin.column + (isDown ? line : i)};
            for (const z64s side : {1, -1}) {
                Edge edge;
                z64s here, there;
                if (findEdge(scan, pixel, {isDown ? side : 0, isDown ? 0 : side}, edge) &&
                    findEnd(scan, edge, here) && findEnd(other, edge, there))
                    TRY(shifts[side < 0].append(z64f(there - here) * lengthOf(edge.step)));
            }
        }
    }
    return 1;
}

}

zResult findEdgeShift(const ComparedScan& scan, const ComparedScan& other, z64f blur, z64f& shift) {
    constexpr z64s fewest = 10; // on each side
    const z64f pitch = std::max(scan.pitch(), other.pitch()), least = (3 + blur / 2) * pitch;
    z64f squares = 0;
    for (const bool isDown : {false, true}) {
        Buffer<z64f> shifts[2];
        TRY(findShifts(scan, other, isDown, shifts));
        if (std::min(shifts[0].size(), shifts[1].size()) < fewest) continue;
        const z64f forth = medianOf(shifts[0]), back = medianOf(shifts[1]), moved = (forth - back) / 2;
        z64f spread = 0;
        for (const z32s side : {0, 1}) {
            for (z64f& value : shifts[side]) value = std::abs(value - (side ? back : forth));
            spread = std::max(spread, medianOf(shifts[side]));
        }
        if (std::abs(moved) > std::max(least, 2 * spread)) squares += moved * moved;
    }
    shift = std::sqrt(squares);
    return 1;
}
