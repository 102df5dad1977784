// What the element reads from, or passes on to, the objects that it holds.
#include "ElementTree/RVOElement.x.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElementIO.h"
#include "ElementTree/RVOelementRecording.h"
#include "InfoManage/Definitions/RvoElemDefine.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "Platform/Class.h"

// ---- a value that is there, or comes from an object that always is

#define READ(Type, Name, value)                                                                              \
    Type RvoElement_##Name(RvoElement* element) {                                                            \
        CHECK(element);                                                                                      \
        return value;                                                                                        \
    }
READ(z32s, VersionNumber, element->VersionNumber)
READ(z32s, StressTestCount, element->StressTestCount)
READ(z32s, AnchorEnabled, element->AnchorEnabled)
READ(z32s, ExternalFileCount, element->ExternalFileCount)
READ(z32s, UseBcdFile, element->ExternalBcd || element->BcdUsed)
READ(z32s, HasExternal, element->ExternalBcd || element->BcdUsed || element->ExternalFileLoaded)

READ(RvoElementMapIO*, ElementMapIO, element->ElementMapIO)
READ(zArrayList*, ElementMap, RvoElementMapIO_ElementMap(element->ElementMapIO))
READ(zArrayList*, FeatureMap, RvoElementMapIO_FeatureMap(element->ElementMapIO))
READ(RvoGlobalParams*, GlobalParams, element->GlobalParams)
READ(RvoPalette*, Palette, element->Palette)

READ(zResult, ClearSelectedItems, RvoElementMapIO_ClearSelectedItems(element->ElementMapIO))
READ(zArrayList*, SelectedItems, RvoElementMapIO_SelectedItems(element->ElementMapIO))
READ(RvoElementItem*, ActiveItem, RvoElementMapIO_ActiveElement(element->ElementMapIO))

READ(z32s, CheckStartEnabled, RvoGlobalParams_StartEenabled(element->GlobalParams))
READ(z32s, StartStressTest, RvoGlobalParams_StartStressTest(element->GlobalParams))
READ(z32s, RecordingState, RvoGlobalParams_ProfileRecordingState(element->GlobalParams))
READ(z32s, ProfileRecorderState, RvoGlobalParams_ProfileRecordingState(element->GlobalParams))
READ(z32s, UseMultiInstances, RvoGlobalParams_UseMultiInstances(element->GlobalParams))
READ(const char*, ApplicationName, RvoGlobalParams_AppName(element->GlobalParams))
READ(z32s, UseTimeMeasurement, RvoGlobalParams_TimeMeasurement(element->GlobalParams))
READ(const char*, SettingPath, RvoGlobalParams_SettingPath(element->GlobalParams))
READ(const char*, OutputPath, RvoGlobalParams_OutputPath(element->GlobalParams))
READ(const char*, ReportPath, RvoGlobalParams_ReportPath(element->GlobalParams))
READ(z32s, UseRegion3dMode, RvoGlobalParams_UseRegion3dMode(element->GlobalParams))
READ(z32s, SensorIndex, RvoGlobalParams_ActiveSensor(element->GlobalParams))

#define WRITE(Name, set)                                                                                     \
    zResult RvoElement_##Name(RvoElement* element, z32s value) {                                             \
        CHECK(element);                                                                                      \
        return set(element->GlobalParams, value);                                                            \
    }
WRITE(SetRecordingState, RvoGlobalParams_SetProfileRecordingState)
WRITE(SetProfileRecorderState, RvoGlobalParams_SetProfileRecordingState)
WRITE(SetStartStressTest, RvoGlobalParams_SetStartStressTest)
WRITE(SetLanguageCode, RvoGlobalParams_SetLanguageIndex)
WRITE(SetLanguageIndex, RvoGlobalParams_SetLanguageIndex)

zResult RvoElement_SetSensorCount(RvoElement* element, z32s count, z32s maximum, z32s editable) {
    CHECK(element);
    return RvoGlobalParams_SetSensorCountEdit(element->GlobalParams, count, maximum, editable);
}

zResult RvoElement_AddSelectedItem(RvoElement* element, RvoElementItem* item) {
    CHECK(element);
    return RvoElementMapIO_AddSelectedItem(element->ElementMapIO, item);
}

zResult RvoElement_AddSelectedItemIndex(RvoElement* element, z32s index) {
    CHECK(element);
    return RvoElementMapIO_AddSelectedItemIndex(element->ElementMapIO, index);
}

