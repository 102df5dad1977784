// A plane grows from the flattest facet that is left, over neighbours that face its way and lie in it within
// the noise. It is fitted again and again on the way. What such a plane leaves along edges, where smooth
// normals turn, joins it afterwards by its corners.
#include "MeshData/PlanarSegments.x.h"

#include "MeshData/RvoGeomBcdSmooth.h"
#include "Utilities/NormalEquations.h"
#include "Utilities/PlaneFit.h"
#include "Utilities/RvoGeomTransform.h"

#include <algorithm>
#include <utility>

namespace {

constexpr z32s smoothingPasses = 5;
constexpr z64f leastCosine = 0.992;   // 7 degrees
constexpr z64f levelCosine = 0.99978; // 1.2 degrees
constexpr z64s fewestFacets = 40;
constexpr z8u mostTries = 4; // bounds the work on surfaces that are almost flat

// How far from its plane a point may lie. Real planes aren't quite flat, large ones less than small ones.
z64f bandOf(z64f noise, z64f area) { return 3 * noise + 0.0005 * std::sqrt(area); }

}

// A large sheet may be bowed, as long as it ends before it has turned much. What goes on turning is round, or
// falls into parts that are flatter.
struct PlanarSegments::Flatness {
    z64f bow;  // how far level facets may lie off, in lengths of the plane
    z64f turn; // RMS of the slopes that make a surface curved
};
constexpr PlanarSegments::Flatness PlanarSegments::bowed = {0.005, 0.3 * radiansPerDegree};
constexpr PlanarSegments::Flatness PlanarSegments::flat = {0, 0.15 * radiansPerDegree};

zResult PlanarSegments::setUp(RvoGeomBcd* mesh) {
    segments.clear();
    vertices_ = verticesOf(mesh);
    facets_ = facetsOf(mesh);
    TRY(labels_.allocate(facets_.count));
    std::fill(labels_.begin(), labels_.end(), unused);
    TRY(flatness_.allocate(facets_.count));
    TRY(visits_.allocate(facets_.count));
    TRY(cornerVisits_.allocate(vertices_.count));
    TRY(isOnBorder_.allocate(vertices_.count));
    visit_ = 0;
    TRY(normals_.allocate(facets_.count));
    TRY(middles_.allocate(facets_.count));
    TRY(areas_.allocate(facets_.count));
    TRY(isBorder_.allocate(facets_.count));
    TRY(tries_.allocate(facets_.count));

    TRY(RvoGeomBcd_SmoothNormal(mesh, smoothingPasses));
    vertices_ = verticesOf(mesh);
    facets_ = facetsOf(mesh);
    const auto normals = inUse<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh), z64u(facets_.count));
    const auto records = inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), z64u(facets_.count));
    const auto vertexNormals = inUse<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh), z64u(vertices_.count));
    if (normals.count < facets_.count || records.count < facets_.count ||
        vertexNormals.count < vertices_.count)
        return zFailure_NoMemory;
    TRY(around_.setUp(facets_, z32s(vertices_.count)));
    for (z64s i = 0; i < facets_.count; ++i) {
        if (!isValid(facets_[i], z32s(vertices_.count))) continue;
        normals_[i] = toFloat(normalized(toDouble(normals[i])));
        areas_[i] = records[i].Area / 2;
        flatness_[i] = 1;
        for (const auto corner : facetCorners) {
            const z64f cosine = dot(toDouble(normals_[i]), toDouble(vertexNormals[facets_[i].*corner]));
            flatness_[i] = std::min(flatness_[i], z32f(cosine));
        }
    }
    TRY(smoothPoints(vertexNormals));
    return RvoGeomBcd_UpdateNormal(mesh); // others want the true ones
}

