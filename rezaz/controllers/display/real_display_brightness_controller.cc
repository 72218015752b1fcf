/*
 * Samples the displays on a background thread into one cached record, which users copy out under a
 * mutex. The controller keeps just a weak pointer to the sampler, so the users' shared pointers
 * decide how long the thread runs, and the last one to go stops and joins it. The readers are used
 * by the constructor first and by the thread after that, so they need no lock.
 */
#include "rezaz/controllers/display/real_display_brightness_controller.h"

#include <pthread.h>

#include <thread>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/device/poll_interrupt.h"
#include "rezaz/utils/display_state_reader/display_state_reader.h"

namespace rezaz {
namespace {

// Null for a display that does not open.
StatusOr<std::unique_ptr<DisplayStateReader>> OpenDisplay(DisplayType type, std::string_view failure) {
  // A failure here fails the whole request, unlike a display that does not open, which becomes a
  // null reader.
  ASSIGN_OR_RETURN(auto interrupt, PollInterrupt::Create(MakeSyscallInterface()));
  auto reader = DisplayStateReader::Create(type, std::move(interrupt), MakeSyscallInterface());
  if (reader.ok()) return reader;
  LOG(ERROR) << failure << reader.status();
  return std::unique_ptr<DisplayStateReader>();
}

Status SampleDisplay(DisplayStateReader* reader, std::optional<DisplaySample>& sample) {
  // A missing display counts as success with an empty sample, so it does not spoil the other
  // one's.
  if (reader == nullptr) return OkStatus();
  ASSIGN_OR_RETURN(const DisplayState state, reader->GetDisplayState());
  sample = {.display_on = (state & (kDisplayStateOn | kDisplayStateHbm)) != 0,
            .timestamp_ns = GetCurrentBootTimeNanos()};
  if (sample->display_on) {
    // On failure the sample is left half filled, which is harmless because Sample then drops the
    // whole record.
    ASSIGN_OR_RETURN(sample->brightness, reader->GetBrightness());
  }
  return OkStatus();
}

class DisplaySampler : public DisplayBrightnessContext {
 public:
  DisplaySampler(bool has_secondary_display, std::unique_ptr<DisplayStateReader> primary,
                 std::unique_ptr<DisplayStateReader> secondary, Duration period)
      : has_secondary_display_(has_secondary_display), primary_(std::move(primary)), secondary_(std::move(secondary)) {
    // With nothing to read there is no thread and no data, and GetDisplayData stays at its error.
    if (primary_ == nullptr && secondary_ == nullptr) return;
    Sample();
    thread_ = std::thread([this, period] {
      pthread_setname_np(pthread_self(), "SampleDisplay");
      while (WaitWhileRunning(period)) Sample();
    });
  }

  ~DisplaySampler() override {
    {
      // Changing the flag under the mutex keeps the signal from falling between the thread's check
      // and its wait, where it would be lost.
      const MutexLock lock(mutex_);
      running_ = false;
    }
    stopped_.Signal();
    // The thread uses the readers and the members through `this`, so it must end before they are
    // destroyed.
    if (thread_.joinable()) thread_.join();
  }

  StatusOr<DisplayData> GetDisplayData() override {
    const MutexLock lock(mutex_);
    if (data_) return *data_;
    return InternalError("No cached display data.");
  }

 private:
  bool WaitWhileRunning(Duration period) {
    const MutexLock lock(mutex_);
    // The wait yields true once running_ is cleared, which ends the loop early; after a full
    // period it yields false and the next sample follows.
    return !stopped_.WaitFor(mutex_, period, [this] {
      mutex_.AssertHeld();
      return !running_;
    });
  }

  void Sample() {
    DisplayData data = {.has_secondary_display = has_secondary_display_};
    Status status = SampleDisplay(primary_.get(), data.primary);
    // Both displays succeed or neither is published: if the secondary fails, the cache also keeps
    // the older primary sample.
    if (status.ok()) status = SampleDisplay(secondary_.get(), data.secondary);
    if (!status.ok()) {
      LOG_EVERY_N_SEC(WARNING, 3) << "Failed to sample display data, status: " << status;
      return;
    }
    // Locked just for the copy, so slow reads above do not hold up GetDisplayData.
    const MutexLock lock(mutex_);
    data_ = data;
  }

  const bool has_secondary_display_;
  const std::unique_ptr<DisplayStateReader> primary_;
  const std::unique_ptr<DisplayStateReader> secondary_;

  Mutex mutex_;
  CondVar stopped_;
  bool running_ ABSL_GUARDED_BY(mutex_) = true;
  std::optional<DisplayData> data_ ABSL_GUARDED_BY(mutex_);
  std::thread thread_;
};

}  // namespace

StatusOr<std::shared_ptr<DisplayBrightnessContext>> RealDisplayBrightnessController::GetContext() {
  // Held until the new context is stored, so that two callers at once cannot start two samplers.
  const MutexLock lock(mutex_);
  if (std::shared_ptr<DisplayBrightnessContext> live = context_.lock()) return live;

  ASSIGN_OR_RETURN(auto primary, OpenDisplay(kDisplayTypePrimary, "Failed to create reader for primary display: "));
  std::unique_ptr<DisplayStateReader> secondary;
  if (has_secondary_display_) {
    ASSIGN_OR_RETURN(secondary, OpenDisplay(kDisplayTypeSecondary, "Failed to create reader for secondary display: "));
  }
  const std::shared_ptr<DisplayBrightnessContext> context = std::make_shared<DisplaySampler>(
      has_secondary_display_, std::move(primary), std::move(secondary), sampling_period_);
  context_ = context;
  return context;
}

}  // namespace rezaz
