// The receiver of a sensor's link with its write DMAs, as the camera-interface node sees it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/controllers/front_end/front_end_role.h"
#include "rezaz/core/data_types/pd_type.h"

namespace rezaz {

// This program's controllers do not read use_sensor_link, alternate_link_mode, read_dma_input, on_the_fly_output or
// vertical_pd_format.
struct CameraInterfaceRequirements : FrontEndRequirements {
  rezaz_api::SensorStaticProperties sensor;
  ColorFilterArrangement color_filter_arrangement{};
  float frame_rate = 0;  // for a frame that names no duration
  bool high_speed_mode = false;

  // Where frames come from, and where they go.
  bool use_sensor_link = true;
  bool alternate_link_mode = false;
  bool read_dma_input = false;
  bool on_the_fly_output = false;
  bool write_dma_output = false;

  bool raw_dma_enabled = false;
  std::optional<ImageFormat> bayer_format;  // also of the images that are read
  std::vector<PdType> pd_types;
  std::optional<ImageFormat> pd_format;  // dual or sparse
  std::optional<ImageFormat> vertical_pd_format;
};

struct CameraInterfaceInput {
  SensorTarget target;
  // None, or one for each frame of the window: what the blocks behind the receiver get in place of the sensor's frame.
  // A null one leaves them that.
  std::vector<std::shared_ptr<Image>> rdma_images;
};

// What one exposure is written to. A list is empty, or has an entry for each frame of the window, which may be null.
struct CameraInterfaceOutput {
  using Images = std::vector<std::shared_ptr<Image>>;

  Images on_the_fly;  // without memory; their fences have two stages
  Images bayer;
  absl::flat_hash_map<PdType, Images> pd;  // of the first exposure only
};

class CameraInterfaceContext : public FrontEndRoleContext {
 public:
  // Waits until the consumer of the first on-the-fly image is ready to start, then programs the window. The images in
  // memory are signalled when they are written. NotFound: the frame has begun already. Aborted: the consumer has given
  // the window up, or the front end recovers. DeadlineExceeded: the consumer did not answer.
  virtual Status Process(std::span<const int64_t> frame_numbers, const CameraInterfaceInput& input,
                         std::span<const CameraInterfaceOutput> outputs) = 0;

  // Of all roles; from any thread. `frame_continuity`: a long exposure is under way, which is not waited for.
  virtual Status Flush(bool frame_continuity) = 0;
};

class CameraInterfaceController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kCameraInterface;

  virtual StatusOr<std::shared_ptr<CameraInterfaceContext>> AcquireCameraInterfaceContext(
      const CameraInterfaceRequirements& requirements) = 0;
};

}  // namespace rezaz
