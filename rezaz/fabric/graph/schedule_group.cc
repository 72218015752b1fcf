/*
 * Distributes work among registered workers, through a queue for each worker and a shared deferred
 * one. Push lets Place choose the queue under mutex_ and wakes the chosen sleeper after unlocking.
 * A worker in Pop looks into its own queue, then the deferred one, then takes back what was handed
 * to a worker not yet up, and sleeps only if all that fails. Workers must be registered before
 * they pop, and Stop lets Pop return empty once no work is left for the caller.
 */
#include "rezaz/fabric/graph/schedule_group.h"

#include <algorithm>
#include <sstream>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/fabric/node/node_input_group_holder.h"

namespace rezaz {
namespace {

// Both properties are read in the constructor, so a later change does not affect an existing
// group.
constexpr Property<bool> kVerboseQueueLogs{"vendor.camera.debug.enable_graph_runner_queue_verbose_logs", false,
                                           "logs where each piece of work is queued"};
constexpr Property<bool> kDelayTrace{"vendor.camera.debug.enable_queue_scheduling_delay_trace", false,
                                     "traces show how long work waits for a thread"};

std::unique_ptr<UnderlyingQueue> MakeUnderlyingQueue(bool ranked) {
  if (ranked) return std::make_unique<RankedQueue>();
  return std::make_unique<StandardQueue>();
}

// The group's mutex is held for a few dozen instructions, much less than it costs to sleep on it.
void LockBriefly(Mutex& mutex) ABSL_EXCLUSIVE_LOCK_FUNCTION(mutex) {
  constexpr int kAttemptsBeforeSleeping = 100;
  for (int attempt = 0; attempt < kAttemptsBeforeSleeping; ++attempt) {
    if (mutex.try_lock()) return;
  }
  mutex.lock();
}

}  // namespace

ScheduleGroup::ScheduleGroup(std::string name, WakeRules rules, bool ranked, ThreadPool* thread_pool,
                             CpaHandle analyzer)
    : name_(std::move(name)),
      rules_(rules),
      verbose_logs_(kVerboseQueueLogs.Get()),
      deferred_(MakeUnderlyingQueue(ranked)),
      thread_pool_(thread_pool),
      performance_analyzer_(analyzer) {
  if (kDelayTrace.Get()) {
    scheduling_delay_trace_.emplace("Scheduling delay for " + name_);
  }
  LOG(INFO) << "Initializing deferring work queue " << name_ << " with: wake threshold: " << rules.wake_threshold
            << "; node group count: " << rules.node_group_count
            << "; minimum active threads: " << rules.minimum_active_threads << "; soft maximum: " << rules.soft_maximum
            << "; initial_eager_wakeup_frames: " << rules.initial_eager_wakeup_frames
            << "; underlying queue: " << (ranked ? "ranked" : "fifo");
}

void ScheduleGroup::RegisterThread(std::thread::id thread) {
  MutexLock lock(mutex_);
  const bool inserted = std::ranges::none_of(contexts_, [&](const auto& context) { return context->thread == thread; });
  CHECK(inserted) << "RegisterThread failed for thread " << thread << " in queue " << name_;
  // On the heap, because waiting_threads_ and standing_by_ point to contexts while contexts_ may
  // still grow.
  ThreadContext& context = *contexts_.emplace_back(std::make_unique<ThreadContext>());
  context.thread = thread;
  context.tid = thread_pool_->GetTid(thread);
  // Pop can then add itself to the list without allocating under the lock.
  waiting_threads_.reserve(contexts_.size());
}

void ScheduleGroup::Push(QueuedWork work, bool push_front) {
  // Begins before the work becomes visible: a worker may pop it and end the trace as soon as Place
  // has queued it.
  if (scheduling_delay_trace_.has_value()) scheduling_delay_trace_->Begin(work.holder->name());

  LockBriefly(mutex_);
  MutexLock lock(mutex_, std::adopt_lock);
  PushOutcome outcome = Place(work, push_front);
  const CpaHandle analyzer = performance_analyzer_;
  lock.unlock();
  // Posted after unlocking, so that the woken worker does not run straight into the mutex. Another
  // worker may have taken the work by then; the woken one then finds its queue empty and goes to
  // StandBy.
  if (outcome.woken != nullptr) outcome.woken->wake_up.Post();
  if (outcome.ends_standby) standby_ends_cv_.SignalAll();

  QueuePushRecord& record = outcome.record;
  if (analyzer) {
    record.node_name = work.holder->key().node_name();
    record.group_name = work.holder->key().group_name();
    analyzer.RecordQueuePush(name_, outcome.kind, record);
  }
  if (verbose_logs_) {
    LOG(VERBOSE) << "GraphRunnerDeferringWorkQueue::ScheduleGroup::Push(" << work.holder->name() << ", "
                 << work.run_on_thread << ") resulted in " << record.label << " to queue " << name_
                 << ". Number of threads (active or waking/waiting) before push:  " << record.active_threads << "/"
                 << record.waiting_threads << ". Deferred queue size: " << record.deferred_size;
  }
}

// Who runs an input group that is bound to no thread follows from four functions:
//   Place               hands it to a sleeping worker and wakes that, or defers it for the next that is free
//   ShouldWake          decides which of the two
//   TakeBackHandedOver  lets a worker that has run out of work take it before the woken one is up
//   StandBy             keeps the one that was woken in vain up for a while, in case that the others fall behind
// What ties them together: only a sleeper is handed such work, and its queue is empty then. So the work is at the front
// of that queue or gone.
ScheduleGroup::PushOutcome ScheduleGroup::Place(QueuedWork& work, bool push_front) {
  PushOutcome outcome{QueuePushKind::kDeferred, {}};
  outcome.record.deferred_size = deferred_->Size();
  outcome.record.active_threads = contexts_.size() - waiting_threads_.size();
  outcome.record.waiting_threads = waiting_threads_.size();
  work.insertion_count = insertion_count_++;
  // The first ordinary item to be deferred leaves the worker on standby alone, since an active one
  // may get to it soon. A push that finds an item still deferred, or an urgent one, calls it.
  if (deferred_->Size() > 0 || work.push_mode == PushToQueueMode::kWakeThread) {
    outcome.ends_standby = std::exchange(standing_by_, nullptr) != nullptr;
  }

  const bool serialized = work.run_on_thread != std::thread::id();
  if (!serialized && !ShouldWake(work)) {
    work.run_on_thread_tid = QueuedWork::kDeferredTid;
    const bool to_front =
        push_front || work.push_mode == PushToQueueMode::kSkipAhead || work.push_mode == PushToQueueMode::kWakeThread;
    to_front ? deferred_->PushFront(work) : deferred_->PushBack(work);
    outcome.record.label = to_front ? "deferred push front" : "deferred push back";
    return outcome;
  }

  // ShouldWake returns true only if somebody sleeps, so back() exists here.
  ThreadContext& context = serialized ? GetContext(work.run_on_thread) : *waiting_threads_.back();
  work.run_on_thread_tid = context.tid;
  context.queue.push_back(work);
  // Clearing the flag and leaving the list under the lock gives one post for each sleep. An active
  // worker gets no post: it looks into its queue again before it sleeps.
  if (std::exchange(context.waiting, false)) {
    std::erase(waiting_threads_, &context);
    outcome.woken = &context;
  }
  outcome.kind = serialized ? QueuePushKind::kOwnThread : QueuePushKind::kWoken;
  if (work.push_mode == PushToQueueMode::kWakeThread) outcome.kind = QueuePushKind::kWakeThreadMode;
  outcome.record.label = serialized ? "per-thread push" : "non-serialized wake";
  outcome.record.thread_queue_size = context.queue.size();
  return outcome;
}

bool ScheduleGroup::ShouldWake(const QueuedWork& work) const {
  if (waiting_threads_.empty()) return false;
  if (work.push_mode == PushToQueueMode::kWakeThread) return true;

  const int64_t eager_frames = rules_.initial_eager_wakeup_frames;
  // With 10 groups and 3 eager frames, this covers the first 30 pushes, as long as the group's
  // frame number is below 3. Both must hold.
  if (std::cmp_less(work.insertion_count, rules_.node_group_count * eager_frames) &&
      work.holder->GetCurrentFrameNumber() < eager_frames) {
    return true;
  }
  const int64_t active = std::ssize(contexts_) - std::ssize(waiting_threads_);
  if (active >= rules_.soft_maximum) return false;
  // Deferred work needs a worker that will come for it, whatever the rules say.
  if (active < std::max(rules_.minimum_active_threads, 1)) return true;
  // The 1 is the work being pushed. With a threshold of 2 and 3 active workers, 4 deferred items
  // give 5 >= 5 and wake a worker; 3 give 4 >= 5 and do not.
  return std::cmp_greater_equal(deferred_->Size() + 1, rules_.wake_threshold + active);
}

std::optional<QueuedWork> ScheduleGroup::TryPop() {
  MutexLock lock(mutex_);
  return TakeOwnOrDeferred(GetContext(std::this_thread::get_id()));
}

std::optional<QueuedWork> ScheduleGroup::Pop() {
  LockBriefly(mutex_);
  MutexLock lock(mutex_, std::adopt_lock);
  ThreadContext& context = GetContext(std::this_thread::get_id());
  while (true) {
    if (std::optional<QueuedWork> work = TakeOwnOrDeferred(context)) return work;
    if (std::optional<QueuedWork> work = TakeBackHandedOver()) return work;
    // Checked after the queues, so work that this worker may take is still handed out after Stop.
    if (stopped_) return std::nullopt;
    // Set under the same lock as the checks above, so no push falls in between. If the post comes
    // before Wait, the semaphore keeps it.
    context.waiting = true;
    waiting_threads_.push_back(&context);
    lock.unlock();
    context.wake_up.Wait();
    lock.lock();
    if (context.queue.empty()) StandBy(context);
  }
}

// Lasts while work keeps coming and none piles up; a single deferred item waits for two intervals at most.
void ScheduleGroup::StandBy(ThreadContext& context) {
  constexpr Duration kInterval = Microseconds(50);
  constexpr int64_t kLongestPauseInRunNs = 500'000;
  const int64_t now_ns = GetCurrentBootTimeNanos();
  // The time is stored even when this returns. After vain wakes at 10.0, 10.3 and 11.0 ms, the
  // second may stand by (0.3 ms), but the third may not (0.7 ms).
  if (now_ns - std::exchange(last_vain_wake_ns_, now_ns) > kLongestPauseInRunNs) return;

  const auto is_called = [&] {
    mutex_.AssertHeld();
    // Compares with this worker, not with null: once Place has cleared the pointer, another worker
    // may take the position before this one runs again.
    return standing_by_ != &context;
  };
  if (stopped_ || standing_by_ != nullptr || deferred_->Size() > 1) return;
  if (deferred_->Size() == 1 && deferred_->Front().push_mode == PushToQueueMode::kWakeThread) return;
  standing_by_ = &context;
  // Each round lasts one interval unless a push calls the worker. It goes on only if something was
  // pushed meanwhile and this worker's own queue is still empty. Work serialized to it sends no
  // signal, so it is noticed at the end of the interval.
  for (uint64_t seen = insertion_count_;; seen = insertion_count_) {
    if (standby_ends_cv_.WaitFor(mutex_, kInterval, is_called)) return;
    if (insertion_count_ == seen || !context.queue.empty()) break;
  }
  // The wait timed out uncalled, so the pointer is still this worker's own.
  standing_by_ = nullptr;
}

bool ScheduleGroup::IsEmptyForCaller() {
  MutexLock lock(mutex_);
  return GetContext(std::this_thread::get_id()).queue.empty() && deferred_->Size() == 0;
}

// Goes through the workers' queues in order of registration before the deferred one. The caller
// need not be registered.
std::optional<QueuedWork> ScheduleGroup::TryPopAny() {
  MutexLock lock(mutex_);
  for (const std::unique_ptr<ThreadContext>& context : contexts_) {
    if (!context->queue.empty()) return TakeFrom(*context);
  }
  if (deferred_->Size() == 0) return std::nullopt;
  return TakeDeferred();
}

bool ScheduleGroup::IsEmpty() {
  MutexLock lock(mutex_);
  return deferred_->Size() == 0 &&
         std::ranges::all_of(contexts_, [](const auto& context) { return context->queue.empty(); });
}

// Wakes sleepers just as Place does, with one post each. With the list empty, later work that is
// bound to no thread is deferred. A worker on standby is not in the list; it goes back to Pop
// after an interval without pushes and sees stopped_ there.
void ScheduleGroup::Stop() {
  MutexLock lock(mutex_);
  stopped_ = true;
  for (ThreadContext* context : waiting_threads_) {
    context->waiting = false;
    context->wake_up.Post();
  }
  waiting_threads_.clear();
}

// Destroys the semaphores, so no worker may be inside Pop, and workers have to register again
// afterwards. The insertion count runs on, so pushes from before still count against the eager
// start.
void ScheduleGroup::Reset() {
  MutexLock lock(mutex_);
  deferred_->Clear();
  waiting_threads_.clear();
  contexts_.clear();
  stopped_ = false;
}

void ScheduleGroup::Dump(std::ostream& out) {
  // The stream may be slow, so it is not written under the lock.
  std::ostringstream text;
  text << "Wake threshold: " << rules_.wake_threshold << "; soft maximum " << rules_.soft_maximum << "\n"
       << "Deferred queue: ";
  MutexLock lock(mutex_);
  deferred_->Dump(text);
  text << "In per thread queues:\n";
  for (const std::unique_ptr<ThreadContext>& context : contexts_) {
    if (context->tid.has_value()) {
      text << "  Thread tid " << *context->tid << ":\n";
    } else {
      text << "  Thread id " << context->thread << ":\n";
    }
    if (context->queue.empty()) text << "    No items\n";
    for (const QueuedWork& work : context->queue) text << "    " << work << "\n";
  }
  lock.unlock();
  out << text.view();
}

// A push that has already copied the old handle may still report to it after this returns.
void ScheduleGroup::SetPerformanceAnalyzer(CpaHandle analyzer) {
  MutexLock lock(mutex_);
  performance_analyzer_ = analyzer;
}

void ScheduleGroup::SetThreadPool(ThreadPool* thread_pool) {
  MutexLock lock(mutex_);
  thread_pool_ = thread_pool;
}

// Fatal for a thread that was not registered; the pool only helps to name it in the message.
ScheduleGroup::ThreadContext& ScheduleGroup::GetContext(std::thread::id thread) const {
  for (const std::unique_ptr<ThreadContext>& context : contexts_) {
    if (context->thread == thread) return *context;
  }
  if (const std::optional<pid_t> tid = thread_pool_->GetTid(thread)) {
    LOG(FATAL) << "ThreadContext not found for thread " << "tid: " << *tid;
  }
  LOG(FATAL) << "ThreadContext not found for thread " << "id: " << thread;
}

std::optional<QueuedWork> ScheduleGroup::TakeOwnOrDeferred(ThreadContext& context) {
  if (!context.queue.empty()) return TakeFrom(context);
  if (deferred_->Size() == 0) return std::nullopt;
  return TakeDeferred();
}

// Pop calls this when the caller's own queue and the deferred one are empty. Serialized work
// queued behind the item stays for its worker, which then has not been woken in vain.
std::optional<QueuedWork> ScheduleGroup::TakeBackHandedOver() {
  // Such work is always at the front, see Place.
  for (const std::unique_ptr<ThreadContext>& context : contexts_) {
    if (!context->queue.empty() && context->queue.front().RunOnThread() == std::thread::id()) return TakeFrom(*context);
  }
  return std::nullopt;
}

QueuedWork ScheduleGroup::TakeFrom(ThreadContext& context) {
  const QueuedWork work = context.queue.front();
  context.queue.erase(context.queue.begin());
  EndDelayTrace(work);
  return work;
}

QueuedWork ScheduleGroup::TakeDeferred() {
  const QueuedWork work = deferred_->PopFront();
  CHECK(work.RunOnThread() == std::thread::id()) << "Serialized work in the deferred work queue!";
  EndDelayTrace(work);
  return work;
}

// Must use the same name as Begin in Push, so that the two ends of the trace match.
void ScheduleGroup::EndDelayTrace(const QueuedWork& work) {
  if (scheduling_delay_trace_.has_value()) scheduling_delay_trace_->End(work.holder->name());
}

}  // namespace rezaz
