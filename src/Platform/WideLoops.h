// For functions with a hot loop that is vectorised: processors with wider registers get a version of their
// own. The results are the same.
#pragma once

#if defined(__linux__) && defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__) &&                           \
    !defined(__SANITIZE_THREAD__)
#define WIDE_LOOPS __attribute__((target_clones("arch=x86-64-v3", "default")))
// For loops with so many values at once that they need all registers of the newest processors.
#define WIDEST_LOOPS __attribute__((target_clones("arch=x86-64-v4", "arch=x86-64-v3", "default")))
#else
#define WIDE_LOOPS
#define WIDEST_LOOPS
#endif
