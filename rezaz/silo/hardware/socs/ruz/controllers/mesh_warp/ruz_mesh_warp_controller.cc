#include "rezaz/silo/hardware/socs/ruz/controllers/mesh_warp/ruz_mesh_warp_controller.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/common_gdc_driver.h"
#include "rezaz_iq/cam_data_dump/cam_data_dump_utils.h"

namespace rezaz {
namespace {

constexpr Duration kDriverTimeout = Milliseconds(80);
constexpr Duration kFrameTimeout = Seconds(1);
constexpr uint32_t kWarpSettingDumpType = 0x13B;

Time BootTime() { return FromUnixNanos(GetCurrentBootTimeNanos()); }

bool HasStrideThatEngineRefuses(const ImageFormat& format) {
  return std::ranges::any_of(format.components(), [](const auto& plane) { return plane.row_stride_bytes % 16 != 0; });
}

std::shared_ptr<CamDataDumpMetadata> MakeDumpRecord(const GdcProcessInput& input, const Image& output) {
  auto record = std::make_shared<TuningMetadataHolder<zeruzeve::ZweWarpSetting>>(kWarpSettingDumpType, /*exposure=*/0);
  RectToRoi(input.output_crop, record->payload.mutable_output_crop());
  FillSize(output.GetSize(), record->payload.mutable_output_resolution());
  return record;
}

}  // namespace

class RuzMeshWarpController::RuzMeshWarpContext : public MeshWarpContext {
 public:
  explicit RuzMeshWarpContext(RuzMeshWarpController& controller) : controller_(controller) {}

  ~RuzMeshWarpContext() override {
    for (auto& [driver, engine] : engines_) {
      if (const Status status = driver->ReleaseProcessingContext(engine.handle); !status.ok()) {
        LOG(ERROR) << "Failed to release a context of " << driver->GetName() << ": " << status;
      }
    }
    controller_.EndIdleWatches();
  }

  Status Acquire(GdcRequirement requirement, bool slc_allowed) {
    controller_.contexts_mutex_.AssertHeld();
    const auto link = [&](const CommonGdcDriver& driver, IpConnection connection) {
      connection.slc_enabled = slc_allowed;
      connection.stream_size = requirement.input_size;
      return controller_.stream_interface_controller_->AcquireProcessingContext({driver.GetName(), connection});
    };
    const std::vector<IpConnection>& outputs = requirement.output_connections;
    hw_dma_sync_ = !outputs.empty() && outputs.front().hw_dma_sync_enabled;
    for (const std::shared_ptr<CommonGdcDriver>& driver : controller_.drivers_) {
      if (!hw_dma_sync_) {
        drivers_.push_back(driver.get());
      } else if (auto linked = link(*driver, outputs.front()); linked.ok()) {
        output_link_ = *std::move(linked);
        drivers_.push_back(driver.get());
        break;
      } else {
        LOG(INFO) << driver->GetName() << " couldn't be acquired for the VOTF context " << linked.status();
      }
    }
    if (drivers_.empty()) return ResourceExhaustedError("No warp engine can serve the stream");

    if (hw_dma_sync_) {
      ASSIGN_OR_RETURN(requirement.slc_partition,
                       slc_allowed ? output_link_->GetSlcBuffer() : std::shared_ptr<CachePartition>());
    }
    if (const auto& inputs = requirement.input_connections; !inputs.empty() && IsCompressed(inputs.front())) {
      ASSIGN_OR_RETURN(input_link_, link(*drivers_.front(), inputs.front()));
    }
    if (!hw_dma_sync_ && !outputs.empty() && IsCompressed(outputs.front())) {
      ASSIGN_OR_RETURN(output_link_, link(*drivers_.front(), outputs.front()));
    }
    for (CommonGdcDriver* const driver : drivers_) {
      ASSIGN_OR_RETURN(GdcProcessingContext* const handle, driver->AcquireProcessingContext(requirement));
      engines_.emplace(driver, Engine{handle, controller_.GetThread(driver)});
    }
    return OkStatus();
  }

  Status Process(bool async, int64_t frame_number, const GdcProcessInput& input,
                 const MeshWarpProcessOutputs& outputs) override {
    const auto first = std::ranges::find_if(outputs.images, [](const auto& image) { return image != nullptr; });
    if (first == outputs.images.end()) return InvalidArgumentError("output images cannot be empty");
    ASSIGN_OR_RETURN(CommonGdcDriver* const driver, controller_.BorrowDriver(drivers_));
    Engine& engine = engines_.at(driver);
    {
      const MutexLock lock(mutex_);
      has_processed_ = true;
      driver->SetInFlushing(engine.handle, flushing_);
    }
    Status status = hw_dma_sync_ ? SetUpLink(**first, frame_number) : OkStatus();
    if (status.ok()) status = driver->Process(engine.handle, async, hw_dma_sync_, input, outputs.images);
    if (hw_dma_sync_ && IsDeadlineExceeded(status)) Recover(*driver);
    if (status.ok() && outputs.dump != nullptr) outputs.dump->metadata.push_back(MakeDumpRecord(input, **first));
    if (async && status.ok()) {
      controller_.ReleaseDriverAfter(driver, *first, *engine.thread);
    } else {
      controller_.ReleaseDriver(driver);
    }
    return status;
  }

