// Drawing elements, sensors and axes into a view's picture.
//
// A picture is a map of z8u with three bytes a pixel: blue, green, red. Its display map has a record of 16
// bytes for each pixel, which starts with the depth of what is seen there; larger is nearer.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoGeomTransform.h"

struct RvoSensorConfig;

// The items of a list (RvoElementItem), by their display modes. `transform` leads from the world to pixels
// and depths; the scale holds millimetres a pixel in x and y and a unit of depth in z.
SXL_API zResult RvoDisplay_DrawElements(const zArrayList* items, zArray2* displayMap, zArray2* picture,
                                        const RvoTransform3D* transform, const zPoint3d64f* scale,
                                        z64f pointSize, z64f opacity, z32s unused, z32s drawHidden);
// Arrows for the axes whose bits are set, at the origin or in a corner of the picture. This transform leads
// to millimetres. Lengths are in pixels.
SXL_API zResult RvoDisplay_DrawCoordinate(void* displayMap, z8u* picture, z32s width, z32s height,
                                          const RvoTransform3D* transform, const zPoint3d64f* scale,
                                          z64f length, z64f radius, z32u axes, z32s inCorner,
                                          z32s darkBackground);
// A sensor's housing and its measuring field. `depthFactor` is the millimetres a pixel over those a unit of
// depth.
SXL_API zResult RvoDisplay_DrawPolygonBox(zArray2* displayMap, zArray2* picture, RvoSensorConfig* config,
                                          z32s sensor, const RvoTransform3D* transform, z64f depthFactor,
                                          z32s pickIndex);
SXL_API zResult RvoDisplay_DrawMeasuringField(zArray2* displayMap, zArray2* picture, RvoSensorConfig* config,
                                              z32s sensor, const RvoTransform3D* transform, z64f unused,
                                              z64f opacity, z32s pickIndex);
