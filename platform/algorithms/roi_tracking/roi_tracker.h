// Follows a region from picture to picture. This one looks for where the picture is most like it was there; the
// kind of tracker, the options and the timing change nothing.
#pragma once

#include <cstdint>
#include <memory>

namespace rezaz {

struct TrackerOptions {
  bool use_gpu_input = false;
  bool tpu_support = false;
  bool dsp_support = false;
};

// In pixels of the frame.
struct TrackerRoi {
  float x = 0;
  float y = 0;
  float width = 0;  // 0: lost
  float height = 0;
  float confidence = 0;
  bool is_refreshed = false;  // the tracker has taken a new look at the subject
};

// How the rows of a frame were exposed, for trackers that use the gyroscope.
struct TrackerTiming {
  int64_t timestamp = 0;  // ns, of the middle of the frame
  int64_t row_span = 0;   // ns, from the first row to the last
  float crop_width = 0;
  float crop_height = 0;
  float focal_length_pixels = 0;
  bool rows_read_backwards = false;
  uint32_t camera_id = 0;
  int32_t width = 0;
  int32_t height = 0;
  float focal_length = 0;  // mm
  bool valid = false;
};

struct TrackerFrame {
  struct Plane {
    const uint8_t* data = nullptr;
    int32_t row_stride = 0;
    int32_t pixel_stride = 0;
  };

  int32_t orientation = 0;  // of the device, in degrees
  float crop_ratio = 1;     // the share of the frame that the user sees
  int32_t width = 0;
  int32_t height = 0;
  Plane y;
  Plane cb;
  Plane cr;
  TrackerTiming current;
  TrackerTiming previous;
};

// One call at a time.
class RoiTracker {
 public:
  // Null when there is no such tracker.
  static std::unique_ptr<RoiTracker> CreateTracker(const TrackerOptions& options, int32_t type);
  virtual ~RoiTracker() = default;

  virtual void SetDSPAvailable(bool available) = 0;
  virtual void SetUpdateRoiResizeOnDsp(bool enabled) = 0;

  // False when the frame cannot be used. `roi` is where to start, and then what is followed.
  virtual bool StartTracking(const TrackerFrame& frame, TrackerRoi& roi) = 0;
  virtual bool UpdateRoi(const TrackerFrame& frame, TrackerRoi& roi) = 0;
  virtual void StopTracking() = 0;
};

}  // namespace rezaz
