// Stands between the capture requests and the 3A nodes of one camera. For each batch it tells every algorithm what the
// request wants of it, in pixels of the active array, and how far 3A is throttled. A second group bundles what face
// detection and segmentation found in one frame.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/algo/data_types/aligned_detection_and_segmentation.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/core/data_types/eis_result.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/subject_list.h"
#include "rezaz/core/data_types/three_a_requests.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/core/three_a/three_a_throttler.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class DeviceContext;
struct RegionMapping;

struct SensorModeSummary {
  int32_t width = 0;  // of the mode's active array, in whose pixels regions and crops are given
  int32_t height = 0;
  float max_frame_rate = 30;  // frames a second
  float max_3a_rate = 30;     // frames a second
};

// A port that the spec leaves out of its group has a disabled proxy.
class ThreeARequestNode : public Node {
 public:
  struct InputSpec {
    bool enable_crop_roi = false;       // the crops follow stabilisation, not the request
    int32_t sensor_pipeline_delay = 1;  // batches
    int32_t batch_size = 1;
    bool fixed_frame_rate = false;  // a target range of frame rates is narrowed to its upper end

    // The second group exists when one of the first two is set.
    bool enable_face_detection_alignment = false;
    bool enable_segmentation_mask_alignment = false;
    bool realtime_priority = false;
    bool stream_flag_check = false;  // a request without a stream for the encoder alone counts as video preview

    // No graph of this program sets these.
    bool enable_mcsegmentor_alignment = false;
    bool enable_mcsegmentor_extra_alignment = false;      // needs enable_mcsegmentor_alignment
    bool enable_person_instance_alignment = false;        // needs enable_mcsegmentor_alignment
    bool enable_person_face_body_maps_alignment = false;  // needs enable_person_instance_alignment
  };

