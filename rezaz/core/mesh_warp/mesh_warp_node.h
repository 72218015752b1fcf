// Has a warp engine resample every picture by its frame's mesh, turned and mirrored as the request asks, for a scaler.
// The output is sent before the engine runs, since a scaler on a synchronised link must be ready first.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/mesh_warp/mesh_warp_controller.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/data_types/tnr_align_stats.h"
#include "rezaz/core/mesh_warp/warp_crop.h"
#include "rezaz/core/node_utils/block_contexts.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

enum class MeshWarpOutputMode : int32_t {
  kMemory = 0,
  kDumpedMemory = 1,  // a dump of the pictures has the outputs too
  kOnTheFly = 2,      // the output has no memory
};

struct MeshWarpNodeSpec {
  CameraId camera;
  std::vector<IpConnection> input_connections = {};
  std::vector<IpConnection> output_connections = {};
  HalImageFormat output_format = HalPixelFormat::YCBCR_420_888;
  BufferSecurity output_security = BufferSecurity::kNonSecure;
  DumpOptions dump_options = {};
  bool enable_two_stage_fence_output = false;
  std::vector<PipelineInfo> pipeline_infos = {};  // one for each context; several only on the fly; empty: one context
  bool snapshot_mode = false;                     // the node's name turns it on as well, see snapshot_nodes.h
  bool realtime_priority = false;

  bool rotate_in_warp = false;  // a quarter turn swaps the output's sides; otherwise the scaler narrows its crop
  bool global_motion_vector_enabled = false;

  ResultCropMode result_crop_mode = ResultCropMode::kAsRequested;
  Size crop_space_size = {};  // the active array

  // No graph of this program sets these.
  MeshWarpOutputMode output_mode = MeshWarpOutputMode::kMemory;
  int32_t stream_id = -1;  // unless -1, only requests for this stream are served
  bool minimum_clock = false;
  bool mirror_enabled = false;
  bool roi_crop_enabled = false;    // only what the scaler request shows is written
  bool result_roi_enabled = false;  // the input of the requested crop, and the two outputs of the applied one
  std::optional<Size> expected_mesh_size = {};  // the engine takes such a mesh as it is, besides those of its own size
};

class MeshWarpNode : public Node {
 public:
  static StatusOr<std::shared_ptr<MeshWarpNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                      std::shared_ptr<Allocator> allocator,
                                                      const MeshWarpNodeSpec& spec);
  MeshWarpNode(std::string_view name, std::shared_ptr<MeshWarpController> controller,
               std::shared_ptr<Allocator> allocator, const MeshWarpNodeSpec& spec);

  // To be assigned before the start; the last only where there is such a crop.
  Deferrable<int32_t>& max_fps() { return max_fps_; }
  Deferrable<Size>& input_size() { return input_size_; }
  Deferrable<NormalizedCrop>& post_warp_crop() { return post_warp_crop_; }

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy image_input() { return ProxyOf(this, image_input_); }
  InputProxy warp_mesh() { return ProxyOf(this, warp_mesh_); }
  InputProxy global_motion_vector() { return ProxyOf(this, global_motion_vector_); }
  InputProxy scaler_request() { return ProxyOf(this, scaler_request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy result_roi_input() { return ProxyOf(this, result_roi_input_); }

  OutputProxy image() { return ProxyOf(this, image_); }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }
  OutputProxy result_roi_output() { return ProxyOf(this, result_roi_output_); }
  OutputProxy second_stage_crop_output() { return ProxyOf(this, second_stage_crop_output_); }

  std::string GetClassName() const override { return "MeshWarpNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  FrameTypePattern MakeOutputPattern() const;
  Status AcquireContexts();

  bool HasWork(const NodeRun& run) const;
  Status ProcessFrame(NodeRun& run);
  StatusOr<WarpCrop> PlanCrop(const NodeRun& run, const CameraMetadata& settings) const;
  MirrorType UpdateMirrorType(const CameraMetadata& settings);
  StatusOr<std::shared_ptr<const WarpMesh>> PrepareMesh(const NodeRun& run, uint32_t rotation, MirrorType mirror) const;
  StatusOr<std::shared_ptr<Image>> AllocateOutput(const NodeRun& run, Size size, const Image::Sideband& sideband);
  void RunContexts(NodeRun& run, const GdcProcessInput& input, const std::shared_ptr<Image>& output);
  void AddToDump(const NodeRun& run, size_t context, const std::shared_ptr<Image>& output, CamDataDump& dump) const;

  const MeshWarpNodeSpec spec_;
  const std::shared_ptr<MeshWarpController> controller_;
  const bool is_snapshot_warp_;
  const bool execute_rotate_and_crop_;
  const bool rotate_with_source_mesh_;
  const bool mirror_hw_acceleration_;

  Deferrable<int32_t> max_fps_{"max_fps"};
  Deferrable<Size> input_size_{"input_size"};
  Deferrable<NormalizedCrop> post_warp_crop_{"post_warp_crop"};

  RequestInputPort request_;
  TypedInputPort<Image> image_input_{"image"};
  TypedInputPort<WarpMesh> warp_mesh_{"warp_mesh"};
  TypedInputPort<TnrAlignStats> global_motion_vector_{"global_motion_vector"};
  TypedInputPort<ScalerRequest> scaler_request_{"scaler_request"};
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedInputPort<PixelCropRect> result_roi_input_{"result_roi_input"};
  TypedOutputPort<Image> image_{"image", image_input_, MakeOutputPattern()};
  TypedOutputPort<CamDataDump> dump_data_{"mesh_warp_node_dump_data", image_input_};
  TypedOutputPort<ScalerCrop> result_roi_output_{"result_roi_output", image_input_};
  TypedOutputPort<NormalizedCrop> second_stage_crop_output_{"second_stage_crop_output", image_input_};

  PowerMode power_mode_ = PowerMode::kUndefined;
  MirrorType mirror_type_ = MirrorType::kNoMirror;
  bool format_logged_ = false;
  int32_t max_consumer_streams_per_context_ = 0;  // 0: any number
  Size mesh_warp_size_;
  BlockContexts<MeshWarpContext> contexts_;
};

}  // namespace rezaz
