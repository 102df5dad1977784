/*
 * Lists the folders inside a data folder, lists the files of the selected one by type, and passes
 * its images on to the surface data. Setup finds the folders; selecting one by index fills the
 * file names, counts and path that the reading and the choice of outputs work from. So the data
 * path and the file types are set first, then comes Setup, then the selection, then the reading.
 */
#include "InputManage/RVOElementInputDirs.h"

#include "InputManage/InputFileKinds.h"
#include "Platform/Accessors.h"
#include "Platform/Class.h"
#include "Platform/zFile.h"
#include "Utilities/Files/RvoFileNames.h"

namespace {

// The flags that addFiles lets through: a type requested beyond these is masked out there, so its
// files are neither named nor counted.
constexpr z32s listedTypes = RvoInputFileType_Omc | RvoInputFileType_Bmp | RvoInputFileType_Zdat |
                             RvoInputFileType_Sur | RvoInputFileType_Pcfs | RvoInputFileType_Hmfs |
                             RvoInputFileType_Png | RvoInputFileType_Jpg | RvoInputFileType_Tiff;
constexpr z32s imageTypes = RvoInputFileType_Bmp | RvoInputFileType_Zdat | RvoInputFileType_Png |
                            RvoInputFileType_Jpg | RvoInputFileType_Tiff;

// What RVOElementInputDirs_Assign copies.
struct InputFolderSettings {
    z32s DirCount = 0;
    z32s TypeCounts[inputFileTypes] = {};
    z32s InputFileType = 0;
};

}

struct RVOElementInputDirs : zObject, InputFolderSettings {
    RvoGlobalParams* GlobalParams = nullptr;
    RvoElementMapIO* ElementMapIO = nullptr;
    RVOElementSurfaceData* Surface = nullptr;

    zText256 DataPath = TOOLS_FOLDER "Inputs/";
    Owned<zArrayList> DirNames; // of zText64

    z32s CurrentDirIndex = -1;
    zText256 CurrentDirPath = "";
    z32s FileCount = 0;
    Owned<zArrayList> FileNames; // of zText64

    zText256 PathName = ""; // of the file read last
    Owned<zImage> Image;

    RVOElementInputDirs& all() { return *this; }
};
DEFINE_CLASS(RVOElementInputDirs)

// ---- settings

#define GET(Type, Name, field) DEFINE_GET_AS(RVOElementInputDirs, all(), Type, Name, field)
#define PUT(Type, Name) DEFINE_PUT_AS(RVOElementInputDirs, all(), Type, Name, Name)
PUT(RvoGlobalParams*, GlobalParams)
PUT(RvoElementMapIO*, ElementMapIO)
PUT(zText256, DataPath)
PUT(z32s, InputFileType)
GET(z32s, DirCount, DirCount)
GET(z32s, CurrentDirIndex, CurrentDirIndex)
GET(zArrayList*, DirNameList, DirNames)
GET(zImage*, Imgage, Image)
GET(zText256, PathName, PathName)

DEFINE_SETTER(RVOElementInputDirs, Surface, RVOElementSurfaceData*, Surface);

// ---- the object

zResult RVOElementInputDirs_Construct(RVOElementInputDirs** folders, zAlloc* allocator) {
    return construct(folders, allocator);
}

zResult RVOElementInputDirs_Assign(RVOElementInputDirs* folders, RVOElementInputDirs* source) {
    CHECK(folders, source);
    // The cast keeps the assignment to the base part, so links, DataPath, name lists and the
    // selection of the target stay as they are.
    static_cast<InputFolderSettings&>(*folders) = *source;
    // DirCount is the source's at this point; Setup replaces it with the count for this object's
    // own DataPath.
    return folders->DirCount > 0 ? RVOElementInputDirs_Setup(folders) : 1;
}

// ---- folders and their files

