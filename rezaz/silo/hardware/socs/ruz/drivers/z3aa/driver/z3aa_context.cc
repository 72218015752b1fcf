/*
 * Moves the pipelines of one context together through acquiring, enabling, stopping and releasing.
 * Acquiring follows the requirements, while the later steps go by what is really acquired, so they
 * also clean up after an acquisition that failed halfway. Releasing includes stopping, so a caller
 * need not stop first.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_context.h"

#include <algorithm>

namespace rezaz {

absl::InlinedVector<Z3aaPipeline*, 2> Z3aaContext::GetPipelinesInUse() const {
  absl::InlinedVector<Z3aaPipeline*, 2> in_use;
  if (requirements.bayer_pipeline_enabled) in_use.push_back(bayer_pipeline.get());
  if (requirements.pdaf_pipeline_enabled) in_use.push_back(pdaf_pipeline.get());
  return in_use;
}

Status Z3aaContext::AcquirePipelines() const {
  const auto in_use = GetPipelinesInUse();
  // In reverse, so PDAF is acquired before Bayer where both are in use.
  for (auto pipeline = in_use.rbegin(); pipeline != in_use.rend(); ++pipeline) {
    if (!(*pipeline)->IsAcquired()) RETURN_IF_ERROR((*pipeline)->Acquire(requirements));
  }
  return OkStatus();
}

Status Z3aaContext::EnablePipelines() const {
  for (Z3aaPipeline* pipeline : pipelines) {
    if (pipeline->IsAcquired()) RETURN_IF_ERROR(pipeline->Enable());
  }
  return OkStatus();
}

Status Z3aaContext::StopPipelines(bool cancel, AwaitedFrames awaited) const {
  Duration timeout = ZeroDuration();
  for (Z3aaPipeline* pipeline : pipelines) {
    if (!pipeline->IsAcquired()) continue;
    pipeline->Disable(cancel);
    timeout = std::max(timeout, pipeline->GetDrainTimeout());
  }
  // Shared by all drains: if the first takes 30 ms of a 100 ms timeout, 70 ms are left for the
  // second.
  const auto start = std::chrono::steady_clock::now();
  for (Z3aaPipeline* pipeline : pipelines) {
    if (pipeline->IsAcquired()) RETURN_IF_ERROR(pipeline->Drain(awaited, timeout, start));
  }
  return OkStatus();
}

Status Z3aaContext::ReleasePipelines(bool forget_frames) const {
  // Comes before the steps that can return early, so a failed drain cannot leave the sensor
  // blocked.
  for (Z3aaPipeline* pipeline : pipelines) pipeline->ReleaseSensorStartBlocker(OkStatus());
  RETURN_IF_ERROR(StopPipelines(/*cancel=*/true, AwaitedFrames::kAll));
  for (Z3aaPipeline* pipeline : pipelines) {
    if (pipeline->IsAcquired()) RETURN_IF_ERROR(pipeline->Release(forget_frames));
  }
  return OkStatus();
}

}  // namespace rezaz
