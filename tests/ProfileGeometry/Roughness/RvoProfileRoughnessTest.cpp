#include "ProfileGeometry/Roughness/RvoProfileRoughness.h"
#include "ProfileGeometry/Roughness/RoughScene.h"
#include "Scratch.h"

#include "ElementTree/Job.h"
#include "MeasureFeature/RvoElemFeature.h"

#include <map>

namespace {

enum Parameter : z32s {
    Ra = 185,
    Rz,
    Rq,
    Rv,
    Rp,
    Rsk,
    Rku,
    Rt,
    RzJis,
    Ral = 204,
    Rsw,
    WDsm,
    WDc,
    Rdq = 209,
    Rda,
    Rdt,
    Rdl,
    Rdr,
    Rmr = 214,
    Rk = 221,
    Rpk,
    Rvk,
    Mr1,
    Mr2,
    Rmq = 236,
    Rvmp = 241,
    Rvmc,
    Rvvc,
    Rvvv,
    Rsm = 245,
    Rc = 248,
    R = 253,
    AR = 254,
    W = 261,
    AW = 262,
    Trc = 269
};

// Four millimetres, of which one row is measured: five cut-offs.
class ProfileScene : public RoughScene {
public:
    explicit ProfileScene(z64f cutOff = 0.8) {
        group = add(RvoItemType_Group, RvoCommand_GroupProfileRoughness);
        RvoElementItem_SetFilterWidth(group, 1);
        for (z32s i = 0; i < 3; ++i) {
            RvoElementItem* const contour = add(RvoItemType_Contour, RvoCommand_ContourRoughness, group);
            contours[i] = contour;
            for (z32s family = 0; family < 8; ++family)
                RvoElementItem_SetReservedInt(contour, 0xFFFFF, family);
            RvoElementItem_SetDecision(contour, 1);
            RvoElementItem_SetDecision2(contour, 1);
            RvoElementItem_SetAngleMax(contour, cutOff);
            RvoElementItem_SetSearchMode(contour, 3);
        }
        EXPECT_EQ(RvoProfileRoughness_Construct(tool.out(), nullptr), 1);
        EXPECT_EQ(RvoProfileRoughness_InitLookupTable(tool, nullptr), 1);
    }
    template <class Height> void measure(Height&& height, z64s samples = 4000, z64s rows = 3) {
        make(rows, samples, [&](z64f x, z64f y) { return height(x, y); });
        run();
    }
    void run() { ASSERT_EQ(RvoProfileRoughness_Run(tool, group), 1); }
    z64f value(z32s parameter) const { return profileValue(contours[0], parameter); }
    void expectValues(std::initializer_list<std::pair<Parameter, z64f>> values, z64f share = 0.01) const {
        for (const auto& [parameter, truth] : values)
            EXPECT_NEAR(value(parameter), truth, share * std::abs(truth)) << "feature " << parameter;
    }

