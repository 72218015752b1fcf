#include "rezaz/core/session_manager/camera_queries.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/metadata/default_request_metadata.h"

namespace rezaz {

void CameraQueries::LogFailure(std::string_view text) const {
  if (severity_ == android::base::ERROR) {
    LOG(ERROR) << text;
  } else {
    LOG(WARNING) << text;
  }
}

template <typename T>
T CameraQueries::ValueOrLog(StatusOr<T> result) const {
  if (!result.ok()) LogFailure(result.status().ToString());
  return std::move(result).value_or(T());
}

std::vector<uint32_t> CameraQueries::GetPhysicalCameraIds() const {
  std::vector<uint32_t> ids;
  for (const CameraId& camera : ValueOrLog(model_data_.GetPhysicalCameraIds(camera_id_))) {
    ids.push_back(camera.GetVorivuCameraHalIdDeprecated());
  }
  return ids;
}

bool CameraQueries::ArePhysicalCamerasCompatible(uint32_t first, uint32_t second) const {
  const StatusOr<CameraId> first_camera = model_data_.GetCameraIdFromZchCameraId(first);
  const StatusOr<CameraId> second_camera = model_data_.GetCameraIdFromZchCameraId(second);
  return first_camera.ok() && second_camera.ok() &&
         model_data_.ArePhysicalCamerasCompatible(camera_id_, *first_camera, *second_camera);
}

const CameraMetadata* CameraQueries::GetCharacteristics(const CameraId& camera) const {
  if (const auto found = characteristics_.find(camera); found != characteristics_.end()) return found->second.get();
  LogFailure("Couldn't find camera characteristics for camera id(" + CameraIdToString(camera) + ")!");
  return nullptr;
}

const CameraMetadata* CameraQueries::GetPhysicalCameraCharacteristics(uint32_t physical_camera_id) const {
  return ValueOrLog(FindPhysicalCameraCharacteristics(physical_camera_id));
}

StatusOr<const CameraMetadata*> CameraQueries::FindPhysicalCameraCharacteristics(uint32_t physical_camera_id) const {
  ASSIGN_OR_RETURN(const CameraId physical, model_data_.GetCameraIdFromZchCameraId(physical_camera_id));
  if (!model_data_.IsPhysicalCameraOf(camera_id_, physical)) {
    return InvalidArgumentErrorBuilder() << "physical_camera_id(" << CameraIdToString(physical)
                                         << ") doesn't belong to the logical camera id(" << CameraIdToString(camera_id_)
                                         << ")";
  }
  return GetCharacteristics(physical);
}

std::unique_ptr<CameraMetadata> CameraQueries::ConstructDefaultRequestSettings(RequestTemplate type) const {
  return ValueOrLog(BuildDefaultRequest(type));
}

StatusOr<std::unique_ptr<CameraMetadata>> CameraQueries::BuildDefaultRequest(RequestTemplate type) const {
  ASSIGN_OR_RETURN(const DefaultRequestSettings* settings, model_data_.GetDefaultRequest(camera_id_, type));
  const StatusOr<const CameraCharacteristics*> record = model_data_.GetCameraCharacteristics(camera_id_);
  if (!record.ok()) {
    return StatusBuilder(record.status().code())
           << "ModelSpecificDataController GetCameraCharacteristics returned: " << record.status();
  }
  const std::vector<uint32_t>& keys = (*record)->request.available_request_keys;
  auto metadata = std::make_unique<CameraMetadataImplementation>();
  RETURN_IF_ERROR(BuildDefaultRequestMetadata(*settings, {keys.begin(), keys.end()}, metadata.get()));
  return metadata;
}

}  // namespace rezaz
