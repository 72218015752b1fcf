// Brings together what the cameras of a logical camera have for the same request, since the library is called once for
// all of them: by the lead, with the follower's data beside its own.
//
//   const auto meeting = rendezvous_.Meet({.request_id = id, .state = state, .wait_limit = limit}, this, input);
//   if (meeting.ok()) follower = (*meeting)->GetFollower();
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/murlane/latest_requests.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {

// `Key` tells the participants apart, and `Input` is what each brings. Thread-safe.
template <typename Key, typename Input>
class MulticamRendezvous {
 public:
  struct Arrival {
    Key key;
    MulticamState state;
    Input input;
  };

  // Those who have arrived for one request. More may come while it is read.
  class Meeting {
   public:
    size_t size() const {
      const MutexLock lock(mutex_);
      return arrivals_.size();
    }

    // What the first has brought that is not the lead; null without one.
    std::shared_ptr<const Input> GetFollower() const {
      const MutexLock lock(mutex_);
      for (const std::shared_ptr<const Arrival>& arrival : arrivals_) {
        if (arrival->state.current_camera_id != arrival->state.lead_camera_id) return {arrival, &arrival->input};
      }
      return nullptr;
    }

   private:
    friend class MulticamRendezvous;

    // Returns how many have arrived. Who comes twice counts once.
    size_t Add(Arrival arrival) {
      const MutexLock lock(mutex_);
      for (const std::shared_ptr<const Arrival>& known : arrivals_) {
        if (known->key == arrival.key) return arrivals_.size();
      }
      arrivals_.push_back(std::make_shared<const Arrival>(std::move(arrival)));
      return arrivals_.size();
    }

    mutable Mutex mutex_;
    std::vector<std::shared_ptr<const Arrival>> arrivals_ ABSL_GUARDED_BY(mutex_);
    SoftwareFence complete_{"MulticamSync"};
  };

  struct Request {
    uint32_t request_id = 0;
    std::optional<MulticamState> state;                 // none: the request is no logical camera's
    std::optional<Duration> wait_limit;                 // none: leaves its input and goes on
    const NodePerformanceAnalyzer* analyzer = nullptr;  // null: nothing is recorded
  };

  ~MulticamRendezvous() { Reset(); }

  // Waits until all active cameras have arrived. A camera that is alone does not wait. DeadlineExceeded when another
  // did not come in time; the rest of those who wait then go on with what there is.
  StatusOr<std::shared_ptr<const Meeting>> Meet(const Request& request, Key key, Input input) {
    const MulticamState state = request.state.value_or(MulticamState());
    if (state.num_active_cameras <= 1) {
      const auto alone = std::make_shared<Meeting>();
      alone->Add({std::move(key), state, std::move(input)});
      return alone;
    }

    const std::shared_ptr<Meeting> meeting = meetings_.FindOrMake(request.request_id);
    if (meeting->Add({std::move(key), state, std::move(input)}) >= state.num_active_cameras) {
      meetings_.Forget(request.request_id);
      meeting->complete_.Signal(OkStatus());
      if (request.analyzer != nullptr) request.analyzer->InjectEvent("multicam_sync_fence::signal");
    } else if (request.wait_limit && !Wait(request, meeting->complete_)) {
      meeting->complete_.Signal(AbortedErrorBuilder()
                                << "multicam sync timeout for camera ID " << state.current_camera_id);
      return DeadlineExceededErrorBuilder()
             << "Multicam sync timeout while waiting. camera_id: " << state.current_camera_id;
    }
    return meeting;
  }

  // Lets all go on who wait, and forgets every request.
  void Reset() {
    for (const auto& [request_id, meeting] : meetings_.TakeAll()) meeting->complete_.Signal(OkStatus());
  }

 private:
  // False when the time ran out.
  static bool Wait(const Request& request, const SoftwareFence& fence) {
    const Duration limit = Stretched(*request.wait_limit);
    if (request.analyzer == nullptr) return fence.WaitForDone(limit).has_value();
    return request.analyzer->WaitOnFence("multicam_sync_fence", &fence, limit).has_value();
  }

  LatestRequests<Meeting> meetings_;  // incomplete ones
};

}  // namespace rezaz
