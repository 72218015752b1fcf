#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/fabric/frame/time_domain.h"
#include "rezaz/fabric/graph/framework_entry_point.h"
#include "rezaz/fabric/graph/multicam_info_hub.h"

namespace rezaz {

class Connector;
class ExternalTaskController;
class GraphRunner;
class InputPort;
class Node;
class NodeInputGroupHolder;
class NodeInstanceSequencer;
class NodeStarter;
class OutputPort;
class RequestOverrideTracker;
class SessionContext;
struct OrderingLogic;

// How long a graph and its runner wait before they take something for stuck.
struct GraphTimeouts {
  Duration node_start = Seconds(1);            // then the nodes that are still starting are named
  Duration node_stop = Seconds(3);             // then the nodes that are still stopping are named
  Duration watchdog_tick = Milliseconds(500);  // between two looks for progress
  Duration drain = Seconds(5);                 // of a graph that is being stopped; then the process ends
};

// A graph of nodes and connectors: assembled, finalised, then started and stopped by its runner, any number of times.
// Graph classes derive from it and build their nodes. Stop it before it is destroyed.
class ProcessingGraph : public Printable {
 public:
  // Nodes are started camera by camera, first those of camera_start_priority. With force_async_start, Start waits for
  // none of them.
  ProcessingGraph(std::shared_ptr<Allocator> graph_allocator,
                  std::shared_ptr<RequestOverrideTracker> request_override_tracker,  // may be null
                  std::vector<uint32_t> camera_start_priority, std::string_view name,
                  std::shared_ptr<ExternalTaskController> external_task_controller,  // null: starts nodes on own pool
                  bool force_async_start);
  ~ProcessingGraph() override;

  virtual std::string GetClassName() const = 0;
  std::string GetInstanceName() const override;
  std::string DebugStr() const override;

  // Assembly, until Finalize has succeeded. A connection that is refused changes nothing in the graph.
  virtual void AddNode(std::shared_ptr<Node> node);
  virtual Status Connect(OutputPort* output, InputPort* input);
  virtual Status MulticamConnect(OutputPort* output, InputPort* input, int32_t max_num_followers);
  // The sequencer that this group shares with the same group of the other nodes of its class; the graph owns it. Null
  // when sequencers are disabled.
  NodeInstanceSequencer* AddNodeInstanceSequencer(const Node* node, std::string_view group_name, OrderingLogic logic);
  // Lets the nodes resolve what they deferred and makes a holder for each port group. An error, such as a circle of
  // groups that wait for one another, names what is involved and leaves the graph being assembled.
  Status Finalize();

  // From Finalize on; they never change then, so any thread may read them.
  virtual const std::vector<std::shared_ptr<Node>>& GetNodes() const;
  virtual const std::vector<std::shared_ptr<Connector>>& GetEdges() const;
  virtual const std::vector<std::shared_ptr<NodeInputGroupHolder>>& GetInputGroupHolders() const;
  const StringMap<std::unique_ptr<NodeInstanceSequencer>>& GetNodeInstanceSequencers() const;
  const absl::flat_hash_set<uint32_t>& GetCameraIds() const;
  uint32_t GetHighestCameraId() const;  // UINT32_MAX without a camera

  // For graph classes to answer.
  virtual FrameworkEntryPoint* GetRequestInjector() { return nullptr; }
  virtual void OnCachedGraphReuse(SessionContext* session) {}  // a kept graph serves another session from now on
  virtual void RefreshCameraModels() {}                        // and is about to be used by it
  virtual bool AreNodeInstanceSequencersEnabled() const { return false; }

  // For nodes.
  MulticamInfoHub* GetMulticamInfoHub();  // null when sequencers are disabled
  const std::shared_ptr<RequestOverrideTracker>& request_override_tracker() const;
  // Tells the connectors of the time domain that only every n-th frame comes from that frame on.
  void UpdateFrameRate(const std::shared_ptr<TimeDomain>& time_domain, int32_t decimation_factor,
                       int64_t first_frame_number);

  // For holders, from any thread; passed on to the runner.
  virtual void OnNodeAndInputBecameReady(NodeInputGroupHolder* holder);
  virtual void OnNodeInputGroupEarlyProcessLimitReached(NodeInputGroupHolder* holder);

  // For the runner.
  void SetGraphRunner(std::shared_ptr<GraphRunner> runner);
  // Whether the graph can run: the error names unconnected inputs, or nodes without a group.
  Status Verify() const;
  // Returns when the nodes that start synchronously have started. Call Stop after an error too.
  Status Start();
  // Waits for the other nodes and logs those that failed. Nodes that take long are named, but not given up.
  void AwaitNodeStarts();
  // Turns queued frames up to the marks into drops, then tells the nodes.
  void Flush(const FlushMarks& marks);
  // Logs the outputs that did not send one frame for each that their node took.
  void AuditOutputPortProduction() const;
  // Stops all nodes, also when some fail, and forgets all frames.
  Status Stop();
  const GraphTimeouts& timeouts() const { return timeouts_; }

 protected:
  void set_timeouts(const GraphTimeouts& timeouts) { timeouts_ = timeouts; }  // while the graph is stopped

 private:
  void MakeHolders();
  std::vector<std::vector<Node*>> GetNodesInStartOrder() const;  // by camera; each node once
  void OnNodeStartFailed(const Node* node) const;

  const std::shared_ptr<Allocator> graph_allocator_;  // the nodes' allocators draw from it
  const std::string name_;
  const std::vector<uint32_t> camera_start_priority_;
  const std::shared_ptr<RequestOverrideTracker> request_override_tracker_;
  std::unique_ptr<NodeStarter> node_starter_;
  GraphTimeouts timeouts_;
  MulticamInfoHub multicam_info_hub_;
  std::shared_ptr<GraphRunner> graph_runner_;
  std::atomic<bool> finalized_ = false;

  Mutex mutex_;  // guards the other members below, too, until the graph is finalised
  std::vector<std::shared_ptr<Node>> nodes_;
  std::vector<std::shared_ptr<Connector>> edges_;
  std::vector<std::shared_ptr<NodeInputGroupHolder>> holders_;
  StringMap<std::unique_ptr<NodeInstanceSequencer>> sequencers_;  // by node class name, ":", group name
  std::map<uint32_t, std::vector<Node*>> nodes_by_camera_;
  absl::flat_hash_set<uint32_t> camera_ids_;
  absl::flat_hash_set<std::shared_ptr<Allocator>> node_allocators_;  // outlive the buffers that nodes hold
};

}  // namespace rezaz
