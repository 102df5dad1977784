// Makes items: single ones, and whole groups with their regions and features from a tool's parameter set.
//
// `item` and `group` get what was made, or null. A parent may be null; it gets the new item as its last
// reference. Texts may be null. Groups are built from
//
//   - a prefix and a title, which the labels of the items are made of,
//   - a group number, or `keepTitle`: 0 appends " Group" to the title.
//
// Edit slots (RvoEditSlotFlags) decide which settings the host sees; the counter, which several steps share,
// numbers them.
//
// Planes of a group are numbered by their size. Faces of nearly equal size therefore change places from scan
// to scan, and so do their features; a region for each plane fixes the order.
#pragma once

#include "ElementTree/RVOElement.h"

struct RvoCircleParams;
struct RvoContourParams;
struct RvoCornerParams;
struct RvoCylinderParams;
struct RvoEdgeParams;
struct RvoEllipseParams;
struct RvoPlaneParams;
struct RvoPolynomialParams;
struct RvoRectAngleParams;
struct RvoRegionParams;
struct RvoSphereParams;
struct RvoTransformParams;
struct RvoVolumeParams;

// ---- single items

using RvoItemAdder = zResult(RvoElement* element, RvoElementItem** item, RvoElementItem* parent,
                             const char* label, z32s command, z32s options);
SXL_API RvoItemAdder RvoElement_AddPlaneItem, RvoElement_AddCylinderItem, RvoElement_AddSphereItem,
    RvoElement_AddVolumeItem, RvoElement_AddSurfaceItem, RvoElement_AddGroupeItem, RvoElement_AddPolynomItem,
    RvoElement_CreateTransformItem;

// `editDataSource` lets the host choose between heights and intensities.
using RvoSourceItemAdder = zResult(RvoElement* element, RvoElementItem** item, RvoElementItem* parent,
                                   const char* label, z32s command, z32s editDataSource, z32s options);
SXL_API RvoSourceItemAdder RvoElement_AddPointItem, RvoElement_AddLineItem, RvoElement_AddCircleItem,
    RvoElement_AddRectangleItem, RvoElement_AddContourItem, RvoElement_AddMarkerItem, RvoElement_AddEdgeItem,
    RvoElement_AddEllipseItem;

SXL_API zResult RvoElement_AddRegion3DItem(RvoElement* element, RvoElementItem** item, RvoElementItem* parent,
                                           const char* label, z32s unused, z32s command, RvoRegion3d region);
SXL_API zResult RvoElement_AddTransformItem(RvoElement* element, RvoElementItem** item,
                                            RvoElementItem* parent, RvoTransformParams* params);

// ---- regions of an item

SXL_API zResult RvoElement_AddElementRegionWithCheck(RvoElement* element, RvoElementItem* item,
                                                     const char* label, z32s command, RvoRegionParams* params,
                                                     z32s* counter);
SXL_API zResult RvoElement_AddElementRegionGroup6Dof(RvoElement* element, RvoElementItem* item,
                                                     const char* label, RvoRegionParams* params,
                                                     z32s decision);
SXL_API zResult RvoElement_AddElementRegionGroup(RvoElement* element, RvoElementItem* parent,
                                                 const char* label, z32s count, z32s maximum, z32s command,
                                                 z32s decision);
SXL_API zResult RvoElement_AddDefineRegionGroup(RvoElement* element, RvoElementItem** group,
                                                RvoElementItem* parent, const char* prefix, const char* title,
                                                z32s unused, z32s count, z32s command, z32s unused2,
                                                z32s groupNumber);
SXL_API zResult RvoElement_AddElementRoiRegion(RvoElement* element, RvoElementItem* item, z32s decision);
SXL_API zResult RvoDebug_WriteRegion3DParams(RvoElementItem* item);

// ---- groups

template <class Params>
using RvoGroupBuilder = zResult(RvoElement* element, RvoElementItem* parent, const char* prefix,
                                const char* title, Params* params, z32s groupNumber);
SXL_API RvoGroupBuilder<RvoPlaneParams> RvoElement_AddElementPlaneGroup;
SXL_API RvoGroupBuilder<RvoCircleParams> RvoElement_AddElementCircleGroup, RvoElement_AddElementMarkerGroup;
SXL_API RvoGroupBuilder<RvoCylinderParams> RvoElement_AddElementCylinderGroup;
SXL_API RvoGroupBuilder<RvoRectAngleParams> RvoElement_AddElementRectangleGroup;
SXL_API RvoGroupBuilder<RvoContourParams> RvoElement_AddElementContourGroup;
SXL_API RvoGroupBuilder<RvoEdgeParams> RvoElement_AddElementLineGroup;
// The last argument of these is `keepTitle`.
SXL_API RvoGroupBuilder<RvoVolumeParams> RvoElement_AddElementVolumeGroup;
SXL_API RvoGroupBuilder<RvoEllipseParams> RvoElement_AddElementEllipseGroup;
SXL_API RvoGroupBuilder<RvoSphereParams> RvoElement_AddElementSphereGroup;
SXL_API RvoGroupBuilder<RvoPolynomialParams> RvoElement_AddElementPolynomialGroup;

// Every corner gets `reference`, which may be null, as its child.
SXL_API zResult RvoElement_AddElementCornerGroup(RvoElement* element, RvoElementItem* parent,
                                                 RvoElementItem* reference, const char* prefix,
                                                 const char* title, RvoCornerParams* params,
                                                 z32s groupNumber);
