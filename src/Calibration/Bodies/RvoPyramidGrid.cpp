/*
 * Gives access to a grid of pyramids on a plate, copies it and keeps it in XML files. The same
 * templates describe the settings and the corners for writing and for reading, so both directions
 * share their names and order. Reading fills local copies and hands them to the body only once
 * everything has been accepted. Corners from a file count as measured only if they differ from
 * those that the settings give.
 */
#include "Calibration/Bodies/RvoPyramidGrid.x.h"

#include "Platform/Class.h"
#include "Platform/ObjectCopy.h"

DEFINE_CLASS(RvoPyramidGrid)

namespace blockLayout {
using Block = RvoPyramidGridParams;
// The field list is included twice with a different FIELD each time: here for the layout of the
// parameter block, below for the accessors of its fields.
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "Calibration/Bodies/RvoPyramidGrid.fields.h"
}

#define FIELD(kind, ...) DEFINE_##kind(RvoPyramidGrid, settings.params, __VA_ARGS__)
#include "Calibration/Bodies/RvoPyramidGrid.fields.h"

zResult RvoPyramidGrid_Construct(RvoPyramidGrid** body, zAlloc* allocator) {
    return construct(body, allocator);
}

zResult RvoPyramidGrid_Clone(RvoPyramidGrid* source, RvoPyramidGrid** body) {
    return cloneBody(source, body, RvoPyramidGrid_Construct, RvoPyramidGrid_Assign);
}

// Copies the settings, corners and calibration planes, but not the mesh: vertices, Facet and
// FacetNormal of the target aren't touched.
zResult RvoPyramidGrid_Assign(RvoPyramidGrid* body, RvoPyramidGrid* source, z32u) {
    CHECK(body, source);
    body->settings = source->settings;
    body->lastFileWasRead = source->lastFileWasRead;
    std::copy_n(source->faceNormals, std::size(body->faceNormals), body->faceNormals);
    if (source->corners) body->cornersAreMeasured = source->cornersAreMeasured;
    TRY(copyList(body->corners, source->corners));
    return copyList(body->lists.planes, source->lists.planes);
}

// Points into the body itself, so what a caller writes there changes the settings at once, without
// rebuilding any list.
RvoPyramidGridParams* RvoPyramidGrid_PyramidParameter(RvoPyramidGrid* body) {
    CHECK(body);
    return &body->settings.params;
}
DEFINE_PUT_AS(RvoPyramidGrid, settings, RvoPyramidGridParams, PyramidParameter, params)
DEFINE_PUT_AS(RvoPyramidGrid, settings, z32s, UsingInputPoints, useInputPoints)
DEFINE_SET_AS(RvoPyramidGrid, settings, RvoCoordinate, BodyCoordinate, pose)
DEFINE_GET_AS(RvoPyramidGrid, lists, zArrayList*, CalibrationPlanes, planes)
DEFINE_GET_AS(RvoPyramidGrid, lists, zArrayList*, Vertex, vertices)
DEFINE_GET_AS(RvoPyramidGrid, lists, zArrayList*, Facet, Facet)
DEFINE_GET_AS(RvoPyramidGrid, lists, zArrayList*, FacetNormal, FacetNormal)

// ---- files

