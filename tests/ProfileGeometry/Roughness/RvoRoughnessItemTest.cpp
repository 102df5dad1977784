#include "ProfileGeometry/Roughness/RoughScene.h"

namespace {

void measure(RvoElementItem* area) {
    Owned<RvoRoughnessItem> tool;
    ASSERT_EQ(RvoRoughnessItem_Construct(tool.out(), nullptr), 1);
    ASSERT_EQ(RvoRoughnessItem_Run(tool, area), 1);
}

TEST(Try, Hard) {
    const char* names[] = {"Sa",  "Sz", "Sq",  "Sv",  "Sp",   "Sku",  "Ssk", "Sdq",
                           "Sdr", "Sk", "Spk", "Svk", "Smr1", "Smr2", "Sal", "Str"};
    const z64s N = 600;
    const RandomSurface random(N, N, 4, 3), noise(N, N, 0.5, 77);
    const z64f pitch = 0.002;
    using Surface = std::function<z64f(z64s, z64s)>;
    const struct {
        const char* name;
        Surface f;
    } shapes[] = {
        {"random", [&](z64s y, z64s x) { return 0.001 * random.at(y, x); }},
        {"sine",
         [&](z64s y, z64s x) { return 0.001 * std::sin(turn * (x * 0.8 + y * 0.6) * pitch / 0.05 + 1); }},
        {"triangle",
         [&](z64s, z64s x) {
             const z64f t = x * pitch / 0.04, u = t - std::floor(t);
             return 0.001 * (4 * std::abs(u - 0.5) - 1);
         }},
        {"steps", [&](z64s y, z64s) { return (y / 25) % 2 ? 0.001 : -0.001; }},
    };
    struct Hard {
        const char* name;
        std::function<z64f(z64s, z64s, z64f)> change;
        std::function<bool(z64s, z64s)> gap;
        z64f stepZ = 1e-5;
        int order = 1;
        bool clip = false;
    };
    const auto none = [](z64s, z64s) { return false; };
    const auto same = [](z64s, z64s, z64f h) { return h; };
    const Hard hards[] = {
        {"as it is", same, none},
        {"10 % missing", same, [](z64s y, z64s x) { return randomAt(5, y * 1000 + x) < 0.1; }},
        {"30 % missing", same, [](z64s y, z64s x) { return randomAt(5, y * 1000 + x) < 0.3; }},
        {"clusters", same, [](z64s y, z64s x) { return randomAt(6, (y / 8) * 1000 + x / 8) < 0.1; }},
        {"every 5th row", same, [](z64s y, z64s) { return y % 5 == 0; }},
        {"border", same, [](z64s y, z64s x) { return x < 60 || y > 520; }},
        {"hole of 100", same,
         [](z64s y, z64s x) { return std::abs(y - 300) < 50 && std::abs(x - 200) < 50; }},
        {"tilt 3 deg", [=](z64s y, z64s x, z64f h) { return h + pitch * (x * 0.05 + y * 0.02); }, none},
        {"tilt 25 deg 10 %", [=](z64s y, z64s x, z64f h) { return h + pitch * (x * 0.3 + y * 0.36); },
         [](z64s y, z64s x) { return randomAt(5, y * 1000 + x) < 0.1; }},
        {"bowed, order 3",
         [=](z64s y, z64s x, z64f h) {
             const z64f u = (x - 250) * pitch, v = (y - 350) * pitch;
             return h + 0.05 * u * u - 0.02 * u * v + 0.03 * v * v * v;
         },
         none, 1e-5, 3},
        {"bowed, 4 x 4",
         [=](z64s y, z64s x, z64f h) {
             const z64f u = (x - 250) * pitch, v = (y - 350) * pitch;
             return h + 0.05 * u * u - 0.02 * u * v + 0.03 * v * v * v;
         },
         [](z64s y, z64s x) { return randomAt(5, y * 1000 + x) < 0.1; }, 1e-5, 14},
        {"coarse steps", same, none, 5e-4},
        {"spikes 0.01 %",
         [](z64s y, z64s x, z64f h) {
             return randomAt(11, y * 1000 + x) < 1e-4 ? h + 0.3 * (randomAt(12, x) - 0.2) : h;
         },
         none},
        {"spikes, clipped, 10 %",
         [](z64s y, z64s x, z64f h) {
             return randomAt(11, y * 1000 + x) < 5e-4 ? h + 0.3 * (randomAt(12, x) - 0.2) : h;
         },
         [](z64s y, z64s x) { return randomAt(5, y * 1000 + x) < 0.1; }, 1e-5, 1, true},
        {"noise 5 %", [&](z64s y, z64s x, z64f h) { return h + 5e-5 * noise.at(y, x); }, none},
    };
    for (const auto& shape : shapes) {
        z64f truth[16];
        for (const Hard& hard : hards) {
            RoughScene scene;
            scene.scale = {pitch, pitch, hard.stepZ};
            scene.make(N, N, [&](z64f x, z64f y) {
                const z64s c = std::lround(x / pitch), r = std::lround(y / pitch);
                return hard.change(r, c, shape.f(r, c));
            });
            const Map<z16s> mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(scene.surface()));
            for (z64s y = 0; y < N; ++y)
                for (z64s x = 0; x < N; ++x)
                    if (hard.gap(y, x)) {
                        mask.at(y, x) = 0;
                        mapOf<z32s>(RVOElementSurfaceData_HeightMap(scene.surface())).at(y, x) = -99999;
                    }
            RvoElementItem* area = scene.addArea();
            RvoElementItem_SetDecision(area, 1);
            RvoElementItem_SetSensitivity1(area, hard.order);
            RvoElementItem_SetDecision2(area, 1);
            RvoElementItem_SetAngleMax(area, 0.2);
            RvoElementItem_SetDecision1(area, hard.clip);
            RvoElementItem_SetLowThreshold(area, 0.1);
            RvoElementItem_SetHighThreshold(area, 99.9);
            RvoElementItem_SetDetectionOrder(area, 1);
            RvoElementItem_SetThreshold(area, 1);
            measure(area);
            printf("%-8s %-22s", shape.name, hard.name);
            for (int i = 0; i < 16; ++i) {
                const z64f v = areaValue(area, 168 + i);
                if (&hard == hards) truth[i] = v;
                const bool isPercent = i == 6 || i == 12 || i == 13 || i == 15;
                if (&hard == hards)
                    printf(" %s %.4g", names[i], v * (i < 5 || (i > 8 && i < 12) || i == 14 ? 1000 : 1));
                else
                    printf(" %s %+.1f", names[i],
                           isPercent           ? (i == 6 || i == 15 ? 100 : 1) * (v - truth[i])
                           : i >= 9 && i <= 11 ? 100 * (v - truth[i]) / truth[1]
                                               : 100 * (v / truth[i] - 1));
            }
            printf("\n");
        }
    }
}

}
