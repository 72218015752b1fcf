#include "rezaz/utils/three_a/algo_parsers/ae_input_parser.h"

#include <utility>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/utils/three_a/algo_parsers/face_roi.h"
#include "rezaz/utils/three_a/algo_parsers/flicker_input_parser.h"
#include "rezaz/utils/three_a/algo_parsers/roi_mapping.h"
#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"

namespace rezaz {
namespace {

using rezaz_api::ExposureStatistics;

constexpr Property<bool> kUsePreLscStats{
    "persist.vendor.camera.zabc.enable_pre_lsc_ae_stats", false,
    "exposure meters by the statistics from before the correction of lens shading"};
constexpr Property<bool> kPrimaryStatsOnly{
    "vendor.camera.debug.enable_moreth_settings_v2plus", false,
    "of a sensor that takes several exposures, the primary one's statistics stand for all"};
constexpr Property<bool> kSkipAe{"vendor.camera.skip_ae", false, "exposure skips all frames that it may"};
constexpr Property<bool> kForceNoSkipAe{"vendor.camera.force_no_skip_ae", false,
                                        "exposure skips no frames, whatever throttling asks"};
constexpr Property<bool> kParseRois{"vendor.camera.debug.project_skerl_parse_ae_rois", true,
                                    "exposure gets its regions: crop, touch and faces"};
constexpr Property<bool> kParseFaceLandmarks{"vendor.camera.debug.project_skerl_parse_ae_face_landmarks", true,
                                             "exposure gets the landmarks of faces"};
constexpr Property<bool> kParseXyDiffSums{
    "vendor.camera.debug.ae_parse_xy_diff_sums", false,
    "exposure gets how much neighbouring pixels differ, from the white-balance statistics"};
constexpr Property<bool> kRoiLog{"vendor.camera.debug.enable_three_a_roi_logs", false,
                                 "logs the regions that exposure meters"};

constexpr int32_t kDefaultSaturation = 15296;

std::optional<int32_t> GetExposureCompensation(const CameraMetadata* settings) {
  if (settings == nullptr) return std::nullopt;
  const auto value = settings->GetEntryData<int32_t>(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION);
  return value.empty() ? std::nullopt : std::optional(value[0]);
}

// Null, and logs why, when the frame has none.
const rezaz_api::FlickerStatistics* FindFlickerStats(const AeSynchronizedInputs& frame) {
  if (frame.exposure_stats == nullptr) {
    LOG(DEBUG) << "AeInputParser: Exposure stats set is nullptr";
    return nullptr;
  }
  const ExposureStatistics* exposure = frame.exposure_stats->GetPrimaryExposure().get();
  if (exposure == nullptr) {
    LOG(DEBUG) << "AeInputParser: Exposure stats is nullptr";
    return nullptr;
  }
  if (exposure->GetFlickerStats() == nullptr) LOG(DEBUG) << "AeInputparser: Flicker stats is nullptr";
  return exposure->GetFlickerStats();
}

bool Succeeded(const Status& status) {
  if (!status.ok()) LOG(DEBUG) << "AeInputParser: " << status;
  return status.ok();
}

RectF DivideBySize(const RectF& rect, Size size) {
  return {rect.left() / size.width, rect.top() / size.height, rect.right() / size.width, rect.bottom() / size.height};
}

}  // namespace

// Lends each result a record, which comes back on whichever thread drops the result.
class AeInputParser::WorkRecords : public std::enable_shared_from_this<WorkRecords> {
 public:
  explicit WorkRecords(AeStatsWorkRecord* first) : idle_{first} {}

  std::shared_ptr<AeStatsWorkRecord> Lend() {
    return {Take(), [self = shared_from_this()](AeStatsWorkRecord* record) {
              const MutexLock lock(self->mutex_);
              self->idle_.push_back(record);
            }};
  }

 private:
  AeStatsWorkRecord* Take() {
    const MutexLock lock(mutex_);
    if (idle_.empty()) return added_.emplace_back(std::make_unique<AeStatsWorkRecord>()).get();
    AeStatsWorkRecord* const record = idle_.back();
    idle_.pop_back();
    return record;
  }

