#include "SurfaceGeometry/PartTwins.h"

#include "Filtering/ConnectedAreas.h"
#include "SurfaceGeometry/PartShape.h"
#include "SurfaceGeometry/PieceGroups.h"
#include "Utilities/RvoJobQueue.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

struct Shape : PartShape { // of what hangs together
    z64f heights = 0;
    z32s piece = 0, pieces = 0; // one of them, and how many there are
    z64f largest = 0;           // pixels of one
    bool isMixed = false;       // they have several forms
    bool hasTwin = false;       // that is a single piece, or cut up like this one

    void add(const Shape& piece) {
        PartShape::add(piece);
        heights += piece.heights;
    }
    // Different parts seldom touch in the same way twice.
    bool isCutLike(const Shape& other) const {
        constexpr z64f alike = 0.05;
        return isMixed && other.isMixed && pieces == other.pieces && hasFormOf(other) &&
               std::abs(largest / pixels - other.largest / other.pixels) < alike;
    }
    // Blocks and discs may come in two sizes.
    bool isConvex(z64f rowPitch) const {
        constexpr z64f least = 0.92;  // a rectangle fills 0.955
        const zPoint64f own = axes(); // of the ellipse with the same moments
        return pixels * rowPitch > least * 2 * std::numbers::pi * own.x * own.y;
    }
    bool isAsManyAs(const Shape& other) const {
        constexpr z64f alike = 0.05, most = 6;
        const z64f count = std::round(pixels / other.pixels);
        return count > 1 && count <= most && count != pieces &&
               std::abs(pixels - count * other.pixels) < alike * pixels &&
               std::abs(heights - count * other.heights) < alike * heights;
    }
};

class Shapes {
public:
    Shapes(const Map<z32s>& heights, const Map<z16s>& labels, z64f rowPitch)
        : heights_(heights), labels_(labels), rowPitch_(rowPitch) {}

    zResult find(RvoJobQueue* queue, z32s count) {
        Owned<zArray2> partMap;
        TRY(makeMap<z16s>(partMap, labels_.rows, labels_.columns));
        const Map<z16s> isPart = mapOf<z16s>(partMap);
        TRY(runInBands(queue, labels_.count(), [&](z64s i) { isPart.data[i] = labels_.data[i] > 0; }));
        TRY(findAreas(queue, isPart, numbers_, areas_));
        areaOf_ = mapOf<z32s>(numbers_);
        TRY(all_.allocate(areas_.size()));
        TRY(pieces_.allocate(count + 1));
        TRY(pixelOf_.allocate(count + 1));
        for (z32s y = 0; y < labels_.rows; ++y)
            for (z32s x = 0; x < labels_.columns; ++x)
                if (const z16s label = labels_.at(y, x); label > 0) {
                    pixelOf_[label] = y * labels_.columns + x;
                }
        constexpr z64f enough = 4e6; // pixels
        const z64s step = std::max<z64s>(1, std::lround(std::sqrt(z64f(labels_.count()) / enough)));
        for (z64s y = 0; y < labels_.rows; y += step)
            for (z64s x = 0; x < labels_.columns; x += step)
                if (const z16s label = labels_.at(y, x); label > 0) {
                    const z64f count = z64f(step * step);
                    pieces_[label].PartShape::add(count, z64f(x), z64f(y) * rowPitch_);
                    pieces_[label].heights += count * heights_.at(y, x);
                }
        for (z32s label = 1; label <= count; ++label) {
            Shape& shape = shapeOf(label);
            shape.add(pieces_[label]);
            shape.largest = std::max(shape.largest, pieces_[label].pixels);
            shape.isMixed |= shape.pieces > 0 && !pieces_[label].isTwinOf(pieces_[shape.piece]);
            shape.piece = label, ++shape.pieces;
        }
        return findTwins();
    }

