// One camera's share of the statistics engine, or a mere hold on its power. The driver's locks guard the fields.
#pragma once

#include <memory>
#include <vector>

#include "absl/container/inlined_vector.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/pipelines/z3aa_pipeline.h"

namespace rezaz {

struct Z3aaContext {
  // Those that the requirements enable, Bayer first.
  absl::InlinedVector<Z3aaPipeline*, 2> GetPipelinesInUse() const;

  // Skips those that are acquired. A failure leaves the others as they are.
  Status AcquirePipelines() const;
  Status EnablePipelines() const;
  // Disables and drains them, under one deadline.
  Status StopPipelines(bool cancel, AwaitedFrames awaited) const;
  // Stops them first, and frees the sensor.
  Status ReleasePipelines(bool forget_frames) const;

  int index = -1;  // -1: only for the power
  std::unique_ptr<Z3aaPipeline> bayer_pipeline;
  std::unique_ptr<Z3aaPipeline> pdaf_pipeline;  // the last context has none
  std::vector<Z3aaPipeline*> pipelines;         // those that exist, Bayer first

  bool acquired = false;
  Z3aaRequirements requirements;
  PowerMode power_mode = PowerMode::kUndefined;
  bool graph_stopped = false;
  bool sensor_stopped = false;  // since the context was last awake
};

}  // namespace rezaz
