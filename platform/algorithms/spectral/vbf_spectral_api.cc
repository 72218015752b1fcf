#include "platform/algorithms/spectral/vbf_spectral_api.h"

#include <pthread.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <memory>
#include <numeric>
#include <span>
#include <thread>

#include "platform/algorithms/spectral/simulated_spectral_sensors.h"
#include "platform/android/simulated_world.h"
#include "platform/imaging_driver/scene.h"
#include "platform/thread/mutex.h"

namespace vbf {
namespace {

using namespace std::chrono_literals;
using imaging_driver::BootTime;
using std::chrono::nanoseconds;

constexpr int32_t kDone = 0;
constexpr int32_t kRefused = 1;
constexpr nanoseconds kReportInterval = 100ms;
constexpr nanoseconds kSampleInterval = 500us;
constexpr double kFlickerCountsPerLux = 100;

// The one coprocessor. Its mutex also guards the sessions, and is held for callbacks.
struct Coprocessor {
  static Coprocessor& Get() {
    static Coprocessor& instance = *std::make_unique<Coprocessor>().release();  // drivers may end with the process
    return instance;
  }

  bool TakeFailure() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex) { return failures > 0 && failures--; }

  platform::Mutex mutex;
  platform::CondVar changed;
  platform::SpectralState state ABSL_GUARDED_BY(mutex);
  int failures ABSL_GUARDED_BY(mutex) = 0;
};

class SimulatedApi final : public VbfSpectralApi {
 public:
  explicit SimulatedApi(VbfSpectralApiCallbackInterface& callback) : callback_(callback) {}

  ~SimulatedApi() {
    {
      const platform::MutexLock lock(chip_.mutex);
      ending_ = true;
      while (!sessions_.empty()) Close(sessions_.begin()->first);
      chip_.state.torch_on.reset();
    }
    chip_.changed.SignalAll();
    reporter_.join();
  }

  int32_t OpenAls(const char* sensor, uint32_t* session_id, uint32_t report_mode) override {
    return Call([&] {
      chip_.mutex.AssertHeld();
      *session_id = Open({.sensor = sensor});
      chip_.state.als_modes[sensor] = report_mode;
      chip_.state.als_reports = 0;
      return true;
    });
  }

  int32_t ChangeAlsReportMode(uint32_t session_id, uint32_t report_mode) override {
    // A session that refuses this is lost.
    const int32_t result = Call([&] {
      chip_.mutex.AssertHeld();
      if (sessions_.contains(session_id)) chip_.state.als_modes[sessions_[session_id].sensor] = report_mode;
      return sessions_.contains(session_id);
    });
    if (const platform::MutexLock lock(chip_.mutex); result != kDone) Close(session_id);
    return result;
  }

  int32_t CloseAls(uint32_t session_id) override { return DisableFlicker(session_id); }

  int32_t SetFlickerChannel(const char* sensor, uint32_t channel_mask, uint32_t /*fallback_mask*/) override {
    return Call([&] {
      chip_.mutex.AssertHeld();
      chip_.state.flicker_channels[sensor] = channel_mask;
      return true;
    });
  }

  int32_t EnableFlicker(const char* sensor, int32_t* buffer, uint32_t size, uint32_t /*option*/,
                        uint32_t* session_id) override {
    return Call([&] {
      chip_.mutex.AssertHeld();
      if (buffer == nullptr || size == 0) return false;
      *session_id = Open({.sensor = sensor, .buffer = {buffer, size}});
      chip_.state.flickering.insert(sensor);
      chip_.state.flicker_reports = 0;
      return true;
    });
  }

  int32_t DisableFlicker(uint32_t session_id) override {
    return Call([&] {
      chip_.mutex.AssertHeld();
      return Close(session_id);
    });
  }

  uint32_t QuerySensor(uint32_t /*kind*/, const char* /*sensor*/) override { return 1; }

  int32_t SetTorchState(uint32_t /*index*/, bool on) override {
    return Call([&] {
      chip_.mutex.AssertHeld();
      chip_.state.torch_on = on;
      return true;
    });
  }

 private:
  struct Session {
    std::string sensor;
    std::span<int32_t> buffer;  // of a flicker session
    nanoseconds next_sample = BootTime();
    nanoseconds next_report = next_sample + kReportInterval;
    std::optional<std::pair<float, float>> reported_light;
  };

  int32_t Call(const auto& succeeds) {
    const platform::MutexLock lock(chip_.mutex);
    chip_.changed.SignalAll();
    return !chip_.TakeFailure() && succeeds() ? kDone : kRefused;
  }

  uint32_t Open(Session session) ABSL_EXCLUSIVE_LOCKS_REQUIRED(chip_.mutex) {
    return sessions_.emplace(++last_id_, std::move(session)).first->first;
  }

  bool Close(uint32_t id) ABSL_EXCLUSIVE_LOCKS_REQUIRED(chip_.mutex) {
    const auto session = sessions_.extract(id);
    if (session.empty()) return false;
    const std::string& sensor = session.mapped().sensor;
    session.mapped().buffer.empty() ? chip_.state.als_modes.erase(sensor) : chip_.state.flickering.erase(sensor);
    return true;
  }

