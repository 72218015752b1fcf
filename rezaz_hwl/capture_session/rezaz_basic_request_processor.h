#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/camera_framework/process_block.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

// Hands each request of a RezazBasicCaptureSession, as it is, to the process block. Thread-safe.
class RezazBasicRequestProcessor : public zch::RequestProcessor {
 public:
  // The block gets the framework's configuration unchanged.
  status_t ConfigureStreams(zch::InternalStreamManager* internal_stream_manager,
                            const zch::StreamConfiguration& stream_config,
                            zch::StreamConfiguration* process_block_stream_config) override;
  // -EEXIST the second time.
  status_t SetProcessBlock(std::unique_ptr<zch::ProcessBlock>&& process_block) override;

  // -ENODEV without a process block.
  status_t ProcessRequest(const zch::CaptureRequest& request) override;
  // -ENOSYS.
  status_t ProcessRequests(const std::vector<zch::CaptureRequest>& requests) override;
  status_t Flush() override;
  void NotifyRepeatingRequestEnd(uint32_t frame_number) override {}

 private:
  SharedMutex process_block_lock_;  // held shared during calls into the block
  std::unique_ptr<zch::ProcessBlock> process_block_ ABSL_GUARDED_BY(process_block_lock_);
};

}  // namespace rezaz
