// Surface data with an output slot, and a folder for its input files.
#pragma once

#include "DataManage/SurfaceFixture.h"
#include "Maps.h"
#include "Scratch.h"

#include "InfoManage/Job/RvoGlobalParams.x.h"
#include "InputManage/RVOElementInputFiles.h"
#include "Platform/Pixels.h"

class InputFixture : public SurfaceFixture {
protected:
    // Gives both slots the mode but enables only slot 1, the one output() reads. Code that looks
    // at the first slot alone would find it disabled.
    void useOutput(z32s mode) {
        params->block.UsedSurfaceOutputCount = 2;
        RVOElementSurfaceData_SetSurfaceOutCount(surface, 2);
        for (z32s slot = 0; slot < 2; ++slot) {
            RVOElementSurfaceData_SetSurfaceOutMode(surface, mode, slot);
            RVOElementSurfaceData_SetSurfaceOutEnabled(surface, slot == 1, slot); // the first one is off
        }
    }
    zArray2* output() { return RVOElementSurfaceData_SurfaceOutputMap(surface, 1); }
    std::string message() {
        const std::string text = RvoGlobalParams_ErrorMessage(params);
        // Cuts off everything up to the bracket and its three spaces, four characters in all: "[x]
        // text" becomes "text".
        return text.substr(text.find("]   ") + 4);
    }
    // Marks just the first pixel of row 1, which is also the one greyOf() looks at, so a grey
    // value is enough to tell files apart.
    void writeImage(const std::string& name, z8u grey) {
        Owned<zImage> image;
        ASSERT_EQ(zImage_Construct(image.out(), typeOf<z8u>(), 5, 3, nullptr), 1);
        *pixelsOf<z8u>(image).row(1) = grey;
        ASSERT_EQ(zImage_Export(image, scratch.path(name).c_str()), 1);
    }
    // Of the output image of camera 0; -1 without one.
    z32s greyOfCamera() { return greyOf(RVOElementSurfaceData_CameraOutputImage(surface, 0)); }
    static z32s greyOf(const zImage* image) { return image ? *pixelsOf<z8u>(image).row(1) : -1; }

    Scratch scratch;
};

// With the list of the folder's files.
class InputFilesFixture : public InputFixture {
protected:
    void SetUp() override {
        // Has to run first, because the parameters handed to the file list below come from the
        // base fixture.
        InputFixture::SetUp();
        ASSERT_EQ(RVOElementInputFiles_Construct(files.out(), nullptr), 1);
        RVOElementInputFiles_SetGlobalParams(files, params);
        RVOElementInputFiles_SetDataPath(files, scratch.path().c_str());
        // Sets the 17 low bits, so the list isn't narrowed to a single type.
        RVOElementInputFiles_SetInputFileType(files, 0x1FFFF);
    }

    Owned<RVOElementInputFiles> files;
};
