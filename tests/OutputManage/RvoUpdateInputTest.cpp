#include "Library.h"

#include "OutputManage/RvoSurfaceOut.h"
#include "OutputManage/RvoUpdateInput.h"

TEST(RvoSurfaceOutTest, IsMadeAndReleased) {
    Owned<RvoSurfaceOut> tool;
    ASSERT_EQ(RvoSurfaceOut_Construct(tool.out(), nullptr), 1);
    EXPECT_EQ(xzObject_DestroyImpl(tool.release()), 1);
}
