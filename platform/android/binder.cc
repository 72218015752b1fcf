/*
 * Keeps binder references, death links and the calling uid within one process. An object owns its
 * AIBinder, and the binder owns the object back while strong references exist, so a counted handle
 * is enough to keep both. Death links of all binders sit in one list with its own mutex, and their
 * callbacks run with that mutex released. Killing a binder marks it dead, then unregisters it,
 * then announces the death on the binder thread; new links are refused from the first step on.
 */
#include "platform/android/binder.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <vector>

#include "platform/android/binder_internal.h"
#include "platform/android/log.h"
#include "platform/thread/mutex.h"

struct AIBinder {
  explicit AIBinder(ndk::ICInterface* object) : object(object) {}

  // Plain pointer, since the object owns this binder and so outlives it.
  ndk::ICInterface* const object;
  // Atomic because it is read without `mutex`. It goes from true to false once and never back.
  std::atomic<bool> alive = true;

  platform::Mutex mutex;  // taken before the mutex of `extension`
  int strong_references ABSL_GUARDED_BY(mutex) = 0;
  std::shared_ptr<ndk::ICInterface> keep_alive ABSL_GUARDED_BY(mutex);  // set while there are strong references
  ndk::SpAIBinder extension ABSL_GUARDED_BY(mutex);
  std::pair<int, int> min_scheduler_policy ABSL_GUARDED_BY(mutex);
};

struct AIBinder_DeathRecipient {
  AIBinder_DeathRecipient_onBinderDied on_died;
  std::atomic<AIBinder_DeathRecipient_onBinderUnlinked> on_unlinked = nullptr;
};

namespace {

// Empty until a ScopedCallingUid is first made on this thread; the process's own uid is the answer
// then.
thread_local std::optional<uid_t> calling_uid;
std::atomic<bool> thread_pool_started = false;

// Who wants to hear of which binder's death.
class DeathLinks {
 public:
  static DeathLinks& Get() {
    static auto& links = *new DeathLinks;  // binders of static objects end after any static here
    return links;
  }

  // The liveness test is made under the mutex that AnnounceDeath takes after `alive` was cleared.
  // A link is therefore either refused here or found there, never lost. The same triple may be
  // added twice and then counts as two links.
  binder_status_t Add(AIBinder* binder, AIBinder_DeathRecipient* recipient, void* cookie) {
    platform::MutexLock lock(mutex_);
    if (!binder->alive) return STATUS_DEAD_OBJECT;
    links_.push_back({binder, recipient, cookie});
    return STATUS_OK;
  }

  // All three values must match, and one call undoes one link, the oldest of equal ones. A link
  // whose death callback has begun is already out of the list, so it gives STATUS_NAME_NOT_FOUND.
  binder_status_t Remove(AIBinder* binder, AIBinder_DeathRecipient* recipient, void* cookie) {
    const auto is_it = [&](const Link& link) {
      return link.binder == binder && link.recipient == recipient && link.cookie == cookie;
    };
    return UnlinkOne(is_it) ? STATUS_OK : STATUS_NAME_NOT_FOUND;
  }

  void RemoveAllOf(AIBinder* binder) {
    while (UnlinkOne([&](const Link& link) { return link.binder == binder; })) continue;
  }

  void RemoveAllOf(AIBinder_DeathRecipient* recipient) {
    while (UnlinkOne([&](const Link& link) { return link.recipient == recipient; })) continue;
    // The caller may itself be inside a callback of this recipient, and waiting for that to end
    // would never finish.
    if (platform::internal::OnBinderThread()) return;
    platform::MutexLock lock(mutex_);
    while (std::ranges::count(running_, recipient) != 0) callback_ended_.Wait(mutex_);
  }

  // On the binder thread. A callback may undo other links or delete recipients, so links are taken one at a time.
  void AnnounceDeath(AIBinder* binder) {
    platform::MutexLock lock(mutex_);
    while (const std::optional<Link> link = Take([&](const Link& link) { return link.binder == binder; })) {
      // Both pointers are copied before unlocking, because `on_died` may delete the recipient.
      const auto on_died = link->recipient->on_died;
      const auto on_unlinked = link->recipient->on_unlinked.load();
      // Done under the same lock that took the link out, so a thread deleting the recipient sees
      // either the link or this entry and cannot free it in between.
      running_.push_back(link->recipient);
      lock.unlock();
      on_died(link->cookie);
      if (on_unlinked != nullptr) on_unlinked(link->cookie);
      lock.lock();
      // The last entry is this call's own: nested announcements run on the same thread and pop
      // theirs before they return.
      running_.pop_back();
      callback_ended_.SignalAll();
    }
  }

