// The sensor's angles and the plate's place are found together. A single scan can't tell them apart: only the
// way between two shows how the sensor leans on it.
#include "Calibration/Runs/Stage/RvoPyramidGridScanCal.h"

#include "Calibration/Bodies/RvoPyramidGrid.x.h"
#include "Calibration/Runs/CalibrationTool.h"
#include "Calibration/Runs/FaceMatch.h"
#include "InfoManage/Job/CalibrationReport.h"
#include "InfoManage/Job/JobMessages.h"
#include "Platform/zThread.h"

struct RvoPyramidGridScanCal : CalibrationTool {
    RvoPyramidGrid* grid = nullptr;
    z32s frameCount = 3;
};
DEFINE_CLASS(RvoPyramidGridScanCal)

zResult RvoPyramidGridScanCal_Construct(RvoPyramidGridScanCal** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}
DEFINE_SETTER(RvoPyramidGridScanCal, Surface, RVOElementSurfaceData*, surface);
DEFINE_SETTER(RvoPyramidGridScanCal, PyramidGrid, RvoPyramidGrid*, grid);
DEFINE_SETTER(RvoPyramidGridScanCal, FrameCount, z32s, frameCount);
DEFINE_SETTER(RvoPyramidGridScanCal, Step, z32s, step, std::max(value, 1));
zResult RvoPyramidGridScanCal_SetReportFileName(RvoPyramidGridScanCal* tool, const char* path) {
    CHECK(tool);
    return zStrCopy(tool->reportFileName, sizeof tool->reportFileName, path);
}

namespace {

class ScanCalibration {
public:
    ScanCalibration(const RvoPyramidGridScanCal& tool, RvoElementItem* item)
        : tool_(tool),
          item_(item),
          surface_(tool.surface),
          config_(RVOElementSurfaceData_RvoSensorConfig(surface_)),
          frameCount_(std::clamp(tool.frameCount, 0, CalibrationTool::mostSensors)),
          way_(RvoSensorConfig_AxisStep(config_, RvoAxisSlot_X)),
          report_(tool.reportFileName, RVOElementSurfaceData_GlobalParams(surface_)),
          startTime_(zTimer_Now()) {}

    zResult run() {
        TRY(RvoElementItem_SetMeasureStatus(item_, 0));
        if (!tool_.grid) return refuse(calibrationError::noBody);
        report_.startAnew();
        report_.print("Alignment Protocol\n");
        TRY(readFaces());
        TRY(findFaces());
        TRY(collectPoints(scans_, tool_.step, points_, fit_.groups, surface_));
        for (const SensorScan& scan : scans_) TRY(relabel(scan));
        if (scans_.size() < 2 || !(std::abs(way_) >= scans_[0].scale.x))
            return refuse(jobMessage::wrongSensors);
        const zResult result = fit();
        if (result == 0) return refuse(calibrationError::badStart);
        TRY(result);
        bool isGood = false;
        TRY(check(isGood));
        if (!isGood) return refuse(calibrationError::uncertain);
        report_.print("\nThe calibration is done.");
        report_.print("\nRunning time (s):\t%9.3f\t\tStep:\t%d\n", z64f(zTimer_Now() - startTime_) / 1e6,
                      tool_.step);
        return store();
    }

private:
    zResult refuse(const char* error) const {
        for (z32s frame = 0; frame < frameCount_; ++frame)
            if (RvoElementItem* const plane = planeOf(frame)) {
                TRY(RvoElementItem_SetMeasureStatus(plane, 0));
                TRY(RvoElementItem_SetProcessStatus(plane, 1));
            }
        TRY(RvoSensorConfig_SetCalibrationStatus(config_, 0));
        return report_.refuse(error);
    }
    RvoElementItem* planeOf(z32s frame) const {
        return RvoElementItem_ReferenceItem(item_, RvoItemType_Plane, 1, z32u(frame));
    }
    z64f placeOnWay(z32s frame) const { return (frame - (frameCount_ - 1) / 2.) * way_; }