// The middle of a facet becomes the mean of its corners' surroundings: it is still in the plane, with a third
// of the noise. That follows from how far vertices lie off their neighbours; the median leaves out edges.
zResult PlanarSegments::smoothPoints(Items<zPoint3d32f> vertexNormals) {
    Buffer<zPoint3d32f> means;
    Buffer<z32f> distances;
    TRY(means.allocate(vertices_.count));
    TRY(distances.reserve(vertices_.count));
    for (z64s i = 0; i < vertices_.count; ++i) {
        const zPoint3d64f own = toDouble(vertices_[i]);
        zPoint3d64f sum = {};
        z64s turn = 0; // 0 when the facets close around the vertex
        for (const z32s facet : around_.of(z32s(i))) {
            const RvoBcdFacet& f = facets_[facet];
            for (const auto corner : facetCorners) sum += toDouble(vertices_[f.*corner]) - own;
            turn += f.a == i ? z64s(f.b) - f.c : f.b == i ? z64s(f.c) - f.a : z64s(f.a) - f.b;
        }
        isOnBorder_[i] = turn != 0;
        const z64f uses = z64f(around_.of(z32s(i)).count);
        if (uses == 0) continue;
        means[i] = toFloat(own + 1 / (3 * uses) * sum);
        const z64f distance = std::abs(dot(sum, toDouble(vertexNormals[i]))) / (2 * uses);
        if (std::isfinite(distance)) TRY(distances.append(z32f(distance)));
    }
    for (z64s i = 0; i < facets_.count; ++i) {
        const RvoBcdFacet& f = facets_[i];
        if (isValid(f, z32s(vertices_.count)))
            middles_[i] =
                toFloat(1 / 3. * (toDouble(means[f.a]) + toDouble(means[f.b]) + toDouble(means[f.c])));
    }
    noise_ = 0;
    if (distances.empty()) return 1;
    z32f* const median = distances.begin() + distances.size() / 2;
    std::nth_element(distances.begin(), median, distances.end());
    constexpr z64f ofMedian = 1.4826, ofSixNeighbours = 1.0801; // sqrt(1 + 1 / 6)
    noise_ = *median * ofMedian / ofSixNeighbours;
    return 1;
}

zResult PlanarSegments::search(z64f leastShare) {
    Buffer<z32s> seeds;
    TRY(seeds.reserve(facets_.count));
    for (z32s i = 0; i < labels_.size(); ++i)
        if (labels_[i] != unused) TRY(seeds.append(i));
    std::sort(seeds.begin(), seeds.end(), [&](z32s a, z32s b) {
        return flatness_[a] != flatness_[b] ? flatness_[a] > flatness_[b] : a < b;
    });
    searched_ = seeds.size();
    for (const z32s seed : seeds) {
        if (labels_[seed] != none || tries_[seed] >= mostTries) continue;
        for (const Flatness& flatness : {bowed, flat})
            if (labels_[seed] == none) TRY(grow(seed, flatness));
        for (const z32s facet : region_) tries_[facet] = mostTries;
    }
    return sortSegments(leastShare);
}

// Leaves in region_ what it has looked at.
zResult PlanarSegments::grow(z32s seed, const Flatness& flatness) {
    MeshPlane plane = {toDouble(middles_[seed]), toDouble(normals_[seed])};
    TRY(collect(seed, plane, flatness.bow, true));
    for (const z32s facet : region_) tries_[facet] = std::min<z8u>(tries_[facet] + 1, mostTries);
    for (z32s round = 0; round < 2; ++round) {
        if (region_.size() < fewestFacets || !fit(plane)) return 1;
        TRY(collect(seed, plane, flatness.bow, false));
    }
    if (region_.size() < fewestFacets || !fit(plane) || isRounding(plane) ||
        isCurved(plane, flatness.turn, 6))
        return 1;
    z64f openShare = 0;
    TRY(findOpenShare(plane, openShare));
    // Sheets with a slight fold are two planes all the same, if both are large.
    const bool isLarge = region_.size() > searched_ / 5;
    if (openShare > (isLarge ? 0.5 : 0.1) || (openShare > 0.1 && isCurved(plane, flat.turn, 10))) return 1;

    PlanarSegment segment = {.plane = plane, .facetCount = z32s(region_.size())};
    for (const z32s facet : region_) {
        segment.area += areas_[facet];
        labels_[facet] = z32s(segments.size());
    }
    TRY(takeBorder(segment));
    return segments.append(segment);
}

