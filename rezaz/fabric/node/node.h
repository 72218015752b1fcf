// The base of every step that processes frames. rezaz/fabric/README.md shows the shortest useful node.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/profiling/node_input_group_key.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/fabric/frame/frame.h"
#include "rezaz/fabric/graph/scheduling_params.h"
#include "rezaz/fabric/ports/input_port.h"
#include "rezaz/fabric/ports/output_port.h"

namespace rezaz {

class Node;
class ProcessingGraph;

struct EarlyProcessingConfig {
  int32_t max_time_ms = 0;  // processing before the start may last this long
};

struct StartStopConfiguration {
  bool async_start = false;         // on the graph's start pool, beside other nodes
  bool should_start_first = false;  // in the first wave, where the graph has one
  // Runs ProcessInputEarly until the node has started. No node of this program asks for it yet.
  std::optional<EarlyProcessingConfig> allow_early_processing = std::nullopt;
};
std::ostream& operator<<(std::ostream& out, const StartStopConfiguration& configuration);

class ReadyObserver {
 public:
  virtual ~ReadyObserver() = default;

  // The node has started. Called on the thread that started it.
  virtual void OnNodeReady(Node* node) = 0;
};

// Ports that are processed together: a run takes one window from each input. They share one time domain: a
// connection that would bring in a second one is refused.
struct PortGroup {
  std::vector<InputPort*> input_ports;    // each once, in the order of declaration
  std::vector<OutputPort*> output_ports;  // each once, in the order of declaration
  SchedulingParams scheduling_hint;
  std::optional<uint8_t> metric;  // the session statistic that gets the group's processing times
};

// What a run works on: the windows of one group. A copy shares the frames.
struct InputFrameMap {
  explicit InputFrameMap(NodeInputGroupKey group_key)
      : input_group_name(group_key.group_name()), key(std::move(group_key)) {}

  std::string_view input_group_name;                             // lives as long as the key
  absl::flat_hash_map<const InputPort*, RelFrameBundle> frames;  // of every input of the group
  NodeInputGroupKey key;                                         // names the group in performance records
};

// Derived nodes own their ports, declare them in groups while they are built, and process one group at a time when all
// its inputs have their frames. Held by std::shared_ptr; callbacks from pools and fences hold weak_from_this().
class Node : public Printable, public std::enable_shared_from_this<Node> {
 public:
  enum class Platform : int32_t { kAp = 0 };

  ~Node() override;

  virtual std::string GetClassName() const = 0;

  // One run of one group, on a worker thread, never twice at the same time. An error ends the process: return one for
  // what cannot happen, and send drops for what can.
  virtual Status ProcessInput(const InputFrameMap& inputs);

  // Instead of ProcessInput until StartImpl has returned, for a node with allow_early_processing.
  virtual Status ProcessInputEarly(const InputFrameMap& inputs);

  // All connections and deferred values are known.
  virtual Status OnGraphFinalize() { return OkStatus(); }

  // What the graph should have ready before the first frame.
  virtual std::vector<AllocationSpec> GetAllocationSpecs(const Allocator* /*allocator*/) { return {}; }

  // Both come from other threads while frames are processed; Flush after the connectors were flushed.
  virtual void Flush(const FlushMarks& /*marks*/) {}
  virtual void DumpState(std::ostream& /*out*/) {}

  // True for a node that produces without inputs.
  virtual bool IsSourceNode() const { return false; }

  // Asked only while the graph stops: true lets a group whose inputs are all always ready go on running.
  virtual bool RequestsReadinessRecheck() const { return false; }

  virtual bool IsStarted() const { return started_; }
  virtual Platform GetPlatform() const { return Platform::kAp; }
  virtual const StartStopConfiguration& GetStartOptions() const { return start_options_; }
  std::string DebugStr() const override;
  std::string GetInstanceName() const override { return name_; }

  // The payload of the first frame in an input's window. Null: it was dropped or failed. On an asynchronous port it may
  // still be in work. The type is the port's; for an untyped port name it: GetInputPayload<Image>(port, inputs).
  template <typename T>
  static StatusOr<const T*> GetInputPayload(const InputPort& port, const InputFrameMap& inputs) {
    const StatusOr<const Frame*> frame = GetUsableFrame(port, inputs);
    if (!frame.ok()) return frame.status();
    if (*frame == nullptr) return nullptr;
    return (*frame)->GetPayload<T>();
  }
  template <typename T>
  static StatusOr<const T*> GetInputPayload(const TypedInputPort<T>& port, const InputFrameMap& inputs) {
    return GetInputPayload<T>(static_cast<const InputPort&>(port), inputs);
  }

  // The same, to keep or to pass on.
  template <typename T>
  static StatusOr<std::shared_ptr<T>> GetInputSharedPayload(const InputPort& port, const InputFrameMap& inputs) {
    const StatusOr<const Frame*> frame = GetUsableFrame(port, inputs);
    if (!frame.ok()) return frame.status();
    if (*frame == nullptr) return nullptr;
    return (*frame)->GetSharedPayload<T>();
  }
  template <typename T>
  static StatusOr<std::shared_ptr<T>> GetInputSharedPayload(const TypedInputPort<T>& port,
                                                            const InputFrameMap& inputs) {
    return GetInputSharedPayload<T>(static_cast<const InputPort&>(port), inputs);
  }

