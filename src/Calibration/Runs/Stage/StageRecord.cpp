#include "Calibration/Runs/Stage/StageRecord.h"

#include "Calibration/Runs/StoredPose.h"
#include "Platform/zThread.h"

void StageRecord::set(const Stage& stage, const StageSensor& found) {
    main = {RvoGeomCommon_SetAffineMatrix(found.main()), found.main()};
    sensor.set(found.pose);
    RvoTransform3D turn = rigidInverse(nominal.transform) * found.pose;
    turn.tx = turn.ty = turn.tz = 0;
    rigid.set(turn);
    nominal.coordinate = RvoGeomCommon_CoordinateParams(nominal.transform);
    nominal.coordinate.X = found.pose.tx;
    nominal.coordinate.Y = found.pose.ty;
    nominal.coordinate.Z = found.pose.tz;
    for (const z32s i : {0, 1}) plates[i].set(stage.plates[i]);
    axes.set(rigidInverse(stage.plates[0]));
    directions = transformOf({1, 0, 0}, stage.wayOfY(), {0, 0, 1});
}

namespace {

constexpr char root[] = "RvoSidePyramidSensorCal";

template <class Tree> void describe(Tree& tree, StageRecord& record) {
    tree.value("CalibTimeStamp", record.time);
    tree.optional("JobKey", record.jobKey);
    describeFrame(tree, "Affine", record.main);
    describePose(tree, "Rigid", record.rigid);
    describePose(tree, "Axes", record.axes);
    describePose(tree, "Machine", record.sensor);
    describePose(tree, "Define", record.nominal);
    describePose(tree, "Body1", record.plates[0]);
    describePose(tree, "Body2", record.plates[1]);
    describeTransform(tree, "AxisAffinity", record.directions);
    tree.array("Data", record.cells, anyCount);
}

}

zResult StageRecord::load(const char* path) {
    return loadRecord(path, root, *this, [](auto& tree, StageRecord& record) { describe(tree, record); });
}

zResult StageRecord::store(const char* path) {
    time = zDateTime_Now();
    return saveRecord(path, root, *this, [](auto& tree, StageRecord& record) { describe(tree, record); });
}
