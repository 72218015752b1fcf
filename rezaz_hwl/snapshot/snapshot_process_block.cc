/*
 * Answers snapshot requests by picking one of the frames offered with the request and making the
 * outputs from it in a task on pool_. The block takes its streams and its result processor once
 * each, in either order, and refuses requests until both are there. ProcessRequest() checks,
 * registers the request with the result processor and schedules the work; RunSnapshotProcess()
 * then generates the outputs and reports through the same processor. Failures up to scheduling are
 * returned to the caller, later ones are sent as a message.
 */
#include "rezaz_hwl/snapshot/snapshot_process_block.h"

#include <algorithm>
#include <cerrno>
#include <span>
#include <string>
#include <utility>

#include "platform/camera_framework/hal_utils.h"
#include "platform/camera_framework/hwl_library.h"
#include "platform/camera_framework/session_dispatch.h"
#include "platform/camera_framework/vendor_tag_manager.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

constexpr MurNodeType kNodeType = MurNodeType::kSnapshotEspNode;

bool IsSet(const zch::HalCameraMetadata& characteristics, uint32_t tag) {
  const std::span<const uint8_t> values = characteristics.Get<uint8_t>(tag);
  return !values.empty() && values[0] == 1;
}

template <typename T>
void CopyTag(uint32_t tag, const zch::HalCameraMetadata& from, zch::HalCameraMetadata& to) {
  const std::span<const T> values = from.Get<T>(tag);
  // An absent tag leaves the result's own value alone, and a failed write costs only that tag, not
  // the result.
  if (!values.empty() && to.Set(tag, values) != OK) LOG(WARNING) << "The result lacks the request's tag " << tag;
}

// The metadata belongs to the input frame, while the JPEG settings belong to the request, so they
// have to be carried over.
void CopyJpegSettings(const zch::HalCameraMetadata& settings, zch::HalCameraMetadata& result) {
  CopyTag<double>(ANDROID_JPEG_GPS_COORDINATES, settings, result);
  CopyTag<uint8_t>(ANDROID_JPEG_GPS_PROCESSING_METHOD, settings, result);
  CopyTag<int64_t>(ANDROID_JPEG_GPS_TIMESTAMP, settings, result);
  CopyTag<int32_t>(ANDROID_JPEG_ORIENTATION, settings, result);
  CopyTag<uint8_t>(ANDROID_JPEG_QUALITY, settings, result);
  CopyTag<uint8_t>(ANDROID_JPEG_THUMBNAIL_QUALITY, settings, result);
  CopyTag<int32_t>(ANDROID_JPEG_THUMBNAIL_SIZE, settings, result);
}

class SnapshotProcessBlockFactory : public zch::ProcessBlockFactory {
 public:
  std::unique_ptr<zch::ProcessBlock> Create(zch::CameraDeviceSessionHwl* session) override {
    PerfTrace trace(0, "Create");
    std::unique_ptr<zch::HalCameraMetadata> characteristics;
    if (session->GetCameraCharacteristics(&characteristics) != OK) {
      // Empty characteristics still give a block: IsSet() then finds neither a flash nor
      // denoising, so no node is created.
      characteristics = zch::HalCameraMetadata::Create(0, 0);
    }
    return std::make_unique<SnapshotProcessBlock>(session->GetCameraId(), *characteristics);
  }

  std::string GetName() const override { return "SnapshotProcessBlock"; }
};

}  // namespace

SnapshotProcessBlock::SnapshotProcessBlock(uint32_t camera_id, const zch::HalCameraMetadata& characteristics)
    : camera_id_(camera_id),
      partial_result_count_(zch::GetPartialResultCount(characteristics)),
      flash_available_(IsSet(characteristics, ANDROID_FLASH_INFO_AVAILABLE)) {
  // Set up on the pool, so that the constructor does not wait for it. Without the tag mur_node_
  // stays null and the outputs are made without the library.
  if (IsSet(characteristics, zch::kSwDenoiseEnabled)) pool_.Schedule([this] { InitializeMurNode(); });
}

void SnapshotProcessBlock::InitializeMurNode() {
  PerfTrace trace(0, "SnapshotProcessBlock init_mur_node_thread_");
  mur_node_ = std::make_unique<MurNodeWrapper>(kNodeType);
  // A failure of either step ends the process, as CHECK_EQ does not return then.
  CHECK_EQ(rezaz::MurNodeWrapper::UpdateStaticSystemProperties(kNodeType), rezaz::OkStatus());
  CHECK_EQ(rezaz::MurNodeWrapper::InitStatic(kNodeType), rezaz::OkStatus());
}

status_t SnapshotProcessBlock::ConfigureStreams(const zch::StreamConfiguration& block_config,
                                                const zch::StreamConfiguration& overall_config) {
  PerfTrace trace(0, "ConfigureStreams");
  const MutexLock lock(setup_mutex_);
  // Tasks read the table without the mutex, which relies on its being filled once and on a second
  // call being refused.
  if (streams_) return Refuse(-EEXIST, "Already configured.");
  streams_.emplace();
  // The overall configuration comes second, so its entry wins where both have a stream of the same
  // id.
  for (const zch::StreamConfiguration* config : {&block_config, &overall_config}) {
    for (const zch::Stream& stream : config->streams) streams_->insert_or_assign(stream.id, stream);
  }
  return OK;
}

