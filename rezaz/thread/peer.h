// Another process, which may take for ever to answer a call. The calls are made one at a time, on a thread of their
// own, so that none keeps its caller, and the locks that this one holds, for longer than a limit. A call that takes
// longer hangs: the peer counts as dead, and whatever it is asked fails at once, until the call does return.
//
// On a thread with a CommonLockScope, where other cameras wait, a peer may be told something, for which nobody waits
// then, but not asked: whoever needs an answer there asks before. A breach is logged.
//
//   Peer provider_{"config provider"};
//   const StatusOr<std::string> name = provider_.Ask([remote]() -> StatusOr<std::string> { return NameOf(*remote); });
#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <type_traits>
#include <utility>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

// Thread-safe. A call may outlast its caller and this object, so it owns all that it uses.
class Peer {
 public:
  static constexpr Duration kLimit = Seconds(1);

  // `on_death` runs once for each call that hangs, on the thread of the first caller to notice, who may hold any lock:
  // it only hands the matter on.
  explicit Peer(std::string name, std::function<void()> on_death = nullptr);
  // Waits for the calls that are under way, but not for one that hangs.
  ~Peer();

  // Returns what the call returns, a Status or a StatusOr. Unavailable when the peer is dead. A call that has not begun
  // within the limit is never made.
  template <typename Call>
  std::invoke_result_t<Call> Ask(Call call, Duration limit = kLimit) {
    using Answer = std::invoke_result_t<Call>;
    const auto answer = std::make_shared<std::optional<Answer>>();
    const Status status = Make({.run =
                                    [call = std::move(call), answer]() mutable {
                                      answer->emplace(call());
                                      return OkStatus();
                                    },
                                .limit = limit});
    if (!status.ok()) return status;
    return *std::move(*answer);
  }

  // For a call that may rightly take long, and one that must be made, be it when a dead peer has come back to life. The
  // caller waits for its outcome for `patience`, and then goes on with OK; a later failure is logged. Who comes behind
  // a call for which nobody waits any more does not wait either.
  Status Tell(std::function<Status()> call, Duration patience, Duration limit);

  // Unavailable when the peer is dead. Makes no call, and waits for none.
  Status Check();

 private:
  using Clock = std::chrono::steady_clock;

  struct Call {
    std::function<Status()> run;
    Duration limit;
    std::optional<Duration> patience = std::nullopt;  // none: the call is dropped when its caller gives up
    std::optional<Status> outcome = std::nullopt;
    bool has_begun = false;
    bool is_left = false;  // the caller has gone on
  };

  // What the thread works on, also when a call has outlasted this object.
  struct Line {
    void Work();
    // Also when the call that is being made takes too long just now.
    bool IsDead() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex);
    Status DeadError() const;

    std::string name;
    Mutex mutex;
    CondVar changed;
    std::deque<std::shared_ptr<Call>> waiting ABSL_GUARDED_BY(mutex);
    std::optional<Clock::time_point> hangs_at ABSL_GUARDED_BY(mutex);  // of the call that is being made
    bool is_slow ABSL_GUARDED_BY(mutex) = false;                       // the caller of that one has gone on
    bool is_dead ABSL_GUARDED_BY(mutex) = false;
    bool is_death_news ABSL_GUARDED_BY(mutex) = false;                 // nobody has been told
    std::deque<std::shared_ptr<Call>> dropped ABSL_GUARDED_BY(mutex);  // with that death
    bool is_closed ABSL_GUARDED_BY(mutex) = false;                     // the thread ends when nothing waits
  };

  Status Make(Call made);
  Status Await(const std::shared_ptr<Call>& call);
  void AnnounceDeath();

  const std::shared_ptr<Line> line_ = std::make_shared<Line>();
  const std::function<void()> on_death_;
  std::thread thread_;  // from the first call on
};

}  // namespace rezaz
