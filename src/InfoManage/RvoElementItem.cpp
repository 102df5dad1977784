#include "InfoManage/RvoElementItem.x.h"

DEFINE_CLASS(RvoElementItem)

// ---- how the block lies in a file

namespace blockLayout {
using Block = RvoElementItemParams;
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "InfoManage/RvoElementItem.fields.h"
}

void repairStoredItem(RvoElementItemParams& block){
#define FIELD(kind, ...) BLOCK_##kind(REPAIR, __VA_ARGS__)
#include "InfoManage/RvoElementItem.fields.h"
}

// ---- accessors

#define FIELD(kind, ...) DEFINE_##kind(RvoElementItem, block, __VA_ARGS__)
#include "InfoManage/RvoElementItem.fields.h"

DEFINE_SET(RvoElementItem, links, , RVOElementSurfaceData*, Surface)
    DEFINE_SET(RvoElementItem, links, , RvoGlobalParams*, GlobalParams)
        DEFINE_SET(RvoElementItem, links, , RvoSensorConfig*, SensorConfig)
