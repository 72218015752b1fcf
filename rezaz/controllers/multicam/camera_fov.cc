#include "rezaz/controllers/multicam/camera_fov.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

constexpr std::string_view kFovNames[] = {"Wide",         "Tele",       "Ultrawide",  "WideVirtual", "FrontWide",
                                          "FrontVirtual", "FrontOuter", "FrontInner", "TeleVirtual", "UltraWideVirtual",
                                          "Remote"};

constexpr struct {
  CameraPosition position;
  LensType lens_type;
  CameraFov real, twin;
} kLenses[] = {
    {CameraPosition::kRear, LensType::kNormal, CameraFov::kWide, CameraFov::kWideVirtual},
    {CameraPosition::kRear, LensType::kTele, CameraFov::kTele, CameraFov::kTeleVirtual},
    {CameraPosition::kRear, LensType::kWide, CameraFov::kUltrawide, CameraFov::kUltraWideVirtual},
    {CameraPosition::kFront, LensType::kNormal, CameraFov::kFrontWide, CameraFov::kFrontVirtual},
};

double DiagonalFovRadians(const CameraId& camera) {
  const CameraCharacteristics& record = *camera.GetCameraCharacteristics();
  const double focal_length = record.lens_infos.front().focal_length;
  const SizeF size = record.sensor.info.physical_size;
  return focal_length == 0 ? 0 : 2 * std::atan(std::hypot(size.width, size.height) / (2 * focal_length));
}

}  // namespace

CameraFov GetCameraFov(const ModuleSpec& module) {
  if (module.position == CameraPosition::kFrontInner) return CameraFov::kFrontInner;
  if (module.position == CameraPosition::kFrontOuter) return CameraFov::kFrontOuter;
  if (module.position == CameraPosition::kRemote) return CameraFov::kRemote;
  for (const auto& lens : kLenses) {
    if (lens.position != module.position || lens.lens_type != module.lens_type) continue;
    return module.instance == SensorInstance::kReal ? lens.real : lens.twin;
  }
  LOG(FATAL) << "Unknown camera FOV for " << CameraPositionToString(module.position) << " "
             << LensTypeToString(module.lens_type) << " " << SensorInstanceToString(module.instance);
  return CameraFov::kUnknown;
}

CameraFov StringToCameraFov(std::string_view text) {
  const auto fov = static_cast<CameraFov>(std::ranges::find(kFovNames, text) - kFovNames);
  if (fov == CameraFov::kUnknown) LOG(WARNING) << "Can't found CameraFov for " << text;
  return fov;
}

std::ostream& operator<<(std::ostream& out, CameraFov fov) {
  const auto index = static_cast<size_t>(fov);
  return out << (index < std::size(kFovNames) ? kFovNames[index] : "UnknownFOV");
}

std::string NameAndNumber(const CameraId& camera) {
  return CameraIdToString(camera) + "(" + std::to_string(NumberOf(camera)) + ")";
}

bool AreSiblings(const CameraId& a, const CameraId& b) {
  return a != b && a.GetModuleSpec().position == b.GetModuleSpec().position &&
         a.GetModuleSpec().lens_type == b.GetModuleSpec().lens_type;
}

Status SortCamerasByFov(std::vector<CameraId>& cameras) {
  constexpr double kSameFov = 0.001;
  for (const CameraId& camera : cameras) {
    if (!camera.GetCameraCharacteristics()->lens_infos.empty()) continue;
    return NotFoundErrorBuilder() << "CameraCharacteristics for CameraId " << CameraIdToString(camera)
                                  << " has empty lens_infos.";
  }
  std::ranges::stable_sort(cameras, [](const CameraId& a, const CameraId& b) {
    const double wider_by = DiagonalFovRadians(a) - DiagonalFovRadians(b);
    if (std::abs(wider_by) > kSameFov) return wider_by > 0;
    return IsVirtual(a) != IsVirtual(b) ? IsVirtual(b) : a < b;
  });
  return OkStatus();
}

}  // namespace rezaz
