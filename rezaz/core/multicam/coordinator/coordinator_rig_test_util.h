// The coordinator of a logical camera without a graph. The rig stands for the physical cameras, which answer each
// request with its own settings, and for the session that gets the results.
//
//   CoordinatorRig rig;
//   ASSERT_OK(rig.Run({.zoom = 3}));
//   EXPECT_EQ(rig.cameras, (std::vector<uint32_t>{2, 4}));
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "rezaz/controllers/multicam/test_support/selection_session.h"
#include "rezaz/core/multicam/coordinator/request_splitter.h"
#include "rezaz/core/multicam/coordinator/result_merger.h"

namespace rezaz {

// The wide 2, by default, with the ultra-wide 3 and the tele 4.
LogicalCamera DescribeRearCamera(const SelectionPhone& phone);

class CoordinatorRig : public ForwardingSessionContext {
 public:
  static constexpr int32_t kStream = 0;      // of the logical camera
  static constexpr int32_t kTeleStream = 1;  // of its camera 4 alone

  // Of its camera 2, only `with_group`. Frames of the first one come back.
  static constexpr int32_t kWideInput = 2, kWideStream = 3;

  // The wide 2 and the tele 4 have subgraphs. The ultra-wide 3 may be chosen, but has none. `with_group`: their own
  // streams form a group of which several may deliver.
  explicit CoordinatorRig(bool with_group = false);

  struct Request {
    absl::flat_hash_set<int32_t> streams = {kStream};
    std::function<void(CameraMetadata&)> change_settings = nullptr;
    std::function<void(CameraMetadata&)> change_result = nullptr;  // of the lead
  };

  // One request, until its results are there.
  Status Run(float zoom_ratio, const Request& request);
  Status Run(float zoom_ratio) { return Run(zoom_ratio, {}); }

  // Of the latest request.
  std::vector<uint32_t> cameras;  // those that got a request, the lead first
  int shutters = 0, results = 0;
  std::vector<int32_t> images;                   // their streams, first those that end without one
  std::shared_ptr<const CameraMetadata> result;  // null: lost
  PhysicalMetadata physical_results;

 private:
  Status OnShutterNotify(uint32_t, const ShutterInfo& shutter, const CameraId&) override;
  Status OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata, uint32_t, const CameraId&, uint32_t,
                             const PhysicalMetadata& physical_metadata) override;
  Status OnImageFrameDone(std::vector<int32_t>, int32_t, uint32_t, std::optional<int64_t>) override;
  void OnFrameError(uint32_t, uint32_t, const std::vector<StreamGroupState>&, bool) override {}

  const std::shared_ptr<SelectionPhone> phone_ = std::make_shared<SelectionPhone>();
  SelectionSession selection_;
  const std::shared_ptr<InternalStreamManager> streams_ = std::make_shared<InternalStreamManager>();
  const std::shared_ptr<CameraMetadata> default_settings_;
  const LogicalCamera logical_;
  GraphConfiguration configuration_;
  std::optional<RequestSplitter> splitter_;
  std::optional<ResultMerger> merger_;
  uint32_t frame_number_ = 0;
};

}  // namespace rezaz
