// Has the align block compare each frame's pyramid with that of the frame before it. What comes out, how each part of
// the picture has moved and how noisy it is, tells the merge node how to denoise the frame.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/algo/data_types/segmentation_mask_view.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/ztnr_align/ztnr_align_controller.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/fe/common_fe.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/tnr/tnr_node_utils.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

struct TnrAlignNodeSettings {
  bool bypass_msa = false;  // no alignment maps: another node makes them
  bool use_tuning = false;
  bool tone_mapping_available = false;  // counts with tuning only
  int32_t fps = 30;
  ColorFilterArrangement color_filter_arrangement = ColorFilterArrangement::kRggb;
  DumpOptions dump_options = {};
  int32_t batch_size = 1;
  bool realtime_priority = false;
  bool wake_thread_push_mode = false;

  // No graph of this program sets these.
  bool bypass_nm = false;           // no noise maps
  bool use_hdr_weight_map = false;  // of two exposures
  bool enable_segmentation = false;
  rezaz_api::ExposureMode exposure_mode = rezaz_api::ExposureMode::kSingleExposure;  // or two
};

class TnrAlignNode : public Node {
 public:
  using Settings = TnrAlignNodeSettings;

  static StatusOr<std::shared_ptr<TnrAlignNode>> Make(std::string_view name, const Settings& settings,
                                                      const DeviceContext& device_context,
                                                      std::shared_ptr<Allocator> allocator, const CameraId& camera);
  // The allocator is needed; without a throttle nothing is throttled.
  TnrAlignNode(std::string_view name, const Settings& settings, std::shared_ptr<ZtnrAlignController> controller,
               std::shared_ptr<PowerThrottleController> power_throttle_controller, std::shared_ptr<Allocator> allocator,
               const CameraId& camera);

