// The job's settings that the surface data have copies of, and how the copies follow them.
#include "DataManage/RVOElementSurfaceData.x.h"

RvoCopiedSettings::RvoCopiedSettings(RvoGlobalParams* job)
    : InvertY(RvoGlobalParams_InvertY(job)),
      IntensityOutputMode(RvoGlobalParams_IntensityOutputMode(job)),
      ResampleMode(RvoGlobalParams_ResampleMode(job)),
      RotationMode(RvoGlobalParams_RotationMode(job)),
      UseRightCoordSystem(RvoGlobalParams_UseRightCoordSystem(job)),
      WorkingResampleRate(RvoGlobalParams_WorkingResampleRate(job)),
      OutputResampleRate(RvoGlobalParams_OutputResampleRate(job)) {
    for (z32s i = 0; i < RvoGlobalParams_SurfaceOutputCount(job); ++i) {
        const RvoOutputItem* const output = RvoGlobalParams_SurfaceOutputItem(job, i, 0);
        if (output && output->Index >= 0 && output->Index < surfaceSlots)
            Outputs[z64u(output->Index)] = output->Type;
    }
}

// Numbers those that are switched on. Hosts that show no settings never ask for the list.
static zResult listOutputs(RvoGlobalParams* job) {
    if (!RvoGlobalParams_SurfaceOutputCount(job)) TRY(RvoGlobalParams_UpdateSurfaceOutMode(job, 1));
    return RvoGlobalParams_UpdateSurfaceOutMode(job, 0);
}

// An output without an item in the settings keeps what it has.
static zResult copyOutputs(RVOElementSurfaceData* surface) {
    RvoGlobalParams* const job = surface->GlobalParams;
    TRY(listOutputs(job));
    const z32s count = RvoGlobalParams_UsedSurfaceOutputCount(job);
    TRY(RVOElementSurfaceData_SetSurfaceOutCount(surface, count));
    for (z32s slot = 0; slot < count; ++slot)
        if (const RvoOutputItem* const output = RvoGlobalParams_SurfaceOutputItem(job, slot, 1))
            TRY(RVOElementSurfaceData_SetSurfaceOutMode(surface, output->Type, slot));
    return 1;
}

zResult copyJobSettings(RVOElementSurfaceData* surface) {
    TRY(copyOutputs(surface));
    const RvoCopiedSettings job(surface->GlobalParams);
    surface->Copied = job;
    surface->ParamsInvertY = job.InvertY;
    TRY(RVOElementSurfaceData_SetIntensityOutputMode(surface, job.IntensityOutputMode));
    TRY(RVOElementSurfaceData_SetResampleMode(surface, job.ResampleMode));
    TRY(RVOElementSurfaceData_SetWorkingResampleRate(surface, job.WorkingResampleRate));
    TRY(RVOElementSurfaceData_SetOutputResampleRate(surface, job.OutputResampleRate));
    return RVOElementSurfaceData_SetRotationTransform(surface, z32u(job.RotationMode),
                                                      job.UseRightCoordSystem);
}

zResult renewJobSettings(RVOElementSurfaceData* surface) {
    const auto modesOf = [=] {
        std::array<z32s, surfaceSlots> modes = {};
        for (z32s i = 0; i < surface->SurfaceOutCount; ++i) modes[i] = surface->SurfaceOuts[i].Mode;
        return modes;
    };
    const auto before = modesOf();
    TRY(copyJobSettings(surface));
    const auto now = modesOf();
    for (z32s i = 0; i < surfaceSlots; ++i) {
        if (now[i] == before[i]) continue; // it stays off when the host has switched it off
        TRY(RVOElementSurfaceData_SetSurfaceOutEnabled(surface, now[i] > 0, i));
        for (RvoSurfaceDataSensor& sensor : surface->sensors) {
            sensor.slots[i].clear();
            if (isHeightOutput(now[i]) && sensor.OutputSizeX > 0)
                TRY(blankOutput(surface, sensor.slots[i].SurfaceMap, sensor.OutputSizeY, sensor.OutputSizeX));
        }
    }
    return 1;
}

zResult followJobSettings(RVOElementSurfaceData* surface) {
    if (!surface->GlobalParams || !surface->Copied) return 1;
    TRY(listOutputs(surface->GlobalParams));
    const bool isSame = RvoCopiedSettings(surface->GlobalParams) == *surface->Copied;
    return isSame ? 1 : renewJobSettings(surface);
}
