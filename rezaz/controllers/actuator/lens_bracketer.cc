#include "rezaz/controllers/actuator/lens_bracketer.h"

#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/thread/thread_schedule.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

constexpr float kSmallestStep = 0.01F;
constexpr Duration kTolerance = Milliseconds(1);

}  // namespace

void LensBracketer::Enable(bool enable) {
  MutexLock control(control_mutex_);
  if (enable == thread_.joinable()) return;
  {
    MutexLock lock(mutex_);
    running_ = enable;
    missed_steps_ = 0;
    if (!enable) steps_.clear();
  }
  if (enable) {
    LOG(INFO) << name_ << ": Enabling thread for bracket lens position";
    thread_ = std::thread([this] { Run(); });
  } else {
    LOG(INFO) << name_ << ": Abort bracket lens position thread.";
    changed_.Signal();
    thread_.join();
  }
}

Status LensBracketer::Queue(const Move& move) {
  CHECK(move.batch_size > 1 && std::ssize(move.positions) <= move.batch_size);
  const float distance = move.to - move.from;
  if (!(std::abs(distance) >= move.batch_size * kSmallestStep)) {
    return UnavailableError("No big enough position movement for bracket lens position");
  }
  const int32_t count = move.positions.empty() ? move.batch_size : std::ssize(move.positions);
  const int64_t interval_ns = ToInt64Nanoseconds(move.duration) / move.batch_size;
  const int64_t now = GetCurrentBootTimeNanos();
  MutexLock lock(mutex_);
  for (int32_t i = 0; i < count; ++i) {
    const bool is_last = i == count - 1;
    const float position = move.positions.empty() ? move.from + (i + 1) * (distance / count) : move.positions[i];
    steps_.push_back({is_last ? move.to : position, now + i * interval_ns, move.camera_number, is_last});
  }
  changed_.Signal();
  return OkStatus();
}

void LensBracketer::ClearBracketQueue() {
  MutexLock lock(mutex_);
  steps_.clear();
  ++times_cleared_;
  changed_.Signal();
}

void LensBracketer::Run() {
  ApplyThreadSchedule({.name = "ActBracketLens"});
  while (const std::optional<BracketEntry> step = WaitForStep()) {
    if (const Status status = set_focus_(step->camera_number, step->position); !status.ok()) {
      LOG_EVERY_N_SEC(WARNING, 1) << name_ << " failed to set focus, " << status;
    }
  }
}

std::optional<LensBracketer::BracketEntry> LensBracketer::WaitForStep() {
  MutexLock lock(mutex_);
  while (running_) {
    if (steps_.empty()) {
      changed_.Wait(mutex_);
      continue;
    }
    const BracketEntry step = steps_.front();
    steps_.pop_front();
    const Duration remaining = Nanoseconds(step.time_ns - GetCurrentBootTimeNanos());
    if (!step.is_last && -remaining > Stretched(kTolerance)) {
      ++missed_steps_;
      LOG_EVERY_N_SEC(WARNING, 1) << "Missing actuator set time for bracket lens position. Total number of missing "
                                  << "frames: " << missed_steps_;
      continue;
    }
    const auto abandoned = [this, times_cleared = times_cleared_] {
      mutex_.AssertHeld();
      return !running_ || times_cleared_ != times_cleared;
    };
    if (!changed_.WaitFor(mutex_, remaining, abandoned)) return step;
  }
  return std::nullopt;
}

}  // namespace rezaz
