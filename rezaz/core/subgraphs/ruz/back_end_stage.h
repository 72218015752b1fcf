// Builds the nodes that develop raw images into YUV: the image pipe of the realtime streams, and a second one for a
// JPEG that is larger than the video.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/core/subgraphs/ruz/isp_plan.h"

namespace rezaz {

class IlkNode;
class StatisticsNode;

// Who reads a picture; the numbers appear in the log.
enum class YuvConsumer : int32_t { kTemporalDenoise = 0, kVideoBokeh = 1, kScaler = 2, kFramework = 3 };

// A picture on its way to the warp and the scalers.
struct BackEndImage {
  OutputProxy output;
  HalImageFormat format;
  Deferrable<Size>& size;
};

// Empty where the streams need no such picture.
struct BackEndStage {
  std::optional<BackEndImage> intermediate;  // as it leaves the image pipe
  std::optional<BackEndImage> final;
  std::optional<BackEndImage> snapshot;
  IlkNode* ilk = nullptr;  // wants a small copy of the intermediate picture
  std::shared_ptr<CropCalculator> crop_calculator;
};

// An image pipe beside the main one, for the pictures that go their own way. It never scales.
struct SeparateImagePipe {
  std::string suffix;  // of the node's name
  PipelineUseCase use_case{};
  DeferredPort& request;
  DeferredPort& tuning;
  std::optional<HalImageFormat> format = {};  // none: what a scaler reads
  std::vector<IpConnection> output_connections = {};
};
StatusOr<BackEndImage> AddSeparateImagePipe(SubgraphBuildContext& context, const IspPlan& plan,
                                            const std::shared_ptr<Allocator>& allocator, const SeparateImagePipe& pipe);

// `statistics` must crop as the image pipe does, and so has a say in what that may do.
StatusOr<BackEndStage> AddBackEndStage(const IspSubgraphArgs& args, const IspPlan& plan, StatisticsNode& statistics);

}  // namespace rezaz
