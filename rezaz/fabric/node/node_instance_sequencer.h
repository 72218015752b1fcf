// Decides in which order the instances of a node class, one for each camera, process a request: the follower's
// autofocus, for example, must see a request only after the leader's has.
#pragma once

#include <cstdint>
#include <memory>

#include "absl/container/flat_hash_map.h"
#include "absl/container/inlined_vector.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/profiling/node_input_group_key.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/fabric/graph/multicam_info_hub.h"
#include "rezaz/fabric/node/work_graph.h"

namespace rezaz {

// No graph of this program asks for kFollowersFirst or per_camera_chaining yet.
enum class OrderingLogicOrder : uint32_t { kLeaderFirst = 0, kFollowersFirst = 1, kUnordered = 2 };

struct OrderingLogic {
  OrderingLogicOrder order = OrderingLogicOrder::kLeaderFirst;  // of the cameras of one request
  bool per_camera_chaining = false;  // false: a request waits for all cameras of the one before

  friend bool operator==(const OrderingLogic&, const OrderingLogic&) = default;
};

// One for each node class and port group of a graph. It must learn of every request once, in order, and each instance
// must run once for each request of its camera. Thread-safe.
class NodeInstanceSequencer : public MulticamInfoHub::Subscriber {
 public:
  explicit NodeInstanceSequencer(OrderingLogic ordering_logic) : ordering_logic_(ordering_logic) {}

  // Enters the instance of the key's camera; fatal the second time. The fence is signalled when the instance may run,
  // and its holder resets it before it reports the run.
  virtual std::shared_ptr<SoftwareFence> AddCameraId(const NodeInputGroupKey& key);

  // Cameras without an instance are passed over. Fatal: a camera takes part twice.
  void OnMulticamInfo(const MulticamInfo& info) override;

  // Releases what waited for this run. FailedPrecondition unless it is the one that the camera was released for.
  virtual Status RecordProcessInputDone(uint32_t camera_id, int64_t frame_number);

  // Forgets all requests and counts from frame 0 again. The instances stay, and their fences as they are.
  virtual void Reset();

  virtual BlockingWork GetBlockingWork(uint32_t camera_id);
  const OrderingLogic& GetOrderingLogic() const { return ordering_logic_; }
  void SetPerformanceAnalyzer(CpaHandle analyzer);

 private:
  using WorkNode = WorkGraph::WorkNode;

  struct Instance {
    NodeInputGroupKey key;
    std::shared_ptr<SoftwareFence> fence;
    int64_t next_frame_number = 0;
    WorkNode* last_work = nullptr;     // the newest that has not finished; with per-camera chaining only
    WorkNode* running_work = nullptr;  // what the fence was signalled for
  };
  using Fences = absl::InlinedVector<std::shared_ptr<SoftwareFence>, 2>;

  Status BuildRequestWork(const MulticamInfo& info, WorkGraph& request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // Null: no instance.
  WorkNode* AddCameraWork(uint32_t camera_id, uint32_t request_id, WorkGraph& request)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status ChainRequestWork(WorkGraph&& request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  // Marks what may run as running, and returns the fences to signal. `finished` is what made room; may be null.
  Fences CollectRunnableWork(const WorkGraph::Work* finished) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const OrderingLogic ordering_logic_;

  Mutex mutex_;  // fences are signalled without it
  CpaHandle performance_analyzer_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_map<uint32_t, Instance> instances_ ABSL_GUARDED_BY(mutex_);  // by camera
  WorkGraph work_graph_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
