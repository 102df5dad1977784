#include "Utilities/Geometry/RvoGeomElem.h"

#include "Platform/Class.h"

namespace {

template <class Params> zResult reset(Params* params) {
    if (!params) return zFailure_BadArgument;
    *params = Params{};
    return 1;
}

}

zResult RvoGeomElem_ResetSidePyramidParameter(RvoSidePyramidParams* params) { return reset(params); }
zResult RvoGeomElem_ResetWedgePyramidParameter(RvoWedgePyramidParams* params) { return reset(params); }
zResult RvoGeomElem_ResetCuboidGaugePlateParameter(RvoCuboidGaugePlateParams* params) {
    return reset(params);
}
zResult RvoGeomElem_ResetSphereArrayPlateParameter(RvoSphereArrayPlateParams* params) {
    return reset(params);
}
zResult RvoGeomElem_ResetInclinedPyramidArrayParameter(RvoInclinedPyramidParams* params) {
    return reset(params);
}
