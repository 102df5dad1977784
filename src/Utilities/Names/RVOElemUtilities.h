// The vocabulary of measurement elements: names of item types, labels of commands, default colours.
#pragma once

#include "Platform/zBase.h"
#include "Utilities/Names/RvoCommand.h"

// Texts go into a buffer of `capacity` characters. A given name holds over the type's own.
SXL_API zResult RVOElemUtilities_SetDefaultItemTitle(char* text, z64u capacity, const char* name,
                                                     z32s itemType);
SXL_API zResult RVOElemUtilities_SetDefaultItemIndexTitle(char* text, z64u capacity, const char* name,
                                                          z32s itemType, z32s index);
SXL_API zResult RVOElemUtilities_SetDefaultItemLabel(char* text, z64u capacity, const char* name,
                                                     z32s itemType);
SXL_API zResult RVOElemUtilities_SetDefaultGroupName(char* text, z64u capacity, const char* name,
                                                     z32s itemType, z32s childType);
SXL_API zResult RVOElemUtilities_SetDefaultGroupLabel(char* text, z64u capacity, const char* name,
                                                      z32s itemType, z32s childType);
SXL_API zResult RVOElemUtilities_SetGroupeTitle(char* text, z64u capacity, const char* name, z32s keepName);
SXL_API zResult RVOElemUtilities_SetItemLabel(const char* prefix, const char* name, char* text, z64u capacity,
                                              z32s index);

SXL_API z32u RVOElemUtilities_DefaultColor(z32u n); // 0xAARRGGBB
SXL_API z32s RVOElemUtilities_CommandCount(z32s itemType);
SXL_API z32s RVOElemUtilities_CheckCommandNeedChild(z32s command); // 1 or 0
// Gives every element of the mask that isn't 0 the value.
SXL_API zResult RVOElemUtilities_ResetMaskMap(struct zArray2* mask, z16s value);
// The base-36 number in the last five characters of an identifier; its first character never counts.
SXL_API z32s RVOElemUtilities_SetTextID_To_z32s(const char* text, z32s length);

// A negative index leaves the label unnumbered; others append index + 1.
SXL_API zResult RVOElemUtilities_CommandLabel(char* text, z64u capacity, z32s command, z32s index);
// Labels the n-th command of an item type and returns its code, or 0 when there is none.
SXL_API z32s RVOElemUtilities_CommandLabelFromType(char* text, z64u capacity, z32s itemType, z32s n);

// ---- features. Names and labels are numbered with the index.
SXL_API zResult RVOElemUtilities_DefaultFeatureName(char* text, z64u capacity, z32s featureType, z32s index);
SXL_API zResult RVOElemUtilities_DefaultFeatureLabel(char* text, z64u capacity, z32s featureType, z32s index);
// "Feature" and the type; 0 and an empty text for a type without such a label.
SXL_API zResult RVOElemUtilities_FeatureTypeLabel(char* text, z64u capacity, z32s featureType);
SXL_API zResult RVOElemUtilities_FeatureLabel(char* text, z64u capacity, z32s featureType); // always empty
SXL_API const char* RVOElemUtilities_FeatureUnitLabel(z32s unit); // "mm"; empty for none
