// Decides which pictures the remote camera must deliver, and what becomes of them.
#include <algorithm>
#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/face_detection/face_detection_controller.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/controllers/proxy_camera/proxy_camera_controller.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/subgraphs/parsed_stream_info.h"
#include "rezaz/core/top_level_graphs/proxy/proxy_subgraph.h"

namespace rezaz {
namespace {

constexpr Property<bool> kHdr{"vendor.camera.debug.enable_glimwick_hdr", true,
                              "false: the HDR streams of a remote camera get SDR pictures"};
constexpr Property<bool> kFaceDetection{"vendor.camera.debug.enable_glimwick_face_detection", true,
                                        "faces are found in the pictures of a remote camera"};
constexpr Property<bool> kRotation{"persist.vendor.camera.debug.glimwick_rotation", true,
                                   "the pictures of a remote camera that does not turn them itself are turned here"};

constexpr Range<int32_t> kDefaultFpsRange = {30, 30};
constexpr Size kFaceDetectionSize4By3 = {640, 480};
constexpr Size kFaceDetectionSize16By9 = {640, 360};

bool HasOutput(const ParsedStreamInfo& streams) {
  return streams.HasYuvOrJpegOutput() || streams.yuv.fe_yuv_stream_output_spec ||
         streams.yuv.devoza_video_stream_output_spec;
}

Range<int32_t> ReadFpsRange(const CameraMetadata* session_params) {
  if (session_params == nullptr) return kDefaultFpsRange;
  const auto range = session_params->GetEntryData<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  if (range.size() < 2 || std::max(range[0], range[1]) <= 0) return kDefaultFpsRange;  // 0 to 0 asks for no rate
  return {std::min(range[0], range[1]), std::max(range[0], range[1])};
}

ProxyCameraMirrorMode ReadMirrorMode(const CameraMetadata* session_params) {
  if (session_params == nullptr) return ProxyCameraMirrorMode::kNone;
  const auto value = session_params->GetFirst<int32_t>(rezaz_vendor_tags::kProxyMirrorMode);
  const auto mode = value ? static_cast<ProxyCameraMirrorMode>(*value) : ProxyCameraMirrorMode::kNone;
  if (mode == ProxyCameraMirrorMode::kVertical) {
    LOG(WARNING) << "Vertical mirroring is not supported!";
  } else {
    LOG(INFO) << "Configuring mirror mode to " << ToString(mode);
  }
  return mode;
}

// A remote camera has no front end: a YUV stream meant for it is scaled like the others.
std::vector<ScalerOutputSpec> ListOutputs(const ParsedStreamInfo& streams) {
  const auto& yuv = streams.yuv;
  std::vector<ScalerOutputSpec> outputs = yuv.preview_stream_output_specs;
  for (const auto* spec :
       {&yuv.video_stream_output_spec, &yuv.video_call_stream_output_spec, &yuv.aizoom_pip_stream_output_spec,
        &yuv.vuzivaz64_video_stream_output_spec, &yuv.fe_yuv_stream_output_spec}) {
    if (spec->has_value() && (*spec)->format.GetHalPixelFormat() != HalPixelFormat::RGB_888) outputs.push_back(**spec);
  }
  std::ranges::copy(yuv.other_stream_output_specs, std::back_inserter(outputs));
  for (ScalerOutputSpec spec : streams.blob.jpeg.jpeg_input_specs) {
    if (streams.blob.jpeg.is_ultrahdr) spec.format = HalPixelFormat::YCBCR_420_888;
    outputs.push_back(spec);
  }
  return outputs;
}

void ChooseOutputs(const ParsedStreamInfo& streams, const DeviceContext& device_context,
                   ProxySubgraphOptions& options) {
  const bool hdr_enabled = kHdr.Get();
  for (const ScalerOutputSpec& output : ListOutputs(streams)) {
    const bool is_jpeg = output.jpeg_input || output.jpeg_thumbnail;
    const bool is_hdr = hdr_enabled && !is_jpeg && streams.dynamic_range_profiles.contains(output.stream_id);
    (is_hdr ? options.hdr_outputs : options.sdr_outputs).push_back(output);
  }
  if (!kFaceDetection.Get() || !device_context.GetController<FaceDetectionController>().ok()) return;
  const float aspect = AspectRatioOf(options.remote_stream.image_format.GetSize());
  const auto distance = [&](Size size) { return std::abs(aspect - AspectRatioOf(size)); };
  const bool is_4_by_3 = distance(kFaceDetectionSize4By3) <= distance(kFaceDetectionSize16By9);
  options.face_detection_output = options.sdr_outputs.size();
  options.sdr_outputs.push_back(
      {.size = is_4_by_3 ? kFaceDetectionSize4By3 : kFaceDetectionSize16By9, .format = HalPixelFormat::YCBCR_420_888});
}

bool IsAmong(const std::vector<ScalerOutputSpec>& outputs, int32_t stream_id) {
  return std::ranges::find(outputs, stream_id, &ScalerOutputSpec::stream_id) != outputs.end();
}

Size SizeOfActiveArray(const CameraCharacteristics& camera) {
  const Rect& array = camera.sensor.info.active_array_size;
  return {array.width(), array.height()};
}

// The streams by their use. An error for a session that only asks for what a remote camera does not have.
StatusOr<ParsedStreamInfo> SortStreams(const GraphConfiguration& configuration, const DeviceContext& device_context) {
  for (const auto& [id, stream] : configuration.streams()) {
    if (stream.format == HalPixelFormat::RAW16 || stream.format == HalPixelFormat::RAW10) {
      return FailedPreconditionError("ProxySubgraph does not support RAW stream");
    }
  }
  const SubgraphConfig config = MakeGenericSubgraphConfig({}, /*hfr_raw_streaming=*/false);
  StatusOr<ParsedStreamInfo> streams = ParseStreamInfo(config, configuration, device_context);
  if (streams.ok() && HasOutput(*streams)) return streams;
  return FailedPreconditionErrorBuilder()
         << "No valid streams configured" << (streams.ok() ? "" : ": ") << streams.status().message();
}

}  // namespace

std::string_view ToString(ProxyCameraMirrorMode mode) {
  constexpr std::string_view kNames[] = {"Auto", "None", "Horizontal", "Vertical"};
  const auto index = static_cast<size_t>(mode);
  if (index < std::size(kNames)) return kNames[index];
  constexpr std::string_view kUnknown = "Unknown ProxyCameraMirrorMode";
  LOG(ERROR) << kUnknown;
  return kUnknown;
}

StatusOr<ProxySubgraphOptions> MakeProxySubgraphOptions(RemappingRequestProcessor& session,
                                                        const CameraId& remote_camera) {
  const DeviceContext& device_context = *session.GetDeviceContext();
  const GraphConfiguration& configuration = *session.GetGraphConfiguration();
  const CameraMetadata* const session_params = configuration.GetSessionParams(session.GetCameraId());
  const ProxyCameraId id = remote_camera.GetProxyCameraId().value_or(0);
  ASSIGN_OR_RETURN(const auto remote_cameras, device_context.GetController<ProxyCameraController>());
  // The session goes on without the camera, whether it takes notice or not.
  const auto refuse = [&](ProxyFailureReason reason, Status status) {
    remote_cameras->NotifyFailureReason(id, reason).IgnoreError();
    return status;
  };

  const StatusOr<ParsedStreamInfo> streams = SortStreams(configuration, device_context);
  if (!streams.ok()) return refuse(ProxyFailureReason::kUnsupportedStreams, streams.status());
  ASSIGN_OR_RETURN(const auto remote, remote_cameras->GetRemoteCameraCharacteristics(id));
  if (remote->scaler.available_stream_configurations.empty()) {
    return refuse(ProxyFailureReason::kNoSuitableStream,
                  FailedPreconditionError("proxy camera does not support any streams"));
  }
  if (session_params == nullptr) LOG(ERROR) << "session params is null";
  const auto remote_stream =
      remote_cameras->GetStreamConfig(id, streams->max_output_stream_size, ReadFpsRange(session_params));
  if (!remote_stream.ok()) return refuse(ProxyFailureReason::kNoSuitableStream, remote_stream.status());
  const Size size = remote_stream->image_format.GetSize();
  LOG(INFO) << "Configuring remote stream size " << size.width << "x" << size.height;

  const auto& modes = remote->scaler.available_rotate_and_crop_modes;
  const bool turns_itself = modes.empty() || std::ranges::count(modes, ANDROID_SCALER_ROTATE_AND_CROP_AUTO) > 0;
  ProxySubgraphOptions options = {
      .remote_camera = remote_camera,
      .remote_stream = *remote_stream,
      .active_array_size = SizeOfActiveArray(*remote),
      .session_active_array_size = SizeOfActiveArray(*session.GetCameraId().GetCameraCharacteristics()),
      .mirror_mode = ReadMirrorMode(session_params),
      .rotate = kRotation.Get() && !turns_itself,
      .jpeg_stream_id = streams->blob.jpeg.jpeg_stream_id,
  };
  ChooseOutputs(*streams, device_context, options);
  for (const auto& [id, stream] : configuration.streams()) {
    const bool is_served = IsAmong(options.sdr_outputs, id) || IsAmong(options.hdr_outputs, id);
    if (!is_served && stream.stream_type == rezaz_api::StreamType::kOutput) options.unserved_stream_ids.push_back(id);
  }

  ASSIGN_OR_RETURN(const auto throttle, device_context.GetController<PowerThrottleController>());
  throttle->UpdateConfig(session.GetCameraId(), {}, nullptr);
  return options;
}

}  // namespace rezaz
