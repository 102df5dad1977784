// Every row is fitted along x; then each coefficient of the rows is fitted along y. On a full map that is the
// least-squares fit of all terms x^i y^j, without their large system of equations.
#include "Filtering/RvoInhomogenPolyn.h"

#include "Filtering/RawHeights.h"
#include "Filtering/SurfaceFit.h"
#include "InfoManage/Items/PolynomialItem.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"
#include "Utilities/Fits/PolynomialRow.h"
#include "Utilities/Maps/RvoGeomCommon.h"

#include <limits>

struct RvoInhomogenPolyn : zObject {
    zArray2 *input = nullptr, *output = nullptr, *mask = nullptr;
    bool usesMask = false;
    zPoint3d64f scale = {0.01, 0.01, 0.01};
    z32s orderX = 3, orderY = 3;
    Owned<zArray2> coefficients;
    bool isSuccess = true;
};
DEFINE_CLASS(RvoInhomogenPolyn)

namespace {

struct Form {
    Map<z32s> heights;
    Map<z16s> mask; // empty: all are valid
    PixelGrid grid;
    z64f heightScale;
    z32s orderX, orderY;

    bool isValid(z64s item) const { return !mask || mask.data[item] > 0; }
    UnitScale scaleX() const { return UnitScale(Extent{grid.x(0), grid.x(heights.columns - 1)}); }
    UnitScale scaleY() const { return UnitScale(Extent{grid.y(0), grid.y(heights.rows - 1)}); }
};

zResult sumRows(const Form& form, Buffer<LineSums>& rows) {
    TRY(rows.allocate(form.heights.rows));
    const UnitScale scale = form.scaleX();
    const z64s columns = form.heights.columns;
    for (z64s first = 0; first < columns; first += blockSize) {
        const z64s count = std::min(columns - first, blockSize);
        Block weight = {}, value = {}, x = {};
        for (z64s i = 0; i < count; ++i) x[i] = scale(form.grid.x(first + i));
        ChebyshevBlock t;
        t.set(x, 2 * form.orderX);
        for (z64s y = 0; y < form.heights.rows; ++y) {
            const z64s item = y * columns + first;
            for (z64s i = 0; i < count; ++i) {
                weight[i] = form.isValid(item + i);
                value[i] = weight[i] * form.heights.data[item + i] * form.heightScale;
            }
            for (z32s n = 0; n <= 2 * form.orderX; ++n) rows[y].moments[n] += sumOfProducts(weight, t.of[n]);
            for (z32s n = 0; n <= form.orderX; ++n) rows[y].products[n] += sumOfProducts(value, t.of[n]);
        }
    }
    return 1;
}

// Writes the coefficients of x^i y^j. Rows count alike when more than half of their pixels are valid.
zResult fitForm(const Form& form, const Map<z64f>& coefficients, bool& isSuccess) {
    Buffer<LineSums> rows;
    TRY(sumRows(form, rows));
    const UnitScale scale = form.scaleY();
    LineSums along[highestOrder + 1] = {};
    for (z64s y = 0; y < rows.size(); ++y) {
        z64f factors[highestOrder + 1];
        if (!(rows[y].moments[0] > z64f(form.heights.columns / 2)) || !rows[y].solve(form.orderX, factors))
            continue;
        const Chebyshev t(scale(form.grid.y(y)), 2 * form.orderY);
        for (z32s i = 0; i <= form.orderX; ++i) along[i].add(t, form.orderY, 1, factors[i]);
    }

    z64f powersX[highestOrder + 1][highestOrder + 1], powersY[highestOrder + 1][highestOrder + 1];
    form.scaleX().expand(form.orderX, powersX);
    scale.expand(form.orderY, powersY);
    for (z32s n = 0; n <= form.orderX; ++n) {
        z64f factors[highestOrder + 1];
        isSuccess = along[n].solve(form.orderY, factors);
        if (!isSuccess) return 1;
        for (z32s m = 0; m <= form.orderY; ++m)
            for (z32s i = 0; i <= n; ++i)
                for (z32s j = 0; j <= m; ++j)
                    coefficients.at(i, j) += factors[m] * powersX[n][i] * powersY[m][j];
    }
    return 1;
}

void subtractForm(const Form& form, const Map<z64f>& coefficients, const Map<z32s>& output) {
    for (z64s y = 0; y < form.heights.rows; ++y) {
        z64f factors[highestOrder + 1];
        for (z32s i = 0; i <= form.orderX; ++i) {
            factors[i] = 0;
            for (z32s j = form.orderY; j >= 0; --j)
                factors[i] = factors[i] * form.grid.y(y) + coefficients.at(i, j);
        }
        const PolynomialRow row(factors, form.orderX);
        for (z64s x = 0; x < form.heights.columns; ++x) {
            const z64s item = y * form.heights.columns + x;
            const z32s rest = roundHeight(form.heights.data[item] - row(form.grid.x(x)) / form.heightScale);
            output.data[item] = form.isValid(item) ? rest : 0;
        }
    }
}

z32s heightRange(const Form& form) {
    z32s lowest = std::numeric_limits<z32s>::max(), highest = std::numeric_limits<z32s>::min();
    for (z64s i = 0; i < form.heights.count(); ++i) {
        if (!form.isValid(i)) continue;
        lowest = std::min(lowest, form.heights.data[i]);
        highest = std::max(highest, form.heights.data[i]);
    }
    return lowest > highest ? 0 : lowered(highest, lowest);
}

zResult writeItem(RvoInhomogenPolyn* fit, const Form& form, z32s range, RvoElementItem* item) {
    polynomialItem::orderX.in(item->block) = fit->orderX;
    polynomialItem::orderY.in(item->block) = fit->orderY;
    polynomialItem::step.in(item->block) = 0;
    TRY(RvoElementItem_SetDimensionX(item, z64f(form.heights.columns) * fit->scale.x));
    TRY(RvoElementItem_SetDimensionY(item, z64f(form.heights.rows) * fit->scale.y));
    TRY(RvoElementItem_SetDimensionZ(item, range * fit->scale.z));
    TRY(RvoElementItem_SetNominalDim(item, fit->scale));
    TRY(RvoElementItem_SetCommand(item, RvoCommand_PolynomialInhomogeneous));
    if (fit->isSuccess)
        TRY(RvoElementItem_SetProfileData(item, fit->coefficients.release(), RvoItemDataType_z64f));
    TRY(RvoElementItem_SetMeasureStatus(item, fit->isSuccess));
    return RvoElementItem_SetProcessStatus(item, 1);
}

}

