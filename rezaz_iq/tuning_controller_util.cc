/*
 * Finds the sensor mode and camera use case that a frame's tuning is filed under. The sensor mode
 * is put together as a name, from binning, aspect ratio, resolution and frame rates, and looked up
 * among the enumerators, so the words used here have to match their spelling. The use case starts
 * from the stream mode. Both then go through tables that swap a plain value for its variant with a
 * suffix; the sensor mode takes at most one such step, while the use case may take several, each
 * starting from the result of the one before.
 */
#include "rezaz_iq/tuning_controller_util.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

using rezaz_api::StreamMode;
using zeruzeve::CameraUsecase;
using zeruzeve::SensorMode;
using enum zeruzeve::CameraUsecase;
using enum zeruzeve::SensorMode;

// One row of a suffix table. Lookup takes the first row with a matching base, so a second row for
// the same base would never be used.
template <typename Enum>
struct Variant {
  Enum base;
  Enum with_suffix;
};

// The text serves the log only. The span does not own its rows, so the table has to outlive it, as
// the constants below do.
template <typename Enum>
struct Suffix {
  std::string_view text;
  std::span<const Variant<Enum>> variants;
  std::optional<Enum> fallback = std::nullopt;  // none: the value stays as it is
};

// The bases here and in the next four tables are unbinned FULL modes, so a BINNING2X2 or CALBRIM
// mode finds no row and gets the feature's fallback.
constexpr Variant<SensorMode> kZavavModes[] = {
    {FULL_16_9_1080P_30FPS, FULL_16_9_1080P_30FPS_ZAVAV},
    {FULL_16_9_2160P_30FPS, FULL_16_9_2160P_30FPS_ZAVAV},
    {FULL_4_3_FULL_15_30FPS, FULL_4_3_FULL_15_30FPS_ZAVAV},
};
// Several bases share a variant: 12 and 24 frames a second take the one for 30 at 1080P and 2160P,
// and the 3_4 mode takes the 4_3 one.
constexpr Variant<SensorMode> kDodudModes[] = {
    {FULL_16_9_1080P_12FPS, FULL_16_9_1080P_30FPS_DODUD},
    {FULL_16_9_2160P_12FPS, FULL_16_9_2160P_30FPS_DODUD},
    {FULL_16_9_1080P_15_60FPS, FULL_16_9_1080P_15_60FPS_DODUD},
    {FULL_16_9_2160P_15_60FPS, FULL_16_9_2160P_15_60FPS_DODUD},
    {FULL_16_9_1080P_24FPS, FULL_16_9_1080P_30FPS_DODUD},
    {FULL_16_9_2160P_24FPS, FULL_16_9_2160P_30FPS_DODUD},
    {FULL_16_9_1080P_30FPS, FULL_16_9_1080P_30FPS_DODUD},
    {FULL_16_9_2160P_30FPS, FULL_16_9_2160P_30FPS_DODUD},
    {FULL_16_9_1080P_60FPS, FULL_16_9_1080P_60FPS_DODUD},
    {FULL_16_9_2160P_60FPS, FULL_16_9_2160P_60FPS_DODUD},
    {FULL_4_3_FULL_15_30FPS, FULL_4_3_FULL_15_30FPS_DODUD},
    {FULL_4_3_FULL_30FPS, FULL_4_3_FULL_30FPS_DODUD},
    {FULL_4_3_FULL_24FPS, FULL_4_3_FULL_24FPS_DODUD},
    {FULL_3_4_FULL_15_30FPS, FULL_4_3_FULL_15_30FPS_DODUD},
    {FULL_16_9_FULL_15_30FPS, FULL_16_9_FULL_15_30FPS_DODUD},
    {FULL_16_9_FULL_30FPS, FULL_16_9_FULL_15_30FPS_DODUD},
    {FULL_16_9_FULL_15FPS, FULL_16_9_FULL_15_30FPS_DODUD},
};
// There is no row for FULL_4_3_FULL_30FPS, which therefore ends at the 16_9 1080P fallback.
constexpr Variant<SensorMode> kVavuzadModes[] = {
    {FULL_4_3_FULL_15_30FPS, FULL_4_3_FULL_15_30FPS_VAVUZAD},
    {FULL_16_9_FULL_15_30FPS, FULL_16_9_FULL_15_30FPS_VAVUZAD},
    {FULL_4_3_FULL_24FPS, FULL_4_3_FULL_24FPS_VAVUZAD},
    {FULL_16_9_1080P_12FPS, FULL_16_9_1080P_30FPS_VAVUZAD},
    {FULL_16_9_2160P_12FPS, FULL_16_9_2160P_30FPS_VAVUZAD},
    {FULL_16_9_1080P_24FPS, FULL_16_9_1080P_30FPS_VAVUZAD},
    {FULL_16_9_2160P_24FPS, FULL_16_9_2160P_30FPS_VAVUZAD},
    {FULL_16_9_1080P_30FPS, FULL_16_9_1080P_30FPS_VAVUZAD},
    {FULL_16_9_2160P_30FPS, FULL_16_9_2160P_30FPS_VAVUZAD},
    {FULL_16_9_1080P_60FPS, FULL_16_9_1080P_60FPS_VAVUZAD},
    {FULL_16_9_2160P_60FPS, FULL_16_9_2160P_60FPS_VAVUZAD},
    {FULL_16_9_1080P_15_60FPS, FULL_16_9_1080P_15_60FPS_VAVUZAD},
    {FULL_16_9_2160P_15_60FPS, FULL_16_9_2160P_15_60FPS_VAVUZAD},
};
// Ranges up to 60 go to variants up to 30 here, as in the next table.
constexpr Variant<SensorMode> kPorrickVavuzadModes[] = {
    {FULL_4_3_FULL_15_30FPS, FULL_4_3_FULL_15_30FPS_PORRICKVAVUZAD},
    {FULL_4_3_FULL_24FPS, FULL_4_3_FULL_24FPS_PORRICKVAVUZAD},
    {FULL_4_3_FULL_30FPS, FULL_4_3_FULL_30FPS_PORRICKVAVUZAD},
    {FULL_16_9_1080P_15_60FPS, FULL_16_9_1080P_15_30FPS_PORRICKVAVUZAD},
    {FULL_16_9_1080P_30FPS, FULL_16_9_1080P_30FPS_PORRICKVAVUZAD},
    {FULL_16_9_2160P_15_60FPS, FULL_16_9_2160P_15_30FPS_PORRICKVAVUZAD},
    {FULL_16_9_2160P_30FPS, FULL_16_9_2160P_30FPS_PORRICKVAVUZAD},
    {FULL_16_9_1080P_12FPS, FULL_16_9_1080P_30FPS_PORRICKVAVUZAD},
    {FULL_16_9_2160P_12FPS, FULL_16_9_2160P_30FPS_PORRICKVAVUZAD},
    {FULL_16_9_1080P_24FPS, FULL_16_9_1080P_30FPS_PORRICKVAVUZAD},
    {FULL_16_9_2160P_24FPS, FULL_16_9_2160P_30FPS_PORRICKVAVUZAD},
};
// Without full-resolution rows, a 4_3 still mode becomes FULL_16_9_1080P_30FPS_TAVELMERUN.
constexpr Variant<SensorMode> kTavelmerunModes[] = {
    {FULL_16_9_1080P_15_60FPS, FULL_16_9_1080P_15_30FPS_TAVELMERUN},
    {FULL_16_9_1080P_30FPS, FULL_16_9_1080P_30FPS_TAVELMERUN},
    {FULL_16_9_2160P_15_60FPS, FULL_16_9_2160P_15_30FPS_TAVELMERUN},
    {FULL_16_9_2160P_30FPS, FULL_16_9_2160P_30FPS_TAVELMERUN},
};

