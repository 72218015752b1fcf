#include "rezaz/controllers/system_imu_aux_channel/shared_aux_channel_controller.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

// A master and its monitors.
class SharedAuxChannelController::Group {
 public:
  explicit Group(std::function<void()> release_callback) : release_callback_(std::move(release_callback)) {}
  ~Group() { LOG(INFO) << "[SystemIMU] Group released: " << this; }

  bool HasMonitors() {
    const MutexLock lock(mutex_);
    return monitor_count_ > 0;
  }

  // False when the master has gone.
  bool AddMonitor() {
    const MutexLock lock(mutex_);
    if (!has_master_) return false;
    ++monitor_count_;
    LOG(INFO) << "[SystemIMU] Monitor added. Count: " << monitor_count_;
    return true;
  }

  void RemoveMonitor() {
    std::function<void()> callback;
    {
      const MutexLock lock(mutex_);
      --monitor_count_;
      LOG(INFO) << "[SystemIMU] Monitor removed. Count: " << monitor_count_;
      if (monitor_count_ > 0) return;
      LOG(INFO) << "[SystemIMU] All monitors released.";
      callback = release_callback_;
    }
    if (!callback) return;
    LOG(INFO) << "[SystemIMU] Triggering callback.";
    callback();
  }

  // False, and no change, while there are monitors.
  bool RemoveMaster() {
    const MutexLock lock(mutex_);
    if (monitor_count_ > 0) return false;
    release_callback_ = nullptr;
    has_master_ = false;
    return true;
  }

 private:
  Mutex mutex_;
  std::function<void()> release_callback_ ABSL_GUARDED_BY(mutex_);
  bool has_master_ ABSL_GUARDED_BY(mutex_) = true;
  int32_t monitor_count_ ABSL_GUARDED_BY(mutex_) = 0;
};

class SharedAuxChannelController::Context : public SystemImuContext {
 public:
  Context(std::shared_ptr<Group> group, SystemImuRole role) : group_(std::move(group)), role_(role) {}

  ~Context() override {
    if (role_ == SystemImuRole::kMonitor) {
      group_->RemoveMonitor();
    } else {
      CHECK(group_->RemoveMaster()) << "!group_->HasMonitors()";
    }
  }

  SystemImuRole GetRole() const override { return role_; }
  bool HasMonitors() const override { return role_ == SystemImuRole::kMaster && group_->HasMonitors(); }
  bool Resign() override { return role_ == SystemImuRole::kMonitor || group_->RemoveMaster(); }

 private:
  const std::shared_ptr<Group> group_;
  const SystemImuRole role_;
};

StatusOr<std::shared_ptr<SystemImuContext>> SharedAuxChannelController::AcquireContext(
    std::function<void()> on_last_monitor_gone) {
  const MutexLock lock(mutex_);
  std::shared_ptr<Group> group = group_.lock();
  // A group can outlive its master: for a moment, or while that powers down.
  const bool joins = group != nullptr && group->AddMonitor();
  LOG(INFO) << (joins ? "[SystemIMU] Joining existing Group (Monitor)" : "[SystemIMU] Creating new Group (Master)");
  if (!joins) group_ = group = std::make_shared<Group>(std::move(on_last_monitor_gone));
  const std::shared_ptr<SystemImuContext> context =
      std::make_shared<Context>(group, joins ? SystemImuRole::kMonitor : SystemImuRole::kMaster);
  LOG(INFO) << "[SystemIMU] Context acquired. Role: " << (joins ? "Monitor" : "Master") << ", Group: " << group.get();
  return context;
}

}  // namespace rezaz