  // Works without a power-throttle controller.
  static StatusOr<std::shared_ptr<ThreeARequestNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                           const InputSpec& spec,
                                                           GraphConfiguration graph_configuration,
                                                           const CameraId& camera_id);

  ThreeARequestNode(std::string_view name, const InputSpec& spec, GraphConfiguration graph_configuration,
                    const CameraId& camera_id, const Rect& active_array,
                    std::shared_ptr<PowerThrottleController> power_throttle_controller);

  // Must be assigned before the start.
  Deferrable<SensorModeSummary>& sensor_mode() { return sensor_mode_; }

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy power_mode() { return ProxyOf(this, power_mode_); }
  InputProxy crop_roi_input() { return ProxyOf(this, crop_roi_input_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }

  OutputProxy ae_request() { return ProxyOf(this, ae_request_); }
  OutputProxy af_request() { return ProxyOf(this, af_request_); }
  OutputProxy awb_request() { return ProxyOf(this, awb_request_); }
  OutputProxy asd_request() { return ProxyOf(this, asd_request_); }
  OutputProxy flicker_processing_request() { return ProxyOf(this, flicker_processing_request_); }
  OutputProxy crop_roi() { return ProxyOf(this, crop_roi_); }
  OutputProxy crop_roi_af() { return ProxyOf(this, crop_roi_af_); }
  OutputProxy crop_roi_tracked() { return ProxyOf(this, crop_roi_tracked_); }
  OutputProxy throttle_control() { return ProxyOf(this, throttle_control_); }
  OutputProxy eis_crop_roi_with_margin() { return ProxyOf(this, eis_crop_roi_with_margin_); }

  InputProxy detection_and_segmentation_request_input() { return ProxyOf(this, alignment_request_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }
  InputProxy segmentation_mask() { return ProxyOf(this, segmentation_mask_); }
  InputProxy filtered_person_probability_mask() { return ProxyOf(this, filtered_person_probability_mask_); }
  InputProxy face_detection() { return ProxyOf(this, faces_.input); }
  InputProxy mcsegmentor_class_mask() { return ProxyOf(this, classes_.input); }
  InputProxy mcsegmentor_class_probability_mask() { return ProxyOf(this, class_probabilities_.input); }
  InputProxy mcsegmentor_person_probability_mask() { return ProxyOf(this, person_probabilities_.input); }
  InputProxy mcsegmentor_skin_probability_mask() { return ProxyOf(this, skin_probabilities_.input); }
  InputProxy mcsegmentor_mcssd_detection() { return ProxyOf(this, bodies_.input); }
  InputProxy segmentation_person_instance_id_mask() { return ProxyOf(this, instance_ids_.input); }
  InputProxy segmentation_person_instance_probability_map() { return ProxyOf(this, instance_probabilities_.input); }
  InputProxy segmentation_person_face_instance_map() { return ProxyOf(this, face_instances_.input); }
  InputProxy segmentation_person_pet_face_body_maps() { return ProxyOf(this, face_bodies_.input); }

  OutputProxy aligned_detection_and_segmentation() { return ProxyOf(this, aligned_detection_and_segmentation_); }
  OutputProxy frame_aligned_face_detection() { return ProxyOf(this, faces_.output); }
  OutputProxy frame_aligned_mcsegmentor_class_mask() { return ProxyOf(this, classes_.output); }
  OutputProxy frame_aligned_mcsegmentor_class_probability_mask() { return ProxyOf(this, class_probabilities_.output); }
  OutputProxy frame_aligned_mcsegmentor_person_probability_mask() {
    return ProxyOf(this, person_probabilities_.output);
  }
  OutputProxy frame_aligned_mcsegmentor_skin_probability_mask() { return ProxyOf(this, skin_probabilities_.output); }
  OutputProxy frame_aligned_mcsegmentor_mcssd_detection() { return ProxyOf(this, bodies_.output); }
  OutputProxy frame_aligned_person_instance_id_mask() { return ProxyOf(this, instance_ids_.output); }
  OutputProxy frame_aligned_person_instance_probability_map() { return ProxyOf(this, instance_probabilities_.output); }
  OutputProxy frame_aligned_person_face_instance_map() { return ProxyOf(this, face_instances_.output); }
  OutputProxy frame_aligned_person_pet_face_body_maps() { return ProxyOf(this, face_bodies_.output); }

  std::string GetClassName() const override { return "ThreeARequestNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  using Aligned = AlignedDetectionAndSegmentation;

  // An input that is passed on, and its place in the bundle.
  template <typename T>
  struct AlignedPorts {
    TypedInputPort<T> input;
    TypedOutputPort<T> output;
    std::shared_ptr<T> Aligned::* member;
  };

  struct Statistics {
    uint32_t process_input_count = 0;
    uint32_t dropped_request_count = 0;
  };

  template <typename T>
  AlignedPorts<T> MakeAlignedPorts(const char* input, const char* output, std::shared_ptr<T> Aligned::* member);
  void AddRequestGroup(const SchedulingParams& scheduling);
  void AddAlignmentGroup(const SchedulingParams& scheduling);

  Status StartImpl() override;
  Status StopImpl() override;

  Status ProcessRequest(NodeRun& run);
  ThreeARequestHead MakeHead(const RequestPayload& request, int64_t frame_number) const;
  // Whether it has changed since the last call, so once a request.
  bool UpdateTargetFpsRange(const CameraMetadata& settings);
  rezaz_api::StreamMode ChooseStreamMode(const RequestPayload& request) const;
  DataSpace ChooseReferenceDataSpace(const RequestPayload& request, rezaz_api::StreamMode stream_mode) const;
  RegionMapping MakeMapping(const std::optional<RectF>& crop_region, const std::optional<RectF>& eis_window) const;
  void SendCrops(NodeRun& run, const std::optional<RectF>& crop_region, const std::optional<EisCropRoi>& eis_crop);

  Status ProcessFrameAlignment(NodeRun& run);

  const InputSpec input_spec_;
  const GraphConfiguration graph_configuration_;
  const Rect active_array_;
  const std::optional<rezaz_api::StreamMode> stream_mode_override_;
  const bool enable_color_space_logs_;
  Deferrable<SensorModeSummary> sensor_mode_;

  RequestInputPort request_;
  InputPort power_mode_;
  TypedInputPort<EisResult> crop_roi_input_;
  TypedInputPort<SensorProperties> sensor_properties_;
  TypedOutputPort<AeRequest> ae_request_{"ae_request", request_};
  TypedOutputPort<AfRequest> af_request_{"af_request", request_};
  TypedOutputPort<AwbRequest> awb_request_{"awb_request", request_};
  TypedOutputPort<AsdRequest> asd_request_{"asd_request", request_};
  TypedOutputPort<FlickerProcessingRequest> flicker_processing_request_{"flicker_processing_request", request_};
  TypedOutputPort<CropRoi> crop_roi_{"crop_roi", request_};
  TypedOutputPort<CropRoi> crop_roi_af_{"crop_roi_af", request_};
  TypedOutputPort<CropRoi> crop_roi_tracked_{"crop_roi_tracked", request_};
  TypedOutputPort<ThrottleControl> throttle_control_{"throttle_control", request_};
  TypedOutputPort<CropRoi> eis_crop_roi_with_margin_{"eis_crop_roi_with_margin", request_};

  RequestInputPort alignment_request_;
  TypedInputPort<ShutterNotification> shutter_notification_{"shutter_notification"};
  TypedInputPort<Image> segmentation_mask_;
  TypedInputPort<SegmentationMaskView> filtered_person_probability_mask_{"filtered_person_probability_mask"};
  AlignedPorts<rezaz_api::FaceDetectData> faces_;
  AlignedPorts<SegmentationMaskView> classes_;
  AlignedPorts<SegmentationMaskView> class_probabilities_;
  AlignedPorts<SegmentationMaskView> person_probabilities_;
  AlignedPorts<SegmentationMaskView> skin_probabilities_;
  AlignedPorts<McssdDetectionResult> bodies_;
  AlignedPorts<SegmentationMaskView> instance_ids_;
  AlignedPorts<InstanceIdProbabilityMap> instance_probabilities_;
  AlignedPorts<FaceInstanceIdMap> face_instances_;
  AlignedPorts<HumanPetFaceBodyIdMaps> face_bodies_;
  TypedOutputPort<Aligned> aligned_detection_and_segmentation_{"aligned_detection_and_segmentation",
                                                               alignment_request_};

  // Of the request group.
  EffectivePowerMode current_power_mode_;
  ThreeAThrottler throttler_;
  std::optional<rezaz_api::Range<int32_t>> last_target_fps_range_;
  Statistics statistics_;
};

}  // namespace rezaz