// Both flags have to be set, and no others, since the lookup compares whole values and does not
// test bits.
constexpr uint32_t kPorrickVavuzad = rezaz_api::kPostProcessVavuzad | rezaz_api::kPostProcessQuadBayer;
constexpr uint32_t kTavelmerun = rezaz_api::kPostProcessDodud | rezaz_api::kPostProcessMultiframeHdr;

// A combination without a row leaves the mode plain. Quad Bayer alone has no row: the CALBRIM
// prefix already tells it.
constexpr std::pair<uint32_t, Suffix<SensorMode>> kSensorFeatures[] = {
    {rezaz_api::kPostProcessZavav, {"ZAVAV", kZavavModes, FULL_16_9_1080P_30FPS_ZAVAV}},
    {rezaz_api::kPostProcessDodud, {"DODUD", kDodudModes, FULL_16_9_1080P_30FPS_DODUD}},
    {rezaz_api::kPostProcessVavuzad, {"VAVUZAD", kVavuzadModes, FULL_16_9_1080P_30FPS_VAVUZAD}},
    {kPorrickVavuzad, {"PORRICKVAVUZAD", kPorrickVavuzadModes, FULL_16_9_1080P_30FPS_PORRICKVAVUZAD}},
    {kTavelmerun, {"TAVELMERUN", kTavelmerunModes, FULL_16_9_1080P_30FPS_TAVELMERUN}},
};

