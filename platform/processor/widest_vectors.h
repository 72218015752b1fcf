// Marks a loop over many numbers that is worth compiling for wide vectors too, since the baseline of x86-64 has only
// narrow ones. The results are the same with either. Give it plain pointers: the compiler may leave out an inline
// function that nothing else calls, such as that of an iterator.
#pragma once

// The loader chooses before the thread sanitizer has started, which only files built without it survive.
#if defined(__x86_64__) && !__has_feature(thread_sanitizer)
#define WIDEST_VECTORS __attribute__((target_clones("arch=x86-64-v3", "default")))
#else
#define WIDEST_VECTORS
#endif
