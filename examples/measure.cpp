// Measures a milled face with a step: from a height map to features, a picture and a stored job.
//
//   measure            makes a scan of its own
//   measure FILE.omc   measures a height map from a file
//
// Writes measure.png, where every pixel shows how far it lies from its plane, and measure.job.
#include "SxlLib.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <random>
#include <vector>

// Functions return 1 when all went well. What the user should know then stands in the job's message.
static void check(zResult status, const char* step, RvoElement* job = nullptr) {
    if (status == 1) return;
    std::fprintf(stderr, "%s failed (%d). %s\n", step, status,
                 job ? RvoGlobalParams_ErrorMessage(RvoElement_GlobalParams(job)) : "");
    std::exit(1);
}

// ---- the job: what is measured, and how good it has to be

struct Limit {
    const char* label;
    double nominal, tolerance; // mm
};
static const Limit drawing[] = {
    {"Flatness1", 0, 0.05},
    {"Flatness2", 0, 0.05},
    {"Height Difference 1", 0.5, 0.01},
};

static RvoElemFeature* findFeature(RvoElement* job, const char* label) {
    for (int i = 0; i < GetElement_FeatureCount(job); ++i) {
        RvoElemFeature* feature = GetElement_FeatureItem(job, i);
        if (std::strcmp(RvoElemFeature_Label(feature), label) == 0) return feature;
    }
    return nullptr;
}

static void defineJob(RvoElement* job) {
    RvoGlobalParams* settings = RvoElement_GlobalParams(job);
    RvoGlobalParams_SetSensorCount(settings, 1);
    RvoGlobalParams_SetFrameCount(settings, 1, 1, 0);
    RvoGlobalParams_SetSurfaceOutputDiffUsed(settings, 1); // a map of the distances from the planes
    RvoGlobalParams_UpdateSurfaceOutMode(settings, 1);

    RvoPlaneParams* planes = nullptr;
    check(RvoPlaneParams_Construct(&planes, nullptr), "Making the planes' settings");
    RvoPlaneParams_SetCommand(planes, RvoCommand_PlaneDetect);
    RvoPlaneParams_SetCount(planes, 2, 2);
    RvoPlaneParams_SetOutputFlatness(planes, 1);
    RvoPlaneParams_SetOutputNormal(planes, 1);
    RvoPlaneParams_SetOutputDistance(planes, 1);
    check(RvoElement_AddElementPlaneGroup(job, nullptr, nullptr, nullptr, planes, 0), "Adding planes", job);
    xzObject_DestroyImpl(planes);

    for (const Limit& limit : drawing) {
        RvoElemFeature* feature = findFeature(job, limit.label);
        RvoElemFeature_SetNominal(feature, limit.nominal);
        RvoElemFeature_SetTolerance(feature, limit.tolerance);
        RvoElemFeature_SetUseTolerance(feature, 1);
    }
}

// ---- the scan

struct Scan {
    static constexpr int columns = 600, rows = 400;
    static constexpr short missing = -32768;
    static constexpr zPoint3d64f scale = {0.02, 0.02, 0.001}, offset = {0, 0, 0}; // mm a step
    std::vector<short> heights = std::vector<short>(columns * rows);
};

// Rises by 10 um a millimetre along x, and by half a millimetre where its last third begins. The mill has
// left marks, somebody has left scratches, and some pixels are missing.
static Scan scanMilledFace() {
    Scan scan;
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 0.002);
    for (int y = 0; y < scan.rows; ++y)
        for (int x = 0; x < scan.columns; ++x) {
            double height = 0.01 * scan.scale.x * x + (x < 400 ? 0 : 0.5);
            height += 0.003 * std::sin(std::hypot(x, y + 300) / 5) + noise(random);
            if ((x + 2 * y) % 170 == 0) height -= 0.04;
            const bool isMissing = random() % 50 == 0;
            scan.heights[y * scan.columns + x] =
                isMissing ? scan.missing : short(std::lround(height / scan.scale.z));
        }
    return scan;
}

// The job doesn't copy the scan, which has to live until the job has run.
static void feed(RvoElement* job, const Scan& scan) {
    RVOElementSurfaceData* surface = RvoElement_SurfaceData(job);
    RVOElementSurfaceData_SetUniformSurfaceInput(surface, scan.heights.data(), nullptr, 0, 0, 0);
    RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, scan.scale, scan.offset, scan.columns,
                                                      scan.rows, 0);
    check(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), "Taking the scan", job);
}

static void feed(RvoElement* job, const char* path) {
    RvoSurfaceOmc* map = nullptr;
    check(RvoSurfaceOmc_Load(&map, path), "Reading the height map");
    check(RVOElementSurfaceData_CopyOmc(RvoElement_SurfaceData(job), map), "Taking the height map", job);
    xzObject_DestroyImpl(map);
}

// ---- the results

static void printFeatures(RvoElement* job) {
    for (int i = 0; i < GetElement_FeatureCount(job); ++i) {
        RvoElemFeature* feature = GetElement_FeatureItem(job, i);
        const char* name = RvoElemFeature_Name(feature);
        const double value = GetElement_FeatureValue(job, name);
        std::printf("%-22s", RvoElemFeature_Label(feature));
        if (value == std::numeric_limits<double>::lowest()) {
            std::printf("not measured\n");
            continue;
        }
        std::printf("%9.4f %s", value, GetElement_FeatureUnit(job, name));
        if (RvoElemFeature_UseTolerance(feature)) {
            // Limits are in mm, and so is this value, whatever unit the job shows.
            const double nominal = RvoElemFeature_Nominal(feature),
                         tolerance = RvoElemFeature_Tolerance(feature);
            std::printf("%8.3f +- %.3f  %s", nominal, tolerance,
                        std::abs(RvoElemFeature_Value(feature) - nominal) <= tolerance ? "good" : "BAD");
        }
        std::printf("\n");
    }
}

// ---- the whole way

int main(int count, char** arguments) {
    const char* file = count > 1 ? arguments[1] : nullptr;
    const Scan scan = scanMilledFace();
    const auto measure = [&](RvoElement* job) {
        file ? feed(job, file) : feed(job, scan);
        check(RvoElement_Apply(job), "Measuring", job);
        printFeatures(job);
    };

    zAssembly* library = nullptr;
    check(SxlLib_Construct(&library), "Bringing the library up");
    RvoElement* job = nullptr;
    check(RvoElement_Construct(&job, nullptr), "Making a job");
    defineJob(job);
    measure(job);
    check(RvoGeomCommon_StoreHeightmapToBitmap(RvoElement_SurfaceOutputMap(job, 0),
                                               RvoElement_OutputScale(job, 0), "measure.png"),
          "Writing the picture");

    check(RvoElement_StoreJobFileOnly(job, "measure.job"), "Storing the job", job);
    RvoElement* again = nullptr;
    check(RvoElement_Construct(&again, nullptr), "Making another job");
    check(RvoElement_LoadConfigration(again, "measure.job"), "Loading the job", again);
    std::printf("\nThe job from measure.job measures the same:\n");
    measure(again);

    xzObject_DestroyImpl(again);
    xzObject_DestroyImpl(job);
    xzObject_DestroyImpl(library);
    return 0;
}