status_t SnapshotProcessBlock::SetResultProcessor(std::unique_ptr<zch::ResultProcessor>&& processor) {
  PerfTrace trace(0, "SetResultProcessor");
  if (processor == nullptr) return Refuse(-EINVAL, "result_processor is nullptr");
  const MutexLock lock(setup_mutex_);
  // A processor that is set is not replaced, so tasks can use it without the mutex.
  if (result_processor_ != nullptr) return Refuse(-EEXIST, "result_processor_ was already set.");
  result_processor_ = std::move(processor);
  return OK;
}

status_t SnapshotProcessBlock::GetConfiguredHalStreams(std::vector<zch::HalStream>*) const {
  PerfTrace trace(0, "GetConfiguredHalStreams");
  return OK;
}

status_t SnapshotProcessBlock::ProcessRequest(zch::ProcessBlockRequest block_request,
                                              const zch::CaptureRequest& request) {
  PerfTrace trace(0, "ProcessRequest");
  const std::optional<ZslFrame> frame = SelectZslFrame(block_request.request);
  if (!frame) return Refuse(-EINVAL, "can't find a ZSL buffer that meets the requirement");

  // A request is announced only when it is sure to be answered.
  const MutexLock lock(setup_mutex_);
  if (result_processor_ == nullptr) return Refuse(-ENODEV, "result processor was not set.");
  if (!streams_) return Refuse(-ENODEV, "block is not configured.");
  if (const status_t status = result_processor_->AddPendingRequest(block_request, request); status != OK) {
    return Refuse(status,
                  StrCat("Adding a pending request to result processor failed: ", ErrorText(status), "(", status, ")"));
  }

  // Shutter, result and error messages are sent under the caller's frame number, which replaces
  // the block's own.
  block_request.request.frame_number = request.frame_number;
  // The task owns the request and a copy of the frame choice, since both locals may be gone when
  // it runs; mutable lets it move the request on. It also holds this, so the block has to outlive
  // its tasks.
  pool_.Schedule([this, own = std::move(block_request.request), frame = *frame]() mutable {
    RunSnapshotProcess(std::move(own), frame);
  });
  return OK;
}

status_t SnapshotProcessBlock::ProcessRequests(std::vector<zch::ProcessBlockRequest>,
                                               const std::vector<zch::CaptureRequest>&) {
  return -ENOSYS;
}

status_t SnapshotProcessBlock::Flush() {
  PerfTrace trace(0, "Flush");
  return OK;
}

void SnapshotProcessBlock::RunSnapshotProcess(zch::CaptureRequest request, const ZslFrame& frame) {
  PerfTrace trace(0, "RunSnapshotProcess");
  // One index serves both vectors, so they have to run parallel. The metadata is taken out of the
  // request here and later becomes the result's.
  std::unique_ptr<zch::HalCameraMetadata> metadata = std::move(request.input_buffer_metadata[frame.index]);
  const Status status = GenerateOutput({.frame_number = request.frame_number,
                                        .settings = *request.settings,
                                        .input = request.input_buffers[frame.index],
                                        .input_metadata = *metadata,
                                        .outputs = request.output_buffers,
                                        .streams = *streams_,
                                        .camera_id = camera_id_,
                                        .flash_available = flash_available_,
                                        .mur_node = mur_node_.get()});
  if (!status.ok()) {
    LOG(ERROR) << status.message();
    LOG(ERROR) << "Output buffer generation failed.";
    result_processor_->Notify({.message = zch::ErrorMessage{.frame_number = request.frame_number,
                                                            .error_code = zch::ErrorCode::kErrorResult}});
    return;
  }

  // Sent only once the outputs exist and ahead of the result, with the times of the chosen frame.
  result_processor_->Notify({.message = zch::ShutterMessage{.frame_number = request.frame_number,
                                                            .soe_timestamp = frame.timestamp,
                                                            .readout_timestamp = frame.readout_timestamp}});
  // Must come after GenerateOutput(), which reads the metadata as the input frame's own, and
  // before it is moved into the result below.
  CopyJpegSettings(*request.settings, *metadata);
  // The full count as partial_result marks this as the final part of the result.
  result_processor_->ProcessResult({.result = std::make_unique<zch::CaptureResult>(zch::CaptureResult{
                                        .frame_number = request.frame_number,
                                        .result_metadata = std::move(metadata),
                                        .output_buffers = std::move(request.output_buffers),
                                        .input_buffers = std::move(request.input_buffers),
                                        .partial_result = partial_result_count_,
                                    })});
}

}  // namespace rezaz

android::vorivu_camera_hal::ProcessBlockFactory* GetSnapshotProcessBlockFactory() {
  // Created at the first call and never destroyed, so the pointer stays valid until the process
  // ends; every call returns the same one.
  static auto* const factory = std::make_unique<rezaz::SnapshotProcessBlockFactory>().release();
  return factory;
}
