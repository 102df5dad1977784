// What users and hosts do between two scans of a part changes nothing: all ready-made jobs measure the same
// after it. Each run of each job costs time, so a step does several things.
#include "Jobs/JobTruth.h"
#include "Scratch.h"

#include "DataManage/RVOSurfaceIO.h"
#include "InfoManage/Definitions/RvoElemDefine.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "MeshData/View/RvoGeomBcdView.h"
#include "SurfaceGeometry/MapView/RvoSurfaceDraw.h"

#include <list>

namespace {

// A job on its day; some steps go on with a copy.
class Day {
public:
    explicit Day(const JobTruth& itsTruth) : truth_(itsTruth) {
        job = makeJob(scan_);
        scan_.noise = 0.001;
        isMesh_ = bool(job->part);
        job->start();
    }

    void refresh() const {
        EXPECT_EQ(RvoElement_CreatDescribeMap(*job), 1);
        EXPECT_EQ(RvoElement_UpdateInputs(*job), 1);
    }
    void feed() { feed(scan_); }
    void apply() const { RvoElement_Apply(*job); }
    void measure() { feed(), apply(); }
    void measureAnother() { // it lies a little aside, lower and turned
        SimulatedScan other = scan_;
        other.part = RvoGeomCommon_Transform3d({.X = 0.7, .Y = -0.4, .Z = -0.3, .C = 0.5}) * scan_.part;
        feed(other), apply();
    }
    void measureNothing() {
        SimulatedScan empty = scan_;
        empty.clear();
        feed(empty), apply();
    }
    void load() {
        auto loaded = std::make_unique<MadeJob>();
        EXPECT_EQ(RvoElement_StoreJobFileOnly(*job, path("job.bcd").c_str()), 1);
        EXPECT_EQ(RvoElement_LoadConfigration(*loaded, path("job.bcd").c_str()), 1);
        goOnWith(std::move(loaded));
    }
    void copy() {
        auto copied = std::make_unique<MadeJob>();
        EXPECT_EQ(RvoElement_Assign(*copied, *job), 1);
        goOnWith(std::move(copied));
    }
    // Another sensor and other units, and back again, as a user tries them.
    void tryOthers() const {
        RvoGlobalParams* const params = job->params();
        const z32s sensors = RvoGlobalParams_SensorCount(params);
        for (const z32s count : {sensors + 1, sensors})
            RvoGlobalParams_SetSensorCount(params, count), refresh();
        const z32s unit = RvoGlobalParams_UnitMode(params, 0),
                   isOffered = RvoGlobalParams_UnitModeEditable(params, 0);
        for (const z32s other : {unit + 1, unit})
            RvoGlobalParams_SetUnitMode(params, 0, other, isOffered), refresh();
    }
    void draw() const {
        Owned<RvoSurfaceDraw> view;
        ASSERT_EQ(RvoSurfaceDraw_Construct(view.out(), nullptr), 1);
        RvoSurfaceDraw_SetElement(view, *job);
        RvoSurfaceDraw_SetViewSize(view, 400, 300);
        RvoSurfaceDraw_Resize(view, 1);
        RvoSurfaceDraw_BmpArray(view);
        if (RvoGeomBcd* const mesh = RvoElement_MeasuredBcdFile(*job)) {
            RvoGeomBcd_ResizeViewBitmap(mesh, nullptr, 0, 0, 400, 300);
            RvoGeomBcd_UpdateViewBmp(mesh);
        }
    }
    void store() const {
        RvoElement_StoreBcdPackage(*job, path("package.bcd").c_str());
        RvoStoreSurfacePackage(*job, path("surfaces.bcd").c_str());
        RvoElement_StoreOmcFiles(*job, path("maps.omc").c_str());
        RvoElement_StoreBcdFile(*job, path("mesh.bcd").c_str(), 0);
    }

    std::unique_ptr<MadeJob> job;

private:
    std::string path(const char* name) const { return scratch_.path(name); }
    std::unique_ptr<MadeJob> makeJob(SimulatedScan& scan) const {
        auto made = std::make_unique<MadeJob>();
        RvoGlobalParams_SetSettingPath(made->params(), scratch_.path().c_str());
        EXPECT_EQ(RvoElement_AddItemWithCommand(*made, truth_.command), 1);
        truth_.arrange(*made, scan);
        return made;
    }
    void feed(const SimulatedScan& scan) {
        if (isMesh_ && !job->part) { // the last one went with its run
            SimulatedScan unused;
            const auto twin = makeJob(unused);
            job->part = std::move(twin->part);
            if (!RvoElement_HasTemplateBcdFile(*job)) job->reference = std::move(twin->reference);
        }
        if (truth_.isAlone) job->input.reset();
        truth_.feed(*job, fed_.emplace_back(scan));
    }
    void goOnWith(std::unique_ptr<MadeJob> other) {
        other->part = std::move(job->part);
        other->reference = std::move(job->reference);
        other->input = std::move(job->input);
        before_.push_back(std::exchange(job, std::move(other)));
        job->start();
    }

    const JobTruth& truth_;
    const Scratch scratch_;
    SimulatedScan scan_;
    bool isMesh_ = false;
    std::list<SimulatedScan> fed_; // their buffers are lent
    std::vector<std::unique_ptr<MadeJob>> before_;
};

const struct {
    const char* name;
    void (*measure)(Day& day);
} steps[] = {
    {"run again", [](Day& day) { day.apply(); }},
    {"refreshed after another part",
     [](Day& day) { day.measureAnother(), day.feed(), day.refresh(), day.apply(), day.refresh(); }},
    {"drawn, stored, an empty scan, other settings tried",
     [](Day& day) {
         day.draw(), day.store(), day.measureNothing(), day.tryOthers(), day.measure(), day.draw();
     }},
    {"loaded and copied", [](Day& day) { day.load(), day.copy(), day.measure(); }},
};

// What a step may change.
const struct {
    z32s command;
    const char *step, *why;
} exceptions[] = {
    {RvoCommand_MergeAdvanced, "run again", "each run takes the next frame"},
};
bool isException(z32s command, const std::string& step) {
    return std::ranges::any_of(
        exceptions, [&](const auto& each) { return each.command == command && each.step == step; });
}

class OrdinaryDays : public testing::TestWithParam<JobTruth> {};

TEST_P(OrdinaryDays, ChangeNothing) {
    Day day(GetParam());
    day.measure();
    const MadeJob::Values expected = day.job->results();
    for (const auto& [name, measure] : steps) {
        SCOPED_TRACE(name);
        measure(day);
        if (isException(GetParam().command, name)) continue;
        expectSame(day.job->results(), expected, 1e-4);
    }
}

std::string nameOf(const testing::TestParamInfo<JobTruth>& info) {
    std::string name = std::to_string(info.param.command) + info.param.name;
    std::erase_if(name, [](char c) { return !std::isalnum(static_cast<unsigned char>(c)); });
    return name;
}
INSTANTIATE_TEST_SUITE_P(, OrdinaryDays, testing::ValuesIn(jobTruths()), nameOf);

}
