#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "platform/camera_framework/process_block.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/murlane/mur_node_wrapper.h"
#include "rezaz_hwl/snapshot/snapshot_output.h"
#include "rezaz_hwl/snapshot/zsl_frame_selection.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

// Takes still pictures without shutter lag: a request brings recent frames of the running camera as input buffers, and
// its outputs are made from the newest that fits it. The framework gets the block through
// GetSnapshotProcessBlockFactory(). Requests are served in their order on the block's own thread, and each ends with a
// shutter and one result, or with a result error alone. Thread-safe.
class SnapshotProcessBlock : public zch::ProcessBlock {
 public:
  // The destructor finishes the requests that were accepted.
  SnapshotProcessBlock(uint32_t camera_id, const zch::HalCameraMetadata& characteristics);

  // Both give -EEXIST the second time.
  status_t ConfigureStreams(const zch::StreamConfiguration& block_config,
                            const zch::StreamConfiguration& overall_config) override;
  status_t SetResultProcessor(std::unique_ptr<zch::ResultProcessor>&& processor) override;
  // The block has no streams of its own.
  status_t GetConfiguredHalStreams(std::vector<zch::HalStream>* hal_streams) const override;

  // -EINVAL when no input frame fits; -ENODEV before the block is configured and has its result processor.
  status_t ProcessRequest(zch::ProcessBlockRequest block_request, const zch::CaptureRequest& request) override;
  // -ENOSYS.
  status_t ProcessRequests(std::vector<zch::ProcessBlockRequest> block_requests,
                           const std::vector<zch::CaptureRequest>& requests) override;
  // Neither cancels nor awaits a picture.
  status_t Flush() override;
  void NotifyRepeatingRequestEnd(uint32_t frame_number) override {}

 private:
  void InitializeMurNode();
  void RunSnapshotProcess(zch::CaptureRequest request, const ZslFrame& frame);

  const uint32_t camera_id_;
  const uint32_t partial_result_count_;
  const bool flash_available_;

  // Guards the setting of the next two. Each is set once, before any request is accepted, so the pool reads them
  // freely.
  Mutex setup_mutex_;
  std::optional<StreamTable> streams_;
  std::unique_ptr<zch::ResultProcessor> result_processor_;

  std::unique_ptr<MurNodeWrapper> mur_node_;  // of the pool's thread; null unless the camera denoises in software
  ThreadPool pool_{1, "SnapProcessPool"};     // its tasks use all the above, so it goes first
};

}  // namespace rezaz
