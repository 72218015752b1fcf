// What a stream is for and how its colours are coded, in the program's own vocabulary. The numbers differ from the
// platform's in places: convert, never cast.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include <absl/container/flat_hash_set.h>

#include "rezaz/api/image/hal_pixel_format.h"

namespace rezaz_api {

enum class StreamType : uint32_t {
  kInput = 0,
  kOutput = 1,
};

enum class StreamUseCase : uint32_t {
  kDefault = 0,
  kPreview = 1,
  kStillCapture = 2,
  kVideoRecord = 3,
  kPreviewVideoStill = 4,
  kVideoCall = 5,
  kCroppedRaw = 6,
  kVendor0 = 7,
  kVendor1 = 8,
  kVendor2 = 9,
};

// What a whole request is for; selects tuning and the behaviour of the 3A algorithms.
enum class StreamMode : uint32_t {
  kStillPreview = 0,
  kStillSnapshot = 1,
  kVideoPreview = 2,
  kVideoRecording = 3,
  kVideoLiveshot = 4,
  kProtected = 5,
  kRawish = 6,
};

enum class StreamConfigurationMode : uint32_t {
  kNormal = 0,
  kConstrainedHighSpeed = 1,
};

enum class DynamicRangeProfile : uint32_t {
  kStandard = 1,
  kHlg10 = 2,
};

struct ColorSpace {
  enum class Standard : uint32_t {
    kUnspecified = 0,
    kBt709 = 1,
    kBt601_625 = 2,
    kBt601_625Unadjusted = 3,
    kBt601_525 = 4,
    kBt601_525Unadjusted = 5,
    kBt2020 = 6,
    kBt2020ConstantLuminance = 7,
    kBt470M = 8,
    kFilm = 9,
    kDciP3 = 10,
    kAdobeRgb = 11,
  };

  enum class Transfer : uint32_t {
    kUnspecified = 0,
    kLinear = 1,
    kSrgb = 2,
    kSmpte170M = 3,
    kGamma2_2 = 4,
    kGamma2_6 = 5,
    kGamma2_8 = 6,
    kSt2084 = 7,
    kHlg = 8,
  };

  enum class Range : uint32_t {
    kUnspecified = 0,
    kFull = 1,
    kLimited = 2,
    kExtended = 3,
  };

  Standard standard = Standard::kUnspecified;
  Transfer transfer = Transfer::kUnspecified;
  Range range = Range::kUnspecified;

  static std::string ToString(Standard standard);
  static std::string ToString(Transfer transfer);
  static std::string ToString(Range range);
  friend bool operator==(const ColorSpace&, const ColorSpace&) = default;
};

// The enumerator's name, such as "kVideoPreview"; else the number, but "kRawish" for a mode.
std::string ToString(StreamType type);
std::string ToString(StreamUseCase use_case);
std::string ToString(StreamMode mode);
std::string ToString(StreamConfigurationMode mode);
std::string ToString(DynamicRangeProfile profile);

}  // namespace rezaz_api

namespace rezaz {

class CameraMetadata;
using FrameworkStreamId = int32_t;  // -1: none

// `usage` holds the bits of rezaz/api/image/usage.h, which decide for the default use case. A video call is neither
// preview nor video.
bool IsPreviewUseCase(rezaz_api::StreamUseCase use_case, uint64_t usage);
bool IsVideoUseCase(rezaz_api::StreamUseCase use_case, uint64_t usage);

// Whether a request with these values of android.control.captureIntent and afMode records video.
bool GetRecordingHint(std::optional<uint8_t> capture_intent, std::optional<uint8_t> af_mode);

// Whether a request takes a still picture. Without an intent, a BLOB among its formats says so.
bool GetSnapshotHint(const absl::flat_hash_set<HalPixelFormat>& formats, std::optional<uint8_t> capture_intent);

// The mode of a request, from the union of its streams' use cases, formats and usages.
rezaz_api::StreamMode GetStreamMode(const absl::flat_hash_set<rezaz_api::StreamUseCase>& use_cases,
                                    const absl::flat_hash_set<HalPixelFormat>& formats, uint64_t usage,
                                    const CameraMetadata& settings);

}  // namespace rezaz