    zResult readFaces() {
        TRY(RvoPyramidGrid_CreateCalibrationPlanes(tool_.grid));
        const RvoPyramidGridParams& size = tool_.grid->settings.params;
        const zPoint3d64f middle = {size.PlateSizeX / 2, size.PlateSizeY / 2, 0};
        const Items<zPoint3d32f> points = itemsOf<zPoint3d32f>(tool_.grid->corners);
        for (const RvoCalibPlane& plane :
             itemsOf<RvoCalibPlane>(RvoPyramidGrid_CalibrationPlanes(tool_.grid))) {
            BodyFace face = {.normal = plane.normal, .middle = plane.point};
            if (plane.mode == 0) {
                face.addEdges({1, 0, 0}, middle.x);
                face.addEdges({0, 1, 0}, middle.y);
            } else {
                zPoint3d64f corners[4];
                for (z32s i = 0; i < 4; ++i) corners[i] = toDouble(points[plane.vertexIndex[i]]) - middle;
                face.setCorners(corners);
            }
            TRY(faces_.append(face));
        }
        return 1;
    }

    // Each scan is matched where the one before lay: taken for its neighbour, a pyramid would bend the way.
    zResult findFaces() {
        for (z32s frame = 0; frame < frameCount_; ++frame) {
            SensorScan scan = {.sensor = frame, .item = planeOf(frame)};
            TRY(openScan(surface_, frame, 0, scan));
            if (!scan.item) {
                constexpr z16s unknown = -2;
                if (scan.labels && frame < RVOElementSurfaceData_SensorCount(surface_))
                    std::fill_n(scan.labels.data, scan.labels.count(), unknown);
                continue;
            }
            zArrayList* const records = RvoElementItem_ExtraParams(scan.item);
            if (!scan.heights || zArrayList_Count(records) == 0) continue;
            Buffer<z16s> labels; // the numbers of the records in the mask, until all points are collected
            for (const RvoPlaneRecord& record : scan.records()) TRY(labels.append(record.planeIndex));
            const z32s estimatesY = scans_.empty();
            RvoTransform3D pose = unitTransform;
            pose.tx = start_.x + placeOnWay(frame), pose.ty = start_.y, pose.tz = start_.z;
            const zResult isFound = RvoPyramidGrid_OrderPlaneIndex(tool_.grid, records, 0, &pose, estimatesY);
            z64s next = 0;
            for (RvoPlaneRecord& record : scan.records()) {
                const bool isFace =
                    isFound == 1 && record.mode >= 0 && record.mode < RvoPlaneMode_Measured - 1;
                record.planeId = isFace && record.planeIndex < faces_.size() ? record.planeIndex : z16s(-1);
                record.planeIndex = labels[next++];
            }
            start_ = originOf(pose) - zPoint3d64f{placeOnWay(frame), 0, 0};
            TRY(scans_.append(scan));
        }
        return 1;
    }

    // Hosts show the masks: 0 is the top of the plate, and -1 what is none of its faces.
    zResult relabel(const SensorScan& scan) const {
        FaceLabels faces;
        TRY(faces.read(scan));
        for (z64s row = 0; row < scan.labels.rows; ++row)
            for (z64s column = 0; column < scan.labels.columns; ++column)
                scan.labels.at(row, column) = z16s(faces.at(row, column));
        nameFaces(scan);
        return 1;
    }

    // From the sensor in a frame to the plate.
    RvoTransform3D placeOf(const PointGroup& group, const z64f* values) const {
        RvoTransform3D sensor = RvoGeomCommon_SetAffineMatrix(angles(values));
        sensor.tx = placeOnWay(group.sensor);
        return rigidInverse(RvoGeomCommon_Transform3dWithMode(PoseFit::poseAt(values, plate_),
                                                              RvoCoordinateMode_EulerXYZ)) *
               sensor;
    }
    RvoCoordinate angles(const z64f* values) const {
        const z64f* const v = values + sensor_.first;
        return {0, 0, 0, v[0], v[1], v[2], RvoCoordinateMode_AffineYZX, 0};
    }

