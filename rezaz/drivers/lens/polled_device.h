// What a lens part's driver stands on: one block of registers, of which a thread reads one again and again while it is
// polled.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/utils/actuator_base/sampling_source.h"

namespace rezaz {

class QmisClient;

// Thread-safe. Errors name the device.
class PolledDevice {
 public:
  static constexpr Duration kSamplingPeriod = Milliseconds(5);

  struct Listener {
    std::function<void(int64_t time_ns, uint32_t value)> on_value;
    std::function<void(bool)> on_polling;  // false also while the register cannot be read
  };

  PolledDevice(std::unique_ptr<QmisClient> client, uint32_t polled_register);
  ~PolledDevice();

  // Before the first poll. The listener must not switch polling or power.
  void SetListener(Listener listener) { listener_ = std::move(listener); }
  template <typename Sample>
  void SetListener(SamplingCallbacks<Sample> callbacks, std::function<Sample(int64_t, uint32_t)> make_sample) {
    SetListener({[append = callbacks.on_samples, make_sample](int64_t time_ns, uint32_t value) {
                   append({make_sample(time_ns, value)});
                 },
                 callbacks.on_sampling_enabled});
  }

  const std::string& name() const;

  // Each does nothing in the state that it leads to. A power-down also ends the polling.
  Status PowerUp();
  Status PowerDown();
  void StartPolling(Duration period = kSamplingPeriod);  // changes the period, if it is polled already
  void StopPolling();

  StatusOr<uint32_t> Read(uint32_t offset);
  Status Write(uint32_t offset, uint32_t value);

 private:
  void Poll();
  bool WaitForNextPoll();

  const std::unique_ptr<QmisClient> client_;
  const uint32_t polled_register_;
  Listener listener_;

  Mutex control_mutex_;  // taken before mutex_
  bool powered_ ABSL_GUARDED_BY(control_mutex_) = false;
  std::thread thread_ ABSL_GUARDED_BY(control_mutex_);

  Mutex mutex_;
  CondVar stopped_;
  std::optional<Duration> period_ ABSL_GUARDED_BY(mutex_);  // none: the thread is to end
};

}  // namespace rezaz
