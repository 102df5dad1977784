/*
 * Checks the table of edit slots that an item carries, and the functions that fill it or derive
 * its flags from type, command and other settings. Among the flags, 1 means that a slot is
 * offered, 2 that it is shown and 8 that it is suppressed. Reservations are kept beside these
 * values and are written by the Has functions as they answer. Tests set the type and command
 * first, call the function and then compare the whole table through slots() or reserved(), so
 * unexpected changes to other slots show up too.
 */
#include "Items.h"

#include <map>
#include <vector>

namespace {

class ItemSlotsTest : public testing::Test {
protected:
    std::map<z32s, z32s> slots() { // without those that are 0
        std::map<z32s, z32s> flags;
        for (z32s slot = 0; slot < editSlotCount; ++slot)
            if (const z32s value = RvoElementItem_EditItemValue(item, slot)) flags[slot] = value;
        return flags;
    }
    // Slots are collected in ascending order, so expected lists have to be sorted.
    std::vector<z32s> reserved() {
        std::vector<z32s> found;
        for (z32s slot = 0; slot < editSlotCount; ++slot)
            if (RvoElementItem_EditItemReserved(item, slot)) found.push_back(slot);
        return found;
    }
    // Keeps the item and its table, so that what the previous type left behind can be seen.
    void become(z32s type, z32s command) {
        RvoElementItem_SetType(item, type);
        RvoElementItem_SetCommand(item, command);
    }

