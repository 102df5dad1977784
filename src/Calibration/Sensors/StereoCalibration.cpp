#include "Calibration/Sensors/StereoCalibration.h"

namespace {

template <class Tree>
void describePoints(Tree& tree, const char* const (&keys)[4], PointGrid& grid, z64s rows, z64s columns,
                    z64s count) {
    tree.map(keys[0], grid.cells, rows, columns);
    tree.array(keys[1], grid.x, count);
    tree.array(keys[2], grid.y, count);
    tree.array(keys[3], grid.z, count);
}

template <class Tree> void describe(Tree& tree, StereoFile& file) {
    RvoQbCalibrationParams& b = file.block;
    tree.value("Attributes\\Version", b.Version);
    tree.value("Attributes\\Id", file.id);
    tree.value("Attributes\\Timestamp", b.Timestamp);
    tree.optional("Attributes\\Temperature", b.Temperature);
    tree.value("Attributes\\ProjectionResolution", b.ProjectionResolution);
    tree.value("Attributes\\ProjectionXCount", b.ProjectionXCount);
    tree.value("Attributes\\ProjectionXStep", b.ProjectionXStep);
    tree.value("Attributes\\ProjectionYCount", b.ProjectionYCount);
    tree.value("Attributes\\ProjectionYStep", b.ProjectionYStep);
    tree.value("Attributes\\DisparityXBegin", b.DisparityXBegin);
    tree.value("Attributes\\DisparityXStep", b.DisparityXStep);
    tree.value("Attributes\\DisparityXCount", b.DisparityXCount);
    tree.value("Attributes\\DisparityYBegin", b.DisparityYBegin);
    tree.value("Attributes\\DisparityYStep", b.DisparityYStep);
    tree.value("Attributes\\DisparityYCount", b.DisparityYCount);
    tree.value("Attributes\\DisparityDStep", b.DisparityDStep);
    tree.value("Attributes\\DisparityCount", b.DisparityCount);
    tree.value("Attributes\\PhaseXBegin", b.PhaseXBegin);
    tree.value("Attributes\\PhaseXStep", b.PhaseXStep);
    tree.value("Attributes\\PhaseXCount", b.PhaseXCount);
    tree.value("Attributes\\PhaseYBegin", b.PhaseYBegin);
    tree.value("Attributes\\PhaseYStep", b.PhaseYStep);
    tree.value("Attributes\\PhaseYCount", b.PhaseYCount);
    tree.value("Attributes\\PhasePStep", b.PhasePStep);
    tree.value("Attributes\\PhaseCount0", b.PhaseCount[0]);
    tree.value("Attributes\\PhaseCount1", b.PhaseCount[1]);
    const z64s rows = b.ProjectionYCount, columns = b.ProjectionXCount;
    tree.map("ProjectionX0", file.projectionX[0], rows, columns);
    tree.map("ProjectionY0", file.projectionY[0], rows, columns);
    tree.map("ProjectionX1", file.projectionX[1], rows, columns);
    tree.map("ProjectionY1", file.projectionY[1], rows, columns);
    describePoints(tree, {"DisparityMap", "DisparityToX", "DisparityToY", "DisparityToZ"}, file.disparity,
                   b.DisparityYCount, b.DisparityXCount, b.DisparityCount);
    describePoints(tree, {"PhaseMap0", "PhaseToX0", "PhaseToY0", "PhaseToZ0"}, file.phase[0], b.PhaseYCount,
                   b.PhaseXCount, b.PhaseCount[0]);
    describePoints(tree, {"PhaseMap1", "PhaseToX1", "PhaseToY1", "PhaseToZ1"}, file.phase[1], b.PhaseYCount,
                   b.PhaseXCount, b.PhaseCount[1]);
}

// The values of a grid's levels.
struct LevelRange {
    z64s low = INT32_MAX, high = INT32_MIN;

    // False when the cells have more levels than there are points, or none at all.
    bool add(const PointGrid& grid, z64s step) {
        z64s points = 0;
        const Map<zPoint32s> cells = grid.cells.map();
        for (z64s i = 0; i < cells.count(); ++i) {
            const zPoint32s cell = cells.data[i];
            if (cell.x == PointGrid::emptyCell || cell.y < 1) continue;
            low = std::min<z64s>(low, cell.x);
            high = std::max<z64s>(high, cell.x + (cell.y - z64s(1)) * step);
            points += cell.y;
        }
        return points > 0 && points <= grid.x.items().count && high <= INT32_MAX;
    }
    z64s count(z64s step) const { return (high - low) / step + 1; }
};

}

zResult StereoFile::load(const char* path) {
    constexpr z64s mostPixels = 1 << 16, mostLevels = 1 << 16;
    const zResult status =
        loadRecord(path, "StereoCal", *this, [](auto& tree, StereoFile& file) { describe(tree, file); });
    if (status == zFailure_BadFormat) return 0;
    TRY(status);
    const auto isStep = [](z32u step) { return step > 0 && step <= mostPixels; };
    for (const z32u step :
         {block.ProjectionXStep, block.ProjectionYStep, block.DisparityXStep, block.DisparityYStep,
          block.DisparityDStep, block.PhaseXStep, block.PhaseYStep, block.PhasePStep})
        if (!isStep(step)) return 0;
    const z64s width = z64s(block.ProjectionXCount) * block.ProjectionXStep,
               height = z64s(block.ProjectionYCount) * block.ProjectionYStep;
    if (width < 1 || width > mostPixels || height < 1 || height > mostPixels) return 0;

    LevelRange levels, phases;
    if (!levels.add(disparity, block.DisparityDStep)) return 0;
    for (const PointGrid& grid : phase)
        if (!phases.add(grid, block.PhasePStep)) return 0;
    if (std::max(levels.count(block.DisparityDStep), phases.count(block.PhasePStep)) > mostLevels) return 0;
    block.disparityMin = z32s(levels.low);
    block.disparityLevels = z32u(levels.count(block.DisparityDStep));
    block.phaseMin = z32s(phases.low);
    block.phaseLevels = z32u(phases.count(block.PhasePStep));
    for (StereoCamera& camera : block.cameras) camera.width = z32s(width), camera.height = z32s(height);
    return block.cameras[0].hasPicture();
}

zResult StereoFile::save(const char* path) {
    return saveRecord(path, "StereoCal", *this, [](auto& tree, StereoFile& file) { describe(tree, file); });
}
