#pragma once

#include <cstdint>
#include <functional>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/thread_pool.h"

namespace rezaz {

struct ExternalTask;

// Takes short pieces of work that are not part of a graph.
class TaskSubmitter {
 public:
  virtual ~TaskSubmitter() = default;
  virtual void SubmitTask(ExternalTask task) = 0;
};

// Runs external tasks on a small pool of its own, or passes them to the graph that is running.
class ExternalTaskController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kExternalTask;

  // While interception is enabled, tasks go to the interceptor instead of the pool. It must not call the controller.
  virtual void SetTaskInterceptor(std::function<Status(ExternalTask)> interceptor) = 0;  // empty: none
  virtual void EnableInterception() = 0;
  virtual void DisableInterception() = 0;

  // Graphs start and stop their nodes on this pool, too.
  virtual int32_t GetNumThreads() const = 0;
  virtual ThreadPool* GetThreadPool() = 0;

  virtual void SubmitTask(ExternalTask task) = 0;  // from any thread; does not wait for the task
};

}  // namespace rezaz
