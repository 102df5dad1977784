// What the tools for balls and for shafts have in common: where they look, and the maps that they leave.
#pragma once

#include "DataManage/OutputSlots.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "InfoManage/Items/RoundItem.h"
#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

struct ShapeMaps {
    RVOElementSurfaceData* surface = nullptr; // borrowed, like its maps
    RvoJobQueue* queue = nullptr;
    zPoint3d64f scale = {}, offset = {}; // mm
    zArray2* heightMap = nullptr;
    Map<z32s> heights;
    Map<z16s> surfaceMask;
    Owned<zArray2> searched;  // z16s: 1 in the pixels that count, -1 in others that were seen
    Owned<zArray2> labels;    // z16s: the number of the shape that a pixel belongs to, from 1 on; else 0
    Owned<zArray2> residuals; // z32s: how far these pixels lie outside of their shape, height steps

    // Selects the item's sensor. A single shape may have a region as its first reference. Without data
    // `exists` stays false.
    zResult take(RvoElementItem* item, bool& exists);
    zPoint3d64f pointAt(z64s y, z64s x) const { // mm from the first pixel and from height 0
        return {z64f(x) * scale.x, z64f(y) * scale.y, heights.at(y, x) * scale.z};
    }

    // Calls work(pixel of `map`, y, x, shape) for the pixels of each shape.
    template <class Shape, class Work>
    zResult forEachPixel(const Buffer<Shape>& shapes, const Map<z32s>& map, Work&& work) const {
        return forEachPixel(labels, shapes, map, work);
    }
    template <class Shape> zResult measureResiduals(const Buffer<Shape>& shapes) {
        TRY(makeMap<z32s>(residuals, heights.rows, heights.columns));
        return forEachPixel(shapes, mapOf<z32s>(residuals),
                            [&](z32s& residual, z64s y, z64s x, const Shape& shape) {
                                residual = toInt32(shape.distance(pointAt(y, x)) / scale.z);
                            });
    }
    // Heights, those of the fitted shapes, and residuals go into the slots that ask for them. heightOf(shape,
    // x, y) is in mm. A single fitted shape may go on over its holes.
    template <class Shape, class HeightOf>
    zResult writeOutputs(const Buffer<Shape>& shapes, bool intoTransformed, HeightOf&& heightOf,
                         bool coversHoles = false) const {
        return forEachOutput(surface, [&](z32s slot, z32s mode) -> zResult {
            if (mode == RvoSurfaceOutputType_Processed ||
                (mode == RvoSurfaceOutputType_Transformed && intoTransformed))
                return writeSlot(heightMap, labels, offset.z, slot);
            if (mode == RvoSurfaceOutputType_Difference) return writeSlot(residuals, labels, 0, slot);
            if (mode != RvoSurfaceOutputType_Function) return 1;
            Owned<zArray2> fitted, covered;
            TRY(makeMap<z32s>(fitted, heights.rows, heights.columns));
            if (coversHoles) TRY(coverHoles(covered));
            zArray2* const shown = coversHoles ? covered : labels;
            TRY(forEachPixel(
                shown, shapes, mapOf<z32s>(fitted), [&](z32s& height, z64s y, z64s x, const Shape& shape) {
                    const z64f steps = heightOf(shape, z64f(x) * scale.x, z64f(y) * scale.y) / scale.z;
                    height = std::isfinite(steps) ? roundInt32(steps) : heights.at(y, x);
                }));
            return writeSlot(fitted, shown, offset.z, slot);
        });
    }

private:
    template <class Shape, class Work>
    zResult forEachPixel(const zArray2* numbers, const Buffer<Shape>& shapes, const Map<z32s>& map,
                         Work&& work) const {
        const Map<z16s> marks = mapOf<z16s>(numbers);
        return runInBands(queue, marks.rows, [&](z64s y) {
            for (z64s x = 0; x < marks.columns; ++x)
                if (marks.at(y, x) > 0) work(map.at(y, x), y, x, shapes[marks.at(y, x) - 1]);
        });
    }
    // The labels of a single shape, and 1 in what its pixels enclose, such as dents. What stands beside it
    // hangs together with the map's border.
    zResult coverHoles(Owned<zArray2>& covered) const;
    zResult writeSlot(zArray2* map, zArray2* shown, z64f offsetZ, z32s slot) const;
};

// Leaves nothing of the last part in an item whose shape wasn't found.
zResult clearShape(RvoElementItem* item);
