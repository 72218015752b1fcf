#include "rezaz/core/subgraphs/parsed_stream_info.h"

#include <algorithm>
#include <cmath>

#include "absl/algorithm/container.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/blur_refinement/blur_refinement_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/subgraphs/isp_stages.h"
#include "rezaz/core/subgraphs/subgraph_config_inputs.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

using rezaz_api::CustomDataSpace;
using rezaz_api::StreamMode;
using rezaz_api::StreamUseCase;
using enum HalPixelFormat;

constexpr Property<bool> kPacked10BitRefinement{"vendor.camera.blur_refine.output_10b_packed", false,
                                                "refined 10-bit videos are packed; not supported"};

constexpr HalPixelFormat kYuvStreamFormats[] = {
    YCBCR_P010,         YCBCR_10_PACKED_GPU, YCBCR_420_888,    YCBCR_420_VIDEO,   YCBCR_420_HBWC,
    YCBCR_420_HBWC_L64, YCBCR_420_HBWC_L96,  YCBCR_10_PACKED,  YCBCR_10_HBWC,     YCBCR_10_HBWC_L96,
    YCBCR_10_HBWC_L128, YCBCR_420_TILE_6,    YCBCR_420_TILE_9, YCBCR_P010_TILE_6, YCBCR_P010_TILE_9,
};
constexpr HalPixelFormat kRawStreamFormats[] = {RAW10, RAW12, RAW16};
constexpr Size kInsetSizes[] = {{640, 480}, {640, 360}, {480, 640}};
constexpr StreamUseCase kDataUseCase = StreamUseCase::kVendor1;
constexpr int kUltraHdrStrideAlignment = 128;

Size SizeOf(const StreamInfo& stream) { return Size(stream.width, stream.height); }
ScalerOutputSpec SpecOf(const StreamInfo& stream) { return {SizeOf(stream), stream.format, {}, stream.stream_id}; }
DataStreamInfo DataStreamOf(const StreamInfo& stream) { return {stream.stream_id, SizeOf(stream), stream.format}; }
FeatureStream FeatureStreamOf(const ScalerOutputSpec& spec) { return {spec.stream_id, spec.size}; }
bool HasDataSpace(const StreamInfo& stream, CustomDataSpace space) { return stream.data_space == DataSpace(space); }

bool IsWithin1080p(Size size) {
  return std::max(size.width, size.height) <= 1920 && std::min(size.width, size.height) <= 1088;
}

HalPixelFormat GetGpuProcessedFormat(const ScalerOutputSpec& spec) {
  const HalPixelFormat plain = CompressedFormatToNonCompressedFormat(spec.format.GetHalPixelFormat());
  return plain == YCBCR_10_PACKED ? YCBCR_P010 : plain;
}

class StreamParser {
 public:
  StreamParser(const SubgraphConfig& config, const GraphConfiguration& configuration,
               const DeviceContext& device_context)
      : config_(config), configuration_(configuration), device_context_(device_context) {
    LOG(INFO) << "Vuzivaz64 enabled: " << vuzivaz64_enabled_;
    LOG(INFO) << "Devoza enabled: " << devoza_enabled_;
  }

  StatusOr<ParsedStreamInfo> Parse() && {
    const std::vector<const StreamInfo*> outputs = GetOutputStreams();
    for (const StreamInfo* stream : outputs) RETURN_IF_ERROR(AddStream(*stream));
    for (const StreamInfo* stream : outputs) {
      if (IsFullSize(*stream)) info_.full_size_stream_ids.push_back(stream->stream_id);
    }
    if (config_.is_reprocessing()) {
      if (info_.HasYuvOrJpegOutput()) return std::move(info_);
      return InvalidArgumentError("configuration has no supported streams (no yuv or jpeg)");
    }
    RETURN_IF_ERROR(CheckRealtimeStreams());
    info_.has_narrower_than_16x9_output |= IsRotateAndCropRequested(session_params_, camera_);
    info_.single_preview_stream_only = !previews().empty() && configuration_.streams().size() == 1;
    ChooseFeatureStreams();
    if (info_.feature.blur_refinement_stream_spec && kPacked10BitRefinement.Get()) {
      return InvalidArgumentError("Packed 10b format is not supported.");
    }
    return std::move(info_);
  }

