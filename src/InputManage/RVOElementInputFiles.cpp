/*
 * Lists the files of a data folder by type, keeps one of them selected and switches on the job's
 * outputs that suit it. Setup fills two lists in step, full names and short ones, and reports the
 * result to the global parameters. Selecting by index derives path, file type and data type from
 * the full name and ends with the choice of outputs; a FileType of 0 stands for no selection.
 * DataPath and InputFileType have to be set before Setup.
 */
#include "InputManage/RVOElementInputFiles.x.h"

#include "Platform/Accessors.h"
#include "Platform/Class.h"
#include "Platform/zFile.h"

DEFINE_CLASS(RVOElementInputFiles)

// ---- settings

#define GET(Type, Name, field) DEFINE_GET_AS(RVOElementInputFiles, all(), Type, Name, field)
#define PUT(Type, Name) DEFINE_PUT_AS(RVOElementInputFiles, all(), Type, Name, Name)
#define SET(Type, Name) GET(Type, Name, Name) PUT(Type, Name)
PUT(RvoGlobalParams*, GlobalParams)
PUT(RvoElementMapIO*, ElementMapIO)
PUT(zText256, DataPath)
PUT(z32s, InputFileType)
PUT(z32s, FileIndexMode)
PUT(z32s, StressTestMode)
PUT(z32s, UseSimulator)
SET(z32s, UseReference)
SET(z32s, PerformInvers)
SET(z64f, ReferenceDistance)
GET(z32s, UseInvers, UseInvers)
GET(z32s, FileType, FileType)
GET(z32s, CurrentFileIndex, CurrentFileIndex)
GET(z32s, MaxFrameCount, FrameCount)
GET(zText256, PathName, PathName)
GET(zArrayList*, FileNameList, ShortNames)

zResult RVOElementInputFiles_SetUseInvers(RVOElementInputFiles* files, z32s on) {
    CHECK(files);
    files->UseInvers = on;
    // Without the option the choice goes too, and switching the option on again doesn't bring it
    // back.
    if (!on) files->PerformInvers = 0;
    return 1;
}

zResult RVOElementInputFiles_SetSimulator(RVOElementInputFiles* files, RvoSimulator* simulator) {
    CHECK(files);
    files->Simulator = simulator;
    if (!simulator) files->UseSimulator = 0;
    return 1;
}

DEFINE_SETTER(RVOElementInputFiles, CurrentFrameNumber, z32s, CurrentFrame);

// ---- the object

zResult RVOElementInputFiles_Construct(RVOElementInputFiles** files, zAlloc* allocator) {
    return construct(files, allocator);
}

zResult RVOElementInputFiles_Assign(RVOElementInputFiles* files, RVOElementInputFiles* source) {
    CHECK(files, source);
    static_cast<InputFileSettings&>(*files) = *source;
    return files->FileCount > 0 ? RVOElementInputFiles_Setup(files) : 1;
}

// ---- the listing

static const char* fullName(const RVOElementInputFiles* files, z32s index) { // or null
    // The smaller of the two counts is the limit, as CheckFileName takes FileCount from ShortNames
    // rather than from Names. Outside it the result is null, which selectFile takes for no file.
    const auto names = itemsOf<zString*>(files->Names.get());
    return index >= 0 && index < std::min<z64s>(files->FileCount, names.count) ? zString_Text(names[index])
                                                                               : nullptr;
}

// Which calibration file of the list is the configured one, and whether all files can take part in a stress
// test: a job can only go through files of one type that holds scans.
static zResult reportListing(RVOElementInputFiles* files) {
    RvoGlobalParams* const params = files->GlobalParams;
    const auto countOf = [&](z32s type) { return RVOElementInputFiles_FileCount(files, type); };
    if (files->FileCount > 0) {
        bool areAlike = false;
        // One type has to make up the whole list: 4 Omc files give true, 3 Omc and 1 Xml give
        // false, since no count equals 4.
        for (const z32s type :
             {RvoInputFileType_Omc, RvoInputFileType_Pcd, RvoInputFileType_Zdat, RvoInputFileType_Sur,
              RvoInputFileType_Pcfs, RvoInputFileType_Hmfs, RvoInputFileType_Pro})
            areAlike = areAlike || countOf(type) == files->FileCount;
        TRY(RvoGlobalParams_SetStressTestEditable(params, areAlike));
    }
    if (countOf(RvoInputFileType_Xml) < 1) return 1;

    zText256 configured = "";
    if (RvoGlobalParams_CalibFileExists(params))
        TRY(zPath_BaseName(configured, sizeof configured, RvoGlobalParams_CalibFileName(params)));
    // position counts the Xml files, i all files: with Xml files at 1 and 3 of the list and the
    // one at 3 configured, found becomes 1. It stays -1 when the configured file isn't among them.
    z32s found = -1, position = 0;
    for (z32s i = 0; i < files->FileCount && found < 0; ++i) {
        if (!findInputFileKind(fullName(files, i), RvoInputFileType_Xml)) continue;
        if (zStrCompareLower(fullName(files, i), configured) == 0) found = position;
        ++position;
    }
    TRY(RvoGlobalParams_SetCalibFileCount(params, countOf(RvoInputFileType_Xml)));
    return RvoGlobalParams_SetCalibFileIndex(params, found);
}

