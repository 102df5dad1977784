// The look is a coarse picture: of each cell, how much of the surface lies there, and how high.
//
// The sides of a rectangle or a box around a part tell how it is turned, but for quarters. Round and crooked
// parts have other such sides in each scan, and painted areas stay where they were. So the picture is laid
// on the kept one, and where it fits clearly better than by the element's sides, the system follows it.
#include "MeshData/SystemLook.x.h"

#include "InfoManage/Job/RvoGlobalParams.h"

#include <algorithm>

namespace {

constexpr z32s size = 16; // cells along x and y
constexpr z64f middle = (size - 1) / 2.;
constexpr z64f noise = 0.001; // between pictures of the same part

// Area, and mean height times area, in cells. z of the first is the reach in mm, of the second the facing.
using Cell = zPoint3d32f;

struct Picture {
    Cell cells[size * size] = {};

    void add(zPoint3d64f at, z64f area) { // in cells from the middle, and spread over four
        const z64f column = at.x + middle, row = at.y + middle;
        const z32s x = z32s(std::floor(column)), y = z32s(std::floor(row));
        for (const z32s i : {x, x + 1})
            for (const z32s j : {y, y + 1}) {
                if (i < 0 || i >= size || j < 0 || j >= size) continue;
                const z64f share = area * (1 - std::abs(column - i)) * (1 - std::abs(row - j));
                cells[j * size + i].x += z32f(share);
                cells[j * size + i].y += z32f(share * std::clamp(at.z, -1., 1.));
            }
    }
};

// Half of what the picture shows. 0: the element has no sides.
z64f reachFor(const RvoElementItem& system) {
    if (system.block.Command != RvoCommand_SystemOfElement) return 0;
    const Items<RvoElementItem*> elements = referencesOf(system);
    if (elements.count == 0 || !elements[0]) return 0;
    const RvoElementItemParams& element = elements[0]->block;
    const bool hasSides = element.Type == RvoItemType_Region || element.Type == RvoItemType_Plane;
    return hasSides ? 0.55 * std::max(element.Dimension.x, element.Dimension.y) : 0;
}

// The surface around an element, in small spots, for pictures from anywhere near it. In cells.
class Surroundings {
public:
    zResult take(RvoGeomBcd* mesh, const RvoTransform3D& frame, z64f reach);
    Picture from(const RvoTransform3D& place) const {
        Picture picture;
        for (const Spot& spot : spots_) picture.add(pointToInner(place, spot.at), spot.area);
        return picture;
    }
    // 1: all of the surface faces up, as seen from its element. -1: down. A whole body does neither.
    z64f facing() const { return facing_; }

private:
    static constexpr z32s perCell = 3, across = 2 * size * perCell;
    struct Spot {
        zPoint3d64f at;
        z64f area;
    };
    Buffer<Spot> spots_;
    z64f facing_ = 0;
};

zResult Surroundings::take(RvoGeomBcd* mesh, const RvoTransform3D& frame, z64f reach) {
    constexpr z64s enough = 200000; // facets
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const z64s step = facets.count / enough + 1;
    const z64f cell = 2 * reach / size;
    Buffer<Spot> spots; // with sums of places, times their area
    TRY(spots.allocate(across * across));
    std::fill(spots.begin(), spots.end(), Spot{});
    z64f all = 0, up = 0;
    for (z64s i = 0; i < facets.count; i += step) {
        if (!isValid(facets[i], z32s(vertices.count))) continue;
        const zPoint3d64f a = toDouble(vertices[facets[i].a]), b = toDouble(vertices[facets[i].b]),
                          c = toDouble(vertices[facets[i].c]);
        const zPoint3d64f at = 1 / cell * pointToInner(frame, 1. / 3 * (a + b + c));
        if (!(std::max({std::abs(at.x), std::abs(at.y), std::abs(at.z)}) < size)) continue;
        const z64f area = z64f(step) / 2 / (cell * cell) * dot(cross(b - a, c - a), axisZ(frame));
        Spot& spot = spots[z64s((at.y + size) * perCell) * across + z64s((at.x + size) * perCell)];
        spot.at += std::abs(area) * at;
        spot.area += std::abs(area);
        all += std::abs(area), up += area;
    }
    spots_.clear();
    for (const Spot& spot : spots)
        if (spot.area > 0) TRY(spots_.append({1 / spot.area * spot.at, spot.area}));
    facing_ = all > 0 ? up / all : 0;
    return 1;
}

struct Place { // of the system on its element
    bool isTurnedOver = false;
    z64f angle = 0, x = 0, y = 0; // degrees, cells
    z64f difference = HUGE_VAL;   // from the kept picture there

    RvoTransform3D frame(z64f cell) const {
        const RvoTransform3D turn =
            aboutZ(angle * radiansPerDegree) * aboutX((isTurnedOver ? 180 : 0) * radiansPerDegree);
        return transformOf(axisX(turn), axisY(turn), axisZ(turn), {cell * x, cell * y, 0});
    }
};

class Search {
public:
    Search(Items<Cell> kept, const Surroundings& now) : kept_(kept), now_(now) {
        for (const Cell& cell : kept) all_ += cell.x * cell.x + cell.y * cell.y;
    }
    // Of places that fit alike, the one nearest to the last angle.
    Place best(z64f lastAngle) const;
    // Near a place. With `turns`, the angle changes, too.
    Place refined(Place place, bool turns) const;

private:
    Place at(Place place) const;
    void lookAround(bool isTurnedOver, z64f lastAngle, Place& best, Place& nearest) const;