    RvoElementItem *group, *contours[3];
    Owned<RvoProfileRoughness> tool;
};

constexpr z64f um = 0.001;
z64f sine(z64f x, z64f wave, z64f phase = 0) { return std::sin(turn * x / wave + phase); }

// Means over the sampling lengths or over the whole length: the last fifth is five times as rough.
TEST(ProfileRoughness, FollowsTheStandard) {
    const auto surface = [](z64f x, z64f) { return (x < 3.2 ? 1 : 5) * um * sine(x, 0.05); };
    enum : z32s { iso21920, iso4287, asme };
    for (const z32s standard : {iso21920, iso4287, asme})
        for (const z32s slopeMode : {0, 1}) {
            SCOPED_TRACE(testing::Message() << "standard " << standard << ", slope mode " << slopeMode);
            ProfileScene scene;
            RvoElementItem_SetThreshold(scene.group, standard);
            RvoElementItem_SetDetectionOrder(scene.contours[0], slopeMode);
            scene.measure(surface);
            scene.expectValues({{Ra, 1.14 * um}, {Rz, 3.67 * um}, {RzJis, 3.64 * um}});
            if (standard == iso4287)
                scene.expectValues({{Rq, 1.27 * um}, {Rku, 1.5}});
            else
                scene.expectValues({{Rq, 1.70 * um}, {Rku, 5.6}});
        }
}

TEST(ProfileRoughness, MeasuresWhatFormulasSay) {
    ProfileScene scene;
    scene.measure([](z64f x, z64f) {
        return um * sine(x, 0.05) + (std::lround(x / um) % 2 ? 0.1 : -0.1) * um + 0.03 * x;
    });
    scene.expectValues({{Rdq, 5.07}, {Rda, 4.58}, {Rdr, 0.392}});
    EXPECT_LT(scene.value(Rdt), 8);

    scene.measure([](z64f x, z64f) { return um * sine(x, 0.05, 1); });
    scene.expectValues({{Ra, 2 / std::numbers::pi * um},
                        {Rq, um / std::numbers::sqrt2},
                        {Ral, 0.218 * 0.05},
                        {Rk, 1.775 * um},
                        {Rvk, 0.444 * um},
                        {Rc, 2 * um},
                        {Rdl, 4.016}});
    // Material and voids of the core share what lies between the heights at 10 and 80 %.
    EXPECT_NEAR(scene.value(Rvmc) + scene.value(Rvvc),
                1e9 * um * (std::cos(0.1 * turn / 2) + std::cos(0.2 * turn / 2)), 0.02e6);

    // Spacings, with noise.
    for (const z64f wave : {0.05, 0.2, 0.7}) {
        scene.measure([&](z64f x, z64f) {
            return um * (sine(x, wave, 2) + 0.05 * normalAt(4, z64u(std::lround(x / um))));
        });
        EXPECT_NEAR(scene.value(Rsm), wave, 0.015 * wave);
    }
    for (const z64f height : {1 * um, 5 * um}) {
        scene.measure([&](z64f x, z64f) { return height * (sine(x, 0.1) + 3 * sine(x, 1.6)); }, 16000);
        scene.expectValues({{R, 2 * height}, {AR, 0.1}, {W, 6 * height}, {AW, 1.6}}, 0.02);
    }
    // Noise has peaks of its own on the flanks.
    scene.measure(
        [&](z64f x, z64f) { return um * (sine(x, 0.2) + 0.01 * normalAt(4, z64u(std::lround(x / um)))); });
    scene.expectValues({{R, 2 * um}, {AR, 0.2}}, 0.04);
}

// Plateaus cut off the peaks of a surface that is four times as rough.
TEST(ProfileRoughness, FindsWhereValleysBegin) {
    ProfileScene scene;
    RvoElementItem_SetDecision2(scene.contours[0], 0);
    RvoElementItem_SetDetectionMode(scene.contours[0], 9); // no second filter either
    const RandomSurface random(1, 20000, 2, 8);
    for (const z64f depth : {-1.5, 0.0, 1.5, 3.0}) {
        scene.measure(
            [=](z64f x, z64f) {
                const z64f g = random.at(0, std::lround(x / um));
                return um * std::min(g, depth + 4 * g);
            },
            20000);
        EXPECT_NEAR(scene.value(Rmq), 50 * (1 + std::erf(depth / 3 / std::numbers::sqrt2)), 2.6) << depth;
    }
}

TEST(ProfileRoughness, FindsTheDominantWaviness) {
    for (const z64s waves : {8, 20, 40}) {
        ProfileScene scene;
        const RandomSurface random(1, 8000, 2, 5);
        scene.measure(
            [&](z64f x, z64f) {
                return 10 * um * (sine(x, 8.0 / z64f(waves), 1) + 0.5 * random.at(0, std::lround(x / um)));
            },
            8000);
        EXPECT_NEAR(scene.value(WDsm), 8.0 / z64f(waves), 0.01 * 8 / z64f(waves)) << waves;
        EXPECT_NEAR(scene.value(WDc), 20 * um, 1.2 * um) << waves;
    }
}

// Shafts, bores and flats with grooves: the form doesn't show in the values, and grooves stay grooves.
// Texture stands on the surface, sensors look down on both.
TEST(ProfileRoughness, RemovesTheForm) {
    enum : z32s { circle = 2, nominalCircle = 3 };
    const auto texture = [](z64f x) {
        return um * sine(x, 0.05) - (std::abs(std::fmod(x, 0.4) - 0.2) < 0.02 ? 20 * um : 0);
    };
    ProfileScene flat;
    flat.measure([&](z64f x, z64f) { return texture(x); });
    for (const z64f radius : {5.0, -5.0, 20.0, -100.0, 1000.0})
        for (const z32s method : {circle, nominalCircle}) {
            SCOPED_TRACE(testing::Message() << "radius " << radius << ", method " << method);
            ProfileScene scene;
            RvoElementItem_SetReservedInt(scene.contours[0], method, 8);
            RvoElementItem_SetStartAngle(scene.contours[0], std::abs(radius));
            scene.measure([&](z64f x, z64f) {
                const z64f size = std::abs(radius), height = std::sqrt(size * size - (x - 1.9) * (x - 1.9));
                return texture(x) * size / height + std::copysign(height - size, radius);
            });
            scene.expectValues({{Rq, flat.value(Rq)}, {Rp, flat.value(Rp)}, {Rv, flat.value(Rv)}}, 0.02);
        }
}

TEST(ProfileRoughness, BearsGapsAndSpikes) {
    for (const z64f missing : {0.1, 0.2}) {
        ProfileScene scene;
        scene.missing = missing;
        RvoElementItem_SetDecision1(scene.contours[0], 1);
        RvoElementItem_SetLowThreshold(scene.contours[0], 0.2);
        RvoElementItem_SetHighThreshold(scene.contours[0], 99.8);
        scene.measure([](z64f x, z64f) {
            const bool isSpike = std::lround(x / um) % 997 == 500;
            return um * sine(x, 0.1) + 0.02 * x + (isSpike ? 0.2 : 0);
        });
        scene.expectValues(
            {{Ra, 2 / std::numbers::pi * um}, {Rq, um / std::numbers::sqrt2}, {Rz, 2 * um}, {Rsm, 0.1}},
            0.03);
    }
}

// Where every fifth sample is missing, no seven in a row are there.
TEST(ProfileRoughness, FindsSlopesBetweenGaps) {
    const RandomSurface random(1, 4000, 8, 5);
    const struct {
        z64f missing;
        z64s period; // of samples that are missing, or 0
        bool isTold;
    } gaps[] = {{0, 0, true}, {0.2, 0, true}, {0.5, 0, false}, {0, 5, true}, {0, 2, false}};
    constexpr z32s slopes = 2, allButSteepest = 27;
    std::map<z32s, z64f> whole;
    for (const auto& [missing, period, isTold] : gaps) {
        SCOPED_TRACE(testing::Message() << missing << " " << period);
        ProfileScene scene;
        scene.missing = missing;
        if (period > 0) scene.isLost = [=](z64s, z64s x) { return x % period == 0; };
        for (z32s family = 0; family < 8; ++family)
            RvoElementItem_SetReservedInt(scene.contours[0], family == slopes ? allButSteepest : 0, family);
        scene.measure([&](z64f x, z64f) { return um * random.at(0, std::lround(x * 1000)); });
        for (const z32s type : {Rdq, Rda, Rdl, Rdr}) {
            const z64f value = scene.value(type), truth = whole.try_emplace(type, value).first->second;
            EXPECT_EQ(std::isnan(value), !isTold);
            if (!isTold) continue;
            EXPECT_NEAR(value / truth, 1, type == Rdr ? 0.1 : 0.05) << type;
        }
        EXPECT_EQ(RvoGlobalParams_HasErrorMessage(scene.params()) != 0, !isTold);
    }
}

// What whole steps hide of the heights is estimated, or left out and named.
TEST(ProfileRoughness, BearsCoarseHeightSteps) {
    const RandomSurface random(1, 20000, 5, 7);
    std::map<z32s, z64f> fine;
    for (const z64f step : {0.01, 0.5, 1.0, 5.0}) { // deviations
        SCOPED_TRACE(step);
        ProfileScene scene;
        scene.scale.z = um * step;
        scene.measure([&](z64f x, z64f) { return um * random.at(0, std::lround(x / um)); }, 20000);
        for (const z32s type : {Ra, Rk, Rpk, Rvk, Mr1, Mr2, Rvmc, Rvvc}) {
            const z64f value = scene.value(type), truth = fine.try_emplace(type, value).first->second;
            EXPECT_NEAR(value / truth, 1, step < 2 ? 0.15 : HUGE_VAL) << type;
        }
        EXPECT_EQ(std::isnan(scene.value(Rdq)), step > 0.1);
        const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
        EXPECT_EQ(message.find("for Rdq, Rda, Rdt, Rdr") != message.npos, step > 0.1 && step < 2) << message;
        EXPECT_EQ(message.find("smoother than the sensor") != message.npos, step > 2) << message;
    }
}

// A shallow dent is no step, but nobody can tell whether it is texture.
TEST(ProfileRoughness, TellsHowMuchRoughPlacesCount) {
    const RandomSurface random(1, 4800, 4, 3);
    for (const auto& [hasDent, hasGap] : {std::pair(false, false), {true, false}, {true, true}}) {
        ProfileScene scene;
        scene.scale.z = 0.3 * um; // too coarse for slopes, which the message says, too
        scene.isLost = [=](z64s, z64s x) { return hasGap && x > 300 && x < 900; };
        scene.measure(
            [&](z64f x, z64f) {
                const z64f d = (x - 1.7) / 0.13;
                return um * (random.at(0, std::lround(x / um)) - (hasDent ? 12 * std::exp(-d * d) : 0));
            },
            4800);
        const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
        EXPECT_EQ(message.find("If it isn't texture, Ra is") != message.npos, hasDent) << message;
        EXPECT_EQ(message.find("gaps that may change") != message.npos, hasGap) << message;
    }
    // Rounded ends are deep places, but not all over the profile. A bevel at one of them may be hardly deeper
    // than the texture.
    const std::function<z64f(z64f x)> flaws[] = {[](z64f x) {
                                                     const z64f end =
                                                         std::max(1 - std::min(x, 4.8 - x) / 0.2, 0.0);
                                                     return 20 * (1 - std::sqrt(1 - end * end));
                                                 },
                                                 [](z64f x) { return 30 * std::max(x - 4.45, 0.0); }};
    ProfileScene clean;
    clean.measure([&](z64f x, z64f) { return um * random.at(0, std::lround(x / um)); }, 4800);
    for (const auto& flaw : flaws) {
        ProfileScene scene;
        scene.measure([&](z64f x, z64f) { return um * (random.at(0, std::lround(x / um)) - flaw(x)); }, 4800);
        const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
        for (const auto& [name, value] : {std::pair("Rz is ", Rz), {"Rt is ", Rt}}) {
            const size_t place = message.find(name);
            EXPECT_TRUE(place != message.npos || value == Rz) << message; // which may hardly change
            const z64f less = place == message.npos ? 0 : std::atof(message.c_str() + place + 6) / 100;
            EXPECT_NEAR(scene.value(value) * (1 - less) / clean.value(value), 1, 0.16) << message;
        }
    }
}

// Every texture has rougher and smoother places.
TEST(ProfileRoughness, FindsNoPlacesInGoodProfiles) {
    z32s told = 0;
    for (z64u surface = 0; surface < 60; ++surface) {
        const RandomSurface coarse(1, 4800, 45, surface), fine(1, 4800, 8, surface + 100);
        ProfileScene scene;
        for (z32s family = 0; family < 8; ++family)
            RvoElementItem_SetReservedInt(scene.contours[0], family == 0 ? 0x83 : 0, family);
        scene.measure(
            [&](z64f x, z64f) {
                const z64s i = std::lround(x / um);
                return um * (std::min(coarse.at(0, i), 0.6) + 0.15 * fine.at(0, i)); // flattened, as sheets
            },
            4800);
        told +=
            std::string(RvoGlobalParams_ErrorMessage(scene.params())).find("stands out") != std::string::npos;
    }
    EXPECT_LE(told, 2);
}

// Two cut-offs are too short to tell by most of them what is usual.
TEST(ProfileRoughness, TellsOfGroovesInShortProfiles) {
    for (const z64u surface : {1, 2, 3, 4, 5, 6}) {
        const RandomSurface ground(1, 1600, 4, surface);
        z64f clean = 0;
        for (const z64f depth : {0.0, 10.0, 15.0}) {
            ProfileScene scene;
            scene.measure(
                [&](z64f x, z64f) {
                    const z64f place = (x - 0.3 - 0.15 * z64f(surface)) / 0.12;
                    return um *
                           (ground.at(0, std::lround(x / um)) - depth * std::max(1 - place * place, 0.0));
                },
                1600);
            const std::string message = RvoGlobalParams_ErrorMessage(scene.params()), sentence = "Ra is ";
            const size_t place = message.find(sentence);
            EXPECT_EQ(place != message.npos, depth > 0) << surface << " " << depth << " " << message;
            if (depth == 0) clean = scene.value(Ra);
            if (place == message.npos) continue;
            const z64f less = std::atof(message.c_str() + place + sentence.size()) / 100;
            EXPECT_NEAR(1 - clean / scene.value(Ra), less, 0.15) << message;
        }
    }
}

// A sampling length that wasn't measured leaves the means as they are, but no total.
TEST(ProfileRoughness, LeavesOutTotalsWithoutAnEnd) {
    ProfileScene scene;
    for (const bool isLost : {false, true}) {
        SCOPED_TRACE(isLost);
        scene.isLost = [=](z64s, z64s x) { return isLost && x > 3600; };
        scene.measure([](z64f x, z64f) { return um * sine(x, 0.05); });
        if (isLost)
            EXPECT_TRUE(std::isnan(scene.value(Rdl)));
        else
            EXPECT_NEAR(scene.value(Rdl), 4.016, 0.01);
        EXPECT_NEAR(scene.value(Ra), 4 * um / turn, 0.02 * um);
        const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
        EXPECT_EQ(message.find("gaps for Rdl") != message.npos, isLost) << message;
    }
}

// Rows that lie far apart have nothing in common but what goes through all of them.
TEST(ProfileRoughness, ShowsNarrowCracks) {
    const RandomSurface rows[] = {{1, 4000, 12, 1}, {1, 4000, 12, 2}, {1, 4000, 12, 3}};
    ProfileScene scene;
    scene.measure([&](z64f x, z64f y) {
        const z64s column = std::lround(x / um);
        return um * (rows[std::lround(y / um)].at(0, column) - (column / 3 == 500 ? 15 : 0));
    });
    EXPECT_GT(scene.value(Rt), 14 * um);
}

// Grooves of a honed surface may be one sample wide. What lies as deep as no groove can is a stray.
TEST(ProfileRoughness, KeepsNarrowGrooves) {
    for (const z64f single : {6.0, 200.0}) {
        ProfileScene scene;
        scene.measure([&](z64f x, z64f) {
            const z64s i = std::lround(x / um), groove = i % 50;
            const z64f depth = groove == 20 ? single : std::max(4.0 - 2 * std::abs(z64f(groove) - 40), 0.0);
            return um * (0.2 * normalAt(6, z64u(i)) - depth);
        });
        if (single < 100)
            EXPECT_NEAR(scene.value(Rt), 7 * um, 0.6 * um);
        else
            EXPECT_FALSE(scene.value(Rt) > 8 * um); // nobody knows what was there
    }
}

// Beside gaps, too, where the map has any height.
TEST(ProfileRoughness, DropsStraysBesideGaps) {
    ProfileScene scene;
    const auto placeOf = [](z64s y, z64s x) { return (x + 17 * y) % 50; };
    scene.isLost = [=](z64s y, z64s x) { return placeOf(y, x) == 21; };
    scene.measure(
        [=](z64f x, z64f y) {
            const z64s column = std::lround(x / um), row = std::lround(y / um);
            const z64f depth = placeOf(row, column) == 20 ? 20 : 0;
            return um * (0.5 * normalAt(6, z64u(4000 * row + column)) - depth);
        },
        4000, 5);
    scene.expectValues({{Ra, 0.4 * um}}, 0.05);
}

// Noise is steeper than long waves, however low it is.
TEST(ProfileRoughness, MeasuresSlopesBelowNoise) {
    for (const z64f noise : {0.0, 0.03})
        for (const bool isFiltered : {false, true}) {
            SCOPED_TRACE(testing::Message() << noise << " " << isFiltered);
            ProfileScene scene;
            RvoElementItem_SetDecision3(scene.contours[0], isFiltered);
            RvoElementItem_SetAngleMin(scene.contours[0], 0.05);
            scene.measure([=](z64f x, z64f y) {
                return um * (sine(x, 0.4) +
                             noise * normalAt(5 + z64u(std::lround(y / um)), z64u(std::lround(x / um))));
            });
            scene.expectValues({{Rdq, 0.636 * 0.94}}, 0.06); // the cut-off takes some
        }
}

// It makes a rough surface steeper, and crosses a level again and again where a flank does. Neither counts.
TEST(ProfileRoughness, MeasuresBelowNoise) {
    enum : z32s { Pc = 252 };
    const RandomSurface random(1, 4000, 8, 3);
    ProfileScene clean, noisy;
    for (ProfileScene* const scene : {&clean, &noisy})
        scene->measure([&](z64f x, z64f y) {
            const z64s i = std::lround(x / um);
            const z64f noise = normalAt(z64u(std::lround(y / um)), z64u(i));
            return um * (random.at(0, i) + (scene == &noisy ? 0.03 : 0) * noise);
        });
    for (const z32s slope : {Rdq, Rda, Rdr}) EXPECT_NEAR(noisy.value(slope) / clean.value(slope), 1, 0.04);
    EXPECT_NEAR(noisy.value(Pc) / clean.value(Pc), 1, 0.1);
}

// By a little noise one peak more or less counts, which changes all motifs. Where two waves may as well be
// one, what that changes has no value, and a message names it.
TEST(ProfileRoughness, GivesNoMotifsThatNoiseDecides) {
    constexpr Parameter motifs[] = {R, AR, W, AW};
    constexpr z64s surfaces = 12;
    z64s found = 0, right = 0, withoutWaves = 0;
    for (z64u surface = 0; surface < surfaces; ++surface) {
        const RandomSurface blasted(3, 4000, 12, surface);
        z64f truth[std::size(motifs)] = {};
        for (const z64f noise : {0.0, 0.2}) {
            ProfileScene scene;
            scene.measure([&](z64f x, z64f y) {
                const z64s row = std::lround(y / um), column = std::lround(x / um);
                return um * (blasted.at(row, column) + noise * normalAt(surface + z64u(row), z64u(column)));
            });
            const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
            for (size_t i = 0; i < std::size(motifs); ++i) {
                const z64f value = scene.value(motifs[i]);
                if (noise == 0) {
                    truth[i] = value;
                    continue;
                }
                found += std::isfinite(value);
                right += std::abs(value - truth[i]) <= 0.2 * value;
            }
            const bool hasWaves = std::isfinite(scene.value(W));
            EXPECT_TRUE(hasWaves || message.find("W(um)") != message.npos) << message;
            withoutWaves += noise > 0 && !hasWaves;
        }
    }
    EXPECT_GT(withoutWaves, 0);
    EXPECT_GT(found, 2 * surfaces);
    EXPECT_GT(10 * right, 9 * found);
}

// There is no room to say all that noise and gaps have done.
TEST(ProfileRoughness, TellsFirstOfValuesThatMayBeOff) {
    const RandomSurface blasted(3, 4000, 12, 49);
    ProfileScene scene;
    scene.isLost = [](z64s, z64s x) { return randomAt(51, z64u(x / 20)) < 0.2; };
    scene.measure([&](z64f x, z64f y) {
        const z64s row = std::lround(y / um), column = std::lround(x / um);
        return um * (blasted.at(row, column) + 0.1 * normalAt(z64u(row), z64u(column)));
    });
    const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
    EXPECT_NE(message.find("gaps that may change R"), message.npos) << message;
}

// Steep flanks send no light back. Where grooves are too narrow to show more than these, little is left that
// tells how rough they make a surface.
TEST(ProfileRoughness, SaysWhatLostFlanksMayHaveChanged) {
    constexpr z64s samples = 4000;
    for (const z64u seed : {1, 2, 3, 4, 5, 6}) {
        SCOPED_TRACE(seed);
        const RandomSurface plateau(1, samples, 4, seed);
        const auto heightAt = [&](z64s x) { // um
            z64f height = 0.4 * plateau.at(0, std::clamp<z64s>(x, 0, samples - 1));
            for (z64u groove = 0; groove < 40; ++groove) {
                const z64f toGroove = (z64f(x) - samples * randomAt(seed, groove)) / 9;
                height -= 6 * randomAt(seed + 9, groove) * std::exp(-toGroove * toGroove);
            }
            return height;
        };
        z64f truth = 0;
        for (const bool losesFlanks : {false, true}) {
            ProfileScene scene;
            scene.isLost = [&](z64s, z64s x) {
                return losesFlanks && std::abs(heightAt(x + 1) - heightAt(x - 1)) > 0.35;
            };
            scene.measure([&](z64f x, z64f) { return um * heightAt(std::lround(x / um)); }, samples);
            const z64f value = scene.value(Ra);
            const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
            if (!losesFlanks) truth = value;
            EXPECT_TRUE(std::abs(value - truth) < 0.1 * truth || message.find("Ra(um)") != message.npos)
                << message;
        }
    }
}

// Short profiles have few waves, and some none: those don't lose any in the gaps.
TEST(ProfileRoughness, KeepsWavesThatOnlySomeProfilesHave) {
    enum : z32s { eachRow = 2, samples = 700, rows = 9 };
    z32s found = 0, kept = 0;
    for (const z64u seed : {1, 2, 3, 4, 5, 6, 7, 8}) {
        const RandomSurface random(1, rows * samples, 8, seed);
        for (const bool hasGaps : {false, true}) {
            ProfileScene scene;
            RvoElementItem_SetSearchMode(scene.group, rows / 2);
            RvoElementItem_SetDetectionOrder(scene.group, eachRow);
            scene.missing = hasGaps ? 0.001 : 0;
            scene.measure(
                [&](z64f x, z64f y) {
                    return um * random.at(0, std::lround(x / um) + std::lround(y / um) * samples);
                },
                samples, rows);
            (hasGaps ? kept : found) += std::isfinite(scene.value(W));
        }
    }
    EXPECT_GT(found, 5);
    EXPECT_EQ(kept, found);
}

// Noise would cut motifs into smaller ones.
TEST(ProfileRoughness, MeasuresMotifsBelowNoise) {
    const RandomSurface random(1, 4000, 10, 1);
    for (const z64f noise : {0.0, 0.2}) {
        ProfileScene scene;
        scene.measure([&](z64f x, z64f y) {
            const z64s i = std::lround(x / um);
            return um * (random.at(0, i) + noise * normalAt(z64u(std::lround(y / um)), z64u(i)));
        });
        scene.expectValues({{R, 2.78 * um}}, 0.1);
    }
}

// Plateaus are far smoother than the whole profile: noise that hardly changes Ra makes their core higher.
TEST(ProfileRoughness, SaysHowFarNoiseMayChangeTheCore) {
    const RandomSurface fine(1, 4000, 4, 1), valleys(1, 4000, 15, 2);
    z64f truth = 0;
    for (const z64f noise : {0.0, 0.04, 0.2}) {
        ProfileScene scene;
        scene.measure([&](z64f x, z64f y) {
            const z64s i = std::lround(x / um);
            return um * (std::min(0.2 * fine.at(0, i), 1 + 1.2 * valleys.at(0, i)) +
                         noise * normalAt(z64u(std::lround(y / um)), z64u(i)));
        });
        if (noise == 0) truth = scene.value(Rk);
        const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
        const bool isNamed = message.find("Rk(um) by") != message.npos;
        EXPECT_EQ(isNamed, std::abs(scene.value(Rk) - truth) > 0.12 * truth)
            << noise << ": " << scene.value(Rk) / um << " of " << truth / um << message;
    }
}

// A surface that isn't honed may have any: then a little noise tells others. In a band of profiles some have
// them, and some don't.
TEST(ProfileRoughness, GivesNoPlateausByChance) {
    enum : z32s { Rpq = Rmq - 2, eachRow = 2, samples = 1500 };
    z32s byChance = 0;
    for (const z64s rows : {1, 9})
        for (const z64u seed : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}) {
            const RandomSurface random(1, rows * samples, 25, seed);
            z64f values[2];
            for (const z32s noise : {0, 1}) {
                ProfileScene scene;
                RvoElementItem_SetSearchMode(scene.group, z32s(rows / 2));
                RvoElementItem_SetDetectionOrder(scene.group, eachRow);
                scene.measure(
                    [&](z64f x, z64f y) {
                        const z64s i = std::lround(x / um) + std::lround(y / um) * samples;
                        const z64f height = random.at(0, i);
                        return um *
                               (height - 0.12 * height * height + 0.04 * noise * normalAt(seed, z64u(i)));
                    },
                    samples, rows);
                values[noise] = scene.value(Rpq);
            }
            EXPECT_FALSE(std::abs(values[1] - values[0]) > 0.3 * values[0]) << values[0] << " " << values[1];
            byChance += rows == 1 && std::isnan(values[0]) && !std::isnan(values[1]);
        }
    EXPECT_EQ(byChance, 0);
}

