#include "rezaz_hwl/capture_session/rezaz_basic_capture_session.h"

#include <cerrno>
#include <string>
#include <utility>

#include "platform/camera_framework/hwl_library.h"
#include "platform/camera_framework/realtime_process_block.h"
#include "platform/camera_framework/session_dispatch.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_hwl/streams/configuration_conversions.h"

namespace rezaz {
namespace {

// The framework's processor, seen in traces.
class RezazBasicResultProcessor : public zch::DispatchingResultProcessor {
 public:
  using DispatchingResultProcessor::DispatchingResultProcessor;

  status_t AddPendingRequest(const zch::ProcessBlockRequest& block_request,
                             const zch::CaptureRequest& request) override {
    PerfTrace trace(0, "AddPendingRequest");
    return DispatchingResultProcessor::AddPendingRequest(block_request, request);
  }

  void ProcessResult(zch::ProcessBlockResult result) override {
    PerfTrace trace(0, "ProcessResult");
    DispatchingResultProcessor::ProcessResult(std::move(result));
  }

  void Notify(const zch::ProcessBlockNotifyMessage& message) override {
    PerfTrace trace(0, "Notify");
    DispatchingResultProcessor::Notify(message);
  }

  void NotifyOverridePendingBuffer(uint32_t frame_number, const std::vector<zch::StreamGroupState>& groups) override {
    PerfTrace trace(0, "NotifyOverridePendingBuffer");
    DispatchingResultProcessor::NotifyOverridePendingBuffer(frame_number, groups);
  }

  status_t FlushPendingRequests() override {
    PerfTrace trace(0, "FlushPendingRequests");
    return DispatchingResultProcessor::FlushPendingRequests();
  }
};

class RezazCaptureSessionFactory : public zch::CaptureSessionFactory {
 public:
  bool IsStreamConfigurationSupported(zch::CameraDeviceSessionHwl* device_session_hwl,
                                      const zch::StreamConfiguration& stream_config) override {
    return RezazBasicCaptureSession::IsStreamConfigurationSupported(device_session_hwl, stream_config);
  }

