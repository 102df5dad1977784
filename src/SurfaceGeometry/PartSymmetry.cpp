#include "SurfaceGeometry/PartSymmetry.h"

#include "SurfaceGeometry/PartShape.h"
#include "Utilities/Median.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

class Mirrors {
public:
    Mirrors(const Map<z16s>& labels, z64f rowPitch) : labels_(labels), rowPitch_(rowPitch) {}

    zResult measure(z32s count) { return measureParts(labels_, rowPitch_, count, shapes_, boxes_); }

    bool hasLike(z32s part, z32s besides = 0) const {
        for (z32s i = 1; i < shapes_.size(); ++i)
            if (i != part && i != besides && shapes_[i].pixels > 0 && shapes_[part].hasFormOf(shapes_[i]))
                return true;
        return false;
    }
    zResult isSmall(z32s part, bool& result) const { // smaller than most of the others
        Buffer<z64f> others;
        for (z32s i = 1; i < shapes_.size(); ++i)
            if (i != part) TRY(others.append(shapes_[i].pixels));
        result = others.size() > 1 && shapes_[part].pixels < medianOf(others.begin(), others.end());
        return 1;
    }
    // What lies apart is learned first.
    zResult recognise(const Buffer<z32s>& touches, z64f pixel, const zPoint3d64f& offset, PartMemory& memory,
                      Buffer<z32s>& isKnown) {
        Buffer<PartForm> forms;
        TRY(forms.allocate(shapes_.size()));
        TRY(isKnown.allocate(shapes_.size()));
        const auto placeOf = [&](z32s part) -> zPoint64f {
            const zPoint64f centre = shapes_[part].centre();
            return {pixel * centre.x + offset.x, pixel * centre.y + offset.y};
        };
        for (z32s part = 1; part < shapes_.size(); ++part) {
            if (shapes_[part].pixels == 0) continue;
            TRY(takeSamples({part, part}));
            Buffer<z64f> squares;
            for (const zPoint64f& sample : samples_)
                TRY(squares.append(pixel * pixel * (sample.x * sample.x + sample.y * sample.y)));
            forms[part] = formOf(squares, pixel * pixel * rowPitch_ * shapes_[part].pixels);
            if (!touches[part]) TRY(memory.learn(forms[part], placeOf(part), pixel));
        }
        for (z32s part = 1; part < shapes_.size(); ++part)
            isKnown[part] = shapes_[part].pixels > 0 && memory.knows(forms[part], placeOf(part), pixel);
        return 1;
    }
    zResult isLopsided(z32s part, bool& result) {
        constexpr z64f least = 0.015;
        z64f share = 0;
        TRY(measureMirrored({part, part}, share));
        result = share > least;
        return 1;
    }
    // Two of a kind may lie so that each is the mirror image of the other. Others touch in a point only.
    zResult arePieces(const Contact& contact, bool& result) {
        constexpr z64f most = 0.005, alike = 0.1, broad = 0.6;
        const PartShape &a = shapes_[contact.first], &b = shapes_[contact.second];
        result = std::abs(a.length() - b.length()) > alike &&
                 z64f(contact.length) > broad * std::min(a.width(), b.width());
        if (!result) return 1;
        z64f share = 0;
        TRY(measureMirrored(contact, share));
        result = share < most;
        return 1;
    }
    // Those of a bent part lie on both sides of its middle.
    zResult areHalves(const Contact& contact, bool& result) {
        constexpr z64f most = 0.02;
        result = false;
        if (hasLike(contact.first, contact.second)) return 1;
        TRY(takeSamples(contact));
        result = missingShare([](zPoint64f place) -> zPoint64f { return {-place.x, -place.y}; }) < most;
        return 1;
    }

private:
    zResult takeSamples(const Contact& contact) {
        constexpr z64f enough = 1500;
        pair_ = contact;
        PartShape shape = shapes_[contact.first];
        if (contact.second != contact.first) shape.add(shapes_[contact.second]);
        centre_ = shape.centre();
        direction_ = shape.direction();
        isLong_ = shape.length() > 0.15;
        ragged_ = 1 + 0.01 * std::sqrt(shape.pixels);
        const MapRegion box = around(boxes_[contact.first], boxes_[contact.second]);
        const z32s step = std::max(1, z32s(std::sqrt(shape.pixels / enough)));
        TRY(samples_.resize(0));
        for (z32s y = box.y0; y < box.y1; y += step)
            for (z32s x = box.x0; x < box.x1; x += step)
                if (isOn(labels_.at(y, x)))
                    TRY(samples_.append({z64f(x) - centre_.x, z64f(y) * rowPitch_ - centre_.y}));
        return 1;
    }
    z16s labelAt(z64s y, z64s x) const {
        return y < 0 || x < 0 || y >= labels_.rows || x >= labels_.columns ? z16s(0) : labels_.at(y, x);
    }
    bool isOn(z16s label) const { return label > 0 && (label == pair_.first || label == pair_.second); }
    // Pixels whose image lies beside the part, with some room for ragged edges.
    template <class Image> z64f missingShare(Image&& imageOf) const {
        const bool mayGoOn = pair_.first == pair_.second; // below another part
        const auto isNear = [&](z64f x, z64f y) {
            const z16s label = labelAt(std::lround((y + centre_.y) / rowPitch_), std::lround(x + centre_.x));
            return isOn(label) || (mayGoOn && label > 0);
        };
        z64f missing = 0;
        for (const zPoint64f& sample : samples_) {
            const auto [x, y] = imageOf(sample);
            missing += !isNear(x, y) && !isNear(x - ragged_, y) && !isNear(x + ragged_, y) &&
                       !isNear(x, y - ragged_) && !isNear(x, y + ragged_);
        }
        return missing / std::max(z64f(samples_.size()), 1.0);
    }
    // At the best mirror axis, which is one of the main ones. Parts that are as wide as long have others.
    zResult measureMirrored(const Contact& contact, z64f& share) {
        constexpr z32s step = 2, farthest = 6; // degrees
        TRY(takeSamples(contact));
        share = 1;
        for (z32s degrees = 0; degrees < 180; degrees += step) {
            if (isLong_ && std::abs(std::remainder(degrees, 90.0)) > farthest) continue;
            const z64f turn = 2 * (direction_ + degrees * std::numbers::pi / 180), c = std::cos(turn),
                       s = std::sin(turn);
            share = std::min(share, missingShare([&](zPoint64f place) -> zPoint64f {
                                 return {c * place.x + s * place.y, s * place.x - c * place.y};
                             }));
        }
        return 1;
    }

