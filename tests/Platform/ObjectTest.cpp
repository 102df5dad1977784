#include "Library.h"

namespace {

// A class of its own, so that assemblies can come and go beside the library's.
struct Probe : zObject {
    z32s refusal; // what the release answers instead of success
    z32s numbers[100];
};
zType* probeType = nullptr;
int releases = 0;

zResult releaseProbe(Probe* probe) {
    ++releases;
    return probe->refusal ? probe->refusal : 1;
}

zResult registerProbe(zAssembly* assembly, void*) {
    TRY(xzAssembly_AddClass(assembly, &probeType, "Probe", xxzObject_type, "zObject", sizeof(Probe)));
    return xzType_AddVMethod(probeType, zMethod_VRelease, reinterpret_cast<void (*)()>(releaseProbe),
                             "VRelease");
}

zResult refuse(zAssembly*, void*) { return -4711; }

Probe* makeProbe(zAlloc* allocator = nullptr) {
    zObject* made = nullptr;
    EXPECT_EQ(xzObject_Allocate(&made, probeType, allocator), 1);
    return static_cast<Probe*>(made);
}

class ObjectTest : public testing::Test {
protected:
    void SetUp() override {
        releases = 0;
        assembly = begin(&live);
        ASSERT_EQ(xzAssembly_AddType(assembly, registerProbe, "Probe"), 1);
    }
    void TearDown() override {
        if (live) xzObject_DestroyImpl(live);
    }
    static zAssembly* begin(zAssembly** itsLive) {
        zAssembly* made = nullptr;
        EXPECT_EQ(xzAssembly_ConstructInternal(&made, itsLive, "Probes", {{1, 2, 3, 4}}, {{6, 5, 2, 5}}), 1);
        return made;
    }

