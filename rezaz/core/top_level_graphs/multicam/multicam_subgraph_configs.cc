#include "rezaz/core/top_level_graphs/multicam/multicam_subgraph_configs.h"

#include <algorithm>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/core/session_context.h"
#include "rezaz/core/subgraphs/subgraph_config_inputs.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

constexpr Property<bool> kAfSequencer{"vendor.camera.debug.af_node_instance_sequencer_enabled", true,
                                      "the focus nodes of a logical camera take turns by a sequencer, not by routing"};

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

// Blocks may read while their producer writes for one camera of a session only. All cameras share the blocks, and each
// block takes its frames in the order in which they come, which at the two ends of a link need not be the same: one end
// would begin with one camera's frame and the other with the other's, and each would wait for its partner. A change of
// the lead is enough for that. The main camera leads most.
bool MaySynchroniseDma(const CameraId& camera, const SessionContext& session) {
  if (!session.IsSoleOpenSession()) return false;
  const std::set<CameraId>& cameras = session.GetGraphConfiguration()->camera_ids();
  const ModuleSpec& main =
      session.GetCameraId().GetCameraCharacteristics()->logical_multi_camera.default_sensor_module_spec;
  const auto found = std::ranges::find(cameras, main, &CameraId::GetModuleSpec);
  return camera == (found != cameras.end() ? *found : *cameras.begin());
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
  inputs.dma_hw_sync_default = MaySynchroniseDma(camera, session);
  if (kEnableSimpleFrontEndGraph.Find().value_or(sensor.simple_fe_graph_default)) {
    LOG(INFO) << "Attemping to configure MulticamGraph for simple fe graph for camera id " << NumberOf(camera);
    return MakeSimpleFeSubgraphConfig(inputs, secure);
  }

  inputs.multiple_cameras_configured = configuration.camera_ids().size() > 1;
  inputs.has_tele_camera = std::ranges::any_of(configuration.camera_ids(), [](const CameraId& each) {
    return each.GetModuleSpec().lens_type == LensType::kTele;
  });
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
    if (!config.streaming.has_reprocessing_input) continue;
    ASSIGN_OR_RETURN(config.reprocessing,
                     ComputeMulticamSubgraphConfig(camera, session, /*sw_denoise=*/false, SubgraphKind::kReprocessing));
  }
  return configs;
}

}  // namespace rezaz
