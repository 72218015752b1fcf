#include "rezaz/core/top_level_graphs/multicam/multicam_subgraph_configs.h"

#include <algorithm>
#include <tuple>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/core/eis/eis_static_info.h"
#include "rezaz/core/session_context.h"
#include "rezaz/core/subgraphs/subgraph_config_inputs.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

constexpr Property<bool> kAfSequencer{"vendor.camera.debug.af_node_instance_sequencer_enabled", true,
                                      "the focus nodes of a logical camera take turns by a sequencer, not by routing"};
constexpr Property<bool> kBinned1080p{"persist.vendor.camera.1080P_60fps_binning", false,
                                      "a stabilised 1080p video needs no more of the sensor than another"};

// Without one of these no video is stabilised.
constexpr Property<bool> kStabilisers[] = {
    kForceEisOn,
    kForceMeshWarpOn,
    kForceTuningOn,
};

bool IsSnapshotCandidate(const StreamInfo& stream) {
  using Color = rezaz_api::ColorSpace;
  if (stream.format == HalPixelFormat::BLOB) {
    return stream.data_space ==
           DataSpace(Color{Color::Standard::kBt601_625, Color::Transfer::kSmpte170M, Color::Range::kFull});
  }
  return stream.format == HalPixelFormat::YCBCR_420_888 && !IsVideoUseCase(stream.use_case, stream.usage) &&
         !IsPreviewUseCase(stream.use_case, stream.usage);
}

// Null when the streams allow denoising in software.
const char* FindObjectionToSoftwareDenoise(const GraphConfiguration& configuration) {
  constexpr uint32_t kLargestSmallSnapshot = 999;
  bool has_snapshot = false, has_preview = false;
  for (const auto& [id, stream] : configuration.streams()) {
    if (stream.is_framework_physical_stream) return "SW denoise supports logical stream only";
    if (stream.stream_type == rezaz_api::StreamType::kInput) return "SW denoise does not support input stream";
    if ((stream.usage & kUsageProtected) != 0) return "SW denoise does not support secured stream";
    if (IsSnapshotCandidate(stream)) {
      has_snapshot |= std::max(stream.width, stream.height) > kLargestSmallSnapshot;
    } else if (!IsPreviewUseCase(stream.use_case, stream.usage)) {
      return "SW denoise only supports preview + (snapshot and/or YUV) streams";
    } else if (stream.dynamic_range_profile != rezaz_api::DynamicRangeProfile::kStandard) {
      return "10-bit HDR preview stream does not support SW denoise snapshot";
    } else {
      has_preview = true;
    }
  }
  if (!has_snapshot) return "SW denoise not supported: no eligible JPEG or YUV snapshot stream";
  return has_preview ? nullptr : "SW denoise not supported: no preview stream";
}

bool AllowsSoftwareDenoise(const GraphConfiguration& configuration) {
  if (!configuration.camera_ids().begin()->GetCameraCharacteristics()->vendor.sw_denoise_enabled) return false;
  const char* const objection = FindObjectionToSoftwareDenoise(configuration);
  LOG(INFO) << (objection != nullptr ? objection : "SW denoise enabled");
  return objection == nullptr;
}

// With what stabilisation cuts off.
Size GetRequiredSize(const StreamInfo& stream, const SessionContext& session) {
  constexpr Size k1080p = {1920, 1080};
  const Size size(stream.width, stream.height);
  const CameraMetadata* const params = session.GetGraphConfiguration()->GetSessionParams(stream.camera_id);
  if (stream.camera_id.GetModuleSpec().position != CameraPosition::kRear ||
      !IsVideoUseCase(stream.use_case, stream.usage) || !IsSessionSwitchOn(params, rezaz_vendor_tags::kLookaheadEis) ||
      (size == k1080p && kBinned1080p.Get()) || !std::ranges::all_of(kStabilisers, &Property<bool>::Get)) {
    return size;
  }
  const float margin = GetEisStaticInfo(size, *session.GetDeviceContext(),
                                        GetSessionParameter<int32_t>(params, rezaz_vendor_tags::kEisMode).value_or(0),
                                        GetSessionParameter<uint8_t>(params, ANDROID_CONTROL_SCENE_MODE).value_or(0),
                                        GetAeTargetFpsRange(params))
                           .pre_crop_margin;
  return Size(size.width / (1 - 2 * margin), size.height / (1 - 2 * margin));
}

