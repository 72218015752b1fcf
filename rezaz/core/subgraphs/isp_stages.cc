#include "rezaz/core/subgraphs/isp_stages.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/subgraph/subgraph_controller.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

constexpr Property<bool> kMeshWarpOnReprocessing{"vendor.camera.debug.force_mesh_warp_on_reprocessing", true,
                                                 "the warp engine for reprocessed frames"};
constexpr Property<bool> kLookaheadEis{"vendor.camera.debug.force_lookahead_eis", false,
                                       "stabilisation with look-ahead, whatever the session says"};
constexpr Property<bool> kBokehUltraWideTnr{"vendor.camera.debug.video_bokeh.force_uw_tnr_on", false,
                                            "the ultra-wide camera is denoised in video bokeh"};
constexpr Property<bool> kPlainVirtualCamera{"vendor.camera.debug.disable_isp_processing_virtual_camera", true,
                                             "no face rectification on a virtual camera at maximum resolution"};
constexpr Property<bool> kRectifyVirtualTele{
    "vendor.camera.debug.enable_rectiface_virtual_tele_max_resolution", true,
    "from revision 8 on, disable_isp_processing_virtual_camera leaves out the virtual tele"};
constexpr Property<bool> kRectifyRearPortrait{"vendor.camera.debug.enable_rectiface_node_in_rear_portrait_mode", false,
                                              "face rectification in the rear camera's portrait mode"};
constexpr Property<bool> kBifurcateStreams{"vendor.camera.debug.enable_bifurcate_streams", true,
                                           "the video has a warp and a scaler of its own"};
constexpr Property<bool> kTnr{"vendor.camera.debug.force_tnr_on", true, "temporal denoise"};
constexpr Property<bool> kDevozaTnr{"vendor.camera.debug.enable_devoza_tnr", true,
                                    "temporal denoise of a devoza video"};
constexpr Property<bool> kNoTnrForPreviewOnly{"vendor.camera.debug.disable_tnr_for_preview_only", false,
                                              "no temporal denoise for a single preview stream"};
constexpr Property<bool> kHighPowerTnr{"vendor.camera.debug.enable_high_power_ztnr", false,
                                       "temporal denoise at 240 frames a second, or at 60 in 4K"};
constexpr Property<bool> kRefineGmv{"vendor.camera.debug.refine_gmv", false, "the gyroscope refines global motion"};
constexpr Property<bool> kRawToYuvScaler{"vendor.camera.debug.enable_raw_to_yuv_scaler", true,
                                         "the image pipe crops and scales"};
constexpr Property<bool> kUncompressedYuv{"vendor.camera.debug.enable_uncompressed_yuv_for_clear_mont", true,
                                          "scene detection gets the back end's picture in photo sessions"};
constexpr Property<bool> kUncompressedYuvForVideo{
    "vendor.camera.debug.enable_uncompressed_yuv_video_for_clear_mont", false,
    "scene detection gets the back end's picture in all sessions, with enable_uncompressed_yuv_for_clear_mont"};

bool IsMeshWarpForcedOn(const SubgraphConfig& config, const ParsedStreamInfo& streams) {
  if (!kForceMeshWarpOn.Get()) return false;
  const bool is_reduced_graph =
      config.simple_computer_vision_graph || config.secure || config.hfr_raw_streaming ||
      config.stream_configuration_mode == rezaz_api::StreamConfigurationMode::kConstrainedHighSpeed;
  if (config.is_reprocessing()) return kMeshWarpOnReprocessing.Find().value_or(!is_reduced_graph);
  return !is_reduced_graph && streams.HasYuvOrJpegOutput();
}

// Each rule may use the answers of those before it.
class StageRules {
 public:
  StageRules(const SubgraphConfig& config, const GraphConfiguration& configuration, const ParsedStreamInfo& streams,
             const DeviceContext& device_context)
      : config_(config), configuration_(configuration), streams_(streams), device_context_(device_context) {}

  IspStages Decide() && {
    stages_.mesh_warp = IsMeshWarpForcedOn(config_, streams_);
    stages_.bifurcate_streams = IsBifurcateStreamsEnabled(config_, streams_);
    stages_.eis = ShouldEnableEis();
    stages_.rectiface = ShouldEnableRectiface();
    stages_.facestab = config_.facestab_node_enabled && CanStabilise() && stages_.bifurcate_streams && IsFront(camera_);
    stages_.standalone_mesh_warp = stages_.mesh_warp && !config_.is_reprocessing() && !stages_.stabilises();
    stages_.tnr = ShouldEnableTnr();
    stages_.refine_gmv = kRefineGmv.Get();
    stages_.blur_refinement = ShouldEnableBlurRefinement();
    stages_.eaf = ShouldEnableEaf();
    stages_.adaptive_stream = ShouldEnableAdaptiveStream();
    stages_.snapshot_exceeding_video = IsSnapshotExceedingVideo();
    stages_.back_end = NeedsIspBackEnd();
    stages_.raw_to_yuv_scaler =
        stages_.back_end && streams_.HasYuvOrJpegOutput() && !HasRawishVideo(streams_) && kRawToYuvScaler.Get();
    stages_.scaler_requests =
        stages_.raw_to_yuv_scaler || has_yuv_specs_ || stages_.bifurcate_streams || stages_.snapshot_exceeding_video;
    stages_.uncompressed_yuv_for_didoroviz = ShouldUseUncompressedYuvForDidoroviz();
    stages_.gpu_processed_video_stream = GetGpuProcessedVideoStream();
    return stages_;
  }