zResult RVOElementInputFiles_Setup(RVOElementInputFiles* files) {
    CHECK(files);
    // Cleared first, so a folder that is missing or can't be listed ends as an empty one, with
    // success.
    files->FileCount = files->FrameCount = 0;
    std::fill_n(files->TypeCounts, inputFileTypes, 0);
    if (!zDirectory_Exists(files->DataPath)) return 1;
    TRY(makeList<zText64>(files->ShortNames));
    TRY(makeList<zString*>(files->Names));
    OwnedWithItems<zArrayList> listing;
    TRY(makeList<zString*>(listing));
    if (zDirectory_ListFiles(files->DataPath, listing) != 1) return 1;
    // Counts files of every type, before the filter below, because DirectoryChangeState compares
    // it with an unfiltered listing.
    files->ListedCount = zArrayList_Count(listing);
    if (files->FirstListedCount < 0) files->FirstListedCount = files->ListedCount;

    for (zString*& name : itemsOf<zString*>(listing.get())) {
        const InputFileKind* const kind = findInputFileKind(zString_Text(name), files->InputFileType);
        if (!kind) continue;
        TRY(zArrayList_Add(files->Names, &name));
        // Names has the pointer now. Nulling it in the listing keeps the listing, which owns its
        // items, from freeing this one too; the names of skipped files stay there and go with it.
        const zString* const added = std::exchange(name, nullptr);
        TRY(addShortName(files->ShortNames, zString_Text(added)));
        countFile(files->TypeCounts, *kind);
    }
    files->FileCount = z32s(zArrayList_Count(files->ShortNames));
    // Others may have come or gone since a file was selected.
    const z32s selected =
        files->FileType ? RVOElementInputFiles_GetCurrentFileIndex(files, files->PathName) : -1;
    // The same file at a new place: if file 0 vanishes, index 2 becomes 1. The frame and
    // isChosenAnew stay untouched, and a file that is no longer listed leaves the index as it was.
    if (selected >= 0) files->CurrentFileIndex = selected;
    return files->GlobalParams ? reportListing(files) : 1;
}

zResult RVOElementInputFiles_DirectoryChangeState(RVOElementInputFiles* files, z32s* state) {
    CHECK(files);
    if (!state) return zFailure_BadArgument;
    OwnedWithItems<zArrayList> listing;
    TRY(makeList<zString*>(listing));
    TRY(zDirectory_ListFiles(files->DataPath, listing));
    // Compared by number alone, with the last listing first: after 5 files at the first Setup and
    // 7 at the last, 7 now give 1, while 5 or 8 give 2.
    const z64s count = zArrayList_Count(listing);
    *state = count != files->ListedCount ? 2 : count != files->FirstListedCount;
    return 1;
}

z32s RVOElementInputFiles_FileCount(RVOElementInputFiles* files, z32s type) {
    CHECK(files);
    return countOfType(files->TypeCounts, files->FileCount, type);
}

const char* RVOElementInputFiles_FileName(RVOElementInputFiles* files, z32s index) {
    CHECK(files);
    return shortName(files->ShortNames, index);
}

z32s RVOElementInputFiles_GetCurrentFileIndex(RVOElementInputFiles* files, const char* path) {
    CHECK(files);
    zText256 wanted;
    if (zPath_BaseName(wanted, sizeof wanted, path) != 1) return -1;
    for (z32s i = 0; i < files->FileCount; ++i) {
        const char* const name = fullName(files, i);
        if (name && zStrCompareLower(name, wanted) == 0) return i;
    }
    return -1;
}

// ---- the selected file

