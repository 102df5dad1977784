// Values from the lists that tools leave in an item.
#include "InfoManage/Items/PlaneItem.h"
#include "InfoManage/Items/RoughnessItem.h"
#include "MeasureFeature/RvoElemFeature.x.h"
#include "MeasureFeature/RvoFeatureApply.h"
#include "Platform/Class.h"

namespace {

template <class T> Items<T> extraValues(const RvoElemFeature& feature) {
    const RvoElementItem* item = measuredItem(feature, 0);
    return item ? itemsOf<T>(item->ExtraParams.get()) : Items<T>{};
}
// The same, but none when the item says that they are of another type.
template <class T> Items<T> extraValues(const RvoElemFeature& feature, RvoItemDataType type) {
    const Items<T> values = extraValues<T>(feature);
    return values.count > 0 && itemAt(feature, 0)->block.ExtraType == type ? values : Items<T>{};
}

// A list of numbers in the order of the feature types. Not each of them need stand for a value.
template <class IsValue>
zResult evaluateNumber(RvoElemFeature* feature, z32s firstType, const IsValue& isValue) {
    CHECK(feature);
    const Items<z32f> values = extraValues<z32f>(*feature);
    const z32s index = feature->block.Type - firstType;
    if (index >= 0 && index < values.count && isValue(values[index])) setMeasured(*feature, values[index]);
    return 1;
}
zResult evaluateRoughness(RvoElemFeature* feature, z32s firstType) {
    CHECK(feature);
    const RvoElementItem* const item = itemAt(*feature, 0);
    if (item && item->block.Command == RvoCommand_PlaneDetect) return 1; // a list of its histogram
    return evaluateNumber(feature, firstType, hasRoughness);
}

// ---- a histogram of heights: x is a bin's height, y its weight

struct Histogram {
    Items<zPoint3d32f> bins;
    z32f total = 0;

    explicit Histogram(Items<zPoint3d32f> bins_) : bins(bins_) {
        for (const zPoint3d32f& bin : bins) total += bin.y;
    }
    // The last bin up to which at most this share of the weight lies, or the first one.
    z64s binAt(z32f share) const {
        z64s found = 0;
        z32f sum = 0;
        for (z64s i = 0; i < bins.count; ++i) {
            sum += bins[i].y;
            if (sum / total <= share) found = i;
        }
        return found;
    }
    // The height below which the share lies, on the straight line from a bin to the next one.
    z32f heightAt(z32f share, z64s bin) const {
        z32f sum = 0;
        for (z64s i = 0; i <= bin; ++i) sum += bins[i].y;
        const z32f below = sum / total, above = (sum + bins[bin + 1].y) / total;
        const z32f height = bins[bin].x;
        if (!(above > below)) return height;
        return height + (bins[bin + 1].x - height) * (share - below) / (above - below);
    }
};

}

zResult RvoElement_FeatureSliceOffset(RvoElemFeature* feature) {
    CHECK(feature);
    const Items<zPoint64f> slices = extraValues<zPoint64f>(*feature, RvoItemDataType_zPoint64f);
    const z32s index = feature->block.Offset;
    if (index < 0 || index >= slices.count || !(slices[index].x >= 0)) return 1; // no bowl holds less than 0
    if (feature->block.Type == RvoFeatureType_SliceVolume) setMeasured(*feature, slices[index].x);
    if (feature->block.Type == RvoFeatureType_SliceOffset) setMeasured(*feature, slices[index].y);
    return 1;
}

// Breaks: their number and length; then height, width and area, on average and at most; then the wavelengths.
zResult RvoElement_FeatureBandContourGoemetry(RvoElemFeature* feature) {
    CHECK(feature);
    const Items<zPoint3d64f> p = extraValues<zPoint3d64f>(*feature, RvoItemDataType_zPoint3d64f);
    if (p.count < 4) return 1;
    const z64f values[] = {p[0].x, p[0].y, p[1].x, p[1].y, p[1].z, p[2].x, p[2].y, p[2].z, p[3].x, p[3].y};
    const z32s index = feature->block.Type - RvoFeatureType_Ridge;
    if (index >= 0 && index < z32s(std::size(values))) setMeasured(*feature, values[index]);
    return 1;
}

zResult RvoElement_FeatureHistogramDev21(RvoElemFeature* feature) {
    return evaluateNumber(feature, RvoFeatureType_HistogramMinimum, [](z32f) { return true; });
}

zResult RvoElement_FeatureSurfaceRoughness(RvoElemFeature* feature) {
    return evaluateRoughness(feature, RvoFeatureType_ArealRoughness);
}

zResult RvoElement_FeatureProfileRoughness(RvoElemFeature* feature) {
    return evaluateRoughness(feature, RvoFeatureType_ProfileRoughness);
}

zResult RvoElement_FeatureFlattness(RvoElemFeature* feature) {
    CHECK(feature);
    const RvoElementItem* plane = measuredItem(*feature, 0);
    if (!plane || plane->block.Type != RvoItemType_Plane ||
        plane->block.ProfileMode != RvoPlaneProfile_Histogram)
        return 1;
    const ContainerItems profile = itemsInside(plane->ProfileData);
    if (profile.kind != RvoProfileContainer_Array1 || profile.itemSize != sizeof(zPoint3d32f)) return 1;
    const Histogram histogram({static_cast<zPoint3d32f*>(profile.data), profile.count});
    if (!(histogram.total > 0)) return 1;

    const z64f cut = std::max(planeItem::outlierPercent.of(plane), 0.0) * 0.01;
    const z32f low = z32f(cut), high = z32f(1 - cut);
    const z64s lowBin = histogram.binAt(low);
    const z64s highBin = std::min(histogram.binAt(high), profile.count - 2);
    if (low > high || lowBin > highBin) return 1;
    setMeasured(*feature, histogram.heightAt(high, highBin) - histogram.heightAt(low, lowBin));
    return 1;
}
