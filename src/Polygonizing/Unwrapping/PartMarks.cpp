#include "Polygonizing/Unwrapping/PartMarks.h"

namespace {

// The longest run of cells without the rim, around the seam as well: its length and its middle. What lies
// deep below the rim is seen through the gap.
z64s longestGap(const z32f* radii, z64s columns, z64f& middle) {
    constexpr z32f deep = 0.5f; // of the mean radius
    z64f sum = 0, count = 0;
    for (z64s i = 0; i < columns; ++i) sum += radii[i], count += radii[i] > 0;
    const z32f least = deep * z32f(sum / std::max(count, 1.0));
    z64s longest = 0, length = 0;
    for (z64s i = 0; i < 2 * columns; ++i) {
        length = radii[i % columns] > least ? 0 : length + 1;
        if (length > longest && length < columns) longest = length, middle = z64f(i) - z64f(length - 1) / 2;
    }
    return longest;
}

}

zResult findEdgeAndGap(const PartMap& part, z64f from, PartMark& edge) {
    constexpr z64s mostMissing = 20, firstAbove = 10, endAbove = 40;
    constexpr z64f leastSeen = 0.6; // of a turn
    const z64s columns = part.map.columnCount, rows = part.map.rowCount;
    const auto seenIn = [&](z64s row) {
        const z32f* const radii = part.radiiOf(row);
        return std::count_if(radii, radii + columns, [](z32f radius) { return radius > 0; });
    };
    edge = {};
    z64s row = std::max<z64s>(z64s(std::floor(part.rowOf(from))) + 1, 0);
    while (row < rows && seenIn(row) > columns - mostMissing) ++row;
    if (row == 0 || row >= rows || part.heightOf(z64f(row - 1)) <= from) return 1;
    edge.height = part.heightOf(z64f(--row));

    struct Gap {
        z64s length;
        z64f middle;
    } gaps[endAbove];
    z64f first = 0;
    z64s count = 0;
    for (z64s i = row + firstAbove; i < std::min(row + endAbove, rows); ++i) {
        Gap& gap = gaps[count];
        if (z64f(seenIn(i)) <= leastSeen * z64f(columns)) continue;
        gap.length = longestGap(part.radiiOf(i), columns, gap.middle);
        if (gap.length < 2) continue;
        if (count++ == 0) first = gap.middle;
        gap.middle = std::remainder(gap.middle - first, z64f(columns));
    }
    // Strays only make a gap shorter: the longer half tells more.
    std::sort(gaps, gaps + count, [](const Gap& a, const Gap& b) { return a.length > b.length; });
    count = (count + 1) / 2;
    if (count == 0) return 1;
    z64f sum = 0;
    for (z64s i = 0; i < count; ++i) sum += gaps[i].middle;
    const z64f angle = (first + sum / z64f(count)) * part.angleStep();
    edge.angle = angle - 360 * std::floor(angle / 360);
    edge.isFound = true;
    return 1;
}

namespace {

struct SidePoint {
    zPoint3d64f place, normal; // outwards
};

// The points near a height whose normals are within 28 degrees of level.
zResult findSides(const PartMap& part, z64f height, z64f reach, Buffer<SidePoint>& points) {
    constexpr z64f steepest = 0.23; // of the squared normal
    for (z32s s = 0; s < part.map.sensorCount; ++s) {
        const RadiusMap::Sensor& sensor = part.map.sensors[s];
        const zPoint3d64f towardsSensor = axisZ(rigidInverse(part.axis) * sensor.pose);
        for (z64s row = 0; row < sensor.input.rows; ++row)
            for (z64s column = 0; column < sensor.columns(); ++column) {
                const RadiusMap::Place& place = sensor.places[row * sensor.columns() + column];
                zPoint3d32f n;
                if (!(place.radius > 0) || std::abs(place.row * part.spacing.y - height) > reach ||
                    !part.normalAt(sensor, row, column, n))
                    continue;
                const z64f angle = place.column * part.angleStep() * radiansPerDegree;
                const z64f c = std::cos(angle), d = std::sin(angle);
                zPoint3d64f normal = normalized({n.x * c - n.y * d, n.x * d + n.y * c, z64f(n.z)});
                if (!(normal.z * normal.z < steepest)) continue;
                if (dot(normal, towardsSensor) < 0) normal = -1.0 * normal;
                TRY(points.append({part.pointOf(place), normal}));
            }
    }
    return 1;
}

// A level rod: the direction of its middle line, how far that passes the axis, how high it lies, and the
// radius.
struct Rod {
    z64f angle = 0, offset = 0, level = 0, radius = 0; // radians, mm

