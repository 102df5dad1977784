// The lists of files and folders from which the host chooses. The settings say which ones a job has.
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementIO.h"
#include "InputManage/RVOElementInputDirs.h"
#include "Platform/Class.h"

namespace {

constexpr z32s textTables = RvoInputFileType_Csv | RvoInputFileType_Txt;
constexpr z32s surfacesAndImages = 0x1FFFF & ~(textTables | RvoInputFileType_Xml | RvoInputFileType_Pro);

zResult drop(RvoElement* element, Owned<RVOElementInputFiles>& files) {
    if (files && element->SurfaceData)
        TRY(RVOElementInputFiles_DetachInput(files, element->SurfaceData)); // it may still read the last file
    files.reset();
    return 1;
}

zResult provide(RvoElement* element, Owned<RVOElementInputFiles>& files, z32s types, const char* folder) {
    if (!files) TRY(RVOElementInputFiles_Construct(files.out(), nullptr));
    TRY(RVOElementInputFiles_SetElementMapIO(files, element->ElementMapIO));
    TRY(RVOElementInputFiles_SetGlobalParams(files, element->GlobalParams));
    TRY(RVOElementInputFiles_SetInputFileType(files, types));
    return RVOElementInputFiles_SetDataPath(files, folder);
}

}

zResult RvoElement_CreateInputFileList(RvoElement* element) {
    CHECK(element);
    enum Mode : z32s { none = 0, references = 2, inputs = 3 }; // others: what jobs have written
    RvoGlobalParams* const params = element->GlobalParams;
    const z32s mode = RvoGlobalParams_InputFileMode(params);
    if (mode <= none) return drop(element, element->InputFiles);
    if (!RvoGlobalParams_InputFileType(params))
        TRY(RvoGlobalParams_SetInputFileType(params, mode == references ? textTables : surfacesAndImages));
    return provide(element, element->InputFiles, RvoGlobalParams_InputFileType(params),
                   mode == references ? RvoGlobalParams_ReferencePath(params)
                   : mode == inputs   ? RvoGlobalParams_InputPath(params)
                                      : RvoGlobalParams_OutputPath(params));
}

zResult RvoElement_CreateTemplateFileList(RvoElement* element) {
    CHECK(element);
    RvoGlobalParams* const params = element->GlobalParams;
    if (!RvoGlobalParams_TemplateFileEnabled(params)) {
        TRY(drop(element, element->TemplateFiles));
        return RvoGlobalParams_SetTemplateFileType(params, 0);
    }
    if (!RvoGlobalParams_TemplateFileType(params))
        TRY(RvoGlobalParams_SetTemplateFileType(params, RvoInputFileType_Bcd));
    return provide(element, element->TemplateFiles, RvoGlobalParams_TemplateFileType(params),
                   RvoGlobalParams_TemplatePath(params));
}

zResult RvoElement_CreateCalibrationFileList(RvoElement* element) {
    CHECK(element);
    RvoGlobalParams* const params = element->GlobalParams;
    if (!RvoGlobalParams_SelectCalibFileEditable(params)) {
        TRY(drop(element, element->CalibrationFiles));
        return RvoGlobalParams_SetSelectCalibFile(params, 0, 0);
    }
    return provide(element, element->CalibrationFiles, RvoInputFileType_Xml,
                   RvoGlobalParams_SettingPath(params));
}

zResult RvoElement_CreateGroupFileDirs(RvoElement* element) {
    CHECK(element);
    RvoGlobalParams* const params = element->GlobalParams;
    Owned<RVOElementInputDirs>& folders = element->InputDirs;
    if (!RvoGlobalParams_GroupFilesEnabled(params)) {
        folders.reset();
        return 1;
    }
    if (!folders) TRY(RVOElementInputDirs_Construct(folders.out(), nullptr));
    TRY(RVOElementInputDirs_SetGlobalParams(folders, params));
    TRY(RVOElementInputDirs_SetSurface(folders, element->SurfaceData));
    TRY(RVOElementInputDirs_SetInputFileType(folders, RvoGlobalParams_GroupFilesType(params)));
    return RVOElementInputDirs_SetDataPath(folders, RvoGlobalParams_TemplatePath(params));
}
