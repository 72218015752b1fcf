// Tells which framework request a frame of a time domain belongs to. The retiming node enters the requests; the run
// queue asks, to rank work by the age of its request.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class TimeDomain;

// One for the device. Thread-safe.
class RequestTranslator : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kRequestTranslator;

  std::string GetName() const override { return "RequestTranslator"; }

  // A frame that is there already is logged and replaced.
  void StoreRequest(const std::shared_ptr<TimeDomain>& time_domain, int64_t frame_number, uint32_t request_id);

  // With `extrapolate`, frames after the one stored last are taken to have one request each.
  std::optional<uint32_t> GetRequestId(const std::shared_ptr<TimeDomain>& time_domain, int64_t frame_number,
                                       bool extrapolate) const;

  void EraseRequest(const std::shared_ptr<TimeDomain>& time_domain, int64_t frame_number);

 private:
  struct Requests {
    absl::flat_hash_map<int64_t, uint32_t> by_frame_number;
    int64_t latest_frame_number = 0;  // stored last, erased or not
    uint32_t latest_request_id = 0;
  };

  mutable Mutex mutex_;
  absl::flat_hash_map<std::shared_ptr<TimeDomain>, Requests> requests_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
