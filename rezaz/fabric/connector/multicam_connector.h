// The edge from an output that sends the frames of several cameras to an input that gets them side by side.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/fabric/connector/connector.h"
#include "rezaz/fabric/connector/simple_connector.h"
#include "rezaz/fabric/frame/frame_type_pattern.h"

namespace rezaz {

class MulticamConnector;

// Tells the consumer that its window is ready when those of all cameras are.
class MulticamConnectorObserver : public ConnectorObserver {
 public:
  MulticamConnectorObserver(MulticamConnector* owner, ConnectorObserver* consumer_observer,
                            const std::vector<std::shared_ptr<SimpleConnector>>& connectors);

  bool OnInputReadyChanged(ConnectorConsumerSide* connector, bool ready) override;
  void OnAllInputsReady(ConnectorConsumerSide* connector) override;
  void OnStandby(int64_t /*frame_number*/) override {}

  // Nothing is ready; the consumer is not told.
  void Reset();

 private:
  MulticamConnector* const owner_;
  ConnectorObserver* const consumer_observer_;

  Mutex mutex_;  // taken after the lock of a camera's connector and before the consumer's
  absl::flat_hash_map<ConnectorConsumerSide*, bool> producers_ready_ ABSL_GUARDED_BY(mutex_);
  bool last_reported_ ABSL_GUARDED_BY(mutex_) = false;
};

// Has a SimpleConnector for each MulticamRole, and hands out their frames position by position, each pair as one frame
// with a MulticamFrameBundle. So the producer sends one frame or drop of each role for every number. Made with
// std::make_shared.
class MulticamConnector : public Connector, public std::enable_shared_from_this<MulticamConnector> {
 public:
  // The graph keeps the tracker, which may be null.
  MulticamConnector(OutputPort* output_port, InputPort* input_port, RequestOverrideTracker* request_override_tracker,
                    int32_t max_num_followers);

  // Right after it was made. Throw it away when this fails.
  Status Connect();

  Status Start() override;
  // Fatal: the frame has no role.
  std::optional<AwaitedFrame> PushFrame(const std::shared_ptr<Frame>& frame, bool done) override;
  bool IsInputReady() override;
  StatusOr<RelFrameBundle> GetInput() override;
  void Flush(const FlushMark& mark, bool skip_abort) override;
  void OnStandby(int64_t /*frame_number*/) override {}
  void UpdateFrameRate(int32_t decimation_factor, int64_t first_frame_number) override;
  void Reset() override;

  void SetObserver(ConnectorObserver* observer) override;
  OutputPort* GetOutputPort() const override { return output_port_; }
  InputPort* GetInputPort() const override { return input_port_; }
  const FrameTypePattern* GetProducerFrameTypePattern() const override { return &producer_pattern_; }
  bool IsDownstreamMutable() const override { return false; }
  int64_t GetLastFrameNumber() const override;
  bool IsWaitingForFrameDone() const override;
  ConnectorDebugState GetDebugState() override;
  std::string DebugStr() const override;

 private:
  static constexpr size_t leader_connector_idx = 0;

  OutputPort* const output_port_;
  InputPort* const input_port_;
  const FrameTypePattern producer_pattern_;
  std::vector<std::shared_ptr<SimpleConnector>> connectors_;  // by MulticamRole; never empty
  std::unique_ptr<MulticamConnectorObserver> observer_;
};

}  // namespace rezaz
