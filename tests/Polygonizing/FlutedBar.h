// A round bar along the y axis of its frame, with round grooves along it, and what circular cuts find of it.
#pragma once

#include "Polygonizing/RoundScan.h"
#include "Scratch.h"

#include "InfoManage/Items/CircularCutItem.h"
#include "Platform/zFile.h"

struct FlutedBar {
    struct Groove {
        z64f x, z, radius;
        z64f low = -1e3, high = 1e3; // along the bar
    };
    z64f radius = 10;
    std::vector<Groove> grooves;
    RvoTransform3D frame = unitTransform;

    // `depth` deep, their centres at `distance` from the axis.
    void addFlutes(z32s count, z64f distance, z64f depth, z64f first = 0.3) {
        for (z32s i = 0; i < count; ++i) {
            const z64f angle = first + 2 * std::numbers::pi * i / count;
            grooves.push_back(
                {distance * std::cos(angle), distance * std::sin(angle), distance - radius + depth});
        }
    }
    z64f top(zPoint3d64f from, zPoint3d64f up) const {
        const zPoint3d64f p = pointToInner(frame, from), u = vectorToInner(frame, up);
        const auto clip = [&](z64f x, z64f z, z64f r, z64f low, z64f high) {
            LinePart part;
            part.clip(p.y - (low + high) / 2, u.y, (high - low) / 2);
            part.clipRound(u.x * u.x + u.z * u.z, (p.x - x) * u.x + (p.z - z) * u.z,
                           (p.x - x) * (p.x - x) + (p.z - z) * (p.z - z) - r * r);
            return part;
        };
        const LinePart bar = clip(0, 0, radius, -1e3, 1e3);
        z64f t = bar.top();
        for (size_t i = 0; i <= grooves.size() && t > bar.t0; ++i) // falls through one groove after the other
            for (const Groove& groove : grooves) {
                const LinePart gap = clip(groove.x, groove.z, groove.radius, groove.low, groove.high);
                if (gap.t0 <= gap.t1 && gap.t0 < t - 1e-9 && t <= gap.t1 + 1e-9) t = gap.t0;
            }
        return t > bar.t0 ? t : missed;
    }
};

struct FoundCircle {
    z32s cut = 0, flute = 0;
    z64f diameter = 0, x = 0, y = 0, z = 0, deviation = 0;
};

class CircularCutJob {
public:
    Job job;
    RoundScan scan;
    RvoElementItem* item = job.add(14, RvoCommand_CircularCuts);

    CircularCutJob() {
        RvoGlobalParams_SetTemplatePath(job.params(), (scratch.path() + "/").c_str());
        RvoGlobalParams_SetUseDebugMode(job.params(), printingDebugMode, 1);
        set(circularCutItem::sectionWidth, 0.2);
        set(circularCutItem::cutCount, 3);
        set(circularCutItem::firstCut, -3);
        set(circularCutItem::cutDistance, 3);
        set(circularCutItem::cutWidth, 0.5);
        set(circularCutItem::findsAxis, 1);
        for (const auto& which : {circularCutItem::circumscribed, circularCutItem::inscribed,
                                  circularCutItem::flutes, circularCutItem::cylinder, circularCutItem::ring})
            set(which, 1);
    }
    template <class T> void set(ItemField<T> field, z64f value) { item->block.*field.field = T(value); }

    template <class Height> zResult runOn(Height&& height) {
        scan.feed(job, height);
        for (const char* name : names) zFile_Delete(scratch.path(name).c_str());
        testing::internal::CaptureStdout();
        const zResult status = RvoElement_Apply(job);
        testing::internal::GetCapturedStdout();
        return status;
    }
    zResult run(const FlutedBar& bar) {
        return runOn([&](zPoint3d64f from, zPoint3d64f up, z32s row) {
            from.y += scan.offset.y + row * scan.scale.y;
            return bar.top(from, up);
        });
    }

    enum Kind { Cylinder, Circumscribed, Inscribed, Concave, Ring };
    std::vector<FoundCircle> circles(Kind kind) const {
        std::vector<FoundCircle> found;
        Owned<zTextFile> file(zTextFile_Open(scratch.path(names[kind]).c_str(), "rt"));
        FoundCircle c;
        z64f distance, angle;
        while (file &&
               (kind == Concave ? zTextFile_Scanf(file, "%d%d", &c.cut, &c.flute) == 2
                                : zTextFile_Scanf(file, "%d", &c.cut) == 1) &&
               zTextFile_Scanf(file, "%lf%lf%lf%lf%lf%lf%lf", &c.diameter, &c.x, &c.y, &c.z, &c.deviation,
                               &distance, &angle) == 7)
            found.push_back(c);
        return found;
    }

private:
    static constexpr const char* names[] = {"CylinderCircle.txt", "CircumscribedCircle.txt",
                                            "InscribedCircle.txt", "ConcaveCircles.txt",
                                            "CircleCenterRing.txt"};
    Scratch scratch;
};
