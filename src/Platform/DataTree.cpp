#include "Platform/DataTree.x.h"

#include "Platform/Class.h"
#include "Platform/Key.h"
#include "Platform/ObjectCopy.h"
#include "Platform/Type.x.h"

#include <cstring>

static constinit zType zDataTreeRecord = builtInClass<zDataTree>("zDataTree");
zType* xxzDataTree_type = &zDataTreeRecord;

namespace {

template <class T> constexpr ValueKind kindOf = ValueKind::none;
template <> constexpr ValueKind kindOf<z32s> = ValueKind::signed32;
template <> constexpr ValueKind kindOf<z32u> = ValueKind::unsigned32;
template <> constexpr ValueKind kindOf<z64s> = ValueKind::signed64;
template <> constexpr ValueKind kindOf<z64f> = ValueKind::float64;

zDataItem* findChild(const zDataItem* parent, std::string_view name) {
    zDataItem* child = parent->firstChild;
    while (child && name != nameOf(*child)) child = child->next;
    return child;
}

zDataItem* find(zDataItem* item, const char* key) {
    if (!key) return nullptr;
    std::string_view rest = key;
    while (item && rest.data()) item = findChild(item, takeName(rest));
    return item;
}

zResult findOrAdd(zDataTree* tree, zDataItem* parent, const char* key, zDataItem** item) {
    if (!parent || !key) return zFailure_BadArgument;
    std::string_view rest = key;
    while (rest.data()) {
        const std::string_view name = takeName(rest);
        zDataItem* child = findChild(parent, name);
        if (!child) TRY(addDataItem(tree, parent, name, &child));
        parent = child;
    }
    *item = parent;
    return 1;
}

template <class T> zResult setNumber(zDataTree* tree, zDataItem* parent, const char* key, T value) {
    zDataItem* item;
    TRY(findOrAdd(tree, parent, key, &item));
    item->object.reset();
    item->kind = kindOf<T>;
    item->bits = 0;
    std::memcpy(&item->bits, &value, sizeof value);
    return 1;
}

template <class T> zResult readNumber(zDataItem* parent, const char* key, T* value) {
    const zDataItem* item = find(parent, key);
    if (!item) return zFailure_NotFound;
    if (item->kind != kindOf<T> || !value) return zFailure_BadArgument;
    std::memcpy(value, &item->bits, sizeof *value);
    return 1;
}

}

zResult addDataItem(zDataTree* tree, zDataItem* parent, std::string_view name, zDataItem** item) {
    TRY(tree->items.add([&](zDataItem& made) {
        made.index = tree->items.size();
        made.parent = parent;
        TRY(made.name.allocate(z64s(name.size()) + 1));
        return zMemCopy(made.name.data(), name.data(), name.size());
    }));
    zDataItem* added = *item = &tree->items[tree->items.size() - 1];
    if (!parent) return 1;
    (parent->lastChild ? parent->lastChild->next : parent->firstChild) = added;
    parent->lastChild = added;
    return 1;
}

zResult zDataTree_Construct(zDataTree** tree, zAlloc* allocator) { return constructBuiltIn(tree, allocator); }

zResult zDataTree_Add(zDataTree* tree, zDataItem* parent, const char* name, zDataItem** item) {
    CHECK(tree);
    if (!name || (!parent && zDataTree_Root(tree))) return zFailure_BadArgument;
    zDataItem* added;
    TRY(addDataItem(tree, parent, name, &added));
    if (item) *item = added;
    return 1;
}

zDataItem* zDataTree_Root(const zDataTree* tree) {
    CHECK(tree);
    return tree->items.size() ? &tree->items[0] : nullptr;
}

zDataItem* zDataTree_Child(const zDataTree* tree, zDataItem* item, const char* key) {
    CHECK(tree);
    return find(item, key);
}

zDataItem* zDataTree_FirstChild(const zDataTree* tree, zDataItem* item) {
    CHECK(tree);
    return item ? item->firstChild : nullptr;
}

zDataItem* zDataTree_NextSibling(const zDataTree* tree, zDataItem* item) {
    CHECK(tree);
    return item ? item->next : nullptr;
}

const char* zDataTree_ItemName(const zDataTree* tree, zDataItem* item) {
    CHECK(tree);
    return item ? item->name.data() : nullptr;
}

zResult zDataTree_SetChildData(zDataTree* tree, zDataItem* item, const char* key, const void* object) {
    CHECK(tree);
    Owned<zObject> copy;
    TRY(copyObject(copy.out(), object, zObject_Allocator(tree)));
    zDataItem* target;
    TRY(findOrAdd(tree, item, key, &target));
    target->kind = ValueKind::object;
    target->object = std::move(copy);
    return 1;
}

zResult zDataTree_ChildData(const zDataTree* tree, zDataItem* item, const char* key, void* object,
                            zAlloc* allocator) {
    CHECK(tree);
    const zDataItem* source = find(item, key);
    if (!source) return zFailure_NotFound;
    if (source->kind != ValueKind::object || !object) return zFailure_BadArgument;
    zObject* copy;
    TRY(copyObject(&copy, source->object, allocator));
    std::memcpy(object, &copy, sizeof copy);
    return 1;
}

#define NUMBER(Kind)                                                                                         \
    zResult zDataTree_SetChild##Kind(zDataTree* tree, zDataItem* item, const char* key, z##Kind value) {     \
        CHECK(tree);                                                                                         \
        return setNumber(tree, item, key, value);                                                            \
    }                                                                                                        \
    zResult zDataTree_Child##Kind(const zDataTree* tree, zDataItem* item, const char* key, z##Kind* value) { \
        CHECK(tree);                                                                                         \
        return readNumber(item, key, value);                                                                 \
    }
NUMBER(32s)
NUMBER(32u)
NUMBER(64s)
NUMBER(64f)
