/*
 * Submits three named tasks in different states of interception, and records which ones ran on the
 * pool and which the interceptor got. The second test checks pool sizes at and just beyond both
 * limits.
 */
#include "rezaz/controllers/external_task/external_task_controller_impl.h"

#include <gmock/gmock.h>

#include <set>

#include "rezaz/api/thread/mutex.h"

namespace rezaz {
namespace {

TEST(ExternalTaskControllerTest, InterceptsOnlyWhileEnabledAndAnInterceptorIsSet) {
  Mutex mutex;
  std::set<std::string> pooled;
  std::string intercepted;
  {
    ExternalTaskControllerImpl controller(2);
    const auto submit = [&](std::string name) {
      controller.SubmitTask({.name = name, .work = [&, name] {
                               const MutexLock lock(mutex);
                               pooled.insert(name);
                             }});
    };
    controller.EnableInterception();
    // Enabled but without an interceptor, so this one goes to the pool.
    submit("a");
    controller.SetTaskInterceptor([&](ExternalTask task) {
      intercepted += task.name;
      return InternalError("ignored");
    });
    submit("b");
    controller.DisableInterception();
    submit("c");
  }
  // The controller has ended with the block above and has run what was queued, so the set is
  // complete and can be read without the mutex.
  EXPECT_THAT(pooled, testing::ElementsAre("a", "c"));
  EXPECT_EQ(intercepted, "b");
}

// A sensor's stop, itself a task, waits for another one.
TEST(ExternalTaskControllerTest, HasThreeThreadsUnlessTwoToTenAreAskedFor) {
  for (const auto& [requested, expected] : {std::pair{1, 3}, {2, 2}, {10, 10}, {11, 3}}) {
    EXPECT_EQ(ExternalTaskControllerImpl(requested).GetNumThreads(), expected);
  }
}

}  // namespace
}  // namespace rezaz
