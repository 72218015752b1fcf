#include "platform/imaging_driver/shared_resources.h"

#include <utility>

namespace imaging_driver {

void ClockVotes::Vote(const qmis_qos_setting& setting) {
  const auto take = [](int64_t vote, int64_t& kept) { kept = vote < 0 ? kept : vote; };
  const int32_t family = setting.clock_family;
  const uint32_t device_id = setting.device_id;
  const platform::MutexLock lock(mutex_);
  if (setting.frequency >= 0) frequencies_[family] = setting.frequency;
  Bandwidth& bandwidth = bandwidths_[device_id];
  take(setting.bandwidth_read, bandwidth.read);
  take(setting.bandwidth_write, bandwidth.write);
  take(setting.bandwidth_peak, bandwidth.peak);
  take(setting.bandwidth_rt, bandwidth.real_time);
}

std::optional<int64_t> ClockVotes::VotedFrequency(int32_t clock_family) const {
  const platform::MutexLock lock(mutex_);
  const auto found = frequencies_.find(clock_family);
  return found == frequencies_.end() ? std::nullopt : std::optional(found->second);
}

ClockVotes::Bandwidth ClockVotes::VotedBandwidth(uint32_t device_id) const {
  const platform::MutexLock lock(mutex_);
  const auto found = bandwidths_.find(device_id);
  return found == bandwidths_.end() ? Bandwidth{} : found->second;
}

int64_t ClockVotes::Rate(int32_t clock_family) const {
  const int64_t voted = VotedFrequency(clock_family).value_or(0);
  return voted > 0 ? voted : kUnvotedRate;
}

void ClockVotes::SetDeviceClock(uint32_t device_id, uint32_t frequency) {
  const platform::MutexLock lock(mutex_);
  device_clocks_[device_id] = frequency;
}

uint32_t ClockVotes::DeviceClock(uint32_t device_id) const {
  const platform::MutexLock lock(mutex_);
  const auto found = device_clocks_.find(device_id);
  return found == device_clocks_.end() ? uint32_t{kUnvotedRate} : found->second;
}

int32_t CachePartitions::Take() {
  const platform::MutexLock lock(mutex_);
  for (int32_t id = 1; std::cmp_less(id, taken_.size()); ++id) {
    if (taken_.test(id)) continue;
    taken_.set(id);
    return id;
  }
  return kNone;
}

void CachePartitions::Release(int32_t id) {
  const platform::MutexLock lock(mutex_);
  taken_.reset(id);
}

}  // namespace imaging_driver
