#include "ProfileGeometry/StepPlace.h"

#include "Platform/Numbers.h"
#include "ProfileGeometry/EdgeCourse.h"
#include "Utilities/Fits/RobustFit.h"

#include <cmath>

namespace {

// In one row or column.
struct Crossing {
    z64f place = 0;   // pixels
    z64f between = 0; // pixels that lie on neither side
};

class StepLine {
public:
    StepLine(const StepMap& map, z32s up, const EdgeLine& line)
        : map_(map),
          up_(up),
          line_(line),
          alongPitch_(line.alongX ? 1 : map.pitch),
          acrossPitch_(line.alongX ? map.pitch : 1) {
        constexpr z64f halfOfEven = 1.73; // what is spread evenly over a slope, in deviations
        near_ =
            3 + toInt64(std::ceil(halfOfEven * line.deviation * std::hypot(1, line.slope) / acrossPitch_));
        const z64f seen = stepSeen();
        step_ = seen > 0 ? seen : line.height / map.heightStep;
    }

    zResult place(EdgeLine& line) const {
        EdgeLine refined = line;
        Buffer<EdgePoint> edges;
        z64f between = 0;
        for (const z64f limit : {z64f(near_), 3.0, 2.0}) { // pixels
            edges.clear();
            z64s places = 0;
            between = 0;
            TRY(visit([&](z64s place) -> zResult {
                Crossing edge;
                const z64f along = z64f(place) * alongPitch_;
                ++places;
                if (!findCrossing(place, refined.at(along) / acrossPitch_, edge)) return 1;
                between += edge.between;
                return edges.append(line_.alongX ? EdgePoint{along, edge.place * map_.pitch}
                                                 : EdgePoint{edge.place, along});
            }));
            if (3 * edges.size() < places || !moveLine(edges, limit * acrossPitch_, refined)) return 1;
        }
        EdgeCourse course(refined, map_.pitch);
        TRY(course.follow([&](z64s place, z64f at, z64f* edge) {
            Crossing found;
            const bool isFound = findCrossing(place, at, found);
            *edge = found.place;
            return isFound;
        }));
        refined = course.line();
        // Pixels on a wall are as many as it is wide, or a few more where edges are smeared; on a chamfer
        // there are others.
        constexpr z64f smeared = 3;
        const z64f wall = widthOfWall(refined), seen = between / z64f(edges.size()) * acrossPitch_;
        const bool isWallSeen = seen > wall / 2 && seen < wall + smeared * acrossPitch_;
        refined.start += up_ * ((isWallSeen ? wall / 2 : 0) - acrossPitch_ * hiddenEnd(refined));
        line = refined;
        return 1;
    }

private:
    // Of a few pixels, from so many above the line on, or below it for a negative number.
    z64f levelAt(z64s place, z64f at, z64s from) const {
        z64f sum = 0, count = 0, height;
        for (z64s i = from; i < from + few; ++i)
            if (pixelAt(place, std::lround(at) + up_ * i, &height)) sum += height, ++count;
        return sum / count; // no number without any
    }
    z64f stepAt(z64s place, z64f at) const {
        return levelAt(place, at, near_) - levelAt(place, at, 1 - near_ - few);
    }
    // 0 where a shadow hides the lower side.
    z64f stepSeen() const {
        z64f sum = 0, count = 0, places = 0;
        visit([&](z64s place) -> zResult {
            const z64f step = stepAt(place, line_.at(z64f(place) * alongPitch_) / acrossPitch_);
            ++places;
            if (!std::isnan(step)) sum += step, ++count;
            return 1;
        });
        return 2 * count > places ? sum / count : 0;
    }

