/*
 * Puts together what one session needs to detect faces: a detector, an engine that uses it, and a
 * thread to run it on. AcquireContext leases the detector from a pool filled at construction,
 * builds the engine, and gives it to a shared thread pool or to a worker of its own. The resulting
 * context owns all these parts and returns the detector when it ends. The thread pool and the
 * state tracker are made when first wanted and are shared by sessions under mutex_.
 */
#include "rezaz/controllers/face_detection/ensemble_face_detection_controller.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/face_detection/async_face_detection_engine.h"
#include "rezaz/controllers/face_detection/face_detection_recording_window.h"
#include "rezaz/controllers/face_detection/face_detection_state_tracker.h"
#include "rezaz/controllers/face_detection/face_detection_thread_pool.h"
#include "rezaz/controllers/face_detection/face_ssd_engine.h"
#include "rezaz/controllers/multicam/geometry/roi_transformer.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/utils/experiment_flag.h"
#include "rezaz/utils/node_bypass_settings.h"

namespace rezaz {
namespace {

using zova::face::driver::DetectorStaticMetadata;
using zova::face::driver::EnsembleDetector;

constexpr Property<int32_t> kClusterId{"vendor.camera.debug.set_face_ssd_cluster_id", 1,
                                       "the accelerator's cluster that the face detector runs on"};
constexpr Property<int32_t> kPowerState{"vendor.camera.debug.set_face_ssd_power_state", 1,
                                        "the accelerator's power state for the face detector"};
constexpr Property<bool> kVelloidDetector{"vendor.camera.debug.enable_velloid_facessd", false,
                                          "the other detector of the face library"};
// Either this property or the experiment flag below is enough to switch it on.
constexpr Property<bool> kSessionBound{"vendor.camera.debug.session_bound_face_detection_detector", false,
                                       "every session loads a face detector of its own"};
constexpr ExperimentFlag kSessionBoundFlag("session_bound_face_detection_detector", false);
constexpr Property<int32_t> kThreadCount{"vendor.camera.debug.set_face_detection_number_of_threads", 2,
                                         "threads for face detection, 1 to 7, where no other pool serves it"};
constexpr Property<bool> kCountTimeouts{"vendor.camera.debug.enable_face_detection_timeout_count", false,
                                        "the log says how often face detection was late"};
constexpr Property<bool> kWorkerThread{"vendor.camera.debug.enable_face_detection_worker_thread", true,
                                       "without the common pool: false detects on the node's thread"};

constexpr int32_t kDetectorMode = 1;

// How long a frame waits for its faces.
constexpr Duration kTimeout = Milliseconds(20);
// At 60 frames per second a frame lasts about 16.7 ms, so the usual wait of 20 ms would be longer
// than the frame itself.
constexpr Duration kFastTimeout = Milliseconds(15);
constexpr float kFastRate = 60;

// Read once, when the detector pool is made. A property changed later has no effect on that pool,
// not even on detectors it loads for a single session.
DetectorStaticMetadata MakeDetectorOptions() {
  const DetectorStaticMetadata options = {.cluster_id = kClusterId.Get(),
                                          .power_state = kPowerState.Get(),
                                          .engine_cache_size = kFaceDetectionEngineCacheSize.Get(),
                                          .velloid_detector = kVelloidDetector.Get()};
  LOG(INFO) << "Detector options: cluster ids: " << options.cluster_id << " power state: " << options.power_state
            << " use velloid: " << options.velloid_detector << " engine cache size: " << options.engine_cache_size;
  return options;
}

// The detector comes back with its mode set but not initialised; the caller chooses whether to
// wait for that.
std::unique_ptr<EnsembleDetector> MakeDetector() {
  std::unique_ptr<EnsembleDetector> detector = EnsembleDetector::CreateEnsembleDetector();
  detector->SetMode(kDetectorMode);
  return detector;
}

}  // namespace

// Thread-safe.
class EnsembleFaceDetectionController::DetectorPool : public std::enable_shared_from_this<DetectorPool> {
 public:
  struct Lease {
    // Gives the detector back at its end.
    std::unique_ptr<EnsembleDetector, std::function<void(EnsembleDetector*)>> detector = {};
    // How many detectors were left when this one was taken: a pool of 3 gives 2, then 1, then 0.
    // It serves to name a thread and does not identify a detector, as the same number can come up
    // again after a return.
    size_t index = 0;
  };

