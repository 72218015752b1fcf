#include "rezaz/core/top_level_graphs/generic_subgraph_options.h"

#include <algorithm>
#include <cmath>

#include "absl/strings/str_join.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/three_a_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/core/session_context.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/utils/always_on/always_on_utils.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using Options = GenericSubgraphOptions;

constexpr Property<int32_t> kHfrBatchSize{"vendor.camera.debug.hfr_batch_size", 0,
                                          "frames in a high-speed batch; unset: a thirtieth of the frame rate"};
constexpr Property<bool> kFrontAlwaysBins{"persist.vendor.camera.front_720P_always_binning", false,
                                          "a front camera bins for every stream up to 720p"};
constexpr Property<bool> kFront24FpsFull{"persist.vendor.camera.front_720P_24fps_full", true,
                                         "front_720P_always_binning leaves out 720p at up to 24 frames a second"};
constexpr Property<bool> kNoBinningBySize{"persist.vendor.camera.bypass_sensor_binning_resolution_condition", false,
                                          "small streams do not make the sensor bin"};
constexpr Property<bool> kExternalBinning{"persist.vendor.camera.allow_external_binning_setting", false,
                                          "the system's configuration of an application decides on binning"};
constexpr Property<bool> kVideoCallPowerSaving{"vendor.camera.debug.video_call_pwr_saving_mode", true,
                                               "video calls save power"};
constexpr Property<bool> kPortraitBlur{"vendor.camera.debug.portrait_blur.enable_portrait_blur_node", true,
                                       "the preview of a portrait is blurred"};
constexpr Property<bool> kBokehUltraWideFaces{"vendor.camera.debug.video_bokeh.force_uw_fd_on", false,
                                              "the ultra-wide camera detects faces in video bokeh"};
constexpr Property<bool> kSegmentationInMaxResolution{"vendor.camera.debug.segmentation_in_max_res", false,
                                                      "segmentation on a virtual camera at maximum resolution"};
constexpr Property<bool> kSegmentationConsumers{"vendor.camera.debug.enable_segmentation_consumer_connection", true,
                                                "other nodes get the segmentation mask"};
constexpr Property<bool> kBlending{"vendor.camera.debug.enable_blending_node", true,
                                   "the pictures of a logical camera are blended when the lens changes"};
constexpr Property<bool> kNibbeProcessing{"vendor.camera.debug.enable_nibbe_processing_node", false,
                                          "nibbe processing of the pictures that are blended"};
constexpr Property<bool> kReportSettlementTime{"vendor.camera.debug.enable_amberlyn_report_settlement_time", true,
                                               "the sensor waits for the aperture"};
constexpr Property<bool> kLargeMlAe{"vendor.camera.debug.enable_large_ml_ae_model", false,
                                    "learned exposure, except for the first-party application's videos"};
constexpr Property<bool> kLargeMlAeForVideo{"vendor.camera.debug.enable_large_ml_ae_model_for_video", false,
                                            "learned exposure in every session"};
constexpr Property<bool> kRawishConditional{"vendor.camera.enable_rawish_conditional_node", true,
                                            "the video without warp and scalers is made only for requests that ask"};

constexpr float kBatchesPerSecond = 30;
constexpr uint8_t kFaceUnlock = 2;
constexpr uint8_t kCustomSceneMode = 100;
constexpr int32_t kFirstRevisionWithFormatConverter = 10;
constexpr int32_t kFirstRevisionWithRawishPath = 13;
constexpr uint32_t kBinningHintOn = 2;
constexpr uint32_t kVideoCallHint = 1;
constexpr float kApertureTolerance = 0.001f;

void ReadSession(Options& o) {
  const CameraMetadata* const params = o.session_params();
  o.app_info = GetAppInfo(params, /*log=*/true);
  o.camera_mode = GuessCameraMode(params, o.graph_configuration.streams());
  o.ae_target_fps_range = GetAeTargetFpsRange(params);
  o.scene_mode = GetSessionParameter<uint8_t>(params, ANDROID_CONTROL_SCENE_MODE).value_or(0);
  o.face_auth_mode = GetSessionParameter<uint8_t>(params, tags::kFaceAuthenticationMode).value_or(0);
  if (o.face_auth_mode == 0 && o.subgraph_config.secure) o.face_auth_mode = kFaceUnlock;
  o.video_telephony = IsSessionSwitchOn(params, tags::kVideoTelephony);
  o.sensor_sync_mode = GetSessionParameter<int32_t>(params, tags::kSensorNodeOption).value_or(0);
  o.scene_mode_is_portrait = IsPortraitSceneMode(params);
  o.scene_mode_is_custom = o.scene_mode == kCustomSceneMode;
  o.rear_wide_portrait_mode = IsRearWidePortraitMode(params, o.camera_id);
  o.video_bokeh_on_rear_wide = IsVideoBokehRearWideSession(o.subgraph_config, params, o.camera_id);
  o.video_bokeh_mode = o.app_info == AppType::kFirstPartyCamera && o.subgraph_config.video_bokeh_node_enabled;
  o.camera_in_session_set = std::ranges::any_of(o.session_camera_ids, [&](const CameraId& other) {
    return other != o.camera_id &&
           other.GetModuleSpec().RealCounterpart() == o.camera_id.GetModuleSpec().RealCounterpart();
  });
}

