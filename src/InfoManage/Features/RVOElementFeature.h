// The features of a job: how they are made, which of them are in use.
//
// A feature and the items that it is computed from refer to each other. A set of features is made once, when
// its item is; calling a builder again adds a second set. Unless a builder says otherwise, features get the
// default unit of their type.
#pragma once

#include "ElementTree/RVOElement.h"
#include "MeasureFeature/RvoElemFeature.h"

// ---- single features

// What it is computed from goes into its RvoElemFeature_RefTab: see examples/faces.cpp. Without a label or a
// unit (0) the feature gets those of its type. `feature` is set on success only.
SXL_API zResult RvoElement_AddElementFeature(RvoElement* element, RvoElemFeature** feature, const char* label,
                                             z32s featureType, z32s unit, z64f value, z32s measured);
// A feature over the selected items, evaluated at once. 0 when none is selected.
SXL_API zResult RvoElement_CreateNewFeature(RvoElement* element, z32s featureType);
// Publishes an item's setting. Does nothing without such an item or for another edit slot.
SXL_API zResult RvoElement_AddElementDefineFeature(RvoElement* element, const char* label, z32s itemId,
                                                   z32s editSlot, z32s unit);
SXL_API z32s RvoElement_CheckDefineFeatureEnabled(z32s editSlot); // 1 when that can be published
SXL_API z32s RvoElement_FeatureCount(RvoElement* element);
SXL_API z32s RvoElement_OutputSurfaceCount(RvoElement* element);
SXL_API z32s RvoElement_DefaultFeatureUnit(RvoElement* element, z32s featureType);
SXL_API zResult RvoElement_SetFeatureDefault(RvoElement* element, RvoElemFeature* feature); // does nothing

// Gives the feature of a published setting the value that the setting has now.
zResult evaluateSetting(RvoElemFeature* feature);

// Adds a feature that is computed from one item.
zResult addItemFeature(RvoElement* element, RvoElementItem* item, const char* label, z32s featureType,
                       z32s unit = 0, z64f value = 0);

// ---- poses. The bits of `components` are 1 X, 2 Y, 4 Z, 8 A, 16 B, 32 C. An index above 0 ends the labels.

SXL_API zResult RvoElement_AddEFeatureTransMatrix(RvoElement* element, RvoElementItem* item);
SXL_API zResult RvoElement_AddSensorTransParams(RvoElement* element, RvoElementItem* item, z32s index,
                                                z32s components);
SXL_API zResult RvoElement_AddPoseTransParams(RvoElement* element, RvoElementItem* item, z32s index,
                                              z32s components);
SXL_API zResult RvoElement_AddFeatureBodyTransParams(RvoElement* element, RvoElementItem* item, z32s index,
                                                     z32s components);
// 0 components mean all. The angles are called tilt, direction and rotation, or, with `axisAngles`, X, Y, Z.
SXL_API zResult RvoElement_AddFeatureTransParams(RvoElement* element, RvoElementItem* item, z32s index,
                                                 z32s axisAngles, z32s components);
SXL_API zResult RvoElement_AddFeatureAffineTransParams(RvoElement* element, RvoElementItem* item, z32s index,
                                                       z32s components);
SXL_API zResult RvoElement_AddAxisAffineTransParams(RvoElement* element, RvoElementItem* item, z32s axis);
SXL_API zResult
RvoElement_AddFeatureMotionAxisXYZR(RvoElement* element, RvoElementItem* item, z32s index,
                                    z32s components); // 8 is the rotation, 16 the body's width
SXL_API zResult RvoElement_AddEFeatureSurfaceNormal(RvoElement* element, RvoElementItem* item);
SXL_API zResult RvoElement_AddFeatureVerifyIndicator(RvoElement* element, RvoElementItem* item);
SXL_API zResult RvoElement_AddFeatureVerifyDecision(RvoElement* element,
                                                    RvoElementItem* item); // does nothing

// ---- the measuring system

SXL_API zResult RvoElement_AddFeatureSensorConfigs(RvoElement* element); // those that its switches ask for
SXL_API zResult RvoElement_FeatureSensorConfig(RvoElement* element, RvoElemFeature* feature); // evaluates one

// ---- statistics, roughness, gaps

SXL_API zResult RvoElement_AddFeatureDeviationHistogram(RvoElement* element, RvoElementItem* item);
SXL_API zResult RvoElement_AddFeatureSurfaceRoughness(RvoElement* element, RvoElementItem* item, z32s index);
SXL_API zResult RvoElement_AddFeatureProfileRoughness(RvoElement* element, RvoElementItem* item, z32s index);
// For the profile kinds 1 (waviness), 2 (primary) and any other (roughness). A type without a unit leaves
// `unit` as it is; one that is no profile roughness writes nothing.
SXL_API zResult RvoElement_FeatureProfileRoughnessLabel(z32s featureType, z32s profileKind, char* text,
                                                        z64u capacity, z32s* unit);
constexpr z32s gapsPerSide = 20; // features, of which the item uses some
// These note the ID of the first gap in the item: in Sensitivity4, in SearchMode.
SXL_API zResult RvoElement_AddFeaturePlaneLineTransGaps(RvoElement* element, RvoElementItem* item);
SXL_API zResult RvoElement_AddFeatureFreeFormStepGaps(RvoElement* element, RvoElementItem* item);

// ---- use

// Whether a feature of a fixed set is used follows from the settings of its item. Others stay as they are.
SXL_API zResult RvoElement_CheckParticularFeatureUsed(RvoElement* element, RvoElemFeature* feature);
