// Where a node sends frames.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/fabric/frame/frame_type_pattern.h"
#include "rezaz/fabric/frame/payload_frame.h"
#include "rezaz/fabric/ports/input_port.h"
#include "rezaz/fabric/ports/time_domain_holder.h"

namespace rezaz {

class Connector;

struct OutputPortCounters {
  uint64_t total_frames = 0;
  int64_t last_frame_produced = -1;  // absolute number
  bool has_produced = false;
  uint32_t total_drops = 0;
  uint32_t drop_streak = 0;  // drops up to the last frame
};

// A member of its node, with any number of consumers. It sends exactly one frame, payload or drop, for each frame
// number, in order: a gap ends the process at the next connector. Any thread may send, one at a time.
class OutputPort : public Printable {
 public:
  // Frames are numbered in the time domain of the source, usually that of an input of the same node.
  OutputPort(std::string name, FrameTypePattern pattern, TimeDomainHolder& time_domain_source);
  OutputPort(std::string name, FrameTypePattern pattern, InputPort& time_domain_source)
      : OutputPort(std::move(name), std::move(pattern), time_domain_source.time_domain_holder()) {}
  ~OutputPort() override;

  // A frame may be forwarded as it came in.
  void Send(const std::shared_ptr<Frame>& frame);

  template <typename T>
  void SendPayload(int64_t absolute_frame_number, int64_t original_frame_number, T payload) {
    Send(std::make_shared<InlinePayloadFrame<T>>(GetTimeDomain(), false, absolute_frame_number, original_frame_number,
                                                 std::move(payload)));
  }
  template <typename T>
  void SendPayload(int64_t absolute_frame_number, int64_t original_frame_number, std::shared_ptr<T> payload) {
    Send(std::make_shared<SharedPayloadFrame<T>>(GetTimeDomain(), false, absolute_frame_number, original_frame_number,
                                                 std::move(payload)));
  }
  template <typename T>
  void SendDrop(int64_t frame_number) {
    Send(std::make_shared<DropPayloadFrame<T>>(GetTimeDomain(), frame_number));
  }

  // The same with the cameras of the request that the frame was made for; an error sends it without them.
  template <typename T>
  void SendPayload(int64_t absolute_frame_number, int64_t original_frame_number, T payload,
                   const StatusOr<Frame::MulticamState>& multicam_state) {
    SendWithState<InlinePayloadFrame<T>>(multicam_state, false, absolute_frame_number, original_frame_number,
                                         std::move(payload));
  }
  template <typename T>
  void SendPayload(int64_t absolute_frame_number, int64_t original_frame_number, std::shared_ptr<T> payload,
                   const StatusOr<Frame::MulticamState>& multicam_state) {
    SendWithState<SharedPayloadFrame<T>>(multicam_state, false, absolute_frame_number, original_frame_number,
                                         std::move(payload));
  }
  template <typename T>
  void SendDrop(int64_t frame_number, const StatusOr<Frame::MulticamState>& multicam_state) {
    SendWithState<DropPayloadFrame<T>>(multicam_state, frame_number);
  }

  // For those who do not know the payload's type: only a TypedOutputPort gives the drop that type, this class sends a
  // placeholder, or on a DPM port a frame without a power mode. `multicam_state` may be null.
  virtual void SendOwnDrop(int64_t frame_number, const Frame::MulticamState* multicam_state);

  // The frame's payload under a number of this port. `flag` as in Frame::CloneWithMulticamState. Only tests call it.
  void SendRestampedClone(const Frame& frame, int64_t frame_number,
                          std::optional<MulticamRole> multicam_role = std::nullopt, bool flag = false);

  const std::string& name() const { return name_; }
  const std::shared_ptr<TimeDomain>& GetTimeDomain() const { return time_domain_holder_.domain(); }
  TimeDomainHolder& time_domain_holder() { return time_domain_holder_; }
  const FrameTypePattern& frame_type_pattern() const { return frame_type_pattern_; }  // narrowed by the consumers'
  bool is_dpm_port() const { return is_dpm_port_; }                                   // it sends the power mode
  size_t GetConsumerCount() const { return consumers_.size(); }
  bool HasMutableConsumer() const { return donwstream_mutable_; }
  bool IsAssignedToNode() const { return node_assigned_; }
  uint64_t id() const { return id_; }  // names the port in performance records

