// Electronic stabilisation: works out how each frame must be warped so that the picture stands still while the hand
// shakes. The stabilisation node makes a context for its camera, and calls it twice for each frame: when the frame is
// exposed, for the preview, and some twenty frames later, for the video, when it is known how the movement went on.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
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
#include "rezaz/core/data_types/tnr_align_stats.h"
#include "rezaz/core/data_types/warp_mesh.h"
#include "rezaz/murlane/utils/amur_controller_utils.h"

namespace rezaz {

class MulticamController;

// Of one stabilised stream.
struct EisStaticInfo {
  float pre_crop_margin = 0.1f;   // of each side of the picture, that the warp needs around it
  float post_crop_margin = 0.1f;  // the same, cut off after the warp
  int32_t num_lookahead_frames = 0;
};

struct EisContextOptions {
  CameraId camera_id;
  CameraId logical_camera_id;  // the same for a camera that works alone
  Size input_frame_size;       // of the frames that are stabilised
  Size active_array_size;
  Rect sensor_mode_crop;  // of the active array
  std::array<uint32_t, 2> binning_factor{1, 1};
  double focal_length_mm = 0;
  float sensor_width_mm = 0;
  // Not given yet by any node: the library is then told of no mapping.
  std::optional<GyroMapping> gyro_mapping;
  std::vector<LensDistortionCalibration> lens_distortion;

  uint32_t eis_mode = 0;            // 3: holds still as long as it can
  uint32_t stabilization_mode = 0;  // handed to the library; always 0 so far
  std::optional<Size> video_size;
  float crop_margin = 0;  // EisStaticInfo::post_crop_margin
  float max_frame_rate = 30;
  bool fluxscope_enabled = false;
  bool foreground_mask_enabled = false;
  Size mesh_size;  // GetWarpMeshSize()
  int32_t lens_position_scale = 1;
  bool has_accelerometer = false;

  // Of a logical camera.
  bool multicam_sync_enabled = false;  // the cameras' contexts find each other's input themselves
  int32_t num_cameras = 1;             // that get a context
  std::shared_ptr<MulticamController> multicam_controller;
};

enum class EisProcessType : int32_t { kPreview = 0, kVideo = 1 };

// Crops are in pixels of the active array. What is absent or null is not sent to the algorithm.
struct EisControllerInput {
  uint32_t request_id = 0;
  uint32_t physical_camera_id = 0;
  std::shared_ptr<const CameraMetadata> request_metadata;  // null only for a request that was dropped
  EisProcessType process_type = EisProcessType::kPreview;
  bool is_frame_dropped = false;  // nobody wants a mesh; the algorithm goes on
  std::optional<NodePerformanceAnalyzer> performance_analyzer;

  // The rest is for the preview.
  std::optional<int64_t> start_of_exposure;  // of the first exposure, ns of the boot clock
  std::optional<Duration> exposure_time;
  std::optional<Duration> rolling_shutter_skew;
  std::optional<Duration> frame_duration;
  std::optional<Duration> sync_lag;  // behind the other camera
  bool has_tracked_stream = false;   // the request asks for the video

  std::shared_ptr<GyroSamplePacket> gyro_sample_packet;
  std::shared_ptr<AccelerometerSamplePacket> accel_sample_packet;
  std::shared_ptr<OisSamplePacket> ois_sample_packet;
  std::optional<uint32_t> ois_camera_value;  // the unit of its samples

  std::optional<LensReadout> lens_positions;
  std::optional<float> af_value;  // focus distance, dioptres
  std::optional<uint32_t> af_state;
  // Where the lens was when these lines were read; one position for each.
  std::vector<int32_t> elp_keys;
  std::vector<RawFocusTarget> elp_lens_positions;

  Rect scaled_yuv_crop;
  Rect raw_to_yuv_crop;
  Rect scaler_crop_region;

  std::shared_ptr<AlignmentMap> align_map;       // complete
  std::shared_ptr<Image> scaled_yuv_image;       // the context waits for it a little
  std::shared_ptr<Image> segmentation_mask;      // complete
  std::shared_ptr<HdrWeightMap> hdr_weight_map;  // left out while it is in work

  // Where the cameras of a logical camera are routed, the lead's record brings the follower's.
  bool is_multicam = false;
  bool multicam_sync_bypassed = false;  // to save power: the follower's image is left out
  std::shared_ptr<const EisControllerInput> follower_input;
};

// What a call fills and signals, as far as it is not null. A call that fails signals nothing. After one that succeeds
// the foreground mask and the kernels can still be pending, which then is for good: when the camera only follows, or
// the frame came out of order, or stabilisation is bypassed.
struct EisControllerOutput {
  std::shared_ptr<WarpMesh> warp_mesh;
  std::shared_ptr<EisResult> eis_result;     // `result_fence` by the preview's call, `kernel_fence` by the video's
  std::shared_ptr<TnrAlignStats> video_gmv;  // of the video; only signalled, once the mesh is there
  std::shared_ptr<Image> foreground_mask;
  std::shared_ptr<CamDataDump> dump_data;  // gets what the algorithm was sent and gave
};

struct EisSampleWindows {
  std::optional<SampleQueryWindow> gyro;
  std::optional<SampleQueryWindow> accelerometer;
};

// Thread-safe.
class EisContext {
 public:
  virtual ~EisContext() = default;

  // InvalidArgument without metadata. Motion vectors are copied into memory of `allocator`, which the algorithm keeps
  // for some frames, at most until the last context goes.
  virtual Status Process(Allocator& allocator, const EisControllerInput& input, const EisControllerOutput& output) = 0;

  // Which samples a frame needs: those since the last that were processed. `..._period` is the sensor's.
  virtual EisSampleWindows GetSampleQueryWindows(const FrameTiming& timing, std::optional<Duration> gyro_period,
                                                 std::optional<Duration> accelerometer_period) = 0;
};

// Thread-safe.
class EisController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kEis;

  // The first context sets the algorithm up for all, and with the last one it ends.
  virtual StatusOr<std::unique_ptr<EisContext>> CreateContext(const EisContextOptions& options) = 0;

  // The two margins for a stream of that size; `num_lookahead_frames` is left alone.
  virtual StatusOr<EisStaticInfo> GetStaticInfo(Size size, uint32_t eis_mode) = 0;

  virtual bool UsesReducedLookahead() const = 0;  // the video comes 460 ms after its exposure
  // A frame's samples end with the last row that its picture shows, not with the frame.
  virtual bool UsesCropWindowSampleInterval() const = 0;
  virtual bool SupportsLensPositionInput() const = 0;
  virtual Size GetWarpMeshSize() const = 0;

  virtual bool IsForegroundMaskSupported() const = 0;
  // Unimplemented where it is not.
  virtual StatusOr<AllocationSpec> GetForegroundMaskAllocationSpec() const = 0;
};

}  // namespace rezaz