 private:
  std::vector<ScalerOutputSpec>& previews() { return info_.yuv.preview_stream_output_specs; }

  std::vector<const StreamInfo*> GetOutputStreams() const {
    std::vector<const StreamInfo*> outputs;
    for (const auto& [id, stream] : configuration_.streams()) {
      if (stream.stream_type == rezaz_api::StreamType::kOutput) {
        outputs.push_back(&stream);
      } else {
        LOG(INFO) << "ParseStreamInfo: Skipping input stream " << id << " of camera id " << CameraIdToString(camera_);
      }
    }
    std::ranges::sort(outputs, {}, &StreamInfo::stream_id);
    return outputs;
  }

  Status AddStream(const StreamInfo& stream) {
    const Size size = SizeOf(stream);
    info_.output_stream_sizes.push_back(size);
    info_.max_stream_size = Enclosing(info_.max_stream_size, size);
    info_.max_output_stream_size = Enclosing(info_.max_output_stream_size, size);
    info_.has_narrower_than_16x9_output |= AspectRatioOf(size) + 0.02f < 16.0f / 9;
    if (stream.dynamic_range_profile != rezaz_api::DynamicRangeProfile::kStandard) {
      info_.dynamic_range_profiles[stream.stream_id] = stream.dynamic_range_profile;
    }

    if (stream.format == BLOB) return AddBlobStream(stream);
    if (absl::c_linear_search(kRawStreamFormats, stream.format)) return AddRawStream(stream);
    if (absl::c_linear_search(kYuvStreamFormats, stream.format)) {
      AddYuvStream(stream);
    } else if (stream.format == RGB_888) {
      info_.yuv.fe_yuv_stream_output_spec = Announce(stream, " RGB stream: ");
      LOG(DEBUG) << "FE RGB ScalerOutputSpec populated";
    } else {
      LOG(WARNING) << "Not supported pixel format: " << FormatToString(stream.format);
    }
    return OkStatus();
  }

  static ScalerOutputSpec Announce(const StreamInfo& stream, std::string_view role,
                                   std::optional<StreamMode> mode = std::nullopt) {
    LOG(INFO) << "Camera " << CameraIdToString(stream.camera_id) << role << stream.DebugStr();
    ScalerOutputSpec spec = SpecOf(stream);
    spec.stream_mode = mode;
    return spec;
  }

  bool IsAiZoomInset(const StreamInfo& stream) const {
    return is_first_party_ && stream.is_framework_physical_stream && IsRear(stream.camera_id, LensType::kTele) &&
           stream.use_case != kDataUseCase && absl::c_linear_search(kInsetSizes, SizeOf(stream));
  }

  void AddYuvStream(const StreamInfo& stream) {
    auto& yuv = info_.yuv;
    if (config_.is_reprocessing()) {
      yuv.reprocessing_stream_output_specs.push_back(SpecOf(stream));
    } else if (fe_yuv_enabled_ && !yuv.fe_yuv_stream_output_spec &&
               absl::c_linear_search(front_end_sizes_, SizeOf(stream))) {
      yuv.fe_yuv_stream_output_spec = Announce(stream, " FrontEnd YUV stream: ");
    } else if (!vuzivaz64_enabled_ && !devoza_enabled_ && IsVideoUseCase(stream.use_case, stream.usage)) {
      // The last one is the video, which all lenses of a logical camera have in common: their own streams come first.
      if (video_) AddOtherStream(*video_);
      video_ = stream;
      yuv.video_stream_output_spec = Announce(stream, " Video stream: ", StreamMode::kVideoRecording);
    } else if (!yuv.video_call_stream_output_spec && stream.use_case == StreamUseCase::kVideoCall) {
      yuv.video_call_stream_output_spec = Announce(stream, " VideoCall stream: ");
    } else if (vuzivaz64_enabled_ && IsEncoderOnlyUsage(stream.usage)) {
      yuv.vuzivaz64_video_stream_output_spec.emplace(Announce(stream, " Vuzivaz64 Video stream: ")).format = YCBCR_P010;
    } else if (devoza_enabled_ && IsEncoderOnlyUsage(stream.usage)) {
      yuv.devoza_video_stream_output_spec.emplace(Announce(stream, " Devoza Video stream: ")).format =
          YCBCR_420_VIDEO_307;
    } else if (IsAiZoomInset(stream)) {
      yuv.aizoom_pip_stream_output_spec = Announce(stream, " AiZoomPiP stream: ");
    } else if (IsPreviewUseCase(stream.use_case, stream.usage)) {
      previews().push_back(Announce(stream, " Preview stream: ", StreamMode::kStillPreview));
    } else if (config_.proto_stream_enabled ||
               (is_first_party_ && revision_ >= 11 && stream.use_case == kDataUseCase)) {
      yuv.data_stream = DataStreamOf(stream);
    } else {
      LOG(INFO) << "Camera " << CameraIdToString(stream.camera_id) << " unknown stream: " << stream.DebugStr()
                << " does not fall in any known use case";
      AddOtherStream(stream);
    }
  }

