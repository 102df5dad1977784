// Which pixels of overlapping maps make the mesh. A map covers a point when its surface passes close by and
// shows the same side. Of two that see a place, the one that looks at it more straightly has it, and else the
// first. A last round brings pixels back that nobody has.
#include "Polygonizing/MapMesher.h"

#include "Platform/Numbers.h"

namespace {

constexpr z64f leastFacing = 0.1; // cosine

struct Slopes { // in height steps for a column and a row
    z64f x = 0, y = 0;
    bool isKnown = true; // false beside jumps, and for pixels without neighbours
};

struct View {
    const MeshedMap* map;
    Buffer<z8u> ranks;           // for each pixel: how well it is seen
    const z16s* shown = nullptr; // the pixels that make the surface

    // Within the pixel's own surface.
    Slopes slopesAt(z64s y, z64s x) const {
        constexpr z64f steepest = 3; // rise over run; more is a jump
        constexpr z64s reach = 3;    // smooths noise
        const Map<z32s>& heights = map->heights;
        const z64s pixel = y * heights.columns + x;
        Slopes slopes;
        const auto along = [&](z64s step, z64s before, z64s after, z64f pitch) -> z64f {
            const z64f jump = steepest * pitch / map->pitch.z;
            const auto rise = [&](z64s pixels) {
                return z64f(heights.data[pixel + pixels * step]) - heights.data[pixel];
            };
            const auto has = [&](z64s pixels) {
                return -pixels <= before && pixels <= after && map->mask.data[pixel + pixels * step] > 0 &&
                       std::abs(rise(pixels)) <= jump * z64f(std::abs(pixels));
            };
            const bool hasLast = has(-1), hasNext = has(1);
            const z64s last = !hasLast ? 0 : has(-reach) ? -reach : -1;
            const z64s next = !hasNext ? 0 : has(reach) ? reach : 1;
            if (last == next) slopes.isKnown = false;
            if (last == 0 || next == 0 || last == -next)
                return last == next ? 0 : (rise(next) - rise(last)) / z64f(next - last);
            return (rise(1) - rise(-1)) / 2;
        };
        slopes.x = along(1, x, heights.columns - 1 - x, map->pitch.x);
        slopes.y = along(heights.columns, y, heights.rows - 1 - y, map->pitch.y);
        return slopes;
    }
    // In the common frame, not normalised.
    zPoint3d64f normalOf(Slopes slopes) const {
        const zPoint3d64f up = axisZ(map->toWorld);
        return cross(axisX(map->toWorld) + slopes.x * up, axisY(map->toWorld) + slopes.y * up);
    }
    // The cosine of the angle between a surface and the sensor's view.
    z64f facing(zPoint3d64f normal) const { return dot(normal, map->up) / lengthOf(normal); }

