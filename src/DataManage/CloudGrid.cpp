#include "DataManage/CloudGrid.x.h"

#include "DataManage/RVOSurfaceResampleUniform.x.h"
#include "DataManage/Strays.h"
#include "Filtering/MapRegion.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "Platform/Numbers.h"
#include "Platform/WideLoops.h"
#include "Utilities/Median.h"

#include <cmath>

namespace {

// The frame's part of the current sensor's points.
struct CloudPart {
    z64s left, right, top, bottom;
};
CloudPart partOf(RVOElementSurfaceData* surface) {
    const RvoSurfaceDataSensor& sensor = surface->sensor();
    const RvoSurfaceDataFrame& frame = surface->frame();
    const z64s left = std::clamp<z64s>(frame.PartColumn, 0, sensor.InputPCSizeX),
               top = std::clamp<z64s>(frame.PartRow, 0, sensor.InputPCSizeY);
    return {left, std::clamp<z64s>(z64s(frame.PartColumn) + frame.PartColumns, left, sensor.InputPCSizeX),
            top, std::clamp<z64s>(z64s(frame.PartRow) + frame.PartRows, top, sensor.InputPCSizeY)};
}

// The points as a grid, in which strays show.
SensorPoints neighboursIn(const RvoSurfaceDataSensor& sensor, const CloudPart& part) {
    SensorPoints points;
    points.points = sensor.PointCloud;
    points.stride = sensor.InputPCSizeX;
    points.usePart(part.left, part.right - part.left, part.top, part.bottom - part.top, sensor.InputPCSizeY);
    points.scale = sensor.CloudScale;
    points.setSteepest(sensor.InputScale);
    return points;
}

constexpr z64f fieldMargin = 1.005; // x the length: points at its ends lie inside

// The length of a field around the origin that holds the counts `low` to `high`.
z64f fieldLength(z32s low, z32s high, z64f scale, z64f offset) {
    if (low >= high) {
        low = -10;
        high = 10;
    }
    const z64f shift = offset / scale;
    return std::max(std::abs(high + shift), std::abs(low + shift)) * scale * 2 * fieldMargin;
}

// How far neighbours lie apart along most rows, or columns, in mm. These may run in any direction, and around
// a part that turns. 0 when that can't be told.
zResult findSpacing(RVOElementSurfaceData* surface, const Cloud& cloud, bool isAlongRows, z64f& spacing) {
    constexpr z64s lines = 64, chords = 8; // of each line
    const zPoint3d64f scale = surface->sensor().CloudScale;
    const z64s width = surface->sensor().InputPCSizeX;
    const CloudPart part = partOf(surface);
    const z64s firstLine = isAlongRows ? part.top : part.left,
               endLine = isAlongRows ? part.bottom : part.right;
    const z64s begin = isAlongRows ? part.left : part.top, end = isAlongRows ? part.right : part.bottom;
    Buffer<z32f> spacings;
    for (z64s i = 0; i < lines && firstLine < endLine; ++i) {
        const z64s line = firstLine + (endLine - firstLine) * i / lines;
        const auto pointAt = [&](z64s place) {
            return cloud.points[isAlongRows ? line * width + place : place * width + line];
        };
        const auto isKnown = [&](z64s place) {
            const zPoint3d16s point = pointAt(place);
            return point.x != noHeight && point.y != noHeight;
        };
        const auto nextFrom = [&](z64s place) {
            while (place < end && !isKnown(place)) ++place;
            return place;
        };
        z64s before = nextFrom(begin), steps = 0;
        z64f length = 0;
        const auto addChord = [&](z64s to) {
            const zPoint3d16s a = pointAt(before), b = pointAt(to);
            length += std::hypot((b.x - a.x) * scale.x, (b.y - a.y) * scale.y);
            steps += to - before;
            before = to;
        };
        const z64s chord = std::max<z64s>((end - begin) / chords, 1);
        for (z64s next; (next = nextFrom(before + chord)) < end;) addChord(next);
        if (steps == 0) { // a narrow part
            z64s last = end - 1;
            while (last > before && !isKnown(last)) --last;
            if (last > before) addChord(last);
        }
        if (steps > 0) TRY(spacings.append(z32f(length / z64f(steps))));
    }
    spacing = medianOf(spacings);
    return 1;
}

// `spacing` is that of the points, in mm.
zPoint3d64f workingPitch(RVOElementSurfaceData* surface, zPoint64f spacing) {
    const RvoSurfaceDataSensor& sensor = surface->sensor();
    const zPoint3d64f input = sensor.InputScale, points = sensor.CloudScale;
    if (surface->ResampleMode == RvoResolutionMode_Customized &&
        RvoGlobalParams_WorkingScaleEditable(surface->GlobalParams)) {
        const zPoint3d64f chosen = RvoGlobalParams_WorkingScale(surface->GlobalParams);
        const auto limited = [](z64f pitch, z64f inputPitch) {
            return pitch > 0.01 * inputPitch ? std::max(pitch, 0.1 * inputPitch) : inputPitch;
        };
        const zPoint3d64f pitch = {limited(chosen.x, input.x), limited(chosen.y, input.y), points.z};
        const bool isTooFine = std::max(input.x / pitch.x, input.y / pitch.y) > 6;
        return withLateral(pitch, isTooFine ? 2 : 1);
    }
    constexpr z64f finest = 1e-5; // mm
    const z64f rate = surface->OutputResampleRate;
    // Points as dense as their counts: their true distance follows from the field.
    if (std::abs(points.x - input.x) < points.z && std::abs(points.y - input.y) < points.z) {
        const z32s columns = std::clamp(surface->frame().PartColumns, 1, sensor.InputPCSizeX); // its own ones
        // Unless the points lie to one side of the origin, or fill a part of the field only.
        const auto choose = [](z64f usual, z64f measured) { return measured > 0 ? measured : usual; };
        const z64f x = choose(surface->InputRegion.size.x / columns, spacing.x);
        const z64f y = sensor.InputPCSizeY > 1
                           ? choose(surface->InputRegion.size.y / sensor.InputPCSizeY, spacing.y)
                           : x;
        const z64f pitch = std::max(std::sqrt(std::abs(x * y)) * rate, finest);
        return {pitch, pitch, points.z};
    }
    zPoint3d64f pitch = withLateral(pitchOfMode(input, surface->ResampleMode), rate);
    if (surface->ResampleMode == RvoResolutionMode_Fine) pitch.x = pitch.y = std::max(pitch.x, finest);
    return {pitch.x, pitch.y, points.z};
}

}

