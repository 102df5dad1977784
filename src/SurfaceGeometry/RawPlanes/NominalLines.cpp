#include "SurfaceGeometry/RawPlanes/NominalLines.h"

#include "Utilities/Fits/NormalEquations.h"

namespace {

// Adds points of a side's reference line, which lie `distance` off the nominal one. A level plane has no
// line.
void addSide(const RvoElementItemParams& block, const NominalLines& moved, z64f height, LinearFit<3>& fit) {
    constexpr z32s points = 11;
    const RvoCoordinate &nominal = block.NominalCoord, &reference = block.ReferenceCoord;
    const z64f tilt = reference.A * radiansPerDegree, direction = reference.B * radiansPerDegree,
               angle = nominal.B * radiansPerDegree + moved.angle;
    if (std::abs(std::sin(tilt)) < 0.01) return;
    const z64f way = std::cos(tilt) / std::sin(tilt) * (nominal.Z - (reference.Z + height));
    const zPoint64f across = {std::cos(direction), std::sin(direction)};
    const zPoint64f normal = {std::cos(angle), std::sin(angle)};
    const z64f length = std::max({block.NominalDim.x, block.NominalDim.y, block.NominalDim.z});
    for (z32s i = 0; i < points; ++i) {
        const z64f along = (i - points / 2.0) * length / (points - 1);
        const zPoint64f p = {reference.X - way * across.x + across.y * along,
                             reference.Y - way * across.y - across.x * along};
        const z64f distance = normal.x * (p.x - nominal.X - moved.x) + normal.y * (p.y - nominal.Y - moved.y);
        fit.add({normal.x, normal.y, normal.y * p.x - normal.x * p.y}, distance);
    }
}

}

void NominalLines::find(RvoElementItem* item, z64f height) {
    constexpr z64f tolerance = 0.003; // mm that the nominals may miss each other by
    z64f before = 0;
    for (z32s pass = 0; pass < 2; ++pass) {
        LinearFit<3> fit;
        for (z32s side = 0; side < sideCount; ++side) {
            RvoElementItem* const plane = planeIn(item, "HousingSidePlanes", side);
            if (plane && RvoElementItem_TemplateExists(plane) && RvoElementItem_NominalExists(plane))
                addSide(plane->block, *this, height, fit);
        }
        z64f change[3];
        isFound = fit.solve(change);
        if (!isFound) return;
        if (pass == 0) {
            x = change[0];
            y = change[1];
            angle = change[2];
            before = fit.rms();
            continue;
        }
        const auto reduce = [&](z64f excess, z64f full) { reliability *= 1 - std::max(0.0, excess) / full; };
        deviation = fit.rms();
        reduce(deviation - tolerance, before + tolerance);
        reduce(change[0] - tolerance, 3 * tolerance);
        reduce(change[1] - tolerance, 3 * tolerance);
    }
}

zResult NominalLines::write(RvoElementItem* item, PaneValues& values) const {
    if (!isFound) {
        item->block.Deviation = 0;
        item->block.Coordinate = {};
        return writeNoValues(item);
    }
    item->block.Deviation = deviation;
    item->block.Coordinate = {.X = x, .Y = y, .C = angle * degreesPerRadian};
    values.reliability = 100 * reliability;
    writeGaps(item, values);
    return RvoElementItem_SetMeasureStatus(item, 1);
}
