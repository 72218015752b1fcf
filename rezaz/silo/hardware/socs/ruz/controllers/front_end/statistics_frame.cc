/*
 * Converts in both directions between the statistics node and the Z3AA engine, and allocates what
 * the pre-processor writes for temporal alignment. MakeZ3aaFrame gathers the inputs of a window
 * into one record, including the sizes, ports and crop of the scaled YUV outputs, and
 * TakeZ3aaOutputs moves the engine's statistics into the node's result. AllocateTnrAlignData works
 * out the buffer sizes and allocates for a whole batch. The functions are stateless and program no
 * hardware.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/statistics_frame.h"

#include <cmath>
#include <utility>

#include "absl/algorithm/container.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

// Both ends are included, which makes four levels. The sum of the level sizes and the layout of
// the pyramid in AllocateTnrAlignData have to use the same range, or the buffer would not fit the
// pyramid.
constexpr int kFirstPyramidLevel = 2;
constexpr int kLastPyramidLevel = 5;
constexpr int kRowAlignment = 32;  // bytes; of pyramids and of the framework's YUV images

// For values from zero up and a positive divisor: 100 by 64 gives 163 / 64 = 2. The sum must stay
// within 32 bits.
constexpr int32_t DivideRoundingUp(int32_t value, int32_t divisor) { return (value + divisor - 1) / divisor; }

// Only the stride is rounded up: a width of 1000 gets 32 * 32 = 1024, one of 640 keeps 640.
void SetSize(Z3aaYuvScalerOutput& output, Size size) {
  output.width = size.width;
  output.stride = DivideRoundingUp(size.width, kRowAlignment) * kRowAlignment;
  output.height = size.height;
}

// An output of its own shows the whole frame.
void LayOutYuvOutputs(const FrontEndStatsRequirements& requirements, const std::optional<Rect>& region,
                      Z3aaFrame& frame) {
  const YuvOutputRouting& routing = requirements.yuv_routing;
  // All ports first get the general size. The framework's port is overwritten below, so this loop
  // has to come first.
  for (Z3aaYuvScalerOutput& output : frame.yuv_scalers)
    SetSize(output, GetGeneralScalerOutputSize(requirements.target_yuv_output_size));
  Z3aaYuvScalerOutput& general = frame.yuv_scalers[GetYuvOutputPortIndex(YuvOutputUse::kFaceDetection, routing)];
  // These are the same port if neither autocal nor the framework takes port 0; then a single
  // output is enabled.
  frame.yuv_scalers[0].enabled = general.enabled = true;

  // The framework's port gets the full size that was asked for. The region is not applied to the
  // general output in this case.
  if (routing.framework_stream_id.has_value()) {
    SetSize(frame.yuv_scalers[GetYuvOutputPortIndex(YuvOutputUse::kFramework, routing)],
            requirements.target_yuv_output_size);
  } else if (region.has_value()) {
    // Floating point, so that the quotients keep their fraction: a left edge of 1000 in a width of
    // 4000 becomes 0.25.
    const SizeF bayer(requirements.bayer_size.width, requirements.bayer_size.height);
    general.crop = NormalizedCrop(region->left() / bayer.width, region->top() / bayer.height,
                                  region->width() / bayer.width, region->height() / bayer.height);
  }
}

// One bit for each tile.
int32_t GetAliasMapSize(Size size) {
  constexpr int32_t kTile = 64;
  constexpr int32_t kMapRowAlignment = 16;
  // A row is padded to 16 bytes, or 128 tiles. For 4000 x 3000 there are 63 tiles across, which
  // fit one unit of 16 bytes, and 47 rows, so the map takes 752 bytes.
  const int32_t row_bytes =
      DivideRoundingUp(DivideRoundingUp(size.width, kTile), 8 * kMapRowAlignment) * kMapRowAlignment;
  return row_bytes * DivideRoundingUp(size.height, kTile);
}

}  // namespace

Size GetGeneralScalerOutputSize(Size input) {
  const float ratio = static_cast<float>(input.width) / static_cast<float>(input.height);
  // 4000 x 3000 has a ratio of 1.33 and gets 640 x 480; 1920 x 1080 has 1.78 and gets 640 x 360. A
  // tie goes to 4:3.
  return std::abs(4.0F / 3 - ratio) <= std::abs(16.0F / 9 - ratio) ? Size{640, 480} : Size{640, 360};
}

// Port 0 belongs to autocal and the framework. Other uses, such as face detection, share it while
// both are absent and move to port 1 as soon as one is there.
int GetYuvOutputPortIndex(YuvOutputUse use, const YuvOutputRouting& routing) {
  if (use == YuvOutputUse::kAutocal || use == YuvOutputUse::kFramework) return 0;
  return routing.autocal_node_enabled || routing.framework_stream_id.has_value() ? 1 : 0;
}

// Inputs that are null leave the frame's defaults in place, so a caller can leave out a
// configuration without an error.
Z3aaFrame MakeZ3aaFrame(const FrontEndStatsRequirements& requirements, const FrontEndControllerInputs& inputs) {
  Z3aaFrame frame;
  frame.digital_gain = inputs.isp_gain;
  if (inputs.ae_config != nullptr) frame.ae = *inputs.ae_config;
  if (inputs.awb_config != nullptr) frame.awb = inputs.awb_config->grid;
  if (inputs.cdaf_config != nullptr) frame.cdaf = *inputs.cdaf_config;
  // Needs both a configuration and a sensor mode set up for phase detection.
  if (inputs.pdaf_config != nullptr && requirements.pd_enabled) frame.pdaf = *inputs.pdaf_config;
  if (const auto& gains = inputs.white_balance_config)
    frame.white_balance_gains = {gains->r, gains->g_even, gains->g_odd, gains->b};
  if (const auto& ccm = inputs.color_correction) frame.ccm = {ccm->matrix, ccm->offsets};
  frame.ltm_data = inputs.tone_mapping;
  // Set before the tuning is added, since StatisticsRole::AddTuning keeps a block that is already
  // there.
  frame.tuning.lsc = inputs.lsc_tuning;

  frame.rgb_scaler.enabled = true;
  // Rows have no padding, and both dimensions must fit 16 bits.
  frame.rgb_scaler.width = frame.rgb_scaler.stride = static_cast<uint16_t>(inputs.scaled_rgb_size.width);
  frame.rgb_scaler.height = static_cast<uint16_t>(inputs.scaled_rgb_size.height);
  LayOutYuvOutputs(requirements, inputs.gp_input_region, frame);
  frame.image_properties = inputs.sensor_image_sideband;
  frame.framework_request_id = inputs.framework_request_id;
  frame.frame_duration = inputs.target.frame_duration;
  frame.exposure_time = inputs.exposure_time;
  return frame;
}

// Takes `outputs` by value because it empties it. The two PDAF getters come first, while the
// object is still whole.
void TakeZ3aaOutputs(Z3aaStatisticsOutputs outputs, FrontEndStatsResult& result) {
  result.pdaf_full_frame_stats = outputs.GetPdafFullFrameStats();
  result.pdaf_window_stats = outputs.GetPdafWindowStats();
  result.ae_stats = std::move(outputs.ae_stats);
  result.pre_lsc_ae_stats = std::move(outputs.pre_lsc_ae_stats);
  result.uae_stats = std::move(outputs.uae_stats);
  result.awb_stats = std::move(outputs.awb_stats);
  result.lsc_stats = std::move(outputs.lsc_stats);
  result.bilateral_grid_stats = std::move(outputs.bilateral_grid_stats);
  result.motion_metering_stats = std::move(outputs.motion_metering);
  result.flicker_stats = std::move(outputs.flicker_stats);
  // `result.histograms` must already have room for as many entries as the engine returns.
  absl::c_move(outputs.rgby_histograms, result.histograms.begin());
  result.cdaf_roi_stats = std::move(outputs.cdaf_roi_stats);
  result.cdaf_window_stats = std::move(outputs.cdaf_window_stats);
  result.scaled_rgb = std::move(outputs.scaled_rgb);
  // Copied from what the pointer refers to; without scaled YUV the result keeps what it had.
  if (outputs.scaled_yuv != nullptr) result.scaled_yuv = *outputs.scaled_yuv;
}

// A batch shares one `align_stats`, while each frame gets an alias map and a pyramid whose levels
// lie in one buffer. If a step fails, the error is returned and what was allocated so far is
// released with `data`.
StatusOr<TnrAlignData> AllocateTnrAlignData(Allocator& allocator, Size pyramid_size, int32_t batch_size,
                                            AllocationFlags flags) {
  uint64_t pyramid_bytes = 0;
  for (int level = kFirstPyramidLevel; level <= kLastPyramidLevel; ++level) {
    // The row alignment and the 8 bits must agree with the Y8 format given to MakeFromSpans below.
    pyramid_bytes += image_pyramid_utils::GetBufferSizeForFrameInterleavedLevel(pyramid_size, level, kRowAlignment,
                                                                                /*bits_per_pixel=*/8, /*num_frames=*/1);
  }
  const auto allocate = [&](uint64_t bytes, FenceFactory fence_factory) {
    return AllocateBuffer(allocator, bytes, flags, std::move(fence_factory), {"RuzFrontEndController::Process"});
  };
  TnrAlignData data{.align_stats = std::make_shared<TnrAlignStats>()};
  for (int32_t frame = 0; frame < batch_size; ++frame) {
    ASSIGN_OR_RETURN(data.alias_maps.emplace_back(), allocate(GetAliasMapSize(pyramid_size), GetSoftwareFenceFactory()),
                     "RuzFrontEndController failed to allocate alias map buffer");
    // Each level has a fence of its own.
    ASSIGN_OR_RETURN(std::shared_ptr<Buffer> buffer, allocate(pyramid_bytes, GetDoneFenceFactory()),
                     "RuzFrontEndController failed to allocate gaussian pyramid buffer");
    ASSIGN_OR_RETURN(data.gaussian_pyramids.emplace_back(),
                     ImagePyramid::MakeFromSpans(kFirstPyramidLevel, kLastPyramidLevel, pyramid_size, std::move(buffer),
                                                 HalImageFormat(HalPixelFormat::Y8, kRowAlignment, 1)),
                     "RuzFrontEndController failed to make ImagePyramid");
  }
  return data;
}

}  // namespace rezaz
