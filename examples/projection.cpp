// Measures the radius of a shaft that comes as a mesh. Seen from above, a mesh is a height map: all that is
// measured on those can be measured on it, holes and steps as well.
#include "Example.h"

int main() {
    const Library library;
    std::vector<Corner> outline; // of a shaft with a radius of 8 mm, 30 mm long
    for (int i = 0; i < 360; ++i) {
        const double angle = i * std::acos(-1) / 180;
        outline.push_back({8 * std::cos(angle), 8 * std::sin(angle)});
    }
    writeModel("shaft.stl", outline, 30);

    const Object view(RvoElement_Construct);
    makeTask(view, RvoCommand_MeshProjection);
    check(RvoElement_LoadSTLFile(view, "shaft.stl", 0), "Reading the mesh", view);
    check(RvoElement_Apply(view), "Looking at the mesh", view);

    const Object job(RvoElement_Construct);
    const Object shaft(RvoCylinderParams_Construct);
    RvoCylinderParams_SetCommand(shaft, RvoCommand_CylinderDetect);
    RvoCylinderParams_SetCount(shaft, 1, 1);
    RvoCylinderParams_SetOutputRadius(shaft, 1);
    check(RvoElement_AddElementCylinderGroup(job, nullptr, nullptr, nullptr, shaft, 0), "Adding a shaft",
          job);
    feedOutput(job, view, 0);
    check(RvoElement_Apply(job), "Measuring", job);
    measured(job, "Radius", 8, 0.005);
    return 0;
}
