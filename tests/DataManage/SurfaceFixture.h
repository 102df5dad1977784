// A job's surface data with its settings and sensors.
#pragma once

#include "Library.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.x.h"

class SurfaceFixture : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoGlobalParams_Construct(params.out(), nullptr), 1);
        ASSERT_EQ(RvoSensorConfig_Construct(config.out(), nullptr), 1);
        ASSERT_EQ(RVOElementSurfaceData_Construct(surface.out(), nullptr), 1);
        RvoSensorConfig_SetGlobalParams(config, params);
        RVOElementSurfaceData_SetGlobalParams(surface, params);
        RVOElementSurfaceData_SetRvoSensorConfig(surface, config);
    }
    void useSensors(z32s count) { RvoGlobalParams_SetSensorCount(params, count); }

    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
    Owned<RVOElementSurfaceData> surface;
};

// A map whose pixels all differ: no mirror or turn of it looks like itself.
template <class T> zArray2* numberedMap(z64s rows, z64s columns, T first = 1) {
    Owned<zArray2> map;
    EXPECT_EQ(makeMap<T>(map, rows, columns), 1);
    for (T& value : itemsOf<T>(map.get())) value = first++;
    return map.release();
}

template <class T> std::vector<T> valuesOf(const zArray2* map) {
    const auto items = itemsOf<T>(map);
    return {items.begin(), items.end()};
}

// Something that the surface data may destroy, with a reference that tells whether it did.
class Watched {
public:
    explicit Watched(void* object) : object_(static_cast<zObject*>(object)) { zObject_Share(object); }
    ~Watched() { xzObject_DestroyImpl(object_); }
    bool isDestroyed() const { return zObject_References(object_) == 1; }
    template <class T> T* as() const { return reinterpret_cast<T*>(object_); }

private:
    zObject* object_;
};