Status DecideBatchSize(Options& o) {
  if (!o.subgraph_config.simplified_graph) return OkStatus();
  o.batch_size = o.subgraph_config.hfr_raw_streaming
                     ? GetSessionParameter<int32_t>(o.session_params(), tags::kHfrRawBatchSize).value_or(0)
                     : kHfrBatchSize.Find().value_or(o.ae_target_fps_range.max / kBatchesPerSecond);
  // An application can ask for any; the front end would refuse each batch of another size.
  if (o.batch_size != 4 && o.batch_size != 8 && o.batch_size != 16) {
    return InvalidArgumentErrorBuilder() << "A batch has 4, 8 or 16 frames, not " << o.batch_size;
  }
  LOG(INFO) << "Building graph in high frame rate mode, frame_rate_range: " << o.ae_target_fps_range
            << ", batch size: " << o.batch_size;
  return OkStatus();
}

// For applications of others, whose small streams are served from a binned sensor.
bool ApplyResolutionRules(const Options& o, bool binning) {
  const ParsedStreamInfo& streams = o.parsed_stream_info;
  if (o.is_first_party() || !(streams.HasYuvOrJpegOutput() || streams.yuv.fe_yuv_stream_output_spec)) return binning;
  const Size size = streams.max_output_stream_size;
  const bool is_small = FitsInto(size, k720p);

  bool front_wants_it = false;
  if (IsFront(o.camera_id) && is_small && kFrontAlwaysBins.Get()) {
    binning = false;
    front_wants_it = !(size == k720p && o.ae_target_fps_range.max <= 24 && kFront24FpsFull.Get());
  } else if (IsFront(o.camera_id)) {
    const bool is_tiny = size.width >= 177 && FitsInto(size, {720, 480});
    front_wants_it = (is_tiny && size.height > 144) || (is_small && streams.single_preview_stream_only);
  }
  if (IsAbout4By3(size) && GetFeatureRevision(*o.device_context) <= 3) front_wants_it = false;
  if (kNoBinningBySize.Get() || !(front_wants_it || (IsRear(o.camera_id) && is_small))) return binning;
  LOG(INFO) << CameraIdToString(o.camera_id) << " request sensor binning for resolution " << size.width << "x"
            << size.height;
  return true;
}

void DecideSensorMode(const ModelSpecificDataController& model_data, const AppConfigHints& hints, Options& o) {
  const ParsedStreamInfo& streams = o.parsed_stream_info;
  const auto& video = streams.yuv.video_stream_output_spec;
  const ModuleSpec& module = o.camera_id.GetModuleSpec();
  bool binning = o.video_telephony || IsSessionSwitchOn(o.session_params(), tags::kVideoBokehRequest) ||
                 streams.yuv.video_call_stream_output_spec ||
                 (video && model_data.BinsForVideo(
                               {streams.max_stream_size, o.ae_target_fps_range, module.lens_type, module.position}));
  binning = ApplyResolutionRules(o, binning);
  if (hints.binning_hint != 0 && kExternalBinning.Get()) {
    binning = hints.binning_hint == kBinningHintOn || (binning && !FitsInto(k720p, streams.max_output_stream_size));
  }
  o.sensor_binning_requested = binning || o.video_bokeh_on_rear_wide;

  const float aspect_ratio = kSupportSpecificStreamAspectRatio.Get();
  o.specific_aspect_ratio_video = aspect_ratio > 0 && o.app_info == AppType::kFirstPartyCamera && video &&
                                  streams.raw.raw_streams.empty() &&
                                  std::abs(AspectRatioOf(video->size) - aspect_ratio) < 0.02f;
}

bool HasOnlySmallStreams(const ParsedStreamInfo& streams) {
  return !streams.output_stream_sizes.empty() && FitsInto(streams.max_output_stream_size, k720p);
}

