// A ready input group while it waits for a worker, and the two orders in which a schedule group can keep its backlog.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <ostream>
#include <thread>
#include <vector>

#include "rezaz/fabric/graph/scheduling_params.h"

namespace rezaz {

class NodeInputGroupHolder;

struct QueuedWork {
  static constexpr pid_t kDeferredTid = -1;

  std::thread::id RunOnThread() const { return run_on_thread; }

  NodeInputGroupHolder* holder = nullptr;
  std::thread::id run_on_thread = {};  // empty: any worker of the group
  PushToQueueMode push_mode = PushToQueueMode::kNormal;
  bool short_duration = false;
  std::optional<uint32_t> request_id = {};
  uint64_t insertion_count = 0;                 // pushes into the group before this one
  std::optional<pid_t> run_on_thread_tid = {};  // of the worker that got it, where the thread pool knows that
};
std::ostream& operator<<(std::ostream& out, const QueuedWork& work);

// The work that no worker has been given yet. Not thread-safe.
class UnderlyingQueue {
 public:
  virtual ~UnderlyingQueue() = default;

  virtual void PushFront(const QueuedWork& work) = 0;
  virtual void PushBack(const QueuedWork& work) = 0;
  virtual const QueuedWork& Front() const = 0;  // the queue must not be empty, as for the next
  virtual QueuedWork PopFront() = 0;
  virtual size_t Size() const = 0;
  virtual void Clear() = 0;
  virtual void Dump(std::ostream& out) const = 0;
};

// First in, first out.
class StandardQueue : public UnderlyingQueue {
 public:
  void PushFront(const QueuedWork& work) override { items_.insert(items_.begin(), work); }
  void PushBack(const QueuedWork& work) override { items_.push_back(work); }
  const QueuedWork& Front() const override { return items_.front(); }
  QueuedWork PopFront() override;
  size_t Size() const override { return items_.size(); }
  void Clear() override { items_.clear(); }
  void Dump(std::ostream& out) const override;

 private:
  std::vector<QueuedWork> items_;  // few, so that moving them up costs less than a std::deque's allocations
};

// Work of no request first, then that of the oldest; within a request short work, then the more urgent push mode, then
// what came first.
class RankedQueue : public UnderlyingQueue {
 public:
  void PushFront(const QueuedWork& work) override { PushBack(work); }
  void PushBack(const QueuedWork& work) override;
  const QueuedWork& Front() const override { return heap_.front(); }
  QueuedWork PopFront() override;
  size_t Size() const override { return heap_.size(); }
  void Clear() override { heap_.clear(); }
  void Dump(std::ostream& out) const override;

 private:
  std::vector<QueuedWork> heap_;
};

}  // namespace rezaz
