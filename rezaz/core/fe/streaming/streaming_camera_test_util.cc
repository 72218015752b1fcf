/*
 * Connects the real nodes of a camera into a graph on a simulated machine and turns each request
 * into one result. Send() gives every input that no other node feeds a payload, a drop or a power
 * mode under the same frame number. Worker threads run the nodes as their inputs become ready, and
 * a last node gathers the outputs and wakes Wait(). Results are found by their position, so each
 * frame number has to bring exactly one, also when its pictures are lost. Teardown needs the
 * threads alive until the standby frame is answered.
 */
#include "rezaz/core/fe/streaming/streaming_camera_test_util.h"

#include <filesystem>
#include <utility>

#include "platform/android/sysfs.h"
#include "platform/imaging_driver/factory_calibration.h"
#include "rezaz/api/controllers/buffer_management_controller.h"
#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/core/camera_interface/camera_interface_node.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/frontend_request/frontend_request_node.h"
#include "rezaz/core/raw_preprocessor/raw_preprocessor_node.h"
#include "rezaz/core/raw_to_yuv/raw_to_yuv_node.h"
#include "rezaz/core/sensor/sensor_node.h"
#include "rezaz/core/statistics/statistics_node.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/products/factory/device_context_factory.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/test_support/stats_writer.h"
#include "rezaz_iq/controller/test_support/test_frame.h"

namespace rezaz {
namespace {

// Runs may block until another node has run, so there must be more threads than runs that block at
// one time; otherwise none is left for the run they wait for.
constexpr int kThreads = 8;
constexpr double kBlackLevel = 64;  // of 10 bits

// Is called for the argument of Tablet's base class, hence before the device context is created,
// so that the calibration and the sysfs nodes exist by then. The first check keeps all this from
// being written below the root of the host.
imaging_driver::MachineOptions CalibratedMachine() {
  CHECK_NE(DevicePath("/"), "/") << "The device needs a root of its own";
  const std::string directory = DevicePath("/eeproms");
  std::filesystem::create_directories(directory);
  CHECK(imaging_driver::ProgramEeproms(directory));
  platform::CreateSysfsNodes(DevicePath("/"));
  return {.scene = "grey", .eeprom_dir = directory};
}

// Of a square in the middle.
double MeanLevel(const Image& image) {
  // The image must measure at least 64 pixels each way, or the square would begin before it. An
  // even side gives each of the four positions of a Bayer pattern the same weight, here 1024
  // pixels. In an image of 360 rows the square covers rows 148 to 211.
  constexpr int kSide = 64;
  const auto mapped = *Image::MappedImage::Make(image);
  double sum = 0;
  for (int y = (image.GetHeight() - kSide) / 2; y < (image.GetHeight() + kSide) / 2; ++y) {
    const uint8_t* row = mapped->GetPointer(0) + y * image.format().components()[0].row_stride_bytes;
    for (int x = (image.GetWidth() - kSide) / 2; x < (image.GetWidth() + kSide) / 2; ++x) {
      switch (image.GetHalPixelFormat()) {
        case HalPixelFormat::RAW10:
          // Four pixels share five bytes: one byte each for their upper 8 bits, then one with the
          // lower 2 bits of all four. Pixel 6 has its upper bits in byte 7 and its lower ones in
          // bits 4 and 5 of byte 9. Only this format has the black level taken off here.
          sum += (row[x / 4 * 5 + x % 4] << 2 | (row[x / 4 * 5 + 4] >> x % 4 * 2 & 3)) - kBlackLevel;
          break;
        // The lower byte comes first.
        case HalPixelFormat::RAW16: sum += row[2 * x] | row[2 * x + 1] << 8; break;
        default: sum += row[x];
      }
    }
  }
  return sum / (kSide * kSide);
}

}  // namespace

Tablet::Tablet() : SimulatedMachine(CalibratedMachine()), device_(*CreateDeviceContext("vistelpro")) {}

bool Tablet::IsAnyBlockPowered() const {
  return absl::c_any_of(std::array{"csi", "pdp", "ipp", "z3aa", "itp", "votf"},
                        [&](const char* block) { return IsPowered(block); });
}

ThreadedGraph::ThreadedGraph() {
  for (int i = 0; i < kThreads; ++i) {
    // One permit stands for one ready group. The stop is looked at after the permit is taken, so a
    // thread that Join() wakes ends instead of running a group.
    threads_.emplace_back([this](const std::stop_token& stop) {
      while (ready_.acquire(), !stop.stop_requested()) RunOne();
    });
  }
}

// The stop must be requested before the permits are released. The other way round, a thread could
// spend its permit on a run and then block in acquire() for good, and clear(), which joins the
// threads, would hang. One permit per thread is enough, since none takes a second one after the
// stop.
void ThreadedGraph::Join() {
  for (std::jthread& thread : threads_) thread.request_stop();
  ready_.release(kThreads);
  threads_.clear();
}

void ThreadedGraph::OnNodeAndInputBecameReady(NodeInputGroupHolder* holder) {
  // Comes before the release, so that the thread which wakes up finds the group in the base class.
  ManualGraph::OnNodeAndInputBecameReady(holder);
  ready_.release();
}

// The end of the graph. Its inputs form a single group, so a frame leads to one run and one entry
// in `results_`, in which whatever was dropped stays empty. The entry of frame n is at index n,
// which relies on the runs coming in the order of the frames, from 0 and without a gap.
class StreamingCamera::ResultNode : public Node {
 public:
  explicit ResultNode(bool measure) : Node("results"), measure_(measure) {
    AddInputGroup({&properties, &raw, &processed, &statistics, &yuv}, {});
  }