  void Report() {
    pthread_setname_np(pthread_self(), "SimSpectral");
    platform::MutexLock lock(chip_.mutex);
    callback_.OnConnected();
    while (!ending_) {
      nanoseconds next = nanoseconds::max();
      for (auto& [id, session] : sessions_) {
        if (const nanoseconds now = BootTime(); session.next_report <= now) {
          session.buffer.empty() ? ReportAmbientLight(id, session, now) : ReportFlicker(id, session, now);
          session.next_report = now + kReportInterval;
          chip_.changed.SignalAll();
        }
        next = std::min(next, session.next_report);
      }
      if (sessions_.empty()) {
        chip_.changed.Wait(chip_.mutex);
      } else {
        chip_.changed.WaitUntil(chip_.mutex, std::chrono::steady_clock::now() + (next - BootTime()));
      }
    }
  }

  void ReportAmbientLight(uint32_t id, Session& session, nanoseconds now) ABSL_EXCLUSIVE_LOCKS_REQUIRED(chip_.mutex) {
    constexpr int kChannels = 6;
    constexpr int kOwnOrder[kChannels] = {0, 3, 2, 5, 4, 1};
    const platform::Light light = platform::CurrentLight();
    const std::pair shown(light.lux, light.color_temperature);
    if (std::exchange(session.reported_light, shown) == shown &&
        chip_.state.als_modes[session.sensor] == kAlsOnChange) {
      return;
    }
    const auto [red, green, blue] = imaging_driver::IlluminantResponse(light.color_temperature);
    const float responses[kChannels] = {red + green + blue, red, green, blue};
    std::array<float, 16> values = {};
    for (int i = 0; i < kChannels; ++i) {
      values[session.sensor.starts_with("SPCTR6") ? kOwnOrder[i] : i] = light.lux * responses[i];
      values[kChannels + i] = 1;
    }
    values[2 * kChannels] = light.lux;
    std::memcpy(&values[14], &now, sizeof(uint64_t));
    const AlsReport report = {.values = values.data(), .count = values.size()};
    callback_.OnAlsData(kDone, id, &report);
    ++chip_.state.als_reports;
  }

  // After a stall the samples come in several reports, so that they stay evenly spaced.
  void ReportFlicker(uint32_t id, Session& session, nanoseconds now) ABSL_EXCLUSIVE_LOCKS_REQUIRED(chip_.mutex) {
    const platform::Light light = platform::CurrentLight();
    const double seconds = std::chrono::duration<double>(kSampleInterval).count();
    while (const size_t due = (now - session.next_sample) / kSampleInterval) {
      const std::span<int32_t> samples = session.buffer.first(std::min(due, session.buffer.size()));
      for (int32_t& sample : samples) {
        const double factor = platform::FlickerFactor(light.mains_hz, session.next_sample, seconds);
        sample = std::lround(std::min<double>(light.lux * kFlickerCountsPerLux * factor, INT32_MAX));
        session.next_sample += kSampleInterval;
      }
      const auto [least, most] = std::ranges::minmax(samples);
      const FlickerReport report = {
          .saturated = most == INT32_MAX,
          .gain = 1,
          .channel_mask = static_cast<uint16_t>(chip_.state.flicker_channels[session.sensor]),
          .num_samples = static_cast<int32_t>(samples.size()),
          .min_sample = static_cast<uint32_t>(least),
          .max_sample = static_cast<uint32_t>(most),
          .mean_sample = static_cast<uint32_t>(std::accumulate(samples.begin(), samples.end(), 0.0) / samples.size()),
          .sampling_hz = static_cast<float>(1 / seconds),
          .samples = samples.data()};
      callback_.OnFlickerData(id, &report);
      ++chip_.state.flicker_reports;
    }
  }

  Coprocessor& chip_ = Coprocessor::Get();
  VbfSpectralApiCallbackInterface& callback_;
  std::map<uint32_t, Session> sessions_ ABSL_GUARDED_BY(chip_.mutex);
  uint32_t last_id_ ABSL_GUARDED_BY(chip_.mutex) = 0;
  bool ending_ ABSL_GUARDED_BY(chip_.mutex) = false;
  std::thread reporter_{[this] { Report(); }};
};

}  // namespace

int32_t VbfSpectralApi::Create(VbfSpectralApi** api, VbfSpectralApiCallbackInterface* callback, VbfLogLevel /*level*/) {
  Coprocessor& chip = Coprocessor::Get();
  if (const platform::MutexLock lock(chip.mutex); api == nullptr || callback == nullptr || chip.TakeFailure())
    return kRefused;
  *api = std::make_unique<SimulatedApi>(*callback).release();
  return kDone;
}

int32_t VbfSpectralApi::Destroy(VbfSpectralApi** api) {
  const std::unique_ptr<SimulatedApi> owner(static_cast<SimulatedApi*>(std::exchange(*api, nullptr)));
  return owner != nullptr ? kDone : kRefused;
}

}  // namespace vbf

namespace platform {

bool WaitForSpectralState(const std::function<bool(const SpectralState&)>& holds) {
  vbf::Coprocessor& chip = vbf::Coprocessor::Get();
  platform::MutexLock lock(chip.mutex);
  return chip.changed.WaitFor(chip.mutex, std::chrono::minutes(1), [&] {
    chip.mutex.AssertHeld();
    return holds(chip.state);
  });
}

void FailSpectralCalls(int count) {
  vbf::Coprocessor& chip = vbf::Coprocessor::Get();
  const platform::MutexLock lock(chip.mutex);
  chip.failures = count;
}

}  // namespace platform
