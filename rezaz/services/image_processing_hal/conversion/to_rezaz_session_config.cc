/*
 * Turns the session configuration of a client into the coordinator's own type. The kind of the
 * first entry picks the path: blending carries over a mode alone, scaling the input size and the
 * list of output sizes.
 */
#include "rezaz/services/image_processing_hal/conversion/to_rezaz_session_config.h"

namespace rezaz {

StatusOr<SingleFrameProcessingConfig> ToRezazSessionConfig(
    const aidl::com::vorivu::android::imageprocessing::common::sessionconfig::SessionConfig& config) {
  using Tag = aidl::com::vorivu::android::imageprocessing::common::sessionconfig::SingleFrameProcessingConfigTag;
  if (config.singleFrameProcessingConfigs.empty()) return InvalidArgumentError("The session has no configuration");
  const auto& first = config.singleFrameProcessingConfigs.front();
  if (first.getTag() == Tag::blendingConfig) {
    const auto mode = static_cast<BlendingMode>(first.get<Tag::blendingConfig>().blendingMode);
    return SingleFrameProcessingConfig{.config = BlendingConfig{mode}};
  }
  const auto& scaling = first.get<Tag::scalingConfig>();
  // Formats are only checked for presence and not passed on. Sizes go through as they come; a
  // width of -64 is refused later, when the session is created.
  if (scaling.inputFormat == 0 || scaling.outputFormat == 0) return InvalidArgumentError("A pixel format is missing");
  ScalingConfig converted = {.input_size = {scaling.inputSize.width, scaling.inputSize.height}};
  for (const auto& [width, height] : scaling.outputSizes) converted.output_sizes.push_back({width, height});
  return SingleFrameProcessingConfig{.config = std::move(converted)};
}

}  // namespace rezaz
