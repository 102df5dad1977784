// Combustion chambers whose volume is known: a round one with a roof like that of a house, valve seats that
// are cones across the roof, and the hole of a spark plug. The deck is z = 0.
#pragma once

#include "SimulatedScan.h"

#include "VolumeGeometry/Chamber/ChamberMap.x.h"
#include "VolumeGeometry/Chamber/RvoVolumeCheckAlg.h"
#include "VolumeGeometry/Chamber/RvoVolumeCheckAlign.h"
#include "VolumeGeometry/Chamber/RvoVolumeCheckBlockInfo.h"
#include "VolumeGeometry/Chamber/RvoVolumeCheckSparkAlg.h"
#include "VolumeGeometry/Chamber/RvoVolumeCheckValveAlg.h"

// The classes that hosts register.
class ChamberClasses : public testing::Environment {
public:
    void SetUp() override {
        ASSERT_EQ(xzAssembly_ConstructInternal(&made, &live, "Chambers", {{1, 2, 3, 4}}, {{6, 5, 2, 5}}), 1);
        const struct {
            zRegister add;
            const char* name;
        } classes[] = {{xxRvoVolumeCheckAlg_Register, "RvoVolumeCheckAlg"},
                       {xxRvoVolumeCheckAlign_Register, "RvoVolumeCheckAlign"},
                       {xxRvoVolumeCheckValveAlg_Register, "RvoVolumeCheckValveAlg"},
                       {xxRvoVolumeCheckSparkAlg_Register, "RvoVolumeCheckSparkAlg"},
                       {xxRvoVolumeCheckBlockInfo_Register, "RvoVolumeCheckBlockInfo"}};
        for (const auto& [add, name] : classes) ASSERT_EQ(xzAssembly_AddType(made, add, name), 1);
        ASSERT_EQ(xzAssembly_Finalize(made), 1);
    }
    void TearDown() override { EXPECT_EQ(xzObject_DestroyImpl(made), 1); }

private:
    zAssembly *made = nullptr, *live = nullptr;
};
inline testing::Environment* const chamberClasses = testing::AddGlobalTestEnvironment(new ChamberClasses);

// Its ring has 45 degrees; 60 degrees lead down into the port, 30 up to the roof.
struct ValveSeat {
    z64f x, y, diameter;
    z64f lower = 0;                                // than it should be
    static constexpr z64f depth = 0.8, half = 0.6; // of the nominal circle below the roof; width of the ring

    z64f heightAt(z64f radius) const { // from the roof
        const z64f out = radius - diameter / 2, onRing = std::clamp(out, -half, half), rest = out - onRing;
        return std::min(onRing + rest * (rest > 0 ? 0.577 : 1.732) - depth - lower, 0.0);
    }
};

struct Chamber {
    z64f radius = 38, depth = 12, roofAngle = 15, wallAngle = 70;
    std::vector<ValveSeat> valves;
    std::vector<zPoint3d64f> plugs; // x, y, diameter

    z64f roof(z64f x) const { return -depth + std::abs(x) * std::tan(roofAngle * radiansPerDegree); }
    Lean across(z64f x) const { return {roofAngle, x > 0 ? 180. : 0.}; }
    // The middle of the circle where a seat should be as wide as its valve.
    zPoint3d64f centreOf(const ValveSeat& valve) const {
        return zPoint3d64f{valve.x, valve.y, roof(valve.x)} + across(valve.x).back({0, 0, -ValveSeat::depth});
    }

    z64f height(z64f x, z64f y, bool isClosed) const {
        const z64f r = std::hypot(x, y);
        if (r >= radius) return 0;
        z64f z = roof(x);
        for (const zPoint3d64f& plug : plugs)
            if (!isClosed && std::hypot(x - plug.x, (y - plug.y)) < plug.z / 2) return -28;
        for (const ValveSeat& valve : valves) {
            const Lean axis = across(valve.x);
            const zPoint3d64f foot = {valve.x, valve.y, roof(valve.x)};
            if (std::hypot(x - valve.x, y - valve.y) > valve.diameter / 2 + 2) continue;
            z64f at = 0; // from the axis
            for (z32s round = 0; round < 30; ++round) {
                const zPoint3d64f v = axis.upright(zPoint3d64f{x, y, z} - foot);
                at = std::hypot(v.x, v.y);
                const z64f cone = valve.heightAt(at);
                const z64f wanted = isClosed ? std::max(cone, -ValveSeat::depth - valve.lower) : cone;
                z += (wanted - v.z) / axis.cosine;
            }
            if (!isClosed && at < valve.diameter / 2 - 0.8) return missed;
        }
        return std::max(z, -(radius - r) * std::tan(wallAngle * radiansPerDegree));
    }
    z64f volume(z64f step = 0.1) const { // cm3
        z64f sum = 0;
        for (z64f y = -radius + step / 2; y < radius; y += step)
            for (z64f x = -radius + step / 2; x < radius; x += step) sum -= height(x, y, true);
        return sum * step * step / 1000;
    }
};

// The settings of a host that knows the chamber from its drawing.
inline void setUpChamber(RvoVolumeCheckAlg* alg, const Chamber& chamber, zPoint3d64f pitch) {
    RvoVolumeCheckAlg_SetInputScale(alg, pitch);
    RvoVolumeCheckAlg_SetValveCount(alg, z32u(chamber.valves.size()));
    for (z32u i = 0; i < chamber.valves.size(); ++i) {
        const ValveSeat& valve = chamber.valves[i];
        RvoVolumeCheckAlg_SetValveCenter(alg, chamber.centreOf(valve), i);
        RvoVolumeCheckAlg_SetValveDiameter(alg, valve.diameter, i);
        RvoVolumeCheckAlg_SetValveSlopeAngle(alg, chamber.roofAngle, i);
        RvoVolumeCheckAlg_SetValvePolarAngle(alg, valve.x > 0 ? 180 : 0, i);
        RvoVolumeCheckAlg_SetValveZRange(alg, 2, i);
        RvoVolumeCheckAlg_SetRingPhaseThick(alg, 1, i);
        RvoVolumeCheckAlg_SetValveSoftCoverMode(alg, 1, i);
    }
    RvoVolumeCheckAlg_SetSparkCount(alg, z32u(chamber.plugs.size()));
    for (z32u i = 0; i < chamber.plugs.size(); ++i) {
        const zPoint3d64f plug = chamber.plugs[i];
        RvoVolumeCheckAlg_SetSparkCenter(alg, {plug.x, plug.y, chamber.roof(plug.x)}, i);
        RvoVolumeCheckAlg_SetSparkDiameter(alg, plug.z + 0.6, i);
        RvoVolumeCheckAlg_SetSparkSlopeAngle(alg, chamber.roofAngle, i);
        RvoVolumeCheckAlg_SetSparkPolarAngle(alg, plug.x > 0 ? 180 : 0, i);
        RvoVolumeCheckAlg_SetSparkSoftCover(alg, 1, i);
    }
}
