#include "Display/ContourView/PartMove.h"

#include <algorithm>

namespace {

z64f cosineBetween(zPoint64f a, zPoint64f b) { return dot(normalized(a), normalized(b)); }
zPoint64f outsideOf(const RvoProfilePoint& sample) { return {sample.nx, sample.ny}; }

z64f distanceFrom(const PlaneContour& contour, z64s sample) {
    constexpr z64f similar = 0.5; // cosine
    constexpr z64s gap = 10;      // samples that separate two things
    const Items<RvoProfilePoint> samples = contour.samples;
    const RvoProfilePoint& own = samples[sample];
    const ContourSegment* const segment = contour.segmentOf(own);
    if (!segment) return 0;
    const auto isSimilar = [&](z64s i) {
        return samples[i].segment >= 0 && cosineBetween(outsideOf(samples[i]), outsideOf(own)) >= similar;
    };
    // The sample so many steps further on; negative beyond an open end.
    const z64s count = segment->count();
    const auto after = [&](z64s steps) {
        const z64s at = sample - segment->first + steps;
        if (segment->isClosed) return segment->first + (at % count + count) % count;
        return at >= 0 && at < count ? segment->first + at : -1;
    };
    const auto reachOf = [&](z64s way) { // steps that stay on the same thing
        z64s last = 0;
        for (z64s i = 1; i < count && i <= last + gap && after(way * i) >= 0; ++i)
            if (isSimilar(after(way * i))) last = i;
        return last;
    };
    const z64s forward = reachOf(1), backward = reachOf(-1);
    const auto isOnSame = [&](z64s i) {
        if (samples[i].segment != own.segment) return false;
        const z64s steps = i - sample;
        return (steps >= -backward && steps <= forward) ||
               (segment->isClosed && (steps + count <= forward || steps - count >= -backward));
    };
    z64f least = 0;
    for (z64s i = 0; i < samples.count; ++i) {
        if (isOnSame(i) || !isSimilar(i)) continue;
        const z64f distance = lengthOf(placeOf(samples[i]) - placeOf(own));
        if (least == 0 || distance < least) least = distance;
    }
    return least;
}

}

z64f distanceToLookalike(const PlaneContour& contour, const ContourStretch& stretch) {
    const z64f start = distanceFrom(contour, stretch.first), end = distanceFrom(contour, stretch.last);
    return start > 0 && end > 0 ? std::max(start, end) : 0;
}

zResult PartMoves::read(const PlaneContour& contour, const Buffer<DrawnMark>& marks, z64f reach) {
    constexpr z64f similar = 0.94; // cosine
    marks_ = {marks.data(), marks.size()};
    step_ = reach / shifts;
    fits_.clear();
    if (!(step_ > 0) || contour.samples.count == 0) return 1;
    Buffer<zPoint64f> places, outsides; // of the samples that a mark may have come to
    const auto findNear = [&](const DrawnMark& mark) -> zResult {
        constexpr z64f turnable = 0.86; // a turn more than `similar`
        const z64f farthest = 1.5 * reach + turns * radiansPerDegree * lengthOf(mark.place);
        const zPoint64f outside = normalized(mark.outside);
        places.clear();
        outsides.clear();
        for (const RvoProfilePoint& p : contour.samples) {
            const zPoint64f way = placeOf(p) - mark.place;
            if (!(dot(way, way) <= farthest * farthest) || p.segment < 0) continue;
            const zPoint64f own = normalized(outsideOf(p));
            if (dot(own, outside) < turnable) continue;
            TRY(places.append(placeOf(p)));
            TRY(outsides.append(own));
        }
        return 1;
    };
    const auto forEachFit = [&](const DrawnMark& mark, z32s turn, auto&& visit) {
        const z64f angle = turn * radiansPerDegree;
        const PartMove move = {std::cos(angle), std::sin(angle)};
        const zPoint64f place = move.turned(mark.place), outside = normalized(move.turned(mark.outside));
        for (z64s i = 0; i < places.size(); ++i) {
            const zPoint64f shift = 1 / step_ * (places[i] - place);
            if (std::max(std::abs(shift.x), std::abs(shift.y)) <= shifts &&
                dot(outsides[i], outside) >= similar)
                visit(shift);
        }
    };
    bool allStayed = true;
    for (z64s i = 0; i < marks.size() && allStayed; ++i) {
        TRY(findNear(marks[i]));
        allStayed = false;
        forEachFit(marks[i], 0, [&](zPoint64f shift) {
            allStayed = allStayed || std::max(std::abs(shift.x), std::abs(shift.y)) <= 1;
        });
    }
    if (allStayed) return 1;

    TRY(fits_.allocate(marks.size() * cells));
    TRY(sums_.allocate(cells));
    for (z64s i = 0; i < marks.size(); ++i) {
        z8u* const fits = fits_.data() + i * cells;
        TRY(findNear(marks[i]));
        for (z32s turn = -turns; turn <= turns; ++turn)
            forEachFit(marks[i], turn, [&](zPoint64f shift) {
                const auto first = [](z64f at) { return std::max(z32s(std::ceil(at - 1)), -shifts); };
                const auto last = [](z64f at) { return std::min(z32s(std::floor(at + 1)), shifts); };
                for (z32s y = first(shift.y); y <= last(shift.y); ++y)
                    for (z32s x = first(shift.x); x <= last(shift.x); ++x) fits[cellOf(turn, x, y)] = 1;
            });
        for (z32s cell = 0; cell < cells; ++cell) sums_[cell] += fits[cell];
    }
    return 1;
}

PartMove PartMoves::moveOf(const RvoElementItem* element) const {
    if (fits_.empty()) return {};
    constexpr z32s none = cellOf(0, 0, 0);
    Buffer<z64s> own;
    for (z64s i = 0; i < marks_.count; ++i)
        if (marks_[i].element == element && own.append(i) != 1) return {};
    if (std::all_of(own.begin(), own.end(), [&](z64s i) { return fits(i, none); })) return {};

    const auto othersAt = [&](z32s cell) {
        return sums_[cell] -
               z32s(std::count_if(own.begin(), own.end(), [&](z64s i) { return fits(i, cell); }));
    };
    struct Try {
        z32s turn = 0, x = 0, y = 0;
        z32s size() const { return turn * turn + x * x + y * y; }
    } best;
    z32s most = othersAt(none);
    const auto forEachTry = [&](auto&& visit) {
        for (z32s turn = -turns; turn <= turns; ++turn)
            for (z32s y = -shifts; y <= shifts; ++y)
                for (z32s x = -shifts; x <= shifts; ++x) visit(Try{turn, x, y}, othersAt(cellOf(turn, x, y)));
    };
    forEachTry([&](const Try& at, z32s found) {
        if (found < most || (found == most && at.size() >= best.size())) return;
        most = found;
        best = at;
    });
    if (best.size() == 0) return {};
    z64f count = 0, turn = 0; // the middle of all that fit as well
    zPoint64f shift = {};
    forEachTry([&](const Try& at, z32s found) {
        if (found < most || Try{at.turn - best.turn, at.x - best.x, at.y - best.y}.size() > 4) return;
        count += 1;
        turn += at.turn;
        shift = shift + zPoint64f{z64f(at.x), z64f(at.y)};
    });
    const z64f angle = turn / count * radiansPerDegree;
    return {std::cos(angle), std::sin(angle), step_ / count * shift};
}
