/*
 * Lets contexts be handed out before their readers exist. AcquireReader runs later, in a task,
 * while queries may already come from other threads; these take a shared copy of the reader or
 * answer null. Motion contexts pass queries on to the reader and wrap the samples in packets,
 * orientation samples are filtered to whole values in range, and falls travel through a task to
 * the registered callbacks. After a failed acquisition nothing here tries again.
 */
#include "rezaz/controllers/motion_sensor/reader_contexts.h"

#include <cmath>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/external_task/external_task.h"

namespace rezaz {
namespace {

constexpr std::string_view kOrientation = "device orientation";
constexpr int32_t kOrientationQueueSize = 20;
constexpr float kLastOrientation = 3;

}  // namespace

// The caller has made the reader before this takes the lock, so queries are not held up by a slow
// service. Filling a ready slot again aborts; a failure leaves the slot empty.
template <typename Reader>
void ReaderSlot<Reader>::Fill(std::string_view sensor, StatusOr<std::shared_ptr<Reader>> made) {
  CHECK(!IsReady());
  if (!made.ok()) {
    LOG(WARNING) << sensor << " failed to acquire reader: " << made.status();
    return;
  }
  const MutexLock lock(mutex_);
  reader_ = *std::move(made);
}

template <typename Reader>
std::shared_ptr<Reader> ReaderSlot<Reader>::Get() const {
  const MutexLock lock(mutex_);
  return reader_;
}

template <typename Reader>
std::shared_ptr<Reader> ReaderSlot<Reader>::GetForQuery(std::string_view sensor) const {
  std::shared_ptr<Reader> reader = Get();
  // No warning: the first frames can be faster than the sensor service, and a failure has been reported.
  if (reader == nullptr) LOG_EVERY_N_SEC(INFO, 1) << sensor << ": Attempting to query before the resource is ready.";
  return reader;
}

template <typename Packet>
void MotionReaderContext<Packet>::AcquireReader(const MotionSensorDataStreamerOptions& options) {
  reader_.Fill(name_, MotionSensorReader::Make(type_, options));
}

template <typename Packet>
std::shared_ptr<MotionSensorReader> MotionReaderContext<Packet>::ReaderForInterval(int64_t start_ns,
                                                                                   int64_t end_ns) const {
  std::shared_ptr<MotionSensorReader> reader = reader_.GetForQuery(name_);
  // An interval of one instant passes: 5 to 5 is queried, 2 to 1 is refused.
  if (reader == nullptr || start_ns <= end_ns) return reader;
  LOG(WARNING) << name_ << ": Invalid query interval, start_timestamp: " << start_ns << ", end_timestamp: " << end_ns;
  return nullptr;
}

template <typename Packet>
std::shared_ptr<Packet> MotionReaderContext<Packet>::GetSamplePacket(int64_t start_ns, int64_t end_ns) {
  const auto reader = ReaderForInterval(start_ns, end_ns);
  // Null means no reader or a bad interval; otherwise there is a packet, even if it holds no
  // samples.
  return reader != nullptr ? std::make_shared<Packet>(reader->FetchSamples(start_ns, end_ns)) : nullptr;
}

template <typename Packet>
std::shared_ptr<Packet> MotionReaderContext<Packet>::GetLastSamplePacket(size_t count) {
  const auto reader = reader_.GetForQuery(name_);
  return reader != nullptr ? std::make_shared<Packet>(reader->FetchLastSamples(count)) : nullptr;
}

template <typename Packet>
std::shared_ptr<FencedSamplePacket<Packet>> MotionReaderContext<Packet>::QuerySamplePacket(int64_t start_ns,
                                                                                           int64_t end_ns) {
  const auto reader = ReaderForInterval(start_ns, end_ns);
  if (reader == nullptr) return nullptr;
  auto result = std::make_shared<FencedSamplePacket<Packet>>();
  // The callback shares the result, so it can still be filled after the caller has dropped it.
  const Status status = reader->QuerySamples(start_ns, end_ns, [result](MotionSensorReader::Samples samples) {
    result->SetPacketAndSignal(std::make_shared<Packet>(std::move(samples)));
  });
  // On failure the caller gets null and not a packet whose fence might never signal.
  if (status.ok()) return result;
  LOG(ERROR) << name_ << ": Failed to async query data: " << status;
  return nullptr;
}

template <typename Packet>
void MotionReaderContext<Packet>::SetAsyncQueryTimeout(std::optional<Duration> timeout) {
  // Without a reader the value is not kept, and a reader made later starts with the timeout of its
  // options.
  if (const auto reader = reader_.Get(); reader != nullptr && timeout) reader->SetAsyncQueryTimeout(*timeout);
}

template <typename Packet>
StatusOr<Duration> MotionReaderContext<Packet>::GetSamplingPeriod() {
  if (const auto reader = reader_.Get()) return reader->options().sampling_period;
  return FailedPreconditionErrorBuilder() << name_ << ": The resource is not ready yet.";
}

// The bodies are in this file only, so a packet type that is not instantiated here will not link.
template class MotionReaderContext<GyroSamplePacket>;
template class MotionReaderContext<GravitySamplePacket>;
template class MotionReaderContext<AccelerometerSamplePacket>;

void OrientationReaderContext::AcquireReader(Duration sampling_period, std::optional<SchedulerPolicy> scheduling) {
  reader_.Fill(kOrientation,
               CreateEnvironmentSensorReader(EnvironmentSensorType::kDeviceOrientation,
                                             ToInt64Microseconds(sampling_period), kOrientationQueueSize, scheduling));
}

std::shared_ptr<std::vector<DeviceOrientationSample>> OrientationReaderContext::GetDeviceOrientations(size_t count) {
  const auto reader = reader_.GetForQuery(kOrientation);
  if (reader == nullptr) return nullptr;
  auto orientations = std::make_shared<std::vector<DeviceOrientationSample>>();
  // The count applies before the filter, so fewer may come back than were asked for.
  for (const EnvironmentSensorSample& sample : reader->GetRecentSamples(count)) {
    // NAN fails the first comparison, and 1.5 differs from its truncation 1. The cast comes only
    // afterwards, as it is undefined for values that int32_t cannot hold.
    if (sample.value >= 0 && sample.value <= kLastOrientation && sample.value == std::trunc(sample.value)) {
      orientations->push_back({sample.timestamp_ns, static_cast<int32_t>(sample.value)});
    } else {
      LOG_EVERY_N_SEC(ERROR, 5) << "Unexpected device orientation value from orientation sensor: " << sample.value;
    }
  }
  return orientations;
}

void FreefallReaderContext::AcquireReader(const FreefallReaderFactory& factory, std::weak_ptr<TaskSubmitter> tasks) {
  StatusOr<std::shared_ptr<OneShotSensorReader>> reader = factory();
  if (!reader.ok()) {
    LOG(ERROR) << "Failed to make freefall sensor reader: " << reader.status();
    return;
  }
  reader_ = *std::move(reader);
  // The listener holds both weakly, so it keeps neither the submitter nor the callbacks alive; an
  // event that finds no submitter is dropped. The task gets its own copy of the event, since the
  // reference may not outlast this call.
  reader_->AddListener([tasks = std::move(tasks), weak = std::weak_ptr(callbacks_)](const OneShotSensorEvent& event) {
    const auto submitter = tasks.lock();
    if (submitter == nullptr) return;
    submitter->SubmitTask({.name = "MSC::FreefallCallback", .work = [weak, event] {
                             if (const auto callbacks = weak.lock()) return callbacks->Call(event);
                             LOG(INFO) << "strong_this is null in FreefallCallback";
                           }});
  });
}

void FreefallReaderContext::RegisterCallback(std::function<void(OneShotSensorEvent)> callback) {
  const MutexLock lock(callbacks_->mutex);
  // Callbacks are kept apart from the reader, so they can be registered before it is made. Empty
  // ones are left out, as Call would fail on them.
  if (callback) callbacks_->list.push_back(std::move(callback));
}

void FreefallReaderContext::Callbacks::Call(const OneShotSensorEvent& event) {
  // The calls are made on a copy and without the lock, so that a callback may register another,
  // which is not called for the current event.
  const auto registered = [this] {
    const MutexLock lock(mutex);
    return list;
  }();
  for (const auto& callback : registered) callback(event);
}

}  // namespace rezaz
