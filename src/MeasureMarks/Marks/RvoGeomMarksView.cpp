#include "MeasureMarks/Marks/RvoGeomMarksView.h"

#include "Platform/Class.h"

#include <algorithm>

struct RvoGeomMarksView : zObject {
    Held<zArrayList> marks;  // of RvoMark
    Owned<zArrayList> pairs; // of RvoMarkPair
    bool hasTransform = false;
    z32s targetCount = 0;
    z32s groupIndex = 0;
    RvoTransform3D transform = unitTransform;
};
DEFINE_CLASS(RvoGeomMarksView)

namespace {

Items<RvoMark> marksOf(RvoGeomMarksView* view) { return itemsOf<RvoMark>(view->marks.get()); }

template <class T> zResult copyList(const zArrayList* source, Owned<zArrayList>& copy) {
    TRY(makeList<T>(copy, zArrayList_Count(source)));
    return zArrayList_Assign(copy, source);
}

}

zResult RvoGeomMarksView_Construct(RvoGeomMarksView** view, zAlloc* allocator) {
    return construct(view, allocator);
}

zResult RvoGeomMarksView_SetMarks(RvoGeomMarksView* view, zArrayList* marks, zBool owns) {
    CHECK(view);
    view->pairs.reset();
    view->marks.set(marks, owns != 0);
    if (!marks) return 1;
    TRY(RvoGeomMarksView_DeleteInvalidMarks(view));
    return RvoGeomMarksView_SortMarkPair(view);
}

zResult RvoGeomMarksView_Assign(RvoGeomMarksView* view, RvoGeomMarksView* source) {
    CHECK(view, source);
    if (view == source) return 1;
    Owned<zArrayList> marks, pairs;
    if (source->marks.get()) TRY(copyList<RvoMark>(source->marks.get(), marks));
    if (source->pairs) TRY(copyList<RvoMarkPair>(source->pairs, pairs));
    view->marks.set(marks.release(), true);
    view->pairs = std::move(pairs);
    view->hasTransform = source->hasTransform;
    view->groupIndex = source->groupIndex;
    view->transform = source->transform;
    return 1;
}

DEFINE_GETTER(RvoGeomMarksView, Marks, zArrayList*, marks.get());
DEFINE_GETTER(RvoGeomMarksView, MarkPairs, zArrayList*, pairs);

zResult RvoGeomMarksView_DeleteInvalidMarks(RvoGeomMarksView* view) {
    CHECK(view);
    const Items<RvoMark> marks = marksOf(view);
    if (marks.count == 0) return 1;
    const z64s kept =
        std::remove_if(marks.begin(), marks.end(), [](const RvoMark& mark) { return mark.validFlag == 0; }) -
        marks.begin();
    for (z64s i = 0; i < kept; ++i) marks[i].runningIndex = z32s(i);
    return zArrayList_Shorten(view->marks.get(), kept);
}

zResult RvoGeomMarksView_SortMarkPair(RvoGeomMarksView* view) {
    CHECK(view);
    const Items<RvoMark> marks = marksOf(view);
    view->pairs.reset();
    TRY(makeList<RvoMarkPair>(view->pairs, marks.count * (marks.count - 1) / 2));
    for (const RvoMark& a : marks)
        for (const RvoMark* b = &a + 1; b < marks.end(); ++b) {
            const zPoint3d64f way{b->markX - a.markX, b->markY - a.markY, b->markZ - a.markZ};
            const RvoMarkPair pair{lengthOf(way), a.runningIndex, b->runningIndex, a.identifier,
                                   b->identifier};
            if (pair.distance > 0) TRY(zArrayList_Add(view->pairs, &pair));
        }
    const Items<RvoMarkPair> pairs = itemsOf<RvoMarkPair>(view->pairs);
    std::sort(pairs.begin(), pairs.end(), [](const RvoMarkPair& a, const RvoMarkPair& b) {
        if (a.distance != b.distance) return a.distance < b.distance;
        return a.index1 != b.index1 ? a.index1 < b.index1 : a.index2 < b.index2;
    });
    return 1;
}

zResult RvoGeomMarksView_SetTargetView(RvoGeomMarksView* view, zBool isTarget) {
    CHECK(view);
    view->hasTransform = isTarget != 0;
    view->targetCount += view->hasTransform;
    z32s place = 0;
    for (RvoMark& mark : marksOf(view)) {
        mark.runningIndex = place;
        mark.identifier = isTarget ? place : -1;
        ++place;
    }
    return 1;
}

DEFINE_GETTER(RvoGeomMarksView, TestSetep, z32s, targetCount);

zResult RvoGeomMarksView_SetGroupIndex(RvoGeomMarksView* view, z32s group) {
    CHECK(view);
    view->groupIndex = group;
    view->hasTransform = false;
    return 1;
}

zBool RvoGeomMarksView_CheckValidView(RvoGeomMarksView* view) {
    CHECK(view);
    return marksOf(view).count >= 3;
}

zResult RvoGeomMarksView_SetTransform(RvoGeomMarksView* view, const RvoTransform3D* transform) {
    CHECK(view);
    if (!transform) return zFailure_BadArgument;
    view->transform = *transform;
    view->hasTransform = true;
    return 1;
}

DEFINE_GETTER(RvoGeomMarksView, TransformExists, zBool, hasTransform);
DEFINE_GETTER(RvoGeomMarksView, Transform, RvoTransform3D, transform);
