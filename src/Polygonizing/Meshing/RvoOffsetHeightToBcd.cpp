// The mesh is made from the pixels as they are; the corrected maps are for the tools that come after it.
#include "Polygonizing/Meshing/RvoOffsetHeightToBcd.h"

#include "DataManage/RVOElementSurfaceData.x.h"
#include "InfoManage/Job/JobMessages.h"
#include "Polygonizing/Meshing/MapMesher.h"
#include "Polygonizing/Meshing/RvoQbPolygonizing.h"
#include "Polygonizing/StitchedSensor.h"
#include "Utilities/Geometry/PointBox.h"

struct RvoOffsetHeightToBcd : zObject {
    RVOElementSurfaceData* surface = nullptr;
    RvoSensorConfig* config = nullptr;
    RvoElementMapIO* store = nullptr;
    z32s frame = 0; // the last one that was corrected
    zText256 meshFile = "", templateName = "", viewer = "";
    z32s storesMesh = 0, usesTemplate = 0, startsViewer = 0;
};
DEFINE_CLASS(RvoOffsetHeightToBcd)

namespace {

// Does nothing and returns 1 where there is no surface or no parameters. The result is that of
// noting the message, not of the job that went wrong.
zResult tell(RVOElementSurfaceData* surface, const char* text) {
    RvoGlobalParams* const params = surface ? RVOElementSurfaceData_GlobalParams(surface) : nullptr;
    return params ? RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Error, text) : 1;
}

// The calls that set maps, scale and offset name no sensor or frame: they, and frame(), go by what
// is selected here.
zResult select(RVOElementSurfaceData* surface, z32s sensor, z32s frame) {
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, sensor));
    return RVOElementSurfaceData_SetFrameIndex(surface, frame);
}

// The columns and rows of a sensor's map in its rectangular frame.
RvoTransform3D directionsOf(RVOElementSurfaceData* surface, z32s sensor) {
    // The index isn't checked, so callers keep the sensor below surfaceSensors.
    return surface->sensors[sensor].AffineMatrix;
}
// Compares only the second column of the matrix with 0, 1, 0, the direction of the rows. A slant
// of 0.001 in r01 already asks for a correction.
bool isRectangular(const RvoTransform3D& m) {
    constexpr z64f tolerance = 1e-9; // for rounding
    return std::abs(m.r01) < tolerance && std::abs(m.r11 - 1) < tolerance && std::abs(m.r21) < tolerance;
}

// Which maps a call is about.
struct Scans {
    // The ends are exclusive: sensors 0 to 4 cover four of them.
    z32s firstSensor, endSensor, firstFrame, endFrame;

    // Selects each map before its visit, so the visitor may use frame(). Places without a height
    // map are skipped, and the first failure ends the walk. The last selection stays.
    template <class Visit> zResult forEach(RVOElementSurfaceData* surface, Visit&& visit) const {
        for (z32s frame = firstFrame; frame < endFrame; ++frame)
            for (z32s sensor = firstSensor; sensor < endSensor; ++sensor) {
                TRY(select(surface, sensor, frame));
                if (surface->frame().HeightMap) TRY(visit(surface->frame(), sensor));
            }
        return 1;
    }
};

// Places the sensors, and corrects their working maps as the calibration of the motion asks for it.
zResult prepare(RVOElementSurfaceData* surface, const Scans& scans) {
    // Scale, offset and heights are changed in place, and nothing is marked here. Only
    // correctFrames() sets the mark that keeps a later call from adding the same correction again,
    // so it has to follow.
    TRY(RVOElementSurfaceData_InitSensorCoordinate(surface));
    return scans.forEach(surface, [&](RvoSurfaceDataFrame& frame, z32s) -> zResult {
        if (frame.AffineCorrected) return 1;
        // Serves as a calculator only: scale and offset go in, followMotion() adapts them, and
        // they go back to the frame.
        StitchedSensor points;
        points.input.scale = frame.Scale;
        points.input.offset = frame.Offset;
        points.followMotion(surface->SensorConfig);
        frame.Scale = points.input.scale;
        frame.Offset = points.input.offset;
        if (!points.heightCorrection) return 1;
        const Map<z32s> heights = mapOf<z32s>(frame.HeightMap);
        return runInBands(surface->JobQueue, heights.rows, [&](z64s y) {
            // One rise for the whole row, worked out at its first pixel and rounded to whole
            // height steps. It is also added where the mask has no data, which does no harm as the
            // mask stays.
            const z32s rise = roundInt32(points.correct({0, z32s(y), 0}).z);
            for (z64s x = 0; x < heights.columns; ++x) heights.at(y, x) += rise;
        });
    });
}

