// Sharpens each picture in software. It does so where the picture lies, so nobody else may read that image. No graph
// makes the node yet, since no device has a SoftwarePostSharpenController.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/controllers/luma_filters/software_post_sharpen_controller.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/filter_conditions_inputs.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class DeviceContext;

// Copied into the node, so later changes to the caller's config have no effect.
struct SoftwarePostSharpenNodeConfig {
  // Tells the power mode tracking which camera it is for.
  CameraId camera_id;
  int32_t batch_size = 1;  // frames from one set of conditions to the next; the filter works on the first of them
  bool use_sensor_properties = false;
  // Setting one or more flags adds the dump output; yuv also costs a copy of each sharpened
  // picture's input.
  DumpOptions dump_flags;
};

// Input and output are one image, so whoever takes sharp_yuv_image gets the buffer that was fed as
// yuv_image.
class SoftwarePostSharpenNode : public Node {
 public:
  static StatusOr<std::shared_ptr<SoftwarePostSharpenNode>> Make(std::string_view name,
                                                                 const DeviceContext& device_context,
                                                                 std::shared_ptr<Allocator> allocator,
                                                                 const SoftwarePostSharpenNodeConfig& config);
  SoftwarePostSharpenNode(std::string_view name, const SoftwarePostSharpenNodeConfig& config,
                          std::shared_ptr<SoftwarePostSharpenController> controller,
                          std::shared_ptr<PowerThrottleController> throttle, std::shared_ptr<Allocator> allocator);

  // To be assigned before the start.
  Deferrable<Size>& tnr_input_size() { return tnr_input_size_; }

  InputProxy yuv_image() { return {this, &yuv_image_}; }
  InputProxy y_image() { return {this, &y_image_}; }
  InputProxy ae_data() { return {this, &conditions_.ae_data}; }
  // This port and the dump output can be left out by the config, and both go through ProxyOf.
  InputProxy sensor_properties() { return ProxyOf(this, conditions_.sensor_properties); }
  InputProxy tuning_point_set() { return {this, &conditions_.tuning_point_set}; }
  InputProxy request() { return {this, &conditions_.request}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  OutputProxy sharp_yuv_image() { return {this, &sharp_yuv_image_}; }
  OutputProxy software_post_sharpen_node_dump_data() { return ProxyOf(this, software_post_sharpen_node_dump_data_); }

  std::string GetClassName() const override { return "SoftwarePostSharpenNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  // Returns OK without sending if the frame is in standby or lacks an image or its request;
  // run.Finish then closes the run.
  Status Sharpen(NodeRun& run);
  // Used for dumps alone, as sharpening itself needs no second buffer.
  StatusOr<std::shared_ptr<Image>> CopyImage(const Image& image) const;

  const SoftwarePostSharpenNodeConfig config_;
  const std::shared_ptr<SoftwarePostSharpenController> controller_;
  // Updated at the start of each run and reset at the stop, so its content depends on frames
  // coming in order.
  EffectivePowerMode power_mode_;
  std::unique_ptr<SoftwarePostSharpenContext> context_;  // while started
  // Read once, in StartImpl; a value assigned later has no effect on the context in use.
  Deferrable<Size> tnr_input_size_{"tnr_input_size"};

  // Must stay ahead of the two outputs, which are built with a reference to it.
  InputPort yuv_image_;
  InputPort y_image_;
  // Bundles the request, exposure data, tuning points and sensor properties, which Read turns into
  // the conditions for the filter.
  FilterConditionsInputs conditions_;
  InputPort dpm_mode_;
  // Either the sharpened image or, where denoising is passed by, the input frame itself.
  TypedOutputPort<Image> sharp_yuv_image_;
  // Gets a frame's data only if something was collected, so a set flag does not promise a dump for
  // each frame.
  TypedOutputPort<CamDataDump> software_post_sharpen_node_dump_data_{"software_post_sharpen_node_dump_data",
                                                                     yuv_image_};
};

}  // namespace rezaz
