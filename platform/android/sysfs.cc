/*
 * Lays out a small tree of device files under a given root, for two display panels and five
 * clocks, and switches the first panel's power state in it. CreateSysfsNodes has to run first, as
 * SetDisplayState opens an existing file and creates none.
 */
#include "platform/android/sysfs.h"

#include <fmt/format.h>

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "platform/android/utils.h"

namespace platform {
namespace {

struct Panel {
  const char* connector;
  const char* backlight;
  const char* state;
  const char* brightness;
};
constexpr Panel kPanels[] = {
    {"card0-DSI-1", "panel0-backlight", "On", "1000"},
    {"card0-DSI-2", "panel1-backlight", "Off", "0"},
};
constexpr char kMaxBrightness[] = "4095";

struct Clock {
  const char* device;
  const char* kilohertz;
};
constexpr Clock kClocks[] = {
    {"17000010.devfreq_mif", "1014000"},   {"17000020.devfreq_int", "533000"}, {"17000050.devfreq_cam", "664000"},
    {"17000030.devfreq_intcam", "664000"}, {"17000060.devfreq_tnr", "664000"},
};

std::filesystem::path PanelFolder(const std::string& root, const Panel& panel) {
  return fmt::format("{}/sys/class/drm/{}/panel", root, panel.connector);
}

bool CreateNode(const std::filesystem::path& path, const std::string& value) {
  std::error_code error;
  // An existing file is left as it is, so a second run keeps what was written since the first.
  if (std::filesystem::exists(path, error)) return true;
  std::filesystem::create_directories(path.parent_path(), error);
  // Tests the error, not the return value, which is also false when the folder was there already.
  if (error) {
    errno = error.value();
    return false;
  }
  return android::base::WriteStringToFile(value + "\n", path);
}

}  // namespace

bool CreateSysfsNodes(const std::string& root) {
  // With an empty root the paths would start at the machine's own /sys.
  if (root.empty()) {
    errno = EINVAL;
    return false;
  }
  for (const Panel& panel : kPanels) {
    const std::filesystem::path folder = PanelFolder(root, panel);
    const std::filesystem::path backlight = folder / "backlight" / panel.backlight;
    if (!CreateNode(folder / "power_state", panel.state) || !CreateNode(backlight / "state", panel.state) ||
        !CreateNode(backlight / "brightness", panel.brightness) ||
        !CreateNode(backlight / "max_brightness", kMaxBrightness)) {
      return false;
    }
  }
  for (const Clock& clock : kClocks) {
    const std::string path = fmt::format("{0}/sys/devices/platform/{1}/devfreq/{1}/cur_freq", root, clock.device);
    if (!CreateNode(path, clock.kilohertz)) return false;
  }
  return true;
}

bool SetDisplayState(const std::string& root, std::string_view state) {
  const std::filesystem::path path = PanelFolder(root, kPanels[0]) / "power_state";
  const int fd = open(path.c_str(), O_WRONLY | O_CLOEXEC);
  if (fd < 0) return false;
  // Written over the old text at one go: without the moment in which a truncated file is empty.
  std::string text = std::string(state) + "\n";
  // Pads with newlines to the old length: "On" and its newline are 3 bytes, "Off" and its newline
  // 4, so "On" gets a second newline and no rest of the old text stays.
  text.resize(std::max<size_t>(text.size(), lseek(fd, 0, SEEK_END)), '\n');
  const bool written = pwrite(fd, text.data(), text.size(), 0) == static_cast<ssize_t>(text.size());
  // close comes first, so the descriptor goes even when the write fell short.
  return close(fd) == 0 && written;
}

}  // namespace platform
