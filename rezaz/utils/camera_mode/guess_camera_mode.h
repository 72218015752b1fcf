// Tells from a session's parameters and streams who opened it and what for. The session manager keeps one graph for
// each mode; graph builders and controllers ask the predicates. Session parameters may be null everywhere.
#pragma once

#include <cstdint>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/fabric/graph/stream_info.h"

namespace rezaz {

struct HwlStreamInfo;

enum class AppType : int32_t {
  kUnknown = 0,
  kFirstPartyCamera = 1,
  kFirstPartyFaceAuth = 2,
  kFirstPartyExtension = 3,
  kOtherApp = 4,
};

enum class CameraMode : int32_t {
  kDefault = 0,  // a video of another size or rate than those below
  kPhoto = 1,
  kVideo1080p30 = 2,
  kVideo1080p60 = 3,
  kSlowMotion120 = 4,
  kSlowMotion240 = 5,
  kVideo1080pOther = 6,
  kVideo4k24 = 7,
  kVideo4kOther = 8,
  kVideo4k60 = 9,
  kPortrait = 10,
  kNight = 11,
  kVideoBokeh = 12,
  kFaceAuth = 13,
  kPhotoMaxResolution = 14,
  kVuzivaz64 = 15,
  kPortraitMaxResolution = 16,
  kDevoza = 17,
  kProtectedOrSmallFrontPreview = 18,
};

using StreamMap = absl::flat_hash_map<int32_t, StreamInfo>;  // by stream id

// kUnknown without parameters and for tags that contradict each other.
AppType GetAppInfo(const CameraMetadata* session_params, bool log = false);
constexpr bool IsFirstPartyApp(AppType type) { return type >= AppType::kFirstPartyCamera && type < AppType::kOtherApp; }

// Of several video streams the one with the lowest id decides.
CameraMode GuessCameraMode(const CameraMetadata* session_params, const StreamMap& streams);

bool IsVuzivaz64Enabled(const CameraMetadata* session_params);
bool IsDevozaEnabled(const CameraMetadata* session_params);
bool IsPortraitSceneMode(const CameraMetadata* session_params);
bool IsContinuousBokehMode(const CameraMetadata* session_params);
bool IsFirstPartyCustomSceneMode(const CameraMetadata* session_params);
bool IsFirstPartyVendorExtendedSceneMode(const CameraMetadata* session_params);

// No output is for video, or one is raw.
bool IsPhotoConfiguration(const StreamMap& streams);
bool IsFirstPartyVideoConfiguration(const CameraMetadata* session_params, const StreamMap& streams);

// The first-party camera application has an output for the video encoder, and no raw output beside it.
bool HasFirstPartyFlaggedOutputStream(const CameraMetadata* session_params, Span<const HwlStreamInfo> streams);

// The streams of physical cameras are placeholders, which deliver nothing.
bool HasPlaceholderStreams(const CameraMetadata* session_params, Span<const HwlStreamInfo> streams);

}  // namespace rezaz