constexpr Variant<CameraUsecase> kProject64Usecases[] = {
    {VIDEO_VIEWFINDER, VIDEO_VIEWFINDER_PROJECT_64},
    {VIDEO_RECORDING, VIDEO_RECORDING_PROJECT_64},
};
// Used with a fallback: VIEWFINDER_DUSKVISION has no row and turns into
// VIDEO_VIEWFINDER_BT2020_HLG.
constexpr Variant<CameraUsecase> kHlgUsecases[] = {
    {VIEWFINDER, VIEWFINDER_BT2020_HLG},
    {VIDEO_VIEWFINDER, VIDEO_VIEWFINDER_BT2020_HLG},
    {VIDEO_RECORDING, VIDEO_RECORDING_BT2020_HLG},
    {VIDEO_LIVESHOT, VIDEO_LIVESHOT_BT2020_HLG},
    {SNAPSHOT, SNAPSHOT_BT2020_HLG},
};
// The fallback is this same variant, so every use case that reaches the table ends as
// VIEWFINDER_DISPLAY_P3, even a snapshot or a recording.
constexpr Variant<CameraUsecase> kDisplayP3Usecases[] = {
    {VIEWFINDER, VIEWFINDER_DISPLAY_P3},
};
constexpr Variant<CameraUsecase> kVideoBokehUsecases[] = {
    {VIDEO_VIEWFINDER, VIDEO_VIEWFINDER_VIDEO_BOKEH},
    {VIDEO_RECORDING, VIDEO_RECORDING_VIDEO_BOKEH},
};
// Values that already carry an HLG, Display P3 or bokeh suffix have no row: they keep it and
// ignore the torch.
constexpr Variant<CameraUsecase> kTorchUsecases[] = {
    {SNAPSHOT, SNAPSHOT_TORCH},
    {VIEWFINDER, VIEWFINDER_TORCH},
    {VIDEO_VIEWFINDER, VIDEO_VIEWFINDER_TORCH},
    {VIDEO_RECORDING, VIDEO_RECORDING_TORCH},
    {VIDEO_LIVESHOT, VIDEO_LIVESHOT_TORCH},
};
// Some bases are results of the HLG and torch tables, so this step has to come after those.
// Display P3 and bokeh results have no row and stay the same for other applications.
constexpr Variant<CameraUsecase> kOtherAppUsecases[] = {
    {SNAPSHOT, SNAPSHOT_3P},
    {SNAPSHOT_TORCH, SNAPSHOT_TORCH_3P},
    {VIEWFINDER, VIEWFINDER_3P},
    {VIEWFINDER_TORCH, VIEWFINDER_TORCH_3P},
    {VIEWFINDER_DUSKVISION, VIEWFINDER_DUSKVISION_3P},
    {VIDEO_VIEWFINDER, VIDEO_VIEWFINDER_3P},
    {VIDEO_VIEWFINDER_TORCH, VIDEO_VIEWFINDER_TORCH_3P},
    {VIDEO_RECORDING, VIDEO_RECORDING_3P},
    {VIDEO_RECORDING_TORCH, VIDEO_RECORDING_TORCH_3P},
    {VIDEO_LIVESHOT, VIDEO_LIVESHOT_3P},
    {VIDEO_LIVESHOT_TORCH, VIDEO_LIVESHOT_TORCH_3P},
    {SNAPSHOT_BT2020_HLG, SNAPSHOT_BT2020_HLG_3P},
    {VIEWFINDER_BT2020_HLG, VIEWFINDER_BT2020_HLG_3P},
    {VIDEO_VIEWFINDER_BT2020_HLG, VIDEO_VIEWFINDER_BT2020_HLG_3P},
    {VIDEO_RECORDING_BT2020_HLG, VIDEO_RECORDING_BT2020_HLG_3P},
    {VIDEO_LIVESHOT_BT2020_HLG, VIDEO_LIVESHOT_BT2020_HLG_3P},
};

