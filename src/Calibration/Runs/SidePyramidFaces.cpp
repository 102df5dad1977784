#include "Calibration/Runs/SidePyramidFaces.h"

zResult addSideFaces(RvoSidePyramid* body, z32s side, Buffer<BodyFace>& faces) {
    const Items<zPoint3d32f> points = itemsOf<zPoint3d32f>(RvoSidePyramid_VertexElemPoints(body));
    const Items<z8u> isThere = itemsOf<z8u>(RvoSidePyramid_VertexValidList(body));
    for (const RvoCalibPlane& plane : itemsOf<RvoCalibPlane>(RvoSidePyramid_CalibrationPlanes(body, side))) {
        BodyFace face = {.normal = plane.normal, .middle = plane.point};
        zPoint3d64f corners[4];
        bool isRaised = true;
        for (z32s i = 0; i < 4; ++i) {
            const z32s index = plane.vertexIndex[i];
            if (index < 0 || index >= points.count) return zFailure_BadArgument;
            corners[i] = toDouble(points[index]);
            isRaised &= index >= isThere.count || isThere[index];
        }
        if (isRaised) face.setCorners(corners);
        TRY(faces.append(face));
    }
    return 1;
}