// One grid around all corrected maps.
zResult layOut(RVOElementSurfaceData* surface, const Scans& scans, StitchGrid& grid) {
    constexpr z64s margin = 8, unit = 4, mostCells = 60000;
    zPoint3d64f scale = {0, 0, 1};
    PointBox all;
    TRY(scans.forEach(surface, [&](const RvoSurfaceDataFrame& frame, z32s sensor) -> zResult {
        const Map<z32s> heights = mapOf<z32s>(frame.HeightMap);
        // The coarsest pixels across and along, but the finest height steps, so that no map loses
        // height resolution.
        scale = {std::max(scale.x, frame.Scale.x), std::max(scale.y, frame.Scale.y),
                 std::min(scale.z, frame.Scale.z)};
        const zPoint3d64f first = {frame.Offset.x, frame.Offset.y, 0},
                          size = {z64f(heights.columns) * frame.Scale.x, z64f(heights.rows) * frame.Scale.y,
                                  0};
        // The corners are moved by the directions of the sensor, since a slanted map needs a wider
        // box than its own columns and rows.
        all.include({first, first + size}, directionsOf(surface, sensor));
        return 1;
    }));
    // The cells are square, with the geometric mean as side: 0.1 by 0.4 gives 0.2.
    const z64f pitch = std::sqrt(scale.x * scale.y);
    // Without maps the scale stays 0 and the grid unset. That is fine, as correctFrames() then
    // finds nothing to put on it either. Written with a negation so that a NaN ends here too.
    if (!(pitch > 0 && scale.z > 0)) return 1; // no maps
    const auto cells = [=](z64f extent) {
        // Rounds up to a multiple of 4 with a margin on both sides: an extent of 100.3 cells
        // becomes 101, then 117, then 120.
        return (z64s(toInt32(std::ceil(extent / pitch))) + 2 * margin + unit - 1) / unit * unit;
    };
    grid.scale = {pitch, pitch, scale.z};
    grid.columns = cells(all.size().x);
    grid.rows = cells(all.size().y);
    // The corner falls on a whole multiple of the pitch: a low of 1.03 at a pitch of 0.2 rounds to
    // 5, less 8 is -3, so the offset is -0.6.
    grid.offset = {(std::round(all.low.x / pitch) - margin) * pitch,
                   (std::round(all.low.y / pitch) - margin) * pitch, 0};
    return grid.columns <= mostCells && grid.rows <= mostCells ? 1 : zFailure_NoInput;
}

// The sensor's working maps, with its directions as pose.
zResult readMaps(RVOElementSurfaceData* surface, z32s sensor, Buffer<z32s>& heights, StitchedSensor& points) {
    const RvoSurfaceDataFrame& frame = surface->frame();
    const Map<z32s> given = mapOf<z32s>(frame.HeightMap);
    const Map<z16s> mask = mapOf<z16s>(frame.MaskMap);
    // Heights and mask are read with the same index below.
    if (mask.count() != given.count()) return zFailure_NoInput;
    TRY(heights.allocate(given.count()));
    // The mask is folded into the heights: where it is 0, noMean stands for a missing height.
    TRY(runInBands(surface->JobQueue, given.count(),
                   [&](z64s i) { heights[i] = mask.data[i] > 0 ? given.data[i] : SampleSpreader::noMean; }));
    SensorPoints& input = points.input;
    input.workingHeights = heights.data();
    input.columns = input.stride = given.columns;
    input.rows = given.rows;
    input.scale = frame.Scale;
    input.offset = frame.Offset;
    const Map<z8u> intensities = mapOf<z8u>(frame.IntensityMap);
    // Intensities are optional, and a map of another size is left out rather than read with the
    // wrong index.
    if (intensities.count() == given.count()) input.intensities = intensities.data;
    points.pose = directionsOf(surface, sensor);
    input.setSteepest(frame.Scale);
    return 1;
}

