// Measures a single profile of a line sensor: how wide and deep a groove is.
#include "Example.h"

// The groove is 4 mm wide and 1.2 mm deep. The part leans.
static double part(double x, double) { return 5 + 0.02 * x - (std::abs(x - 20.05) < 2 ? 1.2 : 0); }

// Tools look at surfaces: here one whose rows are all the same. In it, a lost pixel would be a slit.
static Scan surfaceOf(Scan scan) {
    std::vector<z16s>& heights = scan.heights;
    for (size_t i = 1; i + 1 < heights.size(); ++i)
        if (heights[i] == notSeen && heights[i - 1] != notSeen && heights[i + 1] != notSeen)
            heights[i] = z16s((heights[i - 1] + heights[i + 1]) / 2);
    const std::vector<z16s> profile = heights;
    scan.scale.y = scan.scale.x;
    for (; scan.rows < 50; ++scan.rows) heights.insert(heights.end(), profile.begin(), profile.end());
    return scan;
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    RvoElementItem* group = nullptr;
    check(RvoElement_AddGroupeItem(job, &group, nullptr, "Groove", 0, 0), "Adding a group", job);
    const Object edges(RvoEdgeParams_Construct);
    RvoEdgeParams_SetCommand(edges, RvoCommand_LineEdge);
    RvoEdgeParams_SetCount(edges, 2, 2);
    RvoEdgeParams_SetDetectionMode(edges, RvoEdgeMode_StrongStep, 0); // WeakStep below a depth of 10 pixels
    check(RvoElement_AddElementLineGroup(job, group, nullptr, nullptr, edges, 0), "Adding edges", job);
    setBox(job, 3, {18, 2.5}, {3, 5, 40});
    setBox(job, 5, {22, 2.5}, {3, 5, 40});
    check(RvoElement_AddFeatureLinePairs(job, group, 1), "Adding a distance", job);

    const Object planes(RvoPlaneParams_Construct);
    RvoPlaneParams_SetCommand(planes, RvoCommand_PlaneDetect);
    RvoPlaneParams_SetCount(planes, 2, 2);
    RvoPlaneParams_SetOutputDistance(planes, 1);
    check(RvoElement_AddElementPlaneGroup(job, nullptr, nullptr, nullptr, planes, 0), "Adding planes", job);

    const Scan scan = surfaceOf(scanOf(part, {.rows = 1}));
    measure(job, scan);
    measured(job, "Line-Line Distance", 4, 0.1); // to a pixel
    measured(job, "Height Difference 1", 1.2, 0.005);
    return 0;
}
