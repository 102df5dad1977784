#include "Calibration/Runs/PlateSizes.h"

#include "Calibration/Bodies/RvoCuboidGaugePlate.x.h"
#include "Calibration/System/SensorField.h"

#include "Utilities/Median.h"

#include <bit>

namespace {

// The mean way from a point to the next one in its row, and in its column, as the sensor counts.
zPoint64f stepOf(const SensorPoints& cloud) {
    constexpr z64s samples = 20'000;
    zPoint64f sum = {0, 0};
    z64f count = 0;
    const z64s skip = cloud.rows * cloud.columns / samples + 1;
    for (z64s i = 0; i < (cloud.rows - 1) * cloud.columns; i += skip) {
        const z64s row = i / cloud.columns, column = i % cloud.columns;
        if (column + 1 == cloud.columns) continue;
        const zPoint3d32s point = cloud.pointAt(row, column), next = cloud.pointAt(row, column + 1),
                          below = cloud.pointAt(row + 1, column);
        if (!SensorPoints::isValid(point) || !SensorPoints::isValid(next) || !SensorPoints::isValid(below))
            continue;
        sum.x += next.x - point.x, sum.y += below.y - point.y;
        ++count;
    }
    return count > 0 ? zPoint64f{sum.x / count, sum.y / count} : sum;
}
z64f pitchOf(const SensorPoints& cloud, zPoint64f step) { // mm; a map that is made of a cloud may be coarser
    return std::max(std::abs(step.x * cloud.scale.x), std::abs(step.y * cloud.scale.y));
}

// Calls visit(point) for some valid points from all over the scan.
template <class Visit> zResult sample(const SensorPoints& cloud, Visit&& visit) {
    constexpr z64s samples = 20'000;
    const z64s step = cloud.rows * cloud.columns / samples + 1;
    for (z64s i = 0; i < cloud.rows * cloud.columns; i += step)
        if (const zPoint3d32s raw = cloud.pointAt(i / cloud.columns, i % cloud.columns);
            SensorPoints::isValid(raw))
            TRY(visit(zPoint3d64f{z64f(raw.x), z64f(raw.y), z64f(raw.z)}));
    return 1;
}

// Where the sensor's view ends at both sides. It narrows towards the sensor, so what is cut off there may lie
// far from the border of the map.
class ViewBorder {
public:
    // When the scan goes on beyond the field that is set, nobody knows where the border is.
    zResult open(const SensorField& field, const SensorPoints& cloud, z64f pitch) {
        constexpr z64f pixels = 3, mostWider = 1.05, strays = 0.005;
        field_ = field;
        toMillimetres_ = cloud.toMillimetres();
        near_ = pixels * pitch;
        isKnown_ = false;
        if (!field.isSet()) return 1;
        z64f count = 0, beyond = 0;
        TRY(sample(cloud, [&](zPoint3d64f raw) {
            const zPoint3d64f p = pointToOuter(toMillimetres_, raw);
            beyond += std::abs(p.x) > mostWider * field.widthAt(p.z) / 2 + near_ ||
                      std::abs(p.z) > mostWider * field.range / 2;
            ++count;
            return zResult(1);
        }));
        isKnown_ = beyond <= strays * count;
        return 1;
    }
    bool isNear(zPoint3d32s point) const {
        if (!isKnown_) return false;
        const zPoint3d64f p = pointToOuter(toMillimetres_, {z64f(point.x), z64f(point.y), z64f(point.z)});
        return std::abs(p.x) > field_.widthAt(p.z) / 2 - near_;
    }

private:
    SensorField field_;
    RvoTransform3D toMillimetres_ = unitTransform;
    z64f near_ = 0; // mm
    bool isKnown_ = false;
};

struct FaceEnd {
    z64f beyond = 0;          // mm by which the face goes on beyond where it should end
    z64f pitch = 0, open = 0; // mm between its points, and by how much its end may lie off between them
    bool isSharp = false;     // what lies behind it follows at once, so no points are lost
    bool isKnown = false;
};

// Where a face ends in the rows or columns that cross its edge. The last point in each lies up to a pixel
// before the edge, anywhere there when they lie a little askew on it.
class EndSearch {
public:
    // `step`: what leads from a point to the next one in its row, and in its column. Points on the face lie
    // less than `tolerance` mm off it.
    EndSearch(const SensorPoints& input, const ViewBorder& border, const RvoTransform3D& toBody,
              zPoint64f step, z64f tolerance, const BodyFace& face, z32s edge)
        : input_(input),
          border_(border),
          toBody_(toBody),
          pitch_(pitchOf(input, step)),
          tolerance_(tolerance),
          face_(face),
          edge_(edge),
          height_(toBody, face.normal, face.middle),
          beyond_(toBody, face.outwards[edge], face.middle + face.reach[edge] * face.outwards[edge]) {
        const zPoint3d64f &up = height_.slope, &out = beyond_.slope;
        const z64f alongRow = step.x * (out.x - out.z * up.x / up.z),
                   alongColumn = step.y * (out.y - out.z * up.y / up.z);
        isAlongRow_ = std::abs(alongRow) > std::abs(alongColumn);
        isForward_ = (isAlongRow_ ? alongRow : alongColumn) > 0;
    }

