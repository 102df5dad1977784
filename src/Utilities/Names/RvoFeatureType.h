// What a feature measures.
#pragma once

#include "Platform/zBase.h"

enum RvoFeatureType : z32s {
    RvoFeatureType_TiltAngle = 1,
    RvoFeatureType_DirectionAngle, // of an axis or a normal; edges have theirs as RotationAngle
    RvoFeatureType_RotationAngle,
    RvoFeatureType_ConeAngle,
    RvoFeatureType_ConeHalfAngle,
    RvoFeatureType_AngleBetweenPlane,
    RvoFeatureType_AngleBetweenVector,
    RvoFeatureType_Diameter,
    RvoFeatureType_Diameter2,
    RvoFeatureType_Radius,
    RvoFeatureType_Radius2,
    RvoFeatureType_LongHoleWidth, // no tool measures these two: see examples/parts.cpp
    RvoFeatureType_LongHoleDepth,
    RvoFeatureType_CylinderHeight,
    RvoFeatureType_UnwrapHeight, // of an unwrapped cylinder
    RvoFeatureType_PointToPoint,
    RvoFeatureType_PointToLine,
    RvoFeatureType_PointToPlane,
    RvoFeatureType_LineToLine,
    RvoFeatureType_PlaneToPlane,
    RvoFeatureType_LineLineAngle, // half the acute angle
    RvoFeatureType_LinePlaneAngle,
    RvoFeatureType_PlanePlaneAngle, // 0 to 90: faces at 150 degrees to each other give 30
    RvoFeatureType_ClosestDistance,
    RvoFeatureType_ZeroDistance,
    RvoFeatureType_HeightDifference,
    RvoFeatureType_DistanceSym,
    RvoFeatureType_Distance2D,
    RvoFeatureType_DistanceParallel,      // across the line
    RvoFeatureType_DistancePerpendicular, // along the line
    RvoFeatureType_Distance3D,
    RvoFeatureType_Average,
    RvoFeatureType_PositionX,
    RvoFeatureType_PositionY,
    RvoFeatureType_PositionZ,
    RvoFeatureType_PolarPositionR,
    RvoFeatureType_PolarPositionA,
    RvoFeatureType_PolarPositionH,
    RvoFeatureType_DistanceX,
    RvoFeatureType_DistanceY,
    RvoFeatureType_DistanceZ,

    // ---- of the children of a group
    RvoFeatureType_Count = 42, // of those in use: holes, planes and balls count though they weren't found
    RvoFeatureType_AverageHeight,
    RvoFeatureType_MaxHeight,
    RvoFeatureType_MinHeight,
    RvoFeatureType_AverageWidth,
    RvoFeatureType_MaxWidth,
    RvoFeatureType_MinWidth,
    RvoFeatureType_AverageLength,
    RvoFeatureType_MaxLength,
    RvoFeatureType_MinLength,
    RvoFeatureType_AverageAngleA,
    RvoFeatureType_AverageAngleB,
    RvoFeatureType_AverageAngleC,
    RvoFeatureType_AverageDeviation,
    RvoFeatureType_AverageCenterX,
    RvoFeatureType_MaxCenterX,
    RvoFeatureType_MinCenterX,
    RvoFeatureType_AverageCenterY,
    RvoFeatureType_MaxCenterY,
    RvoFeatureType_MinCenterY,
    RvoFeatureType_AverageCenterZ,
    RvoFeatureType_MaxCenterZ,
    RvoFeatureType_MinCenterZ,
    RvoFeatureType_Area,
    RvoFeatureType_AverageArea,
    RvoFeatureType_MaxArea,
    RvoFeatureType_MinArea,
    RvoFeatureType_Volume,
    RvoFeatureType_AverageVolume,
    RvoFeatureType_MaxVolume,
    RvoFeatureType_MinVolume,
    RvoFeatureType_OtherVolume, // the first of 8 that no tool measures
    RvoFeatureType_OtherVolumeLast = 80,
    RvoFeatureType_MatchingType, // stored in old jobs
    RvoFeatureType_MatchingCount,
    RvoFeatureType_TemplateIndex, // of the template that most parts match
    RvoFeatureType_TemplateVotes, // the number of those parts

