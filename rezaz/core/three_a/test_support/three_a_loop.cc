/*
 * Closes the loop between the real 3A nodes and a simulated camera. Frames leave RequestNode and
 * pass through the request node to parsing, exposure and white balance. The settings chosen there
 * reach CameraNode, which works out the brightness of a uniform picture, measures it and sends
 * statistics, sensor properties, shutter and torch state back for later frames. Run sends a batch,
 * lets the graph come to rest and checks that the camera got as far as the last frame. CameraNode
 * reads the light and the statistics switches from the loop itself, so a change to them counts
 * from the next run.
 */
#include "rezaz/core/three_a/test_support/three_a_loop.h"

#include "rezaz/core/ae/auto_exposure_decider_node.h"
#include "rezaz/core/ae/auto_exposure_node.h"
#include "rezaz/core/awb/auto_white_balance_node.h"
#include "rezaz/core/stats_parsing/stats_parsing_node.h"
#include "rezaz/core/three_a/test_support/sent_statistics.h"
#include "rezaz/core/three_a/three_a_request_node.h"
#include "rezaz/memory/heap_allocator.h"

namespace rezaz {
namespace {

// In batches. All nodes must be told the same value, since they look back by it: with a batch of
// 2, frame 10 asks for the sensor properties of frame 10 - 2 * 3 = 4.
constexpr int32_t kSensorDelay = 3;
// Level for one lux, one millisecond and a gain of 1. So 400 lux for 10 ms at gain 2 give 400 *
// 0.5 * 10 * 2 = 4000.
constexpr float kLevelPerLuxMs = 0.5F;

}  // namespace

// Frame numbers run on over batches and flushes and do not start again, so an answer can be told
// from that of any earlier batch.
class ThreeALoop::RequestNode : public Node {
 public:
  explicit RequestNode(int32_t batch_size) : Node("requests"), batch_size(batch_size) {
    AddInputGroup({}, {&request, &dpm_mode});
  }
  std::string GetClassName() const override { return "RequestNode"; }
  bool IsSourceNode() const override { return true; }

  // Sends both outputs under the same frame number, so that a node with both inputs can pair them.
  // With a batch size of 2 the third call sends frames 4 and 5, both with the same settings.
  void SendBatch(const std::shared_ptr<const CameraMetadata>& settings) {
    for (int32_t i = 0; i < batch_size; ++i, ++next_frame) {
      // Frame 0 alone names a power mode; the later ones, also in later batches, leave it
      // undefined.
      const PowerMode mode = next_frame == 0 ? PowerMode::kNormal : PowerMode::kUndefined;
      dpm_mode.Send(std::make_shared<DpmFrame>(source.domain(), next_frame, mode, PowerModeUpdateInfo()));
      request.SendPayload(next_frame, MakeRequest(next_frame, settings));
    }
  }

  const int32_t batch_size;
  int64_t next_frame = 0;
  // Must stay above the ports, which are initialized from it. The power mode frames and Flush use
  // the same domain.
  TimeDomainHolder source{std::make_shared<CameraTimeDomain>(ThreeADevice::kCameraId)};
  TypedOutputPort<RequestPayload> request{"request", source};
  OutputPort dpm_mode{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), source};
};

class ThreeALoop::CameraNode : public Node {
 public:
  // The loop is still being constructed when this runs, so its reference may be stored here but
  // not read.
  explicit CameraNode(ThreeALoop& loop) : Node("camera"), loop_(loop) {
    AddInputGroup({&exposure, &ae_stats, &ae_data, &gains, &awb_stats, &awb_response},
                  {&properties, &shutter, &statistics, &torch});
  }
  std::string GetClassName() const override { return "CameraNode"; }