  void AddOtherStream(const StreamInfo& stream) {
    ScalerOutputSpec& spec = info_.yuv.other_stream_output_specs.emplace_back(SpecOf(stream));
    if (stream.format == YCBCR_420_888 && revision_ >= 10) spec.stream_mode = StreamMode::kStillSnapshot;
  }

  Status AddBlobStream(const StreamInfo& stream) {
    const bool is_unknown_space = HasDataSpace(stream, CustomDataSpace::kUnknown);
    const bool is_data_stream = stream.use_case == kDataUseCase;
    if (!config_.is_reprocessing() &&
        (config_.proto_stream_enabled || ((is_unknown_space || is_data_stream) && is_first_party_))) {
      info_.blob.proto_stream = DataStreamOf(stream);
      return OkStatus();
    }
    auto& jpeg = info_.blob.jpeg;
    if (jpeg.jpeg_stream_id.has_value()) {
      return InvalidArgumentErrorBuilder()
             << "Rezaz only supports a single jpeg stream, is_reprocessing=" << config_.is_reprocessing()
             << ", is_proto_stream=" << config_.proto_stream_enabled
             << ", is_zir_or_face_auth_or_3p_apps_with_ziz=" << is_first_party_
             << ", is_unknown_space=" << is_unknown_space << ", is_data_stream=" << is_data_stream;
    }
    jpeg.jpeg_stream_id = stream.stream_id;
    jpeg.jpeg_size = SizeOf(stream);
    jpeg.is_ultrahdr = HasDataSpace(stream, CustomDataSpace::kJpegR);
    jpeg.jpeg_input_specs.assign(2, {.size = SizeOf(stream),
                                     .format = YCBCR_420_888,
                                     .allocation_flags = kAllocJpegInput | kAllocIpcSharable,
                                     .stream_id = stream.stream_id,
                                     .stream_mode = StreamMode::kStillSnapshot});
    ScalerOutputSpec& main_image = jpeg.jpeg_input_specs.front();
    main_image.jpeg_input = true;
    jpeg.jpeg_input_specs.back().jpeg_thumbnail = true;
    if (jpeg.is_ultrahdr) {
      main_image.format = HalImageFormat(YCBCR_P010, kUltraHdrStrideAlignment);
      main_image.allocation_flags = kAllocDefault;
    }
    return OkStatus();
  }

  Status AddRawStream(const StreamInfo& stream) {
    if (config_.is_reprocessing()) return OkStatus();
    if (HasDataSpace(stream, CustomDataSpace::kDepth) && stream.format != RAW12) return AddPdRawStream(stream);

    info_.raw.raw_streams.push_back({stream.stream_id, stream.format, stream.camera_id});
    std::optional<Size>& resolution = info_.raw.raw_stream_resolution;
    const Size size = SizeOf(stream);
    if (resolution.has_value() && stream.group_id == -1 && size != *resolution) {
      return InvalidArgumentError("RAW bayer streams must have the same sizes.");
    }
    if (!resolution.has_value() || Exceeds(*resolution, size)) resolution = size;
    return OkStatus();
  }

  Status AddPdRawStream(const StreamInfo& stream) {
    if (info_.raw.pd_raw_stream_id) return InvalidArgumentError("Rezaz only supports a single PD raw stream");
    info_.raw.pd_raw_stream_id = stream.stream_id;
    ASSIGN_OR_RETURN(const auto sensor, GetSensorStaticPropertiesForCamera(camera_, device_context_));
    if (const std::optional<int32_t> factor = sensor.pd_raw_height_factor) {
      info_.max_stream_size = Enclosing(info_.max_stream_size, Size(stream.width, stream.height * *factor));
    }
    return OkStatus();
  }

