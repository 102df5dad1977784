// Calibration bodies whose surfaces are formulas.
#include "Simulator/SensorScan.x.h"

#include <cmath>

namespace {

// Heights of a plate around the origin, from heightAt(u, w); nothing beside it.
template <class HeightAt> void drawPlate(RvoSimulatorSlot& slot, zPoint3d64f size, const HeightAt& heightAt) {
    const Map<z32s> heights = mapOf<z32s>(slot.Range);
    const Map<z16s> mask = mapOf<z16s>(slot.ScanIntensity);
    const zPoint3d64f pitch = slot.grid.pitch;
    for (z64s row = 0; row < heights.rows; ++row)
        for (z64s column = 0; column < heights.columns; ++column) {
            const z64f x = (z64f(column) - z64f(heights.columns) / 2) * pitch.x,
                       y = (z64f(row) - z64f(heights.rows) / 2) * pitch.y;
            // Rows and columns are turned into the plate's own axes, so its rim is tested along u
            // and w however it lies on the grid.
            const z64f u = slot.gridAxes.r00 * x + slot.gridAxes.r01 * y,
                       w = slot.gridAxes.r10 * x + slot.gridAxes.r11 * y;
            const bool isOnPlate = std::abs(u) <= size.x / 2 && std::abs(w) <= size.y / 2;
            // Heights are stored as whole multiples of pitch.z, and heightAt is asked only for
            // points on the plate.
            heights.at(row, column) = isOnPlate ? roundInt32(heightAt(u, w) / pitch.z) : 0;
            mask.at(row, column) = isOnPlate;
        }
}

}

// Half spheres that touch one another.
void drawBallGrid(const RvoSimulator* simulator, RvoSimulatorSlot& slot) {
    const z64f diameter = simulator->parameter.BallGridRadius.x, radius = diameter / 2;
    drawPlate(slot, simulator->parameter.BallGrid, [=](z64f u, z64f w) {
        if (!(diameter > 0)) return 0.0;
        // The offset from the nearest multiple of the diameter, so one ball sits at the origin.
        // With a diameter of 10, u = 13 gives 3 and u = 17 gives -3.
        const z64f x = std::remainder(u, diameter), y = std::remainder(w, diameter);
        // Between four balls the root would be of a negative number: radius 5 at x = y = 4 leaves
        // -7, which becomes height 0.
        return std::sqrt(std::max(radius * radius - x * x - y * y, 0.0));
    });
}

// Waves on a plate that may be curved. They are straight, or circles about a far centre.
void drawRoughnessStandard(RvoSimulator* simulator, RvoSimulatorSlot& slot) {
    const zPoint3d64f size = simulator->parameter.RoughnessStandard,
                      curvature = simulator->parameter.RoughnessCurvature;
    // A reference, so a wave length raised below stays in the parameters.
    zPoint3d64f& wave = simulator->parameter.RoughnessWave; // length, direction, amplitude
    // What the grid can show.
    wave.x = std::max(wave.x, 6 * std::min(slot.grid.pitch.x, slot.grid.pitch.y));
    const z64f plate = std::max(size.x, size.y), c = std::cos(wave.y * radiansPerDegree),
               s = std::sin(wave.y * radiansPerDegree);
    const bool isCircular = std::abs(curvature.x) > plate / 2.2;
    // Height of an arc that is 0 in the middle. A positive radius lowers the rims, a negative one
    // raises them: 2000 at t = 50 gives about -0.625. Up to ten plate sizes, 0 included, the plate
    // stays flat, which also keeps the root real.
    const auto bow = [=](z64f t, z64f radius) {
        if (!(std::abs(radius) > 10 * plate)) return 0.0;
        return (radius > 0 ? 1 : -1) * (std::sqrt(radius * radius - t * t) - std::abs(radius));
    };
    const z64f length = wave.x, amplitude = wave.z;
    drawPlate(slot, size, [=](z64f u, z64f w) {
        const z64f along = isCircular ? std::hypot(u + curvature.x * c, w + curvature.x * s) : u * c + w * s;
        return amplitude * std::sin(2 * std::numbers::pi * along / length) + bow(u, curvature.y) +
               bow(w, curvature.z);
    });
}
