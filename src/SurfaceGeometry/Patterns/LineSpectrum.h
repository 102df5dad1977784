// Families of parallel lines in a square image, found in its spectrum.
//
// A family shows as two opposite peaks. What lies around one of them, brought back alone, is a complex wave:
// its angle is the phase of the lines, which grows in the direction of that peak.
#pragma once

#include "Platform/Class.h"

#include <utility>

// Frequencies count in bins times the step of their axis.
struct LineBand {
    z64f stepX, stepY;
    z64f lowest, highest; // lines have frequencies between these
    bool holds(z64f squaredRadius) const {
        return squaredRadius > lowest * lowest && squaredRadius < highest * highest;
    }
};

class LineSpectrum {
public:
    // n is a power of two, at least 16.
    zResult make(z64s n);
    // Writes the phases, in degrees, of one family or of two that cross each other into maps of n x n. The
    // second family lies between 50 and 130 degrees counter-clockwise of the first one. `image` may be one of
    // the maps.
    void findPhases(const z32f* image, const LineBand& band, z32s families, z32f* first, z32f* second);
    // Of the families that were found last, in the units of 1 / step.
    z64f longestPeriod(const LineBand& band) const;

private:
    static constexpr z64s lanes = 16;

    struct Family {
        z64f angle = 0; // in degrees
        z64f x = 0, y = 0;
        z64f peakX = 0, peakY = 0, highest = 0; // in bins
    };

    z64s binOf(z64s index) const { return index < n_ / 2 ? index : index - n_; }
    z64f power(z64s i) const { return z64f(real_[i]) * real_[i] + z64f(imaginary_[i]) * imaginary_[i]; }
    template <class Work> void onBand(const LineBand& band, Work&& work) const;
    void transform(z32f* real, z32f* imaginary, bool forward);
    void findDirections(const LineBand& band, z32s families);
    void findPeaks(const LineBand& band);
    void preferFundamental(const LineBand& band, Family& family) const;
    // The family to whose side of the spectrum a frequency belongs, and how well it fits; -1 for none.
    std::pair<z32s, z64f> fitOf(z64f x, z64f y, z64f squaredRadius) const;
    void findPhase(const LineBand& band, z32s family, z32f* phases);

    z64s n_ = 0;
    z32s count_ = 0;
    Family families_[2];
    Buffer<z32f> real_, imaginary_;         // the spectrum
    Buffer<z32f> waveReal_, waveImaginary_; // of one family
    Buffer<z32f> work_, cosine_, sine_;
};
