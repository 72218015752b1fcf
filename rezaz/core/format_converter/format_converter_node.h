// Has every batch of the back end's 12-bit pictures converted into the 10-bit buffers of a video stream.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/format_converter/format_converter_controller.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class FormatConverterNode : public Node {
 public:
  static StatusOr<std::shared_ptr<FormatConverterNode>> Make(std::string_view name, const FormatConverterSpec& spec,
                                                             const DeviceContext& device_context,
                                                             const CameraId& camera, int32_t batch_size,
                                                             std::shared_ptr<Allocator> allocator);
  FormatConverterNode(std::string_view name, const FormatConverterSpec& spec,
                      std::shared_ptr<FormatConverterController> controller, const CameraId& camera, int32_t batch_size,
                      std::shared_ptr<Allocator> allocator);

  Deferrable<Size>& source_image_size() { return source_image_size_; }

  InputProxy request() { return {this, &request_}; }
  InputProxy yuv_image() { return {this, &yuv_image_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  // Its images are the framework's when the port has a stream.
  OutputProxy yuv_output_image() { return {this, &yuv_output_image_}; }

  std::string GetClassName() const override { return "FormatConverterNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;
  void DumpState(std::ostream& out) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  std::shared_ptr<FormatConverterContext> context();
  void FollowPowerMode(const Frame& dpm_frame);
  Status Convert(NodeRun& run);

  const FormatConverterSpec spec_;
  const std::shared_ptr<FormatConverterController> controller_;
  const CameraId camera_;
  Deferrable<Size> source_image_size_{"source_image_size"};
  PowerMode power_mode_ = PowerMode::kUndefined;

  RequestInputPort request_;
  TypedInputPort<Image> yuv_image_;
  InputPort dpm_mode_;
  TypedOutputPort<Image> yuv_output_image_{"yuv_output_image", request_};

  Mutex mutex_;
  std::shared_ptr<FormatConverterContext> context_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
