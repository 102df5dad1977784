#include "Polygonizing/RoundParts/RvoPolarProfiles.h"

#include "DataManage/OutputSlots.h"
#include "Platform/zFile.h"
#include "Polygonizing/RoundParts/PolarProfiles.x.h"
#include "Utilities/Maps/NoHeight.h"

DEFINE_POLAR_PROFILES(RvoPolarProfiles, true)

// Texts for a look at what was found. It does no harm when they can't be written.
template <class WriteLines> static void writeReport(const char* path, WriteLines&& writeLines) {
    Owned<zTextFile> file(zTextFile_Open(path, "wt"));
    if (file) writeLines(file);
}

zBool RvoPolarProfiles_ParallelUsed(RvoPolarProfiles* tool) {
    CHECK(tool);
    return tool->queue != nullptr;
}

zResult RvoPolarProfiles_BodyCenter(RvoPolarProfiles* tool) {
    CHECK(tool);
    if (!tool->isReady) return 0;
    tool->trackCentre();
    return 1;
}

zResult RvoPolarProfiles_CreateProfile(RvoPolarProfiles* tool) {
    CHECK(tool);
    if (!tool->isReady) return 0;
    if (!tool->waits()) tool->convert(tool->rowOf(tool->outputProfile), 1);
    return 1;
}

zResult RvoPolarProfiles_CreateIndexProfile(RvoPolarProfiles* tool, z32s profile) {
    CHECK(tool);
    if (!tool->isReady) return 0;
    tool->outputProfile = profile;
    tool->convert(tool->rowOf(profile), 1);
    return 1;
}

zResult RvoPolarProfiles_CreateProfileMap(RvoPolarProfiles* tool) {
    CHECK(tool);
    if (!tool->isReady) return 0;
    tool->convert(0, tool->rows);
    writeReport("c:\\temp\\center.txt", [&](zTextFile* file) {
        for (const PolarProfiles::Centre& centre : tool->centres)
            if (centre.points > 0)
                zTextFile_Printf(file, "%d\t%d\t%d\n", toInt32(centre.x), toInt32(centre.z),
                                 z32s(centre.points));
    });
    return 1;
}

zPoint16s* RvoPolarProfiles_OutputIndexProfile16s(RvoPolarProfiles* tool, z32s row) {
    CHECK(tool);
    zPoint16s* const cells = tool->outputRow(row);
    if (!cells) return nullptr;
    writeReport("c:\\temp\\profile.txt", [&](zTextFile* file) {
        for (z32s c = 0; c < tool->columns; ++c)
            if (cells[c].x != noHeight && cells[c].y != noHeight)
                zTextFile_Printf(file, "%d\t%d\n", cells[c].x, cells[c].y);
    });
    return cells;
}
