// A program that jobs take for the mesh viewer, as long as the object lives.
#pragma once

#include "Platform/zFile.h"

#include <gtest/gtest.h>

#include <fstream>

class MeshViewer {
public:
    static constexpr char path[] = "c:/TeTools/Utilities/TervaneMeshViewer/TervaneMeshViewer.exe";

    MeshViewer() {
        EXPECT_EQ(zDirectory_Create("c:/TeTools/Utilities/TervaneMeshViewer"), 1);
        std::ofstream(static_cast<const char*>(NativePath(path))) << "can't be started";
    }
    ~MeshViewer() { zFile_Delete(path); }
    MeshViewer(const MeshViewer&) = delete;
};