    zResult run(FaceEnd& end) {
        constexpr z64s mostLines = 400, fewest = 20;
        constexpr z64f leastShare = 0.3;
        const z64s lines = isAlongRow_ ? input_.rows : input_.columns;
        for (z64s line = 0; line < lines; line += lines / mostLines + 1) TRY(addLine(line));
        // Along an edge something may lie behind a part of it: what more lines show counts.
        end.isSharp = sharpEnds_.size() > airEnds_.size();
        Buffer<z64f>& ends = end.isSharp ? sharpEnds_ : airEnds_;
        if (ends.size() < fewest || z64f(ends.size()) < leastShare * (z64f(ends.size()) + hidden_) ||
            !(steps_ > 0))
            return 1;
        // Of ends that lie anywhere in a pixel, the fifth from below and from above lie 0.6 pixels apart.
        constexpr z64f spread = 0.6;
        std::sort(ends.begin(), ends.end());
        const z64f low = ends[ends.size() / 5], high = ends[ends.size() * 4 / 5];
        end.pitch = way_ / steps_;
        end.beyond = (low + high + end.pitch) / 2;
        end.open = std::abs(end.pitch - (high - low) / spread) / 2;
        end.isKnown = true;
        return 1;
    }

private:
    struct Linear { // how far a point lies from a place in a direction, both of the body
        zPoint3d64f slope;
        z64f start;

        Linear(const RvoTransform3D& toBody, zPoint3d64f direction, zPoint3d64f from)
            : slope(vectorToInner(toBody, direction)), start(dot(direction, originOf(toBody) - from)) {}
        z64f at(zPoint3d32s p) const { return slope.x * p.x + slope.y * p.y + slope.z * p.z + start; }
    };
    struct LastPoint {
        zPoint3d32s point = {};
        z64f beyond = 0;
        z64s index = -1;       // in its line, towards the edge
        z64s next = -1;        // of the first point behind it
        z64f heightOfNext = 0; // above the face
    };

    z64s length() const { return isAlongRow_ ? input_.columns : input_.rows; }
    zPoint3d32s pointAt(z64s line, z64s index) const {
        const z64s i = isForward_ ? index : length() - 1 - index;
        return isAlongRow_ ? input_.pointAt(line, i) : input_.pointAt(i, line);
    }

    LastPoint findLast(z64s line) {
        constexpr z32u before = 0b1110;
        constexpr z32s fewestBefore = 2; // alone, a point is a stray
        const z64f farthest = 10 * pitch_;
        LastPoint last;
        z64f previous = 0;
        z32u isOn = 0; // a bit for each of the last points
        for (z64s i = 0; i < length(); ++i) {
            const zPoint3d32s point = pointAt(line, i);
            isOn <<= 1;
            if (!SensorPoints::isValid(point)) continue;
            const z64f beyond = beyond_.at(point), height = height_.at(point);
            if (last.index >= 0 && last.next < 0) last.next = i, last.heightOfNext = height;
            if (!(std::abs(height) < tolerance_) || beyond < -2 * face_.reach[edge_] || beyond > farthest)
                continue;
            isOn |= 1;
            if (isOn & 2) way_ += beyond - previous, ++steps_;
            previous = beyond;
            if (std::popcount(isOn & before) >= fewestBefore) last = {point, beyond, i};
        }
        return last;
    }
    // Where points are missing and others follow, a shadow or something before the face hides its end. A face
    // that the border of the view cuts off behind its edge is too long all the same.
    zResult addLine(z64s line) {
        constexpr z64s border = 2, farAway = 20; // points
        const LastPoint last = findLast(line);
        if (last.index < 0 || !isBetweenOtherEdges(last.point)) return 1;
        const z64s missing = last.next < 0 ? farAway : last.next - last.index - 1;
        const bool isSharp = missing == 0;
        const bool isCutOff = !isSharp && last.beyond < pitch_ && border_.isNear(last.point);
        if (last.index >= length() - border || isCutOff || (!isSharp && missing < farAway) ||
            (isSharp && last.heightOfNext > 0)) {
            ++hidden_;
            return 1;
        }
        return (isSharp ? sharpEnds_ : airEnds_).append(last.beyond);
    }
    bool isBetweenOtherEdges(zPoint3d32s point) const {
        constexpr z64f pixels = 3;
        const zPoint3d64f from =
            pointToOuter(toBody_, {z64f(point.x), z64f(point.y), z64f(point.z)}) - face_.middle;
        for (z32s i = 0; i < face_.edges; ++i)
            if (i != edge_ && dot(face_.outwards[i], from) > face_.reach[i] - pixels * pitch_) return false;
        return true;
    }