  static bool HasRawishVideo(const ParsedStreamInfo& streams) {
    return streams.yuv.vuzivaz64_video_stream_output_spec || streams.yuv.devoza_video_stream_output_spec;
  }

 private:
  bool Has(ControllerId id) const { return device_context_.GetController(id).ok(); }
  bool IsVirtualAtMaxResolution() const { return IsVirtual(camera_) && config_.max_resolution_photo_use_case; }
  bool CanStabilise() const { return stages_.mesh_warp && has_yuv_specs_ && lookahead_ && config_.tuning_enabled; }

  bool ShouldEnableEis() const {
    if (IsVideoBokehRearWideSession(config_, session_params_, camera_)) return kForceUltraWideBokehEisOn.Get();
    return config_.eis_node_enabled && !IsFront(camera_) && Has(ControllerId::kEis) && CanStabilise();
  }

  bool ShouldEnableRectiface() const {
    if (IsVirtualAtMaxResolution() && kPlainVirtualCamera.Get() &&
        !(HasLens(camera_, LensType::kTele) && revision_ >= 8 && kRectifyVirtualTele.Get())) {
      return false;
    }
    if (IsPortraitSceneMode(session_params_) && IsRear(camera_) && !kRectifyRearPortrait.Get()) return false;
    return config_.rectiface_node_enabled && Has(ControllerId::kRectiface) && !lookahead_ && stages_.mesh_warp;
  }

  // Null: none.
  const char* GetReasonAgainstTnr() const {
    if (streams_.yuv.vuzivaz64_video_stream_output_spec) return "Vuzivaz64 is enabled.";
    if (streams_.yuv.devoza_video_stream_output_spec && !kDevozaTnr.Get()) return "Devoza is enabled without TNR.";
    if (streams_.single_preview_stream_only && kNoTnrForPreviewOnly.Get()) return "using preview-only stream config.";
    return nullptr;
  }

  bool ShouldEnableTnr() const {
    // It aligns frames by their tuning, and with the lens shading of each.
    if (config_.is_reprocessing() || !config_.tuning_enabled || !config_.tuning_node_enabled) return false;
    bool tnr = kTnr.Get() && !config_.simple_computer_vision_graph && !config_.secure && streams_.HasYuvOrJpegOutput();
    if (const char* const reason = GetReasonAgainstTnr()) {
      LOG(INFO) << "TNR subgraph is disabled, because " << reason;
      tnr = false;
    }
    if (IsVideoBokehNodeAllowed() && IsContinuousBokehMode(session_params_) && IsFirstPartyApp(app_) &&
        IsRear(camera_, LensType::kWide)) {
      tnr = kBokehUltraWideTnr.Get();
    }
    if (IsRearWidePortraitMode(session_params_, camera_) || IsVirtualAtMaxResolution()) tnr = false;

    const bool is_fastest = config_.hfr_level == HfrLevel::kFrom240 || config_.hfr_raw_streaming;
    if (is_fastest || (fps_.min >= 60 && FitsInto(k4k, streams_.max_stream_size))) {
      tnr = tnr && kHighPowerTnr.Find().value_or(!is_fastest && revision_ > 7);
      LOG(INFO) << "high power use case: ztnr enable = " << tnr;
    }
    return tnr;
  }

  bool ShouldEnableBlurRefinement() const {
    return streams_.feature.blur_refinement_stream_spec && stages_.eis && stages_.bifurcate_streams &&
           GetSessionParameter<uint8_t>(session_params_, ANDROID_CONTROL_SCENE_MODE) !=
               ANDROID_CONTROL_SCENE_MODE_DEVICE_CUSTOM_START &&
           !config_.simplified_graph && config_.blur_refinement_node_enabled;
  }

  bool ShouldEnableEaf() const {
    return !IsFirstPartyApp(app_) && streams_.feature.eaf_stream_spec.has_value() && fps_.min <= 30 &&
           !config_.simplified_graph && config_.eaf_node_enabled && Has(ControllerId::kEaf) && stages_.tnr &&
           config_.tuning_enabled;
  }

