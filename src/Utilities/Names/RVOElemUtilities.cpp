#include "Utilities/Names/RVOElemUtilities.h"

#include "Platform/Class.h"

#include <algorithm>

namespace {

struct ItemType {
    const char* name;
    const char* label;
    bool inIndexTitles;
    bool hasPlural; // as the name of a group of such items
    z32s commandCount;
};

// Indexed by item type; 0 stands for every number that is none.
constexpr ItemType itemTypes[] = {
    {"Undefined", "Undefined", false, false, 0},
    {"Region", "Region", true, true, 13},
    {"Point", "Point", true, true, 71},
    {"Line", "Line", true, true, 12},
    {"Circle", "Circle", true, true, 12},
    {"Ellipse", "Ellipse", true, true, 5},
    {"Rectangle", "Rectangle", true, true, 5},
    {"Contour", "Contour", true, true, 19},
    {"Edge", "Edge", true, true, 8},
    {"Plane", "Plane", true, true, 31},
    {"Sphere", "Sphere", true, true, 6},
    {"Cylinder", "Cylinder", true, true, 11},
    {"Cone", "Cone", true, true, 5},
    {"Contour3D", "Contour3D", true, true, 10},
    {"Transform", "Transform", true, true, 84},
    {"Surface", "Surface", true, true, 27},
    {"Volume", "Volume", true, true, 11},
    {"Group", "Group", true, false, 49},
    {"Polynomial", "Polynomial", false, false, 8},
    {"Coordinate", "Coordinate", false, false, 33},
    {"StickMarker", "StickMarker", true, true, 2},
    {"Box", "Box", false, false, 0},
    {"Undefined", "Undefined", false, false, 0},
    {"Area", "Area", false, false, 0},
    {"Pyramid", "Pyramid", true, true, 3},
    {"Checkerboard", "Checkerboard", true, true, 4},
    {"BallBar", "Ball Bar", true, true, 3},
    {"ConvexCone", "Convex Cone", true, true, 3},
    {"ConcaveCone", "Concave Cone", true, true, 3},
};
constexpr z32s itemTypeCount = std::size(itemTypes);
constexpr z32s groupType = 17;

const ItemType& itemTypeOf(z32s number) {
    return itemTypes[number > 0 && number < itemTypeCount ? number : 0];
}

constexpr z32u colors[] = {
    0xFFFF0000, // red
    0xFF00FF00, // lime
    0xFFFFC0CB, // pink
    0xFF0000FF, // blue
    0xFFFFFF00, // yellow
    0xFF800080, // purple
    0xFF008000, // green
    0xFF008080, // teal
    0xFF708090, // slate grey
    0xFFDA70D6, // orchid
    0xFFF4A460, // sandy brown
    0xFFC71585, // medium violet red
    0xFFFFA500, // orange
    0xFF40E0D0, // turquoise
    0xFF2E8B57, // sea green
};

constexpr z32s commandsWithChild[] = {
    RvoCommand_PointCenterOfMark, RvoCommand_PointMaximumOfMark, RvoCommand_PointMinimumOfMark,
    RvoCommand_PointCorner,       RvoCommand_LineEdge,           RvoCommand_CircleHole,
    RvoCommand_CircleFromRing,    RvoCommand_SphereDetect,       RvoCommand_SphereOnMark};

z32s digitValue(char digit) {
    if (digit >= '0' && digit <= '9') return digit - '0';
    if (digit >= 'A' && digit <= 'Z') return digit - 'A' + 10;
    if (digit >= 'a' && digit <= 'z') return digit - 'a' + 10;
    return 0;
}

}

zResult RVOElemUtilities_SetDefaultItemTitle(char* text, z64u capacity, const char* name, z32s itemType) {
    if (!text) return 0;
    return zStrCopy(text, capacity, name ? name : itemTypeOf(itemType).name);
}

zResult RVOElemUtilities_SetDefaultItemIndexTitle(char* text, z64u capacity, const char* name, z32s itemType,
                                                  z32s index) {
    if (!text) return 0;
    if (index == 0) return RVOElemUtilities_SetDefaultItemTitle(text, capacity, name, itemType);
    const ItemType& type = itemTypeOf(itemType);
    const char* typeName = type.inIndexTitles ? type.name : itemTypes[0].name;
    return zStrPrintf(text, capacity, "%s Group%d", name ? name : typeName, index);
}

zResult RVOElemUtilities_SetDefaultItemLabel(char* text, z64u capacity, const char* name, z32s itemType) {
    if (!text) return 0;
    return zStrCopy(text, capacity, name ? name : itemTypeOf(itemType).label);
}

zResult RVOElemUtilities_SetDefaultGroupName(char* text, z64u capacity, const char* name, z32s itemType,
                                             z32s childType) {
    if (!text) return 0;
    const ItemType& child = itemTypeOf(childType);
    if (!name && itemType == groupType && child.hasPlural)
        return zStrPrintf(text, capacity, "%ss", child.name);
    return RVOElemUtilities_SetDefaultItemTitle(text, capacity, name, itemType);
}

zResult RVOElemUtilities_SetDefaultGroupLabel(char* text, z64u capacity, const char* name, z32s itemType,
                                              z32s childType) {
    if (!text) return 0;
    if (!name && itemType == groupType && childType != 0)
        return zStrPrintf(text, capacity, "%ss", itemTypeOf(childType).label);
    return RVOElemUtilities_SetDefaultItemLabel(text, capacity, name, itemType);
}

zResult RVOElemUtilities_SetGroupeTitle(char* text, z64u capacity, const char* name, z32s keepName) {
    if (!text || !name) return 0;
    return zStrPrintf(text, capacity, "%s%s", name, keepName ? "" : " Group");
}

zResult RVOElemUtilities_SetItemLabel(const char* prefix, const char* name, char* text, z64u capacity,
                                      z32s index) {
    if (!name) return 0;
    if (prefix && index > 0) return zStrPrintf(text, capacity, "%s %s%d", prefix, name, index);
    if (prefix) return zStrPrintf(text, capacity, "%s %s", prefix, name);
    if (index > 0) return zStrPrintf(text, capacity, "%s %d", name, index);
    return zStrCopy(text, capacity, name);
}

z32u RVOElemUtilities_DefaultColor(z32u n) { return colors[n % std::size(colors)]; }

z32s RVOElemUtilities_CommandCount(z32s itemType) { return itemTypeOf(itemType).commandCount; }

z32s RVOElemUtilities_CheckCommandNeedChild(z32s command) {
    return std::ranges::find(commandsWithChild, command) != std::end(commandsWithChild);
}

zResult RVOElemUtilities_ResetMaskMap(zArray2* mask, z16s value) {
    for (z16s& element : itemsOf<z16s>(mask)) element = element ? value : element;
    return 1;
}

z32s RVOElemUtilities_SetTextID_To_z32s(const char* text, z32s length) {
    if (!text) return 0;
    z32s sum = 0;
    z32s placeValue = 1;
    for (z32s p = length - 1; p > std::max(length - 6, 0); --p, placeValue *= 36)
        sum += digitValue(text[p]) * placeValue;
    return sum;
}
