#include "SurfaceGeometry/PartRepeats.h"

#include "SurfaceGeometry/PartForm.h"
#include "SurfaceGeometry/PartShape.h"
#include "SurfaceGeometry/PieceGroups.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace {

class Repeats {
public:
    Repeats(const Map<z16s>& labels, z64f rowPitch) : labels_(labels), rowPitch_(rowPitch) {}

    zResult join(z32s& count) {
        TRY(findContacts(labels_, contacts_));
        if (contacts_.empty()) return 1;
        TRY(groups_.start(count));
        TRY(measureParts(labels_, rowPitch_, count, shapes_, boxes_));
        TRY(forms_.allocate(count + 1));
        for (bool hasJoined = true; std::exchange(hasJoined, false);) {
            TRY(collectPairs());
            TRY(compare());
            for (const Pair& pair : pairs_)
                if (pair.isWhole || (pair.isRepeated && !isInRow(pair)))
                    hasJoined |= unite(pair.first, pair.second);
        }
        return groups_.relabel(labels_, count);
    }

private:
    struct Pair {
        z32s first, second;
        PartShape shape;
        PartForm form = {};
        z64s alike = 0; // how many there are, with this one
        bool isBroad = false, hasForm = false, isRepeated = false, isWhole = false;
    };

    bool unite(z32s a, z32s b) {
        a = groups_.hostOf(a), b = groups_.hostOf(b);
        if (!groups_.unite(a, b)) return false;
        const z32s host = std::min(a, b), other = std::max(a, b);
        shapes_[host].add(shapes_[other]);
        shapes_[other] = {};
        forms_[host] = {};
        boxes_[host] = around(boxes_[host], boxes_[other]);
        return true;
    }
    zResult collectPairs() {
        constexpr z64f broad = 0.6;
        TRY(pairs_.resize(0));
        for (Contact& contact : contacts_) {
            const z32s a = groups_.hostOf(contact.first), b = groups_.hostOf(contact.second);
            contact = {std::min(a, b), std::max(a, b), contact.length};
        }
        std::sort(contacts_.begin(), contacts_.end(),
                  [](const Contact& a, const Contact& b) { return a.isBefore(b); });
        for (z64s i = 0; i < contacts_.size();) {
            const auto [first, second, unused] = contacts_[i];
            z64s length = 0;
            for (; i < contacts_.size() && contacts_[i].isSame({first, second}); ++i)
                length += contacts_[i].length;
            if (first == second) continue;
            Pair pair = {first, second, shapes_[first]};
            pair.shape.add(shapes_[second]);
            pair.isBroad = z64f(length) > broad * std::min(shapes_[first].width(), shapes_[second].width());
            if (!(isRound(first) && isRound(second)) && !isConvex(pair.shape)) TRY(pairs_.append(pair));
        }
        return 1;
    }
    bool isRound(z32s part) const { // or square
        constexpr z64f alike = 0.05;
        return shapes_[part].length() < alike;
    }
    bool isConvex(const PartShape& shape) const {
        constexpr z64f least = 0.92; // a rectangle fills 0.955
        const zPoint64f own = shape.axes();
        return shape.pixels * rowPitch_ > least * 2 * std::numbers::pi * own.x * own.y;
    }

