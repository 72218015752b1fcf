// The factory functions for the tablet.

#include "rezaz/products/vistelpro/vistelpro_device_context.h"

#define REZAZ_DEVICE_CONTEXT_CLASS VistelProDeviceContext
#include "rezaz/products/factory/factory_functions.inc"