  Status ProcessInput(const InputFrameMap& inputs) override {
    NodeRun run(*this, inputs, exposure);
    // Without an exposure or gains the frame gets no answer and answered_frame stays behind, which
    // the check in Run notices. When both are there, the AE data and the white-balance response
    // must have come too, as they are read below.
    if (run.Get(exposure) == nullptr || run.Get(gains) == nullptr) return run.Finish();
    answered_frame = run.frame_number();
    result = {.exposure = *run.Get(exposure),
              .gains = *run.Get(gains),
              .ae_data = run.GetShared(ae_data),
              .awb_metadata = run.Get(awb_response)->GetMetadata()};
    // The flash result may be null, which counts as an LED that is off.
    const auto& flash = result.ae_data->flash_result;
    const bool lit = flash != nullptr && flash->preflash_state == AeFlashResult::Preflash::kOn;
    const Light& light = loop_.light;
    const Duration time = Nanoseconds(result.exposure.exposure_time_ns);
    // The preflash adds to the light of the scene: at 2 lux and 400 flash_lux, 10 ms and gain 1
    // give 10 without the LED and 402 * 0.5 * 10 = 2010 with it. Nothing clips the level here.
    result.level = (light.lux + (lit ? light.flash_lux : 0)) * kLevelPerLuxMs * ToDoubleMilliseconds(time) *
                   result.exposure.total_gain;

    const auto sensor = MakeSensorProperties(time);
    sensor->analog_gain = result.exposure.total_gain;
    sensor->sensor_frame_count = run.frame_number();
    run.Send(properties, sensor);
    // An hour ahead of the boot clock, so that no deadline reckoned from the shutter passes while
    // a test runs, however slow the machine.
    run.Send(shutter, MakeShutter(GetCurrentBootTimeNanos() + ToInt64Nanoseconds(Hours(1)), time));
    run.Send(torch, TorchAppliedResult{lit ? TorchAppliedResult::State::kOn : TorchAppliedResult::State::kOff});
    // With repeat_statistics the last measurement is sent again, so a frame must have been
    // measured before the flag is set; until then measured_ is null. With lose_statistics the
    // picture is still measured but not sent.
    if (!loop_.repeat_statistics) Measure(*run.Get(ae_stats), *run.Get(awb_stats));
    if (!loop_.lose_statistics) run.Send(statistics, measured_);
    return run.Finish();
  }

  TypedInputPort<ExposureConfig> exposure{"exposure"};
  TypedInputPort<AeStatsConfig> ae_stats{"ae_stats"};
  TypedInputPort<AeFrameData> ae_data{"ae_data"};
  TypedInputPort<WhiteBalanceConfig> gains{"gains"};
  TypedInputPort<AwbStatsConfig> awb_stats{"awb_stats"};
  TypedInputPort<SharedMetadataSource> awb_response{"awb_response"};
  TypedOutputPort<SensorProperties> properties{"properties", exposure};
  TypedOutputPort<ShutterNotification> shutter{"shutter", exposure};
  TypedOutputPort<ExposureStats> statistics{"statistics", exposure};
  TypedOutputPort<TorchAppliedResult> torch{"torch", exposure};

  // Starts below the first frame number, so that a loop without any answer cannot pass the check
  // in Run.
  int64_t answered_frame = -1;
  Result result;

 private:
  // Of the grids and histograms only the first, since the parsers hand on no more by default.
  void Measure(const AeStatsConfig& ae, const AwbStatsConfig& awb) {
    // Red and blue follow from green by the ratios of the light: level 6000 with 0.5 and 0.6 gives
    // 3000, 6000 and 3600.
    const BayerImage image = BayerImage::Uniform(
        ThreeADevice::kImageSize, {result.level * loop_.light.red, result.level, result.level * loop_.light.blue});
    measured_ = MeasureAsFrontEnd(image, {.grid = ae.grid, .histograms = {ae.histograms[0]}}, awb);
  }

  ThreeALoop& loop_;
  std::shared_ptr<ExposureStats> measured_;
};

ThreeALoop::ThreeALoop(const Options& options)
    : device(options.device),
      requests_(graph_.Add<RequestNode>(options.batch_size)),
      camera_(graph_.Add<CameraNode>(*this)) {
  // Nodes must have their sensor modes and connections before the graph starts; the request node,
  // for one, refuses to start without a sensor mode.
  AddNodes(options);
  graph_.StartAll();
}

ThreeALoop::~ThreeALoop() = default;

