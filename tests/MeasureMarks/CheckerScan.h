// The scan of a checker board, as a job's surface data with an item that looks for it.
#pragma once

#include "MeasureMarks/BoardView.h"

#include "Filtering/TestSurface.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"

struct CheckerScan {
    static constexpr z64f pitch = 0.1, step = 0.001;

    // With `table`, what isn't the board lies that much lower (mm). `missing` is a share of the pixels.
    explicit CheckerScan(const BoardView& view_, z64f table = 0, z64f missing = 0)
        : view(view_),
          surface(
              view_.rows, view_.columns,
              [&](z64s y, z64s x) { return z32s(std::lround(heightAt(y, x, table) / step)); },
              [](z64s, z64s) { return false; }) {
        Owned<zArray2> greys = view.image();
        std::mt19937 random(5);
        for (z64s i = 0; i < surface.mask().count(); ++i)
            if (std::uniform_real_distribution<z64f>(0, 1)(random) < missing) {
                surface.mask().data[i] = 0;
                surface.heights().data[i] = -30000;
                mapOf<z8u>(greys).data[i] = 0;
            }
        RVOElementSurfaceData_SetIntensityMap(surface.data, greys.release());
        EXPECT_EQ(RvoGlobalParams_Construct(job.out(), nullptr), 1);
        EXPECT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
        RvoGlobalParams_SetSensorCount(job, 1);
        RVOElementSurfaceData_SetGlobalParams(surface.data, job);
        RVOElementSurfaceData_SetScale(surface.data, {pitch, pitch * view.aspect, step});
        RVOElementSurfaceData_SetOffset(surface.data, offset);
        RvoElementItem_SetGlobalParams(item, job);
        RvoElementItem_SetSurface(item, surface.data);
        RvoElementItem_SetSensorIndex(item, 0);
        RvoElementItem_SetSensitivity1(item, 1);
    }

    // The board leans about an axis through its middle.
    z64f heightAt(z64s row, z64s column, z64f table) const {
        const zPoint64f at = view.boardAt(z64f(column), z64f(row));
        constexpr z64f rim = 0.8;
        const bool isBoard =
            at.x > -rim && at.y > -rim && at.x < view.squaresX + rim && at.y < view.squaresY + rim;
        if (table != 0 && !isBoard) return -table;
        constexpr z64f degrees = std::numbers::pi / 180;
        const z64f x = z64f(column) - z64f(view.columns - 1) / 2,
                   y = (z64f(row) - z64f(view.rows - 1) / 2) * view.aspect;
        const z64f across = y * std::cos(view.tiltAxis * degrees) - x * std::sin(view.tiltAxis * degrees);
        return across * std::tan(view.tilt * degrees) * pitch;
    }
    zPoint64f positionOf(z64s row, z64s column) const {
        return {offset.x + z64f(column) * pitch, offset.y + z64f(row) * pitch * view.aspect};
    }

    const zPoint3d64f offset = {-40, 7, 2};
    BoardView view;
    TestSurface surface;
    Owned<RvoGlobalParams> job;
    Owned<RvoElementItem> item;
};
