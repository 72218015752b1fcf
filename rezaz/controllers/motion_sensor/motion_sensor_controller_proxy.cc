/*
 * Keeps one set of motion-sensor readers alive for as long as somebody uses it. Session opens and
 * context getters both go, under mutex_, through GetOrCreateContextSet, which returns the live set
 * or makes an empty one and submits the task that fills it. Each user's pointer counts for the
 * whole set, so one held context keeps all its readers. When the last pointer goes, a second task
 * drops the set, and a later user starts with a new one.
 */
#include "rezaz/controllers/motion_sensor/motion_sensor_controller_proxy.h"

#include "rezaz/api/properties/property.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/external_task/external_task.h"
#include "rezaz/controllers/motion_sensor/reader_contexts.h"

namespace rezaz {
namespace {

using SensorType = MotionSensorReader::SensorType;

constexpr Property<bool> kEnableFreefall{"vendor.camera.debug.enable_freefall_sensor_motion_sensor_controller_proxy",
                                         false, "when set: whether the phone has a free-fall sensor"};
constexpr Property<bool> kEnableDirectChannel{
    "vendor.camera.debug.enable_sensor_direct_channel_motion_sensor_controller_proxy", true,
    "false: motion samples come by event queue, not through shared memory"};

constexpr int kTraceLevel = 5;
constexpr Duration kSamplingPeriod = Milliseconds(5);
constexpr Duration kAsyncQueryTimeout = Milliseconds(5);

}  // namespace

// One generation of readers. Those of sensors that are not supported are never acquired.
struct MotionSensorControllerProxy::ContextSet {
  void AcquireReaders(const MotionSensorControllerOptions& options, MotionSensorDataStreamerOptions streamer,
                      std::weak_ptr<TaskSubmitter> tasks) {
    LOG(INFO) << "Start to acquire all sensor readers.";
    // Each call overwrites the scheduling in the one local copy and returns a copy of the whole,
    // so an empty policy also clears what the sensor before had.
    const auto with = [&](std::optional<SchedulerPolicy> scheduling) {
      streamer.scheduling = scheduling;
      return streamer;
    };
    gyroscope.AcquireReader(with(options.gyroscope_scheduling));
    gravity.AcquireReader(with(options.gravity_scheduling));
    if (options.accelerometer_supported) accelerometer.AcquireReader(with(options.accelerometer_scheduling));
    if (options.environment_supported) orientation.AcquireReader(kSamplingPeriod, options.orientation_scheduling);
    if (options.freefall_supported) freefall.AcquireReader(options.freefall_reader_factory, std::move(tasks));
  }

