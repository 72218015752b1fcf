/*
 * Declares the inputs of one camera and gathers what arrived on them into an AdaptiveStreamInput
 * for the controller. The same AdaptiveStreamSources steer both steps: GetEnabled picks the ports
 * that a node listens to, and Read later looks only at the optional ones among them. An input
 * without a frame is no error; its fields keep their defaults.
 */
#include "rezaz/core/adaptive_stream/adaptive_stream_ports.h"

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/utils/normalized_rect.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

// The tags wanted from a request's settings. Read itself looks up kFaceDeblurOption; the settings
// as a whole are passed on in the input's `request`.
MetadataAccessList ReadTags() {
  return MetadataAccessList({tags::kMulticamState, tags::kAdaptiveStreamRequest, tags::kFaceDeblurOption,
                             tags::kToggleZoomRequest, tags::kToggleZoomTarget, tags::kAdaptiveStreamOption1,
                             tags::kAdaptiveStreamOption2});
}

}  // namespace

AdaptiveStreamMode GetAdaptiveStreamMode(const CameraMetadata& settings) {
  // Without the tag the stream is off. The enum has a fixed underlying type, so a value such as 7
  // converts without harm and equals neither kOff nor kDefaultResult, which is why it can count as
  // kOn.
  return AdaptiveStreamMode{settings.GetFirst<uint8_t>(tags::kAdaptiveStreamRequest).value_or(0)};
}

// The suffix keeps the names of two sets in one node apart: with "_b", say, the first port is
// "request_b".
AdaptiveStreamPorts::AdaptiveStreamPorts(const std::string& suffix)
    : request("request" + suffix, ReadTags()),
      dpm_mode("dpm_mode" + suffix, FrameTypePattern::ForControlType(DpmFrame::control_type_id())),
      ae_data("ae_data" + suffix),
      sensor_properties("sensor_properties" + suffix),
      yuv_image("yuv_image" + suffix),
      align_map("align_map" + suffix),
      face_detection("face_detection" + suffix),
      segmentation_mask("segmentation_mask" + suffix, FrameTypePattern::ForImage({{HalPixelFormat::Y8}})),
      aux_camera_signal("aux_camera_signal" + suffix) {}

std::vector<InputPort*> AdaptiveStreamPorts::GetEnabled(const AdaptiveStreamSources& sources) {
  // The first four have no condition. The pointers lead into this object, so it has to stay in
  // place while they are in use.
  return EnabledInputs({{&request},
                        {&dpm_mode},
                        {&ae_data},
                        {&sensor_properties},
                        {&yuv_image, sources.yuv_image},
                        {&align_map, sources.align_map},
                        {&face_detection, sources.face_detection},
                        {&segmentation_mask, sources.segmentation_mask},
                        {&aux_camera_signal, sources.aux_camera_signal}});
}

AdaptiveStreamInput AdaptiveStreamPorts::Read(const NodeRun& run, const AdaptiveStreamSources& sources,
                                              uint32_t camera_number, Size image_size,
                                              const RequestPayload& request_payload) const {
  // The request's metadata must not be null, as it is dereferenced just below.
  AdaptiveStreamInput input = {.camera_number = camera_number,
                               .framework_request_id = request_payload.request_id(),
                               .frame_number = run.frame_number(),
                               .request = request_payload.request_metadata()};
  input.always_on = input.request->GetFirst<uint8_t>(tags::kFaceDeblurOption).value_or(0);
  if (const SensorProperties* const sensor = run.Get(sensor_properties)) {
    input.exposure_time = sensor->exposure_time;
    input.frame_duration = sensor->frame_duration;
    input.sync_lag = sensor->sync_difference;
    input.exposure_difference = sensor->exposure_difference;
    input.analog_gain = static_cast<float>(sensor->analog_gain);
    input.digital_gain = static_cast<float>(sensor->digital_gain);
    input.isp_gain = static_cast<float>(sensor->isp_gain);
  }
  // The frame can be there without a brightness, so both pointers are checked.
  if (const AeFrameData* const ae = run.Get(ae_data); ae != nullptr && ae->brightness != nullptr) {
    input.brightness = ae->brightness->bv;
  }
  if (sources.yuv_image) {
    input.yuv_image = run.GetShared(yuv_image);
    // The crop is optional in the image's sideband. It is scaled to `image_size`, which the caller
    // chooses, and not to the size of the image itself.
    if (input.yuv_image != nullptr && input.yuv_image->GetSideband().crop_region) {
      input.yuv_crop = NormalizedRect::ToPixelRect(*input.yuv_image->GetSideband().crop_region, image_size);
    }
  }
  if (sources.align_map) input.alignment_map = run.GetShared(align_map);
  if (sources.face_detection) input.faces = run.GetShared(face_detection);
  if (sources.segmentation_mask) input.segmentation_mask = run.GetShared(segmentation_mask);
  if (sources.aux_camera_signal) {
    if (const AuxCameraSignal* const signal = run.Get(aux_camera_signal)) input.aux_camera_signal = signal->value;
  }
  return input;
}

}  // namespace rezaz
