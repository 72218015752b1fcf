// One enhancement node of the capture-pipeline library, as the video and snapshot contexts drive it. Thread-safe:
// frames go through it one at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/murlane/mur_node_wrapper.h"

namespace rezaz {

struct EspInput {
  uint32_t frame_number = 0;
  std::shared_ptr<Image> image;  // complete
  uint32_t camera_id = 0;
  float total_gain = 0;
};

// An image as the library sees it. Good while the image lives.
struct WrappedImage {
  // InvalidArgument unless it is YCBCR_420_888 with interleaved chroma.
  static StatusOr<WrappedImage> Make(const Image& image);

  MurFrame frame;
  std::unique_ptr<Image::MappedImage> mapping;  // null: given by its descriptors
};

// A node of the image library, not one of the frame graph.
class EspNode {
 public:
  struct Output {
    std::string port;
    const MurFrame* frame;
  };

  // Before nodes of that type are made. Fatal when the library refuses.
  static void InitializeType(MurNodeType type);

  explicit EspNode(MurNodeType type) : node_(type) {}

  // `extra_data` is sent before what the input tells.
  Status Process(const EspInput& input, std::span<const MurMetadataItem> extra_data, const MurFrame& input_frame,
                 std::span<const Output> outputs);

 private:
  Mutex mutex_;
  MurNodeWrapper node_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