  explicit DetectorPool(int32_t count) : options_(MakeDetectorOptions()) {
    for (int32_t i = 0; i < count; ++i) {
      free_.push_back(MakeDetector());
      // Started for all detectors without waiting, so the controller's construction is not held up
      // by loading.
      free_.back()->InitializeAsync(options_);
    }
  }

  StatusOr<Lease> Take() {
    // A session's own detector bypasses the free list, so this way cannot run out of detectors.
    // The price is that the caller waits for the loading.
    if (kSessionBound.Get() || kSessionBoundFlag.GetBoolValue()) {
      const PerfTrace trace(0, "EnsembleFaceDetectionController::CreateDetectorSync");
      std::unique_ptr<EnsembleDetector> detector = MakeDetector();
      detector->Initialize(options_);
      // The plain deleter destroys the detector at the end of the lease instead of putting it
      // back.
      return Lease{{detector.release(), std::default_delete<EnsembleDetector>()}};
    }
    MutexLock lock(mutex_);
    if (free_.empty()) return ResourceExhaustedError("Face detection controller: no unused detector available");
    // Released before the pop, which would otherwise delete the detector along with its list
    // entry.
    EnsembleDetector* const detector = free_.back().release();
    free_.pop_back();
    // The deleter holds a reference to the pool, so a session that outlives the controller can
    // still give its detector back. The size is read after the pop and so counts the remaining
    // ones.
    return Lease{{detector, [self = shared_from_this()](EnsembleDetector* returned) { self->Return(returned); }},
                 free_.size()};
  }

 private:
  void Return(EnsembleDetector* detector) {
    MutexLock lock(mutex_);
    // Goes to the end of the list, where Take looks first, so the detector returned last is the
    // next to be used.
    free_.emplace_back(detector);
  }

  const DetectorStaticMetadata options_;
  Mutex mutex_;
  std::vector<std::unique_ptr<EnsembleDetector>> free_ ABSL_GUARDED_BY(mutex_);
};

class EnsembleFaceDetectionController::Context final : public FaceDetectionContext {
 public:
  // Either of the first two detects. They end before the detector, which their engine uses.
  struct Parts {
    // Must stay the first member: members end in reverse order, and the engine in one of the next
    // two holds a bare pointer to this detector.
    DetectorPool::Lease lease = {};
    std::unique_ptr<FaceDetectionThreadPool::Session> pool_session = {};
    std::unique_ptr<AsyncFaceDetectionEngine> own_engine = {};
    std::shared_ptr<FaceDetectionStateTracker> tracker = {};  // null: nothing is recorded
    Duration timeout = kTimeout;                              // nominal
  };

  explicit Context(Parts parts) : parts_(std::move(parts)) {
    // The window is built on the tracker in parts_, and is declared after it so that it ends
    // first.
    if (parts_.tracker != nullptr) recording_.emplace(*parts_.tracker);
  }

  StatusOr<std::shared_ptr<const FaceDetections>> Process(const FaceDetectionContextInput& input) override {
    // Whether to record is decided from the input before the detection and passed on to Finish
    // afterwards. If the detection fails, the call returns before Finish.
    const bool record = recording_ && recording_->Update(input, GetCurrentBootTimeNanos());
    ASSIGN_OR_RETURN(auto found, Detect(input));
    if (recording_) recording_->Finish(input, *found, record);
    return found;
  }

  void ReportDetectorStatistics() override {
    // There is no detector to ask when the processor is bypassed.
    if (parts_.lease.detector != nullptr) parts_.lease.detector->ReportStatistics();
  }

 private:
  StatusOr<std::shared_ptr<const FaceDetections>> Detect(const FaceDetectionContextInput& input) {
    // Worked out anew for each frame from the nominal time. AcquireContext sets one of the two
    // ways to detect, so without a pool session own_engine is there.
    const Duration timeout = Stretched(parts_.timeout);
    if (parts_.pool_session != nullptr) return parts_.pool_session->Process(input, timeout);
    return parts_.own_engine->Process(input, timeout);
  }

