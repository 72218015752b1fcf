#include "rezaz/utils/three_a/algo_parsers/asd_input_parser.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/utils/three_a/algo_parsers/face_roi.h"

namespace rezaz {
namespace {

enum SkipParseReason : uint32_t { kParsed = 0, kSkipped = 1 };

const rezaz_api::ExposureStatistics* GetPrimaryStats(const AsdFrameInputs& frame) {
  if (frame.primary_stats != nullptr) return frame.primary_stats.get();
  return frame.stats != nullptr ? frame.stats->GetPrimaryExposure().get() : nullptr;
}

bool IsMultipleOf(int64_t number, int32_t divisor) { return divisor == 0 ? number == 0 : number % divisor == 0; }

}  // namespace

Status AsdInputParser::Parse(AsdControllerInput& input, const AsdConfigData& config, int32_t frame_divisor) const {
  const auto& bundle = input.synchronized_input;
  if (bundle.empty()) return InvalidArgumentError("AsdInputParser encountered an empty payload");
  for (size_t i = 0; i < bundle.size(); ++i) CHECK(bundle[i].input != nullptr) << i;

  auto parsed = std::make_shared<AsdAlgoInput>();
  parsed->statistics = ParseBgStats(input, frame_divisor);

  const AsdFrameInputs& newest = *bundle.back().input;
  if (newest.yuv_image != nullptr && newest.yuv_image->GetSideband().crop_region && config.sensor_mode != nullptr) {
    const NormalizedCrop& crop = *newest.yuv_image->GetSideband().crop_region;
    const Size active_array = config.sensor_mode->active_array_size;
    parsed->faces = ParseAsdFaceRoi(active_array, newest.face_detection.get(), crop, FaceDetectionType::kHumanFaces);
    parsed->doubled_faces =
        ParseAsdFaceRoi(active_array, newest.face_detection.get(), crop, FaceDetectionType::kDoubledHumanFaces);
  }
  input.parsed_statistics = std::move(parsed);
  return OkStatus();
}

std::unique_ptr<ParsedSimpleStatistics> AsdInputParser::ParseBgStats(const AsdControllerInput& input,
                                                                     int32_t frame_divisor) const {
  const rezaz_api::ExposureStatistics* newest = GetPrimaryStats(*input.synchronized_input.back().input);
  if (newest == nullptr) {
    LOG(DEBUG) << "Exposure stats is nullptr. ParseBGStats failed";
    return nullptr;
  }
  const rezaz_api::CommonPixelGridStatistics* stats = newest->GetWbStats();
  const rezaz_api::AeStatsGridBlockConfig* params = newest->GetWbStatsParam(/*force=*/false);
  if (stats == nullptr || params == nullptr) {
    LOG(DEBUG) << "stats or stats_params is nullptr. ParseBgStats failed";
    return nullptr;
  }

  auto parsed = std::make_unique<ParsedSimpleStatistics>();
  parsed->start_x = params->start_x;
  parsed->start_y = params->start_y;
  parsed->num_regions = stats->GetNumRegions();
  parsed->grid_width = params->grid_width;
  parsed->grid_height = params->grid_height;
  parsed->saturation.fill(params->saturation_threshold);
  parsed->max_bit = stats->GetDataBitDepth() - 1;
  for (const auto& frame : input.synchronized_input) {
    std::unique_ptr<AsdGrid> grid;
    if (IsMultipleOf(frame.frame_number, frame_divisor))
      grid = ParseFrame(*frame.input, params->grid_width * params->grid_height);
    parsed->skip_parse_reason.push_back(grid != nullptr ? kParsed : kSkipped);
    parsed->parsed_grids.push_back(std::move(grid));
  }
  return parsed;
}

std::unique_ptr<AsdGrid> AsdInputParser::ParseFrame(const AsdFrameInputs& frame, int32_t cell_count) const {
  const rezaz_api::ExposureStatistics* exposure = GetPrimaryStats(frame);
  if (exposure == nullptr || exposure->GetWbStats() == nullptr) return nullptr;
  auto grid = std::make_unique_for_overwrite<AsdGrid>();
  if (const Status status = ParseBgGrid(*exposure->GetWbStats(), *grid, cell_count); !status.ok()) {
    LOG(DEBUG) << "AsdInputParser: " << status;
    return nullptr;
  }
  return grid;
}

}  // namespace rezaz
