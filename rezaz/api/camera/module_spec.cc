#include "rezaz/api/camera/module_spec.h"

#include <fmt/format.h>

#include <ostream>
#include <span>

namespace rezaz {
namespace {

template <typename Enum>
std::string_view NameOf(Enum value, std::span<const std::string_view> names, std::string_view unknown) {
  const auto index = static_cast<size_t>(value);
  return index < names.size() ? names[index] : unknown;
}

}  // namespace

std::string_view CameraPositionToString(CameraPosition position) {
  static constexpr std::string_view kNames[] = {"rear", "front", "front_inner", "front_outer", "remote"};
  return NameOf(position, kNames, "unknown_camera_position");
}

std::string_view LensTypeToString(LensType lens_type) {
  static constexpr std::string_view kNames[] = {"normal", "wide", "tele", "multi_fov", "stereo"};
  return NameOf(lens_type, kNames, "unknown_lens_type");
}

std::string_view SensorInstanceToString(SensorInstance instance) {
  static constexpr std::string_view kNames[] = {"real", "virtual"};
  return NameOf(instance, kNames, "unknown_sensor_instance");
}

std::string SensorModeFlagsToString(const SensorModeFlags& flags) {
  return fmt::format(
      "{{default_mode: {:d}, in_sensor_hdr: {:d}, remosaic: {:d}, max_resolution: {:d}, cropped_fov: {:d}, "
      "multiframe_hdr: {:d}}}",
      flags.default_mode, flags.in_sensor_hdr, flags.remosaic, flags.max_resolution, flags.cropped_fov,
      flags.multiframe_hdr);
}

std::ostream& operator<<(std::ostream& out, LightSpectrum spectrum) {
  static constexpr std::string_view kNames[] = {"visible", "infrared"};
  return out << NameOf(spectrum, kNames, "unknown_spectrum");
}

std::ostream& operator<<(std::ostream& out, const ModuleCapability& capability) {
  return out << SensorModeFlagsToString(capability);
}

std::ostream& operator<<(std::ostream& out, const ModuleSpec& spec) {
  return out << "{position: " << CameraPositionToString(spec.position)
             << ", lens_type: " << LensTypeToString(spec.lens_type) << ", spectrum: " << spec.spectrum
             << ", instance: " << SensorInstanceToString(spec.instance) << ", capability: " << spec.capability << "}";
}

}  // namespace rezaz
