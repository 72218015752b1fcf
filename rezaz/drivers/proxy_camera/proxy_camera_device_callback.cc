#include "rezaz/drivers/proxy_camera/proxy_camera_device_callback.h"

#include <fmt/format.h>

#include <map>
#include <string>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_metadata_utils.h"

namespace rezaz {
namespace {

using aidl::com::vorivu::orlex::camera::connectivity::hal::device::ErrorCode;
using aidl::com::vorivu::orlex::camera::connectivity::hal::device::ErrorMsg;
using aidl::com::vorivu::orlex::camera::connectivity::hal::device::NotifyMsgTag;

std::string ToString(ErrorCode code) {
  switch (code) {
    case ErrorCode::ERROR_DEVICE: return "ERROR_DEVICE";
    case ErrorCode::ERROR_REQUEST: return "ERROR_REQUEST";
    case ErrorCode::ERROR_RESULT: return "ERROR_RESULT";
    case ErrorCode::ERROR_BUFFER: return "ERROR_BUFFER";
  }
  return std::to_string(EnumToValue(code));
}

std::string ToString(const ErrorMsg& error) {
  return fmt::format("ErrorMsg{{frameNumber: {}, errorStreamId: {}, errorCode: {}}}", error.frameNumber,
                     error.errorStreamId, ToString(error.errorCode));
}

}  // namespace

std::shared_ptr<ProxyCameraContext> ProxyCameraDeviceCallback::GetContext() const {
  auto context = context_.lock();
  // As at each close with frames under way.
  if (context == nullptr) LOG_EVERY_N_SEC(INFO, 1) << "ProxyCameraContext has already been destructed";
  return context;
}

ndk::ScopedAStatus ProxyCameraDeviceCallback::notify(const std::vector<NotifyMsg>& messages) {
  const auto context = GetContext();
  if (context == nullptr) return ndk::ScopedAStatus::ok();
  for (const NotifyMsg& message : messages) {
    if (message.getTag() != NotifyMsgTag::error) continue;
    const ErrorMsg& error = message.get<NotifyMsgTag::error>();
    const Status status = context->HandleError(error.frameNumber, ToString(error));
    if (!status.ok()) LOG_EVERY_N_SEC(WARNING, 1) << "Unable to handle frame drop " << status;
  }
  return ndk::ScopedAStatus::ok();
}

ndk::ScopedAStatus ProxyCameraDeviceCallback::processCaptureResult(const std::vector<CaptureResult>& results) {
  const auto context = GetContext();
  if (context == nullptr) return ndk::ScopedAStatus::ok();
  for (const CaptureResult& result : results) {
    if (result.outputBuffers.empty()) continue;
    std::map<int32_t, int32_t> buffers_by_stream;
    for (const auto& buffer : result.outputBuffers) ++buffers_by_stream[buffer.streamId];
    const StatusOr<std::shared_ptr<const CameraMetadata>> metadata = DeserializeMetadata(result.result.metadata);
    for (const auto& [stream_id, num_buffers] : buffers_by_stream) {
      const Status status = context->HandleCaptureResult(result.frameNumber, metadata, num_buffers);
      if (!status.ok()) LOG_EVERY_N_SEC(WARNING, 1) << "Unable to handle capture result " << status;
    }
  }
  return ndk::ScopedAStatus::ok();
}

}  // namespace rezaz
