// Which pixels of overlapping maps make the mesh. A map covers a point when its surface passes close by and
// shows the same side. Of two that see a place, the one that looks at it more straightly has it, and else the
// first. A last round brings pixels back that nobody has.
#include "Polygonizing/Meshing/MapMesher.h"
#include "Utilities/Median.h"

#include "Platform/Numbers.h"
#include "Platform/WideLoops.h"

namespace {

constexpr z64s blockSize = 64;

// Some pixels of a row, no more than a block.
struct Stretch {
    z64s y, begin, end;

    z64s count() const { return end - begin; }
};

struct Slope { // in height steps for a column and a row
    z64f x, y;
    bool isKnown = true; // false beside jumps, and for pixels without neighbours
};

// How the surface of each pixel slopes, without what lies beyond a jump. Finds out when it is first asked.
class Slopes {
public:
    Slopes(const MeshedMap& map, Stretch stretch) : map_(map), stretch_(stretch) {}

    Slope at(z64s x) {
        if (!isFound_) find();
        const z64s i = x - stretch_.begin;
        return {alongRow_[i], alongColumn_[i], isKnown_[i] != 0};
    }

private:
    void find() {
        std::fill_n(isKnown_, blockSize, 1);
        findAlong(map_, stretch_, false, alongRow_, isKnown_);
        findAlong(map_, stretch_, true, alongColumn_, isKnown_);
        isFound_ = true;
    }
    WIDE_LOOPS static void findAlong(const MeshedMap& map, Stretch stretch, bool alongColumn, z64f* slopes,
                                     z64f* isKnown);

    const MeshedMap& map_;
    Stretch stretch_;
    bool isFound_ = false;
    z64f alongRow_[blockSize], alongColumn_[blockSize], isKnown_[blockSize];
};

void Slopes::findAlong(const MeshedMap& map, Stretch stretch, bool alongColumn, z64f* slopes, z64f* isKnown) {
    constexpr z64f steepest = 3; // rise over run; more is a jump
    constexpr z64s reach = 3;    // smooths noise
    const Map<z32s>& heights = map.heights;
    const z64s own = stretch.y * heights.columns + stretch.begin, count = stretch.count();
    const z64f jump = steepest * (alongColumn ? map.pitch.y : map.pitch.x) / map.pitch.z;

    // For neighbours on the same surface, else 0.
    z64f rises[4][blockSize] = {}, isFound[4][blockSize] = {};
    constexpr z64s neighbours[] = {-reach, -1, 1, reach};
    for (z32s side = 0; side < 4; ++side) {
        const z64s pixels = neighbours[side];
        const z64s first = own + pixels * (alongColumn ? heights.columns : 1);
        const z64f most = jump * z64f(std::abs(pixels));
        z64s begin = 0, end = count; // whose neighbours lie in the map
        if (!alongColumn) {
            begin = std::max(begin, -pixels - stretch.begin);
            end = std::min(end, heights.columns - pixels - stretch.begin);
        } else if (stretch.y + pixels < 0 || stretch.y + pixels >= heights.rows) {
            continue;
        }
        for (z64s i = begin; i < end; ++i) {
            const z64f rise = z64f(heights.data[first + i]) - heights.data[own + i];
            const z64f isSame = (map.mask.data[first + i] > 0) & (std::abs(rise) <= most);
            rises[side][i] = isSame > 0 ? rise : 0;
            isFound[side][i] = isSame;
        }
    }
    for (z64s i = 0; i < count; ++i) {
        const z64f before = isFound[1][i], after = isFound[2][i];
        const z64f farBefore = before * isFound[0][i], farAfter = after * isFound[3][i];
        // The farther ones, but not opposite to a nearer one.
        const z64f takesBefore = farBefore * (1 - (after - farAfter));
        const z64f takesAfter = farAfter * (1 - (before - farBefore));
        const z64f low = takesBefore * rises[0][i] + (1 - takesBefore) * rises[1][i];
        const z64f high = takesAfter * rises[3][i] + (1 - takesAfter) * rises[2][i];
        const z64f run = before + after + (reach - 1) * (takesBefore + takesAfter);
        const z64f hasAny = std::min(run, 1.);
        slopes[i] = (high - low) / (run + 1 - hasAny);
        isKnown[i] *= hasAny;
    }
}

struct View {
    const MeshedMap* map;
    z8u* ranks = nullptr;        // for each pixel: how well it is seen
    z16s* chosen = nullptr;      // whether it is among those that will make the surface
    const z16s* shown = nullptr; // the pixels that make the surface for now

