// Transforms that are estimated by iteration, with their derivatives. A rotation is a product of turns about
// the axes; its derivative with respect to an angle is the same product with that one turn replaced by its
// own derivative.
#include "Utilities/Geometry/RvoGeomMath.h"

#include "Platform/Class.h"

#include <algorithm>
#include <numbers>

namespace {

// A turn about an axis, and its derivative with respect to the angle.
struct Turn {
    // Rows of a 3 x 4 matrix with the translation in the fourth column, which stays 0. The slope
    // has 0 where the turn has its constant 1.
    RvoTransform3D matrix, slope;
};
// Takes sine and cosine, so negating the sine alone gives the turn by the opposite angle. With s =
// 1 and c = 0, y goes to z.
Turn turnX(z64f s, z64f c) {
    return {{1, 0, 0, 0, 0, c, -s, 0, 0, s, c, 0}, {0, 0, 0, 0, 0, -s, -c, 0, 0, c, -s, 0}};
}
Turn turnY(z64f s, z64f c) {
    // The sines have their signs the other way round than about x and z: with s = 1 and c = 0, z
    // goes to x.
    return {{c, 0, s, 0, 0, 1, 0, 0, -s, 0, c, 0}, {-s, 0, c, 0, 0, 0, 0, 0, -c, 0, -s, 0}};
}
Turn turnZ(z64f s, z64f c) {
    return {{c, -s, 0, 0, s, c, 0, 0, 0, 0, 1, 0}, {-s, -c, 0, 0, c, -s, 0, 0, 0, 0, 0, 0}};
}

RvoTransform3D scaled(z64f factor, const RvoTransform3D& m) {
    return transformOf(factor * axisX(m), factor * axisY(m), factor * axisZ(m), {});
}
RvoTransform3D withAxisY(const RvoTransform3D& m, zPoint3d64f y) {
    return transformOf(axisX(m), y, axisZ(m), originOf(m));
}

// A parameterisation: its rotation and the derivatives with respect to A, B and C.
struct Model {
    // The slopes start at 0, so a model need list only those it has.
    RvoTransform3D rotation, slopes[3] = {};
};

Model modelZYX(const RvoDerivation& d) {
    // The turn about x acts on a point first. Each slope replaces one factor, in the order A, B, C
    // in which setDerivatives stores them.
    const Turn z = turnZ(d.sinC, d.cosC), y = turnY(d.sinB, d.cosB), x = turnX(d.sinA, d.cosA);
    return {z.matrix * y.matrix * x.matrix,
            {z.matrix * y.matrix * x.slope, z.matrix * y.slope * x.matrix, z.slope * y.matrix * x.matrix}};
}

Model modelYZX(const RvoDerivation& d) {
    // C and A turn backwards here, hence the negated sines. Their slopes are then with respect to
    // -C and -A, which the factor -1 puts right; B needs none.
    const Turn y = turnY(d.sinB, d.cosB), z = turnZ(-d.sinC, d.cosC), x = turnX(-d.sinA, d.cosA);
    Model model{y.matrix * z.matrix * x.matrix,
                {scaled(-1, y.matrix * z.matrix * x.slope), y.slope * z.matrix * x.matrix,
                 scaled(-1, y.matrix * z.slope * x.matrix)}};
    // With all angles 0, the product rule would give 1 here for B. The rotation keeps its own r02,
    // and modelAffine takes over these zeros.
    model.slopes[1].r02 = model.slopes[2].r02 = 0; // what the calibrations are tuned to
    return model;
}

Model modelAffine(const RvoDerivation& d) {
    Model model = modelYZX(d);
    // The y axis no longer depends on the angles, so the y axis of each slope must become 0 along
    // with it.
    model.rotation = withAxisY(model.rotation, {0, 1, 0});
    for (RvoTransform3D& slope : model.slopes) slope = withAxisY(slope, {});
    return model;
}

// Rz(B) Ry(A) Rz(-B)
Model modelAB(const RvoDerivation& d) {
    // B occurs twice, so its derivative has two terms. The slope of the last turn is with respect
    // to -B and is therefore subtracted. With A = 0 both terms are equal and B has no effect. C
    // takes no part: its slope stays 0.
    const Turn z = turnZ(d.sinB, d.cosB), y = turnY(d.sinA, d.cosA), back = turnZ(-d.sinB, d.cosB);
    const RvoTransform3D left = z.slope * y.matrix * back.matrix, right = z.matrix * y.matrix * back.slope;
    return {
        z.matrix * y.matrix * back.matrix,
        {z.matrix * y.slope * back.matrix, transformOf(axisX(left) - axisX(right), axisY(left) - axisY(right),
                                                       axisZ(left) - axisZ(right), {})}};
}

// The last derivative is with respect to the angle's scale.
Model modelRotation(const RvoDerivation& d) {
    // sinC belongs to angles[2] * angleScale, so the chain rule multiplies the slope by angles[2].
    // With C = 0 the scale has no influence, and its derivative is 0 as well.
    const Turn z = turnZ(d.sinC, d.cosC);
    return {z.matrix, {{}, {}, scaled(d.angles[2], z.slope)}};
}

zResult setSinCosC(RvoDerivation* d) {
    if (!d) return zFailure_BadArgument;
    // The scale acts on C alone, and in every parameterisation, as RvoGeomMath_SetDerivationSinCos
    // comes through here too.
    const z64f c = d->angles[2] * d->angleScale;
    d->sinC = std::sin(c);
    d->cosC = std::cos(c);
    return 1;
}

// Keeps the translation, which RvoGeomMath_UpdateDerivationNormalized moves separately.
void setRotation(RvoDerivation& d, const Model& model) {
    d.transform = transformOf(axisX(model.rotation), axisY(model.rotation), axisZ(model.rotation),
                              originOf(d.transform));
}

void setDerivatives(RvoDerivation& d, const Model& model) {
    for (z32s i = 0; i < 3; ++i) {
        const RvoTransform3D& m = model.slopes[i];
        // Row by row, without the translation column: the angles don't move the origin.
        const z64f elements[] = {m.r00, m.r01, m.r02, m.r10, m.r11, m.r12, m.r20, m.r21, m.r22};
        std::copy_n(elements, 9, d.derivatives[i]);
    }
}

}

