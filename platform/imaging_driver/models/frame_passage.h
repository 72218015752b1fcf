// One frame on its way through the blocks of the front end. When the frame starts, each block adds what it has to do.
// The work runs in that order, each piece on its block's engine thread; when it is done and the readout is over, the
// ends come in the opposite order.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "platform/imaging_driver/machine.h"

namespace imaging_driver {

// The frame at one point of its way. It is computed when someone first looks at it, so what nobody stores costs
// nothing. Copies share the result; for the steps of one passage, which never run at once.
class LazyFrame {
 public:
  LazyFrame() = default;  // no frame gets there
  explicit LazyFrame(std::function<RawFramePtr()> compute);

  explicit operator bool() const { return state_ != nullptr; }
  const RawFramePtr& Get() const;

 private:
  struct State {
    std::function<RawFramePtr()> compute;
    RawFramePtr frame;
  };
  std::shared_ptr<State> state_;
};

class FramePassage : public std::enable_shared_from_this<FramePassage> {
 public:
  // `on_passed` is called when the last end is raised and the transactions that the blocks' events triggered have run.
  explicit FramePassage(std::function<void()> on_passed) : on_passed_(std::move(on_passed)) {}

  // Before Begin. Either function may be empty.
  void Add(DeviceHost& block, std::function<void()> work, std::function<void()> end);

  void Begin();
  void EndReadout(std::function<void()> then = nullptr);  // `then` follows `on_passed`

 private:
  struct Step {
    DeviceHost* block;
    std::function<void()> work;
    std::function<void()> end;
  };

  void WorkFrom(size_t first);
  void Arrive();
  void EndBefore(size_t end);

  const std::function<void()> on_passed_;
  std::function<void()> then_;
  std::vector<Step> steps_;
  std::atomic<int> awaited_ = 2;  // the work and the readout
};

}  // namespace imaging_driver