    // In the common frame, not normalised.
    zPoint3d64f normalOf(Slope slope) const {
        const zPoint3d64f up = axisZ(map->toWorld);
        return cross(axisX(map->toWorld) + slope.x * up, axisY(map->toWorld) + slope.y * up);
    }
    // The cosine of the angle between a surface and the sensor's view.
    z64f facing(zPoint3d64f normal) const { return dot(normal, map->up) / lengthOf(normal); }

    // The surface between the pixels around a point in the grid of this map.
    struct Patch {
        z64f height, lowest, highest;
        zPoint3d64f normal;
    };
    bool findPatch(zPoint3d64f p, Patch& patch) const {
        const Map<z32s>& heights = map->heights;
        if (!isInside(p)) return false;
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
        patch = {(ha * (1 - fx) + hb * fx) * (1 - fy) + (hc * (1 - fx) + hd * fx) * fy, low, high,
                 normalOf({(hb - ha + hd - hc) / 2, (hc - ha + hd - hb) / 2})};
        return high - low < map->maxStep;
    }
    bool isInside(zPoint3d64f p) const {
        return p.x >= 0 && p.y >= 0 && p.x < z64f(map->heights.columns - 1) &&
               p.y < z64f(map->heights.rows - 1);
    }
    // Whether a patch faces another sensor, which is in the direction `viewer`. Noise may turn what is seen
    // from the side a little; but two sensors that look at each other see two sides.
    bool isSeenFrom(zPoint3d64f viewer, const Patch& patch) const {
        const z64f cosine = dot(patch.normal, viewer);
        return cosine > 0 || cosine > (dot(viewer, map->up) < -0.5 ? 0 : -0.2) * lengthOf(patch.normal);
    }

