/*
 * Checks a file that collects sensor calibrations, each a 20-byte header followed by a data block.
 * SetFileName comes first: it creates the file, keeps a current one or replaces an old one. Blocks
 * are then added and found by model and serial number, or listed by FillIndexArray and loaded by
 * their place in that index. Adding and finding give 1 for success, 0 for nothing stored or found,
 * and less for a failure. The tests also read the file itself through `scratch`, as a good result
 * alone doesn't prove what was written.
 */
#include "Library.h"
#include "Scratch.h"

#include "Utilities/Files/RvoHuffmanCode.h"
#include "Utilities/Files/RvoSystemPool.h"

#include <algorithm>
#include <csignal>
#include <cstring>

#if !defined(_WIN32)
#include <sys/resource.h>
#endif

namespace {

constexpr z32s qaModel = 2701, otherQaModel = 2702, qbModel = 3702, qcModel = 5701;
// Sizes in bytes: a pool with one small block takes 332 + 20 + 1192 = 1544.
constexpr size_t emptyPool = 332, qaSize = 1192, qbSize = 15376, headerSize = 20;

class SystemPoolTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoSystemPool_Construct(pool.out(), nullptr), 1);
        ASSERT_EQ(RvoSystemPool_SetFileName(pool, scratch.path("pool").c_str()), 1);
    }
    // `block` copies 32 bytes from here, so the text needs at least 31 characters before its null.
    // Tests replace it to get a newer calibration.
    const char* time = "2024.03.01 10:00:00            ";
    Owned<zArray1> block(z32s model, z32s serial, z8u filling, size_t size) {
        Owned<zArray1> made;
        EXPECT_EQ(makeArray<z8u>(made, z64s(size)), 1);
        const Items<z8u> bytes = itemsOf<z8u>(made.get());
        std::fill(bytes.begin(), bytes.end(), filling);
        // The model, serial number and time overwrite parts of the filling. The place of the time
        // depends on the kind of block: in the larger one, 15344 + 32 ends exactly at its 15376
        // bytes.
        std::memcpy(bytes.data + 4, &model, 4);
        std::memcpy(bytes.data + 8, &serial, 4);
        const size_t timeStamp = model < 3000 ? 1156 : 15344;
        std::memcpy(bytes.data + timeStamp, time, 32);
        return made;
    }
    zResult add(z32s model, z32s serial, z8u filling) {
        return RvoSystemPool_AddSensorCalibration(
            pool, block(model, serial, filling, model < 3000 ? qaSize : qbSize), model);
    }
    // The filling of the block found, 0 for none.
    z32s find(z32s model, z32s serial, zBool serialOnly) {
        Owned<zArray1> found;
        const zResult status =
            RvoSystemPool_FindSensorCalibration(pool, found.out(), model, serial, serialOnly);
        const Items<z8u> bytes = itemsOf<z8u>(found.get());
        EXPECT_EQ(bytes.count, status == 1 ? z64s(model < 3000 ? qaSize : qbSize) : 0);
        // Byte 20 lies behind the serial number and before the time, so it still holds the filling
        // that tells blocks apart. A failure comes back as its own status.
        return status == 1 ? bytes[20] : status;
    }
    size_t fileSize() const { return scratch.read("pool").size(); }

    Scratch scratch;
    Owned<RvoSystemPool> pool;
};

TEST_F(SystemPoolTest, KeepsEachSensorOnce) {
    EXPECT_EQ(scratch.read("pool"),
              std::string("TRV_SYS_2.0\0\x14\0\0\0\xe8\0\0\0", 20) + std::string(312, '\0'));
    EXPECT_EQ(find(qaModel, 12345, 0), 0);
    EXPECT_EQ(add(qaModel, 12345, 7), 1);
    EXPECT_EQ(fileSize(), emptyPool + headerSize + qaSize);
    // The same sensor and time again: reported as done, but the first block stays, as the 7 below
    // shows. A model that the pool doesn't take gives 0.
    EXPECT_EQ(add(qaModel, 12345, 8), 1);
    EXPECT_EQ(add(qcModel, 12346, 8), 0);
    EXPECT_EQ(fileSize(), emptyPool + headerSize + qaSize);

    EXPECT_EQ(find(qaModel, 12345, 1), 7);
    EXPECT_EQ(find(qaModel, 54321, 0), 7); // any sensor of the model
    EXPECT_EQ(find(qaModel, 54321, 1), 0);
    EXPECT_EQ(find(otherQaModel, 54321, 0), 0);
}

