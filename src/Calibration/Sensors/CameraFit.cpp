/*
 * Finds a camera's lens and the pose of each board from the corners seen in its pictures. A plane
 * map per picture gives rough poses, which a joint fit of lens and poses improves; pictures left
 * out of it get their pose afterwards, with the lens held. The steps hand their results on in the
 * pictures themselves (pose, height, isSpare, isForeign), so their order in run() matters. A
 * refusal sets `problem` and returns 0, while other failures keep their own status.
 */
#include "Calibration/Sensors/CameraFit.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr z64f cornerNoise = 0.1; // pixels by which a corner may be off

// The plane map from a board to the sensor, with 1 as its last element.
struct PlaneMap {
    z64f h[8] = {};

    // The map is u = (h0 x + h1 y + h2) / (h6 x + h7 y + 1), and v likewise with h3 to h5.
    // Multiplied by the divisor it is linear in h, so each corner gives two equations, and eight
    // unknowns need at least four corners.
    bool fit(std::span<const BodyPoint> corners) {
        LinearFit<8> sums;
        for (const BodyPoint& corner : corners) {
            const z64f x = corner.place.x, y = corner.place.y, u = corner.onBoard.x, v = corner.onBoard.y;
            sums.add({x, y, 1, 0, 0, 0, -u * x, -u * y}, u);
            sums.add({0, 0, 0, x, y, 1, -v * x, -v * y}, v);
        }
        return sums.solve(h);
    }
    // Millimetres of the board for one on the sensor, near the board's origin.
    z64f scale() const { return 1 / std::sqrt(std::abs(h[0] * h[4] - h[1] * h[3])); }
    // The map's first two columns, with the constant divided out, are the board's axes over its
    // distance. Lengths of 0.002 for both give 1 / 0.002 = 500 mm; where they differ, their
    // geometric mean counts.
    RvoTransform3D poseFor(z64f constant) const {
        zPoint3d64f x = {h[0] / constant, h[3] / constant, h[6]},
                    y = {h[1] / constant, h[4] / constant, h[7]};
        const z64f distance = 1 / std::sqrt(lengthOf(x) * lengthOf(y));
        x = normalized(x), y = normalized(y);
        // A rough constant leaves x and y not quite perpendicular. Both are set evenly about their
        // middle, so neither is preferred and the result is a true rotation.
        const zPoint3d64f middle = normalized(x + y), z = normalized(cross(x, y)), side = cross(z, middle);
        const z64f half = std::sqrt(0.5); // x and y lie beside their middle, a quarter turn apart
        return transformOf(half * (middle - side), half * (middle + side), z,
                           distance * zPoint3d64f{h[2] / constant, h[5] / constant, 1});
    }
};

RvoTransform3D movedBy(const RvoTransform3D& start, const z64f* values, Unknowns motion) {
    return start * RvoGeomCommon_GetZYX_Trans(PoseFit::poseAt(values, motion));
}
// The board's z axis points away from the camera, so raising it by 20 mm is a shift of -20 along
// z, and a negative height takes one back.
RvoTransform3D raisedBy(z64f height) { return transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, -height}); }

struct Outermost {
    z64s nearest = -1, farthest = -1;
};
Outermost outermostOf(std::span<const BoardPicture> pictures) {
    Outermost found = {0, 0};
    for (z64s i = 1; i < z64s(pictures.size()); ++i) {
        const z64f distance = pictures[z64u(i)].planeDistance();
        if (distance < pictures[z64u(found.nearest)].planeDistance()) found.nearest = i;
        if (distance > pictures[z64u(found.farthest)].planeDistance()) found.farthest = i;
    }
    return found;
}

// Gives the nearest board the largest height, and so on.
zResult sortHeights(std::span<BoardPicture> pictures) {
    Buffer<z64f> heights;
    Buffer<BoardPicture*> order;
    for (BoardPicture& picture : pictures) {
        TRY(heights.append(picture.height));
        TRY(order.append(&picture));
    }
    std::sort(heights.begin(), heights.end());
    // Farthest first, against heights from the smallest up: boards at 400, 300 and 350 mm with the
    // heights 0, 5 and 10 get 0, 10 and 5.
    std::sort(order.begin(), order.end(), [](const BoardPicture* a, const BoardPicture* b) {
        return a->planeDistance() > b->planeDistance();
    });
    for (z64s i = 0; i < heights.size(); ++i) order[i]->height = heights[i];
    return 1;
}