    // ---- of one item
    RvoFeatureType_AverageDepth = 85,
    RvoFeatureType_MaxDepth,
    RvoFeatureType_SliceOffset,
    RvoFeatureType_SliceVolume,
    RvoFeatureType_AngleX,
    RvoFeatureType_AngleY,
    RvoFeatureType_AngleZ,
    RvoFeatureType_Transform, // the first of 9 elements of the rotation, row by row
    RvoFeatureType_TransformIy,
    RvoFeatureType_TransformIz,
    RvoFeatureType_TransformJx,
    RvoFeatureType_TransformJy,
    RvoFeatureType_TransformJz,
    RvoFeatureType_TransformKx,
    RvoFeatureType_TransformKy,
    RvoFeatureType_TransformKz,
    RvoFeatureType_TranslationX,
    RvoFeatureType_TranslationY,
    RvoFeatureType_TranslationZ,
    RvoFeatureType_NormalX,
    RvoFeatureType_NormalY,
    RvoFeatureType_NormalZ,
    RvoFeatureType_Flatness,
    RvoFeatureType_StepDistance,
    RvoFeatureType_Deviation,
    RvoFeatureType_StandardDeviation,
    RvoFeatureType_HistogramMinimum, // then the levels 5, 10 ... 95 percent
    RvoFeatureType_HistogramMaximum = 131,
    RvoFeatureType_ReferenceDeviation,
    RvoFeatureType_Ridge, // the number of breaks
    RvoFeatureType_RidgeLength,
    RvoFeatureType_RidgeAverageHeight,
    RvoFeatureType_RidgeAverageWidth,
    RvoFeatureType_RidgeAverageArea,
    RvoFeatureType_RidgeMaxHeight,
    RvoFeatureType_RidgeMaxWidth,
    RvoFeatureType_RidgeMaxArea,
    RvoFeatureType_RidgeAverageWavelength,
    RvoFeatureType_RidgeMaxWavelength,
    RvoFeatureType_ReferenceCount,
    RvoFeatureType_DimensionX,
    RvoFeatureType_DimensionY,
    RvoFeatureType_DimensionZ,

    // ---- settings of an item that the host has made features
    RvoFeatureType_StartAngle,
    RvoFeatureType_AngleMax,
    RvoFeatureType_AngleMin,
    RvoFeatureType_MaxItemCount,
    RvoFeatureType_Sensitivity1,
    RvoFeatureType_Sensitivity2,
    RvoFeatureType_Sensitivity3,
    RvoFeatureType_Sensitivity4,
    RvoFeatureType_Filter,
    RvoFeatureType_FilterWidth,
    RvoFeatureType_Threshold,
    RvoFeatureType_LowThreshold,
    RvoFeatureType_HighThreshold,
    RvoFeatureType_DetectionOrder,
    RvoFeatureType_Decision,
    RvoFeatureType_Decision1,
    RvoFeatureType_Decision2,
    RvoFeatureType_Decision3,
    RvoFeatureType_Decision4,

    // ---- roughness
    RvoFeatureType_ArealRoughness = 168, // Sa, then those of an area in this order
    RvoFeatureType_Sz,
    RvoFeatureType_Sq,
    RvoFeatureType_Sv,
    RvoFeatureType_Sp,
    RvoFeatureType_Sku,
    RvoFeatureType_Ssk,
    RvoFeatureType_Sdq,
    RvoFeatureType_Sdr,
    RvoFeatureType_Sk,
    RvoFeatureType_Spk,
    RvoFeatureType_Svk,
    RvoFeatureType_Smr1,
    RvoFeatureType_Smr2,
    RvoFeatureType_Sal,
    RvoFeatureType_ArealRoughnessLast,     // Str
    RvoFeatureType_ProfileRoughness = 185, // the first of 89
    RvoFeatureType_ProfileRoughnessLast = 273,
    RvoFeatureType_SurfaceArea = 275,
    RvoFeatureType_MeshVolume, // its uncertainty: the volume itself is RvoFeatureType_Volume
    RvoFeatureType_MoveUncertainty,
    RvoFeatureType_GapLeft = 280,
    RvoFeatureType_GapTop,
    RvoFeatureType_GapRight,
    RvoFeatureType_GapBottom,
    RvoFeatureType_FrontGapBefore = 286,
    RvoFeatureType_ReverseGapBefore,
    RvoFeatureType_FrontGapAfter,
    RvoFeatureType_ReverseGapAfter,
    RvoFeatureType_UnwrapRadius, // these, too, are results of a cylinder unwrap
    RvoFeatureType_UnwrapReferenceHeight,
    RvoFeatureType_Cylindricity,
    RvoFeatureType_Coaxiality,
    RvoFeatureType_TotalRunOut,
    RvoFeatureType_Parallelity,
    RvoFeatureType_Perpendicularity,
    RvoFeatureType_UnwrapValueCount,
    RvoFeatureType_UnwrapValue,
    RvoFeatureType_ScoringRate, // of marks

    // ---- of the measuring system
    RvoFeatureType_SensorConfig = 1000,
    RvoFeatureType_Uncertainty,
    RvoFeatureType_AxisParameter = 1100, // + 5 * axis + parameter
    RvoFeatureType_AxisParameterLast = 1119,
    // Of a sensor's main coordinate, not of its pose: + 16 * (0 to 5 for X to C) + sensor.
    RvoFeatureType_SensorPose = 1200,
    RvoFeatureType_SensorPoseLast = 1295
};
