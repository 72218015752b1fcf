/*
 * Translates stream configurations between the camera framework and the pipeline. On the way in,
 * streams and session parameters are converted or copied, and hints for the power HAL are derived
 * from them; on the way out, what the pipeline settled for a stream becomes the framework's
 * HalStream. A separate check tells whether new session parameters can be taken up without
 * configuring again. The functions share no state. Bad input from the framework gives an empty or
 * negative answer, whereas pipeline values that have no counterpart stop the process.
 */
#include "rezaz_hwl/streams/configuration_conversions.h"

#include <algorithm>

#include "platform/camera_framework/hal_utils.h"
#include "rezaz/api/image/data_space_to_string.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/metadata/native_camera_metadata.h"
#include "rezaz_hwl/conversion/type_conversions.h"
#include "rezaz_hwl/streams/stream_validation.h"
#include "rezaz_hwl/streams/streaming_modes.h"

namespace rezaz {
namespace {

// Streams with this id or a higher one do not count as physical streams of the framework.
constexpr int32_t kFirstInternalStreamId = 65536;

// Session parameters that a running graph can follow.
constexpr uint32_t kTagsWithoutReconfiguration[] = {
    ANDROID_CONTROL_SCENE_MODE,       rezaz_vendor_tags::kEisMode,
    rezaz_vendor_tags::kLookaheadEis, rezaz_vendor_tags::kAdaptiveStreamRequest,
    rezaz_vendor_tags::kSessionHint1, rezaz_vendor_tags::kSessionHint2,
    rezaz_vendor_tags::kSessionHint3,
};

// Null for broken parameters.
std::unique_ptr<zch::HalCameraMetadata> ParametersThatShapeTheGraph(const zch::HalCameraMetadata& session_params) {
  // Works on a clone, because tags are erased below and the caller's parameters must stay as they
  // are.
  auto params = zch::IsAbsentOrSound(&session_params) ? zch::HalCameraMetadata::Clone(&session_params) : nullptr;
  if (params == nullptr) return nullptr;
  // Erased from the old and the new parameters alike, so a difference in one of these tags no
  // longer shows when the two are compared.
  for (const uint32_t tag : kTagsWithoutReconfiguration) params->Erase(tag);
  // While proxy cameras are disabled, a change of this id does not count either.
  if (!kEnableProxyCameras.Get()) {
    params->Erase(rezaz_vendor_tags::kGlimwickCameraId);
  }
  return params;
}

}  // namespace

// Null means that the configuration has no session parameters. Otherwise the result is a clone,
// which does not depend on how long `config` lives.
std::shared_ptr<const CameraMetadata> CopySessionParameters(const zch::StreamConfiguration& config) {
  if (config.session_params == nullptr) return nullptr;
  auto copy = std::make_shared<NativeCameraMetadata>(
      NativeCameraMetadata::Clone(config.session_params->GetRawCameraMetadata()));
  // The last step while the copy can still be changed; callers get it as const.
  copy->Finalize();
  return copy;
}

// All or nothing: one stream that cannot be converted discards the whole list. An empty list is
// not a failure and gives an empty vector.
std::optional<std::vector<HwlStreamInfo>> ConvertStreams(const std::vector<zch::Stream>& streams, uint32_t camera_id,
                                                         const std::vector<uint32_t>& physical_camera_ids) {
  std::vector<HwlStreamInfo> converted;
  for (const zch::Stream& stream : streams) {
    // Whatever is not an output is converted as an input.
    const bool is_output = stream.stream_type == zch::StreamType::kOutput;
    // A stream that is not physical gets the id of the camera itself. To count as a physical
    // stream of the framework, a stream must be marked physical, have an id below 65536 and name
    // one of `physical_camera_ids`; a physical stream with the id 65536 keeps its camera id but
    // not that flag.
    HwlStreamInfo info = {
        .stream_id = stream.id,
        .physical_camera_id = stream.is_physical_camera_stream ? stream.physical_camera_id : camera_id,
        .stream_type = is_output ? rezaz_api::StreamType::kOutput : rezaz_api::StreamType::kInput,
        .use_case = ConvertStreamUseCaseFromZch(stream.use_case),
        .usage = ConvertUsageFromZchToRezaz(stream.usage),
        .is_implementation_defined_format = stream.format == android::ui::PixelFormat::IMPLEMENTATION_DEFINED,
        .rotation = EnumToValue(stream.rotation),
        .width = static_cast<int32_t>(stream.width),
        .height = static_cast<int32_t>(stream.height),
        .is_framework_physical_stream = stream.is_physical_camera_stream && stream.id < kFirstInternalStreamId &&
                                        std::ranges::count(physical_camera_ids, stream.physical_camera_id) > 0,
        .intended_for_max_resolution_mode = stream.intended_for_max_resolution_mode,
        .group_id = stream.group_id,
        .framework_stream_flag = stream.concurrent_multi_resolution,
    };
    // These three are filled in afterwards because their conversions can fail. A failure may leave
    // `info` half filled, which does not matter as it is dropped.
    if (ConvertPixelFormatFromZch(stream.format, &info.format) != OK ||
        ConvertDataSpaceFromZch(stream.data_space, &info.data_space) != OK ||
        ConvertDynamicRangeProfileFromZch(stream.dynamic_profile, &info.dynamic_range_profile) != OK) {
      LOG(ERROR) << "Stream " << stream.id << " has an unknown format, data space or dynamic range profile";
      return std::nullopt;
    }
    converted.push_back(info);
  }
  return converted;
}

// Takes the session parameters from `request_config` but looks at the streams of `overall_config`,
// so the two must not be swapped.
PowerHalSessionConfig MakePowerHints(const zch::StreamConfiguration& request_config,
                                     const zch::StreamConfiguration& overall_config, AppType app_type,
                                     bool is_front_camera) {
  const bool is_first_party = IsFirstPartyApp(app_type);
  // A raw stream both blocks the video hints and, for a first-party app, allows the throttling.
  // With a raw and a video stream together, the hints are allowed and blocked at once; both facts
  // are passed on.
  const bool has_raw_stream = std::ranges::any_of(overall_config.streams, zch::IsRawStream);
  // Used only when there are exactly two values; otherwise both rates are 0. The smaller goes
  // first whatever the order, so {30, 15} gives 15 and 30.
  const auto fps = GetSessionParameter<int32_t>(request_config, ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  // An absent value counts the same as 0: not a launch.
  const auto launched = GetSessionParameter<uint8_t>(request_config, rezaz_vendor_tags::kLaunchedByCameraApp);
  return {
      .capture_cpu_throttle_allowed = is_first_party && has_raw_stream,
      .video_hints_allowed = std::ranges::any_of(overall_config.streams, zch::IsVideoStream),
      .video_hints_blocked = has_raw_stream,
      .video_session = is_first_party,
      .backend_boost_disabled = HasProtectedStream(overall_config.streams),
      .reclaim_memory_disabled = app_type == AppType::kFirstPartyFaceAuth,
      .fps_a = fps.size() == 2 ? static_cast<float>(std::ranges::min(fps)) : 0,
      .fps_b = fps.size() == 2 ? static_cast<float>(std::ranges::max(fps)) : 0,
      .streaming_modes =
          ChooseStreamingModes(overall_config, is_first_party, is_front_camera, StreamingModeSwitches::Read()),
      .launch_configuration = !launched.empty() && launched[0] != 0,
  };
}

// `info` must hold a format and data space that the framework knows, as a failed conversion ends
// the process.
zch::HalStream MakeHalStream(const zch::Stream& stream, const HalStreamInfo& info) {
  zch::HalStream hal_stream = {.id = stream.id,
                               .override_format = stream.format,
                               .producer_usage = ConvertUsageFromRezazToZch(info.producer_usage),
                               .consumer_usage = ConvertUsageFromRezazToZch(info.consumer_usage),
                               .max_buffers = static_cast<uint32_t>(info.max_buffers),
                               .is_physical_camera_stream = stream.is_physical_camera_stream,
                               .physical_camera_id = stream.physical_camera_id};
  // An input stream keeps the format it was requested with; only an output may get another one.
  if (stream.stream_type == zch::StreamType::kOutput) {
    // Stays 0 unless the conversion finds that the format implies compression, which the
    // framework's pixel format cannot express by itself.
    uint32_t compression = 0;
    CHECK_EQ(ConvertPixelFormatToZch(info.override_format, &hal_stream.override_format, &compression), OK)
        << "Unable to convert override format(" << FormatToString(info.override_format) << ") to ZCH";
    // The allocator learns of the compression through this option, so it is added only when there
    // is some.
    if (compression != 0) hal_stream.vendor_options.emplace_back("orlex.gralloc.compression", compression);
  }
  // Unlike the format, the data space is overridden for input streams too.
  CHECK_EQ(ConvertDataSpaceToZch(info.override_data_space, &hal_stream.override_data_space), OK)
      << "Unable to convert override data space(" << DataSpaceToString(info.override_data_space) << ") to ZCH";
  return hal_stream;
}

// False means that the graph has to be configured again, so doubtful cases must end there.
bool CanGraphFollow(const zch::HalCameraMetadata& old_params, const zch::HalCameraMetadata& new_params,
                    zch::StreamConfigurationMode mode, bool is_batched) {
  const auto before = ParametersThatShapeTheGraph(old_params);
  const auto after = ParametersThatShapeTheGraph(new_params);
  // Broken parameters on either side cannot be compared, so the answer is no.
  if (before == nullptr || after == nullptr) return false;
  // Only the comparison for batched requests looks at `mode`. Both comparisons see the parameters
  // after the erasing, so a change of the scene mode alone, for instance, does not reach them.
  const bool can_follow = is_batched ? zch::IsHighSpeedModeFpsCompatible(mode, before.get(), after.get())
                                     : zch::IsSessionParameterCompatible(before.get(), after.get());
  if (can_follow) LOG(INFO) << (is_batched ? "High speed mode fps compatible" : "Session parameter compatible");
  return can_follow;
}

}  // namespace rezaz
