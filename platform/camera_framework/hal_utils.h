// Classifies streams and compares session parameters, for the framework and the camera library.
#pragma once

#include "platform/camera_framework/hal_types.h"

namespace android::vorivu_camera_hal {

// An output that a video encoder consumes.
bool IsVideoStream(const Stream& stream);
// An output of format RAW16, RAW10, RAW12 or RAW_OPAQUE.
bool IsRawStream(const Stream& stream);
// A BLOB output with a JFIF or JPEG_R data space.
bool IsJPEGSnapshotStream(const Stream& stream);
bool IsStreamUseCasesVideoCall(const Stream& stream);

// Whether an application's metadata can be read safely; absent metadata can. Ask before anything else touches it.
bool IsAbsentOrSound(const HalCameraMetadata* metadata);
bool AreSettingsSound(const HalCameraMetadata* settings, const PhysicalMetadata& physical_camera_settings);

// Whether a session can go on under new parameters. Both comparisons need the same tags with the
// same values in both sets, the target frame-rate range apart; null counts as an empty set.

// The ranges are equal, or have the same upper end of at most 30, which keeps the camera mode.
bool IsSessionParameterCompatible(const HalCameraMetadata* old_session, const HalCameraMetadata* new_session);
// The mode is constrained high speed and the ranges have the same upper end, which keeps the batch
// size.
bool IsHighSpeedModeFpsCompatible(StreamConfigurationMode mode, const HalCameraMetadata* old_session,
                                  const HalCameraMetadata* new_session);

}  // namespace android::vorivu_camera_hal
