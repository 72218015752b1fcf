// What the device manager and the session manager both answer about their camera. Failures are logged.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "platform/android/log.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/camera/default_request_settings.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"

namespace rezaz {

// The static metadata of a camera and of its physical cameras.
using CharacteristicsMap = absl::flat_hash_map<CameraId, std::shared_ptr<const CameraMetadata>>;

// Looks at its arguments, which outlive it. Other cameras are named by their framework id.
class CameraQueries {
 public:
  CameraQueries(const ModelSpecificDataController& model_data, const CameraId& camera_id,
                const CharacteristicsMap& characteristics, android::base::LogSeverity failure_severity)
      : model_data_(model_data),
        camera_id_(camera_id),
        characteristics_(characteristics),
        severity_(failure_severity) {}

  std::vector<uint32_t> GetPhysicalCameraIds() const;
  bool ArePhysicalCamerasCompatible(uint32_t first, uint32_t second) const;

  // Null on failure.
  const CameraMetadata* GetCharacteristics(const CameraId& camera) const;
  const CameraMetadata* GetPhysicalCameraCharacteristics(uint32_t physical_camera_id) const;
  std::unique_ptr<CameraMetadata> ConstructDefaultRequestSettings(RequestTemplate type) const;

 private:
  StatusOr<const CameraMetadata*> FindPhysicalCameraCharacteristics(uint32_t physical_camera_id) const;
  StatusOr<std::unique_ptr<CameraMetadata>> BuildDefaultRequest(RequestTemplate type) const;

  void LogFailure(std::string_view text) const;  // as an error or a warning
  template <typename T>
  T ValueOrLog(StatusOr<T> result) const;

  const ModelSpecificDataController& model_data_;
  const CameraId& camera_id_;
  const CharacteristicsMap& characteristics_;
  const android::base::LogSeverity severity_;
};

}  // namespace rezaz