  std::string GetClassName() const override { return "ResultNode"; }

  Status ProcessInput(const InputFrameMap& inputs) override {
    NodeRun run(*this, inputs, properties);
    // Without measuring the level is 0 but still present, so complete() keeps telling whether
    // everything arrived.
    const auto level = [&](const Image& image) { return measure_ ? MeanLevel(image) : 0; };
    Result result;
    if (const auto* sensor = run.Get(properties)) result.exposure_ms = ToDoubleMilliseconds(sensor->exposure_time);
    if (const Image* image = run.Get(raw)) {
      result.raw = level(*image);
      result.raw_size = image->GetSize();
    }
    if (const RawImageSet* images = run.Get(processed)) result.processed = level(*images->GetPrimaryExposure());
    if (const Image* image = run.Get(yuv)) result.luma = level(*image);
    if (const ExposureStats* stats = run.Get(statistics);
        stats != nullptr && stats->GetPrimaryExposure()->GetAeStats() != nullptr) {
      const rezaz_api::CommonPixelGridStatistics& grid = *stats->GetPrimaryExposure()->GetAeStats();
      // Makes the value present before the loop adds to it. The sum is the mean of the regions'
      // means, each region counting the same whatever its pixel count: two regions with means of
      // 100 and 200 give 100 / 2 + 200 / 2 = 150.
      result.statistics = 0;
      for (size_t region = 0; region < grid.GetNumRegions(); ++region) {
        const auto green = grid.GetRggbRegionStatsV1(region).channels[1];
        *result.statistics += 1.0 * green.sum / green.pixel_count / grid.GetNumRegions();
      }
    }
    // Taken only now, so that measuring the pictures does not hold up a thread in Wait().
    const MutexLock lock(mutex_);
    results_.push_back(result);
    arrived_.SignalAll();
    return run.Finish();
  }

  // Results are kept, so frames may be waited for in any order and more than once. The failure
  // message names the first frame without an answer, which can be an earlier one: with three
  // results, Wait(5) reports frame 3.
  Result Wait(int64_t frame_number) {
    MutexLock lock(mutex_);
    const auto is_answered = [&] {
      // Tells the thread safety analysis, which does not follow the lock into a lambda, that the
      // mutex is held.
      mutex_.AssertHeld();
      return std::ssize(results_) > frame_number;
    };
    CHECK(arrived_.WaitFor(mutex_, kTestTimeout, is_answered)) << "frame " << results_.size() << " is not answered";
    return results_[frame_number];
  }

  TypedInputPort<SensorProperties> properties{"properties"};
  TypedInputPort<Image> raw{"raw", FrameTypePattern::ForAnyImage(), {}};
  TypedInputPort<RawImageSet> processed{
      "processed", FrameTypePattern::ForImageSet(rezaz_api::ExposureMode::kSingleExposure), {}};
  TypedInputPort<ExposureStats> statistics{"statistics"};
  TypedInputPort<Image> yuv{"yuv", FrameTypePattern::ForAnyImage(), {}};