    const SensorPoints& input_;
    const ViewBorder& border_;
    const RvoTransform3D toBody_; // from the numbers of points
    const z64f pitch_, tolerance_;
    const BodyFace& face_;
    const z32s edge_;
    const Linear height_, beyond_;
    bool isAlongRow_ = false, isForward_ = false;
    Buffer<z64f> sharpEnds_, airEnds_;
    z64f hidden_ = 0, way_ = 0, steps_ = 0;
};

// The lowest heights that a sensor has seen, in mm: what lies deeper may be out of its range.
zResult findLowest(const SensorPoints& cloud, z64f& lowest) {
    constexpr z64f strays = 0.005;
    Buffer<z64f> heights;
    const RvoTransform3D toMillimetres = cloud.toMillimetres();
    TRY(sample(cloud, [&](zPoint3d64f raw) { return heights.append(pointToOuter(toMillimetres, raw).z); }));
    const z64s index = z64s(strays * z64f(heights.size()));
    std::nth_element(heights.begin(), heights.begin() + index, heights.end());
    lowest = heights.empty() ? 0 : heights[index];
    return 1;
}

struct Range {
    z64f low, high;
};

// One sensor's view of the plate.
class PlateView {
public:
    enum Axis : z32s { Width, Height };
    enum Sides : z32s { Neither, Upper, Lower, Both };

    PlateView(const SensorScan& scan, std::span<const BodyFace> faces, const RvoTransform3D& toPlate)
        : scan_(scan), faces_(faces), toPlate_(toPlate), up_(normalized(axisZ(toPlate))) {}

    // From where the faces look that its place rests on.
    Sides sidesAlong(Axis axis) const {
        z32s sides = Neither;
        for (const RvoPlaneRecord& record : scan_.records()) {
            if (record.planeId < 0) continue;
            const z64f slope = along(axis, faces_[z64u(record.planeId)].normal);
            if (std::abs(slope) > leastSlope) sides |= slope > 0 ? Upper : Lower;
        }
        return Sides(sides);
    }

    zResult open(RVOElementSurfaceData* surface) {
        TRY(readUnfilled(surface, scan_, &input_));
        toBody_ = toPlate_ * input_.toMillimetres();
        TRY(findLowest(input_, lowest_));
        step_ = stepOf(input_);
        pitch_ = pitchOf(input_, step_);
        const SensorField field(RVOElementSurfaceData_RvoSensorConfig(surface), scan_.sensor);
        TRY(border_.open(field, input_, std::abs(step_.x * input_.scale.x)));
        TRY(findTolerance());
        return findLoss();
    }

    // By how many mm the plate may be larger than it should: a range for each face that ends at the other
    // end.
    zResult measure(Axis axis, Buffer<Range>& ranges) const {
        constexpr z64f leastTolerance = 0.02, ofPixel = 0.1, mostHidden = 3; // mm, and pixels
        const z64f away = sidesAlong(axis) == Upper ? -1 : 1;
        return forEnds(
            [&](const BodyFace& face, z32s edge) {
                return std::abs(along(axis, face.normal)) < 1 - alongAxis &&
                       away * along(axis, face.outwards[edge]) > alongAxis;
            },
            [&](const BodyFace& face, z32s edge, const FaceEnd& end) {
                // Of a steep face behind it, the sensor may see a little.
                const bool isCrease = hasFaceBehind(face, edge);
                const z64f least = isCrease ? 0 : lost_.low;
                const z64f most = isCrease ? std::max(lost_.high, mostHidden) : lost_.high;
                // Near a crease, points of the other face still belong to this one.
                const z64f crease = end.isSharp ? tolerance_ : 0;
                const z64f tolerance = leastTolerance + crease + end.open + ofPixel * end.pitch * (1 + least);
                const Range lost = end.isSharp ? bevels_ : Range{least * end.pitch, most * end.pitch};
                return ranges.append({end.beyond + lost.low - tolerance, end.beyond + lost.high + tolerance});
            });
    }

private:
    static constexpr z64f leastSlope = 0.3, alongAxis = 0.9;