// Gives the region the facets along its edges, as far as smoothing has changed their normals.
zResult PlanarSegments::takeBorder(PlanarSegment& segment) {
    const z64f band = bandOf(noise_, segment.area);
    const auto isNear = [&](z32s facet) {
        return std::ranges::all_of(facetCorners, [&](auto corner) {
            return std::abs(segment.plane.above(toDouble(vertices_[facets_[facet].*corner]))) <= band;
        });
    };
    z64s next = 0;
    for (z32s ring = 0; ring < smoothingPasses; ++ring)
        for (const z64s end = region_.size(); next < end; ++next)
            for (const auto corner : facetCorners)
                for (const z32s facet : around_.of(facets_[region_[next]].*corner)) {
                    if (labels_[facet] != none || !isNear(facet)) continue;
                    labels_[facet] = z32s(segments.size());
                    isBorder_[facet] = 1;
                    ++segment.facetCount;
                    TRY(region_.append(facet));
                }
    return 1;
}

// The free facets around the seed that lie in the plane. A plane that is refined follows them while they grow
// more.
zResult PlanarSegments::collect(z32s seed, MeshPlane& plane, z64f bow, bool refines) {
    z64f area = 0;
    if (!refines)
        for (const z32s facet : region_) area += areas_[facet];
    region_.clear();
    TRY(region_.append(seed));
    visits_[seed] = ++visit_;
    z64s nextFit = 16;
    z64f band = refines ? 2 * noise_ + 0.05 * std::sqrt(areas_[seed]) : bandOf(noise_ / 3, area);
    for (z64s next = 0; next < region_.size(); ++next) {
        if (refines && region_.size() >= nextFit) {
            if (!fit(plane)) return 1;
            area = 0;
            for (const z32s facet : region_) area += areas_[facet];
            band = bandOf(noise_ / 3, area);
            nextFit = region_.size() * 3 / 2;
        }
        const z64f levelBand = band + bow * std::sqrt(area);
        for (const auto corner : facetCorners) {
            const z32s vertex = facets_[region_[next]].*corner;
            if (std::exchange(cornerVisits_[vertex], visit_) == visit_) continue;
            for (const z32s facet : around_.of(vertex)) {
                if (visits_[facet] == visit_ || labels_[facet] != none) continue;
                const z64f cosine = dot(toDouble(normals_[facet]), plane.normal);
                const z64f reach = cosine > levelCosine ? levelBand : band;
                if (cosine < leastCosine || std::abs(plane.above(toDouble(middles_[facet]))) > reach)
                    continue;
                visits_[facet] = visit_;
                TRY(region_.append(facet));
            }
        }
    }
    return 1;
}

// Through the middles of the region's facets. False when they lie on a line.
bool PlanarSegments::fit(MeshPlane& plane) const {
    const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(plane.normal.x, plane.normal.y, plane.normal.z);
    PlaneSums sums;
    for (const z32s facet : region_) sums.add(vectorToInner(tilt, toDouble(middles_[facet]) - plane.centre));
    FittedPlane fitted;
    if (!sums.solve({}, &fitted)) return false;
    plane.centre += vectorToOuter(tilt, fitted.centre);
    plane.normal = vectorToOuter(tilt, normalized({-fitted.slopeX, -fitted.slopeY, 1}));
    return true;
}

// Whether there is a plane only because normals and middles are smooth: a strip along an edge.
bool PlanarSegments::isRounding(const MeshPlane& plane) const {
    zPoint3d64f sum = {};
    for (const z32s facet : region_) {
        const RvoBcdFacet& f = facets_[facet];
        const zPoint3d64f a = toDouble(vertices_[f.a]);
        sum += cross(toDouble(vertices_[f.b]) - a, toDouble(vertices_[f.c]) - a);
    }
    return dot(normalized(sum), plane.normal) < 0.996;
}

