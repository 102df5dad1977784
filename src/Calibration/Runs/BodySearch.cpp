#include "Calibration/Runs/BodySearch.h"

#include "Utilities/NormalEquations.h"

namespace {

constexpr z32s mostRecords = 64;
constexpr z64f mostOfRadius = 0.03; // by which balls may differ

bool isBall(const RvoPlaneRecord& record) { return record.mode == RvoPlaneMode_Sphere; }
bool isAlike(const RvoPlaneRecord& ball, const BodyFace& face) {
    return std::abs(ball.radius - face.radius) < mostOfRadius * face.radius;
}

// From the sensor to the body. In a sheared scan places lie farther along the way.
struct View {
    RvoTransform3D toBody = unitTransform;
    z64f shearX = 0, shearZ = 0;

    zPoint3d64f place(zPoint3d64f p) const {
        return pointToOuter(toBody, {p.x, p.y + shearX * p.x + shearZ * p.z, p.z});
    }
    zPoint3d64f normal(zPoint3d64f n) const {
        return normalized(vectorToOuter(toBody, {n.x - shearX * n.y, n.y, n.z - shearZ * n.y}));
    }
};

struct Match { // of a record
    z32s record, face;
};

class BodySearch {
public:
    BodySearch(const SensorScan& scan, std::span<const BodyFace> faces, Shear shear)
        : records_(scan.records()), faces_(faces), shear_(shear) {
        for (const BodyFace& face : faces) size_ = std::max(size_, 2 * lengthOf(face.middle));
    }
    zResult readSamples(const SensorScan& scan);
    zResult run(const RvoTransform3D& start);
    bool takeOver(RvoTransform3D& toBody) const;

private:
    struct Sample {
        zPoint3d64f place;
        z32s record;
    };

    void tryThree(const Match (&three)[3]);
    bool lay(std::span<const Match> matches, Shear shear, View& view) const;
    z32s faceFor(const RvoPlaneRecord& record, const View& view) const; // or -1
    bool hides(zPoint3d64f place, zPoint3d64f up) const;
    z64f judge(const View& view, Buffer<Match>& matches);

