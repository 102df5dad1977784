// Scans of one target with marks, and how the sensor stood to it in each.
//
// A session collects a view for each scan. Its run takes the view with the most marks as the template and
// matches the others to it. Later scans are matched to the template.
#pragma once

#include "MeasureMarks/Marks/RvoGeomMarksView.h"

struct RVOElementSurfaceData;

SXL_CLASS(RvoGeomMarksPool);

SXL_API zResult RvoGeomMarksPool_Construct(RvoGeomMarksPool** pool, zAlloc* allocator);
SXL_API zResult RvoGeomMarksPool_StartNewSession(RvoGeomMarksPool* pool); // the template stays
// Adds the marks of the surface's current sensor and frame. Without marks there is no view.
SXL_API zResult RvoGeomMarksPool_AddView(RvoGeomMarksPool* pool, RVOElementSurfaceData* surface);
// Matches the session's views. The tolerance of distances grows up to 38 times while views are without a
// match.
SXL_API zResult RvoGeomMarksPool_Run(RvoGeomMarksPool* pool, z64f tolerance);
// From the template to the marks of the surface; stays as it is when they don't match.
SXL_API zResult RvoGeomMarksPool_SensorPose(RvoGeomMarksPool* pool, RVOElementSurfaceData* surface,
                                            RvoTransform3D* transform);

// These three do nothing and succeed.
SXL_API zResult RvoGeomMarksPool_LoadTemplate(RvoGeomMarksPool* pool, void* unused);
SXL_API zResult RvoGeomMarksPool_MeanTemplate(RvoGeomMarksPool* pool, void* unused);
SXL_API zResult RvoGeomMarksPool_StoreTemplate(RvoGeomMarksPool* pool, void* unused);
