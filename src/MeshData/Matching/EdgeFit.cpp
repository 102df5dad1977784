#include "MeshData/Matching/EdgeFit.x.h"

#include "MeshData/Matching/MeshMatch.x.h"
#include "MeshData/MeshBorders.x.h"
#include "MeshData/RvoGeomBcd.x.h"

#include <algorithm>

namespace {

struct EdgePoint {
    zPoint3d64f point, outwards; // from the surface, along it
    zPoint3d64f normal;
    bool isOutline; // a long one
    bool isOuter;   // not around a hole
};
// How strongly a face at `place` holds the part in the directions that a fit has left open or loose.
z64f holdOf(const SurfaceFitResult& fit, zPoint3d64f place, zPoint3d64f normal, z64f size) {
    const StepEquations::Terms terms = stepTerms(place - fit.middle, normal, size);
    z64f squares = 0;
    for (z32s k = 0; k < fit.open.loose; ++k) {
        const z64f along = StepEquations::dot(terms, fit.open.directions[k]);
        squares += along * along;
    }
    return std::sqrt(squares);
}

// What a scan shows of the part's faces, as it lies after a fit to them. Between the edge of a part and what
// lies below, facets lead down like sides.
class ShownFaces {
public:
    ShownFaces(const ScanTable& table, const SurfaceIndex& surface, const SurfaceFitSettings& settings,
               const RvoTransform3D& moved, const SurfaceFitResult& fit)
        : table_(table), surface_(surface), settings_(settings), moved_(moved), fit_(fit) {}

    zResult take(RvoGeomBcd* mesh) {
        constexpr z64f steep = 0.5, upright = 0.3; // the latter: cosine to where the sensor was
        const zPoint3d64f view = vectorToOuter(moved_, viewOfOpen(mesh));
        TRY(scan_.build(mesh));
        const Items<zPoint3d32f> vertices = verticesOf(mesh);
        const Items<RvoBcdFacet> all = facetsOf(mesh);
        TRY(facets.resize(all.count));
        return runInBands(mesh->JobQueue, all.count, [&](z64s i) {
            facets[i] = {};
            if (!isValid(all[i], z32s(vertices.count))) return;
            const zPoint3d64f a = toDouble(vertices[all[i].a]), b = toDouble(vertices[all[i].b]),
                              c = toDouble(vertices[all[i].c]);
            // What lies lower, in the gap around a part in its nest and in its holes, is ground.
            if (table_.has(a) || table_.has(b) || table_.has(c) || table_.isAbove(a)) return;
            const zPoint3d64f normal = vectorToOuter(moved_, normalized(cross(b - a, c - a)));
            const bool isSide = lengthOf(view) > 0
                                    ? dot(normal, view) < upright
                                    : holdOf(fit_, pointToOuter(moved_, a), normal, settings_.size) >= steep;
            if (!isSide) facets[i] = all[i];
        });
    }
    // The normal of the face that the point belongs to.
    bool findNormal(zPoint3d64f point, zPoint3d64f near, zPoint3d64f& normal) const {
        NearestPoint on;
        const bool isFound =
            surface_.find(pointToOuter(moved_, point), vectorToOuter(moved_, near), settings_.reach, &on);
        if (isFound) normal = vectorToInner(moved_, on.normal);
        return isFound;
    }
    // Whether the face goes on there, beyond pixels that are missing.
    bool goesOn(zPoint3d64f point, zPoint3d64f outwards, zPoint3d64f normal, z64f spacing) const {
        constexpr z64f way = 2.5, around = 1.5, level = 0.3;
        NearestPoint next;
        const zPoint3d64f beyond = point + way * spacing * outwards;
        return scan_.find(beyond, normal, around * spacing, &next) && !table_.has(next.point) &&
               std::abs(dot(next.point - beyond, normal)) < level * spacing + 4 * fit_.deviation;
    }

    // Whether the scan shows anything beyond the edge, however far above or below.
    bool showsBeyond(const EdgePoint& edge, z64f spacing, zPoint3d64f view) const {
        constexpr z64f way = 3, clear = 0.015; // spacings; of the size: else fine scans meet the edge itself
        const zPoint3d64f above = edge.point +
                                  std::max(way * spacing, clear * settings_.size) * edge.outwards +
                                  settings_.size * view;
        return lengthOf(view) > 0 && scan_.isMet(above, -view, 3 * settings_.size);
    }

    Buffer<RvoBcdFacet> facets;

private:
    const ScanTable& table_;
    const SurfaceIndex& surface_;
    const SurfaceFitSettings& settings_;
    const RvoTransform3D& moved_;
    const SurfaceFitResult& fit_;
    SurfaceIndex scan_;
};

struct Edges {
    Buffer<EdgePoint> points;
    z64f spacing = 0;          // mm
    zPoint3d64f seenFrom = {}; // 0: from more than one side

