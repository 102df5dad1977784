// What a mesh says about itself: 232 bytes behind the head of every mesh file. Lengths are in millimetres.
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"

// What a mesh holds, and a file of it.
enum RvoBcdContent : z8u {
    RvoBcdContent_FacetNormals = 1,
    RvoBcdContent_VertexNormals = 2,
    RvoBcdContent_TextureUV = 4,
    RvoBcdContent_TextureImage = 8,
    RvoBcdContent_TextureFacets = 16,
    RvoBcdContent_VertexColours = 32,
    RvoBcdContent_VertexCurvature = 64
};

enum RvoBcdDeviation : z8u {
    RvoBcdDeviation_None = 0,
    RvoBcdDeviation_Smoothing = 1, // how far it moved a vertex
    RvoBcdDeviation_Curvature = 2,
    RvoBcdDeviation_Template = 3 // the distance to a template
};

// What a scan shows at the ends of its only sensor's field.
enum RvoBcdFieldEnds : z32s {
    RvoBcdFieldEnds_Unknown = 0, // nor is the field: the mesh is no such scan, or was cut
    RvoBcdFieldEnds_Empty = 1,
    RvoBcdFieldEnds_Seen = 2 // the part or its table goes on
};
struct RvoBcdField {
    zPoint32f low = {}, high = {}; // before the mesh was moved
    RvoBcdFieldEnds ends = RvoBcdFieldEnds_Unknown;
};

struct RvoGeomBcdSettings {
    z32s vertexCount = 0;
    z32s facetCount = 0;
    z32f DigResolution = 0.0001f; // vertices are stored as multiples of it
    z32f LateralScale = 0.01f;    // x and y step of the mesh's height maps
    zPoint3d32f scale = {0.01f, 0.01f, 0.0001f};
    zPoint32s fieldSize = {1280, 1024}; // pixels
    z32s ImageSizeX = 1280;             // of the texture
    z32s ImageSizeY = 1024;
    z16u reserved1 = 0;
    z16u oldImageCount = 0;
    z16u frameCount = 0; // these four: of the job that the mesh was stored with
    z16u elementCount = 0;
    z16u featureCount = 0;
    z8u sensorCount = 0;
    z8u TextureMode = 0; // 1 grey, 3 colour
    z8u DataInitMode = RvoBcdContent_FacetNormals;
    z8u sortMode = 0; // 1: the facets are sorted
    z8u reserved3[6] = {};
    RvoTransform3D transform = unitTransform;
    z32u TextureUVCount = 0;
    z8u reserved4[2] = {};
    z8u DeviationContent = 0; // what the values of the vertices are: RvoBcdDeviation
    z8u reserved5 = 0;
    RvoBcdField field;
    z8u reserved6[44] = {};
};
static_assert(sizeof(RvoGeomBcdSettings) == 232 && offsetof(RvoGeomBcdSettings, frameCount) == 48 &&
              offsetof(RvoGeomBcdSettings, DataInitMode) == 56 &&
              offsetof(RvoGeomBcdSettings, transform) == 64 &&
              offsetof(RvoGeomBcdSettings, TextureUVCount) == 160 &&
              offsetof(RvoGeomBcdSettings, DeviationContent) == 166 &&
              offsetof(RvoGeomBcdSettings, field) == 168);

SXL_API zResult RvoGeomBcd_DefaultSettings(RvoGeomBcdSettings* settings);
