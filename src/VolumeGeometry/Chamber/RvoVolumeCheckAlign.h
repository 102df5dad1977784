// The scan of a combustion chamber, levelled on the deck around it and centred on it.
//
// Its points count in whole steps of RangeScale, in all directions. Hosts register the class themselves.
#pragma once

#include "Platform/Declare.h"

SXL_CLASS(RvoVolumeCheckAlign);

enum RvoChamberPoint : z8u { // bits of the states
    RvoChamberPoint_Seen = 1,
    RvoChamberPoint_OnDeck = 2, // or above it
    RvoChamberPoint_Outside = 4 // of the chamber
};
enum RvoChamberWarning : z32u {
    RvoChamberWarning_NoDeck = 1, // warnings of earlier scans stay
    RvoChamberWarning_NoChamber = 2
};

SXL_API zResult RvoVolumeCheckAlign_Construct(RvoVolumeCheckAlign** align, zAlloc* allocator);
// A height map or a grid of points, of 16 or 32 bits or of floats. `pitch` is that of a height map, `step`
// the mm of whole numbers; `turn` is 0 to 7. The scan is copied.
SXL_API zResult RvoVolumeCheckAlign_SetInputData(RvoVolumeCheckAlign* align, const zArray2* scan, z64f pitch,
                                                 z64f step, z32s turn);

// In this order. Strays are dropped; the deck comes to z = 0; the chamber comes to the middle, but for an
// offset in mm.
SXL_API zResult RvoVolumeCheckAlign_CheckValidRange(RvoVolumeCheckAlign* align);
SXL_API zResult RvoVolumeCheckAlign_MaxZeroPlaneAlign(RvoVolumeCheckAlign* align);
SXL_API zResult RvoVolumeCheckAlign_SegmentChamberCenter(RvoVolumeCheckAlign* align, zPoint64f offset);
// Moves all points by (-dx, -dy) mm, then turns them by the angle in degrees.
SXL_API zResult RvoVolumeCheckAlign_Transform2D(RvoVolumeCheckAlign* align, z64f angle, z64f dx, z64f dy);

SXL_API zArray2* RvoVolumeCheckAlign_Data(RvoVolumeCheckAlign* align);  // zPoint3d32s; z is lowest for none
SXL_API zArray2* RvoVolumeCheckAlign_Valid(RvoVolumeCheckAlign* align); // z8u: RvoChamberPoint
SXL_API z64f RvoVolumeCheckAlign_RangeScale(RvoVolumeCheckAlign* align);
SXL_API z32s RvoVolumeCheckAlign_Threshold(RvoVolumeCheckAlign* align);  // a twentieth of the scan's height
SXL_API z64f RvoVolumeCheckAlign_SlopeAngle(RvoVolumeCheckAlign* align); // of the deck, degrees
SXL_API z64f RvoVolumeCheckAlign_PolarAngle(RvoVolumeCheckAlign* align); // where it falls to
SXL_API zPoint3d64f RvoVolumeCheckAlign_Center(RvoVolumeCheckAlign* align); // the scan's origin from here, mm
SXL_API z32u RvoVolumeCheckAlign_WarningStatus(RvoVolumeCheckAlign* align);
SXL_API z16u RvoVolumeCheckAlign_MaxRepeat(RvoVolumeCheckAlign* align); // of the fit to the deck
SXL_API zResult RvoVolumeCheckAlign_SetMaxRepeat(RvoVolumeCheckAlign* align, z16u value);
