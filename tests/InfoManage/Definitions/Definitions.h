// Definitions for tests.
#pragma once

#include "InfoManage/Items/Items.h"

#include "InfoManage/Definitions/RvoElemDefine.h"

#include <string>
#include <vector>

inline Owned<RvoElemDefine> makeDefinition() {
    Owned<RvoElemDefine> definition;
    EXPECT_EQ(RvoElemDefine_Construct(definition.out(), nullptr), 1);
    return definition;
}

inline std::vector<std::string> labelsOf(RvoElemDefine* definition) {
    std::vector<std::string> labels;
    for (const zText64& label : itemsOf<zText64>(RvoElemDefine_OptionsInt(definition)))
        labels.push_back(label);
    return labels;
}

inline std::vector<z32s> codesOf(RvoElemDefine* definition) {
    const auto codes = itemsOf<z32s>(RvoElemDefine_OptionsNumber(definition));
    return {codes.begin(), codes.end()};
}
