// Names one camera module of the device by where it sits and what it sees. It is the key of every table that holds
// data per module: calibration, tuning, drivers.

#pragma once

#include <compare>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>
#include <utility>

namespace rezaz {

enum class CameraPosition : int32_t { kRear = 0, kFront = 1, kFrontInner = 2, kFrontOuter = 3, kRemote = 4 };
enum class LensType : int32_t { kNormal = 0, kWide = 1, kTele = 2, kMultiFov = 3, kStereo = 4 };
enum class LightSpectrum : int32_t { kVisible = 0, kInfrared = 1 };
enum class SensorInstance : int32_t { kReal = 0, kVirtual = 1 };

// What the sensor modes of a camera offer.
struct ModuleCapability {
  bool default_mode = true;
  bool in_sensor_hdr = true;
  bool remosaic = false;
  bool max_resolution = false;
  bool cropped_fov = false;
  bool multiframe_hdr = false;

  friend auto operator<=>(const ModuleCapability&, const ModuleCapability&) = default;
};
using SensorModeFlags = ModuleCapability;

struct ModuleSpec {
  CameraPosition position = CameraPosition::kRear;
  LensType lens_type = LensType::kNormal;
  LightSpectrum spectrum = LightSpectrum::kVisible;
  SensorInstance instance = SensorInstance::kReal;
  ModuleCapability capability = {};

  // The module whose hardware serves this one.
  ModuleSpec RealCounterpart() const { return {position, lens_type, spectrum, SensorInstance::kReal, {}}; }

  friend auto operator<=>(const ModuleSpec&, const ModuleSpec&) = default;

  template <typename H>
  friend H AbslHashValue(H state, const ModuleSpec& spec) {
    const ModuleCapability& c = spec.capability;
    return H::combine(std::move(state), spec.position, spec.lens_type, spec.spectrum, spec.instance, c.default_mode,
                      c.in_sensor_hdr, c.remosaic, c.max_resolution, c.cropped_fov, c.multiframe_hdr);
  }
};

std::string_view CameraPositionToString(CameraPosition position);   // "front_inner"
std::string_view LensTypeToString(LensType lens_type);              // "multi_fov"
std::string_view SensorInstanceToString(SensorInstance instance);   // "real"
std::string SensorModeFlagsToString(const SensorModeFlags& flags);  // "{default_mode: 1, in_sensor_hdr: 0, ...}"

std::ostream& operator<<(std::ostream& out, LightSpectrum spectrum);
std::ostream& operator<<(std::ostream& out, const ModuleCapability& capability);
std::ostream& operator<<(std::ostream& out, const ModuleSpec& spec);

}  // namespace rezaz
