// Names, labels and units of features.
#include "ElementTree/RVOElemUtilities.h"

#include "Platform/Class.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr const char* unknown = "Unknown";

struct FeatureText {
    z32s type;
    const char* name;
    const char* label = unknown;
};

// Sorted by type.
// clang-format off
constexpr FeatureText featureTexts[] = {
    {1, "TiltAngle", "Tilt Angle"},
    {2, "DirectionAngle", "Direction Angle"},
    {3, "rotationAngle", "Rotation Angle"},
    {4, "coneAngle", "Cone Angle"},
    {5, "coneHalfAngle", "Cone Half Angle"},
    {6, "AngleBetweenPlane", "Angle Between Plane"},
    {7, "AngleBetweenVector", "Angle Between Vector"},
    {8, "diameter", "Diameter"},
    {9, "diameter2", "Diameter2"},
    {10, "radius", "Radius"},
    {11, "radius2", "Radius2"},
    {12, "longHoleWidth", "Long Hole Width"},
    {13, "longHoleDepth", "Long Hole Depth"},
    {14, "cylinderHeight", "Cylinder Height"},
    {16, "pointToPoint", "Point-Point Distance"},
    {17, "pointToLine", "Point-Line Distance"},
    {18, "pointToPlane", "Point-Plane Distance"},
    {19, "lineToline"},
    {20, "planeToPlane"},
    {21, "lineLineAngle"},
    {22, "linePlaneAngle"},
    {23, "planePlaneAngle"},
    {24, "closestDistance", "Closest Distance"},
    {25, "zeroDistance", "Zero Distance"},
    {26, "HeightDifference", "Height Difference"},
    {27, "distanceSym", "Distance Symtem"},
    {28, "distance2D", "Distance 2D"},
    {29, "distance2D", "Distance Parallel"},
    {30, "distance2D", "Distance Perpendicular"},
    {31, "distance3D", "Distance 3D"},
    {32, "averag", "Average"},
    {33, "PositionX", "Position X"},
    {34, "PositionY", "Position Y"},
    {35, "PositionZ", "Position Z"},
    {36, "PolarPosR", "Polar Position R"},
    {37, "PolarPosA", "Polar Position A"},
    {38, "PolarPosH", "Polar Position H"},
    {39, "DistanceX", "Distance X"},
    {40, "DistanceY", "Distance Y"},
    {41, "DistanceZ", "Distance Z"},
    {42, "Count", "Count"},
    {43, "AverageHeight", "Average Height"},
    {44, "MaxHeight", "Maximum Height"},
    {45, "MinHeight", "Minimum Height"},
    {46, "AverageWidth", "Average Width"},
    {47, "MaxWidth", "Maximum Width"},
    {48, "MinWidth", "Minimum Width"},
    {49, "AverageLength", "Average Length"},
    {50, "MaxLength", "Maximum Length"},
    {51, "MinLength", "Minimum Length"},
    {52, "AverageAngleA"},
    {53, "AverageAngleB"},
    {54, "AverageAngleC"},
    {55, "AverageDeviation"},
    {56, "AverageCenterX", "Ave Center X"},
    {57, "MaxCenterX", "Max Center X"},
    {58, "MinCenterX", "Min Center X"},
    {59, "AverageCenterY", "Ave Center Y"},
    {60, "MaxCenterY", "Max Center Y"},
    {61, "MinCenterY", "Min Center Y"},
    {62, "AveCenterZ", "Ave Center Z"},
    {63, "MaxCenterZ", "Max Center Z"},
    {64, "MinCenterZ", "Min Center Z"},
    {65, "Area", "Area"},
    {66, "AveArea", "Average Area"},
    {67, "MaxArea", "Maximum Area"},
    {68, "MinArea", "Minimum Area"},
    {69, "Volume"},
    {70, "AveVolume", "Average Volume"},
    {71, "MaxVolume", "MaximumVolume"},
    {72, "MinVolume", "MinimumVolume"},
    {73, "Volume"},
    {74, "Volume"},
    {75, "Volume"},
    {76, "Volume"},
    {77, "Volume"},
    {78, "Volume"},
    {79, "Volume"},
    {80, "Volume"},
    {81, "MatchingType", "Matching Type"},
    {82, "MatchingCount", "MatchingCount"},
    {83, "MatchingType", "Matching Type"},
    {84, "MatchingCount", "Matching Count"},
    {85, "aveDepth"},
    {86, "maxDepth"},
    {87, "sliceOffset"},
    {88, "sliceVolume"},
    {89, "xAngle"},
    {90, "yAngle"},
    {91, "zAngle"},
    {92, "Ix"},
    {93, "Iy"},
    {94, "Iz"},
    {95, "Jx"},
    {96, "Jy"},
    {97, "Jz"},
    {98, "Kx"},
    {99, "Ky"},
    {100, "Kz"},
    {101, "Xt"},
    {102, "Yt"},
    {103, "Zt"},
    {104, "normalX"},
    {105, "normalY"},
    {106, "normalZ"},
    {107, "flattness"},
    {108, "stapDistance"},
    {109, "stdDev"},
    {110, "stdDev"},
    {133, "breakCount"},
    {134, "breakLength"},
    {135, "aveHeight"},
    {136, "aveWidth"},
    {137, "aveArea"},
    {138, "maxHeight"},
    {139, "maxWidth"},
    {140, "maxArea"},
    {141, "aveWavelength"},
    {142, "maxWavelength"},
    {168, "Sa"},
    {169, "Sz"},
    {170, "Sq"},
    {171, "Sv"},
    {172, "Sp"},
    {173, "Sku"},
    {174, "Ssk"},
    {175, "Sdq"},
    {176, "Sdr"},
    {177, "Sk"},
    {178, "Spk"},
    {179, "Svk"},
    {180, "Smr1"},
    {181, "Smr2"},
    {182, "Sal"},
    {183, "Str"},
    {276, "Volume"},
    {277, "moveUncertainty"},
    {286, "FrontGapBefore"},
    {287, "ReverseGapBefore"},
    {288, "FrontGapAfter"},
    {289, "ReverseGapAfter"},
    {291, "cylinderRefernceHeight", "Reference Height"},
    {1001, "CalibrationUncertainty"},
};

