#include "rezaz/api/camera/camera_id.h"

#include <span>
#include <string_view>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

constexpr std::string_view kPositionWords[] = {"Rear", "Front", "FrontInner", "FrontOuter", "Remote"};
constexpr std::string_view kLensTypeWords[] = {"", "Wide", "Tele", "MultiFov", "Stereo"};

template <typename Enum>
std::string_view WordOf(Enum value, std::span<const std::string_view> words) {
  const auto index = static_cast<size_t>(value);
  return index < words.size() ? words[index] : "";
}

}  // namespace

const ModuleSpec& CameraId::GetModuleSpec() const {
  CHECK(characteristics_ != nullptr) << "This CameraId names no camera";
  return characteristics_->module_spec;
}

std::string CameraIdToString(const CameraId& id) {
  if (id.GetCameraCharacteristics() == nullptr) return "";
  const ModuleSpec& module = id.GetModuleSpec();
  std::string text(WordOf(module.position, kPositionWords));
  text += WordOf(module.lens_type, kLensTypeWords);
  if (module.instance == SensorInstance::kVirtual) text += "Virtual";
  if (module.spectrum == LightSpectrum::kInfrared) text += "Infrared";
  return text;
}

}  // namespace rezaz