    const Items<RvoPlaneRecord> records_;
    const std::span<const BodyFace> faces_;
    const Shear shear_;
    z64f size_ = 0;
    Buffer<Sample> samples_;
    Buffer<Match> found_, best_;
    View bestView_;
    z64f most_ = 0; // points that the best place explains
};

// Some points of each plane and ball.
zResult BodySearch::readSamples(const SensorScan& scan) {
    constexpr z64s wanted = 4000;
    const z64s step = z64s(std::sqrt(z64f(scan.labels.count()) / wanted)) + 1;
    for (z64s row = step / 2; row < scan.labels.rows; row += step)
        for (z64s column = step / 2; column < scan.labels.columns; column += step) {
            const z16s label = scan.labels.at(row, column);
            for (z32s i = 0; label > 0 && i < std::min<z64s>(records_.count, mostRecords); ++i)
                if (records_[i].planeIndex == label) TRY(samples_.append({scan.pointAt(row, column), i}));
        }
    return 1;
}

zResult BodySearch::run(const RvoTransform3D& start) {
    constexpr z64f leastCosine = 0.9; // 25 degrees
    constexpr z64u enough = 12;       // of the largest records
    z32s order[mostRecords];
    const z64u count = z64u(std::min<z64s>(records_.count, mostRecords));
    for (z64u i = 0; i < count; ++i) order[i] = z32s(i);
    std::stable_sort(order, order + count,
                     [&](z32s a, z32s b) { return records_[a].regionSize > records_[b].regionSize; });
    Buffer<Match> possible;
    for (const z32s i : std::span(order, std::min(count, enough)))
        for (z32s f = 0; f < z32s(faces_.size()); ++f) {
            const RvoPlaneRecord& record = records_[i];
            const BodyFace& face = faces_[z64u(f)];
            const bool canBe =
                isBall(record)
                    ? isAlike(record, face)
                    : face.edges > 0 && dot(face.normal, vectorToOuter(start, record.normal)) > leastCosine;
            if (canBe) TRY(possible.append({i, f}));
        }
    for (const Match& a : possible)
        for (const Match& b : possible)
            for (const Match& c : possible)
                if (a.record < b.record && b.record < c.record) tryThree({a, b, c});
    return 1;
}

// Three planes, or two and a ball.
void BodySearch::tryThree(const Match (&three)[3]) {
    constexpr z64f leastVolume = 0.05, mostApart = 0.06; // the latter: of cosines, as the scan may be sheared
    zPoint3d64f seen[3], expected[3];
    z32s planes = 0;
    for (const Match& match : three) {
        if (isBall(records_[match.record])) continue;
        seen[planes] = records_[match.record].normal;
        expected[planes++] = faces_[z64u(match.face)].normal;
    }
    if (planes < 2) return;
    if (planes == 2) seen[2] = cross(seen[0], seen[1]), expected[2] = cross(expected[0], expected[1]);
    const z64f volume = dot(expected[0], cross(expected[1], expected[2]));
    if (std::abs(volume) < leastVolume || volume * dot(seen[0], cross(seen[1], seen[2])) <= 0) return;
    for (z32s i = 0; i < 3; ++i) {
        const z32s next = (i + 1) % 3;
        if (std::abs(dot(seen[i], seen[next]) - dot(expected[i], expected[next])) > mostApart) return;
    }
    const auto frameOf = [](const zPoint3d64f(&normals)[3]) {
        const zPoint3d64f z = normalized(normals[0]), x = normalized(cross(normals[1], z));
        return transformOf(x, cross(z, x), z, {});
    };
    View view = {.toBody = frameOf(expected) * rigidInverse(frameOf(seen))};
    if (!lay(three, shear_, view) || judge(view, found_) <= most_) return;
    // All faces tell more than three. Noise may have made these look better.
    if (!lay({found_.data(), z64u(found_.size())}, shear_, view)) return;
    if (const z64f explained = judge(view, found_); explained > most_) {
        most_ = explained;
        bestView_ = view;
        std::swap(best_, found_);
    }
}

// Moves the body so that the planes lie on their faces. False when it can't stand like that.
bool BodySearch::lay(std::span<const Match> matches, Shear shear, View& view) const {
    constexpr z32s rounds = 4, unknowns = 8; // a shift, a turn and the shear
    constexpr z64f weak = 1e-3, mostShear = 0.08, mostTurn = 0.5;
    constexpr zPoint3d64f axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    const z64f arm = 0.4 * size_; // over which normals count
    for (z32s round = 0; round < rounds; ++round) {
        LinearFit<unknowns> fit(shear == Shear::AlongWay ? unknowns : 6);
        const RvoTransform3D& toBody = view.toBody;
        for (const Match& match : matches) {
            const RvoPlaneRecord& record = records_[match.record];
            const BodyFace& face = faces_[z64u(match.face)];
            const zPoint3d64f at = view.place(record.point), n = face.normal;
            if (isBall(record)) {
                constexpr z64f besides = 0.01; // it may lie beside the middle
                for (const zPoint3d64f& axis : axes) {
                    const zPoint3d64f lever = cross(at, axis);
                    fit.add({axis.x, axis.y, axis.z, lever.x, lever.y, lever.z}, dot(axis, face.middle - at),
                            axis.z > 0 ? 1 : besides);
                }
                continue;
            }
            const zPoint3d64f lever = cross(at, n), normal = view.normal(record.normal);
            const z64f along = dot(n, axisY(toBody)), lean = arm * record.normal.y;
            fit.add(
                {n.x, n.y, n.z, lever.x, lever.y, lever.z, along * record.point.x, along * record.point.z},
                -face.heightOf(at));
            for (const zPoint3d64f& axis : axes) {
                const zPoint3d64f turn = arm * cross(normal, axis);
                fit.add({0, 0, 0, turn.x, turn.y, turn.z, -lean * dot(axisX(toBody), axis),
                         -lean * dot(axisZ(toBody), axis)},
                        arm * dot(axis, n - normal));
            }
        }
        if (shear == Shear::AlongWay) {
            fit.add({0, 0, 0, 0, 0, 0, arm}, -arm * view.shearX, weak);
            fit.add({0, 0, 0, 0, 0, 0, 0, arm}, -arm * view.shearZ, weak);
        }
        z64f step[unknowns] = {};
        fit.solve(step, 1e-9);
        const zPoint3d64f turn = {step[3], step[4], step[5]};
        const z64f angle = lengthOf(turn);
        view.shearX += step[6], view.shearZ += step[7];
        if (!(angle < mostTurn && std::hypot(view.shearX, view.shearZ) < mostShear)) return false;
        RvoTransform3D motion =
            angle > 0 ? RvoGeomCommon_RotationAroundAxis(normalized(turn), angle) : unitTransform;
        motion.tx = step[0], motion.ty = step[1], motion.tz = step[2];
        view.toBody = motion * view.toBody;
    }
    return std::isfinite(lengthOf(originOf(view.toBody)));
}

z32s BodySearch::faceFor(const RvoPlaneRecord& record, const View& view) const {
    constexpr z64f leastCosine = 0.985, farthest = 0.1; // 10 degrees, and a share of the size
    z32s best = -1;
    z64f most = leastCosine;
    const zPoint3d64f normal = isBall(record) ? zPoint3d64f{} : view.normal(record.normal);
    for (z32s f = 0; f < z32s(faces_.size()); ++f) {
        const BodyFace& face = faces_[z64u(f)];
        if (isBall(record) && isAlike(record, face) &&
            lengthOf(view.place(record.point) - face.middle) < farthest * size_)
            return f;
        if (const z64f cosine = dot(face.normal, normal); face.edges > 0 && cosine > most)
            best = f, most = cosine;
    }
    return best;
}

// Whether the sensor, which looks down, would see the body above that place.
bool BodySearch::hides(zPoint3d64f place, zPoint3d64f up) const {
    constexpr z64f leastSlope = 0.2, leastDepth = 0.015,
                   margin = 0.015; // the latter two are shares of the size
    return std::any_of(faces_.begin(), faces_.end(), [&](const BodyFace& face) {
        const z64f slope = dot(face.normal, up);
        if (face.edges == 0 || slope < leastSlope) return false;
        const z64f depth = -face.heightOf(place) / slope;
        if (depth < leastDepth * size_) return false;
        const zPoint3d64f above = place + depth * up - face.middle;
        for (z32s e = 0; e < face.edges; ++e)
            if (dot(face.outwards[e], above) > face.reach[e] - margin * size_) return false;
        return true;
    });
}

// How many points the body explains; 0 when some contradict it. These are places that it would hide, and
// planes that are nearly its faces, as if it had another size.
z64f BodySearch::judge(const View& view, Buffer<Match>& matches) {
    constexpr z64f tolerance = 0.005, near = 0.03; // of the size
    constexpr z64f leastShare = 0.8, leastPart = 0.2, mostHidden = 0.2, leastCosine = 0.9994;
    struct {
        z32s face = -1;
        z64f all = 0, on = 0, level = 0, beside = 0, hidden = 0;
    } tallies[mostRecords];
    const z32s count = z32s(std::min<z64s>(records_.count, mostRecords));
    for (z32s i = 0; i < count; ++i) tallies[i].face = faceFor(records_[i], view);
    const zPoint3d64f up = axisZ(view.toBody);
    for (const Sample& sample : samples_) {
        auto& tally = tallies[sample.record];
        const zPoint3d64f place = view.place(sample.place);
        ++tally.all;
        if (tally.face >= 0 && faces_[z64u(tally.face)].radius > 0) {
            ++tally.on;
            continue;
        }
        tally.hidden += hides(place, up);
        if (tally.face < 0) continue;
        const BodyFace& face = faces_[z64u(tally.face)];
        const z64f away = std::abs(face.heightOf(place)), outside = face.distanceBeside(place);
        tally.level += away < tolerance * size_;
        tally.on += std::max(away, outside) < tolerance * size_;
        tally.beside += std::max(away, outside) < near * size_;
    }
    matches.clear();
    z64f explained = 0;
    for (z32s i = 0; i < count; ++i) {
        const auto& [face, all, on, level, beside, hidden] = tallies[i];
        if (all == 0) continue;
        if (on > leastShare * all &&
            (isBall(records_[i]) ||
             dot(faces_[z64u(face)].normal, view.normal(records_[i].normal)) > leastCosine)) {
            explained += on;
            if (matches.append({i, face}) != 1) return 0;
        } else if (beside > leastShare * all || (level > leastShare * all && on > leastPart * all) ||
                   hidden > mostHidden * all) {
            return 0;
        }
    }
    return matches.size() < 3 ? 0 : explained;
}

bool BodySearch::takeOver(RvoTransform3D& toBody) const {
    View view = bestView_;
    view.shearX = view.shearZ = 0; // whoever asks knows no shear yet
    if (!(most_ > 0) || !lay({best_.data(), z64u(best_.size())}, Shear::None, view)) return false;
    toBody = view.toBody;
    for (RvoPlaneRecord& record : records_) record.planeId = record.matchIndex = -1;
    for (const Match& match : best_)
        records_[match.record].planeId = records_[match.record].matchIndex = z16s(match.face);
    return true;
}

}

zResult searchBody(const SensorScan& scan, std::span<const BodyFace> faces, RvoTransform3D& toBody,
                   Shear shear) {
    BodySearch search(scan, faces, shear);
    TRY(search.readSamples(scan));
    TRY(search.run(toBody));
    if (search.takeOver(toBody)) return 1;
    matchFaces(scan, faces, toBody);
    return 1;
}