    const Map<z16s>& labels_;
    z64f rowPitch_;
    Buffer<PartShape> shapes_; // by their labels
    Buffer<MapRegion> boxes_;
    Contact pair_ = {}; // that the samples belong to
    Buffer<zPoint64f> samples_;
    zPoint64f centre_ = {};
    z64f direction_ = 0, ragged_ = 0;
    bool isLong_ = false;
};

zResult markParts(const Map<z16s>& labels, const Buffer<z64s>& pixels, z32s count, Buffer<z32s>& isMarked) {
    TRY(isMarked.allocate(count + 1));
    for (const z64s pixel : pixels) isMarked[std::max(labels.data[pixel], z16s(0))] = 1;
    return 1;
}

}

zResult doubtBySymmetry(const Map<z16s>& labels, const zPoint3d64f& scale, const zPoint3d64f& offset,
                        z32s count, const PartQuestions& questions, PartMemory& memory,
                        Buffer<z32s>& doubtful, z32s& leaning) {
    Mirrors mirrors(labels, scale.y / scale.x);
    Buffer<z32s> hasSeam, hasNeck, isHalf, isLeaning, touches, isKnown, isDoubtful;
    Buffer<Contact> contacts;
    TRY(mirrors.measure(count));
    TRY(markParts(labels, questions.seams, count, hasSeam));
    TRY(markParts(labels, questions.necks, count, hasNeck));
    TRY(markParts(labels, questions.halves, count, isHalf));
    TRY(markParts(labels, questions.leaning, count, isLeaning));
    TRY(touches.allocate(count + 1));
    TRY(isDoubtful.allocate(count + 1));
    TRY(findContacts(labels, contacts));
    for (const Contact& contact : contacts) touches[contact.first] = touches[contact.second] = 1;
    TRY(mirrors.recognise(touches, scale.x, offset, memory, isKnown));
    z32s* const end =
        std::remove_if(doubtful.begin(), doubtful.end(), [&](z32s part) { return isKnown[part]; });
    TRY(doubtful.resize(end - doubtful.begin()));
    leaning = 0;
    for (z32s part = 1; part <= count; ++part) {
        if (!(hasSeam[part] || hasNeck[part] || isLeaning[part]) || isKnown[part] || mirrors.hasLike(part))
            continue;
        leaning += isLeaning[part];
        bool isLopsided = false, isSmall = false;
        if (!touches[part]) TRY(mirrors.isSmall(part, isSmall));
        if (hasSeam[part] && !isSmall) TRY(mirrors.isLopsided(part, isLopsided));
        isDoubtful[part] = isLopsided || hasNeck[part];
    }
    for (const Contact& contact : contacts) {
        if (isKnown[contact.first] || isKnown[contact.second]) continue;
        bool isOne = false;
        TRY(mirrors.arePieces(contact, isOne));
        if (!isOne && isHalf[contact.first] && isHalf[contact.second]) TRY(mirrors.areHalves(contact, isOne));
        isDoubtful[contact.first] |= isOne;
    }
    for (z32s part = 1; part <= count; ++part)
        if (isDoubtful[part] && std::find(doubtful.begin(), doubtful.end(), part) == doubtful.end())
            TRY(doubtful.append(part));
    return 1;
}
