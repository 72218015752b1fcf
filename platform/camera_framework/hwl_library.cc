#include "platform/camera_framework/hwl_library.h"

#include <dlfcn.h>

#include "platform/android/binder.h"

namespace android::vorivu_camera_hal {
namespace {

template <typename Function>
bool Resolve(void* module, const char* name, Function& function, std::string* error) {
  function = reinterpret_cast<Function>(dlsym(module, name));
  if (function == nullptr) *error = std::string("it does not export ") + name;
  return function != nullptr;
}

}  // namespace

std::optional<HwlLibrary> LoadHwlLibrary(const std::string& path, std::string* error) {
  ABinderProcess_startThreadPool();  // the library counts on its process for the threads on which services call back
  // Never closed: the library's threads and registrations outlive whatever it hands out.
  void* module = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (module == nullptr) {
    *error = dlerror();
    return std::nullopt;
  }
  HwlLibrary library;
  if (Resolve(module, "CreateCameraProviderHwl", library.create_camera_provider_hwl, error) &&
      Resolve(module, "GetCaptureSessionFactory", library.get_capture_session_factory, error) &&
      Resolve(module, "GetSnapshotProcessBlockFactory", library.get_snapshot_process_block_factory, error)) {
    return library;
  }
  return std::nullopt;
}

}  // namespace android::vorivu_camera_hal
