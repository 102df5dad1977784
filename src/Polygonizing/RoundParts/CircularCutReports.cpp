/*
 * Turns what a run of circular cuts found into text tables, console lines and a tree of items in a
 * mesh store. reportCuts writes a table for each kind of circle, a summary of the concave radii
 * and, through writeContours, the points of each cut. storeCuts makes a mesh without content, lets
 * CutItems fill its store and hands it on as the result of the run. Both take names from
 * nameCircle, so a console line can be found among the items. Both also rely on the order of the
 * circles: cut by cut, a ring right before its concave circles.
 */
#include "MeshData/Files/RvOGeomBcdIO.x.h"
#include "MeshData/HeightMaps/GridMesh.h"
#include "MeshData/RvoGeomBcd.h"
#include "Platform/zFile.h"
#include "Polygonizing/RoundParts/CircularCuts.h"
#include "Utilities/Geometry/AngleTable.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

namespace {

struct KindTexts {
    const char *name, *file;
};
// Looked up by kind, so the rows must stand in the order of CutCircle::Kind. A kind added there
// without a row here would get null texts.
constexpr KindTexts textsOf[CutCircle::kindCount] = {{"Cylinder Circle", "CylinderCircle.txt"},
                                                     {"Circumscribed Circle", "CircumscribedCircle.txt"},
                                                     {"Inscribed Circle", "InscribedCircle.txt"},
                                                     {"Concave Circles", "ConcaveCircles.txt"},
                                                     {"Circle Center Ring", "CircleCenterRing.txt"}};

// Null when the file can't be opened: reports are a service, no result.
zResult openReport(Owned<zTextFile>& file, RvoGlobalParams* params, const char* name, const char* mode) {
    zText256 path;
    TRY(zPath_Combine(path, sizeof path, RvoGlobalParams_TemplatePath(params), name));
    file.reset(zTextFile_Open(path, mode));
    return 1;
}

zResult writeContours(CircularCuts& cuts, RvoGlobalParams* params, z32s run) {
    for (z32s cut = 0; cut < cuts.cutCount; ++cut) {
        zText64 name;
        // Run and cut count from 0 here, while circles are named from 1: Contour_0_2.txt holds the
        // third cut of the first run. As the run is part of the name, mode "wt" doesn't overwrite
        // the contours of the runs before.
        TRY(zStrPrintf(name, sizeof name, "Contour_%d_%d.txt", run, cut));
        Owned<zTextFile> file;
        TRY(openReport(file, params, name, "wt"));
        if (!file) continue;
        for (const SectionPoint& point : cuts.pointsOf(cut))
            if (point.isSeen())
                TRY(zTextFile_Printf(file, "%f\t%f\t%f\n", point.x, cuts.positions[cut], -point.z));
    }
    return 1;
}

}

zResult nameCircle(zText64& name, const CutCircle& circle) {
    const char* const kind = textsOf[circle.kind].name;
    // Concave circles need their flute to be told apart within a cut. For a ring, flute is a count
    // and stays out of the name: the ring of cut 0 is "Circle Center Ring_1".
    if (circle.kind == CutCircle::Concave)
        return zStrPrintf(name, sizeof name, "%s_%d_%d", kind, circle.cut + 1, circle.flute + 1);
    return zStrPrintf(name, sizeof name, "%s_%d", kind, circle.cut + 1);
}

// In the unit of the tables, which later runs append to. For concave circles they hold the limit beyond which
// points were left out.
static z64f reportedDeviation(const CutCircle& circle) {
    constexpr z64f divisor = 1.8; // of that unit
    const bool isConcave = circle.kind == CutCircle::Concave;
    // A cylinder's standard deviation of 0.09 is reported as 0.05; that of a concave circle goes
    // through flutePointLimit first.
    return (isConcave ? flutePointLimit(circle.deviation) : circle.deviation) / divisor;
}

