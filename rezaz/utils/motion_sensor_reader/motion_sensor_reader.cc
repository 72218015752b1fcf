#include "rezaz/utils/motion_sensor_reader/motion_sensor_reader.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

constexpr Duration kMaxAsyncQueryEndToNowDuration = Seconds(300);

int64_t FirstInstant(int64_t start_ns, int64_t end_ns) { return start_ns < end_ns ? start_ns + 1 : start_ns; }

}  // namespace

StatusOr<std::shared_ptr<MotionSensorReader>> MotionSensorReader::Make(SensorType type,
                                                                       const MotionSensorDataStreamerOptions& options) {
  auto reader = std::make_shared<MotionSensorReader>(type, options);
  MotionSensorReader* const self = reader.get();
  ASSIGN_OR_RETURN(self->streamer_, CreateMotionSensorDataStreamer(options, type, [self](Samples samples) {
                     self->OnSamples(std::move(samples));
                   }));
  if (options.streamer_type == MotionSensorDataStreamerType::kDirectChannel && options.task_pool != nullptr) {
    self->sampling_task_ = options.task_pool->CreateTask([self] { self->ServeWaitingQueries(); },
                                                         options.scheduling.value_or(SchedulerPolicy()));
    CHECK(self->sampling_task_) << self->name_ << " Sampling task should not be nullptr.";
  }
  RETURN_IF_ERROR(self->streamer_->StartStreaming());
  return reader;
}

MotionSensorReader::MotionSensorReader(SensorType type, const MotionSensorDataStreamerOptions& options)
    : name_(MotionSensorDataStreamer::GetTypeName(type)),
      options_(options),
      samples_(&BufferedMotionSample::timestamp_ns, nullptr, ToInt64Nanoseconds(options.sampling_period)),
      async_query_timeout_(options.async_query_timeout) {}

MotionSensorReader::~MotionSensorReader() {
  if (streamer_ == nullptr) return;
  if (sampling_task_ != nullptr) sampling_task_->ClearCallback();
  if (const Status status = streamer_->StopStreaming(); !status.ok()) {
    LOG(ERROR) << "Failed to stop streaming, sensor: " << name_ << ", msg: " << status;
  }
  samples_.FlushAllRetrievals();
  LOG(INFO) << name_ << " sampling intervals: " << intervals_;
}

MotionSensorReader::Samples MotionSensorReader::FetchSamples(int64_t start_ns, int64_t end_ns) {
  if (LastTimestamp() < end_ns) streamer_->Poll();
  return samples_.RetrieveInterval(FirstInstant(start_ns, end_ns), end_ns);
}

MotionSensorReader::Samples MotionSensorReader::FetchLastSamples(size_t count) {
  streamer_->Poll();
  return samples_.RetrieveLastN(std::min<size_t>(count, kBufferSize));
}

Status MotionSensorReader::QuerySamples(int64_t start_ns, int64_t end_ns, std::function<void(Samples)> done) {
  const Duration ahead = Nanoseconds(end_ns) - Nanoseconds(GetCurrentBootTimeNanos());
  CHECK_LT(ahead, kMaxAsyncQueryEndToNowDuration) << "End time of async retrieval is too far away from now.";
  if (ahead < ZeroDuration()) streamer_->Poll();

  const auto complete = [this, done = std::move(done)](std::unique_ptr<Samples> samples) {
    --waiting_queries_;
    done(std::move(*samples));
  };
  ++waiting_queries_;
  auto present = samples_.RetrieveAsync(FirstInstant(start_ns, end_ns), end_ns, complete);
  if (!present.ok()) {
    --waiting_queries_;
    return present.status();
  }
  if (*present != nullptr) {
    complete(*std::move(present));
  } else if (sampling_task_ != nullptr) {
    // A raised time-out gives the samples more time, but holds up none that are there.
    const Duration first_look = std::min(AsyncQueryTimeout(), options_.async_query_timeout);
    sampling_task_->TriggerAt(ToInt64Nanoseconds(Nanoseconds(end_ns) + first_look));
  }
  return OkStatus();
}

void MotionSensorReader::SetAsyncQueryTimeout(Duration timeout) {
  const MutexLock lock(mutex_);
  async_query_timeout_ = timeout;
}

void MotionSensorReader::OnSamples(Samples samples) {
  if (samples.empty()) return;
  samples_.PushBack(samples);
  const MutexLock lock(mutex_);
  for (const BufferedMotionSample& sample : samples) {
    if (last_timestamp_) intervals_.Add(Nanoseconds(sample.timestamp_ns) - Nanoseconds(*last_timestamp_));
    last_timestamp_ = sample.timestamp_ns;
  }
}

void MotionSensorReader::ServeWaitingQueries() {
  const int64_t now = GetCurrentBootTimeNanos();
  streamer_->Poll();
  const int expired =
      samples_.FlushExpiredRetrievals(ToInt64Nanoseconds(Nanoseconds(now) - Stretched(AsyncQueryTimeout())));
  if (expired > 0) {
    LOG_EVERY_N_SEC(WARNING, 10) << name_ << ": " << expired
                                 << " of pending retrievals have been flushed due to expired. Last sample timestamp: "
                                 << LastTimestamp() << ", current time: " << now;
  }
  // The time-out was raised, or is stretched.
  if (waiting_queries_ > 0 && sampling_task_->GetNumberOfPendingTriggers() == 0) {
    sampling_task_->TriggerAt(now + ToInt64Nanoseconds(options_.sampling_period));
  }
}

int64_t MotionSensorReader::LastTimestamp() {
  const MutexLock lock(mutex_);
  return last_timestamp_.value_or(0);
}

Duration MotionSensorReader::AsyncQueryTimeout() {
  const MutexLock lock(mutex_);
  return async_query_timeout_;
}

}  // namespace rezaz
