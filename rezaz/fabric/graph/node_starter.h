// Starts and stops the nodes of one graph: side by side on a small pool, naming those that take too long.
#pragma once

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

class ExternalTaskController;
class Node;
class ThreadPool;

// For ProcessingGraph. Thread-safe, but it stops nodes only after AwaitStarts.
class NodeStarter {
 public:
  struct Options {
    std::string graph_name;
    std::shared_ptr<ExternalTaskController> external_task_controller;  // whose pool is used; null: one of its own
    bool force_async_start = false;                                    // Start waits for no node
    // Called on the node's thread when it has failed to start.
    std::function<void(const Node*)> on_start_failed;
  };

  explicit NodeStarter(Options options);
  ~NodeStarter();  // waits for the starts that are under way

  // Starts the nodes of each list before those of the next, and waits for those that start synchronously. After an
  // error, too, the others are still starting. Nodes that take longer than `report_after` are named, but not given up,
  // as in the two below.
  Status Start(const std::vector<std::vector<Node*>>& lists, Duration report_after);
  // Waits for those that Start left.
  Status AwaitStarts(Duration report_after);
  // Stops them all, also when some fail.
  Status Stop(Span<const std::shared_ptr<Node>> nodes, Duration report_after);

 private:
  // The start or stop of a node, under way on the pool.
  struct NodeTask {
    Node* node;
    std::future<Status> result;
  };
  struct NodeTaskKind;

  void StartInCriticalOrder(const std::vector<Node*>& nodes, bool preallocate) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  NodeTask ScheduleStart(Node* node, bool preallocate);
  Status StartNode(Node* node, bool preallocate) const;
  Status StopNode(Node* node) const;
  // The text of their failures.
  std::string AwaitTasks(Span<NodeTask> tasks, const NodeTaskKind& kind, Duration report_after) const;
  Status AwaitFirstTask(Span<NodeTask> tasks, const NodeTaskKind& kind,
                        std::chrono::steady_clock::time_point report_time) const;
  void ReportStuckNodes(Span<const NodeTask> tasks, const NodeTaskKind& kind) const;
  ThreadPool* GetPool() const;

  const Options options_;
  const std::unique_ptr<ThreadPool> own_pool_;  // null with an external task controller

  Mutex mutex_;
  std::vector<NodeTask> pending_starts_ ABSL_GUARDED_BY(mutex_);  // that nobody has waited for yet
};

}  // namespace rezaz