zResult reportCuts(CircularCuts& cuts, RvoGlobalParams* params, z32s run) {
    const char* const mode = run == 0 ? "wt" : "at";
    Owned<zTextFile> files[CutCircle::kindCount], summary;
    for (z32s kind = 0; kind < CutCircle::kindCount; ++kind)
        TRY(openReport(files[kind], params, textsOf[kind].file, mode));
    TRY(openReport(summary, params, "ConcaveCircleB.txt", mode));

    zConsole_Printf("\n%d\t   Name   \t  D (mm)  \t  X (mm)  \t  Y (mm)  \t  Z (mm)  \t Dev (mm) \t  R (mm)  "
                    "\tAngle(mm) \n\n",
                    run);
    z64f lastAngle = 0;
    for (z64s i = 0; i < cuts.circles.size(); ++i) {
        const CutCircle& circle = cuts.circles[i];
        const bool isConcave = circle.kind == CutCircle::Concave;
        zText64 name;
        TRY(nameCircle(name, circle));
        zText256 values;
        // The sign turns z around, as in the contour tables: a centre at x = 0 and z = 10 lies at
        // -90 degrees. Values run from -180 to 180.
        const z64f angle = -std::atan2(circle.z, circle.x) * degreesPerRadian;
        TRY(zStrPrintf(values, sizeof values, "%10.4f\t%10.4f\t%10.4f\t%10.4f\t%10.4f\t%10.4f\t%10.4f",
                       2 * circle.radius, circle.x, circle.y, circle.z, reportedDeviation(circle),
                       std::hypot(circle.x, circle.z), angle));
        // Tables keep cut and flute from 0, unlike the names on the console.
        if (zTextFile* const file = files[circle.kind])
            TRY(isConcave ? zTextFile_Printf(file, "%d\t%d\t%s\n", circle.cut, circle.flute, values)
                          : zTextFile_Printf(file, "%d\t%s\n", circle.cut, values));
        if (isConcave) {
            // The turn from one concave circle to the next, taken the short way round: from 170 to
            // -170 degrees the difference is 340, which becomes 20.
            const z64f step = std::abs(angle - lastAngle);
            zConsole_Printf("%20s\t%s\t%10.4f\n", name, values, step > 180 ? 360 - step : step);
            // Flute 0 opens a line with the cut's position, and the radii of the other flutes
            // follow on it. This needs the flutes of a cut to come in one piece, starting with 0.
            if (summary && circle.flute == 0) TRY(zTextFile_Printf(summary, "\n%f\t", circle.y));
            if (summary) TRY(zTextFile_Printf(summary, "%f\t", circle.radius));
        } else {
            zConsole_Printf("%20s\t%s\n", name, values);
        }
        // Any other circle sets the angle back to 0, so the first concave circle after it shows
        // its own angle, without the sign.
        lastAngle = isConcave ? angle : 0;
        if (i + 1 < cuts.circles.size() && cuts.circles[i + 1].cut != circle.cut) zConsole_Printf("\n");
    }
    zConsole_Printf("\n\n");
    return writeContours(cuts, params, run);
}

namespace {

constexpr RvoCoordinate acrossAxis(z64f x, z64f y, z64f z) {
    return {.X = x, .Y = y, .Z = z, .A = 90, .B = 90};
}

// Builds the tree of items: a group, below it a contour for each cut, below that its plane and
// circles, and below a ring the centres. It only borrows what it is given, so all of that must
// outlive it.
class CutItems {
public:
    CutItems(CircularCuts& cuts, RvoGlobalParams* params, RvoSensorConfig* config, zArrayList* items)
        : cuts_(cuts), params_(params), config_(config), items_(items) {}

    zResult add() {
        RvoElementItem* group;
        TRY(make("Contours", RvoItemType_Group, group));
        TRY(show(group));
        for (z32s cut = 0; cut < cuts_.cutCount; ++cut) TRY(addCut(group, cut));
        return 1;
    }

private:
    zResult make(const char* label, z32s type, RvoElementItem*& item) {
        z32s count = 0;
        // Cleared first, so that a call which reports success without giving an item is noticed
        // and returned as 0.
        item = nullptr;
        TRY(RvoElementMapIO_AddNewElementItem(items_, &item, label, type, 0, params_, config_, &count, 1));
        return item ? 1 : 0;
    }
    zResult make(const char* label, z32s type, z32s command, const RvoCoordinate& frame, zPoint3d64f size,
                 RvoElementItem*& item) {
        TRY(make(label, type, item));
        TRY(RvoElementItem_SetCommand(item, command));
        TRY(RvoElementItem_SetCoordinate(item, frame));
        return RvoElementItem_SetDimension(item, size);
    }
    static zResult show(RvoElementItem* item) {
        TRY(RvoElementItem_SetItemUsed(item, 1));
        TRY(RvoElementItem_SetMeasureStatus(item, 1));
        return RvoElementItem_SetDisplayStatus(item, 1);
    }

