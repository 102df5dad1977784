// The system's frames look the other way than the camera's: their z axis points from the board to the camera.
#include "Calibration/Runs/Cameras/CameraResult.h"

#include "DataManage/OutputSlots.h"
#include "Filtering/RvoPolynomMap.x.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "Utilities/Fits/PolynomialRow.h"
#include "Utilities/Geometry/PointBox.h"

#include <cmath>

namespace {

RvoTransform3D turnedToCamera(RvoTransform3D pose) {
    pose.r02 = -pose.r02, pose.r12 = -pose.r12, pose.r20 = -pose.r20, pose.r21 = -pose.r21;
    return pose;
}
RvoCoordinate boardCoordinate(const BoardPicture& picture) {
    return RvoGeomCommon_CoordinateParams(turnedToCamera(picture.pose));
}

// The part of a board on which corners were found.
struct SeenBoard {
    RvoTransform3D pose; // to the camera
    PointBox corners;

    bool isHitBy(zPoint3d64f ray) const { // one from the camera
        const z64f way = dot(axisZ(pose), originOf(pose)) / dot(axisZ(pose), ray);
        const zPoint3d64f at = pointToInner(pose, way * ray);
        return at.x >= corners.low.x && at.x <= corners.high.x && at.y >= corners.low.y &&
               at.y <= corners.high.y;
    }
};

}

CameraResult::CameraResult(const CameraView& view, const CameraFit& fit,
                           std::span<const BoardPicture> pictures, bool hasFreeBoards)
    : view_(view), fit_(fit), pictures_(pictures) {
    measure();
    findPose(hasFreeBoards);
}

void CameraResult::measure() {
    const z64f pixel[] = {view_.pixelX, view_.pixelY};
    z64s count = 0;
    for (const BoardPicture& picture : pictures_) {
        if (picture.isForeign) continue;
        for (const BodyPoint& corner : picture.corners) {
            const zPoint3d64f at = pointToOuter(picture.pose, toDouble(corner.place));
            const zPoint64f added = fit_.lens.correctionAt(corner.onBoard.x, corner.onBoard.y);
            const z64f scale = at.z / fit_.lens.constant; // mm on the board for one on the sensor
            const z64f miss[] = {corner.onBoard.x - added.x - at.x / scale,
                                 corner.onBoard.y - added.y - at.y / scale};
            for (z32s axis = 0; axis < 2; ++axis) {
                inPicture_[axis].add(miss[axis] / pixel[axis]);
                onBoard_[axis].add(miss[axis] * scale);
            }
            ++count;
        }
    }
    for (Deviation* deviation : {&inPicture_[0], &inPicture_[1], &onBoard_[0], &onBoard_[1]})
        deviation->rms = std::sqrt(deviation->rms / z64f(count));
}

void CameraResult::findPose(bool hasFreeBoards) {
    const BoardPicture& first = pictures_[0];
    if (fit_.isOneBoard) {
        const RvoTransform3D lift = transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, first.height});
        const RvoTransform3D camera =
            rigidInverse(first.pose * lift); // in the frame of the board at height 0
        pose_ = turnedToCamera(camera);
        pose_.tz = -pose_.tz;
        distance_ = lengthOf(originOf(pose_));
        return;
    }
    z64f count = 0;
    for (const BoardPicture& picture : pictures_)
        if (!picture.isForeign) distance_ += picture.planeDistance(), ++count;
    distance_ /= count;
    const RvoCoordinate board = boardCoordinate(first);
    const RvoTransform3D turn =
        hasFreeBoards ? unitTransform : RvoGeomCommon_Transform3d({0, 0, 0, board.A, board.B - board.C, 0});
    pose_ = rigidInverse(turn) * transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, distance_});
}

bool CameraResult::isVerified() const {
    constexpr z64f mostPixels = 3; // a good camera has a tenth of it
    return inPicture_[0].rms <= mostPixels && inPicture_[1].rms <= mostPixels;
}

// Nodes every few pixels.
PixelGrid CameraResult::nodes() const {
    const z32s shorter = std::min(view_.width, view_.height), step = shorter > 5000   ? 16
                                                                     : shorter > 2500 ? 8
                                                                                      : 4;
    return {.x0 = 0,
            .y0 = 0,
            .x1 = view_.width / step,
            .y1 = view_.height / step,
            .originX = -(view_.width / 2) * view_.pixelX,
            .originY = -(view_.height / 2) * view_.pixelY,
            .scaleX = step * view_.pixelX,
            .scaleY = step * view_.pixelY};
}

