// Tells apart what a camera sees: people, pets, skin, sky, and who is who among them. For devices with an algorithm for
// that, of which there is none yet: graphs make a SegmentationNode, which only marks people. The outputs are sent
// before they are filled.
//
// With `async_offload` the hardware works on one frame while the node finishes the one before. The node then feeds
// itself: connect `per_frame_io_input` to `per_frame_io_output` and `prev_segmentation_metadata` to
// `segmentation_metadata`. The same goes for `association_io`, where subjects are reported.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/algo/data_types/segmentation_mask_view.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/fd_event_relay/fd_event_relay_controller.h"
#include "rezaz/controllers/multi_class_segmentation/multi_class_segmentation_controller.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/core/segmentation/segmentation_steps.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"
#include "rezaz/utils/fps_throttler.h"

namespace rezaz {

class DeviceContext;

struct MultiClassSegmentationNodeOptions {
  // Whether faces, bodies and instances are brought together.
  bool reports_subjects() const { return instance_outputs && (association_metadata_output || subject_list_output); }

  // What is made, beyond the class masks.
  bool multi_class_outputs = false;  // skin, filtered person, detected bodies
  bool instance_outputs = false;
  bool stage_detection_output = false;       // needs `multi_class_outputs`
  bool saliency_output = false;              // needs `instance_outputs`
  bool association_metadata_output = false;  // needs `instance_outputs`
  bool subject_list_output = false;          // needs `instance_outputs`

