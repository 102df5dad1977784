// What users see of an alignment around a turning table: its protocol, and a map of deviations.
#pragma once

#include "Calibration/Runs/TurningTable/TurningChain.h"
#include "Platform/zThread.h"

class TurningProtocol {
public:
    // Round bodies are shown by how they are tilted, others by three angles.
    TurningProtocol(const char* path, RvoGlobalParams* params, bool isRound, z32s pixelStep)
        : report_(path, params), isRound_(isRound), pixelStep_(pixelStep) {}

    void beginTable(const AlignedSensor& sensor);
    void printStep(const AlignedSensor& sensor, const TurningFit& fit);
    void printSummary(const AlignedSensor& sensor) const;
    void printError(const char* error) const { report_.print("\n\n%s\n\n", error); }

private:
    void printPose(const RvoCoordinate& at) const;

    const CalibrationReport report_;
    const bool isRound_;
    const z32s pixelStep_;
    const z64u started_ = zTimer_Now();
    z32s step_ = 0;
};

// How far the pixels lie off the body: the sensors side by side, in steps of the height.
zResult showDeviations(RVOElementSurfaceData* surface, std::span<const AlignedSensor> sensors);
