/*
 * Turns the scan of a sensor into a picture whose pixels have a grey, a label and a place in
 * space. read() starts from the map. If that has greys of its own size, readCloud() puts the rows
 * and columns of the cloud in its place, turned so that x and y grow with them. From then on
 * pointAt() and placeAt() ask the cloud, and without a usable one the map, so read() has to come
 * first.
 */
#include "Calibration/Runs/ScanImage.h"

#include "Utilities/Fits/NormalEquations.h"

zResult ScanImage::read(RVOElementSurfaceData* surface, const SensorScan& scan) {
    scan_ = &scan;
    cloud_ = {};
    labels = scan.labels;
    pitch = {std::abs(scan.scale.x), std::abs(scan.scale.y), scan.scale.z};
    lowest = scan.offset.z;
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, scan.sensor));
    TRY(RVOElementSurfaceData_SetFrameIndex(surface, scan.frame));
    arrays = {RVOElementSurfaceData_IntensityMap(surface), RVOElementSurfaceData_MaskMap(surface),
              RVOElementSurfaceData_HeightMap(surface)};
    greys = mapOf<z8u>(arrays.greys);
    if (greys.rows != labels.rows || greys.columns != labels.columns) greys = {};
    return greys ? readCloud(surface) : 1;
}

// How x grows with the columns of the cloud, and y with its rows. False when it hardly has points.
bool ScanImage::measurePitch() {
    constexpr z64s samples = 5000;
    // Some 5000 places are enough for the fits: of 2,000,000 every 401st is taken.
    const z64s step = cloud_.rows * cloud_.columns / samples + 1;
    LinearFit<3> fitX, fitY;
    for (z64s i = 0; i < cloud_.rows * cloud_.columns; i += step) {
        const z64s row = i / cloud_.columns, column = i % cloud_.columns;
        const zPoint3d32s point = cloud_.pointAt(row, column);
        if (!SensorPoints::isValid(point)) continue;
        const zPoint3d64f place = inMillimetres(point);
        fitX.add({1, z64f(column), z64f(row)}, place.x);
        fitY.add({1, z64f(column), z64f(row)}, place.y);
    }
    z64f x[3], y[3];
    // Nothing has changed until here, so after a failure the pitch of the map still holds.
    if (!fitX.solve(x) || !fitY.solve(y)) return false;
    isXReversed_ = x[1] < 0, isYReversed_ = y[2] < 0;
    pitch = {std::abs(x[1]), std::abs(y[2]), toMillimetres_.r22};
    return true;
}

