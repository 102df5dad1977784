// Settings of items that are chosen from a list or counted. What they mean depends on the item's command;
// RVOElemUtilities_CommandLabel names the commands.
#include "InfoManage/Definitions/RvoElemDefineTables.h"

#include "Platform/Class.h"

#include <algorithm>

namespace {

// clang-format off
constexpr Setting searchModes[] = {
    {{1503}, "Search Direction", none, {{"Any", "Horizontal", "45 Deg", "Vertical", "135 Deg"}}},
    {{3513}, "End Effects", none,
     {{"Line Symm. Reflection (LSR)", "Zero Padding (ZPA)", "Linear Extrapolation(LEX)",
       "Line Symm. Reflection (LSR)", "Point Symm. Reflection(PSR)"}}},
    {{4521}, "End Effects", none,
     {{"Remove Surface Ends", "Zero Padding (ZPA)", "Linear Extrapolation(LEX)",
       "Line Symm. Reflection (LSR)", "Point Symm. Reflection(PSR)"}}},
    {{}, "Search Mode", none, searchDirections},
};

constexpr Setting detectionModes[] = {
    {{501, 502, 503}, "Region Grid Mode", none,
     {{"Not used", "X Direction", "Y Direction", "X+Y Directions", "Rotation", "Radial Direction"}}},
    {{1014, 1015}, "%s Detection Mode", none, detectionSources},
    {{1502, 1503}, "%s Detection Mode", none, edgeKinds},
    {{2004, 2006}, "%s Detection Mode", none, circleKinds},
    {{3513, 4521}, "Filter Type", none, {{"Gaussian Filter", "Spline Filter"}}},
    {{4500, range(4502, 4505), 4507}, "%s Detection Mode", none,
     {{"Plane with Largest Area", "Plane at Top", "Plane at Bottom", "Eliminating outliers",
       "Using all points"}}},
    {{4508, 4519}, "%s Detection Mode", none,
     {{"With Largest Area", "With Maximum Distance", "With Minimum Distance", "With Bounding Distance",
       "With Offset Distance"}}},
    {{4509, 4510}, "%s Detection Mode", none,
     {{"With Largest Area", "With Maximum Distance", "With Minimum Distance", "Eliminating outliers",
       "Using all points"}}},
    {{5502}, "Search Mode", none,
     {{"Auto Detection", "Axis in Y Direction", "Axis in X Direction", "Advanced Detection"}}},
    {{7004}, "Direction", none,
     {{"Direction X", "Direction Y", "Directions X + Y", "x Direction X ", "x Direction Y",
       "x Directions X + Y"}}},
    {{7006, 7007, 7047}, "Orientation", none, orientations},
    {{}, "Detection Mode"},
};

constexpr Setting detectionOrders[] = {
    {{3513, 4521}, "Hybrid Filter Mode", none, {{"Polynomial 5th Order", "ISO Recommendation"}}},
    {{4508, 4519}, "Search Direction", none, {{"+Z", "-Z", "+X", "-X", "+Y", "-Y", "Input Direction"}}},
    {{4509, 4510}, "Search Direction", none,
     {{"+Z", "-Z", "+X", "-X", "+Y", "-Y", "Input Direction", "All Directions"}}},
    {{}, "Detection Order", none, searchDirections},
};

constexpr Setting maxCounts[] = {
    {{7048}, "Defect Count", none, numbers(0, 9)},
    {{7062}, "Max Count", none,
     {{"Not Used", "Height Average", "Height FFT", "Max Position", "Max Position FFT", "Min Position",
       "Min Position FFT"}}},
    {{7071}, "Number of Gap Pairs", none, numbers(0, 15)},
    {{7072}, "Contour Count", none, numbers(0, 20)},
    {{7073}, "Contour Count", none, numbers(0, 30)},
    {{7078}, "Contour Count"},
    {{}, "Max Count"},
};

constexpr Setting sensitivities1[] = {
    {{501, 502, 503}, "Count X"},
    {{510, 511, 7041, 7042, 7043, 7049}, "Max Iterations"},
    {{3508, 3509, 3510}, "Band Count"},
    {{3513}, "Polynomial Order", none,
     {{{"1", 1}, {"2", 2}, {"3", 3}, {"4", 4}, {"5", 5}, {"6", 6}, {"7", 7}, {"8", 8}}}},
    {{4521}, "Polynomial Order", none,
     {{{"1 (Homogeneous)", 1}, {"2 (Homogeneous)", 2}, {"3 (Homogeneous)", 3}, {"4 (Homogeneous)", 4},
       {"5 (Homogeneous)", 5}, {"6 (Homogeneous)", 6}, {"7 (Homogeneous)", 7}, {"8 (Homogeneous)", 8},
       {"1X1 (Inhomogeneous)", 11}, {"2X2 (Inhomogeneous)", 12}, {"3X3 (Inhomogeneous)", 13},
       {"4X4 (Inhomogeneous)", 14}, {"5X5 (Inhomogeneous)", 15}, {"6X6 (Inhomogeneous)", 16},
       {"7X7 (Inhomogeneous)", 17}, {"8X8 (Inhomogeneous)", 18}}}},
    {{4500, range(4502, 4505), range(4507, 4510), 7036, 9002, 9004}, "Polynomial Order", none, numbers(0, 8)},
    {{6506, 6509}, "Smooth Level", none, numbers(0, 5)},
    {{7013, 7015, 7022, 7098, 7104, 7105, 7106}, "Projection Mode", none,
     {{"All Surface", "Above the Plane", "Below the Plane", "Above Filling Plane", "Below Filling Plane"}}},
    {{7014}, "Projection Mode", none,
     {{"Front Aerial Mapping", "Front Continuous Surface", "Back Aerial Mapping",
       "Back Continuous Surface"}}},
    {{7037, 8530}, "Jump Edge Gain", none, numbers(0, 9)},
    {{7038, 7039, 7040}, "Strength", none, numbers(1, 9)},
    {{7044}, "Smooth Level", none, {{"Very weak", "Weak", "Moderate", "Medium"}}},
    {{7048}, "Rotational Alignment", none,
     {{"Not Used", "Rotation Center", "Cylindrical Surface", "Circumscribed Cylinder", "Inscribed Cylinder",
       "In/Out Coaxial Cylinder", "Free Contour"}}},
    {{7054}, "Operation Mode", none, {{"Whole Body", "Slice Integration"}}},
    {{7063, 7064}, "Short Side Sample Count", none, numbers(0, 19)},
    {{7071}, "Weighting Factor", percent},
    {{7073}, "Align Tilt Angle", none, {{"Don't perform", "Rotation axis to Y"}}},
    {{7076}, "Ordering", none,
     {{"Scoring Rate Decreasing", "Scoring Rate Increasing", "Radius Increasing", "Radius Decreasing",
       "Position X Increasing", "Position X Decreasing", "Position Y Increasing", "Position Y Decreasing"}}},
    {{7078}, "Ordering", none,
     {{"Perimeter Decreasing", "Contrast Decreasing", "Center X Increasing", "Center X Decreasing",
       "Center Y Increasing", "Center Y Decreasing", "Distance Increasing"}}},
    {{7081}, "Matching Mode", none, {{"Global Best-Fit", "Surface Preferred", "Contour Preferred"}}},
    {{7094}, "Type", none, {{"Cone", "Cylinder", "Cylinder + Cone", "Rotation Profile"}}},
    {{7096}, "Output Data Type", none, {{"Uniform Surface", "Raw Data"}}},
    {{7525, 7526}, "Width", points},
    {{8534}, "Curvature Strength", none, numbers(1, 10, "Level")},
    {{8538, 8540}, "Configration", none, {{}, -1}},
    {{8543, 8544}, "Tooth Shape", none, {{"Free Form", "Template", "Circular"}}},
    {{9532}, "Frame Count"},
    {{12501}, "Working Mode", none, {{"Resampling", "Alignment"}}},
    {{}, "Sensitivity1"},
};

constexpr Setting sensitivities2[] = {
    {{501, 502, 503}, "Count Y"},
    {{510, 511}, "Transform Mode", none,
     {{"Minimal Alignment", "X > Y > Z Order", "X > Z > Y Order", "Y > X > Z Order", "Y > Z > X Order",
       "Z > X > Y Order", "Z > Y > X Order"}}},
    {{3508, 3509, 3510}, "Band Shape", none,
     {{"Rectangle", "Straight Line", "Circle", "Ellipse", "Triangle", "Pentagon", "Hexagon", "Polygon",
       "Freeform"}}},
    {{3513, 4521}, "Fill Gaps Mode", none, {{"Not Used", "Linear Interpolation"}}},
    {{6506, 6509}, "Scan Mode", none,
     {{"Linear Y Axis", "Linear Interpolation", "Circle Interpolation", "Curve Interpolation"}}},
    {{7006, 7007, 7047}, "Origin Ball", none, {{"Bottom of View", "Highest from plane", "Biggest"}}},
    {{7017, 7048, 7057, 7058, 7074}, "Output Surface", none, {{"Heightmap", "Point Cloud", "Mesh"}}},
    {{7019}, "Alignment Mode", none,
     {{{"Sensors", 0}, {"Target Y Angle", 1}, {"Target XY Angles", 2}, {"Target XYZ Angles", 3}}}},
    {{7020}, "Outlier Removal", none,
     {{"Not Used", "Lower Outliers", "Upper Outliers", "Lower + Upper", "Upper + Lower"}}},
    {{7022, 7104, 7105, 7106}, "Optimize Network", none, networkOptimizations},
    {{7036, 9002}, "Operation Mode", none, {{"Do not Change", "Use Difference", "Use Polynomial"}}},
    {{7037, 8530}, "Peak Edge Gain", none, numbers(0, 9)},
    {{7041, 7042, 7043, 7049}, "Points Reduction", none,
     {{"Automatic", "Original", "2 Times", "4 Times", "8 Times", "16 Times", "32 Times", "64 Times",
       "128 Times"}}},
    {{7044}, "Search Steps", none, numbers(2, 10)},
    {{7052}, "Processing Mode", none,
     {{"Mesh", "Point Cloud Active", "Point Cloud Top Half", "Point Cloud Bottom Half", "Point Cloud All",
       "Heightmap Active", "Heightmap Top Half", "Heightmap Bottom Half", "Heightmap All"}}},
    {{7054}, "Integration Direction", none,
     {{"Along X-Direction", "Along Y-Direction", "Along Z-Direction", "Customized"}}},
    {{7063, 7064}, "Long Side Sample Count", none, numbers(0, 19)},
    {{7071}, "Rotation Method", none, {{"Best-Fit Contours", "Rod-Hole Relationship"}}},
    {{7073}, "Align Rotation Angle", none,
     {{"Don't perform", "Concave Tooth Center", "Convex Tooth Center", "Concave Circle Center"}}},
    {{7075}, "Calibration Mode", none,
     {.list = {"1 Plane", "4 Inclined Planes", "2 defined Planes", "Muti-Planes Absolute"},
      .hasNoCodes = true}},
    {{7078}, "Contour Shape", none,
     {{"All", "Closed Contours", "Closed Bright Stripes", "Closed Dark Stripes", "Opened Curves",
       "Bright Curve Stripes", "Dark Curve Stripes", "Rectangles", "Straight lines", "Circular Arcs",
       "1D Bar Code", "QR Code", "Matrix Code"}}},
    {{7081}, "Contour Type", none,
     {{"Border Contour", "Splited Contour", "Offset Contour", "Shared Contour"}}},
    {{7525, 7526}, "Length", points},
    {{8538, 8540}, "Working Mode", none,
     {{{"Measurement", 0}, {"Check Parameters", 1}, {"Reset Parameters", 2}, {"Roughness Calibration", 4}}}},
    {{9532}, "Group Axis Index"},
    {{12501}, "Search Width", points},
    {{}, "Sensitivity2"},
};

constexpr Setting sensitivities3[] = {
    {{501, 502, 503}, "Count"},
    {{510, 511, 4521, 5502, 7016, range(7018, 7021), 7023, 7024, 7025, 7028, 7029, 7032, 7033, 7036,
     range(7055, 7058), 7066, 7067, 7068, 7072, 7074, 7079, 7080, 7081, 7101, 7102, 7103, 9002},
     "Sampling Step", none, {{"1", "2", "4", "8", "16"}}},
    {{3513}, "Sampling Count", none, numbers(1, 12)},
    {{7048, 7069, 7070}, "Use Fine Tuning", none,
     {{{"Not used", 0}, {"1", 1}, {"2", 2}, {"5", 5}, {"10", 10}, {"20", 20}, {"30", 30}, {"50", 50},
       {"80", 80}, {"100", 100}, {"150", 150}, {"200", 200}}}},
    {{7052}, "Frame Count"},
    {{7073}, "Align Height Offset", none,
     {{"Don't perform", "Top Plane", "Bottom Plane", "Tooth Center", "Tooth Start Face", "Tooth End Face"}}},
    {{8538, 8540}, "Mirror Average Count"},
    {{}, "Sensitivity3", none, numbers(0, 9)},
};

constexpr Setting sensitivities4[] = {
    {{501, 502, 503}, "Count"},
    {{3513, 4521}, "Output Parameters", none,
     {{{"Sa", 1}, {"Sz", 2}, {"Sq", 64}, {"Sv + Sp", 12}, {"Sku + Ssk", 48}, {"Sa + Sz", 3},
       {"Sa + Sz + Sq", 67}, {"Sa+Sz+Sq+Sv+Sp+Sku+Ssk", 127}, {"Height + Hybrid", 255},
       {"Height + Stratified", 383}, {"Height + Spatial", 639}, {"All Parameters", 1023}}}},
    {{4500, range(4502, 4505), range(4507, 4510), 7044}, "Output Deviation", none,
     {{"No Output", "Minimum/Maximum", "Min/25% steps/Max", "Min/20% steps/Max", "Min/10% steps/Max",
       "Min/5% steps/Max"}}},
    {{7019}, "Origin Offset Mode", none,
     {{{"Sensors", 0}, {"X Offset From Target Center", 1}, {"Y Offset From Target Center", 2},
       {"Z Offset From Target Center", 3}, {"XY Offset From Target Center", 4},
       {"XYZ Offset From Target Center", 5}}}},
    {{7048}, "Reference Order", none,
     {{"Not Used", "Bottom-Axis", "Axis-Bottom", "Axis-Top", "Top-Axis", "Axis-Bottom-Top", "Bottom-Axis-Top",
       "Top-Axis-Bottom"}}},
    {{7069, 7070, 7071}, "Detect Base Plane", none,
     {{"Not Used", "Intesity Line", "Offset Plane", "Shape Characteristics"}}},
    {{7073}, "Tooth Count", none, numbers(0, 20)},
    {{8538, 8540}, "Roughness Average Count"},
    {{}, "Sensitivity4", none, numbers(0, 9)},
};

constexpr Setting thresholds[] = {
    {{3513, 4521}, "Autocorrelation Form", none, {{"MountainsMap (Compatible)", "ISO Recommendation"}}},
    {{7036, 9002}, "Iterative Steps"},
    {{8540}, "Standard", none,
     {{"ISO 21920", "ISO 4287", "ASME B46.1", "JIS B0601", "ISO 13565", "ISO 12085", "VDA 2006",
       "VDA 2007"}}},
    {{}, "Threshold"},
};

constexpr Setting filters[] = {
    {{RvoItemType_Point, RvoItemType_Contour, RvoItemType_Edge}, "%s Filter", none,
     {{"Peak", "First", "Last", "Custom Index", "Custom Index - Reverse Direction", "Percent width",
       "Lowest Level"}}},
    {{}, "%s Filter"},
};

constexpr Setting profileModes[] = {
    {{RvoItemType_Plane}, "%s Profile Type", none,
     {{"Not used", "Surface Map", "Deviation Map", "Histogram", "Border Contour", "Border Rectangle",
       "Border Circle", "Border Ellipse"}}},
    {{RvoItemType_Sphere, RvoItemType_Cylinder}, "%s Profile Type", none,
     {{"Not used", "Surface Map", "Deviation Map", "Histogram", "Border Contour"}}},
    {{}, "%s Profile Type"},
};

constexpr Setting displayModes[] = {
    {{}, "%s Display Mode", none, {{"Not Used", "Display Points", "Display Profile", "Display Fit Line"}}},
};
constexpr Setting dataSources[] = {{{}, "%s Data Type", none, {{"Height", "Intensity"}}}};
constexpr Setting filterModes[] = {{{}, "Filter Mode"}};
constexpr Setting pixelCounts[] = {{{}, "%s PixelCount"}};
constexpr Setting states[] = {{{}, "%s Status"}};

// The options count the references: "2 Regions" where there is a word for them, otherwise "2".
constexpr Setting referenceCounts[] = {
    {{7036, 9002}, "Number of Regions", none, {.word = "Region"}},
    {{4500, range(4502, 4505), range(4507, 4510), 7004}, "%s Number of Regions", none, {.word = "Region"}},
    {{8501, 8502}, "Corner Count", none, {.word = "Corner"}},
    {{8503, 8504}, "Edge Count", none, {.word = "Edge"}},
    {{8505, 8506}, "Circle Count", none, {.word = "Circle"}},
    {{8507, 8508}, "Ellipse Count", none, {.word = "Ellipse"}},
    {{8510}, "Rectangle Count", none, {.word = "Rectangle"}},
    {{8512}, "Contour Count", none, {.word = "Contour"}},
    {{8513, 8514}, "Plane Count", none, {.word = "Plane"}},
    {{8516}, "Polynomial Count", none, {.word = "Polynomial"}},
    {{8518}, "Sphere Count", none, {.word = "Sphere"}},
    {{8521}, "Cylinder Count", none, {.word = "Cylinder"}},
    {{8524}, "Cone Count", none, {.word = "Cone"}},
    {{8532, 8533}, "StickMarker Count", none, {.word = "StickMarker"}},
    {{8538}, "Number of Regions"},
    {{}, "%s Count"},
};

constexpr Setting axisOrders[] = {{{}, "Axis Order"}};
constexpr Setting sensorIndexes[] = {{{}, "Sensor Index"}};
// clang-format on

constexpr z32s surfaceCurvatures[] = {7036, 9002};

}

