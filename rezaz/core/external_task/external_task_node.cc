#include "rezaz/core/external_task/external_task_node.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {
namespace {

struct PoolSize {
  Priority priority;
  std::string_view name;
  int lanes;
};
constexpr PoolSize kPools[] = {
    {Priority::kHigh, "High", 2},
    {Priority::kNormal, "Normal", 1},
    {Priority::kRealtime, "Realtime", 1},
};

// Of no camera, and never flushed.
class ExternalTaskTimeDomain : public TimeDomain {
 public:
  ExternalTaskTimeDomain() : TimeDomain("ExternalTaskTimeDomain") {}
  uint32_t GetId() const override { return UINT32_MAX; }
  bool IsTracked() const override { return false; }
};

// The work of a task that the graph has taken on. A graph that stops drops the frames that still wait; their work is
// then left to the controller's own threads.
class AcceptedWork {
 public:
  AcceptedWork(std::shared_ptr<ExternalTaskController> controller, Priority priority, std::function<void()> work)
      : controller_(std::move(controller)), priority_(priority), work_(std::move(work)) {}
  ~AcceptedWork() {
    if (!work_) return;
    controller_->GetThreadPool()->ScheduleWithThreadSchedule(std::move(work_),
                                                             CreateThreadScheduleForPriority(priority_));
  }

  void Run() {
    if (const auto work = std::exchange(work_, nullptr)) work();
  }

 private:
  const std::shared_ptr<ExternalTaskController> controller_;
  const Priority priority_;
  std::function<void()> work_;
};

}  // namespace

Status ExternalTaskNode::AddTo(ProcessingGraph& graph, std::string_view name, const DeviceContext& device_context) {
  const PerfTrace trace(0, "ExternalTaskNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<ExternalTaskController>(),
                   "Error making ExternalTaskNode");
  const auto node = std::make_shared<ExternalTaskNode>(name, std::move(controller));
  graph.AddNode(node);
  for (Pool& pool : node->pools_) {
    for (Lane& lane : pool.lanes) PortProxy::ConnectOrDie({node.get(), &lane.input}, {node.get(), &lane.output});
  }
  return OkStatus();
}

ExternalTaskNode::ExternalTaskNode(std::string_view name, std::shared_ptr<ExternalTaskController> controller)
    : Node(name, /*instance_parallelizable=*/true),
      controller_(std::move(controller)),
      time_domain_(std::make_shared<ExternalTaskTimeDomain>()) {
  for (const PoolSize& size : kPools) {
    Pool& pool = pools_.emplace_back(ThreadConfig{size.priority});
    for (int index = 0; index < size.lanes; ++index) {
      const std::string port_name = StrCat("external_task_", size.name, "_", index);
      Lane& lane = pool.lanes.emplace_back(port_name, time_domain_);
      AddNamedInputGroup(port_name + "_in_group", {&lane.input}, {}, {pool.thread_config});
      AddNamedInputGroup(port_name + "_out_group", {}, {&lane.output}, {pool.thread_config});
    }
  }
}

Status ExternalTaskNode::StartImpl() {
  controller_->SetTaskInterceptor([this](ExternalTask task) {
    DispatchTask(std::move(task));
    return OkStatus();
  });
  return OkStatus();
}

Status ExternalTaskNode::StopImpl() {
  controller_->SetTaskInterceptor({});
  return OkStatus();
}

void ExternalTaskNode::DispatchTask(ExternalTask task) {
  const auto pool = std::ranges::find(pools_, task.thread_config, &Pool::thread_config);
  CHECK(pool != pools_.end()) << "ExternalTask can't find a matching port config: " << task.name
                              << " does not have matching thread config: "
                              << DescribeThreadConfig(task.thread_config,
                                                      "priority: ", " affinity: ", " process group: ");
  auto accepted =
      std::make_shared<AcceptedWork>(controller_, task.thread_config.priority, std::exchange(task.work, nullptr));
  task.work = [accepted = std::move(accepted)] { accepted->Run(); };
  MutexLock lock(mutex_);
  const int64_t count = pool->dispatched++;
  pool->lanes[count % pool->lanes.size()].output.SendPayload(count / pool->lanes.size(), std::move(task));
}

Status ExternalTaskNode::ProcessInput(const InputFrameMap& inputs) {
  for (const auto& [port, window] : inputs.frames) {
    const Frame& frame = *window.front().frame();
    CHECK(!frame.IsFrameDrop()) << "ExternalTaskNode received a frame drop, something went wrong!";
    ASSIGN_OR_RETURN(const ExternalTask* task, frame.GetPayload<ExternalTask>());
    const PerfTrace trace(0, [&] { return StrCat(port->name(), ":", task->name); });
    task->work();
  }
  return OkStatus();
}

}  // namespace rezaz
