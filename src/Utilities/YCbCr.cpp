#include "Utilities/YCbCr.h"

#include "Platform/Class.h"

z8u RvoGeomMath_YCbCrToR(z32s y, z32s cb, z32s cr) { return z8u(redOf(y, cb, cr)); }
z8u RvoGeomMath_YCbCrToG(z32s y, z32s cb, z32s cr) { return z8u(greenOf(y, cb, cr)); }
z8u RvoGeomMath_YCbCrToB(z32s y, z32s cb, z32s cr) { return z8u(blueOf(y, cb, cr)); }
z8u RvoGeomMath_RGBToY(z8u r, z8u g, z8u b) { return z8u(lumaOf(r, g, b)); }
z8u RvoGeomMath_RGBToCb(z8u r, z8u g, z8u b) { return z8u(blueChromaOf(r, g, b)); }
z8u RvoGeomMath_RGBToCr(z8u r, z8u g, z8u b) { return z8u(redChromaOf(r, g, b)); }