// Puts the selected sensor's maps of the selected frame on the grid.
zResult correct(RVOElementSurfaceData* surface, z32s sensor, const StitchGrid& grid) {
    constexpr z64f outlierSize = 8; // cells
    RvoJobQueue* const queue = surface->JobQueue;
    Buffer<z32s> given;
    StitchedSensor points;
    TRY(readMaps(surface, sensor, given, points));
    const SensorPoints& input = points.input;
    Owned<RvoSubPixLut> weights;
    SampleSpreader spreader;
    // The weights depend on how large an input pixel is in cells, in each direction.
    TRY(fitWeights(weights, input.scale.x / grid.scale.x, input.scale.y / grid.scale.y));
    TRY(spreader.setUp(weights, grid.columns, grid.rows,
                       {.hasIntensity = input.intensities != nullptr, .endsAtRims = true}));
    TRY(spreadSensors(queue, spreader, {&points, 1}, grid, Layers::Mixed));
    // In the finer height parts of the grid: with cells of 0.2 and height steps of 0.001, eight
    // cells are 1600 steps, times heightParts.
    const z32s tolerance = clampToInt32(outlierSize * grid.scale.x / grid.scale.z * StitchGrid::heightParts);
    // Needs the means of the spreading above. Samples too far from the mean of their cell are
    // taken out again; the difference is formed in 64 bits because two 32-bit heights could
    // overflow it.
    TRY(spreader.remove(queue, input.rows, input.columns, points.samples(grid),
                        [=](z32s mean, z32s height) { return std::abs(z64s(mean) - height) > tolerance; }));

    WorkingMaps maps;
    TRY(makeWorkingMaps(queue, spreader, grid, input.intensities != nullptr, maps));
    // From here on the frame gets its new maps, while points.input still refers to the old ones,
    // so nothing may read it any more.
    TRY(RVOElementSurfaceData_SetHeightMap(surface, maps.heights.release()));
    TRY(RVOElementSurfaceData_SetMaskMap(surface, maps.mask.release()));
    if (maps.intensities) TRY(RVOElementSurfaceData_SetIntensityMap(surface, maps.intensities.release()));
    // Scale and offset have to change together with the maps, or the pixels would be read at the
    // wrong places.
    TRY(RVOElementSurfaceData_SetScale(surface, grid.scale));
    TRY(RVOElementSurfaceData_SetOffset(surface, grid.offset));
    // Last, so that it measures the new heights.
    TRY(surface->frame().measureHeights(surface->JobQueue));
    return 1;
}

// Maps that are rectangular already stay as they are.
zResult correctFrames(RVOElementSurfaceData* surface, const Scans& scans) {
    StitchGrid grid;
    // Laid out before the first map is replaced, and once for all, so that the corrected maps
    // share their cells.
    TRY(layOut(surface, scans, grid));
    return scans.forEach(surface, [&](const RvoSurfaceDataFrame& frame, z32s sensor) -> zResult {
        if (frame.AffineCorrected) return 1;
        if (!isRectangular(directionsOf(surface, sensor))) TRY(correct(surface, sensor, grid));
        // Marked only after the correction has worked; if it fails, the map stays unmarked. Maps
        // that needed none are marked too.
        return RVOElementSurfaceData_SetAffineCorrectionStatus(surface, 1);
    });
}

// The result tells whether the calls worked, success whether a mesh came out. The caller can thus
// go on with the correction when only the mesh is missing.
zResult polygonize(RvoOffsetHeightToBcd* tool, RvoElementItem* item, z32s& success) {
    Owned<RvoQbPolygonizing> mesher;
    TRY(RvoQbPolygonizing_Construct(mesher.out(), nullptr));
    TRY(RvoQbPolygonizing_SetElementMapIO(mesher, tool->store));
    TRY(RvoQbPolygonizing_SetBcdFileName(mesher, tool->meshFile, tool->storesMesh));
    TRY(RvoQbPolygonizing_SetBcdTemplateName(mesher, tool->templateName, tool->usesTemplate));
    TRY(RvoQbPolygonizing_SetSurface(mesher, tool->surface));
    // The maps are still slanted at this point, so the mesher has to apply the directions of the
    // sensors itself.
    useAffineMatrices(mesher);
    TRY(RvoQbPolygonizing_Run(mesher, item));
    success = RvoQbPolygonizing_Success(mesher);
    return 1;
}

// The item counts as processed either way; only the measure status tells success from failure.
zResult setStatus(RvoElementItem* item, z32s status) {
    TRY(RvoElementItem_SetMeasureStatus(item, status));
    return RvoElementItem_SetProcessStatus(item, 1);
}

}

