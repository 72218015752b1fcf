#include "platform/imaging_driver/pacer.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <thread>

#include "platform/android/properties.h"
#include "platform/imaging_driver/descriptor.h"
#include "platform/imaging_driver/held_time.h"

namespace imaging_driver {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::nanoseconds kLongestHold = 1s;
constexpr std::chrono::nanoseconds kScanInterval = 1ms;

// Each answer that is under way has a share.
const std::shared_ptr<const void>& AnswersUnderWay() {
  static const auto& answers = *std::make_unique<std::shared_ptr<const void>>(std::make_shared<int>()).release();
  return answers;
}

// A thread that waits for the process to be idle. Its looking is no work, or two of them would wait for each other.
class IdleWaiter {
 public:
  // A hold has work to do afterwards, which an observer waits for as well.
  enum class Kind { kHold, kObserver };

  explicit IdleWaiter(Kind kind) : kind_(kind) {
    const platform::MutexLock lock(All().mutex);
    All().kinds[gettid()] = kind;
  }
  ~IdleWaiter() {
    const platform::MutexLock lock(All().mutex);
    All().kinds.erase(gettid());
  }

  bool Wait(std::chrono::nanoseconds limit) const {
    const std::chrono::nanoseconds deadline = BootTime() + limit;
    // One scan can miss work that passes from a thread not yet seen to one already seen.
    while (AnotherThreadWorks() || AnotherThreadWorks()) {
      if (BootTime() >= deadline) return false;
      std::this_thread::sleep_for(kScanInterval);
    }
    return true;
  }

 private:
  struct Waiters {
    platform::Mutex mutex;
    std::map<pid_t, Kind> kinds ABSL_GUARDED_BY(mutex);
  };

  static Waiters& All() {
    static Waiters& waiters = *std::make_unique<Waiters>().release();  // sensors may run while the process ends
    return waiters;
  }

  static bool IsRunning(int tasks, const std::string& thread) {
    const Descriptor file(openat(tasks, (thread + "/stat").c_str(), O_RDONLY | O_CLOEXEC));
    char text[64];  // "1234 (name) R ...", with a name of at most 15 characters
    const ssize_t size = file.valid() ? read(file.get(), text, sizeof(text)) : 0;
    const std::string_view line(text, std::max<ssize_t>(size, 0));
    const size_t name_end = line.rfind(')');
    if (name_end == line.npos || name_end + 2 >= line.size()) return false;  // it has ended
    return line[name_end + 2] == 'R' || line[name_end + 2] == 'D';
  }

  bool Works(int tasks, const char* thread) const {
    {
      const platform::MutexLock lock(All().mutex);
      if (const auto waiter = All().kinds.find(std::atoi(thread)); waiter != All().kinds.end()) {
        return kind_ == Kind::kObserver && waiter->second == Kind::kHold;
      }
    }
    return IsRunning(tasks, thread);
  }

  bool AnotherThreadWorks() const {
    // Not for a hold: the hardware may itself wait for that to end.
    if (kind_ == Kind::kObserver && AnswersUnderWay().use_count() > 1) return true;
    const std::unique_ptr<DIR, int (*)(DIR*)> tasks(opendir("/proc/self/task"), closedir);
    if (tasks == nullptr) return false;
    while (const dirent* const entry = readdir(tasks.get())) {
      if (entry->d_name[0] != '.' && Works(dirfd(tasks.get()), entry->d_name)) return true;
    }
    return false;
  }

  const Kind kind_;
};

}  // namespace

std::shared_ptr<const void> AnnounceAnswer() { return AnswersUnderWay(); }

bool WaitUntilIdle(std::chrono::nanoseconds limit) { return IdleWaiter(IdleWaiter::Kind::kObserver).Wait(limit); }

Pacer::Nanoseconds Pacer::Now() const {
  const platform::MutexLock lock(mutex_);
  return NowLocked();
}

Pacer::Nanoseconds Pacer::BeginStream() {
  const platform::MutexLock lock(mutex_);
  return latest_stream_ = NowLocked();
}

Pacer::Nanoseconds Pacer::NowLocked() const { return (holds_ > 0 ? held_since_ : BootTime()) - held_; }

Pacer::Nanoseconds Pacer::ToBootTime(Nanoseconds paced_time) const {
  const platform::MutexLock lock(mutex_);
  return paced_time + held_ + (holds_ > 0 ? BootTime() - held_since_ : 0ns);
}

void Pacer::RunAt(Nanoseconds paced_time, std::function<void()> job) {
  timeline_.RunAt(ToBootTime(paced_time), [this, paced_time, job = std::move(job)]() mutable {
    {
      const platform::MutexLock lock(mutex_);
      if (holds_ > 0) return void(overtaken_jobs_.emplace_back(paced_time, std::move(job)));
    }
    Now() < paced_time ? RunAt(paced_time, std::move(job)) : job();
  });
}

void Pacer::Hold() {
  if (IsPatient()) HoldUntilIdle();
}

Pacer::Nanoseconds Pacer::HoldFrameStart(const void* source, Nanoseconds due, Nanoseconds frame_time) {
  // A workstation can stall for longer than a frame. The stream then goes on from now, not in a burst that would leave
  // the driver no time between two frames.
  if (!IsPatient()) return std::max(due, Now() - frame_time / 4);
  if (source != held_source_ && std::chrono::abs(due - held_due_) < frame_time / 2) return due + left_out_;

  const Nanoseconds stalled_until = BootTime();
  HoldUntilIdle();
  const platform::MutexLock lock(mutex_);
  // A stream that began during a stall would wait for its first frame as long as that lasted, so the others leave out
  // frames that are late: whole ones, which keeps them in step.
  left_out_ = std::max(std::min(latest_stream_, NowLocked()) - due, 0ns) / frame_time * frame_time;
  const Nanoseconds start = due + left_out_;
  held_source_ = source;
  held_due_ = due;
  if (const Nanoseconds stall = NowLocked() - due; stall > 0ns) {  // counts as a hold, so that it too delays all alike
    held_ += NowLocked() - start;
    NoteStall((stalled_until - stall).count(), stalled_until.count());
  }
  return start;
}

bool Pacer::IsPatient() const {
  const std::string chosen = android::base::GetProperty("vendor.camera.sim.pacing", "");
  return chosen == "patient" || (chosen != "real" && pacing_ == Pacing::kPatient);
}

void Pacer::HoldUntilIdle() {
  if (const platform::MutexLock lock(mutex_); holds_++ == 0) {
    held_since_ = BootTime();
    NoteHoldBegins();
  }
  IdleWaiter(IdleWaiter::Kind::kHold).Wait(kLongestHold);
  decltype(overtaken_jobs_) jobs;
  if (const platform::MutexLock lock(mutex_); --holds_ == 0) {
    held_ += BootTime() - held_since_;
    NoteHoldEnds();
    jobs.swap(overtaken_jobs_);
  }
  for (auto& [paced_time, job] : jobs) RunAt(paced_time, std::move(job));
}

}  // namespace imaging_driver
