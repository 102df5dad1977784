// Surface data with raw camera frames.
#pragma once

#include "DataManage/RVOElementSurfaceData.h"

#include <gtest/gtest.h>

// The surface data is still pending: until it is built, these tests are skipped. Take this away then.
#pragma weak RVOElementSurfaceData_Construct

class CameraFramesTest : public testing::Test {
protected:
    void SetUp() override {
        if (!RVOElementSurfaceData_Construct) GTEST_SKIP() << "surface data is pending";
        ASSERT_EQ(RVOElementSurfaceData_Construct(surface.out(), nullptr), 1);
    }

    // The bytes stay the caller's.
    void setFrame(std::string& bytes, int width, int height, int format, int colourFilter = 0, int camera = 0,
                  int frame = 0) {
        ASSERT_EQ(RVOElementSurfaceData_SetCameraImageBuffer(surface, bytes.data(), z32u(width), z32u(height),
                                                             z32u(format), z32u(colourFilter), camera, frame,
                                                             0),
                  1);
    }

    Owned<RVOElementSurfaceData> surface;
};
