// What the calibration of a camera leaves: in its protocol, the sensor configuration, the item and a map for
// the host.
#pragma once

#include "Calibration/Sensors/CameraFit.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "Filtering/SurfaceFit.h"
#include "InfoManage/Job/CalibrationReport.h"

struct RvoElementItem;
struct RVOElementSurfaceData;

struct CameraView {
    z32s width = 0, height = 0;                   // pixels
    z64f pixelX = 0, pixelY = 0, focalLength = 0; // mm
};

class CameraResult {
public:
    // Where boards lie anywhere, none of them tells how the camera looks at the system.
    CameraResult(const CameraView& view, const CameraFit& fit, std::span<const BoardPicture> pictures,
                 bool hasFreeBoards);

    bool isVerified() const;
    zResult makePolynomials(RvoJobQueue* queue);
    void print(const CalibrationReport& report) const;
    zResult store(RvoSensorConfig* config, z32s camera, const CalibrationReport& report) const;
    zResult show(RVOElementSurfaceData* surface, RvoElementItem* item) const;

private:
    struct Deviation {
        z64f rms = 0, most = -100, least = 100;

        void add(z64f miss) {
            rms += miss * miss; // the sum, until all are there
            most = std::max(most, miss);
            least = std::min(least, miss);
        }
    };
    void measure();
    void findPose(bool hasFreeBoards);
    zResult drawDistortion(RVOElementSurfaceData* surface, z32s slot) const;
    PixelGrid nodes() const;

    const CameraView& view_;
    const CameraFit& fit_;
    std::span<const BoardPicture> pictures_;
    Deviation inPicture_[2], onBoard_[2]; // x and y: pixels, mm
    RvoTransform3D pose_ = unitTransform;
    z64f distance_ = 0;                  // from the board
    Owned<RvoPolynomial> distortion_[2]; // pixels by which a place lies beside that of a perfect camera
};
