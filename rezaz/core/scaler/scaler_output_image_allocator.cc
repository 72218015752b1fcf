/*
 * Obtains the images for one request's wanted outputs and, if asked to, one lasting placeholder
 * for each output. Allocate walks the outputs in order and lets AllocateOutput fill one slot at a
 * time; if one fails, it signals what it has already obtained and returns the error. The
 * placeholders are the only state that outlives a call, and nothing here locks them.
 */
#include "rezaz/core/scaler/scaler_output_image_allocator.h"

#include "rezaz/api/image/data_space_to_string.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/memory/request_stream_allocation.h"

namespace rezaz {

void SignalScalerImages(const ScalerImages& images, const Status& status) {
  for (const std::shared_ptr<Image>& image : images) {
    if (image != nullptr) image->SignalFences(status);
  }
}

// The placeholder slots are sized once for the largest request, and the logging property is read
// just here.
ScalerOutputImageAllocator::ScalerOutputImageAllocator(const Config& config)
    : allocator_config_(config),
      enable_color_space_logs_(kEnableColorSpaceLogs.Get()),
      placeholder_images_(config.max_num_outputs) {}

StatusOr<ScalerImages> ScalerOutputImageAllocator::Allocate(Allocator& allocator,
                                                            const ScalerOutputAllocationParams& params,
                                                            const AllocationLogMetadata& log_metadata) {
  const auto& scaler_output_specs = params.scaler_request.requested_outputs;
  // The output number indexes placeholder_images_ below, so a longer list would run past its end.
  CHECK_LE(std::ssize(scaler_output_specs), allocator_config_.max_num_outputs)
      << "the number of per-frame scaler output is more than the maximum";
  ScalerImages images(scaler_output_specs.size());
  for (size_t output = 0; output < images.size(); ++output) {
    if (!scaler_output_specs[output]) continue;
    // The image goes straight into its slot. If the placeholder fails after it, the image is
    // already in the list and is signalled with the others.
    if (const Status status = AllocateOutput(allocator, params, output, log_metadata, images[output]); !status.ok()) {
      SignalScalerImages(images, status);
      return status;
    }
  }
  return images;
}

Status ScalerOutputImageAllocator::AllocateOutput(Allocator& allocator, const ScalerOutputAllocationParams& params,
                                                  size_t output, const AllocationLogMetadata& log_metadata,
                                                  std::shared_ptr<Image>& image) {
  const ScalerOutputSpec& spec = *params.scaler_request.requested_outputs[output];
  const uint32_t request_id = params.scaler_request.framework_request_id;
  const Image::Sideband& sideband = params.sideband;
  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(spec.size, spec.format));
  ASSIGN_OR_RETURN(
      image,
      AllocateImage(allocator, GetSoftwareFenceFactory(), sideband,
                    AllocateForRequestStream(request_id, spec.stream_id, format, spec.allocation_flags), log_metadata),
      "failed to allocate scaler output image");
  if (enable_color_space_logs_) {
    LOG(INFO) << "Request ID: " << request_id << " Output StreamId: " << spec.stream_id
              << " StreamMode: " << (spec.stream_mode ? ToString(*spec.stream_mode) : "nullopt") << " reference "
              << (sideband.data_space ? DataSpaceToString(*sideband.data_space) : "nullopt");
  }
  // Just the first allocation of an output goes on from here; later frames cost one allocator call
  // instead of two.
  if (!allocator_config_.use_placeholder_images || placeholder_images_[output] != nullptr) return OkStatus();

  if (image->GetHalImageFormat().GetStrideAlignment() != format.GetHalImageFormat().GetStrideAlignment()) {
    LOG_EVERY_N_SEC(INFO, 1) << "Stride of output image from framework allocator is different from the one in the "
                                "output spec. Prioritize the framework format in this case.";
  }
  // Takes the format of the image that was obtained, not of the spec, so both have the same
  // layout. It is asked for without a stream or a software fence, so it uses up no buffer of the
  // request. After a failure the slot stays null and the next frame tries again.
  ASSIGN_OR_RETURN(placeholder_images_[output],
                   AllocateImage(allocator, sideband, {image->format(), spec.allocation_flags}, log_metadata),
                   "failed to allocate scaler output placeholder image");
  return OkStatus();
}

}  // namespace rezaz