 private:
  const bool measure_;
  Mutex mutex_;
  CondVar arrived_;
  std::vector<Result> results_ ABSL_GUARDED_BY(mutex_);
};

// The sensor node comes first, because its mode decides the size and the format that the others
// are made with. The connections follow, then a source for each input left open, then the feeds
// that say what those sources send. The graph starts once all of this is in place.
StreamingCamera::StreamingCamera(const Tablet& tablet, const Options& options)
    : domain_(std::make_shared<CameraTimeDomain>(EnumToValue(options.position))),
      results_(std::make_shared<ResultNode>(options.measure)) {
  const DeviceContext& device = tablet.device();
  const CameraId camera = *(*device.GetController<ModelSpecificDataController>())
                               ->GetCameraIdFromModuleSpec({.position = options.position});
  const auto sensor = *SensorNode::Make(
      "sensor", device,
      {.camera_id = camera, .size = options.size, .frame_rate_range = {15, 30}, .request_binning_mode = true}, {});
  const std::shared_ptr<SensorNodeView> view = SensorNode::GetView(sensor);
  const rezaz_api::SensorModeInfo& mode = *view->sensor_mode;
  sensor_size_ = mode.output.image.size;
  const std::shared_ptr<Allocator> memory = (*device.GetController<BufferManagementController>())->GetBufferAllocator();
  // Has the size of the sensor mode, not of `options.size`, which is that of the YUV image. The
  // camera interface and the request node share this allocator, and tests reach it through
  // raw_stream() to make an allocation fail.
  raw_stream_ = std::make_shared<StreamAllocator>(*ImageFormat::Make(sensor_size_, HalPixelFormat::RAW10), memory);

  const auto camif = *CameraInterfaceNode::Make("camif", device, raw_stream_,
                                                {.enable_raw_otf_output = true,
                                                 .enable_raw_bayer_dma_output = true,
                                                 .dma_bayer_stream_id = kRawStream,
                                                 .raw_bayer_dma_output_format = HalPixelFormat::RAW10,
                                                 .camera = camera,
                                                 .max_fps = 30,
                                                 .frame_rate = 15,
                                                 .sensor_mode = mode});
  camif->deferred_camera_config().Set(*view->static_properties);
  camif->color_filter_arrangement().Set(view->color_filter_arrangement);
  // Runs ahead of `camif`, whose buffers it allocates, but is made after it because it takes over
  // its config. The -1 stands in the place of a secondary stream; the requests name only
  // kRawStream.
  const auto ahead = std::make_shared<FrontendRequestNode>("ahead", view->color_filter_arrangement, view->sensor_crop,
                                                           camif->config(), -1, raw_stream_);
  const auto rawpp = *RawPreprocessorNode::Make("rawpp", device, memory, camera,
                                                {.tuning_point_set_enabled = true, .sensor_mode = mode});

  const auto stats = *StatisticsNode::Make("stats", device, memory, sensor_size_, camera,
                                           {.bypass_tnr_align_stats = !options.pyramids,
                                            .tuning_input_enabled = true,
                                            .ae_config_enabled = true,
                                            .sensor_properties_enabled = true});
  stats->sensor_mode().Set(mode);
  stats->color_filter_arrangement().Set(view->color_filter_arrangement);
  stats->scaled_rgb_size().Set(Size(256, 192));
  stats->target_yuv_output_size().Set(options.size);

  const auto pipe = *RawToYuvNode::Make(device, memory,
                                        {.name = "pipe",
                                         .camera = camera,
                                         .tuning_point_set_enabled = true,
                                         .pipeline_info = {.pipeline_use_case = PipelineUseCase::kRealtime}});
  pipe->max_frame_rate().Set(30);
  pipe->output_image_size().Set(options.size);
  pipe->active_array_size().Set(view->static_properties->pixel_array_size);
  pipe->sensor_crop_offset().Set(Point());

  const std::shared_ptr<Node> nodes[] = {sensor, ahead, camif, rawpp, stats, pipe, results_};
  for (const auto& node : nodes) graph_.AddNode(node);
  // Each pair is written input first, so data flows from right to left. The sensor's images go
  // both to the camera interface and to the statistics, while the pre-processor gets them only by
  // way of the camera interface.
  const std::pair<InputProxy, OutputProxy> edges[] = {
      {sensor->frontend_nodes_ready_to_process(), ahead->frontend_nodes_ready_to_process()},
      {camif->frontend_nodes_ready_to_process(), ahead->frontend_nodes_ready_to_process()},
      {camif->raw_bayer_dma_allocation(), ahead->raw_bayer_dma_allocation()},
      {camif->sensor_properties(), sensor->properties()},
      {camif->raw_otf_set_input(), sensor->raw_otf_set()},
      {stats->sensor_properties(), sensor->properties()},
      {stats->sensor_input_image_set(), sensor->raw_otf_set()},
      {rawpp->sensor_properties(), sensor->properties()},
      {rawpp->raw_otf_image_set(), camif->raw_otf_set_output()},
      {pipe->raw_image_set(), rawpp->processed_image_set()},
      {pipe->post_sensor_gain_set(), rawpp->applied_gain_set()},
      {{results_.get(), &results_->properties}, sensor->properties()},
      {{results_.get(), &results_->raw}, camif->raw_bayer_dma()},
      {{results_.get(), &results_->processed}, rawpp->processed_image_set()},
      {{results_.get(), &results_->statistics}, stats->exposure_stats()},
      {{results_.get(), &results_->yuv}, pipe->yuv_image()},
  };
  for (const auto& [input, output] : edges) PortProxy::ConnectOrDie(input, output);
  for (const auto& node : nodes) {
    for (InputPort* input : node->input_ports()) {
      // Holds for the edges above, which therefore have to be connected first. Each remaining
      // input gets a source of its own, stored under the input's address, by which Send() looks
      // for the matching feed.
      if (input->IsConnected()) continue;
      const auto source = graph_.Add<SourceNode<ReadySignal>>(node->GetInstanceName() + "_" + input->name(), domain_,
                                                              input->frame_type_pattern());
      PortProxy::ConnectOrDie(InputProxy(node.get(), input), source->output());
      sources_[input] = &source->port;
    }
  }

  // An input may have a source and no feed; Send() then gives it a drop in each frame.
  const auto feed = [&](std::initializer_list<InputProxy> inputs, const auto& make) {
    for (const InputProxy& input : inputs) feeds_.push_back(Feed(input, make));
  };
  feed({sensor->request(), ahead->request(), camif->request(), rawpp->request(), stats->request(), pipe->request()},
       [this](int64_t number) { return MakeFrontEndRequest(number, {kRawStream}, request_.settings); });
  feed({rawpp->white_balance_config(), pipe->white_balance_config()}, [](int64_t) { return WhiteBalanceConfig(); });
  feed({pipe->awb_data()}, [](int64_t) { return MakeDaylightAwbData(); });
  feed({pipe->ae_data()}, [](int64_t) { return AeFrameData(); });
  feed({stats->ae_config()}, [grid = GridOver(sensor_size_)](int64_t) mutable {
    grid.dark_threshold = 0;
    return AeStatsConfig{.grid = grid};
  });
  const std::shared_ptr<TuningPoint> point = TestFrame().MakePoint(**device.GetController<TuningController>());
  // The same point serves all frames and three nodes. It is complete from the start, so its fence
  // is signalled here; nobody else would do it, and a node that waits for it would be stuck.
  point->GetFence()->Signal(OkStatus());
  feed({rawpp->tuning_point_set(), stats->tuning_point_set(), pipe->tuning_point_set()}, [point](int64_t) {
    return TuningPointSet(
        ExposureSetBase<std::shared_ptr<TuningPoint>>(rezaz_api::ExposureMode::kSingleExposure, {point}));
  });
  // Written out instead of using `feed`, because a request can ask for the exposure to be lost,
  // which takes a drop in place of a payload. Otherwise the default of 4 ms is sent as 4000000 ns.
  feeds_.push_back({sensor->config().port(), [this](OutputPort& source, int64_t number) {
                      if (request_.exposure_lost) return source.SendDrop<ExposureConfig>(number);
                      source.SendPayload(
                          number, number,
                          ExposureConfig{.exposure_time_ns = ToInt64Nanoseconds(Milliseconds(request_.exposure_ms)),
                                         .exposure_control_mode = 1});
                    }});
  graph_.StartAll();
}

// The threads must still run for the flush and for the standby frame, as both wait for a result.
// They are joined before the nodes are stopped, so that no run is under way by then.
StreamingCamera::~StreamingCamera() {
  Flush();
  Take({.mode = PowerMode::kStandby});
  graph_.Join();
  graph_.StopAll();
}

int64_t StreamingCamera::Send(const Request& request) {
  request_ = request;
  const int64_t number = next_frame_++;
  const PowerMode mode = request.mode.value_or(PowerMode::kNormal);
  // Only a change is announced. A new camera counts as being in standby, so its first ordinary
  // request announces Normal and the second one kUndefined. A standby request to a camera already
  // in standby announces nothing either.
  const PowerMode announced = std::exchange(mode_, mode) != mode ? mode : PowerMode::kUndefined;
  for (const auto& [input, source] : sources_) {
    const auto feed = absl::c_find_if(feeds_, [&](const InputFeed& feed) { return feed.input == input; });
    if (source->is_dpm_port()) {
      source->Send(std::make_shared<DpmFrame>(
          domain_, number, announced, PowerModeUpdateInfo{.framework_request_id = static_cast<uint32_t>(number)}));
    } else if (feed == feeds_.end() || mode == PowerMode::kStandby) {
      // Every source must send something for each number, or an input group would never be filled
      // and Wait() would fail. In standby this holds back even the inputs that have a feed.
      source->SendOwnDrop(number, nullptr);
    } else {
      feed->send(*source, number);
    }
  }
  return number;
}

StreamingCamera::Result StreamingCamera::Wait(int64_t frame_number) { return results_->Wait(frame_number); }

// Before the first request there is no frame to mark or to wait for. Otherwise the mark carries
// the last number that was sent, and its result, being the last in order, shows that the earlier
// frames are answered too.
void StreamingCamera::Flush() {
  if (next_frame_ == 0) return;
  graph_.Flush({{domain_, FlushMark{domain_, next_frame_ - 1, static_cast<uint32_t>(next_frame_ - 1)}}});
  Wait(next_frame_ - 1);
}

}  // namespace rezaz