  void SetFlushing(bool flushing) override {
    const MutexLock lock(mutex_);
    flushing_ = flushing;
  }

  // Of all engines: the frames of a stream may be on both.
  Status Flush() override {
    const MutexLock lock(mutex_);
    if (!has_processed_) return OkStatus();
    Status first_failure;
    const auto note = [&](const Status& status) {
      if (first_failure.ok()) first_failure = status;
    };
    for (const auto& [driver, engine] : engines_) {
      driver->SetInFlushing(engine.handle, true);
      LOG(INFO) << "Flush votf and " << driver->GetName();
      if (hw_dma_sync_) note(output_link_->Flush());
      note(driver->Flush(engine.handle));
      if (hw_dma_sync_) note(output_link_->Flush());  // what the engine sent until its reset
      LOG(INFO) << driver->GetName() << " flush completed.";
    }
    return first_failure;
  }

  Status UpdatePowerMode(PowerMode mode) override {
    for (const auto& [driver, engine] : engines_) RETURN_IF_ERROR(driver->UpdatePowerMode(engine.handle, mode));
    return OkStatus();
  }

  StatusOr<ImageFormat> GetOutputImageFormat(const Image& reference, const HalImageFormat& requested,
                                             BufferCompression compression, Size size) const override {
    if (hw_dma_sync_ && !output_link_->IsHwDmaSyncEnabled()) {
      return UnavailableError("The link of the warp engine has no consumer yet");
    }
    const auto order = IsHbwcBufferCompression(compression) ? ImageFormat::InterleavedChromaOrder::kCbCr
                                                            : reference.format().GetInterleavedChromaOrder();
    ASSIGN_OR_RETURN(const ImageFormat plain, ImageFormat::Make(size, requested, order));
    HalImageFormat format = requested;
    if ((hw_dma_sync_ || HasStrideThatEngineRefuses(plain)) &&
        (format == HalPixelFormat::YCBCR_10_PACKED || format == HalPixelFormat::YCBCR_420_888)) {
      format = HalImageFormat(format.GetHalPixelFormat(), /*stride_alignment=*/64);
    }
    if (compression != BufferCompression::kNone) format = ToCompressedFormat(format, compression);
    return format == requested ? plain : ImageFormat::Make(size, format, order);
  }

  BufferCompression GetOutputCompression() const override {
    return output_link_ != nullptr ? output_link_->GetCompression() : BufferCompression::kNone;
  }
  bool IsHwDmaSyncEnabled() const override { return hw_dma_sync_; }
  Size GetMeshCoordinateSize() const override { return kGdcMaxCropSize; }

 private:
  struct Engine {
    GdcProcessingContext* handle;
    std::shared_ptr<ThreadPool> thread;
  };

  static bool IsCompressed(const IpConnection& link) { return link.compression != BufferCompression::kNone; }

  Status SetUpLink(const Image& output, int64_t frame_number) const {
    return output_link_->SetUpConnection({LinkRole::kProducer, output.GetHalImageFormat(), output.GetSize(),
                                          /*component_dma_ids=*/{0, 1}, frame_number});
  }

  void Recover(CommonGdcDriver& driver) const {
    LOG(WARNING) << "Flushing vOTF and resetting " << driver.GetName();
    if (const Status status = output_link_->Flush(); !status.ok()) {
      LOG(ERROR) << "Error flushing stream_interface_controller: " << status;
    }
    if (const Status status = driver.Reset(); !status.ok()) {
      LOG(ERROR) << "Error resetting " << driver.GetName() << ": " << status;
    }
  }

  // Fixed once the context is acquired.
  RuzMeshWarpController& controller_;
  std::unique_ptr<StreamInterfaceContext> input_link_;  // either may be null
  std::unique_ptr<StreamInterfaceContext> output_link_;
  bool hw_dma_sync_ = false;
  std::vector<CommonGdcDriver*> drivers_;
  absl::flat_hash_map<CommonGdcDriver*, Engine> engines_;

