#include "rezaz/utils/camera_mode/guess_camera_mode.h"

#include <algorithm>
#include <optional>

#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

constexpr Property<bool> kForceDevoza{"vendor.camera.debug.force_devoza_on", false,
                                      "every session of the camera app is in devoza mode"};

constexpr int kCustomSceneMode = 101;
constexpr int kVendorExtendedSceneMode = 64;
constexpr int kFaceAuthentication = 1;
constexpr int kFaceUnlock = 2;

struct VideoMode {
  uint32_t width;
  uint32_t height;
  std::optional<int32_t> min_fps;  // none: any
  std::optional<int32_t> max_fps;
  CameraMode mode;
};

// The first row that matches holds.
constexpr VideoMode kVideoModes[] = {
    {1920, 1080, 30, 60, CameraMode::kVideo1080pOther}, {1920, 1080, {}, 30, CameraMode::kVideo1080p30},
    {1920, 1080, {}, 60, CameraMode::kVideo1080p60},    {1920, 1080, {}, 120, CameraMode::kSlowMotion120},
    {1920, 1080, {}, 240, CameraMode::kSlowMotion240},  {1920, 1080, {}, {}, CameraMode::kVideo1080pOther},
    {3840, 2160, {}, 24, CameraMode::kVideo4k24},       {3840, 2160, {}, 60, CameraMode::kVideo4k60},
    {3840, 2160, {}, {}, CameraMode::kVideo4kOther},    {720, 960, {}, 120, CameraMode::kSlowMotion120},
    {720, 960, {}, 240, CameraMode::kSlowMotion240},
};

// 0 when it is absent.
int ReadByte(const CameraMetadata* session_params, Tag<uint8_t> tag) {
  return GetSessionParameter(session_params, tag).value_or(0);
}

bool IsFirstPartyCamera(const CameraMetadata* session_params) {
  return GetAppInfo(session_params) == AppType::kFirstPartyCamera;
}

template <typename Predicate>
bool AnyStream(const StreamMap& streams, Predicate holds) {
  return std::any_of(streams.begin(), streams.end(), [&](const auto& entry) { return holds(entry.second); });
}

bool IsOutput(const auto& stream) { return stream.stream_type == rezaz_api::StreamType::kOutput; }
bool IsVideoOutput(const StreamInfo& stream) {
  return IsOutput(stream) && IsVideoUseCase(stream.use_case, stream.usage);
}
bool IsRawOutput(const StreamInfo& stream) { return IsOutput(stream) && IsRawFormat(stream.format); }
bool IsProtected(const StreamInfo& stream) { return (stream.usage & kUsageProtected) != 0; }
bool IsForMaxResolution(const StreamInfo& stream) { return stream.intended_for_max_resolution_mode; }

bool IsSmallFrontPreview(const StreamInfo& stream) {
  if (!IsOutput(stream) || !IsPreviewUseCase(stream.use_case, stream.usage)) return false;
  if (stream.width >= 1280 || stream.height >= 720) return false;
  const CameraPosition position = stream.camera_id.GetModuleSpec().position;
  return position == CameraPosition::kFront || position == CameraPosition::kFrontInner ||
         position == CameraPosition::kFrontOuter;
}

// There is a video output.
CameraMode GuessVideoMode(const CameraMetadata* session_params, const StreamMap& streams) {
  const StreamMap::value_type* first = nullptr;
  for (const auto& entry : streams) {
    if (IsVideoOutput(entry.second) && (first == nullptr || entry.first < first->first)) first = &entry;
  }
  const auto fps = session_params != nullptr
                       ? session_params->GetEntryData<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE)
                       : CameraMetadata::Entry<int32_t>();
  const auto matches = [&](std::optional<int32_t> wanted, size_t index) {
    return !wanted || (fps.size() == 2 && fps[index] == *wanted);
  };
  for (const VideoMode& row : kVideoModes) {
    if (row.width != first->second.width || row.height != first->second.height) continue;
    if (matches(row.min_fps, 0) && matches(row.max_fps, 1)) return row.mode;
  }
  return CameraMode::kDefault;
}

}  // namespace

AppType GetAppInfo(const CameraMetadata* session_params, bool log) {
  if (session_params == nullptr) return AppType::kUnknown;
  const int first_party = ReadByte(session_params, rezaz_vendor_tags::kFirstPartyCamera);
  const int extension = ReadByte(session_params, rezaz_vendor_tags::kCameraExtension);
  const int face_auth = ReadByte(session_params, rezaz_vendor_tags::kFaceAuthenticationMode);
  if (log) {
    LOG(INFO) << "GetAppInfo: vendor tags " << " camera 1p: " << first_party << " camera extension: " << extension
              << " face auth mode: " << face_auth;
  }
  if (first_party == 1) {
    if (extension == 1) return AppType::kFirstPartyExtension;
    return face_auth != 0 ? AppType::kFirstPartyFaceAuth : AppType::kFirstPartyCamera;
  }
  if (extension != 1) return AppType::kOtherApp;
  LOG(WARNING) << "GetAppInfo: Invalid session param values, set app_type = AppType::kUnknown, raw vendor tags -- "
               << " camera 1p: " << first_party << " camera extension: " << extension
               << " face auth mode: " << face_auth;
  return AppType::kUnknown;
}

