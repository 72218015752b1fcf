// The images that a node of the capture-pipeline library reads and writes for one frame, held until it has been called.
//
//   BoundImages images(node, frame);
//   RETURN_IF_ERROR(images.Bind("frame_in", ConvertYuvImageToMurFrame(*input.image)));
//   MurNodeHALCallProcessFrame(node.node(), frame);
#pragma once

#include <cstdint>
#include <deque>
#include <utility>

#include "rezaz/murlane/mur_node_wrapper.h"
#include "rezaz/murlane/utils/mur_frame_conversion.h"

namespace rezaz {

class BoundImages {
 public:
  BoundImages(MurNodeWrapper& node, int64_t frame) : node_(node), frame_(frame) {}

  // Passes on a failed conversion.
  Status Bind(const char* port, StatusOr<HeldMurFrame> image) {
    RETURN_IF_ERROR(image.status());
    images_.push_back(*std::move(image));
    return node_.BindFrame(port, frame_, &images_.back().frame);
  }

 private:
  MurNodeWrapper& node_;
  const int64_t frame_;
  std::deque<HeldMurFrame> images_;  // which stay where they are
};

}  // namespace rezaz
