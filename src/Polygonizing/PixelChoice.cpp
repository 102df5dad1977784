// Which pixels of overlapping maps make the mesh. A map covers a point when its surface passes close by and
// shows the same side. Of two that see a place, the one that looks at it more straightly has it, and else the
// first. A last round brings pixels back that nobody has.
#include "Polygonizing/MapMesher.h"

#include "Platform/Numbers.h"

namespace {

struct Slopes { // in height steps for a column and a row
    z64f x = 0, y = 0;
    bool isKnown = true; // false beside jumps, and for pixels without neighbours
};

struct View {
    const MeshedMap* map;
    Buffer<z8u> ranks;           // for each pixel: how well it is seen
    const z16s* shown = nullptr; // the pixels that make the surface

    Slopes slopesAt(z64s y, z64s x) const {
        constexpr z64f steepest = 3; // rise over run; more is a jump
        constexpr z64s reach = 3;    // smooths noise
        const Map<z32s>& heights = map->heights;
        const z64s pixel = y * heights.columns + x;
        Slopes slopes;
        const auto along = [&](z64s step, z64s before, z64s after, z64f pitch) {
            const z64f jump = steepest * pitch / map->pitch.z;
            const auto rise = [&](z64s pixels) {
                return z64f(heights.data[pixel + pixels * step]) - heights.data[pixel];
            };
            const auto has = [&](z64s pixels) {
                return -pixels <= before && pixels <= after && map->mask.data[pixel + pixels * step] > 0;
            };
            const bool hasLast = has(-1), hasNext = has(1);
            if ((hasLast && std::abs(rise(-1)) > jump) || (hasNext && std::abs(rise(1)) > jump))
                slopes.isKnown = false;
            if (has(-reach) && has(reach)) return (rise(reach) - rise(-reach)) / (2 * reach);
            if (hasLast && hasNext) return (rise(1) - rise(-1)) / 2;
            if (!hasLast && !hasNext) slopes.isKnown = false;
            return hasNext ? rise(1) : hasLast ? -rise(-1) : 0;
        };
        slopes.x = along(1, x, heights.columns - 1 - x, map->pitch.x);
        slopes.y = along(heights.columns, y, heights.rows - 1 - y, map->pitch.y);
        return slopes;
    }
    // In the sensor's frame, not normalised.
    zPoint3d64f normalOf(Slopes slopes) const {
        const zPoint3d64f pitch = map->pitch;
        return {-slopes.x * pitch.z / pitch.x, -slopes.y * pitch.z / pitch.y, 1};
    }

    // A point in the grid of this map.
    bool covers(zPoint3d64f p) const {
        constexpr z64f tolerances = 5;
        const Map<z32s>& heights = map->heights;
        if (!(p.x >= 0 && p.y >= 0 && p.x < z64f(heights.columns - 1) && p.y < z64f(heights.rows - 1)))
            return false;
        const z64s x = z64s(p.x), y = z64s(p.y), a = y * heights.columns + x, c = a + heights.columns;
        const bool hasA = shown[a] > 0, hasB = shown[a + 1] > 0, hasC = shown[c] > 0, hasD = shown[c + 1] > 0;
        if (hasA + hasB + hasC + hasD < 3) return false;
        const z64f fx = p.x - z64f(x), fy = p.y - z64f(y);
        if ((!hasA && fx + fy < 1) || (!hasD && fx + fy > 1) || (!hasB && fx > fy) || (!hasC && fx < fy))
            return false;
        z64f ha = heights.data[a], hb = heights.data[a + 1], hc = heights.data[c], hd = heights.data[c + 1];
        if (!hasA) ha = hb + hc - hd;
        if (!hasB) hb = ha + hd - hc;
        if (!hasC) hc = ha + hd - hb;
        if (!hasD) hd = hb + hc - ha;
        const auto [low, high] = std::minmax({ha, hb, hc, hd});
        if (high - low >= map->maxStep) return false;
        const z64f height = (ha * (1 - fx) + hb * fx) * (1 - fy) + (hc * (1 - fx) + hd * fx) * fy;
        const zPoint3d64f normal = normalOf({hb - ha + hd - hc, hc - ha + hd - hb});
        const z64f distance = std::abs(p.z - height) / std::hypot(normal.x / 2, normal.y / 2, 1);
        return distance < tolerances * map->tolerance;
    }
    z8u rankAt(zPoint3d64f p) const { // of a point that is covered
        return ranks[z64s(p.y + 0.5) * map->heights.columns + z64s(p.x + 0.5)];
    }
};

// How another map sees the pixels of a map.
struct Projection {
    RvoTransform3D toOther;
    zPoint3d64f otherUp; // in the map's own frame
    const View* other;