    Owned<RvoElementItem> item = makeItem();
};

using Slots = std::map<z32s, z32s>;

// Writes beside the table must neither land in a real slot nor be read back; the empty table at
// the end confirms the former.
TEST_F(ItemSlotsTest, SlotsOutsideTheTableAreIgnored) {
    for (z32s slot : {-1, 70}) {
        RvoElementItem_SetEditItemValue(item, slot, 0xFF);
        RvoElementItem_SetEditItemReserved(item, slot, 1);
        RvoElementItem_ChangeEditItemVisibleStatus(item, slot, 1);
        EXPECT_EQ(RvoElementItem_EditItemValue(item, slot), 0);
        EXPECT_EQ(RvoElementItem_IstOptionVisible(item, slot), 0);
    }
    EXPECT_EQ(slots(), Slots{});
}

TEST_F(ItemSlotsTest, NewItemsOfferWhatTheirTypeHas) {
    const struct {
        z32s type, command, source, withReference;
        Slots expected;
    } cases[] = {
        {1, RvoCommand_RegionMask, 0, 0, {{3, 3}, {40, 0x43}, {41, 0x43}}},
        {1, RvoCommand_RegionSegmented, 0, 0, {{41, 3}}},
        {4, RvoCommand_CircleFromPoints, 0, 0, {}},
        {4, RvoCommand_CircleFromPoints, 1, 0, {{37, 1}}},
        {9, RvoCommand_PlaneDrawn, 1, 0, {}},
        {10, RvoCommand_SphereFromPoints, 0, 1, {{43, 9}, {50, 9}, {53, 9}, {54, 9}, {55, 9}, {59, 9}}},
        {7, RvoCommand_ContourClosed, 0, 1, {{37, 1}}},
        {8, 4001, 0, 0, {{4, 3}, {5, 3}, {6, 3}, {13, 3}, {16, 3}, {36, 3}, {37, 3}}},
        {17, RvoCommand_GroupSegmentation, 0, 0, {{3, 3}, {4, 3}, {9, 3}, {17, 3}, {18, 3}, {22, 3}}},
        {17, RvoCommand_GroupUserRegions, 0, 0, {}},
    };
    for (const auto& [type, command, source, withReference, expected] : cases) {
        SCOPED_TRACE(command);
        // A new item for each case, as flags of the previous one would otherwise mix with the
        // expected ones.
        item = makeItem(type);
        RvoElementItem_SetCommand(item, command);
        RvoElementItem_SetEditDataSource(item, source);
        // Set to something other than 0 so that the reset by the defaults can be noticed.
        RvoElementItem_SetRefItemCount(item, 4);
        EXPECT_EQ(RvoElementItem_SetDefaultOptions(item, withReference), 1);
        EXPECT_EQ(slots(), expected);
        EXPECT_EQ(RvoElementItem_Decision(item), type == 1);
        EXPECT_EQ(RvoElementItem_IsItemEditable(item) != 0,
                  type == 4 || type == 8 || type == 10 || type == 17);
        EXPECT_EQ(RvoElementItem_RefItemCount(item), 0);
    }
}

TEST_F(ItemSlotsTest, SlotsAreShownWhenTheyAreOffered) {
    const struct {
        z32s before, show, changed, updated;
    } cases[] = {{1, 1, 3, 3},  {3, 0, 1, 1},   {0, 1, 0, 0},         {2, 0, 2, 2},
                 {9, 1, 9, 11}, {11, 1, 9, 11}, {0x43, 0, 0x41, 0x41}};
    for (const auto& [before, show, changed, updated] : cases) {
        SCOPED_TRACE(before);
        RvoElementItem_SetEditItemValue(item, 20, before);
        RvoElementItem_ChangeEditItemVisibleStatus(item, 20, show);
        EXPECT_EQ(RvoElementItem_EditItemValue(item, 20), changed);
        RvoElementItem_SetEditItemValue(item, 20, before);
        RvoElementItem_UpdateEditTable(item, 20, show);
        EXPECT_EQ(RvoElementItem_EditItemValue(item, 20), updated);
    }
}

TEST_F(ItemSlotsTest, TheBoxOfARegionFollowsItsEditing) {
    RvoElementItem_SetType(item, RvoItemType_Region);
    // The box in slot 41 is shown only if the region in slot 40 has both 0x10 and 2. Then it
    // becomes 3, otherwise 1, and its 0x40 is lost either way.
    for (const auto& [region, box] : {std::pair{0x13, 3}, {3, 1}, {0x11, 1}, {0x1B, 0x43}}) { // 8: no change
        RvoElementItem_SetEditItemValue(item, 40, region);
        RvoElementItem_SetEditItemValue(item, 41, 0x43);
        RvoElementItem_CheckRegion3dStatus(item);
        EXPECT_EQ(RvoElementItem_EditItemValue(item, 41), box) << region;
    }
}

TEST_F(ItemSlotsTest, RegionsShowTheSettingsOfTheirDetection) {
    // Mode 3 shows the slots of modes 1 and 2 together. Modes outside 1 to 5 show none.
    const std::map<z32s, std::vector<z32s>> shown = {{-1, {}},
                                                     {0, {}},
                                                     {1, {4, 17}},
                                                     {2, {9, 18}},
                                                     {3, {4, 9, 17, 18}},
                                                     {4, {7, 10, 22}},
                                                     {5, {7, 11, 21, 22}},
                                                     {6, {}}};
    for (z32s visible : {1, 0})
        for (const auto& [mode, expected] : shown) {
            // All slots start as shown, so the check has to hide those that don't belong to the
            // mode.
            for (z32s slot : {4, 9, 21, 17, 18, 7, 10, 11, 22})
                RvoElementItem_SetEditItemValue(item, slot, 3);
            RvoElementItem_SetEditItemValue(item, 15, 9); // suppressed
            // Slot 6 governs the others: when it is hidden, they are all hidden whatever the mode.
            // It is left out of the comparison because it carries the flag 2 itself.
            RvoElementItem_SetEditItemValue(item, 6, visible ? 3 : 1);
            RvoElementItem_SetDetectionMode(item, mode);
            EXPECT_EQ(RvoElementItem_CheckRegionGridVisibleStatus(item), 1);
            std::vector<z32s> found;
            for (const auto& [slot, flags] : slots())
                if (slot != 6 && flags & 2) found.push_back(slot);
            EXPECT_EQ(found, visible ? expected : std::vector<z32s>{}) << mode;
        }
}

TEST_F(ItemSlotsTest, DisplayedSettingsDependOnOthers) {
    for (z32s slot : {10, 12, 21}) RvoElementItem_SetEditItemValue(item, slot, 3);
    // 11 is 1 + 2 + 8: the suppression wins over the flag for being shown, so this slot isn't
    // listed below.
    RvoElementItem_SetEditItemValue(item, 11, 11);
    const auto displayed = [&] {
        std::vector<z32s> found;
        for (z32s slot : {-1, 9, 10, 11, 12, 21})
            if (RvoElementItem_CheckItemDisplayBit(item, slot)) found.push_back(slot);
        return found;
    };
    EXPECT_EQ(displayed(), (std::vector{10, 12, 21}));
    // This command hides the settings until the sensitivity is set to 3, and slot 21 stays hidden
    // even then.
    RvoElementItem_SetCommand(item, RvoCommand_CylinderUnwrap);
    EXPECT_EQ(displayed(), (std::vector<z32s>{}));
    RvoElementItem_SetSensitivity1(item, 3);
    EXPECT_EQ(displayed(), (std::vector{10, 12}));
    RvoElementItem_SetItemVisible(item, 0);
    EXPECT_EQ(displayed(), (std::vector<z32s>{}));
    RvoElementItem_SetCommand(item, RvoCommand_MaskDrawn); // a mask shows them whether it is visible or not
    RvoElementItem_SetSearchMode(item, 5);
    EXPECT_EQ(displayed(), (std::vector{10}));

    // Slot 75 is outside the table and is answered from a separate field of the item. A suppressed
    // slot 49 turns it off.
    RvoElementItem_SetExtraDisplyed(item, 3);
    EXPECT_EQ(RvoElementItem_CheckItemDisplayBit(item, 75), 3);
    RvoElementItem_SetEditItemValue(item, 49, 8);
    EXPECT_EQ(RvoElementItem_CheckItemDisplayBit(item, 75), 0);
}

TEST_F(ItemSlotsTest, TypesHaveTheirGeometry) {
    const struct {
        z32s type, command;
        z32s point, line, plane, dimension, position, direction;
        // Slots 29 to 31 go with a position and 32 and 33 with a direction.
        std::vector<z32s> reserved;
    } cases[] = {
        {4, RvoCommand_CircleFromPoints, 1, 0, 1, 1, 1, 1, {26, 29, 30, 31, 32, 33}},
        {3, RvoCommand_LineFromPoints, 0, 1, 0, 1, 1, 1, {28, 29, 30, 31, 32, 33}},
        {11, RvoCommand_CylinderFromPoints, 0, 1, 0, 1, 1, 1, {26, 28, 29, 30, 31, 32, 33}},
        {2, RvoCommand_PointManual, 1, 0, 0, 0, 1, 0, {29, 30, 31}}, // clears what the cylinder had
        {14, RvoCommand_SingleView, 0, 0, 0, 0, 1, 1, {26, 28, 29, 30, 31, 32, 33, 34}},
        {14, RvoCommand_FeatureMatching, 0, 0, 0, 0, 0, 0, {}},
        {15, RvoCommand_SurfaceUniform, 0, 0, 0, 1, 1, 1, {26, 27, 28, 29, 30, 31, 32, 33, 34}},
        {15, RvoCommand_SurfaceFromMark, 0, 0, 0, 1, 0, 0, {26, 27, 28}},
        {99, 0, 0, 0, 0, 0, 1, 0, {29, 30, 31}},
    };
    for (const auto& is : cases) {
        SCOPED_TRACE(is.command);
        // One item passes through all cases in order, so each also tests that old reservations are
        // released. The queries below do the reserving, which is why reserved() comes last.
        become(is.type, is.command);
        EXPECT_EQ(RvoElementItem_HasPoint(item), is.point);
        EXPECT_EQ(RvoElementItem_HasLine(item), is.line);
        EXPECT_EQ(RvoElementItem_HasPlane(item), is.plane);
        EXPECT_EQ(RvoElementItem_HasDimension(item), is.dimension);
        EXPECT_EQ(RvoElementItem_HasPosition(item), is.position);
        EXPECT_EQ(RvoElementItem_HasDirection(item), is.direction);
        EXPECT_EQ(reserved(), is.reserved);
    }
}

TEST_F(ItemSlotsTest, NominalPosesBelongToCommands) {
    become(7, RvoCommand_ContourSensorProfile);
    EXPECT_EQ(RvoElementItem_HasNominalCoord(item), 1);
    // A negative answer doesn't release the slots here, in contrast to the geometry queries.
    become(7, RvoCommand_ContourClosed);
    EXPECT_EQ(RvoElementItem_HasNominalCoord(item), 0);
    EXPECT_EQ(reserved(), (std::vector{47, 63, 64, 65, 66, 67, 68})); // they stay
}

}