// Whether the region bends as a whole: the side of a cylinder is flat for a while. 6 terms tell bows, 10 also
// waves.
bool PlanarSegments::isCurved(const MeshPlane& plane, z64f leastTurn, z32s terms) const {
    const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(plane.normal.x, plane.normal.y, plane.normal.z);
    LinearFit<10> fit(terms);
    const auto localOf = [&](z32s facet) {
        return vectorToInner(tilt, toDouble(middles_[facet]) - plane.centre);
    };
    for (const z32s facet : region_) {
        const auto [x, y, z] = localOf(facet);
        fit.add({1, x, y, x * x, x * y, y * y, x * x * x, x * x * y, x * y * y, y * y * y}, z);
    }
    z64f form[10] = {};
    if (!fit.solve(form)) return false;
    z64f turns = 0, rest = 0, all = 0;
    for (const z32s facet : region_) {
        const auto [x, y, z] = localOf(facet);
        const z64f slopeX = 2 * form[3] * x + form[4] * y + 3 * form[6] * x * x + 2 * form[7] * x * y +
                            form[8] * y * y + (terms > 6 ? form[1] : 0);
        const z64f slopeY = form[4] * x + 2 * form[5] * y + form[7] * x * x + 2 * form[8] * x * y +
                            3 * form[9] * y * y + (terms > 6 ? form[2] : 0);
        const z64f misses = z - form[0] - form[1] * x - form[2] * y - form[3] * x * x - form[4] * x * y -
                            form[5] * y * y - form[6] * x * x * x - form[7] * x * x * y -
                            form[8] * x * y * y - form[9] * y * y * y;
        turns += slopeX * slopeX + slopeY * slopeY;
        rest += misses * misses;
        all += z * z;
    }
    constexpr z64f byChance = 150; // neighbours share most of their noise
    return turns > leastTurn * leastTurn * z64f(region_.size()) &&
           (all - rest) * z64f(region_.size()) > byChance * rest;
}

// Around which share of the region the surface goes on smoothly: planes end at edges, steps and borders. What
// lies just beyond an edge says little, as normals and middles are smooth. Leaves the region as it is.
zResult PlanarSegments::findOpenShare(const MeshPlane& plane, z64f& share) {
    constexpr z32s rings = 2 * smoothingPasses + 2;
    constexpr z64f mostTurned = 0.985; // 10 degrees
    const z64s count = region_.size();
    z64f area = 0;
    z64s ends = 0;
    ++visit_;
    for (const z32s facet : region_) {
        visits_[facet] = visit_;
        area += areas_[facet];
    }
    const z64f spacing = std::sqrt(2 * area / z64f(count)), band = bandOf(0.5 * noise_, area);
    const auto isSmooth = [&](z32s facet, z32s ring) {
        const z64f cosine = dot(toDouble(normals_[facet]), plane.normal);
        const z64f slope = std::sqrt(std::max(1 - cosine * cosine, 0.0));
        return cosine > mostTurned &&
               std::abs(plane.above(toDouble(middles_[facet]))) < band + slope * (ring + 1) * spacing;
    };
    z64s begin = 0;
    for (z32s ring = 0; ring < rings; ++ring) {
        const z64s end = region_.size();
        for (z64s next = begin; next < end; ++next)
            for (const auto corner : facetCorners) {
                const z32s vertex = facets_[region_[next]].*corner;
                if (std::exchange(cornerVisits_[vertex], visit_) == visit_) continue;
                if (isOnBorder_[vertex] && ring == 0) ends += 2; // as many facets as a ring has there
                for (const z32s facet : around_.of(vertex)) {
                    if (std::exchange(visits_[facet], visit_) == visit_) continue;
                    if (isSmooth(facet, ring))
                        TRY(region_.append(facet));
                    else
                        ++ends;
                }
            }
        begin = end;
    }
    const z64s smooth = region_.size() - begin;
    share = z64f(smooth) / z64f(std::max<z64s>(smooth + ends, 1));
    TRY(region_.resize(count));
    return 1;
}

// Drops the small ones: curved surfaces are flat for a while, too.
zResult PlanarSegments::sortSegments(z64f leastShare) {
    z32s largest = 0;
    for (const PlanarSegment& segment : segments) largest = std::max(largest, segment.facetCount);
    Buffer<z32s> order, places;
    for (z32s i = 0; i < segments.size(); ++i)
        if (segments[i].facetCount >= std::max(leastShare * largest, 0.0025 * z64f(searched_)))
            TRY(order.append(i));
    std::stable_sort(order.begin(), order.end(),
                     [&](z32s a, z32s b) { return segments[a].facetCount > segments[b].facetCount; });
    Buffer<PlanarSegment> sorted;
    TRY(places.allocate(segments.size()));
    std::fill(places.begin(), places.end(), none);
    for (const z32s i : order) {
        places[i] = z32s(sorted.size());
        TRY(sorted.append(segments[i]));
    }
    segments = std::move(sorted);
    for (z32s& label : labels_)
        if (label >= 0) label = places[label];
    return 1;
}
