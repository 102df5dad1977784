#include "ProfileGeometry/PlaneView.h"

#include <algorithm>
#include <cmath>

namespace {

// Makes an ellipse so many times as long along a unit vector t. With x' M x = 1 for its points x, M becomes
// (1 + less t t') M (1 + less t t').
FittedConic stretched(const FittedConic& e, const zPoint64f& along, z64f times) {
    const z64f c = std::cos(e.angle), s = std::sin(e.angle), a = 1 / (e.major * e.major),
               b = 1 / (e.minor * e.minor), less = 1 / times - 1;
    const z64f xx = c * c * a + s * s * b, xy = c * s * (a - b), yy = s * s * a + c * c * b;
    const zPoint64f mt = {xx * along.x + xy * along.y, xy * along.x + yy * along.y};
    const z64f tmt = along.x * mt.x + along.y * mt.y;
    const auto at = [&](z64f m, z64f ti, z64f tj, z64f mi, z64f mj) {
        return m + less * (ti * mj + mi * tj) + less * less * tmt * ti * tj;
    };
    const z64f newXx = at(xx, along.x, along.x, mt.x, mt.x), newXy = at(xy, along.x, along.y, mt.x, mt.y),
               newYy = at(yy, along.y, along.y, mt.y, mt.y);
    const z64f mean = (newXx + newYy) / 2, half = (newXx - newYy) / 2, root = std::hypot(half, newXy);
    FittedConic made = e;
    made.major = 1 / std::sqrt(std::max(mean - root, 1e-300));
    made.minor = 1 / std::sqrt(mean + root);
    made.angle = root > 1e-12 * mean ? std::atan2(-newXy, -half) / 2 : 0;
    return made;
}

}

PlaneView::PlaneView(const FittedPlane& plane, const zPoint3d64f& scale)
    : scale_(scale),
      slopeX_(plane.slopeX * scale.z / scale.x),
      slopeY_(plane.slopeY * scale.z / scale.y),
      stretch_(std::sqrt(1 + slopeX_ * slopeX_ + slopeY_ * slopeY_)) {
    const z64f slope = std::hypot(slopeX_, slopeY_);
    if (slope > 0) uphill_ = {slopeX_ / slope, slopeY_ / slope};
}

zPoint3d64f PlaneView::see(z64f column, z64f row, z64f levelled) const {
    const z64f height = levelled * scale_.z / stretch_, aside = height / stretch_;
    const z64f x = column * scale_.x + aside * slopeX_, y = row * scale_.y + aside * slopeY_;
    const z64f more = (stretch_ - 1) * (x * uphill_.x + y * uphill_.y);
    return {x + more * uphill_.x, y + more * uphill_.y, height};
}

zPoint3d64f PlaneView::mapPlace(const zPoint3d64f& seen) const {
    const z64f less = (1 / stretch_ - 1) * (seen.x * uphill_.x + seen.y * uphill_.y),
               aside = seen.z / stretch_;
    return {(seen.x + less * uphill_.x - aside * slopeX_) / scale_.x,
            (seen.y + less * uphill_.y - aside * slopeY_) / scale_.y, seen.z * stretch_ / scale_.z};
}

FittedConic PlaneView::see(const FittedConic& onMap) const {
    FittedConic made = stretched(onMap, uphill_, stretch_);
    made.major *= scale_.x, made.minor *= scale_.x;
    return made;
}
FittedConic PlaneView::onMap(const FittedConic& seen) const {
    FittedConic made = stretched(seen, uphill_, 1 / stretch_);
    made.major /= scale_.x, made.minor /= scale_.x;
    return made;
}
