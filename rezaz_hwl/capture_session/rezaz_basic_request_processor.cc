#include "rezaz_hwl/capture_session/rezaz_basic_request_processor.h"

#include <cerrno>
#include <utility>

#include "rezaz/api/trace/trace.h"

namespace rezaz {

status_t RezazBasicRequestProcessor::ConfigureStreams(zch::InternalStreamManager*,
                                                      const zch::StreamConfiguration& stream_config,
                                                      zch::StreamConfiguration* process_block_stream_config) {
  PerfTrace trace(0, "ConfigureStreams");
  if (process_block_stream_config == nullptr) return Refuse(-EINVAL, "process_block_stream_config is nullptr");
  *process_block_stream_config = zch::CloneStreamConfiguration(stream_config);
  return OK;
}

status_t RezazBasicRequestProcessor::SetProcessBlock(std::unique_ptr<zch::ProcessBlock>&& process_block) {
  PerfTrace trace(0, "SetProcessBlock");
  if (process_block == nullptr) return Refuse(-EINVAL, "process_block is nullptr");
  MutexLock lock(process_block_lock_);
  if (process_block_ != nullptr) return Refuse(-EEXIST, "Process block already configured");
  process_block_ = std::move(process_block);
  return OK;
}

status_t RezazBasicRequestProcessor::ProcessRequest(const zch::CaptureRequest& request) {
  PerfTrace trace(0, "ProcessRequest");
  ReaderLock lock(process_block_lock_);
  if (process_block_ == nullptr) return Refuse(-ENODEV, " Process block not configured yet");
  return process_block_->ProcessRequest({.request = zch::CloneCaptureRequest(request)}, request);
}

status_t RezazBasicRequestProcessor::ProcessRequests(const std::vector<zch::CaptureRequest>&) { return -ENOSYS; }

status_t RezazBasicRequestProcessor::Flush() {
  PerfTrace trace(0, "Flush");
  ReaderLock lock(process_block_lock_);
  return process_block_ != nullptr ? process_block_->Flush() : OK;
}

}  // namespace rezaz
