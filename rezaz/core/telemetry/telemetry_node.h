// Gathers what focus, exposure and the detections report during one camera's session, and at the stop sends that, with
// the analyzer's figures, to the telemetry controller. It has no outputs.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/core/data_types/subject_list.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class AlgorithmTelemeter;
class AutoExposureController;
class AutoFocusController;
class DeviceContext;
class MLBedrockTelemeter;
class TelemetryController;

struct TelemetryNodeOptions {
  CameraId camera_id;
  uint32_t session_mode = 0;  // 1: the first-party application
  int32_t frame_batch_size = 1;
  bool af_telemetry_enabled = false;    // only where the controller has telemetry
  bool ae_telemetry_enabled = false;    // only where the controller has telemetry
  bool face_detection_enabled = false;  // needs ml_telemetry_enabled
  bool ml_telemetry_enabled = false;
  int32_t dma_cost_divisor = 0;  // the cameras that share the memory of the allocation experiment; 0: no experiment

  // No graph of this program sets this.
  bool subject_list_enabled = false;  // needs ml_telemetry_enabled
};

// A port that is in no group has a disabled proxy: connect them all.
class TelemetryNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<TelemetryController> telemetry;
    std::shared_ptr<AutoFocusController> focus;        // null: no telemetry of it
    std::shared_ptr<AutoExposureController> exposure;  // null: no telemetry of it
  };

  // `allocator` serves the allocation experiment, and may be null.
  static StatusOr<std::shared_ptr<TelemetryNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                       const TelemetryNodeOptions& options,
                                                       std::shared_ptr<Allocator> allocator);

  TelemetryNode(std::string_view name, Controllers controllers, const TelemetryNodeOptions& options,
                std::shared_ptr<Allocator> allocator);
  ~TelemetryNode() override;

  // Must be assigned before the start.
  Deferrable<Size>& active_array_size() { return active_array_size_; }

  InputProxy request() { return ProxyOf(this, request_); }  // only of a node that has no other input
  InputProxy af_telemetry() { return ProxyOf(this, af_telemetry_); }
  InputProxy ae_telemetry() { return ProxyOf(this, ae_telemetry_); }
  InputProxy ml_bedrock_request() { return ProxyOf(this, ml_bedrock_request_); }
  InputProxy face_detection() { return ProxyOf(this, face_detection_); }
  InputProxy subject_list() { return ProxyOf(this, subject_list_); }

  std::string GetClassName() const override { return "TelemetryNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  void RecordAlgorithm(const InputFrameMap& inputs, const TypedInputPort<TelemetryData>& port,
                       AlgorithmTelemeter& telemeter) const;
  void RecordDetections(const InputFrameMap& inputs);
  void LogDrop(const NodeRun& run) const;

  void ReportAnalyzerStats() const;
  void ReportTelemeters() const;

  const TelemetryNodeOptions options_;
  const Controllers controllers_;
  Deferrable<Size> active_array_size_;

  RequestInputPort request_;
  TypedInputPort<TelemetryData> af_telemetry_;
  TypedInputPort<TelemetryData> ae_telemetry_;
  RequestInputPort ml_bedrock_request_;
  TypedInputPort<rezaz_api::FaceDetectData> face_detection_;
  TypedInputPort<SubjectList> subject_list_;

  // From the start to the stop, each where it is enabled.
  std::unique_ptr<AlgorithmTelemeter> af_telemeter_;
  std::unique_ptr<AlgorithmTelemeter> ae_telemeter_;
  std::unique_ptr<MLBedrockTelemeter> ml_telemeter_;
  std::vector<std::shared_ptr<Buffer>> experiment_buffers_;
};

}  // namespace rezaz