bool SavesPowerInVideoCall(const AppConfigHints& hints, const ParsedStreamInfo& streams) {
  return kVideoCallPowerSaving.Get() && (streams.yuv.video_call_stream_output_spec ||
                                         (hints.use_case_hint == kVideoCallHint && HasOnlySmallStreams(streams)));
}

bool HasSeveralRearLenses(const std::set<CameraId>& cameras) {
  std::set<LensType> lenses;
  for (const CameraId& camera : cameras) {
    if (IsRear(camera)) lenses.insert(camera.GetModuleSpec().lens_type);
  }
  return lenses.size() >= 2;
}

bool ShouldBlend(const ModelSpecificDataController& model_data, const Options& o) {
  constexpr int32_t kMaxResolutionRevision = 8;
  const SubgraphConfig& config = o.subgraph_config;
  return o.app_info == AppType::kFirstPartyCamera && o.stages.rectiface && kBlending.Get() &&
         !config.video_bokeh_node_enabled && o.parsed_stream_info.feature.blending_stream_spec &&
         o.device_context->GetController(ControllerId::kBlending).ok() &&
         model_data.IsLogicalCamera(o.session_context->GetCameraId()) && IsRear(o.camera_id) &&
         !(config.max_resolution_photo_use_case && GetFeatureRevision(*o.device_context) < kMaxResolutionRevision);
}

void DecideFeatures(const ModelSpecificDataController& model_data, Options& o) {
  const SubgraphConfig& config = o.subgraph_config;
  const bool has_vuzivaz64 = o.parsed_stream_info.yuv.vuzivaz64_video_stream_output_spec.has_value();
  const bool virtual_at_max_resolution = config.max_resolution_photo_use_case && IsVirtual(o.camera_id);
  o.face_detection_enabled =
      (o.video_bokeh_on_rear_wide ? kBokehUltraWideFaces.Get() : config.face_detection_enabled) &&
      o.device_context->GetController(ControllerId::kFaceDetection).ok();
  o.segmentation_enabled = config.segmentation_node_enabled && !o.rear_wide_portrait_mode &&
                           (!virtual_at_max_resolution || kSegmentationInMaxResolution.Get());
  o.segmentation_consumer_connection = o.segmentation_enabled && kSegmentationConsumers.Get();
  o.adaptive_stream_enabled = o.stages.adaptive_stream && o.session_camera_ids.size() >= 2;
  o.autocal_enabled = config.autocal_node_enabled && HasSeveralRearLenses(o.session_camera_ids) && !has_vuzivaz64 &&
                      o.device_context->GetController(ControllerId::kAutocal).ok();
  o.always_on_streaming_enabled = IsTeleInUltraWideAlwaysOn(o.camera_id.GetModuleSpec().lens_type,
                                                            AlwaysOnStreamingMode{config.multicam_controller_mode});
  o.portrait_blur_node_enabled = o.scene_mode_is_portrait && IsFirstPartyVendorExtendedSceneMode(o.session_params()) &&
                                 !IsVirtual(o.camera_id) && !config.max_resolution_photo_use_case &&
                                 kPortraitBlur.Get();
  const int32_t revision = GetFeatureRevision(*o.device_context);
  o.format_converter_enabled = has_vuzivaz64 && revision >= kFirstRevisionWithFormatConverter;
  if (revision >= kFirstRevisionWithRawishPath) {
    const bool has_devoza = o.parsed_stream_info.yuv.devoza_video_stream_output_spec.has_value();
    o.rawish_conditional_enabled = (has_vuzivaz64 || has_devoza) && kRawishConditional.Get();
    o.separate_back_end_path = has_devoza || (has_vuzivaz64 && kEnableVuzivaz64SeparateBackendPath.Get());
  }
  o.blending_enabled = ShouldBlend(model_data, o);
  o.nibbe_processing_enabled = o.blending_enabled && !config.max_resolution_photo_use_case && kNibbeProcessing.Get() &&
                               o.device_context->GetController(ControllerId::kNibbeProcessing).ok();
  o.amberlyn_report_settlement_time = kReportSettlementTime.Get();

  const bool is_own_app = o.app_info == AppType::kFirstPartyCamera;
  const bool is_photo = IsPhotoConfiguration(o.graph_configuration.streams());
  const bool is_face_auth = o.face_auth_mode == 1 || o.face_auth_mode == kFaceUnlock;
  o.large_ml_ae_model =
      !is_face_auth && ((kLargeMlAe.Get() && (!is_own_app || is_photo || has_vuzivaz64)) || kLargeMlAeForVideo.Get());
  if (config.ltm_controller_enabled && (config.ltm_enabled || config.ltm_post_processing_enabled) &&
      (!is_own_app || !is_photo)) {
    o.tone_adjustment_mode = ToneAdjustmentMode::kAdjusted;
  }
}

