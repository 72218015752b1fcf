// One run of a node: reads its inputs, sends under the run's frame numbers and multi-camera state, and sees to it that
// every output of the group gets one frame for each number, however the run ends.
//
//   Status ProcessInput(const InputFrameMap& inputs) override {
//     NodeRun run(*this, inputs, yuv_image_);
//     return run.Finish(Measure(run));  // an error of Measure is a log line and drops
//   }
//   Status Measure(NodeRun& run) {
//     const Image* image = run.Get(yuv_image_);
//     if (image == nullptr) return OkStatus();  // dropped or failed; so is the output
//     ASSIGN_OR_RETURN(const float value, Compute(*image));
//     run.Send(sharpness_, Sharpness{value});
//     return OkStatus();
//   }
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "absl/container/inlined_vector.h"
#include "rezaz/fabric/node/node.h"

namespace rezaz {

// Lives on the stack of ProcessInput. An `index` counts the frames of a window, or of the run's batch, from 0.
class NodeRun {
 public:
  // The run is about the frames by which the window of `numbering` has moved on: one, or a batch. Their multi-camera
  // state is that of those frames, or else that of the group's power-mode input.
  NodeRun(const Node& node, const InputFrameMap& inputs, const InputPort& numbering);

  // For a group whose inputs all have other numbers than the frames that it sends.
  NodeRun(const Node& node, const InputFrameMap& inputs, int64_t frame_number, int32_t batch_size);

  NodeRun(const NodeRun&) = delete;
  NodeRun& operator=(const NodeRun&) = delete;
  ~NodeRun() { DropUnsent(); }

  int64_t frame_number(int32_t index = 0) const { return frame_number_ + index; }
  int32_t batch_size() const { return batch_size_; }
  const InputFrameMap& inputs() const { return inputs_; }

  // Drops too. Null beyond the window, and for a port that is not in the group, such as one that is switched off.
  const Frame* GetFrame(const InputPort& port, int32_t index = 0) const;

  // Null like GetFrame, and when the frame was dropped or has failed. On an asynchronous port the payload may still be
  // in work. For an untyped port name the type; another than the frame's is fatal.
  template <typename T>
  const T* Get(const InputPort& port, int32_t index = 0) const {
    const Frame* const frame = GetUsableFrame(port, index);
    return frame != nullptr ? ValueOrDie(port, frame->GetPayload<T>()) : nullptr;
  }
  template <typename T>
  const T* Get(const TypedInputPort<T>& port, int32_t index = 0) const {
    return Get<T>(static_cast<const InputPort&>(port), index);
  }

  // The same, to keep or to pass on.
  template <typename T>
  std::shared_ptr<T> GetShared(const InputPort& port, int32_t index = 0) const {
    const Frame* const frame = GetUsableFrame(port, index);
    return frame != nullptr ? ValueOrDie(port, frame->GetSharedPayload<T>()) : nullptr;
  }
  template <typename T>
  std::shared_ptr<T> GetShared(const TypedInputPort<T>& port, int32_t index = 0) const {
    return GetShared<T>(static_cast<const InputPort&>(port), index);
  }

  // Empty outside a logical camera.
  std::optional<Frame::MulticamState> GetMulticamState(int32_t index = 0) const;

  // From now on the state is that of another input, or one that is given for the run's first frame.
  void UseMulticamStateOf(const InputPort& port);
  void SetMulticamState(std::optional<Frame::MulticamState> state);

  // Sends a value or a std::shared_ptr, of which null is a drop. Earlier frames of the batch that the port has not had
  // become drops first. Does nothing for a port that is not in the group.
  template <typename T, typename Payload>
  void Send(TypedOutputPort<T>& port, Payload&& payload, int32_t index = 0) {
    if (!DropBefore(port, index)) return;
    if constexpr (requires { payload.use_count(); }) {
      if (payload == nullptr) return Drop(port, index);
    }
    if (std::optional<Frame::MulticamState> state = GetMulticamState(index)) {
      port.SendPayload(frame_number(index), std::forward<Payload>(payload), *std::move(state));
    } else {
      port.SendPayload(frame_number(index), std::forward<Payload>(payload));
    }
  }

  // The same payload for every frame of the run: one that they share, or a copy of a value for each.
  template <typename T, typename Payload = T>
  void SendToBatch(TypedOutputPort<T>& port, Payload&& payload) {
    const int32_t last = batch_size_ - 1;
    for (int32_t index = 0; index < last; ++index) Send(port, payload, index);
    Send(port, std::forward<Payload>(payload), last);
  }

  // Sends the frame of an input on, payload or drop, under the run's number; otherwise like Send.
  void Forward(OutputPort& port, const Frame& frame, int32_t index = 0);

  // Drops up to and including `index` now, for consumers that should not wait for the end of the run.
  void Drop(OutputPort& port, int32_t index = 0) { DropBefore(port, index + 1); }

  // Logs a failure, at most once a second for each node, drops what was not sent and answers OK.
  Status Finish(const Status& outcome = OkStatus());

 private:
  const RelFrameBundle* FindWindow(const InputPort& port) const;
  const Frame* GetUsableFrame(const InputPort& port, int32_t index) const;

  template <typename V>
  V ValueOrDie(const InputPort& port, StatusOr<V> payload) const {
    if (!payload.ok()) FailOnPayload(port, payload.status());
    return *std::move(payload);
  }
  [[noreturn]] void FailOnPayload(const InputPort& port, const Status& status) const;

  // False for a port that is not in the group.
  bool DropBefore(OutputPort& port, int32_t index);
  void DropUnsent();

  const Node& node_;
  const InputFrameMap& inputs_;
  const PortGroup& group_;
  int64_t frame_number_ = 0;
  int32_t batch_size_ = 1;
  std::optional<Frame::MulticamState> first_state_;
  absl::InlinedVector<const Frame::MulticamState*, 1> own_states_;  // of a batch whose frames each bring one
  bool finished_ = false;
};

}  // namespace rezaz