#define ITEM_CHOICE(Builder, word, value, table)                                                             \
    zResult RvoElemDefine_Set##Builder(RvoElemDefine* definition, RvoElementItem* item) {                    \
        CHECK(definition);                                                                                   \
        CHECK(item);                                                                                         \
        return showItemChoice(*definition, *item, word, value, table);                                       \
    }

ITEM_CHOICE(SearchMode, "SearchMode", item->block.SearchMode, searchModes)
ITEM_CHOICE(DetectionMode, "DetectionMode", item->block.DetectionMode, detectionModes)
ITEM_CHOICE(SearchDetectionOrder, "DetectionOrder", item->block.DetectionOrder, detectionOrders)
ITEM_CHOICE(AngleMaxCount, "MaxCount", item->block.MaxCount, maxCounts)
ITEM_CHOICE(Sensitivity2, "Sensitivity2", item->block.Sensitivity2, sensitivities2)
ITEM_CHOICE(Sensitivity3, "Sensitivity3", item->block.Sensitivity3, sensitivities3)
ITEM_CHOICE(Sensitivity4, "Sensitivity4", item->block.Sensitivity4, sensitivities4)
ITEM_CHOICE(SearchFilter, "Filter", item->block.Filter, filters)
ITEM_CHOICE(DisplayMode, "DisplayMode", item->block.DisplayMode, displayModes)
ITEM_CHOICE(ProfileMode, "ProfileType", item->block.ProfileMode, profileModes)
ITEM_CHOICE(RefPixelCount, "PixelCount", item->block.RefPixelCount, pixelCounts)
ITEM_CHOICE(DataSource, "DataType", z8s(item->block.DataType), dataSources)
ITEM_CHOICE(FilterMode, "FilterMode", 0, filterModes)

