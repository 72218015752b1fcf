// Works out how each frame must be warped so that faces which a wide lens has drawn out look natural, and so that the
// picture of an ordinary preview stands still while the hand shakes. The rectification node makes a context for its
// camera, and calls it once for each frame.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/algo/data_types/roi_tracking_types.h"
#include "rezaz/api/algo/data_types/saliency_data.h"
#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/motion/motion_samples.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/time/time.h"
#include "rezaz/core/data_types/eis_result.h"
#include "rezaz/core/data_types/lens_readout.h"
#include "rezaz/core/data_types/warp_mesh.h"
#include "rezaz/murlane/utils/amur_controller_utils.h"

namespace rezaz {

class MulticamController;

struct RectifaceContextOptions {
  CameraId camera_id;
  CameraId logical_camera_id;  // the same for a camera that works alone
  Size input_frame_size;       // of the images that the algorithm sees
  Size active_array_size;
  Rect sensor_mode_crop;  // of the active array
  std::array<uint32_t, 2> binning_factor{1, 1};
  double focal_length_mm = 0;
  float sensor_width_mm = 0;
  // Not given yet by any node: the library is then told of no mapping.
  std::optional<GyroMapping> gyro_mapping;
  std::vector<LensDistortionCalibration> lens_distortion;
  int32_t lens_position_scale = 1;
  Size mesh_size;  // GetWarpMeshSize()

  bool is_secure = false;
  bool is_first_party = false;     // the session is that of the phone's own camera application
  bool is_rectiface_only = false;  // the picture is not held still
  // No node sets these two yet.
  bool tele_eis = true;  // the first-party application stabilises the photos of a tele camera
  bool fluxscope_enabled = false;
  std::optional<Size> blending_mask_size;  // none: no mask is made
  std::shared_ptr<Allocator> allocator;    // of the mask and of motion vectors; may be null without either

  int32_t num_cameras = 1;  // of a logical camera, that get a context
  std::shared_ptr<MulticamController> multicam_controller;
};

// Crops are in pixels of the active array. What is absent or null is not sent to the algorithm.
struct RectifaceControllerInput {
  uint32_t request_id = 0;
  CameraId camera_id;
  std::shared_ptr<const CameraMetadata> request_metadata;  // null only for a request that was dropped
  bool is_frame_dropped = false;                           // only tells of it; the rest is empty
  std::optional<NodePerformanceAnalyzer> performance_analyzer;

  // Of the request, as far as the camera leads it.
  uint8_t distortion_correction_mode = 0;
  uint8_t video_stabilization_mode = 0;
  bool video_mode = false;
  bool rear_wide_vendor_flag = false;  // motion is deblurred

  std::optional<int64_t> start_of_exposure_timestamp;  // of the first exposure, ns of the boot clock
  std::optional<Duration> exposure_time;
  std::optional<Duration> rolling_shutter_skew;
  std::optional<Duration> frame_duration;
  std::optional<Duration> sync_lag;           // behind the other camera
  std::optional<float> gain_factor;           // analogue
  std::optional<float> combined_gain_factor;  // digital, of sensor and image processor
  std::optional<int32_t> device_orientation;

  Rect scaler_crop_region;
  Rect reference_region;  // what `yuv_image` shows
  Rect raw_to_yuv_crop;

  std::shared_ptr<GyroSamplePacket> gyro_sample_packet;
  std::shared_ptr<OisSamplePacket> ois_sample_packet;
  std::optional<uint32_t> ois_camera_value;  // the unit of its samples
  std::optional<LensReadout> lens_positions;
  float af_value = 0;  // focus distance, dioptres
  std::optional<uint32_t> af_state;
  std::optional<std::array<int32_t, 4>> af_region;  // left, top, width, height
  std::vector<uint8_t> target_focus_types;

  std::shared_ptr<Image> yuv_image;          // left out while it is in work
  std::shared_ptr<Image> segmentation_mask;  // Y8; left out while it is in work
  std::shared_ptr<rezaz_api::FaceDetectData> face_detection;
  std::shared_ptr<SaliencyData> saliency_data;
  std::shared_ptr<AlignmentMap> alignment_map;
  std::shared_ptr<RoiTrackingOutputs> roi_tracking_data;

  // These two save power.
  bool multicam_sync_bypassed = false;   // as follower: the image is left out
  bool rectiface_mesh_bypassed = false;  // faces are left as they are

  // Where the cameras of a logical camera are routed, the lead's record brings the follower's. The stabiliser's flag of
  // this name says the reverse: that its contexts find each other's input themselves.
  bool multicam_sync_enabled = false;
  std::shared_ptr<const RectifaceControllerInput> multicam_sync_data;
};

struct RectifaceControllerOutput {
  std::shared_ptr<WarpMesh> warp_mesh;                 // complete
  std::shared_ptr<CameraMetadata> warp_mesh_metadata;  // for the result; may be empty
  std::shared_ptr<Image> blending_mask;                // complete; null for a frame without one
  std::shared_ptr<EisResult> eis_result;               // complete; null when the stabilised crop says nothing new
  std::optional<float> saliency_zoom_ratio;            // at which a subject is looked for, instead of the request's
};

// Thread-safe.
class RectifaceContext {
 public:
  virtual ~RectifaceContext() = default;

  virtual StatusOr<RectifaceControllerOutput> Process(const RectifaceControllerInput& input) = 0;

  // Which samples of the gyroscope a frame needs: those since the last that were processed. `gyro_period` is the
  // sensor's. None when the algorithm takes none.
  virtual std::optional<SampleQueryWindow> GetGyroQueryInterval(const FrameTiming& timing,
                                                                std::optional<Duration> gyro_period) = 0;
};

// Thread-safe.
class RectifaceController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kRectiface;

  virtual StatusOr<std::unique_ptr<RectifaceContext>> CreateContext(const RectifaceContextOptions& options) = 0;

  // The part of each side of the picture that stabilisation uses up.
  virtual float GetEisCropRatio(bool is_first_party) const = 0;

  // The least and the most that the image pipe may crop its picture to, as a share of its input. None: any.
  virtual std::optional<std::pair<float, float>> GetTeleMinCropRange(const CameraId& camera, bool enable) const = 0;

  // Samples are needed until the last row is read that the picture shows, and not for a frame longer.
  virtual bool GetQueryIntervalOption() const = 0;

  virtual Size GetWarpMeshSize() const = 0;
};

}  // namespace rezaz
