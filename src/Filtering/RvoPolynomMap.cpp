#include "Filtering/RvoPolynomMap.x.h"

#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"

DEFINE_CLASS(RvoPolynomMap)

zResult solveInto(const SurfaceFit& fit, std::initializer_list<RvoPolynomial*> polynomials) {
    z64f coefficients[seriesLimit][polynomialTerms];
    bool isSolved = true;
    for (z32s s = 0; s < z32s(polynomials.size()); ++s) isSolved = isSolved && fit.solve(s, coefficients[s]);
    const z64f* solved = coefficients[0];
    for (RvoPolynomial* polynomial : polynomials) {
        TRY(RvoPolynomial_SetOrder(polynomial, z16s(fit.order())));
        if (isSolved)
            TRY(RvoPolynomial_SetCoefficients(polynomial, solved));
        else if (polynomials.size() != 2)
            TRY(RvoPolynomial_Zero(polynomial));
        solved += polynomialTerms;
    }
    return isSolved;
}

zResult solveChecked(const SurfaceFit& fit, RvoPolynomial* polynomial, RvoElementItem* item) {
    if (roundInt32(fit.weight()) >= polynomialTermsOf(fit.order())) return solveInto(fit, {polynomial});
    if (item)
        TRY(RvoGlobalParams_SetErrorMessage(
            RvoElementItem_GlobalParams(item), RvoMessageKind_Error,
            "Error: The number of points are not sufficient for the operation"));
    return zFailure_NoInput;
}

zResult needOutput(RvoPolynomMap* map) {
    if (map->output.get()) return 1;
    RvoPolynomial* made = nullptr;
    TRY(RvoPolynomial_Construct(&made, nullptr));
    map->output.set(made, true);
    return 1;
}

zResult RvoPolynomMap_Construct(RvoPolynomMap** map, zAlloc* allocator) { return construct(map, allocator); }

DEFINE_SETTER(RvoPolynomMap, JobQueue, RvoJobQueue*, queue);

zResult RvoPolynomMap_SetOrder(RvoPolynomMap* map, z32s order) {
    CHECK(map);
    if (order < 0 || order > highestOrder) return zFailure_BadArgument;
    map->order = order;
    dropOwnOutput(map);
    return 1;
}

zResult RvoPolynomMap_SetOrder2(RvoPolynomMap* map, z32s) {
    CHECK(map);
    return 1;
}

zResult RvoPolynomMap_SetStep(RvoPolynomMap* map, z32s step) {
    CHECK(map);
    map->step = std::max(step, 1);
    return 1;
}

zResult RvoPolynomMap_SetScale(RvoPolynomMap* map, const zPoint3d64f* scale) {
    CHECK(map);
    if (!scale) return zFailure_BadArgument;
    map->scale = *scale;
    map->xyScale = std::sqrt(std::abs(scale->x * scale->y));
    return 1;
}

zResult RvoPolynomMap_SetXyScale(RvoPolynomMap* map, z64f scale) {
    CHECK(map);
    map->xyScale = map->scale.x = map->scale.y = scale;
    return 1;
}

DEFINE_SETTER(RvoPolynomMap, ZScale, z64f, scale.z);

zResult RvoPolynomMap_SetOffset(RvoPolynomMap* map, const zPoint3d64f* offset) {
    CHECK(map);
    if (!offset) return zFailure_BadArgument;
    map->offset = *offset;
    map->hasOffset = true;
    return 1;
}

zResult RvoPolynomMap_SetRange(RvoPolynomMap* map, z32s x0, z32s y0, z32s x1, z32s y1) {
    CHECK(map);
    map->range = {x0, y0, x1, y1};
    map->hasRange = true;
    return 1;
}

zResult RvoPolynomMap_SetValidRange(RvoPolynomMap* map, z16s first, z16s end) {
    CHECK(map);
    map->firstValid = first;
    map->endValid = end;
    return 1;
}
