// Fills one stream with black pictures, or black JPEGs, at the rate that its requests ask for.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/controllers/jpeg_compressor_controller.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class BlackImageNode : public Node {
 public:
  // A JPEG stream needs the device's compressor.
  static StatusOr<std::shared_ptr<BlackImageNode>> Make(std::string_view name, std::shared_ptr<Allocator> allocator,
                                                        Size size, HalPixelFormat format, int32_t stream_id,
                                                        const DeviceContext& device_context);
  // `black_image` and `compressor` are for a JPEG stream; both are null for any other.
  BlackImageNode(std::string_view name, std::shared_ptr<Allocator> allocator, const ImageFormat& output_format,
                 int32_t stream_id, std::shared_ptr<const Image> black_image,
                 std::shared_ptr<JpegCompressorController> compressor);

  InputProxy input_request() { return {this, &input_request_}; }
  OutputProxy output_image() { return {this, &output_image_}; }

  std::string GetClassName() const override { return "BlackImageNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  StatusOr<std::shared_ptr<Image>> MakeOutput(const RequestPayload& request) const;
  Status Fill(const Image& image) const;

  const ImageFormat output_format_;
  const int32_t stream_id_;
  const std::shared_ptr<const Image> black_image_;
  const std::shared_ptr<JpegCompressorController> compressor_;
  RequestInputPort input_request_{"input_request", MetadataAccessList({ANDROID_SENSOR_FRAME_DURATION})};
  TypedOutputPort<Image> output_image_;
};

}  // namespace rezaz
