#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/camera_interface_role.h"

#include "absl/algorithm/container.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/memory/two_stage_software_fence_helper.h"

namespace rezaz {
namespace {

constexpr Duration kReadyToStartLimit = Seconds(3);

}  // namespace

// This receiver stores one exposure.
Status CameraInterfaceRole::Process(std::span<const int64_t> frame_numbers, const CameraInterfaceInput& input,
                                    std::span<const CameraInterfaceOutput> outputs) {
  CHECK(!outputs.empty());
  CHECK(!frame_numbers.empty());
  const CameraInterfaceOutput& output = outputs[0];
  RETURN_IF_ERROR(context_->recovery().CheckWindow(input.target));

  const Time wait_start = Now();
  const auto announced = absl::c_find_if(output.on_the_fly, [](const auto& image) { return image != nullptr; });
  if (announced != output.on_the_fly.end()) {
    RETURN_IF_ERROR(TwoStageSoftwareFenceHelper::WaitForReadyToStart(**announced, kReadyToStartLimit))
        << kFrontEndControllerName << ": Wait the ready-to-process fence failed!";
  }

  const Time csi_start = Now();
  const Status status =
      context_->ProgramWindow("CamIf", input.target, frame_numbers[0], [&](const CameraHardware::Use& use) {
        if (use->camera_interface_csi == nullptr) return InStandbyError();
        Inject(use, input);  // first: with the receiver's first window the sensor may start
        return drivers()
            .csi
            ->Process(use->camera_interface_csi, frame_numbers, input.target.frame_count, input.target.frame_duration,
                      {.images = output.bayer, .pd_images = output.pd})
            .status();
      });
  if (!status.ok() && status.code() != StatusCode::kAborted) {
    LOG(WARNING) << "Front end controller => wait_fence_duration: " << csi_start - wait_start
                 << ", csi_process_duration: " << Now() - csi_start << ", status: " << status;
  }
  return status;
}

// The receiver cannot read images from memory, but the processor behind it can. A frame without one stays the sensor's.
void CameraInterfaceRole::Inject(const CameraHardware::Use& use, const CameraInterfaceInput& input) const {
  for (size_t index = 0; index < input.rdma_images.size(); ++index) {
    if (input.rdma_images[index] == nullptr) continue;
    const int64_t frame = input.target.frame_count + static_cast<int64_t>(index);
    if (const Status status = drivers().pdp->Inject(use->pdp(), input.rdma_images[index], frame); !status.ok())
      LOG_EVERY_N_SEC(WARNING, 1) << "No image is injected into the sensor's frame " << frame << ": " << status;
  }
}

}  // namespace rezaz
