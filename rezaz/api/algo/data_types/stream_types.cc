/*
 * Names the stream enumerations as text and works out what a request is for. GetStreamMode is the
 * centre: it reads capture intent and autofocus mode from the settings, asks the recording hint
 * first and the snapshot hint second, and combines the answers with the formats, use cases and
 * usage bits of the streams. The order of its tests is the priority among modes. Nothing here
 * keeps state, so results depend on the arguments alone.
 */
#include "rezaz/api/algo/data_types/stream_types.h"

#include <algorithm>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/strings/enum_names.h"

namespace rezaz_api {

using rezaz::NameOrNumber;

std::string ColorSpace::ToString(Standard standard) {
  // The position in the list is the enumerator's number, counted from 0, so names must stay in the
  // order of the enumeration, without gaps. The other lists passed to NameOrNumber work the same
  // way.
  return NameOrNumber(
      standard, {"kUnspecified", "kBt709", "kBt601_625", "kBt601_625Unadjusted", "kBt601_525", "kBt601_525Unadjusted",
                 "kBt2020", "kBt2020ConstantLuminance", "kBt470M", "kFilm", "kDciP3", "kAdobeRgb"});
}

std::string ColorSpace::ToString(Transfer transfer) {
  return NameOrNumber(transfer, {"kUnspecified", "kLinear", "kSrgb", "kSmpte170M", "kGamma2_2", "kGamma2_6",
                                 "kGamma2_8", "kSt2084", "kHlg"});
}

std::string ColorSpace::ToString(Range range) {
  return NameOrNumber(range, {"kUnspecified", "kFull", "kLimited", "kExtended"});
}

std::string ToString(StreamType type) { return NameOrNumber(type, {"kInput", "kOutput"}); }

std::string ToString(StreamUseCase use_case) {
  return NameOrNumber(use_case, {"kDefault", "kPreview", "kStillCapture", "kVideoRecord", "kPreviewVideoStill",
                                 "kVideoCall", "kCroppedRaw", "kVendor0", "kVendor1", "kVendor2"});
}

std::string ToString(StreamMode mode) {
  // Larger values are clamped to the last mode before the lookup, so 10 becomes 6 and prints as
  // kRawish, not as a number.
  return NameOrNumber(std::min(mode, StreamMode::kRawish),
                      {"kStillPreview", "kStillSnapshot", "kVideoPreview", "kVideoRecording", "kVideoLiveshot",
                       "kProtected", "kRawish"});
}

std::string ToString(StreamConfigurationMode mode) { return NameOrNumber(mode, {"kNormal", "kConstrainedHighSpeed"}); }

std::string ToString(DynamicRangeProfile profile) {
  // This enumeration starts at 1, so a list by position would be off by one. Values without a case
  // fall through to the number.
  switch (profile) {
    case DynamicRangeProfile::kStandard: return "kStandard";
    case DynamicRangeProfile::kHlg10: return "kHlg10";
  }
  return std::to_string(static_cast<uint32_t>(profile));
}

}  // namespace rezaz_api

namespace rezaz {
namespace {

using rezaz_api::StreamMode;
using rezaz_api::StreamUseCase;

// Tested with a bitwise and against 0, so either of the two bits is enough.
constexpr uint64_t kPreviewUsage = kUsageGpuTexture | kUsageDisplay;

// Empty when the tag is absent, which the hints below treat differently from a value of 0.
std::optional<uint8_t> GetByte(const CameraMetadata& settings, uint32_t tag) {
  const auto entry = settings.GetEntryData<uint8_t>(tag);
  return entry.empty() ? std::nullopt : std::optional(entry[0]);
}

// Wider than IsVideoUseCase: a combined preview, video and still stream or a video call counts
// too, even without the encoder bit.
bool FeedsEncoder(const absl::flat_hash_set<StreamUseCase>& use_cases, uint64_t usage) {
  return (usage & kUsageVideoEncoder) != 0 || use_cases.contains(StreamUseCase::kVideoRecord) ||
         use_cases.contains(StreamUseCase::kPreviewVideoStill) || use_cases.contains(StreamUseCase::kVideoCall);
}

}  // namespace

bool IsPreviewUseCase(StreamUseCase use_case, uint64_t usage) {
  // The encoder bit wins: a default stream with both display and encoder usage is video, not
  // preview. For a named use case the usage is ignored.
  if (use_case == StreamUseCase::kDefault) return (usage & kPreviewUsage) != 0 && (usage & kUsageVideoEncoder) == 0;
  return use_case == StreamUseCase::kPreview || use_case == StreamUseCase::kPreviewVideoStill;
}

bool IsVideoUseCase(StreamUseCase use_case, uint64_t usage) {
  if (use_case == StreamUseCase::kDefault) return (usage & kUsageVideoEncoder) != 0;
  return use_case == StreamUseCase::kVideoRecord;
}

bool GetRecordingHint(std::optional<uint8_t> capture_intent, std::optional<uint8_t> af_mode) {
  // Without a telling intent the autofocus mode decides. A missing autofocus mode compares unequal
  // to the constant, so with neither value the answer is false.
  if (!capture_intent || capture_intent == ANDROID_CONTROL_CAPTURE_INTENT_CUSTOM) {
    return af_mode == ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO;
  }
  return capture_intent == ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_RECORD ||
         capture_intent == ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_SNAPSHOT;
}

bool GetSnapshotHint(const absl::flat_hash_set<HalPixelFormat>& formats, std::optional<uint8_t> capture_intent) {
  // Formats matter only when there is no intent: a BLOB under a preview intent is not a snapshot.
  if (!capture_intent) return formats.contains(HalPixelFormat::BLOB);
  return capture_intent == ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE ||
         capture_intent == ANDROID_CONTROL_CAPTURE_INTENT_ZERO_SHUTTER_LAG;
}

StreamMode GetStreamMode(const absl::flat_hash_set<StreamUseCase>& use_cases,
                         const absl::flat_hash_set<HalPixelFormat>& formats, uint64_t usage,
                         const CameraMetadata& settings) {
  // Comes first so that protected content keeps its mode even when the request also records or
  // takes a still.
  if ((usage & kUsageProtected) != 0) return StreamMode::kProtected;

  const std::optional<uint8_t> intent = GetByte(settings, ANDROID_CONTROL_CAPTURE_INTENT);
  const bool has_still = formats.contains(HalPixelFormat::BLOB) || use_cases.contains(StreamUseCase::kStillCapture);
  // Must precede the snapshot test, since a still taken during recording is a liveshot.
  if (GetRecordingHint(intent, GetByte(settings, ANDROID_CONTROL_AF_MODE))) {
    if (has_still) return StreamMode::kVideoLiveshot;
    return FeedsEncoder(use_cases, usage) ? StreamMode::kVideoRecording : StreamMode::kVideoPreview;
  }

  // The usage is the union over all streams, so one stream with a display, texture or encoder bit
  // rules this out for the whole request.
  const bool has_yuv_for_application =
      formats.contains(HalPixelFormat::YCBCR_420_888) && (usage & (kPreviewUsage | kUsageVideoEncoder)) == 0;
  // The intent alone does not suffice: a still intent with only a YUV stream for the GPU falls
  // through to kStillPreview.
  if (GetSnapshotHint(formats, intent) && (has_still || has_yuv_for_application)) return StreamMode::kStillSnapshot;
  // all_of is true for an empty set, so without the first condition a request with no formats
  // would count as raw.
  if (!formats.empty() && std::ranges::all_of(formats, IsRawFormat)) return StreamMode::kRawish;
  return StreamMode::kStillPreview;
}

}  // namespace rezaz
