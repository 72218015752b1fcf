/*
 * Runs tasks on a fixed pool, or hands them whole to an interceptor while one is both set and
 * enabled. An intercepted task does not reach the pool, even if the interceptor fails.
 */
#include "rezaz/controllers/external_task/external_task_controller_impl.h"

#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

constexpr int32_t kDefaultThreadCount = 3;
constexpr int32_t kMinThreadCount = 2;  // a sensor that stops in one of them waits for a task in another
constexpr int32_t kMaxThreadCount = 10;

int32_t ChoosePoolSize(int32_t requested) {
  if (requested < kMinThreadCount || requested > kMaxThreadCount) {
    LOG(WARNING) << "Invalid number of threads for TaskPool: " << requested
                 << ". Using default value: " << kDefaultThreadCount;
    return kDefaultThreadCount;
  }
  LOG(INFO) << "Setting TaskPool size to be: " << requested;
  return requested;
}

}  // namespace

ExternalTaskControllerImpl::ExternalTaskControllerImpl(int32_t num_threads)
    : thread_pool_(ChoosePoolSize(num_threads), "TaskPool") {}

void ExternalTaskControllerImpl::SubmitTask(ExternalTask task) {
  {
    // Taken before the flag is read, so a slow interceptor holds up all other submitters, and one
    // that submits a task itself would wait for its own lock.
    MutexLock lock(mutex_);
    if (intercept_enabled_ && interceptor_) return interceptor_(std::move(task)).IgnoreError();
  }
  thread_pool_.ScheduleWithThreadSchedule(std::move(task.work),
                                          CreateThreadScheduleForPriority(task.thread_config.priority));
}

void ExternalTaskControllerImpl::SetTaskInterceptor(std::function<Status(ExternalTask)> interceptor) {
  MutexLock lock(mutex_);
  // The old interceptor ends with the parameter, after the lock is released.
  interceptor_.swap(interceptor);
}

}  // namespace rezaz