    static z64f along(Axis axis, zPoint3d64f direction) { return axis == Width ? direction.x : direction.z; }

    static zPoint3d64f middleOf(const BodyFace& face, z32s edge) {
        return face.middle + face.reach[edge] * face.outwards[edge];
    }

    template <class IsWanted, class Take> zResult forEnds(IsWanted&& isWanted, Take&& take) const {
        constexpr z64f nearLowest = 3; // pixels: the sensor's range may end there
        const RvoTransform3D toSensor = RvoGeomCommon_Affine_T(toPlate_);
        for (const BodyFace& face : faces_)
            for (z32s edge = 0; edge < face.edges; ++edge) {
                if (dot(face.normal, up_) < leastSlope || !isWanted(face, edge)) continue;
                if (pointToOuter(toSensor, middleOf(face, edge)).z < lowest_ + nearLowest * pitch_) continue;
                FaceEnd end;
                TRY(EndSearch(input_, border_, toBody_, step_, tolerance_, face, edge).run(end));
                if (end.isKnown) TRY(take(face, edge, end));
            }
        return 1;
    }

    // How far points on a face may lie off it: by a share of a pixel, and by their noise.
    zResult findTolerance() {
        constexpr z64f ofPixel = 1 / 6., mostNoise = 0.2, noises = 3; // the second: mm
        Buffer<z64f> off;
        TRY(sample(input_, [&](zPoint3d64f raw) -> zResult {
            const zPoint3d64f place = pointToOuter(toBody_, raw);
            for (const BodyFace& face : faces_)
                if (const z64f height = std::abs(face.heightOf(place));
                    face.edges > 0 && height < mostNoise && face.distanceBeside(place) == 0)
                    TRY(off.append(height));
            return 1;
        }));
        tolerance_ = std::max(ofPixel * pitch_, noises * deviationFromMedian * medianOf(off));
        return 1;
    }

    // Many sensors lose a pixel or more at rims, and edges may be bevelled. Along its way the plate shows
    // both: where its faces end there is known from those that are inclined.
    zResult findLoss() {
        constexpr z64f nearlyAll = 0.99;
        z64f length = 0;
        for (const BodyFace& face : faces_) length = std::max(length, std::abs(face.middle.y));
        lost_ = bevels_ = {HUGE_VAL, 0};
        const auto isAtEnd = [&](const BodyFace& face, z32s edge) {
            return std::abs(middleOf(face, edge).y) > nearlyAll * length;
        };
        TRY(forEnds(
            [&](const BodyFace& face, z32s edge) {
                return std::abs(face.outwards[edge].y) > 0.5 &&
                       (isAtEnd(face, edge) || hasFaceBehind(face, edge));
            },
            [&](const BodyFace& face, z32s edge, const FaceEnd& end) {
                if (end.open > end.pitch || end.isSharp == isAtEnd(face, edge)) return 1;
                Range& range = end.isSharp ? bevels_ : lost_;
                const z64f unit = end.isSharp ? 1 : end.pitch;
                range = {std::min(range.low, std::max(-end.beyond - end.open, 0.) / unit),
                         std::max(range.high, std::max(-end.beyond + end.open, 0.) / unit)};
                return 1;
            }));
        // It may see none of them.
        if (lost_.low > lost_.high) lost_ = {0, 1};
        if (bevels_.high < tolerance_ + pitch_ / 2) bevels_ = {0, 0};
        return 1;
    }

    bool hasFaceBehind(const BodyFace& face, z32s edge) const {
        constexpr z64f near = 0.01; // mm
        const zPoint3d64f at = middleOf(face, edge);
        return std::any_of(faces_.begin(), faces_.end(), [&](const BodyFace& other) {
            return &other != &face && other.edges > 0 && dot(other.normal, up_) > 0 &&
                   std::abs(other.heightOf(at)) < near && other.distanceBeside(at) < near;
        });
    }

