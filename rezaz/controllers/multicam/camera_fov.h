// The kinds of camera by what they see, and what else tells the physical cameras of a logical camera apart.
#pragma once

#include <cstdint>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

enum class CameraFov : int32_t {
  kWide = 0,  // the main camera, whose lens type is "normal"
  kTele = 1,
  kUltrawide = 2,
  kWideVirtual = 3,
  kFrontWide = 4,
  kFrontVirtual = 5,
  kFrontOuter = 6,
  kFrontInner = 7,
  kTeleVirtual = 8,
  kUltraWideVirtual = 9,
  kRemote = 10,
  kUnknown = 11,
};

// Fatal for a module that is no single camera.
CameraFov GetCameraFov(const ModuleSpec& module);
inline CameraFov GetCameraFov(const CameraId& camera) { return GetCameraFov(camera.GetModuleSpec()); }
constexpr uint32_t FovBit(CameraFov fov) { return 1u << static_cast<int>(fov); }

CameraFov StringToCameraFov(std::string_view text);  // "Tele"; warns of any other text
std::ostream& operator<<(std::ostream& out, CameraFov fov);

// The modules that have a role in zooming. A camera plays it only when its whole description is equal.
inline constexpr ModuleCapability kRemosaicCapability = {
    .default_mode = false, .in_sensor_hdr = false, .remosaic = true, .max_resolution = true};
inline constexpr ModuleSpec kWideModule = {};
inline constexpr ModuleSpec kUltrawideModule = {.lens_type = LensType::kWide};
inline constexpr ModuleSpec kTeleModule = {.lens_type = LensType::kTele};
inline constexpr ModuleSpec kWideVirtualModule = {.instance = SensorInstance::kVirtual,
                                                  .capability = kRemosaicCapability};
inline constexpr ModuleSpec kTeleVirtualModule = {
    .lens_type = LensType::kTele, .instance = SensorInstance::kVirtual, .capability = kRemosaicCapability};
inline constexpr ModuleSpec kFrontWideModule = {.position = CameraPosition::kFront};
inline constexpr ModuleSpec kFrontVirtualModule = {
    .position = CameraPosition::kFront,
    .instance = SensorInstance::kVirtual,
    .capability = {.default_mode = false, .in_sensor_hdr = false, .cropped_fov = true}};

// The number by which votes, results and logs name a camera.
inline uint32_t NumberOf(const CameraId& camera) { return camera.GetVorivuCameraHalIdDeprecated(); }
std::string NameAndNumber(const CameraId& camera);  // "RearWide(3)"

inline bool IsVirtual(const CameraId& camera) { return camera.GetModuleSpec().instance == SensorInstance::kVirtual; }

// Two cameras that look through one lens.
bool AreSiblings(const CameraId& a, const CameraId& b);

// Widest first; a real camera before its virtual twin of the same view.
Status SortCamerasByFov(std::vector<CameraId>& cameras);

}  // namespace rezaz
