// Turns the program's metadata into the framework's, and reads what the hardware layer needs from the framework's.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/metadata/native_camera_metadata.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

// Null when an entry cannot be written, such as one whose vendor tag is not registered.
std::unique_ptr<zch::HalCameraMetadata> ConvertMetadataFromRezazToZch(const CameraMetadata& metadata);

// Stops at the first entry that cannot be written; the entries before it stay.
status_t CopyMetadataTagsToZch(const CameraMetadata& source, zch::HalCameraMetadata* destination);

// One part of a capture result. A final part also carries `request_settings`, less the regions of focus and white
// balance and the tags that went out with `early_metadata`, unless `pass_through` says that the graph has merged them
// already. Both may be null. A final part that repeats a tag of the early one is fatal. Null on failure.
std::unique_ptr<zch::HalCameraMetadata> ConvertResultMetadataToZch(const NativeCameraMetadata* request_settings,
                                                                   const CameraMetadata& result,
                                                                   const CameraMetadata* early_metadata, bool is_final,
                                                                   bool pass_through);

// In maximum-resolution pixel mode an application counts twice as many pixels each way as the graph does.
enum class CoordinateDirection { kToDefaultResolution = 0, kToMaximumResolution = 1 };

// Does nothing to metadata in the default pixel mode.
void ConvertCoordinatesForPixelMode(zch::HalCameraMetadata* metadata, CoordinateDirection direction);

// Switching 3A off as a whole switches off exposure, white balance and focus, whatever their own modes say. Has these
// say so too, since most readers ask for one of them alone. `mode` is android.control.mode of the request, of which the
// settings for a physical camera are a part.
void SpellOutControlMode(uint8_t mode, zch::HalCameraMetadata* settings);

// The ISO value times the boost after the raw stage.
float GetTotalGain(const zch::HalCameraMetadata& metadata);
uint32_t GetActivePhysicalCameraId(const zch::HalCameraMetadata& metadata, uint32_t default_id);

// The decimal number at the start of a byte entry that holds text, which need not be terminated; 0 without digits.
int32_t ParseLeadingCameraId(std::span<const uint8_t> text);

enum class MetadataKind : uint32_t {
  kRequest = 0,
  kPhysicalRequest,
  kResult,
  kPhysicalResult,
  kCharacteristics,
  kPhysicalCharacteristics,
  kDefaultRequest,
};

// Ends the process when the metadata holds a vendor tag that user builds lack. For a debug switch.
void CheckDebugOnlyTags(const zch::HalCameraMetadata& metadata, MetadataKind kind, uint32_t camera_id);
void ConvertAndCheckDebugOnlyTags(const CameraMetadata& metadata, MetadataKind kind, uint32_t camera_id);

}  // namespace rezaz
