// Lets a raw frame be developed long after it was taken. As the saver, in a camera's streaming graph, the node stores
// the 3A results, tuning and metadata of every frame whose raw image went to the framework. As the fetcher, at the
// entry of the reprocessing graph, it replays them for a request that brings the image back with its sensor timestamp.
//
//   signals.ae_data.AddInput(saver->input("ae_data"));
//   signals.ae_data.SetOutput(fetcher->output("ae_frame_data"));
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/core/reprocessing/reprocessing_channel.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class TuningController;

struct ReprocessingDataNodeSpec {
  enum class Direction : uint32_t { kSaver = 0, kFetcher = 1 };

  Direction direction = Direction::kSaver;
  int32_t batch_size = 1;  // of the saver, which stores the first frame of each
};

// Which of the optional payloads are stored and replayed.
struct ReprocessingDataNodeOptions {
  bool enable_cdaf = false;
  bool enable_davad = false;
  bool enable_pdaf = false;
  bool enable_local_tone_mapping = false;
  bool enable_warp_mesh = false;
  bool enable_stats_exposure = false;
  DumpOptions cam_data_dump_switches = {};

  // No graph of this program sets this.
  bool enable_gp_scaler_request = false;
};

class ReprocessingDataNode : public Node {
 public:
  static constexpr size_t kMaxRawFdEntries = 60;

  // What the node needs of the device.
  struct Environment {
    CameraId camera;
    std::shared_ptr<ReprocessingDataController> controller;
    std::shared_ptr<TuningController> tuning_controller;  // for the dump of tuning points
    Size raw_size;
    ColorFilterArrangement color_filter_arrangement;
    NormalizedCrop sensor_mode_crop;  // of the active array
  };

  // The allocator gives the fetcher the framework's input buffers; the saver needs none.
  static StatusOr<std::shared_ptr<ReprocessingDataNode>> Make(
      std::string_view name, std::shared_ptr<Allocator> allocator, const DeviceContext& device_context,
      const ReprocessingDataNodeSpec& spec, const ReprocessingDataNodeOptions& options, const CameraId& camera);
  ReprocessingDataNode(std::string_view name, std::shared_ptr<Allocator> allocator, Environment environment,
                       const ReprocessingDataNodeSpec& spec, const ReprocessingDataNodeOptions& options);

  // A builder assigns the saver's; the fetcher's follows it from the start on.
  Deferrable<NormalizedCrop>& reprocessing_crop() { return reprocessing_crop_; }

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy saver_framework_image() { return ProxyOf(this, saver_framework_image_); }
  OutputProxy raw_otf_set() { return ProxyOf(this, raw_otf_set_); }
  OutputProxy raw_bayer_dma() { return ProxyOf(this, raw_bayer_dma_); }
  OutputProxy tuning_point_data() { return ProxyOf(this, tuning_point_data_); }

  // The ports of the stored payloads; MakeChannels has their names. Fatal for any other.
  InputProxy input(std::string_view name);
  OutputProxy output(std::string_view name);

  std::string GetClassName() const override { return "ReprocessingDataNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  struct Channel {
    std::unique_ptr<ReprocessingChannel> ports;
    bool enabled;
    bool drop_tolerant;  // a frame is saved without it
  };

  bool IsSaver() const { return spec_.direction == ReprocessingDataNodeSpec::Direction::kSaver; }
  void MakeChannels();
  void DeclareGroups();

  bool IsMissing(const NodeRun& run, const InputPort& port) const;
  std::optional<int32_t> GetRawFd(const NodeRun& run) const;
  Status ProcessRawImage(const NodeRun& run);
  Status ProcessInputAsSaver(const NodeRun& run);
  Status Save(int64_t frame_number, ReprocessingData&& data, std::optional<int32_t> raw_fd);

  Status ProcessInputAsFetcher(NodeRun& run);
  Status FetchRawImages(const RequestPayload& request, std::shared_ptr<Image>& on_the_fly, std::shared_ptr<Image>& raw);
  void PrepareForReplay(ReprocessingData& data, const std::shared_ptr<Image>& raw, NodeRun& run);

  const Environment environment_;
  const ReprocessingDataNodeSpec spec_;
  const ReprocessingDataNodeOptions options_;
  const bool debug_log_enabled_;
  const bool reprocessing_tuning_point_enabled_;
  Deferrable<NormalizedCrop> reprocessing_crop_{"reprocessing_crop"};
  std::shared_ptr<ReprocessingDataStore> store_;  // while started

  const WindowParams first_frame_ = {.size = 1, .skip = spec_.batch_size};
  RequestInputPort request_{"request", MetadataAccessList({ANDROID_SENSOR_TIMESTAMP}), first_frame_};
  InputPort dpm_mode_;
  TypedInputPort<Image> saver_framework_image_{"saver_framework_image"};
  TypedOutputPort<RawImageSet> raw_otf_set_;
  TypedOutputPort<Image> raw_bayer_dma_{"raw_bayer_dma", request_};
  TypedOutputPort<CamDataDump> tuning_point_data_{"tuning_point_data", request_};
  std::vector<Channel> channels_;

  // A frame's image and its data come in any order, and it is saved with the later of the two.
  // The two groups never run side by side, as the node is not parallelizable, so nobody waits for the mutex.
  Mutex mutex_;
  std::deque<std::pair<int64_t, int32_t>> raw_fd_by_frame_number_ ABSL_GUARDED_BY(mutex_);  // the oldest first
  std::map<int64_t, ReprocessingData> awaiting_image_ ABSL_GUARDED_BY(mutex_);
  int64_t last_image_number_ ABSL_GUARDED_BY(mutex_) = -1;  // dropped ones too
};

}  // namespace rezaz
