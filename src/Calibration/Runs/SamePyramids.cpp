#include "Calibration/Runs/SamePyramids.h"

#include "InfoManage/Job/CalibrationReport.h"

// By how much a sensor stands otherwise beside the others than it was set, or aligned before: as seen
// from the one beside which it has moved least.
zPoint3d64f SamePyramids::leastMoved(z64s i) const {
    const auto movedBy = [&](z64s s) {
        return positionOf(mains[s]) - positionOf(RvoSensorConfig_SensorCoordinate(config, scans[s].sensor));
    };
    zPoint3d64f least = {HUGE_VAL, 0, 0};
    for (z64s other = 0; other < scans.size(); ++other)
        if (const zPoint3d64f moved = movedBy(i) - movedBy(other);
            other != i && lengthOf(moved) < lengthOf(least))
            least = moved;
    return least;
}
// Who moves a sensor, or exchanges two, doesn't put it back to a hair. So one that stands beside another
// as exactly as before still sees the same pyramids.
bool SamePyramids::isUntouched(z64s i) const {
    constexpr z64f most = 0.1, reach = 50; // mm; the latter around the sensor
    const auto before = [&](z64s s) {
        return RvoGeomCommon_SetAffineMatrix(RvoSensorConfig_SensorCoordinate(config, scans[s].sensor));
    };
    const auto movedTo = [&](z64s s, zPoint3d64f place) {
        return pointToOuter(RvoGeomCommon_SetAffineMatrix(mains[s]) * RvoGeomCommon_Affine_T(before(s)),
                            place);
    };
    const auto standsBeside = [&](z64s other) {
        return std::ranges::all_of(
            std::initializer_list<zPoint3d64f>{{reach, 0, 0}, {-reach, 0, 0}, {0, 0, reach}},
            [&](zPoint3d64f seen) {
                const zPoint3d64f place = pointToOuter(before(i), seen);
                return lengthOf(movedTo(i, place) - movedTo(other, place)) < most;
            });
    };
    for (z64s other = 0; other < scans.size(); ++other)
        if (other != i && wasAligned(other) && standsBeside(other)) return true;
    return false;
}
// A wrong setting is hardly ever wrong by just one pyramid, so the scans confirm one near which they find
// the sensor. But an alignment that was in doubt left its own place there, with angles, which nobody
// sets. And only a plate that lies askew shows that the sensor isn't mounted the other way round.
bool SamePyramids::isAsSet(z64s i, zPoint3d64f moved, Along along) const {
    constexpr z64f near = 1 / 8., least = 0.03; // pitches; mm from one pyramid to the next
    const RvoCoordinate set = RvoSensorConfig_SensorCoordinate(config, scans[i].sensor);
    const bool isX = along == Along::X;
    return set.A == 0 && set.B == 0 && set.C == 0 &&
           std::abs(isX ? moved.x : moved.y) < near * pitch(along) &&
           (!isX || std::abs(besideOf(along)) > least);
}

// A plate that lies askew on its way tells: one column further, its pyramids come a little sooner or
// later, and one row further a little more to a side. By so many mm:
z64f SamePyramids::besideOf(Along along) const {
    const bool isX = along == Along::X;
    const zPoint3d64f next =
        vectorToInner(toPlate, isX ? zPoint3d64f{pitch(Along::X)} : zPoint3d64f{0, pitch(along)});
    return isX ? next.y : next.x;
}
SamePyramids::Moved SamePyramids::isMoved(zPoint3d64f moved, Along along) const {
    constexpr z64f near = 0.25, leastAskew = 0.1; // the latter in mm from one pyramid to the next
    const z64f beside = besideOf(along);
    if (!(std::abs(beside) > leastAskew)) return Perhaps;
    const auto isBy = [&](z64f way) {
        return std::abs((along == Along::X ? moved.y : moved.x) - way) < near * std::abs(beside);
    };
    return isBy(0) ? Not : isBy(beside) || isBy(-beside) ? ByPyramid : Perhaps;
}

zResult SamePyramids::findDoubt(zText256& doubt, zText256& hint) const {
    constexpr struct {
        const char *part, *wayRound, *settings;
    } unseen[] = {{"side", calibrationError::wayRound, "X Reversed and X"},
                  {"end", "", "Y"},
                  {"side or end", calibrationError::wayRound, "X Reversed, X and Y"}};
    zText64 sensors = ""; // that nothing shows; long enough for all
    bool wereAligned = true, isOpen[2] = {};
    for (z64s i = 0; i < scans.size() && scans.size() > 1; ++i) {
        const SensorScan& scan = scans[i];
        const PointGroup& group = groups[i];
        const zPoint3d64f moved = leastMoved(i);
        bool isNamed = false;
        for (const Along along : {Along::X, Along::Y}) {
            const auto& [part, wayRound, settings] = unseen[z32s(along)];
            const bool isX = along == Along::X;
            // No points are taken at the rim.
            const z64f rim = z64f(3 + step) * std::abs(isX ? scan.scale.x : scan.scale.y);
            if (columns.seesEnd(group, toBody[i], along, rim) ||
                !columns.couldSeeOthers(group, toBody[i], along) ||
                (wasAligned(i) ? isUntouched(i) : isAsSet(i, moved, along)))
                continue;
            const Moved how = wasAligned(i) ? isMoved(moved, along) : Perhaps;
            if (how == ByPyramid)
                return zStrPrintf(doubt, sizeof doubt, calibrationError::movedByPyramid, scan.sensor + 1,
                                  part, pitch(along), isX ? "X" : "Y");
            const z64f most = pitch(along) / (wasAligned(i) ? 10 : 4);
            const bool isFar = std::abs(isX ? moved.x : moved.y) > most;
            zText64 number;
            TRY(zStrPrintf(number, sizeof number, isFar || !*sensors ? "%d" : ", %d", scan.sensor + 1));
            if (isFar)
                return zStrPrintf(doubt, sizeof doubt, calibrationError::anyPyramid, part, number, wayRound,
                                  settings);
            if (how == Not) continue;
            wereAligned &= wasAligned(i);
            isOpen[z32s(along)] = true;
            if (!std::exchange(isNamed, true)) TRY(zStrCat(sensors, sizeof sensors, number));
        }
    }
    if (!*sensors) return 1;
    const auto& [part, wayRound, settings] = unseen[isOpen[0] && isOpen[1] ? 2 : isOpen[1]];
    return wereAligned ? zStrPrintf(hint, sizeof hint, calibrationError::samePyramid, part, sensors,
                                    pitch(isOpen[0] ? Along::X : Along::Y))
                       : zStrPrintf(hint, sizeof hint, calibrationError::anyPyramid, part, sensors, wayRound,
                                    settings);
}
zResult SamePyramids::hintAtDistance(zText256& hint) const {
    const bool isSquare = pitch(Along::X) == pitch(Along::Y);
    const auto showsDistance = [&](const PointGroup& group) {
        return columns.showsDistance(group, Along::X) || (isSquare && columns.showsDistance(group, Along::Y));
    };
    if (scans.size() == 1 || body->usesMeasured() || std::any_of(groups.begin(), groups.end(), showsDistance))
        return 1;
    zText64 distance;
    TRY(zStrPrintf(distance, sizeof distance, "X Distance %g mm", pitch(Along::X)));
    if (!*hint) return zStrPrintf(hint, sizeof hint, calibrationError::onTrust, distance, "", "");
    TRY(zStrCat(hint, sizeof hint, ", and their distance on "));
    return zStrCat(hint, sizeof hint, distance);
}