SXL_API zResult RvoElement_AddElementPointGroupe(RvoElement* element, RvoElementItem* parent,
                                                 const char* prefix, const char* title, z32s unused,
                                                 z32s count, z32s command, z32s options, z32s groupNumber);
// A point for each vertex (zPoint3d32f). `references` has as many, or is null; so is `mask` (z8u).
SXL_API zResult RvoElement_AddVertexPointGroup(RvoElement* element, zArray1* vertices, zArray1* references,
                                               zArray1* mask, z32s groupNumber);
SXL_API zResult RvoElement_AddCoordinateGroupItem(RvoElement* element, RvoElementItem** group,
                                                  RvoElementItem* parent, const char* label,
                                                  const char* title, z32s command, z32s count);
// Places the cones of a gear group on their circle.
SXL_API zResult RvoElement_UpdateGearGroupCone(RvoElementItem* group);

// ---- the steps of the builders: settings and features of one item

template <class Params>
using RvoItemSettings = zResult(RvoElement* element, RvoElementItem* item, Params* params, z32s* counter,
                                z32s index);
SXL_API RvoItemSettings<RvoPlaneParams> RvoElement_SetPlaneItemSettings;
SXL_API RvoItemSettings<RvoCircleParams> RvoElement_SetCircleItemSettings, RvoElement_SetMarkerItemSettings;
SXL_API RvoItemSettings<RvoCylinderParams> RvoElement_SetCylinderItemSettings;
SXL_API RvoItemSettings<RvoRectAngleParams> RvoElement_SetRectangleItemSettings;
SXL_API RvoItemSettings<RvoEdgeParams> RvoElement_SetLineItemSettings;
SXL_API RvoItemSettings<RvoCornerParams> RvoElement_SetCornerItemSettings;
SXL_API RvoItemSettings<RvoEllipseParams> RvoElement_SetEllipseParameters;
SXL_API RvoItemSettings<RvoSphereParams> RvoElement_SetSphereParameters;
SXL_API RvoItemSettings<RvoPolynomialParams> RvoElement_SetPolynomItemParameters;
SXL_API zResult RvoElement_SetContourItemSettings(RvoElement* element, RvoElementItem* item,
                                                  RvoContourParams* params, z32s* counter);
SXL_API zResult RvoElement_SetVolumeParameters(RvoElement* element, RvoElementItem* item,
                                               RvoVolumeParams* params, z32s* counter);
SXL_API zResult RvoElement_SetTransformParameters(RvoElement* element, RvoElementItem* item,
                                                  RvoTransformParams* params);

template <class Params>
using RvoItemFeatures = zResult(RvoElement* element, RvoElementItem* item, Params* params, z32s index);
SXL_API RvoItemFeatures<RvoPlaneParams> RvoElement_AddPlaneItemFeatures;
SXL_API RvoItemFeatures<RvoCircleParams> RvoElement_AddCircleItemFeatures, RvoElement_AddMarkerItemFeatures;
SXL_API RvoItemFeatures<RvoCylinderParams> RvoElement_AddCylinderItemFeatures;
SXL_API RvoItemFeatures<RvoRectAngleParams> RvoElement_AddRectangleItemFeatures;
SXL_API RvoItemFeatures<RvoContourParams> RvoElement_AddContourItemFeatures;
SXL_API RvoItemFeatures<RvoVolumeParams> RvoElement_SetVolumeMeasurements;
SXL_API RvoItemFeatures<RvoEllipseParams> RvoElement_SetEllipseMeasurements;
SXL_API RvoItemFeatures<RvoSphereParams> RvoElement_SetSphereMeasurements;
SXL_API zResult RvoElement_SetTransformMeasurements(RvoElement* element, RvoElementItem* item,
                                                    RvoTransformParams* params);

// ---- features between the items that a transform refers to

// Distances in space (0), along X, Y or Z (1 to 3), or in the XY plane (4).
SXL_API zResult RvoElement_AddFeaturePointPairs(RvoElement* element, RvoElementItem* item, z32s mode);
SXL_API zResult RvoElement_AddFeaturePointLinePairs(RvoElement* element, RvoElementItem* item);
SXL_API zResult RvoElement_AddFeaturePointPlanePairs(RvoElement* element, RvoElementItem* item);
// The angle (0) or the distance. "Line-Line Angle" is half of the smaller angle between two edges or axes of
// shafts, 45 degrees for those at right angles and 40 for a corner of 100, but all of it between lines that
// were drawn on a contour. The distance is the mean one of their middles from the other line. It leads down
// the step, too, when one edge lies lower.
SXL_API zResult RvoElement_AddFeatureLinePairs(RvoElement* element, RvoElementItem* item, z32s distance);
// "Plane-plane Angle" is 0 to 90 degrees: 60 between the legs of a sheet that enclose 120.
SXL_API zResult RvoElement_AddFeaturePlanePairs(RvoElement* element, RvoElementItem* item, z32s distance);
// Number the referenced items for the pairs, counting on from what is given.
SXL_API zResult RvoElement_NumberRefPoints(RvoElementItem* item, z16s* points);
SXL_API zResult RvoElement_NumberRefLines(RvoElementItem* item, z16s* lines);
SXL_API zResult RvoElement_NumberRefPlanes(RvoElementItem* item, z16s* planes);
SXL_API zResult RvoElement_NumberRefPointsLines(RvoElementItem* item, z16s* points, z16s* lines);
SXL_API zResult RvoElement_NumberRefPointsPlanes(RvoElementItem* item, z16s* points, z16s* planes);
