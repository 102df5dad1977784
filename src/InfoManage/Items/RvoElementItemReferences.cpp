// What an item refers to: the tree of a job, and how tools find their inputs in it.
#include "InfoManage/Items/RvoElementItem.x.h"

#include "Platform/Class.h"

namespace {

enum class Nested { No, InGroups, InAll };

template <class Matches>
RvoElementItem* find(RvoElementItem* item, Nested nested, z32u n, const Matches& matches) {
    CHECK(item);
    const Items<RvoElementItem*> references = referencesOf(*item);
    if (RvoElementItem* found = findUsed(references, n, matches)) return found;
    if (nested == Nested::No) return nullptr;
    for (const RvoElementItem* reference : references) {
        if (!reference || (nested == Nested::InGroups && reference->block.Type != RvoItemType_Group))
            continue;
        if (RvoElementItem* found = findUsed(referencesOf(*reference), n, matches)) return found;
    }
    return nullptr;
}

auto ofType(z32s type) {
    return [=](const RvoElementItemParams& item) { return item.Type == type; };
}
auto ofCommand(z32s command) {
    return [=](const RvoElementItemParams& item) { return item.Command == command; };
}

}

RvoElementItem* RvoElementItem_ReferenceItem(RvoElementItem* item, z32s type, z32s inGroups, z32u n) {
    return find(item, inGroups ? Nested::InGroups : Nested::No, n, ofType(type));
}

RvoElementItem* RvoElementItem_FirstReferenceItem(RvoElementItem* item, z32s type, z32s nested) {
    return find(item, nested ? Nested::InAll : Nested::No, 0, ofType(type));
}

RvoElementItem* RvoElementItem_FirstCommandItem(RvoElementItem* item, z32s command, z32s nested, z32u n) {
    return find(item, nested ? Nested::InAll : Nested::No, n, ofCommand(command));
}

RvoElementItem* RvoElementItem_ChildItemAfterCommand(RvoElementItem* item, z32s command, z32u n) {
    return find(item, Nested::No, n, ofCommand(command));
}

RvoElementItem* RvoElementItem_ChildItemAfterName(RvoElementItem* item, const char* name) {
    return find(item, Nested::No, 0,
                [=](const RvoElementItemParams& child) { return zStrCompare(child.Name, name) == 0; });
}

RvoElementItem* RvoElementItem_ChildItemAfterIndex(RvoElementItem* item, z32s index) {
    CHECK(item);
    const Items<RvoElementItem*> references = referencesOf(*item);
    return index >= 0 && index < references.count ? references[index] : nullptr;
}

z32s RvoElementItem_IsParentVisible(RvoElementItem* item) {
    CHECK(item);
    return item->ParentItem ? RvoElementItem_ItemVisible(item->ParentItem) : 1;
}

zResult RvoElementItem_AddChildItem(RvoElementItem* item, RvoElementItem* child) {
    CHECK(item);
    if (!child) return 1;
    CHECK(child);
    if (isAbove(child, item)) return zFailure_BadArgument;
    const auto id = z16s(child->block.ID);
    TRY(zArrayList_Add(item->RefIndexTab, &id));
    TRY(zArrayList_Add(item->RefTab, &child));
    child->block.ParentID = item->block.ID;
    child->ParentItem = item;
    item->block.RefItemCount = z16s(zArrayList_Count(item->RefTab));
    return 1;
}

// Tools shorten the list of references, but not that of the IDs.
zResult RvoElementItem_UpdateRefIndexTab(RvoElementItem* item) {
    CHECK(item);
    const Items<RvoElementItem*> references = referencesOf(*item);
    constexpr z16s none = -1;
    while (zArrayList_Count(item->RefIndexTab) < references.count)
        TRY(zArrayList_Add(item->RefIndexTab, &none));
    TRY(zArrayList_Shorten(item->RefIndexTab, references.count));
    const Items<z16s> ids = itemsOf<z16s>(item->RefIndexTab.get());
    for (z64s i = 0; i < ids.count; ++i) {
        if (!references[i]) continue;
        ids[i] = z16s(references[i]->block.ID);
        references[i]->block.ParentID = item->block.ID;
    }
    return 1;
}
