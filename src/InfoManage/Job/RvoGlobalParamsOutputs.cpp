// The surfaces, profiles and features that a job hands to the host.
#include "InfoManage/Job/JobOutputs.h"
#include "InfoManage/Job/RvoGlobalParams.x.h"

#include "Platform/Class.h"

// ---- surface outputs

namespace {

struct Output {
    RvoSurfaceOutputType type;
    const char *name, *label;
    z32s (*used)(RvoGlobalParams*);
    z32s (*editable)(RvoGlobalParams*);
};

// In the host's order. The names of the two profiles that look exchanged are those that hosts know.
// clang-format off
#define SWITCH(Name) RvoGlobalParams_##Name, RvoGlobalParams_##Name##Editable
#define USED(Name) RvoGlobalParams_##Name##Used, RvoGlobalParams_##Name##Editable
const Output outputs[] = {
    {RvoSurfaceOutputType_ArrayedHeightmap, "ArrayedHeightmap", "Arrayed Heightmaps", SWITCH(UseArrayedHeightmap)},
    {RvoSurfaceOutputType_ArrayedRawSurface, "ArrayedRawSurface", "Arrayed Raw Surfaces", SWITCH(UseArrayedRawSurface)},
    {RvoSurfaceOutputType_Image, "Image", "Image", SWITCH(UseSurfaceOutputBmp)},
    {RvoSurfaceOutputType_ArrayedImage, "ArrayedImage", "Arrayed Images", SWITCH(UseArrayedOutputBmp)},
    {RvoSurfaceOutputType_Transformed, "TransformedSurface", "Transformed Surface", USED(SurfaceOutputTrans)},
    {RvoSurfaceOutputType_Processed, "ProcessedSurface", "Processed Surface", USED(SurfaceOutputCorr)},
    {RvoSurfaceOutputType_Function, "FunctionSurface", "Fit Surface", USED(SurfaceOutputFunc)},
    {RvoSurfaceOutputType_Difference, "DifferenceSurface", "Difference Surface", USED(SurfaceOutputDiff)},
    {RvoSurfaceOutputType_Mask, "MaskSurface", "Segmentation Surface", USED(SurfaceOutputMask)},
    {RvoSurfaceOutputType_PointCloud, "PointCloud", "Point Cloud", USED(PointCloudOutput)},
    {RvoSurfaceOutputType_Mesh, "MeshNetwork", "Mesh", USED(MeshOutput)},
    {RvoSurfaceOutputType_Generic, "GenericBcd", "Geometric Surface", USED(GenericOutput)},
    {RvoSurfaceOutputType_Template, "TemplateMesh", "Mesh Template", USED(TemplateOutput)},
    {RvoSurfaceOutputType_TransformedProfile, "OutProfile", "Transformed Profile", USED(ProfileOutputTrans)},
    {RvoSurfaceOutputType_ProcessedProfile, "ProcessedProfile", "Processed Profile", USED(ProfileOutputCorr)},
    {RvoSurfaceOutputType_FunctionProfile, "DifferenceProfile", "Fit Profile", USED(ProfileOutputFunc)},
    {RvoSurfaceOutputType_DifferenceProfile, "FunctionProfile", "Difference Profile", USED(ProfileOutputDiff)},
    {RvoSurfaceOutputType_RawProfile, "RawProfile", "Raw Profile", USED(ProfileOutputRaw)},
};
#undef SWITCH
#undef USED

// Other labels in jobs with these main tasks (ProfileRecordingMode).
constexpr struct {
    RvoSurfaceOutputType type;
    const char* label;
    z32s tasks[7];
} taskLabels[] = {
    {RvoSurfaceOutputType_Transformed, "Front Surface", {RvoCommand_MeshProjection, RvoCommand_MeshPlane}},
    {RvoSurfaceOutputType_Transformed, "Heightmap", {RvoCommand_ImportTransform, RvoCommand_RadialMeshScan, RvoCommand_CylinderUnwrap, RvoCommand_MeshSimulator, RvoCommand_RobotInspection, RvoCommand_DistortionResample, RvoCommand_TireSurface}},
    {RvoSurfaceOutputType_Transformed, "Extracted Surface", {RvoCommand_SurfaceRoughness, RvoCommand_WireRoughness}},
    {RvoSurfaceOutputType_Transformed, "Surface Plane Line Transform", {RvoCommand_PlaneLineTransform, RvoCommand_PlaneLineTransformMulti}},
    {RvoSurfaceOutputType_Transformed, "Extracted Profile", {RvoCommand_ProfileRoughness}},
    {RvoSurfaceOutputType_Processed, "Back Surface", {RvoCommand_MeshProjection, RvoCommand_MeshPlane}},
    {RvoSurfaceOutputType_Processed, "Top View Surface", {RvoCommand_CylinderUnwrap}},
    {RvoSurfaceOutputType_Processed, "Form Removed Surface", {RvoCommand_SurfaceRoughness, RvoCommand_WireRoughness}},
    {RvoSurfaceOutputType_Processed, "Form Removed Profile", {RvoCommand_ProfileRoughness}},
    {RvoSurfaceOutputType_Difference, "Cylinder Difference", {RvoCommand_CylinderUnwrap}},
    {RvoSurfaceOutputType_Difference, "Roughness Surface", {RvoCommand_SurfaceRoughness, RvoCommand_WireRoughness}},
    {RvoSurfaceOutputType_Difference, "Roughness Profile", {RvoCommand_ProfileRoughness}},
    {RvoSurfaceOutputType_TransformedProfile, "Extracted Profile", {RvoCommand_ProfileRoughness}},
    {RvoSurfaceOutputType_ProcessedProfile, "Form Removed Profile", {RvoCommand_ProfileRoughness}},
    {RvoSurfaceOutputType_DifferenceProfile, "Roughness Profile", {RvoCommand_ProfileRoughness}},
};
// clang-format on

constexpr z32s outputSlots = 10; // that surface data have

const char* labelOf(const Output& output, z32s task) {
    for (const auto& other : taskLabels)
        if (other.type == output.type && task && std::ranges::count(other.tasks, task)) return other.label;
    return output.label;
}

zResult appendOutput(RvoGlobalParams* params, const Output& output) {
    RvoOutputItem item;
    zStrCopy(item.Name, sizeof item.Name, output.name);
    zStrCopy(item.Label, sizeof item.Label, labelOf(output, params->block.ProfileRecordingMode));
    item.Type = output.type;
    return zArrayList_Add(params->SurfaceOutputs, &item);
}

bool isListed(RvoGlobalParams* params, z32s type) {
    const Items<RvoOutputItem> items = itemsOf<RvoOutputItem>(params->SurfaceOutputs.get());
    return std::any_of(items.begin(), items.end(),
                       [&](const RvoOutputItem& item) { return item.Type == type; });
}

z32s usedOf(RvoGlobalParams* params, z32s type) {
    const Output* output = std::ranges::find(outputs, type, &Output::type);
    return output == std::end(outputs) ? 0 : output->used(params);
}

}

