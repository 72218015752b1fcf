/*
 * Spreads the frames of several cameras over one SimpleConnector per role and puts their windows
 * together again. PushFrame picks the SimpleConnector by the role in the frame, and that one does
 * the queueing and waiting. They report to MulticamConnectorObserver, which passes a report on
 * only when the readiness of all cameras together changes. GetInput then takes one window from
 * each and bundles them position by position under the leader's stamp. SetObserver belongs before
 * Start, because the SimpleConnectors have no one to report to until then.
 */
#include "rezaz/fabric/connector/multicam_connector.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/fabric/ports/input_port.h"
#include "rezaz/fabric/ports/output_port.h"

namespace rezaz {

MulticamConnectorObserver::MulticamConnectorObserver(MulticamConnector* owner, ConnectorObserver* consumer_observer,
                                                     const std::vector<std::shared_ptr<SimpleConnector>>& connectors)
    : owner_(owner), consumer_observer_(consumer_observer) {
  // Every connector is entered up front, so one that has not reported yet counts as not ready, and
  // a call from a connector that is not listed fails the CHECK.
  for (const auto& connector : connectors) producers_ready_[connector.get()] = false;
}

bool MulticamConnectorObserver::OnInputReadyChanged(ConnectorConsumerSide* connector, bool ready) {
  // Held through the call to the consumer, so that reports of cameras on different threads reach
  // it in the order in which they changed last_reported_.
  MutexLock lock(mutex_);
  const auto producer_it = producers_ready_.find(connector);
  CHECK(producer_it != producers_ready_.end())
      << "Internal error: Producer does not exist in the list of multicam connectors.";
  producer_it->second = ready;
  const bool all_ready = std::ranges::all_of(producers_ready_, [](const auto& producer) { return producer.second; });
  // When two cameras were ready, the first one to run out reports false and the second changes
  // nothing. Returning false also keeps the calling SimpleConnector from starting the consumer.
  if (std::exchange(last_reported_, all_ready) == all_ready) return false;
  return consumer_observer_->OnInputReadyChanged(owner_, all_ready);
}

void MulticamConnectorObserver::OnAllInputsReady(ConnectorConsumerSide* /*connector*/) {
  // The camera whose report completed the set calls this after releasing its lock. The consumer
  // gets the owner, as it did in the report.
  consumer_observer_->OnAllInputsReady(owner_);
}

void MulticamConnectorObserver::Reset() {
  MutexLock lock(mutex_);
  for (auto& [connector, ready] : producers_ready_) ready = false;
  last_reported_ = false;
}

MulticamConnector::MulticamConnector(OutputPort* output_port, InputPort* input_port,
                                     RequestOverrideTracker* request_override_tracker, int32_t max_num_followers)
    : output_port_(output_port),
      input_port_(input_port),
      producer_pattern_(FrameTypePattern::MakeMulticamPattern(output_port->frame_type_pattern())) {
  CHECK_GE(max_num_followers, 0) << "Negative max number of followers provided.";
  for (int32_t i = 0; i <= max_num_followers; ++i) {
    // One more than the number of followers, since index 0 is the leader's.
    connectors_.push_back(std::make_shared<SimpleConnector>(output_port, input_port, request_override_tracker));
  }
}

Status MulticamConnector::Connect() {
  // An input with any other kind of pattern refuses the connection itself.
  const FrameTypePattern& pattern = input_port_->frame_type_pattern();
  // shared_from_this needs a shared_ptr that already owns the object, so this cannot happen in the
  // constructor.
  return ConnectPorts(shared_from_this(), pattern.IsMulticamPattern() ? pattern.GetPerCameraPattern() : pattern);
}

void MulticamConnector::SetObserver(ConnectorObserver* observer) {
  CHECK(observer != nullptr) << "Attempting to set null observer!";
  observer_ = std::make_unique<MulticamConnectorObserver>(this, observer, connectors_);
  for (const auto& connector : connectors_) connector->SetObserver(observer_.get());
}

Status MulticamConnector::Start() {
  for (const auto& connector : connectors_) {
    RETURN_IF_ERROR(connector->Start());
  }
  return OkStatus();
}

std::optional<AwaitedFrame> MulticamConnector::PushFrame(const std::shared_ptr<Frame>& frame, bool done) {
  const StatusOr<const MulticamRoutingInfo*> multicam_routing_info = frame->GetMulticamRoutingInfo();
  CHECK(multicam_routing_info.ok()) << "MulticamRoutingInfo not bundled with the frame.";
  const std::optional<MulticamRole>& multicam_role = (*multicam_routing_info)->multicam_role;
  CHECK(multicam_role.has_value()) << "multicam_role not available for the MulticamRoutableFrame";
  const auto connector_idx = static_cast<int32_t>(*multicam_role);
  CHECK(connector_idx >= 0 && connector_idx < std::ssize(connectors_));
  // The result points at the camera's own connector, so OnDone goes there without passing through
  // this class.
  return connectors_[connector_idx]->PushFrame(frame, done);
}

bool MulticamConnector::IsInputReady() { return std::ranges::all_of(connectors_, &SimpleConnector::IsInputReady); }

StatusOr<RelFrameBundle> MulticamConnector::GetInput() {
  absl::InlinedVector<RelFrameBundle, 2> windows;
  for (const auto& connector : connectors_) {
    ASSIGN_OR_RETURN(windows.emplace_back(), connector->GetInput());
    // The pairing below goes by index and would read past the end of a shorter window.
    if (windows.back().size() != windows[leader_connector_idx].size()) {
      return FailedPreconditionError("Inconsistent number of frames returned by connectors GetInput function.");
    }
  }

  RelFrameBundle result;
  for (size_t i = 0; i < windows[leader_connector_idx].size(); ++i) {
    MulticamFrameBundle cameras;
    cameras.reserve(windows.size());
    for (RelFrameBundle& window : windows) cameras.push_back(std::move(window[i]));
    const int64_t position = cameras[leader_connector_idx].relative_frame_number();
    const FrameStamp& stamp = cameras[leader_connector_idx].frame()->stamp();
    // Not a drop itself, even if every camera dropped its frame: the consumer has to look at each
    // camera to find out.
    result.emplace_back(position, std::make_shared<InlinePayloadFrame<MulticamFrameBundle>>(
                                      stamp.time_domain, /*is_frame_drop=*/false, stamp.absolute_frame_number,
                                      stamp.original_frame_number, std::move(cameras)));
  }
  return result;
}

void MulticamConnector::Flush(const FlushMark& mark, bool skip_abort) {
  for (const auto& connector : connectors_) connector->Flush(mark, skip_abort);
}

void MulticamConnector::UpdateFrameRate(int32_t decimation_factor, int64_t first_frame_number) {
  for (const auto& connector : connectors_) connector->UpdateFrameRate(decimation_factor, first_frame_number);
}

void MulticamConnector::Reset() {
  for (const auto& connector : connectors_) connector->Reset();
  // A SimpleConnector forgets its readiness without a report, so the observer has to be cleared as
  // well. A last_reported_ left at true would swallow the first report of the next run.
  if (observer_ != nullptr) observer_->Reset();
}

int64_t MulticamConnector::GetLastFrameNumber() const {
  int64_t last = INT64_MIN;
  for (const auto& connector : connectors_) last = std::max(last, connector->GetLastFrameNumber());
  return last;
}

bool MulticamConnector::IsWaitingForFrameDone() const {
  return std::ranges::any_of(connectors_, &SimpleConnector::IsWaitingForFrameDone);
}

ConnectorDebugState MulticamConnector::GetDebugState() {
  ConnectorDebugState all;
  // Start at true for the &= below, so that each flag holds only if it holds for every camera.
  all.is_ready = all.has_full_window = all.waiting_for_frame_done = true;
  for (const auto& connector : connectors_) {
    const ConnectorDebugState one = connector->GetDebugState();
    all.queued_frame_count += one.queued_frame_count;
    all.drop_count += one.drop_count;
    all.is_ready &= one.is_ready;
    all.has_full_window &= one.has_full_window;
    all.waiting_for_frame_done &= one.waiting_for_frame_done;
    // The ranges describe a single camera, the first one with frames in its queue.
    if (!all.rel_frame_range.has_value()) {
      all.rel_frame_range = one.rel_frame_range;
      all.absolute_frame_range = one.absolute_frame_range;
      all.waiting_for_rel_frame = one.waiting_for_rel_frame;
    }
    all.unsignalled_rel_frames.insert(all.unsignalled_rel_frames.end(), one.unsignalled_rel_frames.begin(),
                                      one.unsignalled_rel_frames.end());
  }
  return all;
}

std::string MulticamConnector::DebugStr() const {
  std::vector<std::pair<std::string, std::string>> fields;
  for (size_t i = 0; i < connectors_.size(); ++i) {
    fields.emplace_back(i == leader_connector_idx ? "lead" : StrCat("follower", i), connectors_[i]->DebugStr());
  }
  return BuildRezazDebugStrWithStrings("MulticamConnector", fields);
}

}  // namespace rezaz
