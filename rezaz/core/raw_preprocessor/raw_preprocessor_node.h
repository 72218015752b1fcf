// Has the raw frames that the camera interface announces corrected on the fly and written as RAW16 images, and reports
// boost, shading map and levels. The camera interface waits for this node to say that a window may start, which it
// does on every path.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/front_end/raw_preprocessor_controller.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/fe/common_fe.h"
#include "rezaz/core/fe/front_end_role_state.h"
#include "rezaz/core/fe/process_timing.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

struct RawPreprocessorNodeConfig {
  bool tuning_point_set_enabled = false;
  DumpOptions dump_options = {};
  bool lsc_tuning_enabled = false;  // both lens-shading inputs
  bool bypass_allowed = false;      // for requests that need no processed image
  int32_t batch_size = 1;
  bool pd_output_requested = false;  // to the statistics engine, where the sensor mode has phase detection
  bool high_speed_mode = false;
  BufferSecurity security = BufferSecurity::kNonSecure;
  uint32_t sensor_bit_depth = 10;
  rezaz_api::Range<int32_t> post_raw_sensitivity_boost_range{100, 100};  // 100 is a gain of 1
  Size preallocation_size = {};
  rezaz_api::SensorModeInfo sensor_mode = {};

  // No graph of this program sets these.
  rezaz_api::ExposureMode exposure_mode = rezaz_api::ExposureMode::kSingleExposure;
  bool signal_raw_image_fences = true;  // they have two stages
};

class RawPreprocessorNode : public Node {
 public:
  using Config = RawPreprocessorNodeConfig;

  static StatusOr<std::shared_ptr<RawPreprocessorNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                             std::shared_ptr<Allocator> allocator,
                                                             const CameraId& camera, const Config& config,
                                                             std::vector<IpConnection> input_connections = {},
                                                             std::vector<IpConnection> output_connections = {});
  RawPreprocessorNode(std::string_view name, std::shared_ptr<RawPreprocessorController> controller,
                      std::shared_ptr<PowerThrottleController> throttle, std::shared_ptr<Allocator> allocator,
                      const CameraId& camera, const Config& config, std::vector<IpConnection> input_connections,
                      std::vector<IpConnection> output_connections);

  Size processed_image_size() const { return config_.sensor_mode.output.image.size; }

  // A request for none but these streams needs no processed image. May stay unassigned.
  Deferrable<absl::flat_hash_set<int32_t>>& bypass_stream_ids() { return bypass_stream_ids_; }

  InputProxy raw_otf_image_set() { return ProxyOf(this, raw_otf_image_set_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy white_balance_config() { return ProxyOf(this, white_balance_config_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  InputProxy lsc_tuning() { return ProxyOf(this, lsc_tuning_); }
  InputProxy factored_lsc_tuning() { return ProxyOf(this, factored_lsc_tuning_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy request() { return ProxyOf(this, request_); }

  OutputProxy processed_image_set() { return ProxyOf(this, processed_image_set_); }
  OutputProxy applied_gain_set() { return ProxyOf(this, applied_gain_set_); }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }
  OutputProxy metadata() { return ProxyOf(this, metadata_); }

  std::string GetClassName() const override { return "RawPreprocessorNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  std::vector<AllocationSpec> GetAllocationSpecs(const Allocator* allocator) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  using Inputs = absl::InlinedVector<RawPreprocessorInputs, 1>;    // by exposure
  using Outputs = absl::InlinedVector<RawPreprocessorOutputs, 1>;  // by exposure

  FrameTypePattern MakeOutputPattern() const;
  StatusOr<AllocationSpec> MakeAllocationSpec(Size size, BufferCompression compression) const;

  Status ProcessWindow(NodeRun& run);
  StatusOr<Inputs> GetControllerInputsRaw(const NodeRun& run, const RawImageSet& raw_images) const;
  bool AsksForRawAlone(const RequestPayload& request) const;
  bool ShouldBypass(const NodeRun& run, const RawPreprocessorInputs& primary) const;
  void Bypass(NodeRun& run, const RawPreprocessorInputs& primary);
  Status Preprocess(NodeRun& run, const Inputs& inputs);
  StatusOr<Outputs> GetImagesToProcess(const NodeRun& run, const Inputs& inputs);
  void ReportRefusedWindow(const NodeRun& run, const Status& status, Duration allocation_time,
                           Duration controller_time) const;

  void SendImagesAndGains(NodeRun& run, const Inputs& inputs, const Outputs& outputs);
  // `applied` is null for a window that was not processed.
  void SendMetadata(NodeRun& run, const RawPreprocessorInputs& primary, const RawPreprocessorOutputs* applied);
  void SignalReadyToStart(const NodeRun& run, const Status& status) const;

  const Config config_;
  const std::shared_ptr<RawPreprocessorController> raw_preprocessor_controller_;
  const CameraId camera_;
  const std::vector<IpConnection> input_connections_;
  const std::vector<IpConnection> output_connections_;
  const HalPixelFormat processed_format_;
  const rezaz_api::Range<float> boost_gain_range_;
  Deferrable<absl::flat_hash_set<int32_t>> bypass_stream_ids_;

  const WindowParams window_ = FirstOfBatch(config_.batch_size);
  TypedInputPort<RawImageSet> raw_otf_image_set_;
  TypedInputPort<SensorProperties> sensor_properties_{"sensor_properties", window_};
  TypedInputPort<WhiteBalanceConfig> white_balance_config_{
      "white_balance_config", {.skip = config_.batch_size, .acceptable_slack = WindowParams::kAlwaysReady}};
  TypedInputPort<TuningPointSet> tuning_point_set_{"tuning_point_set", window_};
  TypedInputPort<DavadLscTuning> lsc_tuning_{"lsc_tuning", window_};
  TypedInputPort<DavadLscTuning> factored_lsc_tuning_{"factored_lsc_tuning", window_};
  InputPort dpm_mode_{"dpm_mode", MakePowerModePattern(), window_};
  RequestInputPort request_;

  TypedOutputPort<RawImageSet> processed_image_set_{"processed_image_set", raw_otf_image_set_, MakeOutputPattern()};
  TypedOutputPort<AppliedGainSet> applied_gain_set_{"applied_gain_set", raw_otf_image_set_};
  TypedOutputPort<CamDataDump> dump_data_{"raw_preprocessor_node_dump_data", raw_otf_image_set_};
  TypedOutputPort<Metadata> metadata_{"metadata", raw_otf_image_set_};

  std::shared_ptr<RawPreprocessorContext> context_;
  FrontEndRoleState role_;
  ProcessTiming current_process_;
  ProcessTiming last_process_;
  int consecutive_bypass_count_ = 0;
  bool format_logged_ = false;
};

}  // namespace rezaz
