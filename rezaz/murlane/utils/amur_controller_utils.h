// Turns what the program knows of a frame into data items for the nodes of the capture-pipeline library. A controller
// names the tags that its node takes:
//
//   std::vector<MurMetadataItem> items;
//   utils.ConvertExposureMetadata({mur_tags::kExposureTime, mur_tags::kRollingShutterSkew}, exposure, items);
//   utils.ConvertGyroData({mur_tags::kGyroTimestamp, mur_tags::kGyroPitch}, *packet, items);
//   RETURN_IF_ERROR(node.SendData(items, frame));
//
// The items point into the records that were passed, or into this object until its next conversion of the same kind. A
// value that is absent gives no item.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/algo/data_types/roi_tracking_types.h"
#include "rezaz/api/algo/data_types/saliency_data.h"
#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/motion/motion_samples.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/murlane/mur_metadata_info.h"
#include "rezaz/murlane/mur_node_wrapper.h"

namespace murlane_metadata {
class DeviceSpecificCinematicRenderingData;
}

namespace rezaz {

// Left, top, width, height: the library's order.
using MurRect = std::array<int32_t, 4>;
inline MurRect ToMurRect(const Rect& rect) { return {rect.left(), rect.top(), rect.width(), rect.height()}; }

// How the axes of the gyroscope lie to those of the camera.
struct GyroMapping {
  std::array<int32_t, 3> axis{};
  std::array<int32_t, 3> sign{};
};

// What is fixed about a camera while its node runs.
struct StaticPropertyData {
  bool is_remosaicked = false;
  std::array<uint32_t, 2> input_frame_size{};
  std::array<int32_t, 2> active_array_size{};
  std::array<uint32_t, 2> binning_factor{};  // horizontal, vertical
  MurRect crop{};                            // the part of the active array that the sensor mode reads
  float focal_length_mm = 0;
  float sensor_width_mm = 0;
  std::optional<GyroMapping> gyro_mapping;
  // These two are set by those who send them.
  int32_t lens_facing = 0;
  uint32_t color_filter_arrangement = 0;
};

struct StaticPropertyInputs {
  Size input_frame_size;
  Size active_array_size;
  Rect crop;  // the part of the active array that the sensor mode reads
  std::array<uint32_t, 2> binning_factor{1, 1};
  std::optional<GyroMapping> gyro_mapping;
  double focal_length_mm = 0;
  float sensor_width_mm = 0;
};

struct MurLensDistortionData {
  std::array<float, 12> coefficients{};
  std::array<float, 2> optical_center{};
  std::array<float, 2> normalization{};
  std::array<uint32_t, 4> active_rectangle{};  // corners
  std::array<uint32_t, 4> valid_rectangle{};
};

struct MurCropMetadata {
  std::optional<float> focus_distance;  // dioptres
  MurRect scaler_crop_region{};
  MurRect fd_buffer_crop{};
  MurRect sensor_crop{};
  std::optional<uint32_t> af_state;
};

struct MurExposureMetadata {
  MurExposureMetadata() = default;
  MurExposureMetadata(std::optional<int64_t> soe_aligned_timestamp, std::optional<Duration> exposure,
                      std::optional<Duration> skew);

  std::optional<int64_t> soe_aligned_timestamp;  // all in ns
  std::optional<uint32_t> exposure_time;         // at most 4.29 s
  std::optional<int64_t> rolling_shutter_skew;
};

struct MurAfMetadata {
  std::optional<uint32_t> mode;
  std::vector<uint32_t> regions;  // the first five values are sent: a rectangle and its weight
  std::optional<uint32_t> state;
  std::optional<uint32_t> trigger;
  std::optional<MurRect> roi;
};

// Start and end, ns of the boot clock.
struct SampleQueryWindow {
  int64_t start = 0;
  int64_t end = 0;
  friend bool operator==(const SampleQueryWindow&, const SampleQueryWindow&) = default;
};

// When the samples of a frame are due. What is absent counts as 0.
struct FrameTiming {
  std::optional<int64_t> start_of_exposure;
  std::optional<Duration> exposure_time;
  std::optional<Duration> rolling_shutter_skew;
};

// A camera for a node that must know them all.
struct CameraFovRecord {
  float sensor_width_mm = 0;
  double focal_length_mm = 0;
  absl::flat_hash_map<uint32_t, FovMappingParams> mapping;  // to others, by the library's numbers
};
using CameraFovRecords = absl::flat_hash_map<uint32_t, CameraFovRecord>;  // by the library's numbers

// Not thread-safe, but for the query windows.
class AmurControllerUtils {
 public:
  using Tags = std::initializer_list<CameraMetadataTagId>;
  using Items = std::vector<MurMetadataItem>;

  // Whose data it is: the camera for which the library works, or the one that streams beside it. Each has tags and
  // lists of its own.
  enum class Role { kLead = 0, kFollower = 1 };

  static constexpr uint32_t kUnknownCameraId = UINT32_MAX;
  static uint32_t ToMurlaneCameraId(const ModuleSpec& module);

  // Aborted, with only `is_remosaicked` and the input's size set, when the array has no size.
  static Status InitStaticPropertyData(const ModuleSpec& module, const StaticPropertyInputs& inputs,
                                       StaticPropertyData* data);
  static MurLensDistortionData InitMurLensDistortionData(const LensDistortionCalibration& calibration);
  // The calibration by the model of lenses that the library uses, if the camera has it.
  static std::optional<MurLensDistortionData> FindLensDistortion(Span<const LensDistortionCalibration> calibrations);