TEST_F(SystemPoolTest, GivesTheLastCalibrationOfASensor) {
    ASSERT_EQ(add(qaModel, 1, 7), 1);
    ASSERT_EQ(add(qbModel, 2, 8), 1);
    // A different time makes a new calibration, so the next two blocks are stored although their
    // sensors are known.
    time = "2024.09.14 08:30:00            ";
    ASSERT_EQ(add(qaModel, 1, 17), 1);
    ASSERT_EQ(add(qbModel, 2, 18), 1);
    const size_t size = fileSize();
    ASSERT_EQ(add(qaModel, 1, 27), 1); // the same calibration
    EXPECT_EQ(fileSize(), size);
    EXPECT_EQ(find(qaModel, 1, 1), 17);
    EXPECT_EQ(find(qaModel, 5, 0), 17);
    EXPECT_EQ(find(qbModel, 2, 1), 18);
}

TEST_F(SystemPoolTest, TellsSensorsApartThatTheRecordHeadersDoNot) {
    // The same number in two series, and numbers that differ above their lowest 24 bits.
    EXPECT_EQ(add(qaModel, 5, 1), 1);
    EXPECT_EQ(add(qbModel, 5, 2), 1);
    // 5 + 2^24 = 16777221 has the same lowest 24 bits as 5. 9000000 lies above 2^23, so the
    // highest of its 24 bits is set.
    EXPECT_EQ(add(qaModel, 5 + (1 << 24), 3), 1);
    EXPECT_EQ(add(qaModel, 9000000, 4), 1);
    const size_t size = fileSize();
    EXPECT_EQ(add(qaModel, 9000000, 5), 1);
    EXPECT_EQ(fileSize(), size);
    EXPECT_EQ(find(qaModel, 5, 1), 1);
    EXPECT_EQ(find(qbModel, 5, 1), 2);
    EXPECT_EQ(find(qaModel, 5 + (1 << 24), 1), 3);
    EXPECT_EQ(find(qaModel, 9000000, 1), 4);
}

TEST_F(SystemPoolTest, LoadsWhatItsIndexNames) {
    ASSERT_EQ(add(qbModel, 1, 11), 1);
    ASSERT_EQ(add(qaModel, 2, 22), 1);
    EXPECT_EQ(RvoSystemPool_FillIndexArray(pool), 1);
    // Filling again replaces the index; the records must not be listed twice.
    EXPECT_EQ(RvoSystemPool_FillIndexArray(pool), 1);
    const Items<RvoCalIndexEntry> entries = itemsOf<RvoCalIndexEntry>(RvoSystemPool_IndexArray(pool));
    ASSERT_EQ(entries.count, 2);
    // Positions point at the blocks, behind their headers: 332 + 20 = 352, then 352 + 15376 + 20 =
    // 15748.
    EXPECT_EQ(entries[0].position, emptyPool + headerSize);
    EXPECT_EQ(entries[1].position, emptyPool + headerSize + qbSize + headerSize);
    EXPECT_EQ(entries[1].sensorId, 2);

    // LoadItems gives the model of what it loaded, or 0 for a number outside the index.
    EXPECT_EQ(RvoSystemPool_LoadItems(pool, 1), qaModel);
    EXPECT_EQ(itemsOf<z8u>(RvoSystemPool_CalibrationParams(pool))[20], 22);
    EXPECT_EQ(RvoSystemPool_LoadItems(pool, 0), qbModel);
    EXPECT_EQ(itemsOf<z8u>(RvoSystemPool_CalibrationParams(pool)).count, z64s(qbSize));
    EXPECT_EQ(RvoSystemPool_LoadItems(pool, -1), 0);
    EXPECT_EQ(RvoSystemPool_LoadItems(pool, 2), 0);

    // The cut leaves 80 bytes of the first block, and such a rest must not pass as loaded.
    scratch.write("pool", scratch.read("pool").substr(0, emptyPool + 100)); // the index is out of date now
    EXPECT_LT(RvoSystemPool_LoadItems(pool, 0), 1);
}