  Parts parts_;
  std::optional<FaceDetectionRecordingWindow> recording_;
};

EnsembleFaceDetectionController::EnsembleFaceDetectionController(Options options)
    : options_(std::move(options)),
      detectors_(GetNodeBypassSettings().bypass_face_ssd_processor
                     ? nullptr
                     : std::make_shared<DetectorPool>(options_.detector_count)) {}

EnsembleFaceDetectionController::~EnsembleFaceDetectionController() = default;

StatusOr<std::unique_ptr<FaceDetectionContext>> EnsembleFaceDetectionController::AcquireContext(
    const FaceDetectionContextOptions& options) {
  const PerfTrace trace(0, "EnsembleFaceDetectionController::AcquireContext");
  Context::Parts parts;
  if (detectors_ != nullptr) {
    // From here on an early return gives the detector back, because the lease ends with parts.
    ASSIGN_OR_RETURN(parts.lease, detectors_->Take());
  }
  std::unique_ptr<FaceDetectionEngine> engine;
  if (options_.engine_factory) {
    engine = options_.engine_factory();
  } else {
    // The engine gets a bare pointer; the lease stays in the same Parts and keeps the detector
    // alive for it.
    ASSIGN_OR_RETURN(engine, FaceDetectionEngineFaceSsd::Create(options.specification, parts.lease.detector.get()));
  }
  if (options_.use_thread_pool) {
    parts.pool_session = GetThreadPool()->AddSession(std::move(engine));
  } else {
    // An index of 2 gives the name "CamHalFd:2". An empty name tells the engine to start no thread
    // and to detect during the call.
    const std::string thread = kWorkerThread.Get() ? StrCat("CamHalFd:", parts.lease.index) : "";
    parts.own_engine = std::make_unique<AsyncFaceDetectionEngine>(std::move(engine), thread);
  }
  // Applies to a fixed rate of 60 alone; a range such as 30 to 60 keeps the longer wait.
  if (options.frame_rate.min == kFastRate && options.frame_rate.max == kFastRate) parts.timeout = kFastTimeout;
  parts.tracker = GetStateTracker(options.state_tracking);
  return std::make_unique<Context>(std::move(parts));
}

std::shared_ptr<FaceDetectionThreadPool> EnsembleFaceDetectionController::GetThreadPool() {
  MutexLock lock(mutex_);
  // The controller itself does not keep the pool alive. If no session does so any more, the lock
  // gives null, and a new pool is made with the properties as they are then.
  std::shared_ptr<FaceDetectionThreadPool> pool = thread_pool_.lock();
  if (pool != nullptr) return pool;
  if (options_.external_tasks != nullptr) {
    pool = std::make_shared<FaceDetectionThreadPool>(options_.external_tasks, kCountTimeouts.Get());
    LOG(INFO) << "Face Detection: Using graph runner thread pool.";
  } else {
    // A setting of 0 or less gives one thread, and one above the maximum gives the maximum.
    const int32_t threads = std::clamp(kThreadCount.Get(), 1, FaceDetectionThreadPool::kMaxNumberOfThreads);
    pool = std::make_shared<FaceDetectionThreadPool>(threads, "FDThreadPool");
    LOG(INFO) << "Face Detection: Using native thread pool.";
  }
  thread_pool_ = pool;
  return pool;
}

std::shared_ptr<FaceDetectionStateTracker> EnsembleFaceDetectionController::GetStateTracker(bool wanted) {
  MutexLock lock(mutex_);
  // Made for the first session that wants it and kept. Later sessions get the same tracker even if
  // they did not ask for one, while earlier ones go on without.
  if (wanted && tracker_ == nullptr) {
    LOG(INFO) << "Face Detection State Tracker is enabled.";
    tracker_ = std::make_shared<FaceDetectionStateTracker>();
  }
  return tracker_;
}

Size EnsembleFaceDetectionController::GetExpectedScaledImageSize(Size picture) const {
  // The width is 640 either way: a picture of 4000 by 3000 gives 640 by 480, one of 1920 by 1080
  // gives 640 by 360.
  return IsAspectCloserTo4x3(picture) ? Size{640, 480} : Size{640, 360};
}

}  // namespace rezaz
