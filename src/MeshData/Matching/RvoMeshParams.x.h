// A matching state from inside.
#pragma once

#include "MeshData/Matching/RvoMeshParams.h"
#include "MeshData/VertexFacets.x.h"

constexpr z32s matchSlots = bcdJobs;

struct ProjectionMap {
    Owned<zArray2> Heights, Indexes;
    z32s ImageSizeX = 0, ImageSizeY = 0;
    RvoTransform3D LocalTransform = unitTransform;
    z32s counts[matchSlots] = {};
    zBool Used = 0;
    bool hasFacets = false; // the indexes are those of facets
};

struct MatchSlot {
    z64f matrix[36] = {}, vector[6] = {};
    z32s SumCount = 0;
    z64f SumDev2 = 0;
    zPoint3d64f SumDelta = {}, SumCenter = {}, SumWeight = {};
};

// The faces that the vertices in the maps belong to. Copied, since the template may go.
struct MatchTemplateFaces {
    Buffer<zPoint3d32f> vertices, normals;
    VertexFacets around;
};

struct RvoMeshParams : zObject {
    RvoMeshParams& all() { return *this; }
    ProjectionMap* mapAt(z32s index) { return index >= 0 && index < HeightMapCount ? maps + index : nullptr; }
    zPoint3d64f centre() const { return originOf(maps[0].LocalTransform); } // of the template
    z64f size() const;                                                      // of its faces, mm

    static constexpr z32s mostMaps = 20;
    ProjectionMap maps[mostMaps];
    z32s HeightMapCount = 0;
    zPoint3d64f ImageScale = {1, 1, 0.001};
    z64f Threshold = 0.01;
    MatchTemplateFaces faces;

    MatchSlot slots[matchSlots];
    z32s UsedJobCount = 1;
    RvoJobQueue* JobQueue = nullptr;

    RvoTransform3D WorldTransform = unitTransform, ImproveTransform = unitTransform;
    zPoint3d64f TargetCenter = {}, ActualCenter = {};
    z64f ImproveRate = 0.6;
    z64f StdDeviation = 0;
    z64f Tolerance = 0, ToleranceMinimum = 0.001, ToleranceMaximum = 0;
    zBool Success = 1;
    bool isConverged = false;
    z32s repeat = 0, MaxRepeat = 0, TestCount = 0;

    Owned<zArray2> histogram; // z32s, a row for each slot
    z32s HistogramCount = 5000;
    z64f HistogramScale = 0.002, histogramMin = -5, histogramMax = 5;
    z64f HistogramExcludeRate = 10;
    z64f HistogramTolMin = 0, HistogramTolMax = 0, HistogramTolMin2 = 0, HistogramTolMax2 = 0;
};

// How far off a pair may be, so that it counts whatever the histogram says: much at first, then little.
struct PairReach {
    explicit PairReach(const RvoMeshParams& params)
        : first(params.ToleranceMaximum * std::pow(0.8, params.repeat)),
          last(5 * params.StdDeviation + params.ToleranceMinimum) {}
    z64f first, last;
};
