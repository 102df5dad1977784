/*
 * Holds what a plot shows: graphics with names, in the order in which they were added, the
 * rectangle of the world and three titles. Nothing is drawn here. The setters check their
 * arguments and store them; the getters hand out pointers to what the plot still owns.
 */
#include "Platform/Class.h"
#include "Platform/Pool.h"
#include "Platform/Type.x.h"
#include "Platform/zLink.h"

namespace {

struct Layer {
    Owned<zString> name;
    Owned<zGraphic> graphic;
};

}

struct zPlot : zObject {
    Pool<Layer> layers;
    zRect32f world = {};
    Owned<zString> title, xTitle, yTitle;
};
static constinit zType zPlotRecord = builtInClass<zPlot>("zPlot");
zType* xxzPlot_type = &zPlotRecord;

namespace {

// Titles are null until zPlot_SetTitles has run; callers get an empty text then.
const char* textOf(const zString* string) { return string ? zString_Text(string) : ""; }

bool hasGraphic(const zPlot* plot, const zGraphic* graphic) {
    for (z64s i = 0; i < plot->layers.size(); ++i)
        if (plot->layers[i].graphic == graphic) return true;
    return false;
}

}

zResult zPlot_Construct(zPlot** plot, zAlloc* allocator) { return constructBuiltIn(plot, allocator); }

zResult zPlot_Add(zPlot* plot, const char* name, zGraphic* graphic) {
    CHECK(plot, graphic);
    // A graphic belongs to one layer of the plot, which releases it, so a second layer would
    // release it again.
    if (!name || hasGraphic(plot, graphic)) return zFailure_BadArgument;
    TRY(plot->layers.add([&](Layer& layer) { return zString_Construct(layer.name.out(), name, nullptr); }));
    // Taken over only once the layer is in the pool: when zPlot_Add fails, the graphic still
    // belongs to the caller.
    plot->layers[plot->layers.size() - 1].graphic.reset(graphic);
    return 1;
}

zResult zPlot_SetWorld(zPlot* plot, z32f left, z32f bottom, z32f right, z32f top) {
    CHECK(plot);
    // Stored as a corner and extents: left 2 and right 10 give the width 8. A right edge below the
    // left one gives a negative width.
    plot->world = {left, bottom, right - left, top - bottom};
    return 1;
}

zResult zPlot_SetTitles(zPlot* plot, const char* title, const char* xTitle, const char* yTitle) {
    CHECK(plot);
    if (!title || !xTitle || !yTitle) return zFailure_BadArgument;
    TRY(zString_Construct(plot->title.out(), title, nullptr));
    TRY(zString_Construct(plot->xTitle.out(), xTitle, nullptr));
    return zString_Construct(plot->yTitle.out(), yTitle, nullptr);
}

z64s zPlot_Count(const zPlot* plot) {
    CHECK(plot);
    return plot->layers.size();
}

const char* zPlot_Name(const zPlot* plot, z64s index) {
    CHECK(plot);
    return plot->layers.holds(index) ? zString_Text(plot->layers[index].name) : nullptr;
}

zGraphic* zPlot_Graphic(const zPlot* plot, z64s index) {
    CHECK(plot);
    return plot->layers.holds(index) ? plot->layers[index].graphic.get() : nullptr;
}

zResult zPlot_World(const zPlot* plot, zRect32f* world) {
    CHECK(plot);
    if (!world) return zFailure_BadArgument;
    *world = plot->world;
    return 1;
}

const char* zPlot_Title(const zPlot* plot) {
    CHECK(plot);
    return textOf(plot->title);
}

const char* zPlot_XTitle(const zPlot* plot) {
    CHECK(plot);
    return textOf(plot->xTitle);
}

const char* zPlot_YTitle(const zPlot* plot) {
    CHECK(plot);
    return textOf(plot->yTitle);
}
