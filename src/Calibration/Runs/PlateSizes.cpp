#include "Calibration/Runs/PlateSizes.h"

#include <functional>

namespace {

constexpr z32s axes = 3, way = 1; // the latter: along which the plate moves
constexpr z64f zPoint3d64f::*along[axes] = {&zPoint3d64f::x, &zPoint3d64f::y, &zPoint3d64f::z};
constexpr z64f parallel = 0.99; // a cosine

// Where a face ends along an axis, as seen in strips across it. Things before the face hide its end in some
// of them, and strays lie beyond it in others.
class StripEnds {
public:
    zResult clear() {
        TRY(lows_.allocate(strips));
        TRY(highs_.allocate(strips));
        std::fill(lows_.begin(), lows_.end(), HUGE_VAL);
        std::fill(highs_.begin(), highs_.end(), -HUGE_VAL);
        return 1;
    }
    void add(z64f place, z64f across) { // the latter from 0 to 1
        const z64s strip = std::clamp<z64s>(z64s(across * strips), 0, strips - 1);
        lows_[strip] = std::min(lows_[strip], place);
        highs_[strip] = std::max(highs_[strip], place);
    }
    bool find(z64f& low, z64f& high) {
        constexpr z64s fewest = 5;
        std::sort(lows_.begin(), lows_.end());
        std::sort(highs_.begin(), highs_.end(), std::greater<z64f>());
        const z64s seen = std::find(lows_.begin(), lows_.end(), HUGE_VAL) - lows_.begin();
        low = lows_[seen / 5], high = highs_[seen / 5];
        return seen >= fewest;
    }

private:
    static constexpr z64s strips = 64;
    Buffer<z64f> lows_, highs_;
};

// A rectangular face as a sensor sees it.
struct SeenFace {
    z32s face;
    zPoint3d64f low, high; // where the face ends: mm from its middle
    z64f pixel;            // mm between two points, at most
};

// The half length of a face whose edges lie across that axis, or 0.
z64f halfAlong(const BodyFace& face, z32s axis) {
    z64f half = 0;
    for (z32s e = 0; e < face.edges; ++e)
        if (std::abs(face.outwards[e].*along[axis]) > parallel) half = std::max(half, face.reach[e]);
    return half;
}

// Calls work(point, isAlongWay) for all valid points of some columns, which lie along the way, and of some
// rows. So places keep their precision that way.
template <class Work> void forSomeLines(const SensorPoints& input, Work&& work) {
    constexpr z64s samples = 250'000;
    const z64s step = input.rows * input.columns / samples + 1;
    for (const bool isAlongWay : {true, false})
        for (z64s row = 0; row < input.rows; row += isAlongWay ? 1 : step)
            for (z64s column = 0; column < input.columns; column += isAlongWay ? step : 1)
                if (const zPoint3d32s p = input.pointAt(row, column); SensorPoints::isValid(p))
                    work(zPoint3d64f{z64f(p.x), z64f(p.y), z64f(p.z)}, isAlongWay);
}

// Whatever was found in the scan: once the plate's place is known, all that lies on a face belongs to it.
zResult readFaces(RVOElementSurfaceData* surface, const SensorScan& scan, std::span<const BodyFace> faces,
                  const RvoTransform3D& toPlate, z64f noise, Buffer<SeenFace>& found) {
    constexpr z64f leastSlope = 0.4, fewestPixels = 8; // steep faces end nowhere in particular
    SensorPoints input;
    TRY(readUnfilled(surface, scan, &input));
    const RvoTransform3D toBody = toPlate * input.toMillimetres();
    const zPoint3d64f up = normalized(axisZ(toPlate));
    const z64f pitch = std::max(scan.scale.x, scan.scale.y);
    const z64f tolerance = std::max(pitch / 8, 3 * noise);
    StripEnds ends[axes];
    for (const BodyFace& face : faces) {
        const z64f slope = dot(face.normal, up);
        z32s across = 0;
        while (across < axes && std::abs(face.normal.*along[across]) < parallel) ++across;
        if (across == axes || face.edges == 0 || slope < leastSlope) continue;
        const z32s first = (across + 1) % axes, second = (across + 2) % axes;
        const z64f halves[] = {halfAlong(face, first), halfAlong(face, second)};
        SeenFace seen = {.face = z32s(&face - faces.data()), .pixel = pitch / slope};
        if (std::min(halves[0], halves[1]) < fewestPixels / 2 * seen.pixel) continue;
        for (StripEnds& end : ends) TRY(end.clear());
        forSomeLines(input, [&](zPoint3d64f raw, bool isAlongWay) {
            const zPoint3d64f from = pointToOuter(toBody, raw) - face.middle;
            if (std::abs(dot(face.normal, from)) > tolerance) return;
            const z64f a = from.*along[first], b = from.*along[second];
            if (std::abs(a) > halves[0] + 10 * pitch || std::abs(b) > halves[1] + 10 * pitch) return;
            if ((first == way) == isAlongWay) ends[first].add(a, (b / halves[1] + 1) / 2);
            if ((second == way) == isAlongWay) ends[second].add(b, (a / halves[0] + 1) / 2);
        });
        if (!ends[first].find(seen.low.*along[first], seen.high.*along[first]) ||
            !ends[second].find(seen.low.*along[second], seen.high.*along[second]))
            continue;
        TRY(found.append(seen));
    }
    return 1;
}

}

zResult checkSizes(RVOElementSurfaceData* surface, const Buffer<SensorScan>& scans,
                   std::span<const BodyFace> faces, const Buffer<RvoTransform3D>& toPlate, z64f noise,
                   bool& areRight) {
    constexpr z64f pixels = 2;
    Buffer<SeenFace> seen;
    for (z64s i = 0; i < scans.size(); ++i) TRY(readFaces(surface, scans[i], faces, toPlate[i], noise, seen));
    areRight = true;
    for (const SeenFace& a : seen)
        for (z32s axis = 0; axis < axes; ++axis) {
            const BodyFace& face = faces[z64u(a.face)];
            if (std::abs(face.normal.*along[axis]) > parallel) continue;
            const z64f most = pixels * a.pixel, low = a.low.*along[axis], high = a.high.*along[axis];
            for (const SeenFace& b : seen) {
                if (b.face != a.face) continue;
                const z64f beside = std::min(b.low.*along[axis] - low, b.high.*along[axis] - high);
                // More would be a face that nobody sees whole.
                areRight &= !(beside > most && beside < halfAlong(face, axis) / 2);
            }
        }
    return 1;
}
