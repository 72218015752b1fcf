// Turns 10-bit pictures of the image pipe into the 4:2:2 pictures of 12 bits that a later chip makes itself, at the
// size of the video that wants them. They show what the request zooms to.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/memory/image.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz::bench {

class DeepYuvNode : public Node {
 public:
  DeepYuvNode(std::string_view name, Size active_array, Size output_size, std::shared_ptr<Allocator> allocator);

  InputProxy request() { return {this, &request_}; }
  InputProxy yuv_image() { return {this, &yuv_image_}; }
  OutputProxy deep_yuv_image() { return {this, &deep_yuv_image_}; }

  std::string GetClassName() const override { return "DeepYuvNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status Convert(NodeRun& run);
  StatusOr<Rect> FindShownPart(const Image& source, const RequestPayload& request) const;

  const Size active_array_;
  const Size output_size_;
  RequestInputPort request_;
  TypedInputPort<Image> yuv_image_;
  TypedOutputPort<Image> deep_yuv_image_;
};

}  // namespace rezaz::bench