// These are never shown.
#define HIDDEN_ITEM_CHOICE(Builder, word, field, table)                                                      \
    zResult RvoElemDefine_Set##Builder(RvoElemDefine* definition, RvoElementItem* item) {                    \
        CHECK(definition);                                                                                   \
        CHECK(item);                                                                                         \
        definition->block.Visible = 0;                                                                       \
        return showItemChoice(*definition, *item, word, item->block.field, table);                           \
    }

HIDDEN_ITEM_CHOICE(Status, "Status", Status, states)
HIDDEN_ITEM_CHOICE(AxisOrder, "AxisOrder", ReservedInt[18], axisOrders)
HIDDEN_ITEM_CHOICE(SensorIndex, "SensorIndex", SensorIndex, sensorIndexes)

zResult RvoElemDefine_SetThreshold(RvoElemDefine* definition, RvoElementItem* item) {
    CHECK(definition);
    CHECK(item);
    TRY(showItemChoice(*definition, *item, "Threshold", item->block.Threshold, thresholds));
    if (!std::ranges::count(surfaceCurvatures, item->block.Command)) return 1;
    return RvoElemDefine_AddNumberOptions(definition, item->block.DetectionMode);
}

zResult RvoElemDefine_SetParameterReferenceCount(RvoElemDefine* definition, RvoElementItem* item) {
    CHECK(definition);
    CHECK(item);
    const z32s length = z32s(referencesOf(*item).count);
    if (length == 0) return 1;
    const Setting& row = settingFor(referenceCounts, *item);
    TRY(setItemTexts(*definition, *item, "Count", row.label));
    TRY(setChoice(*definition, item->block.RefItemCount));
    if (row.options.word) return RvoElemDefine_AddCountOptions(definition, row.options.word, length + 1, 0);
    const bool leavesOutLastTwo = item->block.Command == arealRoughness;
    return RvoElemDefine_AddNumberOptions(definition, leavesOutLastTwo ? length - 1 : length + 1);
}

