// What all builders of one camera's nodes work with: the decisions, the graph, and the signals that join their nodes.
// Lives while the graph is built, on that thread.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/scheduling/scheduling_configuration.h"
#include "rezaz/core/data_types/dump_input.h"
#include "rezaz/core/sensor/sensor_node_view.h"
#include "rezaz/core/subgraphs/camera_signals.h"
#include "rezaz/core/subgraphs/isp_stages.h"
#include "rezaz/core/subgraphs/parsed_stream_info.h"
#include "rezaz/core/subgraphs/subgraph_config.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {

class MulticamSubgraphConnections;

// The outputs whose tags make up a request's results.
struct MetadataSources {
  struct BestEffort {
    int32_t delay;  // windows by which it may lag
    OutputProxy output;
  };

  // A disabled output is left out.
  void AddEarly(const OutputProxy& output);
  void AddFinal(const OutputProxy& output);

  bool partial_results_enabled = false;  // without them the early tags come with the final result
  std::vector<OutputProxy> early;
  std::vector<OutputProxy> final;
  std::vector<BestEffort> best_effort;
  std::vector<DeferredPort*> deferred;  // final ones, of nodes that serve several cameras and are made last
};

// The outputs on which nodes tell the data dump of a frame:
//
//   build.dumps.Add(DumpInput::kFaceDetection, node->dump_data());
struct DumpSources {
  // A disabled output is left out.
  void Add(DumpInput input, const OutputProxy& output);

  std::vector<std::pair<DumpInput, OutputProxy>> outputs;
};

struct RecyclerOptions {
  bool clear_proxy_option = false;
  int32_t preallocation_count = 0;
  Duration cache_time_to_live = InfiniteDuration();
  float max_fps = 1;
  std::shared_ptr<Allocator> parent = nullptr;  // null: the graph's
};

struct SubgraphBuildContext {
  std::string Name(std::string_view suffix) const { return name_prefix + std::string(suffix); }

  // Puts a node that was just made into the graph, or passes on why it was not made.
  template <typename N>
  StatusOr<N*> Add(StatusOr<std::shared_ptr<N>> made) {
    if (!made.ok()) return made.status();
    graph.AddNode(*made);
    return made->get();
  }

  // An allocator for the buffers of one node, which keeps that many for reuse.
  StatusOr<std::shared_ptr<Allocator>> MakeRecycler(std::string_view suffix, int32_t items,
                                                    const RecyclerOptions& options = {}) const;

  // For the images of a hardware block: what the model says of them, at the session's frame rate.
  RecyclerOptions GetRecyclerOptions(ControllerId block) const;

  BufferSecurity security() const { return config.secure ? BufferSecurity::kSecure : BufferSecurity::kNonSecure; }
  const rezaz_api::SensorModeInfo& sensor_mode() const { return *sensor->sensor_mode; }

  // The size of the raw image as the statistics and the image pipe see it.
  Size binned_sensor_size() const;

  // Whether the nodes on a frame's critical path run at realtime priority.
  bool low_rate() const { return fps_range.max <= 30 && scheduling_flags.require_critical_nodes_realtime_priority; }

  ProcessingGraph& graph;
  const DeviceContext& device_context;
  const GraphConfiguration& graph_configuration;
  const SubgraphConfig& config;
  const ParsedStreamInfo& streams;
  const IspStages& stages;
  const std::string name_prefix;
  const CameraId camera_id;
  rezaz_api::Range<float> fps_range;

  std::optional<CameraId> logical_camera_id = {};           // of a session that was opened on a logical camera
  MulticamSubgraphConnections* multicam_routing = nullptr;  // null: nothing goes between cameras
  int32_t batch_size = 1;
  SchedulingFlags scheduling_flags = {};
  std::shared_ptr<Allocator> graph_allocator = {};
  std::shared_ptr<Allocator> statistics_allocator = {};
  std::shared_ptr<SensorNodeView> sensor = {};

  CameraSignals signals = CameraSignals();
  MetadataSources metadata = {};
  DumpSources dumps = {};

  // What delivers each stream so far. A node that changes a stream's picture takes the entry as its input, and puts its
  // own output in its place.
  std::map<int32_t, OutputProxy> stream_outputs = {};
};

// Rows of a wiring table: {node->input(), signals.something} and {signals.something, node->output()}.
struct Consumer {
  InputProxy input;
  DeferredPort& signal;
};
struct Producer {
  DeferredPort& signal;
  OutputProxy output;
};
void Consume(std::initializer_list<Consumer> rows);
void Produce(std::initializer_list<Producer> rows);

inline void Connect(const InputProxy& input, const OutputProxy& output) { PortProxy::ConnectOrDie(input, output); }

}  // namespace rezaz
