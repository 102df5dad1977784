// What the tools that compare a mesh with its template have in common.
#pragma once

#include "MeshData/Matching/SurfaceSearch.x.h"
#include "Utilities/Geometry/PointBox.h"

struct RvoElementItem;
struct RvoGlobalParams;

// Where the sensor's field cut off a scan, which tells nothing of what lies beyond.
struct FieldEnds {
    RvoTransform3D seen = unitTransform; // by the sensor
    PointBox field = {{-PointBox::far, -PointBox::far}, {PointBox::far, PointBox::far}};

    bool hasCutOff(zPoint3d64f p) const;
};

// The template as the tools see it, made anew for each run: a host may have changed it.
struct MatchTemplate {
    SurfaceIndex surface;
    z64f size = 0; // half of its diagonal, mm
    // Of a template that is a scan: how far its points lie apart, as it shows edges no better than that, and
    // from where it was seen. 0 for models.
    z64f spacing = 0;
    zPoint3d64f view = {};
    FieldEnds ends, endsOfScan; // of the part that is laid onto it

    zResult take(RvoGeomBcd* mesh, bool isToMatch = true); // or only to compare
    zResult findEnds(RvoGeomBcd* mesh, RvoGeomBcd* scan);

    // How far a facet moved when the noise was taken off. Noise cancels in the mean of its corners, but not
    // texture, which equal parts share.
    zPoint3d64f smoothedBy(z32s facet) const;

private:
    Items<zPoint3d32f> seen_ = {}; // the mesh's
    Items<RvoBcdFacet> facets_ = {};
    Buffer<zPoint3d32f> smooth_; // the vertices of a noisy scan without their noise
};

z64f sizeOf(RvoGeomBcd* mesh); // half of its diagonal, mm

// From where an open surface was seen. The facets of a closed one cover as much to the front as to the back:
// 0.
zResult viewOfOpen(RvoGeomBcd* mesh, zPoint3d64f& view);

// The usual length of an edge.
zResult findSpacing(RvoGeomBcd* mesh, z64f& spacing);

struct MatchSettings {
    bool searches = false; // the mesh may lie anywhere
    z32s rounds = 100;     // 0: the search alone tells the pose
    z32s stepMode = 0;
    z64f excluded = 0; // share of the points
};
// Moves the mesh onto the template, and stores in the item how it lay. Else the user hears why not.
zResult matchPart(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, RvoElementItem* item,
                  const MatchSettings& settings);

// The item that a host's call without one makes for its command; null for other commands.
zResult makeMatchItem(RvoGeomBcd* mesh, z32s command, RvoElementItem** item);
template <class Work>
zResult withMatchItem(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, z32s command, Work&& work) {
    if (!mesh || !templateMesh) return 0;
    RvoElementItem* item = nullptr;
    TRY(makeMatchItem(mesh, command, &item));
    return item ? work(mesh, templateMesh, item) : 0;
}

// What an item and its coordinate system have of the last run doesn't hold for the next, even if that fails.
zResult forgetMatch(RvoElementItem* item);

// The item becomes measured, with the pose that the mesh had seen from the template; so does its coordinate
// system. `moved` maps the mesh from there.
zResult storeMatchedPose(RvoElementItem* item, const RvoTransform3D& moved);
// Moves the mesh, too, from where it is.
zResult storeMatch(RvoGeomBcd* mesh, RvoElementItem* item, const RvoTransform3D& moved, z64f deviation);

// Where messages go: to the job of the item, which may know nothing of the mesh.
RvoGlobalParams* messagesOf(RvoGeomBcd* mesh, RvoElementItem* item);
// Tells the user that the part fits its template in other poses, too.
zResult warnOfOtherPoses(RvoGeomBcd* mesh, RvoElementItem* item);
// The item stays without a result, and the user hears of it.
zResult endWithoutMatch(RvoGeomBcd* mesh, const MatchTemplate& reference, RvoElementItem* item);