// The unknown poses of the pictures that have a part in the lens.
class BoardPoses {
public:
    // The first picture's height is taken back here, which leaves the board as it lies at height
    // 0; placeOf then raises it for each picture.
    BoardPoses(std::span<BoardPicture> pictures, bool isOneBoard)
        : pictures_(pictures),
          ends_(outermostOf(pictures)),
          isOneBoard_(isOneBoard),
          boardStart_(pictures[0].pose * raisedBy(-pictures[0].height)) {}

    // With `hasWay`, the way between the outermost boards is one more measurement: place.z of wayPoint.
    zResult addTo(PoseFit& fit, Unknowns lens, bool hasWay) {
        if (isOneBoard_) board_ = fit.add({0, 0, 0, 0, 0, 0});
        for (z64s i = 0; i < z64s(pictures_.size()); ++i) {
            if (!pictures_[z64u(i)].counts()) continue;
            const Unknowns pose = isOneBoard_ ? board_ : fit.add({0, 0, 0, 0, 0, 0});
            // With a way to measure, both outermost pictures have to count, or these two stay
            // unset. thinOut sees to that.
            if (i == ends_.nearest) nearest_ = pose;
            if (i == ends_.farthest) farthest_ = pose;
            TRY(fit.groups.append(
                {.points = pictures_[z64u(i)].corners, .frame = z32s(i), .movedBy = {lens, pose}}));
        }
        return hasWay ? fit.groups.append(
                            {.points = {&wayPoint, 1}, .frame = way, .movedBy = {nearest_, farthest_}})
                      : 1;
    }
    RvoTransform3D placeOf(const PointGroup& group, const z64f* values) const {
        if (group.frame == way) {
            const BoardPicture near = {.pose = poseOf(ends_.nearest, values, nearest_)},
                               far = {.pose = poseOf(ends_.farthest, values, farthest_)};
            RvoTransform3D apart = unitTransform;
            // planeDistance runs along the camera's axis; r22, the cosine of the board's tilt,
            // turns the difference into one along the normal. Planes at 300 and 400 mm with r22 =
            // 0.8 are 80 mm apart.
            apart.tz = (far.planeDistance() - near.planeDistance()) * near.pose.r22;
            return apart;
        }
        if (isOneBoard_)
            return movedBy(boardStart_, values, board_) * raisedBy(pictures_[z64u(group.frame)].height);
        return poseOf(group.frame, values, group.movedBy[1]);
    }
    // Gives the pictures what was found.
    zResult store(const PoseFit& fit) {
        Buffer<RvoTransform3D> poses; // none may change before the last one is known
        for (const PointGroup& group : fit.groups) TRY(poses.append(placeOf(group, fit.values)));
        for (z64s i = 0; i < poses.size(); ++i) {
            const PointGroup& group = fit.groups[i];
            if (group.frame == way) continue;
            pictures_[z64u(group.frame)].pose = poses[i];
            pictures_[z64u(group.frame)].deviation = std::sqrt(group.squares / group.count);
        }
        return 1;
    }

    // A group of the fit points to this member, and fitPictures knows it by its address, so the
    // object has to stay in place until the fit is done.
    BodyPoint wayPoint;

private:
    static constexpr z32s way = -1; // in place of a picture

    RvoTransform3D poseOf(z64s picture, const z64f* values, Unknowns motion) const {
        return movedBy(pictures_[z64u(picture)].pose, values, motion);
    }

    std::span<BoardPicture> pictures_;
    Outermost ends_;
    bool isOneBoard_;
    RvoTransform3D boardStart_;
    Unknowns board_, nearest_, farthest_;
};

}

// ---- the lens