struct UnitText {
    z32s unit;
    const char* text;
};
constexpr UnitText unitTexts[] = {
    {3, "%"}, {4, "pts"},
    {10, "mm"}, {11, "cm"}, {12, "dm"}, {13, "m"}, {14, "um"},
    {20, "mm2"}, {21, "cm2"}, {22, "dm2"}, {23, "m2"}, {24, "um2"},
    {30, "mm3"}, {31, "cm3"}, {32, "dm3"}, {33, "m3"}, {34, "um3"},
    {40, "deg"}, {41, "rad"},
    {50, "ms"}, {51, "us"}, {52, "sec"}, {53, "min"}, {54, "h"}, {55, "day"},
};

struct TypeRange {
    z32s first, last;
};
constexpr TypeRange typesWithGenericLabel[] = {
    {0, 14}, {17, 25}, {27, 28}, {31, 64}, {66, 110}, {133, 142}, {168, 183}, {276, 276}, {1001, 1001},
    {1100, 1119}, {1200, 1295},
};
// clang-format on
static_assert(std::ranges::is_sorted(featureTexts, {}, &FeatureText::type));

const FeatureText& textsOf(z32s featureType) {
    static constexpr FeatureText none = {0, unknown};
    const FeatureText* found = std::ranges::lower_bound(featureTexts, featureType, {}, &FeatureText::type);
    return found != std::end(featureTexts) && found->type == featureType ? *found : none;
}

}

zResult RVOElemUtilities_DefaultFeatureName(char* text, z64u capacity, z32s featureType, z32s index) {
    zStrPrintf(text, capacity, "%s_%d", textsOf(featureType).name, index);
    return 1;
}

zResult RVOElemUtilities_DefaultFeatureLabel(char* text, z64u capacity, z32s featureType, z32s index) {
    zStrPrintf(text, capacity, "%s_%d", textsOf(featureType).label, index);
    return 1;
}

zResult RVOElemUtilities_FeatureTypeLabel(char* text, z64u capacity, z32s featureType) {
    for (const TypeRange& range : typesWithGenericLabel)
        if (featureType >= range.first && featureType <= range.last)
            return zStrPrintf(text, capacity, "Feature %d", featureType);
    const zResult status = zStrCopy(text, capacity, "");
    return status == 1 ? 0 : status;
}

zResult RVOElemUtilities_FeatureLabel(char* text, z64u capacity, z32s) {
    return zStrCopy(text, capacity, "");
}

const char* RVOElemUtilities_FeatureUnitLabel(z32s unit) {
    const UnitText* found = std::ranges::find(unitTexts, unit, &UnitText::unit);
    return found != std::end(unitTexts) ? found->text : "";
}
