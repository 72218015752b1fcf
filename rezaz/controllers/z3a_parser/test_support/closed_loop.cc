#include "rezaz/controllers/z3a_parser/test_support/closed_loop.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "rezaz/silo/hardware/socs/ruz/controllers/z3a_parser/ruz_input_parsers.h"
#include "rezaz/silo/hardware/socs/ruz_pro/controllers/z3a_parser/ruz_pro_z3a_parser_controller.h"
#include "rezaz/utils/three_a/algo_parsers/roi_mapping.h"

namespace rezaz {
namespace {

constexpr Size kSize = ClosedLoop::kImageSize;
constexpr double kMaxAnalogGain = 16;

// The share by which the texture darkens and brightens neighbours; half of its peak 0.15 away.
float TextureDepth(float defocus) { return 0.3F / (1 + std::pow(defocus / 0.15F, 2)); }

// What the front end does before it measures: BGGR becomes RGGB, without a black level and in 15 bits.
BayerImage ToEngineInput(const imaging_driver::RawFrame& raw, float texture_depth) {
  constexpr float kScale = 1.0F * BayerImage::kFullScale / (imaging_driver::kWhiteLevel - imaging_driver::kBlackLevel);
  BayerImage image = {kSize, std::vector<uint16_t>(kSize.area())};
  for (int y = 0; y < kSize.height; ++y) {
    for (int x = 0; x < kSize.width; ++x) {
      const float texture = (x ^ y) & 8 ? 1 + texture_depth : 1 - texture_depth;
      const int signal = raw.pixels[(y ^ 1) * kSize.width + (x ^ 1)] - imaging_driver::kBlackLevel;
      image.pixels[y * kSize.width + x] = std::clamp<float>(signal * kScale * texture, 0, BayerImage::kFullScale);
    }
  }
  return image;
}

// A grid that was meant for a larger sensor gives way to one cell in the middle.
CdafStatsConfigV1 FitIntoImage(const CdafStatsConfigV1& config) {
  const bool fits = config.start_x + config.grid_width * config.cell_width <= kSize.width &&
                    config.start_y + config.grid_height * config.cell_height <= kSize.height;
  if (fits) return config;
  return {.grid_width = 1, .grid_height = 1, .cell_width = 128, .cell_height = 96, .start_x = 192, .start_y = 144};
}

}  // namespace

std::array<float, 2> ClosedLoop::Frame::BalancedPatchRatios(int patch) const {
  const imaging_driver::ChartPatch area = imaging_driver::GetChartPatch(patch);
  const auto at = [](float start, float length, float fraction, int size) {
    return static_cast<int>((start + fraction * length) * size) & ~1;
  };
  float red = 0;
  float green = 0;
  float blue = 0;
  for (int y = at(area.top, area.height, 0.2F, kSize.height); y < at(area.top, area.height, 0.8F, kSize.height);
       y += 2) {
    for (int x = at(area.left, area.width, 0.2F, kSize.width); x < at(area.left, area.width, 0.8F, kSize.width);
         x += 2) {
      red += image.At(x, y);
      green += (image.At(x + 1, y) + image.At(x, y + 1)) / 2.0F;
      blue += image.At(x + 1, y + 1);
    }
  }
  const WhiteBalanceConfig& gains = *awb.white_balance_config;
  return {red * gains.r / (green * gains.g_even), blue * gains.b / (green * gains.g_even)};
}

ClosedLoop::ClosedLoop(const Options& options) : scene_({.scene = options.scene, .shading = false}) {
  kChipRevision = options.chip;
  DescribeCamera();
  Set<uint8_t>(ANDROID_CONTROL_MODE, ANDROID_CONTROL_MODE_AUTO);
  Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_ON);
  Set<uint8_t>(ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AWB_MODE_AUTO);
  Set(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{30, 30});

  const RuzZ3aParserController b0;
  const RuzProZ3aParserController pro;
  const Z3aParserController& parsers =
      options.chip == ChipRevision::kRuzProA0 ? static_cast<const Z3aParserController&>(pro) : b0;
  ae_parser_ = parsers.CreateAeInputParser(work_record_.get());
  awb_parser_ = parsers.CreateAwbInputParser();

