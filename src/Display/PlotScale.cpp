/*
 * Draws a horizontal scale into a graphic and hands finished graphics over to a plot. The bar's
 * outline and unit come first, then each tick that falls on the bar, with a number whose decimals
 * follow the tick step.
 */
#include "Display/PlotScale.h"

namespace {

// As many decimals as the ticks need.
const char* tickFormat(z64f step, z32s mostDecimals) {
    // A step of 0.0005 gets four decimals if more than 3 are allowed, otherwise three.
    if (step < 0.001 && mostDecimals > 3) return "%6.4f";
    if (step < 0.01) return "%6.3f";
    if (step < 0.1) return "%6.2f";
    return step < 1 ? "%6.1f" : "%6.0f";
}

}

zResult drawPlotScale(zGraphic* graphic, const PlotScale& place, const RvoScaleRange& range) {
    constexpr z32u white = 0xFFFFFFFF;
    constexpr z32s family = 1, style = 0, leftMiddle = 6, centreTop = 8;
    const z32s pen = zGraphic_AddPen(graphic, white, 1);
    const z32s font = zGraphic_AddFont(graphic, family, style, 8);
    const z32s brush = zGraphic_AddSolidBrush(graphic, white);
    for (const z32s handle : {pen, font, brush})
        if (handle < 1) return handle;

    const zRect32f& bar = place.bar;
    TRY(zGraphic_DrawRects32f(graphic, pen, 0, &bar, 1));
    const zPoint32f unit = {bar.x + bar.width + 20 * place.pixelX, bar.y + bar.height / 2 - 5 * place.pixelY};
    TRY(zGraphic_DrawString32f(graphic, font, brush, unit, 0, leftMiddle, range.unitLabel));

    for (z32s i = 0; i <= range.divisionCount; ++i) {
        const z32f value = z32f(range.firstTick + i * range.tickStep);
        const z32f x = z32f(bar.x + (value - range.start) * bar.width / (range.end - range.start));
        // Values are mapped linearly: from 0 to 10 on a bar 200 wide, 5 lies 100 from its left
        // end. Ticks beyond the ends are left out, and the negated test also drops the NaN of a
        // range without extent.
        if (!(x >= bar.x && x <= bar.x + bar.width)) continue;
        const zPoint32f tick[] = {{x, bar.y}, {x, bar.y - 8 * place.pixelY}};
        TRY(zGraphic_DrawPolyline32f(graphic, pen, tick, 2));
        char number[128];
        zStrPrintf(number, sizeof number, tickFormat(range.tickStep, place.mostDecimals), value);
        const zPoint32f below = {x, bar.y - place.numbersBelow * place.pixelY};
        TRY(zGraphic_DrawString32f(graphic, font, brush, below, 0, centreTop, number));
    }
    return 1;
}

zResult addLayer(zPlot* plot, const char* name, Owned<zGraphic>& graphic) {
    TRY(zPlot_Add(plot, name, graphic));
    // Ownership is given up only after the plot has taken the graphic; on a failure it stays with
    // the caller's handle.
    graphic.release();
    return 1;
}
