// How the library writes its classes: status tests, owned objects, scratch memory, construction and release.
//
// A class is a struct derived from zObject whose members start with their defaults and release what they own.
// Its header declares it with SXL_CLASS; one source file defines it with DEFINE_CLASS.
#pragma once

#include "Platform/Declare.h"

#include <initializer_list>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

// Returns a status other than 1 unchanged.
#define TRY(call)                                                                                            \
    do {                                                                                                     \
        const zResult tried_ = (call);                                                                       \
        if (tried_ != 1) return tried_;                                                                      \
    } while (false)

// Every exported function checks its objects. A null one makes it return zero; one of another class is
// reported, and the call goes on with what the report's handler gives back.
// clang-format off
#define CHECK(...)                                                                                           \
    if (!areObjects(__FILE__, __LINE__, __VA_ARGS__)) return {}
// clang-format on

// Defines what SXL_CLASS declares. Methods besides VRelease are named behind the class:
// DEFINE_CLASS(RvoJobQueue, {zMethod_VInitClone, RvoJobQueue_VInitClone}).
#define DEFINE_CLASS(Name, ...)                                                                              \
    zType* xx##Name##_type = nullptr;                                                                        \
    zResult xx##Name##_Register(zAssembly* assembly, void*) {                                                \
        return registerClass(assembly, &xx##Name##_type, #Name, sizeof(Name),                                \
                             {__VA_ARGS__ __VA_OPT__(, ){zMethod_VRelease, Name##_VRelease}});               \
    }                                                                                                        \
    zResult Name##_VRelease(Name* object) { return releaseFields(object); }

// What setters do. What stands behind a pointer to a record is copied.
template <class Field, class Value> zResult setField(Field& field, Value value) {
    if constexpr (std::is_pointer_v<Value> && !std::is_pointer_v<Field>) {
        if (!value) return zFailure_BadArgument;
        field = *value;
    } else {
        field = Field(value);
    }
    return 1;
}

// The accessors of a class's fields:
//
//     DEFINE_GETTER(RvoPlanarContour, Repeat, z32s, repeat);
//     DEFINE_SETTER(RvoPlanarContour, Repeat, z32s, repeat, std::max(value, 1));
//
// The type is that of the result or argument; an expression behind the field limits the value.
#define DEFINE_GETTER(Class, Name, Type, value)                                                              \
    Type Class##_##Name(Class* object) {                                                                     \
        CHECK(object);                                                                                       \
        return object->value;                                                                                \
    }                                                                                                        \
    static_assert(true)

#define DEFINE_SETTER(Class, Name, Type, field, ...)                                                         \
    zResult Class##_Set##Name(Class* object, Type value) {                                                   \
        CHECK(object);                                                                                       \
        __VA_OPT__(value = __VA_ARGS__;)                                                                     \
        return setField(object->field, value);                                                               \
    }                                                                                                        \
    static_assert(true)

// The type record of a class, or of the items of a container.
template <class T> struct ClassRecord {
    static zType* type() {
        if constexpr (std::is_pointer_v<T>)
            return ClassRecord<std::remove_pointer_t<T>>::type();
        else
            return zBytes_GetType(sizeof(T));
    }
};
template <class T> zType* typeOf() { return ClassRecord<T>::type(); }

SXL_BASIC_TYPE(z8s);
SXL_BASIC_TYPE(z8u);
SXL_BASIC_TYPE(z16s);
SXL_BASIC_TYPE(z16u);
SXL_BASIC_TYPE(z32s);
SXL_BASIC_TYPE(z32u);
SXL_BASIC_TYPE(z64s);
SXL_BASIC_TYPE(z64u);
SXL_BASIC_TYPE(z32f);
SXL_BASIC_TYPE(z64f);
SXL_BASIC_TYPE(zChar);
SXL_BASIC_TYPE(zPoint16s);
SXL_BASIC_TYPE(zPoint32s);
SXL_BASIC_TYPE(zPoint32f);
SXL_BASIC_TYPE(zPoint64f);
SXL_BASIC_TYPE(zPoint3d16s);
SXL_BASIC_TYPE(zPoint3d32s);
SXL_BASIC_TYPE(zPoint3d32f);
SXL_BASIC_TYPE(zPoint3d64f);
SXL_BASIC_TYPE(zRgb);
SXL_BASIC_TYPE(zArgb);
SXL_BASIC_TYPE(zText32);
SXL_BASIC_TYPE(zText64);
SXL_BASIC_TYPE(zText256);
SXL_BASIC_TYPE(zObject);
SXL_BASIC_TYPE(zArray1);
SXL_BASIC_TYPE(zArray2);
SXL_BASIC_TYPE(zArray3);
SXL_BASIC_TYPE(zArrayList);
SXL_BASIC_TYPE(zString);

