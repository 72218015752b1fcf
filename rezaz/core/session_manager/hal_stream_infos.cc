#include "rezaz/core/session_manager/hal_stream_infos.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/secure_operation/secure_operation_utils.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;

constexpr int32_t kDefaultMaxBuffers = 7;
constexpr int32_t kConcurrentMultiResolutionMaxBuffers = 14;

constexpr uint64_t kUsageCpu = kUsageCpuReadRarely | kUsageCpuReadOften | kUsageCpuWriteRarely | kUsageCpuWriteOften;
// Vendor bits: the buffer goes to the screen; its consumer reads no video format.
constexpr uint64_t kUsageVendorDisplay = uint64_t{1} << 29;
constexpr uint64_t kUsageVendorPlainVideo = uint64_t{1} << 51;
constexpr uint64_t kUsageNeedsPlainVideo =
    kUsageCpu | kUsageGpuTexture | kUsageGpuRenderTarget | kUsageVendorPlainVideo;

// The values of the two video-format properties.
enum VideoFormatOption : int32_t { kUncompressed = 0, kLossless = 1, kFirstVariant = 2, kSecondVariant = 3 };

struct FormatChoice {
  HalPixelFormat preview;
  Property<int32_t> property;           // a VideoFormatOption
  std::array<HalPixelFormat, 4> video;  // by VideoFormatOption
  int32_t last_option;                  // those beyond the table mean kUncompressed
  std::string_view preview_text, video_text, unrecognized_text;
};
constexpr FormatChoice k8BitFormats = {
    .preview = YCBCR_420_888,
    .property = {"vendor.camera.debug.video_8bit_format", kFirstVariant,
                 "how 8-bit video is stored, where the encoder can: 0: uncompressed, 1: lossless, 2 and 3: two lossy "
                 "ways; unset: 2, and 1 in 4K at 30 frames a second"},
    .video = {YCBCR_420_VIDEO, YCBCR_420_HBWC, YCBCR_420_HBWC_L64, YCBCR_420_HBWC_L96},
    .last_option = 3,
    .preview_text = "8-bit preview stream format: ",
    .video_text = "8-bit output format is: ",
    .unrecognized_text = "Unrecognized 8-bit format. Set to uncompressed format.",
};
constexpr FormatChoice k10BitFormats = {
    .preview = YCBCR_P010,
    .property =
        {"vendor.camera.debug.video_10bit_format", kFirstVariant,
         "how 10-bit video is stored, where the encoder can: 0: uncompressed, 1: lossless, 2 and 3: two lossy ways"},
    .video = {YCBCR_P010, YCBCR_10_HBWC, YCBCR_10_HBWC_L96, YCBCR_10_HBWC_L128},
    .last_option = 4,
    .preview_text = "10-bit preview stream format: ",
    .video_text = "10-bit hdr output format is: ",
    .unrecognized_text = "Unrecognized 10-bit format. Set to P010.",
};

bool IsInput(const HwlStreamInfo& stream) { return stream.stream_type == rezaz_api::StreamType::kInput; }

HalPixelFormat ChooseVideoFormat(const FormatChoice& choice, int32_t default_option, bool use_variants) {
  const int32_t option = choice.property.Find().value_or(default_option);
  if (option < 0 || option > choice.last_option) LOG(ERROR) << choice.unrecognized_text;
  if (option < 0 || option > kSecondVariant) return choice.video[kUncompressed];
  return choice.video[use_variants ? option : std::min<int32_t>(option, kLossless)];
}