    // How far a point in the grid of this map lies off its surface, in millimetres. `faces`: the point's
    // surface faces the sensor of this map. Else the surface of this map must face the point's sensor, which
    // is in the direction `viewer`, or they show opposite sides.
    static constexpr z64f beside = 1e30;
    z64f distance(zPoint3d64f p, bool faces, zPoint3d64f viewer) const {
        const Map<z32s>& heights = map->heights;
        if (!(p.x >= 0 && p.y >= 0 && p.x < z64f(heights.columns - 1) && p.y < z64f(heights.rows - 1)))
            return beside;
        const z64s x = z64s(p.x), y = z64s(p.y), a = y * heights.columns + x, c = a + heights.columns;
        const bool hasA = shown[a] > 0, hasB = shown[a + 1] > 0, hasC = shown[c] > 0, hasD = shown[c + 1] > 0;
        if (hasA + hasB + hasC + hasD < 3) return beside;
        const z64f fx = p.x - z64f(x), fy = p.y - z64f(y);
        if ((!hasA && fx + fy < 1) || (!hasD && fx + fy > 1) || (!hasB && fx > fy) || (!hasC && fx < fy))
            return beside;
        z64f ha = heights.data[a], hb = heights.data[a + 1], hc = heights.data[c], hd = heights.data[c + 1];
        if (!hasA) ha = hb + hc - hd;
        if (!hasB) hb = ha + hd - hc;
        if (!hasC) hc = ha + hd - hb;
        if (!hasD) hd = hb + hc - ha;
        const auto [low, high] = std::minmax({ha, hb, hc, hd});
        if (high - low >= map->maxStep) return beside;
        const z64f height = (ha * (1 - fx) + hb * fx) * (1 - fy) + (hc * (1 - fx) + hd * fx) * fy;
        const zPoint3d64f normal = normalOf({(hb - ha + hd - hc) / 2, (hc - ha + hd - hb) / 2});
        // Noise may turn what is seen from the side a little; but two sensors that look at each other see two
        // sides.
        const z64f least = dot(viewer, map->up) < -0.5 ? 0 : -0.2;
        if (!faces && dot(normal, viewer) <= least * lengthOf(normal)) return beside;
        const z64f outside = std::max({low - p.z, p.z - high, 0.});
        return std::max(std::abs(p.z - height) * facing(normal), outside) * map->pitch.z;
    }
    // A pixel without data, at this height between others that make the surface.
    bool hasHoleAt(zPoint3d64f p) const {
        const z64s x = z64s(p.x + 0.5), y = z64s(p.y + 0.5), columns = map->heights.columns;
        if (!(p.x > 1 && p.y > 1) || x >= columns - 1 || y >= map->heights.rows - 1) return false;
        const z64s pixel = y * columns + x;
        if (map->mask.data[pixel] > 0) return false;
        z32s beside = 0;
        for (const z64s next : {pixel - 1, pixel + 1, pixel - columns, pixel + columns})
            beside += shown[next] > 0 && std::abs(p.z - map->heights.data[next]) < map->tolerance;
        return beside >= 3;
    }
    z8u rankAt(zPoint3d64f p) const { // of a point that is covered
        return ranks[z64s(p.y + 0.5) * map->heights.columns + z64s(p.x + 0.5)];
    }
};

// How another map sees the pixels of a map.
struct Projection {
    RvoTransform3D toOther;
    zPoint3d64f viewer; // the direction to the map's sensor
    const View* other;
    z64f tolerance; // mm, between one surface in both maps

    Projection() = default;
    Projection(const MeshedMap& map, const View& view, z64f given)
        : toOther(view.map->toGrid * map.toWorld), viewer(map.up), other(&view), tolerance(given) {}
    bool faces(zPoint3d64f normal) const { return other->facing(normal) > leastFacing; }
    // Whether a part of a row can lie in the other map.
    bool mayShow(zPoint3d64f from, zPoint3d64f to) const {
        constexpr z64f margin = 8;
        const Map<z32s>& heights = other->map->heights;
        const zPoint3d64f corners[] = {
            pointToOuter(toOther, from), pointToOuter(toOther, {from.x, from.y, to.z}),
            pointToOuter(toOther, {to.x, from.y, from.z}), pointToOuter(toOther, to)};
        const auto [left, right] = std::minmax({corners[0].x, corners[1].x, corners[2].x, corners[3].x});
        const auto [top, bottom] = std::minmax({corners[0].y, corners[1].y, corners[2].y, corners[3].y});
        return right > -margin && left < z64f(heights.columns) + margin && bottom > -margin &&
               top < z64f(heights.rows) + margin;
    }
    // The pixel, or what lies so many pixels beside it.
    bool touches(zPoint3d64f pixel, const View& own, Slopes slopes, z64f around) const {
        const bool isFacing = faces(own.normalOf(slopes));
        const auto covers = [&](zPoint3d64f p) { return other->distance(p, isFacing, viewer) < tolerance; };
        const zPoint3d64f place = pointToOuter(toOther, pixel);
        const Map<z32s>& heights = other->map->heights;
        if (!(place.x > -8 && place.y > -8 && place.x < z64f(heights.columns + 8) &&
              place.y < z64f(heights.rows + 8)))
            return false;
        if (covers(place)) return true;
        const zPoint3d64f right = vectorToOuter(toOther, {around, 0, slopes.x * around});
        const zPoint3d64f down = vectorToOuter(toOther, {0, around, slopes.y * around});
        return covers(place + right) || covers(place - right) || covers(place + down) || covers(place - down);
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
            TRY(runInBands(queue_, masks_[i].size(),
                           [&](z64s at) { masks_[i][at] = maps_[i].mask.data[at] > 0; }));
        }
        TRY(runInBands(queue_, maps_.count, [&](z64s begin, z64s end) -> zResult {
            for (z64s i = begin; i < end; ++i) TRY(findTolerances(i));
            return 1;
        }));
        for (z64s i = 0; i < maps_.count; ++i) TRY(rank(i, bestQuality));
        for (z64s i = 0; i < maps_.count; ++i) TRY(keepBestSeen(i));
        for (z64s i = 0; i < maps_.count; ++i) TRY(smooth(i, 5, 4));
        for (z64s i = 0; i < maps_.count; ++i) views_[i].shown = masks_[i].data();
        for (z64s i = 0; i < maps_.count; ++i) TRY(revise(i, i, Step::DropTouching));
        for (z64s i = 0; i < maps_.count; ++i) TRY(revise(i, maps_.count, Step::TakeUpFree));
        for (z64s i = 0; i < maps_.count; ++i) TRY(smooth(i, 7, 3));
        for (z64s i = 0; i < maps_.count; ++i) TRY(revise(i, maps_.count, Step::FillHoles));
        return 1;
    }

private:
    // How far apart two maps usually are where they show the same surface. What lies much further apart is a
    // step of the part. The given tolerance is the most that is allowed.
    zResult findTolerances(z64s i) {
        constexpr z64f mostTolerances = 5, usual = 8;
        constexpr z64s samples = 48, fewest = 20; // along each axis; that meet the other map
        const MeshedMap& map = maps_[i];
        Buffer<z64f> distances;
        TRY(distances.reserve(samples * samples));
        for (z64s j = 0; j < maps_.count; ++j) {
            const z64f most = mostTolerances * map.tolerance * map.pitch.z;
            const Projection other(map, views_[j], most);
            distances.clear();
            for (z64s k = 0; k < samples * samples && j != i; ++k) {
                const z64s x = k % samples * map.mask.columns / samples,
                           y = k / samples * map.mask.rows / samples;
                if (map.mask.at(y, x) <= 0) continue;
                const zPoint3d64f place =
                    pointToOuter(other.toOther, {z64f(x), z64f(y), z64f(map.heights.at(y, x))});
                const z64f distance = views_[j].distance(place, false, other.viewer);
                if (distance < most) TRY(distances.append(distance));
            }
            tolerances_[i][j] = most;
            if (distances.size() < fewest) continue;
            z64f* const median = distances.begin() + distances.size() / 2;
            std::nth_element(distances.begin(), median, distances.end());
            const z64f pitch = std::max({map.pitch.x, map.pitch.y, maps_[j].pitch.x, maps_[j].pitch.y});
            const z64f mismatch = usual * *median;
            tolerances_[i][j] = std::min(most, mismatch + pitch);
            maps_[i].mismatch = std::max(maps_[i].mismatch, std::min(most, mismatch));
        }
        return 1;
    }

