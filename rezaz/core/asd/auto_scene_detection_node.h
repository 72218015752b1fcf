// Classifies the scene that a camera sees, for exposure, white balance and tone mapping. The results are sent before
// the detection, so their readers wait no longer than they must.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/controllers/auto_scene_detection_controller.h"
#include "rezaz/api/thread/fenced_optional.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/stage_detection_probability.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/data_types/three_a_requests.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/core/node_utils/side_sensors.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class CalibrationDataController;
class DeviceContext;
class ModelSpecificDataController;

struct AutoSceneDetectionNodeSpec {
  // Optional inputs.
  bool use_dpm_mode = false;
  bool use_sensor_properties = false;
  bool use_shutter_notification = false;
  bool use_stats = false;  // without them the algorithm sees no frames
  bool use_ae_data = false;
  bool use_face_detection = false;
  bool use_yuv_image = false;
  bool use_be_yuv_image = false;
  bool use_rgb_image = false;

  bool produce_didoroviz_result = false;
  bool write_scene_scores_metadata = false;
  bool bypass = false;  // nothing is detected

  int32_t input_delay = 0;  // runs by which the statistics are older than the request

  // No graph of this program sets these.
  bool use_segmenter_masks = false;  // if the algorithm takes them
  bool use_stage_probability = false;
  bool produce_corvane_result = false;
  int32_t stats_input_window_size = 1;  // frames that the algorithm sees at once
  int32_t frame_skip = 1;               // frames that one run answers
};

class AutoSceneDetectionNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<AutoSceneDetectionController> scene_detection;
    std::shared_ptr<ModelSpecificDataController> model_specific_data;
    std::shared_ptr<CalibrationDataController> calibration_data;
  };

  static StatusOr<std::shared_ptr<AutoSceneDetectionNode>> Make(std::string_view name,
                                                                const DeviceContext& device_context,
                                                                const AutoSceneDetectionNodeSpec& spec,
                                                                const CameraId& camera_id);
  AutoSceneDetectionNode(std::string_view name, Controllers controllers, std::unique_ptr<SideSensors> side_sensors,
                         const AutoSceneDetectionNodeSpec& spec, const CameraId& camera_id);
  ~AutoSceneDetectionNode() override;

  // To be assigned before the start; the last only with such images.
  Deferrable<rezaz_api::SensorModeInfo>& sensor_mode() { return sensor_mode_; }
  Deferrable<Size>& scaled_yuv_image_size() { return scaled_yuv_image_size_; }
  Deferrable<Size>& scaled_rgb_image_size() { return scaled_rgb_image_size_; }

  InputProxy request() { return {this, &request_}; }
  InputProxy throttle_control() { return {this, &throttle_control_}; }
  InputProxy crop_roi() { return {this, &crop_roi_}; }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }
  InputProxy stats() { return ProxyOf(this, stats_); }
  InputProxy ae_data() { return ProxyOf(this, ae_data_); }
  InputProxy face_detection() { return ProxyOf(this, face_detection_); }
  InputProxy yuv_image() { return ProxyOf(this, yuv_image_); }
  InputProxy be_yuv_image() { return ProxyOf(this, be_yuv_image_); }
  InputProxy rgb_image() { return ProxyOf(this, rgb_image_); }
  InputProxy mcsegmenter_class_mask() { return ProxyOf(this, mcsegmenter_class_mask_); }
  InputProxy mcsegmenter_class_probability_mask() { return ProxyOf(this, mcsegmenter_class_probability_mask_); }
  InputProxy mcsegmenter_person_probability_mask() { return ProxyOf(this, mcsegmenter_person_probability_mask_); }
  InputProxy mlb_stage_probability() { return ProxyOf(this, mlb_stage_probability_); }
  OutputProxy scene_detect_data() { return {this, &scene_detect_data_}; }
  OutputProxy stage_detection_result() { return {this, &stage_detection_result_}; }
  OutputProxy didoroviz_result() { return ProxyOf(this, didoroviz_result_); }
  OutputProxy corvane_result() { return ProxyOf(this, corvane_result_); }
  OutputProxy metadata() { return {this, &metadata_}; }

  std::string GetClassName() const override { return "AutoSceneDetectionNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& flush_marks) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  struct Outputs;

  std::vector<InputPort*> GetEnabledInputs();
  StatusOr<AsdResult> Detect(const NodeRun& run, const AsdRequest& request, std::span<CameraMetadata* const> metadata);
  AsdControllerInput AssembleInput(const NodeRun& run, const AsdRequest& request);
  void Log(const AsdResult& result) const;

  const AutoSceneDetectionNodeSpec spec_;
  const CameraId camera_id_;
  const Controllers controllers_;
  const std::unique_ptr<SideSensors> side_sensors_;
  const bool logs_results_;

  EffectivePowerMode power_mode_;
  Mutex mutex_;  // a flush comes while a frame is processed
  std::unique_ptr<AutoSceneDetectionContext> context_ ABSL_GUARDED_BY(mutex_);

  Deferrable<rezaz_api::SensorModeInfo> sensor_mode_{"sensor_mode"};
  Deferrable<Size> scaled_yuv_image_size_{"scaled_yuv_image_size"};
  Deferrable<Size> scaled_rgb_image_size_{"scaled_rgb_image_size"};

  TypedInputPort<AsdRequest> request_;
  InputPort dpm_mode_;
  TypedInputPort<ThrottleControl> throttle_control_;
  TypedInputPort<SensorProperties> sensor_properties_;
  TypedInputPort<ShutterNotification> shutter_notification_;
  TypedInputPort<ExposureStats> stats_;
  TypedInputPort<AeFrameData> ae_data_;
  TypedInputPort<rezaz_api::FaceDetectData> face_detection_;
  TypedInputPort<Image> yuv_image_;
  TypedInputPort<Image> be_yuv_image_;
  TypedInputPort<Image> rgb_image_;
  TypedInputPort<CropRoi> crop_roi_;
  TypedInputPort<SegmentationMaskView> mcsegmenter_class_mask_;
  TypedInputPort<SegmentationMaskView> mcsegmenter_class_probability_mask_;
  TypedInputPort<SegmentationMaskView> mcsegmenter_person_probability_mask_;
  TypedInputPort<StageDetectionProbability> mlb_stage_probability_;
  TypedOutputPort<FencedPayload<SceneDetectData>> scene_detect_data_{"scene_detect_data", request_};
  TypedOutputPort<FencedPayload<StageDetectionResult>> stage_detection_result_{"stage_detection_result", request_};
  TypedOutputPort<FencedPayload<DidorovizResult>> didoroviz_result_{"didoroviz_result", request_};
  TypedOutputPort<FencedPayload<CorvaneResult>> corvane_result_{"corvane_result", request_};
  TypedOutputPort<SharedMetadataSource> metadata_{"metadata", request_};
};

}  // namespace rezaz