void ThreeALoop::AddNodes(const Options& options) {
  const int32_t batch = options.batch_size;
  const Size size = ThreeADevice::kImageSize;
  // Returns the node itself, so that its ports can be configured and connected below.
  const auto add = [&](auto node) {
    graph_.AddNode(*node);
    return *node;
  };
  const auto split = add(ThreeARequestNode::Make(
      "three_a_request", device, {.sensor_pipeline_delay = kSensorDelay, .batch_size = batch}, {}, device.camera));
  const auto parsing = add(StatsParsingNode::Make("stats_parsing", device, std::make_shared<HeapAllocator>("grids"),
                                                  {.decimation = batch,
                                                   .stats_delay = kSensorDelay,
                                                   .stats_image_size = size,
                                                   .enable_ae_data_for_awb = true,
                                                   .enable_ae_shutter_notification = true},
                                                  device.camera));
  // The decider flag must agree with the wiring below, where the signal trigger is connected for
  // that shape alone.
  const auto ae = add(AutoExposureNode::Make("ae", device,
                                             {.sensor_pipeline_delay = kSensorDelay,
                                              .batch_size = batch,
                                              .enable_dpm_mode = true,
                                              .enable_shutter_notification = true,
                                              .enable_awb_inputs = true,
                                              .enable_torch_applied_result = true,
                                              .enable_ae_decider_node = options.decider,
                                              .enable_awb_shared_info = true,
                                              .ae_lock_stream_on_second_frame_enabled = true,
                                              .ae_region_size = size},
                                             device.camera));
  const auto awb = add(AutoWhiteBalanceNode::Make("awb", device,
                                                  {.sensor_pipeline_delay = kSensorDelay,
                                                   .batch_size = batch,
                                                   .enable_dpm_mode = true,
                                                   .enable_ae_data = true,
                                                   .enable_ae_exposure_config = true,
                                                   .enable_shutter_notification = true,
                                                   .awb_region_size = size},
                                                  device.camera));
  // Gives the size alone, so the frame rates that the request node hands to its throttler at start
  // keep their defaults.
  split->sensor_mode().Set({size.width, size.height});
  parsing->sensor_mode().Set(device.mode);
  ae->sensor_mode().Set(device.mode);
  ae->sensor_static_properties().Set(device.sensor);
  awb->sensor_mode().Set(device.mode);

  const auto connect = [](const OutputProxy& output, const InputProxyList& inputs) {
    PortProxy::ConnectOrDie(inputs, output);
  };
  const auto camera = [&](auto& port) { return ProxyOf(camera_.get(), port); };
  const OutputProxy request = ProxyOf(requests_.get(), requests_->request);
  const OutputProxy dpm_mode = ProxyOf(requests_.get(), requests_->dpm_mode);
  connect(request, {split->request()});
  connect(dpm_mode, {split->power_mode(), ae->dpm_mode(), awb->dpm_mode()});
  connect(split->ae_request(), {parsing->ae_request(), ae->request()});
  connect(split->awb_request(), {parsing->awb_request(), awb->request()});
  connect(split->throttle_control(), {parsing->ae_throttle_control(), parsing->awb_throttle_control(),
                                      ae->throttle_control(), awb->throttle_control()});
  connect(split->crop_roi(), {parsing->crop_roi(), awb->crop_roi()});
  connect(split->crop_roi_tracked(), {parsing->crop_roi_tracked()});
  connect(split->eis_crop_roi_with_margin(), {parsing->eis_crop_roi_with_margin()});
  connect(parsing->ae_parsed_output(), {ae->parsed_ae()});
  connect(parsing->awb_parsed_output(), {awb->parsed_awb()});
  connect(ae->parsed_ae_feedback_output(), {parsing->parsed_ae_feedback_input()});
  // This output and the next lead back into the node that sends them, so what it says for one
  // frame comes to it as input.
  connect(ae->ae_throttle_hint_output(), {ae->ae_throttle_hint()});
  connect(ae->multicam_streaming_status_history_output(), {ae->multicam_streaming_status_history()});
  connect(awb->awb_parsing_params(), {parsing->awb_parsing_param_input()});
  connect(awb->awb_data(), {ae->awb_data_for_last_frame(), ae->awb_data_for_stats_frame()});
  connect(awb->white_balance_config(), {ae->white_balance_config_for_last_frame(),
                                        ae->white_balance_config_for_stats_frame(), camera(camera_->gains)});
  connect(awb->awb_shared_info(), {ae->awb_shared_info()});
  connect(awb->stats_config(), {camera(camera_->awb_stats)});
  connect(awb->response(), {camera(camera_->awb_response)});

  // Exposure, statistics configuration and AE data must come from a single producer. That is the
  // exposure node itself or, if there is a decider, the decider, which then stands between that
  // node and all who use its results.
  const auto connect_exposure = [&](auto& producer) {
    connect(producer.exposure_config(), {camera(camera_->exposure), awb->ae_exposure_config()});
    connect(producer.stats_config(), {camera(camera_->ae_stats)});
    connect(producer.ae_data(), {camera(camera_->ae_data), awb->ae_data(), parsing->ae_data_for_awb()});
  };
  // Collected first and connected at the end, because the decider adds inputs of its own to both
  // lists.
  InputProxyList properties = {split->sensor_properties(), parsing->ae_sensor_properties(), ae->sensor_properties(),
                               awb->sensor_properties()};
  InputProxyList shutters = {parsing->ae_shutter_notification(), ae->shutter_notification(),
                             awb->shutter_notification()};
  if (options.decider) {
    const auto decider = add(AutoExposureDeciderNode::Make("ae_decider", device, {device.camera, batch, kSensorDelay}));
    connect(request, {decider->request(), decider->scheduler_request()});
    connect(dpm_mode, {decider->dpm_mode(), decider->scheduler_dpm_mode()});
    connect(decider->signal_output(), {decider->signal_input()});
    connect(decider->signal_trigger(), {ae->decider_node_signal_trigger()});
    connect(ae->exposure_config(), {decider->exposure_config_input()});
    connect(ae->stats_config(), {decider->stats_config_input()});
    connect(ae->ae_data(), {decider->ae_data_input()});
    connect(ae->moon_detection_result(), {decider->moon_detection_result_input()});
    connect_exposure(*decider);
    properties.push_back(decider->sensor_per_frame_properties());
    properties.push_back(decider->next_sensor_per_frame_properties());
    shutters.push_back(decider->shutter_notification());
  } else {
    connect_exposure(*ae);
  }
  connect(camera(camera_->properties), properties);
  connect(camera(camera_->shutter), shutters);
  connect(camera(camera_->statistics), {parsing->ae_exposure_stats(), parsing->awb_exposure_stats()});
  connect(camera(camera_->torch), {ae->torch_applied_result()});
}

