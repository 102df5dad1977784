// One setting as the host shows it: a label, a value with its type and unit, and the options to choose from.
//
// Most functions read or write one field and are made from the table RvoElemDefine.fields.h.
#pragma once

#include "Platform/Accessors.h"
#include "Utilities/RvoGeomTransform.h"

SXL_CLASS(RvoElemDefine);

// Which of the values counts.
enum RvoDefineType : z32s {
    RvoDefineType_Int,
    RvoDefineType_Float,
    RvoDefineType_Bool,
    RvoDefineType_Text,
    RvoDefineType_Region = 5
};

struct RvoElemDefineParams {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, __VA_ARGS__)
#include "InfoManage/RvoElemDefine.fields.h"
};
static_assert(sizeof(RvoElemDefineParams) == 496);

#define FIELD(kind, ...) DECLARE_##kind(RvoElemDefine, __VA_ARGS__)
#include "InfoManage/RvoElemDefine.fields.h"

SXL_API zResult RvoElemDefine_Construct(RvoElemDefine** definition, zAlloc* allocator);
SXL_API zResult RvoElemDefine_Clone(RvoElemDefine* source, RvoElemDefine** definition);
// Lists that are empty in the source stay as they are.
SXL_API zResult RvoElemDefine_Assign(RvoElemDefine* definition, RvoElemDefine* source);
SXL_API RvoElemDefineParams RvoElemDefine_Params(RvoElemDefine* definition);
SXL_API zResult RvoElemDefine_SetParams(RvoElemDefine* definition, const RvoElemDefineParams* params);
SXL_API zResult RvoElemDefine_SetStringValue(RvoElemDefine* definition, const char* text); // makes it a text

// The labels of the options, and the code of each. Without codes an option's number is its position.
SXL_API zArrayList* RvoElemDefine_OptionsInt(RvoElemDefine* definition);    // of zText64
SXL_API zArrayList* RvoElemDefine_OptionsNumber(RvoElemDefine* definition); // of z32s; null without codes
