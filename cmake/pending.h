// Stand-ins for functions of the library that are called but not built yet.
// Each one says its name once and returns zero, as a whole number and as a floating-point one alike.
#pragma once
#include <cstdint>
#include <cstdio>

#ifdef _WIN32
#define PENDING_EXPORT extern "C" __declspec(dllexport)
#define PENDING_ARGUMENT "%rcx"
#else
#define PENDING_EXPORT extern "C" __attribute__((visibility("default")))
#define PENDING_ARGUMENT "%rdi"
#endif

struct Pending {
    const char* name;
    int told;
};

extern "C" __attribute__((used, noinline, visibility("hidden"))) void sxlPendingTell(Pending* pending) {
    if (!__atomic_exchange_n(&pending->told, 1, __ATOMIC_RELAXED))
        std::fprintf(stderr, "pending: %s\n", pending->name);
}

// Entered by a jump from the stand-in, with its entry in rax: the caller's arguments are of any kind.
extern "C" __attribute__((used, naked, visibility("hidden"))) void sxlPendingReturn() {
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

#define PENDING(function)                                                                                    \
    extern "C" __attribute__((used, visibility("hidden"))) Pending pending_##function{#function, 0};         \
    PENDING_EXPORT __attribute__((naked)) void function() {                                                  \
        __asm__("leaq pending_" #function "(%rip), %rax\n\tjmp sxlPendingReturn");                           \
    }

// A class that is not built yet is still known to the assembly by its name.
extern "C" std::int32_t sxlRegisterPending(void* assembly, const char* name);

#define PENDING_REGISTER(function, name)                                                                     \
    PENDING_EXPORT std::int32_t function(void* assembly, void*) { return sxlRegisterPending(assembly, name); }

#define PENDING_TYPE(variable) PENDING_EXPORT void* variable = nullptr;