    Projection() = default;
    Projection(const MeshedMap& map, const View& view)
        : toOther(view.map->toGrid * map.toWorld), other(&view) {
        const auto along = [&](zPoint3d64f axis) { return dot(normalized(axis), view.map->up); };
        otherUp = {along(axisX(map.toWorld)), along(axisY(map.toWorld)), along(axisZ(map.toWorld))};
    }
    bool faces(zPoint3d64f normal) const {
        constexpr z64f leastFacing = 0.1;
        return dot(normal, otherUp) > leastFacing * lengthOf(normal);
    }
    // The pixel, or what lies half a pixel around it.
    bool touches(zPoint3d64f pixel, Slopes slopes) const {
        const zPoint3d64f place = pointToOuter(toOther, pixel);
        const Map<z32s>& heights = other->map->heights;
        if (!(place.x > -8 && place.y > -8 && place.x < z64f(heights.columns + 8) &&
              place.y < z64f(heights.rows + 8)))
            return false;
        if (other->covers(place)) return true;
        const zPoint3d64f right = vectorToOuter(toOther, {0.5, 0, slopes.x / 2});
        const zPoint3d64f down = vectorToOuter(toOther, {0, 0.5, slopes.y / 2});
        return other->covers(place + right) || other->covers(place - right) || other->covers(place + down) ||
               other->covers(place - down);
    }
};

constexpr z64s mostMaps = 16;

class Choice {
public:
    Choice(RvoJobQueue* queue, Items<MeshedMap> maps, Buffer<z16s>* masks)
        : queue_(queue), maps_(maps), masks_(masks) {}

    zResult run(z16s bestQuality) {
        for (z64s i = 0; i < maps_.count; ++i) {
            views_[i].map = &maps_[i];
            views_[i].shown = maps_[i].mask.data;
            TRY(masks_[i].allocate(maps_[i].mask.count()));
            TRY(rank(i, bestQuality));
        }
        for (z64s i = 0; i < maps_.count; ++i)
            TRY(eachPixel(i, maps_.count,
                          [&](Items<Projection> others, zPoint3d64f pixel, Slopes slopes, z64s at) {
                              const z8u rank = views_[i].ranks[at];
                              const zPoint3d64f normal = views_[i].normalOf(slopes);
                              for (const Projection& other : others) {
                                  const zPoint3d64f place = pointToOuter(other.toOther, pixel);
                                  if (other.faces(normal) && other.other->covers(place) &&
                                      other.other->rankAt(place) > rank)
                                      return;
                              }
                              masks_[i][at] = 1;
                          }));
        for (z64s i = 0; i < maps_.count; ++i) views_[i].shown = masks_[i].data();
        for (z64s i = 0; i < maps_.count; ++i) TRY(leave(i, i, true));
        for (z64s i = 0; i < maps_.count; ++i) TRY(leave(i, maps_.count, false));
        return 1;
    }

private:
    zResult rank(z64s i, z16s bestQuality) {
        View& view = views_[i];
        const MeshedMap& map = maps_[i];
        TRY(view.ranks.allocate(map.mask.count()));
        return runInBands(queue_, map.mask.rows, [&](z64s y) {
            for (z64s x = 0; x < map.mask.columns; ++x) {
                const z16s quality = map.mask.at(y, x);
                if (quality <= 0) continue;
                const Slopes slopes = view.slopesAt(y, x);
                const z64f facing = slopes.isKnown ? 1 / lengthOf(view.normalOf(slopes)) : 0;
                const z32s straight = (facing > 0.3) + (facing > 0.5) + (facing > 0.7);
                const z32s good = std::min<z32s>(quality, bestQuality) * 3 / std::max<z32s>(bestQuality, 1);
                view.ranks[y * map.mask.columns + x] = z8u(1 + 4 * straight + good);
            }
        });
    }

    // Calls work(projections, pixel, slopes, index) for the pixels with data; projections to the maps before
    // `end` but the map itself.
    template <class Work> zResult eachPixel(z64s i, z64s end, Work&& work) {
        const MeshedMap& map = maps_[i];
        Projection projections[mostMaps];
        Items<Projection> others = {projections, 0};
        for (z64s j = 0; j < end; ++j)
            if (j != i) projections[others.count++] = Projection(map, views_[j]);
        return runInBands(queue_, map.mask.rows, [&](z64s y) {
            for (z64s x = 0; x < map.mask.columns; ++x)
                if (map.mask.at(y, x) > 0)
                    work(others, {z64f(x), z64f(y), z64f(map.heights.at(y, x))}, views_[i].slopesAt(y, x),
                         y * map.mask.columns + x);
        });
    }
    // Drops the pixels that touch the surface of the others; or takes up those that don't.
    zResult leave(z64s i, z64s end, bool drops) {
        return eachPixel(i, end, [&](Items<Projection> others, zPoint3d64f pixel, Slopes slopes, z64s at) {
            z16s& isShown = masks_[i][at];
            if ((isShown != 0) != drops) return;
            const zPoint3d64f normal = views_[i].normalOf(slopes);
            const bool isTouching = std::any_of(others.begin(), others.end(), [&](const Projection& other) {
                return other.faces(normal) && other.touches(pixel, slopes);
            });
            isShown = !isTouching;
        });
    }

    RvoJobQueue* queue_;
    Items<MeshedMap> maps_;
    Buffer<z16s>* masks_;
    View views_[mostMaps];
};

}

zResult choosePixels(RvoJobQueue* queue, Items<MeshedMap> maps, Buffer<z16s>* masks, z16s bestQuality) {
    if (maps.count > mostMaps) return zFailure_BadArgument;
    Choice choice(queue, maps, masks);
    TRY(choice.run(bestQuality));
    for (z64s i = 0; i < maps.count; ++i) maps[i].mask.data = masks[i].data();
    return 1;
}
