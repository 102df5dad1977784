// A line sensor above a table that turns a board. What the board detection would leave, polynomials from the
// scan to the board, is made from the truth.
#include "Maps.h"
#include "Scratch.h"

#include "Calibration/Sensors/RvoCheckerBoard2dCal.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "Filtering/RvoPolynomMap.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Utilities/Fits/RvoPolynomial.h"

#include <cmath>
#include <random>

namespace {

constexpr z64f degree = 0.017453292519943295;

struct TableScene {
    const char* name;
    z64f radius = 100, sector = 80, start = -15; // mm; degrees
    z64f firstX = -20;                           // mm, of the line
    z64f lineAngle = 0;                          // to the radius; 180: it points inwards
    z64f sense = 1;                              // of the table's turns
    z64f noise = 0.02, tolerance = 0.03;         // mm
    z64f lean = 0;                               // of the board, degrees
    z64f factor = 1;                             // of what the table turns
};

class TableTest : public testing::Test {
protected:
    static constexpr z64s rows = 160, columns = 200;
    static constexpr z64f pitch = 0.2;

    void SetUp() override {
        ASSERT_EQ(RvoGlobalParams_Construct(params.out(), nullptr), 1);
        ASSERT_EQ(RvoSensorConfig_Construct(config.out(), nullptr), 1);
        ASSERT_EQ(RVOElementSurfaceData_Construct(surface.out(), nullptr), 1);
        ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
        RvoSensorConfig_SetGlobalParams(config, params);
        RVOElementSurfaceData_SetGlobalParams(surface, params);
        RVOElementSurfaceData_SetRvoSensorConfig(surface, config);
        RvoElementItem_SetGlobalParams(item, params);
        RvoElementItem_SetSurface(item, surface);
        RvoGlobalParams_SetBoardWidth(params, 5);
        RvoSensorConfig_SetAxisUsed(config, 3, 1);
        RvoSensorConfig_SetFitAxisPosition(config, 3, 1);
    }
    void run(const TableScene& scene) {
        const z64f stepY = scene.sector / rows;
        RVOElementSurfaceData_SetMaskMap(surface, mapFrom<z16s>(rows, columns, [](z64s, z64s column) {
                                                      return column < 180 ? 2 : 1;
                                                  }).release());
        RVOElementSurfaceData_SetScale(surface, {pitch, stepY, 0.001});
        RVOElementSurfaceData_SetOffset(surface, {scene.firstX, scene.start, 0});
        std::mt19937 random(1);
        std::normal_distribution<z64f> noise(0, scene.noise);
        // The board's frame is turned and moved at will.
        const zPoint64f centre = {37, -61};
        const Owned<zArray1> points[3] = {list(), list(), list()};
        for (z64s i = 0; i < rows * columns; ++i) {
            const z64f x = scene.firstX + z64f(i % columns) * pitch,
                       y = scene.start + z64f(i / columns) * stepY;
            const z64f table = (25 - scene.sense * scene.factor * y) * degree,
                       line = table + scene.lineAngle * degree;
            const zPoint64f at = {centre.x + scene.radius * std::cos(table) + x * std::cos(line),
                                  centre.y + scene.radius * std::sin(table) + x * std::sin(line)};
            const z64f onBoard = at.x / std::cos(scene.lean * degree);
            itemsOf<zPoint3d32f>(points[0].get())[i] = {z32f(x), z32f(y), z32f(onBoard + noise(random))};
            itemsOf<zPoint3d32f>(points[1].get())[i] = {z32f(x), z32f(y), z32f(at.y + noise(random))};
            itemsOf<zPoint3d32f>(points[2].get())[i] = {z32f(x), z32f(y),
                                                        z32f(at.x * std::tan(scene.lean * degree))};
        }
        Owned<RvoPolynomMap> fitter;
        ASSERT_EQ(RvoPolynomMap_Construct(fitter.out(), nullptr), 1);
        RvoPolynomMap_SetOrder(fitter, 8);
        RvoPolynomial* const to[] = {RvoGlobalParams_PolynMCX(params), RvoGlobalParams_PolynMCY(params),
                                     RvoGlobalParams_PolynMCZ(params)};
        for (z32s i = 0; i < 3; ++i)
            ASSERT_EQ(RvoPolynomMap_PolynArray1Point3D(fitter, points[i], to[i], 0), 1);
        Owned<RvoCheckerBoard2dCal> tool;
        ASSERT_EQ(RvoCheckerBoard2dCal_Construct(tool.out(), nullptr), 1);
        ASSERT_EQ(RvoCheckerBoard2dCal_Run(tool, item), 1);
    }
    static Owned<zArray1> list() {
        Owned<zArray1> made;
        EXPECT_EQ(makeArray<zPoint3d32f>(made, rows * columns), 1);
        return made;
    }

    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
    Owned<RVOElementSurfaceData> surface;
    Owned<RvoElementItem> item;
};

}

