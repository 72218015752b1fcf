#include "rezaz/core/external_task/external_task_node.h"

#include <future>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/external_task/external_task_controller_impl.h"
#include "rezaz/fabric/test_support/manual_graph.h"

namespace rezaz {
namespace {

TEST(ExternalTaskNodeTest, RunsEachTaskOnceOnTheGraphAndLeavesLaterOnesToThePool) {
  const auto controller = std::make_shared<ExternalTaskControllerImpl>(2);
  DeviceContext device;
  device.AddController<ExternalTaskController>(controller);
  ManualGraph graph;
  ASSERT_OK(ExternalTaskNode::AddTo(graph, "tasks", device));
  graph.StartAll();
  EXPECT_THAT(graph.GetCameraIds(), testing::IsEmpty());
  EXPECT_EQ(graph.GetHighestCameraId(), UINT32_MAX);
  controller->EnableInterception();

  constexpr Priority kPriorities[] = {Priority::kHigh, Priority::kNormal, Priority::kHigh, Priority::kRealtime};
  std::vector<int> runs(1000);
  for (size_t i = 0; i < runs.size(); ++i) {
    controller->SubmitTask({.name = "count", .thread_config = {kPriorities[i % 4]}, .work = [&runs, i] { ++runs[i]; }});
  }
  EXPECT_THAT(runs, testing::Each(0));
  graph.RunUntilIdle();
  EXPECT_THAT(runs, testing::Each(1));

  std::promise<void> waiting_ran, late_ran;
  controller->SubmitTask({.name = "waiting", .work = [&] { waiting_ran.set_value(); }});
  graph.StopAll();
  controller->SubmitTask({.name = "late", .work = [&] { late_ran.set_value(); }});
  waiting_ran.get_future().wait();
  late_ran.get_future().wait();
}

}  // namespace
}  // namespace rezaz
