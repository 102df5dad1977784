// A pyramid grid from inside.
#pragma once

#include "Calibration/Bodies/BodyPyramids.x.h"
#include "Calibration/Bodies/RvoPyramidGrid.h"
#include "Platform/Class.h"

struct RvoPyramidGrid : zObject {
    struct Settings { // what the body's file holds
        RvoPyramidGridParams params;
        z64f pyramidRotation = 0; // degrees, of every pyramid about its own axis
        z32s useGroundPlane = 1;  // kept for those who read the file
        z32s useInputPoints = 1;
        RvoCoordinate pose;

        z64s columns() const { return params.PyramidCountY > 0 ? std::max(params.PyramidCountX, 0) : 0; }
        z64s rows() const { return columns() > 0 ? params.PyramidCountY : 0; }
        z64s pyramids() const { return rows() * columns(); }
        bool isPossible() const { return 1 + pyramids() * pyramidFaces <= mostBodyPlanes; }
    } settings;
    RvoGlobalParams* globalParams = nullptr; // for messages

    Owned<zArrayList> corners; // of zPoint3d32f, eight for each pyramid, row by row
    bool cornersAreMeasured = false;
    bool lastFileWasRead = false; // planes go by measured corners only as long as this holds
    zPoint3d64f faceNormals[1 + pyramidFaces] = {};

    struct Lists : BodyFacets {
        Owned<zArrayList> planes;   // of RvoCalibPlane
        Owned<zArrayList> vertices; // of zPoint3d32f
    } lists;

    bool hasAllCorners() const { // the settings may have changed since
        return corners && zArrayList_Count(corners) == settings.pyramids() * pyramidCorners;
    }
};

zResult makeNominalCorners(const RvoPyramidGrid::Settings& settings, Owned<zArrayList>& corners);
