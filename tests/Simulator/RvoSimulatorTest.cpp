#include "Simulator/RvoSimulator.x.h"

#include "Library.h"
#include "Maps.h"
#include "MeshData/Meshes.h"

namespace {

class SimulatorTest : public testing::Test {
protected:
    SimulatorTest() {
        EXPECT_EQ(RvoSimulator_Construct(simulator.out(), nullptr), 1);
        EXPECT_EQ(RvoGlobalParams_Construct(params.out(), nullptr), 1);
    }
    Owned<RvoGlobalParams> params;
    Owned<RvoSimulator> simulator;
};

TEST_F(SimulatorTest, KeepsToTheMapsThatThereAre) {
    simulator->slots[0].Range = mapFrom<z32s>(3, 5, [](z64s y, z64s x) { return 10 * y + x; });
    simulator->slots[1].RawRange = mapFrom<z32s>(2, 4, [](z64s, z64s) { return 7; });
    EXPECT_EQ(RvoSimulator_RowCount(simulator, 0), 3);
    EXPECT_EQ(RvoSimulator_ColumnCount(simulator, 0), 5);
    EXPECT_EQ(static_cast<z32s*>(RvoSimulator_RangeRowAt(simulator, 0, 2))[4], 24);
    EXPECT_EQ(RvoSimulator_RangeRowAt(simulator, 0, 3), nullptr);
    EXPECT_EQ(RvoSimulator_RangeRowAt(simulator, 0, -1), nullptr);
    EXPECT_EQ(RvoSimulator_RowCount(simulator, 1), 0);
    EXPECT_EQ(RvoSimulator_RawRowCount(simulator, 1), 2);
    EXPECT_EQ(RvoSimulator_RawRangeRowAt(simulator, 0, 0), nullptr);
    for (z32s slot : {-1, 6, 100}) EXPECT_EQ(RvoSimulator_RowCount(simulator, slot), 0) << slot;

    RvoGlobalParams_SetSensorCount(params, 4);
    RvoSimulator_SetGlobalParams(simulator, params);
    for (z32s i = 0; i < simulatedSensors; ++i) simulator->sensors[i].scale.x = i;
    EXPECT_EQ(RvoSimulator_Scale(simulator, 7)->x, 3);
    EXPECT_EQ(RvoSimulator_Scale(simulator, -2)->x, 0);
    EXPECT_EQ(RvoSimulator_SensorScale(simulator, 99).x, 99);
    EXPECT_EQ(RvoSimulator_SensorScale(simulator, 100).x, 0);
}

TEST_F(SimulatorTest, ChangesOnlyItsOwnSettings) {
    RvoSimulator_SetGlobalParams(simulator, params);
    RvoSimulator_SetInputSizeY(simulator, 800, 1);
    EXPECT_EQ(RvoSimulator_InputSizeY(simulator), 800);
    EXPECT_EQ(RvoSimulator_InputSizeYEditable(simulator), 1);
    EXPECT_EQ(RvoGlobalParams_InputSizeY(params), 1200);
    RvoSimulator_SetGlobalParams(simulator, params);
    EXPECT_EQ(RvoSimulator_InputSizeY(simulator), 1200);
}

// A scene from outside stays its owner's, one of the simulator's own can be taken away.
TEST_F(SimulatorTest, ReplacesScenes) {
    Owned<RvoGeomBcd> outside = gridMesh(8, 8, [](z64f, z64f) { return 1.0; });
    RvoSimulator_SetBcdFile(simulator, outside);
    RvoSimulator_Clear(simulator);
    EXPECT_EQ(RvoSimulator_BcdFile(simulator), outside.get());

    RvoGeomBcd* own = nullptr;
    ASSERT_EQ(RvoGeomBcd_Clone(outside, &own), 1);
    simulator->bcdFile.set(own, true);
    const Owned<RvoGeomBcd> taken(RvoSimulator_BcdFile(simulator));
    RvoSimulator_SetBcdFileNull(simulator);
    EXPECT_EQ(RvoSimulator_BcdFile(simulator), nullptr);
    simulator.reset();
    EXPECT_EQ(RvoGeomBcd_FacetCount(taken), RvoGeomBcd_FacetCount(outside));
}

}
