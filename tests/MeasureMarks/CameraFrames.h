// Surface data with raw camera frames.
#pragma once

#include "DataManage/RVOElementSurfaceData.h"

#include <gtest/gtest.h>

class CameraFramesTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RVOElementSurfaceData_Construct(surface.out(), nullptr), 1); }

    // The bytes stay the caller's.
    void setFrame(std::string& bytes, int width, int height, int format, int colourFilter = 0, int camera = 0,
                  int frame = 0, int padding = 0) {
        ASSERT_EQ(RVOElementSurfaceData_SetCameraImageBuffer(surface, bytes.data(), z32u(width), z32u(height),
                                                             z32u(format), z32u(colourFilter), camera, frame,
                                                             z32u(padding)),
                  1);
    }

    Owned<RVOElementSurfaceData> surface;
};
