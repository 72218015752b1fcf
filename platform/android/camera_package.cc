#include "platform/android/camera_package.h"

#include <unistd.h>

#include <cerrno>
#include <string>

namespace platform {

bool InstallCameraPackage(const std::filesystem::path& root, std::string_view product) {
  namespace fs = std::filesystem;
  const fs::path link = root / "apex/com.vorivu.orlex.camera.hal/etc/lib64/camera";
  std::error_code error;
  if (fs::is_directory(fs::symlink_status(link, error))) return true;

  // Through a rename, for programs that share the root.
  const fs::path tuning = fs::read_symlink("/proc/self/exe", error).parent_path() / "tuning" / product;
  const fs::path draft = link.string() + "." + std::to_string(getpid());
  if (!error) fs::create_directories(link.parent_path(), error);
  if (!error) fs::create_directory_symlink(tuning, draft, error);
  if (!error) fs::rename(draft, link, error);
  errno = error.value();
  return !error;
}

}  // namespace platform