 private:
  struct Link {
    AIBinder* binder;
    AIBinder_DeathRecipient* recipient;
    void* cookie;
  };

  std::optional<Link> Take(const auto& matches) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    const auto found = std::ranges::find_if(links_, matches);
    if (found == links_.end()) return std::nullopt;
    const Link link = *found;
    links_.erase(found);
    return link;
  }

  // Reads the callback under the lock, while the link still proves that the recipient exists, and
  // calls it after unlocking so that it may add or remove links itself.
  bool UnlinkOne(const auto& matches) {
    std::optional<Link> link;
    AIBinder_DeathRecipient_onBinderUnlinked on_unlinked = nullptr;
    {
      platform::MutexLock lock(mutex_);
      link = Take(matches);
      if (!link) return false;
      on_unlinked = link->recipient->on_unlinked;
    }
    if (on_unlinked != nullptr) on_unlinked(link->cookie);
    return true;
  }

  platform::Mutex mutex_;
  platform::CondVar callback_ended_;
  std::vector<Link> links_ ABSL_GUARDED_BY(mutex_);
  // A stack, since a callback may kill another binder.
  std::vector<AIBinder_DeathRecipient*> running_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace

// Only the step from 0 to 1 takes shared ownership of the object; later references just count.
// That step needs an object already owned by a shared pointer.
void AIBinder_incStrong(AIBinder* binder) {
  if (binder == nullptr) return;
  platform::MutexLock lock(binder->mutex);
  if (binder->strong_references++ == 0) binder->keep_alive = binder->object->ref<ndk::ICInterface>();
}

void AIBinder_decStrong(AIBinder* binder) {
  if (binder == nullptr) return;
  std::shared_ptr<ndk::ICInterface> last;  // may take the binder and its mutex with it, so it outlives the lock
  platform::MutexLock lock(binder->mutex);
  CHECK_GT(binder->strong_references, 0);
  if (--binder->strong_references == 0) last = std::move(binder->keep_alive);
}

bool AIBinder_isAlive(const AIBinder* binder) { return binder != nullptr && binder->alive; }

uid_t AIBinder_getCallingUid() { return calling_uid ? *calling_uid : getuid(); }

binder_status_t AIBinder_getExtension(AIBinder* binder, AIBinder** extension) {
  if (binder == nullptr || extension == nullptr) return STATUS_UNEXPECTED_NULL;
  // Held until the new reference is counted, so that AIBinder_setExtension on another thread
  // cannot drop the extension in between.
  platform::MutexLock lock(binder->mutex);
  *extension = binder->extension.get();
  AIBinder_incStrong(*extension);
  return STATUS_OK;
}

binder_status_t AIBinder_setExtension(AIBinder* binder, AIBinder* extension) {
  if (binder == nullptr || extension == nullptr) return STATUS_UNEXPECTED_NULL;
  // A binder holding a reference to itself would never be freed, and AIBinder_getExtension would
  // lock the same mutex twice.
  if (binder == extension) return STATUS_BAD_VALUE;
  ndk::SpAIBinder reference = platform::internal::NewReference(extension);
  platform::MutexLock lock(binder->mutex);
  // `reference` now holds the former extension. It was declared before the lock, so it is released
  // after the unlock, and a destructor that this sets off does not run under the mutex.
  std::swap(binder->extension, reference);
  return STATUS_OK;
}

void AIBinder_setMinSchedulerPolicy(AIBinder* binder, int policy, int priority) {
  platform::MutexLock lock(binder->mutex);
  binder->min_scheduler_policy = {policy, priority};
}

AIBinder_DeathRecipient* AIBinder_DeathRecipient_new(AIBinder_DeathRecipient_onBinderDied on_died) {
  return on_died == nullptr ? nullptr : new AIBinder_DeathRecipient{on_died};
}

void AIBinder_DeathRecipient_setOnUnlinked(AIBinder_DeathRecipient* recipient,
                                           AIBinder_DeathRecipient_onBinderUnlinked on_unlinked) {
  if (recipient != nullptr) recipient->on_unlinked = on_unlinked;
}

void AIBinder_DeathRecipient_delete(AIBinder_DeathRecipient* recipient) {
  if (recipient == nullptr) return;
  // Must come before the delete, as the links and a running callback still refer to the recipient.
  DeathLinks::Get().RemoveAllOf(recipient);
  delete recipient;
}

binder_status_t AIBinder_linkToDeath(AIBinder* binder, AIBinder_DeathRecipient* recipient, void* cookie) {
  if (binder == nullptr || recipient == nullptr) return STATUS_UNEXPECTED_NULL;
  return DeathLinks::Get().Add(binder, recipient, cookie);
}

binder_status_t AIBinder_unlinkToDeath(AIBinder* binder, AIBinder_DeathRecipient* recipient, void* cookie) {
  if (binder == nullptr || recipient == nullptr) return STATUS_UNEXPECTED_NULL;
  return DeathLinks::Get().Remove(binder, recipient, cookie);
}

void ABinderProcess_startThreadPool() { thread_pool_started = true; }

bool ABinderProcess_isThreadPoolStarted() { return thread_pool_started; }

// A handled signal makes pause return, hence the loop.
void ABinderProcess_joinThreadPool() {
  while (true) pause();
}

namespace ndk {

// Setting the descriptor already held keeps it open: with 5 held, set(5) does nothing and set(-1)
// closes 5.
void ScopedFileDescriptor::set(int fd) {
  if (fd_ >= 0 && fd_ != fd) close(fd_);
  fd_ = fd;
}

// When fcntl fails it returns -1, so the copy then owns nothing.
ScopedFileDescriptor ScopedFileDescriptor::dup() const { return ScopedFileDescriptor(fcntl(fd_, F_DUPFD_CLOEXEC, 0)); }

ICInterface::ICInterface() : binder_(std::make_unique<AIBinder>(this)) {}

// Links are found by the binder's address, which a later binder may get again, so none may stay
// behind. `binder_` is still intact here, as members are destroyed after this body.
ICInterface::~ICInterface() { DeathLinks::Get().RemoveAllOf(binder_.get()); }

SpAIBinder ICInterface::asBinder() {
  // Also fatal inside the constructor of an object, since its shared pointer takes ownership only
  // after construction.
  CHECK(!weak_from_this().expired()) << "A binder object must be made with SharedRefBase::make";
  return platform::internal::NewReference(binder_.get());
}

std::shared_ptr<ICInterface> ICInterface::FromBinder(AIBinder* binder) {
  return binder == nullptr ? nullptr : binder->object->ref<ICInterface>();
}

}  // namespace ndk

namespace platform {

ndk::SpAIBinder internal::NewReference(AIBinder* binder) {
  AIBinder_incStrong(binder);
  return ndk::SpAIBinder(binder);
}

void KillBinder(AIBinder* binder) {
  AIBinder* extension = nullptr;
  // A null binder ends here, as the status is then not STATUS_OK.
  CHECK_EQ(AIBinder_getExtension(binder, &extension), STATUS_OK);
  std::vector<ndk::SpAIBinder> victims = {internal::NewReference(binder)};
  // Takes over the reference that AIBinder_getExtension returned, so no extra one is counted.
  if (extension != nullptr) victims.emplace_back(extension);

  // Both are dead before the first callback runs, so a recipient of one already finds the other
  // dead too.
  for (const ndk::SpAIBinder& victim : victims) {
    victim.get()->alive = false;
    internal::Unregister(victim.get());
  }
  const auto announce = [&victims] {
    for (const ndk::SpAIBinder& victim : victims) DeathLinks::Get().AnnounceDeath(victim.get());
  };
  // Draining from the binder thread would wait for itself, so the callbacks run at once, nested in
  // the current task.
  if (internal::OnBinderThread()) return announce();
  RunOnBinderThread(announce);
  // Also keeps `victims` valid, which the queued task uses by reference.
  DrainBinderThread();
}

std::pair<int, int> MinSchedulerPolicy(AIBinder* binder) {
  platform::MutexLock lock(binder->mutex);
  return binder->min_scheduler_policy;
}

// Scopes nest: with 1000 set outside and 2000 inside, leaving the inner one brings 1000 back.
ScopedCallingUid::ScopedCallingUid(uid_t uid) : old_uid_(AIBinder_getCallingUid()) { calling_uid = uid; }

ScopedCallingUid::~ScopedCallingUid() { calling_uid = old_uid_; }

}  // namespace platform
