/*
 * Runs a frame's steps as a chain of jobs: each job, once finished, queues the next on that step's
 * block. Work goes forward through the steps; the ends go backward once both the work and
 * EndReadout have arrived, in whichever order.
 */
#include "platform/imaging_driver/models/frame_passage.h"

#include <algorithm>
#include <utility>

namespace imaging_driver {

LazyFrame::LazyFrame(std::function<RawFramePtr()> compute) : state_(std::make_shared<State>(std::move(compute))) {}

const RawFramePtr& LazyFrame::Get() const {
  // Clearing the function before the call makes it run once and frees what it captured.
  if (state_->compute) state_->frame = std::exchange(state_->compute, nullptr)();
  return state_->frame;
}

void FramePassage::Add(DeviceHost& block, std::function<void()> work, std::function<void()> end) {
  steps_.push_back({&block, std::move(work), std::move(end)});
}

void FramePassage::Begin() { WorkFrom(0); }

void FramePassage::EndReadout(std::function<void()> then) {
  then_ = std::move(then);
  Arrive();
}

void FramePassage::WorkFrom(size_t first) {
  while (first < steps_.size() && !steps_[first].work) ++first;
  if (first == steps_.size()) return Arrive();
  steps_[first].block->Run([self = shared_from_this(), first] {
    std::exchange(self->steps_[first].work, nullptr)();
    self->WorkFrom(first + 1);
  });
}

void FramePassage::Arrive() {
  if (--awaited_ == 0) EndBefore(steps_.size());
}

void FramePassage::EndBefore(size_t end) {
  while (end > 0 && !steps_[end - 1].end) --end;
  if (end > 0) {
    return steps_[end - 1].block->Run([self = shared_from_this(), end] {
      std::exchange(self->steps_[end - 1].end, nullptr)();
      self->EndBefore(end - 1);
    });
  }

  // Each block's worker is drained once, though the block may have added several steps, so that
  // on_passed_ comes after what the events set off.
  std::vector<DeviceHost*> drained;
  for (const Step& step : steps_) {
    if (std::ranges::count(drained, step.block) != 0) continue;
    drained.push_back(step.block);
    step.block->machine().node(step.block->description().name).worker().Drain();
  }
  on_passed_();
  if (then_) then_();
}

}  // namespace imaging_driver
