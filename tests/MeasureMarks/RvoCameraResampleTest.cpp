// Meshes coloured from the picture of a camera that looks down at them.
#include "MeshData/Meshes.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeasureMarks/CameraFrames.h"
#include "MeasureMarks/RvoCameraResample.h"
#include "Platform/Pixels.h"

namespace {

constexpr z64f distance = 400, focalLength = 12;
constexpr z32s side = 100; // of the meshes, in mm; the camera stands above their middle

class CameraResampleTest : public CameraFramesTest {
protected:
    // The height at each whole millimetre. A pixel of the camera sees so many millimetres of the ground.
    template <class Height>
    void texture(z32s width, z32s height, z32s format, z64f pixel, Height&& heightAt) {
        ASSERT_EQ(RvoGlobalParams_Construct(params.out(), nullptr), 1);
        ASSERT_EQ(RvoSensorConfig_Construct(config.out(), nullptr), 1);
        RvoSensorConfig_SetGlobalParams(config, params);
        RVOElementSurfaceData_SetGlobalParams(surface, params);
        RVOElementSurfaceData_SetRvoSensorConfig(surface, config);
        const z64f size = pixel * focalLength / distance;
        RvoSensorConfig_SetCameraScale(config, 0, {size, size, focalLength});
        RvoSensorConfig_SetCameraSizeX(config, 0, width);
        RvoSensorConfig_SetCameraSizeY(config, 0, height);
        RvoSensorConfig_SetCameraCenterR(config, 0, distance);
        RvoSensorConfig_SetCameraRigidCoord(config, 0, {.X = side / 2.0, .Y = side / 2.0});
        RvoSensorConfig_SetAxisUsed(config, RvoAxisSlot_Y, 1);
        RvoSensorConfig_SetFrameProfileStartPosition(config, 0, RvoAxisSlot_Y, travel);
        RvoSensorConfig_SetFrameProfileEndPosition(config, 0, RvoAxisSlot_Y, travel);
        for (z32s i = 0; i < width * height; ++i)
            bytes.append(format == zPixelFormat_Grey8 ? 1 : 4, greyAt(i));
        setFrame(bytes, width, height, format);

        mesh = gridMesh(side + 1, side + 1, heightAt);
        ASSERT_EQ(RvoGeomBcd_InitTextureUV(mesh), 1);
        ASSERT_EQ(RvoGeomBcd_SetVertexNormal(mesh, 1), 1);
        ASSERT_EQ(RvoCameraResample_Construct(resample.out(), nullptr), 1);
        RvoCameraResample_SetSurface(resample, surface);
        RvoCameraResample_SetSensorConfig(resample, config);
        ASSERT_EQ(RvoCameraResample_Setup(resample, 0), 1);
        ASSERT_EQ(RvoCameraResample_AddMeshTexture(resample, mesh, 0), 1);
    }
    static char greyAt(z32s pixel) { return char(pixel * 7 % 251); }
    bool isColoured(z32s x, z32s y) const {
        return items<zPoint32f>(RvoGeomBcd_TextureUV(mesh))[y * (side + 1) + x].x > 0;
    }

    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
    Owned<RvoCameraResample> resample;
    Owned<RvoGeomBcd> mesh;
    std::string bytes;
    z64f travel = 0; // of the stage, where the picture was taken
};

// A dome as steep as 64 degrees, and a wall that hides what lies behind it.
TEST_F(CameraResampleTest, ColoursSteepSidesButNothingHidden) {
    constexpr z64f radius = 28, steepest = 25;
    constexpr z32s wall = 85, wallEnd = 88; // the camera sees the ground again behind it from x = 92 on
    const auto fromTop = [](z32s x, z32s y) { return std::hypot(x - 45, y - 50); };
    texture(1700, 1600, zPixelFormat_Bgrx, 0.18, [&](z32s x, z32s y) {
        const z64f r = fromTop(x, y);
        if (r < steepest) return std::sqrt(radius * radius - r * r);
        return x >= wall && x <= wallEnd ? 40.0 : 0.0;
    });
    z32s dark = 0, hidden = 0;
    for (z32s y = 0; y <= side; ++y)
        for (z32s x = 0; x <= side; ++x) {
            dark += fromTop(x, y) < steepest - 1 && !isColoured(x, y);
            hidden += x > wallEnd && x < 92 && isColoured(x, y);
        }
    EXPECT_EQ(dark, 0);
    EXPECT_EQ(hidden, 0);
}

// Thin fins, whose sides have no vertices between top and ground. The ground shows right up to them, and
// again where the lower one's shadow ends, which is narrower than 8 pixels.
TEST_F(CameraResampleTest, ColoursNothingBehindSteepSides) {
    struct Fin {
        z32s height, shadowEnd; // its top appears at 88.9 and 87.2
    };
    constexpr z32s place = 85, farPlace = 15;
    for (const Fin& fin : {Fin{40, 88}, {24, 87}}) {
        SCOPED_TRACE(fin.height);
        texture(1700, 1600, zPixelFormat_Bgrx, 0.18,
                [&](z32s x, z32s) { return x == place || x == farPlace ? fin.height : 0; });
        z32s hidden = 0, dark = 0;
        for (z32s y = 0; y <= side; ++y) {
            for (z32s x = place + 1; x <= fin.shadowEnd; ++x)
                hidden += isColoured(x, y) + isColoured(side - x, y);
            for (z32s x = farPlace + 1; x < place; ++x) dark += !isColoured(x, y);
            for (z32s x = fin.shadowEnd + 1; x <= side; ++x) dark += !isColoured(x, y);
        }
        EXPECT_EQ(hidden, 0);
        EXPECT_EQ(dark, 0);
    }
}

TEST_F(CameraResampleTest, GreyPicturesGiveGreyColours) {
    for (const z32s width : {60, 140}) { // the mesh fills the first one
        SCOPED_TRACE(width);
        bytes.clear();
        texture(width, width - 10, zPixelFormat_Grey8, 1, [](z32s, z32s) { return 0.0; });
        Owned<zImage> image;
        ASSERT_EQ(RvoCameraResample_OutputImage(resample, image.out(), 1), 1);
        const Map<zArgb> colours = pixelsOf<zArgb>(image);
        ASSERT_TRUE(colours);
        const zPoint32f seen = items<zPoint32f>(RvoGeomBcd_TextureUV(mesh))[50 * (side + 1) + 50];
        const char grey = greyAt((width - 10) / 2 * width + width / 2);
        const zArgb colour = colours.at(z64s(seen.y), z64s(seen.x));
        EXPECT_EQ(colour.blue, z8u(grey));
        EXPECT_EQ(colour.green, z8u(grey));
        EXPECT_EQ(colour.red, z8u(grey));
    }
}

// The camera has moved with the stage, and sees each point where it saw an earlier one before.
TEST_F(CameraResampleTest, CountsTheWayOfTheStage) {
    z8u greys[2];
    for (const z32s i : {0, 1}) {
        travel = 10 * i;
        bytes.clear();
        texture(140, 130, zPixelFormat_Grey8, 1, [](z32s, z32s) { return 0.0; });
        Owned<zImage> image;
        ASSERT_EQ(RvoCameraResample_OutputImage(resample, image.out(), 1), 1);
        const zPoint32f seen = items<zPoint32f>(RvoGeomBcd_TextureUV(mesh))[(40 + 10 * i) * (side + 1) + 50];
        greys[i] = pixelsOf<zArgb>(image).at(z64s(seen.y), z64s(seen.x)).blue;
    }
    EXPECT_EQ(greys[0], greys[1]);
    EXPECT_NE(greys[0], z8u(greyAt(65 * 140 + 70))); // of the middle
}

}