bool NeedsHalfOfItsSensorAtMost(const CameraId& camera, const SessionContext& session) {
  const Size sensor = camera.GetCameraCharacteristics()->sensor.info.pixel_array_size;
  return std::ranges::all_of(session.GetGraphConfiguration()->streams(), [&](const auto& entry) {
    if (entry.second.camera_id != camera) return true;
    const Size size = GetRequiredSize(entry.second, session);
    return size.width <= sensor.width / 2 && size.height <= sensor.height / 2;
  });
}

std::multiset<std::tuple<HalPixelFormat, uint32_t, uint32_t>> GetProcessedStreams(
    const CameraId& camera, const GraphConfiguration& configuration) {
  std::multiset<std::tuple<HalPixelFormat, uint32_t, uint32_t>> streams;
  for (const auto& [id, stream] : configuration.streams()) {
    if (stream.camera_id == camera && !IsRawFormat(stream.format))
      streams.emplace(stream.format, stream.width, stream.height);
  }
  return streams;
}

// An application can ask for such streams of two cameras in one request.
bool HasUngroupedPhysicalStream(const GraphConfiguration& configuration) {
  return std::ranges::any_of(configuration.streams(), [](const auto& entry) {
    return entry.second.is_framework_physical_stream && entry.second.group_id < 0;
  });
}

// The first-party application's previews are blended from the pictures of two cameras.
bool MayBlend(const CameraMetadata* session_params, const DeviceContext& device) {
  return GetAppInfo(session_params) == AppType::kFirstPartyCamera && device.GetController(ControllerId::kBlending).ok();
}

// Then they choose the same one for the same streams.
bool HaveSameSensorModes(const CameraId& a, const CameraId& b, const DeviceContext& device) {
  const auto sensor_a = GetSensorStaticPropertiesForCamera(a, device);
  const auto sensor_b = GetSensorStaticPropertiesForCamera(b, device);
  const auto is_same = [](const rezaz_api::SensorPictures& x, const rezaz_api::SensorPictures& y) {
    return x.size == y.size && x.frame_rate == y.frame_rate;
  };
  return sensor_a.ok() && sensor_b.ok() && std::ranges::equal(sensor_a->pictures, sensor_b->pictures, is_same);
}

// Blocks may read while their producer writes only for cameras whose pictures are as large as the first one's, and only
// for one camera when two may deliver for the same request: the two ends of a link might take the cameras' frames in
// different orders, and each would wait for the other.
bool MaySynchroniseDma(const CameraId& camera, const SessionContext& session) {
  const GraphConfiguration& configuration = *session.GetGraphConfiguration();
  const CameraId& first = *configuration.camera_ids().begin();
  if (!session.IsSoleOpenSession()) return false;
  if (camera == first) return true;
  const CameraMetadata* const params = configuration.GetSessionParams(first);
  const bool first_camera_only =
      (IsVideoBokehNodeAllowed() && IsContinuousBokehMode(params)) ||
      IsSessionSwitchOn(params, rezaz_vendor_tags::kVideoBokehRequest) || HasUngroupedPhysicalStream(configuration) ||
      MayBlend(params, *session.GetDeviceContext()) ||
      std::ranges::any_of(configuration.camera_ids(),
                          [&](const CameraId& each) { return NeedsHalfOfItsSensorAtMost(each, session); });
  return !first_camera_only && HaveSameSensorModes(camera, first, *session.GetDeviceContext()) &&
         GetProcessedStreams(camera, configuration) == GetProcessedStreams(first, configuration);
}

// The session gives its input stream to one camera that can reprocess.
bool HasInputStream(const CameraId& camera, const GraphConfiguration& configuration) {
  return std::ranges::any_of(configuration.streams(), [&](const auto& entry) {
    return entry.second.stream_type == rezaz_api::StreamType::kInput && entry.second.camera_id == camera;
  });
}

