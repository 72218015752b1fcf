// Sends the fine detail of each luma image, for a denoising that treats it apart from the rest. No graph makes the node
// yet, since no device has a DsnrController.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/controllers/luma_filters/dsnr_controller.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/filter_conditions_inputs.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class DeviceContext;

struct DsnrNodeConfig {
  CameraId camera_id;
  int32_t batch_size = 1;  // frames from one set of conditions to the next; the filter works on the first of them
  bool use_sensor_properties = false;
  bool use_skin_mask = false;
  DumpOptions dump_flags;
};

class DsnrNode : public Node {
 public:
  static StatusOr<std::shared_ptr<DsnrNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                  const DsnrNodeConfig& config, std::shared_ptr<Allocator> allocator);
  DsnrNode(std::string_view name, const DsnrNodeConfig& config, std::shared_ptr<DsnrController> controller,
           std::shared_ptr<PowerThrottleController> throttle, std::shared_ptr<Allocator> allocator);

  // To be assigned before the start.
  Deferrable<Size>& input_image_size() { return input_image_size_; }
  Deferrable<Size>& output_image_size() { return output_image_size_; }

  InputProxy y_image() { return {this, &y_image_}; }
  InputProxy ae_data() { return {this, &conditions_.ae_data}; }
  InputProxy sensor_properties() { return ProxyOf(this, conditions_.sensor_properties); }
  InputProxy tuning_point_set() { return {this, &conditions_.tuning_point_set}; }
  InputProxy request() { return {this, &conditions_.request}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  InputProxy mcsegmentor_skin_mask() { return ProxyOf(this, mcsegmentor_skin_mask_); }
  InputProxy fe_stat() { return ProxyOf(this, fe_stat_); }
  OutputProxy image_high_frequency_output() { return {this, &image_high_frequency_output_}; }
  OutputProxy dsnr_node_dump_data() { return ProxyOf(this, dsnr_node_dump_data_); }

  std::string GetClassName() const override { return "DsnrNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  Status Filter(NodeRun& run);

  const DsnrNodeConfig config_;
  const std::shared_ptr<DsnrController> controller_;
  EffectivePowerMode power_mode_;
  std::unique_ptr<DsnrContext> context_;  // while started

  Deferrable<Size> input_image_size_{"input_image_size"};
  Deferrable<Size> output_image_size_{"output_image_size"};

  InputPort y_image_;
  FilterConditionsInputs conditions_;
  InputPort dpm_mode_;
  TypedInputPort<SegmentationMaskView> mcsegmentor_skin_mask_;
  TypedInputPort<Image> fe_stat_;
  TypedOutputPort<Image> image_high_frequency_output_;
  TypedOutputPort<CamDataDump> dsnr_node_dump_data_{"dsnr_node_dump_data", y_image_};
};

}  // namespace rezaz
