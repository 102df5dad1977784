// What a camera says about a picture in its file.
#pragma once

#include "Platform/zBase.h"

enum RvoJpgInfoFlag : z32u {
    RvoJpgInfo_FocalLength = 1,
    RvoJpgInfo_Exposure = 2,
    RvoJpgInfo_Aperture = 4,
    RvoJpgInfo_Distance = 8,
    RvoJpgInfo_PixelSize = 16,
    RvoJpgInfo_Camera = 32
};

struct RvoJpgInfo {
    zText64 camera;   // make and model
    z64f focalLength; // mm
    z64f exposure;    // s
    z64f aperture;    // f-number
    z64f distance;    // m, of the subject
    z64f pixelSize;   // mm, estimated
    z32u flags;       // RvoJpgInfoFlag of every field that holds something
};