    // How far a point lies off the surface, in millimetres.
    z64f distance(zPoint3d64f p, zPoint3d64f viewer) const { // infinite where there is none
        Patch patch;
        return findPatch(p, patch) && isSeenFrom(viewer, patch) ? distance(p, patch) : HUGE_VAL;
    }
    z64f distance(zPoint3d64f p, const Patch& patch) const {
        return std::max(std::abs(p.z - patch.height) * facing(patch.normal), outside(p, patch)) *
               map->pitch.z;
    }
    static z64f outside(zPoint3d64f p, const Patch& patch) {
        return std::max({patch.lowest - p.z, p.z - patch.highest, 0.});
    }
    // Whether a point of another map lies closer to the surface, and on the side that its sensor sees.
    bool covers(zPoint3d64f p, zPoint3d64f viewer, z64f tolerance) const {
        Patch patch;
        if (!findPatch(p, patch) || outside(p, patch) * map->pitch.z >= tolerance) return false;
        if (!isSeenFrom(viewer, patch)) return false;
        const z64f most = 1.0001 * std::abs(p.z - patch.height); // mostly close enough, whatever the slope
        return std::max(most, outside(p, patch)) * map->pitch.z < tolerance || distance(p, patch) < tolerance;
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
    // Whether a part of a row can lie in the other map.
    bool mayShow(zPoint3d64f from, zPoint3d64f to) const {
        constexpr z64f margin = 8; // pixels, as below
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
    bool touches(zPoint3d64f pixel, Slopes& slopes, z64f around) const {
        const auto covers = [&](zPoint3d64f p) { return other->covers(p, viewer, tolerance); };
        const zPoint3d64f place = pointToOuter(toOther, pixel);
        const Map<z32s>& heights = other->map->heights;
        if (!(place.x > -8 && place.y > -8 && place.x < z64f(heights.columns + 8) &&
              place.y < z64f(heights.rows + 8)))
            return false;
        if (covers(place)) return true;
        const Slope slope = slopes.at(z64s(pixel.x));
        const zPoint3d64f right = vectorToOuter(toOther, {around, 0, slope.x * around});
        const zPoint3d64f down = vectorToOuter(toOther, {0, around, slope.y * around});
        return covers(place + right) || covers(place - right) || covers(place + down) || covers(place - down);
    }
};

// The lowest and the highest pixel with data.
WIDE_LOOPS std::pair<z32s, z32s> heightRange(const MeshedMap& map, Stretch stretch) {
    const z16s* const mask = map.mask.row(stretch.y);
    const z32s* const heights = map.heights.row(stretch.y);
    constexpr z32s most = std::numeric_limits<z32s>::max();
    z32s low = most, high = -most;
    for (z64s x = stretch.begin; x < stretch.end; ++x) {
        const z32s missing = -(mask[x] <= 0); // all bits
        low = std::min(low, (heights[x] & ~missing) | (most & missing));
        high = std::max(high, (heights[x] & ~missing) | (-most & missing));
    }
    return {low, high};
}

using Others = Items<const Projection>;

constexpr z64s mostMaps = 16;

class Choice {
public:
    Choice(RvoJobQueue* queue, Items<MeshedMap> maps) : queue_(queue), maps_(maps) {}

    zResult run(z16s bestQuality, Buffer<z16s>& masks) {
        const z64s count = maps_.count;
        z64s pixels = 0;
        for (const MeshedMap& map : maps_) pixels += map.mask.count();
        TRY(masks.allocate(pixels));
        TRY(given_.allocate(pixels));
        TRY(ranks_.allocate(pixels));
        pixels = 0;
        for (z64s i = 0; i < count; ++i) {
            views_[i] = {&maps_[i], &ranks_[pixels], &masks[pixels], maps_[i].mask.data};
            pixels += maps_[i].mask.count();
        }
        TRY(runInBands(queue_, count, [&](z64s begin, z64s end) -> zResult {
            for (z64s i = begin; i < end; ++i) TRY(findTolerances(i));
            return 1;
        }));
        for (z64s i = 0; i < count; ++i)
            for (z64s j = 0; j < count; ++j)
                projections_[i][j] = Projection(maps_[i], views_[j], tolerances_[i][j]);
        TRY(eachRow(0, count, [&](z64s i, z64s y) {
            const Map<z16s>& mask = maps_[i].mask;
            for (z64s at = y * mask.columns; at < (y + 1) * mask.columns; ++at)
                views_[i].chosen[at] = mask.data[at] > 0;
        }));
        TRY(rank(bestQuality));
        TRY(keepBestSeen());
        TRY(smooth(masks, 5, 4));
        for (z64s i = 0; i < count; ++i) views_[i].shown = views_[i].chosen;
        for (z64s i = 0; i < count; ++i) TRY(revise(i, i, Step::DropTouching));
        for (z64s i = 0; i < count; ++i) TRY(revise(i, count, Step::TakeUpFree));
        TRY(smooth(masks, 7, 3));
        for (z64s i = 0; i < count; ++i) TRY(revise(i, count, Step::FillHoles));
        for (z64s i = 0; i < count; ++i) maps_[i].given = std::exchange(maps_[i].mask.data, views_[i].chosen);
        return 1;
    }

private:
    // How far apart two maps usually are where they show the same surface. What lies much further apart is a
    // step of the part. The given tolerance is the most that is allowed.
    zResult findTolerances(z64s i) {
        constexpr z64f mostTolerances = 5, usual = 8; // x the given one; x the median distance
        constexpr z64s samples = 48, fewest = 20;     // along each axis; that meet the other map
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
                const z64f distance = views_[j].distance(place, other.viewer);
                if (distance < most) TRY(distances.append(distance));
            }
            tolerances_[i][j] = most;
            if (distances.size() < fewest) continue;
            const z64f pitch = std::max({map.pitch.x, map.pitch.y, maps_[j].pitch.x, maps_[j].pitch.y});
            const z64f mismatch = usual * medianOf(distances);
            tolerances_[i][j] = std::min(most, mismatch + pitch);
            maps_[i].mismatch = std::max(maps_[i].mismatch, std::min(most, mismatch));
        }
        return 1;
    }

