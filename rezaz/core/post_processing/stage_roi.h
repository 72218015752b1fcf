// Where the crop of a request lies in the image that a scaler or the warp engine gets, and which crop it reports.
#pragma once

#include <optional>
#include <string_view>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/core/data_types/scaler_crop.h"
#include "rezaz/core/data_types/scaler_request.h"
#include "rezaz/utils/scaler/post_proc_roi_calculator.h"

namespace rezaz {

enum class ResultCropMode : int32_t {
  kAsRequested = 0,
  kAsProcessedWhenStabilized = 2,  // while the request has video stabilisation on
};

struct StageRoiOptions {
  // In fractions of what is requested; left out for an image that has had it.
  std::optional<NormalizedCrop> post_warp_crop = {};
  ResultCropMode result_crop_mode = ResultCropMode::kAsRequested;
  Size crop_space_size = {};  // the active array
  bool crop_for_rotation = false;
  std::optional<bool> align_to_even = {};
  std::string_view log_name = {};  // unless empty, the calculation is logged under it
};

// Has a result_roi when `requested_region` is given. InvalidArgument for an image that shows nothing of the frame.
StatusOr<PostProcRoiCalculator::PostProcRoi> CalculateStageRoi(const Image& image, const ScalerRequest& request,
                                                               const CameraMetadata& settings,
                                                               const PixelCropRect* requested_region,
                                                               const StageRoiOptions& options);

}  // namespace rezaz
