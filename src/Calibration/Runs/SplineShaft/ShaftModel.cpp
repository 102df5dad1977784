#include "Calibration/Runs/SplineShaft/ShaftModel.h"

#include "InfoManage/Items/GearItem.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Job/CalibrationReport.h"
#include "Utilities/Names/RvoCommand.h"

namespace {

zPoint3d64f axisOf(const RvoCoordinate& place) {
    const z64f tilt = place.A * radiansPerDegree, direction = place.B * radiansPerDegree;
    return {std::sin(tilt) * std::cos(direction), std::sin(tilt) * std::sin(direction), std::cos(tilt)};
}

bool isCylinder(z32s command) {
    return command == RvoCommand_CylinderManual || command == RvoCommand_CylinderCircumscribed ||
           command == RvoCommand_CylinderInscribed;
}

}

Miss ShaftElement::missOf(zPoint3d64f place) const {
    const zPoint3d64f arm = place - centre;
    const bool isRound = command == RvoCommand_SphereManual;
    const z64f along = isRound ? 0 : dot(arm, axis);
    const zPoint3d64f out = arm - along * axis;
    const z64f distance = lengthOf(out);
    return {.distance = distance - radius - taper * along, .away = normalized(out) - taper * axis};
}

zResult ShaftModel::add(const ShaftElement& element) {
    largest = std::max(largest, element.radius);
    return elements.append(element);
}

zResult ShaftModel::read(RvoElementItem* item, bool hasTemplate, const char** error) {
    *error = nullptr;
    const Items<RvoElementItem*> references = referencesOf(*item);
    for (const RvoElementItem* part : references)
        if (isUsed(part) && part->block.Command == RvoCommand_SphereManual && part->block.Decision) {
            if (ball < 0) ball = z32s(elements.size());
            TRY(addRound(part->block, part->block.Dimension.x, {0, 1, 0}));
        }
    for (const RvoElementItem* part : references)
        if (isUsed(part) && part->block.Command == RvoCommand_GroupGearBack && part->block.RefItemCount > 0)
            TRY(readTeeth(*part));
    for (const RvoElementItem* part : references)
        if (isUsed(part) && isCylinder(part->block.Command) && part->block.Decision)
            TRY(addRound(part->block, part->block.Dimension.z, axisOf(part->block.Coordinate)));

    constexpr z64f largestSize = 1e5; // mm
    const bool areSizesValid = std::ranges::all_of(elements, [](const ShaftElement& element) {
        return std::min(element.radius, element.length) > 0 &&
               std::max(element.radius, element.length) < largestSize;
    });
    if (shape == TemplateTeeth && !hasTemplate)
        *error = shaftError::noTemplate;
    else if (shape == FreeTeeth && toothCount < 3)
        *error = shaftError::fewTeeth;
    else if (ball < 0)
        *error = shaftError::noBall;
    else if (!areSizesValid || toothCount > mostTeeth)
        *error = calibrationError::noBody;
    if (shape != TemplateTeeth && shape != FreeTeeth) return 1;
    teeth = z32s(elements.size());
    return add({.centre = {0, (firstTooth + lastTooth) / 2, 0},
                .length = lastTooth - firstTooth,
                .command = shape == FreeTeeth ? RvoCommand_SurfaceTooth : RvoCommand_FineMatching});
}

// A ball or a cylinder.
zResult ShaftModel::addRound(const RvoElementItemParams& item, z64f length, zPoint3d64f axis) {
    return add({.centre = positionOf(item.Coordinate),
                .axis = axis,
                .radius = item.Dimension.x / 2,
                .length = length,
                .command = item.Command});
}

// Round ones are grooves, each a hollow cone.
zResult ShaftModel::readTeeth(const RvoElementItem& gear) {
    const RvoElementItemParams& block = gear.block;
    shape = gearItem::toothShape.in(block);
    toothCount = block.RefItemCount;
    firstTooth = block.Coordinate.Y - block.Dimension.z / 2;
    lastTooth = block.Coordinate.Y + block.Dimension.z / 2;
    if (shape != RoundTeeth || toothCount > mostTeeth) return 1;
    const Items<RvoElementItem*> cones = referencesOf(gear);
    const bool usesGroup = gearItem::usesGroup.in(block); // the only settings that the user sees
    firstTooth = HUGE_VAL, lastTooth = -HUGE_VAL;
    for (z64s i = 0; i < toothCount; ++i) {
        const bool isCone = i < cones.count && cones[i] && cones[i]->block.Command == RvoCommand_ConcaveCone;
        if (!usesGroup && !isCone) continue;
        const auto [dimension, place] = usesGroup
                                            ? coneOf(block, i, toothCount)
                                            : GearCone{cones[i]->block.Dimension, cones[i]->block.Coordinate};
        const auto& [first, second, length] = dimension;
        TRY(add({.centre = positionOf(place),
                 .axis = axisOf(place),
                 .radius = (first + second) / 4,
                 .length = length,
                 .taper = (second - first) / 2 / length,
                 .command = RvoCommand_ConcaveCone}));
        firstTooth = std::min(firstTooth, place.Y - length / 2);
        lastTooth = std::max(lastTooth, place.Y + length / 2);
    }
    return 1;
}