// Whatever is missing, values are nearly those of the whole profile, or absent and named. One in fifty, such
// as spreads that are next to nothing, may be further off, as nobody knows what was in the gaps.
TEST(ProfileRoughness, LeavesOutWhatGapsHide) {
    const RandomSurface ground(3, 4000, 4, 1), blasted(3, 4000, 15, 2);
    const std::function<z64f(z64s y, z64s x)> surfaces[] = {
        [&](z64s y, z64s x) { return 0.5 * um * ground.at(y, x); },
        [&](z64s y, z64s x) { return um * std::min(0.2 * ground.at(y, x), 1.5 + 1.2 * blasted.at(y, x)); },
        [&](z64s y, z64s x) { // turned
            const z64f place = std::fmod(z64f(x) / 1000, 0.12) - 0.06;
            return um * (1500 * place * place + 0.2 * ground.at(y, x));
        }};
    const struct {
        z64s width; // of each gap
        z64f lost;
        z64f told; // at least this share of the values
    } gaps[] = {{1, 0, 1},       {1, 0.02, 0.8}, {1, 0.2, 0.6},   {1, 0.8, 0},
                {30, 0.05, 0.1}, {30, 0.4, 0},   {400, 0.1, 0.1}, {400, 0.7, 0}};
    z64s told = 0, wrong = 0;
    for (const auto& surface : surfaces) {
        std::map<z32s, z64f> truth;
        for (const auto& [width, lost, leastTold] : gaps) {
            ProfileScene scene;
            scene.isLost = [=](z64s, z64s x) { return randomAt(3, z64u(x / width)) < lost; };
            scene.measure([&](z64f x, z64f y) { return surface(std::lround(y / um), std::lround(x / um)); });
            const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
            // The finest textures look like noise: that decides which waves count.
            const bool hasWaves = message.find("noise that may change") == message.npos;
            if (lost == 0)
                for (z32s type = Ra; type <= RvoFeatureType_ProfileRoughnessLast; ++type)
                    if (std::isfinite(scene.value(type)) && type != Rsk &&
                        (hasWaves || type < W || type >= Trc))
                        truth[type] = scene.value(type);
            z64s found = 0;
            for (const auto& [type, value] : truth) {
                if (std::isnan(scene.value(type))) continue;
                ++found;
                wrong += std::abs(scene.value(type) - value) > (type == Ra ? 0.06 : 0.2) * std::abs(value);
            }
            told += found;
            EXPECT_GE(z64f(found), leastTold * z64f(truth.size())) << width << " " << lost;
            const bool isTold = message.find("gaps") != message.npos;
            EXPECT_TRUE(isTold || found == z64s(truth.size())) << message;
            EXPECT_FALSE(isTold && lost == 0) << message;
        }
    }
    EXPECT_LT(z64f(wrong), 0.02 * z64f(told));
}