    // ---- loops over several maps, from `first` to `last` - 1

    template <class Work> zResult eachRow(z64s first, z64s last, Work&& work) const { // work(map, row)
        z64s rows = 0;
        for (z64s i = first; i < last; ++i) rows += maps_[i].mask.rows;
        return runInBands(queue_, rows, [&](z64s y) {
            z64s i = first;
            while (y >= maps_[i].mask.rows) y -= maps_[i++].mask.rows;
            work(i, y);
        });
    }
    // Calls work(map, projections, stretch) for all pixels that other maps may show, too; with projections to
    // these, if they stand before `end`.
    template <class Work> zResult eachStretch(z64s first, z64s last, z64s end, Work&& work) const {
        return eachRow(first, last, [&](z64s i, z64s y) {
            const z64s columns = maps_[i].mask.columns;
            const auto select = [&](Others from, Stretch stretch, Projection* to) {
                const auto [low, high] = heightRange(maps_[i], stretch);
                Others selected = {to, 0};
                for (const Projection& other : from)
                    if (low <= high && other.other != &views_[i] &&
                        other.mayShow({z64f(stretch.begin), z64f(y), z64f(low)},
                                      {z64f(stretch.end - 1), z64f(y), z64f(high)}))
                        to[selected.count++] = other;
                return selected;
            };
            Projection inRow[mostMaps], near[mostMaps];
            const Others others = select({projections_[i], end}, {y, 0, columns}, inRow);
            for (z64s begin = 0; begin < columns && others.count > 0; begin += blockSize) {
                const Stretch stretch = {y, begin, std::min(begin + blockSize, columns)};
                const Others nearest = select(others, stretch, near);
                if (nearest.count > 0) work(i, nearest, stretch);
            }
        });
    }
    // The same for each pixel with data: work(map, projections, slopes, pixel, index).
    template <class Work> zResult eachPixel(z64s first, z64s last, z64s end, Work&& work) const {
        return eachStretch(first, last, end, [&](z64s i, Others others, Stretch stretch) {
            const MeshedMap& map = maps_[i];
            Slopes slopes(map, stretch);
            for (z64s x = stretch.begin; x < stretch.end; ++x) {
                const z64s at = stretch.y * map.mask.columns + x;
                if (map.mask.data[at] > 0)
                    work(i, others, slopes, {z64f(x), z64f(stretch.y), z64f(map.heights.data[at])}, at);
            }
        });
    }

    // ---- the choice

