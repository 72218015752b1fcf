// Turns the windows of a node's inputs into one record for each frame, as the 3A algorithms want them:
//
//   auto window = GatherWindow<AfSynchronizedInput>(
//       run, sensor_properties_,
//       From(sensor_properties_, &AfSynchronizedInput::sensor_properties),
//       From(crop_roi_, [](auto& record, const CropRoi& crop) { record.crop_roi = crop.rect; }));
//
// A member stays empty when its port is not in the group, or its frame was dropped or has failed.
#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <type_traits>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/thread/fenced_optional.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

template <typename Record>
struct GatheredWindow {
  std::vector<SynchronizedFrame<Record>> frames;  // oldest first
  bool flush_detected = false;                    // a frame failed because the graph was flushed
};

// Where the payloads of one input go. `Target` is a member of the record, or is called with the record, the payload
// and, if it takes that too, the frame.
template <typename Payload, typename Target>
struct WindowSource {
  const TypedInputPort<Payload>& port;
  Target target;
};

// A std::shared_ptr shares the payload, a plain pointer looks at it for as long as the run lasts, and anything else
// gets a copy. Of a FencedPayload they get the value.
template <typename Payload, typename Target>
WindowSource<Payload, Target> From(const TypedInputPort<Payload>& port, Target target) {
  return {port, target};
}

namespace gather_internal {

bool FailedByFlush(const Frame& frame);

template <typename T>
const std::shared_ptr<T>& Unwrap(const std::shared_ptr<T>& payload) {
  return payload;
}
template <typename T>
const std::shared_ptr<T>& Unwrap(const std::shared_ptr<FencedPayload<T>>& fenced) {
  return fenced->payload;
}

template <typename T, typename Member>
void Assign(const std::shared_ptr<T>& value, Member& member) {
  if constexpr (std::is_pointer_v<Member>) {
    member = value.get();
  } else if constexpr (requires { member.use_count(); }) {
    member = value;
  } else if (value != nullptr) {
    member = *value;
  }
}

// `age` counts back from the newest frame of the window.
template <typename Record, typename Payload, typename Target>
void Store(const NodeRun& run, const WindowSource<Payload, Target>& source, int32_t age,
           GatheredWindow<Record>& window) {
  const int32_t index = source.port.window_params().size - 1 - age;
  const Frame* const frame = run.GetFrame(source.port, index);
  if (frame == nullptr) return;
  const std::shared_ptr<Payload> payload = run.GetShared(source.port, index);
  Record& record = *window.frames.back().input;
  if (payload == nullptr) {
    window.flush_detected = window.flush_detected || FailedByFlush(*frame);
  } else if constexpr (std::is_member_object_pointer_v<Target>) {
    Assign(Unwrap(payload), record.*source.target);
  } else if constexpr (std::invocable<Target, Record&, const Payload&>) {
    source.target(record, *payload);
  } else {
    source.target(record, *payload, *frame);
  }
}

}  // namespace gather_internal

// There is a record for each frame in the window of `reference`, which must be in the group, and under its numbers. The
// windows of other sizes are laid so that all end together. The sources are stored in the order given.
template <typename Record, typename... Sources>
GatheredWindow<Record> GatherWindow(const NodeRun& run, const InputPort& reference, const Sources&... sources) {
  const RelFrameBundle& positions = run.inputs().frames.at(&reference);
  GatheredWindow<Record> window;
  window.frames.reserve(positions.size());
  for (int32_t age = std::ssize(positions) - 1; const RelFrame& position : positions) {
    window.frames.push_back(
        {std::make_shared<Record>(), position.frame()->GetAbsoluteFrameNumber(), position.relative_frame_number()});
    (gather_internal::Store(run, sources, age, window), ...);
    --age;
  }
  return window;
}

}  // namespace rezaz
