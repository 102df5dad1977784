// Objects that stay where they are while more are added, and go with the pool.
#pragma once

#include "Platform/Class.h"

template <class T> class Pool {
public:
    Pool() = default;
    Pool(Pool&&) = delete;
    ~Pool() {
        for (T* item : items_) delete item;
    }

    // Adds an object when `fill(object)` succeeds.
    template <class Fill> zResult add(Fill&& fill) {
        std::unique_ptr<T> item(new (std::nothrow) T);
        if (!item) return zFailure_NoMemory;
        TRY(fill(*item));
        TRY(items_.append(item.get()));
        item.release();
        return 1;
    }
    z64s size() const { return items_.size(); }
    T& operator[](z64s index) const { return *items_[index]; }
    bool holds(z64s index) const { return index >= 0 && index < size(); }

private:
    Buffer<T*> items_;
};
