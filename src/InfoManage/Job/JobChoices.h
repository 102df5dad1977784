// What the numbers mean that some settings of a job hold, beside those that RvoGlobalParams.h names.
#pragma once

#include "InfoManage/Job/RvoGlobalParams.h"

// What a job leaves for whoever looks into it, one thing at a time: UseDebugMode. Other numbers are free.
enum RvoDebugMode : z32s {
    RvoDebugMode_None,
    RvoDebugMode_Input,    // the input as .zdat, points as .pcfs; counts the runs: examples/recorded.cpp
    RvoDebugMode_InputOmc, // the input as .omc, without its place; counts the runs
    RvoDebugMode_IntermediateMaps = 6,  // of the tools, as .omc
    RvoDebugMode_RoughnessValues = 10,  // in a table of all runs
    RvoDebugMode_NoRoughnessValues,     // deletes that table
    RvoDebugMode_Printing = 13,         // messages and protocols, on the console
    RvoDebugMode_PaneContours = 14,     // of a glass pane in its housing
    RvoDebugMode_PaneContoursAndPoints, // these, and raw points as .pcfs
    RvoDebugMode_InputMaps,             // the input as .hmfs
    RvoDebugMode_InputClouds,           // the input as .pcfs
    RvoDebugMode_InputMapsOrClouds      // one of these two, by what the input is
};

// What the user may choose as a job's input.
enum RvoSourceType : z32s {
    RvoSourceType_None,
    RvoSourceType_Ranges,
    RvoSourceType_Profiles, // with uniform spacing
    RvoSourceType_ProfileClouds,
    RvoSourceType_HeightMaps, // with uniform spacing
    RvoSourceType_Clouds,
    RvoSourceType_UnmergedClouds,
    RvoSourceType_Images,
    RvoSourceType_Meshes = 11
};

// Keys of sizes that don't fit into the three numbers of a body, beside those of the body types.
enum RvoBodySizes : z32s {
    RvoBodySizes_PyramidCylinder = 25,    // its diameter, the number of pyramids, its height
    RvoBodySizes_RoughnessCurvature,      // of a roughness standard: three radii
    RvoBodySizes_RoughnessWave,           // length, direction and amplitude
    RvoBodySizes_BallDiameterAndBarPlane, // of a ball grid; z: how thick a ball bar's plane is
    RvoBodySizes_PolygonSphereCentre,     // of its ball
    RvoBodySizes_BarPlaneAndFolding       // how far that plane is; how thick folding boards are, their angle
};
// Keys of their whole numbers and switches.
enum RvoBodyNumber : z32s {
    RvoBodyNumber_BarHasPlane = 10,
    RvoBodyNumber_FoldingPlanes = 36,
    RvoBodyNumber_Polygons = 56
};

// The files that a job can read, as bits: their folders and lists name the wanted ones.
enum RvoInputFileType : z32s {
    RvoInputFileType_Obj = 0x1,
    RvoInputFileType_Omc = 0x2,
    RvoInputFileType_Bcd = 0x4,
    RvoInputFileType_Stl = 0x8,
    RvoInputFileType_Bmp = 0x10,
    RvoInputFileType_Pcd = 0x20,
    RvoInputFileType_Csv = 0x40,
    RvoInputFileType_Txt = 0x80,
    RvoInputFileType_Zdat = 0x100, // an image in a data tree file
    RvoInputFileType_Xml = 0x200,
    RvoInputFileType_Sur = 0x400,
    RvoInputFileType_Pcfs = 0x800,  // point clouds of sensors and frames
    RvoInputFileType_Hmfs = 0x1000, // height maps of sensors and frames
    RvoInputFileType_Pro = 0x2000,
    RvoInputFileType_Png = 0x4000,
    RvoInputFileType_Jpg = 0x8000,
    RvoInputFileType_Tiff = 0x10000
};
