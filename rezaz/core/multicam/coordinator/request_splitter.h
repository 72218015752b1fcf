// Makes the requests of the physical cameras from one of the logical camera. Lives for one run of the graph, with the
// context that chooses the cameras. Not thread-safe.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "rezaz/controllers/multicam/selection/multicam_context.h"
#include "rezaz/core/data_types/graph_request.h"
#include "rezaz/core/multicam/coordinator/camera_scheduler.h"
#include "rezaz/core/multicam/coordinator/result_merger.h"
#include "rezaz/core/multicam/coordinator/zoom_curve_sampler.h"
#include "rezaz/fabric/graph/graph_configuration.h"

namespace rezaz {

// A request that has been found sound, with settings that have a crop and no senseless zoom ratio.
struct CheckedRequest {
  int64_t index = 0;
  GraphRequestParam param;  // with the stream ids that the graph was built with
  MulticamContextRequest selection;
};

struct SplitRequest {
  RequestPlan plan;
  std::vector<GraphRequestParam> physical_requests;  // one for each turn
  ResultMerger::Expectation expectation;
  std::vector<int32_t> unserved_streams;  // of cameras that do not stream
};

class RequestSplitter {
 public:
  // All but the context outlive it; the sampler may be null.
  RequestSplitter(const LogicalCamera& logical, const GraphConfiguration& configuration,
                  const InternalStreamManager& streams, std::unique_ptr<MulticamContext> context,
                  ZoomCurveSampler* zoom_curve_sampler, uint32_t session_index);

  // All that can be wrong with a request is found here; a refused one changes nothing. Split must follow.
  StatusOr<CheckedRequest> Check(GraphRequestParam param, uint64_t device_state);
  SplitRequest Split(const CheckedRequest& request);

  MulticamContext& context() { return *context_; }

 private:
  Status CheckStreams(CheckedRequest& request) const;
  void SettleSettings(CheckedRequest& request);
  MulticamConsolidatedResult ChooseCameras(const MulticamContextRequest& selection);
  std::set<int32_t> RemapStreamGroups(const CheckedRequest& request, const RequestPlan& plan) const;
  void ShareOutStreams(const std::set<int32_t>& streams, SplitRequest& split) const;
  bool SuppressesStabilisation(const CameraTurn& turn, const RequestPlan& plan);

  const LogicalCamera& logical_;
  const GraphConfiguration& configuration_;
  const InternalStreamManager& streams_;
  const std::unique_ptr<MulticamContext> context_;
  ZoomCurveSampler* const zoom_curve_sampler_;
  const int32_t ois_suppression_camera_id_;
  const int32_t ois_suppression_frame_count_;
  const bool concurrent_multi_resolution_enabled_;  // several streams of a group may deliver for one frame

  CameraScheduler scheduler_;
  int64_t realtime_request_count_ = 0;
  std::shared_ptr<const CameraMetadata> latest_request_settings_;
  MulticamConsolidatedResult last_decision_;
  std::map<CameraId, int32_t> ois_suppression_countdowns_;
};

}  // namespace rezaz
