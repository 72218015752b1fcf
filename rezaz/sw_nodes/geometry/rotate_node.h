// Turns YUV 4:2:0 pictures clockwise as the scaler request asks, shrinks them for a zoom ratio below 1, and puts the
// result into the middle of a black picture of the same size. For the pictures of a remote camera.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/memory/image.h"
#include "rezaz/core/data_types/scaler_request.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

// Sizes and offsets are even.
struct RotateParams {
  // A quarter turn shrinks the picture until it fits; `scale`, from 0 to 1, comes on top of that.
  static RotateParams Make(Size input_size, uint32_t rotation_degrees, float scale);

  uint32_t rotation_degrees;
  Size scaled_size;  // before the turn
  Size rotated_size;
  Point letterbox_offset;
};

class RotateNode : public Node {
 public:
  struct Config {
    bool use_zoom_ratio = false;
  };

  static StatusOr<std::shared_ptr<RotateNode>> Make(std::string_view name, const Config& config,
                                                    std::shared_ptr<Allocator> allocator);
  RotateNode(std::string_view name, const Config& config, std::shared_ptr<Allocator> allocator);

  InputProxy request() { return {this, &request_}; }
  InputProxy image_input() { return {this, &image_input_}; }
  InputProxy scaler_request() { return {this, &scaler_request_}; }
  OutputProxy image() { return {this, &image_}; }

  std::string GetClassName() const override { return "RotateNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  float GetScale(const RequestPayload& request) const;
  Status Transform(NodeRun& run);
  Status RotateAndLetterbox(const Image& source, const RotateParams& params, const Image& target);

  const Config config_;
  RequestInputPort request_{"request", MetadataAccessList({ANDROID_CONTROL_ZOOM_RATIO})};
  TypedInputPort<Image> image_input_{"image"};
  TypedInputPort<ScalerRequest> scaler_request_{"scaler_request"};
  TypedOutputPort<Image> image_{"image", image_input_};

  std::vector<uint8_t> scaled_;  // the pictures in between, kept for the next frame
  std::vector<uint8_t> rotated_;
};

}  // namespace rezaz
