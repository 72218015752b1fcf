// Where a node receives frames.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/fabric/frame/frame_type_pattern.h"
#include "rezaz/fabric/ports/time_domain_holder.h"
#include "rezaz/fabric/ports/window_params.h"
#include "rezaz/metadata/metadata_access_list.h"

namespace rezaz {

class ConnectorConsumerSide;
class OutputPort;

// A member of its node, connected to one output. Ports cannot move: a variable number of them lives in a std::deque.
class InputPort : public Printable {
 public:
  // With mutable access the node may change payloads; the producer then gets no further consumer. Fatal: a window that
  // waits for later frames neither ends before the next one begins nor has that much slack.
  explicit InputPort(std::string name, FrameTypePattern pattern = {}, WindowParams window_params = {},
                     bool mutable_payload_access = false);

  const std::string& name() const { return name_; }
  const WindowParams& window_params() const { return window_params_; }
  const FrameTypePattern& frame_type_pattern() const { return frame_type_pattern_; }
  bool mutable_payload_access() const { return mutable_payload_access_; }
  const std::shared_ptr<TimeDomain>& GetTimeDomain() const { return time_domain_holder_.domain(); }
  TimeDomainHolder& time_domain_holder() { return time_domain_holder_; }
  uint64_t id() const { return id_; }  // names the port in performance records

  bool IsConnected() const { return !connector_.expired(); }
  std::shared_ptr<ConnectorConsumerSide> GetConnector() const { return connector_.lock(); }  // null: not connected
  const OutputPort* GetProducer() const;                                                     // null: not connected

  // The request metadata that the node reads through this port; all of it, unless this is a RequestInputPort.
  virtual const std::shared_ptr<const MetadataAccessList>& GetMetadataTags() const;
  virtual bool SkipsRequestReprocessing() const { return false; }

  std::string DebugStr() const override;
  std::string GetInstanceName() const override { return name_; }

  // The rest is for the node, its holder and the connector.

  void ComputeId(std::string_view node_name);
  void SetPerformanceAnalyzer(CpaHandle analyzer) { performance_analyzer_ = analyzer; }

  // FailedPrecondition when the producer's frames do not suit, or another connector is still there.
  Status Connect(const std::shared_ptr<ConnectorConsumerSide>& connector);

  // How far back the window of a run lay: set when it is handed out, recorded after the run, by the same thread.
  void SetSlack(int32_t slack);
  void RecordSlack(uint32_t camera_id, int64_t frame_number);

  // Turns what waits into drops, up to the newest frame, without telling the producer.
  void FlushToNewest();

 private:
  static constexpr int32_t kNoSlackPending = -1;

  const std::string name_;
  const FrameTypePattern frame_type_pattern_;
  const WindowParams window_params_;
  TimeDomainHolder time_domain_holder_;
  std::weak_ptr<ConnectorConsumerSide> connector_;
  CpaHandle performance_analyzer_;
  uint64_t id_ = 0;
  int32_t slack_ = kNoSlackPending;
  const bool mutable_payload_access_;
};

// An input that carries one payload type, so that Node::GetInputPayload(port, inputs) knows what it returns.
template <typename T>
class TypedInputPort : public InputPort {
 public:
  explicit TypedInputPort(std::string name, WindowParams window_params = {}, bool mutable_payload_access = false)
      : TypedInputPort(std::move(name), FrameTypePattern::For<T>(), window_params, mutable_payload_access) {}
  TypedInputPort(std::string name, FrameTypePattern pattern, WindowParams window_params = {},
                 bool mutable_payload_access = false)
      : InputPort(std::move(name), std::move(pattern), window_params, mutable_payload_access) {}
};

// An input that gets the lead's and the follower's frame together, in a MulticamFrameBundle.
template <typename T>
InputPort MakeMulticamInputPort(std::string name, WindowParams window_params = {}) {
  return InputPort(std::move(name), FrameTypePattern::MakeMulticamPattern(FrameTypePattern::For<T>()), window_params);
}

}  // namespace rezaz