    // Short borders may be holes in the part or in the scan.
    zResult find(RvoGeomBcd* mesh, ShownFaces& faces) {
        constexpr z64s fewest = 16, fewestAround = 40, reach = 3;
        constexpr z64f leastShare = 0.1; // of the longest one
        TRY(RvoGeomBcd_CheckVertexNormal(mesh));
        const Items<zPoint3d32f> vertices = verticesOf(mesh);
        const auto normals = inUse<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh), z64u(vertices.count));
        MeshBorders borders;
        TRY(borders.find(mesh->JobQueue, vertices, {faces.facets.begin(), faces.facets.size()}));
        z64f length = 0;
        z64s steps = 0;
        for (const MeshBorder& border : borders.borders) {
            if (border.count < fewest) break;
            const bool isOutline =
                border.count >= std::max(fewestAround, z64s(leastShare * z64f(borders.borders[0].count)));
            const auto vertexAt = [&](z64s i) {
                return borders.vertices[border.begin + (i + border.count) % border.count];
            };
            const auto placeAt = [&](z64s i) { return toDouble(vertices[vertexAt(i)]); };
            for (z64s i = 0; i < border.count; ++i) {
                const z32s vertex = vertexAt(i);
                zPoint3d64f normal;
                if (vertex >= normals.count ||
                    !faces.findNormal(placeAt(i), toDouble(normals[vertex]), normal))
                    continue;
                const zPoint3d64f outwards = cross(normal, placeAt(i + reach) - placeAt(i - reach));
                if (!(lengthOf(outwards) > 0)) continue;
                TRY(points.append({placeAt(i), normalized(outwards), normal, isOutline, border.isOutline()}));
                length += lengthOf(placeAt(i + 1) - placeAt(i));
                ++steps;
            }
        }
        if (steps > 0) spacing = length / z64f(steps);
        zPoint3d64f view = {};
        for (const EdgePoint& p : points) view += p.normal;
        if (lengthOf(view) > 0.1 * z64f(points.size())) seenFrom = normalized(view);
        const EdgePoint* const end = std::remove_if(points.begin(), points.end(), [&](const EdgePoint& p) {
            return faces.goesOn(p.point, p.outwards, p.normal, spacing);
        });
        return points.resize(end - points.begin());
    }
    // The sensor's field cuts a part off along a row or column. Sides of parts are round or lie askew, if
    // slightly: their points do, too.
    bool endAlongLine(const EdgePoint& edge) const {
        constexpr z64f alike = 0.7, same = 0.3, far = 6, most = 0.2; // cosine; spacings; share of the edges
        constexpr z64s samples = 2000;
        z64s on = 0, beside = 0;
        for (z64s i = 0; i < points.size(); i += points.size() / samples + 1) {
            if (!points[i].isOuter || dot(points[i].outwards, edge.outwards) < alike) continue;
            const z64f beyond = dot(points[i].point - edge.point, edge.outwards) / spacing;
            if (beyond > -far) ++(std::abs(beyond) < same ? on : beside);
        }
        return z64f(beside) <= most * z64f(on + beside);
    }
};

// The sides of the template's surface. A scan of a good part ends where these begin: as a template it has
// tiles there instead.
class Sides {
public:
    explicit Sides(const SurfaceIndex& surface) : surface_(surface) {}

