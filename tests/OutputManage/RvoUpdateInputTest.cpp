/*
 * Builds two output tools and releases them, and runs one of them over a surface to show that a
 * run reports success and changes no heights. The surface comes from the fixture, and an element
 * item carries it to the tool.
 */
#include "DataManage/SurfaceFixture.h"

#include "InfoManage/Items/RvoElementItem.h"
#include "OutputManage/RvoSurfaceOut.h"
#include "OutputManage/RvoUpdateInput.h"

TEST(RvoSurfaceOutTest, IsMadeAndReleased) {
    Owned<RvoSurfaceOut> tool;
    ASSERT_EQ(RvoSurfaceOut_Construct(tool.out(), nullptr), 1);
    EXPECT_EQ(xzObject_DestroyImpl(tool.release()), 1);
}

class UpdateInputTest : public SurfaceFixture {};

TEST_F(UpdateInputTest, RunChangesNothing) {
    Owned<RvoElementItem> item;
    Owned<RvoJobQueue> queue;
    Owned<RvoUpdateInput> tool;
    ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
    ASSERT_EQ(RvoJobQueue_Construct(queue.out(), 4, nullptr), 1);
    ASSERT_EQ(RvoUpdateInput_Construct(tool.out(), nullptr), 1);
    ASSERT_EQ(RvoUpdateInput_SetMaskRange(tool, 0, 500), 1);
    EXPECT_EQ(RvoUpdateInput_Run(tool, item), 1); // no surface data
    const std::vector<z16s> input = {1, 2, 3, 4, 5, 6};
    RVOElementSurfaceData_SetJobQueue(surface, queue);
    RVOElementSurfaceData_SetDataType(surface, 5);
    RVOElementSurfaceData_SetInputHeight16S(surface, input.data());
    RVOElementSurfaceData_SetInputSizeX(surface, 3);
    RVOElementSurfaceData_SetInputSizeY(surface, 2);
    // The map takes rows before columns, so 2 by 3 matches an input that is 3 wide and 2 high, and
    // both hold 1 to 6.
    RVOElementSurfaceData_SetHeightMap(surface, numberedMap<z32s>(2, 3));
    RvoElementItem_SetSurface(item, surface);
    EXPECT_EQ(RvoUpdateInput_Run(tool, item), 1);
    EXPECT_EQ(valuesOf<z32s>(surface->frame().HeightMap), (std::vector<z32s>{1, 2, 3, 4, 5, 6}));
    EXPECT_EQ(input, (std::vector<z16s>{1, 2, 3, 4, 5, 6}));
}