  std::unique_ptr<zch::CaptureSession> CreateSession(
      zch::CameraDeviceSessionHwl* device_session_hwl, const zch::StreamConfiguration& stream_config,
      zch::ProcessCaptureResultFunc process_capture_result, zch::NotifyFunc notify, zch::SessionCallbacks,
      zch::NotifyOverridePendingBufferFunc notify_override_pending_buffer,
      std::vector<zch::HalStream>* hal_configured_streams, zch::CameraBufferAllocatorHwl* allocator_hwl) override {
    return RezazBasicCaptureSession::Create(*device_session_hwl, stream_config, std::move(process_capture_result),
                                            std::move(notify), std::move(notify_override_pending_buffer),
                                            hal_configured_streams, allocator_hwl);
  }
};

}  // namespace

bool RezazBasicCaptureSession::IsStreamConfigurationSupported(zch::CameraDeviceSessionHwl* device_session_hwl,
                                                              const zch::StreamConfiguration& stream_config) {
  PerfTrace trace(0, "IsStreamConfigurationSupported");
  if (device_session_hwl == nullptr) {
    LOG(ERROR) << "device_session_hwl is nullptr";
    return false;
  }
  if (device_session_hwl->GetPhysicalCameraIds().empty()) {
    LOG(INFO) << "RezazBasicCaptureSession only support logical camera";
    return false;
  }
  if (stream_config.operation_mode == zch::StreamConfigurationMode::kConstrainedHighSpeed) {
    LOG(INFO) << "RezazBasicCaptureSession doesn't support HFR";
    return false;
  }
  // Whose last batch is complete only when the framework says that no more requests come.
  const auto batch_size = GetSessionParameter<int32_t>(stream_config, rezaz_vendor_tags::kHfrRawBatchSize);
  if (!batch_size.empty() && batch_size[0] >= 1) {
    LOG(INFO) << "RezazBasicCaptureSession doesn't support HFR RAW streaming";
    return false;
  }
  LOG(INFO) << "RezazBasicCaptureSession supports the stream config";
  return true;
}

std::unique_ptr<RezazBasicCaptureSession> RezazBasicCaptureSession::Create(
    zch::CameraDeviceSessionHwl& device_session_hwl, const zch::StreamConfiguration& stream_config,
    zch::ProcessCaptureResultFunc process_capture_result, zch::NotifyFunc notify,
    zch::NotifyOverridePendingBufferFunc notify_override_pending_buffer,
    std::vector<zch::HalStream>* hal_configured_streams, zch::CameraBufferAllocatorHwl* allocator_hwl) {
  PerfTrace trace(0, "Create");
  auto session = std::make_unique<RezazBasicCaptureSession>(device_session_hwl, allocator_hwl);
  status_t status = zch::CreateSessionDispatcher(device_session_hwl, stream_config, std::move(process_capture_result),
                                                 std::move(notify), std::move(notify_override_pending_buffer),
                                                 &session->result_dispatcher_);
  if (status == OK) status = session->Initialize(stream_config, hal_configured_streams);
  if (status != OK) {
    LOG(ERROR) << "Initializing RezazBasicCaptureSession failed: " << ErrorText(status) << " (" << status << ").";
    return nullptr;
  }
  LOG(INFO) << "RezazBasicCaptureSession created";
  return session;
}

RezazBasicCaptureSession::RezazBasicCaptureSession(zch::CameraDeviceSessionHwl& device_session_hwl,
                                                   zch::CameraBufferAllocatorHwl* allocator_hwl)
    : device_session_hwl_(device_session_hwl),
      hwl_buffer_allocator_(zch::HwlBufferAllocator::Create(allocator_hwl)),
      internal_stream_manager_(zch::InternalStreamManager::Create(hwl_buffer_allocator_.get())) {}

RezazBasicCaptureSession::~RezazBasicCaptureSession() { device_session_hwl_.DestroyPipelines(); }

status_t RezazBasicCaptureSession::Initialize(const zch::StreamConfiguration& stream_config,
                                              std::vector<zch::HalStream>* hal_configured_streams) {
  PerfTrace trace(0, "Initialize");
  // The chain is connected first: from its configuration on, a pipeline may report to the block until it is destroyed,
  // also when a later step fails.
  auto owned_block = std::make_unique<zch::RealtimeProcessBlock>(device_session_hwl_);
  zch::ProcessBlock& block = *owned_block;
  status_t status = block.SetResultProcessor(std::make_unique<RezazBasicResultProcessor>(*result_dispatcher_));
  if (status == OK) status = request_processor_.SetProcessBlock(std::move(owned_block));
  if (status != OK) return Refuse(status, "ConnectProcessChain failed.");

  status = ConfigureStreams(stream_config, block);
  if (status != OK) return Refuse(status, "ConfigureStreams failed.");
  status = BuildPipelines(block, hal_configured_streams);
  return status == OK ? OK : Refuse(status, "BuildPipelines failed.");
}

status_t RezazBasicCaptureSession::ConfigureStreams(const zch::StreamConfiguration& stream_config,
                                                    zch::ProcessBlock& process_block) {
  PerfTrace trace(0, "ConfigureStreams");
  zch::StreamConfiguration block_config;
  status_t status = request_processor_.ConfigureStreams(internal_stream_manager_.get(), stream_config, &block_config);
  if (status != OK) return Refuse(status, "Configuring stream for request processor failed.");
  status = process_block.ConfigureStreams(block_config, stream_config);
  return status == OK ? OK : Refuse(status, "Configuring stream for process block failed.");
}

status_t RezazBasicCaptureSession::BuildPipelines(zch::ProcessBlock& process_block,
                                                  std::vector<zch::HalStream>* hal_configured_streams) {
  PerfTrace trace(0, "BuildPipelines");
  if (hal_configured_streams == nullptr) {
    LOG(ERROR) << "process_block " << &process_block << " or hal_configured_streams " << hal_configured_streams
               << " is nullptr";
    return -EINVAL;
  }
  status_t status = device_session_hwl_.BuildPipelines();
  if (status != OK) return Refuse(status, StrCat("Building pipelines failed: ", ErrorText(status)));
  status = process_block.GetConfiguredHalStreams(hal_configured_streams);
  return status == OK ? OK : Refuse(status, StrCat("Getting HAL streams failed: ", ErrorText(status)));
}

status_t RezazBasicCaptureSession::ProcessRequest(const zch::CaptureRequest& request) {
  return zch::SubmitAsPending(*result_dispatcher_, {&request, 1},
                              [&] { return request_processor_.ProcessRequest(request); });
}

status_t RezazBasicCaptureSession::ProcessRequests(const std::vector<zch::CaptureRequest>&) { return -ENOSYS; }

status_t RezazBasicCaptureSession::Flush() {
  const status_t status = request_processor_.Flush();
  result_dispatcher_->Drain();
  return status;
}

}  // namespace rezaz

android::vorivu_camera_hal::CaptureSessionFactory* GetCaptureSessionFactory() {
  return std::make_unique<rezaz::RezazCaptureSessionFactory>().release();
}