  // The same, once the payload is done. Null, too, when it fails or takes longer than the timeout. Only tests call it.
  template <typename T>
  StatusOr<std::shared_ptr<T>> WaitForInputFence(const TypedInputPort<T>& port, const InputFrameMap& inputs,
                                                 Duration timeout, bool log_on_timeout = false) const {
    StatusOr<std::shared_ptr<T>> payload = GetInputSharedPayload(port, inputs);
    if (payload.ok() && *payload != nullptr && !WaitForFirstFrame(port, inputs, timeout, log_on_timeout)) {
      return nullptr;
    }
    return payload;
  }

  // The first frame of an input's window, and the whole window. NotFound for a port of another group.
  static StatusOr<std::shared_ptr<Frame>> GetSingleFrame(const InputPort& port, const InputFrameMap& inputs);
  static StatusOr<const RelFrameBundle*> GetRelFrameBundle(const InputPort& port, const InputFrameMap& inputs);

  const std::shared_ptr<Allocator>& GetAllocator(int32_t index = 0) const;  // may be null
  const std::vector<std::shared_ptr<Allocator>>& allocators() const { return allocators_; }
  bool instance_parallelizable() const { return instance_parallelizable_; }
  CpaHandle performance_analyzer() const { return performance_analyzer_; }
  const std::map<std::string, PortGroup, std::less<>>& GetPortGroups() const { return port_groups_; }
  const std::vector<InputPort*>& input_ports() const { return input_ports_; }     // of all groups
  const std::vector<OutputPort*>& output_ports() const { return output_ports_; }  // of all groups

  // For a node that handles standby itself: windows that reach back or have slack let go of the frames that they hold,
  // so that the first runs after the standby do not work on stale ones.
  void FlushInputPortsForStandby();
  void FlushInputGroupForStandby(std::string_view group_name);

  // The rest of the public part is for the graph.

  // StartImpl, then tells the ready observers. Without any it fails unless that is allowed, but has started.
  Status Start(bool allow_no_ready_observers);

  // StopImpl. The node counts as stopped whatever that answers.
  Status Stop();

  bool IsAsyncStart() const;
  ProcessingGraph* graph() const { return graph_; }  // null: in none
  void SetGraph(ProcessingGraph* graph);             // also the parent of the name
  const std::vector<ReadyObserver*>& ready_observers() const { return ready_observers_; }
  void AddReadyObserver(ReadyObserver* observer) { ready_observers_.push_back(observer); }
  void SetPerformanceAnalyzer(CpaHandle analyzer);  // of the node and its ports

  // After each run: flushes the group for standby when its power-mode input says so.
  void HandleInputGroupPowerMode(const InputFrameMap& inputs);

 protected:
  // Groups of a node that is instance_parallelizable may run at the same time, each with its own scheduling.
  explicit Node(std::string_view name, bool instance_parallelizable = false, StartStopConfiguration start_options = {});
  Node(std::string_view name, bool instance_parallelizable, std::shared_ptr<Allocator> allocator,
       StartStopConfiguration start_options = {});

  virtual Status StartImpl() { return OkStatus(); }
  virtual Status StopImpl() { return OkStatus(); }

  // Declares a group called "group1", "group2", ..., or "empty_group" when it has no inputs.
  void AddInputGroup(const std::vector<InputPort*>& inputs, const std::vector<OutputPort*>& outputs,
                     const SchedulingParams& scheduling_hint = {}, std::optional<uint8_t> metric = std::nullopt);

  // Replaces a group of the same name. A port may be in several groups.
  void AddNamedInputGroup(std::string_view group_name, const std::vector<InputPort*>& inputs,
                          const std::vector<OutputPort*>& outputs, const SchedulingParams& scheduling_hint = {},
                          std::optional<uint8_t> metric = std::nullopt);

 private:
  friend class NodeRun;  // counts failures in failure_log_limiter_

  // The first frame of the window; null when it is a drop or has failed.
  static StatusOr<const Frame*> GetUsableFrame(const InputPort& port, const InputFrameMap& inputs);

  // Whether the first frame of the window, which must be there, was done without error in time.
  bool WaitForFirstFrame(const InputPort& port, const InputFrameMap& inputs, Duration timeout,
                         bool log_on_timeout) const;

  const std::string name_;
  const bool instance_parallelizable_;
  const StartStopConfiguration start_options_;
  const std::vector<std::shared_ptr<Allocator>> allocators_;

  // Written while the graph is built, then read without a lock.
  std::map<std::string, PortGroup, std::less<>> port_groups_;
  std::vector<InputPort*> input_ports_;
  std::vector<OutputPort*> output_ports_;
  StringMap<InputPort*> dpm_ports_;  // the power-mode input of each group that has one
  std::vector<ReadyObserver*> ready_observers_;
  CpaHandle performance_analyzer_;
  ProcessingGraph* graph_ = nullptr;

  std::atomic<bool> started_ = false;
  mutable LogRateLimiter failure_log_limiter_{/*period_seconds=*/1};
};

}  // namespace rezaz
