// What a scaler tells the data dump about one of its plans.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/opaque_metadata.h"

namespace rezaz {

// The lists have an entry for each output. Formats are the hardware's numbers; -1: none.
struct ScalerSettingMetadata : OpaqueMetadata {
  static constexpr std::string_view kFinalName = "FinalScalerSetting";
  static constexpr std::string_view kRawToYuvName = "RawToYuvScalerSetting";

  std::vector<Rect> crops;  // of the image that the output's scaler gets
  std::vector<Size> output_sizes;
  Rect up_scaler_crop;  // of the input image; empty while that stage is bypassed, like its output
  Size up_scaler_output_size;
  std::vector<int32_t> formats;
  int32_t input_format = -1;
  std::string name;  // of the block, where a chip has several kinds
  Rect roi;          // of the input image
};

}  // namespace rezaz
