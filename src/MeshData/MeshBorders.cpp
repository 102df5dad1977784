#include "MeshData/MeshBorders.x.h"

#include <algorithm>

zResult MeshBorders::find(RvoJobQueue* queue, Items<zPoint3d32f> points, Items<RvoBcdFacet> facets) {
    if (facets.count > std::numeric_limits<z32s>::max() / 3) return zFailure_NoMemory;
    points_ = points;
    facets_ = facets;
    borders.clear();
    vertices.clear();
    angles.clear();
    TRY(uses_.setUp(facets, z32s(points.count)));
    TRY(neighbours_.allocate(3 * facets.count));
    TRY(isSeen_.allocate(3 * facets.count));
    TRY(places_.allocate(points.count));
    TRY(runInBands(queue, facets.count, [&](z64s i) {
        const RvoBcdFacet& facet = facets_[i];
        for (z32s corner = 0; corner < 3; ++corner)
            neighbours_[3 * i + corner] =
                isValid(facet, z32s(points_.count))
                    ? neighbour(z32s(i), cornerOf(facet, corner), cornerOf(facet, corner + 1))
                    : crowded;
    }));
    for (z32s edge = 0; edge < z32s(neighbours_.size()); ++edge)
        if (neighbours_[edge] == open && !isSeen_[edge]) TRY(follow(edge));
    std::stable_sort(borders.begin(), borders.end(),
                     [](const MeshBorder& a, const MeshBorder& b) { return a.count > b.count; });
    return 1;
}

z32s MeshBorders::neighbour(z32s facet, z32s from, z32s to) const {
    z32s found = open;
    for (const z32s other : uses_.of(from)) {
        if (other == facet) continue;
        const RvoBcdFacet& f = facets_[other];
        for (z32s corner = 0; corner < 3; ++corner) {
            const z32s a = cornerOf(f, corner), b = cornerOf(f, corner + 1);
            if ((a != from || b != to) && (a != to || b != from)) continue;
            if (found != open) return crowded;
            found = 3 * other + corner;
        }
    }
    return found;
}

z32s MeshBorders::facetsAt(z32s from, z32s to) const {
    z32s count = 0;
    for (const z32s facet : uses_.of(from)) {
        const RvoBcdFacet& f = facets_[facet];
        count += isValid(f, z32s(points_.count)) && (f.a == to || f.b == to || f.c == to);
    }
    return count;
}

z64f MeshBorders::angleBetween(z32s at, z32s a, z32s b) const {
    const zPoint3d64f toA = toDouble(points_[a]) - toDouble(points_[at]),
                      toB = toDouble(points_[b]) - toDouble(points_[at]);
    return std::atan2(lengthOf(cross(toA, toB)), dot(toA, toB)) * degreesPerRadian;
}

z64f MeshBorders::angleAt(z32s facet, z32s vertex) const {
    const RvoBcdFacet& f = facets_[facet];
    const z32s first = f.a == vertex ? 0 : f.b == vertex ? 1 : 2;
    return angleBetween(vertex, cornerOf(f, first + 1), cornerOf(f, first + 2));
}

// From the first edge to the next one and on, turning around each vertex over its facets.
zResult MeshBorders::follow(z32s first) {
    z32s edge = first;
    z32s head = cornerOf(facets_[first / 3], first % 3); // against the facet's own order
    z64s along = 0, against = 0;
    walk_.clear();
    do {
        isSeen_[edge] = true;
        ++(cornerOf(facets_[edge / 3], edge % 3) == head ? along : against);
        z64f angle = 0;
        for (z32s next = edge; next >= 0; next = neighbours_[edge]) {
            const z32s facet = next / 3, corner = next % 3;
            angle += angleAt(facet, head);
            // the facet's other edge at the vertex
            edge = 3 * facet + (cornerOf(facets_[facet], corner) == head ? corner + 2 : corner + 1) % 3;
        }
        TRY(walk_.append({head, angle}));
        const RvoBcdFacet& facet = facets_[edge / 3];
        const z32s corner = edge % 3;
        head = cornerOf(facet, corner) == head ? cornerOf(facet, corner + 1) : cornerOf(facet, corner);
    } while (neighbours_[edge] == open && !isSeen_[edge]);
    if (edge != first) return 1;                                   // it ends somewhere
    if (against > along) std::reverse(walk_.begin(), walk_.end()); // the first facet was turned round
    return split();
}

// Holes that touch at a vertex are found as one border that comes there twice.
zResult MeshBorders::split() {
    way_.clear();
    for (z64s i = 0; i < walk_.size(); ++i) {
        const auto [vertex, angle] = walk_[i];
        if (places_[vertex] == 0) {
            TRY(way_.append(walk_[i]));
            places_[vertex] = way_.size();
            continue;
        }
        // What comes around the vertex: surface, the hole that ends here, surface, the other hole. Two edges
        // tell a hole's angle or what it lacks to 360 degrees.
        const z64s begin = places_[vertex] - 1;
        const z64f surface = way_[begin].angle + angle;
        const z64f own = angleBetween(vertex, way_[begin + 1].vertex, way_[way_.size() - 1].vertex);
        const z64f other =
            angleBetween(vertex, (begin > 0 ? way_[begin - 1] : walk_[walk_.size() - 1]).vertex,
                         walk_[(i + 1) % walk_.size()].vertex);
        const auto misfit = [&](z64f hole) {
            const z64f rest = 360 - surface - hole;
            return std::min(std::abs(rest - other), std::abs(rest - (360 - other)));
        };
        const z64f hole = misfit(360 - own) < misfit(own) ? 360 - own : own;
        way_[begin].angle = 360 - hole;
        TRY(add(begin));
        TRY(way_.resize(begin + 1));
        way_[begin].angle = surface + hole;
        places_[vertex] = begin + 1;
    }
    return add(0);
}

zResult MeshBorders::add(z64s begin) {
    MeshBorder border{.begin = vertices.size(), .count = way_.size() - begin};
    for (z64s i = begin; i < way_.size(); ++i) {
        places_[way_[i].vertex] = 0;
        if (border.count < 3) continue;
        TRY(vertices.append(way_[i].vertex));
        TRY(angles.append(z32f(way_[i].angle)));
        border.turn += 180 - way_[i].angle;
    }
    return border.count < 3 ? 1 : borders.append(border);
}

z64s MeshBorders::removeLooseFacets() {
    const auto isLoose = [&](z64s i) {
        return isValid(facets_[i], z32s(points_.count)) && neighbours_[3 * i] < 0 &&
               neighbours_[3 * i + 1] < 0 && neighbours_[3 * i + 2] < 0;
    };
    z64s loose = 0, removed = 0;
    for (z64s i = 0; i < facets_.count; ++i) loose += isLoose(i);
    if (2 * loose > facets_.count) return 0;
    for (z64s i = 0; i < facets_.count && loose > 0; ++i) {
        if (!isLoose(i)) continue;
        RvoBcdFacet& f = facets_[i]; // others may have gone since
        if (facetsAt(f.a, f.b) == 2 || facetsAt(f.b, f.c) == 2 || facetsAt(f.c, f.a) == 2) continue;
        f = {};
        ++removed;
    }
    return removed;
}