    // `table` is that of the scan, which `moved` maps onto the template.
    zResult addEndsOf(RvoGeomBcd* mesh, const SurfaceFitSettings& settings, const SurfaceFitResult& fit,
                      const ScanTable& table, const RvoTransform3D& moved) {
        if (lengthOf(viewOfOpen(mesh)) == 0) return 1;
        const ScanTable none;
        ShownFaces faces(none, surface_, settings, unitTransform, fit);
        TRY(faces.take(mesh));
        Edges ends;
        TRY(ends.find(mesh, faces));
        // Round faces end where they turn away from the sensor, however the part is turned.
        constexpr z64f steep = 0.7;
        for (const EdgePoint& end : ends.points) {
            if (dot(end.normal, ends.seenFrom) < steep || table.isAbove(pointToInner(moved, end.point)))
                continue;
            const zPoint3d64f up = ends.spacing * end.normal, along = cross(up, end.outwards),
                              middle = end.point + 0.5 * ends.spacing * end.outwards;
            const z32s first = z32s(corners_.size());
            for (const zPoint3d64f arm : {-along - up, along - up, along + up, up - along})
                TRY(corners_.append(toFloat(middle + arm)));
            TRY(tiles_.append({first, first + 1, first + 2}));
            TRY(tiles_.append({first, first + 2, first + 3}));
        }
        return ends_.build(mesh->JobQueue, {corners_.begin(), corners_.size()},
                           {tiles_.begin(), tiles_.size()});
    }
    bool find(zPoint3d64f at, zPoint3d64f outwards, z64f limit, NearestPoint* nearest) const {
        const bool isFound = surface_.find(at, outwards, limit, nearest);
        NearestPoint end;
        if (ends_.empty() || !ends_.find(at, outwards, limit, &end)) return isFound;
        if (!isFound || end.squaredDistance < nearest->squaredDistance) *nearest = end;
        return true;
    }
    const SurfaceIndex& surface() const { return surface_; }
    bool haveEnds() const { return !ends_.empty(); }
    // Where parts are larger than the sensor's field, they seem to end there in each scan, wherever they lie.
    // Then none of the ends tell for sure.
    void leaveOutEndsOfField(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, const ShownFaces& faces, z64f reach,
                             const Edges& edges) {
        if (ends_.empty()) return;
        constexpr z64f same = 0.75, most = 0.05; // spacings; share of the edges
        const RvoTransform3D place = rigidInverse(RvoGeomBcd_CurrentTransformation(templateMesh)) *
                                     RvoGeomBcd_CurrentTransformation(mesh); // as the sensor saw both
        const auto isOfField = [&](const EdgePoint& edge) {
            const zPoint3d64f own = vectorToOuter(place, edge.outwards),
                              at = pointToOuter(place, edge.point) + 0.5 * edges.spacing * own;
            NearestPoint nearest;
            return edge.isOuter && ends_.find(at, own, reach, &nearest) &&
                   std::abs(dot(at - nearest.point, own)) < same * edges.spacing &&
                   !faces.showsBeyond(edge, edges.spacing, edges.seenFrom) && edges.endAlongLine(edge);
        };
        const z64s count = std::count_if(edges.points.begin(), edges.points.end(), isOfField);
        if (z64f(count) > most * z64f(edges.points.size())) ends_ = {};
    }

private:
    const SurfaceIndex& surface_;
    Buffer<zPoint3d32f> corners_;
    Buffer<RvoBcdFacet> tiles_;
    SurfaceIndex ends_;
};

class Slide {
public:
    Slide(const Sides& sides, const Edges& edges, z64f size, const SurfaceFitResult& fit)
        : sides_(sides), edges_(edges), size_(size), fit_(fit) {}

