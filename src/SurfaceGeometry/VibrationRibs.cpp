// Straight ribs and other waves of a part that cross all strips, leaning against the lines.
//
// Vibration lifts all of a line at once. A rib that leans lifts one strip after the other. So of each
// frequency the strips' spectra are the motion's, equal or changing evenly from strip to strip, plus the
// ribs', whose phase turns from strip to strip by what they lean. The lean is the same for all frequencies,
// and where nothing leans, there are no ribs that could be told from vibration.
#include "SurfaceGeometry/Vibration.x.h"

#include "Utilities/NormalEquations.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

namespace {

using Complex = std::complex<z64f>;

// What all strips have of one frequency.
struct Tone {
    z64f frequency = 0; // radians per line
    Complex strips[stripCount];
    z64f energy = 0;
};

// Of as many frequencies as there are tones, from the first above zero on. `samples`: all strips of each
// line.
zResult findTones(RvoJobQueue* queue, const Buffer<z64f>& samples, Buffer<Tone>& tones) {
    const z64s lines = samples.size() / stripCount;
    return runInBands(queue, 0, tones.size(), [&](z64s i) {
        Tone& tone = tones[i];
        tone.frequency = 2 * std::numbers::pi * z64f(i + 1) / z64f(lines);
        const z64f twice = 2 * std::cos(tone.frequency);
        z64f last[stripCount] = {}, before[stripCount] = {}; // Goertzel's recursion
        for (const z64f* line = samples.begin(); line < samples.end(); line += stripCount)
            for (z32s k = 0; k < stripCount; ++k) {
                const z64f next = line[k] + twice * last[k] - before[k];
                before[k] = last[k];
                last[k] = next;
            }
        const Complex turn = std::polar(1.0, tone.frequency);
        tone.energy = 0;
        for (z32s k = 0; k < stripCount; ++k) {
            tone.strips[k] = turn * last[k] - before[k];
            tone.energy += std::norm(tone.strips[k]);
        }
    });
}

// How ribs lean, lines from a line's middle to its end, and how vibration moves the lines: an angle, 0 where
// it only lifts them, a right one where it only rocks them.
struct Lean {
    z64f ribs = 0, motion = 0;
};

struct Split {
    Complex motion, ribs;
    z64f missed = 0;    // energy that neither explains
    z64f looseness = 0; // of the ribs: their variance, in that of a strip
};

// Without a lean all is motion.
Split split(const Tone& tone, const bool (&isSeen)[stripCount], const Lean& lean) {
    const z64f lift = std::cos(lean.motion), rock = std::sin(lean.motion);
    z64f ofMotion = 0, ofRibs = 0, energy = 0;
    Complex both = 0, motion = 0, ribs = 0;
    for (z32s k = 0; k < stripCount; ++k) {
        if (!isSeen[k]) continue;
        const z64f place = placeOf(k), factor = lift + rock * place,
                   angle = tone.frequency * lean.ribs * place;
        const Complex back = {std::cos(angle), std::sin(angle)};
        const Complex& strip = tone.strips[k];
        ofMotion += factor * factor, ++ofRibs;
        both += factor * std::conj(back);
        motion += factor * strip;
        ribs += Complex(back.real() * strip.real() - back.imag() * strip.imag(),
                        back.real() * strip.imag() + back.imag() * strip.real());
        energy += std::norm(strip);
    }
    const z64f rest = ofMotion * ofRibs - std::norm(both);
    Split result;
    if (lean.ribs == 0 || rest < 1e-6 * ofMotion * ofRibs)
        result.motion = motion / ofMotion;
    else {
        result.motion = (ofRibs * motion - both * ribs) / rest;
        result.ribs = (ofMotion * ribs - std::conj(both) * motion) / rest;
        result.looseness = ofMotion / rest;
    }
    result.missed =
        std::max(energy - (std::conj(motion) * result.motion + std::conj(ribs) * result.ribs).real(), 0.0);
    return result;
}

class LeanSearch {
public:
    LeanSearch(const Buffer<Tone>& tones, const bool (&isSeen)[stripCount])
        : tones_(tones), isSeen_(isSeen) {}

    // Where ribs hardly lean, their tones could as well be motion in part, or both could be huge and cancel
    // each other. That a tone is of one kind only is far more likely.
    z64f missed(const Lean& lean) const {
        constexpr z64f mixed = 1e-2 * stripCount;
        if (lean.ribs != 0 && std::abs(lean.motion) > mostRocking) return HUGE_VAL;
        z64f sum = 0;
        for (const Tone& tone : tones_) {
            const Split parts = split(tone, isSeen_, lean);
            const z64f motion = std::norm(parts.motion), ribs = std::norm(parts.ribs);
            sum += parts.missed + (ribs > 0 ? mixed * motion * ribs / (motion + ribs) : 0);
        }
        return sum;
    }
    // Takes ever smaller steps from where it is.
    void refine(Lean& lean, Lean step, z64f& least) const {
        constexpr z32s rounds = 40;
        for (z32s round = 0; round < rounds; ++round) {
            bool isBetter = false;
            for (const Lean& to :
                 {Lean{lean.ribs + step.ribs, lean.motion}, Lean{lean.ribs - step.ribs, lean.motion},
                  Lean{lean.ribs, lean.motion + step.motion}, Lean{lean.ribs, lean.motion - step.motion}})
                if (const z64f found = missed(to); found < least) least = found, lean = to, isBetter = true;
            if (!isBetter) step = {step.ribs / 2, step.motion / 2};
        }
    }

private:
    const Buffer<Tone>& tones_;
    const bool (&isSeen_)[stripCount];
};

// How well vibration and ribs explain the tones: energies.
struct Balance {
    z64f whole = 0, missed = 0, motion = 0;