    zResult compare() {
        for (Pair& pair : pairs_)
            if (pair.alike == 0) TRY(findAlike(pair));
        for (Pair& pair : pairs_) {
            for (z32s part = 1; part < shapes_.size() && !pair.isWhole; ++part) {
                if (part == pair.first || part == pair.second || shapes_[part].pixels == 0 ||
                    !pair.shape.isTwinOf(shapes_[part]))
                    continue;
                TRY(findForm(pair));
                if (forms_[part].size == 0) TRY(measureForm(part, part, shapes_[part], forms_[part]));
                pair.isWhole = pair.form.isLike(forms_[part], 1);
            }
            if ((pair.isWhole || pair.isRepeated) && !isUsual(pair)) pair.isWhole = pair.isRepeated = false;
        }
        return 1;
    }
    zResult findAlike(Pair& pair) {
        TRY(alike_.resize(0));
        TRY(alike_.append(&pair));
        for (Pair* other = &pair + 1; other != pairs_.end(); ++other) {
            if (other->alike > 0 || !isCutLike(pair, *other) || !pair.shape.isTwinOf(other->shape)) continue;
            TRY(findForm(pair));
            TRY(findForm(*other));
            if (pair.form.isLike(other->form, 1)) TRY(alike_.append(other));
        }
        for (Pair* const same : alike_) {
            same->alike = alike_.size();
            same->isRepeated = same->isBroad && same->alike > 1;
        }
        return 1;
    }
    // Among many equal parts some touch alike by chance, while others lie in other ways.
    bool isUsual(const Pair& pair) const {
        constexpr z64f alike = 0.05;
        const auto countAsLarge = [&](z32s piece) {
            const z64f pixels = shapes_[piece].pixels;
            return std::count_if(shapes_.begin(), shapes_.end(), [=](const PartShape& other) {
                return std::abs(other.pixels - pixels) < alike * pixels;
            });
        };
        return 4 * pair.alike > std::max(countAsLarge(pair.first), countAsLarge(pair.second));
    }
    bool isCutLike(const Pair& a, const Pair& b) const {
        const PartShape &first = shapes_[a.first], &second = shapes_[a.second];
        return a.first != b.first && a.first != b.second && a.second != b.first && a.second != b.second &&
               ((first.isTwinOf(shapes_[b.first]) && second.isTwinOf(shapes_[b.second])) ||
                (first.isTwinOf(shapes_[b.second]) && second.isTwinOf(shapes_[b.first])));
    }
    // Equal parts that lie in a row touch both of their neighbours alike.
    bool isInRow(const Pair& pair) const {
        if (!shapes_[pair.first].isTwinOf(shapes_[pair.second])) return false;
        return std::any_of(pairs_.begin(), pairs_.end(), [&](const Pair& other) {
            const bool isNext = other.first == pair.first || other.first == pair.second ||
                                other.second == pair.first || other.second == pair.second;
            return &other != &pair && isNext && other.isRepeated && other.shape.isTwinOf(pair.shape);
        });
    }

    zResult findForm(Pair& pair) {
        if (std::exchange(pair.hasForm, true)) return 1;
        return measureForm(pair.first, pair.second, pair.shape, pair.form);
    }
    zResult measureForm(z32s first, z32s second, const PartShape& shape, PartForm& form) {
        constexpr z64f enough = 3000;
        const zPoint64f centre = shape.centre();
        const MapRegion box = around(boxes_[first], boxes_[second]);
        const z32s step = std::max(1, z32s(std::sqrt(shape.pixels / enough)));
        TRY(squares_.resize(0));
        for (z32s y = box.y0; y < box.y1; y += step)
            for (z32s x = box.x0; x < box.x1; x += step) {
                const z32s part = labels_.at(y, x) > 0 ? groups_.hostOf(labels_.at(y, x)) : 0;
                if (part != first && part != second) continue;
                const z64f u = x - centre.x, v = y * rowPitch_ - centre.y;
                TRY(squares_.append(u * u + v * v));
            }
        form = formOf(squares_, shape.pixels * rowPitch_);
        return 1;
    }

    const Map<z16s>& labels_;
    z64f rowPitch_;
    Buffer<PartShape> shapes_; // by their hosts
    Buffer<MapRegion> boxes_;
    Buffer<PartForm> forms_; // of size 0 until they are needed
    PieceGroups groups_;
    Buffer<Contact> contacts_;
    Buffer<Pair> pairs_;
    Buffer<Pair*> alike_;
    Buffer<z64f> squares_; // distances
};

}

zResult joinRepeats(const Map<z16s>& labels, z64f rowPitch, z32s& count) {
    return count < 2 ? 1 : Repeats(labels, rowPitch).join(count);
}