    zResult rank(z64s i, z16s bestQuality) {
        View& view = views_[i];
        const MeshedMap& map = maps_[i];
        TRY(view.ranks.allocate(map.mask.count()));
        return eachPixel(i, maps_.count, [&](Items<Projection> others, zPoint3d64f pixel, z64s at) {
            const Slopes slopes = view.slopesAt(z64s(pixel.y), z64s(pixel.x));
            const z64f facing = slopes.isKnown ? view.facing(view.normalOf(slopes)) : 0;
            const z32s straight = (facing > 0.3) + (facing > 0.5) + (facing > 0.7);
            const z32s good =
                std::min<z32s>(map.mask.data[at], bestQuality) * 3 / std::max<z32s>(bestQuality, 1);
            view.ranks[at] = z8u(1 + 4 * straight + good);
        });
    }

    // Calls work(projections, pixel, index) for the pixels with data; projections to the maps before `end`
    // that may show the same place.
    template <class Work> zResult eachPixel(z64s i, z64s end, Work&& work) {
        constexpr z64s blockSize = 64;
        const MeshedMap& map = maps_[i];
        Projection projections[mostMaps];
        Items<Projection> all = {projections, 0};
        for (z64s j = 0; j < end; ++j)
            if (j != i) projections[all.count++] = Projection(map, views_[j], tolerances_[i][j]);
        return runInBands(queue_, map.mask.rows, [&](z64s y) {
            const z16s* const mask = map.mask.row(y);
            const z32s* const heights = map.heights.row(y);
            for (z64s begin = 0; begin < map.mask.columns; begin += blockSize) {
                const z64s stop = std::min(begin + blockSize, map.mask.columns);
                z32s low = std::numeric_limits<z32s>::max(), high = -low;
                for (z64s x = begin; x < stop; ++x) {
                    low = mask[x] > 0 ? std::min(low, heights[x]) : low;
                    high = mask[x] > 0 ? std::max(high, heights[x]) : high;
                }
                if (low > high) continue;
                Projection near[mostMaps];
                Items<Projection> others = {near, 0};
                for (const Projection& other : all)
                    if (other.mayShow({z64f(begin), z64f(y), z64f(low)},
                                      {z64f(stop - 1), z64f(y), z64f(high)}))
                        near[others.count++] = other;
                for (z64s x = begin; x < stop && others.count > 0; ++x)
                    if (mask[x] > 0)
                        work(others, {z64f(x), z64f(y), z64f(heights[x])}, y * map.mask.columns + x);
            }
        });
    }
    zResult keepBestSeen(z64s i) {
        return eachPixel(i, maps_.count, [&](Items<Projection> others, zPoint3d64f pixel, z64s at) {
            const zPoint3d64f normal = views_[i].normalOf(views_[i].slopesAt(z64s(pixel.y), z64s(pixel.x)));
            masks_[i][at] = std::none_of(others.begin(), others.end(), [&](const Projection& other) {
                const zPoint3d64f place = pointToOuter(other.toOther, pixel);
                return other.other->distance(place, other.faces(normal), other.viewer) < other.tolerance &&
                       other.other->rankAt(place) > views_[i].ranks[at];
            });
        });
    }
    // Fills dents and removes splinters: pixels with `full` of the nine around them stay, and those with no
    // more than `thin` go when another map has their neighbours.
    zResult smooth(z64s i, z32s full, z32s thin) {
        const Map<z16s> valid = maps_[i].mask;
        const z64s columns = valid.columns;
        Buffer<z16s>& mask = masks_[i];
        TRY(given_.resize(std::max(given_.size(), mask.size())));
        TRY(runInBands(queue_, valid.rows, [&](z64s y) {
            std::copy_n(mask.data() + y * columns, columns, given_.data() + y * columns);
        }));
        return eachPixel(i, maps_.count, [&](Items<Projection>, zPoint3d64f place, z64s pixel) {
            const z64s x = z64s(place.x), y = z64s(place.y);
            if (x < 1 || y < 1 || x >= columns - 1 || y >= valid.rows - 1) return;
            z32s kept = 0, dropped = 0;
            for (const z64s row : {pixel - columns, pixel, pixel + columns})
                for (z64s next = row - 1; next <= row + 1; ++next) {
                    kept += given_[next];
                    dropped += valid.data[next] > 0 && !given_[next];
                }
            if (kept >= full) mask[pixel] = 1;
            if (kept <= thin && dropped > 0) mask[pixel] = 0;
        });
    }

