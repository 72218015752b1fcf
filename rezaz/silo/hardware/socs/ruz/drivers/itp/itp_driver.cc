#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_driver.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/command_queue_writer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_diagnosis.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_register_blocks.h"

namespace rezaz {
namespace {

constexpr Property<bool> kDebugLogging{"vendor.camera.debug.enable_itp_debug_logging", false,
                                       "logs every step of the image pipe's batches"};
constexpr Property<bool> kSkipFlushInStandby{"vendor.camera.debug.itp_skip_flush_if_standby", true,
                                             "false: flushing a camera in standby resets the image pipe too"};
constexpr Property<int32_t> kProfilerMode{"vendor.camera.debug.enable_itp_profiling", 0,
                                          "mode of the profiler of the image pipe's batches; 0: none"};
constexpr Property<int32_t> kProfilerInterval{"vendor.camera.debug.set_itp_frame_rate_profiling_interval_seconds", 1,
                                              "seconds between the frame rates that enable_itp_profiling reports"};
constexpr int32_t kDumpRegistersBit = 1 << 4;

constexpr size_t kBacklogOfAHang = 31;
constexpr Duration kTimePerBatch = Milliseconds(30);
constexpr Duration kProgressCheckPeriod = Milliseconds(30);

Status CheckInputSize(Size size) {
  if (size.width < kItpMinInputSize.width || size.width > kItpMaxInputSize.width)
    return OutOfRangeError("Width out of range");
  if (size.width % 4 != 0) return InvalidArgumentError("Width must be multiples of 4");
  if (size.height < kItpMinInputSize.height || size.height > kItpMaxInputSize.height)
    return OutOfRangeError("Height out of range");
  return OkStatus();
}

// All but the transactions.
StatusOr<std::shared_ptr<FrameConfiguration>> PairBatch(ItpProcessingContext* context, const ItpFrame& frame) {
  CHECK_EQ(frame.in_images.size(), frame.out_images.size());
  CHECK_EQ(frame.in_images.size(), frame.frame_numbers.size());
  auto config = std::make_shared<FrameConfiguration>();
  for (size_t k = 0; k < frame.in_images.size(); ++k) {
    if (frame.in_images[k] == nullptr && frame.out_images[k] == nullptr) continue;
    if (frame.in_images[k] == nullptr || frame.out_images[k] == nullptr)
      return InvalidArgumentError("invalid batch inputs / outputs");
    config->frame_numbers.push_back(frame.frame_numbers[k]);
    config->in_images.push_back(frame.in_images[k]);
    config->out_images.push_back(frame.out_images[k]);
  }
  const size_t size = config->in_images.size();
  RETURN_IF_ERROR(size == 0 ? InvalidArgumentError("in_images cannot be empty")
                            : CheckInputSize(config->in_images.front()->GetSize()))
      << "ITP check input image sizes failed";
  if (size > kMaxFroBatchSize) {
    return InvalidArgumentErrorBuilder() << "Expected ITP batch size <= " << kMaxFroBatchSize << " but got size "
                                         << size;
  }
  config->context = context;
  config->crop = frame.crop;
  config->votf_output_enabled = frame.votf_output_enabled;
  if (frame.performance != nullptr)
    config->performance.emplace(*frame.performance).SetFrameNumber(config->frame_numbers.front());
  return config;
}

}  // namespace

ItpDriver::ItpDriver(std::unique_ptr<QmisClientWithEventThread> client, std::shared_ptr<DpmBandwidthController> dpm,
                     ChipRevision chip_revision, SecureOperationController* secure_operation,
                     std::optional<uint32_t> ztnr_merge_device_id)
    : chip_revision_(chip_revision),
      io_(std::move(client)),
      secure_operation_(secure_operation),
      debug_logging_(kDebugLogging.Get()),
      dumps_registers_((kForceCamDataDump.GetWithPersistFallback() & kDumpRegistersBit) != 0),
      skips_flush_in_standby_(kSkipFlushInStandby.Get()),
      profiler_mode_(kProfilerMode.Get()),
      core_(chip_revision, io_.get()),
      resources_(chip_revision, io_.get(), std::move(dpm)),
      builder_(chip_revision, io_.get(), &core_, debug_logging_),
      power_(
          "ITP",
          [this] {
            mutex_.AssertHeld();
            return PowerUp();
          },
          [this] {
            mutex_.AssertHeld();
            return PowerDown();
          }),
      queue_(chip_revision, io_.get(), &core_, &resources_, ztnr_merge_device_id, debug_logging_),
      progress_check_(timer_.CreateTask([this] { CheckProgress(); })) {}

ItpDriver::~ItpDriver() {
  progress_check_->ClearCallback();
  while (!processing_contexts_.empty()) {
    const Status status = ReleaseProcessingContext(processing_contexts_.back().get());
    if (!status.ok()) LOG(ERROR) << "Failed to power down ITP device: " << status;
  }
}

bool ItpDriver::IsSupportedYuvFormat(const HalImageFormat& format) {
  using enum HalPixelFormat;
  constexpr HalPixelFormat kSupported[] = {YCBCR_422_I, YCBCR_420_888, YCBCR_P010, YCBCR_10_PACKED};
  return std::ranges::count(kSupported, format.GetHalPixelFormat()) > 0;
}

Status ItpDriver::PowerUp() {
  const PerfTrace trace(0, "ItpDriver-PowerUp");
  RETURN_IF_ERROR(io_->DeviceEnable());
  Status status = core_.SwReset(/*tolerate_dns_failure=*/false);
  if (status.ok()) status = core_.ReadVersions();
  if (!status.ok()) {
    io_->DeviceDisable();
    return status;
  }
  if (!std::exchange(cleanup_armed_, true)) core_.SetCleanupTransactions();
  if (profiler_mode_ != 0) {
    LOG(INFO) << "enable itp profiler mode = " << profiler_mode_;
    profiler_ = CommonProfilerAdapter::Create(profiler_mode_);
    profiler_->SetFrameRateInterval(kProfilerInterval.Get());
    queue_.event_handler().SetProfiler(profiler_);
  }
  return OkStatus();
}

Status ItpDriver::PowerDown() {
  const PerfTrace trace(0, "ItpDriver-PowerDown");
  const Status left_cache = resources_.OnPowerDown();
  const Status stopped = queue_.Stop();
  LOG(INFO) << "ITP powering down and disabling hardware";
  io_->DeviceDisable();
  profiler_ = nullptr;
  queue_.event_handler().SetProfiler(nullptr);
  return left_cache.ok() ? stopped : left_cache;
}

Status ItpDriver::RecoverFromHang() {
  return queue_.IsHung() ? queue_.Abort(AbortedError("Image is aborted due to a hang")) : OkStatus();
}

Status ItpDriver::StartIfStopped() {
  RETURN_IF_ERROR(RecoverFromHang());
  if (queue_.IsStarted()) return OkStatus();
  builder_.ForgetBanks();
  return Annotate(queue_.Start(), "ITP start failed");
}

Status ItpDriver::RequestSecureSessions(ItpProcessingContext& context) const {
  if (secure_operation_ == nullptr) {
    return FailedPreconditionError("ITP: Requested secure operation mode but secure operation manager is unset");
  }
  const std::optional<CameraId>& camera = context.requirements.camera_id;
  ASSIGN_OR_RETURN(context.secure_itp_session,
                   secure_operation_->RequestSecureSession(SecureMode::kSecure, IspSubipId::kItp, camera));
  ASSIGN_OR_RETURN(context.secure_itsc_session,
                   secure_operation_->RequestSecureSession(SecureMode::kSecure, IspSubipId::kItsc, camera));
  return OkStatus();
}

StatusOr<ItpProcessingContext*> ItpDriver::AcquireProcessingContext(const ItpRequirements& requirements) {
  const MutexLock lock(mutex_);
  auto context = std::make_unique<ItpProcessingContext>(requirements);
  if (!requirements.power_up_only) {
    const Size size = requirements.bayer_input_size;
    if (requirements.fps == 0 || size.width <= 0 || size.height <= 0) {
      return InvalidArgumentErrorBuilder()
             << "ISP invalid requirement, fps " << requirements.fps << " bayer input width " << size.width
             << " bayer input height " << size.height;
    }
    ASSIGN_OR_RETURN(const ImageFormat input, ImageFormat::Make(size, requirements.input_pixel_format));
    ASSIGN_OR_RETURN(const ImageFormat output, ImageFormat::Make(requirements.output_size, requirements.output_format));
    context->input_bytes = input.GetSizeInBytes();
    context->output_bytes = output.GetSizeInBytes();
  }
  ASSIGN_OR_RETURN(context->power, power_.Hold());
  if (requirements.security == BufferSecurity::kSecure) RETURN_IF_ERROR(RequestSecureSessions(*context));
  RETURN_IF_ERROR(StartIfStopped());
  RETURN_IF_ERROR(resources_.Add(context.get()));
  LOG(INFO) << "Camera " << context->camera_index() << " AcquireProcessingContext: " << *context;
  return processing_contexts_.emplace_back(std::move(context)).get();
}

Status ItpDriver::ReleaseProcessingContext(ItpProcessingContext* context) {
  const MutexLock lock(mutex_);
  const auto itr = std::ranges::find(processing_contexts_, context, [](const auto& owner) { return owner.get(); });
  CHECK(itr != processing_contexts_.end());
  if (debug_logging_) LOG(INFO) << "Camera " << context->camera_index() << ": ReleaseProcessingContext++ ";
  Status aborted;
  if (const size_t remaining = queue_.CountPending(context); remaining > 0) {
    LOG(WARNING) << "Camera " << context->camera_index() << " released but " << remaining << " still remaining.";
    aborted = EndFramesOf(
        context, AbortedError(processing_contexts_.size() == 1 ? "Image is aborted due to releasing at PowerDown"
                                                               : "Image is aborted due to flush"));
  }
  builder_.ForgetBanks();  // the next context may get this one's address
  const Status voted = resources_.Remove(context);
  PowerHold power = std::move(context->power);
  processing_contexts_.erase(itr);
  const Status powered_down = power.Release();
  return !aborted.ok() ? aborted : !voted.ok() ? voted : powered_down;
}

// A reset is quicker than the end of the running batch, but takes the batches of all contexts with it.
Status ItpDriver::EndFramesOf(const ItpProcessingContext* context, const Status& reason) {
  const bool has_others = queue_.CountPending() > queue_.CountPending(context);
  if (has_others && !queue_.IsHung() && queue_.Flush(context, reason).ok()) return OkStatus();
  return queue_.Abort(reason);
}

Status ItpDriver::UpdatePowerMode(ItpProcessingContext* context, PowerMode mode, int64_t frame_number) {
  CHECK(context != nullptr);
  if (context->dpm_mode == mode) return OkStatus();
  LOG(INFO) << "Camera " << context->camera_index() << ": frame " << frame_number << " UpdatePowerMode: mode "
            << PowerModeToString(mode);
  if (mode == PowerMode::kStandby) RETURN_IF_ERROR(queue_.WaitForPendingRequests(context, InfiniteDuration()));
  context->dpm_mode = mode;
  return OkStatus();
}

Status ItpDriver::Flush(ItpProcessingContext* context) {
  CHECK(context != nullptr);
  const MutexLock lock(mutex_);
  std::string_view why_not;
  if (!queue_.IsStarted()) {
    why_not = "driver is not running; context ";
  } else if (skips_flush_in_standby_ && context->dpm_mode == PowerMode::kStandby) {
    why_not = "it's a standby context ";
  } else if (queue_.CountPending(context) == 0) {
    why_not = "inflight config queues are empty and inflight config is not for VOTF; context ";
  }
  const int32_t camera = context->camera_index();
  if (!why_not.empty() && !queue_.IsHung()) {
    LOG(INFO) << "Camera " << camera << " ITP skip flushing because " << why_not << *context;
    return OkStatus();
  }
  LOG(INFO) << "Camera " << camera << " ITP continue flushing context " << *context;
  RETURN_IF_ERROR(EndFramesOf(context, AbortedError("Image is aborted due to flush")));
  LOG(INFO) << "Camera " << camera << " ITP driver flush completed for context " << *context;
  return OkStatus();
}

Status ItpDriver::Process(ItpProcessingContext* context, bool async, const ItpFrame& frame, ItpResult& result) {
  const PerfTrace trace(5, "ItpDriver-Process");
  result.is_hung = false;
  if (context == nullptr || context->requirements.power_up_only)
    return InvalidArgumentError("invalid processing context!");
  if (context->dpm_mode == PowerMode::kStandby) return FailedPreconditionError("The ITP context is in standby");
  ASSIGN_OR_RETURN(const std::shared_ptr<FrameConfiguration> config, PairBatch(context, frame));
  if (debug_logging_) LOG(INFO) << *config << " Process++ ";
  std::optional<NodePerformanceAnalyzer::ScopedTimer> timer;
  if (const auto& performance = config->performance) {
    timer.emplace(performance->analyzer(), performance->key(), performance->frame_number(), "itp_driver-process",
                  /*log_threshold=*/Nanoseconds(-1));
  }

  const std::shared_ptr<Image> last_output = config->out_images.back();
  const Status switched = SwitchOutputMedium(*context, *config);
  if (const Status status = CheckBacklog(*config); !status.ok()) {
    result.is_hung = true;
    return status;
  }
  RETURN_IF_ERROR(switched);
  RETURN_IF_ERROR(Enqueue(frame, config, result));
  if (async) return OkStatus();
  return Annotate(Fence::WaitWithTimeout(last_output.get(), Stretched(kTimePerBatch)),
                  "Failed to get ITP output in time in sync mode.");
}

Status ItpDriver::SwitchOutputMedium(ItpProcessingContext& context, const FrameConfiguration& config) {
  if (context.votf_output_enabled == config.votf_output_enabled) return OkStatus();
  if (const size_t pending = queue_.CountPending(); pending > 0) {
    LOG(INFO) << config << " Waiting for " << pending
              << " frames to finish processing before changing votf configurations.";
    RETURN_IF_ERROR(queue_.WaitForPendingRequests(&context, kTimePerBatch * pending));
  }
  context.votf_output_enabled = config.votf_output_enabled;
  return OkStatus();
}

Status ItpDriver::CheckBacklog(const FrameConfiguration& config) {
  const size_t pending = queue_.CountPending();
  if (pending < kBacklogOfAHang) return OkStatus();
  LOG(ERROR) << config << " ITP seems to hang. " << pending << " frames are in flight";
  LOG(INFO) << DumpHangRegisters(chip_revision_, *io_, "ITP hung");
  return InvalidArgumentError("ITP hung");
}

Status ItpDriver::Enqueue(const ItpFrame& frame, const std::shared_ptr<FrameConfiguration>& config, ItpResult& result) {
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(StartIfStopped());
  config->context->input_bytes = config->in_images.front()->GetSizeInBytes();
  config->context->output_bytes = config->out_images.front()->GetSizeInBytes();
  std::vector<StringDumpEntry> dumps;
  for (size_t k = 0; dumps_registers_ && frame.dump != nullptr && k < config->frame_numbers.size(); ++k) {
    dumps.push_back({StrCat(GetName(), "_frame_", config->frame_numbers[k]), ".txt", std::make_shared<FencedText>()});
    config->register_dumps.push_back(dumps.back().text);
  }

  Status status = builder_.Build(frame, *config);
  if (status.ok()) status = queue_.Submit(config);
  if (!status.ok()) {
    builder_.ForgetBanks();
    return status;
  }
  builder_.OnQueued();
  ScheduleProgressCheck();
  for (StringDumpEntry& entry : dumps) frame.dump->string_dumps.push_back(std::move(entry));
  result.applied = {frame.settings.edge_mode, frame.settings.noise_reduction_mode, builder_.applied_tonemap()};
  if (profiler_ != nullptr) profiler_->TickFrameRate("ITP driver");
  return OkStatus();
}

void ItpDriver::ScheduleProgressCheck() {
  if (progress_check_->GetNumberOfPendingTriggers() > 0) return;
  progress_check_->TriggerAt(GetCurrentBootTimeNanos() + ToInt64Nanoseconds(kProgressCheckPeriod));
}

void ItpDriver::CheckProgress() {
  const MutexLock lock(mutex_);
  queue_.CheckProgress();
  if (const Status status = RecoverFromHang(); !status.ok()) LOG(ERROR) << status;
  if (queue_.CountPending() > 0) ScheduleProgressCheck();
}

}  // namespace rezaz