// Ordinary requests lack a variant too, such as Display P3 for another application: no warning.
template <typename Enum>
Enum ApplyEnumSuffix(Enum value, const Suffix<Enum>& suffix) {
  const auto found = std::ranges::find(suffix.variants, value, &Variant<Enum>::base);
  if (found != suffix.variants.end()) return found->with_suffix;
  const Enum result = suffix.fallback.value_or(value);
  LOG_EVERY_N_SEC(INFO, 5) << "No equivalent suffix(" << suffix.text << ") found for enum: " << value
                           << ". Falling back to: " << result;
  return result;
}

// In frames a second. Both zero means that no tuned range fits the request.
struct FrameRates {
  int min = 0;
  int max = 0;

  friend bool operator==(const FrameRates&, const FrameRates&) = default;
};

// The order settles ties, which go to the earlier entry: for a request of 12 to 24, the fixed
// rates 12, 15 and 24 each leave out 12, and the first of them is taken.
constexpr FrameRates kTunedFrameRates[] = {{12, 12}, {15, 15}, {15, 30}, {15, 60}, {24, 24},   {24, 30},
                                           {30, 30}, {30, 60}, {60, 60}, {90, 90}, {120, 120}, {240, 240}};

// Matched exactly. A video stream of another size, such as 1000x1000, is given a still mode's key
// instead.
constexpr Size kVideoSizes[] = {{176, 144},   {320, 240},   {352, 288},   {640, 480},   {704, 480},
                                {720, 480},   {1280, 720},  {1920, 1080}, {2048, 1080}, {1920, 1088},
                                {1080, 1440}, {2560, 1440}, {3840, 2160}, {4096, 2160}, {7680, 4320}};

constexpr std::string_view kPortrait = "3_4";
constexpr std::string_view kLandscape = "4_3";
constexpr std::string_view kWide = "16_9";

// The words of a mode's name that follow its binning.
struct SensorModeKey {
  // The views are of constants and literals; the frame rate owns its text because it may be put
  // together at run time.
  std::string_view aspect;
  std::string_view resolution;
  std::string frame_rate;
};

// The range within the requested one that leaves the least of it out; zeros without any.
FrameRates SnapFrameRates(const TuningSensorModeInfo& mode) {
  const float upper = mode.requested_fps_range.max;
  // When the sensor mode cannot run as slowly as requested, only a fixed rate at the requested
  // maximum will do. For a mode from 20 up, a request for 15 to 30 becomes 30 to 30; for a mode
  // from 1 up it stays 15 to 30.
  const float lower = mode.frame_rate_range.min > mode.requested_fps_range.min ? upper : mode.requested_fps_range.min;
  FrameRates best;
  float least_slack = std::numeric_limits<float>::infinity();
  for (const FrameRates& candidate : kTunedFrameRates) {
    // What is lost at the bottom plus what is lost at the top. For 7 to 30, the range 15 to 30
    // loses 8 and the fixed 30 loses 23, so the former wins. Neither term is negative for a
    // candidate that passes the next test.
    const float slack = (candidate.min - lower) + (upper - candidate.max);
    if (lower <= candidate.min && candidate.max <= upper && slack < least_slack) {
      best = candidate;
      least_slack = slack;
    }
  }
  return best;
}

// Takes the ratio with the smallest absolute difference. The height must not be zero, which
// ToTuningSensorMode checks first. For 1000x1000 the ratio 1 is 0.33 from 4:3 and 0.78 from 16:9,
// so it counts as 4_3; with portrait allowed, 3:4 is nearer still at 0.25.
std::string_view NearestAspect(Size stream, bool allow_portrait) {
  const float ratio = static_cast<float>(stream.width) / stream.height;
  const float from_landscape = std::abs(ratio - 4.0f / 3);
  if (allow_portrait && std::abs(ratio - 0.75f) <= from_landscape) return kPortrait;
  return from_landscape <= std::abs(ratio - 16.0f / 9) ? kLandscape : kWide;
}

// The word for zero is no rate, so a video mode without a tuned range fails to parse and comes out
// invalid.
std::string FixedRate(int rate) { return rate != 0 ? StrCat(rate, "FPS") : "UNKNOWN"; }