  Mutex mutex_;
  std::vector<AeStatsWorkRecord*> idle_ ABSL_GUARDED_BY(mutex_);
  std::vector<std::unique_ptr<AeStatsWorkRecord>> added_ ABSL_GUARDED_BY(mutex_);
};

AeInputParser::AeInputParser(AeStatsWorkRecord* work_record)
    : work_records_(std::make_shared<WorkRecords>(work_record)),
      use_pre_lsc_stats_(kUsePreLscStats.Get()),
      per_exposure_source_off_(kPrimaryStatsOnly.Get()),
      skip_ae_(kSkipAe.Get()),
      force_no_skip_ae_(kForceNoSkipAe.Get()),
      parse_ae_rois_(kParseRois.Get()),
      parse_ae_face_landmarks_(kParseFaceLandmarks.Get()),
      parse_xy_diff_sums_(kParseXyDiffSums.Get()),
      enable_roi_logs_(kRoiLog.Get()) {}

StatusOr<std::shared_ptr<AeAlgoInput>> AeInputParser::Parse(const AeParserInput& input, const AeParseContext& context) {
  if (input.synchronized_inputs.empty() || input.synchronized_inputs.back().input == nullptr) {
    return InvalidArgumentError("AEInputParser encountered an empty payload");
  }
  CHECK(context.sensor_mode != nullptr);
  auto parsed = std::make_shared<AeAlgoInput>();
  parsed->skipped = ShouldSkip(input, context);
  if (parsed->skipped) return parsed;

  const AeSynchronizedInputs& frame = *input.synchronized_inputs.back().input;
  parsed->motion = ParseMotion(frame);
  parsed->flicker = ParseFlicker(frame, context);
  RETURN_IF_ERROR(ParseExposures(frame, context.sensor_mode->exposure_count, *parsed));
  if (parse_ae_rois_) RETURN_IF_ERROR(ParseRoi(input, frame, context, *parsed));
  return parsed;
}

bool AeInputParser::ShouldSkip(const AeParserInput& input, const AeParseContext& context) {
  const std::optional<int32_t> compensation = GetExposureCompensation(input.settings_view);
  const bool compensation_changed = std::exchange(exposure_compensation_, compensation) != compensation;
  const bool force = compensation_changed || context.parse_mode == 1 || context.parse_mode == 2 || force_no_skip_ae_ ||
                     input.fps_range_changed;
  return skip_director_.ShouldSkip(skip_ae_ || input.throttle_control.skip_3a, input, FrameSkipDirector::kAllOptOuts,
                                   force);
}

std::unique_ptr<ParsedMotionStats> AeInputParser::ParseMotion(const AeSynchronizedInputs& frame) const {
  if (frame.motion_stats == nullptr) {
    LOG(DEBUG) << "Invalid Motion Stats Input";
    return nullptr;
  }
  auto motion = std::make_unique<ParsedMotionStats>();
  motion->width = frame.motion_stats->GetGridWidth();
  motion->height = frame.motion_stats->GetGridHeight();
  motion->cells.resize(motion->width * motion->height);
  if (!Succeeded(ParseMotionStats(*frame.motion_stats, motion->cells))) return nullptr;
  motion->metadata = frame.motion_stats->GetMotionMeteringMetadata();
  return motion;
}

std::unique_ptr<ParsedAeFlickerStats> AeInputParser::ParseFlicker(const AeSynchronizedInputs& frame,
                                                                  const AeParseContext& context) const {
  if (frame.sensor_properties == nullptr) {
    LOG(DEBUG) << "sensor_properties is nullptr.";
    return nullptr;
  }
  const rezaz_api::FlickerStatistics* stats = FindFlickerStats(frame);
  if (stats == nullptr) return nullptr;

  auto flicker = std::make_unique<ParsedAeFlickerStats>();
  flicker->samples.resize(stats->GetNumValues());
  if (!Succeeded(ParseFlickerStats(*stats, flicker->samples))) return nullptr;
  const rezaz_api::SensorPerFrameProperties& properties = *frame.sensor_properties;
  flicker->exposure_time_ms = ToDoubleMilliseconds(properties.exposure_time);
  flicker->sensor_gain_1 = properties.analog_gain;
  flicker->sensor_gain_2 = properties.digital_gain;
  flicker->sensor_factor = properties.isp_gain;
  flicker->frame_duration_ms = ToDoubleMilliseconds(properties.frame_duration);
  flicker->sensor_mode_index = context.sensor_mode->mode_index;
  flicker->timestamp = frame.soe_timestamp;
  flicker->row_count = CountSamplesInTwoFrames(properties, flicker->samples.size());
  return flicker;
}

Status AeInputParser::ParseExposures(const AeSynchronizedInputs& frame, uint32_t exposure_count,
                                     AeAlgoInput& parsed) const {
  if (frame.exposure_stats == nullptr) {
    LOG(DEBUG) << (exposure_count < 2 ? "exposure_stats is nullptr." : "exposure_stats_set is nullptr.");
    return OkStatus();
  }
  const auto parse = [&](const std::shared_ptr<ExposureStatistics>& stats, ParsedSpatialStats& record,
                         const ParsedSpatialStats*& grids, std::unique_ptr<ParsedRgbyHistogram>& histogram) {
    if (stats == nullptr) {
      LOG(DEBUG) << "exposure_stats is nullptr.";
      return OkStatus();
    }
    const Status status = ParseExposureStats(*stats, record);
    if (!status.ok() && status.code() != StatusCode::kInvalidArgument) return status;
    if (status.ok()) grids = &record;
    histogram = ParseRgbyHistograms(*stats);
    return OkStatus();
  };

  const auto& set = *frame.exposure_stats;
  const std::shared_ptr<ExposureStatistics>& primary = set.GetPrimaryExposure();
  const std::shared_ptr<AeStatsWorkRecord> work_record = work_records_->Lend();
  parsed.work_record = work_record;
  auto& [first, middle, last] = *work_record;
  if (exposure_count < 2) return parse(primary, first, parsed.single, parsed.single_histogram);

  // The front end may measure fewer exposures than the sensor takes.
  const bool use_primary = per_exposure_source_off_ || set.size() < exposure_count;
  RETURN_IF_ERROR(parse(primary, first, parsed.first, parsed.first_histogram));
  if (exposure_count > 2) {
    RETURN_IF_ERROR(
        parse(use_primary ? primary : set.GetMiddleExposure(), middle, parsed.middle, parsed.middle_histogram));
  }
  return parse(use_primary ? primary : set.GetLastExposure(), last, parsed.last, parsed.last_histogram);
}

Status AeInputParser::ParseExposureStats(const ExposureStatistics& stats, ParsedSpatialStats& record) const {
  record.valid = false;
  const rezaz_api::AeStatsGridBlockConfig* params = stats.GetAeStatsParam();
  const rezaz_api::CommonPixelGridStatistics* grid = stats.GetAeStats();
  if (params == nullptr || grid == nullptr) {
    LOG(DEBUG) << "Invalid lsc stats params or pointer. Stats params pointer: " << params
               << ". Stats pointer: " << grid;
    return InvalidArgumentError("Invalid lsc stats params or pointer.");
  }
  const int16_t saturation = params->saturation_threshold;
  if (saturation < 0) return InternalErrorBuilder() << "Saturation is less than 0. Saturation value: " << saturation;
  RETURN_IF_ERROR(ParseExposureGridStats(*grid, params->dark_threshold, saturation, record.post_lsc));

  record.roi_start_x = params->start_x;
  record.roi_start_y = params->start_y;
  record.num_regions = record.valid_region_count = grid->GetNumRegions();
  record.grid_width = params->grid_width;
  record.grid_height = params->grid_height;
  record.region_pixel_width = params->cell_width >> params->fractional_cell_bits;
  record.region_pixel_height = params->cell_height >> params->fractional_cell_bits;
  record.max_bit = grid->GetDataBitDepth() - 1;
  record.saturation.fill(saturation == 0 ? kDefaultSaturation : saturation);
  record.valid = true;

  const rezaz_api::CommonPixelGridStatistics* pre_lsc = stats.GetPreLscAeStats();
  record.use_post_lsc = !use_pre_lsc_stats_;
  record.has_pre_lsc = use_pre_lsc_stats_ && pre_lsc != nullptr &&
                       Succeeded(ParseExposureGridStats(*pre_lsc, params->dark_threshold, saturation, record.pre_lsc));

  const rezaz_api::CommonPixelGridStatistics* white_balance = stats.GetWbStats();
  record.xy_sums_valid = parse_xy_diff_sums_ && white_balance != nullptr && white_balance->HasV2ExtendedData() &&
                         Succeeded(ParseXyDiffSums(*white_balance, record.xy_sums));
  return OkStatus();
}

std::unique_ptr<ParsedRgbyHistogram> AeInputParser::ParseRgbyHistograms(const ExposureStatistics& stats) const {
  if (stats.GetRgbyHistogramParam(0) == nullptr) {
    LOG(DEBUG) << "RgbyHistogramParam is nullptr";
    return nullptr;
  }
  auto parsed = std::make_unique<ParsedRgbyHistogram>();
  for (size_t index = 0; ParsedRgbyHistogram::Region & region : parsed->regions) {
    const rezaz_api::RgbyHistogram* histogram = stats.GetRgbyHistogram(index++);
    if (histogram == nullptr) continue;
    for (std::vector<uint32_t>* bins : {&region.red, &region.green, &region.blue})
      bins->resize(histogram->GetNumBins());
    region.luma.resize(histogram->GetNumLumaBins());
    region.valid = Succeeded(ParseRgbyHistogram(*histogram, region));
  }
  const ParsedRgbyHistogram::Region& first = parsed->regions.front();
  if (!first.valid) {
    LOG(DEBUG) << "First ROI argument was invalid";
    return nullptr;
  }
  parsed->rgb_bin_count = first.red.size();
  parsed->luma_bin_count = first.luma.size();
  parsed->valid = true;
  return parsed;
}

Status AeInputParser::ParseRoi(const AeParserInput& input, const AeSynchronizedInputs& frame,
                               const AeParseContext& context, AeAlgoInput& parsed) const {
  const Size active_array = context.sensor_mode->active_array_size;
  const Size output = context.stats_image_size;
  const Point binning = GetBinning(*context.sensor_mode);
  const Point origin = context.sensor_mode->crop_offset;
  if (!ValidateRoiConfiguration(active_array, binning)) {
    return InvalidArgumentError(
        "AeInputParser::ParseRoi Error - Active array size, binning factor should be positive.");
  }

  const std::optional<RectF> crop = GetCropWindow(frame.crop_roi, input.settings_view, active_array);
  parsed.stats_base_roi = ComputeAeStatsRoi(crop, output, binning, origin);
  parsed.final_stats_roi = ComputeAeStatsRoi(
      GetCropWindow(frame.eis_crop_roi_with_margin, input.settings_view, active_array), output, binning, origin);
  LogRoi("AE crop roi stats base", parsed.stats_base_roi);

  const std::optional<float> scale =
      GetCappedRoiScale(input.settings_view, context.cap_ae_crop_window_at_high_zoom_level);
  parsed.final_crop_window = ScaleRoiByValue(scale, crop, binning, origin, parsed.stats_base_roi);
  LogRoi("AE Final crop window", parsed.final_crop_window);
  parsed.normalized_crop =
      crop && output.width > 0 && output.height > 0 ? DivideBySize(*crop, output) : RectF(0, 0, 1, 1);

  if (input.regions_view == nullptr || input.regions_view->empty()) {
    LOG(DEBUG) << "ParseAeTouchRoi - No valid AE regions metadata set in 3A request node.";
  } else {
    MeteringRegion touch = input.regions_view->front();
    LogRoi("AE touch roi input", touch.rect, /*in_active_array=*/true);
    touch.rect =
        ScaleRoiByValue(scale, touch.rect, binning, origin, ScaleRectToSensorOutput(touch.rect, binning, origin));
    LogRoi("AE touch roi on final preview", touch.rect);
    parsed.touch_roi = ParseAeTouchRoi(touch, parsed.final_crop_window);
  }

  const auto parse_faces = [&](FaceDetectionType type) {
    return ParseAeFaceRoi(frame.face_detection.get(), parsed.final_crop_window, origin, binning,
                          parse_ae_face_landmarks_, type);
  };
  parsed.heads = parse_faces(FaceDetectionType::kHeads);
  parsed.dog_faces = parse_faces(FaceDetectionType::kDogFaces);
  parsed.cat_faces = parse_faces(FaceDetectionType::kCatFaces);
  return OkStatus();
}

std::optional<float> AeInputParser::GetCappedRoiScale(const CameraMetadata* settings, float cap) const {
  constexpr float kTolerance = 0.001f;
  const std::optional<float> scale = GetRoiScaleValue(settings);
  if (!scale || cap < kMaxUnscaledRoiZoom || !(*scale - cap > kTolerance)) return scale;
  if (enable_roi_logs_) LOG(DEBUG) << "Capped AE final crop window at " << cap;
  return cap;
}

void AeInputParser::LogRoi(std::string_view label, const RectF& rect, bool in_active_array) const {
  if (enable_roi_logs_) LogRoiDebug(label, rect, in_active_array ? RoiFrame::kActiveArray : RoiFrame::kSensorOutput);
}

}  // namespace rezaz
