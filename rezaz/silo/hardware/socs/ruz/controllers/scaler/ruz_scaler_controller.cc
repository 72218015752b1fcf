#include "rezaz/silo/hardware/socs/ruz/controllers/scaler/ruz_scaler_controller.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/mcsc_driver.h"

namespace rezaz {
namespace {

constexpr Duration kProducerTimeout = Milliseconds(100);  // it waits as long for its engine, and then gives up
constexpr char kLinkFlushFailed[] = "Error flushing stream_interface_controller, triggered by scaler_driver error: ";

// The first image that is not null. InvalidArgument without any, and when another one has a different format.
StatusOr<const Image*> FindReferenceImage(const std::vector<std::shared_ptr<Image>>& images) {
  const Image* first = nullptr;
  for (const auto& image : images) {
    if (image == nullptr) continue;
    if (first == nullptr) first = image.get();
    if (image->format() == first->format()) continue;
    return InvalidArgumentErrorBuilder() << "All input images' formats must be the same, but observed "
                                         << first->format().DebugStr() << " vs. " << image->format().DebugStr();
  }
  if (first == nullptr) return InvalidArgumentError("Input images should not be all nullptrs.");
  return first;
}

class RuzScalerContext : public ScalerContext {
 public:
  explicit RuzScalerContext(McscDriver& driver) : driver_(driver) {}

  ~RuzScalerContext() override {
    if (driver_context_ == nullptr) return;
    Status status = driver_.ReleaseProcessingContext(driver_context_);
    if (IsDeadlineExceeded(status)) {
      Flush().IgnoreError();  // nobody could release it later
      status = driver_.ReleaseProcessingContext(driver_context_);
    }
    if (!status.ok()) LOG(INFO) << status;
  }

  // `links` may be null.
  Status Acquire(ScalerRequirement requirement, StreamInterfaceController* links, bool slc_enabled) {
    if (links != nullptr && !requirement.input_connections.empty()) {
      IpConnection connection = requirement.input_connections.front();
      connection.slc_enabled = slc_enabled;
      connection.stream_size = requirement.input_size;
      ASSIGN_OR_RETURN(input_link_, links->AcquireProcessingContext({driver_.GetName(), connection}));
      votf_input_ = connection.hw_dma_sync_enabled;
      if (slc_enabled && votf_input_) {
        ASSIGN_OR_RETURN(requirement.slc_partition, input_link_->GetSlcBuffer());
      }
    }
    if (links != nullptr && !requirement.output_connections.empty()) {
      IpConnection connection = requirement.output_connections.front();
      connection.slc_enabled = slc_enabled;
      ASSIGN_OR_RETURN(output_link_, links->AcquireProcessingContext({driver_.GetName(), connection}));
    }
    ASSIGN_OR_RETURN(driver_context_, driver_.AcquireProcessingContext(requirement));
    return OkStatus();
  }

  // A batch that comes over a link is waited for, so that the link can be mended before the next.
  Status Process(bool async, int64_t frame_number, const ScalerProcessRequest& request,
                 ScalerProcessOutputs& outputs) override {
    const MutexLock lock(mutex_);
    if (votf_input_) {
      ASSIGN_OR_RETURN(const Image* image, FindReferenceImage(request.input_images),
                       "Cannot process frame due to invalid inputs and/or outputs.");
      RETURN_IF_ERROR(input_link_->SetUpConnection({LinkRole::kConsumer, image->GetHalImageFormat(), image->GetSize(),
                                                    /*component_dma_ids=*/{0, 1}, frame_number}));
    }
    const Status status = driver_.Process(
        driver_context_, async && !votf_input_,
        {request.input_images, outputs.images, request.requested_roi, request.max_roi}, outputs.dump.get());
    if (votf_input_ && IsDeadlineExceeded(status)) {
      AwaitProducer(request.input_images);
      LOG(WARNING) << "Flushing vOTF and resetting " << driver_.GetName();
      RETURN_IF_ERROR(input_link_->Flush()) << kLinkFlushFailed << status;
      RETURN_IF_ERROR(driver_.ResetAfterLinkTimeout())
          << "Error resetting scaler_driver, triggered by scaler_driver error: " << status;
    }
    return status;
  }

  Status Flush() override {
    LOG(INFO) << "flush votf and scaler";
    const Status link = votf_input_ ? input_link_->Flush() : OkStatus();
    const Status scaler = driver_.Flush(driver_context_);
    RETURN_IF_ERROR(link) << kLinkFlushFailed;
    RETURN_IF_ERROR(scaler) << "Failed to flush scaler driver from controller!";
    LOG(INFO) << "flush votf and scaler completed";
    return OkStatus();
  }

  Status UpdatePowerMode(PowerMode mode) override { return driver_.UpdatePowerMode(driver_context_, mode); }

  int32_t GetMaxOutputsForScalerContext() const override {
    return static_cast<int32_t>(driver_.GetScalerSpecs().front().output_count);
  }

 private:
  // What it still sends after the flush would reach the next batch.
  static void AwaitProducer(const std::vector<std::shared_ptr<Image>>& images) {
    std::vector<const FencedObject*> sent;
    for (const auto& image : images) sent.push_back(image.get());
    Fence::WaitWithTimeout(sent, Stretched(kProducerTimeout)).IgnoreError();
  }

  McscDriver& driver_;
  std::unique_ptr<StreamInterfaceContext> input_link_;  // either may be null
  std::unique_ptr<StreamInterfaceContext> output_link_;
  bool votf_input_ = false;
  ScalerProcessingContext* driver_context_ = nullptr;
  Mutex mutex_;  // one batch at a time
};

}  // namespace

RuzScalerController::RuzScalerController(std::shared_ptr<McscDriver> driver,
                                         std::shared_ptr<StreamInterfaceController> stream_interface_controller,
                                         std::shared_ptr<PowerThrottleController> power_throttle_controller)
    : driver_(std::move(driver)),
      stream_interface_controller_(std::move(stream_interface_controller)),
      power_throttle_controller_(std::move(power_throttle_controller)) {}

std::string RuzScalerController::GetName() const { return driver_->GetName(); }

std::vector<ScalerSpec> RuzScalerController::GetScalerSpecs() const { return driver_->GetScalerSpecs(); }

StatusOr<std::shared_ptr<ScalerContext>> RuzScalerController::AcquireContext(const ScalerRequirement& requirement) {
  const bool slc_enabled =
      requirement.camera_id && !power_throttle_controller_
                                    ->GetThrottleDecision({*requirement.camera_id, ThrottleFeature::kSlc,
                                                           PowerMode::kUndefined, /*frame_number=*/-1})
                                    .IsBypassSlc();
  auto context = std::make_shared<RuzScalerContext>(*driver_);
  RETURN_IF_ERROR(context->Acquire(requirement, stream_interface_controller_.get(), slc_enabled))
      .Log(android::base::INFO);
  return context;
}

}  // namespace rezaz