  // `camera_id` may be null.
  void ConvertMetadata(Tags tags, const StaticPropertyData& data, const uint32_t* camera_id, Items& items);
  void ConvertLensDistortion(Tags tags, const MurLensDistortionData& data, Items& items);
  void ConvertCropMetadata(Tags tags, const MurCropMetadata& data, Items& items);
  void ConvertExposureMetadata(Tags tags, const MurExposureMetadata& data, Items& items);
  void ConvertAfMetadata(Tags tags, const MurAfMetadata& data, Items& items);

  // The last 20. The unit says which shift the camera's stabiliser reports: 0 pixels, 1 degrees. Null samples: those of
  // the call before once more.
  void ConvertOisData(Tags tags, const std::vector<OisSample>* samples, std::optional<uint32_t> ois_unit, Role role,
                      Items& items);
  // The first 20. There are as many timestamps, or none.
  void ConvertLensPositions(Tags tags, Span<const RawFocusTarget> positions, Span<const int64_t> timestamps, Role role,
                            int32_t position_scale, Items& items);
  // At most 20, evenly over the packet's time. Without tags the packet only moves the next query window on.
  void ConvertGyroData(Tags tags, const GyroSamplePacket& packet, Items& items);
  void ConvertAccelerometerData(Tags tags, const AccelerometerSamplePacket& packet, Items& items);

  // When the camera reads the rows that the picture shows; `margin` longer. With `continue_after_last` it begins at the
  // last sample that was converted. InvalidArgument for an array without height. Thread-safe.
  StatusOr<SampleQueryWindow> GetGyroQueryWindow(const FrameTiming& timing, const StaticPropertyData& data,
                                                 bool continue_after_last, std::optional<Duration> margin) const;
  StatusOr<SampleQueryWindow> GetAccelerometerQueryWindow(const FrameTiming& timing, const StaticPropertyData& data,
                                                          bool continue_after_last,
                                                          std::optional<Duration> margin) const;

  // At most 10 faces with 60 landmarks in all. `keep_previous`: those of the call before once more.
  void ConvertFaces(Tags tags, Span<const rezaz_api::DetectedFace> faces, bool keep_previous, Items& items);

  // Nothing while the data is in work, or when its id is still `last_id`. Aborted for too few regions.
  Status ConvertSaliency(Tags tags, const SaliencyData& data, int64_t& last_id, bool log, Items& items);

  // InvalidArgument for a region without a size, in whose pixels `roi` is.
  Status UpdateRoiTrackingState(uint32_t mode, std::optional<RectF> roi, std::optional<SizeF> region,
                                std::optional<float> confidence, bool log);
  void ConvertRoiTracking(Tags tags, Items& items);
  // Follows the part of the focus region that the request's crop shows.
  Status ConvertAfRoiTracking(Tags tags, const RectF& af_roi, const RectF& scaler_crop_region,
                              std::optional<float> confidence, bool log, Items& items);
  // Follows the first result of the tracker, null without one, in pixels of `crop`.
  Status ConvertRoiTrackingOutput(Tags tags, const std::vector<RoiTrackingResult>* outputs, Size crop, uint32_t mode,
                                  bool log, Items& items);
  // Whether the application, and not 3A, has asked for what was tracked.
  static bool IsZirInitiatedRoiTracking(const std::vector<RoiTrackingResult>& tracked, bool log);
  static bool IsTrackingVendorTagSet(const CameraMetadata& request);

  static Status SendPerCameraSpecData(const std::string& property, const CameraFovRecords& cameras,
                                      MurNodeWrapper& node);
  // What the library needs to render a shallow depth of field on hardware of its own. This device has none, so it is
  // Unavailable, and nobody asks.
  static StatusOr<std::shared_ptr<murlane_metadata::DeviceSpecificCinematicRenderingData>>
  GetDeviceSpecificCinematicRenderingData();

 private:
  struct OisLists {
    std::vector<int32_t> x_dac, y_dac;
    std::vector<float> x_shift, y_shift;
    std::vector<int64_t> timestamps;
  };
  struct LensLists {
    std::vector<int32_t> raw, positions;
    std::vector<uint64_t> timestamps;
  };
  struct MotionLists {
    std::vector<int64_t> timestamps, arrival_timestamps;
    std::vector<float> x, y, z;
  };
  struct FaceLists {
    std::vector<int32_t> ids, landmark_counts;
    std::vector<float> rectangles, landmarks_xy, landmarks_z, poses;
  };
  struct RoiTracking {
    uint32_t mode = 0;
    std::optional<std::array<float, 2>> tracked_point;  // fractions of the region
    std::optional<std::array<int32_t, 2>> roi_size;
    std::optional<int32_t> confidence;  // percent
  };

  std::array<OisLists, 2> ois_;    // by role
  std::array<LensLists, 2> lens_;  // by role
  MotionLists gyro_;
  MotionLists accelerometer_;
  // Read for a camera's next frame while another frame is converted; 0 before the first.
  std::atomic<int64_t> last_gyro_timestamp_ = 0;
  std::atomic<int64_t> last_accelerometer_timestamp_ = 0;
  FaceLists faces_;
  std::array<int32_t, 5> saliency_raw_roi_{};
  std::array<int32_t, 5> saliency_filtered_roi_{};
  RoiTracking tracking_;
};

}  // namespace rezaz