HalPixelFormat ChooseFormat(const HwlStreamInfo& stream, FrameRateRange frame_rate_range, bool use_variants) {
  const bool is_8_bit = stream.dynamic_range_profile == rezaz_api::DynamicRangeProfile::kStandard;
  const FormatChoice& choice = is_8_bit ? k8BitFormats : k10BitFormats;
  HalPixelFormat format = choice.preview;
  if ((stream.usage & kUsageVideoEncoder) == 0) {
    if ((stream.usage & kUsageCpu) == 0) LOG(INFO) << choice.preview_text << FormatToString(format);
  } else if ((stream.usage & kUsageNeedsPlainVideo) != 0) {
    format = choice.video[kUncompressed];
  } else {
    const bool is_4k30 =
        stream.width == 3840 && stream.height == 2160 && frame_rate_range && frame_rate_range->max == 30;
    format = ChooseVideoFormat(choice, is_8_bit && is_4k30 ? kLossless : kFirstVariant, use_variants);
  }
  LOG(VERBOSE) << choice.video_text << FormatToString(format) << ", stream size: " << stream.width << "x"
               << stream.height;
  return format;
}

uint64_t GetProducerUsage(uint64_t usage, bool is_secure) {
  if (!is_secure) return kUsageCameraOutput;
  constexpr uint64_t kComposed = kUsageGpuTexture | kUsageDisplay;
  const bool is_displayed = (usage & kComposed) == kComposed || (usage & kUsageVendorDisplay) != 0;
  return kUsageCameraOutput | kUsageProtected | (is_displayed ? 0 : kUsageCameraInput);
}

int32_t GetMaxBuffers(const HwlStreamInfo& stream, bool is_secure) {
  if (!is_secure) return stream.framework_stream_flag ? kConcurrentMultiResolutionMaxBuffers : kDefaultMaxBuffers;
  const bool is_preview =
      !IsInput(stream) && (stream.usage & (kUsageGpuTexture | kUsageVideoEncoder)) == kUsageGpuTexture;
  return is_preview ? GetSecureOperationMaxBuffers({stream.width, stream.height}, stream.format)
                    : GetFaceAuthMaxInflightBuffers();
}

}  // namespace

FrameRateRange GetFrameRateRange(const CameraMetadata* session_params) {
  if (session_params == nullptr) return std::nullopt;
  const auto fps = session_params->GetEntryData<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  if (fps.size() < 2) return std::nullopt;
  return rezaz_api::Range<float>{static_cast<float>(std::min(fps[0], fps[1])),
                                 static_cast<float>(std::max(fps[0], fps[1]))};
}

std::vector<HalStreamInfo> DeriveHalStreamInfos(std::vector<HwlStreamInfo>& streams, FrameRateRange frame_rate_range,
                                                bool use_video_format_variants) {
  const bool is_secure = std::ranges::any_of(streams, [](const auto& s) { return (s.usage & kUsageProtected) != 0; });
  const bool reprocesses_privately =
      std::ranges::any_of(streams, [](const auto& s) { return IsInput(s) && s.format == IMPLEMENTATION_DEFINED; });

  std::vector<HalStreamInfo> infos;
  for (HwlStreamInfo& stream : streams) {
    if (stream.format == IMPLEMENTATION_DEFINED) {
      const bool is_reprocessed =
          reprocesses_privately && (IsInput(stream) || (stream.usage & kUsageCameraReprocessing) != 0);
      stream.format = is_reprocessed ? RAW10 : ChooseFormat(stream, frame_rate_range, use_video_format_variants);
    }
    infos.push_back({.id = stream.stream_id,
                     .max_buffers = GetMaxBuffers(stream, is_secure),
                     .override_data_space = stream.data_space,
                     .producer_usage = IsInput(stream) ? 0 : GetProducerUsage(stream.usage, is_secure),
                     .consumer_usage = IsInput(stream) ? kUsageCameraInput : 0});
    SetOverrideFormat(stream.format, infos.back());
  }
  return infos;
}

void SetOverrideFormat(HalPixelFormat format, HalStreamInfo& stream) {
  stream.override_format = format;
  for (uint64_t* usage : {&stream.producer_usage, &stream.consumer_usage}) {
    const bool forbid = *usage != 0 && RequiresNoCompressionUsage(format);
    *usage = forbid ? *usage | kUsageNoCompression : *usage & ~kUsageNoCompression;
  }
}

}  // namespace rezaz
