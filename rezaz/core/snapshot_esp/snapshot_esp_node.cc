/*
 * Turns a still picture, its request and its result metadata into the images that the request asks
 * for, with a context held from start to stop. ProcessInput wraps each run in a NodeRun and passes
 * it to Enhance, which has AllocateOutputs choose ports and buffers, gives all the buffers to the
 * context in one call, and sends them once that call has succeeded. The picture itself can be one
 * of those buffers, so it may be written as well as read. A failed allocation for a stream or the
 * JPEG ends the run with nothing sent, while a failed thumbnail is just left out.
 */
#include "rezaz/core/snapshot_esp/snapshot_esp_node.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/core/node_utils/output_images.h"
#include "rezaz/core/node_utils/thumbnail_size.h"
#include "rezaz/core/node_utils/total_sensitivity.h"
#include "rezaz/memory/request_stream_allocation.h"

namespace rezaz {
namespace {

// Row strides are multiples of 64, so even a thumbnail 16 wide has its rows at least 64 apart.
constexpr int kStrideAlignment = 64;
// Given as the stream of an image that fills no stream's own buffer: the resized JPEG picture and
// the thumbnail.
constexpr int32_t kNoStream = -1;

StatusOr<std::shared_ptr<Image>> AllocateYuv(OutputImages& pending, uint32_t request_id, int32_t stream_id, Size size) {
  ASSIGN_OR_RETURN(const ImageFormat format,
                   ImageFormat::Make(size, {HalPixelFormat::YCBCR_420_888, kStrideAlignment}));
  return pending.Allocate(AllocateForRequestStream(request_id, stream_id, format, kAllocGpuAccess));
}

}  // namespace

// Port i gets image i. Add keeps the two vectors equally long, and the sending loop in Enhance
// relies on that.
struct SnapshotEspNode::Outputs {
  void Add(TypedOutputPort<Image>& port, std::shared_ptr<Image> image) {
    ports.push_back(&port);
    images.push_back(std::move(image));
  }

  std::vector<TypedOutputPort<Image>*> ports;
  std::vector<std::shared_ptr<Image>> images;
};

StatusOr<std::shared_ptr<SnapshotEspNode>> SnapshotEspNode::Make(std::string_view name,
                                                                 std::shared_ptr<Allocator> allocator,
                                                                 const DeviceContext& device_context,
                                                                 const SnapshotEspNodeConfig& config,
                                                                 const CameraId& camera) {
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<SnapshotEspController>());
  return std::make_shared<SnapshotEspNode>(name, std::move(allocator), std::move(controller), config, camera);
}

SnapshotEspNode::SnapshotEspNode(std::string_view name, std::shared_ptr<Allocator> allocator,
                                 std::shared_ptr<SnapshotEspController> controller, const SnapshotEspNodeConfig& config,
                                 const CameraId& camera)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      controller_(std::move(controller)),
      config_(config),
      camera_(camera) {
  std::vector<OutputPort*> outputs =
      EnabledOutputs({{&jpeg_image_, config.has_jpeg_outputs}, {&thumbnail_, config.has_jpeg_outputs}});
  for (const auto& [stream_id, size] : config.yuv_streams) {
    // The group gets pointers to the ports, and std::map never moves its elements, so they stay
    // valid while later streams are added.
    outputs.push_back(&yuv_output_ports_.try_emplace(stream_id, StrCat("yuv_", stream_id), request_).first->second);
  }
  AddInputGroup({&request_, &image_, &metadata_}, outputs);
}

Status SnapshotEspNode::StartImpl() {
  context_ = controller_->GetContext();
  return OkStatus();
}

Status SnapshotEspNode::StopImpl() {
  context_.reset();
  return OkStatus();
}

Status SnapshotEspNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(Enhance(run));
}

Status SnapshotEspNode::Enhance(NodeRun& run) {
  const RequestPayload* const request = run.Get(request_);
  const std::shared_ptr<Image> image = run.GetShared(image_);
  const Metadata* const result = run.Get(metadata_);
  if (request == nullptr || image == nullptr || result == nullptr) return OkStatus();

  // Lives here and not in AllocateOutputs, because the buffers must still be completed after the
  // context has run.
  OutputImages pending(*GetAllocator(), "SnapshotEspNode::AllocateYuv");
  ASSIGN_OR_RETURN(const Outputs outputs, AllocateOutputs(*request, image, pending));
  // A request for none of the configured streams costs no call to the context.
  if (outputs.images.empty()) return OkStatus();
  const EspInput input = {.frame_number = request->request_id(),
                          .image = image,
                          .camera_id = camera_.GetVorivuCameraHalIdDeprecated(),
                          .total_gain = GetTotalSensitivity(result->GetMetadata().get())};
  // The status of the enhancement passes through Complete, and an error returns before the loop
  // below, so no output goes out half done.
  RETURN_IF_ERROR(pending.Complete(context_->Process(input, outputs.images)));
  for (size_t i = 0; i < outputs.ports.size(); ++i) run.Send(*outputs.ports[i], outputs.images[i]);
  return OkStatus();
}

StatusOr<SnapshotEspNode::Outputs> SnapshotEspNode::AllocateOutputs(const RequestPayload& request,
                                                                    const std::shared_ptr<Image>& input,
                                                                    OutputImages& pending) {
  Outputs outputs;
  for (const auto& [stream_id, size] : config_.yuv_streams) {
    if (!request.requested_output_streams().contains(stream_id)) continue;
    ASSIGN_OR_RETURN(auto image, AllocateYuv(pending, request.request_id(), stream_id, size));
    outputs.Add(yuv_output_ports_.at(stream_id), std::move(image));
  }
  // The flag is tested first because jpeg_stream_id means nothing without it, and the JPEG ports
  // are then not in the group.
  if (!config_.has_jpeg_outputs || !request.requested_output_streams().contains(config_.jpeg_stream_id)) return outputs;

  std::shared_ptr<Image> jpeg_image = input;
  // With a JPEG of 4000x3000, a picture of that size is its own output and is changed in place;
  // one of 4080x3072 stays as it is and a new image is filled.
  if (input->GetSize() != config_.jpeg_size) {
    ASSIGN_OR_RETURN(jpeg_image, AllocateYuv(pending, request.request_id(), kNoStream, config_.jpeg_size));
  }
  outputs.Add(jpeg_image_, std::move(jpeg_image));
  if (const std::optional<Size> size = ReadThumbnailSize(request.request_metadata().get())) {
    // A JPEG can do without its thumbnail, so this failure is swallowed where the ones above
    // return.
    if (auto image = AllocateYuv(pending, request.request_id(), kNoStream, *size); image.ok()) {
      outputs.Add(thumbnail_, *std::move(image));
    }
  }
  return outputs;
}

}  // namespace rezaz
