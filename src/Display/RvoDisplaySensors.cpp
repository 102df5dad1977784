// Sensors: their housings and the fields that they measure.
#include "Calibration/System/RvoSensorConfig.h"
#include "Display/RvoDisplay.x.h"
#include "Platform/Class.h"

// ---- housings: the outline in the sensor's y-z plane, as wide as the housing

zResult RvoDisplay_DrawPolygonBox(zArray2* displayMap, zArray2* picture, RvoSensorConfig* config, z32s sensor,
                                  const RvoTransform3D* transform, z64f depthFactor, z32s pickIndex) {
    CHECK(config);
    const DisplayCanvas canvas = canvasOf(displayMap, picture);
    if (!canvas || !transform) return zFailure_BadArgument;
    const auto outline = itemsOf<zPoint32f>(RvoSensorConfig_SensorContourVertex(config, sensor));
    const auto facets = itemsOf<RvoHousingFacet>(RvoSensorConfig_SensorContourFacet(config, sensor));
    if (outline.count == 0 || facets.count == 0) return 1;

    const zPoint3d64f size = RvoSensorConfig_SensorDimension(config, sensor);
    const bool isMirrored =
        !RvoSensorConfig_SensorXReversed(config, sensor) == !RvoSensorConfig_SensorYReversed(config, sensor);
    const RvoTransform3D toView = toViewPoints(*transform, depthFactor);
    const Ink ink = {z32u(RvoSensorConfig_SensorColor(config, sensor)), depthFactor, pickValueOf(pickIndex)};
    const auto corner = [&](z64s i, z64f side) {
        const z64f y = outline[i].x - size.y / 2, z = outline[i].y - size.z / 2;
        return toFloat(pointToOuter(toView, {side * size.x / 2, isMirrored ? -y : y, z}));
    };
    for (z64s i = 0; i < outline.count; ++i) {
        const z64s next = (i + 1) % outline.count;
        fillQuad(canvas, {corner(i, -1), corner(next, -1), corner(next, 1), corner(i, 1)}, ink);
    }
    const auto isVertex = [&](z32s i) { return i >= 0 && i < outline.count; };
    for (const auto& [a, b, c] : facets)
        if (isVertex(a) && isVertex(b) && isVertex(c))
            for (const z64f side : {1, -1})
                fillTriangle(canvas, corner(a, side), corner(b, side), corner(c, side), ink);
    return 1;
}

// ---- measuring fields

zResult RvoDisplay_MeasuringField(RvoDisplayMapRecord* displayMap, z8u* picture, z32s width, z32s height,
                                  const zPoint3d32f* points, z64f opacity, z64f depthFactor, z32s pickIndex,
                                  z32s shape, z32u colour) {
    const DisplayCanvas canvas = {displayMap, picture, width, height};
    if (!canvas || !points) return zFailure_BadArgument;
    const Ink ink = {colour, depthFactor, pickValueOf(pickIndex)};
    const auto drawAreas = [&](std::initializer_list<std::array<z8u, 4>> areas) {
        for (const auto& [a, b, c, d] : areas)
            drawArea(canvas, {points[a], points[b], points[c], points[d]}, opacity, ink);
    };
    const auto drawRays = [&](std::initializer_list<z32s> corners) {
        for (const z32s corner : corners) drawLine(canvas, points[0], points[corner], ink, 1);
    };
    if (shape == RvoDisplayField_Frustum) {
        drawAreas({{2, 3, 4, 1}, {3, 7, 8, 4}, {7, 6, 5, 8}, {6, 2, 1, 5}, {6, 7, 3, 2}, {1, 4, 8, 5}});
        drawRays({1, 4, 8, 5});
    } else if (shape == RvoDisplayField_Box) {
        drawAreas({{0, 1, 2, 3}, {4, 5, 6, 7}, {0, 1, 5, 4}, {3, 2, 6, 7}, {0, 4, 7, 3}, {1, 5, 6, 2}});
    } else {
        drawAreas({{2, 3, 4, 1}});
        drawRays({1, 4});
    }
    return 1;
}

zResult RvoDisplay_DrawMeasuringField(zArray2* displayMap, zArray2* picture, RvoSensorConfig* config,
                                      z32s sensor, const RvoTransform3D* transform, z64f, z64f opacity,
                                      z32s pickIndex) {
    CHECK(config);
    const DisplayCanvas canvas = canvasOf(displayMap, picture);
    if (!canvas || !transform) return zFailure_BadArgument;
    const z64f nearX = RvoSensorConfig_SensorXRangeMin(config, sensor) / 2;
    const z64f nearY = RvoSensorConfig_SensorYRangeMin(config, sensor) / 2;
    const z64f farX = RvoSensorConfig_SensorXRangeMax(config, sensor) / 2;
    const z64f farY = RvoSensorConfig_SensorYRangeMax(config, sensor) / 2;
    const z64f z = RvoSensorConfig_SensorZRange(config, sensor) / 2;
    const zPoint3d64f field[] = {{0, 0, RvoSensorConfig_SensorProjectorCoord(config, sensor).Z},
                                 {-nearX, -nearY, z},
                                 {-farX, -farY, -z},
                                 {farX, -farY, -z},
                                 {nearX, -nearY, z},
                                 {-nearX, nearY, z},
                                 {-farX, farY, -z},
                                 {farX, farY, -z},
                                 {nearX, nearY, z}};
    zPoint3d32f points[std::size(field)];
    for (z64u i = 0; i < std::size(field); ++i) points[i] = toFloat(pointToOuter(*transform, field[i]));
    return RvoDisplay_MeasuringField(
        canvas.records, canvas.pixels, z32s(canvas.width), z32s(canvas.height), points, opacity, 1, pickIndex,
        RvoSensorConfig_SensorType(config, sensor) / 1000, z32u(RvoSensorConfig_SensorColor(config, sensor)));
}