    zAssembly* assembly = nullptr;
    zAssembly* live = nullptr;
};
using AssemblyTest = ObjectTest;

TEST_F(AssemblyTest, LivesUntilTheLastReferenceGoesAndCanComeAgain) {
    EXPECT_EQ(xzAssembly_Finalize(assembly), 1);
    EXPECT_EQ(live, assembly);
    EXPECT_EQ(zObject_Share(live), 1);
    EXPECT_EQ(zObject_References(assembly), 2);

    EXPECT_EQ(xzObject_DestroyImpl(assembly), 1);
    EXPECT_EQ(zObject_References(live), 1);
    EXPECT_EQ(zAssembly_FindType(live, "Probe"), probeType);

    EXPECT_EQ(xzObject_DestroyImpl(assembly), 1);
    EXPECT_EQ(live, nullptr);
    EXPECT_EQ(probeType, nullptr);
    zObject* none = nullptr;
    EXPECT_LT(xzObject_Allocate(&none, probeType, nullptr), 0);
    EXPECT_EQ(none, nullptr);

    assembly = begin(&live);
    EXPECT_EQ(xzAssembly_AddType(assembly, registerProbe, "Probe"), 1);
    xzObject_DestroyImpl(makeProbe());
    EXPECT_EQ(releases, 1);
}

TEST_F(AssemblyTest, SeveralLiveAtOnceWithClassesOfTheirOwn) {
    zAssembly* otherLive = nullptr;
    zType* otherType = nullptr;
    zAssembly* other = begin(&otherLive);
    EXPECT_LT(xzAssembly_AddType(other, registerProbe, "Probe"), 0) << "the class is at home elsewhere";
    ASSERT_EQ(xzAssembly_AddClass(other, &otherType, "Probe", xxzObject_type, "zObject", sizeof(Probe)), 1);
    EXPECT_NE(otherType, probeType);

    EXPECT_EQ(xzObject_DestroyImpl(other), 1);
    EXPECT_EQ(otherType, nullptr);
    EXPECT_EQ(otherLive, nullptr);
    EXPECT_EQ(live, assembly);
    EXPECT_EQ(zAssembly_FindType(assembly, "Probe"), probeType);
    EXPECT_NE(probeType, nullptr);
}

TEST_F(AssemblyTest, AFailingRegistrationIsPassedUpAndTheHalfBuiltAssemblyCanBeDropped) {
    EXPECT_EQ(xzAssembly_AddType(assembly, refuse, "Refused"), -4711);
    EXPECT_EQ(zAssembly_FindType(assembly, "Refused"), nullptr);
    EXPECT_EQ(xzAssembly_VRelease(assembly), 1);
    EXPECT_EQ(live, nullptr);
    EXPECT_EQ(probeType, nullptr);
}

TEST_F(AssemblyTest, IsClosedOnceFinished) {
    zType* late = nullptr;
    EXPECT_EQ(xzAssembly_Finalize(assembly), 1);
    EXPECT_LT(xzAssembly_AddClass(assembly, &late, "Late", xxzObject_type, "zObject", sizeof(Probe)), 0);
    EXPECT_EQ(late, nullptr);
}

TEST_F(AssemblyTest, ObjectsMayOutliveIt) {
    Probe* probe = makeProbe();
    xzObject_DestroyImpl(assembly);
    assembly = begin(&live);
    ASSERT_EQ(xzAssembly_AddType(assembly, registerProbe, "Probe"), 1);
    EXPECT_EQ(xzCastClass_ObjectIs(probe, probeType), 1) << "the class is the same after a second start";
    xzObject_DestroyImpl(assembly);
    EXPECT_EQ(xzObject_DestroyImpl(probe), 1);
    EXPECT_EQ(releases, 1);
}

TEST(VersionTest, NeedsFourDottedNumbers) {
    zVersion version{};
    EXPECT_EQ(zVersion_Parse(&version, "6.50.0.65535"), 1);
    EXPECT_EQ(version.parts[0], 6);
    EXPECT_EQ(version.parts[1], 50);
    EXPECT_EQ(version.parts[2], 0);
    EXPECT_EQ(version.parts[3], 65535);
    for (const char* bad :
         {"", "1.2.3", "1.2.3.", "1.2.3.4.5", "1.2.3.4 ", "1. 2.3.4", "1.-2.3.4", "1.2.3.65536", "1,2,3,4"})
        EXPECT_LT(zVersion_Parse(&version, bad), 0) << bad;
    EXPECT_EQ(version.parts[3], 65535);
}

TEST_F(ObjectTest, StartsZeroedWithOneReference) {
    Probe* probe = makeProbe();
    for (const z32s number : probe->numbers) ASSERT_EQ(number, 0);
    EXPECT_EQ(zObject_References(probe), 1);
    EXPECT_EQ(zObject_Size(probe), z64s(sizeof(Probe)));
    xzObject_DestroyImpl(probe);
}

TEST_F(ObjectTest, IsReleasedOnceByTheLastReferenceWhichAnswersWithItsStatus) {
    Probe* probe = makeProbe();
    probe->refusal = -12;
    zObject_Share(probe);
    EXPECT_EQ(xzObject_DestroyImpl(probe), 1);
    EXPECT_EQ(releases, 0);
    EXPECT_EQ(xzObject_DestroyAndClear(&probe), -12);
    EXPECT_EQ(probe, nullptr);
    EXPECT_EQ(xzObject_DestroyAndClear(&probe), 1);
    EXPECT_EQ(releases, 1);
}

TEST_F(ObjectTest, InheritsTypeAndReleaseOfItsBase) {
    struct Child : Probe {
        z64f more;
    };
    zType* childType = nullptr;
    ASSERT_EQ(xzAssembly_AddClass(assembly, &childType, "Child", probeType, "Probe", sizeof(Child)), 1);
    zObject* child = nullptr;
    ASSERT_EQ(xzObject_Allocate(&child, childType, nullptr), 1);
    Probe* probe = makeProbe();

    EXPECT_EQ(xzCastClass_ObjectIs(child, childType), 1);
    EXPECT_EQ(xzCastClass_ObjectIs(child, probeType), 1);
    EXPECT_EQ(xzCastClass_ObjectIs(child, xxzObject_type), 1);
    EXPECT_EQ(xzCastClass_ObjectIs(child, xxzArray1_type), 0);
    EXPECT_EQ(xzCastClass_ObjectIs(probe, childType), 0);
    EXPECT_EQ(zType_Overrides(childType, zMethod_VRelease), 0);
    xzObject_DestroyImpl(child);
    xzObject_DestroyImpl(probe);
    EXPECT_EQ(releases, 2);
}

// ---- construction

struct Keeper : zObject {
    Owned<zString> text;
    z32s number = 42;
};
zType* keeperType = nullptr;

}
template <> struct ClassRecord<Keeper> {
    static zType* type() { return keeperType; }
};
namespace {

TEST_F(ObjectTest, AFailingInitialiserMayReleaseWhatItMadeItself) {
    const auto release = reinterpret_cast<void (*)()>(releaseFields<Keeper>);
    ASSERT_EQ(xzAssembly_AddClass(assembly, &keeperType, "Keeper", xxzObject_type, "zObject", sizeof(Keeper)),
              1);
    ASSERT_EQ(xzType_AddVMethod(keeperType, zMethod_VRelease, release, "VRelease"), 1);
    Owned<zString> text;
    ASSERT_EQ(zString_Construct(text.out(), "shared", nullptr), 1);

    Keeper* keeper = nullptr;
    for (const bool releasesItself : {false, true}) {
        zObject_Share(text);
        EXPECT_EQ(construct(&keeper, nullptr,
                            [&](Keeper& made) -> zResult {
                                EXPECT_EQ(made.number, 42);
                                made.text.reset(text);
                                if (releasesItself) releaseFields(&made);
                                return -5;
                            }),
                  -5);
        EXPECT_EQ(keeper, nullptr);
        EXPECT_EQ(zObject_References(text), 1);
    }
}

TEST(BufferTest, AddedItemsAreZeroAlsoInStorageUsedBefore) {
    Buffer<z32s> buffer;
    for (const z64s count : {10, 4, 9, 500}) {
        const z64s kept = std::min(buffer.size(), count);
        ASSERT_EQ(buffer.resize(count), 1);
        for (z64s i = 0; i < count; ++i) EXPECT_EQ(buffer[i], i < kept ? 7 : 0) << count << " " << i;
        std::fill(buffer.begin(), buffer.end(), 7);
    }
    EXPECT_LT(buffer.resize(-1), 0);
    EXPECT_EQ(buffer.size(), 500);
}

// ---- wrong objects

z32s reportedLine = 0;
void* replacement = nullptr;
void* report(void*, const char*, z32s line) {
    reportedLine = line;
    return replacement;
}

TEST_F(ObjectTest, AWrongObjectIsReportedAndReplacedByWhatTheHandlerGives) {
    Owned<zArray1> right;
    Owned<zArray2> wrong;
    ASSERT_EQ(makeArray<z32s>(right, 3), 1);
    ASSERT_EQ(makeMap<z32s>(wrong, 3, 3), 1);
    xzBaseLib_SetCastFailHandler(report);

    auto* array = reinterpret_cast<zArray1*>(wrong.get());
    replacement = right.get();
    EXPECT_TRUE(isObject(array, "file", 12));
    EXPECT_EQ(array, right.get());
    EXPECT_EQ(reportedLine, 12);

    array = reinterpret_cast<zArray1*>(wrong.get());
    replacement = nullptr;
    EXPECT_FALSE(isObject(array, "file", 13));

    array = nullptr;
    EXPECT_FALSE(isObject(array, "file", 14));
    EXPECT_EQ(reportedLine, 13) << "a null object is no mistake";
    EXPECT_EQ(xzBaseLib_SetCastFailHandler(nullptr), report);
}

// ---- allocators

struct CountingAllocator : zAlloc {
    int blocks = 0;
    int made = 0;

