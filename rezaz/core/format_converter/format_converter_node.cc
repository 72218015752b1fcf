#include "rezaz/core/format_converter/format_converter_node.h"

#include <utility>
#include <vector>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/node_utils/output_images.h"
#include "rezaz/memory/request_stream_allocation.h"

namespace rezaz {

using enum HalPixelFormat;

StatusOr<std::shared_ptr<FormatConverterNode>> FormatConverterNode::Make(std::string_view name,
                                                                         const FormatConverterSpec& spec,
                                                                         const DeviceContext& device_context,
                                                                         const CameraId& camera, int32_t batch_size,
                                                                         std::shared_ptr<Allocator> allocator) {
  CHECK(allocator != nullptr);
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<FormatConverterController>(),
                   "Failed to get FormatConverterController");
  return std::make_shared<FormatConverterNode>(name, spec, std::move(controller), camera, batch_size,
                                               std::move(allocator));
}

FormatConverterNode::FormatConverterNode(std::string_view name, const FormatConverterSpec& spec,
                                         std::shared_ptr<FormatConverterController> controller, const CameraId& camera,
                                         int32_t batch_size, std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      spec_(spec),
      controller_(std::move(controller)),
      camera_(camera),
      request_("request", MetadataAccessList({rezaz_vendor_tags::kMulticamState}), {.size = 1, .skip = batch_size}),
      yuv_image_("yuv_image", FrameTypePattern::ForImage(FrameTypePattern::Formats{YCBCR_422_12}),
                 {.size = batch_size, .skip = batch_size}),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()),
                {.size = 1, .skip = batch_size}) {
  AddInputGroup({&request_, &yuv_image_, &dpm_mode_}, {&yuv_output_image_},
                {.thread_config = {.priority = Priority::kHigh}});
}

std::shared_ptr<FormatConverterContext> FormatConverterNode::context() {
  const MutexLock lock(mutex_);
  return context_;
}

Status FormatConverterNode::StartImpl() {
  if (!source_image_size_.HasValue()) return FailedPreconditionError("source_image_size is unset");
  ASSIGN_OR_RETURN(auto created, controller_->CreateContext({camera_, source_image_size_.Get(), spec_}));
  const MutexLock lock(mutex_);
  context_.swap(created);
  return OkStatus();
}

Status FormatConverterNode::StopImpl() {
  power_mode_ = PowerMode::kUndefined;
  std::shared_ptr<FormatConverterContext> released;  // after the mutex
  const MutexLock lock(mutex_);
  context_.swap(released);
  return OkStatus();
}

void FormatConverterNode::Flush(const FlushMarks&) {
  if (const auto held = context()) held->Flush();
}

void FormatConverterNode::DumpState(std::ostream& out) {
  out << "FormatConverter context " << (context() != nullptr ? "exist." : "is nullptr.");
}

Status FormatConverterNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, yuv_image_);
  FollowPowerMode(*run.GetFrame(dpm_mode_));
  return run.Finish(power_mode_ == PowerMode::kStandby ? OkStatus() : Convert(run));
}

void FormatConverterNode::FollowPowerMode(const Frame& dpm_frame) {
  const PowerMode mode = GetPowerModeFromFrame(dpm_frame);
  if (mode == PowerMode::kUndefined || mode == power_mode_) return;
  LOG(INFO) << "Camera: " << CameraIdToString(camera_) << " Format Converter power mode changed from "
            << PowerModeToString(power_mode_) << " to " << PowerModeToString(mode) << " at frame "
            << dpm_frame.GetAbsoluteFrameNumber();
  power_mode_ = mode;
  Flush({});
}

// The requests of a batch have consecutive identifiers.
Status FormatConverterNode::Convert(NodeRun& run) {
  const RequestPayload* const request = run.Get(request_);
  const int32_t stream_id = yuv_output_image_.GetFrameworkStreamId();
  if (request == nullptr || (stream_id != -1 && !request->requested_output_streams().contains(stream_id)))
    return OkStatus();
  ASSIGN_OR_RETURN(const ImageFormat format,
                   ImageFormat::Make(source_image_size_.Get(),
                                     spec_.enable_output_stream_compression ? YCBCR_P010_TILE_6 : YCBCR_P010));

  OutputImages pending(*GetAllocator(), "FormatConverterNode::ProcessInput");
  std::vector<std::shared_ptr<Image>> sources(run.batch_size()), targets(run.batch_size());
  bool has_work = false;
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    const std::shared_ptr<Image> source = run.GetShared(yuv_image_, index);
    if (source == nullptr) continue;
    const auto target =
        pending.Allocate(AllocateForRequestStream(request->request_id() + index, stream_id, format, kAllocDefault),
                         source->GetSideband());
    if (!target.ok()) {
      if (target.status().code() != StatusCode::kAborted) {  // by a flush
        LOG_EVERY_N_SEC(WARNING, 1) << "Failed to allocate framework buffer for frame " << run.frame_number(index)
                                    << ": " << target.status() << ". Skipping frame " << run.frame_number(index);
      }
      continue;
    }
    sources[index] = source;
    targets[index] = *target;
    has_work = true;
  }
  if (!has_work) return OkStatus();
  RETURN_IF_ERROR(pending.Complete(context()->Process(run.frame_number(), sources, targets)));
  for (int32_t index = 0; index < run.batch_size(); ++index) run.Send(yuv_output_image_, targets[index], index);
  return OkStatus();
}

}  // namespace rezaz
