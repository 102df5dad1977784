#include "SurfaceGeometry/RvoGeomRegion.x.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "InfoManage/Items/RegionItem.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "MeasureFeature/ItemPlaces.h"
#include "Platform/Accessors.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"

#include <algorithm>
#include <limits>

DEFINE_CLASS(RvoGeomRegion, {zMethod_VInitClone, RvoGeomRegion_VInitClone},
             {zMethod_VSize, RvoGeomRegion_VSize})
z64s RvoGeomRegion_VSize(RvoGeomRegion*) { return sizeof(RvoGeomRegion); }

namespace {

z32s nearestPixel(z64f position) { return clampToInt32(position > 0 ? position + 0.5 : position - 0.5); }

// ---- the box of an item

// Lets the item's box enclose the surface.
void encloseSurface(const RvoGeomRegion* region, RVOElementSurfaceData* surface) {
    const z32s low = RVOElementSurfaceData_ValidMinZ(surface),
               high = RVOElementSurfaceData_ValidMaxZ(surface);
    const zPoint3d64f &scale = region->scale, &offset = region->offset;
    RvoElementItemParams& block = region->item->block;
    block.Coordinate.X = region->sizeX / 2 * scale.x + offset.x;
    block.Coordinate.Y = region->sizeY / 2 * scale.y + offset.y;
    block.Coordinate.Z = z64f((low + high) / 2) * scale.z + offset.z;
    block.Dimension = {region->sizeX * scale.x, region->sizeY * scale.y, z64f(high - low) * scale.z};
}

zResult setItem(RvoGeomRegion* region, RvoElementItem* item) {
    CHECK(item);
    RVOElementSurfaceData* surface = RvoElementItem_Surface(item);
    CHECK(surface);
    const z32s sensor = RVOElementSurfaceData_SensorIndex(surface);
    region->item = item;
    region->jobQueue = RVOElementSurfaceData_JobQueue(surface);
    region->scale = RVOElementSurfaceData_Scale(surface, sensor);
    region->offset = RVOElementSurfaceData_Offset(surface, sensor);
    region->sizeX = RVOElementSurfaceData_ImageSizeX(surface);
    region->sizeY = RVOElementSurfaceData_ImageSizeY(surface);
    region->range = {0, 0, region->sizeX, region->sizeY};
    if (!regionItem::isUsed.in(item->block)) encloseSurface(region, surface);
    if (region->maskValue == 0) region->maskValue = z16s((z16s(item->block.ParentID) + 2) * 10);
    return RvoElementItem_CreateRegion3dProfile(item);
}

// Gives the item the corners of its box, those of the bottom first, and a line along all edges.
zResult drawBox(RvoGeomRegion* region, const Items<zPoint3d64f>& corners) {
    constexpr z8u edges[] = {0, 1, 2, 3, 0, 4, 5, 6, 7, 4, 7, 3, 2, 6, 5, 1};
    const RvoElementItem& item = *region->item;
    const auto [anchor, centre, turn] =
        mapBoxOf(item, RVOElementSurfaceData_InvertY(item.links.Surface) != 0);
    const zPoint3d64f half = 0.5 * item.block.Dimension;
    region->transform = turn;
    for (z32s i = 0; i < 8; ++i) {
        const bool right = i % 4 == 1 || i % 4 == 2, back = i % 4 > 1, upper = i > 3;
        const zPoint3d64f toCorner{right ? half.x : -half.x, back ? half.y : -half.y,
                                   upper ? half.z : -half.z};
        corners[i] = anchor + pointToOuter(turn, centre + toCorner);
    }
    const Items<zPoint3d64f> outline = itemsOf<zPoint3d64f>(region->item->OutputData.get());
    for (z32s i = 0; i < z32s(std::size(edges)); ++i) outline[i] = corners[edges[i]];
    return 1;
}

// Finds the pixels of the box.
void findPixels(RvoGeomRegion* region, const Items<zPoint3d64f>& box) {
    const zPoint3d64f &scale = region->scale, &offset = region->offset;
    for (z32s i = 0; i < 4; ++i)
        region->corners[i] = {nearestPixel((box[i].x - offset.x) / scale.x),
                              nearestPixel((box[i].y - offset.y) / scale.y)};
    region->bottom = clampToInt32((box[0].z - offset.z) / scale.z);
    region->top = clampToInt32((box[4].z - offset.z) / scale.z);
    const auto [left, right] =
        std::minmax({region->corners[0].x, region->corners[1].x, region->corners[2].x, region->corners[3].x});
    const auto [first, last] =
        std::minmax({region->corners[0].y, region->corners[1].y, region->corners[2].y, region->corners[3].y});
    region->range = {left, first, right, last};
    RvoCoordinate& nominal = region->item->block.NominalCoord;
    nominal.X = left;
    nominal.Y = first;
    nominal.A = right;
    nominal.B = last;
}

zResult locate(RvoGeomRegion* region, RvoElementItem* item) {
    TRY(setItem(region, item));
    const Items<zPoint3d64f> corners = itemsOf<zPoint3d64f>(item->ProfileData.get());
    TRY(drawBox(region, corners));
    findPixels(region, corners);
    return 1;
}

// ---- masks

// The rows of a region in each column; from `first` to before `last`.
struct Column {
    z32s first, last;
};

// The box is convex: in each column it reaches from one of its sides to another one.
void findColumns(const RvoGeomRegion* region, const MapRegion& inside, Column* columns) {
    for (z32s x = inside.x0; x < inside.x1; ++x) {
        z64f low = region->range.y1, high = region->range.y0;
        for (z32s i = 0; i < 4; ++i) {
            const zPoint32s &a = region->corners[i], &b = region->corners[(i + 1) % 4];
            if (a.x == b.x || x < std::min(a.x, b.x) || x > std::max(a.x, b.x)) continue;
            const z64f y = a.y + (z64f(x) - a.x) * (z64f(b.y) - a.y) / (z64f(b.x) - a.x);
            low = std::min(low, y);
            high = std::max(high, y);
        }
        columns[x - inside.x0] = {std::max(clampToInt32(low + 0.5), inside.y0),
                                  std::min(clampToInt32(high + 0.5), inside.y1)};
    }
}

struct Marks {
    z16s value;
    bool add;         // sets the bits of the value instead of the value
    z16s lowestValid; // 0 never is
    z32s bottom, top; // in height steps
};

void markRow(const Column* columns, const z32s* heights, z16s* mask, z32s y, z64s width, Marks marks) {
    for (z64s x = 0; x < width; ++x) {
        const z16s before = mask[x];
        const bool valid = (before != 0) & (before >= marks.lowestValid);
        const bool isInside = (y >= columns[x].first) & (y < columns[x].last) & (heights[x] >= marks.bottom) &
                              (heights[x] <= marks.top);
        const z16s after = marks.add ? before | marks.value : marks.value;
        mask[x] = valid & isInside ? after : before;
    }
}

zResult markRegion(const RvoGeomRegion* region, zArray2* maskMap, bool add) {
    RVOElementSurfaceData* surface = region->item->links.Surface;
    const Map<z32s> heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface));
    const Map<z16s> mask = mapOf<z16s>(maskMap ? maskMap : RVOElementSurfaceData_MaskMap(surface));
    if (mask.rows != heights.rows || mask.columns != heights.columns) return zFailure_BadArgument;

    // Upright boxes reach the last row and leave negative marks alone when they add.
    const zPoint32s* corners = region->corners;
    const bool upright = corners[0].x == corners[3].x && corners[0].y == corners[1].y;
    const z32s margin = std::max(region->margin, 0);
    const MapRegion& range = region->range;
    const MapRegion inside{std::max(range.x0, margin), std::max(range.y0, margin),
                           std::min(range.x1, region->sizeX - margin),
                           std::min(range.y1, region->sizeY - margin - !upright)};
    if (inside.x0 >= inside.x1 || inside.y0 >= inside.y1) return 1;

    Buffer<Column> columns;
    TRY(columns.allocate(inside.width()));
    findColumns(region, inside, columns.data());
    const bool flat = !regionItem::isBox.in(region->item->block);
    const Marks marks{region->maskValue, add, upright && add ? z16s(1) : std::numeric_limits<z16s>::min(),
                      flat ? std::numeric_limits<z32s>::min() : region->bottom,
                      flat ? std::numeric_limits<z32s>::max() : region->top};
    for (z32s y = inside.y0; y < inside.y1; ++y)
        markRow(columns.data(), &heights.at(y, inside.x0), &mask.at(y, inside.x0), y, inside.width(), marks);
    return 1;
}

