// The bridge between the connectors of a port group and the graph runner.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/inlined_vector.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz/fabric/connector/connector.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/node/work_graph.h"

namespace rezaz {

class NodeInstanceSequencer;

// What a holder does, for reports.
struct NodeInputGroupHolderDebugState {
  int32_t processed_count = 0;
  Status last_status;
  std::optional<Time> last_run_start;
  absl::flat_hash_map<const InputPort*, absl::InlinedVector<std::shared_ptr<Frame>, 2>> frames_in_process;
};

// Watches the inputs of one port group of one node, tells the graph when the group can run, and runs it. Run k gets
// window k of every input. Thread-safe once it is finalized.
class NodeInputGroupHolder : public ReadyObserver, public ConnectorObserver {
 public:
  // Why readiness was checked.
  enum class Reason : uint32_t { kNodeReady = 0, kInputReady = 1, kSequencerReady = 2 };

  // Fatal unless the node has the group, its inputs have one skip, and all its ports one time domain.
  static std::shared_ptr<NodeInputGroupHolder> MakeShared(std::shared_ptr<Node> node, std::string_view group_name,
                                                          ProcessingGraph* graph);
  NodeInputGroupHolder(std::shared_ptr<Node> node, const PortGroup& group, NodeInputGroupKey key,
                       ProcessingGraph* graph);  // for MakeShared

  // Before SetFinalized. May be null.
  void SetSequencer(NodeInstanceSequencer* sequencer);
  void SetFinalized() { finalized_ = true; }

  // With the connectors, while nothing runs: the next run is that of frame 0.
  void Reset();

  void OnNodeReady(Node* node) override;

  // The node could not start. Until the next start the group runs all the same, but sends only drops: the requests that
  // are under way end, each with what it lacks reported.
  void OnNodeStartFailed();

  bool OnInputReadyChanged(ConnectorConsumerSide* connector, bool ready) override;
  void OnAllInputsReady(ConnectorConsumerSide* connector) override;
  void OnStandby(int64_t frame_number) override;

  // Hands the group to the graph when nothing is missing; at most once until it has run. The name must be a port's own,
  // which outlives the holder.
  void MaybeSignalReady(Reason reason, std::string_view port_name = {});

  // Takes the windows and lets the node process them; returns the run's frame number. Call MaybeSignalReady afterwards:
  // the group may have become ready again meanwhile.
  virtual StatusOr<int64_t> Run();

  const std::shared_ptr<Node>& node() const { return node_; }
  const std::string& name() const { return name_; }                          // "awb:group1", for messages
  const std::string& class_group_name() const { return class_group_name_; }  // "AwbNode:group1"
  const NodeInputGroupKey& key() const { return common_input_frame_map_.key; }
  const PortGroup& group() const { return group_; }
  const std::shared_ptr<TimeDomain>& time_domain() const { return time_domain_; }  // null: a group without ports
  std::optional<int32_t> group_window_skip() const { return group_window_skip_; }  // empty: no inputs

  // Whether there are inputs, and none of them ever waits.
  bool IsAlwaysReady() const { return always_ready_; }

  // Of the run in progress or the next one.
  int64_t GetCurrentFrameNumber() const { return processed_count_ * group_window_skip_.value_or(1); }

  // The highest number in any window so far; -1: none.
  int64_t GetLatestReceivedFrameNumber() const { return latest_received_frame_number_; }

  bool IsWaitingOnSequencingFence() const;

  // What the sequencer waits for before it lets the group run.
  BlockingWork GetBlockingWork() const;

  NodeInputGroupHolderDebugState GetDebugState() const;

 private:
  struct Input {
    InputPort* port;
    RelFrameBundle* window;  // in common_input_frame_map_
  };

  void ArmSequencingFence();

  // The steps of Run.
  Status TakeWindows();
  Status Process(int64_t frame_number);
  Status ProcessEarly(const EarlyProcessingConfig& config);
  Status SendDrops(int64_t frame_number);
  void WarnAboutLaggingOutputs() const;
  void ReleaseWindows();

  const std::shared_ptr<Node> node_;
  const PortGroup& group_;
  ProcessingGraph* const graph_;
  const std::string name_;
  const std::string class_group_name_;
  std::shared_ptr<TimeDomain> time_domain_;
  std::optional<int32_t> group_window_skip_;
  int32_t max_nominal_offset_ = INT32_MIN;
  int32_t min_window_size_ = INT32_MAX;
  bool always_ready_ = false;
  std::atomic<bool> finalized_ = false;
  NodeInstanceSequencer* sequencer_ = nullptr;
  std::shared_ptr<SoftwareFence> sequencing_fence_;  // null without a sequencer

  // Written by the one thread that has set running_. The map keeps its entries from run to run, only emptied.
  std::atomic<bool> running_ = false;
  InputFrameMap common_input_frame_map_;
  std::vector<Input> inputs_;
  std::optional<int64_t> early_start_ns_;  // boot clock
  std::atomic<int64_t> processed_count_ = 0;
  std::atomic<int64_t> latest_received_frame_number_ = -1;

  std::atomic<bool> node_start_failed_ = false;
  std::atomic<int32_t> producer_ready_count_ = 0;  // connectors whose window is ready

  // Taken after a connector's lock; neither graph nor node is given work under it.
  mutable Mutex mutex_;
  bool signalled_ ABSL_GUARDED_BY(mutex_) = false;  // handed to the graph, and the run has not ended
  // The windows are complete and stay as they are, so reports may read them.
  bool in_process_ ABSL_GUARDED_BY(mutex_) = false;
  std::string_view last_ready_port_name_ ABSL_GUARDED_BY(mutex_);
  Status last_status_ ABSL_GUARDED_BY(mutex_);
  std::optional<Time> last_run_start_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
