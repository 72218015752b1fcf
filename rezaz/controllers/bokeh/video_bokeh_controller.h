#pragma once

#include <memory>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/controllers/bokeh/bokeh_context.h"

namespace rezaz {

// Blurs the background of videos and their previews. Thread-safe.
class VideoBokehController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kVideoBokeh;

  // Fails like GetInputSize. All contexts that live at the same time share one node of the library.
  virtual StatusOr<std::unique_ptr<BokehContext>> CreateContext(const CameraId& camera, const BokehCamera& data,
                                                                Size output_resolution) = 0;

  // NotFound for a resolution that the device does not blur; InvalidArgument for a camera that it does not use.
  virtual StatusOr<Size> GetInputSize(const CameraId& camera, Size output_resolution) const = 0;
  virtual StatusOr<Size> GetDepthMapSize(Size output_resolution) const = 0;

  // The node sends its input on as it is.
  virtual bool IsInputYuvPassThroughEnabled() const = 0;
};

}  // namespace rezaz
