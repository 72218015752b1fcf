/*
 * Receives frames for a node through a connector that the port does not own. Construction rejects
 * a window that could not work, Connect checks the producer's frame types and keeps a weak
 * reference, and the methods that need the connector lock that reference for the length of the
 * call, so a destroyed connector reads as no connection. SetSlack and RecordSlack work as a pair
 * around a run: the first stores a value, the second hands it to the analyzer under the id from
 * ComputeId and clears it.
 */
#include "rezaz/fabric/ports/input_port.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/port_key_hash.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/fabric/connector/connector.h"

namespace rezaz {

InputPort::InputPort(std::string name, FrameTypePattern pattern, WindowParams window_params,
                     bool mutable_payload_access)
    : name_(std::move(name)),
      frame_type_pattern_(std::move(pattern)),
      window_params_(std::move(window_params)),
      mutable_payload_access_(mutable_payload_access) {
  const int32_t offset = window_params_.offset.GetValue();
  // With size 3 and offset 1 the sum is 4, so skip 4 passes as it stands, while skip 3 needs an
  // acceptable slack of at least 1. Zero and negative offsets pass unchecked.
  if (offset > 0 && window_params_.size + offset > window_params_.skip && window_params_.acceptable_slack < offset) {
    LOG(FATAL) << "The input port window doesn't support the positive offset, name: " << name_
               << ", WindowParams: " << window_params_;
  }
}

const OutputPort* InputPort::GetProducer() const {
  const std::shared_ptr<ConnectorConsumerSide> connector = GetConnector();
  return connector != nullptr ? connector->GetOutputPort() : nullptr;
}

const std::shared_ptr<const MetadataAccessList>& InputPort::GetMetadataTags() const {
  static const auto kEveryTag = std::make_shared<const MetadataAccessList>();
  return kEveryTag;
}

std::string InputPort::DebugStr() const {
  const WindowParams& window = window_params_;
  const bool always_ready = window.acceptable_slack == WindowParams::kAlwaysReady;
  return BuildRezazDebugStr(
      "InputPort", {{"name", GetFullInstanceName()},
                    {"offset", window.offset.DebugStr()},
                    {"size", StrCat(window.size)},
                    {"skip", StrCat(window.skip)},
                    {"acceptable_slack", always_ready ? "always ready" : StrCat(window.acceptable_slack)},
                    {"asynchronous", window.asynchronous ? "true" : "false"},
                    {"ignore_first_window", window.ignore_first_window ? "true" : "false"},
                    {"maximum_non_drops", window.maximum_non_drops ? StrCat(*window.maximum_non_drops) : "unlimited"}});
}

void InputPort::ComputeId(std::string_view node_name) { id_ = PortKeyHash(name_, node_name); }

Status InputPort::Connect(const std::shared_ptr<ConnectorConsumerSide>& connector) {
  const FrameTypePattern* const producer_pattern = connector->GetProducerFrameTypePattern();
  CHECK(producer_pattern) << "Producer's FrameTypePattern is nullptr";
  // Tested before the connection itself, so a port that is already connected still reports a type
  // mismatch if there is one.
  if (!frame_type_pattern_.IsCompatibleWith(*producer_pattern)) {
    return FailedPreconditionErrorBuilder()
           << *this << " rejected connection due to incompatible FrameTypePatterns, input port: " << frame_type_pattern_
           << ", producer: " << *producer_pattern;
  }
  // An expired connector does not count, so the port can be connected again once the old one is
  // destroyed.
  if (IsConnected()) {
    return FailedPreconditionErrorBuilder() << *this << " rejected connection due to: pre-existing connection";
  }
  connector_ = connector;
  return OkStatus();
}

void InputPort::SetSlack(int32_t slack) {
  // A rejected value leaves slack_ as it was. With an acceptable slack of 2, the values 0, 1 and 2
  // are stored; -1 would read as kNoSlackPending.
  if (slack < 0) {
    LOG(ERROR) << "Attempting to set slack to a negative value " << *this;
  } else if (slack > window_params_.acceptable_slack) {
    LOG(ERROR) << "Attempting to set slack to a value greater than acceptable slack " << *this;
  } else {
    slack_ = slack;
  }
}

void InputPort::RecordSlack(uint32_t camera_id, int64_t frame_number) {
  if (window_params_.acceptable_slack == 0) return;
  if (!performance_analyzer_.ShouldRecordInputPortLatency(camera_id, frame_number)) return;
  if (slack_ == kNoSlackPending) {
    LOG(ERROR) << "Attempting to record slack value when none has been set " << *this;
    return;
  }
  // Taking the value also resets it, so a second call without a new SetSlack logs the error above
  // instead of recording the old slack twice.
  performance_analyzer_.RecordInputPortLatency(camera_id, frame_number, id_, std::exchange(slack_, kNoSlackPending));
}

void InputPort::FlushToNewest() {
  const std::shared_ptr<ConnectorConsumerSide> connector = GetConnector();
  if (connector == nullptr) return;
  const auto queued = connector->GetDebugState().absolute_frame_range;
  if (!queued.has_value()) return;
  // The connector adds the offset again.
  const int64_t frame_number = queued->second - window_params_.offset.GetValue();
  // With 10 as the newest queued frame and an offset of -2, the number passed is 12, which the
  // connector turns back into 10.
  connector->Flush({.time_domain = GetTimeDomain(), .frame_number = frame_number}, /*skip_abort=*/true);
}

}  // namespace rezaz