    zResult addCut(RvoElementItem* group, z32s cut) {
        const RvoCoordinate frame = acrossAxis(0, cuts_.positions[cut], 0);
        zPoint3d64f size = {};
        for (const SectionPoint& point : cuts_.pointsOf(cut)) {
            // Twice the largest distance from the axis, as the frame is centred on it, and a tenth
            // more as margin: points out to 10 give 22.
            size.x = std::max(size.x, 2.2 * std::abs(z64f(point.x)));
            size.y = std::max(size.y, 2.2 * std::abs(z64f(point.z)));
        }
        zText64 label;
        RvoElementItem *plane, *contour;
        TRY(zStrPrintf(label, sizeof label, "Plane_%d", cut + 1));
        TRY(make(label, RvoItemType_Plane, RvoCommand_PlaneManual, frame, size, plane));
        TRY(show(plane));
        TRY(zStrPrintf(label, sizeof label, "Contour_%d", cut + 1));
        TRY(make(label, RvoItemType_Contour, RvoCommand_ContourSection, frame, size, contour));
        TRY(RvoElementItem_AddChildItem(contour, plane));
        TRY(RvoElementItem_AddChildItem(group, contour));
        TRY(addOutline(contour, cut));

        for (z64s i = 0; i < cuts_.circles.size(); ++i) {
            const CutCircle& circle = cuts_.circles[i];
            if (circle.cut != cut) continue;
            RvoElementItem* item;
            TRY(nameCircle(label, circle));
            TRY(make(label, RvoItemType_Circle, RvoCommand_CircleDetect,
                     acrossAxis(circle.x, circle.y, circle.z), {2 * circle.radius, 2 * circle.radius, 0},
                     item));
            TRY(show(item));
            TRY(RvoElementItem_AddChildItem(contour, item));
            if (circle.kind == CutCircle::CentreRing) TRY(addCentres(item, i));
        }
        return 1;
    }

    // The closed outline, without the sections that weren't seen. Its y runs against z.
    zResult addOutline(RvoElementItem* contour, z32s cut) {
        const Items<SectionPoint> points = cuts_.pointsOf(cut);
        Buffer<zPoint64f> directions;
        Buffer<RvoProfilePoint> outline;
        TRY(directions.allocate(points.count));
        // Directions are made for all sections, before the unseen ones drop out, so that
        // directions[i] belongs to points[i].
        fillDirections(directions.data(), points.count);
        for (z64s i = 0; i < points.count; ++i)
            if (points[i].isSeen())
                TRY(outline.append({.x = points[i].x,
                                    .y = -points[i].z,
                                    .nx = z32f(directions[i].x),
                                    .ny = z32f(directions[i].y),
                                    .kind = 1}));
        // A cut where nothing was seen keeps its contour item, marked as used, but gets no profile
        // and isn't shown.
        if (outline.empty()) return RvoElementItem_SetItemUsed(contour, 1);
        constexpr z32s end = 3;
        // Marked before the copy is made, so that the first point and the closing one both carry
        // it.
        outline[0].kind = end;
        TRY(outline.append(outline[0]));
        Owned<zArray1> profile;
        TRY(makeArray<RvoProfilePoint>(profile, outline.size()));
        std::copy(outline.begin(), outline.end(), itemsOf<RvoProfilePoint>(profile.get()).data);
        TRY(RvoElementItem_SetProfileData(contour, profile.release(), RvoItemDataType_ProfilePoint));
        return show(contour);
    }

    // The centre of a ring, and those of the circles that it goes through.
    zResult addCentres(RvoElementItem* ring, z64s index) {
        // Starts with the ring itself and goes on through the concave circles right behind it.
        // With a ring at 4, its circles at 5 to 7 and the next cut at 8, four points are made.
        for (z64s i = index; i < cuts_.circles.size(); ++i) {
            const CutCircle& circle = cuts_.circles[i];
            if (circle.cut != cuts_.circles[index].cut || (i > index && circle.kind != CutCircle::Concave))
                break;
            zText64 label;
            RvoElementItem* centre;
            TRY(i == index ? zStrPrintf(label, sizeof label, "Ring Center_%d", circle.cut + 1)
                           : zStrPrintf(label, sizeof label, "Circle center_%d_%d", circle.cut + 1,
                                        circle.flute + 1));
            TRY(make(label, RvoItemType_Point, RvoCommand_PointCircleCenter,
                     acrossAxis(circle.x, circle.y, circle.z), {}, centre));
            TRY(show(centre));
            TRY(RvoElementItem_AddChildItem(ring, centre));
        }
        return 1;
    }

    CircularCuts& cuts_;
    RvoGlobalParams* params_;
    RvoSensorConfig* config_;
    zArrayList* items_;
};

}

zResult storeCuts(CircularCuts& cuts, RvoGlobalParams* params, RvoSensorConfig* config,
                  RvoElementMapIO* job) {
    RvoGeomBcdSettings settings = gridSettings(cuts.sectionCount, cuts.rowCount, cuts.inputScale);
    settings.DataInitMode = settings.sortMode = 0;
    Owned<RvoGeomBcd> mesh;
    TRY(RvoGeomBcd_Construct(mesh.out(), settings, nullptr));
    RvoElementMapIO* const store = RvoGeomBcd_ElementMapIO(mesh);
    if (job) TRY(RvoElementMapIO_Assign(store, job));
    TRY(CutItems(cuts, params, config, RvoElementMapIO_ElementMap(store)).add());
    // Comes last, when the store is complete: a failure before it drops the mesh and leaves no
    // half-filled result.
    storeResultOfRun(params, mesh);
    return 1;
}
