// The output slot of mode 6: the vertices of a mesh as 16-bit points.
#include "DataManage/RVOElementSurfaceData.x.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Simulator/RvoSimulator.h"

#include <cmath>

namespace {

// Together with noHeight this bounds each coordinate that is stored in 16 bits.
constexpr z32s largestPoint = 32767;

// A stored value v stands for v * scale + offset; pointAt does the reverse.
struct PointGrid {
    zPoint3d64f scale, offset;
};

// The longest side of the mesh takes 32000 steps. The centre of the uniform input moves the origin of the
// points when 16 bits leave room for that.
PointGrid gridAround(zPoint3d64f low, zPoint3d64f size, zPoint3d64f centre) {
    constexpr z32s steps = 32000;
    const z64f longest = std::max({size.x, size.y, size.z});
    // A mesh whose vertices all lie at one place has no length, and pointAt divides by the step,
    // so it must not be 0.
    const z64f step = longest > 0 ? longest / steps : 0.001;
    const auto originOf = [&](z64f lowest, z64f length, z64f shift) {
        const z64f middle = lowest + length / 2;
        // Half the longest side takes 16000 steps, which leaves 16767 for the shift. With a
        // longest side of 64 the step is 0.002, so a shift of up to 33.534 is used. A larger one
        // is dropped for that axis alone, and its origin is the middle of the mesh.
        return std::abs(shift) <= (largestPoint - steps / 2) * step ? middle + shift : middle;
    };
    return {{step, step, step},
            {originOf(low.x, size.x, centre.x), originOf(low.y, size.y, centre.y),
             originOf(low.z, size.z, centre.z)}};
}

zPoint3d16s pointAt(zPoint3d32f vertex, const PointGrid& grid) {
    const auto steps = [](z64f length, z64f step) {
        // Limits the value while it still has 32 bits, since narrowing first would wrap it round
        // to the other end.
        return z16s(std::clamp(roundInt32(length / step), z32s(noHeight), largestPoint));
    };
    return {steps(vertex.x - grid.offset.x, grid.scale.x), steps(vertex.y - grid.offset.y, grid.scale.y),
            steps(vertex.z - grid.offset.z, grid.scale.z)};
}

// The grey value of its colour, or how far it faces up or down.
zResult fillIntensity(RvoGeomBcd* mesh, Items<z8u> intensity) {
    if (RvoGeomBcd_HasVertexTexture(mesh)) {
        const auto colours = itemsOf<zRgb>(RvoGeomBcd_VertexTexture(mesh));
        for (z64s i = 0; i < std::min(colours.count, intensity.count); ++i)
            intensity[i] = z8u((colours[i].blue + colours[i].green + colours[i].red) / 3);
        // A texture without data falls through to the normals.
        if (colours.data) return 1;
    }
    if (RvoGeomBcd_CheckVertexNormal(mesh) != 1) return 1; // the map stays black
    const auto normals = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh));
    // A normal with z = -0.5 gives 127, the same as one with 0.5. The limit catches normals
    // slightly longer than 1, which would not fit in 8 bits.
    for (z64s i = 0; i < std::min(normals.count, intensity.count); ++i)
        intensity[i] = z8u(std::min(std::abs(normals[i].z) * 255.0F, 255.0F));
    return 1;
}

z32s pointSlot(RVOElementSurfaceData* surface) {
    // Searches backwards, so the last point cloud slot wins. Without one, or without slots, the
    // result is -1.
    z32s slot = std::min(surface->SurfaceOutCount, surfaceSlots) - 1;
    while (slot >= 0 && surface->SurfaceOuts[slot].Mode != RvoSurfaceOutputType_PointCloud) --slot;
    return slot;
}

}

zResult RVOElementSurfaceData_CreateOutputPointCloud(RVOElementSurfaceData* surface, zBool useContainerMesh) {
    CHECK(surface);
    RvoGeomBcd* mesh = surface->mesh.get();
    if (mesh && !useContainerMesh) mesh = RvoSimulator_BcdFile(surface->Simulator);
    if (!mesh) return 1;
    const z32s index = pointSlot(surface);
    if (index < 0) {
        surface->OutputTransformed = 1;
        return 1;
    }
    RvoSurfaceDataSensor& sensor = surface->sensor();
    RvoSurfaceDataSlot& slot = sensor.slots[index];
    if (slot.Exists) return 1;

    const auto vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    const z64s count = std::min<z64s>(vertices.count, RvoGeomBcd_VertexCount(mesh));
    if (count < 1) return 1;
    // Rounds the columns up so that every vertex has a place: 1005 vertices in 10 rows need 101
    // columns, and the 5 places left over get noHeight.
    const z64s rows = std::max(surface->PointOutputRows, 10), columns = (count + rows - 1) / rows;
    zPoint3d64f low, size;
    TRY(RvoGeomBcd_SetRange(mesh));
    TRY(RvoGeomBcd_GetRange(mesh, &low, &size));
    surface->Width = size.x;
    surface->Length = size.y;
    surface->Height = size.z;

    sensor.LastSlot = index;
    // An intensity map from before would not belong to the new points, and a new one is made only
    // under the condition further down.
    slot.IntensityMap.reset();
    TRY(makeMap<zPoint3d16s>(slot.SurfaceMap, rows, columns));
    const PointGrid grid = gridAround(low, size, surface->Centre);
    slot.Scale = grid.scale;
    slot.Offset = grid.offset;
    const auto points = itemsOf<zPoint3d16s>(slot.SurfaceMap.get());
    // Each band writes only its own points, so the workers need no lock.
    TRY(runInBands(surface->JobQueue, points.count, [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin; i < end; ++i)
            points[i] = i < count ? pointAt(vertices[i], grid) : zPoint3d16s{noHeight, noHeight, noHeight};
        return 1;
    }));

    if (index == 0 && surface->IntensityOutputMode > 0) {
        TRY(makeMap<z8u>(slot.IntensityMap, rows, columns));
        // Passes the vertex count as the length, so that the places left over at the end are not
        // written.
        TRY(fillIntensity(mesh, {itemsOf<z8u>(slot.IntensityMap.get()).data, count}));
    }
    return RVOElementSurfaceData_SetOutputTransformed(surface, 1, index);
}