  // That of the images from which the pyramids are made. To be assigned before the start.
  Deferrable<Size>& tnr_input_image_size() { return tnr_input_image_size_; }

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy alias_map() { return ProxyOf(this, alias_map_); }
  InputProxy stats() { return ProxyOf(this, stats_); }
  InputProxy gaussian_pyramid_set() { return ProxyOf(this, gaussian_pyramid_set_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  InputProxy tone_mapping() { return ProxyOf(this, tone_mapping_); }
  InputProxy awb_data() { return ProxyOf(this, awb_data_); }
  InputProxy lsc_tuning() { return ProxyOf(this, lsc_tuning_); }
  InputProxy white_balance_config() { return ProxyOf(this, white_balance_config_); }
  InputProxy hdr_weight_map() { return ProxyOf(this, hdr_weight_map_); }
  InputProxy ae_data() { return ProxyOf(this, ae_data_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy person_probability_mask() { return ProxyOf(this, person_probability_mask_); }
  // These two get the node's own maps, so that a batch waits for those of the one before it.
  InputProxy align_map_loopback() { return ProxyOf(this, align_map_loopback_); }
  InputProxy noise_map_loopback() { return ProxyOf(this, noise_map_loopback_); }

  OutputProxy align_map() { return ProxyOf(this, align_map_); }
  OutputProxy noise_map() { return ProxyOf(this, noise_map_); }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }

  std::string GetClassName() const override { return "TnrAlignNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  using PyramidSetPtr = std::shared_ptr<const GaussianPyramidSet>;  // null: none
  struct PyramidRecord {
    int64_t request_number = -1;
    int64_t frame_number = -1;
    PyramidSetPtr pyramid_set;
  };

  bool exposes_twice() const { return settings_.exposure_mode != rezaz_api::ExposureMode::kSingleExposure; }

  Status AlignBatch(NodeRun& run);
  StatusOr<ZtnrAlignAllocationConfig> ApplyTuning(const NodeRun& run, const TnrAlignStats& stats);
  Status CollectNoiseModelInputs(const NodeRun& run, ZtnrAlignControllerInput& input) const;
  void ReadBrightness(const NodeRun& run, ZtnrAlignControllerInput& input);
  bool CollectPyramidSets(const NodeRun& run, ZtnrAlignControllerInput& input);
  Status AllocateMaps(const NodeRun& run, const ZtnrAlignControllerInput& input, int32_t noise_map_level,
                      ZtnrAlignControllerOutput& output) const;
  void EndHang(const ZtnrAlignControllerOutput& output) const;
  void SendDumps(NodeRun& run, const ZtnrAlignControllerInput& input, const ZtnrAlignControllerOutput& output);
  void AddMapDumps(int64_t frame_number, size_t index, const ZtnrAlignControllerInput& input,
                   const ZtnrAlignControllerOutput& output, CamDataDump& dump) const;

  const Settings settings_;
  const std::shared_ptr<ZtnrAlignController> controller_;
  const CameraId camera_id_;
  const std::string dump_prefix_;
  Deferrable<Size> tnr_input_image_size_;

  const WindowParams all_frames_ = WholeBatch(settings_.batch_size);
  const WindowParams first_frame_ = FirstOfBatch(settings_.batch_size);
  const WindowParams batch_before_{
      .size = settings_.batch_size, .skip = settings_.batch_size, .offset = -settings_.batch_size};
  RequestInputPort request_{"request", MetadataAccessList(absl::flat_hash_set<uint32_t>()), first_frame_};
  TypedInputPort<Buffer> alias_map_{"alias_map", all_frames_};
  TypedInputPort<TnrAlignStats> stats_{"stats", first_frame_};
  TypedInputPort<GaussianPyramidSet> gaussian_pyramid_set_;
  TypedInputPort<SensorProperties> sensor_properties_{"sensor_properties", first_frame_};
  TypedInputPort<TuningPointSet> tuning_point_set_{"tuning_point_set", first_frame_};
  TypedInputPort<LocalToneMappingDataV1> tone_mapping_{"tone_mapping", first_frame_};
  TypedInputPort<AwbFrameData> awb_data_{"awb_data", first_frame_};
  TypedInputPort<DavadLscTuning> lsc_tuning_{"lsc_tuning", first_frame_};
  TypedInputPort<WhiteBalanceConfig> white_balance_config_{"white_balance_config", first_frame_};
  TypedInputPort<HdrWeightMap> hdr_weight_map_{"hdr_weight_map", first_frame_};
  TypedInputPort<AeFrameData> ae_data_{"ae_data", all_frames_};
  InputPort dpm_mode_{"dpm_mode", MakePowerModePattern(), first_frame_};
  TypedInputPort<AlignmentMap> align_map_loopback_{"align_map_loopback", batch_before_};
  TypedInputPort<Buffer> noise_map_loopback_{"noise_map_loopback", batch_before_};
  TypedInputPort<SegmentationMaskView> person_probability_mask_{"mcsegmentor_person_probability_mask", first_frame_};

  TypedOutputPort<Buffer> noise_map_{"noise_map", gaussian_pyramid_set_};
  TypedOutputPort<AlignmentMap> align_map_{"align_map", gaussian_pyramid_set_};
  TypedOutputPort<CamDataDump> dump_data_{"tnr_align_node_dump_data", gaussian_pyramid_set_};

  // Written by start and stop, under the mutex, which only Flush needs for reading.
  Mutex context_mutex_;
  std::shared_ptr<ZtnrAlignContext> context_;

  // The rest belongs to the batches, which run one after the other.
  EffectivePowerMode power_mode_;
  BrightnessStatusTracker brightness_;
  PyramidRecord current_pyramid_;
  PyramidRecord previous_pyramid_;
  std::atomic<bool> flushed_ = false;  // since the last batch: the pyramids are void
  int32_t alignment_drops_ = 0;
  bool logged_pyramid_size_ = false;
};

}  // namespace rezaz