  // The first member: the readers may end after the controller, and if each found a service that hangs for itself, each
  // would wait for it.
  const std::shared_ptr<Peer> sensor_service = SensorServiceProcess();
  MotionReaderContext<GyroSamplePacket> gyroscope{SensorType::GYROSCOPE};
  MotionReaderContext<GravitySamplePacket> gravity{SensorType::GRAVITY};
  MotionReaderContext<AccelerometerSamplePacket> accelerometer{SensorType::ACCELEROMETER};
  OrientationReaderContext orientation;
  FreefallReaderContext freefall;
};

std::shared_ptr<MotionSensorControllerProxy> MotionSensorControllerProxy::Make(
    MotionSensorControllerOptions options, std::shared_ptr<TaskSubmitter> external_task_interface) {
  CHECK(external_task_interface != nullptr);
  // Only a property that is set overrides the product: "false" takes a supported sensor away, and
  // an unset one leaves the option as it was.
  options.freefall_supported = kEnableFreefall.Find().value_or(options.freefall_supported);
  if (!options.freefall_reader_factory) options.freefall_reader_factory = CreateBinderOneShotSensorReader;
  return std::make_shared<MotionSensorControllerProxy>(std::move(options), kEnableDirectChannel.Get(),
                                                       std::move(external_task_interface));
}

MotionSensorControllerProxy::MotionSensorControllerProxy(MotionSensorControllerOptions options, bool use_direct_channel,
                                                         std::shared_ptr<TaskSubmitter> tasks)
    : options_(std::move(options)), use_direct_channel_(use_direct_channel), tasks_(std::move(tasks)) {}

MotionSensorControllerProxy::~MotionSensorControllerProxy() = default;

// Users share a second pointer to the set, whose end hands the owning one to a task. No task holds the submitter, which
// could not be destroyed on its own thread.
std::shared_ptr<MotionSensorControllerProxy::ContextSet> MotionSensorControllerProxy::GetOrCreateContextSet() {
  // Fails as soon as the last user is gone, even if the release task has yet to run. The old set
  // is then not revived, and for a while two may exist.
  if (std::shared_ptr<ContextSet> live = live_set_.lock()) return live;

  auto owner = std::make_shared<ContextSet>();
  const MotionSensorDataStreamerOptions streamer = {.streamer_type = use_direct_channel_
                                                                         ? MotionSensorDataStreamerType::kDirectChannel
                                                                         : MotionSensorDataStreamerType::kBinder,
                                                    .task_pool = task_pool_,
                                                    .sampling_period = kSamplingPeriod,
                                                    .async_query_timeout = kAsyncQueryTimeout,
                                                    .event_queue_size = MotionSensorReader::kBufferSize};
  // The task holds the set weakly: if the set is destroyed before it runs, nothing is acquired.
  // While it runs, its own pointer keeps the set, so a release at that moment ends the readers
  // here, still within a task. The options are copied, as the controller may be gone by then.
  tasks_->SubmitTask(
      {.name = "MSC::AcquireReader",
       .work = [weak = std::weak_ptr(owner), options = options_, streamer, tasks = std::weak_ptr(tasks_)] {
         if (const auto set = weak.lock()) set->AcquireReaders(options, streamer, tasks);
       }});

  // Taken before the move below: the arguments of one call have no fixed order of evaluation, and
  // owner could be empty by then.
  ContextSet* const set = owner.get();
  // The deleter frees nothing itself; it moves owner into the release task, whose reset() drops
  // the set while the task runs rather than whenever the task object ends. live_set_ can keep the
  // control block after the last user, so the exchange makes sure that the deleter does not keep
  // the submitter with it.
  std::shared_ptr<ContextSet> shared(set, [owner = std::move(owner), tasks = tasks_](ContextSet*) mutable {
    std::exchange(tasks, nullptr)
        ->SubmitTask({.name = "MSC::ReleaseReader", .work = [owner = std::move(owner)]() mutable { owner.reset(); }});
  });
  live_set_ = shared;
  return shared;
}

template <typename Interface, typename Context>
std::shared_ptr<Interface> MotionSensorControllerProxy::GetContext(std::string_view trace_name,
                                                                   Context ContextSet::* member) {
  const PerfTrace trace(kTraceLevel, trace_name);
  const MutexLock lock(mutex_);
  const std::shared_ptr<ContextSet> set = GetOrCreateContextSet();
  // Shares the count of the set but points at the member, so the context stays valid even after
  // the controller is gone.
  return {set, &((*set).*member)};
}

// OK does not say that the reader is there: the context comes back at once, and its queries give
// null until the task has filled it.
StatusOr<std::shared_ptr<GyroContext>> MotionSensorControllerProxy::GetGyroContext() {
  return GetContext<GyroContext>("MotionSensorControllerProxy::GetGyroContext", &ContextSet::gyroscope);
}

StatusOr<std::shared_ptr<GravityContext>> MotionSensorControllerProxy::GetGravityContext() {
  return GetContext<GravityContext>("MotionSensorControllerProxy::GetGravityContext", &ContextSet::gravity);
}

StatusOr<std::shared_ptr<AccelerometerContext>> MotionSensorControllerProxy::GetAccelerometerContext() {
  if (!IsAccelerometerSupported()) return UnimplementedError("Accelerometer is not supported.");
  return GetContext<AccelerometerContext>("MotionSensorControllerProxy::GetAccelerometerContext",
                                          &ContextSet::accelerometer);
}

StatusOr<std::shared_ptr<DeviceOrientationContext>> MotionSensorControllerProxy::GetDeviceOrientationContext() {
  if (!options_.environment_supported) return UnimplementedError("Environment is not supported.");
  return GetContext<DeviceOrientationContext>("MotionSensorControllerProxy::GetDeviceOrientationContext",
                                              &ContextSet::orientation);
}

StatusOr<std::shared_ptr<FreefallContext>> MotionSensorControllerProxy::GetFreefallContext() {
  if (!IsFreefallSupported()) return UnimplementedError("Freefall is not supported.");
  return GetContext<FreefallContext>("MotionSensorControllerProxy::GetFreefallContext", &ContextSet::freefall);
}

void MotionSensorControllerProxy::NotifyCaptureSessionOpen(const CameraId&, uint64_t) {
  const MutexLock lock(mutex_);
  CHECK_GE(session_open_count_, 0);
  // Only the step from 0 to 1 takes the hold. After open, open, close the count is 1 and the hold
  // stays; the second close drops it.
  if (session_open_count_++ == 0) session_hold_ = GetOrCreateContextSet();
}

void MotionSensorControllerProxy::NotifyCaptureSessionClose(const CameraId&) {
  const MutexLock lock(mutex_);
  CHECK_GT(session_open_count_, 0);
  // This may be the last pointer to the set, so its deleter can run with mutex_ held. The deleter
  // must therefore not lock mutex_, and merely submits a task.
  if (--session_open_count_ == 0) session_hold_ = nullptr;
}

}  // namespace rezaz
