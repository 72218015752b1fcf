// A camera of the tablet from its sensor to the first YUV image: the real nodes, controllers and drivers on the
// simulated machine. The test stands in for the 3A nodes and the framework.
#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <semaphore>
#include <thread>
#include <vector>

#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/core/fe/test_support/front_end_inputs.h"
#include "rezaz/fabric/test_support/manual_graph.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {

class Tablet : public SimulatedMachine {
 public:
  Tablet();

  const DeviceContext& device() const { return *device_; }
  bool IsAnyBlockPowered() const;

 private:
  const std::unique_ptr<DeviceContext> device_;
};

// Runs every ready group at once, since the nodes wait for each other.
class ThreadedGraph : public ManualGraph {
 public:
  ThreadedGraph();
  void Join();  // lets the runs end, and starts no more
  void OnNodeAndInputBecameReady(NodeInputGroupHolder* holder) override;

 private:
  std::counting_semaphore<> ready_{0};
  std::vector<std::jthread> threads_;
};

class StreamingCamera {
 public:
  struct Options {
    CameraPosition position = CameraPosition::kRear;
    Size size = {640, 360};
    bool pyramids = false;
    bool measure = true;  // else the levels are 0
  };

  struct Request {
    double exposure_ms = 4;
    std::optional<PowerMode> mode = {};  // else Normal, where the camera is not in that
    std::shared_ptr<const CameraMetadata> settings = MakeFrontEndSettings();
    bool exposure_lost = false;
  };

  // Mean levels, of all but the YUV image above black; empty for a drop.
  struct Result {
    bool has_pictures() const { return raw && processed && luma; }
    bool complete() const { return has_pictures() && statistics; }

    double exposure_ms = 0;
    std::optional<double> raw;
    std::optional<double> processed;
    std::optional<double> statistics;
    std::optional<double> luma;
    Size raw_size;
  };

  StreamingCamera(const Tablet& tablet, const Options& options);
  ~StreamingCamera();  // flushes, and goes through standby

  int64_t Send(const Request& request);  // its frame number
  Result Wait(int64_t frame_number);     // fatal when it does not come
  Result Take(const Request& request) { return Wait(Send(request)); }
  void Flush();

  Size sensor_size() const { return sensor_size_; }
  StreamAllocator& raw_stream() { return *raw_stream_; }

 private:
  class ResultNode;

  ThreadedGraph graph_;
  const std::shared_ptr<TimeDomain> domain_;
  Size sensor_size_;
  std::shared_ptr<StreamAllocator> raw_stream_;
  std::shared_ptr<ResultNode> results_;
  std::vector<InputFeed> feeds_;
  std::map<const InputPort*, OutputPort*> sources_;
  Request request_;  // that is being sent
  PowerMode mode_ = PowerMode::kStandby;
  int64_t next_frame_ = 0;
};

}  // namespace rezaz
