#include "rezaz/core/top_level_graphs/sensor_features.h"

#include <algorithm>
#include <optional>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kInVideoBokeh{"vendor.camera.debug.dodud_video_bokeh", 0,
                                          "high-power sensor modes in video bokeh: 1 on, 2 off"};
constexpr Property<bool> kIn10BitVideo{"vendor.camera.debug.dodud_10bit_video", true,
                                       "high-power sensor modes with a 10-bit stream"};
constexpr Property<bool> kAt60Fps{"vendor.camera.debug.enable_dodud_or_vavuzad_60fps", false,
                                  "high-power sensor modes for videos above 30 frames a second"};

// A group of rules answers nothing when none of them decides.
class SensorFeatureRules {
 public:
  SensorFeatureRules(const GenericSubgraphOptions& options, std::string_view name) : options_(options), name_(name) {}

  std::optional<bool> ByCameraAndRawStreams() const {
    const auto& device = options_.camera_id.GetCameraCharacteristics()->device;
    if (device.usage == CameraUsage::kLowPowerCameraUsage && !device.high_power_allowed[0] &&
        !device.high_power_allowed[1]) {
      return No("disable high power mode for kLowPowerCameraUsage. camera ",
                options_.camera_id.GetVorivuCameraHalIdDeprecated());
    }
    bool has_raw16 = false;
    bool only_raw12 = true;
    for (const RawStreamInfo& stream : streams_.raw.raw_streams) {
      if (stream.camera_id != options_.camera_id) continue;
      has_raw16 |= stream.format == HalPixelFormat::RAW16;
      only_raw12 &= stream.format == HalPixelFormat::RAW12;
    }
    if (has_raw16) LOG(INFO) << camera_ << " contains a raw_sensor image stream";
    if (has_raw16 || only_raw12) return std::nullopt;
    return No(camera_, " disabled ", name_, " because a non-raw12 non-raw16 raw stream is requested");
  }

  std::optional<bool> BySession() const {
    if (!options_.scene_mode_is_portrait && options_.subgraph_config.max_resolution_photo_use_case) {
      return No(camera_, " disabled ", name_, " in maximum resolution photo use cases");
    }
    if (IsSessionSwitchOn(options_.session_params(), rezaz_vendor_tags::kVuvadidEnabled)) {
      return Yes(name_, " is enabled for vuvadid");
    }
    if (streams_.yuv.vuzivaz64_video_stream_output_spec) return Yes(camera_, " enabled ", name_, " for vuzivaz64");
    if (streams_.yuv.devoza_video_stream_output_spec) return Yes(camera_, " enabled ", name_, " for devoza");
    if (!options_.video_bokeh_mode) return std::nullopt;
    const std::string camera = CameraIdToString(options_.camera_id);
    switch (kInVideoBokeh.Get()) {
      case 1: return Yes("Force enable dodud for camera ", camera, " in VideoBokeh mode");
      case 2: return No("Force disable dodud for camera ", camera, " in VideoBokeh mode");
      default: return No("Disable dodud for camera ", camera, " in VideoBokeh mode.");
    }
  }

  bool BySize(Size required, const std::vector<Size>& offered) const {
    if (offered.empty()) return No(camera_, " disable ", name_, " because the size isn't specified by the sensor");
    const Size maximum = *std::ranges::max_element(offered, {}, &Size::area);
    const Size largest = streams_.max_stream_size;
    if (!FitsInto(Enclosing(largest, required), maximum)) {
      const bool by_stream = FitsInto(required, largest);
      return No(camera_, " disable ", name_,
                by_stream ? " because the max stream dimension " : " because the min required stream dimension ",
                by_stream ? largest : required, " is bigger than ", name_, " maximum size ", maximum);
    }
    if (options_.sensor_binning_requested) return No(camera_, " disable ", name_, " in sensor binning mode");
    if (options_.video_telephony) return No(camera_, " disable ", name_, " in video telephony");
    if (!streams_.dynamic_range_profiles.empty() && !kIn10BitVideo.Get()) {
      return No(camera_, " disable ", name_, " in 10-bit video mode by force");
    }
    return IsQualified(maximum);
  }

 private:
  bool IsQualified(Size maximum) const {
    const float fps = options_.ae_target_fps_range.max;
    const bool has_raw = !streams_.raw.raw_streams.empty();
    if (const auto& video = streams_.yuv.video_stream_output_spec; !has_raw && video && FitsInto(video->size, k4k)) {
      const auto [width, height] = video->size;
      if (fps <= 30)
        return Yes(camera_, " enabled ", name_, " for qualified video mode ", width, "x", height, " at max fps", fps);
      if (kAt60Fps.Get())
        return Yes(camera_, " force enabled ", name_, " in ", fps, "fps ", width, "x", height, " video mode");
    }
    if (maximum != options_.camera_id.GetCameraCharacteristics()->sensor.info.pixel_array_size || !(fps <= 30)) {
      return No(camera_, " ", name_, " disabled");
    }
    if (const Size largest = streams_.max_stream_size; has_raw && largest != maximum) {
      return No(camera_, " disable ", name_, " because the raw size ", largest.width, "x", largest.height,
                " requested by the application cannot be supported");
    }
    return Yes(camera_, " enabled ", name_, " for qualified photo mode");
  }

  static bool Yes(const auto&... reason) {
    std::ostringstream text;
    (text << ... << reason);
    LOG(INFO) << text.str();
    return true;
  }
  static bool No(const auto&... reason) { return !Yes(reason...); }

  const GenericSubgraphOptions& options_;
  const std::string_view name_;
  const ParsedStreamInfo& streams_ = options_.parsed_stream_info;
  const std::string camera_ = "Camera " + CameraIdToString(options_.camera_id);
};

}  // namespace

bool ShouldEnableSensorFeature(const GenericSubgraphOptions& options, Size min_required_size,
                               const rezaz_api::SensorModeSupport& feature, std::string_view name) {
  const SensorFeatureRules rules(options, name);
  if (const std::optional<bool> decision = rules.ByCameraAndRawStreams()) return *decision;
  if (const std::optional<bool> decision = rules.BySession()) return *decision;
  return rules.BySize(min_required_size, feature.sizes);
}

}  // namespace rezaz
