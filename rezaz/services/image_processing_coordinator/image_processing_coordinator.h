// Scales or compresses single images on the device's hardware, for clients outside the capture graph: the
// image-processing service, and the controller of the blending node.
//
//   ASSIGN_OR_RETURN(auto coordinator, ImageProcessingCoordinator::Create(device_context));
//   ASSIGN_OR_RETURN(auto session, coordinator->CreateSession({.config = ScalingConfig{...}}));
//   RETURN_IF_ERROR(session->Process({{.images = {input}}}, {{.images = {output}}}));
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/services/image_processing_coordinator/single_frame_processing.h"

namespace rezaz {

class DeviceContext;
class ScalerContext;
class ScalerController;

// Holds its scaler for as long as it lives. One call at a time.
class ImageProcessingCoordinatorSession {
 public:
  ~ImageProcessingCoordinatorSession();
  ImageProcessingCoordinatorSession(const ImageProcessingCoordinatorSession&) = delete;
  ImageProcessingCoordinatorSession& operator=(const ImageProcessingCoordinatorSession&) = delete;

  // One response for each request. A crop must lie inside its image, and not be reduced further than a scaler can;
  // without one the configured size is taken from the top left. Nothing is submitted unless all requests are right.
  // Returns when the outputs are complete, or have not been in time.
  Status Process(const std::vector<SingleFrameRequest>& requests, const std::vector<SingleFrameResponse>& responses);
  // Returns at once; the fences of the outputs tell the rest.
  Status ProcessAsync(const std::vector<SingleFrameRequest>& requests,
                      const std::vector<SingleFrameResponse>& responses);

 private:
  friend class ImageProcessingCoordinator;

  ImageProcessingCoordinatorSession() = default;
  Status HandleRequests(const std::vector<SingleFrameRequest>& requests,
                        const std::vector<SingleFrameResponse>& responses, bool async);
  StatusOr<Rect> ChooseCrop(const SingleFrameRequest& request) const;
  Status CheckReduction(const Rect& crop, Size output) const;

  Size input_size_;
  bool compresses_ = false;
  bool auto_crop_ = false;
  int64_t boost_rule_ = -1;                              // DynamicBoostManager::kRefused: none
  std::shared_ptr<ScalerController> scaler_controller_;  // outlives its context
  std::shared_ptr<ScalerContext> scaler_context_;
};

// Thread-safe.
class ImageProcessingCoordinator {
 public:
  // NotFound on a device without a scaler.
  static StatusOr<std::shared_ptr<ImageProcessingCoordinator>> Create(const DeviceContext& device_context);

  // Takes one of the scalers' contexts, which the cameras need too: ResourceExhausted when there is none.
  StatusOr<std::shared_ptr<ImageProcessingCoordinatorSession>> CreateSession(const SingleFrameProcessingConfig& config);

 private:
  explicit ImageProcessingCoordinator(std::shared_ptr<ScalerController> scaler_controller);

  const std::shared_ptr<ScalerController> scaler_controller_;
  const bool auto_crop_;
};

}  // namespace rezaz