    // Pixels on the wrong side are strays: the upper side ends where there are fewest.
    bool findCrossing(z64s place, z64f at, Crossing& crossing) const {
        constexpr z64f ends = 0.15; // of the step
        const z64s middle = std::lround(at);
        const z64f level = levelAt(place, at, near_) - step_ / 2;
        z64f height = 0;
        const auto isSeen = [&](z64s i) { return pixelAt(place, middle + up_ * i, &height); };
        const auto isBetween = [&](z64s i) {
            return isSeen(i) && std::abs(height - level) < (0.5 - ends) * step_;
        };
        z64s errors = 0, least = 0, split = near_ + 1; // the upper side begins there
        for (z64s i = near_; i >= -near_; --i) {
            if (!isSeen(i)) continue;
            errors += height > level ? -1 : 1;
            if (errors < least) least = errors, split = i;
        }
        if (split > near_) return false;
        z64s above = 0, below = 0;
        while (isBetween(split + above)) ++above;
        while (isBetween(split - 1 - below)) ++below;
        isSeen(split);
        const z64f first = height;
        const bool isNextSeen = isSeen(split - 1) && height < level;
        const z64f away = isNextSeen && first - height < step_ / 2 ? (first - level) / (first - height) : 0.5;
        crossing = {z64f(middle) + up_ * (z64f(split) - away), z64f(above + below)};
        return true;
    }

    // How many pixels are missing at the end of the upper side, as they are anywhere on it.
    z64f hiddenEnd(const EdgeLine& line) const {
        z64f seen = 0, all = 0;
        visitUpper(
            line, [&](z64f, z64f, z64f) { ++seen; }, [&] { ++all; });
        return all / seen - 1;
    }

    // How far a wall that stands square to the surface above it reaches out below it, across x or y. 0 where
    // it doesn't.
    z64f widthOfWall(const EdgeLine& line) const {
        RobustFit<3> plane; // at the middle of the line, along it and across
        const bool isFound = plane.run([&](auto&& add) {
            visitUpper(line, [&](z64f along, z64f across, z64f height) { add({1, along, across}, height); });
        });
        if (!isFound) return 0;
        const z64f across = plane.values[2] * (1 + line.slope * line.slope) - line.slope * plane.values[1];
        return std::max(-up_ * step_ * across * map_.steepness * map_.steepness, 0.0);
    }

    template <class Work> zResult visit(Work&& work) const {
        for (z64s place = toInt64(std::ceil(line_.first / alongPitch_));
             z64f(place) * alongPitch_ <= line_.last; ++place)
            TRY(work(place));
        return 1;
    }
    // Calls take(along, across, height) for the pixels of the upper side beside the line: columns from its
    // middle, and from it. count() is called for those without heights, too.
    template <class Take, class Count>
    void visitUpper(const EdgeLine& line, Take&& take, Count&& count) const {
        constexpr z64s reach = 12; // pixels
        const z64f middle = (line.first + line.last) / 2;
        visit([&](z64s place) -> zResult {
            const z64f along = z64f(place) * alongPitch_, at = line.at(along) / acrossPitch_;
            z64f height;
            for (z64s i = near_; i <= near_ + reach; ++i) {
                const z64s pixel = std::lround(at) + up_ * i;
                count();
                if (pixelAt(place, pixel, &height))
                    take(along - middle, (z64f(pixel) - at) * acrossPitch_, height);
            }
            return 1;
        });
    }
    template <class Take> void visitUpper(const EdgeLine& line, Take&& take) const {
        visitUpper(line, take, [] {});
    }

    bool pixelAt(z64s place, z64s at, z64f* height) const {
        const z64s y = line_.alongX ? at : place, x = line_.alongX ? place : at;
        if (!map_.isSeen(y, x)) return false;
        *height = map_.heights.at(map_.y0 + y, map_.x0 + x);
        return true;
    }

    static constexpr z64s few = 4; // pixels whose mean is the height of a side
    const StepMap& map_;
    const z32s up_;
    const EdgeLine line_;
    z64f alongPitch_, acrossPitch_; // columns
    z64s near_;                     // pixels from the line: there both sides are seen
    z64f step_ = 0;                 // its height
};

}

zResult placeOnStep(const StepMap& map, z32s up, EdgeLine& line) {
    return StepLine(map, up, line).place(line);
}
