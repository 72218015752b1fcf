#include "rezaz/core/data_types/per_frame_io.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

constexpr SegmentationImage kFilledByHardware[] = {
    SegmentationImage::kClassMask,        SegmentationImage::kClassProbabilityMask,
    SegmentationImage::kSegmentationMask, SegmentationImage::kSkinProbabilityMask,
    SegmentationImage::kFaceCategoryMap,
};

}  // namespace

void SegmentationOutputs::Signal(const Status& status) const {
  for (const std::shared_ptr<Image>& image : images) {
    if (image != nullptr) image->SignalFences(status);
  }
  if (detection_result != nullptr) detection_result->Signal(status);
  if (stage_detection_probability != nullptr) stage_detection_probability->fence.Signal(status);
  if (saliency_data != nullptr) saliency_data->Signal(status);
  if (association_io != nullptr) association_io->fence.Signal(status);
}

Status SegmentationOutputs::ReadStageProbability() const {
  constexpr uint64_t kHeaderSize = 2;  // bytes, of which the second counts
  const std::shared_ptr<Image>& mask = image(SegmentationImage::kStageDetectionMask);
  if (mask == nullptr || stage_detection_probability == nullptr) return OkStatus();
  ASSIGN_OR_RETURN(const auto header, mask->GetSingleBuffer().Map(0, kHeaderSize, BufferAccessMode::kRead),
                   "The stage detection mask cannot be read");
  stage_detection_probability->probability = header->GetData()[1] / 255.0f;
  return OkStatus();
}

std::shared_ptr<PerFrameIo> PerFrameIo::Make() {
  auto io = std::make_shared<PerFrameIo>();
  io->main_fence_
      .AddListener([weak_io = io->weak_from_this()](const Status& status) {
        const std::shared_ptr<PerFrameIo> io = weak_io.lock();
        if (io == nullptr || status.ok()) return;
        if (status.code() == StatusCode::kAborted) {  // by a flush
          LOG_EVERY_N_SEC(INFO, 1) << "Propagating error status to payload members: " << status;
        } else {
          LOG_EVERY_N_SEC(WARNING, 1) << "Propagating error status to payload members: " << status;
        }
        io->outputs.Signal(status);
      })
      .IgnoreError();
  return io;
}

PerFrameIo::~PerFrameIo() { outputs.Signal(AbortedError("The frame's segmentation was given up")); }

Status PerFrameIo::FollowHardware(std::shared_ptr<Fence> completion_fence) {
  hardware_fence_ = std::move(completion_fence);
  return hardware_fence_->AddListener([weak_io = weak_from_this()](const Status& status) {
    if (const std::shared_ptr<PerFrameIo> io = weak_io.lock()) io->FinishHardwareRun(status);
  });
}

// The main fence comes last, since the node then reads on.
void PerFrameIo::FinishHardwareRun(const Status& status) {
  if (!status.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << "Got failed signal from HW completion fence: " << status;
    return Signal(status);
  }
  for (const SegmentationImage image : kFilledByHardware) {
    if (const auto& filled = outputs.image(image)) filled->SignalFences(OkStatus());
  }
  if (const auto& stage = outputs.stage_detection_probability) {
    if (const Status read = outputs.ReadStageProbability(); !read.ok()) LOG_EVERY_N_SEC(INFO, 1) << read;
    if (const auto& mask = outputs.image(SegmentationImage::kStageDetectionMask)) mask->SignalFences(OkStatus());
    stage->fence.Signal(OkStatus());
  }
  Signal(OkStatus());
}

}  // namespace rezaz
