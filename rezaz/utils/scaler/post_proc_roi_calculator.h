// Where the crop of a scaler request lies in the image that a later stage receives, which may be cropped already and
// may be cropped again by a warp. For the scaler and mesh-warp nodes.
#pragma once

#include <cstdint>
#include <optional>
#include <ostream>

#include "rezaz/api/math/geometry.h"

namespace rezaz {

struct ScalerRequest;

class PostProcRoiCalculator {
 public:
  struct Input {
    struct InputImageInfo {
      Size size;
      std::optional<NormalizedCrop> input_crop;  // what the image shows of the active array; fatal if empty
      std::optional<bool> align_to_even;
    };
    struct ResultRoiSource {
      int32_t stabilization_mode = 0;  // 0: report scaler_crop_region as it is
      Rect scaler_crop_region;         // active-array pixels
      Size crop_space_size;            // the active array
    };

    InputImageInfo input_image_info;
    const ScalerRequest& scaler_request;           // its crop and rotation count
    std::optional<NormalizedCrop> post_warp_crop;  // in fractions of the requested region
    std::optional<ResultRoiSource> result_roi_source;
    bool crop_for_rotation = false;  // narrows the regions so that a quarter turn fills the output
  };

  // In pixels of the image, but for the result.
  struct PostProcRoi {
    Rect requested_roi;
    std::optional<Rect> pixel_aligned_result_roi;  // requested_roi with even edges, when that was asked for
    std::optional<Rect> result_roi;  // the crop to report, in active-array pixels, when a source was given
    Rect max_roi;                    // all that the stage may read
  };

  static PostProcRoi Calculate(const Input& input);
};

std::ostream& operator<<(std::ostream& os, const PostProcRoiCalculator::Input& input);
std::ostream& operator<<(std::ostream& os, const PostProcRoiCalculator::PostProcRoi& roi);

}  // namespace rezaz
