#include "MeasureMarks/Marks/RvoGeomMarksPool.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "MeasureMarks/Marks/RvoMarksDetection.h"
#include "MeasureMarks/Marks/RvoMarksViewCompare.h"
#include "Platform/Class.h"

#include <algorithm>
#include <cmath>

struct RvoGeomMarksPool : zObject {
    Owned<RvoGeomMarksView> target;     // a copy of the last run's
    OwnedWithItems<zArrayList> targets; // of all runs
    OwnedWithItems<zArrayList> session;
    Owned<RvoMarksViewCompare> compare;
    Owned<RvoMarksDetection> detector;
    z64f tolerance = 0.1; // of the last run
};
DEFINE_CLASS(RvoGeomMarksPool)

namespace {

constexpr z32s mostRetries = 20; // each with a tolerance that is a fifth larger

Items<RvoGeomMarksView*> viewsOf(RvoGeomMarksPool* pool) { return itemsOf<RvoGeomMarksView*>(pool->session); }
Items<RvoMark> marksOf(RvoGeomMarksView* view) { return itemsOf<RvoMark>(RvoGeomMarksView_Marks(view)); }

// Null without marks.
zResult detect(RvoGeomMarksPool* pool, RVOElementSurfaceData* surface, Owned<RvoGeomMarksView>& view) {
    const z32s sensor = RVOElementSurfaceData_SensorIndex(surface);
    const zPoint3d64f scale = RVOElementSurfaceData_Scale(surface, sensor);
    const zPoint3d64f offset = RVOElementSurfaceData_Offset(surface, sensor);
    Owned<zArrayList> marks;
    TRY(RvoMarksDetection_Run(pool->detector, surface, &scale, &offset, marks.out()));
    if (!marks) return 1;
    TRY(RvoGeomMarksView_Construct(view.out(), nullptr));
    return RvoGeomMarksView_SetMarks(view, marks.release(), 1);
}

// Marks of one target have one size. Each round keeps those near the mean of the round before.
zResult dropOddSizes(RvoGeomMarksPool* pool) {
    z64f mean = 0, reach = 0;
    z64s before = -1;
    for (z32s round = 0; round <= 10; ++round) {
        z64f sum = 0, squares = 0;
        z64s count = 0;
        for (RvoGeomMarksView* view : viewsOf(pool))
            for (RvoMark& mark : marksOf(view)) {
                mark.validFlag = round == 0 || std::abs(mark.radius - mean) < reach;
                if (!mark.validFlag) continue;
                sum += mark.radius;
                squares += mark.radius * mark.radius;
                ++count;
            }
        if (count == 0 || count == before) break;
        before = count;
        mean = sum / z64f(count);
        reach = 3 * std::sqrt(std::max(squares / z64f(count) - mean * mean, 0.0)) + mean / 30;
    }
    for (RvoGeomMarksView* view : viewsOf(pool)) TRY(RvoGeomMarksView_DeleteInvalidMarks(view));
    return 1;
}

// The view with the most marks that hasn't been the target yet; null when it has fewer than three.
RvoGeomMarksView* chooseTarget(RvoGeomMarksPool* pool) {
    RvoGeomMarksView* best = nullptr;
    for (RvoGeomMarksView* view : viewsOf(pool))
        if (RvoGeomMarksView_TestSetep(view) == 0 && marksOf(view).count >= 3 &&
            (!best || marksOf(view).count > marksOf(best).count))
            best = view;
    return best;
}

// Compares the template with a view until they match, with growing tolerance.
zResult match(RvoGeomMarksPool* pool, RvoGeomMarksView* view) {
    z64f tolerance = pool->tolerance;
    for (z32s i = 0; i <= mostRetries && !RvoGeomMarksView_TransformExists(view); ++i, tolerance *= 1.2)
        TRY(RvoMarksViewCompare_Apply(pool->compare, pool->target, view, tolerance));
    return 1;
}

}

zResult RvoGeomMarksPool_Construct(RvoGeomMarksPool** pool, zAlloc* allocator) {
    return construct(pool, allocator, [&](RvoGeomMarksPool& made) -> zResult {
        TRY(makeList<RvoGeomMarksView*>(made.session));
        TRY(makeList<RvoGeomMarksView*>(made.targets));
        TRY(RvoMarksViewCompare_Construct(made.compare.out(), allocator));
        return RvoMarksDetection_Construct(made.detector.out(), allocator);
    });
}

zResult RvoGeomMarksPool_StartNewSession(RvoGeomMarksPool* pool) {
    CHECK(pool);
    return makeList<RvoGeomMarksView*>(pool->session);
}

zResult RvoGeomMarksPool_AddView(RvoGeomMarksPool* pool, RVOElementSurfaceData* surface) {
    CHECK(pool);
    Owned<RvoGeomMarksView> view;
    TRY(detect(pool, surface, view));
    if (!view) return 1;
    RvoGeomMarksView* added = view;
    TRY(zArrayList_Add(pool->session, &added));
    view.release();
    return 1;
}

zResult RvoGeomMarksPool_Run(RvoGeomMarksPool* pool, z64f tolerance) {
    CHECK(pool);
    pool->tolerance = tolerance;
    const Items<RvoGeomMarksView*> views = viewsOf(pool);
    if (views.count < 2) return 1;
    for (RvoGeomMarksView* view : views) TRY(RvoGeomMarksView_SetGroupIndex(view, 0));
    TRY(dropOddSizes(pool));
    z64s usable = 0;
    for (RvoGeomMarksView* view : views) {
        if (!RvoGeomMarksView_CheckValidView(view)) continue;
        TRY(RvoGeomMarksView_SetTargetView(view, 0));
        TRY(RvoGeomMarksView_SortMarkPair(view));
        ++usable;
    }
    RvoGeomMarksView* target = chooseTarget(pool);
    if (usable < 2 || !target) return 1;

    TRY(RvoGeomMarksView_SetTargetView(target, 1));
    Owned<RvoGeomMarksView> copy, kept;
    for (Owned<RvoGeomMarksView>* made : {&copy, &kept}) {
        TRY(RvoGeomMarksView_Construct(made->out(), nullptr));
        TRY(RvoGeomMarksView_Assign(*made, target));
    }
    pool->target = std::move(copy);
    for (RvoGeomMarksView* view : views)
        if (RvoGeomMarksView_CheckValidView(view)) TRY(match(pool, view));
    RvoGeomMarksView* added = kept;
    TRY(zArrayList_Add(pool->targets, &added));
    kept.release();
    return 1;
}

zResult RvoGeomMarksPool_SensorPose(RvoGeomMarksPool* pool, RVOElementSurfaceData* surface,
                                    RvoTransform3D* transform) {
    CHECK(pool);
    if (!transform) return zFailure_BadArgument;
    Owned<RvoGeomMarksView> view;
    TRY(detect(pool, surface, view));
    if (!view || !pool->target) return 1;
    TRY(match(pool, view));
    if (RvoGeomMarksView_TransformExists(view)) *transform = RvoGeomMarksView_Transform(view);
    return 1;
}

zResult RvoGeomMarksPool_LoadTemplate(RvoGeomMarksPool* pool, void*) {
    CHECK(pool);
    return 1;
}

zResult RvoGeomMarksPool_MeanTemplate(RvoGeomMarksPool* pool, void*) {
    CHECK(pool);
    return 1;
}

zResult RvoGeomMarksPool_StoreTemplate(RvoGeomMarksPool* pool, void*) {
    CHECK(pool);
    return 1;
}