    CountingAllocator()
        : zAlloc{[](zAlloc* self, z64u size) {
                     auto* counts = static_cast<CountingAllocator*>(self);
                     ++counts->blocks, ++counts->made;
                     return std::calloc(1, size);
                 },
                 [](zAlloc* self, void* memory) {
                     --static_cast<CountingAllocator*>(self)->blocks;
                     std::free(memory);
                 }} {}
};

TEST_F(ObjectTest, AnObjectAndItsStorageComeFromTheObjectsAllocator) {
    CountingAllocator allocator;
    Owned<Probe> probe(makeProbe(&allocator));
    Owned<zArray2> map;
    Owned<zArrayList> list;
    Owned<zString> text;
    EXPECT_EQ(zArray2_Construct(map.out(), xxz16s_type, 20, 30, &allocator), 1);
    EXPECT_EQ(zArrayList_Construct(list.out(), xxz64s_type, 1, &allocator), 1);
    EXPECT_EQ(zString_Construct(text.out(), "text", &allocator), 1);
    EXPECT_EQ(allocator.blocks, 7);
    EXPECT_EQ(zObject_Allocator(list), &allocator);

    for (z64s i = 0; i < 100; ++i) zArrayList_Add(list, &i);
    zString_Set(text, std::string(1000, 'x').c_str());
    EXPECT_GT(allocator.made, 7);
    EXPECT_EQ(allocator.blocks, 7);

    probe.reset(), map.reset(), list.reset(), text.reset();
    EXPECT_EQ(allocator.blocks, 0);
}

}