    z64s pixelOf(z32s label) const { return pixelOf_[label]; }
    Shape& shapeOf(z32s label) { return all_[areaOf_.data[pixelOf_[label]]]; }
    bool areSeveral(const Shape& shape) const {
        return !shape.hasTwin && !shape.isConvex(rowPitch_) &&
               std::any_of(all_.begin(), all_.end(), [&](const Shape& other) {
                   return other.pieces == 1 && other.hasTwin && shape.isAsManyAs(other);
               });
    }
    zResult mergePieces(const PieceGroups& groups) {
        TRY(parts_.allocate(pieces_.size()));
        for (z32s label = 1; label < pieces_.size(); ++label) {
            const z32s part = groups.hostOf(label);
            parts_[part].add(pieces_[label]);
        }
        return 1;
    }
    // Where parts touch, one of a form of its own that is as large as several of another one may be several
    // as well.
    zResult findHeaps(const PieceGroups& groups, Buffer<z64s>& heaps) {
        Buffer<Contact> contacts;
        TRY(findContacts(labels_, contacts));
        if (std::none_of(contacts.begin(), contacts.end(), [&](const Contact& contact) {
                return groups.hostOf(contact.first) != groups.hostOf(contact.second);
            }))
            return 1;
        for (const Shape& part : parts_) {
            const auto isAny = [&](auto&& matches) {
                return std::any_of(parts_.begin(), parts_.end(), [&](const Shape& other) {
                    return &other != &part && other.pixels > 0 && matches(other);
                });
            };
            if (part.pixels > 0 && !part.isConvex(rowPitch_) &&
                isAny([&](const Shape& other) { return part.isAsManyAs(other); }) &&
                !isAny([&](const Shape& other) { return part.hasFormOf(other); }))
                TRY(heaps.append(pixelOf_[&part - parts_.data()]));
        }
        return 1;
    }

private:
    bool isCutAgain(const Shape& shape) const {
        return std::any_of(all_.begin(), all_.end(),
                           [&](const Shape& other) { return &other != &shape && shape.isCutLike(other); });
    }
    // Among many equal parts some touch so that they look alike by chance, while others lie in other ways.
    bool isUsual(const Shape& shape) const {
        constexpr z64f alike = 0.05;
        if (shape.pieces == 1) return true;
        const z64s same = std::count_if(all_.begin(), all_.end(), [&](const Shape& other) {
            return other.pieces > 1 && shape.isTwinOf(other);
        });
        return 2 * shape.pieces * same >
               std::count_if(pieces_.begin(), pieces_.end(), [&](const Shape& piece) {
                   return std::abs(piece.pixels - shape.largest) < alike * shape.largest;
               });
    }
    zResult findTwins() {
        Buffer<z64s> whole;
        for (z64s i = 0; i < all_.size(); ++i)
            if (all_[i].pieces == 1) TRY(whole.append(i));
        const auto hasTwin = [&](const Shape& shape) {
            return std::any_of(whole.begin(), whole.end(),
                               [&](z64s k) { return &shape != &all_[k] && shape.isTwinOf(all_[k]); });
        };
        for (Shape& shape : all_)
            shape.hasTwin = shape.pieces > 0 && (hasTwin(shape) || (shape.isMixed && isCutAgain(shape))) &&
                            isUsual(shape);
        return 1;
    }

    const Map<z32s>& heights_;
    const Map<z16s>& labels_;
    z64f rowPitch_;
    Owned<zArray2> numbers_;
    Buffer<ConnectedArea> areas_;
    Map<z32s> areaOf_;
    Buffer<Shape> all_, pieces_; // of each area, and of each label
    Buffer<z64s> pixelOf_;       // one of each piece
    Buffer<Shape> parts_;        // by their hosts
};

}

zResult joinTwins(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& labels, z64f rowPitch,
                  z32s& count, Buffer<z32s>& doubtful) {
    if (count < 1) return 1;
    Shapes shapes(heights, labels, rowPitch);
    PieceGroups groups;
    Buffer<z64s> doubts; // a pixel of each
    TRY(shapes.find(queue, count));
    TRY(groups.start(count));
    for (z32s label = 1; label <= count; ++label) {
        const Shape& shape = shapes.shapeOf(label);
        if (shape.hasTwin) groups.unite(label, shape.piece);
        if (label == shape.piece && shapes.areSeveral(shape)) TRY(doubts.append(shapes.pixelOf(label)));
    }
    TRY(shapes.mergePieces(groups));
    TRY(shapes.findHeaps(groups, doubts));
    TRY(groups.relabel(labels, count));
    doubtful.clear();
    for (const z64s pixel : doubts)
        if (const z32s part = labels.data[pixel];
            std::find(doubtful.begin(), doubtful.end(), part) == doubtful.end())
            TRY(doubtful.append(part));
    return 1;
}
