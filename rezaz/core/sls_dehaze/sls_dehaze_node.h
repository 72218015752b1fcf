// Sends how much haze lies over each batch of one camera, for white balance, and for the dump of local tone mapping.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "absl/base/thread_annotations.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/sls_dehaze/sls_dehaze_controller.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class DeviceContext;

struct SlsDehazeNodeSpec {
  CameraId camera_id;
  int32_t batch_size = 1;
  bool use_ois_luma_shading = false;

  // No graph of this program sets these.
  bool use_latest_ae_data = false;    // of a later batch, where exposure has computed it
  int32_t latest_ae_data_offset = 0;  // batches by which that is later
};

class SlsDehazeNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<PowerThrottleController> power_throttle;
    std::shared_ptr<SlsDehazeController> dehaze;
  };

  // NotFound without one of those controllers.
  static StatusOr<std::shared_ptr<SlsDehazeNode>> Make(const SlsDehazeNodeSpec& spec,
                                                       const DeviceContext& device_context);
  SlsDehazeNode(const SlsDehazeNodeSpec& spec, Controllers controllers);

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy scaled_rgb_image() { return ProxyOf(this, scaled_rgb_image_); }
  InputProxy ae_data() { return ProxyOf(this, ae_data_); }
  InputProxy latest_ae_data() { return ProxyOf(this, latest_ae_data_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy post_sensor_gain_set() { return ProxyOf(this, post_sensor_gain_set_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  InputProxy ois_luma_shading() { return ProxyOf(this, ois_luma_shading_); }
  OutputProxy sls_dehaze_results() { return ProxyOf(this, sls_dehaze_results_); }

  std::string GetClassName() const override { return "SlsDehazeNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  Status Process(NodeRun& run);
  StatusOr<SlsDehazeInput> AssembleInput(const NodeRun& run) const;
  const AeFrameData* GetLatestAeData(const NodeRun& run) const;

  const SlsDehazeNodeSpec spec_;
  const Controllers controllers_;
  EffectivePowerMode power_mode_;

  Mutex mutex_;
  std::shared_ptr<SlsDehazeContext> context_ ABSL_GUARDED_BY(mutex_);  // while started; may be null

  const WindowParams batch_ = {.skip = spec_.batch_size};
  const WindowParams latest_ = {.skip = spec_.batch_size,
                                .offset = spec_.latest_ae_data_offset * spec_.batch_size,
                                .acceptable_slack = spec_.latest_ae_data_offset * spec_.batch_size};
  RequestInputPort request_;
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), batch_};
  TypedInputPort<ResidualLumaShading> ois_luma_shading_{"ois_luma_shading", batch_};
  TypedInputPort<Image> scaled_rgb_image_{"scaled_rgb_image", batch_};
  TypedInputPort<AeFrameData> ae_data_{"ae_data", batch_};
  TypedInputPort<AeFrameData> latest_ae_data_{"latest_ae_data", latest_};
  TypedInputPort<SensorProperties> sensor_properties_{"sensor_properties", batch_};
  TypedInputPort<AppliedGainSet> post_sensor_gain_set_{"post_sensor_gain_set", batch_};
  TypedInputPort<TuningPointSet> tuning_point_set_{"tuning_point_set", batch_};
  TypedOutputPort<SlsDehazeCoefficients> sls_dehaze_results_{"sls_dehaze_results", scaled_rgb_image_};
};

}  // namespace rezaz
