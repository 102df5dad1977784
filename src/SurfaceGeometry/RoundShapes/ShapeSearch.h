// Balls and cylinders are found alike in a height map. A block of pixels that lies on one tells its place and
// its radius from the points and their normals. From the best blocks, large ones first, a fit grows over the
// map as far as the surface goes on. Its pixels get the shape's label, and the last fit takes those of them
// that lie inside.
//
// Lengths are in columns: row y lies at y times `pitchY`, height h at h times `stepZ`.
#pragma once

#include "Filtering/MapRegion.h"
#include "Platform/Numbers.h"
#include "Utilities/BandSums.h"
#include "Utilities/Geometry/Vector.h"

struct SearchedSurface {
    RvoJobQueue* queue;
    Map<z32s> heights;
    Map<zPoint3d16s> normals; // of length 1024; none where z is 0
    Map<z16s> mask;           // above 0 what may be used, below 0 what was seen beyond the box
    Map<z16s> labels;         // what belongs to a shape already
    z64f pitchY, stepZ;
    z16s label = 0; // of the pixels to look at

    bool isFree(z64s y, z64s x) const { return mask.at(y, x) > 0 && labels.at(y, x) == label; }
    // No other surface begins within `reach` columns: pixels next to an edge may lie on this one by chance.
    // isOn(point) tells whether one beyond the box does.
    template <class IsOn> bool isInside(z64s y, z64s x, z64s reach, IsOn&& isOn) const {
        const auto isOwn = [&](z64s row, z64s column) {
            if (row < 0 || row >= mask.rows || column < 0 || column >= mask.columns) return true;
            const z16s mark = mask.at(row, column);
            return mark == 0 || (mark > 0 ? labels.at(row, column) == label : isOn(pointAt(row, column)));
        };
        const z64s rows = std::max<z64s>(2, z64s(std::ceil(z64f(reach) / pitchY)));
        return isOwn(y - rows, x) && isOwn(y + rows, x) && isOwn(y, x - reach) && isOwn(y, x + reach);
    }
    zPoint3d64f pointAt(z64s y, z64s x) const {
        return {z64f(x), z64f(y) * pitchY, heights.at(y, x) * stepZ};
    }
    zPoint3d64f normalAt(z64s y, z64s x) const {
        const zPoint3d16s n = normals.at(y, x);
        return {n.x / 1024.0, n.y / 1024.0, n.z / 1024.0};
    }
    // The part of the map that lies up to `x` and `y` beside the way from a to b.
    MapRegion boxAround(const zPoint3d64f& a, const zPoint3d64f& b, z64f x, z64f y) const {
        const auto whole = [](z64f value, z64s most) { return z32s(std::clamp(value, 0.0, z64f(most))); };
        return {whole(std::min(a.x, b.x) - x, heights.columns),
                whole((std::min(a.y, b.y) - y) / pitchY, heights.rows),
                whole(std::max(a.x, b.x) + x + 1, heights.columns),
                whole((std::max(a.y, b.y) + y) / pitchY + 1, heights.rows)};
    }
    // Calls visit(y, x, sums) for the free pixels of the box on every step-th row and column.
    template <class Sums, class Visit>
    zResult sumFree(const MapRegion& box, z64s step, Sums& sums, Visit&& visit) const {
        return sumInBands(queue, (box.height() + step - 1) / step, sums,
                          [&](z64s begin, z64s end, Sums& band) {
                              for (z64s y = box.y0 + begin * step; y < box.y0 + end * step; y += step)
                                  for (z64s x = box.x0; x < box.x1; x += step)
                                      if (isFree(y, x)) visit(y, x, band);
                          });
    }
    zResult takeLabel(z16s given) const {
        return runInBands(queue, labels.rows,
                          [&](z64s y) { std::replace(labels.row(y), labels.row(y + 1), given, z16s(0)); });
    }
};

constexpr z64f enoughPixels = 1'000'000; // for the last fits: more only take time

// So that about `sampleCount` pixels of the box take part.
inline z32s coarseStep(const MapRegion& box, z64f sampleCount) {
    return z32s(std::max(std::sqrt(z64f(box.width()) * z64f(box.height()) / sampleCount), 1.0));
}

// A plane that begins where a round surface ends, such as the flange of a bend, seems to belong to it for
// this many pixels.
inline z64s reachBeyond(z64f radius, z64f tolerance) {
    const z64f most = radius / 7; // of small ones, more would leave too little
    return z64s(std::clamp(std::ceil(std::min(std::sqrt(2 * radius * tolerance), most)), 2.0, 5.0));
}

struct Block {
    z32s x, y, width, height;
    z64f misfit; // infinite for a block that lies on no shape
};

struct BlockSamples {
    static constexpr z32s most = 12; // along each side
    zPoint3d64f points[most * most], normals[most * most];
    z64s count = 0;
};

// What has points p with the normals (p - centre) / radius.
struct RoundBlock {
    zPoint3d64f centre;
    z64f radius;            // below 0 for a hollow
    z64f deviation, misfit; // of the points; the latter as a share of the arc's height
};