WIDEST_LOOPS static void findLimits(const zPoint3d16s* points, CloudPiece& piece) {
    z16s minX = 32767, maxX = noHeight, minY = 32767, maxY = noHeight;
    for (z64s i = 0; i < piece.count; ++i) {
        const z16s x = points[i].x, y = points[i].y;
        const bool counts = (x != noHeight) & (y != noHeight); // no branch: vectorised
        minX = std::min<z16s>(minX, counts ? x : 32767);
        maxX = std::max<z16s>(maxX, counts ? x : noHeight);
        minY = std::min<z16s>(minY, counts ? y : 32767);
        maxY = std::max<z16s>(maxY, counts ? y : noHeight);
    }
    piece.minX = minX, piece.maxX = maxX, piece.minY = minY, piece.maxY = maxY;
}

bool measuresRoughness(const RVOElementSurfaceData* surface) {
    const z32s task = surface->GlobalParams ? RvoGlobalParams_ProfileRecordingMode(surface->GlobalParams) : 0;
    if (task == RvoCommand_SurfaceRoughness || task == RvoCommand_WireRoughness ||
        task == RvoCommand_ProfileRoughness)
        return true;
    if (!surface->ElementMapIO) return false;
    bool isAny = false;
    for (const RvoElementItem* const item : itemsIn(surface->ElementMapIO->ElementMap)) {
        if (!item || item->block.Type == RvoItemType_Group || item->block.Type == RvoItemType_Region ||
            item->block.Type == RvoItemType_Polynomial || item->block.Type == RvoItemType_Surface)
            continue;
        if (item->block.Command != RvoCommand_PlaneRoughness &&
            item->block.Command != RvoCommand_ContourRoughness)
            return false;
        isAny = true;
    }
    return isAny;
}

zResult cutCloud(RVOElementSurfaceData* surface, Cloud& cloud) {
    constexpr z64s pieceLength = CloudPiece::mostPoints;
    const RvoSurfaceDataSensor& sensor = surface->sensor();
    const CloudPart part = partOf(surface);
    const auto [left, right, top, bottom] = part;
    const SensorPoints neighbours = neighboursIn(sensor, part);
    const bool hasStrays = !measuresRoughness(surface);
    const z64s width = sensor.InputPCSizeX;
    const z64s piecesInRow = (right - left + pieceLength - 1) / pieceLength;
    cloud.points = sensor.PointCloud;
    cloud.intensity = sensor.pointIntensity();
    TRY(cloud.pieces.allocate((bottom - top) * piecesInRow));
    return runInBands(surface->JobQueue, cloud.pieces.size(), [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin; i < end; ++i) {
            const z64s row = i / piecesInRow, column = left + i % piecesInRow * pieceLength;
            CloudPiece piece;
            piece.first = (top + row) * width + column;
            piece.count = std::min(pieceLength, right - column);
            findLimits(cloud.points + piece.first, piece);
            if (hasStrays)
                forEachStray(neighbours, row, column - left, column - left + piece.count,
                             [&](z64s point) { piece.addStray(point); });
            cloud.pieces[i] = piece;
        }
        return 1;
    });
}

