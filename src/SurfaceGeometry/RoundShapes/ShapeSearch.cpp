#include "SurfaceGeometry/RoundShapes/ShapeSearch.h"

namespace {

bool isPlane(const SearchedSurface& surface, const Block& block, z32s leastTurn) {
    z32s low[2] = {1024, 1024}, high[2] = {-1024, -1024};
    for (z32s i = 0; i < 4; ++i)
        for (z32s j = 0; j < 4; ++j) {
            const zPoint3d16s& n =
                surface.normals.at(block.y + (block.height - 1) * i / 3, block.x + (block.width - 1) * j / 3);
            if (n.z <= 0) continue;
            low[0] = std::min<z32s>(low[0], n.x), high[0] = std::max<z32s>(high[0], n.x);
            low[1] = std::min<z32s>(low[1], n.y), high[1] = std::max<z32s>(high[1], n.y);
        }
    return high[0] - low[0] < leastTurn && high[1] - low[1] < leastTurn;
}

}

bool takeSamples(const SearchedSurface& surface, const Block& block, z32s leastTurn, BlockSamples& samples) {
    if (isPlane(surface, block, leastTurn)) return false;
    constexpr z32s most = BlockSamples::most;
    const z64s stepX = std::max(block.width / most, 1), stepY = std::max(block.height / most, 1);
    const z64s columns = std::min(block.width, most), rows = std::min(block.height, most);
    for (z64s i = 0; i < rows; ++i)
        for (z64s j = 0; j < columns; ++j) {
            const z64s y = block.y + i * stepY, x = block.x + j * stepX;
            if (!surface.isFree(y, x) || surface.normals.at(y, x).z <= 0) continue;
            samples.points[samples.count] = surface.pointAt(y, x);
            samples.normals[samples.count++] = surface.normalAt(y, x);
        }
    return samples.count * 3 >= columns * rows;
}

// Normals are noisier than points: so 1 / radius is fitted, by which they turn with the points.
RoundBlock fitRound(const BlockSamples& samples, z32s directions) {
    const z64f share = 1 / z64f(samples.count);
    zPoint3d64f point = {}, normal = {};
    for (z64s i = 0; i < samples.count; ++i)
        point += share * samples.points[i], normal += share * samples.normals[i];
    z64f spread = 0, turn = 0, squares = 0;
    for (z64s i = 0; i < samples.count; ++i) {
        const zPoint3d64f from = samples.points[i] - point;
        spread += share * dot(from, from);
        turn += share * dot(from, samples.normals[i] - normal);
    }
    RoundBlock found;
    found.radius = spread / turn;
    found.centre = point - found.radius * normal;
    const z64f radius = std::abs(found.radius);
    z64f mean = 0;
    for (z64s i = 0; i < samples.count; ++i) {
        const z64f distance = lengthOf(samples.points[i] - found.centre) - radius;
        mean += share * distance;
        squares += share * distance * distance;
    }
    // Normals are rounded, which moves the centre: of long radii, by more than the noise. Balls have none.
    const z64f most = directions == 1 ? radius / 1024 : 0, offset = std::clamp(mean, -most, most);
    found.centre += (found.radius > 0 ? offset : -offset) * normalized(normal);
    found.deviation = std::sqrt(std::max(squares + offset * (offset - 2 * mean), 0.0));
    found.misfit = found.deviation * radius * directions / (1.5 * spread);
    return found;
}
