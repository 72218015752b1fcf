// The device's pool for external tasks. Made by the device context.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>

#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/external_task/external_task.h"

namespace rezaz {

// Thread-safe. Its destruction runs the tasks that are still queued.
class ExternalTaskControllerImpl : public ExternalTaskController, public TaskSubmitter {
 public:
  // From 1 to 10 threads; any other number gives 3.
  explicit ExternalTaskControllerImpl(int32_t num_threads);

  std::string GetName() const override { return "ExternalTaskControllerImpl"; }
  void SubmitTask(ExternalTask task) override;

  void SetTaskInterceptor(std::function<Status(ExternalTask)> interceptor) override;
  void EnableInterception() override { intercept_enabled_ = true; }
  void DisableInterception() override { intercept_enabled_ = false; }

  int32_t GetNumThreads() const override { return thread_pool_.GetActiveThreadCount(); }
  ThreadPool* GetThreadPool() override { return &thread_pool_; }

 private:
  std::atomic<bool> intercept_enabled_ = false;
  Mutex mutex_;  // held while the interceptor runs: one that was replaced is not in use any more
  std::function<Status(ExternalTask)> interceptor_ ABSL_GUARDED_BY(mutex_);
  ThreadPool thread_pool_;
};

}  // namespace rezaz
