#pragma once

#include "DataManage/OutputSlots.h"
#include "ProfileGeometry/Roughness/RvoRoughnessItem.h"

enum class AreaStage { Extracted, Formless, Rough };

struct RvoRoughnessItem : zObject {
    z64f meanBackground = 0, squareBackground = 0, factor = 1;

    // The last run. Heights count in steps.
    bool isMeasured = false;
    z64f mean = 0, square = 0; // corrected; mm
    zPoint3d64f scale = {}, offset = {};
    Owned<zArray2> heights, mask;          // z32s, z16s: 1 where the surface was measured
    Buffer<z32f> formless, rough;          // without gaps
    bool hasForm = false, hasGaps = false; // the form wasn't asked to go; gaps are shown

    // Steps of 16 bits; larger heights get coarser ones.
    zResult pack(RvoJobQueue* queue, AreaStage stage, OutputMap& output) const;
};
