/*
 * Describes images in the form the library takes and runs one library node over them.
 * WrappedImage::Make fills in the two planes, then hands over either the buffers' descriptors or
 * mapped addresses. EspNode::Process sends a frame's metadata, binds its input and output frames
 * by port name and then starts the node, all under one lock and one frame number.
 */
#include "rezaz/controllers/esp/esp_node.h"

#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/memory/semi_planar/mapped_semi_planar.h"
#include "rezaz/murlane/mur_metadata_info.h"

namespace rezaz {

StatusOr<WrappedImage> WrappedImage::Make(const Image& image) {
  constexpr int kDescriptorStrideAlignment = 64;
  const ImageFormat& format = image.format();
  if (!IsSemiPlanar(format)) return InvalidArgumentError("Only interleaved formats supported");
  WrappedImage wrapped;
  MurFrame& frame = wrapped.frame;
  const bool cb_first = format.GetInterleavedChromaOrder() == ImageFormat::InterleavedChromaOrder::kCbCr;
  frame.format = cb_first ? kMurFormatNv12 : kMurFormatNv21;
  frame.num_planes = 2;
  for (uint32_t i = 0; i < frame.num_planes; ++i) {
    const ImageFormat::Component& plane = format.components()[i];
    frame.width[i] = plane.size.width;
    // Rows takes the same value as height, so no padding rows are declared below a plane.
    frame.height[i] = frame.rows[i] = plane.size.height;
    frame.stride[i] = plane.row_stride_bytes;
    frame.plane_size[i] = format.GetPlaneSizes()[i];
  }
  // No offset is passed along with the descriptors, so an image whose first buffer starts at a
  // nonzero offset is mapped instead, as is one with a stride alignment other than 64.
  if (image.GetTransport() == BufferTransport::kDmaBuf && image.buffers().front()->GetOffset() == 0 &&
      format.GetHalImageFormat().GetStrideAlignment() == kDescriptorStrideAlignment) {
    frame.memory_kind = kMurMemoryDescriptors;
    for (const std::shared_ptr<Buffer>& buffer : image.buffers()) frame.fd[frame.num_fds++] = buffer->GetFd();
    return wrapped;
  }
  // Mapped for writing too, because the contexts may bind an input's frame as an output. The
  // addresses taken below hold only while this mapping does, so it travels with the frame.
  ASSIGN_OR_RETURN(wrapped.mapping, Image::MappedImage::Make(image, BufferAccessMode::kReadWrite));
  frame.memory_kind = kMurMemoryAddresses;
  for (uint32_t i = 0; i < frame.num_planes; ++i) {
    frame.plane_address[i] = reinterpret_cast<uintptr_t>(wrapped.mapping->GetPointer(i));
  }
  return wrapped;
}

void EspNode::InitializeType(MurNodeType type) {
  CHECK_EQ(MurNodeWrapper::UpdateStaticSystemProperties(type), OkStatus());
  CHECK_EQ(MurNodeWrapper::InitStatic(type), OkStatus());
}

Status EspNode::Process(const EspInput& input, std::span<const MurMetadataItem> extra_data, const MurFrame& input_frame,
                        std::span<const Output> outputs) {
  // The items appended here point into `input`, which therefore has to stay unchanged until the
  // calls below are done.
  std::vector<MurMetadataItem> data(extra_data.begin(), extra_data.end());
  data.push_back({mur_tags::kCameraId, 1, &input.camera_id});
  data.push_back({mur_tags::kTotalGain, 1, &input.total_gain});
  data.push_back({mur_tags::kProductId, 1, &kMurProductId});

  // Held from the metadata to the start of processing, so that another thread's frame cannot slip
  // its data or bindings in between.
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(node_.SendData(data, input.frame_number)) << "MurNodeWrapper::SendData failed";
  RETURN_IF_ERROR(node_.BindFrame("frame_in", input.frame_number, &input_frame)) << "Unable to bind input frame";
  for (const Output& output : outputs) {
    RETURN_IF_ERROR(node_.BindFrame(output.port.c_str(), input.frame_number, output.frame))
        << "Unable to bind output frame";
  }
  const PerfTrace trace(0, "EspNode ProcessFrame");
  MurNodeHALCallProcessFrame(node_.node(), input.frame_number);
  return OkStatus();
}

}  // namespace rezaz
