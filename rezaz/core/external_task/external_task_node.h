// Runs the tasks that others post to the ExternalTaskController on the graph's own workers, with their priorities and
// cores. While the node is started each task becomes a frame, which the node sends to itself.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string_view>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/external_task/external_task.h"
#include "rezaz/fabric/node/node.h"

namespace rezaz {

class DeviceContext;
class ExternalTaskController;

class ExternalTaskNode : public Node {
 public:
  // Makes the node, adds it to the graph and connects it.
  static Status AddTo(ProcessingGraph& graph, std::string_view name, const DeviceContext& device_context);

  ExternalTaskNode(std::string_view name, std::shared_ptr<ExternalTaskController> controller);

  std::string GetClassName() const override { return "ExternalTaskNode"; }
  bool IsSourceNode() const override { return true; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  // One task at a time runs on each.
  struct Lane {
    Lane(const std::string& name, TimeDomainHolder& time_domain) : input(name), output(name, time_domain) {}

    TypedInputPort<ExternalTask> input;
    TypedOutputPort<ExternalTask> output;
  };

  // The lanes of one pool of workers, which take its tasks in turn.
  struct Pool {
    ThreadConfig thread_config;
    std::deque<Lane> lanes = {};
    int64_t dispatched = 0;  // guarded by mutex_
  };

  Status StartImpl() override;
  Status StopImpl() override;

  // Under the controller's lock. Fatal for a task of another pool than those of the node.
  void DispatchTask(ExternalTask task);

  const std::shared_ptr<ExternalTaskController> controller_;
  TimeDomainHolder time_domain_;
  std::deque<Pool> pools_;
  Mutex mutex_;  // held while a task is sent, so that frames leave in the order of their numbers
};

}  // namespace rezaz
