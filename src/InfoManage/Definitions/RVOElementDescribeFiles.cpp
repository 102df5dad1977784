// The choices among files and folders, and the settings of the chosen ones.
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementIO.h"
#include "InfoManage/Definitions/RVOElementDescribe.h"
#include "InfoManage/Definitions/RVOElementDescribe.x.h"
#include "InfoManage/Definitions/RVOElementToolInfo.x.h"
#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "InputManage/RVOElementInputDirs.h"
#include "InputManage/RVOElementInputFiles.h"
#include "Platform/Class.h"

namespace {

zResult setUp(RvoElement* element, zResult (*create)(RvoElement*)) {
    element->GlobalParams = element->ElementMapIO->GlobalParams;
    return create(element);
}

// An unreadable folder has no files.
z32s scan(RVOElementInputFiles* files) {
    if (!files || RVOElementInputFiles_Setup(files) != 1) return 0;
    return RVOElementInputFiles_FileCount(files, 0);
}

// The position of -1 is that of the first option. A selection that isn't in the list any more counts as none.
z32s selected(z32s index, z32s count) { return index >= 0 && index < count ? index : -1; }

using SetChoice = zResult (*)(RvoElemDefine*, z32s, z32s);
zResult addFileChoice(RvoElement* element, RVOElementInputFiles* files, z32s index, SetChoice show) {
    Owned<RvoElemDefine> definition;
    TRY(RvoElemDefine_Construct(definition.out(), nullptr));
    TRY(show(definition, selected(index, RVOElementInputFiles_FileCount(files, 0)), 1));
    TRY(addNames(definition, "Use Default", files));
    return addDefinition(element->ElementMapIO->OrderMap, definition);
}

}

// ---- lists

zResult RvoElement_SetupInputFileList(RvoElement* element) {
    CHECK(element);
    element->ExternalFileCount = 0;
    TRY(setUp(element, RvoElement_CreateInputFileList));
    element->ExternalFileCount = scan(element->InputFiles);
    return 1;
}

zResult RvoElement_SetupTemplateFileList(RvoElement* element) {
    CHECK(element);
    TRY(setUp(element, RvoElement_CreateTemplateFileList));
    scan(element->TemplateFiles);
    return 1;
}

zResult RvoElement_SetupCalibrationFileList(RvoElement* element) {
    CHECK(element);
    TRY(setUp(element, RvoElement_CreateCalibrationFileList));
    scan(element->CalibrationFiles);
    return 1;
}

// The files are those of a folder that is chosen later.
zResult RvoElement_SetupGroupFileDirs(RvoElement* element) {
    CHECK(element);
    element->ExternalFileCount = 0;
    TRY(setUp(element, RvoElement_CreateGroupFileDirs));
    if (element->InputDirs) RVOElementInputDirs_Setup(element->InputDirs);
    return 1;
}

// ---- definitions

zResult RvoElement_AddInputFileParameter(RvoElement* element) {
    CHECK(element);
    RvoGlobalParams* params = element->GlobalParams;
    RVOElementInputFiles* files = element->InputFiles;
    zArrayList* list = element->ElementMapIO->OrderMap;
    const z32s count = RVOElementInputFiles_FileCount(files, 0);

    Owned<RvoElemDefine> definition;
    TRY(RvoElemDefine_Construct(definition.out(), nullptr));
    TRY(RvoElemDefine_SetInputFileNameList(definition, chosenIndex(files),
                                           RvoGlobalParams_InputFileMode(params), count > 0));
    TRY(addNames(definition, "Not Used", files));
    TRY(addDefinition(list, definition));
    if (!count) return 1;

    if (RvoGlobalParams_ReferenceDistanceEditable(params) && RVOElementInputFiles_UseReference(files)) {
        TRY(RvoElemDefine_Construct(definition.out(), nullptr));
        TRY(RvoElemDefine_SetDistanceOffset(definition, RVOElementInputFiles_ReferenceDistance(files),
                                            RvoGlobalParams_UnitMode(params, RvoUnitSlot_Length)));
        TRY(addDefinition(list, definition));
    }
    if (RvoGlobalParams_InverseHeightmapEditable(params) && RVOElementInputFiles_UseInvers(files)) {
        TRY(RvoElemDefine_Construct(definition.out(), nullptr));
        TRY(RvoElemDefine_SetInputFileUseInvers(definition, RVOElementInputFiles_PerformInvers(files)));
        TRY(addDefinition(list, definition));
    }
    return 1;
}

zResult RvoElement_AddInputDirParameter(RvoElement* element) {
    CHECK(element);
    RVOElementInputDirs* folders = element->InputDirs;
    zArrayList* list = element->ElementMapIO->OrderMap;
    const z32s count = RVOElementInputDirs_DirCount(folders);

    Owned<RvoElemDefine> definition;
    TRY(RvoElemDefine_Construct(definition.out(), nullptr));
    const z32s index = count ? selected(RVOElementInputDirs_CurrentDirIndex(folders), count) : -1;
    TRY(RvoElemDefine_SetInputDirNameList(definition, index, 0, count > 0));
    TRY(addNames(definition, "Selection", folders));
    TRY(addDefinition(list, definition));
    if (!folders) return 1;

    TRY(RvoElemDefine_Construct(definition.out(), nullptr));
    TRY(RvoElemDefine_SetDirFileCount(definition, 0, count > 0));
    return addDefinition(list, definition);
}

zResult RvoElement_AddTemplateFileParameter(RvoElement* element) {
    CHECK(element);
    zArrayList* list = element->ElementMapIO->OrderMap;
    const z64s before = zArrayList_Count(list);
    TRY(addSettings(element, list, templateName));
    if (zArrayList_Count(list) > before)
        TRY(RvoElemDefine_SetMode(itemsOf<RvoElemDefine*>(list)[before], RvoEditSlot_Suppressed));
    return addFileChoice(element, element->TemplateFiles,
                         RvoGlobalParams_TemplateFileIndex(element->GlobalParams),
                         RvoElemDefine_SetTemplateFileNameList);
}

zResult RvoElement_AddCalibrationFileParameter(RvoElement* element) {
    CHECK(element);
    RvoGlobalParams* params = element->GlobalParams;
    TRY(addFileChoice(element, element->CalibrationFiles, RvoGlobalParams_CalibFileIndex(params),
                      RvoElemDefine_SetCalibrationFileNameList));
    Owned<RvoElemDefine> definition;
    TRY(RvoElemDefine_Construct(definition.out(), nullptr));
    constexpr z32s alignmentStatus = 9;
    TRY(RvoElemDefine_SetInputFileParamsString(definition, RvoGlobalParams_CalibrationDateTime(params),
                                               alignmentStatus, 1));
    return addDefinition(element->ElementMapIO->OrderMap, definition);
}