zResult RvoInhomogenPolyn_Construct(RvoInhomogenPolyn** fit, zAlloc* allocator) {
    return construct(fit, allocator);
}

DEFINE_SETTER(RvoInhomogenPolyn, InputMap, zArray2*, input);
DEFINE_SETTER(RvoInhomogenPolyn, OutputMap, zArray2*, output);

zResult RvoInhomogenPolyn_SetMaskMap(RvoInhomogenPolyn* fit, zArray2* mask, z32s use) {
    CHECK(fit);
    fit->mask = mask;
    fit->usesMask = use && mask;
    return 1;
}

DEFINE_SETTER(RvoInhomogenPolyn, Scale, const zPoint3d64f*, scale);

zResult RvoInhomogenPolyn_SetOrder(RvoInhomogenPolyn* fit, z32s orderX, z32s orderY) {
    CHECK(fit);
    fit->orderX = orderX;
    fit->orderY = orderY;
    return 1;
}

zResult RvoInhomogenPolyn_Run(RvoInhomogenPolyn* fit, RvoElementItem* item) {
    CHECK(fit);
    const auto isOrder = [](z32s order) { return order >= 0 && order <= highestOrder; };
    fit->isSuccess = fit->input && isOrder(fit->orderX) && isOrder(fit->orderY);
    if (!fit->isSuccess) return 1;
    TRY(RvoGeomCommon_CheckScale(&fit->scale.x));
    const Map<z32s> heights = mapOf<z32s>(fit->input),
                    output = fit->output ? mapOf<z32s>(fit->output) : heights;
    const Map<z16s> mask = fit->usesMask ? mapOf<z16s>(fit->mask) : Map<z16s>{};
    if (!heights || !hasSizeOf(output, fit->input) || (fit->usesMask && !hasSizeOf(mask, fit->input)))
        return zFailure_BadArgument;

    const Form form = {
        heights,      mask,        centredGrid(heights.rows, heights.columns, fit->scale.x, fit->scale.y),
        fit->scale.z, fit->orderX, fit->orderY};
    TRY(makeMap<z64f>(fit->coefficients, form.orderX + 1, form.orderY + 1));
    const Map<z64f> coefficients = mapOf<z64f>(fit->coefficients);
    TRY(fitForm(form, coefficients, fit->isSuccess));
    if (!fit->isSuccess) TRY(zArray2_Zero(fit->coefficients)); // the heights stay as they are
    const z32s range = heightRange(form);                      // the output may replace the heights
    subtractForm(form, coefficients, output);
    return item ? writeItem(fit, form, range, item) : 1;
}

DEFINE_GETTER(RvoInhomogenPolyn, IsSuccess, z32s, isSuccess);
DEFINE_GETTER(RvoInhomogenPolyn, Parameters, zArray2*, coefficients);
