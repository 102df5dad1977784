// What the general settings mean for marks and contours in images.
#pragma once

#include "InfoManage/Items/ItemField.h"
#include "InfoManage/Job/RvoGlobalParams.h"

namespace markItem {

inline constexpr ItemField leastScore = ITEM_FIELD(LowThreshold);
inline constexpr ItemField order = ITEM_FIELD(Sensitivity1); // 0 to 7, see RvoImageMarkers

}

namespace imageContourItem {

inline constexpr ItemField threshold = ITEM_FIELD(LowThreshold);
inline constexpr ItemField most = ITEM_FIELD(MaxCount);
inline constexpr ItemField order = ITEM_FIELD(Sensitivity1); // an RvoContourOrder
inline constexpr ItemField shape = ITEM_FIELD(Sensitivity2);

}

namespace checkerboardItem {

inline constexpr ItemField aligns = ITEM_FIELD(Sensitivity1);       // 0: resamples
inline constexpr ItemField speckRemoval = ITEM_FIELD(Sensitivity2); // of single pixels: none below 3

// Else the board isn't looked for. Where users choose the job's working mode, that counts.
inline bool isAligning(const RvoElementItem* board, RvoGlobalParams* params) {
    return RvoGlobalParams_WorkingModeEditable(params) ? RvoGlobalParams_WorkingMode(params) >= 1
                                                       : aligns.of(board) >= 1;
}

}
