// Finds what draws the eye in the first frame of every batch, for focus, exposure, white balance and the trackers. The
// data is sent before it is filled, so its readers wait for its fence alone.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/algo/data_types/saliency_data.h"
#include "rezaz/api/controllers/saliency_controller.h"
#include "rezaz/core/data_types/scaler_crop.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/data_types/three_a_requests.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class DeviceContext;

// Offsets and slack are in batches.
struct SaliencyNodeSpec {
  int32_t batch_size = 1;

  // Optional inputs.
  bool use_scaler_crop = false;
  bool use_auto_focus_request = false;
  bool use_ae_saliency_config = false;
  bool use_aizoom_saliency_config = false;

  int32_t input_offset = 0;  // of the picture and what belongs to it

  // No graph of this program sets these.
  int32_t config_offset = 0;  // of what 3A asks for; at most `slack_size`
  int32_t slack_size = 0;
  bool produce_saliency_metadata = true;
};

class SaliencyNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<SaliencyController> saliency;
    std::shared_ptr<PowerThrottleController> throttle;
    const CameraCharacteristics* characteristics = nullptr;
  };

  // The allocator gives the memory of the maps.
  static StatusOr<std::shared_ptr<SaliencyNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                      std::shared_ptr<Allocator> allocator,
                                                      const SaliencyNodeSpec& spec, const CameraId& camera_id);
  SaliencyNode(std::string_view name, Controllers controllers, std::shared_ptr<Allocator> allocator,
               const SaliencyNodeSpec& spec, const CameraId& camera_id);

  // To be assigned before the start.
  Deferrable<rezaz_api::SensorModeInfo>& sensor_mode() { return sensor_mode_; }
  Deferrable<Size>& scaled_yuv_image_size() { return scaled_yuv_image_size_; }

  InputProxy sensor_properties() { return {this, &sensor_properties_}; }
  InputProxy motion_stats() { return {this, &motion_stats_}; }
  InputProxy yuv_image() { return {this, &yuv_image_}; }
  InputProxy af_saliency_config() { return {this, &af_saliency_config_}; }
  InputProxy ae_saliency_config() { return ProxyOf(this, ae_saliency_config_); }
  InputProxy aizoom_saliency_config() { return ProxyOf(this, aizoom_saliency_config_); }
  InputProxy scaler_crop() { return ProxyOf(this, scaler_crop_); }
  InputProxy shutter_notification() { return {this, &shutter_notification_}; }
  InputProxy auto_focus_request() { return ProxyOf(this, auto_focus_request_); }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  OutputProxy saliency_data() { return {this, &saliency_data_}; }
  OutputProxy saliency_metadata() { return {this, &saliency_metadata_}; }

  std::string GetClassName() const override { return "SaliencyNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& flush_marks) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  bool IsSkipped(const NodeRun& run);
  SaliencyControllerInput AssembleInput(const NodeRun& run) const;
  Status FindSalientRegions(NodeRun& run);
  std::shared_ptr<CameraMetadata> MakeMetadata(SaliencyData& data) const;

  const SaliencyNodeSpec spec_;
  const CameraId camera_id_;
  const Controllers controllers_;
  const SaliencyParams params_;
  const bool parity_validation_;

  EffectivePowerMode power_mode_;
  Deferrable<rezaz_api::SensorModeInfo> sensor_mode_{"sensor_mode"};
  Deferrable<Size> scaled_yuv_image_size_{"scaled_yuv_image_size"};

  TypedInputPort<SensorProperties> sensor_properties_;
  TypedInputPort<rezaz_api::MotionMeteringStats> motion_stats_;
  TypedInputPort<Image> yuv_image_;
  TypedInputPort<SaliencyConfig> af_saliency_config_;
  TypedInputPort<SaliencyConfig> ae_saliency_config_;
  TypedInputPort<SaliencyConfig> aizoom_saliency_config_;
  TypedInputPort<PixelCropRect> scaler_crop_;
  TypedInputPort<ShutterNotification> shutter_notification_;
  TypedInputPort<AfRequest> auto_focus_request_;
  InputPort dpm_mode_;
  TypedOutputPort<SaliencyData> saliency_data_{"saliency_data", dpm_mode_};
  TypedOutputPort<SharedMetadataSource> saliency_metadata_{"saliency_metadata", dpm_mode_};
};

}  // namespace rezaz
