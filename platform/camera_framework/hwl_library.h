// The three functions through which the framework enters a camera library, and their loader.
#pragma once

#include <optional>
#include <string>

#include "platform/camera_framework/camera_provider_hwl.h"
#include "platform/camera_framework/capture_session.h"
#include "platform/camera_framework/process_block.h"

// Defined and exported by the camera library. Plain pointers, since C linkage has no owning ones.
extern "C" {
// The caller owns the provider. Null: the camera HAL cannot start.
android::vorivu_camera_hal::CameraProviderHwl* CreateCameraProviderHwl();
// The caller owns the factory, a new one per call.
android::vorivu_camera_hal::CaptureSessionFactory* GetCaptureSessionFactory();
// One per process, never destroyed.
android::vorivu_camera_hal::ProcessBlockFactory* GetSnapshotProcessBlockFactory();
}

namespace android::vorivu_camera_hal {

struct HwlLibrary {
  decltype(&CreateCameraProviderHwl) create_camera_provider_hwl = nullptr;
  decltype(&GetCaptureSessionFactory) get_capture_session_factory = nullptr;
  decltype(&GetSnapshotProcessBlockFactory) get_snapshot_process_block_factory = nullptr;
};

// Loads the library for the rest of the process. Nothing, and the reason in `*error`, when it or
// one of the functions is missing.
std::optional<HwlLibrary> LoadHwlLibrary(const std::string& path, std::string* error);

}  // namespace android::vorivu_camera_hal
