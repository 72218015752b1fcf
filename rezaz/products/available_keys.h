// The lists of tags that a camera announces: those it reads in requests, writes in results and has as characteristics.

#pragma once

#include <cstdint>
#include <vector>

#include "rezaz/api/util/containers.h"

namespace rezaz {

enum class KeyKind : uint32_t { kRequest = 0, kResult = 1, kCharacteristics = 2 };

// Features that bring tags of their own.
enum class KeySwitch : uint32_t {
  kAfRegions = 8,
  kActivePhysicalId = 9,
  kDistortionCorrection = 10,
  kDynamicProfiling = 11,
  kZsl = 12,
  kSecureImage = 13,
  kSimpleComputerVision = 14,
  kFaceAuthentication = 15,
  kRaw10Sizes1 = 16,
  kRaw10Sizes2 = 17,
  kRotateAndCrop = 18,
  kOisData = 19,
  kDeviceStateOrientations = 20,
  kExtendedSceneMode = 21,
  kZavav = 22,
  kSensorPixelMode = 23,
  kVuzivaz64 = 24,
  kRanging = 25,
  kRangingOptions = 26,  // only together with kRanging
  kSettingsOverride = 27,
  kRaw16VerticalPd = 28,
  kFrontEndYuv = 29,
  kMaximumResolution = 30,
  kWideColorPreview = 31,
  kFusionDeblurLogs = 32,
  kRawCropRegion = 33,
  kLaunchedByCameraApp = 34,
  kJpegr = 35,
  kAutomotive = 36,
  kNightModeIndicator = 37,
  kMirror = 38,
  kAdditionalResults = 39,
  kActivatedSensorCapabilities = 40,
  kDevoza = 41,
  kLowLightFallback = 42,
};

// The tags of a camera of that level (0 legacy, 1 limited, 2 and 3 full), then those of the switches. Most switches
// add their tags to whichever list they are asked for.
std::vector<uint32_t> BuildAvailableKeys(KeyKind kind, uint32_t level, Span<const KeySwitch> switches);

}  // namespace rezaz