  bool ShouldEnableAdaptiveStream() const {
    return config_.adaptive_stream_node_enabled &&
           IsSessionSwitchOn(session_params_, rezaz_vendor_tags::kAdaptiveStreamRequest) &&
           streams_.HasYuvOrJpegOutput() && IsRear(camera_) && !HasLens(camera_, LensType::kTele);
  }

  bool IsSnapshotExceedingVideo() const {
    const auto& jpeg = streams_.blob.jpeg;
    const auto& video = streams_.yuv.video_stream_output_spec;
    if (jpeg.is_ultrahdr && configuration_.streams().size() >= 2) return true;
    return config_.snapshot_exceeding_video_pipeline_enabled && video && jpeg.jpeg_size &&
           Exceeds(*jpeg.jpeg_size, video->size);
  }

  bool NeedsIspBackEnd() const {
    return streams_.HasYuvOrJpegOutput() || (app_ == AppType::kFirstPartyCamera && config_.video_bokeh_node_enabled) ||
           stages_.stabilises() || stages_.adaptive_stream || stages_.eaf;
  }

  bool ShouldUseUncompressedYuvForDidoroviz() const {
    if (IsVirtualAtMaxResolution() || !stages_.back_end || !kUncompressedYuv.Get()) return false;
    return streams_.yuv.devoza_video_stream_output_spec || !streams_.raw.raw_streams.empty() ||
           kUncompressedYuvForVideo.Get();
  }

  std::optional<IspStages::StreamFormat> GetGpuProcessedVideoStream() const {
    const auto& eaf = streams_.feature.eaf_stream_spec;
    if (stages_.eaf && eaf->gpu_processed_video_format) return {{eaf->stream_id, *eaf->gpu_processed_video_format}};
    if (stages_.blur_refinement) {
      const BlurRefinementStreamSpec& refined = *streams_.feature.blur_refinement_stream_spec;
      return {{refined.stream_id, refined.gpu_processed_video_format}};
    }
    return std::nullopt;
  }

  const SubgraphConfig& config_;
  const GraphConfiguration& configuration_;
  const ParsedStreamInfo& streams_;
  const DeviceContext& device_context_;
  const CameraId camera_ = *configuration_.camera_ids().begin();
  const CameraMetadata* const session_params_ = configuration_.GetSessionParams(camera_);
  const AppType app_ = GetAppInfo(session_params_);
  const rezaz_api::Range<float> fps_ = GetAeTargetFpsRange(session_params_);
  const int32_t revision_ = GetFeatureRevision(device_context_);
  const bool lookahead_ = IsLookaheadEisRequested(session_params_);
  const bool has_yuv_specs_ = !streams_.GetAllYuvOutputSpecs().empty();
  IspStages stages_;
};

}  // namespace

IspStages DecideIspStages(const SubgraphConfig& config, const GraphConfiguration& configuration,
                          const ParsedStreamInfo& streams, const DeviceContext& device_context) {
  return StageRules(config, configuration, streams, device_context).Decide();
}

bool IsBifurcateStreamsEnabled(const SubgraphConfig& config, const ParsedStreamInfo& streams) {
  return kBifurcateStreams.Get() && streams.yuv.video_stream_output_spec && !StageRules::HasRawishVideo(streams) &&
         IsMeshWarpForcedOn(config, streams);
}

int32_t GetFeatureRevision(const DeviceContext& device_context) {
  const auto controller = device_context.GetController<SubgraphController>();
  if (controller.ok()) return (*controller)->GetFeatureRevision();
  return static_cast<int32_t>(kChipRevision.value_or(ChipRevision::kRuzProA0));
}

bool IsRearWidePortraitMode(const CameraMetadata* session_params, const CameraId& camera) {
  return IsPortraitSceneMode(session_params) && IsFirstPartyApp(GetAppInfo(session_params)) &&
         IsRear(camera, LensType::kWide);
}

bool IsVideoBokehRearWideSession(const SubgraphConfig& config, const CameraMetadata* session_params,
                                 const CameraId& camera) {
  return GetAppInfo(session_params) == AppType::kFirstPartyCamera && config.video_bokeh_node_enabled &&
         IsRear(camera, LensType::kWide);
}

bool IsLookaheadEisRequested(const CameraMetadata* session_params) {
  return kLookaheadEis.Find().value_or(IsSessionSwitchOn(session_params, rezaz_vendor_tags::kLookaheadEis));
}

bool IsRotateAndCropRequested(const CameraMetadata* session_params, const CameraId& camera) {
  const int mode = GetSessionParameter<uint8_t>(session_params, ANDROID_SCALER_ROTATE_AND_CROP).value_or(0);
  return IsFront(camera) && mode > ANDROID_SCALER_ROTATE_AND_CROP_NONE && mode < ANDROID_SCALER_ROTATE_AND_CROP_AUTO;
}

}  // namespace rezaz