    zResult fit() {
        plate_ = fit_.add({-start_.x, -start_.y, -start_.z, 0, 0, 0});
        sensor_ = fit_.add({0, 0, 0});
        for (PointGroup& group : fit_.groups) group.movedBy[0] = plate_, group.movedBy[1] = sensor_;
        const auto place = [&](const PointGroup& group, const z64f* values) {
            return placeOf(group, values);
        };
        const auto missOf = [&](const BodyPoint& point, zPoint3d64f at, Miss* miss) {
            const BodyFace& face = faces_[point.surface];
            *miss = {.distance = face.heightOf(at), .away = face.normal};
            return 1;
        };
        return fit_.run(RVOElementSurfaceData_JobQueue(surface_), place, missOf, [&] {
            const RvoCoordinate plate = PoseFit::poseAt(fit_.values, plate_), sensor = angles(fit_.values);
            report_.print("%d;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f\n", fit_.step,
                          fit_.deviation, plate.A, plate.B, plate.C, plate.X, plate.Y, plate.Z, sensor.B,
                          sensor.C, sensor.A);
            return zResult(1);
        });
    }

    // One bad scan could hide among good ones.
    zResult check(bool& isGood) const {
        const z64f limit = RvoPyramidGrid_PyramidBottomWidth(tool_.grid) / 60;
        const zPoint3d64f pitch = scans_[0].scale;
        FaceCheck faces({faces_.data(), z64u(faces_.size())}, limit, std::max(pitch.x, pitch.y), limit / 10);
        const auto distanceOf = [&](const BodyPoint& point, zPoint3d64f at) {
            return faces_[point.surface].heightOf(at);
        };
        isGood = true;
        for (const PointGroup& group : fit_.groups) {
            bool doesFit = false;
            TRY(faces.check(group, placeOf(group, fit_.values), distanceOf, doesFit));
            isGood &= doesFit && fit_.deviationOf(group.sensor) < limit;
        }
        return 1;
    }

    zResult store() const {
        const RvoCoordinate sensor = angles(fit_.values);
        TRY(RVOElementSurfaceData_SetSensorIndex(surface_, 0));
        TRY(RVOElementSurfaceData_SetSensorCoordinate(surface_, sensor));
        for (const SensorScan& scan : scans_) {
            TRY(RvoElementItem_SetCoordinate(scan.item, sensor));
            TRY(RvoElementItem_SetMeasureStatus(scan.item, 1));
        }
        TRY(RvoSensorConfig_SetCalibrationStatus(config_, 1));
        return RvoElementItem_SetMeasureStatus(item_, 1);
    }

    const RvoPyramidGridScanCal& tool_;
    RvoElementItem* const item_;
    RVOElementSurfaceData* const surface_;
    RvoSensorConfig* const config_;
    const z32s frameCount_;
    const z64f way_; // from one scan to the next, mm
    const CalibrationReport report_;
    const z64u startTime_;
    Buffer<BodyFace> faces_;
    Buffer<SensorScan> scans_;
    zPoint3d64f start_ = {}; // from the scan amid the way to the plate
    Buffer<BodyPoint> points_;
    PoseFit fit_;
    Unknowns plate_, sensor_;
};

}

zResult RvoPyramidGridScanCal_Run(RvoPyramidGridScanCal* tool, RvoElementItem* item) {
    CHECK(tool, item);
    if (!tool->surface || !RVOElementSurfaceData_RvoSensorConfig(tool->surface)) return zFailure_BadArgument;
    TRY(ScanCalibration(*tool, item).run());
    return RvoElementItem_SetProcessStatus(item, 1);
}