StatusOr<SubgraphConfig> ComputeMulticamSubgraphConfig(const CameraId& camera, const SessionContext& session,
                                                       bool sw_denoise, SubgraphKind kind = SubgraphKind::kRealtime) {
  const GraphConfiguration& configuration = *session.GetGraphConfiguration();
  const DeviceContext& device = *session.GetDeviceContext();
  const CameraMetadata* const params = configuration.GetSessionParams(camera);
  ASSIGN_OR_RETURN(SubgraphConfigInputs inputs, GatherSubgraphConfigInputs(camera, configuration, device));
  ASSIGN_OR_RETURN(const auto sensor, GetSensorStaticPropertiesForCamera(camera, device));
  ASSIGN_OR_RETURN(const auto controller, device.GetController<MulticamController>());
  const bool secure = HasSecureOutputStream(configuration);
  inputs.graph_type = GraphType::kMulticam;
  inputs.subgraph_kind = kind;
  inputs.has_reprocessing_input = HasInputStream(camera, configuration);
  if (kEnableSimpleFrontEndGraph.Find().value_or(sensor.simple_fe_graph_default)) {
    LOG(INFO) << "Attemping to configure MulticamGraph for simple fe graph for camera id " << NumberOf(camera);
    return MakeSimpleFeSubgraphConfig(inputs, secure);
  }

  inputs.multiple_cameras_configured = configuration.camera_ids().size() > 1;
  inputs.has_tele_camera = std::ranges::any_of(configuration.camera_ids(), [](const CameraId& each) {
    return each.GetModuleSpec().lens_type == LensType::kTele;
  });
  inputs.dma_hw_sync_default = MaySynchroniseDma(camera, session);
  inputs.max_resolution_photo_use_case = std::ranges::any_of(
      configuration.streams(), [](const auto& entry) { return entry.second.intended_for_max_resolution_mode; });
  inputs.multicam_controller_flag = controller->IsTwoStageProcessingEnabled();
  const CameraMetadata* const first_params = configuration.GetSessionParams(*configuration.camera_ids().begin());
  if (first_params != nullptr) inputs.multicam_controller_mode = controller->GetSessionMode(*first_params);
  inputs.af_node_instance_sequencer_enabled = kAfSequencer.Get();
  if (inputs.max_resolution_photo_use_case && IsVirtual(camera)) {
    inputs.ltm_post_processing_enabled = inputs.pd_node_enabled = false;
    if (!IsPortraitSceneMode(params)) inputs.ltm_enabled = inputs.ltm_controller_enabled = false;
  }
  if (IsVideoBokehNodeAllowed() && IsContinuousBokehMode(params) && GetAppInfo(params) == AppType::kFirstPartyCamera &&
      GetCameraFov(camera) == CameraFov::kUltrawide) {
    inputs.pd_node_enabled = false;
  }
  return MakeMulticamSubgraphConfig(inputs, GetSessionParameter<uint8_t>(params, ANDROID_CONTROL_EXTENDED_SCENE_MODE),
                                    secure, IsSimpleComputerVisionRequested(params), sw_denoise);
}

}  // namespace

StatusOr<std::map<CameraId, MulticamSubgraphConfig>> ComputeMulticamSubgraphConfigs(const SessionContext& session) {
  const GraphConfiguration& configuration = *session.GetGraphConfiguration();
  const bool sw_denoise = AllowsSoftwareDenoise(configuration);
  std::map<CameraId, MulticamSubgraphConfig> configs;
  for (const CameraId& camera : configuration.camera_ids()) {
    MulticamSubgraphConfig& config = configs[camera];
    ASSIGN_OR_RETURN(config.streaming, ComputeMulticamSubgraphConfig(camera, session, sw_denoise));
    config.shares_picture_size = MaySynchroniseDma(camera, session);
    if (!config.streaming.has_reprocessing_input) continue;
    ASSIGN_OR_RETURN(config.reprocessing,
                     ComputeMulticamSubgraphConfig(camera, session, /*sw_denoise=*/false, SubgraphKind::kReprocessing));
  }
  return configs;
}

}  // namespace rezaz
