// Stand-ins for functions of the library that are called but not built yet.
// Each one says its name once and returns zero, as a whole number and as a floating-point one alike.
#pragma once
#include <cstdint>
#include <cstdio>

#ifdef _WIN32
#define PENDING_EXPORT __declspec(dllexport)
#define PENDING_ARGUMENT "%rcx"
#else
#define PENDING_EXPORT __attribute__((visibility("default")))
#define PENDING_ARGUMENT "%rdi"
#endif

extern "C" {

struct Pending {
    const char* name;
    int told;
};

const char* sxlPendingName = nullptr; // of the last one that was called

void sxlPendingTell(Pending* pending) {
    __atomic_store_n(&sxlPendingName, pending->name, __ATOMIC_RELAXED);
    if (!__atomic_exchange_n(&pending->told, 1, __ATOMIC_RELAXED))
        std::fprintf(stderr, "pending: %s\n", pending->name);
}

// A stand-in jumps here with its entry in rax, since it knows neither its arguments nor its result.
__attribute__((naked)) void sxlPendingReturn() {
    __asm__("subq $40, %rsp\n\t"
            "movq %rax, " PENDING_ARGUMENT "\n\t"
            "call sxlPendingTell\n\t"
            "addq $40, %rsp\n\t"
            "xorl %eax, %eax\n\t"
            "xorl %edx, %edx\n\t"
            "xorps %xmm0, %xmm0\n\t"
            "xorps %xmm1, %xmm1\n\t"
            "ret");
}

// A class that is not built yet is still known to the assembly by its name.
std::int32_t sxlRegisterPending(void* assembly, const char* name);
}

#define PENDING(function)                                                                                    \
    extern "C" {                                                                                             \
    Pending pending_##function{#function, 0};                                                                \
    PENDING_EXPORT __attribute__((naked)) void function() {                                                  \
        __asm__("leaq pending_" #function "(%rip), %rax\n\tjmp sxlPendingReturn");                           \
    }                                                                                                        \
    }

#define PENDING_REGISTER(function, name)                                                                     \
    extern "C" PENDING_EXPORT std::int32_t function(void* assembly, void*) {                                 \
        return sxlRegisterPending(assembly, name);                                                           \
    }

#define PENDING_TYPE(variable)                                                                               \
    extern "C" {                                                                                             \
    PENDING_EXPORT void* variable = nullptr;                                                                 \
    }
