#include "InfoManage/Items/SystemItem.h"

namespace systemItem {

// These items have no nominal values of their own: the place holds the move, and the size that there is one.
void begin(RvoElementItem* item) { item->block.NominalDim.y = 1; }
bool isSystem(const RvoElementItem* item) {
    return item && item->block.Type == RvoItemType_Coordinate && item->block.NominalDim.y > 0;
}

RvoTransform3D moveInto(const RvoElementItem& system) {
    return RvoGeomCommon_Transform3d(system.block.NominalCoord);
}

void keepMove(Items<RvoElementItem*> job, const RvoTransform3D& frame) {
    for (z64s i = job.count; i-- > 0;)
        if (isSystem(job[i])) {
            job[i]->block.NominalCoord = RvoGeomCommon_CoordinateParams(moveInto(*job[i]) * frame);
            return;
        }
}

RvoTransform3D movesBehind(Items<RvoElementItem*> job, const RvoElementItem* item) {
    RvoTransform3D move = unitTransform;
    for (z64s i = job.count; i-- > 0 && !(item && job[i] == item);)
        if (isSystem(job[i])) move = moveInto(*job[i]) * move;
    return move;
}

}