zResult ScanImage::readCloud(RVOElementSurfaceData* surface) {
    TRY(readUnfilled(surface, *scan_, &cloud_));
    toMillimetres_ = cloud_.toMillimetres();
    // measurePitch() overwrites `pitch`, but the limit below is counted in pixels of the map.
    const zPoint3d64f ofMap = pitch;
    if (!hasCloud() || !cloud_.intensities || !measurePitch()) {
        // This makes hasCloud() false, by which pointAt() and placeAt() turn to the map.
        cloud_ = {};
        return 1;
    }
    TRY(makeMap<z8u>(cloudGreys_, cloud_.rows, cloud_.columns));
    TRY(makeMap<z16s>(cloudLabels_, cloud_.rows, cloud_.columns));
    TRY(makeMap<z32s>(cloudHeights_, cloud_.rows, cloud_.columns));
    const Map<z16s> onMap = scan_->labels;
    greys = mapOf<z8u>(cloudGreys_);
    labels = mapOf<z16s>(cloudLabels_);
    const Map<z32s> heights = mapOf<z32s>(cloudHeights_);
    arrays = {cloudGreys_, cloudLabels_, cloudHeights_};
    lowest = toMillimetres_.tz;
    const z64f farthest = 3 * std::max(ofMap.x, ofMap.y); // from the map, on steep faces
    return runInBands(RVOElementSurfaceData_JobQueue(surface), labels.rows, [&](z64s row) {
        // The intensities are indexed directly, so the first row and column and the stride count
        // here, unlike in cloudPointAt(). Reversed, column 0 of 4 is column 3 of the cloud.
        const z64s cloudRow = cloud_.firstRow + (isYReversed_ ? labels.rows - 1 - row : row);
        for (z64s column = 0; column < labels.columns; ++column) {
            const z64s cloudColumn =
                cloud_.firstColumn + (isXReversed_ ? labels.columns - 1 - column : column);
            greys.at(row, column) = cloud_.intensities[cloudRow * cloud_.stride + cloudColumn];
            const zPoint3d32s point = cloudPointAt(row, column);
            if (!SensorPoints::isValid(point)) continue;
            heights.at(row, column) = point.z;
            const zPoint3d64f place = inMillimetres(point);
            // The nearest pixel of the map gives the label: with offset 10 and scale 0.5, x = 12.3
            // falls on round(4.6) = 5.
            const z64s y = std::llround((place.y - scan_->offset.y) / scan_->scale.y),
                       x = std::llround((place.x - scan_->offset.x) / scan_->scale.x);
            // The bounds come first, as the map is read after them. Without the test of the
            // height, a point far above or below a face would get its label.
            if (y >= 0 && y < onMap.rows && x >= 0 && x < onMap.columns &&
                std::abs(place.z - scan_->pointAt(y, x).z) < farthest)
                labels.at(row, column) = onMap.at(y, x);
        }
    });
}

zPoint3d64f ScanImage::pointAt(z64s row, z64s column) const {
    return hasCloud() ? inMillimetres(cloudPointAt(row, column)) : scan_->pointAt(row, column);
}

bool ScanImage::placeAt(z64f column, z64f row, z16s label, zPoint64f& place) const {
    constexpr z64s reach = 3;   // pixels
    constexpr z64f fewest = 10; // pixels, of the 49 around the place
    if (!hasCloud()) {
        place = {scan_->offset.x + column * scan_->scale.x, scan_->offset.y + row * scan_->scale.y};
        return true;
    }
    // The terms count from the wanted place, so the constant of each fit is x or y right there.
    LinearFit<3> x, y;
    const z64s middleRow = std::lround(row), middleColumn = std::lround(column);
    for (z64s r = std::max<z64s>(middleRow - reach, 0); r <= std::min(middleRow + reach, labels.rows - 1);
         ++r)
        for (z64s c = std::max<z64s>(middleColumn - reach, 0);
             c <= std::min(middleColumn + reach, labels.columns - 1); ++c) {
            if (labels.at(r, c) <= 0 || (label > 0 && labels.at(r, c) != label)) continue;
            const zPoint3d64f point = pointAt(r, c);
            x.add({1, z64f(c) - column, z64f(r) - row}, point.x);
            y.add({1, z64f(c) - column, z64f(r) - row}, point.y);
        }
    z64f foundX[3], foundY[3];
    // Both fits got the same pixels, so one weight speaks for both. In a corner of the picture at
    // most 16 pixels are left, which can still do.
    if (x.weight() < fewest || !x.solve(foundX) || !y.solve(foundY)) return false;
    place = {foundX[0], foundY[0]};
    return true;
}

z8u greyAt(const Map<z8u>& greys, z64s row, z64s column) {
    if (const z8u grey = greys.at(row, column)) return grey;
    // Black neighbours add nothing and aren't counted: 90 and 100 among seven black pixels give
    // 95.
    z32s sum = 0, count = 0;
    for (z64s y = std::max<z64s>(row - 1, 0); y <= std::min(row + 1, greys.rows - 1); ++y)
        for (z64s x = std::max<z64s>(column - 1, 0); x <= std::min(column + 1, greys.columns - 1); ++x) {
            sum += greys.at(y, x);
            count += greys.at(y, x) > 0;
        }
    return count > 0 ? z8u(sum / count) : z8u(0);
}