zResult RVOElementInputDirs_Setup(RVOElementInputDirs* folders) {
    CHECK(folders);
    // Zeroed first, so a data folder that is missing or can't be listed counts as one without
    // folders, not as a failure.
    folders->DirCount = 0;
    if (!zDirectory_Exists(folders->DataPath)) return 1;
    zText64 selected = "";
    // The name is copied before makeList renews the list it comes from.
    if (const char* name = RVOElementInputDirs_DirName(folders, folders->CurrentDirIndex))
        TRY(zStrCopy(selected, sizeof selected, name));
    TRY(makeList<zText64>(folders->DirNames));
    OwnedWithItems<zArrayList> listing;
    TRY(makeList<zString*>(listing));
    if (zDirectory_ListDirectories(folders->DataPath, listing) != 1) return 1;
    for (const zString* name : itemsOf<zString*>(listing.get()))
        TRY(addShortName(folders->DirNames, zString_Text(name)));
    folders->DirCount = z32s(zArrayList_Count(folders->DirNames));
    if (!*selected) return 1;
    // others may have come or gone
    z32s& index = folders->CurrentDirIndex;
    // Searches from the end, so a folder that is gone leaves -1, the value for no selection. With
    // a, b, c and c selected, index 2 becomes 1 when b vanishes, and -1 when c does.
    for (index = folders->DirCount - 1; index >= 0; --index)
        if (zStrEquals(shortName(folders->DirNames, index), selected)) break;
    return 1;
}

const char* RVOElementInputDirs_DirName(RVOElementInputDirs* folders, z32s index) {
    CHECK(folders);
    return shortName(folders->DirNames, index);
}

zResult RVOElementInputDirs_SetCurrentDirIndex(RVOElementInputDirs* folders, z32s index) {
    CHECK(folders);
    folders->CurrentDirIndex = index;
    // The old count goes along by value, as UpdateFileList sets the field to 0 before it compares.
    return RVOElementInputDirs_UpdateFileList(folders, folders->FileCount);
}

static zResult addFiles(RVOElementInputDirs* folders, const zArrayList* listing) {
    for (const zString* file : itemsOf<zString*>(listing)) {
        const InputFileKind* const kind =
            findInputFileKind(zString_Text(file), folders->InputFileType & listedTypes);
        if (!kind) continue;
        TRY(addShortName(folders->FileNames, zString_Text(file)));
        countFile(folders->TypeCounts, *kind);
    }
    // Set last, from the list itself: should adding a name fail, the count stays 0 as
    // UpdateFileList left it, and ReadImgage rejects every index.
    folders->FileCount = z32s(zArrayList_Count(folders->FileNames));
    return 1;
}

zResult RVOElementInputDirs_UpdateFileList(RVOElementInputDirs* folders, z32s previousCount) {
    CHECK(folders);
    folders->FileCount = 0;
    std::fill_n(folders->TypeCounts, inputFileTypes, 0);
    if (folders->CurrentDirIndex >= 0 && folders->CurrentDirIndex < folders->DirCount) {
        OwnedWithItems<zArrayList> listing;
        TRY(makeList<zString*>(listing));
        TRY(makeList<zText64>(folders->FileNames));
        // ReadImgage joins file names to this path later, so it has to belong to the same folder
        // as FileNames.
        TRY(zPath_Combine(folders->CurrentDirPath, sizeof folders->CurrentDirPath, folders->DataPath,
                          shortName(folders->DirNames, folders->CurrentDirIndex)));
        if (zDirectory_ListFiles(folders->CurrentDirPath, listing) != 1) return 1;
        TRY(addFiles(folders, listing));
    }
    if (folders->FileCount == previousCount || !folders->GlobalParams) return 1;
    return RvoGlobalParams_SetUpdated(folders->GlobalParams, 1);
}

z32s RVOElementInputDirs_CurrentFileCount(RVOElementInputDirs* folders, z32s type) {
    CHECK(folders);
    return countOfType(folders->TypeCounts, folders->FileCount, type & listedTypes ? type : 0);
}