// Values that gaps may have changed by more than a little are given with how far that may be.
TEST(ProfileRoughness, SaysHowFarGapsMayChangeValues) {
    const std::pair<const char*, z32s> heights[] = {
        {"Ra(um) by ", Ra}, {"Rz(um) by ", Rz}, {"Rt(um) by ", Rt}};
    z64s named = 0, within = 0, silent = 0;
    for (z32s surface = 0; surface < 20; ++surface) {
        const RandomSurface blasted(3, 4000, 25, z64u(surface));
        z64f truth[std::size(heights)] = {};
        for (const bool hasGaps : {false, true}) {
            ProfileScene scene;
            for (z32s family = 0; family < 8; ++family)
                RvoElementItem_SetReservedInt(scene.contours[0], family == 0 ? 0x83 : 0, family);
            scene.isLost = [=](z64s, z64s x) { return hasGaps && x % 1000 > 500 && x % 1000 < 750; };
            scene.measure(
                [&](z64f x, z64f y) { return um * blasted.at(std::lround(y / um), std::lround(x / um)); });
            const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
            for (size_t i = 0; i < std::size(heights); ++i) {
                const auto& [name, type] = heights[i];
                const z64f value = scene.value(type);
                if (!hasGaps) truth[i] = value;
                if (!hasGaps || std::isnan(value)) continue;
                const size_t place = message.find(name);
                const z64f change = std::abs(value - truth[i]);
                if (place == message.npos) {
                    silent += change > 0.1 * truth[i];
                    continue;
                }
                ++named;
                within += change <= um * std::atof(message.c_str() + place + std::string(name).size());
            }
        }
    }
    EXPECT_GT(named, 10);
    EXPECT_GT(5 * within, 4 * named);
    EXPECT_LE(silent, 1);
}

