// Turns 10-bit pictures of the image pipe into the 4:2:2 pictures of 12 bits that a later chip makes itself, at the
// size of the video that wants them.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/memory/image.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz::bench {

class DeepYuvNode : public Node {
 public:
  DeepYuvNode(std::string_view name, Size output_size, std::shared_ptr<Allocator> allocator);

  InputProxy yuv_image() { return {this, &yuv_image_}; }
  OutputProxy deep_yuv_image() { return {this, &deep_yuv_image_}; }

  std::string GetClassName() const override { return "DeepYuvNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status Convert(NodeRun& run);

  const Size output_size_;
  TypedInputPort<Image> yuv_image_;
  TypedOutputPort<Image> deep_yuv_image_;
};

}  // namespace rezaz::bench
