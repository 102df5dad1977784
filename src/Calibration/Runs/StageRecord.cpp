#include "Calibration/Runs/StageRecord.h"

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
    const auto values = [&](const char* block, const char* kind, auto& names, z64f* value) {
        for (const char* const name : names) {
            zText64 key = "";
            zStrPrintf(key, sizeof key, "%s\\%s\\%s", block, kind, name);
            tree.value(key, *value++);
        }
    };
    const auto transform = [&](const char* block, RvoTransform3D& pose) {
        constexpr const char* names[] = {"xx", "xy", "xz", "xt", "yx", "yy",
                                         "yz", "yt", "zx", "zy", "zz", "zt"};
        values(block, "Transform", names, &pose.r00);
    };
    const auto pose = [&](const char* block, StagePose& pose) {
        constexpr const char* names[] = {"X", "Y", "Z", "A", "B", "C"};
        transform(block, pose.transform);
        values(block, "Coordinate", names, &pose.coordinate.X);
    };
    tree.value("CalibTimeStamp", record.time);
    pose("Affine", record.main);
    pose("Rigid", record.rigid);
    pose("Axes", record.axes);
    pose("Machine", record.sensor);
    pose("Define", record.nominal);
    pose("Body1", record.plates[0]);
    pose("Body2", record.plates[1]);
    transform("AxisAffinity", record.directions);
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
