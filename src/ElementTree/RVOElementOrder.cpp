// The host's order of definitions and features.
#include "ElementTree/RVOElement.x.h"

#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "Platform/Class.h"

#include <limits>
#include <utility>

namespace {

// Holds the present order. 0 when there is nothing to order, and the table stays as it was.
zResult makeTable(Owned<zArray1>& table, const zArrayList* list) {
    const z64s count = zArrayList_Count(list);
    if (count < 2 || count > std::numeric_limits<z16s>::max()) return 0;
    TRY(makeArray<z16s>(table, count));
    const Items<z16s> ranks = itemsOf<z16s>(table);
    for (z64s i = 0; i < count; ++i) ranks[i] = z16s(i);
    return 1;
}

// Exchanges entries that are out of order, each with the ones behind it: those of equal rank may change
// places, and hosts rely on the result.
void sortByTable(const zArray1* table, const zArrayList* list) {
    const Items<z16s> ranks = itemsOf<z16s>(table);
    const Items<void*> entries = itemsOf<void*>(list);
    if (ranks.count < entries.count) return;
    for (z64s i = 0; i < entries.count; ++i)
        for (z64s j = i + 1; j < entries.count; ++j)
            if (ranks[i] > ranks[j]) {
                std::swap(ranks[i], ranks[j]);
                std::swap(entries[i], entries[j]);
            }
}

// Whether the host's ranks fit the table.
bool takeRanks(const zArray1* table, const z16s* ranks, z32s count) {
    if (!ranks || zArray_Count(table) != count) return false;
    return zMemCopy(zArray_Data(table), ranks, z64u(count) * sizeof(z16s)) == 1;
}

}

// ---- definitions

zResult RvoElement_CreateDefineOrderTable(RvoElement* element) {
    CHECK(element);
    return makeTable(element->DefineOrderTable, element->ElementMapIO->OrderMap);
}

DEFINE_GETTER(RvoElement, DefineOrderTable, zArray1*, DefineOrderTable);

zResult RvoElement_SetNewDefineOrder(RvoElement* element) {
    CHECK(element);
    sortByTable(element->DefineOrderTable, element->ElementMapIO->OrderMap);
    element->DefineOrderTable.reset();
    return 1;
}

zResult RvoElement_ReplaceDefineTableOrder(RvoElement* element, const z16s* ranks, z32s count) {
    TRY(RvoElement_CreateDefineOrderTable(element));
    if (takeRanks(element->DefineOrderTable, ranks, count)) return RvoElement_SetNewDefineOrder(element);
    element->DefineOrderTable.reset();
    return 1;
}

// ---- features, whose table stays

zResult RvoElement_CreateMeasureOrderTable(RvoElement* element) {
    CHECK(element);
    return makeTable(element->MeasureOrderTable, element->ElementMapIO->FeatureMap);
}

DEFINE_GETTER(RvoElement, MeasureOrderTable, zArray1*, MeasureOrderTable);

zResult RvoElement_SetNewMeasureOrder(RvoElement* element) {
    CHECK(element);
    sortByTable(element->MeasureOrderTable, element->ElementMapIO->FeatureMap);
    return 1;
}

zResult RvoElement_ReplaceMeasurementTableOrder(RvoElement* element, const z16s* ranks, z32s count) {
    TRY(RvoElement_CreateMeasureOrderTable(element));
    return takeRanks(element->MeasureOrderTable, ranks, count) ? RvoElement_SetNewMeasureOrder(element) : 1;
}
