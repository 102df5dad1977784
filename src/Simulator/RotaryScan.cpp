#include "Calibration/System/SensorPlace.h"
#include "MeshData/HeightMaps/LaserCrossings.x.h"
#include "MeshData/HeightMaps/MeshHeights.x.h"
#include "Simulator/ScanRun.x.h"
#include "Simulator/SensorScan.x.h"

#include <numbers>

// A part turns about the R axis below line sensors that stand still; rows are angles. A vertex passes the
// laser plane at two angles. All facets are drawn with the first ones, then with the second ones, and each
// pixel keeps the highest point that lies below the camera.
namespace {

// A part of a facet, by the shares that the facet's vertices have in its corners.
struct FacetPart {
    z32s facet;
    zPoint3d64f corners[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
};

// Facets are flat in the frame of the axis, not in that of the angles: where the sensor's ray meets them is
// told from their planes there. Numbers from that of the facets on stand for the parts.
struct TurnedFacets {
    const RvoSimulatorSlot& slot;
    Items<zPoint3d32f> vertices;
    Items<RvoBcdFacet> facets;
    Buffer<FacetPart> parts;

    z64s facetOf(z64s index) const {
        return index < facets.count ? index : parts[index - facets.count].facet;
    }
    zPoint3d64f cornerOf(const FacetPart& part, z32s i) const {
        const RvoBcdFacet f = facets[part.facet];
        const zPoint3d64f share = part.corners[i];
        return share.x * toDouble(vertices[f.a]) + share.y * toDouble(vertices[f.b]) +
               share.z * toDouble(vertices[f.c]);
    }
};

// Corners far apart in the turn don't tell what lies between them: straight edges are bent lines in the map
// of angles, and those of large facets bend by many pixels as soon as the sensor leans. Such facets are cut
// at the middles of their edges until the parts span little enough. Whether an edge is cut depends on nothing
// but the edge, so that neighbours stay together.
class FacetCutter {
public:
    FacetCutter(TurnedFacets& turned, const LaserCrossings& crossings, bool isSecond)
        : turned_(turned), crossings_(crossings), isSecond_(isSecond), shortest_(turned.slot.grid.pitch.x) {}

    static constexpr z64f widestEdge = 0.02; // of a turn
    static constexpr z64f widestPart = 0.2;  // beside the axis, where edges are too short to be cut
    bool areClose(const zPoint3d64f& a, const zPoint3d64f& b) const { // on the shorter way around
        const z64f rows = std::abs(b.y - a.y);
        return std::min(rows, crossings_.turn() - rows) <= widestEdge * crossings_.turn();
    }

    zResult cut(z32s facet) {
        constexpr z64s mostParts = 1 << 16;
        open_.clear();
        TRY(open_.append({facet}));
        for (z64s made = 0; !open_.empty() && made < mostParts; ++made) {
            const FacetPart part = open_[open_.size() - 1];
            TRY(open_.resize(open_.size() - 1));
            const z32s edge = edgeToCut(part);
            if (edge < 0) {
                if (made > 0) TRY(turned_.parts.append(part)); // not the whole facet
                continue;
            }
            const z32s next = (edge + 1) % 3;
            const zPoint3d64f middle = 0.5 * (part.corners[edge] + part.corners[next]);
            FacetPart first = part, second = part;
            first.corners[next] = second.corners[edge] = middle;
            TRY(open_.append(first));
            TRY(open_.append(second));
        }
        return 1;
    }

private:
    // The longest of those that have to be cut, or -1.
    z32s edgeToCut(const FacetPart& part) const {
        zPoint3d64f corners[3], places[3];
        bool passes[3];
        for (z32s i = 0; i < 3; ++i) {
            corners[i] = turned_.cornerOf(part, i);
            passes[i] = crossings_.place(corners[i], isSecond_, places[i]);
        }
        z32s found = -1;
        z64f longest = shortest_;
        for (z32s i = 0; i < 3; ++i) {
            const z32s next = (i + 1) % 3;
            const z64f length = lengthOf(corners[next] - corners[i]);
            const bool isWide =
                passes[i] && passes[next] ? !areClose(places[i], places[next]) : passes[i] != passes[next];
            if (isWide && length > longest) longest = length, found = i;
        }
        return found;
    }

