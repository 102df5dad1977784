// Drawing elements, sensors, axes and markings into a view's picture.
//
// A picture is a map of z8u with three bytes a pixel: blue, green, red. Its display map has a record for each
// pixel: what is drawn hides what lies deeper, and leaves its pick value for the view to tell what the mouse
// is on. A view clears both and draws its surface before it calls these functions.
//
// Transforms lead from millimetres to pixels and, in z, to depths, unless a comment says otherwise. The scale
// holds the millimetres of a pixel in x and y and of a unit of depth in z; the depth factor is x over z.
// Colours are 0xAARRGGBB. Opacities go from 0 to 1.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoElementItem;
struct RvoSensorConfig;

struct RvoDisplayMapRecord {
    static constexpr z32s nothing = -2147483647 - 1;
    z32s Depth = nothing; // of what is seen; larger is nearer
    z32s Value = 0; // of the surface that is seen, then the depth of the nearest translucent area; 0: none
    z32s FacetIndex = -1; // -1: none
    z32u FacetFlags = 0;  // the pick value in the upper half, flags in the lower
};
static_assert(sizeof(RvoDisplayMapRecord) == 16);

// ---- colours and pick values. A pick index is an item's ID or 1024 and above for parts of the system.

SXL_API zResult RvoDisplay_SetRgb(z8u* rgb, z32u colour); // three bytes
SXL_API z32u RvoDisplay_getMaskValue(z32s index);         // 0xFFFFFFFF outside 0 to 1182
SXL_API z32s RvoDisplay_getMaskElemItem(z32u facetFlags); // negative where there is nothing

// ---- elements

// The items of a list (RvoElementItem) that are used, and shown unless `drawHidden` is set. `pointSize` is a
// fifth of a point's diameter in pixels.
SXL_API zResult RvoDisplay_DrawElements(const zArrayList* items, zArray2* displayMap, zArray2* picture,
                                        const RvoTransform3D* transform, const zPoint3d64f* scale,
                                        z64f pointSize, z64f opacity, z32s unused, z32s drawHidden);
SXL_API zResult RvoDisplay_DrawOneElement(RvoElementItem* item, zArray2* displayMap, zArray2* picture,
                                          const RvoTransform3D* transform, const zPoint3d64f* scale,
                                          z64f depthFactor, z64f pointSize, z64f opacity, z32u isActive);
// The plate of an X1/X2/Y stage and the items that it refers to. Nothing without a plate.
SXL_API zResult RvoDisplay_DrawAxesX1X2Y(zArray2* displayMap, zArray2* picture, RvoElementItem* plate,
                                         const RvoTransform3D* transform, const zPoint3d64f* scale,
                                         z64f depthFactor, z64f pointSize, z64f opacity);
// A mesh's markings (RvoGeomBcdMarking).
SXL_API zResult RvoDisplay_DrawMarking(const zArrayList* markings, zArray2* displayMap, zArray2* picture,
                                       const RvoTransform3D* transform, const zPoint3d64f* scale,
                                       z32s pickIndex);

// ---- the coordinate system. These transforms lead to millimetres on the screen; lengths are in pixels.

// Arrows for the axes whose bits are set (1 x, 2 y, 4 z), at the origin or in a corner of the picture.
SXL_API zResult RvoDisplay_DrawCoordinate(RvoDisplayMapRecord* displayMap, z8u* picture, z32s width,
                                          z32s height, const RvoTransform3D* transform,
                                          const zPoint3d64f* scale, z64f length, z64f radius, z32u axes,
                                          z32s inCorner, z32s darkBackground);
// The planes whose bits are set (8 yz, 16 zx, 32 xy). `size` is half a plane's side.
SXL_API zResult RvoDisplay_DrawCoordinatePlanes(RvoDisplayMapRecord* displayMap, z8u* picture, z32s width,
                                                z32s height, const RvoTransform3D* transform,
                                                const zPoint3d64f* scale, z64f size, z64f opacity,
                                                z64f depthFactor, z32u planes);

// ---- sensors

SXL_API zResult RvoDisplay_DrawPolygonBox(zArray2* displayMap, zArray2* picture, RvoSensorConfig* config,
                                          z32s sensor, const RvoTransform3D* transform, z64f depthFactor,
                                          z32s pickIndex); // the housing
SXL_API zResult RvoDisplay_DrawMeasuringField(zArray2* displayMap, zArray2* picture, RvoSensorConfig* config,
                                              z32s sensor, const RvoTransform3D* transform, z64f unused,
                                              z64f opacity, z32s pickIndex);
enum RvoDisplayField : z32s {
    RvoDisplayField_Frustum = 3, // the projector, and corners of the field: 1, 4, 8, 5 near, 2, 3, 7, 6 far
    RvoDisplayField_Box = 8      // 0 to 3 a face, 4 to 7 the opposite one
}; // any other shape: the projector and the four corners of a light plane, 1 and 4 near
SXL_API zResult RvoDisplay_MeasuringField(RvoDisplayMapRecord* displayMap, z8u* picture, z32s width,
                                          z32s height, const zPoint3d32f* points, z64f opacity,
                                          z64f depthFactor, z32s pickIndex, z32s shape, z32u colour);

// ---- profiles of line sensors, as a plot. Widths and the range of heights are in millimetres.

// A grid over the sensors' field, where the picture still shows the background.
SXL_API zResult RvoDisplay_DrawProfileGrid(zArray2* displayMap, zArray2* picture, z64f pixelSize,
                                           z64f lastWidth, z64f firstWidth, z64f range, z32s columns,
                                           z32s rows, z32u colour, z32u background);
// `profiles` has a row of zPoint32f for each sensor: a height, and a weight above 0.5 where it is valid. A
// sensor whose bit isn't set in the mask is left out.
SXL_API zResult RvoDisplay_DrawSensorProfiles(zArray2* displayMap, zArray2* picture, zArray2* profiles,
                                              RvoSensorConfig* config, z64f firstWidth, z64f range,
                                              z64f pixelSize, z32u sensors);

// ---- single shapes. A view point has a column, a row and a depth that is multiplied by the depth factor.

// A line from the first to the second point, a little in front of what lies at its depth. It leaves pick
// values above 0. With one below -10 nothing hides it.
SXL_API zResult RvoDisplay_DrawLineMap(RvoDisplayMapRecord* displayMap, z8u* picture, z32s width, z32s height,
                                       const zPoint3d32f* points, z64f depthFactor, z32s pickValue,
                                       z32s lineWidth, const z8u* rgb);
// In the inverse of the colour at its middle. It hides what is drawn later behind it.
SXL_API zResult RvoDisplay_DrawLineMapInvers(RvoDisplayMapRecord* displayMap, z8u* picture, z32s width,
                                             z32s height, const zPoint3d32f* points, z64f depthFactor,
                                             z32s depthOffset, z32s pickValue, z32s lineWidth);
// A ball at the transform's origin. The size's x is its diameter in pixels.
SXL_API zResult RvoDisplay_DrawSphere(RvoDisplayMapRecord* displayMap, z8u* picture, z32s width, z32s height,
                                      const RvoTransform3D* transform, const zPoint3d64f* size,
                                      z64f depthFactor, z32s pickIndex, z32u colour);