CameraMode GuessCameraMode(const CameraMetadata* session_params, const StreamMap& streams) {
  if (AnyStream(streams, IsProtected) ||
      (session_params != nullptr && !IsFirstPartyCamera(session_params) && AnyStream(streams, IsSmallFrontPreview))) {
    return CameraMode::kProtectedOrSmallFrontPreview;
  }
  const bool max_resolution = AnyStream(streams, IsForMaxResolution);
  if (IsPortraitSceneMode(session_params)) {
    return max_resolution ? CameraMode::kPortraitMaxResolution : CameraMode::kPortrait;
  }
  if (ReadByte(session_params, ANDROID_CONTROL_SCENE_MODE) == ANDROID_CONTROL_SCENE_MODE_NIGHT)
    return CameraMode::kNight;
  if (IsContinuousBokehMode(session_params)) return CameraMode::kVideoBokeh;
  const int face_auth = ReadByte(session_params, rezaz_vendor_tags::kFaceAuthenticationMode);
  if (face_auth == kFaceAuthentication || face_auth == kFaceUnlock) return CameraMode::kFaceAuth;
  if (IsVuzivaz64Enabled(session_params)) return CameraMode::kVuzivaz64;
  if (IsDevozaEnabled(session_params)) return CameraMode::kDevoza;
  if (IsPhotoConfiguration(streams)) return max_resolution ? CameraMode::kPhotoMaxResolution : CameraMode::kPhoto;
  return GuessVideoMode(session_params, streams);
}

bool IsVuzivaz64Enabled(const CameraMetadata* session_params) {
  return IsFirstPartyApp(GetAppInfo(session_params)) &&
         GetSessionParameter<uint8_t>(session_params, rezaz_vendor_tags::kVuzivaz64Request).has_value();
}

bool IsDevozaEnabled(const CameraMetadata* session_params) {
  return IsFirstPartyCamera(session_params) &&
         (kForceDevoza.Get() || ReadByte(session_params, rezaz_vendor_tags::kDevozaRequest) == 1);
}

bool IsPortraitSceneMode(const CameraMetadata* session_params) {
  return ReadByte(session_params, ANDROID_CONTROL_SCENE_MODE) == ANDROID_CONTROL_SCENE_MODE_PORTRAIT;
}

bool IsContinuousBokehMode(const CameraMetadata* session_params) {
  return ReadByte(session_params, ANDROID_CONTROL_EXTENDED_SCENE_MODE) ==
         ANDROID_CONTROL_EXTENDED_SCENE_MODE_BOKEH_CONTINUOUS;
}

bool IsFirstPartyCustomSceneMode(const CameraMetadata* session_params) {
  return IsFirstPartyCamera(session_params) && ReadByte(session_params, ANDROID_CONTROL_SCENE_MODE) == kCustomSceneMode;
}

bool IsFirstPartyVendorExtendedSceneMode(const CameraMetadata* session_params) {
  return IsFirstPartyCamera(session_params) &&
         ReadByte(session_params, ANDROID_CONTROL_EXTENDED_SCENE_MODE) == kVendorExtendedSceneMode;
}

bool IsPhotoConfiguration(const StreamMap& streams) {
  return !AnyStream(streams, IsVideoOutput) || AnyStream(streams, IsRawOutput);
}

bool IsFirstPartyVideoConfiguration(const CameraMetadata* session_params, const StreamMap& streams) {
  return IsFirstPartyCamera(session_params) && !IsPhotoConfiguration(streams);
}

bool HasFirstPartyFlaggedOutputStream(const CameraMetadata* session_params, Span<const HwlStreamInfo> streams) {
  if (!IsFirstPartyCamera(session_params)) return false;
  bool has_encoder_stream = false;
  for (const HwlStreamInfo& stream : streams) {
    if (!IsOutput(stream)) continue;
    if ((stream.usage & kUsageVideoEncoder) != 0) {
      has_encoder_stream = true;
    } else if (stream.format == HalPixelFormat::RAW16 || stream.format == HalPixelFormat::RAW10) {
      return false;
    }
  }
  return has_encoder_stream;
}

bool HasPlaceholderStreams(const CameraMetadata* session_params, Span<const HwlStreamInfo> streams) {
  return IsVuzivaz64Enabled(session_params) &&
         !std::ranges::all_of(streams, &HwlStreamInfo::is_framework_physical_stream);
}

}  // namespace rezaz