    const SensorScan& scan_;
    const std::span<const BodyFace> faces_;
    const RvoTransform3D& toPlate_;
    const zPoint3d64f up_;
    SensorPoints input_;
    ViewBorder border_;
    RvoTransform3D toBody_ = unitTransform; // from the numbers of points
    zPoint64f step_ = {0, 0};
    z64f lowest_ = 0, pitch_ = 0, tolerance_ = 0; // that it sees, between its points, and off a face; mm
    Range lost_ = {0, 0};                         // pixels, at rims
    Range bevels_ = {0, 0};                       // mm, at edges between two faces
};

// Some ends may be dark, or something may go on behind them. Each range holds the true size. What they have
// in common lies about it, so its middle tells more than its ends do: only when the size that is set lies
// near one of these, it seems to be off.
PlateSizes::Check judge(const Buffer<Range>& ranges) {
    constexpr z64f widest = 0.3, mostOff = 0.05, clear = 0.42; // mm, and a share of what is common
    Range common = {-HUGE_VAL, HUGE_VAL};
    z64s right = 0;
    for (const auto& [low, high] : ranges) {
        if (low > 0 || high < 0) continue;
        ++right;
        common = {std::max(common.low, low), std::min(common.high, high)};
    }
    if (2 * right < ranges.size()) return PlateSizes::Wrong;
    if (common.high == HUGE_VAL) return PlateSizes::Open;
    const z64f off = std::abs(common.low + common.high) / 2, width = common.high - common.low;
    if (off < mostOff) return width < widest ? PlateSizes::Right : PlateSizes::Open;
    return off > clear * width ? PlateSizes::Doubtful : PlateSizes::Open;
}

}

zResult checkSizes(RVOElementSurfaceData* surface, const Buffer<SensorScan>& scans,
                   std::span<const BodyFace> faces, const Buffer<RvoTransform3D>& toPlate,
                   PlateSizes& sizes) {
    const auto viewOf = [&](z64s i) { return PlateView(scans[i], faces, toPlate[i]); };
    // A sensor that sees both sides would not fit, and with sensors at one side alone the size moves none.
    const auto isOpen = [&](PlateView::Axis axis) {
        z32s sides = PlateView::Neither;
        for (z64s i = 0; i < scans.size(); ++i) {
            const z32s own = viewOf(i).sidesAlong(axis);
            if (own == PlateView::Both) return false;
            sides |= own;
        }
        return sides == PlateView::Both;
    };
    sizes = {};
    const bool isWidthOpen = isOpen(PlateView::Width), isHeightOpen = isOpen(PlateView::Height);
    if (!isWidthOpen && !isHeightOpen) return 1;
    Buffer<Range> widths, heights;
    for (z64s i = 0; i < scans.size(); ++i) {
        PlateView view = viewOf(i);
        TRY(view.open(surface));
        if (isWidthOpen) TRY(view.measure(PlateView::Width, widths));
        if (isHeightOpen) TRY(view.measure(PlateView::Height, heights));
    }
    if (isWidthOpen) sizes.width = judge(widths);
    if (isHeightOpen) sizes.height = judge(heights);
    return 1;
}

zResult tellOpenSizes(const CalibrationReport& report, const PlateSizes& sizes,
                      const RvoCuboidGaugePlate& plate, bool standAsBefore) {
    const bool isAnyDoubtful = sizes.width == PlateSizes::Doubtful || sizes.height == PlateSizes::Doubtful;
    const PlateSizes::Check told = isAnyDoubtful ? PlateSizes::Doubtful : PlateSizes::Open;
    const bool isWidth = sizes.width == told, isHeight = sizes.height == told;
    if (plate.usesMeasured() || (!isWidth && !isHeight) || (standAsBefore && !isAnyDoubtful)) return 1;
    const RvoCuboidGaugePlateParams& size = plate.settings.PlateParameter;
    zText64 width = "", height = "";
    if (isWidth) TRY(zStrPrintf(width, sizeof width, "Plate Width %g mm", size.PlateSizeX));
    if (isHeight) TRY(zStrPrintf(height, sizeof height, "Plate Height %g mm", size.PlateSizeZ));
    zText256 text;
    TRY(zStrPrintf(text, sizeof text, calibrationError::onTrust, width, isWidth && isHeight ? " and " : "",
                   height));
    return isAnyDoubtful ? report.warn(text) : report.hint(text);
}