Status CheckConfiguration(const Options& o) {
  const SubgraphConfig& config = o.subgraph_config;
  CHECK(!config.strobe_controlled_flash_enabled || config.flash_node_enabled)
      << " strobe controlled flash enabled but flash node is not enabled.";
  if (config.ltm_enabled && !config.tuning_enabled) return InvalidArgumentError("config specifies LTM without tuning");
  const IspStages& stages = o.stages;
  if (stages.eis + stages.facestab + stages.rectiface > 1) {
    return InvalidArgumentErrorBuilder() << "configuration has no supported more than one mesh node : eis_node "
                                         << stages.eis << " facestab_node " << stages.facestab << " rectiface_node "
                                         << stages.rectiface;
  }
  const ParsedStreamInfo& streams = o.parsed_stream_info;
  if (streams.yuv.devoza_video_stream_output_spec) {
    return InvalidArgumentErrorBuilder() << "Devoza is enabled but not support at platform "
                                         << ChipRevision{GetFeatureRevision(*o.device_context)};
  }
  for (const auto& data : {streams.blob.proto_stream, streams.yuv.data_stream}) {
    if (data) return InvalidArgumentErrorBuilder() << "Stream " << data->stream_id << " is for data, which none makes";
  }
  if (const size_t count = streams.raw.raw_streams.size(); count > 1) {
    return InvalidArgumentErrorBuilder() << "Only 1 RAW stream is served, not " << count;  // the front end writes one
  }
  if (!o.video_bokeh_mode) return OkStatus();
  if (!streams.yuv.video_stream_output_spec) return InvalidArgumentError("Video bokeh needs a video stream");
  RETURN_IF_ERROR(o.device_context->GetController(ControllerId::kVideoBokeh).status())
      << "Failed to get VideoBokehController";
  if (o.ae_target_fps_range.min < 24 || o.ae_target_fps_range.max > 30) {
    LOG(INFO) << "Unexpected frame rate range for VideoBokeh mode. " << o.ae_target_fps_range;
  }
  return OkStatus();
}

Status ChangeStreamFormat(int32_t stream_id, HalPixelFormat format, Options& o) {
  auto& yuv = o.parsed_stream_info.yuv;
  if (auto& video = yuv.video_stream_output_spec; video && video->stream_id == stream_id) video->format = format;
  for (ScalerOutputSpec& preview : yuv.preview_stream_output_specs) {
    if (preview.stream_id == stream_id) preview.format = format;
  }
  RETURN_IF_ERROR(o.graph_configuration.UpdateStreamFormat(stream_id, format));
  o.session_context->UpdateHalPixelFormat(o.camera_id, stream_id, format);
  return OkStatus();
}

Status OverrideStreamFormats(Options& o) {
  if (const auto& stream = o.stages.gpu_processed_video_stream) {
    RETURN_IF_ERROR(ChangeStreamFormat(stream->stream_id, stream->format, o));
  }
  if (const auto& video = o.parsed_stream_info.yuv.vuzivaz64_video_stream_output_spec) {
    const HalPixelFormat format = video->format.GetHalPixelFormat();
    RETURN_IF_ERROR(o.graph_configuration.UpdateIsTunable(video->stream_id, false));
    RETURN_IF_ERROR(ChangeStreamFormat(video->stream_id, format, o));
    LOG(INFO) << "Vuzivaz64 active, stream " << video->stream_id
              << " update pixel format to: " << FormatToString(format);
  }
  return OkStatus();
}

int32_t GetMeshMargin(const ModelSpecificDataController& model_data, const Options& o) {
  if (!(o.stages.eis || o.stages.rectiface) || o.video_bokeh_mode) return 0;
  if (o.stages.eis && HasLens(o.camera_id, LensType::kTele) && GetFeatureRevision(*o.device_context) >= 11) return 0;
  return model_data.GetWarpMeshMargin(o.camera_id);
}

std::optional<float> MatchAmberlynValue(float value, std::span<const float> supported, std::string_view source) {
  const auto match = std::ranges::find_if(supported, [&](float offered) { return std::abs(offered - value) < 1e-5f; });
  if (match != supported.end()) return *match;
  LOG(WARNING) << "From " << source << ": amberlyn value " << value
               << " does not fit to any value: " << absl::StrJoin(supported, ", ");
  return std::nullopt;
}

