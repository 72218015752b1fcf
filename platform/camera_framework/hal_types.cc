/*
 * Copies stream configurations and capture requests member by member, because their metadata is
 * held by `unique_ptr` and cannot be copied by assignment. `HalCameraMetadata::Clone` turns null
 * into null, so absent settings stay absent.
 */
#include "platform/camera_framework/hal_types.h"

namespace android::vorivu_camera_hal {

StreamConfiguration CloneStreamConfiguration(const StreamConfiguration& config) {
  return {.streams = config.streams,
          .operation_mode = config.operation_mode,
          .session_params = HalCameraMetadata::Clone(config.session_params.get()),
          .log_id = config.log_id};
}

CaptureRequest CloneCaptureRequest(const CaptureRequest& request) {
  CaptureRequest clone;
  clone.frame_number = request.frame_number;
  clone.settings = HalCameraMetadata::Clone(request.settings.get());
  clone.input_buffers = request.input_buffers;
  clone.output_buffers = request.output_buffers;
  // Null elements are pushed too, which keeps each metadata at the index of its input buffer.
  for (const auto& metadata : request.input_buffer_metadata) {
    clone.input_buffer_metadata.push_back(HalCameraMetadata::Clone(metadata.get()));
  }
  for (const auto& [camera_id, settings] : request.physical_camera_settings) {
    clone.physical_camera_settings[camera_id] = HalCameraMetadata::Clone(settings.get());
  }
  return clone;
}

}  // namespace android::vorivu_camera_hal
