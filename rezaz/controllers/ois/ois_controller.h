// The optical image stabilisation of one camera.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <optional>

#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class OisSamplePacket;  // rezaz/api/algo/data_types/common.h
struct TimestampPair;

enum class OisMode : uint32_t { kOff = 0, kMovie = 1, kStill = 2, kStandby = 3 };
enum class MovieAngleLimit : uint8_t { kSmall = 0, kMedium = 1, kLarge = 2 };

struct OisModeConfig {
  friend bool operator==(const OisModeConfig&, const OisModeConfig&) = default;

  OisMode mode = OisMode::kStill;
  std::optional<MovieAngleLimit> movie_angle_limit = {};
};

std::ostream& operator<<(std::ostream& out, OisMode mode);                 // "Still"
std::ostream& operator<<(std::ostream& out, const OisModeConfig& config);  // "Movie - Small"

struct OisPowerUpRequest {
  CameraId camera_id;
  bool power_up = true;  // false for those who only read samples

  // These count for the user who switches the power on.
  OisCodePerDegreeCalibration calibration = {};
  OisMode initial_mode = OisMode::kStill;
  bool enable_periodic_sampling = false;
  bool allow_async_stream_on = false;
  uint8_t orientation_sensitivity_profile = 0;

  bool defer_power_down = false;  // where the module allows it: until PowerDownIfIdle or the session's close
};

// What the stabiliser needs to know of each frame.
// This program's controllers do not read sensor_temperature or additional_offset.
struct OisUpdateRequest {
  std::optional<uint32_t> actuator_raw_position;
  std::optional<float> focus_distance;  // dioptres
  bool jitter = false;
  std::optional<float> sensor_temperature;
  std::optional<PointF> additional_offset;  // pixels
  bool fast_centering = false;
};

// Keeps the power on, if it was asked to, and reads samples with offsets in its camera's pixels. Intervals include both
// ends, in ns of the boot clock. Its controller outlives it.
class OisPowerHandle {
 public:
  virtual ~OisPowerHandle() = default;

  // Signalled when the interval is complete, or at once while the stabiliser does not sample.
  virtual StatusOr<std::shared_ptr<OisSamplePacket>> QuerySamples(int64_t start_ns, int64_t end_ns) = 0;
  // What there is now.
  virtual StatusOr<std::shared_ptr<OisSamplePacket>> FetchSamples(int64_t start_ns, int64_t end_ns) = 0;
};

// Thread-safe.
class OisController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kOis;

  virtual StatusOr<std::unique_ptr<OisPowerHandle>> PowerUp(const OisPowerUpRequest& request) = 0;
  virtual Status PowerDownIfIdle() = 0;

  // Gives the mode in effect: a standby waits until the sensor has stopped. There is an angle limit exactly for kMovie
  // on a stabiliser that requires one; else InvalidArgument.
  virtual StatusOr<OisModeConfig> SetMode(const OisModeConfig& config) = 0;
  virtual Status ForwardWhenNotStandby(const OisUpdateRequest& request) = 0;
  virtual void SetDeviceOrientation(uint32_t orientation) = 0;  // only where it is required

  virtual void AddOisTimestampPair(const TimestampPair& pair) = 0;
  virtual void CancelPendingSampleQueries() = 0;

  virtual bool UsesLensPosition() const = 0;
  virtual bool SupportOisAdditionalOffset() const = 0;
  virtual bool RequiresMovieAngleLimit() const = 0;
  virtual bool RequiresDeviceOrientation() const = 0;
};

}  // namespace rezaz
