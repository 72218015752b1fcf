#include "rezaz/utils/three_a/algo_parsers/awb_input_parser.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>
#include <utility>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/utils/three_a/algo_parsers/face_roi.h"
#include "rezaz/utils/three_a/algo_parsers/roi_mapping.h"
#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"
#include "rezaz/utils/three_a/input_utils.h"

namespace rezaz {
namespace {

using rezaz_api::AwbLscWindowMetadata;
using rezaz_api::ExposureStatistics;
using FpsRange = std::pair<float, float>;

constexpr Property<bool> kForceNoSkip{"vendor.camera.force_no_skip_awb", false,
                                      "white balance skips no frames, whatever throttling asks"};

constexpr FpsRange kFixed60Fps = {60, 60};
constexpr FpsRange kVariable60Fps = {15, 60};

int32_t GetGridParsePeriod(const std::optional<FpsRange>& fps, const AwbParsingPeriods& periods) {
  if (!fps) {
    LOG(WARNING) << "Could not retrieve target fps. Defaulting to parsing at every frame.";
    return 1;
  }
  const auto [other, fixed_60, variable_60] = periods;
  return std::max(1, fps == kFixed60Fps ? fixed_60 : fps == kVariable60Fps ? variable_60 : other);
}

Status ValidateExposureStats(const ExposureStatistics* stats) {
  if (stats == nullptr) return InvalidArgumentError("Exposure stats is null");
  if (stats->GetWbStatsParam(/*force=*/false) == nullptr) return InvalidArgumentError("WB stats param is null");
  if (stats->GetWbStats() == nullptr) return InvalidArgumentError("WB stats is null");
  return OkStatus();
}

// Not initialised.
StatusOr<ParsedAwbStatsStorage> AllocateStorage(Allocator* allocator) {
  constexpr size_t kSize = sizeof(ParsedAwbSimpleStatistics);
  if (allocator == nullptr) {
    LOG_EVERY_N_SEC(WARNING, 5) << "Heap allocator is not provided, memory allocation patterns is not optimal.";
    return ParsedAwbStatsStorage(std::make_unique_for_overwrite<ParsedAwbSimpleStatistics>());
  }
  ASSIGN_OR_RETURN(std::shared_ptr<Buffer> buffer, AllocateBuffer(*allocator, kSize, kAllocHeap, GetDoneFenceFactory(),
                                                                  {.name = "AllocateParsedAwbSimpleStatistics"}));
  ASSIGN_OR_RETURN(std::unique_ptr<BufferMapping> mapping, buffer->Map(0, kSize, BufferAccessMode::kReadWrite));
  return ParsedAwbStatsStorage(std::move(mapping));
}

AwbLscWindowMetadata GetGeometry(const rezaz_api::CommonPixelGridStatistics& stats,
                                 std::optional<size_t> window_index) {
  const rezaz_api::AwbLscStatsMetadata metadata = stats.GetAwbLscStatsMetadata();
  if (window_index && *window_index < metadata.win_roi_metadata.size()) return metadata.win_roi_metadata[*window_index];
  return metadata;
}

// The geometry is the device's word, so one that leaves the image is an error and no broken invariant.
StatusOr<RegionOfInterest> GetCoveredRegion(const AwbLscWindowMetadata& grid, Size image_size) {
  const int64_t right = grid.start_x + int64_t{grid.grid_width} * grid.cell_width;
  const int64_t bottom = grid.start_y + int64_t{grid.grid_height} * grid.cell_height;
  if (right > image_size.width || bottom > image_size.height) {
    return InvalidArgumentErrorBuilder() << "WB stats grid ends at " << right << "," << bottom << ", outside of "
                                         << image_size;
  }
  return RegionOfInterest(image_size, Rect(grid.start_x, grid.start_y, right, bottom));
}

RectF MoveRect(const RectF& rect, float dx, float dy) {
  return {rect.left() + dx, rect.top() + dy, rect.right() + dx, rect.bottom() + dy};
}

// As a set of at most one face.
FaceRoiSet ParseTouchRegion(const AwbParserInput& input, const AwbParseOptions& options) {
  FaceRoiSet set;
  if (options.region_mode != 1 && options.region_mode != 2) return set;

  FaceRoiSet::Face& entry = set.faces.front();
  const std::vector<MeteringRegion> regions =
      ParseMeteringRegions(input.settings_view, ANDROID_CONTROL_AWB_REGIONS, /*first_only=*/true);
  if (!regions.empty()) {
    entry.rect = ScaleRectToSensorOutput(regions.front().rect, GetBinning(*options.sensor_mode),
                                         options.sensor_mode->crop_offset);
    entry.score = regions.front().weight;
    set.count = 1;
  } else if (input.tracked_roi) {
    const RectF& frame = options.tracking_frame;
    const Size size = {static_cast<int32_t>(frame.width()), static_cast<int32_t>(frame.height())};
    entry.rect = MoveRect(input.tracked_roi->ToRectF(size), frame.left(), frame.top());
    entry.score = 1;
    set.count = 1;
  }
  return set;
}

void ParseRegions(const AwbParserInput& input, const AwbParseOptions& options, ParsedAwbInput& parsed) {
  const Size active_array = options.sensor_mode->active_array_size;
  const Point binning = GetBinning(*options.sensor_mode);
  const Point origin = options.sensor_mode->crop_offset;
  const RectF crop =
      GetCropWindow(input.crop_override, input.settings_view, active_array).value_or(GetBounds(active_array));
  parsed.awb_roi = ScaleRoiByValue(GetRoiScaleValue(input.settings_view), crop, binning, origin,
                                   ScaleRectToSensorOutput(crop, binning, origin));

  const std::optional<FaceRoiSet> faces = ParseFaceRoi(input.face_detection.get(), origin, binning, parsed.awb_roi,
                                                       /*parse_landmarks=*/true, FaceDetectionType::kHumanFaces);
  parsed.face_rois = faces && faces->count > 0 ? *faces : ParseTouchRegion(input, options);

  if (!parsed.bg_stats) return;
  const Rect& grid = parsed.bg_stats->frame.crop.crop_rect();
  for (FaceRoiSet::Face& face : std::span(parsed.face_rois.faces).first(parsed.face_rois.count)) {
    face.rect = MoveRect(face.rect, -grid.left(), -grid.top());
  }
}

}  // namespace

struct AwbInputParser::BgStatsContext {
  const ExposureStatistics* primary;
  const ExposureStatistics* long_exposure;  // null: not parsed
  Allocator* allocator;
  bool skip_grid;
  bool multi_exposure;
};

AwbInputParser::AwbInputParser(bool allow_skip_at_60fps)
    : allow_skip_at_60fps_(allow_skip_at_60fps), force_no_skip_(kForceNoSkip.Get()) {}

StatusOr<std::shared_ptr<ParsedAwbInput>> AwbInputParser::Parse(const AwbParserInput& input,
                                                                const AwbParseOptions& options, Allocator* allocator) {
  CHECK(options.sensor_mode != nullptr);
  auto parsed = std::make_shared<ParsedAwbInput>();
  const std::optional<FpsRange> fps = GetFpsRangeFromMetadata(input.settings_view);
  const bool force = force_no_skip_ || (!allow_skip_at_60fps_ && fps == kFixed60Fps);
  parsed->skipped =
      skip_director_.ShouldSkip(input.throttle_control.skip_3a, input, FrameSkipDirector::kAllOptOuts, force);
  if (parsed->skipped) return parsed;

  const bool skip_grid = input.stats_frame_number % GetGridParsePeriod(fps, options.grid_parse_periods) != 0;
  if (StatusOr<ParsedAwbInput::Stats> stats = ParseStats(input, options, allocator, skip_grid); stats.ok()) {
    parsed->bg_stats = *std::move(stats);
  } else {
    LOG(DEBUG) << "Failed to parse BG stats: " << stats.status();
  }
  ParseRegions(input, options, *parsed);
  return parsed;
}

StatusOr<ParsedAwbInput::Stats> AwbInputParser::ParseStats(const AwbParserInput& input, const AwbParseOptions& options,
                                                           Allocator* allocator, bool skip_grid) const {
  if (input.stats == nullptr) return InvalidArgumentError("Stats set is null");
  BgStatsContext context = {input.stats->GetPrimaryExposure().get(), nullptr, allocator, skip_grid,
                            options.multi_exposure};
  RETURN_IF_ERROR(ValidateExposureStats(context.primary)) << " in default exposure validation.";
  if (options.multi_exposure && input.stats->GetMode() != rezaz_api::ExposureMode::kSingleExposure) {
    context.long_exposure = input.stats->GetLastExposure().get();
    RETURN_IF_ERROR(ValidateExposureStats(context.long_exposure)) << " in long exposure validation.";
  }

  ParsedAwbInput::Stats stats;
  stats.frame_number = input.stats_frame_number;
  ASSIGN_OR_RETURN(stats.frame, BuildBgStatsRecord(context, std::nullopt));
  stats.windows.resize(context.primary->GetWbStats()->GetAwbLscStatsMetadata().win_roi_metadata.size());
  for (size_t i = 0; i < stats.windows.size(); ++i) {
    ASSIGN_OR_RETURN(stats.windows[i], BuildBgStatsRecord(context, i));
  }
  return stats;
}

StatusOr<BgStatsRecord> AwbInputParser::BuildBgStatsRecord(const BgStatsContext& context,
                                                           std::optional<size_t> window_index) const {
  const rezaz_api::AeStatsGridBlockConfig& params = *context.primary->GetWbStatsParam(/*force=*/false);
  const rezaz_api::CommonPixelGridStatistics& primary = *context.primary->GetWbStats();
  BgStatsRecord record;
  record.session_setting = context.multi_exposure;
  ASSIGN_OR_RETURN(record.primary_storage, ParseAwbGridStats(primary, context, window_index));
  ASSIGN_OR_RETURN(record.crop,
                   GetCoveredRegion(GetGeometry(primary, window_index), {params.image_width, params.image_height}));
  if (context.long_exposure != nullptr) {
    ASSIGN_OR_RETURN(record.long_storage,
                     ParseAwbGridStats(*context.long_exposure->GetWbStats(), context, window_index));
  }
  record.primary_stats = record.primary_storage.GetStatsPointer();
  record.long_stats = record.long_storage.GetStatsPointer();
  return record;
}

StatusOr<ParsedAwbStatsStorage> AwbInputParser::ParseAwbGridStats(const rezaz_api::CommonPixelGridStatistics& stats,
                                                                  const BgStatsContext& context,
                                                                  std::optional<size_t> window_index) const {
  ASSIGN_OR_RETURN(ParsedAwbStatsStorage storage, AllocateStorage(context.allocator));
  ParsedAwbSimpleStatistics& record = *storage.GetStatsPointer();
  if (context.skip_grid) {
    std::memset(&record.grid, 0, sizeof(record.grid));
  } else {
    RETURN_IF_ERROR(window_index ? ParseWindowBgStats(stats, *window_index, record.grid)
                                 : ParseBgStats(stats, record.grid));
    record.grid.capacity = ParsedAwbSimpleStatistics::kMaxRegions;
  }
  record.fresh = !context.skip_grid;
  const AwbLscWindowMetadata geometry = GetGeometry(stats, window_index);
  record.grid_width = geometry.grid_width;
  record.grid_height = geometry.grid_height;
  record.num_regions = stats.GetNumRegions();
  record.cell_width = geometry.cell_width;
  record.cell_height = geometry.cell_height;
  std::ranges::fill(record.saturation, geometry.saturation_threshold);
  record.max_bit = stats.GetDataBitDepth() - 1;
  record.parse_state = context.skip_grid ? kAwbGridSkipped : kAwbGridParsed;
  return storage;
}

}  // namespace rezaz
