// Drives the flash from the capture requests, and says what it did: in each result, to exposure before it decides, and
// to both algorithms for the frame that they measure.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/flash_state.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/flash/flash_decider.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class DeviceContext;

struct FlashNodeSpec {
  CameraId camera_id;
  // Exactly one of these two: the second for an exposure algorithm that decides about the flash itself.
  bool enable_exposure_config_input = false;
  bool enable_ae_frame_data_input = true;
  int32_t batch_size = 1;
  bool strobe_controlled_flash_enabled = false;  // the sensor fires the flash, and requests have no say

  // No graph of this program sets this.
  bool enable_torch_query = true;
};

// A flash that refuses a command costs no request: that is logged, and tried again with the next.
class FlashNode : public Node {
 public:
  static StatusOr<std::shared_ptr<FlashNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                   FlashNodeSpec spec);
  FlashNode(std::string_view name, std::shared_ptr<FlashController> controller, const FlashNodeSpec& spec);

  // Must be assigned before the start.
  Deferrable<rezaz_api::SensorModeInfo>& sensor_mode() { return sensor_mode_; }

  InputProxy flash_state_query_request_input() { return ProxyOf(this, state_request_); }
  OutputProxy real_time_flash_device_state() { return ProxyOf(this, device_state_); }

  InputProxy flash_control_request_input() { return ProxyOf(this, control_request_); }
  InputProxy exposure_config() { return ProxyOf(this, exposure_config_); }
  InputProxy ae_frame_data() { return ProxyOf(this, ae_frame_data_); }
  InputProxy shutter_notification() { return ProxyOf(this, previous_shutter_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  OutputProxy response_metadata() { return ProxyOf(this, response_metadata_); }
  OutputProxy synced_flash_state() { return ProxyOf(this, synced_flash_state_); }

  InputProxy torch_query_shutter_notification() { return ProxyOf(this, torch_shutter_); }
  InputProxy torch_query_exposure_stats() { return ProxyOf(this, torch_exposure_stats_); }
  OutputProxy torch_applied_result() { return ProxyOf(this, torch_applied_result_); }

  std::string GetClassName() const override { return "FlashNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  void ReportDeviceState(NodeRun& run);
  void RefreshCaps();
  void ControlFlash(NodeRun& run);
  void Decide(const NodeRun& run, const CameraMetadata& settings) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // Null: without waiting for a frame.
  void Apply(const SensorProperties* frame = nullptr) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ReportTorch(NodeRun& run);

  // UNAVAILABLE when the device does not answer.
  uint32_t ReadState();
  // What burns, or is about to, is the pulse of another request, which ends with its own frame.
  bool IsForAnotherFrame() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void AddLevels(bool is_driver, CameraMetadata& result) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const FlashNodeSpec spec_;
  const std::shared_ptr<FlashController> controller_;
  Deferrable<rezaz_api::SensorModeInfo> sensor_mode_;

  RequestInputPort state_request_;
  RequestInputPort control_request_;
  TypedInputPort<ExposureConfig> exposure_config_;
  TypedInputPort<AeFrameData> ae_frame_data_;
  TypedInputPort<ShutterNotification> previous_shutter_;  // not read: no earlier frame must get this one's light
  TypedInputPort<SensorProperties> sensor_properties_;    // tells when the request's own frame is due
  TypedInputPort<ShutterNotification> torch_shutter_;
  TypedInputPort<ExposureStats> torch_exposure_stats_;  // not read: the frame must be over
  TypedOutputPort<SharedMetadataSource> response_metadata_{"response_metadata", state_request_};
  TypedOutputPort<RealTimeFlashDeviceState> device_state_{"real_time_flash_device_state", state_request_};
  TypedOutputPort<FlashState> synced_flash_state_{"synced_flash_state", state_request_};
  TypedOutputPort<TorchAppliedResult> torch_applied_result_{"torch_applied_result", state_request_};

  Mutex mutex_;  // a flush comes from another thread
  FlashDecider decider_ ABSL_GUARDED_BY(mutex_);
  int64_t last_flushed_frame_number_ ABSL_GUARDED_BY(mutex_) = -1;
  bool powered_ = false;
  float max_flash_current_;  // mA, what exposure may ask for
  float max_torch_current_;  // mA, what exposure may ask for
  std::optional<int64_t> caps_read_at_ns_;
};

}  // namespace rezaz