LensUnknowns::LensUnknowns(PoseFit& fit, const CameraLens& start, z64f corner)
    : corner_(corner), whole_(start.whole) {
    // Terms are kept multiplied by powers of the corner's distance: at 5 mm, an a1 of 0.001 per
    // mm^2 becomes 0.025. lensAt divides them out again, so both have to keep the same order and
    // powers.
    const z64f square = corner * corner;
    own = fit.add({start.constant, start.x0, start.y0, start.a1 * square, start.a2 * square * square,
                   start.a3 * square * square * square, start.b1 * corner, start.b2 * corner});
}

void LensUnknowns::expectUsual(PoseFit& fit, z64f width) const {
    const z64f askew = whole_ > 0 ? 0.001 : 0.005;
    const z64f usual[] = {0.02 * width, 0.02 * width, 0.3, 0.2, 0.1, askew, askew};
    std::copy_n(usual, own.count - 1, fit.spread + own.first + 1);
}

CameraLens LensUnknowns::lensAt(const z64f* values) const {
    const z64f *v = values + own.first, square = corner_ * corner_;
    return {v[0],
            v[1],
            v[2],
            v[3] / square,
            v[4] / (square * square),
            v[5] / (square * square * square),
            v[6] / corner_,
            v[7] / corner_,
            whole_};
}

z32s LensUnknowns::missOf(const z64f* values, const BodyPoint& point, zPoint3d64f place, Miss* misses) const {
    const z64f leastDepth = 1e-3 * corner_;
    // Written so that NaN is caught as well, before anything is divided by the depth.
    if (!(place.z > leastDepth)) { // behind the camera
        misses[0] = {.distance = 10 * corner_};
        return 1;
    }
    const z64f* const v = values + own.first;
    // From here on in units of the corner's distance.
    const z64f x = (point.onBoard.x - v[1]) / corner_, y = (point.onBoard.y - v[2]) / corner_;
    const z64f square = x * x + y * y, fourth = square * square, sixth = fourth * square;
    const z64f radial = v[3] * square + v[4] * fourth + v[5] * sixth;
    const z64f slope = 2 * (v[3] + 2 * v[4] * square + 3 * v[5] * fourth);
    const z64f squareX = x * x + whole_ * (x * x + square), squareY = y * y + whole_ * (y * y + square);
    const z64f addedX = radial * x + v[6] * squareX + 2 * v[7] * x * y;
    const z64f addedY = radial * y + v[7] * squareY + 2 * v[6] * x * y;
    // How they grow along x and y.
    const z64f stretch = radial + 2 * v[6] * x + 2 * v[7] * y;
    const z64f xAlongX = stretch + slope * x * x + 4 * whole_ * v[6] * x,
               yAlongY = stretch + slope * y * y + 4 * whole_ * v[7] * y,
               xAlongY = slope * x * y + 2 * v[7] * x + 2 * whole_ * v[6] * y,
               yAlongX = slope * x * y + 2 * v[6] * y + 2 * whole_ * v[7] * x;
    const z64f toX = place.x / place.z, toY = place.y / place.z, size = v[0] / place.z;
    // The miss, then how it changes with the point's place and with the eight unknowns, in the
    // order in which the constructor added them. Moving x0 by 1 mm moves x by -1 / corner_; the
    // factor corner_ cancels, which leaves xAlongX - 1.
    misses[0] = {corner_ * (x - addedX) - v[0] * toX,
                 {-size, 0, size * toX},
                 own,
                 {-toX, xAlongX - 1, xAlongY, -corner_ * square * x, -corner_ * fourth * x,
                  -corner_ * sixth * x, -corner_ * squareX, -2 * corner_ * x * y}};
    misses[1] = {corner_ * (y - addedY) - v[0] * toY,
                 {0, -size, size * toY},
                 own,
                 {-toY, yAlongX, yAlongY - 1, -corner_ * square * y, -corner_ * fourth * y,
                  -corner_ * sixth * y, -2 * corner_ * x * y, -corner_ * squareY}};
    return 2;
}

// ---- the pictures