// Where no board was, the lens is a guess, and may be more than polynomials of this order hold. That mustn't
// bend them where it is known.
zResult CameraResult::makePolynomials(RvoJobQueue* queue) {
    constexpr z64f weightOfGuesses = 1e-4; // where boards were seen, it is 1
    Buffer<SeenBoard> boards;
    for (const BoardPicture& picture : pictures_) {
        SeenBoard board = {.pose = picture.pose};
        for (const BodyPoint& corner : picture.corners) board.corners.include(toDouble(corner.place));
        TRY(boards.append(board));
    }
    const PixelGrid grid = nodes();
    SurfaceFit sums(5, 2);
    TRY(sums.sumGrid(queue, grid, [&](z64s row, z64s column, z64s count, SampleBlock& block) {
        for (z64s i = 0; i < count; ++i) {
            const z64f u = grid.x(column + i), v = grid.y(row);
            const zPoint64f added = fit_.lens.correctionAt(u, v);
            const zPoint3d64f ray = {u - added.x, v - added.y, fit_.lens.constant};
            const auto isHit = [&](const SeenBoard& board) { return board.isHitBy(ray); };
            block.values[0][i] = added.x / view_.pixelX;
            block.values[1][i] = added.y / view_.pixelY;
            block.weight[i] = std::ranges::any_of(boards, isHit) ? 1 : weightOfGuesses;
        }
    }));
    for (Owned<RvoPolynomial>& polynomial : distortion_)
        TRY(RvoPolynomial_Construct(polynomial.out(), nullptr));
    return solveInto(sums, {distortion_[0], distortion_[1]});
}

void CameraResult::print(const CalibrationReport& report) const {
    report.print("\nNo.\tFrame\tCamera C\tPlane R \tTilt    \tDirection\tRotation\tDeviation\n");
    for (z32s i = 0; i < z32s(pictures_.size()); ++i) {
        const BoardPicture& picture = pictures_[z64u(i)];
        const RvoCoordinate board = boardCoordinate(picture);
        report.print("%d\t%d\t%8.3f\t%8.3f\t%8.3f\t%8.3f\t%8.3f\t%8.3f\n", i + 1, i, fit_.lens.constant,
                     distance_ - picture.planeDistance(), board.A, board.B, board.C,
                     picture.deviation / view_.pixelX);
    }
    report.print("\nVerification Results:\t%s\n\n", isVerified() ? "succeess" : "fails");
    const auto line = [&](const char* format, const Deviation& deviation) {
        report.print(format, deviation.rms, deviation.most, deviation.least);
    };
    line("Space  Dev X [mm]  \tStd = %9.4f\tMax = %9.4f\tMin = %9.4f\n", onBoard_[0]);
    line("Space  Dev Y [mm]  \tStd = %9.4f\tMax = %9.4f\tMin = %9.4f\n", onBoard_[1]);
    line("Sensor Dev X [Pix] \tStd = %9.3f\tMax = %9.3f\tMin = %9.3f\n", inPicture_[0]);
    line("Sensor Dev Y [Pix] \tStd = %9.3f\tMax = %9.3f\tMin = %9.3f\n", inPicture_[1]);
}

zResult CameraResult::store(RvoSensorConfig* config, z32s camera, const CalibrationReport& report) const {
    RvoCoordinate coordinate = RvoGeomCommon_ZeroTransformCoordinate();
    coordinate.Z = distance_;
    const z64f constant = fit_.lens.constant;
    TRY(RvoSensorConfig_SetCameraSizeX(config, camera, view_.width));
    TRY(RvoSensorConfig_SetCameraSizeY(config, camera, view_.height));
    TRY(RvoSensorConfig_SetCameraFocus(config, camera, view_.focalLength));
    TRY(RvoSensorConfig_SetCameraCoord(config, camera, coordinate));
    TRY(RvoSensorConfig_SetCameraRigidCoord(
        config, camera, RvoGeomCommon_SetCoordinateUseMode(pose_, RvoCoordinateMode_Standard)));
    TRY(RvoSensorConfig_SetCameraScale(config, camera, {view_.pixelX, view_.pixelY, constant}));
    TRY(RvoSensorConfig_SetCameraCenterR(config, camera, distance_));
    constexpr z32s terms = 21;
    TRY(RvoPolynomial_Coefficients32f_(distortion_[0], RvoSensorConfig_CameraDistortionX(config, camera),
                                       terms));
    TRY(RvoPolynomial_Coefficients32f_(distortion_[1], RvoSensorConfig_CameraDistortionY(config, camera),
                                       terms));
    std::fill_n(RvoSensorConfig_CameraCenterX(config, camera), terms, 0.0f);
    std::fill_n(RvoSensorConfig_CameraCenterY(config, camera), terms, 0.0f);
    TRY(RvoSensorConfig_SetCameraPolynomialToString(config, camera));
    report.print(
        "\nCamera Parameters:\tF = %9.4f [mm]\tC = %9.4f [mm]\tR = %9.4f [mm]\t%9.4f\t%9.4f\t%9.4f\n",
        view_.focalLength, constant, distance_, view_.pixelX, view_.pixelY, constant);
    report.print(
        "Camera Coorinate:\tX = %9.4f [mm]\tY = %9.4f [mm]\tZ = %9.4f [mm]\tA = %9.3f [deg]\tB = %9.3f "
        "[deg]\tC = %9.3f [deg]\n",
        coordinate.X, coordinate.Y, coordinate.Z, coordinate.A, coordinate.B, coordinate.C);
    return RvoSensorConfig_SetCameraCalbStatus(config, camera, 1);
}