  bool IsFullSize(const StreamInfo& stream) const {
    const Size largest = info_.max_output_stream_size;
    const Size size = SizeOf(stream);
    return (stream.format == BLOB || absl::c_linear_search(kYuvStreamFormats, stream.format)) &&
           largest.width - size.width < 0.05 * size.width && largest.height - size.height < 0.05 * size.height;
  }

  Status CheckRealtimeStreams() const {
    const auto& yuv = info_.yuv;
    if (!info_.HasYuvOrJpegOutput() && !yuv.fe_yuv_stream_output_spec && info_.raw.raw_streams.empty()) {
      return InvalidArgumentError("configuration has no supported streams (no yuv, raw, or jpeg)");
    }
    if (config_.fe_yuv_to_framework_requested && !yuv.fe_yuv_stream_output_spec) {
      LOG(INFO) << "Direct output of FE YUV to framework is enabled but valid FE YUV scaler output spec was not "
                   "provided.";
    }
    if (vuzivaz64_enabled_ && !yuv.vuzivaz64_video_stream_output_spec) {
      return InvalidArgumentError("Vuzivaz64 enabled but fail to parse vuzivaz64 rawish stream.");
    }
    if (devoza_enabled_ && !yuv.devoza_video_stream_output_spec) {
      return InvalidArgumentError("Devoza enabled but fail to parse devoza rawish stream.");
    }
    return OkStatus();
  }

  void ChooseFeatureStreams() {
    auto& feature = info_.feature;
    feature.blur_refinement_stream_spec = ChooseBlurRefinementStream();
    feature.eaf_stream_spec = ChooseEafStream();
    if (!previews().empty()) feature.blending_stream_spec = FeatureStreamOf(previews().back());
    if (config_.video_software_denoise_allowed) {
      const bool enabled = camera_.GetCameraCharacteristics()->vendor.video_sw_denoise_enabled;
      LOG(INFO) << (enabled ? "video sw denoise is enabled" : "video sw denoise is disabled");
      if (enabled && !previews().empty()) feature.video_denoise_stream = FeatureStreamOf(previews().back());
    }
    const auto& yuv = info_.yuv;
    const auto& video =
        yuv.video_stream_output_spec ? yuv.video_stream_output_spec : yuv.vuzivaz64_video_stream_output_spec;
    if (video.has_value()) feature.primary_video_stream_id = video->stream_id;
  }

  std::optional<BlurRefinementStreamSpec> ChooseBlurRefinementStream() {
    const auto controller = device_context_.GetController<BlurRefinementController>();
    const auto& video = info_.yuv.video_stream_output_spec;
    const float max_fps = GetAeTargetFpsRange(session_params_).max;
    if (!controller.ok() || !video || max_fps < 24 || max_fps > 30) return std::nullopt;
    const auto [width, height] = (*controller)->GetMaxInputSize();
    const Size size = video->size;
    const bool fits = (size.width <= width && size.height <= height) || (size.width <= height && size.height <= width);
    if (!fits) return std::nullopt;
    BlurRefinementStreamSpec spec = {FeatureStreamOf(*video), GetGpuProcessedFormat(*video)};
    spec.is_10bit_hdr =
        info_.dynamic_range_profiles.contains(video->stream_id) && (*controller)->Is10BitHdrSupported(size);
    if (spec.is_10bit_hdr) LOG(INFO) << "10-bit HDR for Blur Refinement enabled.";
    return spec;
  }

  std::optional<EafStreamSpec> ChooseEafStream() {
    const auto suits = [&](const ScalerOutputSpec& spec) {
      return IsWithin1080p(spec.size) && !info_.dynamic_range_profiles.contains(spec.stream_id);
    };
    if (const auto& video = info_.yuv.video_stream_output_spec; video.has_value() && suits(*video)) {
      return EafStreamSpec{FeatureStreamOf(*video), GetGpuProcessedFormat(*video), std::nullopt};
    }
    if (previews().empty() || IsBifurcateStreamsEnabled(config_, info_)) return std::nullopt;
    const auto& largest = *std::ranges::max_element(previews(), {}, [](const auto& spec) { return spec.size.area(); });
    if (!suits(largest)) return std::nullopt;
    return EafStreamSpec{FeatureStreamOf(largest), std::nullopt, GetGpuProcessedFormat(largest)};
  }

