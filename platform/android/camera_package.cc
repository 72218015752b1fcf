#include "platform/android/camera_package.h"

#include <unistd.h>

#include <cerrno>
#include <string>

namespace platform {
namespace {

namespace fs = std::filesystem;

// Through a rename, for programs that share the root.
void Link(const fs::path& link, const fs::path& target, std::error_code& error) {
  if (fs::is_directory(fs::symlink_status(link, error))) return;
  const fs::path draft = link.string() + "." + std::to_string(getpid());
  fs::create_directories(link.parent_path(), error);
  if (!error) fs::create_directory_symlink(target, draft, error);
  if (!error) fs::rename(draft, link, error);
}

}  // namespace

bool InstallCameraPackage(const fs::path& root, std::string_view product) {
  const fs::path package = root / "apex/com.vorivu.orlex.camera.hal";
  std::error_code error;
  const fs::path programs = fs::read_symlink("/proc/self/exe", error).parent_path();
  if (!error) Link(package / "lib64", programs, error);
  if (!error) Link(package / "etc/lib64/camera", programs / "tuning" / product, error);
  errno = error.value();
  return !error;
}

}  // namespace platform