// Sensors lose steep flanks, as those of honed grooves. What is left is flatter, and lies nearer to the mean
// line.
TEST(ProfileRoughness, CountsLostFlanks) {
    constexpr z32s types[] = {Ra, Rdq, Rk};
    for (const z64u seed : {1, 2, 3}) {
        const RandomSurface ground(1, 4000, 8, seed), grooves(1, 4000, 12, seed + 10);
        const auto height = [&](z64s x) {
            return std::min(0.3 * ground.at(0, x), 3 + 2.5 * grooves.at(0, x));
        };
        z64f truth[std::size(types)] = {};
        for (const bool isLossy : {false, true}) {
            ProfileScene scene;
            scene.isLost = [&](z64s, z64s x) {
                return isLossy && x > 1 && x < 3998 && std::abs(height(x + 2) - height(x - 2)) > 0.5 &&
                       randomAt(seed, z64u(x)) < 0.7;
            };
            scene.measure([&](z64f x, z64f) { return um * height(std::lround(x / um)); });
            for (size_t i = 0; i < std::size(types); ++i) {
                if (!isLossy) truth[i] = scene.value(types[i]);
                EXPECT_FALSE(std::abs(scene.value(types[i]) - truth[i]) > 0.04 * truth[i]);
            }
            EXPECT_TRUE(std::isfinite(scene.value(Ra)));
        }
    }
}