    struct Result {
        RvoTransform3D moved;
        z32s open = 0;    // directions
        z64s matched = 0; // edges that lie at a side
    };
    // Keeps the result when more edges are matched.
    zResult run(z64f reach, const RvoTransform3D& start, Result& best) {
        constexpr z32s lastRounds = 10;
        constexpr z64f nearer = 0.85, near = 1.5; // the latter in spacings
        zPoint3d64f middle = fit_.middle;
        RvoTransform3D place = start;
        const z64f nearest = near * edges_.spacing;
        z32s left = 6;
        for (z32s last = 0; last < lastRounds; reach *= nearer) {
            const z64f limit = std::max(reach, nearest);
            last += limit == nearest;
            StepEquations equations;
            // From afar, some tell as much as all.
            constexpr z64s some = 600;
            TRY(addPairs(limit, limit == nearest ? 1 : edges_.points.size() / some + 1, place, middle,
                         equations));
            constexpr z64f fewest = 30;
            if (equations.weight < fewest) return 1;
            StepEquations::Terms step;
            const StepEquations::Open open = equations.solve(step, sides_.haveEnds());
            left = (sides_.haveEnds() ? open.loose : open.count) - (6 - fit_.open.loose);
            place = stepMotion(step, size_, middle) * place;
        }
        if (met_.size() > best.matched && hasBothSides() && isExplained(nearest, place))
            best = {place, std::max(left, 0), met_.size()};
        return 1;
    }

private:
    zResult addPairs(z64f limit, z64s every, const RvoTransform3D& place, zPoint3d64f middle,
                     StepEquations& equations) {
        const zPoint3d64f view = vectorToOuter(place, edges_.seenFrom);
        met_.clear();
        for (z64s i = 0; i < edges_.points.size(); i += every) {
            const EdgePoint& edge = edges_.points[i];
            const zPoint3d64f own = vectorToOuter(place, edge.outwards);
            // The part goes on for half a spacing, on average.
            const zPoint3d64f at = pointToOuter(place, edge.point) + 0.5 * edges_.spacing * own;
            NearestPoint nearest;
            if (!sides_.find(at, own, limit, &nearest)) continue;
            const z64f along = dot(at - nearest.point, nearest.normal);
            const z64f weight = 1 - nearest.squaredDistance / (limit * limit);
            const zPoint3d64f arm = at - middle;
            equations.add(openPart(stepTerms(arm, nearest.normal, size_), weight),
                          openPart(stepTerms(arm, own, size_), weight), -weight * along);
            // Chamfers look up on either side of the part.
            TRY(met_.append(normalized(nearest.normal - dot(nearest.normal, view) * view)));
        }
        return 1;
    }
    StepEquations::Terms openPart(const StepEquations::Terms& terms, z64f weight) const {
        StepEquations::Terms part = {};
        for (z32s i = 0; i < fit_.open.loose; ++i) {
            const z64f share = weight * StepEquations::dot(terms, fit_.open.directions[i]);
            for (size_t k = 0; k < 6; ++k) part[k] += share * fit_.open.directions[i][k];
        }
        return part;
    }
    // Whether something stands beyond the edge that may keep the sensor's light from what lies before it.
    bool isInShadow(zPoint3d64f at, zPoint3d64f outwards, zPoint3d64f view) const {
        constexpr z64f lowest = 0.5, farthest = 0.3; // of the light, for each mm aside; of the size
        constexpr z64f clear = 0.005;                // of the size: else it meets the face itself
        const zPoint3d64f above = at + std::max(edges_.spacing, clear * size_) * view;
        return lengthOf(view) > 0 &&
               sides_.surface().isMet(above, normalized(outwards + lowest * view), farthest * size_);
    }
    // Whether the surface has sides where the scan ends: those of the same face, or of a higher one beside
    // it.
    bool isExplained(z64f limit, const RvoTransform3D& place) const {
        constexpr z64f least = 0.7;
        const auto isBesideSide = [&](const EdgePoint& edge) {
            const zPoint3d64f own = vectorToOuter(place, edge.outwards);
            const zPoint3d64f at = pointToOuter(place, edge.point) + 0.5 * edges_.spacing * own;
            NearestPoint nearest;
            return sides_.find(at, own, limit, &nearest) ||
                   sides_.find(at, -1.0 * own, 2 * limit, &nearest) ||
                   sides_.surface().hides(at, vectorToOuter(place, edge.normal),
                                          vectorToOuter(place, edges_.seenFrom)) ||
                   isInShadow(at, own, vectorToOuter(place, edges_.seenFrom));
        };
        z64s count = 0, explained = 0;
        for (const EdgePoint& edge : edges_.points) {
            count += edge.isOutline;
            explained += edge.isOutline && isBesideSide(edge);
        }
        return count > 0 && z64f(explained) >= least * z64f(count);
    }
    // Whether most edges have others that face the opposite way.
    bool hasBothSides() const {
        constexpr z64s samples = 300;
        constexpr z64f same = 0.7, opposite = -0.3, leastOpposed = 0.1, leastShare = 0.8;
        const z64s step = met_.size() / samples + 1;
        z64s count = 0, supported = 0;
        for (z64s i = 0; i < met_.size(); i += step) {
            z64s alike = 0, opposed = 0;
            for (z64s k = 0; k < met_.size(); k += step) {
                const z64f cosine = dot(met_[i], met_[k]);
                alike += cosine > same;
                opposed += cosine < opposite; // sides of hexagons and mitred bars lie askew
            }
            ++count;
            supported += z64f(opposed) > leastOpposed * z64f(alike);
        }
        return z64f(supported) >= leastShare * z64f(count);
    }

    const Sides& sides_;
    const Edges& edges_;
    z64f size_;
    const SurfaceFitResult& fit_;
    Buffer<zPoint3d64f> met_; // sides, across from the edges
};

}

zResult fitToEdges(RvoGeomBcd* mesh, const ScanTable& table, RvoGeomBcd* templateMesh,
                   const SurfaceIndex& surface, const SurfaceFitSettings& settings, RvoTransform3D& moved,
                   SurfaceFitResult& fit, bool& isFitted) {
    isFitted = false;
    ShownFaces faces(table, surface, settings, moved, fit);
    TRY(faces.take(mesh));
    Edges edges;
    TRY(edges.find(mesh, faces));
    if (edges.points.empty() || !(edges.spacing > 0)) return 1;
    Sides sides(surface);
    TRY(sides.addEndsOf(templateMesh, settings, fit, table, moved));
    sides.leaveOutEndsOfField(mesh, templateMesh, faces, settings.reach, edges);
    Slide slide(sides, edges, settings.size, fit);
    Slide::Result best = {moved, fit.open.count};
    TRY(slide.run(settings.reach, moved, best));
    isFitted = best.matched > 0;
    moved = best.moved;
    fit.open.count = best.open;
    return 1;
}
