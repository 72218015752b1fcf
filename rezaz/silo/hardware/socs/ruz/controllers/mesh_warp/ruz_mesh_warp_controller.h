// Pools the chip's warp engines. A stream whose output is linked to a scaler keeps to the engine of its link; every
// frame of the others borrows whichever is free, and gives it back when it has ended.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz/controllers/mesh_warp/mesh_warp_controller.h"

namespace rezaz {

class CommonGdcDriver;
class Image;
class PowerThrottleController;
class StreamInterfaceController;
class ThreadPool;

class RuzMeshWarpController : public MeshWarpController {
 public:
  RuzMeshWarpController(std::vector<std::shared_ptr<CommonGdcDriver>> drivers,
                        std::shared_ptr<StreamInterfaceController> stream_interface_controller,
                        std::shared_ptr<PowerThrottleController> power_throttle_controller);

  std::string GetName() const override { return "ruz-mesh-warp-controller"; }

  // The requirement must name its camera. A failure leaves nothing behind.
  StatusOr<std::shared_ptr<MeshWarpContext>> CreateContext(const GdcRequirement& requirement) override;
  StatusOr<Size> GetMeshWarpSize() const override;

 private:
  class RuzMeshWarpContext;

  // Of a driver, to a frame. Both are set once the driver has accepted one that nobody waits for.
  struct Loan {
    std::weak_ptr<Image> output;
    Time deadline;
  };

  // The first of them that is free, or gets free soon. Otherwise those that hang are reset.
  StatusOr<CommonGdcDriver*> BorrowDriver(const std::vector<CommonGdcDriver*>& candidates);
  void ReleaseDriver(CommonGdcDriver* driver);
  // Once the frame has ended. `thread` gives it up when that takes too long.
  void ReleaseDriverAfter(CommonGdcDriver* driver, const std::shared_ptr<Image>& output, ThreadPool& thread);
  void WatchFrames(CommonGdcDriver* driver);
  void EndIdleWatches();

  // Watches the driver's frames. It runs while a context holds it.
  std::shared_ptr<ThreadPool> GetThread(const CommonGdcDriver* driver) ABSL_EXCLUSIVE_LOCKS_REQUIRED(contexts_mutex_);

  const std::vector<std::shared_ptr<CommonGdcDriver>> drivers_;
  const std::shared_ptr<StreamInterfaceController> stream_interface_controller_;
  const std::shared_ptr<PowerThrottleController> power_throttle_controller_;

  // They nest in this order.
  Mutex contexts_mutex_;  // for the whole of a context's creation
  absl::flat_hash_map<const CommonGdcDriver*, std::weak_ptr<ThreadPool>> threads_ ABSL_GUARDED_BY(contexts_mutex_);
  Mutex availability_mutex_;
  CondVar driver_released_;
  absl::flat_hash_map<const CommonGdcDriver*, Loan> loans_ ABSL_GUARDED_BY(availability_mutex_);
  absl::flat_hash_set<const CommonGdcDriver*> watched_ ABSL_GUARDED_BY(availability_mutex_);
  CondVar context_released_;
};

}  // namespace rezaz
