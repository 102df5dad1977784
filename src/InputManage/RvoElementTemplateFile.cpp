#include "InputManage/RvoElementTemplateFile.h"

#include "Platform/Class.h"
#include "Utilities/Files/RvoFileNames.h"

struct RvoElementTemplateFile : zObject {
    zText256 folder = TOOLS_FOLDER "BcdJobs/";
    zText64 name = "";
    z32s number = 0;
};
DEFINE_CLASS(RvoElementTemplateFile)

zResult RvoElementTemplateFile_Construct(RvoElementTemplateFile** file, zAlloc* allocator) {
    return construct(file, allocator);
}

zResult RvoElementTemplateFile_LoadSurfaceCorner(RvoElementTemplateFile* file, void*) {
    CHECK(file);
    return 1;
}

zResult RvoElementTemplateFile_SaveSurfaceCorner(RvoElementTemplateFile* file, void*) {
    CHECK(file);
    return 1;
}
