#include "rezaz/core/data_types/eis_result.h"

#include <array>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {

namespace tags = rezaz_vendor_tags;

StatusOr<EisCropRoi> EisResult::GetCropRoi() const {
  if (!result_fence.IsSignaled()) return UnavailableError("Crop roi is not available");
  return crop_roi_;
}

StatusOr<std::vector<float>> EisResult::GetCamMotionStatus() const {
  if (!result_fence.IsSignaled()) return UnavailableError("Cam motion status is not available");
  return cam_motion_status_;
}

StatusOr<std::vector<float>> EisResult::GetDeblurKernel() const {
  if (!kernel_fence.IsSignaled()) return UnavailableError("deblur kernel is not available");
  return deblur_kernel_;
}

StatusOr<std::vector<float>> EisResult::GetBlurKernel() const {
  if (!kernel_fence.IsSignaled()) return UnavailableError("blur kernel is not available");
  return blur_kernel_;
}

void EisResult::SetCamMotionStatus(std::vector<float> cam_motion_status) {
  CHECK(cam_motion_status.size() == kCamMotionStatusSize);
  cam_motion_status_ = std::move(cam_motion_status);
}

void EisResult::SetKernels(std::vector<float> deblur_kernel, std::vector<float> blur_kernel) {
  deblur_kernel_ = std::move(deblur_kernel);
  blur_kernel_ = std::move(blur_kernel);
}

std::shared_ptr<const CameraMetadata> EisResult::GetMetadata() const {
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  const auto write = [&](uint32_t tag, const auto& values) { metadata->InsertOrUpdateRaw(tag, RawValues::Of(values)); };
  write(tags::kStabilizationResult, result_values);
  if (!result_metadata_enabled) return metadata;

  if (lens_position) write(tags::kMeanLensPosition, std::array{*lens_position});
  if (af_result_metadata_enabled && af_values) write(tags::kStabilizationAfValues, *af_values);
  if (optional_result_values) write(tags::kStabilizationFloats, *optional_result_values);
  const RectF& crop = crop_roi_.tracked_point;
  write(tags::kStabilizationCropRegion, std::array{crop.left(), crop.top(), crop.right(), crop.bottom()});
  return metadata;
}

absl::flat_hash_set<uint32_t> EisResult::GetMetadataTags() const {
  return {tags::kStabilizationResult, tags::kMeanLensPosition, tags::kStabilizationAfValues, tags::kStabilizationFloats,
          tags::kStabilizationCropRegion};
}

}  // namespace rezaz