DEFINE_SETTER(RvoElement, MainTransformItem, RvoElementItem*, MainTransformItem);

const char* RvoElement_CalibrationCoreName(RvoElement* element) {
    if (RvoElement_CheckCalibrationCoreName(element) != 1) return "";
    return RvoGlobalParams_CalibCoreName(element->GlobalParams);
}

// ---- objects that are made when they are asked for

RvoJobQueue* RvoElement_JobQueue(RvoElement* element) {
    CHECK(element);
    if (!element->JobQueue) RvoElement_SetupjobQueue(element);
    return element->JobQueue;
}

RVOElementSurfaceData* RvoElement_SurfaceData(RvoElement* element) {
    CHECK(element);
    if (!element->SurfaceData) RvoElement_SetupSurfaceData(element);
    return element->SurfaceData;
}

RvoElemDefine* RvoElement_Define(RvoElement* element, z32s option) {
    CHECK(element);
    if (RvoElemDefine_Construct(element->Define.out(), nullptr) != 1) return nullptr;
    RvoElemDefine_SetExternalOption(element->Define, z32u(option));
    return element->Define;
}

// ---- the surface data, which may not be there yet

#define SURFACE(Type, Name, absent, value, ...)                                                              \
    Type RvoElement_##Name(RvoElement* element __VA_OPT__(, ) __VA_ARGS__) {                                 \
        CHECK(element);                                                                                      \
        RVOElementSurfaceData* const surface = element->SurfaceData;                                         \
        return surface ? value : absent;                                                                     \
    }
constexpr zPoint3d64f noScale = {1, 1, 1}, noOffset = {};
SURFACE(z32s, InputDataType, 1, RVOElementSurfaceData_DataType(surface))
SURFACE(z32s, ErrorCode, 0, RVOElementSurfaceData_ErrorCode(surface))
SURFACE(zResult, SetDebugMode, 1, RVOElementSurfaceData_SetDebugMode(surface, mode), z32s mode)
SURFACE(zResult, SetUseFixParameter, 1, RVOElementSurfaceData_SetUseFixParams(surface, used), z32s used)
SURFACE(z32s, SurfaceOutMode, 0, RVOElementSurfaceData_SurfaceOutMode(surface, 0))
SURFACE(zArray2*, SurfaceOutputMap, nullptr, RVOElementSurfaceData_SurfaceOutputMap(surface, slot), z32s slot)
SURFACE(zPoint3d64f, OutputScale, noScale, RVOElementSurfaceData_OutputScale(surface, slot), z32s slot)
SURFACE(zPoint3d64f, OutputOffset, noOffset, RVOElementSurfaceData_OutputOffset(surface, slot), z32s slot)
SURFACE(zPoint3d64f, OutputSurfaceOffset, noOffset, RVOElementSurfaceData_OutputOffset(surface, slot),
        z32s slot)

zResult RvoElement_SetInputDataType(RvoElement* element, z32s type) {
    CHECK(element);
    TRY(prepareInput(element));
    return RVOElementSurfaceData_SetDataType(element->SurfaceData, type);
}

zResult RvoElement_TransformMatrix(RvoElement* element, z64f* matrix) {
    CHECK(element);
    if (!element->SurfaceData || !matrix) return 0;
    RvoElementItem* item = RVOElementSurfaceData_TransItem(element->SurfaceData);
    if (!item || !RvoElementItem_IsMeasured(item)) return 0;
    return zMemCopy(matrix, &element->TransformMatrix, sizeof element->TransformMatrix);
}

// ---- hints, and what has no answer any more

const char* RvoElement_ElementHint(RvoElement*, z32s command) {
    return RvoElementItem_DefaultCommandHint(command);
}
const char* RvoElement_FeatureHint(RvoElement*, z32s) { return ""; }
const char* RvoElement_TeModelInfo(RvoElement*, z32s) { return ""; }
z32s RvoElement_GetFormStringTable(RvoElement*, z32s, z32s, z32s) { return 0; }
const char* RvoElement_GetFormString(RvoElement*, z32s) { return ""; }
zResult RvoElement_SetupFormTable(RvoElement*) { return 1; }
zResult RvoElement_ClearFormTable(RvoElement*) { return 1; }
const char* RvoElement_GetTransString(RvoElement*, z32s, z32s) { return nullptr; }
