/*
 * Matches the frames that the cameras make for one port with their requests, and sends them on
 * under each output's own numbers. OnRequest and OnFrame queue what arrives by camera; matched
 * frames move to made_, keyed by the logical camera's request, while requests leave wants in the
 * streams of the outputs. After every arrival the streams are tried in order, and an entry of
 * made_ goes once its takers are served. Outputs must be added before the first request, since
 * takers are counted from them. Nothing here locks, so calls must come one at a time.
 */
#include "rezaz/core/multicam/routing/routed_port.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/frame/multicam_routable_frame.h"
#include "rezaz/fabric/frame/payload_frame.h"

namespace rezaz {
namespace {

using State = Frame::MulticamState;
using enum MulticamRole;

constexpr MulticamRole kRoles[] = {kLeader, kFollower};

// The two roles must have the values 0 and 1, as they index the pair of frames of a request.
size_t IndexOf(MulticamRole role) { return static_cast<size_t>(role); }
uint32_t CameraIn(MulticamRole role, const State& state) {
  return role == kLeader ? state.lead_camera_id : state.follower_camera_id;
}

const char* NameOf(MulticamRole role) { return role == kLeader ? "leader" : "follower"; }

std::optional<MulticamRole> RoleOf(uint32_t camera, const State& state) {
  for (const MulticamRole role : kRoles) {
    if (CameraIn(role, state) == camera) return role;
  }
  return std::nullopt;
}

// The power mode is never dropped: it stays as it is.
void SendNothing(OutputPort& port, int64_t number, MulticamRoutingInfo info) {
  if (port.is_dpm_port()) {
    port.Send(std::make_shared<MulticamRoutableFrame<DpmFrame>>(std::move(info), port.GetTimeDomain(), number,
                                                                PowerMode::kUndefined, PowerModeUpdateInfo()));
  } else {
    port.Send(std::make_shared<MulticamRoutableFrame<DropPayloadFrame<PlaceholderPayload>>>(
        std::move(info), port.GetTimeDomain(), number));
  }
}

}  // namespace

void RoutedPort::AddOutput(uint32_t camera, OutputPort* port) {
  if (rule_.feedback_settings) {
    // The key says kLeader whichever role receives the feedback, so that OnLeadRequest can look
    // for {camera, kLeader} under either kind of rule.
    streams_[{camera, kLeader}] = {port};
    return;
  }
  for (const MulticamRole role : kRoles) streams_[{camera, role}] = {port, role};
}

// Starts at 0 because it counts the logical camera's requests; a camera's own output starts at the
// number of its first request.
void RoutedPort::AddMergedOutput(MulticamRole role, OutputPort* port) { streams_[{kMerged, role}] = {port, role, 0}; }

void RoutedPort::OnRequest(uint32_t camera, const FrameStamp& stamp, const State& state, Time now) {
  // Comes before anything is sent, so that frames known not to come are already marked.
  if (camera == state.lead_camera_id) OnLeadRequest(state, now);
  AddWants(camera, stamp, state);
  if (const auto source = sources_.find(camera); source != sources_.end()) {
    source->second.requests.push_back(state);
    PairFramesWithRequests(camera, now);
  }
  SendWhatIsReady(now);
}

void RoutedPort::OnFrame(uint32_t camera, std::shared_ptr<Frame> frame, Time now) {
  sources_.at(camera).frames.push_back(std::move(frame));
  PairFramesWithRequests(camera, now);
  SendWhatIsReady(now);
}

// By their order alone: a camera that left a frame out would give all later requests the wrong one.
void RoutedPort::PairFramesWithRequests(uint32_t camera, Time now) {
  Source& source = sources_.at(camera);
  for (; !source.requests.empty() && !source.frames.empty(); source.requests.pop_front(), source.frames.pop_front()) {
    const State& state = source.requests.front();
    const std::optional<MulticamRole> role = RoleOf(camera, state);
    // The frame is still popped together with its request; left in the queue, it would be taken
    // for the next one.
    if (!role || !IsRouted(*role)) continue;
    Made& made = made_[state.multicam_frame_number];
    made.frames[IndexOf(*role)] = std::move(source.frames.front());
    if (role == kLeader) made.lead_time = now;
    // Needed for a late follower whose takers have all given up: its frame is the last thing the
    // entry waited for.
    EraseIfSpent(state.multicam_frame_number);
  }
}

// Every request has a lead, so it is the lead's that says which frames will not come, and how often each is wanted.
void RoutedPort::OnLeadRequest(const State& state, Time now) {
  const int64_t request = state.multicam_frame_number;
  for (const MulticamRole role : kRoles) {
    // A null frame in the optional means that none will come, and its takers get a drop at once;
    // an empty optional means that they wait.
    if (!IsRouted(role) || !sources_.contains(CameraIn(role, state))) made_[request].frames[IndexOf(role)] = nullptr;
  }
  const std::optional<FeedbackSettings>& feedback = rule_.feedback_settings;
  if (feedback) made_[request].lead_time = now;
  if (made_.contains(request)) EraseIfSpent(request);

  const auto has_output = [&](MulticamRole role) {
    return CameraIn(role, state) != State::kNoCamera && streams_.contains({CameraIn(role, state), kLeader});
  };
  const int64_t wanted = request - (feedback ? feedback->delay : 0);
  if (wanted < 0) return;
  // With a delay of 1, request 7 tells who takes the frame of request 6. Without feedback, lead
  // and follower each take both frames, which makes 4, or 2 if there is no follower; a merged node
  // takes 2.
  Made& made = made_[wanted];
  made.takes_known = true;
  if (feedback) {
    made.takes_left += has_output(feedback->output);
  } else {
    // Added and not set, because a follower may be served before the lead's request arrives: its
    // own frame has then brought the count to -1, and 4 more leave the 3 still to come.
    made.takes_left +=
        std::size(kRoles) * (rule_.has_merged_feature_node_output ? 1 : has_output(kLeader) + has_output(kFollower));
  }
  EraseIfSpent(wanted);
}

void RoutedPort::AddWants(uint32_t camera, const FrameStamp& stamp, const State& state) {
  const int64_t request = state.multicam_frame_number;
  const std::optional<MulticamRole> own_role = RoleOf(camera, state);
  const bool merged = rule_.has_merged_feature_node_output;
  // The lead's request alone makes the merged wants, or each request would be entered once for
  // every camera that has it.
  if (merged && own_role != kLeader) return;
  for (const MulticamRole role : kRoles) {
    const auto stream = streams_.find({merged ? kMerged : camera, role});
    if (stream == streams_.end()) continue;
    Want want = {.state = state};
    if (const std::optional<FeedbackSettings>& feedback = rule_.feedback_settings) {
      if (own_role == feedback->output && request >= feedback->delay)
        want.frame = {request - feedback->delay, feedback->input};
    } else if (own_role) {
      want.frame = {request, role};
    }
    // The stamp is that of this camera's own request, so a lead's or follower's stream for the
    // other role goes without it.
    if (rule_.feedback_settings || own_role.value_or(role) == role) want.origin = stamp;
    const int64_t number = merged ? request : stamp.absolute_frame_number;
    if (!stream->second.next_number) stream->second.next_number = number;
    stream->second.wants.emplace(number, std::move(want));
  }
}

void RoutedPort::SendWhatIsReady(Time now) {
  for (auto& [key, stream] : streams_) {
    while (!stream.wants.empty()) {
      const auto& [number, want] = *stream.wants.begin();
      // A gap also stops the stream: if merged request 6 comes from a new lead before 5 comes from
      // the old one, 6 waits.
      if (number != stream.next_number || !TrySend(stream, number, want, now)) break;
      stream.wants.erase(stream.wants.begin());
      ++*stream.next_number;
    }
  }
}

bool RoutedPort::TrySend(Stream& stream, int64_t number, const Want& want, Time now) {
  std::shared_ptr<Frame> frame;
  if (want.frame) {
    const auto [request, role] = *want.frame;
    Made& made = made_[request];
    if (const auto& arrived = made.frames[IndexOf(role)]) {
      frame = *arrived;
    } else if (role == kFollower && rule_.follower_timeout && made.lead_time &&
               now - *made.lead_time > *rule_.follower_timeout) {
      // Only a follower is given up, and only when some arrival causes another try, as no timer
      // runs here. A lead's frame is waited for without limit.
      LOG_EVERY_N_SEC(WARNING, 1) << "[MULTICAM_DEBUG] Produced drop (due to follower delay): " << stream.port->name()
                                  << " follower; Frame Number=" << number;
    } else {
      return false;
    }
    // A drop after a timeout counts as a take too. The next line may erase the entry, so made must
    // not be used after it.
    --made.takes_left;
    EraseIfSpent(request);
  }
  if (logs_frames_) {
    LOG(INFO) << "[MULTICAM_DEBUG] Produce " << (frame == nullptr ? "drop: " : "frame: ") << stream.port->name() << "; "
              << (stream.role ? NameOf(*stream.role) : "feedback") << "; Frame Number=" << number << " of request "
              << want.state.multicam_frame_number;
  }
  if (frame == nullptr) {
    SendNothing(*stream.port, number, {want.origin, want.state, stream.role});
  } else {
    stream.port->Send(frame->CloneWithMulticamState(
        want.state, stream.role, FrameStamp{stream.port->GetTimeDomain(), number, number}, /*flag=*/false));
  }
  return true;
}

void RoutedPort::EraseIfSpent(int64_t request) {
  const Made& made = made_.at(request);
  // Both frames must be settled as well: one that arrived after the erasure would open a new entry
  // that nobody takes from.
  if (made.takes_known && made.takes_left == 0 && made.frames[0] && made.frames[1]) made_.erase(request);
}

size_t RoutedPort::CountPendingFrames() const {
  size_t count = made_.size();
  for (const auto& [camera, source] : sources_) count += source.requests.size() + source.frames.size();
  for (const auto& [key, stream] : streams_) count += stream.wants.size();
  return count;
}

void RoutedPort::LogPendingFrames() const {
  for (const auto& [key, stream] : streams_) {
    if (stream.wants.empty()) continue;
    const auto& [number, want] = *stream.wants.begin();
    // If the number is the next one, its frame is missing; if not, the request with the next
    // number has yet to come.
    const bool is_next = number == stream.next_number && want.frame;
    LOG(INFO) << "[MULTICAM_DEBUG] num_enqueued_frames=" << stream.wants.size() << ", port=" << stream.port->name()
              << ": Frame Number=" << number << " waits for "
              << (is_next ? StrCat("the ", NameOf(want.frame->second), "'s frame of request ", want.frame->first)
                          : StrCat("Frame Number=", *stream.next_number));
  }
}

void RoutedPort::Reset() {
  made_.clear();
  for (auto& [camera, source] : sources_) source = {source.port};
  for (auto& [key, stream] : streams_) {
    stream.wants.clear();
    // Ports and streams stay, and numbering starts afresh: merged outputs at 0, the others at
    // whatever number their next request has.
    stream.next_number = key.first == kMerged ? std::optional<int64_t>(0) : std::nullopt;
  }
}

}  // namespace rezaz