template <class T> bool isObject(T*& object, const char* file, z32s line) {
    if (!object) return false;
    zType* type = ClassRecord<std::remove_const_t<T>>::type();
    if (type && reinterpret_cast<const zObject*>(object)->type == type) return true;
    if (xzCastClass_ObjectIs(object, type)) return true;
    void* given = const_cast<void*>(static_cast<const void*>(object));
    object = static_cast<T*>(xzBaseLib_CastFailHandler(given, type, file, line));
    return object != nullptr;
}
template <class... Types> bool areObjects(const char* file, z32s line, Types*&... objects) {
    return (isObject(objects, file, line) && ...);
}

// ---- owned objects

enum class Destroy { Alone, WithItems };

// A handle that destroys its object, and, for containers that own them, the objects in it.
template <class T, Destroy how = Destroy::Alone> class Owned {
public:
    Owned() = default;
    explicit Owned(T* object) : object_(object) {}
    Owned(Owned&& other) noexcept : object_(other.release()) {}
    Owned& operator=(Owned&& other) noexcept {
        reset(other.release());
        return *this;
    }
    ~Owned() { reset(); }

    // For construct calls: destroys what is held and gives the handle's address.
    T** out() {
        reset();
        return &object_;
    }
    void reset(T* object = nullptr) {
        T* old = std::exchange(object_, object);
        if (!old || old == object) return;
        if constexpr (how == Destroy::WithItems)
            zDestroyWithItems(old);
        else
            xzObject_DestroyImpl(old);
    }
    T* release() { return std::exchange(object_, nullptr); }
    T* get() const { return object_; }
    operator T*() const { return object_; }
    T* operator->() const { return object_; }

private:
    T* object_ = nullptr;
};
template <class T> using OwnedWithItems = Owned<T, Destroy::WithItems>;

// An object that is owned or borrowed.
template <class T> class Held {
public:
    void set(T* object, bool owned) {
        if (object != object_) owned_.reset();
        owned_.release();
        object_ = object;
        if (owned) owned_.reset(object);
    }
    T* get() const { return object_; }
    bool isOwned() const { return owned_.get() != nullptr; }

private:
    T* object_ = nullptr;
    Owned<T> owned_;
};

// ---- scratch memory

// A growable block of plain items that reports a failing allocation as a status.
template <class T> class Buffer {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    Buffer() = default;
    Buffer(Buffer&& other) noexcept
        : data_(std::exchange(other.data_, nullptr)),
          count_(std::exchange(other.count_, 0)),
          capacity_(std::exchange(other.capacity_, 0)) {}
    Buffer& operator=(Buffer&& other) noexcept {
        std::swap(data_, other.data_);
        std::swap(count_, other.count_);
        std::swap(capacity_, other.capacity_);
        return *this;
    }
    ~Buffer() { zMemFree(data_); }

    // `count` zeroed items in place of what was there.
    [[nodiscard]] zResult allocate(z64s count) {
        zMemFree(std::exchange(data_, nullptr));
        count_ = capacity_ = 0;
        return resize(count);
    }
    // Keeps the items; added ones are zero.
    [[nodiscard]] zResult resize(z64s count) {
        const bool isNew = count > capacity_; // new memory is zero already
        TRY(reserve(count));
        if (!isNew && count > count_) zMemSet(data_ + count_, 0, z64u(count - count_) * sizeof(T));
        count_ = count;
        return 1;
    }
    [[nodiscard]] zResult reserve(z64s capacity) {
        if (capacity < 0 || z64u(capacity) > (z64u(1) << 62) / sizeof(T)) return zFailure_BadArgument;
        if (capacity <= capacity_) return 1;
        T* grown = nullptr;
        TRY(zMemAlloc(z64u(capacity) * sizeof(T), &grown));
        zMemCopy(grown, data_, z64u(count_) * sizeof(T));
        zMemFree(std::exchange(data_, grown));
        capacity_ = capacity;
        return 1;
    }
    [[nodiscard]] zResult append(const T& item) {
        const T copy = item;
        if (count_ == capacity_) TRY(reserve(capacity_ < 8 ? 16 : capacity_ * 2));
        data_[count_++] = copy;
        return 1;
    }
    // Where reserve() has made room.
    void appendReserved(const T& item) { data_[count_++] = item; }
    // Drops what lies behind the first `count` items.
    void shorten(z64s count) { count_ = count < count_ ? count : count_; }
    void clear() { count_ = 0; }

    T* data() { return data_; }
    const T* data() const { return data_; }
    z64s size() const { return count_; }
    bool empty() const { return count_ == 0; }
    T& operator[](z64s index) { return data_[index]; }
    const T& operator[](z64s index) const { return data_[index]; }
    T* begin() { return data_; }
    T* end() { return data_ + count_; }
    const T* begin() const { return data_; }
    const T* end() const { return data_ + count_; }

private:
    T* data_ = nullptr;
    z64s count_ = 0;
    z64s capacity_ = 0;
};