zResult RVOElementInputDirs_SetOutputSufaceType(RVOElementInputDirs* folders) {
    CHECK(folders);
    const bool usesArrays = RvoGlobalParams_EnableUseArrayedData(folders->GlobalParams);
    z32s images = 0;
    // imageTypes is no smaller than its highest flag, so doubling from 1 reaches them all; bits of
    // other types are passed over.
    for (z32s type = 1; type <= imageTypes; type *= 2)
        if (type & imageTypes) images += RVOElementInputDirs_CurrentFileCount(folders, type);
    // Images go before point clouds, and one image needs no array: 3 Bmp and 2 Png files with
    // arrays in use give ArrayedImage, a lone Bmp gives Image.
    if (images > 0)
        return selectImportOutput(folders->GlobalParams, usesArrays && images > 1
                                                             ? RvoSurfaceOutputType_ArrayedImage
                                                             : RvoSurfaceOutputType_Image);
    if (RVOElementInputDirs_CurrentFileCount(folders, RvoInputFileType_Pcfs) == 0) return 1;
    return selectImportOutput(folders->GlobalParams, RvoSurfaceOutputType_PointCloud);
}

// ---- images

z32s RVOElementInputDirs_ReadImgage(RVOElementInputDirs* folders, z32s index, z32s keep) {
    CHECK(folders);
    // Dropped before anything can fail, so that after a failure Image doesn't show an earlier
    // file.
    folders->Image.reset();
    if (index < 0 || index >= folders->FileCount) return 0;
    const char* const name = shortName(folders->FileNames, index);
    if (zPath_Combine(folders->PathName, sizeof folders->PathName, folders->CurrentDirPath, name) != 1)
        return 0;
    z32s isRead = 1;
    // Listed types without an image, such as Omc or Pcfs, skip the reading: isRead stays 1 and
    // Image null.
    if (!findInputFileKind(name, listedTypes & ~imageTypes))
        isRead =
            readInputImage(folders->Image, folders->PathName, folders->GlobalParams, folders->Surface) == 1;
    if (!folders->Surface || keep) return isRead;
    // Also without an image: the one before would be taken for this one.
    const zResult status =
        RVOElementSurfaceData_SetCameraOutputImage(folders->Surface, folders->Image.release(), 0, 1);
    return isRead && status == 1;
}

// Files that can't be read are left out.
static zResult addImages(RVOElementInputDirs* folders) {
    TRY(RVOElementSurfaceData_ResetArrayedDataItem(folders->Surface));
    for (z32s i = 0; i < folders->FileCount; ++i) {
        // keep is 1, so the image doesn't become the output image of camera 0 on its way into the
        // array.
        if (!RVOElementInputDirs_ReadImgage(folders, i, 1)) continue;
        RvoArrayedDataItem item;
        item.image = folders->Image;
        TRY(RVOElementSurfaceData_AddArrayedDataItem(folders->Surface, &item));
        // Given up after the item has been added; if adding fails, Image still owns it.
        folders->Image.release();
    }
    return 1;
}

// The index moves on after a damaged file, too: it would hold up all that follow.
static zResult readNextImage(RVOElementInputDirs* folders) {
    if (folders->FileCount < 1) return 1;
    // FileCount is above 0 here, so the division is defined. With 5 files, frame 7 reads file 2
    // and stores 3; after file 4 the stored 5 wraps to 0. A negative frame index can give a
    // negative remainder, such as -3 for -3 % 5, which the next line turns away.
    const z32s index = RvoGlobalParams_FrameIndex(folders->GlobalParams) % folders->FileCount;
    if (index < 0) return 1;
    RVOElementInputDirs_ReadImgage(folders, index, 0);
    return RvoGlobalParams_SetFrameIndex(folders->GlobalParams, index + 1);
}

zResult RVOElementInputDirs_ReadArrayedImgages(RVOElementInputDirs* folders) {
    CHECK(folders);
    if (!folders->Surface) return 1;
    const z32s slots = RvoGlobalParams_UsedSurfaceOutputCount(folders->GlobalParams);
    for (z32s slot = 0; slot < slots; ++slot) {
        const z32s output = RVOElementSurfaceData_SurfaceOutMode(folders->Surface, slot);
        if (output == RvoSurfaceOutputType_ArrayedImage) TRY(addImages(folders));
        if (output == RvoSurfaceOutputType_Image) TRY(readNextImage(folders));
    }
    return 1;
}