zResult makeGrid(RVOElementSurfaceData* surface, const Cloud& cloud) {
    RvoSurfaceDataSensor& sensor = surface->sensor();
    RvoSurfaceDataFrame& frame = surface->frame();
    z32s minX = 32000, maxX = -32000, minY = 32000, maxY = -32000;
    for (const CloudPiece& piece : cloud.pieces) {
        if (piece.isEmpty()) continue;
        minX = std::min<z32s>(minX, piece.minX);
        maxX = std::max<z32s>(maxX, piece.maxX);
        minY = std::min<z32s>(minY, piece.minY);
        maxY = std::max<z32s>(maxY, piece.maxY);
    }
    const zPoint3d64f scale = sensor.CloudScale;
    zPoint3d64f& field = surface->InputRegion.size;
    field.x = fieldLength(minX, maxX, scale.x, sensor.CloudOffset.x);
    field.y = fieldLength(minY, maxY, scale.y, sensor.CloudOffset.y);

    zPoint64f spacing = {};
    TRY(findSpacing(surface, cloud, true, spacing.x));
    TRY(findSpacing(surface, cloud, false, spacing.y));
    const zPoint3d64f pitch = workingPitch(surface, spacing);
    const auto pixelsOf = [](z64f length, z64f pixel, z64f input) {
        const z64f reach = std::max(std::round(std::abs(input / pixel)), 1.0);
        return std::max(length / pixel, 2 * (length / fieldMargin / 2 / pixel + reach + roomAroundCloud));
    };
    const z64f columns = pixelsOf(field.x, pitch.x, sensor.InputScale.x),
               rows = pixelsOf(field.y, pitch.y, sensor.InputScale.y);
    if (!(columns >= 1 && rows >= 1 && columns * rows < 2e9)) return refuseInput(surface);
    constexpr z32s least = 12;
    frame.ImageSizeX = std::max((z32s(columns) + 3) / 4 * 4, least);
    frame.ImageSizeY = std::max((z32s(rows) + 3) / 4 * 4, least);
    if (!canCount(frame.ImageSizeX, frame.ImageSizeY)) return refuseInput(surface);
    frame.Scale = pitch;
    frame.Offset = {-(frame.ImageSizeX / 2) * pitch.x, -(frame.ImageSizeY / 2) * pitch.y, 0};

    sensor.InputSizeX = sensor.OutputSizeX = frame.ImageSizeX;
    sensor.InputSizeY = sensor.OutputSizeY = frame.ImageSizeY;
    sensor.InputOffset = frame.Offset;
    sensor.setOutputOffsets(frame.Offset);
    for (auto& slot : sensor.slots) slot.Scale = pitch;
    surface->Width = frame.ImageSizeX * pitch.x;
    surface->Length = frame.ImageSizeY * pitch.y;
    return 1;
}

// There the first or last points of its rows or columns lie along that side.
void findCloudEnds(RVOElementSurfaceData* surface) {
    constexpr z64s ragged = 2, enough = 20; // pixels that may be missing; one point in as many
    RvoSurfaceDataSensor& sensor = surface->sensor();
    const RvoSurfaceDataFrame& frame = surface->frame();
    const Map<z16s> mask = mapOf<z16s>(frame.MaskMap);
    const MapRegion seen = measuredPart(mask, {0, 0, z32s(mask.columns), z32s(mask.rows)});
    const auto pixelOf = [](z64f count, z64f scale, z64f offset, bool isReversed, z64f start, z64f pitch) {
        const z64f place = count * scale + offset;
        return ((isReversed ? -place : place) - start) / pitch;
    };
    bool(&endsAt)[4] = sensor.CloudEndsAt;
    std::fill(std::begin(endsAt), std::end(endsAt), false);
    const auto lookAt = [&](z64s first, z64s stride, z64s count) {
        z64s sides[4] = {};
        for (z64s i = 0; i < count; ++i) {
            const zPoint3d16s point = sensor.PointCloud[first + i * stride];
            if (point.x == noHeight || point.y == noHeight) continue;
            const z64f x = pixelOf(point.x, sensor.CloudScale.x, sensor.CloudOffset.x, frame.XReversed,
                                   frame.Offset.x, frame.Scale.x),
                       y = pixelOf(point.y, sensor.CloudScale.y, sensor.CloudOffset.y, frame.YReversed,
                                   frame.Offset.y, frame.Scale.y);
            sides[0] += x < seen.x0 + 2 * ragged;
            sides[1] += x > seen.x1 - 1 - 2 * ragged;
            sides[2] += y < seen.y0 + 2 * ragged;
            sides[3] += y > seen.y1 - 1 - 2 * ragged;
        }
        for (z32s i = 0; i < 4; ++i) endsAt[i] |= enough * sides[i] > count;
    };
    const auto [left, right, top, bottom] = partOf(surface);
    const z64s width = sensor.InputPCSizeX, columns = right - left, rows = bottom - top;
    if (columns <= 2 * ragged || rows <= 2 * ragged) return;
    lookAt((top + ragged) * width + left, 1, columns);
    lookAt((bottom - 1 - ragged) * width + left, 1, columns);
    lookAt(top * width + left + ragged, width, rows);
    lookAt(top * width + right - 1 - ragged, width, rows);
}