TEST_F(TableTest, FindsWhereTheSensorIs) {
    for (const TableScene& scene : {TableScene{"plain"},
                                    {"near the centre", 15},
                                    {"a short way", 100, 30},
                                    {"more than half a turn", 100, 220},
                                    {"from 345 degrees on", 100, 80, 345},
                                    {"beside the line's origin", 100, 80, -15, 20},
                                    {"inwards", 100, 80, -15, -20, 180},
                                    {"askew", 100, 80, -15, -20, 7},
                                    {"the other way round", 100, 80, -15, -20, 7, -1},
                                    {"a board that leans", 100, 30, -15, -20, 0, 1, 0.02, 0.03, 8},
                                    {"turns 1 % more", 100, 30, -15, -20, 0, 1, 0.02, 0.03, 0, 1.01},
                                    {"5 degrees", 100, 5, 0, -20, 0, 1, 0.02, 0.03}}) {
        SCOPED_TRACE(scene.name);
        const bool tellsTurn = scene.sector > 5; // how far the table turns for what it says
        RvoSensorConfig_SetFitAxisPosition(config, 3, tellsTurn);
        RvoSensorConfig_SetAxisEnd(config, 3, 360); // the machine's
        run(scene);
        EXPECT_EQ(RvoSensorConfig_AxisEnd(config, 3), 360);
        EXPECT_TRUE(RvoElementItem_IsMeasured(item));
        const RvoCoordinate place = RvoSensorConfig_SensorCoordinate(config, 0);
        EXPECT_NEAR(place.X, scene.radius, scene.tolerance);
        EXPECT_NEAR(std::remainder(place.C - (scene.sense > 0 ? -1 : 1) * scene.lineAngle, 360), 0, 0.02);
        if (tellsTurn) {
            EXPECT_NEAR(RvoSensorConfig_AxisScaling(config, 3), scene.factor, 0.001);
        }
        EXPECT_STREQ(RvoGlobalParams_ErrorMessage(params), "");
    }
}

TEST_F(TableTest, LeavesTheSensorWhereTheTableDoesntTurn) {
    RvoSensorConfig_SetSensorCoordinate(config, 0, {.X = 42});
    run({"no turn", 100, 1e-6});
    EXPECT_FALSE(RvoElementItem_IsMeasured(item));
    EXPECT_EQ(RvoSensorConfig_SensorCoordinate(config, 0).X, 42);
    EXPECT_EQ(RvoGlobalParams_HasErrorMessage(params), 3);
    EXPECT_STREQ(RvoGlobalParams_CalibrationDateTime(params), "Not Aligned");
}

// A file that couldn't be written is still wanted.
TEST_F(TableTest, StoresTheSystemOnRequest) {
    const Scratch scratch;
    for (const bool isPossible : {false, true}) {
        const std::string path = scratch.path(isPossible ? "system.xml" : "no/system.xml");
        RvoGlobalParams_SetCalibStoreFileName(params, path.c_str());
        RvoGlobalParams_SetStoreConfigFile(params, RvoFileRequest_Store, 1);
        run({});
        EXPECT_EQ(std::filesystem::exists(path), isPossible);
        EXPECT_EQ(RvoGlobalParams_StoreConfigFile(params) == RvoFileRequest_None, isPossible);
    }
}
