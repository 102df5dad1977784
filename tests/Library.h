// What every test program of the library needs.
#pragma once

#include "ElementTree/SxlLib.h"
#include "Platform/Class.h"

#include <gtest/gtest.h>

// Brings the library up before the first test of a program and takes it down after the last one.
class LibraryIsUp : public testing::Environment {
public:
    void SetUp() override {
        zAssembly* assembly = nullptr;
        ASSERT_EQ(SxlLib_Construct(&assembly), 1);
    }
    void TearDown() override { EXPECT_EQ(xzObject_DestroyImpl(xxSxlLib_assembly), 1); }
};

inline testing::Environment* const libraryIsUp = testing::AddGlobalTestEnvironment(new LibraryIsUp);