// ---- typed views of containers

// The rows of a map. Kernels work on its plain pointer and sizes.
template <class T> struct Map {
    T* data = nullptr;
    z64s rows = 0;
    z64s columns = 0;

    T* row(z64s y) const { return data + y * columns; }
    T& at(z64s y, z64s x) const { return data[y * columns + x]; }
    z64s count() const { return rows * columns; }
    explicit operator bool() const { return data != nullptr; }
};
// Empty for a null array and for one whose items have another size.
template <class T> Map<T> mapOf(const zArray2* array) {
    if (!array || zArray_ItemSize(array) != z64s(sizeof(T))) return {};
    return {static_cast<T*>(zArray_Data(array)), zArray_Length(array, 0), zArray_Length(array, 1)};
}

template <class T> struct Items {
    T* data = nullptr;
    z64s count = 0;

    T& operator[](z64s index) const { return data[index]; }
    T* begin() const { return data; }
    T* end() const { return data + count; }
};
// Of an array of any rank; empty for a null one and for one whose items have another size.
template <class T> Items<T> itemsOf(const void* array) {
    if (!array || zArray_ItemSize(array) != z64s(sizeof(T))) return {};
    return {static_cast<T*>(zArray_Data(array)), zArray_Count(array)};
}
template <class T> Items<T> itemsOf(const zArrayList* list) {
    if (!list || zType_Size(zArrayList_ItemType(list)) != z64s(sizeof(T))) return {};
    return {static_cast<T*>(zArrayList_Data(list)), zArrayList_Count(list)};
}

template <class T, Destroy how> zResult makeArray(Owned<zArray1, how>& array, z64s count) {
    return zArray1_Construct(array.out(), typeOf<T>(), count, nullptr);
}
template <class T> zResult makeMap(Owned<zArray2>& array, z64s rows, z64s columns) {
    return zArray2_Construct(array.out(), typeOf<T>(), rows, columns, nullptr);
}
template <class T, Destroy how> zResult makeList(Owned<zArrayList, how>& list, z64s capacity = 0) {
    return zArrayList_Construct(list.out(), typeOf<T>(), capacity, nullptr);
}

// ---- construction and release

struct Method {
    template <class Function>
    Method(z32s slot_, Function* function_)
        : slot(slot_), function(reinterpret_cast<void (*)()>(function_)) {}
    z32s slot;
    void (*function)();
};
zResult registerClass(zAssembly* assembly, zType** type, const char* name, z64u size,
                      std::initializer_list<Method> methods);

// Gives the fields their defaults and leaves the object's header alone.
template <class T> void setDefaults(T* object) {
    const zObject header = *object;
    new (object) T{};
    static_cast<zObject&>(*object) = header;
}

// Releases what the fields own. The object is empty afterwards, so a second release finds nothing to do.
template <class T> zResult releaseFields(T* object) {
    if (!object) return 1;
    const zObject header = *object;
    std::destroy_at(object);
    new (object) T{};
    static_cast<zObject&>(*object) = header;
    return 1;
}

// Makes an object with its defaults and runs `init(object)` on it. When that fails, the object is released,
// the handle is null and the status is returned.
template <class T, class Init> zResult construct(T** handle, zAlloc* allocator, Init&& init) {
    if (!handle) return zFailure_BadArgument;
    *handle = nullptr;
    zObject* made = nullptr;
    TRY(xzObject_Allocate(&made, typeOf<T>(), allocator));
    T* object = static_cast<T*>(made);
    setDefaults(object);
    const zResult status = init(*object);
    if (status != 1) {
        xzObject_DestroyImpl(object);
        return status;
    }
    *handle = object;
    return 1;
}
template <class T> zResult construct(T** handle, zAlloc* allocator) {
    return construct(handle, allocator, [](T&) -> zResult { return 1; });
}