// Poses that come close, for a constant that does.
zResult CameraFit::findStart(std::span<BoardPicture> pictures, Start& start) {
    Buffer<PlaneMap> maps;
    TRY(maps.allocate(z64s(pictures.size())));
    z64f scales = 0;
    for (z64s i = 0; i < maps.size(); ++i) {
        if (!maps[i].fit(pictures[z64u(i)].corners)) return refuse(CameraProblem::BadStart);
        scales += maps[i].scale() / z64f(maps.size());
    }
    constexpr z64f usualConstant = 1.2; // widths of the picture
    // A lens focused on a near board stands farther from the sensor than its focal length, by the
    // share of the magnification: 50 mm and a board 20 times as large as its picture give 50 * (1
    // + 1 / 20) = 52.5 mm.
    start.constant = focalLength > 0 ? focalLength * (1 + 1 / scales) : usualConstant * width;
    start.spread = start.constant * (focalLength > 0 ? 0.1 : 1);
    for (z64s i = 0; i < maps.size(); ++i) pictures[z64u(i)].pose = maps[i].poseFor(start.constant);
    return 1;
}

// The lens, and the poses of the pictures that have a part in it.
zResult CameraFit::fitPictures(RvoJobQueue* queue, std::span<BoardPicture> pictures, const Start& start) {
    const z64f corner = std::hypot(width, height) / 2;
    PoseFit fit;
    // The lens has to go in before the poses, as the constant is read as values[0] further down.
    const LensUnknowns unknowns(fit, {.constant = start.constant, .whole = 1}, corner);
    unknowns.expectUsual(fit, width);
    fit.expected[unknowns.own.first] = start.constant;
    fit.spread[unknowns.own.first] = start.spread;
    fit.noise = cornerNoise * pixel;

    BoardPoses poses(pictures, isOneBoard);
    TRY(poses.addTo(fit, unknowns.own, travel > 0));
    const auto placeOf = [&](const PointGroup& group, const z64f* values) {
        return poses.placeOf(group, values);
    };
    constexpr z64f wayNoise = 0.01; // mm
    const auto missOf = [&](const BodyPoint& point, zPoint3d64f at, Miss* misses) {
        if (&point != &poses.wayPoint) return unknowns.missOf(fit.values, point, at, misses);
        // Squared below because it weighs a squared miss: 0.01 mm of the way then counts as much
        // as one corner that is off by the noise.
        const z64f weight = fit.noise / wayNoise;
        misses[0] = {.distance = at.z - travel, .away = {0, 0, 1}, .weight = weight * weight};
        return 1;
    };
    const zResult status = fit.run(queue, placeOf, missOf);
    if (status != 1) return status == 0 ? refuse(CameraProblem::BadStart) : status;
    constexpr z64f mostUncertain = 0.03; // of the constant
    if (focalLength <= 0 && fit.uncertainty[unknowns.own.first] > mostUncertain * fit.values[0])
        return refuse(CameraProblem::BadStart);

    // Results are stored only now, so a refused fit leaves the lens, the deviation and the poses
    // as they were. dropForeign goes on from these.
    lens = unknowns.lensAt(fit.values);
    deviation = fit.deviation;
    uncertainty = fit.uncertainty[unknowns.own.first];
    return poses.store(fit);
}

// A fit holds only so many pictures.
void CameraFit::thinOut(std::span<BoardPicture> pictures) const {
    constexpr z64s mostPictures = 24;
    const Outermost ends = outermostOf(pictures);
    // Rounded up: 50 pictures give 73 / 24 = 3, so 0, 3 and so on up to 48 stay, 17 in all.
    // Pictures of one board share a single pose and add no unknowns, so none has to go.
    const z64s every = isOneBoard ? 1 : (z64s(pictures.size()) + mostPictures - 1) / mostPictures;
    for (z64s i = 0; i < z64s(pictures.size()); ++i)
        pictures[z64u(i)].isSpare =
            i % every != 0 && !(travel > 0 && (i == ends.nearest || i == ends.farthest));
}

// The pictures that had no part in the lens show how good it is.
zResult CameraFit::placeOthers(RvoJobQueue* queue, std::span<BoardPicture> pictures) const {
    for (BoardPicture& picture : pictures)
        if (!picture.counts()) TRY(findPose(queue, picture));
    return 1;
}

