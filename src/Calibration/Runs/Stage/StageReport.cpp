#include "Calibration/Runs/Stage/StageReport.h"

namespace {

struct Angles { // Rz(c) Ry(b) Rx(a), degrees
    z64f a = 0, b = 0, c = 0;
    explicit Angles(const RvoTransform3D& pose) {
        RvoGeomCommon_ZYX_EulerAnglesFromTransDegree(&c, &b, &a, pose);
    }
};
z64f degreesBetween(z64f across, z64f along) { return std::atan2(across, along) * degreesPerRadian; }

}

void StageReport::printHead() const {
    switch (step_) {
    case StageStep::Axes:
        report_.print("Alignment Protocol\tSensor No.:\t%d\n\n", sensor_);
        report_.print("No.      ;Deviation;BodyA    ;BodyB    ;BodyC    ;BodyX    ;BodyY    ;BodyZ    ;");
        report_.print("Alpha    ;Phi         ;Theta    ;AxisX_A  ;AxisX_B  ;AxisY_A  ;AxisY_B  AxisZ_A  "
                      ";AxisX_Z\n");
        return;
    case StageStep::Turn:
        report_.print("\n\nCalibration Protocol Step 2\tSensor No.:\t%d\n\n", sensor_);
        report_.print("      No.;Deviation;    BodyA;    BodyB;    BodyC;    BodyX;    BodyY;    BodyZ;   "
                      "Rot Xc;   Rot Yc\n");
        return;
    case StageStep::All:
        report_.print("\n\nCalibration Protocol Step 3\n\n");
        report_.print("      No.;Deviation;   Body1A;   Body1B;   Body1C;   Body1X;   Body1Y;   Body1Z;");
        report_.print("   Body2A;   Body2B;   Body2C;   Body2X;   Body2Y;   Body2Z;  AngleXA;  AngleYA;  "
                      "AngleYB\n");
        report_.print("         ;      No.; SensorA; SensorB; SensorC; SensorX; SensorY; SensorZ;      Phi;  "
                      "  Theta\n");
    }
}

void StageReport::printStep(const Stage& stage, const PoseFit& fit) const {
    report_.print(step_ == StageStep::Turn ? "%d;%9.4f;" : "%9d;%9.4f;", fit.step, fit.deviation);
    switch (step_) {
    case StageStep::Axes:
        return printAxes(stage);
    case StageStep::Turn:
        return printTurn(stage);
    case StageStep::All:
        return printAll(stage);
    }
}

// The sensor as the plate sees it: about its nominal pose turned like the plate by Rz(-C) Rx(-A), and on its
// way by Ry(Alpha). The axes by their angles from the plate's.
void StageReport::printAxes(const Stage& stage) const {
    const StageSensor& sensor = stage.sensors[0];
    const RvoTransform3D toPlate = rigidInverse(stage.plates[0]),
                         pose = rigidInverse(records_[sensor_].nominal.transform) * toPlate * sensor.pose;
    z64f a = 0, alpha = 0, c = 0;
    RvoGeomCommon_XZY_EulerToAngles(pose, &a, &alpha, &c);
    const zPoint3d64f place =
        vectorToInner(aboutZ(c * radiansPerDegree) * aboutX(a * radiansPerDegree), originOf(pose));
    const zPoint3d64f x = axisX(toPlate), y = vectorToOuter(toPlate, stage.wayOfY()), z = axisZ(toPlate);
    report_.print("%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;", -a, 0., -c, place.x, place.y, place.z);
    report_.print("%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f\n", alpha, sensor.phi, sensor.theta,
                  degreesBetween(std::hypot(x.y, x.z), x.x), degreesBetween(x.z, x.y),
                  degreesBetween(std::hypot(y.z, y.x), y.y), degreesBetween(y.x, y.z),
                  degreesBetween(std::hypot(z.x, z.y), z.z), degreesBetween(z.y, z.x));
}

// Seen from the plate's first place, where the turn leads about a point beside its middle.
void StageReport::printTurn(const Stage& stage) const {
    const RvoTransform3D &first = stage.plates[0], &plate = stage.plates[1];
    const Angles at(plate);
    report_.print("%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f\n", at.a, at.b, at.c, plate.tx - first.tx,
                  plate.ty - first.ty, plate.tz, -first.tx, -first.ty);
}