// Gaps lie on all tips, as both have the same period. Only round ones are as high as what is beside them.
TEST(ProfileRoughness, GivesNoHeightOfHiddenTips) {
    for (const bool isRound : {false, true}) {
        ProfileScene scene;
        scene.isLost = [](z64s, z64s x) { return x % 5 == 0; };
        scene.measure([=](z64f x, z64f) {
            return um * (isRound ? sine(x, 0.1) : std::abs(std::lround(x / um) % 20 - 10) / 5.0);
        });
        const z64f height = scene.value(Rt);
        EXPECT_EQ(std::isfinite(height), isRound) << height;
    }
}

// A single ridge reaches the level. Where there is none, single lost samples don't hide one.
TEST(ProfileRoughness, GivesNoRatioOfHiddenHeights) {
    enum : z32s { ratioBelowLevel = 220 };
    for (const auto& [hasRidge, isLost] : {std::pair(true, false), {true, true}, {false, true}}) {
        ProfileScene scene;
        scene.isLost = [=](z64s, z64s x) {
            return isLost && (hasRidge ? std::abs(x - 2000) < 50 : x % 400 == 100);
        };
        scene.measure([=](z64f x, z64f) {
            return 0.1 * um * sine(x, 0.05) + (hasRidge && std::abs(x - 2) < 0.02 ? 3 * um : 0);
        });
        const z64f ratio = scene.value(ratioBelowLevel);
        EXPECT_TRUE(!hasRidge ? ratio == 0 : isLost ? std::isnan(ratio) : ratio > 0) << ratio;
    }
}

// What a nominal circle leaves is no form for the trials that judge gaps.
TEST(ProfileRoughness, KeepsWhatDeviatesFromANominalCircle) {
    enum : z32s { nominalCircle = 3, primary = 2 };
    z64f whole[2];
    for (const bool isLost : {false, true}) {
        ProfileScene scene;
        RvoElementItem_SetReservedInt(scene.contours[0], nominalCircle, 8);
        RvoElementItem_SetReservedInt(scene.contours[0], primary, 15);
        RvoElementItem_SetStartAngle(scene.contours[0], 10);
        scene.isLost = [=](z64s, z64s x) { return isLost && x % 400 == 100; };
        scene.measure([](z64f x, z64f) {
            return 0.1 * um * sine(x, 0.05) + std::sqrt(10.05 * 10.05 - (x - 2) * (x - 2)) - 10.05;
        });
        if (!isLost) whole[0] = scene.value(Ra), whole[1] = scene.value(Rt);
        EXPECT_GT(whole[1], um);
        scene.expectValues({{Ra, whole[0]}, {Rt, whole[1]}});
    }
}

// The first row of a band may be the odd one: beyond the edge of the part, or the only one without gaps. One
// of the others lacks the ridge that all have.
TEST(ProfileRoughness, JudgesGapsByUsualRows) {
    enum : z32s { eachRow = 2 };
    for (const bool isBeyond : {true, false}) {
        ProfileScene scene;
        RvoElementItem_SetSearchMode(scene.group, 2);
        RvoElementItem_SetDetectionOrder(scene.group, eachRow);
        scene.isLost = [=](z64s y, z64s x) { // rows 1 to 4 count
            if (isBeyond) return y <= 1 || randomAt(3, z64u(y * 4000 + x)) < 0.01;
            return y > 1 && std::abs(x - 1000 * (y - 1)) < 100;
        };
        scene.measure(
            [&](z64f x, z64f) {
                return um * sine(x, 0.05) + (!isBeyond && std::abs(x - 1) < 0.02 ? 3 * um : 0);
            },
            4000, 6);
        if (isBeyond)
            scene.expectValues({{Ra, 2 / std::numbers::pi * um}, {Rz, 2 * um}, {Rt, 2 * um}}, 0.05);
        else
            EXPECT_FALSE(std::abs(scene.value(Rt) / (5 * um) - 1) > 0.2) << scene.value(Rt);
    }
}