    TurnedFacets& turned_;
    const LaserCrossings& crossings_;
    bool isSecond_;
    z64f shortest_; // edge that is cut, mm
    Buffer<FacetPart> open_;
};

class TurnedHeights {
public:
    TurnedHeights(z64s index, const zPoint3d64f (&corners)[3], const TurnedFacets& turned)
        : slot_(turned.slot) {
        const RvoBcdFacet f = turned.facets[turned.facetOf(index)];
        const auto at = [&](z32s vertex) {
            return pointToOuter(slot_.bodyToAxis, toDouble(turned.vertices[vertex]));
        };
        const zPoint3d64f a = at(f.a), b = at(f.b), c = at(f.c);
        normal_ = cross(b - a, c - a);
        distance_ = dot(normal_, a);
        // Between its corners, the facet comes up to this much nearer or lies farther.
        const auto [first, last] = std::minmax({corners[0].y, corners[1].y, corners[2].y});
        const z64f radius = std::max({std::hypot(a.x, a.y), std::hypot(b.x, b.y), std::hypot(c.x, c.y)});
        const z64f angle = (last - first) * slot_.grid.pitch.y * radiansPerDegree;
        const z64f bow = radius * angle * angle / 8 / slot_.grid.pitch.z + 1;
        low_ = std::min({corners[0].z, corners[1].z, corners[2].z}) - bow;
        high_ = std::max({corners[0].z, corners[1].z, corners[2].z}) + bow;
    }
    RowHeights row(z32s y) const {
        const RvoSimulatorGrid& grid = slot_.grid;
        const z64f angle = (grid.start.y + y * grid.pitch.y) * radiansPerDegree;
        const zPoint3d64f n = vectorToOuter(aboutZ(angle), normal_);
        const RvoTransform3D& m = slot_.sensorToAxis;
        const z64f perHeight = dot(n, axisZ(m)) * grid.pitch.z;
        const z64f perX = -dot(n, axisX(m)) / perHeight;
        const z64f start = (distance_ - dot(n, originOf(m))) / perHeight + perX * grid.start.x;
        const bool isSeen = std::isfinite(start) && std::isfinite(perX);
        return isSeen ? RowHeights{start, perX * grid.pitch.x, low_, high_} : RowHeights{low_, 0, low_, low_};
    }

private:
    const RvoSimulatorSlot& slot_;
    zPoint3d64f normal_;
    z64f distance_, low_, high_;
};

// Where the laser crosses each vertex; not a number where it never does.
zResult findPlaces(RvoJobQueue* queue, const LaserCrossings& crossings, Items<zPoint3d32f> vertices,
                   bool isSecond, Buffer<zPoint3d64f>& places) {
    constexpr z64f nowhere = std::numeric_limits<z64f>::quiet_NaN();
    TRY(places.allocate(vertices.count));
    return runInBands(queue, vertices.count, [&](z64s i) {
        if (!crossings.place(toDouble(vertices[i]), isSecond, places[i])) places[i] = {nowhere, nowhere};
    });
}

zResult drawCrossings(RvoSimulator* simulator, const RvoSimulatorSlot& slot, const MeshHeightMap& map,
                      bool isSecond) {
    RvoGeomBcd* const scene = simulator->bcdFile.get();
    const Items<zPoint3d32f> vertices = verticesOf(scene);
    const Items<RvoBcdFacet> facets = facetsOf(scene);
    const LaserCrossings crossings(slot.bodyToAxis, rigidInverse(slot.sensorToAxis),
                                   {slot.grid.start.x, slot.grid.start.y, 0}, slot.grid.pitch);
    Buffer<zPoint3d64f> places;
    TRY(findPlaces(simulator->jobQueue, crossings, vertices, isSecond, places));
    TurnedFacets turned{slot, vertices, facets, {}};
    FacetCutter cutter(turned, crossings, isSecond);
    const auto areClose = [&](z32s a, z32s b) {
        return std::isnan(places[a].y) ? std::isnan(places[b].y) : cutter.areClose(places[a], places[b]);
    };
    for (z64s i = 0; i < facets.count; ++i) {
        const RvoBcdFacet f = facets[i];
        if (!isValid(f, z32s(vertices.count))) continue;
        if (!areClose(f.a, f.b) || !areClose(f.b, f.c) || !areClose(f.c, f.a)) TRY(cutter.cut(z32s(i)));
    }

    // Facets across the seam of the turn are drawn at both of its ends.
    const z64f turn = crossings.turn();
    const auto cornersOf = [&](z64s index, z64f shift, zPoint3d64f(&corners)[3]) {
        if (index < facets.count) {
            const RvoBcdFacet f = facets[index];
            if (!isValid(f, z32s(vertices.count))) return false;
            const z32s at[] = {f.a, f.b, f.c};
            for (z32s i = 0; i < 3; ++i) corners[i] = places[at[i]];
            if (std::isnan(corners[0].x + corners[1].x + corners[2].x)) return false;
        } else {
            const FacetPart& part = turned.parts[index - facets.count];
            for (z32s i = 0; i < 3; ++i)
                if (!crossings.place(turned.cornerOf(part, i), isSecond, corners[i])) return false;
        }
        const auto rows = [&] { return std::minmax({corners[0].y, corners[1].y, corners[2].y}); };
        auto [first, last] = rows();
        if (last - first > turn / 2) {
            for (zPoint3d64f& corner : corners) corner.y += (corner.y < turn / 2 ? turn : 0) - shift;
            std::tie(first, last) = std::pair<z64f, z64f>(rows());
        } else if (shift > 0) {
            return false;
        }
        return last - first <= FacetCutter::widestPart * turn; // else it was cut
    };
    const MeshShading shading(scene, {}, -2, true);
    const auto shadeOf = [&](z64s index) {
        FacetShade shade = shading(turned.facetOf(index));
        if (index < facets.count || shade.isEven) return shade;
        const zPoint3d64f values = {shade.values[0], shade.values[1], shade.values[2]};
        for (z32s i = 0; i < 3; ++i)
            shade.values[i] = dot(values, turned.parts[index - facets.count].corners[i]);
        return shade;
    };
    for (const z64f shift : {0.0, turn})
        TRY(drawFacets<TurnedHeights>(
            simulator->jobQueue, facets.count + turned.parts.size(), map,
            [&](z64s index, zPoint3d64f(&corners)[3]) { return cornersOf(index, shift, corners); }, shadeOf,
            turned));
    return 1;
}

zResult scanSensor(RvoSimulator* simulator, z32s sensor) {
    constexpr z32s columns = 1200, axis = RvoAxisSlot_R;
    constexpr z64f leastStep = 0.001; // degrees
    RvoSensorConfig* const config = simulator->sensorConfig;
    RvoSimulatorSlot& slot = simulator->slots[sensor];
    RvoSimulatorGrid& grid = slot.grid;
    setUpAcross(simulator, sensor, columns, grid);
    grid.centreY = RvoSensorConfig_AxisCurrentPosition(config, axis);
    const z64f step = std::max(RvoSensorConfig_AxisStep(config, axis), leastStep);
    if (!setUpAlong(grid, RvoSensorConfig_AxisStartPosition(config, axis),
                    RvoSensorConfig_AxisEndPosition(config, axis), step))
        return 0;
    if (grid.pitch.y != step) TRY(RvoSensorConfig_SetAxisStep(config, axis, grid.pitch.y));

    const RvoTransform3D toAxis =
        rigidInverse(RvoGeomCommon_Transform3d(RvoSensorConfig_AxisCoordinate(config, axis)));
    slot.bodyToAxis = toAxis * bodyTransform(simulator);
    slot.sensorToAxis = toAxis * mountOfSensor(config, sensor) *
                        RvoGeomCommon_SetSensorAffineMatrix(RvoSensorConfig_SensorCoordinate(config, sensor));

    TRY(makeSlotMaps(slot));
    MeshHeightMap map{mapOf<z32s>(slot.Range), mapOf<z16s>(slot.ScanIntensity)};
    map.ceiling = std::max(grid.camera.Z, grid.zMaximum) / grid.pitch.z;
    for (const bool isSecond : {false, true}) TRY(drawCrossings(simulator, slot, map, isSecond));

    // The sight line descends by the way that a point makes from row to row.
    if (std::abs(grid.camera.Y) < grid.pitch.z) grid.camera.Y = std::copysign(grid.pitch.y, grid.camera.Y);
    const z64f turned = grid.pitch.y * radiansPerDegree;
    const bool isNegative = (grid.camera.Y < 0) != (grid.xReversed != grid.yReversed);
    const z64f camera = grid.camera.Z / grid.pitch.z, slope = turned / std::abs(grid.camera.Y) * 2;
    const zPoint3d64f start = pointToOuter(slot.sensorToAxis, {grid.start.x, 0, 0});
    const zPoint3d64f perColumn = grid.pitch.x * axisX(slot.sensorToAxis),
                      perStep = grid.pitch.z * axisZ(slot.sensorToAxis);
    return finishSlot(simulator, slot, {.towardsLater = !isNegative, .startDescents = 2, .tolerance = 0},
                      [=](z64s column, z32s height) {
                          const zPoint3d64f p = start + z64f(column) * perColumn + z64f(height) * perStep;
                          return std::abs((camera - height) * std::hypot(p.x, p.y) * slope);
                      });
}

}

zResult scanRotary(ScanRun& run) {
    for (const z32s sensor : run.sensors) {
        run.currentSensor = sensor;
        TRY(scanSensor(run.simulator, sensor));
        run.seesAnything |= !run.slotOf(sensor).isEmpty;
    }
    return 1;
}
