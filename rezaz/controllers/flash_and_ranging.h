// Finds out, while a device is set up, whether its flash and its ranging sensor work.
#pragma once

namespace rezaz {

class DeviceContext;
struct GenericDeviceContextOptions;

// Registers those that power up and down; the others are logged and left out.
void RegisterFlashAndRanging(const GenericDeviceContextOptions& options, DeviceContext& context);

}  // namespace rezaz