zResult drawRegion(RvoGeomRegion* region, zArray2* mask, RvoElementItem* item, bool add) {
    TRY(locate(region, item));
    if (regionItem::isUsed.in(item->block)) TRY(markRegion(region, mask, add));
    region->maskValue = 0;
    return RvoElementItem_SetMeasureStatus(item, 1);
}

}

zResult RvoGeomRegion_Construct(RvoGeomRegion** region, zAlloc* allocator) {
    return construct(region, allocator);
}

zResult RvoGeomRegion_VInitClone(RvoGeomRegion*, RvoGeomRegion*, zAlloc*) { return zFailure_CannotClone; }

DEFINE_SETTER(RvoGeomRegion, Mask, z32s, maskValue);
DEFINE_SETTER(RvoGeomRegion, Margin, z32s, margin);
DEFINE_SETTER(RvoGeomRegion, Scale, const zPoint3d64f*, scale);
DEFINE_SETTER(RvoGeomRegion, ContourThreshold, z32s, contourThreshold);
DEFINE_SETTER(RvoGeomRegion, Transformation, const RvoTransform3D*, transform);
DEFINE_GET_AS(RvoGeomRegion, all(), z32s, RegionMinimumZ, minimumZ)
DEFINE_GET_AS(RvoGeomRegion, all(), z32s, RegionMaximumZ, maximumZ)

