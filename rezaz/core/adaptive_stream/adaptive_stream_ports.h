// The inputs that describe one camera's frame to the adaptive stream. The node of a single camera has one set of them,
// the node of all cameras one for the lead and one for the follower.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/controllers/adaptive_stream/adaptive_stream_records.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

// What a request can ask for under rezaz_vendor_tags::kAdaptiveStreamRequest. Any other value is like kOn.
enum class AdaptiveStreamMode : uint8_t { kOff = 0, kOn = 1, kDefaultResult = 2 };
AdaptiveStreamMode GetAdaptiveStreamMode(const CameraMetadata& settings);

// What a camera tells besides its exposure.
struct AdaptiveStreamSources {
  bool yuv_image = false;
  bool align_map = false;
  bool face_detection = false;
  bool segmentation_mask = false;
  bool aux_camera_signal = false;
};

struct AdaptiveStreamPorts {
  // Ends the ports' names.
  explicit AdaptiveStreamPorts(const std::string& suffix = "");

  std::vector<InputPort*> GetEnabled(const AdaptiveStreamSources& sources);

  // What `run` has for the frame, and its request says. The image size is that in which crops are expressed.
  AdaptiveStreamInput Read(const NodeRun& run, const AdaptiveStreamSources& sources, uint32_t camera_number,
                           Size image_size, const RequestPayload& request) const;

  RequestInputPort request;
  InputPort dpm_mode;
  TypedInputPort<AeFrameData> ae_data;
  TypedInputPort<SensorProperties> sensor_properties;
  TypedInputPort<Image> yuv_image;
  TypedInputPort<AlignmentMap> align_map;
  TypedInputPort<rezaz_api::FaceDetectData> face_detection;
  TypedInputPort<Image> segmentation_mask;
  TypedInputPort<AuxCameraSignal> aux_camera_signal;
};

}  // namespace rezaz