// Where the sensor sees nothing of a hole, burrs stand at its edges. The surface goes on behind it.
TEST(ProfileRoughness, KeepsWhatLiesBehindBurrs) {
    const struct {
        z64f left, width; // of the hole; mm
    } holes[] = {{1.9, 0.5}, {2.6, 0.5}, {1.894, 1.193}, {1.768, 1.189}, {2.183, 1.12}};
    for (const auto& [left, width] : holes) {
        SCOPED_TRACE(testing::Message() << width << " " << left);
        ProfileScene scene;
        for (z32s family = 0; family < 8; ++family)
            RvoElementItem_SetReservedInt(scene.contours[0], family == 0, family);
        const z64f first = left, right = left + width, burr = 0.03;
        const bool hasTwo = width < 1;
        scene.isLost = [=](z64s, z64s x) { return z64f(x) * um > first && z64f(x) * um < right; };
        scene.measure(
            [=](z64f x, z64f) {
                const bool isBurr = x > first - burr && x < right + (hasTwo ? burr : 0);
                return um * (sine(x, 0.05) + 0.05 * normalAt(4, z64u(std::lround(x / um)))) + 0.01 * x +
                       (isBurr ? 0.05 : 0);
            },
            6000);
        scene.expectValues({{Ra, 2 / std::numbers::pi * um}}, 0.05);
        const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
        const size_t count = message.find("count: ");
        EXPECT_LT(count == message.npos ? 100 : std::stod(message.substr(count + 7)), 4) << message;
    }
}

// On five cut-offs little is left to compare with, and coarse textures hide corners. Waves have none.
TEST(ProfileRoughness, LeavesOutWhatLiesOffTheForm) {
    const RandomSurface blasted(3, 4000, 25, 2);
    const struct {
        const char* name;
        z64f (*height)(z64f x);
        bool isTexture;
    } parts[] = {
        {"washer", [](z64f x) { return x > 1.7 && x < 2.4 ? 0.1 : 0; }, false},
        {"keyway", [](z64f x) { return x > 0.8 && x < 1.8 ? -0.1 : 0; }, false},
        {"chamfer", [](z64f x) { return std::min((3.5 - x) * 0.7, 0.0); }, false},
        {"chamfer before", [](z64f x) { return std::min((x - 0.4) * 0.7, 0.0); }, false},
        {"long wave", [](z64f x) { return 0.03 * sine(x, 3.7, 1); }, true},
        {"round", [](z64f x) { return std::sqrt(40000 - x * x) - 200; }, true},
    };
    for (const auto& [name, part, isTexture] : parts) {
        SCOPED_TRACE(name);
        z64f truth = 0;
        for (const bool isAlone : {true, false}) {
            ProfileScene scene;
            for (z32s family = 0; family < 8; ++family)
                RvoElementItem_SetReservedInt(scene.contours[0], family == 0, family);
            scene.measure([&](z64f x, z64f y) {
                return 3 * um * blasted.at(std::lround(y / um), std::lround(x / um)) +
                       (isAlone ? 0 : part(x));
            });
            if (isAlone) truth = scene.value(Ra);
            EXPECT_NEAR(scene.value(Ra), truth, 0.15 * truth);
            const std::string message = RvoGlobalParams_ErrorMessage(scene.params());
            EXPECT_EQ(message.find("don't count") == message.npos, isAlone || isTexture) << message;
        }
    }
}

// Filled gaps are smooth, and wide ones would make long waves.
TEST(ProfileRoughness, FindsNoWavesInGaps) {
    const RandomSurface random(1, 4000, 8, 5);
    z64f whole = 0;
    for (const z64f lost : {0.0, 0.5}) {
        ProfileScene scene;
        scene.isLost = [=](z64s, z64s x) { return randomAt(9, z64u(x / 20)) < lost; };
        scene.measure([&](z64f x, z64f) { return um * random.at(0, std::lround(x * 1000)); });
        if (lost == 0) whole = scene.value(Ral);
        EXPECT_FALSE(std::abs(scene.value(Ral) / whole - 1) > 0.05);
        EXPECT_EQ(std::isnan(scene.value(Rsw)), lost > 0);
        EXPECT_EQ(RvoGlobalParams_HasErrorMessage(scene.params()) != 0, lost > 0);
    }
}

// A short profile has what a part of a sampling length can tell; a shorter one has nothing, and says so.
TEST(ProfileRoughness, LeavesOutShortProfiles) {
    ProfileScene scene;
    const auto surface = [](z64f x, z64f) { return um * sine(x, 0.05); };
    scene.measure(surface, 500);
    EXPECT_TRUE(RvoElementItem_IsMeasured(scene.contours[0]));
    scene.measure(surface, 300);
    EXPECT_FALSE(RvoElementItem_IsMeasured(scene.contours[0]));
    EXPECT_TRUE(RvoGlobalParams_HasErrorMessage(scene.params()));
    EXPECT_EQ(RvoElementItem_ExtraParams(scene.contours[0]), nullptr);
}

// One sampling length out of twelve wasn't measured, and is no smooth one.
TEST(ProfileRoughness, MeasuresWhatIsThere) {
    enum : z32s { iso21920, iso4287 };
    for (const z32s standard : {iso21920, iso4287}) {
        ProfileScene scene;
        RvoElementItem_SetThreshold(scene.group, standard);
        scene.isLost = [](z64s, z64s x) { return x / 800 == 5; };
        scene.measure([](z64f x, z64f) { return um * sine(x, 0.05); }, 9600);
        scene.expectValues(
            {{Ra, 2 / std::numbers::pi * um}, {Rq, um / std::numbers::sqrt2}, {Rk, 1.775 * um}}, 0.02);
    }
}