// Fixed rates have names of their own only at 16_9, and at 4_3 with devoza. The rest share two
// range names: 15 to 60 at 16_9 gives 30_60FPS, and other ratios give 15_30FPS. Missing rates,
// being zeros, also give 30_60FPS at 16_9, so a still mode can stay valid where a video mode would
// not.
SensorModeKey StillKey(std::string_view aspect, FrameRates rates, bool devoza) {
  const auto is_fixed_at = [&](auto... rate) { return ((rates == FrameRates{rate, rate}) || ...); };
  if (aspect == kWide ? is_fixed_at(15, 30, 60) : devoza && aspect == kLandscape && is_fixed_at(24, 30)) {
    return {aspect, "FULL", FixedRate(rates.max)};
  }
  return {aspect, "FULL", aspect == kWide && rates.max != 30 ? "30_60FPS" : "15_30FPS"};
}

// The limit of 1088 lets 1920x1088 count as 1080P.
std::string_view ResolutionOf(int32_t short_side) {
  if (short_side <= 720) return "720P";
  if (short_side <= 1088) return "1080P";
  return short_side <= 2160 ? "2160P" : "4320P";
}

SensorModeKey VideoKey(std::string_view aspect, FrameRates rates, Size stream) {
  // No 4_3 key is made for video, so 640x480 is filed as 16_9.
  if (aspect == kLandscape) aspect = kWide;
  if (rates == FrameRates{30, 60}) return {aspect, "1080P", "30_60FPS"};
  // Only 2160P keeps its resolution; both 720P and 4320P become 1080P.
  if (rates == FrameRates{15, 60})
    return {aspect, ResolutionOf(stream.height) == "2160P" ? "2160P" : "1080P", "15_60FPS"};
  if (rates.max >= 90) return {aspect, "1080P", FixedRate(rates.max)};
  // A range is named by its upper end: 15 to 30 gives 30FPS. In portrait the width is the short
  // side, so 1080x1440 is 1080P.
  return {aspect, ResolutionOf(aspect == kPortrait ? stream.width : stream.height), FixedRate(rates.max)};
}

// Empty for one that is not tuned for.
std::string_view BinningOf(const TuningSensorModeInfo& mode) {
  // Comes first because it overrides the binning factor. Quad Bayer together with another flag
  // does not match and is judged by its binning.
  if (mode.post_process == rezaz_api::kPostProcessQuadBayer) return "CALBRIM";
  if (mode.binning_factor == rezaz_api::BinningFactor{1, 1}) return "FULL";
  return mode.binning_factor == rezaz_api::BinningFactor{2, 2} ? "BINNING2X2" : "";
}

// Dusk vision counts only in the two still preview cases; a snapshot or a video with it gets the
// ordinary value.
CameraUsecase BaseUsecase(const UseCase& use_case) {
  switch (use_case.stream_mode()) {
    case StreamMode::kStillPreview:
    case StreamMode::kProtected: return use_case.dusk_vision_enabled() ? VIEWFINDER_DUSKVISION : VIEWFINDER;
    case StreamMode::kStillSnapshot: return SNAPSHOT;
    case StreamMode::kVideoPreview: return VIDEO_VIEWFINDER;
    case StreamMode::kVideoRecording: return VIDEO_RECORDING;
    case StreamMode::kVideoLiveshot: return VIDEO_LIVESHOT;
    case StreamMode::kRawish: return STILL_DEVOZA;
  }
  LOG_EVERY_N_SEC(WARNING, 5) << "INVALID_CAMERA_USECASE.";
  return INVALID_CAMERA_USECASE;
}

}  // namespace