// ---- the region whose roughness settings are shown

zResult RvoElemDefine_SetSensitivity1(RvoElemDefine* definition, RvoElementItem* item) {
    CHECK(definition);
    CHECK(item);
    TRY(showItemChoice(*definition, *item, "Sensitivity", item->block.Sensitivity1, sensitivities1));
    return RvoElemDefine_UpdateSensitivity1(definition, item);
}

zResult RvoElemDefine_UpdateSensitivity1(RvoElemDefine* definition, RvoElementItem* item) {
    CHECK(definition);
    if (!item) return 1;
    CHECK(item);
    RvoElementItemParams& settings = item->block;
    if (!isRoughness(settings.Command)) return 1;
    const z32s count = settings.RefItemCount;
    if (settings.Sensitivity1 > count - 2) settings.Sensitivity1 = -1;
    definition->block.IntValue = z32s(z64s(settings.Sensitivity1) - definition->block.OptionOffset);

    TRY(zArrayList_Clear(definition->OptionsInt));
    TRY(startCodes(*definition));
    TRY(RvoElemDefine_AddSelectionOptions(definition, "Region", count));
    for (z32s code = 0; code <= count; ++code) TRY(zArrayList_Add(definition->OptionsNumber, &code));
    return addOption(*definition, "Roughness Target", count + 2);
}
