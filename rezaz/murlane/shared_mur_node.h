// A node of the capture-pipeline library that several contexts use, such as those of all cameras on one side of the
// phone. It lives as long as one of them holds it, and can be set up on a thread of its own, since that is slow.
//
//   SharedMurNodes<CameraPosition, Resources> nodes_;  // in the controller
//
//   context->node = nodes_.GetOrMake(position, [&](SharedMurNode<Resources>& made) {
//     made.initialization.Start([&made, requirements] { return Initialize(made, requirements); });
//   });
//   ...
//   RETURN_IF_ERROR(node->initialization.Wait());  // before the first use, without the lock
#pragma once

#include <cstdint>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <utility>

#include "absl/functional/function_ref.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/murlane/mur_node_wrapper.h"

namespace rezaz {

// Work on another thread, whose end this object's destructor awaits. Thread-safe once it is started.
class AsyncInitialization {
 public:
  // Once, before the object is shared. `task` returns a Status.
  template <typename Task>
  void Start(Task task) {
    result_ = std::async(std::launch::async, std::move(task)).share();
  }

  // The result, for every caller; OK when nothing was started.
  Status Wait() const { return result_.valid() ? result_.get() : OkStatus(); }

  // The result for the first caller, and OK for the others. All wait.
  Status WaitAndTakeError() {
    const Status result = Wait();
    const MutexLock lock(mutex_);
    return std::exchange(taken_, true) ? OkStatus() : result;
  }

 private:
  Mutex mutex_;
  bool taken_ ABSL_GUARDED_BY(mutex_) = false;
  std::shared_future<Status> result_;
};

// `State` is what the contexts share besides the node.
template <typename State>
struct SharedMurNode {
  // The library's number of a frame. They count from the first request that any context has asked for.
  int64_t GetFrameIndex(uint32_t request_id) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex) {
    if (!first_request_id) first_request_id = request_id;
    return int64_t{request_id} - *first_request_id;
  }

  Mutex mutex;  // also held for every call of the node
  std::unique_ptr<MurNodeWrapper> node ABSL_GUARDED_BY(mutex);
  std::optional<uint32_t> first_request_id ABSL_GUARDED_BY(mutex);
  State state ABSL_GUARDED_BY(mutex){};
  AsyncInitialization initialization;  // stays the last member, so that it ends before the others go
};

// Thread-safe.
template <typename Key, typename State>
class SharedMurNodes {
 public:
  // `prepare` is called for a new one, before anybody else can have it.
  std::shared_ptr<SharedMurNode<State>> GetOrMake(const Key& key,
                                                  absl::FunctionRef<void(SharedMurNode<State>&)> prepare) {
    const MutexLock lock(mutex_);
    std::weak_ptr<SharedMurNode<State>>& known = nodes_[key];
    std::shared_ptr<SharedMurNode<State>> node = known.lock();
    if (node == nullptr) {
      node = std::make_shared<SharedMurNode<State>>();
      prepare(*node);
      known = node;
    }
    return node;
  }

 private:
  Mutex mutex_;
  std::map<Key, std::weak_ptr<SharedMurNode<State>>> nodes_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
