// A graph for bringing up a sensor: the least that gives RAW10 and YUV pictures of one camera. It has no statistics, so
// automatic exposure and white balance stay where they start; requests set the exposure by hand.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/core/data_types/scaler_request.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {

class RetimingNode;

//   3A request ─> parsing ─> ae, awb ─> sensor ─> camera_interface ─┬─> the RAW10 stream
//                                                                   └─> raw_preprocessor ─> raw_to_yuv ─> scaler ─> YUV
class TestSensorGraph : public ProcessingGraph {
 public:
  struct Params {
    std::string graph_name;
    SessionContext* session_context = nullptr;
    GraphConfiguration graph_configuration;
    std::optional<int32_t> raw_stream_id = {};
    std::vector<ScalerOutputSpec> yuv_outputs = {};
    Size max_stream_size = {};  // the largest width and the largest height
  };
  using Maker = std::function<StatusOr<std::shared_ptr<ProcessingGraph>>()>;

  // Refuses several cameras, other formats, and a RAW10 stream beside a second one or a larger stream. Each call of the
  // maker gives a new graph, finalised.
  static StatusOr<Maker> Make(std::string graph_name, SessionContext* session_context);

  TestSensorGraph(std::string_view name, std::shared_ptr<Allocator> graph_allocator);

  std::string GetClassName() const override { return "TestSensorGraph"; }
  FrameworkEntryPoint* GetRequestInjector() override;

 private:
  static StatusOr<std::shared_ptr<ProcessingGraph>> MakeFactory(const Params& params);

  std::shared_ptr<RetimingNode> retiming_node_;
};

}  // namespace rezaz
