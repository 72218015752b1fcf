// What electronic stabilisation made of one frame. It is sent before the stabilisation controller has filled it; its
// frames are done with `result_fence`.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"

namespace rezaz {

// In pixels of the active array.
struct EisCropRoi {
  RectF crop_window;    // what the stabilised picture shows
  RectF tracked_point;  // where that window lies in the shaking frame
  RectF margin;         // the window and all that it may move over
  std::optional<RectF> track_region;
};

class EisResult : public MetadataSource {
 public:
  static constexpr size_t kCamMotionStatusSize = 5;

  // Unavailable until `result_fence` is signalled.
  StatusOr<EisCropRoi> GetCropRoi() const;
  StatusOr<std::vector<float>> GetCamMotionStatus() const;

  // Unavailable until `kernel_fence` is signalled.
  StatusOr<std::vector<float>> GetDeblurKernel() const;
  StatusOr<std::vector<float>> GetBlurKernel() const;

  // Each only before its fence is signalled.
  void SetCropRoi(const EisCropRoi& crop_roi) { crop_roi_ = crop_roi; }
  void SetCamMotionStatus(std::vector<float> cam_motion_status);  // fatal unless there are kCamMotionStatusSize
  void SetKernels(std::vector<float> deblur_kernel, std::vector<float> blur_kernel);

  Fence* GetFence() const { return result_fence.GetFence(); }

  // Does not wait.
  std::shared_ptr<const CameraMetadata> GetMetadata() const override;
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override;

  // The node's, written before it sends the result.
  bool result_metadata_enabled = false;     // without it only `result_values` are published
  bool af_result_metadata_enabled = false;  // `af_values` need this too
  std::optional<int32_t> lens_position;
  bool is_sharp_frame = false;        // so little motion that others can be deblurred by it
  bool trigger_deblur_frame = false;  // so much that it should be deblurred
  std::optional<std::vector<float>> af_values;

  // The controller's.
  std::vector<float> result_values;
  std::optional<std::vector<float>> optional_result_values;
  SoftwareFence result_fence;
  SoftwareFence kernel_fence;

 private:
  EisCropRoi crop_roi_;
  std::vector<float> cam_motion_status_;
  std::vector<float> deblur_kernel_;
  std::vector<float> blur_kernel_;
};

}  // namespace rezaz