  SegmentationLimits limits;
  bool wide_input = false;  // the image is 16:9, though the model works in 4:3
  bool rgb_two_frames = false;
  bool async_offload = false;         // needs `instance_outputs`
  bool reuse_cached_outputs = false;  // for frames that the power throttle has no model run for
  bool bypass_model = false;          // all outputs come, but with nothing in them
  bool print_masks = false;
  int32_t window_skip = 1;  // frames that share one result; the others have none
  float nominal_rate = 30;  // results a second, unless throttled
  ThreadConfig thread_config = {Priority::kHigh, CpuAffinity::kBigCore};
};

class MultiClassSegmentationNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<MultiClassSegmentationController> segmentation;
    std::shared_ptr<FdEventRelayController> fd_event_relay;
    std::shared_ptr<PowerThrottleController> power_throttle;
  };

  static StatusOr<std::shared_ptr<MultiClassSegmentationNode>> Make(std::string_view name,
                                                                    const DeviceContext& device_context,
                                                                    std::shared_ptr<Allocator> allocator,
                                                                    const MultiClassSegmentationNodeOptions& options,
                                                                    const CameraId& camera_id);
  MultiClassSegmentationNode(std::string_view name, Controllers controllers, std::shared_ptr<Allocator> allocator,
                             const MultiClassSegmentationNodeOptions& options, const CameraId& camera_id);
  ~MultiClassSegmentationNode() override;

  // To be assigned before the start.
  Deferrable<Size>& active_array_size() { return active_array_size_; }

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy rgb_image() { return ProxyOf(this, rgb_image_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }
  InputProxy prev_segmentation_metadata() { return ProxyOf(this, prev_segmentation_metadata_); }
  InputProxy per_frame_io_input() { return ProxyOf(this, per_frame_io_input_); }
  InputProxy association_io_input() { return ProxyOf(this, association_io_input_); }
  InputProxy face_detection_for_association() { return ProxyOf(this, face_detection_for_association_); }

  OutputProxy segmentation_mask() { return ProxyOf(this, segmentation_mask_); }
  OutputProxy segmentation_metadata() { return ProxyOf(this, segmentation_metadata_); }
  OutputProxy class_mask() { return ProxyOf(this, class_mask_); }
  OutputProxy class_probability_mask() { return ProxyOf(this, class_probability_mask_); }
  OutputProxy person_probability_mask() { return ProxyOf(this, person_probability_mask_); }
  OutputProxy skin_probability_mask() { return ProxyOf(this, skin_probability_mask_); }
  OutputProxy filtered_person_probability_mask() { return ProxyOf(this, filtered_person_probability_mask_); }
  OutputProxy mcssd_detection_result() { return ProxyOf(this, mcssd_detection_result_); }
  OutputProxy stage_detection_probability() { return ProxyOf(this, stage_detection_probability_); }
  OutputProxy instance_id_mask() { return ProxyOf(this, instance_id_mask_); }
  OutputProxy instance_id_probability_map() { return ProxyOf(this, instance_id_probability_map_); }
  OutputProxy face_catmap() { return ProxyOf(this, face_catmap_); }
  OutputProxy saliency_data() { return ProxyOf(this, saliency_data_); }
  OutputProxy per_frame_io_output() { return ProxyOf(this, per_frame_io_output_); }
  OutputProxy association_io_output() { return ProxyOf(this, association_io_output_); }
  OutputProxy human_pet_face_body_id_maps() { return ProxyOf(this, human_pet_face_body_id_maps_); }
  OutputProxy face_instance_id_map() { return ProxyOf(this, face_instance_id_map_); }
  OutputProxy subject_list() { return ProxyOf(this, subject_list_); }
  OutputProxy association_metadata() { return ProxyOf(this, association_metadata_); }

  std::string GetClassName() const override { return "MultiClassSegmentationNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  using MaskPort = TypedOutputPort<SegmentationMaskView>;
  struct ImageOutput;  // how an image comes about, and where it goes
  static const ImageOutput kImageOutputs[];

  struct Pictures {
    std::shared_ptr<Image> current;
    std::shared_ptr<Image> previous;  // may be null
  };

  void DeclareGroups();

  // The steps of a frame. Without pictures it is left out.
  std::optional<Pictures> ChoosePictures(const NodeRun& run);
  void LimitRate(float fps);
  StatusOr<std::shared_ptr<PerFrameIo>> MakeOutputs(const NodeRun& run, const Image& image);
  Status AllocateOutputs(const NodeRun& run, const Image& image, SegmentationOutputs& outputs);
  StatusOr<std::shared_ptr<PerFrameIo>> StartFrame(const NodeRun& run, const Pictures& pictures);
  Status SendOutputs(NodeRun& run, const SegmentationOutputs& outputs);
  MultiClassRunRequest MakeRunRequest(const Pictures& pictures) const;
  Status StampSaliency(const NodeRun& run, const Image& image, const SegmentationOutputs& outputs) const;
  Status Conclude(NodeRun& run, const PerFrameIo& io, const Status& outcome);

  // What the groups do.
  Status Segment(NodeRun& run);
  Status RunModel(const NodeRun& run, const Pictures& pictures, const SegmentationOutputs& outputs);
  Status Offload(NodeRun& run);
  StatusOr<std::shared_ptr<PerFrameIo>> StartOffload(const NodeRun& run, const Pictures& pictures);
  Status SubmitToHardware(const NodeRun& run, const Pictures& pictures, PerFrameIo& io);
  Status FinishOffload(NodeRun& run);
  Status Associate(NodeRun& run);
  std::shared_ptr<SubjectAssociation> GetAssociation(const NodeRun& run, const AssociationInput& input);

  Status Drop(const Status& reason = OkStatus());  // gives the reason back
  void CountFrame(bool dropped);
  void Print(const SegmentationOutputs& outputs) const;

  const MultiClassSegmentationNodeOptions options_;
  const CameraId camera_id_;
  const Controllers controllers_;
  const bool instance_post_processing_;
  const bool reduced_map_set_;  // the algorithm's own maps are not kept

  EffectivePowerMode power_mode_;
  std::shared_ptr<MultiClassSegmentationContext> context_;  // while started
  Deferrable<Size> active_array_size_{"active_array_size"};

  Mutex state_mutex_;
  // Once the power throttle has asked for fewer results than usual.
  std::optional<FpsThrottler> segmentation_throttler_ ABSL_GUARDED_BY(state_mutex_);
  std::optional<FpsThrottler> association_throttler_ ABSL_GUARDED_BY(state_mutex_);
  // Of the last frame that was not left to them.
  std::optional<SegmentationOutputs> cached_outputs_ ABSL_GUARDED_BY(state_mutex_);
  std::shared_ptr<SubjectAssociation> cached_association_ ABSL_GUARDED_BY(state_mutex_);

  // Also orders what is given to the hardware against flushes.
  Mutex flush_mutex_;
  int64_t flush_mark_ ABSL_GUARDED_BY(flush_mutex_) = -1;  // frames up to this one are not offloaded

  RequestInputPort request_;
  TypedInputPort<Image> rgb_image_;
  InputPort dpm_mode_;
  TypedInputPort<ShutterNotification> shutter_notification_;
  TypedInputPort<SharedMetadataSource> prev_segmentation_metadata_;
  TypedInputPort<PerFrameIo> per_frame_io_input_;
  TypedInputPort<AssociationIo> association_io_input_;
  TypedInputPort<rezaz_api::FaceDetectData> face_detection_for_association_;

  TypedOutputPort<Image> segmentation_mask_;
  TypedOutputPort<SharedMetadataSource> segmentation_metadata_{"segmentation_metadata", request_};
  MaskPort class_mask_{"class_mask", request_};
  MaskPort class_probability_mask_{"class_probability_mask", request_};
  MaskPort person_probability_mask_{"person_probability_mask", request_};
  MaskPort skin_probability_mask_{"skin_probability_mask", request_};
  MaskPort filtered_person_probability_mask_{"filtered_person_probability_mask", request_};
  MaskPort instance_id_mask_{"instance_id_mask", request_};
  MaskPort face_catmap_{"face_catmap", request_};
  TypedOutputPort<McssdDetectionResult> mcssd_detection_result_{"mcssd_detection_result", request_};
  TypedOutputPort<StageDetectionProbability> stage_detection_probability_{"stage_detection_probability", request_};
  TypedOutputPort<InstanceIdProbabilityMap> instance_id_probability_map_{"instance_id_probability_map", request_};
  TypedOutputPort<SaliencyData> saliency_data_{"saliency_data", request_};
  TypedOutputPort<PerFrameIo> per_frame_io_output_{"per_frame_io", request_};
  TypedOutputPort<AssociationIo> association_io_output_{"association_io", request_};
  TypedOutputPort<HumanPetFaceBodyIdMaps> human_pet_face_body_id_maps_{"human_pet_face_body_id_maps", request_};
  TypedOutputPort<FaceInstanceIdMap> face_instance_id_map_{"face_instance_id_map", request_};
  TypedOutputPort<SubjectList> subject_list_{"subject_list", request_};
  TypedOutputPort<SharedMetadataSource> association_metadata_{"association_metadata", request_};
};

}  // namespace rezaz
