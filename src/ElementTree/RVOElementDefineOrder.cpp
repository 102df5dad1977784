// The order in which hosts show the definitions of some ready-made jobs.
#include "ElementTree/RVOElementIO.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"

#include <array>
#include <span>

namespace {

struct Run {
    constexpr Run(z16s place) : first(place), last(place) {}
    constexpr Run(z16s first_, z16s last_) : first(first_), last(last_) {}
    z16s first, last;
};

// The new places of the definitions that stand at 0, 1, 2, ...
template <z64u count, z64u runs> constexpr std::array<z16s, count> places(const Run (&moved)[runs]) {
    std::array<z16s, count> all{};
    z64u next = 0;
    for (const Run& run : moved)
        for (z16s place = run.first; place <= run.last; ++place) all[next++] = place;
    return all;
}

constexpr auto wideAlignment =
    places<162>({0, 2, 3, 152, 4, 5, 156, 1, 6, 7, 161, {157, 160}, 153, 154, {8, 151}, 155});
constexpr auto cylindricalUnwrap =
    places<140>({0, 2, 3, 5, 6, 1, 4, {137, 139}, {7, 127}, 132, 136, 133, 131, 129, 130, 135, 128, 134});
constexpr auto rigidAlignment =
    places<136>({0, 2, 4, 127, 5, 6, 129, 1, 3, 135, 128, 133, 134, 131, 132, {7, 126}, 130});
constexpr auto freeformAdjustment =
    places<257>({0, 2, 4, 253, 5, 6, 125, 251, 1, 3, {254, 256}, {7, 124}, {126, 249}, 252, 250});
constexpr auto freeformAssembling =
    places<147>({0, 2, {4, 6}, 1, 3, 146, {7, 137}, 145, 144, {138, 140}, 143, 141, 142});
constexpr auto circularCuts = places<114>({0,  2,   {4, 6}, 1,   3,   113, {7, 97}, 107, 98,  103, 108,
                                           99, 104, 105,    102, 109, 100, 101,     111, 110, 106, 112});

constexpr struct {
    z32s task;
    std::span<const z16s> places;
} orders[] = {
    {RvoCommand_AlignWide, wideAlignment},
    {RvoCommand_CylinderUnwrap, cylindricalUnwrap},
    {RvoCommand_RigidAlign, rigidAlignment},
    {RvoCommand_FreeFormAlign, freeformAdjustment},
    {RvoCommand_FreeFormAlignExternal, freeformAdjustment},
    {RvoCommand_FreeFormAssembly, freeformAssembling},
    {RvoCommand_CircularCuts, circularCuts},
};

constexpr bool everyPlaceIsTakenOnce() {
    for (const auto& order : orders) {
        bool taken[512] = {};
        for (const z16s place : order.places) {
            if (z64u(place) >= order.places.size() || taken[place]) return false;
            taken[place] = true;
        }
    }
    return true;
}
static_assert(everyPlaceIsTakenOnce());

}

// A list of another length has other definitions and keeps its order.
zResult RvoElement_UpdateDefineTableOrder(RvoElement* element) {
    TRY(RvoElement_CreateDefineOrderTable(element));
    const z32s task = RvoGlobalParams_ProfileRecordingMode(RvoElement_GlobalParams(element));
    for (const auto& order : orders)
        if (order.task == task)
            return RvoElement_ReplaceDefineTableOrder(element, order.places.data(),
                                                      z32s(order.places.size()));
    return 1;
}
