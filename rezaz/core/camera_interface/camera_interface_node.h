// Stands for the receiver of one camera. For every window it announces the raw frames to the pre-processor, which takes
// them on the fly, and has Bayer and phase-detection images written to memory.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/front_end/camera_interface_controller.h"
#include "rezaz/core/camera_interface/camera_interface_config.h"
#include "rezaz/core/fe/common_fe.h"
#include "rezaz/core/fe/front_end_role_state.h"
#include "rezaz/core/fe/process_timing.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

// The order of use is to assign the deferrable values, start, process windows and stop. Each port
// has a proxy for connecting it, also when the configuration leaves it out of the input group.
class CameraInterfaceNode : public Node {
 public:
  using Config = CameraInterfaceConfig;

  // Fatal for outputs that contradict each other.
  static StatusOr<std::shared_ptr<CameraInterfaceNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                             std::shared_ptr<Allocator> allocator,
                                                             const Config& config);
  // Public because Make builds the node with make_shared. It does not check the configuration, so
  // Make is the way to get a checked node.
  CameraInterfaceNode(std::string_view name, std::shared_ptr<CameraInterfaceController> controller,
                      std::shared_ptr<Allocator> allocator, const Config& config);

  const Config& config() const { return config_; }

  // To be assigned before the start.
  Deferrable<rezaz_api::SensorStaticProperties>& deferred_camera_config() { return deferred_camera_config_; }
  // StartImpl ends the process if this has no value.
  Deferrable<ColorFilterArrangement>& color_filter_arrangement() { return color_filter_arrangement_; }

  // Also sets the time domain in which Flush looks up its mark.
  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy frontend_nodes_ready_to_process() { return ProxyOf(this, frontend_nodes_ready_to_process_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy raw_otf_set_input() { return ProxyOf(this, raw_otf_set_input_); }
  InputProxy raw_bayer_dma_allocation() { return ProxyOf(this, raw_bayer_dma_allocation_); }
  InputProxy raw_bayer_dma_input() { return ProxyOf(this, raw_bayer_dma_input_); }

  // Without a consumer on this output no on-the-fly images are made.
  OutputProxy raw_otf_set_output() { return ProxyOf(this, raw_otf_set_output_); }
  OutputProxy raw_bayer_dma() { return ProxyOf(this, raw_bayer_dma_); }
  OutputProxy raw_dual_pd_dma() { return ProxyOf(this, raw_dual_pd_dma_); }
  OutputProxy raw_vertical_pd_dma() { return ProxyOf(this, raw_vertical_pd_dma_); }
  OutputProxy raw_sparse_pd_dma() { return ProxyOf(this, raw_sparse_pd_dma_); }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }

  std::string GetClassName() const override { return "CameraInterfaceNode"; }
  // Handles one window of frames_per_request frames and ends every image that the context has not
  // taken over.
  Status ProcessInput(const InputFrameMap& inputs) override;
  std::vector<AllocationSpec> GetAllocationSpecs(const Allocator* allocator) override;
  // May run beside ProcessInput, hence the atomic members and the mutex below.
  void Flush(const FlushMarks& marks) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  // Defined in the source file, as it is used only while one window is processed.
  struct Window;

  StatusOr<CameraInterfaceRequirements> MakeRequirements() const;
  StatusOr<AllocationSpec> MakePdAllocationSpec(uint32_t request_id, PdType type) const;

  Status Capture(NodeRun& run, Window& window);
  // Called for the first window alone, after the context has accepted it.
  void FlushUnlessSensorStarts(const Image& sensor_image) const;
  Status PrepareFrame(const NodeRun& run, int32_t index, Window& window);
  StatusOr<std::shared_ptr<Image>> AllocatePdImage(const NodeRun& run, int32_t index, PdType type);
  // Must come before the context gets the window, whereas SendDmaImages comes after.
  void SendOnTheFlyImages(NodeRun& run, const Window& window);
  void SendDmaImages(NodeRun& run, const Window& window);
  std::shared_ptr<CamDataDump> MakeDump(const Window& window, int32_t index) const;
  // Turns refusals that cost only the window into OK, so they do not stop the node.
  Status ReportRefusedWindow(const Window& window, const Status& status) const;

  const Config config_;
  const std::optional<PdType> pd_type_;  // dual or sparse
  const std::shared_ptr<CameraInterfaceController> camera_interface_controller_;
  // Matters only when injected Bayer images are enabled; it then decides whether the sensor link
  // is requested too.
  const bool allow_csis_rdma_injection_;
  Deferrable<rezaz_api::SensorStaticProperties> deferred_camera_config_;
  Deferrable<ColorFilterArrangement> color_filter_arrangement_;

  // Must stay above the output ports: members are initialized in the order of their declaration,
  // and those ports take this one in their constructors.
  RequestInputPort request_;
  // Provides the framework request ID for the timing, in addition to the power mode.
  InputPort dpm_mode_;
  TypedInputPort<ReadySignal> frontend_nodes_ready_to_process_;  // only waited for
  TypedInputPort<SensorProperties> sensor_properties_;
  TypedInputPort<RawImageSet> raw_otf_set_input_;
  // Buffers that come from outside to be written. Those that a window does not use are ended by
  // ProcessInput.
  TypedInputPort<RawImageSet> raw_bayer_dma_allocation_;
  // Images to be read in place of the sensor's data, present in the input group only if enabled.
  TypedInputPort<Image> raw_bayer_dma_input_;
  TypedOutputPort<RawImageSet> raw_otf_set_output_;
  TypedOutputPort<Image> raw_bayer_dma_;
  TypedOutputPort<Image> raw_dual_pd_dma_;
  TypedOutputPort<Image> raw_vertical_pd_dma_;
  TypedOutputPort<Image> raw_sparse_pd_dma_;
  TypedOutputPort<CamDataDump> dump_data_;

  // Written by start and stop, under the mutex, which only Flush needs for reading.
  Mutex context_mutex_;
  // Null before the start and after the stop. Listeners hold it weakly, so StopImpl can let it go.
  std::shared_ptr<CameraInterfaceContext> camera_interface_context_;

  FrontEndRoleState role_;
  // These two hold the current run and the one before it, from which the statistics of a late
  // configuration are made.
  ProcessTiming current_process_;
  ProcessTiming last_process_;
  std::optional<int64_t> continuity_reference_frame_;  // the latest long exposure

  std::atomic<bool> frame_continuity_ = false;  // that frame or the next is under way
  // Frames up to and including this number are dropped. With -1 no frame from 0 on is affected.
  std::atomic<int64_t> flush_mark_frame_number_ = -1;
};

}  // namespace rezaz