zResult CameraFit::findPose(RvoJobQueue* queue, BoardPicture& picture) const {
    PlaneMap map;
    if (!map.fit(picture.corners)) return 1;
    const RvoTransform3D start = map.poseFor(lens.constant);
    PoseFit fit;
    const LensUnknowns unknowns(fit, lens, std::hypot(width, height) / 2);
    fit.hold(unknowns.own);
    const Unknowns pose = fit.add({0, 0, 0, 0, 0, 0});
    TRY(fit.groups.append({.points = picture.corners, .movedBy = {unknowns.own, pose}}));
    const zResult status = fit.run(
        queue, [&](const PointGroup&, const z64f* values) { return movedBy(start, values, pose); },
        [&](const BodyPoint& point, zPoint3d64f at, Miss* misses) {
            return unknowns.missOf(fit.values, point, at, misses);
        });
    picture.pose = movedBy(start, fit.values, pose);
    picture.deviation = fit.deviation;
    // A pose that isn't found says nothing against the lens, so 0 isn't passed on as a refusal.
    return status == 0 ? 1 : status;
}

// Boards whose squares have another size than the others' fit nowhere. One after the other is left out, until
// the rest agrees; when it never does, the cause is another one, and all count.
zResult CameraFit::dropForeign(RvoJobQueue* queue, std::span<BoardPicture> pictures, const Start& start) {
    constexpr z64f mostDeviation = 0.3; // pixels; a good fit has less
    constexpr z64f leastGain = 0.3;     // the share of the first deviation that may be left
    const z64f first = deviation;
    if (first <= mostDeviation * pixel) return 1;
    // At most a third may be foreign, rounded down: 3 of 10 pictures, none of 2.
    const z64s mostForeign = std::ranges::count_if(pictures, &BoardPicture::counts) / 3;
    for (z64s dropped = 0; dropped < mostForeign; ++dropped) {
        // Pictures that don't count get -1, below any deviation, so none is picked twice.
        BoardPicture& worst = *std::ranges::max_element(pictures, {}, [](const BoardPicture& picture) {
            return picture.counts() ? picture.deviation : -1;
        });
        worst.isForeign = true;
        const zResult status = fitPictures(queue, pictures, start);
        // TRY would leave on 0, but here it only means that this choice of pictures has no
        // solution, and the next one is tried.
        if (status != 0) TRY(status);
        if (status == 1 && deviation < leastGain * first) return 1;
    }
    for (BoardPicture& picture : pictures) picture.isForeign = false;
    problem = CameraProblem::None;
    return fitPictures(queue, pictures, start);
}

zResult CameraFit::run(RvoJobQueue* queue, std::span<BoardPicture> pictures) {
    constexpr z64f leastChange = 0.01, mostAngle = 6; // of the distance; degrees between parallel boards
    problem = CameraProblem::None;
    if (pictures.empty()) return refuse(CameraProblem::BadStart);
    Start start;
    TRY(findStart(pictures, start));
    // Needs the poses from findStart, and has to come before the fit, which places the board by
    // these heights.
    if (isOneBoard) TRY(sortHeights(pictures));
    thinOut(pictures);
    if (travel <= 0) {
        TRY(fitPictures(queue, pictures, start));
        if (!isOneBoard) TRY(dropForeign(queue, pictures, start));
        return placeOthers(queue, pictures);
    }
    if (pictures.size() < 2) return refuse(CameraProblem::OnePlane);
    const auto [nearest, farthest] = outermostOf(pictures);
    // References, so after the fit they show the fitted poses, which the test for tilt needs.
    const BoardPicture &near = pictures[z64u(nearest)], &far = pictures[z64u(farthest)];
    // With the farthest board at 500 mm, the two have to be at least 5 mm apart.
    if (far.planeDistance() - near.planeDistance() < leastChange * far.planeDistance())
        return refuse(CameraProblem::NearPlanes);
    TRY(fitPictures(queue, pictures, start));
    const z64f parallel = std::cos(mostAngle * radiansPerDegree);
    // The way is taken along the nearest board's normal alone, so it holds only for boards that
    // are nearly parallel. The negated test refuses NaN too.
    if (!(dot(axisZ(near.pose), axisZ(far.pose)) > parallel)) return refuse(CameraProblem::TiltedPlanes);
    return placeOthers(queue, pictures);
}