zResult listStoredOutputs(RvoGlobalParams* params, std::span<const z32s> types) {
    TRY(zArrayList_Clear(params->SurfaceOutputs));
    for (const z32s type : types) {
        const Output* const output = std::ranges::find(outputs, type, &Output::type);
        if (output != std::end(outputs) && !isListed(params, type)) TRY(appendOutput(params, *output));
    }
    return types.empty() ? 1 : RvoGlobalParams_UpdateSurfaceOutMode(params, 0);
}

zResult RvoGlobalParams_UpdateSurfaceOutMode(RvoGlobalParams* params, z32s force) {
    CHECK(params);
    const bool isNew = force > 0 || !zArrayList_Count(params->SurfaceOutputs);
    if (isNew) TRY(zArrayList_Clear(params->SurfaceOutputs));

    zResult status = 1;
    for (const Output& output : outputs) {
        const bool isWanted = output.used(params) || (isNew && output.editable(params));
        if (status == 1 && isWanted && !isListed(params, output.type)) status = appendOutput(params, output);
    }
    // A new list numbers also what the host may still switch on.
    z32s& count = params->block.UsedSurfaceOutputCount;
    count = 0;
    for (RvoOutputItem& item : itemsOf<RvoOutputItem>(params->SurfaceOutputs.get())) {
        item.Used = usedOf(params, item.Type);
        item.Index = (isNew || item.Used) && count < outputSlots ? count++ : -1;
    }
    return status;
}

zResult RvoGlobalParams_ResetOutputSurface(RvoGlobalParams* params) {
    CHECK(params);
    RvoGlobalParamsBlock& block = params->block;
    block.UsedSurfaceOutputCount = 0;
    for (RvoOutputItem& item : itemsOf<RvoOutputItem>(params->SurfaceOutputs.get())) item.Used = 0;
    block.RenderingUsed = 0;
    for (OutputSwitch* used :
         {&block.UseArrayedHeightmap, &block.UseArrayedRawSurface, &block.UseSurfaceOutputBmp,
          &block.UseArrayedOutputBmp, &block.SurfaceOutputTransUsed, &block.ProfileOutputTransUsed,
          &block.PointCloudOutputUsed, &block.MeshOutputUsed})
        *used = 0;
    return 1;
}

zResult RvoGlobalParams_SetUseRescaling(RvoGlobalParams* params, z32s on) {
    CHECK(params);
    params->block.UseRescaling = on;
    if (!on) params->block.RescalingFactor = {1, 1, 1};
    return 1;
}

// ---- features

zResult RvoGlobalParams_AddOutputFeature(RvoGlobalParams* params, const RvoOutputItem* feature,
                                         z32s clearFirst) {
    CHECK(params);
    if (!feature) return zFailure_BadArgument;
    const RvoOutputItem added = *feature; // it may come from the list
    if (clearFirst) {
        TRY(zArrayList_Clear(params->OutputFeatures));
        params->block.DynamicFeatureCount = 0;
    }
    TRY(zArrayList_Add(params->OutputFeatures, &added));
    params->block.DynamicFeatureMaxCount = z32s(zArrayList_Count(params->OutputFeatures));
    if (added.Used) ++params->block.DynamicFeatureCount;
    return 1;
}

RvoOutputItem* RvoGlobalParams_OutputFeatureAt(RvoGlobalParams* params, z32s index) {
    CHECK(params);
    return static_cast<RvoOutputItem*>(zArrayList_Item(params->OutputFeatures, index));
}
