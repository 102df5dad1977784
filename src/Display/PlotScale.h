// The scale below a plotted picture: the outline of its colour bar, ticks with their numbers, and the unit.
#pragma once

#include "Platform/Class.h"
#include "Platform/zLink.h"
#include "Utilities/Names/RvoGeomUnits.h"

struct PlotScale {
    zRect32f bar;
    z32f pixelX, pixelY; // of the picture
    z32f numbersBelow;   // the bar, pixels
    z32s mostDecimals;
};
zResult drawPlotScale(zGraphic* graphic, const PlotScale& place, const RvoScaleRange& range);

// The plot owns the graphic when this succeeds.
zResult addLayer(zPlot* plot, const char* name, Owned<zGraphic>& graphic);