    Balance(const Buffer<Tone>& tones, const bool (&isSeen)[stripCount], const Lean& lean) {
        for (const Tone& tone : tones) {
            const Split parts = split(tone, isSeen, lean);
            whole += tone.energy;
            missed += parts.missed;
            motion += stripCount * std::norm(parts.motion);
        }
    }
};

// Tries leans from one end to the other, and goes on from the best ones.
Lean findLean(const LeanSearch& search, z64f frequency) {
    constexpr z64f turns = 3; // of the loudest tone, from a line's middle to its end
    constexpr z32s steps = 90, candidates = 6;
    constexpr z64f rocking[] = {-1, -0.6, 0, 0.6, 1};
    struct Candidate {
        Lean lean;
        z64f missed = HUGE_VAL;

        bool operator<(const Candidate& other) const { return missed < other.missed; }
    };
    Candidate found[2 * steps], valleys[2 * steps], best[candidates];
    const z64f step = turns * 2 * std::numbers::pi / frequency / steps;
    for (z32s i = 0; i < 2 * steps; ++i)
        for (const z64f motion : rocking) {
            const Lean lean{(i - steps + 0.5) * step, motion};
            found[i] = std::min(found[i], Candidate{lean, search.missed(lean)});
        }
    z32s count = 0;
    for (z32s i = 0; i < 2 * steps; ++i)
        if ((i == 0 || !(found[i - 1] < found[i])) && (i + 1 == 2 * steps || !(found[i + 1] < found[i])))
            valleys[count++] = found[i];
    std::partial_sort_copy(valleys, valleys + count, best, best + candidates);
    for (Candidate& candidate : best)
        if (candidate.missed < HUGE_VAL) search.refine(candidate.lean, {step / 2, 0.2}, candidate.missed);
    return std::min_element(best, best + candidates)->lean;
}

bool isLost(const Strips& strips, z64s line) {
    return std::ranges::all_of(strips, [=](const Profile& strip) { return strip[line].pixels == 0; });
}

// How the strips rise, as far as steps of the part let it show.
struct Rises {
    Buffer<z64f> strips[stripCount];
    bool isSeen[stripCount] = {};
    z64f noise = 0; // square
    z64s seen = 0;

