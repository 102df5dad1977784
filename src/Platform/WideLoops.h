// For functions with a hot loop that is vectorised: processors with wider registers get a version of their own.
// The results are the same.
#pragma once

#if defined(__linux__) && defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__)
#define WIDE_LOOPS __attribute__((target_clones("arch=x86-64-v3", "default")))
#else
#define WIDE_LOOPS
#endif