std::optional<float> ResolveAmberlynValue(const CameraMetadata* session_params, std::span<const float> supported) {
  if (const std::optional<float> wanted = kAmberlynValue.Find()) {
    if (const auto match = MatchAmberlynValue(*wanted, supported, "system property")) return match;
  }
  const std::optional<float> wanted = GetSessionParameter<float>(session_params, ANDROID_LENS_APERTURE);
  return wanted ? MatchAmberlynValue(*wanted, supported, "session metadata") : std::nullopt;
}

Status DecideAperture(const ModelSpecificDataController& model_data, Options& o) {
  ASSIGN_OR_RETURN(const CameraCharacteristics* camera_characteristics,
                   model_data.GetCameraCharacteristics(o.camera_id));
  CHECK(!camera_characteristics->lens_infos.empty());
  const LensDescription& lens = camera_characteristics->lens_infos.front();
  o.aperture_value = lens.aperture;
  if (lens.apertures.empty()) return OkStatus();

  if (const std::optional<float> value = ResolveAmberlynValue(o.session_params(), lens.apertures)) {
    o.aperture_value = *value;
  } else {
    LOG(INFO) << "No valid external setting for amberlyn, use default value";
  }
  return OkStatus();
}

// The camera's nodes start with what was calibrated at this aperture.
Status SelectCalibration(const Options& o) {
  if (o.camera_id.GetCameraCharacteristics()->lens_infos.front().apertures.empty()) return OkStatus();
  ASSIGN_OR_RETURN(const auto calibration, o.device_context->GetController<CalibrationDataController>(o.camera_id));
  for (const float setting : calibration->GetCalibrationSettings()) {
    if (setting == 0 || std::abs(setting - o.aperture_value) >= kApertureTolerance) continue;
    calibration->SetCalibrationSetting(setting);
    LOG(INFO) << "Set default calibration settings to amberlyn value " << setting;
    return OkStatus();
  }
  LOG(ERROR) << "No available calibration settings for " << o.aperture_value;
  return OkStatus();
}

}  // namespace

StatusOr<GenericSubgraphOptions> MakeGenericSubgraphOptions(GenericSubgraphArgs args) {
  CHECK(args.session_context->GetDeviceContext() != nullptr);
  if (const size_t cameras = args.graph_configuration.camera_ids().size(); cameras != 1) {
    return InvalidArgumentErrorBuilder() << "GenericSubgraph only supports a single camera, configuration has: "
                                         << cameras;
  }
  Options o{std::move(args)};
  o.device_context = o.session_context->GetDeviceContext();
  o.camera_id = *o.graph_configuration.camera_ids().begin();
  const DeviceContext& device = *o.device_context;
  ASSIGN_OR_RETURN(const auto model_data, device.GetController<ModelSpecificDataController>());
  ASSIGN_OR_RETURN(const auto throttle, device.GetController<PowerThrottleController>());

  ReadSession(o);
  RETURN_IF_ERROR(DecideBatchSize(o));
  ASSIGN_OR_RETURN(o.parsed_stream_info, ParseStreamInfo(o.subgraph_config, o.graph_configuration, device));
  o.stages = DecideIspStages(o.subgraph_config, o.graph_configuration, o.parsed_stream_info, device);
  RETURN_IF_ERROR(CheckConfiguration(o));

  const AppConfigHints hints = throttle->GetExternalAppHints(o.camera_id);
  DecideSensorMode(*model_data, hints, o);
  o.video_call_power_saving = SavesPowerInVideoCall(hints, o.parsed_stream_info);
  DecideFeatures(*model_data, o);
  RETURN_IF_ERROR(OverrideStreamFormats(o));
  o.mesh_margin = GetMeshMargin(*model_data, o);
  RETURN_IF_ERROR(DecideAperture(*model_data, o));
  RETURN_IF_ERROR(PrepareControllers(o));
  return o;
}

Status PrepareControllers(const GenericSubgraphOptions& o) {
  const ParsedStreamInfo& streams = o.parsed_stream_info;
  ASSIGN_OR_RETURN(const auto throttle, o.device_context->GetController<PowerThrottleController>());
  throttle->UpdateConfig(
      o.camera_id,
      {.min_fps = o.ae_target_fps_range.min,
       .max_fps = o.ae_target_fps_range.max,
       .has_preview_stream_only = streams.single_preview_stream_only,
       .video_conferencing_mode = o.video_call_power_saving,
       .single_small_stream = HasOnlySmallStreams(streams) && streams.output_stream_sizes.size() == 1},
      o.session_params());
  return SelectCalibration(o);
}

}  // namespace rezaz
