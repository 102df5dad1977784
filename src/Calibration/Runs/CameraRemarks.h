// What the user is told about a calibration of cameras.
#pragma once

#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"

#include <span>

class CameraRemarks {
public:
    // With several cameras each remark names its own.
    void begin(bool hasSeveralCameras) {
        remarks_.clear();
        namesCameras_ = hasSeveralCameras;
    }
    // Cameras count from 0 here, and from 1 in the text.
    zResult add(z32s camera, RvoMessageKind kind, const char* format, ...) Z_PRINTF(4, 5);
    // The remarks that weigh most become the message. Without any it stays as it is.
    zResult tell(RvoGlobalParams* params) const;

private:
    struct Remark {
        RvoMessageKind kind;
        z32u cameras; // a bit for each
        zText256 text;
    };
    Buffer<Remark> remarks_;
    bool namesCameras_ = false;
};

// "Picture 3", or "Pictures 3, 5, 8". Of many only the first ones.
void printNumbers(zText256& text, const char* word, std::span<const z32s> numbers);