    Items<Cell> kept_;
    const Surroundings& now_;
    z64f all_ = 0; // what the kept picture shows
};

Place Search::at(Place place) const {
    constexpr z64f ofShift = 0.001; // where nothing shows the place along a face, it stays
    const Picture picture = now_.from(place.frame(1));
    z64f sum = 0;
    for (z32s i = 0; i < size * size; ++i) {
        const z64f area = picture.cells[i].x - kept_[i].x, height = picture.cells[i].y - kept_[i].y;
        sum += area * area + height * height;
    }
    place.difference = sum / all_ + ofShift * (place.x * place.x + place.y * place.y);
    return place;
}

Place Search::refined(Place place, bool turns) const {
    z64f degrees = turns ? 2 : 0, cells = 0.4;
    place = at(place);
    for (z32s i = 0; i < 6; ++i, degrees /= 2, cells /= 2)
        for (bool isBetter = true; isBetter;) {
            isBetter = false;
            for (const z64f sign : {-1, 1})
                for (const zPoint3d64f step : {zPoint3d64f{degrees, 0, 0}, {0, cells, 0}, {0, 0, cells}}) {
                    Place next = place;
                    next.angle += sign * step.x, next.x += sign * step.y, next.y += sign * step.z;
                    next = at(next);
                    if (next.difference < place.difference) place = next, isBetter = true;
                }
        }
    return place;
}

void Search::lookAround(bool isTurnedOver, z64f lastAngle, Place& best, Place& nearest) const {
    constexpr z32s count = 120;
    constexpr z64f alike = 0.01; // between two of the angles
    Place round[count];
    for (z32s i = 0; i < count; ++i) {
        round[i] = at({.isTurnedOver = isTurnedOver, .angle = lastAngle + 360. / count * i});
        if (round[i].difference < best.difference) best = round[i];
    }
    const auto differenceAt = [&](z32s i) { return round[(i + count) % count].difference; };
    for (z32s i = 0; i <= count / 2 && nearest.difference == HUGE_VAL; ++i)
        for (const z32s k : {i, -i})
            if (differenceAt(k) <= std::min(differenceAt(k - 1), differenceAt(k + 1)) &&
                differenceAt(k) < 2 * best.difference + alike)
                nearest = round[(k + count) % count];
}

Place Search::best(z64f lastAngle) const {
    constexpr z64f leastFacing = 0.5;
    const z64f before = kept_[1].z, now = now_.facing(); // 0 in older files
    const bool knowsSide = std::abs(before) > leastFacing && std::abs(now) > leastFacing;
    Place best, nearest;
    for (const bool isTurnedOver : {false, true})
        if (!knowsSide || isTurnedOver == (before * now < 0))
            lookAround(isTurnedOver, lastAngle, best, nearest);
    best = refined(best, true), nearest = refined(nearest, true);
    return nearest.difference < 1.3 * best.difference + noise ? nearest : best;
}

// Where neither the sides nor the look tell the angle, as on a disc, the last one holds.
Place placeByLook(const Search& search, z64f lastAngle, z64f& difference) {
    constexpr z64f farthest = 10; // degrees
    const Place found = search.best(lastAngle);
    difference = found.difference;
    const auto fits = [&](z64f angle, z64f factor) {
        const Place best = search.refined({.isTurnedOver = found.isTurnedOver, .angle = angle}, false);
        return best.difference < factor * difference + noise;
    };
    const z64f bySides = 90 * std::round(found.angle / 90);
    if (std::abs(found.angle - bySides) < farthest && fits(bySides, 1.5))
        return {.isTurnedOver = found.isTurnedOver, .angle = bySides};
    if (fits(lastAngle, 1.3)) return {.isTurnedOver = found.isTurnedOver, .angle = lastAngle};
    return found;
}

}

zResult keepLook(RvoGeomBcd* mesh, RvoElementItem* system, const RvoCoordinate& place) {
    const z64f reach = reachFor(*system);
    if (!(reach > 0) || system->ExtraParams) return 1;
    Surroundings surroundings;
    TRY(surroundings.take(mesh, RvoGeomCommon_Transform3d(place), reach));
    Picture picture = surroundings.from(unitTransform);
    picture.cells[0].z = z32f(reach);
    picture.cells[1].z = z32f(surroundings.facing());
    Owned<zArrayList> list;
    TRY(makeList<Cell>(list, size * size));
    for (const Cell& cell : picture.cells) TRY(zArrayList_Add(list, &cell));
    return RvoElementItem_SetExtraParams(system, list.release());
}

zResult turnToLook(RvoGeomBcd* mesh, const RvoElementItem* system, const RvoTransform3D& last,
                   RvoCoordinate& place) {
    const Items<Cell> kept = itemsOf<Cell>(system->ExtraParams.get());
    if (kept.count != size * size || !(kept[0].z > 0) || !(reachFor(*system) > 0)) return 1;
    const RvoTransform3D frame = RvoGeomCommon_Transform3d(place);
    Surroundings surroundings;
    TRY(surroundings.take(mesh, frame, kept[0].z));
    const zPoint3d64f before = vectorToInner(frame, axisX(last));
    z64f difference = 0;
    const Place found =
        placeByLook({kept, surroundings}, std::atan2(before.y, before.x) / radiansPerDegree, difference);
    place = RvoGeomCommon_CoordinateParams(frame * found.frame(2 * kept[0].z / size));
    constexpr z64f other = 0.06; // good parts differ less
    if (!(difference > other)) return 1;
    return RvoGlobalParams_SetErrorMessage(
        system->links.GlobalParams, RvoMessageKind_Warning,
        "\"%s\" may lie otherwise than on the part where it was made: this one looks different from there.",
        system->block.Label);
}
