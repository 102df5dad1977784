#include "Library.h"

#include <atomic>
#include <set>
#include <thread>
#include <vector>

namespace {

TEST(TypeTest, EveryItemTypeHasItsOwnRecordAndSize) {
    struct {
        zType* type;
        z64s size;
    } const types[] = {
        {xxz8s_type, 1},         {xxz8u_type, 1},          {xxz16s_type, 2},         {xxz16u_type, 2},
        {xxz32s_type, 4},        {xxz32u_type, 4},         {xxz64s_type, 8},         {xxz64u_type, 8},
        {xxz32f_type, 4},        {xxz64f_type, 8},         {xxzChar_type, 1},        {xxzPointer_type, 8},
        {xxzPoint16s_type, 4},   {xxzPoint32s_type, 8},    {xxzPoint32f_type, 8},    {xxzPoint64f_type, 16},
        {xxzPoint3d16s_type, 6}, {xxzPoint3d32s_type, 12}, {xxzPoint3d32f_type, 12}, {xxzPoint3d64f_type, 24},
        {xxzRgb_type, 4},        {xxzArgb_type, 4},        {xxzText32_type, 32},     {xxzText64_type, 64},
        {xxzText256_type, 256}};
    std::set<zType*> seen;
    for (const auto& [type, size] : types) {
        EXPECT_EQ(zType_Size(type), size) << zType_Name(type);
        EXPECT_FALSE(zType_IsReference(type)) << zType_Name(type);
        EXPECT_TRUE(seen.insert(type).second) << zType_Name(type);
        EXPECT_NE(zBytes_GetType(z64u(size)), type) << "a plain block is no " << zType_Name(type);
    }
    for (zType* type : {xxzObject_type, xxzArray1_type, xxzArrayList_type, xxzString_type}) {
        EXPECT_EQ(zType_Size(type), 8) << zType_Name(type);
        EXPECT_TRUE(zType_IsReference(type)) << zType_Name(type);
    }
}

// Some hosts can't read exported data.
TEST(TypeTest, ItemTypesAreFoundByName) {
    for (zType* const type : {xxz16s_type, xxz8u_type, xxz32f_type, xxzPoint3d64f_type, xxzText256_type}) {
        zType* const found = zAssembly_FindType(xxSxlLib_assembly, zType_Name(type));
        EXPECT_EQ(found, type);
        Owned<zArray2> map;
        ASSERT_EQ(zArray2_Construct(map.out(), found, 3, 4, nullptr), 1);
        EXPECT_EQ(zArray_ItemSize(map), zType_Size(type));
    }
    EXPECT_NE(zAssembly_FindType(xxSxlLib_assembly, "RvoElement"), nullptr);
    for (const char* const name : {"z16", "Z16s", "zBytes", ""})
        EXPECT_EQ(zAssembly_FindType(xxSxlLib_assembly, name), nullptr) << name;
}

TEST(TypeTest, WorkersThatAskAtOnceGetTheSameRecordForASize) {
    constexpr int workers = 8, sizes = 2000;
    std::vector<std::vector<zType*>> found(workers, std::vector<zType*>(sizes));
    std::atomic<int> ready = 0;
    std::vector<std::thread> threads;
    for (auto& mine : found)
        threads.emplace_back([&] {
            for (++ready; ready < workers;) {
            }
            for (int i = 0; i < sizes; ++i) mine[i] = zBytes_GetType(z64u(i) * 7);
        });
    for (std::thread& thread : threads) thread.join();

    for (int i = 0; i < sizes; ++i) ASSERT_EQ(zType_Size(found[0][i]), i * 7);
    for (const auto& other : found) EXPECT_EQ(other, found[0]);
}

}