  const ControllerRequirements requirements = {CameraId(&characteristics_, kCameraId, kCameraId), "closed-loop"};
  if (options.ae != nullptr) {
    ae_ = *options.ae->ConfigureForSession(requirements, {.sensor_pipeline_delay = kSensorDelay,
                                                          .sensor_properties = &sensor_,
                                                          .sensor_mode = &mode_,
                                                          .camera_characteristics = &characteristics_});
  }
  if (options.awb != nullptr) {
    awb_ = *options.awb->ConfigureForSession(
        requirements,
        {.sensor_pipeline_delay = kSensorDelay, .camera_characteristics = &characteristics_, .sensor_mode = &mode_});
  }
  if (options.af != nullptr) {
    af_ = *options.af->ConfigureForSession(requirements, {.pipeline_delay = kSensorDelay + 1,
                                                          .enable_cdaf = true,
                                                          .camera_characteristics = &characteristics_,
                                                          .sensor_mode = &mode_});
    newest_commands_.contrast_stats = *options.af->GetDefaultCdafStatsConfig();
  }

  // As in a graph, the first frames are set up by a request that has seen none.
  ParseAndProcess();
  pending_commands_.assign(kSensorDelay + 1, newest_commands_);
}

const ClosedLoop::Frame& ClosedLoop::Trigger(uint32_t tag, uint8_t value) {
  constexpr uint8_t kIdle = 0;
  Set(tag, value);
  Step();
  Set(tag, kIdle);
  return frame_;
}

const ClosedLoop::Frame& ClosedLoop::Run(int frames) {
  for (int i = 0; i < frames; ++i) Step();
  return frame_;
}

const ClosedLoop::Frame& ClosedLoop::Step() {
  Expose(pending_commands_.front());
  Measure(pending_commands_.front());
  pending_commands_.pop_front();
  ParseAndProcess();
  pending_commands_.push_back(newest_commands_);
  return frame_;
}

void ClosedLoop::ParseAndProcess() {
  frame_.metadata = std::make_shared<CameraMetadataImplementation>();
  CameraMetadata* const metadata[] = {frame_.metadata.get()};
  if (ae_ != nullptr) RunExposure(metadata);
  if (awb_ != nullptr) RunWhiteBalance(metadata);
  if (af_ != nullptr) RunFocus(metadata);
}

void ClosedLoop::DescribeCamera() {
  characteristics_.lens_infos = {{.focal_length = 4, .aperture = 1.8}};
  characteristics_.lens.info.minimum_focus_distance = kClosestDiopters;
  characteristics_.flash.info.available = true;
  sensor_.settings_range = {.analog_gain = {1, kMaxAnalogGain},
                            .digital_gain = {1, kMaxGain / kMaxAnalogGain},
                            .exposure_time_ns = {20'000, 1'000'000'000}};
  mode_.active_array_size = mode_.output.image.size = kSize;
}

void ClosedLoop::Expose(const Commands& commands) {
  properties_ = std::make_shared<rezaz_api::SensorPerFrameProperties>();
  properties_->exposure_time = Nanoseconds(commands.exposure.exposure_time_ns);
  properties_->analog_gain = std::min<double>(commands.exposure.total_gain, kMaxAnalogGain);
  properties_->digital_gain = commands.exposure.total_gain / properties_->analog_gain;
  properties_->sensor_frame_count = ++frame_.number;

  imaging_driver::SensorWindow window = {.out_width = kSize.width, .out_height = kSize.height};
  window.width = window.array_width;
  window.height = window.array_height;
  const imaging_driver::Exposure exposure = {static_cast<float>(ToDoubleSeconds(properties_->exposure_time)),
                                             static_cast<float>(properties_->analog_gain),
                                             static_cast<float>(properties_->digital_gain)};
  frame_.exposure = commands.exposure;
  frame_.lens_position = commands.lens_position;
  frame_.image = ToEngineInput(*scene_.Capture(window, exposure, frame_.number, {}, {}),
                               sharpest_position_ ? TextureDepth(commands.lens_position - *sharpest_position_) : 0);
  if (alter_image) alter_image(frame_.image);
  const std::vector<uint16_t>& pixels = frame_.image.pixels;
  frame_.mean_level = 1.0 * std::reduce(pixels.begin(), pixels.end(), int64_t{0}) / pixels.size();
}

