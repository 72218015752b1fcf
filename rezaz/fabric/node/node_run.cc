/*
 * Serves a node during one run: it looks up the frames of the input windows, works out the
 * multicam state of each frame of the batch, and sends results with the run's numbers. Before a
 * frame goes out, the gap in front of it is filled with drops, and finishing the run does the same
 * up to the end of the batch. Frames and states are borrowed from the input map, which must
 * therefore keep its windows until the run is over.
 */
#include "rezaz/fabric/node/node_run.h"

#include <algorithm>
#include <cstdlib>

#include "absl/algorithm/container.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

const PortGroup& GroupOf(const Node& node, const InputFrameMap& inputs) {
  const auto group = node.GetPortGroups().find(inputs.input_group_name);
  CHECK(group != node.GetPortGroups().end()) << node.GetInstanceName() << " has no group " << inputs.input_group_name;
  return group->second;
}

// Where the run's own frames begin in a window that may reach back.
int32_t FirstOwnIndex(const InputPort& port, const RelFrameBundle& window) {
  const WindowParams& params = port.window_params();
  // With offset -2, size 3 and skip 1 the window is {k-2, k-1, k} and the answer is 2. The upper
  // bound leaves room for `skip` frames in a shorter window; an empty window or a positive offset
  // gives 0.
  return std::clamp<int32_t>(-params.offset.GetValue(), 0, std::max<int32_t>(std::ssize(window) - params.skip, 0));
}

}  // namespace

NodeRun::NodeRun(const Node& node, const InputFrameMap& inputs, int64_t frame_number, int32_t batch_size)
    : node_(node),
      inputs_(inputs),
      group_(GroupOf(node, inputs)),
      frame_number_(frame_number),
      batch_size_(batch_size) {
  // The states come from a port of this pattern if the group has one; otherwise there are none
  // until they are set.
  const auto power_mode = absl::c_find_if(
      group_.input_ports, [](const InputPort* port) { return port->frame_type_pattern().IsDpmControlPattern(); });
  if (power_mode != group_.input_ports.end()) UseMulticamStateOf(**power_mode);
}

// Starts with number 0 and corrects it from the first own frame of `numbering`, past those that
// only reach back. The batch is as long as that port's skip.
NodeRun::NodeRun(const Node& node, const InputFrameMap& inputs, const InputPort& numbering)
    : NodeRun(node, inputs, 0, numbering.window_params().skip) {
  const RelFrameBundle* const window = FindWindow(numbering);
  CHECK(window != nullptr && !window->empty()) << numbering << " is no input of group " << inputs.input_group_name;
  const Frame& first = *(*window)[FirstOwnIndex(numbering, *window)].frame();
  frame_number_ = first.GetAbsoluteFrameNumber();
  // Asked first, because taking over a port's states throws the present ones away, and those of
  // the other constructor should stay if this port has none.
  if (first.GetMulticamState().ok()) UseMulticamStateOf(numbering);
}

const RelFrameBundle* NodeRun::FindWindow(const InputPort& port) const {
  const auto window = inputs_.frames.find(&port);
  return window != inputs_.frames.end() ? &window->second : nullptr;
}

// Null if the port has no window here or the index lies outside it, so callers need not check the
// range.
const Frame* NodeRun::GetFrame(const InputPort& port, int32_t index) const {
  const RelFrameBundle* const window = FindWindow(port);
  return window != nullptr && index >= 0 && index < std::ssize(*window) ? (*window)[index].frame().get() : nullptr;
}

const Frame* NodeRun::GetUsableFrame(const InputPort& port, int32_t index) const {
  const Frame* const frame = GetFrame(port, index);
  return frame != nullptr && frame->IsUsable() ? frame : nullptr;
}

void NodeRun::FailOnPayload(const InputPort& port, const Status& status) const {
  LOG(FATAL) << "Cannot read frame " << frame_number_ << " of " << port << ": " << status;
  std::abort();
}

std::optional<Frame::MulticamState> NodeRun::GetMulticamState(int32_t index) const {
  // A state that came with a frame wins. Beyond those, the first one is counted on: if its
  // multicam frame number is 40, index 3 gets 43. The index must not be negative.
  if (index < std::ssize(own_states_)) return *own_states_[index];
  std::optional<Frame::MulticamState> state = own_states_.empty() ? first_state_ : *own_states_.front();
  if (state.has_value()) state->multicam_frame_number += index;
  return state;
}

void NodeRun::UseMulticamStateOf(const InputPort& port) {
  SetMulticamState(std::nullopt);
  const RelFrameBundle* const window = FindWindow(port);
  if (window == nullptr) return;
  for (int32_t index = FirstOwnIndex(port, *window); index < std::ssize(*window); ++index) {
    const StatusOr<const Frame::MulticamState*> state = (*window)[index].frame()->GetMulticamState();
    // Stops at the first frame without a state, so that the list has no gaps and position i
    // belongs to frame i of the run.
    if (!state.ok()) return;
    own_states_.push_back(*state);
  }
}

void NodeRun::SetMulticamState(std::optional<Frame::MulticamState> state) {
  own_states_.clear();
  first_state_ = std::move(state);
}

void NodeRun::Forward(OutputPort& port, const Frame& frame, int32_t index) {
  // A port outside the run's group gets nothing, neither drops nor the frame.
  if (!DropBefore(port, index)) return;
  const FrameStamp stamp{port.GetTimeDomain(), frame_number(index), frame_number(index)};
  const std::optional<Frame::MulticamState> state = GetMulticamState(index);
  port.Send(state.has_value() ? frame.CloneWithMulticamState(state, std::nullopt, stamp, /*flag=*/false)
                              : frame.CloneToTimeDomain(stamp));
}

// Goes by what the port itself has counted, so that frames which the node sent past the run count too.
bool NodeRun::DropBefore(OutputPort& port, int32_t index) {
  if (!absl::c_linear_search(group_.output_ports, &port)) return false;
  // Nothing of this run comes before its first frame, so the counters need not be read.
  if (index == 0) return true;
  const OutputPortCounters counters = port.GetCounters();
  // If the run starts at 8 and the port last produced 9, two frames are there, and with index 4
  // drops follow for indices 2 and 3. A port that is behind the run counts as 0; its older gaps
  // are not filled here.
  const int64_t sent =
      counters.has_produced ? std::max<int64_t>(counters.last_frame_produced + 1 - frame_number_, 0) : 0;
  for (int64_t next = sent; next < index; ++next) {
    const std::optional<Frame::MulticamState> state = GetMulticamState(next);
    port.SendOwnDrop(frame_number(next), state.has_value() ? &*state : nullptr);
  }
  return true;
}

void NodeRun::DropUnsent() {
  // Only the first call sends drops, so finishing twice does no harm.
  if (std::exchange(finished_, true)) return;
  for (OutputPort* port : group_.output_ports) DropBefore(*port, batch_size_);
}

Status NodeRun::Finish(const Status& outcome) {
  // The limiter counts failures only, and its empty answer keeps this one out of the log.
  if (const auto report = outcome.ok() ? std::nullopt : node_.failure_log_limiter_.Count()) {
    const std::string text = StrCat(node_.GetInstanceName(), " drops frame ", frame_number_, ": ");
    if (outcome.code() == StatusCode::kAborted) {  // by a flush, which is no fault
      LOG(INFO) << *report << text << outcome;
    } else {
      LOG(WARNING) << *report << text << outcome;
    }
  }
  // After a success too, for outputs that the node left out. The result is OK in either case: a
  // failure reaches the outputs as drops, not the caller as an error.
  DropUnsent();
  return OkStatus();
}

}  // namespace rezaz
