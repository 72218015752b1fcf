// Answers every request with a RAW10 image of a coloured disc that bounces over white, for graphs without a sensor.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/memory/image.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/input_port.h"
#include "rezaz/fabric/ports/output_port.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

class RawPatternNode : public Node {
 public:
  // With `use_framework_buffer` it draws into the request's buffer of that stream, else into memory of its own.
  // InvalidArgument for an odd width or height.
  static StatusOr<std::shared_ptr<RawPatternNode>> Make(std::string_view name, std::shared_ptr<Allocator> allocator,
                                                        uint32_t width, uint32_t height, bool use_framework_buffer,
                                                        uint32_t stream_id);

  RawPatternNode(std::string_view name, std::shared_ptr<Allocator> allocator, uint32_t width, uint32_t height,
                 bool use_framework_buffer, uint32_t stream_id);

  InputProxy input_request() { return {this, &input_request_}; }
  OutputProxy output_raw() { return {this, &output_raw_}; }

  // Fills the node's height in rows of `row_stride` bytes. The picture depends on the frame number and the size alone.
  void WritePattern(uint8_t* destination, int64_t frame_number, int32_t row_stride) const;

  std::string GetClassName() const override { return "RawPatternNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status SendPattern(NodeRun& run);
  StatusOr<std::shared_ptr<Image>> AllocateOutput(const RequestPayload& request) const;
  Status Draw(const Image& image, int64_t frame_number) const;

  const uint32_t width_;
  const uint32_t height_;
  const bool use_framework_buffer_;
  const uint32_t stream_id_;
  TypedInputPort<RequestPayload> input_request_{"input_request"};
  TypedOutputPort<Image> output_raw_;
};

}  // namespace rezaz