// Of the grids and histograms only the first is measured, since the parsers hand on no more by default.
void ClosedLoop::Measure(const Commands& commands) {
  const AeStatsConfig ae_stats = {.grid = commands.ae_stats.grid, .histograms = {commands.ae_stats.histograms[0]}};
  const std::shared_ptr<MeasuredExposure> measured = MeasureExposure(frame_.image, ae_stats, commands.awb_stats.grid);
  if (alter_statistics) alter_statistics(*measured);
  statistics_ = MakeExposureSet<rezaz_api::ExposureStatistics>(measured);
  if (!commands.contrast_stats) return;
  contrast_ = MakeExposureSet<rezaz_api::CdafCommonStatistics>(
      MeasureContrast(frame_.image, FitIntoImage(*commands.contrast_stats)));
}

ThreeAInputHead ClosedLoop::MakeHead() const {
  return {.camera_id = kCameraId, .frame_number = frame_.number, .settings_view = &settings_};
}

void ClosedLoop::RunExposure(ResultMetadata metadata) {
  const std::vector<MeteringRegion> regions = ParseMeteringRegions(&settings_, ANDROID_CONTROL_AE_REGIONS, true);
  AeControllerInput input = {MakeHead(), &regions};
  if (statistics_ != nullptr) {
    AeParserInput parser_input = {MakeHead(), &regions};
    parser_input.synchronized_inputs = {{std::make_shared<AeSynchronizedInputs>(
        AeSynchronizedInputs{.sensor_properties = properties_, .exposure_stats = statistics_})}};
    input.parsed_ae =
        ae_parser_->Parse(parser_input, {.sensor_mode = &mode_, .stats_image_size = kSize}).value_or(nullptr);
    input.synchronized_input = {{std::make_shared<AeSynchronizedInput>(AeSynchronizedInput{
                                     .sensor_properties = properties_, .flicker_detection = flicker_}),
                                 frame_.number}};
  }
  frame_.ae = ae_->Process(input, metadata, performance_)->back();
  newest_commands_.exposure = *frame_.ae.exposure_config;
  newest_commands_.ae_stats = *frame_.ae.stats_config;
}

void ClosedLoop::RunWhiteBalance(ResultMetadata metadata) {
  AwbControllerInput input = {MakeHead()};
  if (statistics_ != nullptr) {
    const AwbParserInput parser_input = {MakeHead(), frame_.number, statistics_};
    input.parsed_stats = {awb_parser_->Parse(parser_input, {.sensor_mode = &mode_}, &allocator_).value_or(nullptr)};
    input.synchronized_input = {
        {std::make_shared<AwbSynchronizedInput>(AwbSynchronizedInput{
             .sensor_properties = properties_, .brightness = frame_.ae.brightness, .shots = frame_.ae.shots}),
         frame_.number}};
  }
  frame_.awb = awb_->Process(input, metadata, performance_)->back();
  newest_commands_.awb_stats = *frame_.awb.stats_config;
}

void ClosedLoop::RunFocus(ResultMetadata metadata) {
  const std::vector<MeteringRegion> regions = ParseMeteringRegions(&settings_, ANDROID_CONTROL_AF_REGIONS, true);
  AfInput input = {MakeHead(), &regions};
  input.stats_sources = kAfStatsCdaf;
  input.lens_position = newest_commands_.lens_position;
  input.synchronized_input = {
      {std::make_shared<AfSynchronizedInput>(AfSynchronizedInput{
           .sensor_properties = properties_, .cdaf_window_stats = contrast_, .cdaf_roi_stats = contrast_}),
       frame_.number}};
  frame_.af = af_->Process(input, metadata, /*gyro=*/nullptr, /*gravity=*/nullptr)->back();
  if (frame_.af.lens_position) newest_commands_.lens_position = *frame_.af.lens_position;
  if (frame_.af.cdaf_settings != nullptr) newest_commands_.contrast_stats = *frame_.af.cdaf_settings;
}

}  // namespace rezaz
