// The factory functions for the bench.

#include "rezaz/products/bench/bench_device_context.h"

#define REZAZ_DEVICE_CONTEXT_CLASS BenchDeviceContext
#include "rezaz/products/factory/factory_functions.inc"