TEST_F(SystemPoolTest, RenewsOldFilesAndLeavesPoolsAlone) {
    ASSERT_EQ(add(qaModel, 1, 1), 1);
    const std::string kept = scratch.read("pool");
    EXPECT_EQ(RvoSystemPool_SetFileName(pool, scratch.path("pool").c_str()), 1);
    EXPECT_EQ(scratch.read("pool"), kept);

    EXPECT_EQ(RvoSystemPool_FillIndexArray(pool), 1);
    EXPECT_EQ(zArrayList_Count(RvoSystemPool_IndexArray(pool)), 1);

    std::string old = kept;
    // Byte 12 holds 20 in a current pool; with 19 the file counts as old.
    old[12] = 19;
    scratch.write("pool", old);
    // An old file is neither read nor written until it is named again. These calls give 0 instead
    // of a failure, and the index filled before is emptied.
    EXPECT_EQ(find(qaModel, 1, 1), 0);
    EXPECT_EQ(RvoSystemPool_FillIndexArray(pool), 0);
    EXPECT_EQ(zArrayList_Count(RvoSystemPool_IndexArray(pool)), 0);
    EXPECT_EQ(add(qaModel, 2, 2), 0);
    EXPECT_EQ(scratch.read("pool"), old);
    // Naming the file again moves the old one aside under a longer name and starts an empty pool.
    EXPECT_EQ(RvoSystemPool_SetFileName(pool, scratch.path("pool").c_str()), 1);
    EXPECT_EQ(fileSize(), emptyPool);
    std::string aside; // its sensors aren't lost
    for (const auto& entry : std::filesystem::directory_iterator(scratch.path()))
        if (const std::string name = entry.path().filename().string(); name != "pool") aside = name;
    EXPECT_EQ(aside.substr(0, 6), "pool.2");
    EXPECT_EQ(scratch.read(aside), old);
}

TEST_F(SystemPoolTest, HalfARecordSpoilsNoOther) {
    ASSERT_EQ(add(qaModel, 1, 1), 1);
    const size_t whole = fileSize();
    ASSERT_EQ(add(qaModel, 2, 2), 1);
    // The second record keeps its header and 480 bytes of its block. The next add must write over
    // this rest, so that the file ends with two whole records.
    scratch.write("pool", scratch.read("pool").substr(0, whole + 500)); // as a full disk leaves it
    ASSERT_EQ(add(qaModel, 3, 3), 1);
    EXPECT_EQ(find(qaModel, 1, 1), 1);
    EXPECT_EQ(find(qaModel, 2, 1), 0);
    EXPECT_EQ(find(qaModel, 3, 1), 3);
    const size_t size = fileSize();
    EXPECT_EQ(size, whole + headerSize + qaSize);
    ASSERT_EQ(add(qaModel, 3, 4), 1);
    EXPECT_EQ(fileSize(), size);

    // An empty file is no pool yet; naming it makes it one.
    scratch.write("pool", "");
    ASSERT_EQ(RvoSystemPool_SetFileName(pool, scratch.path("pool").c_str()), 1);
    EXPECT_EQ(add(qaModel, 4, 4), 1);
    EXPECT_EQ(find(qaModel, 4, 1), 4);
}

#if !defined(_WIN32)
TEST_F(SystemPoolTest, AFullDiskLeavesThePoolAsItWas) {
    ASSERT_EQ(add(qaModel, 1, 1), 1);
    const std::string before = scratch.read("pool");
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    // By default this signal ends the process. When it is ignored, a write past the limit fails
    // with an error instead.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    // There is room for 500 bytes of a 1212-byte record, so the write breaks off midway. The hard
    // limit stays, since an ordinary process couldn't raise it again.
    const rlimit limit = {before.size() + 500, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
    const zResult status = add(qaModel, 2, 2);
    // Limit and handler hold for the whole process, so both are put back before anything is
    // checked.
    setrlimit(RLIMIT_FSIZE, &old);
    std::signal(SIGXFSZ, handler);
    EXPECT_LT(status, 0);
    EXPECT_EQ(scratch.read("pool"), before);
}
#endif

TEST_F(SystemPoolTest, PassesFailuresOn) {
    EXPECT_LT(RvoSystemPool_SetFileName(pool, scratch.path("missing/pool").c_str()), 0);
    // The first pool still exists, but after the failed change of name the calls must not fall
    // back to it.
    EXPECT_LT(add(qaModel, 1, 1), 0);
    EXPECT_LT(RvoSystemPool_FillIndexArray(pool), 0);
    // Common file systems don't take 300 characters for one name.
    EXPECT_LT(RvoSystemPool_SetFileName(pool, std::string(300, 'x').c_str()), 0);
    EXPECT_LT(RvoSystemPool_AddSensorCalibration(pool, block(qaModel, 1, 1, qaSize - 1), qaModel), 0);
}

}