namespace {

constexpr char elementName[] = "PyramidGrid";

// Takes the settings by reference because a reader writes into them, while a writer only takes
// values out. The names are the file format: changing one here makes stored files unreadable.
template <class Xml> void describe(Xml& xml, RvoPyramidGrid::Settings& settings) {
    RvoPyramidGridParams& size = settings.params;
    describeValues(xml, "GroundWidth", size.PlateSizeX, "GroundLength", size.PlateSizeY, "GroundHeight",
                   size.PlateSizeZ, "PyramidGridCol", size.PyramidCountX, "PyramidGridRow",
                   size.PyramidCountY, "PyramidRotation", settings.pyramidRotation, "PyramidTopWidth",
                   size.PyramidTopWidth, "PyramidBottomWidth", size.PyramidBottomWidth, "PyramidHeight",
                   size.PyramidHeight, "PyramidDistanceX", size.PyramidDistanceX, "PyramidDistanceY",
                   size.PyramidDistanceY, "UseGroundPlane", settings.useGroundPlane, "UseCmmPoints",
                   settings.useInputPoints);
    describeBodyPose(xml, settings.pose);
}

// One sequence runs through all pyramids, so the corners must be stored row by row. With 3
// columns, pyramid 4 is named Pyramid_1_1. Stops at the first pyramid that fails, and leaves the
// status to the caller.
template <class Xml>
void describeCorners(Xml& xml, const RvoPyramidGrid::Settings& settings, zArrayList* corners) {
    const z64s columns = settings.columns();
    PointSequence sequence = {corners};
    for (z64s i = 0; i < settings.pyramids() && xml.status == 1; ++i) {
        zText64 name;
        zStrPrintf(name, sizeof name, "Pyramid_%d_%d", z32s(i / columns), z32s(i % columns));
        describePyramid(xml, name, sequence);
    }
}

// Files hold nominal corners as well. They aren't to stay when the settings change.
bool areSame(const zArrayList* corners, const zArrayList* nominal) {
    const Items<zPoint3d32f> a = itemsOf<zPoint3d32f>(corners), b = itemsOf<zPoint3d32f>(nominal);
    // Lists of different lengths are unequal. Otherwise the points are compared in order, and
    // 5.00004 read back for a nominal 5 still counts as the same.
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](zPoint3d32f p, zPoint3d32f q) {
        return lengthOf(toDouble(p) - toDouble(q)) < 1e-4;
    });
}

}

zResult RvoPyramidGrid_StoreXmlFile(RvoPyramidGrid* body, const char* path) {
    CHECK(body);
    return storeBodyFile(body, path, RvoPyramidGrid_WriteXmlFile);
}

zResult RvoPyramidGrid_WriteXmlFile(RvoPyramidGrid* body, zXml* xml, zXmlItem* parent) {
    CHECK(body);
    // Having nowhere to write to counts as success.
    if (!xml || !parent) return 1;
    XmlWriter file(xml, parent);
    file.element(elementName, [=](XmlWriter& element) {
        describe(element, body->settings);
        // An incomplete set of corners is left out, and the file then holds the settings alone.
        if (body->hasAllCorners()) describeCorners(element, body->settings, body->corners);
    });
    return file.status;
}

zResult RvoPyramidGrid_LoadXmlFile(RvoPyramidGrid* body, const char* path) {
    CHECK(body);
    return loadBodyFile<RvoPyramidGrid>(body, path, [](RvoPyramidGrid* grid, zXml* xml, zXmlItem* root) {
        const zResult isRead = RvoPyramidGrid_ReadXmlFile(grid, xml, root);
        // Set here and not in RvoPyramidGrid_ReadXmlFile, so reading the grid as part of another
        // document doesn't change it.
        grid->lastFileWasRead = isRead == 1;
        return isRead;
    });
}

// Returns 0 if the element is missing, incomplete or describes an impossible grid. The body then
// stays as it was.
zResult RvoPyramidGrid_ReadXmlFile(RvoPyramidGrid* body, zXml* xml, zXmlItem* parent) {
    CHECK(body);
    zXmlItem* const item = xml && parent ? zXml_Child(xml, parent, elementName) : nullptr;
    if (!item) return 0;
    XmlReader element(xml, item, Missing::EndsReading);
    // Starts from the body's own settings, so whatever describe doesn't cover is kept.
    RvoPyramidGrid::Settings settings = body->settings;
    describe(element, settings);
    // The check comes before the corners, whose number and names follow from these settings.
    if (element.status != 1 || !settings.isPossible()) return 0;
    if (settings.useInputPoints) {
        // A body that was stored before it had corners wants them all the same.
        Owned<zArrayList> corners, nominal;
        TRY(makeNominalCorners(settings, nominal));
        // The first pyramid stands for all of them: if it is there, the others must be too, or
        // reading fails.
        if (element.has("Pyramid_0_0")) {
            TRY(makeList<zPoint3d32f>(corners));
            describeCorners(element, settings, corners);
            if (element.status != 1) return 0;
        }
        // Must come before the move, which empties the local list. Without corners in the file,
        // the flag is cleared and the body's old corners are dropped.
        body->cornersAreMeasured = corners && !areSame(corners, nominal);
        body->corners = std::move(corners);
    }
    body->settings = settings;
    return 1;
}