    zResult read(const Strips& from) {
        constexpr z64f step = 6;     // times the mean
        constexpr z64f enough = 0.9; // of the lines that the fullest strip has: gaps would look like waves
        const z64s lines = from[0].size();
        z64f sum = 0, count = 0, seenLines[stripCount] = {};
        for (z32s k = 0; k < stripCount; ++k) {
            for (const ProfilePoint& own : from[k])
                if (own.pixels > 0) ++seenLines[k], noise += own.noise, sum += std::abs(own.rise);
            count += seenLines[k];
        }
        if (!(count > 0)) return 1;
        noise /= count;
        const z64f fullest = *std::max_element(seenLines, seenLines + stripCount);
        const z64f most = step * sum / count;
        for (z32s k = 0; k < stripCount; ++k) {
            isSeen[k] = seenLines[k] > std::max(enough * fullest, z64f(lines) / 2), seen += isSeen[k];
            TRY(strips[k].allocate(lines));
            for (z64s i = 0; isSeen[k] && i < lines; ++i)
                strips[k][i] = std::clamp(from[k][i].rise, -most, most);
        }
        shareWithLostLines(from);
        return 1;
    }

private:
    // The line after them has risen by what they would have.
    void shareWithLostLines(const Strips& from) {
        z64s last = from[0].size();
        for (z64s i = 0; i < from[0].size(); ++i) {
            if (isLost(from, i)) continue;
            if (i > last + 1)
                for (Buffer<z64f>& strip : strips)
                    std::fill(&strip[last + 1], &strip[i] + 1, strip[i] / z64f(i - last));
            last = i;
        }
    }
};

zResult findLoudest(RvoJobQueue* queue, const Rises& rises, Buffer<Tone>& loudest) {
    constexpr z64s most = 16, longWaves = 5; // tones
    const z64s lines = rises.strips[0].size();
    Buffer<z64f> samples;
    Buffer<Tone> tones;
    TRY(samples.allocate(lines * stripCount));
    for (z64s i = 0; i < lines; ++i) {
        const z64f window = 1 - std::cos(2 * std::numbers::pi * (z64f(i) + 0.5) / z64f(lines));
        for (z32s k = 0; k < stripCount; ++k) samples[i * stripCount + k] = window * rises.strips[k][i];
    }
    TRY(tones.allocate(lines / 4));
    TRY(findTones(queue, samples, tones));
    TRY(loudest.allocate(std::min(most, tones.size() - longWaves)));
    std::partial_sort_copy(tones.begin() + longWaves, tones.end(), loudest.begin(), loudest.end(),
                           [](const Tone& a, const Tone& b) { return a.energy > b.energy; });
    return 1;
}

// Takes off the ribs' part of each tone in which it shows clearly. Beyond the ends the strips are taken to go
// on as they are, and to fade.
zResult takeOff(RvoJobQueue* queue, Rises& rises, const Lean& lean, Strips& strips) {
    constexpr z64f clear = 9; // times the noise; squares
    const z64s lines = rises.strips[0].size(), reach = lines / 4, whole = lines + 2 * reach;
    Buffer<z64f> samples, extended;
    Buffer<Tone> tones;
    TRY(samples.allocate(whole * stripCount));
    for (z32s k = 0; k < stripCount; ++k) {
        if (!rises.isSeen[k]) continue;
        TRY(extendLine({rises.strips[k].begin(), lines}, reach, extended));
        for (z64s i = 0; i < whole; ++i) {
            const z64f inside = z64f(std::min(std::min(i + 1, whole - i), reach)) / z64f(reach);
            samples[i * stripCount + k] = extended[i] * inside * inside * (3 - 2 * inside);
        }
    }
    TRY(tones.allocate(whole / 2 - 1));
    TRY(findTones(queue, samples, tones));
    Buffer<Complex> ribs;
    TRY(ribs.allocate(tones.size()));
    for (z64s i = 0; i < tones.size(); ++i) {
        const Split parts = split(tones[i], rises.isSeen, lean);
        const z64f noise = parts.missed / z64f(rises.seen - 2) + rises.noise * z64f(lines);
        if (std::norm(parts.ribs) > clear * parts.looseness * noise) ribs[i] = parts.ribs * (2 / z64f(whole));
    }
    return runInBands(queue, 0, stripCount, [&](z64s k) {
        for (z64s i = 0; i < tones.size(); ++i) {
            if (ribs[i] == Complex()) continue;
            const z64f frequency = tones[i].frequency;
            Complex wave =
                ribs[i] * std::polar(1.0, frequency * (z64f(reach) - lean.ribs * placeOf(z32s(k))));
            const Complex turn = std::polar(1.0, frequency);
            for (ProfilePoint& own : strips[k]) {
                own.rise -= wave.real();
                wave = {wave.real() * turn.real() - wave.imag() * turn.imag(),
                        wave.real() * turn.imag() + wave.imag() * turn.real()};
            }
        }
        z64s first = 0; // lost lines pass theirs on
        while (first < lines && isLost(strips, first)) ++first;
        for (z64s i = first; i + 1 < lines; ++i)
            if (isLost(strips, i)) strips[k][i + 1].rise += std::exchange(strips[k][i].rise, 0);
        // Ribs hide how the part slopes and bends: it shows now.
        LinearFit<2> fit;
        z64f form[2];
        for (z64s i = 0; i < lines; ++i)
            if (strips[k][i].pixels > 0) fit.add({1, z64f(i)}, strips[k][i].rise);
        if (!fit.solve(form)) return;
        for (z64s i = 0; i < lines; ++i) strips[k][i].rise -= form[0] + form[1] * z64f(i);
    });
}

}

zResult removeRibs(RvoJobQueue* queue, Strips& strips, Ribs& found) {
    constexpr z64s fewestLines = 40;
    constexpr z64f loud = 3, clear = 3e-4;       // what vibration doesn't explain: of the noise, of all
    constexpr z64f fewer = 0.1;                  // of that, ribs leave less,
    constexpr z64f ofMotion = 0.1, ofNoise = 10; // and less than these shares of vibration and noise
    const z64s lines = strips[0].size();
    Rises rises;
    TRY(rises.read(strips));
    if (lines < fewestLines || 3 * rises.seen < 2 * stripCount) return 1;
    Buffer<Tone> loudest;
    TRY(findLoudest(queue, rises, loudest));
    const LeanSearch search(loudest, rises.isSeen);
    Lean lean;
    z64f least = search.missed(lean);
    search.refine(lean, {0, 0.5}, least);
    const Balance alone(loudest, rises.isSeen, lean);
    const z64f noise = rises.noise * 1.5 * z64f(lines * loudest.size() * rises.seen);
    if (alone.missed < loud * noise || alone.missed < clear * alone.whole) return 1;
    lean = findLean(search, loudest[0].frequency);
    const Balance both(loudest, rises.isSeen, lean);
    if (both.motion > both.whole || both.missed > fewer * alone.missed + noise ||
        both.missed > ofMotion * both.motion + ofNoise * noise)
        return 1;
    // Ribs that hardly lean, and a motion that rocks the lines, add up to one that lifts them.
    constexpr z64f sure = 0.95;
    found = std::abs(lean.motion) < sure * mostRocking ? Ribs::found : Ribs::unsure;
    return found == Ribs::found ? takeOff(queue, rises, lean, strips) : 1;
}
