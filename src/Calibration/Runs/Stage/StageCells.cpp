#include "Calibration/Runs/Stage/StageCells.h"

#include "Calibration/Runs/DeviationMaps.h"

namespace {

constexpr z64s cellSize = 5, border = 4; // pixels

// The picture of a frame shows the plate as the sensor sees it.
struct PlatePicture {
    RvoTransform3D view;
    zPoint3d64f scale;
    z64s columns, rows;

    PlatePicture(const RvoTransform3D& sensor, zPoint3d64f plate, zPoint3d64f pixel)
        : view(sensor), scale(pixel) {
        const auto pixelsAlong = [&](zPoint3d64f axis, z64f step) {
            return z64s(
                (std::abs(axis.x) * plate.x + std::abs(axis.y) * plate.y + std::abs(axis.z) * plate.z) /
                step);
        };
        columns = pixelsAlong(axisX(view), scale.x);
        rows = pixelsAlong(axisY(view), scale.y);
    }
    bool has(z64s row, z64s column) const {
        return column > border && column < columns - border && row >= 0 && row < rows - 1;
    }
    z64s cellColumns() const { return columns / cellSize + 1; }
    z64s cells() const { return cellColumns() * (rows / cellSize + 1); }
    z64s cellOf(z64s row, z64s column) const { return row / cellSize * cellColumns() + column / cellSize; }
};

// A number that grows evenly with a pixel's column, row and height.
struct PixelForm {
    z64f start, x, y, height;

    // How far the pixel's place lies along a direction of the plate.
    PixelForm(const SensorScan& scan, const RvoTransform3D& toPlate, zPoint3d64f along, zPoint3d64f from) {
        const zPoint3d64f seen = vectorToInner(toPlate, along);
        start = dot(along, pointToOuter(toPlate, scan.offset) - from);
        x = seen.x * scan.scale.x, y = seen.y * scan.scale.y, height = seen.z * scan.scale.z;
    }
    z64f at(z64s row, z64s column, z32s steps) const {
        return start + x * z64f(column) + y * z64f(row) + height * steps;
    }
};
struct FaceForms { // mm: from the middle of the picture, and from the face
    PixelForm column, row, distance;
};

zResult makePicture(ScanMosaic& mosaic, const PlatePicture& picture, z64s frames) {
    const z64s columns = picture.columns * frames;
    mosaic.keepsSmallest = true;
    mosaic.output.scale = picture.scale;
    mosaic.output.offset = {-z64f(columns / 2) * picture.scale.x, -z64f(picture.rows / 2) * picture.scale.y,
                            0};
    TRY(makeMap<z16s>(mosaic.output.map, picture.rows, columns));
    mosaic.map = mapOf<z16s>(mosaic.output.map);
    std::fill_n(mosaic.map.data, mosaic.map.count(), z16s(emptyPixel));
    return 1;
}

zResult findForms(const StageView& view, const PlatePicture& picture, const SensorScan& scan,
                  Buffer<FaceForms>& forms) {
    const RvoTransform3D toPlate = view.stage.toPlate(view.stage.sensors[0], view.frames[scan.frame]);
    for (const BodyFace& face : view.faces.all()) {
        const zPoint3d64f middle = view.faces[view.faces.baseOf(z32s(forms.size()))].middle;
        TRY(forms.append({{scan, toPlate, 1 / picture.scale.x * axisX(picture.view), middle},
                          {scan, toPlate, 1 / picture.scale.y * axisY(picture.view), middle},
                          {scan, toPlate, face.normal, face.middle}}));
    }
    return 1;
}

FaceCell emptyCell(const StageView& view, z32s frame, z32s face) {
    const StageFrame& stood = view.frames[frame];
    return {.facePoint = view.faces[face].middle,
            .faceNormal = view.faces[face].normal,
            .clamping = z8s(stood.clamping),
            .frame = z16s(frame),
            .face = z16s(face - view.faces.baseOf(face)),
            .axes = {stood.moved.x, stood.moved.y, stood.moved.z, stood.turn}};
}

// Puts the scan's deviations into the mosaic, and adds its points to their cells.
zResult addScan(const StageView& view, const PlatePicture& picture, const SensorScan& scan,
                ScanMosaic& mosaic, FaceCell* cells) {
    FaceLabels labels;
    TRY(labels.read(scan));
    Buffer<FaceForms> forms;
    TRY(findForms(view, picture, scan, forms));
    for (z64s y = 0; y < scan.heights.rows; ++y)
        for (z64s x = 0; x < scan.heights.columns; ++x) {
            const z32s face = labels.at(y, x);
            if (face < 0) continue;
            const FaceForms& form = forms[face];
            const z32s height = scan.heights.at(y, x);
            const z64s column = z64s(std::floor(form.column.at(y, x, height))) + picture.columns / 2,
                       row = z64s(std::floor(form.row.at(y, x, height))) + picture.rows / 2;
            if (!picture.has(row, column)) continue;
            const z64f distance = form.distance.at(y, x, height);
            mosaic.put(row, scan.frame * picture.columns + column, roundInt32(distance / scan.scale.z));

            if (labels.within(y, x) < 0) continue;
            FaceCell& cell = cells[picture.cellOf(row, column)];
            if (cell.count == 0) cell = emptyCell(view, scan.frame, face);
            if (lengthOf(cell.facePoint - view.faces[face].middle) > 0)
                continue; // of another face, perhaps at the other side of the plate
            cell.place += scan.pointAt(y, x);
            cell.distance += distance;
            ++cell.count;
        }
    return 1;
}

// Only the non-empty ones are kept.
zResult takeMeans(Buffer<FaceCell>& sums, const StageSensor& sensor, StoredArray<FaceCell>& cells) {
    const RvoTransform3D straight = RvoGeomCommon_SetAffineMatrix(sensor.main());
    TRY(cells.make(std::count_if(sums.begin(), sums.end(), [](const FaceCell& c) { return c.count > 0; })));
    FaceCell* next = cells.items().data;
    for (FaceCell& cell : sums) {
        if (cell.count == 0) continue;
        cell.place = 1. / cell.count * cell.place;
        cell.distance /= cell.count;
        cell.straight = vectorToOuter(straight, cell.place);
        cell.count = 1;
        *next++ = cell;
    }
    return 1;
}

}

zResult StageView::keepCells(StageRecord& record) const {
    const z64f coarser = std::max(std::sqrt(z64f(frames.size())) / 2, 1.);
    const zPoint3d64f scale = scans[0].scale;
    const PlatePicture picture(record.nominal.transform, plateSize,
                               {coarser * scale.x, coarser * scale.y, scale.z});
    ScanMosaic mosaic;
    mosaic.slot = findOutput(surface, RvoSurfaceOutputType_Difference);
    if (mosaic.slot >= 0) TRY(makePicture(mosaic, picture, frames.size()));
    Buffer<FaceCell> sums;
    TRY(sums.allocate(picture.cells() * scans.size()));

    TRY(runInBands(RVOElementSurfaceData_JobQueue(surface), scans.size(),
                   [&](z64s begin, z64s end) -> zResult {
                       for (z64s i = begin; i < end; ++i)
                           TRY(addScan(*this, picture, scans[i], mosaic, sums.data() + i * picture.cells()));
                       return 1;
                   }));
    TRY(takeMeans(sums, stage.sensors[0], record.cells));
    return mosaic.slot < 0 ? 1 : fillOutput(surface, scans[0].sensor, mosaic.slot, mosaic.output);
}