  // The framework stream that the port delivers; -1: none. Fatal: another one is set.
  void SetFrameworkStreamId(FrameworkStreamId id);
  FrameworkStreamId GetFrameworkStreamId() const { return stream_id_; }

  OutputPortCounters GetCounters() const;
  void ResetCounters();

  std::string DebugStr() const override;
  std::string GetInstanceName() const override { return name_; }

  // The rest is for the node and the connector, while no frames are sent.

  void ComputeId();

  // Fatal after a consumer with mutable access.
  Status AddConnector(Connector* consumer);

  // NotFound when no frame suits both any more.
  Status IntersectFrameTypePattern(const FrameTypePattern& consumer_pattern);

  // Frames that were sent before and end later are reported to nobody.
  void SetPerformanceAnalyzer(CpaHandle analyzer);

 private:
  friend class Node;  // sets node_assigned_ and node_name_
  class CompletionReport;

  template <typename F, typename... Args>
  void SendWithState(const StatusOr<Frame::MulticamState>& state, Args&&... args) {
    if (!state.ok()) return Send(std::make_shared<F>(GetTimeDomain(), std::forward<Args>(args)...));
    Send(std::make_shared<MulticamRoutableFrame<F>>(/*marker=*/0u, *state, std::nullopt, GetTimeDomain(),
                                                    std::forward<Args>(args)...));
  }

  void ReportFrame(Frame& frame, bool is_drop);

  const std::string name_;
  FrameTypePattern frame_type_pattern_;
  const bool is_dpm_port_;
  TimeDomainHolder time_domain_holder_;
  std::vector<Connector*> consumers_;  // in the order of connection; the graph owns them
  // Spelt so, since a fatal message quotes the name.
  bool donwstream_mutable_ = false;
  bool node_assigned_ = false;
  std::string node_name_;
  uint64_t id_ = 0;
  FrameworkStreamId stream_id_ = -1;
  CpaHandle performance_analyzer_;
  std::shared_ptr<CompletionReport> completion_report_;  // shared with unfinished frames; null without an analyzer

  mutable Mutex mutex_;  // nothing is called under it
  OutputPortCounters counters_ ABSL_GUARDED_BY(mutex_);
};

// An output that carries one payload type. Both frame numbers are the one given; a multi-camera state may follow.
template <typename T>
class TypedOutputPort : public OutputPort {
 public:
  // The source is an InputPort or a TimeDomainHolder.
  template <typename Source>
  TypedOutputPort(std::string name, Source& time_domain_source, FrameTypePattern pattern = FrameTypePattern::For<T>())
      : OutputPort(std::move(name), std::move(pattern), time_domain_source) {}

  template <typename... State>
  void SendPayload(int64_t frame_number, T payload, const State&... multicam_state) {
    OutputPort::SendPayload<T>(frame_number, frame_number, std::move(payload), multicam_state...);
  }
  template <typename... State>
  void SendPayload(int64_t frame_number, std::shared_ptr<T> payload, const State&... multicam_state) {
    OutputPort::SendPayload<T>(frame_number, frame_number, std::move(payload), multicam_state...);
  }
  // For what its maker hands out read-only. Fatal when the consumer has asked for mutable access.
  template <std::derived_from<T> Payload, typename... State>
  void SendPayload(int64_t frame_number, std::shared_ptr<const Payload> payload, const State&... multicam_state) {
    CHECK(!HasMutableConsumer()) << *this << " sends a constant payload to a consumer that changes it";
    OutputPort::SendPayload<T>(frame_number, frame_number,
                               std::shared_ptr<T>(std::const_pointer_cast<Payload>(std::move(payload))),
                               multicam_state...);
  }
  template <typename... State>
  void SendDrop(int64_t frame_number, const State&... multicam_state) {
    OutputPort::SendDrop<T>(frame_number, multicam_state...);
  }
  void SendOwnDrop(int64_t frame_number, const Frame::MulticamState* multicam_state) override {
    multicam_state != nullptr ? SendDrop(frame_number, *multicam_state) : SendDrop(frame_number);
  }
};

}  // namespace rezaz
