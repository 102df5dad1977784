// Measures how far two faces of a mesh are apart, the angle between them, and how flat one is.
#include "Example.h"

// The upper face leans by one degree.
static double part(double x, double y) { return x < 20 ? 3 : 10 + 0.01746 * (y - 15); }

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    // Each face is a task of its own: its item, the plane behind it, and the box around the face.
    makeTask(job, RvoCommand_MeshPlane);
    makeTask(job, RvoCommand_MeshPlane);
    setBox(job, 2, {10, 15, 3}, {16, 26, 4});
    setBox(job, 5, {30, 15, 10}, {16, 26, 4});

    RvoElemFeature *distance = nullptr, *angle = nullptr, *flatness = nullptr;
    check(RvoElement_AddElementFeature(job, &distance, "Distance", RvoFeatureType_PlaneToPlane, 0, 0, 0),
          "Adding a value");
    check(RvoElement_AddElementFeature(job, &angle, "Angle", RvoFeatureType_PlanePlaneAngle, 0, 0, 0),
          "Adding a value");
    check(RvoElement_AddElementFeature(job, &flatness, "Flatness", RvoFeatureType_Flatness, 0, 0, 0),
          "Adding a value");
    for (const int plane : {1, 4}) {
        RvoElementItem* item = RvoElement_FindElemetItemIndex(job, plane);
        for (RvoElemFeature* feature : {distance, angle})
            zArrayList_Add(RvoElemFeature_RefTab(feature), &item);
        if (plane == 4) zArrayList_Add(RvoElemFeature_RefTab(flatness), &item);
    }

    const Scan scan = scanOf(part);
    feed(job, scan);
    // Or RvoElement_LoadSTLFile(job, path, 0), instead of the scan.
    check(RvoElement_CreateBcdFromHeightMap(job, 0, 0, 0), "Making a mesh of the scan", job);
    check(RvoElement_Apply(job), "Measuring", job);
    measured(job, "Distance", 7, 0.01);      // the mean of each one's middle from the other
    measured(job, "Angle", 1, 0.02);         // up to 90: faces at 150 degrees to each other give 30
    measured(job, "Flatness", 0.012, 0.003); // the sensor's noise counts
    return 0;
}
