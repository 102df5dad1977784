// What a run of circular cuts found, for its reports and its items.
#pragma once

#include "InfoManage/Items/RvoElementMapIO.h"
#include "Polygonizing/RoundParts/SectionCircles.h"

struct CutCircle {
    enum Kind { Cylinder, Circumscribed, Inscribed, Concave, CentreRing, kindCount };

    Kind kind;
    z32s cut;
    z32s flute = 0;       // of a concave circle; for a ring, how many it goes through
    z64f x, y, z, radius; // about the part's axis, which is the y axis
    z64f deviation = 0;   // standard deviation of its points
};

struct CircularCuts {
    z64s cutCount = 0, sectionCount = 0;
    Buffer<SectionPoint> points; // of the sections of each cut
    Buffer<z64f> positions;      // of the cuts, along the axis
    Buffer<CutCircle> circles;   // cut by cut; a ring stands before its concave circles
    zPoint3d64f inputScale = {};
    z64s rowCount = 0;
    z64f neighbour = 0; // how far what was left out stands out of the part
    // What has no circles: cuts where nothing was seen, those with another number of flutes, those that are
    // deep on less than three sides, and flutes.
    z32s emptyCuts = 0, oddCuts = 0, oddFlutes = 0, openCuts = 0, notRound = 0;

    Items<SectionPoint> pointsOf(z64s cut) { return {points.data() + cut * sectionCount, sectionCount}; }
};

// "Concave Circles_2_1": what the user reads. Cuts and flutes count from 1.
zResult nameCircle(zText64& name, const CutCircle& circle);

// Tables of the circles and the points of the cuts in the job's template folder, and the circles on the
// console. Files of the first run are new, later runs append to them.
zResult reportCuts(CircularCuts& cuts, RvoGlobalParams* params, z32s run);

// A mesh file without a mesh, which holds the job's items and those of the cuts.
zResult storeCuts(CircularCuts& cuts, RvoGlobalParams* params, RvoSensorConfig* config, RvoElementMapIO* job);