// The kind of a file of the folder, whose path becomes the current one. Null for a file that isn't there.
static zResult usePath(RVOElementInputFiles* files, const char* name, const InputFileKind*& kind) {
    TRY(zPath_Combine(files->PathName, sizeof files->PathName, files->DataPath, name));
    // -1 has all flags set, so files of types left out of InputFileType can be chosen by name too.
    kind = zFile_Exists(files->PathName) ? findInputFileKind(name, -1) : nullptr;
    files->FileType = kind ? kind->type : 0;
    return 1;
}

static zResult selectFile(RVOElementInputFiles* files) {
    files->isChosenAnew = true;
    files->CurrentFrame = 0;
    files->FrameTime = 0;
    // Stays 0 if a step below fails or finds no file, so that an older type isn't taken for the
    // new choice.
    files->FileType = 0;
    const char* const name = fullName(files, files->CurrentFileIndex);
    if (!name) {
        files->DataType = RvoInputDataType_None;
        return 1;
    }
    const InputFileKind* kind = nullptr;
    TRY(usePath(files, name, kind));
    if (!kind) files->DataType = RvoInputDataType_None;
    // A kind with a dataType of 0 leaves the earlier DataType in force, and the outputs are chosen
    // by that.
    if (kind && kind->dataType) files->DataType = kind->dataType;
    return RVOElementInputFiles_UpdateOutputSwitches(files);
}

zResult RVOElementInputFiles_SetCurrentFileIndex(RVOElementInputFiles* files, z32s index) {
    CHECK(files);
    files->CurrentFileIndex = index;
    return selectFile(files);
}

zResult RVOElementInputFiles_SetNextFileIndex(RVOElementInputFiles* files) {
    CHECK(files);
    const z32s count = files->FileCount;
    // Wraps at the end: of 3 files, index 2 gives 3 % 3 = 0. The sum is made in 64 bits because
    // the largest z32s plus 1 would overflow. An empty list selects index 0, which finds no file.
    return RVOElementInputFiles_SetCurrentFileIndex(
        files, count > 0 ? z32s((z64s(files->CurrentFileIndex) + 1) % count) : 0);
}

zResult RVOElementInputFiles_SetCurrentFileName(RVOElementInputFiles* files, const char* name) {
    CHECK(files);
    files->FileType = 0;
    files->isChosenAnew = true;
    const InputFileKind* kind = nullptr;
    // Goes past selectFile, so the index, DataType and outputs stay. Null ends here with FileType
    // 0, thus with no file selected.
    return name ? usePath(files, name, kind) : 1;
}

zBool RVOElementInputFiles_PathNameExists(RVOElementInputFiles* files) {
    CHECK(files);
    return zFile_Exists(files->PathName);
}

zResult RVOElementInputFiles_CheckFileName(RVOElementInputFiles* files) {
    CHECK(files);
    if (!files->GlobalParams || !RvoGlobalParams_StartStressTest(files->GlobalParams)) return 1;
    files->FileCount = z32s(zArrayList_Count(files->ShortNames));
    return RVOElementInputFiles_SetNextFileIndex(files);
}

// 0 stands for a data type without an output of its own. The sensor types depend on usesArrays:
// SensorHeights gives ArrayedHeightmap with arrays, but Transformed, like plain Heights, without.
static z32s outputFor(z32s dataType, bool usesArrays) {
    switch (dataType) {
    case RvoInputDataType_Heights:
    case 5:
        return RvoSurfaceOutputType_Transformed;
    case RvoInputDataType_Points:
    case 6:
        return RvoSurfaceOutputType_PointCloud;
    case RvoInputDataType_Mesh:
    case 11:
        return RvoSurfaceOutputType_Mesh;
    case RvoInputDataType_Image:
        return RvoSurfaceOutputType_Image;
    case RvoInputDataType_Profile:
        return RvoSurfaceOutputType_TransformedProfile;
    case RvoInputDataType_SensorHeights:
        return usesArrays ? RvoSurfaceOutputType_ArrayedHeightmap : RvoSurfaceOutputType_Transformed;
    case RvoInputDataType_SensorPoints:
        return usesArrays ? RvoSurfaceOutputType_ArrayedRawSurface : RvoSurfaceOutputType_PointCloud;
    default:
        return 0;
    }
}

zResult RVOElementInputFiles_UpdateOutputSwitches(RVOElementInputFiles* files) {
    CHECK(files);
    const bool usesArrays = RvoGlobalParams_EnableUseArrayedData(files->GlobalParams);
    // Goes by DataType, so selectFile sets that first; after a change of the arrays option this
    // has to be called again.
    return selectImportOutput(files->GlobalParams, outputFor(files->DataType, usesArrays));
}
