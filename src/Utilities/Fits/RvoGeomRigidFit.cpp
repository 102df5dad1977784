// The rigid motion between two sets of points, in closed form: the sums of products of the centred
// coordinates make a symmetric 4 x 4 matrix, and its eigenvector of the largest eigenvalue is the rotation's
// quaternion.
#include "Utilities/Fits/RigidFit.h"

#include "Platform/Class.h"

#include <algorithm>

namespace {

// Needs at least one point, which fitRigid makes sure of.
zPoint3d64f centreOf(const zPoint3d64f* points, z64s count) {
    const zPoint3d64f first = points[0]; // differences keep the digits of points far from the origin
    zPoint3d64f sum = {};
    for (z64s i = 0; i < count; ++i) sum += points[i] - first;
    return first + 1.0 / z64f(count) * sum;
}

}

zResult RvoGeomCommon_TransformMatrixFromPoints(RvoTransform3D* transform, const zArrayList* targets,
                                                const zArrayList* sources) {
    if (!transform) return zFailure_BadArgument;
    const auto to = itemsOf<zPoint3d64f>(targets), from = itemsOf<zPoint3d64f>(sources);
    // Points pair up by index, and the surplus of the longer list is ignored.
    return fitRigid(transform, to.data, from.data, std::min(to.count, from.count));
}

zResult fitRigid(RvoTransform3D* transform, const zPoint3d64f* to, const zPoint3d64f* from, z64s count) {
    if (count < 3) return 1;
    const zPoint3d64f fromCentre = centreOf(from, count), toCentre = centreOf(to, count);
    zPoint3d64f x = {}, y = {}, z = {}; // sums of the source's x, y and z times the target
    for (z64s i = 0; i < count; ++i) {
        // Taken from the centres, the pairs depend on the rotation alone; the translation follows
        // from the centres at the end.
        const zPoint3d64f a = from[i] - fromCentre, b = to[i] - toCentre;
        x += a.x * b;
        y += a.y * b;
        z += a.z * b;
    }
    // clang-format off
    z64f matrix[] = {
        x.x + y.y + z.z, y.z - z.y,        z.x - x.z,        x.y - y.x,
        y.z - z.y,       x.x - y.y - z.z,  x.y + y.x,        z.x + x.z,
        z.x - x.z,       x.y + y.x,       -x.x + y.y - z.z,  y.z + z.y,
        x.y - y.x,       z.x + x.z,        y.z + z.y,       -x.x - y.y + z.z};
    // clang-format on
    RvoTransform3D fitted;
    // Goes to a local first, so that a failure leaves the caller's transform as it was. If both
    // sets are equal, the sums are symmetric, the first row is 0 beyond its diagonal and the
    // quaternion is (1, 0, 0, 0): no rotation.
    TRY(RvoGeomMath_QuotermTransformMatrix(&fitted, matrix, fromCentre, toCentre));
    *transform = fitted;
    return 1;
}

zResult RvoGeomMath_QuotermTransformMatrix(RvoTransform3D* transform, z64f* matrix, zPoint3d64f sourceCentre,
                                           zPoint3d64f targetCentre) {
    if (!transform || !matrix) return zFailure_BadArgument;
    z64f vectors[16];
    // Overwrites the matrix: its diagonal then holds the eigenvalues, at indices 0, 5, 10 and 15.
    TRY(RvoGeomMath_JacobiEigen(matrix, vectors, 1e-18, 4, 30000));
    z32s best = 0;
    for (z32s i = 1; i < 4; ++i)
        if (matrix[5 * i] > matrix[5 * best]) best = i;

    // The eigenvectors are the columns, so the components are 4 apart. Their common sign doesn't
    // matter, as the rotation consists of products of two.
    z64f w = vectors[best], x = vectors[4 + best], y = vectors[8 + best], z = vectors[12 + best];
    const z64f length = std::sqrt(w * w + x * x + y * y + z * z);
    w /= length, x /= length, y /= length, z /= length;
    // With w = z = sqrt(0.5) and x = y = 0, the first row is 0, -1, 0: a quarter turn about z. The
    // origin set below then brings the source's centre exactly onto the target's.
    const RvoTransform3D rotation = {
        w * w + x * x - y * y - z * z, 2 * (x * y - w * z),           2 * (x * z + w * y),           0,
        2 * (x * y + w * z),           w * w - x * x + y * y - z * z, 2 * (y * z - w * x),           0,
        2 * (x * z - w * y),           2 * (y * z + w * x),           w * w - x * x - y * y + z * z, 0};
    *transform = transformOf(axisX(rotation), axisY(rotation), axisZ(rotation),
                             targetCentre - vectorToOuter(rotation, sourceCentre));
    return 1;
}

// Rotates the largest element off the diagonal to zero, again and again.
zResult RvoGeomMath_JacobiEigen(z64f* matrix, z64f* vectors, z64f tolerance, z16s n, z32s limit) {
    if (!matrix || !vectors || n < 1) return zFailure_BadArgument;
    const auto a = [&](z32s i, z32s j) -> z64f& { return matrix[i * n + j]; };
    const auto rotate = [](z64f& first, z64f& second, z64f c, z64f s) {
        const z64f old = first;
        first = old * c + second * s;
        second = second * c - old * s;
    };
    // The identity: for n = 4, ones at 0, 5, 10 and 15.
    for (z32s i = 0; i < n * n; ++i) vectors[i] = i % (n + 1) == 0;

    for (z32s iteration = 1;; ++iteration) {
        z32s p = 0, q = 0;
        z64f largest = 0;
        // Searches below the diagonal only, so the matrix must be symmetric.
        for (z32s i = 1; i < n; ++i)
            for (z32s j = 0; j < i; ++j)
                if (std::abs(a(i, j)) > largest) largest = std::abs(a(i, j)), p = i, q = j;
        // p and q stay equal when there is nothing but zeros off the diagonal, or n is 1. Past
        // this line a(p, q) isn't 0, and the root below can be divided by.
        if (largest < tolerance || p == q) return 1;
        if (iteration > limit) return 0;

        const z64f pp = a(p, p), qq = a(q, q), pq = a(p, q);
        const z64f half = (qq - pp) / 2;
        // The sign keeps the turn within 45 degrees. For pp = qq = 2 and pq = 1 this is -1, so s
        // is about -0.707 and c 0.707, and the diagonal becomes 1 and 3.
        const z64f sine2 = (half < 0 ? pq : -pq) / std::sqrt(pq * pq + half * half); // of twice the angle
        const z64f s = sine2 / std::sqrt(2 * (1 + std::sqrt(1 - sine2 * sine2))), c = std::sqrt(1 - s * s);
        // Uses the values saved above, since both diagonal elements depend on the old ones.
        a(p, p) = pp * c * c + qq * s * s + pq * sine2;
        a(q, q) = pp * s * s + qq * c * c - pq * sine2;
        a(p, q) = a(q, p) = 0;
        for (z32s i = 0; i < n; ++i) {
            // The same turn goes into the columns p and q of the vectors, for every row, including
            // those skipped below.
            rotate(vectors[i * n + p], vectors[i * n + q], c, s);
            if (i == p || i == q) continue;
            // Both halves are turned to keep the matrix symmetric. This can make earlier zeros
            // nonzero again, hence the repeated search.
            rotate(a(p, i), a(q, i), c, s);
            rotate(a(i, p), a(i, q), c, s);
        }
    }
}