// Counts batches, not frames: Run(60) with a batch size of 2 sends 120 frames. The result returned
// is the camera's own object, which the next run overwrites, so copy it to compare two runs.
const ThreeALoop::Result& ThreeALoop::Run(int requests) {
  for (int i = 0; i < requests; ++i) {
    requests_->SendBatch(settings_);
    // Each batch is worked off before the next is sent, so that its statistics are there for the
    // frames that follow.
    graph_.RunUntilIdle();
    CHECK_EQ(camera_->answered_frame, requests_->next_frame - 1) << "a request got no exposure or no gains";
  }
  return camera_->result;
}

const ThreeALoop::Result& ThreeALoop::RunWith(uint32_t tag, uint8_t value) {
  Set(tag, value);
  Run();
  // Sends nothing, so the result of the run above stays as it was.
  Set(tag, uint8_t{0});
  return camera_->result;
}

// The batch is sent but not run, so that the flush finds frames still on their way. Its mark is
// the last frame sent: after 60 batches of 2, frames 120 and 121 go out and the mark is 121.
// Whether they are answered is not checked.
void ThreeALoop::Flush() {
  requests_->SendBatch(settings_);
  const int64_t last = requests_->next_frame - 1;
  const std::shared_ptr<TimeDomain>& domain = requests_->source.domain();
  graph_.Flush({{domain, FlushMark{domain, last, static_cast<uint32_t>(last)}}});
  graph_.RunUntilIdle();
}

}  // namespace rezaz