zResult RvoGeomMath_SetupDerivationBase(RvoDerivation* d) {
    if (!d) return zFailure_BadArgument;
    RvoCoordinate& start = d->coordinate;
    // The coordinate holds degrees and the angles radians: 180 becomes pi. Later steps add to the
    // radians and derive the degrees from them.
    d->angles[0] = start.A * std::numbers::pi / 180;
    d->angles[1] = start.B * std::numbers::pi / 180;
    d->angles[2] = start.C * std::numbers::pi / 180;
    d->transform.tx = start.X;
    d->transform.ty = start.Y;
    d->transform.tz = start.Z;
    d->angleScale = 1;
    // With these at 0, an update before the first improvement leaves the pose where it is.
    d->dA = d->dB = d->dC = d->dX = d->dY = d->dZ = d->dScale = d->reserved[0] = d->reserved[1] = 0;
    d->isUsed = d->isUsed2 = 1;
    // The setup of each parameterisation puts its own mode here afterwards, so this call must come
    // before that.
    start.Mode = RvoCoordinateMode_Standard;
    return 1;
}

zResult RvoGeomMath_SetDerivationSinCos(RvoDerivation* d) {
    TRY(setSinCosC(d));
    d->sinA = std::sin(d->angles[0]);
    d->cosA = std::cos(d->angles[0]);
    d->sinB = std::sin(d->angles[1]);
    d->cosB = std::cos(d->angles[1]);
    return 1;
}

// Adds the improvement to the transform and copies the sum to the coordinate. The improvement
// isn't cleared: a second call adds it again.
zResult RvoGeomMath_UpdateDerivationNormalized(RvoDerivation* d) {
    if (!d) return zFailure_BadArgument;
    d->coordinate.X = d->transform.tx += d->dX;
    d->coordinate.Y = d->transform.ty += d->dY;
    d->coordinate.Z = d->transform.tz += d->dZ;
    return 1;
}

// Moves the translation too, through its last call. Sines, rotation and derivatives still belong
// to the old angles afterwards, until the parameterisation's own functions renew them. The
// coordinate's C is the angle before scaling.
zResult RvoGeomMath_AddDerivationImprovement(RvoDerivation* d) {
    if (!d) return zFailure_BadArgument;
    d->angleScale += d->dScale;
    d->coordinate.A = (d->angles[0] += d->dA) * 180 / std::numbers::pi;
    d->coordinate.B = (d->angles[1] += d->dB) * 180 / std::numbers::pi;
    d->coordinate.C = (d->angles[2] += d->dC) * 180 / std::numbers::pi;
    return RvoGeomMath_UpdateDerivationNormalized(d);
}

// Four functions for each parameterisation. Setup fills the rotation but not the derivatives,
// which Calculate derives from the stored sines and cosines. Update must keep its order: new
// angles, then their sines and rotation, then the derivatives. Otherwise these would belong to the
// previous step.
#define DEFINE_DERIVATION(Kind, mode, setSinCos)                                                             \
    zResult RvoGeomMath_SetupDerivation##Kind(RvoDerivation* d) {                                            \
        TRY(RvoGeomMath_SetupDerivationBase(d));                                                             \
        d->coordinate.Mode = mode;                                                                           \
        return RvoGeomMath_SetDerivation##Kind##Trans(d);                                                    \
    }                                                                                                        \
    zResult RvoGeomMath_SetDerivation##Kind##Trans(RvoDerivation* d) {                                       \
        TRY(setSinCos(d));                                                                                   \
        setRotation(*d, model##Kind(*d));                                                                    \
        return 1;                                                                                            \
    }                                                                                                        \
    zResult RvoGeomMath_CalculateDerivation##Kind(RvoDerivation* d) {                                        \
        if (!d) return zFailure_BadArgument;                                                                 \
        setDerivatives(*d, model##Kind(*d));                                                                 \
        return 1;                                                                                            \
    }                                                                                                        \
    zResult RvoGeomMath_UpdateDerivation##Kind(RvoDerivation* d) {                                           \
        TRY(RvoGeomMath_AddDerivationImprovement(d));                                                        \
        TRY(RvoGeomMath_SetDerivation##Kind##Trans(d));                                                      \
        return RvoGeomMath_CalculateDerivation##Kind(d);                                                     \
    }
// The last argument must set all sines that the model reads. Rotation reads only those of C, so it
// leaves those of A and B alone.
DEFINE_DERIVATION(ZYX, RvoCoordinateMode_EulerZYX, RvoGeomMath_SetDerivationSinCos)
DEFINE_DERIVATION(YZX, RvoCoordinateMode_EulerYZX, RvoGeomMath_SetDerivationSinCos)
DEFINE_DERIVATION(Rotation, RvoCoordinateMode_Translation, setSinCosC)
DEFINE_DERIVATION(AB, RvoCoordinateMode_Tilt, RvoGeomMath_SetDerivationSinCos)
DEFINE_DERIVATION(Affine, RvoCoordinateMode_AffineYZX, RvoGeomMath_SetDerivationSinCos)
