// Turns what the sensor's phase-detection pixels see into defocus, for autofocus. Sensors that send two views are
// served twice: from the statistics engine's sums, at once, and from the images, some frames later. Those that compute
// the phase themselves are served from what they send.
//
// A result is sent before it is computed. Of a batch only the first usable frame gets one.
#pragma once

#include <memory>
#include <optional>
#include <ostream>
#include <string_view>
#include <vector>

#include "rezaz/api/algo/data_types/aligned_detection_and_segmentation.h"
#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/controllers/phase_detection/phase_detection_controller.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/data_types/three_a_requests.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class ActuatorController;
class CalibrationDataController;
class DeviceContext;

enum class PhaseDetectionInputType : uint32_t { kInvalid = 0, kDual = 1, kQuad = 2, kSparse = 3 };

std::ostream& operator<<(std::ostream& os, PhaseDetectionInputType type);

struct PhaseDetectionNodeSpec {
  CameraId camera_id;
  PhaseDetectionInputType input_type = PhaseDetectionInputType::kInvalid;
  rezaz_api::SensorModeInfo sensor_mode;
  rezaz_api::SensorStaticProperties sensor;
  HalPixelFormat raw_format = HalPixelFormat::RAW10;  // of the phase-detection images
  int32_t batch_size = 1;                             // 1 for a sparse sensor
  int32_t sensor_pipeline_delay = 1;                  // batches; at least 1
  uint32_t thessa_capability = 1;
  DumpOptions dump_options;

  bool enable_software_pd = false;                      // only for two views
  bool use_face_detection = false;                      // only for two views
  bool use_aligned_detection_and_segmentation = false;  // only for two views
  bool use_hardware_raw_input = false;
  bool enable_zarez_pipeline = false;     // in steps
  bool force_hfr_software_pd_on = false;  // dumps batches too

  // No graph of this program sets this.
  bool use_sparse_cropped_raw_input = false;
};

class PhaseDetectionNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<PhaseDetectionController> phase_detection;
    std::shared_ptr<CalibrationDataController> calibration_data;
    std::shared_ptr<ActuatorController> actuator;
  };

  // NotFound without one of those controllers.
  static StatusOr<std::shared_ptr<PhaseDetectionNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                            const PhaseDetectionNodeSpec& spec);
  PhaseDetectionNode(std::string_view name, Controllers controllers, const PhaseDetectionNodeSpec& spec);
  ~PhaseDetectionNode() override;

  // In software; the images and what belongs to them are those of an earlier frame.
  InputProxy software_pd_request() { return ProxyOf(this, software_.request); }
  InputProxy software_pd_ae_data() { return ProxyOf(this, software_.ae_data); }
  InputProxy software_pd_exposure_config() { return ProxyOf(this, software_.exposure_config); }
  InputProxy software_pd_shutter() { return ProxyOf(this, software_.shutter); }
  InputProxy software_pd_stats() { return ProxyOf(this, software_stats_); }
  InputProxy software_pd_config() { return ProxyOf(this, software_config_); }
  InputProxy software_pd_af_data() { return ProxyOf(this, software_af_data_); }
  InputProxy software_pd_af_request() { return ProxyOf(this, software_af_request_); }
  InputProxy software_pd_horizontal_raw_buf() { return ProxyOf(this, horizontal_raw_); }
  InputProxy software_pd_vertical_raw_buf() { return ProxyOf(this, vertical_raw_); }
  InputProxy software_pd_face_detect_data() { return ProxyOf(this, faces_); }
  InputProxy software_pd_af_aligned_detection_and_segmentation() { return ProxyOf(this, aligned_); }
  OutputProxy software_pd_data() { return ProxyOf(this, software_pd_data_); }

  // From the statistics engine.
  InputProxy hardware_pd_request() { return ProxyOf(this, hardware_.request); }
  InputProxy hardware_pd_ae_data() { return ProxyOf(this, hardware_.ae_data); }
  InputProxy hardware_pd_exposure_config() { return ProxyOf(this, hardware_.exposure_config); }
  InputProxy hardware_pd_shutter() { return ProxyOf(this, hardware_.shutter); }
  InputProxy hardware_pd_stats() { return ProxyOf(this, hardware_stats_); }
  InputProxy hardware_pd_config() { return ProxyOf(this, hardware_config_); }
  InputProxy hardware_pd_raw_buf() { return ProxyOf(this, hardware_raw_); }
  OutputProxy hardware_pd_data() { return ProxyOf(this, hardware_pd_data_); }

  // From a sparse sensor.
  InputProxy sparse_pd_request() { return ProxyOf(this, sparse_.request); }
  InputProxy sparse_pd_ae_data() { return ProxyOf(this, sparse_.ae_data); }
  InputProxy sparse_pd_ae_exposure_config() { return ProxyOf(this, sparse_.exposure_config); }
  InputProxy sparse_pd_shutter() { return ProxyOf(this, sparse_.shutter); }
  InputProxy sparse_pd_config() { return ProxyOf(this, sparse_config_); }
  InputProxy sparse_pd_raw_buffer() { return ProxyOf(this, sparse_raw_); }
  InputProxy sparse_pd_cropped_raw_bayer_buffer() { return ProxyOf(this, cropped_bayer_); }
  OutputProxy sparse_pd_data() { return ProxyOf(this, sparse_pd_data_); }

  InputProxy pd_dump_raw_buffer() { return ProxyOf(this, dump_raw_); }
  InputProxy pd_dump_raw_shutter() { return ProxyOf(this, dump_shutter_); }
  InputProxy pd_dump_raw_ae_data() { return ProxyOf(this, dump_ae_data_); }
  InputProxy pd_dump_raw_swpd_config() { return ProxyOf(this, dump_config_); }
  OutputProxy phase_detection_node_pd_raw_dump_data() { return ProxyOf(this, dump_data_); }

  // A standby comes after the node's own results up to it, which are connected back.
  InputProxy phase_detection_dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy dpm_software_fullframe_pd_readiness() { return ProxyOf(this, software_ready_); }
  InputProxy dpm_hardware_fullframe_pd_readiness() { return ProxyOf(this, hardware_ready_); }
  InputProxy dpm_sparse_pd_readiness() { return ProxyOf(this, sparse_ready_); }

  std::string GetClassName() const override { return "PhaseDetectionNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  using Process = Status (PhaseDetectionNode::*)(NodeRun&);

  struct Group {
    std::string_view name;
    const InputPort* numbering;
    Process process;
  };

  // What each way of phase detection needs of a frame.
  struct FrameInputs {
    FrameInputs(std::string_view prefix, const WindowParams& now, const WindowParams& measured,
                std::string_view exposure_config = "_exposure_config");

    RequestInputPort request;
    TypedInputPort<AeFrameData> ae_data;
    TypedInputPort<ExposureConfig> exposure_config;
    TypedInputPort<ShutterNotification> shutter;
  };

  void AddGroup(std::string_view name, Process process, const InputPort& numbering,
                const std::vector<InputPort*>& inputs, const std::vector<OutputPort*>& outputs,
                const SchedulingParams& scheduling, std::optional<uint8_t> metric = std::nullopt);
  void AddDumpGroup();
  StatusOr<PhaseDetectionSpec> MakeControllerSpec() const;
  Status StartImpl() override;
  Status StopImpl() override;

  Status ProcessSoftware(NodeRun& run);
  Status ProcessHardware(NodeRun& run);
  Status ProcessSparse(NodeRun& run);
  Status UpdatePowerMode(NodeRun& run);
  Status DumpRawImage(NodeRun& run);

  // Nothing when the frame cannot be used.
  std::optional<PerFrameInfo> Describe(const NodeRun& run, const FrameInputs& inputs, int32_t index) const;
  std::optional<ActuatorPosition> GetLensPosition(const ShutterNotification& shutter) const;
  std::optional<SoftwarePdRequest> GatherSoftwareRequest(const NodeRun& run, int32_t index) const;
  std::optional<rezaz_api::PdafRoi> FindFaceRoi(const NodeRun& run, const rezaz_api::SwPdafSettings& config,
                                                int32_t index) const;
  PdResultsOr RunSoftwareSteps(const SoftwarePdRequest& request);
  PdResultsOr RunHardwareSteps(const HardwarePdSettings& settings);

  const PhaseDetectionNodeSpec spec_;
  const Controllers controllers_;
  const bool is_sparse_;
  const bool is_synchronised_;  // the sparse results come with their exposure
  const bool bypass_sparse_pd_;
  const bool log_enabled_;
  const bool force_default_config_;
  const WindowParams batch_;
  const WindowParams delayed_batch_;  // the frames that are measured when the batch is asked for
  std::vector<Group> groups_;

  FrameInputs software_;
  TypedInputPort<PdafStats> software_stats_{"software_pd_stats", delayed_batch_};
  TypedInputPort<rezaz_api::SwPdafSettings> software_config_{"software_pd_config", batch_};
  TypedInputPort<AfFrameData> software_af_data_{"software_pd_af_data", batch_};
  TypedInputPort<AfRequest> software_af_request_{"software_pd_af_request", delayed_batch_};
  TypedInputPort<Image> horizontal_raw_{"software_pd_horizontal_raw_buf", delayed_batch_};
  TypedInputPort<Image> vertical_raw_{"software_pd_vertical_raw_buf", delayed_batch_};
  TypedInputPort<rezaz_api::FaceDetectData> faces_;
  TypedInputPort<AlignedDetectionAndSegmentation> aligned_{"software_pd_af_aligned_detection_and_segmentation", batch_};

  FrameInputs hardware_{"hardware_pd", batch_, batch_};
  TypedInputPort<PdafStats> hardware_stats_{"hardware_pd_stats", batch_};
  TypedInputPort<rezaz_api::PdafStatsConfig> hardware_config_{"hardware_pd_config", batch_};
  TypedInputPort<Image> hardware_raw_{"hardware_pd_raw_buf", batch_};

  FrameInputs sparse_{"sparse_pd", {}, {}, "_ae_exposure_config"};
  TypedInputPort<rezaz_api::SparsePdafSettings> sparse_config_{"sparse_pd_config"};
  TypedInputPort<Image> sparse_raw_{"sparse_pd_raw_buffer"};
  TypedInputPort<Image> cropped_bayer_{"sparse_pd_cropped_raw_bayer_buffer"};

  TypedInputPort<Image> dump_raw_{"pd_dump_raw_buffer"};
  TypedInputPort<ShutterNotification> dump_shutter_{"pd_dump_raw_shutter"};
  TypedInputPort<AeFrameData> dump_ae_data_{"pd_dump_raw_ae_data"};
  TypedInputPort<rezaz_api::SwPdafSettings> dump_config_{"pd_dump_raw_swpd_config"};

  InputPort dpm_mode_;
  TypedInputPort<PdafStatsPayload> sparse_ready_;
  TypedInputPort<PdafStatsPayload> software_ready_;
  TypedInputPort<PdafStatsPayload> hardware_ready_;

  TypedOutputPort<PdafStatsPayload> software_pd_data_{"software_pd_data", software_.request};
  TypedOutputPort<PdafStatsPayload> hardware_pd_data_{"hardware_pd_data", hardware_.request};
  TypedOutputPort<PdafStatsPayload> sparse_pd_data_{"sparse_pd_data", sparse_raw_};
  TypedOutputPort<CamDataDump> dump_data_{"phase_detection_node_pd_raw_dump_data", dump_raw_};

  std::unique_ptr<PhaseDetectionContext> context_;  // from the start to the stop
};

}  // namespace rezaz
