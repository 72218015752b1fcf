#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_resources.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_register_blocks.h"

namespace rezaz {
namespace {

constexpr Property<float> kUtilisation{"vendor.camera.debug.dpm_isp_util_factor", 0.9f,
                                       "share of its clock that the image pipe is taken to use; at least 0.1"};
constexpr Property<bool> kAvoidClockSteps{
    "vendor.camera.debug.enable_itp_clock_voting_war", true,
    "the image pipe asks for more when it is just below a clock step; off on the older chip"};
constexpr Property<int32_t> kBoostMultiplier{"vendor.camera.debug.raise_clock_multiplier", 5,
                                             "of the image pipe's clock while it catches up; below 2: never"};
constexpr Property<int32_t> kBoostThreshold{"vendor.camera.debug.raise_clock_pending_frames_threshold", 4,
                                            "waiting frames of a camera at which the image pipe catches up"};
constexpr Property<int32_t> kBoostFrames{"vendor.camera.debug.number_of_raise_clock_frames", 10,
                                         "frames of a camera for which the image pipe's clock is raised"};
constexpr Property<int32_t> kCoolDownFrames{"vendor.camera.debug.number_of_cool_down_frames_between_boosts", 60,
                                            "frames until the image pipe's clock may be raised again"};

constexpr int32_t kPixelsPerClock = 4;
constexpr int64_t kClockSteps[] = {67'000'000, 134'000'000};

constexpr SsmtStreamConfig WriteStream(std::string_view name, int32_t id) {
  return {name, id, SsmtStreamConfig::kWrite, 4 * id, /*allocate_override=*/true, kItpSsmtBlock};
}
constexpr SsmtStreamConfig kWriteStreams[] = {
    WriteStream("secure_wdma0_1p", 0),      WriteStream("non_secure_wdma0_1p", 1),
    WriteStream("secure_luma_header", 2),   WriteStream("non_secure_luma_header", 3),
    WriteStream("secure_wdma0_2p", 4),      WriteStream("non_secure_wdma0_2p", 5),
    WriteStream("secure_chroma_header", 6), WriteStream("non_secure_chroma_header", 7),
    WriteStream("secure_wdma0_3p", 8),      WriteStream("non_secure_wdma0_3p", 9),
};

// Sensor modes whose clock goes by the lines outside the crop.
constexpr struct {
  CameraPosition position;
  Size size;
  std::optional<uint32_t> fps;  // none: any
  int64_t total_lines;
} kLinePacedModes[] = {
    {CameraPosition::kFront, {4208, 3072}, {}, 6232},
    {CameraPosition::kRear, {4080, 2288}, 60, 4664},
    {CameraPosition::kRear, {4032, 2272}, 60, 4632},
};

// In clocks a second at full utilisation; none for the other modes.
std::optional<float> FindLinePacedClock(const ItpRequirements& requirements, const Rect& crop) {
  if (!requirements.camera_id || requirements.camera_id->GetCameraCharacteristics() == nullptr) return std::nullopt;
  const ModuleSpec& module = requirements.camera_id->GetModuleSpec();
  for (const auto& [position, size, fps, total_lines] : kLinePacedModes) {
    if (module.lens_type != LensType::kNormal || module.position != position || requirements.bayer_input_size != size ||
        fps.value_or(requirements.fps) != requirements.fps) {
      continue;
    }
    const int64_t clocks = (total_lines - crop.height()) * size.width * requirements.fps / kPixelsPerClock;
    return static_cast<float>(clocks) * 1.2f * 1.05f;
  }
  return std::nullopt;
}

bool IsActive(const ItpProcessingContext* context) {
  const PowerMode mode = context->dpm_mode;
  return mode != PowerMode::kUndefined && mode != PowerMode::kStandby;
}

}  // namespace

ItpResources::ItpResources(ChipRevision chip_revision, QmisClient* client, std::shared_ptr<DpmBandwidthController> dpm)
    : client_(client),
      utilisation_(std::max(0.1f, kUtilisation.Get())),
      avoids_clock_steps_(kAvoidClockSteps.Find().value_or(IsPro(chip_revision))),
      boost_multiplier_(kBoostMultiplier.Get()),
      boost_threshold_(kBoostThreshold.Get()),
      boost_frames_(kBoostFrames.Get()),
      cool_down_frames_(kCoolDownFrames.Get()),
      voter_(std::move(dpm), client, ClockFamily::kIntCam),
      slc_ssmt_(kWriteStreams) {}

int64_t ItpResources::EstimateClock(const ItpRequirements& requirements) const {
  const Size size = requirements.bayer_input_size;
  const int64_t clocks = int64_t{size.width} * size.height * requirements.fps / kPixelsPerClock;
  const auto estimate = static_cast<int64_t>(static_cast<float>(clocks) / utilisation_);
  const int64_t raised = estimate + static_cast<int64_t>(static_cast<float>(estimate) * 0.01f);
  const auto is_crossed = [&](int64_t step) { return estimate < step && raised > step; };
  return avoids_clock_steps_ && std::ranges::any_of(kClockSteps, is_crossed) ? raised : estimate;
}

Status ItpResources::Add(ItpProcessingContext* context) {
  const ItpRequirements& requirements = context->requirements;
  if (requirements.power_up_only) return OkStatus();
  const MutexLock lock(mutex_);
  const std::shared_ptr<CachePartition>& partition = requirements.output0_slc_partition;
  if (partition != nullptr && current_slc_partition_ != nullptr &&
      partition->GetPartitionId() != current_slc_partition_->GetPartitionId()) {
    return InvalidArgumentError("Error! each itsc wdma can only accept one SLC parition!");
  }
  context->clock_rate = EstimateClock(requirements);
  streams_.push_back(context);
  Status status = Vote();
  if (status.ok() && partition != nullptr) status = UseSlcPartition(partition);
  if (status.ok()) return status;
  streams_.pop_back();
  Vote().IgnoreError();
  return status;
}

Status ItpResources::UseSlcPartition(const std::shared_ptr<CachePartition>& partition) {
  RETURN_IF_ERROR(slc_ssmt_.Config(client_, true, partition->GetPartitionId())) << "SLC SSMT failed";
  current_slc_partition_ = partition;
  ssmt_votf_enabled_ = true;
  return OkStatus();
}

Status ItpResources::Remove(const ItpProcessingContext* context) {
  const MutexLock lock(mutex_);
  std::erase(streams_, context);
  return Vote();
}

Status ItpResources::OnPowerDown() {
  const MutexLock lock(mutex_);
  raise_clock_frames_left_ = cool_down_frames_left_ = 0;
  ssmt_votf_enabled_ = false;
  const auto partition = std::exchange(current_slc_partition_, nullptr);
  return partition != nullptr ? slc_ssmt_.Config(client_, false, partition->GetPartitionId()) : OkStatus();
}

Status ItpResources::PrepareFrame(ItpProcessingContext& context, const Rect& crop, bool votf_output,
                                  size_t frames_behind) {
  const MutexLock lock(mutex_);
  if (current_slc_partition_ != nullptr && ssmt_votf_enabled_ != votf_output) {
    RETURN_IF_ERROR(slc_ssmt_.Config(client_, votf_output, current_slc_partition_->GetPartitionId()))
        << "SLC SSMT failed";
    ssmt_votf_enabled_ = votf_output;
  }
  if (const auto clock = FindLinePacedClock(context.requirements, crop)) context.clock_rate = *clock / utilisation_;

  const auto active = static_cast<int32_t>(std::ranges::count_if(streams_, IsActive));
  if (raise_clock_frames_left_ == 0 && cool_down_frames_left_ == 0 && boost_multiplier_ >= 2 &&
      std::cmp_greater_equal(frames_behind, boost_threshold_ * active)) {
    raise_clock_frames_left_ = boost_frames_ * active;
    cool_down_frames_left_ = cool_down_frames_;
  }
  return Vote();
}

void ItpResources::OnFrameStart() {
  const MutexLock lock(mutex_);
  if (raise_clock_frames_left_ > 0) {
    --raise_clock_frames_left_;
  } else if (cool_down_frames_left_ > 0) {
    --cool_down_frames_left_;
  }
}

Status ItpResources::UpdateClockAndBandwidth() {
  const MutexLock lock(mutex_);
  return Vote();
}

int32_t ItpResources::CountStreams() const {
  const MutexLock lock(mutex_);
  return static_cast<int32_t>(streams_.size());
}

// Of an output that goes over a link, a tenth reaches the memory.
Status ItpResources::Vote() {
  BlockVote vote;
  for (const ItpProcessingContext* context : streams_) {
    if (!IsActive(context)) continue;
    vote.clock += context->clock_rate * (raise_clock_frames_left_ > 0 ? boost_multiplier_ : 1);
    vote.read += context->input_bytes * context->requirements.fps;
    vote.write += context->output_bytes * context->requirements.fps / (context->votf_output_enabled ? 10 : 1);
  }
  return voter_.Vote(vote);
}

}  // namespace rezaz
