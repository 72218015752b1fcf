// The flash, as the torch and the flash node use it, and as its driver offers it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/sensor/flash_device_spec.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/sensor_properties.h"

namespace rezaz {

class QmisFence;
struct TorchAppliedResult;  // platform/algorithms/z3a/algo_records.h

enum class FlashControlMode : uint32_t { kOff = 0, kFlash = 1, kTorch = 2, kStrobeControlled = 3 };

struct FlashSetting {
  FlashControlMode mode = FlashControlMode::kOff;
  std::vector<float> currents;    // mA, one for each LED
  bool is_torch_control = false;  // switched by the user, not by a frame
  // Of a single flash: which frame's start it waits for. None, or one that has passed: it fires at once.
  std::optional<SensorProperties::FrameEvent> fires_at = {};
  // Or, for the first frame of a stream, that it waits for the stream's start.
  std::shared_ptr<QmisFence> fires_after = nullptr;
  // Of a single flash: its frame's end, so that it does not light the next one. None: it lasts as long as it can.
  std::optional<SensorProperties::FrameEvent> ends_at = {};
};

// What the driver did with a setting.
struct ApplyDetail {
  enum class Event : uint32_t { kNone = 0, kPowerUp = 1, kTorchOn = 2, kTorchOff = 3, kFlash = 4 };

  Event event = Event::kNone;
  std::optional<std::pair<int64_t, int64_t>> apply_interval;  // begin and end, boot time in ns; of every event
  std::optional<float> torch_current;                         // mA
};

class FlashDriver {
 public:
  virtual ~FlashDriver() = default;
  virtual std::string GetName() const = 0;
  virtual Status PowerUp() = 0;
  virtual Status PowerDown() = 0;
  virtual StatusOr<ApplyDetail> Apply(const FlashSetting& setting) = 0;
  virtual StatusOr<uint32_t> GetState() = 0;  // an android.flash.state value
  virtual const rezaz_api::FlashDeviceSpec& GetDeviceSpec() const = 0;
};

class FlashController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kFlash;

  // Counted: the flash has power while somebody needs it.
  virtual Status PowerUp() = 0;
  virtual Status PowerDown() = 0;

  virtual Status Apply(const FlashSetting& setting) = 0;
  virtual StatusOr<uint32_t> GetState() = 0;
  virtual const rezaz_api::FlashDeviceSpec& GetDeviceSpec() const = 0;

  // What the torch did between two boot times in ns; INT64_MAX twice asks for the latest state. Internal for a time
  // before all that is remembered.
  virtual StatusOr<TorchAppliedResult> GetTorchAppliedResult(int64_t begin, int64_t end) const = 0;
};

}  // namespace rezaz
