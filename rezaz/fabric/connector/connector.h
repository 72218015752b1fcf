// The interfaces of an edge of a graph: towards its producer and the graph, and towards its consumer.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/fabric/frame/frame.h"

namespace rezaz {

class ConnectorConsumerSide;
class FrameTypePattern;
class InputPort;
class OutputPort;
class SimpleConnector;

// Is told by a connector about its consumer's window.
class ConnectorObserver {
 public:
  virtual ~ConnectorObserver() = default;

  // Ready and not ready alternate. Called under the connector's lock: do not call it back, except for GetInputPort.
  // True when the consumer has all that it needs; OnAllInputsReady then follows.
  virtual bool OnInputReadyChanged(ConnectorConsumerSide* connector, bool ready) = 0;

  // Not under the lock, which a consumer that is started here takes first of all.
  virtual void OnAllInputsReady(ConnectorConsumerSide* connector) = 0;

  // A power-mode frame said that no frames will come after this one. Not under the lock.
  virtual void OnStandby(int64_t frame_number) = 0;
};

// A snapshot for reports. Relative numbers count what the connector has accepted.
struct ConnectorDebugState {
  uint32_t queued_frame_count = 0;
  std::optional<std::pair<int64_t, int64_t>> rel_frame_range;       // first and last queued
  std::optional<std::pair<int64_t, int64_t>> absolute_frame_range;  // the same frames
  uint32_t drop_count = 0;                                          // failed frames included
  bool is_ready = false;
  bool has_full_window = false;
  bool waiting_for_frame_done = false;
  int64_t waiting_for_rel_frame = -1;  // the end of the window
  std::vector<int64_t> unsignalled_rel_frames;
};

// What the consuming node and the graph's control see of a connector.
class ConnectorConsumerSide {
 public:
  virtual ~ConnectorConsumerSide() = default;

  virtual OutputPort* GetOutputPort() const = 0;
  virtual InputPort* GetInputPort() const = 0;
  virtual const FrameTypePattern* GetProducerFrameTypePattern() const = 0;

  // Before Start. Not owned.
  virtual void SetObserver(ConnectorObserver* observer) = 0;

  virtual bool IsInputReady() = 0;

  // The current window; moves on to the next. FailedPrecondition while it is not ready.
  virtual StatusOr<RelFrameBundle> GetInput() = 0;

  // Turns the frames for the windows up to the mark into drops, also those that come later. They are signalled Aborted,
  // for their producers and their other consumers too, unless `skip_abort`.
  virtual void Flush(const FlushMark& mark, bool skip_abort) = 0;

  // No frames will come after this one: windows that look ahead are completed with drops.
  virtual void OnStandby(int64_t frame_number) = 0;

  // From that frame on the sensor delivers only every n-th frame. Moves windows that have a variable offset.
  virtual void UpdateFrameRate(int32_t decimation_factor, int64_t first_frame_number) = 0;

  virtual ConnectorDebugState GetDebugState() = 0;
};

// A frame that an input waits for. Whoever pushed it calls OnDone when it is.
struct AwaitedFrame {
  void OnDone() const;

  std::weak_ptr<SimpleConnector> connector;  // a frame's fence can outlive the graph
  int64_t position = 0;                      // relative number
  uint32_t run = 0;                          // resets of the connector before
};

// Queues the frames of an output port and hands them to an input port, window by window. Thread-safe. The graph owns
// it, and resets it before the ports end.
class Connector : public ConnectorConsumerSide, public Printable {
 public:
  virtual Status Start() = 0;

  // Empty unless the input waits for the frame, which is not `done`. Fatal: its number does not follow that of the one
  // before.
  virtual std::optional<AwaitedFrame> PushFrame(const std::shared_ptr<Frame>& frame, bool done) = 0;

  // Forgets all frames, and ignores what it gets until the next Start.
  virtual void Reset() = 0;

  // Whether the consumer may change payloads.
  virtual bool IsDownstreamMutable() const = 0;

  // The absolute number of the last frame accepted; -1: none.
  virtual int64_t GetLastFrameNumber() const = 0;

  // Whether a frame that no flush has dropped has yet to be done, on an input that waits for that.
  virtual bool IsWaitingForFrameDone() const = 0;

 protected:
  // Enters `connector` at both of its ports; `consumer_pattern` is what each of the producer's frames must suit. An
  // error (the patterns do not fit, or the output's time domain is not that of a group which it would reach) names both
  // ports, and the output does not keep the connector.
  static Status ConnectPorts(const std::shared_ptr<Connector>& connector, const FrameTypePattern& consumer_pattern);
};

}  // namespace rezaz
