/*
 * Runs calls in order on one worker thread and lets their callers leave early. Make queues a call
 * through Await, which sleeps until there is an outcome, the caller's time is up or the running
 * call passes its deadline. No watchdog exists: a death is noticed by whoever looks at the line
 * after the deadline. The worker shares ownership of the line, so it can go on after the Peer is
 * gone, and it revives the peer when the hanging call returns.
 */
#include "rezaz/thread/peer.h"

#include <pthread.h>

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/common_lock_scope.h"

namespace rezaz {
namespace {

// Linux allows 16 bytes with the terminator, and pthread_setname_np refuses a longer name instead
// of cutting it.
constexpr size_t kMaxThreadName = 15;

}  // namespace

Peer::Peer(std::string name, std::function<void()> on_death) : on_death_(std::move(on_death)) {
  line_->name = std::move(name);
}

Peer::~Peer() {
  if (!thread_.joinable()) return;
  const bool is_own_call = thread_.get_id() == std::this_thread::get_id();  // which held the last reference
  MutexLock lock(line_->mutex);
  line_->is_closed = true;
  line_->changed.SignalAll();
  // Queued calls are still made before the thread is joined. A call past its deadline ends the
  // wait, and so does running on the worker itself, which cannot join itself.
  while (!line_->is_dead && !is_own_call && (line_->hangs_at || !line_->waiting.empty())) {
    if (!line_->hangs_at) {
      line_->changed.Wait(line_->mutex);
    } else if (Clock::now() < *line_->hangs_at) {
      line_->changed.WaitUntil(line_->mutex, *line_->hangs_at);
    } else {
      line_->is_dead = true;
    }
  }
  const bool is_dead = line_->is_dead;
  lock.unlock();
  if (is_dead || is_own_call) {
    thread_.detach();
  } else {
    thread_.join();
  }
}

Status Peer::Tell(std::function<Status()> call, Duration patience, Duration limit) {
  if (CommonLockScope::IsMarked()) patience = ZeroDuration();
  return Make({.run = std::move(call), .limit = limit, .patience = patience});
}

Status Peer::Make(Call made) {
  if (!made.patience && CommonLockScope::IsMarked()) {
    LOG_EVERY_N_SEC(WARNING, 5) << "The " << line_->name << " is asked while other cameras wait";
  }
  Status status = Await(std::make_shared<Call>(std::move(made)));
  // An ordinary failure of the call gets here too, but AnnounceDeath does nothing unless a death
  // is still unannounced.
  if (!status.ok()) AnnounceDeath();
  return status;
}

Status Peer::Await(const std::shared_ptr<Call>& call) {
  const Clock::time_point gives_up_at = Clock::now() + ToChronoNanoseconds(call->patience.value_or(call->limit));
  Line& line = *line_;

  const MutexLock lock(line.mutex);
  // Only an asked call is refused here. A told one is queued even for a dead peer: its caller gets
  // the error from the loop below, and the call stays in the queue.
  if (!call->patience && line.IsDead()) return line.DeadError();
  line.waiting.push_back(call);
  line.changed.SignalAll();
  if (!thread_.joinable()) thread_ = std::thread([shared_line = line_] { shared_line->Work(); });

  while (!call->outcome) {
    if (line.IsDead()) {
      call->is_left = true;
      return line.DeadError();
    }
    const Clock::time_point now = Clock::now();
    // An asked call that has begun is left only when it hangs, and its limit counts anew from its
    // start. With a limit of 1 s, a call that begins after 0.9 s may keep its caller for 1.9 s.
    const bool may_leave = call->patience || !call->has_begun;
    const bool others_left = call->patience && !call->has_begun && line.is_slow;
    if (others_left || (may_leave && now >= gives_up_at)) {
      call->is_left = true;
      // This frees those queued behind a running call. If the call has not begun, the worker
      // derives the same flag from is_left when it starts it.
      line.is_slow |= call->has_begun;
      if (call->patience) return OkStatus();
      std::erase(line.waiting, call);
      return UnavailableErrorBuilder() << "The " << line.name << " is busy";
    }
    Clock::time_point until = may_leave ? gives_up_at : Clock::time_point::max();
    // Each waiter also wakes at the running call's deadline, so that one of them notices the hang.
    if (line.hangs_at) until = std::min(until, *line.hangs_at);
    line.changed.WaitUntil(line.mutex, until);
  }
  return *call->outcome;
}

Status Peer::Check() {
  {
    const MutexLock lock(line_->mutex);
    if (!line_->IsDead()) return OkStatus();
  }
  AnnounceDeath();
  return line_->DeadError();
}

void Peer::AnnounceDeath() {
  std::deque<std::shared_ptr<Call>> dropped;  // ends outside the lock
  {
    const MutexLock lock(line_->mutex);
    if (!std::exchange(line_->is_death_news, false)) return;
    dropped.swap(line_->dropped);
  }
  LOG(WARNING) << "The " << line_->name << " has not answered for too long, and counts as dead until it does";
  if (on_death_) on_death_();
}

// Turns the peer dead on the first look after the deadline. Asked calls get their error and leave
// the queue, while told calls stay in their order.
bool Peer::Line::IsDead() {
  if (is_dead || !hangs_at || Clock::now() < *hangs_at) return is_dead;
  is_dead = is_death_news = true;
  std::deque<std::shared_ptr<Call>> all;
  all.swap(waiting);
  for (std::shared_ptr<Call>& call : all) {
    // Its caller may wake only when the peer lives again.
    if (!call->patience) call->outcome = DeadError();
    (call->patience ? waiting : dropped).push_back(std::move(call));
  }
  changed.SignalAll();
  return true;
}

Status Peer::Line::DeadError() const { return UnavailableErrorBuilder() << "The " << name << " does not answer"; }

void Peer::Line::Work() {
  pthread_setname_np(pthread_self(), name.substr(0, kMaxThreadName).c_str());
  MutexLock lock(mutex);
  while (true) {
    while (waiting.empty() && !is_closed) changed.Wait(mutex);
    // Closing alone does not end the thread; the queue must be empty as well.
    if (waiting.empty()) return;
    const std::shared_ptr<Call> call = std::move(waiting.front());
    waiting.pop_front();
    call->has_begun = true;
    is_slow = call->is_left;
    hangs_at = Clock::now() + ToChronoNanoseconds(call->limit);
    changed.SignalAll();
    lock.unlock();
    Status outcome = call->run();
    call->run = nullptr;  // what it holds ends before the caller goes on, and outside the lock
    lock.lock();
    hangs_at.reset();
    is_slow = false;
    const bool is_back = std::exchange(is_dead, false);
    const bool is_unheard = call->is_left && !outcome.ok();
    call->outcome = outcome;
    changed.SignalAll();
    if (!is_back && !is_unheard) continue;
    lock.unlock();
    if (is_back) LOG(INFO) << "The " << name << " answers again";
    if (is_unheard) LOG(WARNING) << outcome;
    lock.lock();
  }
}

}  // namespace rezaz
