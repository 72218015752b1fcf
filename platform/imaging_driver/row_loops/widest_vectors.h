// Marks a loop that is worth compiling for wide vectors too, where the processor's baseline has only narrow ones. The
// results are the same with either.
#pragma once

// The loader chooses before the thread sanitizer has started, which this folder survives as it is built without it.
#if defined(__x86_64__)
#define ROW_LOOP __attribute__((target_clones("avx2", "default")))
#else
#define ROW_LOOP
#endif