// False for blocks that are plane, as most are: some of their normals turn by less than `leastTurn`, of 1024;
// or where little was measured.
bool takeSamples(const SearchedSurface& surface, const Block& block, z32s leastTurn, BlockSamples& samples);
// The points are spread in `directions` of the surface: 2 for a ball, 1 across a cylinder.
RoundBlock fitRound(const BlockSamples& samples, z32s directions);

// Whether a block's radius and shape can lead to what is wanted.
template <class Search> bool mayBeWanted(const Search& wanted, const RoundBlock& found) {
    constexpr z64f mostMisfit = 0.25; // cones have more, balls and cylinders what noise causes
    const z64f radius = std::abs(found.radius);
    return found.misfit < mostMisfit && wanted.shape * found.radius >= 0 && radius > 0.7 * wanted.minRadius &&
           radius < 1.4 * wanted.maxRadius;
}

// Those with the most pixels come first and get the labels 1, 2 and so on; no others than `most` stay.
template <class Shape> zResult sortBySize(const SearchedSurface& surface, z64s most, Buffer<Shape>& shapes) {
    Buffer<z64s> places;
    Buffer<z16s> newLabels;
    Buffer<Shape> sorted;
    TRY(newLabels.allocate(shapes.size() + 1));
    for (z64s i = 0; i < shapes.size(); ++i) TRY(places.append(i));
    std::stable_sort(places.begin(), places.end(),
                     [&](z64s a, z64s b) { return shapes[a].pixels > shapes[b].pixels; });
    for (const z64s place : places) {
        if (sorted.size() == most) break;
        TRY(sorted.append(shapes[place]));
        newLabels[place + 1] = z16s(sorted.size());
    }
    shapes = std::move(sorted);
    return runInBands(surface.queue, surface.labels.rows, [&](z64s y) {
        z16s* const row = surface.labels.row(y);
        std::transform(row, row + surface.labels.columns, row, [&](z16s label) { return newLabels[label]; });
    });
}

// fitBlock(block, seed) fits a seed to the free pixels of a block, sets the block's misfit, and is false for
// a block on no shape. measure(seed, label, shape, isFound) grows it to a shape, whose pixels get the label.
template <class Seed, class Shape, class FitBlock, class Measure>
zResult searchShapes(const SearchedSurface& surface, z32s smallestBlock, z64s widestBlock, z64s most,
                     FitBlock&& fitBlock, Measure&& measure, Buffer<Shape>& shapes) {
    constexpr z64s others = 3;        // that may be found before a larger one
    constexpr z32s mostFailures = 10; // of blocks of one size
    const z64s rows = surface.heights.rows, columns = surface.heights.columns;
    Buffer<Block> blocks; // those that may lie on a shape
    Buffer<z64f> misfits; // of all
    z32s width = smallestBlock;
    while (2 * width <= widestBlock) width *= 2;
    for (; width >= smallestBlock; width /= 2) {
        const z32s height = z32s(std::clamp(width / surface.pitchY, smallestBlock / 2.0,
                                            std::max(rows, z64s(smallestBlock)) / 2.0));
        const auto blocksIn = [](z64s pixels, z64s size) {
            return pixels < size ? 0 : (pixels - size) / (size / 2) + 1;
        };
        const z64s down = blocksIn(rows, height), across = blocksIn(columns, width);
        const auto blockAt = [&](z64s row, z64s column) {
            return Block{z32s(column * (width / 2)), z32s(row * (height / 2)), width, height, 0};
        };
        TRY(misfits.allocate(down * across));
        TRY(runInBands(surface.queue, down, [&](z64s row) {
            for (z64s column = 0; column < across; ++column) {
                Block block = blockAt(row, column);
                Seed seed;
                misfits[row * across + column] = fitBlock(block, seed) ? block.misfit : HUGE_VAL;
            }
        }));
        blocks.clear();
        for (z64s i = 0; i < misfits.size(); ++i) {
            if (misfits[i] == HUGE_VAL) continue;
            TRY(blocks.append(blockAt(i / across, i % across)));
            blocks[blocks.size() - 1].misfit = misfits[i];
        }
        std::ranges::stable_sort(blocks, {}, &Block::misfit);

        z32s failures = 0;
        for (Block& block : blocks) {
            if (failures == mostFailures || shapes.size() >= most + others) break;
            Seed seed; // others of its pixels may belong to a shape by now
            if (block.misfit == HUGE_VAL || !fitBlock(block, seed)) continue;
            Shape shape;
            bool isFound = false;
            TRY(measure(seed, z16s(shapes.size() + 1), shape, isFound));
            if (isFound) {
                TRY(shapes.append(shape));
                continue;
            }
            ++failures;
            for (Block& other : blocks) // its neighbours would fail as well
                if (std::abs(other.x - block.x) <= width && std::abs(other.y - block.y) <= height)
                    other.misfit = HUGE_VAL;
        }
    }
    return sortBySize(surface, most, shapes);
}