// A camera that isn't good enough to be used may still be worth looking at. Of several cameras the item shows
// the largest deviations.
zResult CameraResult::show(RVOElementSurfaceData* surface, RvoElementItem* item) const {
    constexpr z64f mostPixels = 9; // three times what a verified camera may have
    if (!(inPicture_[0].rms <= mostPixels && inPicture_[1].rms <= mostPixels)) return 1;
    const bool isFirst = !RvoElementItem_IsMeasured(item);
    const auto largest = [=](z64f shown, z64f own) { return isFirst ? own : std::max(shown, own); };
    TRY(RvoElementItem_SetDeviation(item, largest(item->block.Deviation, inPicture_[0].rms)));
    TRY(RvoElementItem_SetRefDev(item, largest(item->block.RefDev, inPicture_[1].rms)));
    TRY(RvoElementItem_SetMeasureStatus(item, 1));
    const z32s slot = findOutput(surface, RvoSurfaceOutputType_Difference);
    return slot < 0 ? 1 : drawDistortion(surface, slot);
}

// What the lens adds along the radius, for every pixel.
zResult CameraResult::drawDistortion(RVOElementSurfaceData* surface, z32s slot) const {
    constexpr z64f steps = 20000, mostSteps = 32767; // diagonals may have 1.41 times as many
    const CameraLens& lens = fit_.lens;
    const PixelGrid grid = nodes();
    z64f most = 0, least = 0;
    for (z64s row = 0; row < grid.y1; ++row)
        for (z64s column = 0; column < grid.x1; ++column) {
            const zPoint64f added = lens.correctionAt(grid.x(column), grid.y(row));
            most = std::max({most, added.x / view_.pixelX, added.y / view_.pixelY});
            least = std::min({least, added.x / view_.pixelX, added.y / view_.pixelY});
        }
    const z64f step = (most - least + 0.1) / steps; // pixels
    const z64f middleX = view_.width / 2 + lens.x0 / view_.pixelX,
               middleY = view_.height / 2 + lens.y0 / view_.pixelY;
    const z64f addedX = RvoPolynomial_Value(distortion_[0], lens.x0, lens.y0),
               addedY = RvoPolynomial_Value(distortion_[1], lens.x0, lens.y0);

    OutputMap output = {.scale = {view_.pixelX, view_.pixelY, step * view_.pixelX * 10},
                        .offset = {-view_.width * view_.pixelX / 2, -view_.height * view_.pixelY / 2, 0}};
    TRY(makeMap<z16s>(output.map, view_.height, view_.width));
    const Map<z16s> map = mapOf<z16s>(output.map);
    TRY(runInBands(RVOElementSurfaceData_JobQueue(surface), map.rows, [&](z64s row) {
        const z64f y = z64f(row - view_.height / 2) * view_.pixelY, down = z64f(row) - middleY;
        const PolynomialRow alongX(distortion_[0], y), alongY(distortion_[1], y);
        for (z64s column = 0; column < map.columns; ++column) {
            const z64f x = z64f(column - view_.width / 2) * view_.pixelX, right = z64f(column) - middleX;
            const z64f radius = std::sqrt(right * right + down * down);
            const z64f outward = (alongX(x) - addedX) * right + (alongY(x) - addedY) * down;
            const z64f value = radius > 0 ? outward / radius / step : 0;
            map.at(row, column) = z16s(std::clamp(std::round(value), -mostSteps, mostSteps));
        }
    }));
    return fillOutput(surface, RVOElementSurfaceData_SensorIndex(surface), slot, output);
}