  Mutex mutex_;  // before the drivers' locks
  bool flushing_ ABSL_GUARDED_BY(mutex_) = false;
  bool has_processed_ ABSL_GUARDED_BY(mutex_) = false;
};

RuzMeshWarpController::RuzMeshWarpController(std::vector<std::shared_ptr<CommonGdcDriver>> drivers,
                                             std::shared_ptr<StreamInterfaceController> stream_interface_controller,
                                             std::shared_ptr<PowerThrottleController> power_throttle_controller)
    : drivers_(std::move(drivers)),
      stream_interface_controller_(std::move(stream_interface_controller)),
      power_throttle_controller_(std::move(power_throttle_controller)) {
  CHECK(stream_interface_controller_ != nullptr);
  for (const auto& driver : drivers_) CHECK(driver != nullptr) << "Driver must not be nullptr.";
  if (drivers_.empty()) LOG(WARNING) << "Cannot get mash warp size. No drivers available.";
}

StatusOr<Size> RuzMeshWarpController::GetMeshWarpSize() const { return drivers_.empty() ? Size() : kGdcMeshSize; }

StatusOr<std::shared_ptr<MeshWarpContext>> RuzMeshWarpController::CreateContext(const GdcRequirement& requirement) {
  if (!requirement.camera_id) return InvalidArgumentError("A mesh-warp context needs its camera");
  const ThrottleDecision slc = power_throttle_controller_->GetThrottleDecision(
      {*requirement.camera_id, ThrottleFeature::kSlc, PowerMode::kUndefined, /*frame_number=*/-1});
  const MutexLock lock(contexts_mutex_);
  auto context = std::make_shared<RuzMeshWarpContext>(*this);
  RETURN_IF_ERROR(context->Acquire(requirement, !slc.IsBypassSlc()));
  return context;
}

std::shared_ptr<ThreadPool> RuzMeshWarpController::GetThread(const CommonGdcDriver* driver) {
  std::shared_ptr<ThreadPool> thread = threads_[driver].lock();
  if (thread == nullptr) threads_[driver] = thread = std::make_shared<ThreadPool>(1, "MeshWarpThread");
  return thread;
}

StatusOr<CommonGdcDriver*> RuzMeshWarpController::BorrowDriver(const std::vector<CommonGdcDriver*>& candidates) {
  auto chosen = candidates.end();
  MutexLock lock(availability_mutex_);
  const auto take_one = [&] {
    chosen = std::ranges::find_if(candidates, [this](const CommonGdcDriver* driver) {
      availability_mutex_.AssertHeld();
      return loans_.try_emplace(driver).second;
    });
    return chosen != candidates.end();
  };
  if (take_one()) return *chosen;
  std::vector<std::weak_ptr<Image>> running;
  for (const CommonGdcDriver* const driver : candidates) running.push_back(loans_.at(driver).output);
  if (driver_released_.WaitFor(availability_mutex_, Stretched(kDriverTimeout), take_one)) return *chosen;

  // A frame that has had its engine for all this time has lost its end. The next one is to find the engine free.
  for (size_t i = 0; i < candidates.size(); ++i) {
    const std::shared_ptr<Image> output = running[i].lock();
    const auto loan = loans_.find(candidates[i]);
    if (output == nullptr || loan == loans_.end() || loan->second.output.lock() != output) continue;
    lock.unlock();
    candidates[i]->TimeOut(*output);  // whose listener releases the driver
    lock.lock();
  }
  return ResourceExhaustedErrorBuilder() << "No driver is available to process after waiting for " << kDriverTimeout;
}

void RuzMeshWarpController::ReleaseDriver(CommonGdcDriver* driver) {
  const MutexLock lock(availability_mutex_);
  if (loans_.erase(driver) == 0) {
    LOG(WARNING) << "GDC trying to release " << driver->GetName() << " , but already released";
    return;
  }
  driver_released_.SignalAll();
}

void RuzMeshWarpController::ReleaseDriverAfter(CommonGdcDriver* driver, const std::shared_ptr<Image>& output,
                                               ThreadPool& thread) {
  {
    const MutexLock lock(availability_mutex_);
    loans_[driver] = {output, BootTime() + Stretched(kFrameTimeout)};
    if (watched_.insert(driver).second) thread.Schedule([this, driver] { WatchFrames(driver); });
  }
  const Status listening = output->AddListener([this, driver](const Status& status) {
    constexpr char kFailed[] = "Waiting the image fence returned error, ";
    if (IsDeadlineExceeded(status)) {
      LOG(ERROR) << kFailed << status;
    } else if (!status.ok()) {
      LOG(INFO) << kFailed << status;  // a flush, or reported where it happened
    }
    ReleaseDriver(driver);
  });
  CHECK(listening.ok()) << "The output of a warp engine needs a software fence: " << listening;
}

// Sleeps through the frames that end in time: waking a thread for each would cost more than all else here.
void RuzMeshWarpController::WatchFrames(CommonGdcDriver* driver) {
  MutexLock lock(availability_mutex_);
  const auto is_free = [&] {
    availability_mutex_.AssertHeld();
    return !loans_.contains(driver);
  };
  while (!is_free()) {
    Loan& loan = loans_.at(driver);
    if (const Duration left = loan.deadline - BootTime(); left > ZeroDuration()) {
      // Looks again in between, since the limit of a later frame may end first: its scale can change any time.
      context_released_.WaitFor(availability_mutex_, std::min(left, kFrameTimeout), is_free);
      continue;
    }
    // Also for an engine that has been borrowed and has no frame yet: it has neither deadline nor output.
    loan.deadline = BootTime() + Stretched(kFrameTimeout);
    if (std::shared_ptr<Image> output = loan.output.lock()) {
      lock.unlock();
      driver->TimeOut(*output);  // whose listener releases the driver
      output.reset();
      lock.lock();
    }
  }
  watched_.erase(driver);
}

void RuzMeshWarpController::EndIdleWatches() {
  const MutexLock lock(availability_mutex_);
  context_released_.SignalAll();
}

}  // namespace rezaz