zResult RvoOffsetHeightToBcd_Construct(RvoOffsetHeightToBcd** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

DEFINE_SETTER(RvoOffsetHeightToBcd, Surface, RVOElementSurfaceData*, surface);
DEFINE_SETTER(RvoOffsetHeightToBcd, SensorConfig, RvoSensorConfig*, config);
DEFINE_SETTER(RvoOffsetHeightToBcd, ElementMapIO, RvoElementMapIO*, store);

// The flag is set only after the text was copied, so a failed copy leaves the former wish in
// place.
#define REQUEST(Name, text, flag)                                                                            \
    zResult RvoOffsetHeightToBcd_Set##Name(RvoOffsetHeightToBcd* tool, const char* value, z32s isWanted) {   \
        CHECK(tool);                                                                                         \
        TRY(zStrCopy(tool->text, sizeof tool->text, value));                                                 \
        tool->flag = isWanted;                                                                               \
        return 1;                                                                                            \
    }
REQUEST(BcdFileName, meshFile, storesMesh)
REQUEST(BcdTemplateName, templateName, usesTemplate)
REQUEST(BcdViewerEnabled, viewer, startsViewer)
#undef REQUEST

zResult RvoOffsetHeightToBcd_Run(RvoOffsetHeightToBcd* tool, RvoElementItem* item) {
    CHECK(tool);
    RVOElementSurfaceData* const surface = tool->surface;
    if (!surface || !tool->config) {
        TRY(tell(surface, jobMessage::noTools));
        return 0;
    }
    // The config may name more sensors than the surface data has room for.
    const z32s sensors = std::min(RvoSensorConfig_SensorCount(tool->config), surfaceSensors);
    if (sensors <= 0) return tell(surface, jobMessage::wrongSensors);
    const Scans scans = {0, sensors, tool->frame, tool->frame + 1};
    // prepare() places the sensors before its own loop selects a frame.
    TRY(RVOElementSurfaceData_SetFrameIndex(surface, tool->frame));
    TRY(prepare(surface, scans));
    z32s success = 0;
    // Has to come before correctFrames(), which replaces the maps by resampled ones.
    TRY(polygonize(tool, item, success));
    TRY(correctFrames(surface, scans));
    // A missing mesh is noted in the protocol and in the item's status, but isn't a failure of the
    // call.
    if (!success && surface->GlobalParams)
        TRY(RvoGlobalParams_SetProtocolLine(surface->GlobalParams, 1,
                                            "Error: RvoOffsetHeightToBcd_RunQbPolygonizing()"));
    return item ? setStatus(item, success) : 1;
}

zResult RvoOffsetHeightToBcd_AffineCorrection(RvoOffsetHeightToBcd* tool, RvoElementItem* item) {
    CHECK(tool, item);
    const z32s sensor = RvoElementItem_SensorIndex(item);
    // The sensor comes from the item and is used as an index, so it is checked here.
    if (!tool->surface || !tool->config || sensor < 0 || sensor >= surfaceSensors) return zFailure_NoInput;
    tool->frame = std::max(RvoGlobalParams_FrameIndex(RvoElementItem_GlobalParams(item)), 0);
    // With one sensor and one frame, the grid is laid around this map alone and may differ from
    // the one that all maps would share.
    const Scans scans = {sensor, sensor + 1, tool->frame, tool->frame + 1};
    TRY(prepare(tool->surface, scans));
    TRY(correctFrames(tool->surface, scans));
    return setStatus(item, 1);
}

zResult RvoOffsetHeightToBcd_AffineCorrectionAll(RvoOffsetHeightToBcd* tool) {
    CHECK(tool);
    if (!tool->surface || !tool->config) return zFailure_NoInput;
    const z32s sensors = std::min(RvoSensorConfig_SensorCount(tool->config), surfaceSensors);
    if (sensors <= 0) return tell(tool->surface, jobMessage::wrongSensors);
    // Without a store there is nothing to note. The entries are added before the correction, one
    // for each sensor and not for each frame.
    for (z32s sensor = 0; tool->store && sensor < sensors; ++sensor) {
        RvoElementItem* item = nullptr;
        TRY(RvoElementMapIO_AddAffinityCorrection(tool->store, &item, sensor));
    }
    // Used as the exclusive end of the frames, and kept within what the surface data can hold.
    tool->frame = std::clamp(RvoSensorConfig_FrameCount(tool->config), 0, surfaceFrames);
    const Scans scans = {0, sensors, 0, tool->frame};
    TRY(prepare(tool->surface, scans));
    return correctFrames(tool->surface, scans);
}
