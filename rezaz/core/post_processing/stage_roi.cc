#include "rezaz/core/post_processing/stage_roi.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

StatusOr<PostProcRoiCalculator::PostProcRoi> CalculateStageRoi(const Image& image, const ScalerRequest& request,
                                                               const CameraMetadata& settings,
                                                               const PixelCropRect* requested_region,
                                                               const StageRoiOptions& options) {
  const Image::Sideband& sideband = image.GetSideband();
  if (const auto& shown = sideband.crop_region; shown && !(shown->width() > 0 && shown->height() > 0)) {
    return InvalidArgumentErrorBuilder() << "The input image has an empty crop: " << *shown;
  }
  PostProcRoiCalculator::Input input = {
      .input_image_info = {image.GetSize(), sideband.crop_region, options.align_to_even},
      .scaler_request = request,
      .post_warp_crop = sideband.warp_crop_applied ? std::nullopt : options.post_warp_crop,
      .crop_for_rotation = options.crop_for_rotation,
  };
  if (requested_region != nullptr) {
    const uint8_t stabilization = options.result_crop_mode == ResultCropMode::kAsProcessedWhenStabilized
                                      ? settings.GetFirst<uint8_t>(ANDROID_CONTROL_VIDEO_STABILIZATION_MODE).value_or(0)
                                      : 0;
    input.result_roi_source = {stabilization, *requested_region, options.crop_space_size};
  }
  const PostProcRoiCalculator::PostProcRoi roi = PostProcRoiCalculator::Calculate(input);
  if (!options.log_name.empty()) LOG(INFO) << options.log_name << " ROI calculation: {" << input << ", " << roi << " }";
  return roi;
}

}  // namespace rezaz
