#include "Platform/Class.h"
#include "Platform/Memory.x.h"
#include "Platform/Type.x.h"

#include <atomic>
#include <cstring>

namespace {

// Records stay for good, since objects may outlive their assembly. A class that is registered again through
// the same handle gets its record back.
struct RegisteredClass {
    zType type;
    zType** handle = nullptr;
    std::atomic<bool> inUse = true;
    RegisteredClass* next = nullptr; // of all
    RegisteredClass* nextInAssembly = nullptr;
};
constinit std::atomic<RegisteredClass*> registeredClasses{nullptr};

RegisteredClass* reuseRecord(zType** handle, const char* name) {
    for (RegisteredClass* known = registeredClasses; known; known = known->next)
        if (known->handle == handle && zStrEquals(known->type.name, name) && !known->inUse.exchange(true))
            return known;
    return nullptr;
}

RegisteredClass* makeRecord(zType** handle, const char* name) {
    const z64u length = std::strlen(name);
    void* memory = allocateFrom(nullptr, sizeof(RegisteredClass) + length + 1);
    if (!memory) return nullptr;
    auto* made = new (memory) RegisteredClass;
    char* ownName = reinterpret_cast<char*>(made + 1);
    std::memcpy(ownName, name, length);
    made->type.name = ownName;
    made->handle = handle;
    made->next = registeredClasses;
    while (!registeredClasses.compare_exchange_weak(made->next, made)) {
    }
    return made;
}

}

struct zAssembly : zObject {
    zText64 name = "";
    zVersion version = {};
    zVersion platformVersion = {};
    zAssembly** live = nullptr;
    RegisteredClass* classes = nullptr;
    bool finished = false;

    ~zAssembly() {
        for (RegisteredClass* known = classes; known; known = known->nextInAssembly) {
            *known->handle = nullptr;
            known->inUse = false;
        }
        if (live) *live = nullptr;
    }
};
static constinit zType zAssemblyRecord = builtInClass<zAssembly>("zAssembly");
template <> struct ClassRecord<zAssembly> {
    static zType* type() { return &zAssemblyRecord; }
};

namespace {

const char* methodName(z32s slot) {
    return slot == zMethod_VRelease ? "VRelease" : slot == zMethod_VInitClone ? "VInitClone" : "VSize";
}

}

zResult zVersion_Parse(zVersion* version, const char* text) {
    if (!version || !text) return zFailure_BadArgument;
    zVersion parsed;
    for (z16u& part : parsed.parts) {
        if (&part != parsed.parts && *text++ != '.') return zFailure_BadFormat;
        z64s number;
        if (*text < '0' || *text > '9' || zStrParse64s(&text, &number) != 1 || number > 0xFFFF)
            return zFailure_BadFormat;
        part = z16u(number);
    }
    if (*text) return zFailure_BadFormat;
    *version = parsed;
    return 1;
}

zResult xzAssembly_ConstructInternal(zAssembly** assembly, zAssembly** live, const char* name,
                                     zVersion version, zVersion platformVersion) {
    if (!assembly || !live || *live || !name) return zFailure_BadArgument;
    zAssembly* made;
    TRY(construct(&made, nullptr));
    zStrCopy(made->name, sizeof made->name, name);
    made->version = version;
    made->platformVersion = platformVersion;
    made->live = live;
    *assembly = *live = made;
    return 1;
}

zResult xzAssembly_AddType(zAssembly* assembly, zRegister registerFunction, const char*) {
    if (!assembly || !registerFunction) return zFailure_BadArgument;
    return registerFunction(assembly, nullptr);
}

zResult xzAssembly_AddClass(zAssembly* assembly, zType** type, const char* name, zType* base, const char*,
                            z64u instanceSize) {
    if (!type || *type) return zFailure_BadArgument; // a class belongs to one assembly at a time
    if (!assembly || assembly->finished || !name || !base || instanceSize < base->size)
        return zFailure_BadArgument;
    RegisteredClass* added = reuseRecord(type, name);
    if (!added) added = makeRecord(type, name);
    if (!added) return zFailure_NoMemory;
    added->type = {added->type.name, base, instanceSize, true};
    added->nextInAssembly = std::exchange(assembly->classes, added);
    *type = &added->type;
    return 1;
}

zResult xzAssembly_Finalize(zAssembly* assembly) {
    if (!assembly) return zFailure_BadArgument;
    assembly->finished = true;
    return 1;
}

zResult xzAssembly_VRelease(zAssembly* assembly) { return xzObject_DestroyImpl(assembly); }

const char* zAssembly_Name(zAssembly* assembly) { return assembly ? assembly->name : ""; }

zResult zAssembly_Versions(zAssembly* assembly, zVersion* version, zVersion* platformVersion) {
    if (!assembly || !version || !platformVersion) return zFailure_BadArgument;
    *version = assembly->version;
    *platformVersion = assembly->platformVersion;
    return 1;
}

zType* zAssembly_FindType(zAssembly* assembly, const char* name) {
    if (!assembly || !name) return nullptr;
    for (RegisteredClass* known = assembly->classes; known; known = known->nextInAssembly)
        if (zStrEquals(known->type.name, name)) return &known->type;
    return findItemType(name);
}

zBool xzCheckBase(const char*, const char*, const char*, const char*) { return 1; }

zResult registerClass(zAssembly* assembly, zType** type, const char* name, z64u size,
                      std::initializer_list<Method> methods) {
    TRY(xzAssembly_AddClass(assembly, type, name, xxzObject_type, "zObject", size));
    xzCheckBase("Sxl", name, "zObject", "zObject");
    for (const Method& method : methods)
        TRY(xzType_AddVMethod(*type, method.slot, method.function, methodName(method.slot)));
    return 1;
}