  const SubgraphConfig& config_;
  const GraphConfiguration& configuration_;
  const DeviceContext& device_context_;
  const CameraId camera_ = *configuration_.camera_ids().begin();
  const CameraMetadata* const session_params_ = configuration_.GetSessionParams(camera_);
  const int32_t revision_ = GetFeatureRevision(device_context_);
  const bool is_first_party_ = IsFirstPartyApp(GetAppInfo(session_params_));
  const bool vuzivaz64_enabled_ = IsVuzivaz64Enabled(session_params_);
  const bool devoza_enabled_ = IsDevozaEnabled(session_params_);
  const bool fe_yuv_enabled_ = IsFrontEndYuvOutputRequested(session_params_);
  const std::vector<Size>& front_end_sizes_ = camera_.GetCameraCharacteristics()->vendor.front_end_yuv_sizes;
  ParsedStreamInfo info_;
  std::optional<StreamInfo> video_;
};

}  // namespace

bool ParsedStreamInfo::HasYuvOutput() const { return !GetYuvStreamIds().empty(); }

absl::flat_hash_set<int32_t> ParsedStreamInfo::GetRawStreamIds() const {
  absl::flat_hash_set<int32_t> ids;
  for (const RawStreamInfo& stream : raw.raw_streams) ids.insert(stream.stream_id);
  if (raw.pd_raw_stream_id) ids.insert(*raw.pd_raw_stream_id);
  return ids;
}

std::vector<int32_t> ParsedStreamInfo::GetYuvStreamIds() const {
  std::vector<int32_t> ids;
  for (const Spec& spec : yuv.preview_stream_output_specs) ids.push_back(spec.stream_id);
  for (const auto* spec : {&yuv.video_stream_output_spec, &yuv.video_call_stream_output_spec,
                           &yuv.aizoom_pip_stream_output_spec, &yuv.vuzivaz64_video_stream_output_spec}) {
    if (spec->has_value()) ids.push_back((*spec)->stream_id);
  }
  for (const Spec& spec : yuv.other_stream_output_specs) ids.push_back(spec.stream_id);
  for (const Spec& spec : yuv.reprocessing_stream_output_specs) ids.push_back(spec.stream_id);
  return ids;
}

std::vector<ScalerOutputSpec> ParsedStreamInfo::GetAllYuvOutputSpecs() const {
  std::vector<Spec> specs = yuv.preview_stream_output_specs;
  if (yuv.video_call_stream_output_spec) specs.push_back(*yuv.video_call_stream_output_spec);
  absl::c_copy(yuv.other_stream_output_specs, std::back_inserter(specs));
  absl::c_copy(yuv.reprocessing_stream_output_specs, std::back_inserter(specs));
  const auto& video = yuv.video_stream_output_spec;
  if (!(video && blob.jpeg.jpeg_size && Exceeds(*blob.jpeg.jpeg_size, video->size))) {
    absl::c_copy(blob.jpeg.jpeg_input_specs, std::back_inserter(specs));
  }
  if (specs.empty() && video) specs.push_back(*video);
  return specs;
}

StatusOr<ParsedStreamInfo> ParseStreamInfo(const SubgraphConfig& config, const GraphConfiguration& configuration,
                                           const DeviceContext& device_context) {
  return StreamParser(config, configuration, device_context).Parse();
}

bool IsFrontEndYuvOutputRequested(const CameraMetadata* session_params) {
  const auto requested = GetSessionParameter<uint8_t>(session_params, rezaz_vendor_tags::kFrontEndYuvOutput);
  return requested.has_value() ? *requested != 0 : kEnableFrontEndYuvFrameworkOutput.Get();
}

bool IsEncoderOnlyUsage(uint64_t usage) {
  return (usage & (kUsageVideoEncoder | kUsageDisplay | kUsageGpuTexture)) == kUsageVideoEncoder;
}

}  // namespace rezaz
