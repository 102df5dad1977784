// The protocol of a calibration at a stage: each sensor with the axes, then with the turn, then all together.
#pragma once

#include "Calibration/Runs/Stage/StageRecord.h"
#include "InfoManage/Job/CalibrationReport.h"

enum class StageStep { Axes, Turn, All };

class StageReport {
public:
    StageReport(const CalibrationReport& report, StageStep step, z32s sensor, const StageRecord* records,
                z32s sensorCount)
        : report_(report), step_(step), sensor_(sensor), records_(records), sensorCount_(sensorCount) {}

    void printHead() const;
    void printStep(const Stage& stage, const PoseFit& fit) const;
    void printResult(const Stage& stage, z64f deviation, const char* now, z64f milliseconds) const;

private:
    void printAxes(const Stage& stage) const;
    void printTurn(const Stage& stage) const;
    void printAll(const Stage& stage) const;
    void printSensor(const StageRecord& record) const;

    const CalibrationReport& report_;
    StageStep step_;
    z32s sensor_;
    const StageRecord* records_;
    z32s sensorCount_;
};
