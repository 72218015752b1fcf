#include "rezaz/controllers/external_task/external_task_controller_impl.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(ExternalTaskControllerTest, InterceptsOnlyWhileEnabledAndAnInterceptorIsSet) {
  std::string pooled, intercepted;
  {
    ExternalTaskControllerImpl controller(1);
    const auto submit = [&](std::string name) {
      controller.SubmitTask({.name = name, .work = [&, name] { pooled += name; }});
    };
    controller.EnableInterception();
    submit("a");
    controller.SetTaskInterceptor([&](ExternalTask task) {
      intercepted += task.name;
      return InternalError("ignored");
    });
    submit("b");
    controller.DisableInterception();
    submit("c");
  }
  EXPECT_EQ(pooled, "ac");
  EXPECT_EQ(intercepted, "b");
}

TEST(ExternalTaskControllerTest, FallsBackToThreeThreads) {
  for (const auto& [requested, expected] : {std::pair{0, 3}, {10, 10}, {11, 3}}) {
    EXPECT_EQ(ExternalTaskControllerImpl(requested).GetNumThreads(), expected);
  }
}

}  // namespace
}  // namespace rezaz