zResult RvoGeomRegion_InputRange2D(RvoGeomRegion* region, RvoElementItem* item, z32s* x0, z32s* y0, z32s* x1,
                                   z32s* y1) {
    CHECK(region);
    TRY(setItem(region, item));
    const zPoint3d64f centre =
        positionOf(item->block.Coordinate) + mapBoxOf(*item, false).anchor - region->offset;
    const zPoint3d64f half = 0.5 * item->block.Dimension, &scale = region->scale;
    *x0 = nearestPixel((centre.x - half.x) / scale.x);
    *y0 = nearestPixel((centre.y - half.y) / scale.y);
    *x1 = nearestPixel((centre.x + half.x) / scale.x);
    *y1 = nearestPixel((centre.y + half.y) / scale.y);
    return 1;
}

zResult RvoGeomRegion_OutputRange2D(RvoGeomRegion* region, RvoElementItem* item, z32s* x0, z32s* y0, z32s* x1,
                                    z32s* y1) {
    CHECK(region);
    TRY(locate(region, item));
    *x0 = region->range.x0;
    *y0 = region->range.y0;
    *x1 = region->range.x1;
    *y1 = region->range.y1;
    return 1;
}

zResult RvoGeomRegion_DrawRegionMask(RvoGeomRegion* region, zArray2* mask, RvoElementItem* item) {
    CHECK(region);
    return drawRegion(region, mask, item, false);
}

zResult RvoGeomRegion_AddRegionMask(RvoGeomRegion* region, zArray2* mask, RvoElementItem* item, z16s value) {
    CHECK(region);
    region->maskValue = value;
    return drawRegion(region, mask, item, true);
}