void StageReport::printAll(const Stage& stage) const {
    for (const RvoTransform3D& plate : stage.plates) {
        const Angles at(plate);
        report_.print("%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;", at.a, at.b, at.c, plate.tx, plate.ty, plate.tz);
    }
    report_.print("%9.4f;%9.4f;%9.4f\n", 0., stage.lean, 0.);
    for (z32s s = 0; s < sensorCount_; ++s) {
        const StageSensor& sensor = stage.sensors[s];
        const RvoTransform3D& pose = sensor.pose;
        const Angles at(pose);
        report_.print("         ;%9d;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f\n", s, at.a, at.b, at.c,
                      pose.tx, pose.ty, pose.tz, sensor.phi, sensor.theta);
    }
}

// ---- results

void StageReport::printResult(const Stage& stage, z64f deviation, const char* now, z64f milliseconds) const {
    if (step_ != StageStep::All) {
        report_.print("\nDate:\t%s\nDeviation\t%9.4f\n\n", now, deviation);
        printSensor(records_[sensor_]);
        report_.print(step_ == StageStep::Axes
                          ? "\n\nThe calibration is done.\n\nRunning time (ms):\t%9.3f\n\n"
                          : "\nThe calibration is done.\n\nRunning time (s):\t%9.3f\n\n",
                      step_ == StageStep::Axes ? milliseconds : milliseconds / 1000);
        return;
    }
    report_.print("\nDeviation\t%9.4f\n\n", deviation);
    constexpr char values[] = "\t%9.4f\t%9.4f\t%9.4f\t%9.4f\t%9.4f\t%9.4f\n\n";
    const auto print = [&](const RvoCoordinate& at) {
        report_.print(values, at.A, at.B, at.C, at.X, at.Y, at.Z);
    };
    for (z32s s = 0; s < sensorCount_; ++s) {
        report_.print("Sensor %d\tAffine", s + 1), print(records_[s].main.coordinate);
        report_.print("Sensor %d\tRigid", s + 1), print(records_[s].rigid.coordinate);
        report_.print("Sensor %d\tPose", s + 1), print(records_[s].nominal.coordinate);
    }
    for (const z32s i : {0, 1})
        report_.print("Body %d", i + 1), print(RvoGeomCommon_CoordinateParams(stage.plates[i]));
    report_.print("Axis X\t%9.4f\t%9.4f\n\n", 90., 0.);
    report_.print("Axis Y\t%9.4f\t%9.4f\n\n", 90., 90 - stage.lean);
    report_.print("\nThe calibration is done.\n\nRunning time (s):\t%9.3f\n\n", milliseconds / 1000);
}

void StageReport::printSensor(const StageRecord& record) const {
    const auto printTransform = [&](const char* title, const RvoTransform3D& pose) {
        report_.print("%s\n", title);
        for (const z64f* row = &pose.r00; row <= &pose.r20; row += 4)
            report_.print("\t%9.5f\t%9.5f\t%9.5f\t%9.4f\n", row[0], row[1], row[2], row[3]);
    };
    const struct {
        const char* title;
        const StagePose& pose;
    } blocks[] = {{"Sensor Affine", record.main}, {"Sensor Rigid", record.rigid}, {"Axes", record.axes},
                  {"Machine", record.sensor},     {"Pose", record.nominal},       {"Body1", record.plates[0]},
                  {"Body2", record.plates[1]}};
    for (const auto& [title, pose] : blocks) {
        const RvoCoordinate& at = pose.coordinate;
        printTransform(title, &pose == &record.nominal ? RvoGeomCommon_Transform3d(at) : pose.transform);
        report_.print("\n\t%9.4f\t%9.4f\t%9.4f\t%9.4f\t%9.4f\t%9.4f\n\n", at.X, at.Y, at.Z, at.A, at.B, at.C);
    }
    printTransform("Axes Affinity", record.directions);
    const zPoint3d64f y = axisY(record.directions); // how far each axis is off its own
    report_.print("\nAxis X Affinity\t%9.4f\t%9.4f\n", 0., 0.);
    report_.print("\nAxis Y Affinity\t%9.4f\t%9.4f\n", degreesBetween(std::hypot(y.z, y.x), y.y),
                  degreesBetween(y.x, y.z));
}