    zResult rank(z16s bestQuality) {
        const z32s best = std::max<z32s>(bestQuality, 1);
        return eachStretch(0, maps_.count, maps_.count, [&](z64s i, Others, Stretch stretch) {
            const View& view = views_[i];
            const MeshedMap& map = maps_[i];
            Slopes slopes(map, stretch);
            for (z64s x = stretch.begin; x < stretch.end; ++x) {
                const Slope slope = slopes.at(x);
                const z64f facing = slope.isKnown ? view.facing(view.normalOf(slope)) : 0;
                const z32s straight = (facing > 0.3) + (facing > 0.5) + (facing > 0.7);
                const z32s quality = 3 * map.mask.at(stretch.y, x);
                const z32s good = (quality >= best) + (quality >= 2 * best) + (quality >= 3 * best);
                view.ranks[stretch.y * map.mask.columns + x] = z8u(1 + 4 * straight + good);
            }
        });
    }
    zResult keepBestSeen() {
        const z64s count = maps_.count;
        return eachPixel(0, count, count, [&](z64s i, Others others, Slopes&, zPoint3d64f pixel, z64s at) {
            const View& view = views_[i];
            view.chosen[at] = std::none_of(others.begin(), others.end(), [&](const Projection& other) {
                const zPoint3d64f place = pointToOuter(other.toOther, pixel);
                return other.other->isInside(place) && other.other->rankAt(place) > view.ranks[at] &&
                       other.other->covers(place, other.viewer, other.tolerance);
            });
        });
    }
    // Fills dents and removes splinters: pixels with `full` of the nine around them stay, and those with no
    // more than `thin` go when another map has their neighbours.
    zResult smooth(const Buffer<z16s>& masks, z16s full, z16s thin) {
        TRY(runInBands(queue_, masks.size(), [&](z64s begin, z64s end) -> zResult {
            std::copy(masks.begin() + begin, masks.begin() + end, given_.begin() + begin);
            return 1;
        }));
        const z64s count = maps_.count;
        return eachStretch(0, count, count, [&](z64s i, Others, Stretch stretch) {
            const Map<z16s>& valid = maps_[i].mask;
            const z64s columns = valid.columns;
            if (stretch.y < 1 || stretch.y >= valid.rows - 1) return;
            stretch.begin = std::max<z64s>(stretch.begin, 1);
            stretch.end = std::min(stretch.end, columns - 1);
            const z64s first = stretch.y * columns + stretch.begin;
            z16s* const chosen = views_[i].chosen + first;
            smooth(given_.data() + (chosen - masks.data()), valid.data + first, columns, stretch.count(),
                   full, thin, chosen);
        });
    }
    WIDE_LOOPS static void smooth(const z16s* given, const z16s* valid, z64s columns, z64s count, z16s full,
                                  z16s thin, z16s* mask) {
        z16s kept[blockSize] = {}, dropped[blockSize] = {};
        for (const z64s row : {-columns, z64s(0), columns})
            for (const z64s next : {row - 1, row, row + 1})
                for (z64s i = 0; i < count; ++i) {
                    kept[i] += given[i + next];
                    dropped[i] += (valid[i + next] > 0) & (given[i + next] == 0);
                }
        for (z64s i = 0; i < count; ++i) {
            z16s value = kept[i] >= full ? z16s(1) : mask[i];
            value = (kept[i] <= thin) & (dropped[i] > 0) ? z16s(0) : value;
            mask[i] = valid[i] > 0 ? value : mask[i];
        }
    }

    enum class Step { DropTouching, TakeUpFree, FillHoles };
    // Drops the pixels that touch the surface of the maps before `end`; takes up those that don't; or only
    // those in holes of the others, where they may come closer.
    zResult revise(z64s i, z64s end, Step step) {
        return eachPixel(i, i + 1, end, [&](z64s, Others others, Slopes& slopes, zPoint3d64f pixel, z64s at) {
            z16s& isShown = views_[i].chosen[at];
            if ((isShown != 0) != (step == Step::DropTouching)) return;
            if (step == Step::FillHoles &&
                std::none_of(others.begin(), others.end(), [&](const Projection& other) {
                    return other.other->hasHoleAt(pointToOuter(other.toOther, pixel));
                }))
                return;
            const z64f around = step == Step::FillHoles ? 0.25 : 0.5;
            isShown = std::none_of(others.begin(), others.end(), [&](const Projection& other) {
                return other.touches(pixel, slopes, around);
            });
        });
    }

    RvoJobQueue* queue_;
    Items<MeshedMap> maps_;
    Buffer<z16s> given_; // the masks before they are smoothed
    Buffer<z8u> ranks_;
    View views_[mostMaps];
    z64f tolerances_[mostMaps][mostMaps] = {};
    Projection projections_[mostMaps][mostMaps]; // from each map to each other one
};

}

zResult choosePixels(RvoJobQueue* queue, Items<MeshedMap> maps, Buffer<z16s>& masks, z16s bestQuality) {
    return maps.count > mostMaps ? zFailure_BadArgument : Choice(queue, maps).run(bestQuality, masks);
}
