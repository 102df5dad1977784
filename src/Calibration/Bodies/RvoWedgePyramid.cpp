#include "Calibration/Bodies/RvoWedgePyramid.h"

#include "Calibration/Bodies/BodyPyramids.x.h"
#include "Platform/Accessors.h"
#include "Platform/Class.h"
#include "Platform/ObjectCopy.h"

struct RvoWedgePyramid : zObject {
    struct State {
        RvoWedgePyramidParams params;
        RvoTransform3D sphereFrame = unitTransform; // on the plate's top
    } state;
    Owned<zArrayList> vertices; // of zPoint3d64f
};
DEFINE_CLASS(RvoWedgePyramid)

namespace {

// A frame on the plate's top, with z out of it; `turn` goes about that z.
RvoTransform3D frameOnTop(const RvoWedgePyramidParams& params, zPoint3d64f origin, z64f turn) {
    return RvoGeomCommon_Transform3d({origin.x, origin.y, origin.z, params.WedgeAngle, 270, turn});
}

zResult build(RvoWedgePyramid& body) {
    const RvoWedgePyramidParams& p = body.state.params;
    const RvoTransform3D pyramidFrame =
        frameOnTop(p, {p.PyramidCenterX, p.PyramidCenterY, p.PyramidCenterZ}, 45);
    body.state.sphereFrame = frameOnTop(p, {p.SphereCenterX, p.SphereCenterY, p.SphereCenterZ}, 0);

    const z64f w = p.WedgeWidth, l = p.WedgeLength, start = p.WedgeStartHeight, end = p.WedgeEndHeight;
    const PyramidSize pyramid = {p.PyramidTopWidth, p.PyramidBottomWidth, p.PyramidHeight};
    TRY(makeList<zPoint3d64f>(body.vertices, 16));
    for (const zPoint3d64f& corner : {zPoint3d64f{0, 0, 0},
                                      {w, 0, 0},
                                      {w, l, 0},
                                      {0, l, 0},
                                      {0, 0, start},
                                      {w, 0, start},
                                      {w, l, end},
                                      {0, l, end}})
        TRY(zArrayList_Add(body.vertices, &corner));
    for (z32s i = 0; i < pyramidCorners; ++i) {
        const zPoint3d64f corner = pointToOuter(pyramidFrame, pyramid.corner(i));
        TRY(zArrayList_Add(body.vertices, &corner));
    }
    return 1;
}

}

zResult RvoWedgePyramid_Construct(RvoWedgePyramid** body, zAlloc* allocator) {
    return construct(body, allocator, build);
}

zResult RvoWedgePyramid_Clone(RvoWedgePyramid* source, RvoWedgePyramid** body) {
    return cloneBody(source, body, RvoWedgePyramid_Construct, RvoWedgePyramid_Assign);
}

zResult RvoWedgePyramid_Assign(RvoWedgePyramid* body, RvoWedgePyramid* source, z32u) {
    CHECK(body, source);
    body->state = source->state;
    return copyList(body->vertices, source->vertices);
}

RvoWedgePyramidParams* RvoWedgePyramid_PyramidParameter(RvoWedgePyramid* body) {
    CHECK(body);
    return &body->state.params;
}
DEFINE_PUT_AS(RvoWedgePyramid, state, RvoWedgePyramidParams, PyramidParameter, params)
DEFINE_SET_AS(RvoWedgePyramid, state, z32s, ParameterEditable, params.ParameterEditable)
DEFINE_GET_AS(RvoWedgePyramid, state, z64f, SemiSphereRadius, params.SphereRadius)
DEFINE_GET_AS(RvoWedgePyramid, state, RvoTransform3D, SemiSphereTransform, sphereFrame)

DEFINE_GETTER(RvoWedgePyramid, Vertex, zArrayList*, vertices);
