// Finds the seat of one valve in an aligned chamber, and closes its port. Hosts register the class
// themselves.
#pragma once

#include "Platform/zImage.h"
#include "Utilities/Geometry/RvoGeomTransform.h"
#include "VolumeGeometry/Chamber/ChamberSettings.h"

struct RvoSubPixLut;
struct RvoVolumeCheckAlign;

SXL_CLASS(RvoVolumeCheckValveAlg);

// The table isn't used: each valve has weights that suit its scan.
SXL_API zResult RvoVolumeCheckValveAlg_Construct(RvoVolumeCheckValveAlg** valve, RvoSubPixLut* table,
                                                 zAlloc* allocator);

#define VALVE(Type, Name, ...) DECLARE_SETTING(RvoVolumeCheckValveAlg, Type, Name)
#include "VolumeGeometry/Chamber/ChamberSettings.fields.h"
DECLARE_SETTING(RvoVolumeCheckValveAlg, z64f, RadiusFactor) // width of its map over its diameter
DECLARE_SETTING(RvoVolumeCheckValveAlg, z64f, SearchStep)   // mm between two levels
DECLARE_SETTING(RvoVolumeCheckValveAlg, z64f, RangeScale)   // mm per step of heights
DECLARE_SETTING(RvoVolumeCheckValveAlg, z8u, SegmentBit)    // the state of points below its lid
DECLARE_SETTING(RvoVolumeCheckValveAlg, z32u, MeasureIndex)

// The size of its maps: 361 to 720 pixels.
SXL_API zResult RvoVolumeCheckValveAlg_Setup(RvoVolumeCheckValveAlg* valve);
SXL_API zResult RvoVolumeCheckValveAlg_UpdateSetup(RvoVolumeCheckValveAlg* valve, RvoVolumeCheckAlign* align);
SXL_API zResult RvoVolumeCheckValveAlg_Run(RvoVolumeCheckValveAlg* valve, RvoVolumeCheckAlign* align);
// Rates the ring of the seat, and marks the points that lie below the lid.
SXL_API zResult RvoVolumeCheckValveAlg_MergeSeatRingMap(RvoVolumeCheckValveAlg* valve,
                                                        RvoVolumeCheckAlign* align);
// Puts the lid into a map of the chamber: sums of heights, z32s, with their weights, z32s, and classes, z8u.
SXL_API zResult RvoVolumeCheckValveAlg_AddValveArea(RvoVolumeCheckValveAlg* valve, zArray2* heights,
                                                    zArray2* weights, zArray2* classes, z64f cell);

SXL_API zBool RvoVolumeCheckValveAlg_ValveHoleExists(RvoVolumeCheckValveAlg* valve); // the port is open
// Where the seat is as wide as the valve. z also in the valve's own frame, from the centre that it should
// have.
SXL_API zPoint3d64f RvoVolumeCheckValveAlg_ActualValveCenter(RvoVolumeCheckValveAlg* valve);
SXL_API z64f RvoVolumeCheckValveAlg_ActualZposition(RvoVolumeCheckValveAlg* valve);
SXL_API z64f RvoVolumeCheckValveAlg_ValveRingGaps(RvoVolumeCheckValveAlg* valve); // %
// Of the ring from the round surface that fits it, in the mean; mm.
SXL_API z64f RvoVolumeCheckValveAlg_ValveAveDifference(RvoVolumeCheckValveAlg* valve);

// Maps of z32s in the valve's frame: heights as seen, the same, and those of the round surface that fits
// them.
SXL_API zArray2* RvoVolumeCheckValveAlg_InputMap(RvoVolumeCheckValveAlg* valve);
SXL_API zArray2* RvoVolumeCheckValveAlg_ProfileMapOrg(RvoVolumeCheckValveAlg* valve);
SXL_API zArray2* RvoVolumeCheckValveAlg_ProfileOutputMap(RvoVolumeCheckValveAlg* valve);
SXL_API z64f RvoVolumeCheckValveAlg_ProfileMapScale(RvoVolumeCheckValveAlg* valve); // mm per pixel
// The ring of the seat as seen (1) or as fitted (0), in mm; the lowest number elsewhere. The caller's own.
SXL_API zResult RvoVolumeCheckValveAlg_ValveSeatRingMap64f(RvoVolumeCheckValveAlg* valve, zImage** image,
                                                           z32s asSeen, RvoRegion3d* region);
// Profiles of zPoint32f: x of the seat's centre over the height, y over the height, the height over the
// radius.
SXL_API zResult RvoVolumeCheckValveAlg_SetupSeatRingProfile(RvoVolumeCheckValveAlg* valve);
SXL_API zArrayList* RvoVolumeCheckValveAlg_SeatRingProfile(RvoVolumeCheckValveAlg* valve, z32s which);