    bool start(Buffer<SidePoint>& points);
    bool improve(const Buffer<SidePoint>& points, z64f& limit, z64f finest);
};

constexpr z64s fewestOnRod = 100;

// The direction that most normals are square to. Normals lead from the middle line to the points, which tells
// it when one side of the rod is seen alone. Other points go.
bool Rod::start(Buffer<SidePoint>& points) {
    constexpr z32s directions = 180;
    constexpr z64f mostAlong = 0.2; // of a normal
    z64s counts[directions] = {};
    for (const SidePoint& point : points) {
        const z64f direction = std::atan2(-point.normal.x, point.normal.y) * degreesPerRadian;
        ++counts[z64s(std::floor(direction + 360)) % directions];
    }
    const z64s main = std::max_element(counts, counts + directions) - counts;
    angle = (z64f(main) + 0.5) * radiansPerDegree;
    const z64f c = std::cos(angle), d = std::sin(angle);
    z64s count = 0;
    LinearFit<3> fit;
    for (const SidePoint& point : points) {
        const zPoint3d64f &p = point.place, &n = point.normal;
        if (std::abs(n.x * c + n.y * d) > mostAlong) continue;
        fit.add({1, 0, n.y * c - n.x * d}, p.y * c - p.x * d);
        fit.add({0, 1, n.z}, p.z);
        points[count++] = point;
    }
    points.shorten(count);
    z64f found[3];
    if (count < fewestOnRod || !fit.solve(found)) return false;
    offset = found[0], level = found[1], radius = found[2];
    return true;
}

// One step towards the cylinder through the points that lie within `limit` of it.
bool Rod::improve(const Buffer<SidePoint>& points, z64f& limit, z64f finest) {
    constexpr z64f rate = 3; // deviations
    const z64f c = std::cos(angle), d = std::sin(angle);
    LinearFit<4> fit;
    for (const SidePoint& point : points) {
        const zPoint3d64f& p = point.place;
        const z64f across = p.y * c - p.x * d - offset, up = p.z - level, distance = std::hypot(across, up);
        const z64f off = distance - radius;
        if (!(distance > 0) || std::abs(off) > limit) continue;
        const z64f along = p.x * c + p.y * d;
        fit.add({across * along / distance, across / distance, up / distance, 1}, off);
    }
    z64f move[4];
    if (z64s(fit.weight()) < fewestOnRod || !fit.solve(move, 1e-9)) return false;
    angle += move[0], offset += move[1], level += move[2], radius += move[3];
    limit = std::max(rate * fit.rms(), finest);
    return radius > 0;
}

}

zResult findRod(const PartMap& part, z64f height, z64f reach, PartMark& mark) {
    constexpr z32s rounds = 20;
    mark = {};
    Buffer<SidePoint> points;
    TRY(findSides(part, height, reach, points));
    Rod rod;
    if (!rod.start(points)) return 1;
    z64f limit = reach;
    for (z32s round = 0; round < rounds; ++round)
        if (!rod.improve(points, limit, part.spacing.z) || !(std::abs(rod.level - height) < reach)) return 1;
    mark.height = rod.level;
    mark.angle = rod.angle * degreesPerRadian;
    mark.angle -= 180 * std::floor(mark.angle / 180);
    mark.isFound = true;
    return 1;
}