SensorMode ToTuningSensorMode(ProductId product, const TuningSensorModeInfo& mode, Size stream_size,
                              const UseCase& use_case) {
  if (mode.output_image_size.height == 0 || stream_size.height == 0) {
    LOG_EVERY_N_SEC(WARNING, 5) << "Image height cannot be 0.";
    return INVALID_SENSOR_MODE;
  }
  const std::string_view binning = BinningOf(mode);
  if (binning.empty()) {
    LOG_EVERY_N_SEC(INFO, 5) << "Unsupported binning_factor.";  // sensors may bin more
    return INVALID_SENSOR_MODE;
  }
  const FrameRates rates = SnapFrameRates(mode);
  const std::string_view aspect =
      NearestAspect(stream_size, product == ProductId::PRODUCT_10 && use_case.is_camera_app_zir_or_face_auth());
  // Depends on the order of the StreamMode values: those from kVideoPreview on count as video.
  const bool is_video =
      use_case.stream_mode() >= StreamMode::kVideoPreview && std::ranges::count(kVideoSizes, stream_size) > 0;
  const SensorModeKey key =
      is_video ? VideoKey(aspect, rates, stream_size) : StillKey(aspect, rates, use_case.devoza_enabled());

  SensorMode base = INVALID_SENSOR_MODE;
  // Leaves base untouched on failure, so that a second try with another rate is possible. At 15
  // frames a second 1280x720 parses as FULL_16_9_720P_15FPS, while 1920x1080 fails and is tried
  // again as FULL_16_9_1080P_30FPS.
  const auto parse = [&](std::string_view frame_rate) {
    return SensorMode_Parse(StrCat(binning, "_", key.aspect, "_", key.resolution, "_", frame_rate), &base);
  };
  // Only the smallest recordings have modes of their own for 15 frames a second.
  if (!parse(key.frame_rate) && !(rates == FrameRates{15, 15} && parse("30FPS"))) {
    LOG_EVERY_N_SEC(INFO, 5) << "INVALID_SENSOR_MODE: " << binning << " " << key.aspect << " " << key.resolution << " "
                             << key.frame_rate;  // sensors may have other frame rates
    return INVALID_SENSOR_MODE;
  }
  for (const auto& [post_process, suffix] : kSensorFeatures) {
    if (post_process == mode.post_process) return ApplyEnumSuffix(base, suffix);
  }
  return base;
}

// The early returns skip the suffixes, so face authentication, reprocessing, PROJECT_64 and devoza
// give the same value for the camera app and for other applications.
CameraUsecase ToCameraUsecase(const UseCase& use_case) {
  using Standard = rezaz_api::ColorSpace::Standard;
  // An application may ask for both. It gets no session, as long as no camera that takes frames back has a sensor mode
  // for face authentication.
  CHECK(use_case.face_auth_use_case() == FaceAuthSessionType::kNone || !use_case.reprocessing_enabled())
      << "FaceAuthentication and Reprocessing cannot both be enabled.";
  if (use_case.face_auth_use_case() != FaceAuthSessionType::kNone) return VERDALE;
  const bool display_p3 = use_case.color_space().standard == Standard::kDciP3;
  if (use_case.reprocessing_enabled()) return display_p3 ? REPROCESSING_DISPLAY_P3 : REPROCESSING;

  CameraUsecase result = BaseUsecase(use_case);
  // An invalid value must not reach the suffixes, whose fallbacks would turn it into a valid one.
  if (result == INVALID_CAMERA_USECASE) return result;
  // Wins over devoza: a recording with both becomes VIDEO_RECORDING_PROJECT_64. A still use case
  // has no row and stays plain.
  if (use_case.vuzivaz64_enabled()) return ApplyEnumSuffix(result, {"PROJECT_64", kProject64Usecases});
  if (use_case.devoza_enabled()) return use_case.is_for_rawish_pipeline() ? STILL_DEVOZA : VIEWFINDER_DEVOZA;

  // Needs both the profile and the colour space. As a frame has one standard, HLG and Display P3
  // exclude each other.
  const bool hlg = use_case.dynamic_range_profile() == rezaz_api::DynamicRangeProfile::kHlg10 &&
                   use_case.color_space().standard == Standard::kBt2020;
  // The order matters. An HLG recording for another application goes from VIDEO_RECORDING to
  // VIDEO_RECORDING_BT2020_HLG, then to VIDEO_RECORDING_BT2020_HLG_3P. Were 3P first, the HLG
  // table would not know the value and would fall back to VIDEO_VIEWFINDER_BT2020_HLG.
  const std::pair<bool, Suffix<CameraUsecase>> suffixes[] = {
      {hlg, {"BT2020_HLG", kHlgUsecases, VIDEO_VIEWFINDER_BT2020_HLG}},
      {display_p3, {"DISPLAY_P3", kDisplayP3Usecases, VIEWFINDER_DISPLAY_P3}},
      {use_case.video_bokeh_enabled(), {"VIDEO_BOKEH", kVideoBokehUsecases}},
      {use_case.torch_enabled(), {"TORCH", kTorchUsecases}},
      {!use_case.is_camera_app_zir_or_face_auth(), {"3P", kOtherAppUsecases}},
  };
  for (const auto& [applies, suffix] : suffixes) {
    if (applies) result = ApplyEnumSuffix(result, suffix);
  }
  return result;
}

}  // namespace rezaz
