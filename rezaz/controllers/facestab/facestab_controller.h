// Works out how a front camera's video must be warped so that the face in it stays where it is. The node of the same
// name makes a context for its session, and calls it twice for each frame: for the preview at once, and for the video
// when it is known how the movement went on.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/motion/motion_samples.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/core/data_types/eis_result.h"
#include "rezaz/core/data_types/warp_mesh.h"
#include "rezaz/murlane/utils/amur_controller_utils.h"

namespace rezaz {

struct FacestabRequirements {
  CameraId camera_id;
  Size input_frame_size;  // of the pictures that the algorithm sees
  Size active_array_size;
  Rect sensor_mode_crop;  // of the active array
  std::array<uint32_t, 2> binning_factor{1, 1};
  double focal_length_mm = 0;
  float sensor_width_mm = 0;
};

enum class FacestabFrameKind : uint32_t { kPreview = 0, kVideo = 1 };

// Crops are in pixels of the active array. Only previews need more than the first four.
struct FacestabControllerInput {
  uint32_t request_id = 0;
  uint32_t physical_camera_id = 0;
  FacestabFrameKind stream_kind = FacestabFrameKind::kPreview;
  const Image* image = nullptr;  // may be null

  FrameTiming timing;
  rezaz_api::FaceDetectData* face_detect_data = nullptr;  // complete; may be null
  Rect crop_region;                                       // that the request asks for
  Rect image_crop;
  Rect raw_to_yuv_crop;
  bool is_stabilized = false;  // the request asks for it
  bool video_stream_requested = false;
  std::shared_ptr<const GyroSamplePacket> gyro_samples;
};

// What a call fills and signals, as far as it is not null.
struct FacestabControllerOutput {
  std::shared_ptr<WarpMesh> warp_mesh;
  std::shared_ptr<EisResult> eis_result;  // of previews
};

class FacestabContext {
 public:
  virtual ~FacestabContext() = default;

  // Always gives a mesh: one that changes nothing when the algorithm has none. Previews and videos may be processed at
  // the same time, but each kind in order.
  virtual void Process(const FacestabControllerInput& input, const FacestabControllerOutput& output) = 0;

  // Which gyroscope samples a frame needs; none when that cannot be said.
  virtual std::optional<SampleQueryWindow> GenerateSampleTemporalInterval(const FrameTiming& timing,
                                                                          std::optional<Duration> margin) = 0;
};

// Thread-safe.
class FacestabController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kFacestab;

  // InvalidArgument for a rear camera, and for one whose view was not set.
  virtual StatusOr<std::unique_ptr<FacestabContext>> CreateContext(const FacestabRequirements& requirements) = 0;

  // Lengths in mm. Before GetCroppingRatio and CreateContext.
  virtual void SetFov(uint32_t camera_number, float focal_length, float sensor_width, float sensor_height) = 0;
  virtual float GetCroppingRatio(uint32_t camera_number) const = 0;  // that is cut off on each side after the warp

  virtual bool IsLookaheadEnabled() const = 0;  // the video waits for later samples
  virtual Size GetMeshSize() const = 0;
};

}  // namespace rezaz