// Without peaks there are no motifs, nor anything below their envelope.
TEST(ProfileRoughness, LeavesOutMotifsOfPlainProfiles) {
    enum : z32s { Trc = 269, Rke = 271, primary = 2 };
    ProfileScene scene(0); // primary profiles need no cut-off
    RvoElementItem_SetReservedInt(scene.contours[0], primary, 15);
    scene.measure([](z64f x, z64f) { return 0.01 * std::abs(x - 2); });
    scene.expectValues({{Ra, 0.005}});
    for (const z32s parameter : {z32s(R), z32s(W), z32s(Trc), z32s(Rke)})
        EXPECT_TRUE(std::isnan(scene.value(parameter))) << parameter;
}

// A profile whose form stays is shown where it lies.
TEST(ProfileRoughness, ShowsProfilesAtTheirHeight) {
    for (const bool removesForm : {false, true}) {
        ProfileScene scene;
        RvoElementItem_SetDecision(scene.contours[0], removesForm);
        scene.make(3, 4000, [](z64f x, z64f) { return 2 + um * sine(x, 0.05); });
        RVOElementSurfaceData* const surface = scene.surface();
        RVOElementSurfaceData_SetSurfaceOutCount(surface, 1);
        RVOElementSurfaceData_SetSurfaceOutMode(surface, RvoSurfaceOutputType_TransformedProfile, 0);
        RVOElementSurfaceData_SetSurfaceOutEnabled(surface, 1, 0);
        scene.run();
        const Items<z16s> steps = itemsOf<z16s>(RVOElementSurfaceData_ProfileOutputMap(surface, 0));
        ASSERT_EQ(steps.count, 4000);
        const z64f highest =
            *std::max_element(steps.begin(), steps.end()) * RVOElementSurfaceData_OutputScale(surface, 0).z +
            RVOElementSurfaceData_OutputOffset(surface, 0).z;
        EXPECT_NEAR(highest, (removesForm ? 0 : 2) + um, 0.02 * um);
    }
}

TEST(ProfileRoughness, BearsAnyCutOff) {
    enum : z32s { gaussian, spline, robust, robustCurve = 4, marginsOfBoth = 6 };
    for (const z32s filter : {gaussian, spline, robust, robustCurve})
        for (const z64f cutOff : {1e9, 0.8, 0.0, -1.0})
            for (const z64s samples : {5, 50}) {
                ProfileScene scene(cutOff);
                RvoElementItem_SetDetectionMode(scene.contours[0], filter);
                RvoElementItem_SetSearchMode(scene.contours[0], marginsOfBoth);
                RvoElementItem_SetAngleMin(scene.contours[0], -cutOff);
                scene.measure([](z64f x, z64f) { return um * sine(x, 0.01); }, samples);
                EXPECT_FALSE(scene.value(Ra) > um) << filter << " " << cutOff << " " << samples;
            }
}

TEST(ProfileRoughness, TeachesTheBaselineAndTheScaling) {
    enum : z32s { measures, teachesBaseline = 3, teachesScaling };
    ProfileScene scene;
    const auto bend = [](z64f x) { return 3 * um * sine(x, 0.4); }; // the sensor's own
    RvoElementItem_SetSensitivity2(scene.group, teachesBaseline);
    scene.measure([&](z64f x, z64f) { return bend(x) + 0.01 * x; });
    RvoElementItem_SetSensitivity2(scene.group, measures);
    scene.measure([&](z64f x, z64f) { return bend(x) + um * sine(x, 0.05); });
    scene.expectValues({{Ra, 2 / std::numbers::pi * um}}, 0.02);

    RvoElementItem_SetSensitivity2(scene.group, teachesScaling);
    RvoElementItem_SetAngleMin(scene.group, 4 / std::numbers::pi * um);
    RvoElementItem_SetDecision1(scene.group, 1);
    scene.run();
    EXPECT_NEAR(RvoElementItem_FilterWidth(scene.group), 2, 0.04);
    scene.expectValues({{Ra, 4 / std::numbers::pi * um}}, 0.001); // the same run takes it up
    EXPECT_NEAR(RvoGlobalParams_RescalingFactor(scene.params()).z, 2, 0.04);

    ASSERT_EQ(RvoProfileRoughness_ResetCalibration(scene.tool), 1);
    RvoElementItem_SetSensitivity2(scene.group, measures);
    scene.run();
    EXPECT_GT(scene.value(Ra), 3 * um); // the bend is back
}

// Each row by itself, and all as one mean. The file has a line for each feature in use.
TEST(ProfileRoughness, CombinesRows) {
    enum : z32s { mean = 1, eachRow = 3 };
    const Scratch scratch;
    ProfileScene scene;
    RvoGlobalParams_SetOutputPath(scene.params(), scratch.path("").c_str());
    RvoElementItem_SetSearchMode(scene.group, 2);
    RvoElementItem_SetDetectionOrder(scene.group, eachRow);
    const Job job; // only jobs write files
    ASSERT_EQ(RvoProfileRoughness_InitLookupTable(scene.tool, job), 1);
    Owned<RvoElemFeature> feature;
    ASSERT_EQ(RvoElemFeature_Construct(feature.out(), nullptr), 1);
    RvoElemFeature_SetType(feature, Ra);
    RvoElemFeature_SetLabel(feature, "Ra(um)");
    RvoElemFeature_SetUnit(feature, 14);
    RvoElemFeature* const inTable = feature;
    zArrayList_Add(RvoElementItem_FeatureTab(scene.contours[0]), &inTable);
    const auto surface = [](z64f x, z64f y) { return (1 + std::lround(y / um)) * um * sine(x, 0.05); };
    scene.measure(surface, 4000, 6);
    scene.expectValues({{Ra, 3.5 * 2 / std::numbers::pi * um}}); // rows 1 to 4, of 2 to 5 um

    EXPECT_EQ(scratch.read("output.csv"),
              "      Name,   Average, Deviation,   Minimum,   Maximum,     Range,     Count\r\n"
              "    Ra(um),     2.224,    0.7104,     1.272,     3.178,     1.906,         4\r\n");

    RvoElementItem_SetSearchMode(scene.group, 0); // a single row has its file, too
    scene.measure(surface, 4000, 6);
    EXPECT_NE(
        scratch.read("output.csv").find("2.542,    0.0000,     2.542,     2.542,    0.0000,         1\r\n"),
        std::string::npos)
        << scratch.read("output.csv");
    RvoElementItem_SetSearchMode(scene.group, 2);

    RvoElementItem_SetDetectionOrder(scene.group, mean);
    const auto alternating = [](z64f x, z64f y) {
        return (std::lround(y / um) % 2 ? 3 : -1) * um * sine(x, 0.05);
    };
    scene.measure(alternating, 4000, 6);
    scene.expectValues({{Ra, 2 / std::numbers::pi * um}});
}

}
