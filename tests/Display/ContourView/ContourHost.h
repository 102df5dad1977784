// A host that shows a contour to its user.
#pragma once

#include "ElementTree/Job.h"
#include "MeshData/Walls.h"
#include "Scratch.h"

#include "Display/ContourView/RvoContourCad2D.h"

#include <algorithm>

class ContourHost {
public:
    static constexpr z32s width = 1000, height = 800;

    Job job;
    Owned<RvoContourCad2D> view;
    RvoElementItem* section = nullptr;

    ContourHost() {
        EXPECT_EQ(RvoContourCad2D_Construct(view.out(), nullptr), 1);
        EXPECT_EQ(RvoContourCad2D_SetElement(view, job), 1);
        EXPECT_EQ(RvoContourCad2D_SetDrawingRange(view, 0, 0, width, height), 1);
        section = job.add(RvoItemType_Contour, RvoCommand_ContourSection);
    }
    RvoContourDrawing* drawing() { return RvoContourCad2D_ContourDrawing(view); }

    // ---- parts

    // Runs the job on a part, which takes the place of the last one.
    void measure(Owned<RvoGeomBcd> part) {
        EXPECT_EQ(RvoGeomBcd_SetRange(part), 1);
        EXPECT_EQ(RvoElement_SetInputMeshBcd(job, part.release(), 1), 1);
        EXPECT_EQ(RvoElement_Apply(job), 1);
    }
    // Goes on with the job as it comes from a file.
    void reload(std::initializer_list<std::vector<RvoElementItem*>*> known) {
        const auto items = [&] { return itemsOf<RvoElementItem*>(RvoElement_ElementMap(job)); };
        const std::vector<RvoElementItem*> before(items().begin(), items().end());
        const Scratch scratch;
        const std::string path = scratch.path("job.bcd");
        EXPECT_EQ(RvoElementMapIO_Store(RvoElement_ElementMapIO(job), path.c_str()), 1);
        EXPECT_EQ(RvoElement_LoadConfigration(job, path.c_str()), 1);
        ASSERT_EQ(items().count, z64s(before.size()));
        const auto renew = [&](RvoElementItem*& item) {
            item = items()[std::find(before.begin(), before.end(), item) - before.begin()];
        };
        renew(section);
        for (auto* list : known) std::for_each(list->begin(), list->end(), renew);
    }
    zResult show() {
        RvoGeomBcd* const mesh = RvoElement_MeasuredBcdFile(job);
        EXPECT_EQ(RvoGeomBcd_SetElementMapIO(mesh, RvoElement_ElementMapIO(job)), 1);
        EXPECT_EQ(RvoGeomBcd_SetActiveElement(mesh, section), 1);
        EXPECT_EQ(RvoContourCad2D_SetBcdFile(view, mesh), 1);
        return RvoContourCad2D_ProfileExists(view);
    }
    // The same for a contour that a test has made.
    void show(const std::vector<RvoProfilePoint>& samples) {
        Owned<zArray1> profile;
        EXPECT_EQ(makeArray<RvoProfilePoint>(profile, z64s(samples.size())), 1);
        std::copy(samples.begin(), samples.end(), itemsOf<RvoProfilePoint>(profile.get()).data);
        RvoElementItem_SetProfileData(section, profile.release(), RvoItemDataType_ProfilePoint);
        RvoElementItem_SetMeasureStatus(section, 1);
        if (!RvoElement_MeasuredBcdFile(job)) RvoElement_SetInputMeshBcd(job, emptyMesh(3, 1).release(), 1);
        EXPECT_EQ(show(), 1);
    }

    // ---- the user

    Items<RvoProfilePoint> samples() { return itemsOf<RvoProfilePoint>(RvoElementItem_ProfileData(section)); }
    zPoint32s pixelAt(z64f x, z64f y) { // of the sample that is nearest
        const auto all = samples();
        const auto* const nearest =
            std::min_element(all.begin(), all.end(), [=](const auto& a, const auto& b) {
                return std::hypot(a.x - x, a.y - y) < std::hypot(b.x - x, b.y - y);
            });
        const zPoint3d32f pixel = itemsOf<zPoint3d32f>(RvoContourCad2D_DrawLine(view))[nearest - all.begin()];
        return {z32s(std::lround(pixel.x)), z32s(std::lround(pixel.y))};
    }
    zResult click(zPoint32s at, z32s button = 1) {
        EXPECT_EQ(RvoContourCad2D_SetMouseDown(view, at.x, at.y, button), 1);
        return RvoContourCad2D_SetMouseUp(view, at.x, at.y);
    }
    void drag(zPoint32s from, zPoint32s to) {
        RvoContourCad2D_SetMouseDown(view, from.x, from.y, 1);
        RvoContourCad2D_SetMouseMove(view, to.x, to.y);
    }
    void set(z32s mode) { EXPECT_EQ(RvoContourCad2D_SetDrawMode(view, mode), mode); }
    // The modes that make something leave a list of new elements.
    std::vector<RvoElementItem*> make(z32s mode) {
        const auto elements = [&] { return itemsOf<RvoElementItem*>(RvoElement_ElementMap(job)); };
        const z64s before = elements().count;
        set(mode);
        return {elements().data + before, elements().end()};
    }
    void pick(z32s mode, std::initializer_list<zPoint64f> places) {
        set(mode);
        for (const zPoint64f p : places) click(pixelAt(p.x, p.y));
    }
    void select(std::initializer_list<RvoElementItem*> items) {
        EXPECT_EQ(RvoContourCad2D_ClearActiveElements(view), 1);
        for (RvoElementItem* item : items) {
            const auto all = itemsOf<RvoElementItem*>(RvoElement_ElementMap(job));
            const auto index = std::find(all.begin(), all.end(), item) - all.begin();
            EXPECT_EQ(RvoContourCad2D_AddActiveElements(view, z32s(index)), 1);
        }
    }
    // Draws a dimension of the selected elements and puts its label down at a pixel.
    RvoElemFeature* dimension(z32s mode, std::initializer_list<RvoElementItem*> items, zPoint32s label) {
        select(items);
        set(mode);
        drag({label.x + 5, label.y + 5}, label);
        EXPECT_EQ(RvoContourCad2D_SetMouseUp(view, label.x, label.y), 9);
        const auto features = itemsOf<RvoElemFeature*>(RvoElement_FeatureMap(job));
        return features[features.count - 1];
    }
    std::string textOf(z32s index) {
        EXPECT_EQ(RvoContourDrawing_UpdateListDrawing(drawing(), index), 1);
        return RvoContourDrawing_Label(drawing())->text;
    }
};

inline zPoint3d64f placeOf(RvoElementItem* item) { return positionOf(RvoElementItem_Coordinate(item)); }
