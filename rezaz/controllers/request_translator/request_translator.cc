#include "rezaz/controllers/request_translator/request_translator.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

void RequestTranslator::StoreRequest(const std::shared_ptr<TimeDomain>& time_domain, int64_t frame_number,
                                     uint32_t request_id) {
  if (time_domain == nullptr) {
    LOG(WARNING) << "Unable to store request with null time domain";
    return;
  }
  MutexLock lock(mutex_);
  if (!requests_.contains(time_domain)) {
    // Every graph brings new time domains; nobody can ask for those that only this map still holds.
    absl::erase_if(requests_, [](const auto& entry) { return entry.first.use_count() == 1; });
  }
  Requests& requests = requests_[time_domain];
  if (const auto [it, added] = requests.by_frame_number.try_emplace(frame_number, request_id); !added) {
    LOG(ERROR) << "Duplicate request frames with the same time domain received for absolute frame number "
               << frame_number << ". Overwriting existing request id " << it->second << " with " << request_id;
    it->second = request_id;
  }
  requests.latest_frame_number = frame_number;
  requests.latest_request_id = request_id;
}

std::optional<uint32_t> RequestTranslator::GetRequestId(const std::shared_ptr<TimeDomain>& time_domain,
                                                        int64_t frame_number, bool extrapolate) const {
  MutexLock lock(mutex_);
  const auto domain = requests_.find(time_domain);
  if (domain == requests_.end()) return std::nullopt;
  const Requests& requests = domain->second;
  if (const auto it = requests.by_frame_number.find(frame_number); it != requests.by_frame_number.end()) {
    return it->second;
  }
  if (!extrapolate || frame_number <= requests.latest_frame_number) return std::nullopt;
  return requests.latest_request_id + static_cast<uint32_t>(frame_number - requests.latest_frame_number);
}

void RequestTranslator::EraseRequest(const std::shared_ptr<TimeDomain>& time_domain, int64_t frame_number) {
  MutexLock lock(mutex_);
  const auto domain = requests_.find(time_domain);
  if (domain != requests_.end()) domain->second.by_frame_number.erase(frame_number);
}

}  // namespace rezaz