    enum class Step { DropTouching, TakeUpFree, FillHoles };
    // Drops the pixels that touch the surface of the maps before `end`; takes up those that don't; or only
    // those in holes of the others, where they may come closer.
    zResult revise(z64s i, z64s end, Step step) {
        return eachPixel(i, end, [&](Items<Projection> others, zPoint3d64f pixel, z64s at) {
            z16s& isShown = masks_[i][at];
            if ((isShown != 0) != (step == Step::DropTouching)) return;
            if (step == Step::FillHoles &&
                std::none_of(others.begin(), others.end(), [&](const Projection& other) {
                    return other.other->hasHoleAt(pointToOuter(other.toOther, pixel));
                }))
                return;
            const Slopes slopes = views_[i].slopesAt(z64s(pixel.y), z64s(pixel.x));
            const z64f around = step == Step::FillHoles ? 0.25 : 0.5;
            isShown = std::none_of(others.begin(), others.end(), [&](const Projection& other) {
                return other.touches(pixel, views_[i], slopes, around);
            });
        });
    }

    RvoJobQueue* queue_;
    Items<MeshedMap> maps_;
    Buffer<z16s>* masks_;
    Buffer<z16s> given_; // a mask before it is smoothed
    View views_[mostMaps];
    z64f tolerances_[mostMaps][mostMaps] = {};
};

}

zResult choosePixels(RvoJobQueue* queue, Items<MeshedMap> maps, Buffer<z16s>* masks, z16s bestQuality) {
    if (maps.count > mostMaps) return zFailure_BadArgument;
    Choice choice(queue, maps, masks);
    TRY(choice.run(bestQuality));
    for (z64s i = 0; i < maps.count; ++i) maps[i].given = std::exchange(maps[i].mask.data, masks[i].data());
    return 1;
}
