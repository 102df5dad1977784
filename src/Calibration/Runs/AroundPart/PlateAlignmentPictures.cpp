// Pictures of an alignment for the host: what the sensors have seen, and below it what they should have seen.
#include "Calibration/Runs/AroundPart/PlateAlignment.h"
#include "Calibration/Runs/DeviationMaps.h"

// The plate in the map of a scan.
struct PlateAlignment::DrawnPlate {
    Owned<zArray2> heights, faces; // z32s, and z16s with 0 where there is none
};

zResult PlateAlignment::draw(z64s scan, DrawnPlate& plate) const {
    const SensorScan& seen = scans_[scan];
    TRY(makeMap<z32s>(plate.heights, seen.heights.rows, seen.heights.columns));
    TRY(makeMap<z16s>(plate.faces, seen.heights.rows, seen.heights.columns));
    return RvoCuboidGaugePlate_CreateHeightmap(tool_.plate, plate.heights, plate.faces,
                                               RvoGeomCommon_Affine_T(sensors_[scan].start), seen.scale,
                                               seen.offset, seen.sensor);
}

zResult PlateAlignment::showLabels() const {
    ScanMosaic mosaic;
    const z32s layers = rules_.showsPlate ? 2 : 1;
    mosaic.isCentred = rules_.showsPlate;
    TRY(mosaic.make(surface_, RvoSurfaceOutputType_Mask, scans_, tool_.sensorCount, layers));
    if (mosaic.slot < 0) return 1;
    FaceLabels labels;
    zResult status = 1;
    mosaic.draw(scans_, 0, [&](z64s i) {
        status = std::min(status, labels.read(scans_[i]));
        return [&, i](z64s row, z64s column) -> z32s {
            if (const z32s face = labels.at(row, column); face >= 0) return face;
            const bool isForeign = scans_[i].labels.at(row, column) > 0; // a plane, but none of the plate's
            return !isForeign ? 0 : rules_.showsPlate ? emptyPixel : -1;
        };
    });
    DrawnPlate plate;
    if (rules_.showsPlate)
        mosaic.draw(scans_, 1, [&](z64s i) {
            status = std::min(status, draw(i, plate));
            return [&, faces = mapOf<z16s>(plate.faces)](z64s row, z64s column) -> z32s {
                return status == 1 ? faces.at(row, column) : 0;
            };
        });
    TRY(status);
    return fillOutput(surface_, 0, mosaic.slot, mosaic.output);
}

zResult PlateAlignment::showHeights() const {
    ScanMosaic mosaic;
    mosaic.isCentred = rules_.showsPlate;
    TRY(mosaic.make(surface_, RvoSurfaceOutputType_Processed, scans_, tool_.sensorCount, 2));
    if (mosaic.slot < 0) return 1;
    zPoint3d64f &offset = mosaic.output.offset, &scale = mosaic.output.scale;
    offset.z = RVOElementSurfaceData_SensorInputOffset(surface_, 0).z;
    const auto heightOf = [&](const SensorScan& scan, z32s height) { // sensors have units of their own
        return std::clamp(roundInt32((scan.offset.z + height * scan.scale.z - offset.z) / scale.z), -32000,
                          32000);
    };
    mosaic.draw(scans_, 0, [&](z64s i) {
        return [&, i](z64s row, z64s column) -> z32s {
            const SensorScan& scan = scans_[i];
            return scan.labels.at(row, column) ? heightOf(scan, scan.heights.at(row, column)) : emptyPixel;
        };
    });
    DrawnPlate plate;
    zResult status = 1;
    mosaic.draw(scans_, 1, [&](z64s i) {
        status = std::min(status, draw(i, plate));
        return [&, i, heights = mapOf<z32s>(plate.heights),
                faces = mapOf<z16s>(plate.faces)](z64s row, z64s column) -> z32s {
            return status == 1 && faces.at(row, column) > 0 ? heightOf(scans_[i], heights.at(row, column))
                                                            : emptyPixel;
        };
    });
    TRY(status);
    TRY(addImages(mosaic));
    return fillOutput(surface_, 0, mosaic.slot, mosaic.output);
}

// When all sensors have some.
zResult PlateAlignment::addImages(ScanMosaic& heights) const {
    Buffer<Map<z8u>> images;
    for (const SensorScan& scan : scans_) {
        TRY(RVOElementSurfaceData_SetSensorIndex(surface_, scan.sensor));
        TRY(RVOElementSurfaceData_SetFrameIndex(surface_, scan.frame));
        const Map<z8u> image = mapOf<z8u>(RVOElementSurfaceData_IntensityMap(surface_));
        if (!image || image.rows != scan.heights.rows || image.columns != scan.heights.columns) return 1;
        TRY(images.append(image));
    }
    ScanMosaic mosaic;
    mosaic.isCentred = rules_.showsPlate;
    TRY(mosaic.make(surface_, RvoSurfaceOutputType_Processed, scans_, tool_.sensorCount, 2));
    mosaic.draw(scans_, 0, [&](z64s i) {
        return [image = images[i]](z64s row, z64s column) -> z32s { return image.at(row, column); };
    });
    TRY(makeMap<z8u>(heights.output.intensities, mosaic.map.rows, mosaic.map.columns));
    const Map<z8u> pixels = mapOf<z8u>(heights.output.intensities);
    for (z64s i = 0; i < pixels.count(); ++i) pixels.data[i] = z8u(std::max<z16s>(mosaic.map.data[i], 0));
    return 1;
}
