#include "rezaz/fabric/graph/multicam_info_hub.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

MulticamInfoHub::~MulticamInfoHub() {
  if (!HasSubscribers()) return;
  LOG(ERROR) << "MulticamInfoHub destroyed with " << subscriber_count_.load()
             << " subscribers still attached. RemoveSubscriber was not called " << " for all subscribers.";
}

void MulticamInfoHub::AddSubscriber(Subscriber* subscriber) {
  MutexLock lock(mutex_);
  if (subscribers_.insert(subscriber).second) ++subscriber_count_;
}

Status MulticamInfoHub::RemoveSubscriber(Subscriber* subscriber) {
  MutexLock lock(mutex_);
  if (subscribers_.erase(subscriber) == 0) return InvalidArgumentError("Subscriber not found");
  --subscriber_count_;
  return OkStatus();
}

void MulticamInfoHub::Publish(const MulticamInfo& info) {
  MutexLock lock(mutex_);
  for (Subscriber* subscriber : subscribers_) subscriber->OnMulticamInfo(info);
}

}  // namespace rezaz
