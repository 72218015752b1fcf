/*
 * Runs the Gorlan driver against a simulated sensor and front end, and compares what the driver
 * reports with the simulated registers and with the frames that come out. A typical test powers up
 * and sets a mode with Configure, queues its requests with Stream, and lets the simulated sensor
 * run up to a chosen frame. It then checks shutters, signal levels or registers. The requests of a
 * fresh stream land on frames 1, 3, 4, 5 and so on, which many of the expected numbers rest on.
 * Other tests make commands, events or whole transactions fail and then require a normal stream
 * from the same driver.
 */
#include "rezaz/drivers/sensors/gorlan/gorlan_sensor_driver.h"

#include <cmath>
#include <map>

#include "platform/android/properties.h"
#include "platform/imaging_driver/device_node.h"
#include "platform/imaging_driver/models/csi.h"
#include "platform/imaging_driver/models/sensor.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/drivers/sensors/common/exposure_model.h"
#include "rezaz/drivers/sensors/common/exposure_registers.h"
#include "rezaz/drivers/sensors/common/sensor_bus.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_tables.h"
#include "rezaz/drivers/sensors/test_support/sensor_rig.h"

namespace rezaz {
namespace {

using imaging_driver::SensorModel;
using rezaz_api::SensorPerFrameSettings;
using testing::HasSubstr;
using testing::Not;

// An index into the mode list. This mode has 924 rows of picture in a frame of 5040 lines, so its
// readout leaves much of the frame free for writing settings; mode 0 is used where that time has
// to be short.
constexpr int32_t kSmallestMode = 2;

SensorPerFrameSettings Exposure(double milliseconds, double gain = 1) {
  return {.exposure_time = Milliseconds(milliseconds), .total_gain = gain};
}

// The forced index picks the mode, so that a test does not depend on which one the frame rates
// would select.
SensorModeRequirement Mode(int32_t index) { return {.frame_rate_range = {7.5, 30}, .force_sensor_mode_index = index}; }

// Holds the driver through its base class, so that a test can swap in either the Gorlan driver or
// a generic one built from altered tables. The constructor makes a default driver; tests that need
// other options call Make again.
class GorlanTest : public testing::Test, public SensorRig {
 protected:
  GorlanTest() { Make({}); }

  void Make(const SensorModuleInfo& module, const SensorDriverOptions& options = Options()) {
    // The old driver has to be gone before the new one opens its client. Without this line the
    // right-hand side below would be evaluated first, and two drivers would exist for the same
    // sensor for a moment.
    sensor_ = nullptr;
    sensor_ = std::make_unique<GorlanSensorDriver>(OpenClient(kSensor), module, options);
  }

  // Takes the plain SensorProduct, so the blanking comes from the base class and not from the
  // Gorlan overrides. The tables are copied, and the caller may keep changing its own.
  void MakeFromTables(const SensorTables& tables, const SensorModuleInfo& module = {},
                      const SensorDriverOptions& options = Options()) {
    sensor_ = nullptr;
    sensor_ = std::make_unique<SensorGenericDriver>(std::make_unique<SensorBus>(OpenClient(kSensor)),
                                                    std::make_unique<SensorProduct>(tables), module, options);
  }

  // A failed ASSERT returns from this helper and not from the test that called it, so the test
  // goes on with a sensor that is not configured.
  void Configure(int32_t mode = kSmallestMode) {
    ASSERT_OK(sensor_->PowerUpAndLoadSettings());
    ASSERT_OK(sensor_->SetMode(Mode(mode)));
  }

  // The sensor starts only when all requests are in, so none is late however busy the machine is.
  std::vector<Request> Stream(const std::vector<SensorPerFrameSettings>& frames) {
    RestartFrontEnd();
    // The first request goes in before the start and the others while the start waits at its
    // fence. That is why frames must not be empty.
    std::vector<Request> requests = {Apply(*sensor_, frames[0])};
    // CreateStopFence serves here as a plain fence that the test can signal; StreamOn waits for
    // it.
    const std::shared_ptr<QmisFence> start = sensor_->CreateStopFence();
    EXPECT_OK(sensor_->PrepareStart(false));
    EXPECT_OK(sensor_->StreamOn(requests[0].shutter->request_id(), start));
    for (size_t i = 1; i < frames.size(); ++i) requests.push_back(Apply(*sensor_, frames[i]));
    start->Signal(OkStatus());
    return requests;
  }

  static int64_t Timestamp(const Request& request) {
    EXPECT_OK(Fence::WaitWithTimeout(request.shutter->GetFence(), kTestTimeout));
    // A shutter without a timestamp yields 0, which keeps the helper usable where only the wait
    // matters.
    return request.shutter->GetTimestamp().value_or(0);
  }

  // Returns when that frame has been read out; the next one waits.
  void AdvanceTo(int64_t frame) {
    ASSERT_TRUE(model().StepTo(frame));
    // The simulated sensor and the driver count separately; this makes sure that the driver has
    // taken note of the frame before the test goes on.
    ASSERT_EQ(sensor_->GetCurrentFrameCount(), frame);
  }

  // The wait comes first, because work that is still queued could otherwise be caught before it
  // has switched the sensor off.
  bool IsOffWhenAllIsDone() const { return imaging_driver::WaitUntilIdle() && !IsPowered(kSensor); }
  uint32_t FrameCountRegister() {
    // The simulated sensor updates its registers while it runs, so they are read under its mutex.
    // The tests expect 0xFF here once the sensor has stopped.
    const MutexLock lock(model().mutex());
    return model().ReadRegister(0, 0x0005);
  }

  // Needs a powered sensor, and a mode that is at least chosen. It ends with StreamOff, so that it
  // can be called repeatedly and other streams can follow.
  void ExpectStreams() {
    const std::vector<Request> requests = Stream({Exposure(1)});
    Timestamp(requests[0]);
    EXPECT_GE(sensor_->GetCurrentFrameCount(), 1);
    EXPECT_OK(sensor_->StreamOff(std::nullopt));
  }

  SensorModel& model() { return machine().model<SensorModel>(kSensor); }

  std::unique_ptr<SensorDriver> sensor_;
};

TEST_F(GorlanTest, EveryModeOfEveryVariantStreamsAtItsSizeAndRate) {
  WatchFrames();
  for (const auto& [variant, mode_count] :
       {std::pair<std::string_view, int>{"", 3}, {kGorlanFirstVariant, 4}, {kGorlanSecondVariants[1], 4}}) {
    Make({.variant_name = std::string(variant)});
    ASSERT_EQ(sensor_->GetModes().size(), mode_count);
    ASSERT_OK(sensor_->PowerUpAndLoadSettings());
    for (int index = 0; index < mode_count; ++index) {
      SCOPED_TRACE(testing::Message() << variant << " mode " << index);
      ASSERT_OK(sensor_->SetMode(Mode(index)));
      ASSERT_OK_AND_ASSIGN(const rezaz_api::SensorModeInfo info, sensor_->GetModeInfo());
      // The sensor stops producing after its second frame, so the registers read below belong to a
      // known frame and two frames are there to be compared.
      model().HoldFramesAfter(2);
      const Request first = Stream({Exposure(1)})[0];
      AdvanceTo(2);
      const SensorModel::FrameSettings registers = model().ReadSettings().value();
      // This ends the stream as well, as the last check of the loop confirms, so the registers had
      // to be read before it.
      ASSERT_OK(sensor_->ResetSensorMode());

      const Frame frames[] = {WaitForFrame(1), WaitForFrame(2)};
      EXPECT_EQ(frames[0].size, info.output.image.size);
      // The window lies in the middle of the array. A picture of 1848 rows without binning starts
      // at row (2464 - 1848) / 2 = 308, and one of 1232 rows binned by two covers all rows and
      // starts at 0.
      EXPECT_EQ(registers.window.y, (2464 - frames[0].size.height * info.binning_factor.y) / 2);
      EXPECT_NEAR(registers.frame_time.count(), ToInt64Nanoseconds(first.properties.frame_duration), 40'000);
      EXPECT_NEAR(registers.frame_time.count(), 1e9 / 30, 40'000);
      // The distance between two frames is at least the frame time and has no upper bound here,
      // since a busy machine may delay a frame.
      EXPECT_GE(frames[1].start_ns - frames[0].start_ns, registers.frame_time.count());
      EXPECT_NEAR(registers.readout_time.count(), ToInt64Nanoseconds(info.rolling_shutter_skew), 1000);
      EXPECT_FALSE(sensor_->IsStreaming());
    }
    ASSERT_OK(sensor_->PowerDown(false));
    EXPECT_FALSE(IsPowered(kSensor));
  }
}

TEST(GorlanTablesTest, AModeThatItsTimingDoesNotGiveIsRefused) {
  const auto make = [](const GorlanVariant::Mode& mode) {
    MakeGorlanTables(GorlanVariant{"ORVA", {3280, 2464}, 1.12, {3280, 1848}, 3672, {&mode, 1}}, {});
  };
  // The valid case: 2520 lines give 60 frames a second. The cases below alter one thing at a time:
  // 630 lines would give 240 but cannot hold 1232 rows, 5040 lines give 30 and not 60, and binning
  // by 4 would need 6560 x 4928 pixels of a 3280 x 2464 array.
  make({{1640, 1232}, 2, 60, {113, 2520}});
  EXPECT_DEATH(make({{1640, 1232}, 2, 240, {113, 630}}),
               "ORVA has a mode whose frames have fewer lines than their pic");
  EXPECT_DEATH(make({{1640, 1232}, 2, 60, {113, 5040}}), "whose timing gives 30.* frames a second, not 60");
  EXPECT_DEATH(make({{1640, 1232}, 4, 60, {113, 5040}}), "more than its array");
}

// The signal has to follow the product of exposure time and gains. Against the first request with
// 20 ms, the second gives 20 x 4 / 20 = 4, the third 10 / 20 = 0.5 and the fourth 5 x 12 / 20 = 3.
TEST_F(GorlanTest, ExposureAndGainShapeExactlyTheirFrame) {
  const LogCapture log;
  WatchFrames();
  Configure();
  const std::vector<Request> requests =
      Stream({Exposure(20), Exposure(20, 4), Exposure(10), Exposure(5, 12), Exposure(2, 40), Exposure(30, 1.5)});
  const auto product = [](const SensorProperties& p) { return p.exposure_time * p.analog_gain * p.digital_gain; };
  for (const Request& request : requests) {
    const Frame frame = WaitForFrame(request.properties.sensor_frame_count);
    // The expectation is formed from the reported properties and not from the requested values, so
    // the rounding of exposure and gain does not count as an error.
    const double expected = absl::FDivDuration(product(request.properties), product(requests[0].properties));
    EXPECT_NEAR(frame.signal / WaitForFrame(1).signal, expected, 0.04 * expected) << "frame " << frame.number;
    EXPECT_GE(Timestamp(request), frame.start_ns);
  }
  EXPECT_THAT(log.text(), Not(HasSubstr("Timestamp misaligned")));
  // The second frame has begun before anything can be written for it.
  EXPECT_EQ(requests[1].properties.sensor_frame_count, 3);
  // Six requests take the frames 1, 3, 4, 5, 6 and 7.
  EXPECT_EQ(requests[5].properties.sensor_frame_count, 7);
  // A total gain of 40 is split into the analog maximum of 16 and a digital gain of 2.5.
  EXPECT_EQ(requests[4].properties.digital_gain, 2.5);
}

TEST_F(GorlanTest, ALateRequestTakesTheFirstFrameThatItCanStillReach) {
  WatchFrames();
  Configure();
  model().HoldFramesAfter(3);
  Stream({Exposure(20)});
  AdvanceTo(3);
  const int64_t late = Apply(*sensor_, Exposure(5)).properties.sensor_frame_count;
  // Settings written during frame 3 take effect in frame 5. If too little of frame 3 is left, they
  // are written in frame 4 and show in frame 6.
  ASSERT_THAT(late, testing::AnyOf(5, 6)) << "by how much was left of the third frame";
  AdvanceTo(7);
  for (int frame = 2; frame <= 7; ++frame) {
    // Until the late request's frame the old 20 ms must remain; from then on 5 ms give 5 / 20 =
    // 0.25 of the signal.
    const double expected = frame < late ? 1 : 0.25;
    EXPECT_NEAR(WaitForFrame(frame).signal / WaitForFrame(1).signal, expected, 0.04) << "frame " << frame;
  }
  AdvanceTo(16);  // past the first period of the temperature's samples
  EXPECT_EQ(Apply(*sensor_, Exposure(10)).properties.temperature, 30);
}

TEST_F(GorlanTest, NothingIsWrittenInTheLastMomentsOfAFrame) {
  WatchFrames();
  Configure(/*mode=*/0);  // whose readout fills the frame
  model().HoldFramesAfter(3);
  Stream({Exposure(20)});
  AdvanceTo(3);
  // Frame 3 is nearly over once it has been read out, so the write moves into frame 4 and takes
  // effect in frame 6. Frame 5 must still show the old exposure, and frame 6 shows 10 / 20 = 0.5
  // of it.
  EXPECT_EQ(Apply(*sensor_, Exposure(10)).properties.sensor_frame_count, 6);
  AdvanceTo(6);
  EXPECT_NEAR(WaitForFrame(5).signal / WaitForFrame(1).signal, 1, 0.04);
  EXPECT_NEAR(WaitForFrame(6).signal / WaitForFrame(1).signal, 0.5, 0.04);
}

TEST_F(GorlanTest, TheAnalyzerLearnsHowMuchTimeWasLeftForTheSettings) {
  struct : CameraPerformanceAnalyzer {
    void RecordSensorDuration(uint32_t /*camera*/, int64_t frame_number, int64_t duration_ns) override {
      // Keyed by the number that the request carries, here 7, and not by the sensor's frame count.
      time_left[frame_number] = Nanoseconds(duration_ns);
    }
    std::map<int64_t, Duration> time_left;
  } analyzer;
  sensor_->SetPerformanceAnalyzer(&analyzer);
  Configure(/*mode=*/0);  // whose readout fills the frame
  model().HoldFramesAfter(3);
  Stream({Exposure(20)});
  AdvanceTo(3);
  SensorPerFrameSettings settings = Exposure(10);
  ASSERT_OK(sensor_->ApplyPerFrameSettings({.frame_number = 7, .request_id = 7, .camera_id = CameraId()}, settings));
  // The request that Stream applied before the start leaves no entry; only the one made during the
  // stream does.
  ASSERT_EQ(analyzer.time_left.size(), 1);
  EXPECT_LT(analyzer.time_left[7], Milliseconds(6)) << "of the third frame, which has been read out";
  // The analyzer is local to this test while the driver lives until the fixture is torn down, so
  // the driver must let go of the pointer here.
  sensor_->SetPerformanceAnalyzer(nullptr);
}

// The simulated sensor's frames stand for batches here.
TEST_F(GorlanTest, OneFrameEventServesAWholeBatch) {
  constexpr int kBatch = 4;
  SensorDriverOptions options = Options();
  options.one_frame_event_per_batch = true;
  Make({}, options);
  Configure();
  // No frame comes until StepTo asks for one, so all three batches are queued before the first
  // event.
  model().HoldFramesAfter(0);
  std::vector<Request> frames;
  for (uint32_t id = 0; id < 3; ++id) {
    SensorPerFrameSettings settings = Exposure(1 + id);
    ASSERT_OK_AND_ASSIGN(const SensorFrameResult result,
                         sensor_->ApplyPerFrameSettings({.request_id = id, .batch_size = kBatch}, settings));
    // Batches of four begin at the frames 1, 5 and 9.
    EXPECT_EQ(result.properties.sensor_frame_count, id * kBatch + 1);
    for (int i = 0; i < kBatch; ++i) frames.push_back(AddShutter(*sensor_, id, result.properties, i));
    ASSERT_OK(sensor_->PrepareStart(false));
    ASSERT_OK(sensor_->StreamOn(id, nullptr));
  }
  for (const int batch : {1, 2}) {  // each start writes the next batch's settings, and stamps no frame of it
    // For batch 1 this stamps the frames up to index 3, sets the count to 1 and leaves index 4
    // pending, while the registers already hold the 2 ms of the next batch. For batch 2 the
    // numbers are index 7, count 5, index 8 and 3 ms.
    ASSERT_TRUE(model().StepTo(batch));
    Timestamp(frames[batch * kBatch - 1]);
    EXPECT_EQ(sensor_->GetCurrentFrameCount(), (batch - 1) * kBatch + 1);
    EXPECT_FALSE(frames[batch * kBatch].shutter->GetFence()->IsSignaled());
    EXPECT_EQ(std::lround(model().ReadSettings()->exposure.seconds * 1e3), batch + 1);
  }
  // One event arrives per batch, so the frames inside a batch are spaced by a quarter of the
  // distance between two events. The tolerance of 4 ns covers the rounding of that division.
  const int64_t spacing = (Timestamp(frames[kBatch]) - Timestamp(frames[0])) / kBatch;
  for (int i = 1; i < kBatch; ++i)
    EXPECT_NEAR(Timestamp(frames[kBatch + i]) - Timestamp(frames[kBatch]), i * spacing, 4);
}

TEST_F(GorlanTest, TheFrontEndCanNameItsEventsForEachStream) {
  const SensorDriverOptions events = Options();
  SensorDriverOptions options;
  // The options name no events, so the driver depends on SetFrameEvents to learn them before a
  // stream starts.
  options.front_end_sets_frame_events = true;
  Make({}, options);
  Configure();
  const auto set_events = [&](bool enable) {
    return sensor_->SetFrameEvents(events.frame_start_event, events.frame_end_event, enable, std::nullopt);
  };
  EXPECT_OK(set_events(true));
  EXPECT_OK(set_events(false));  // of a stream that was given up
  // The second round shows that the events can be named again after a stream has used them.
  for (int stream = 0; stream < 2; ++stream) {
    EXPECT_OK(set_events(true));
    ExpectStreams();
  }
}

// Runs the same stop twice, once with the frame end arriving and once with it held back. Both have
// to leave the sensor idle; the second gets there through a timeout, which shows in the log.
TEST_F(GorlanTest, StreamOffCanWaitForTheLastFrameEndInsteadOfPolling) {
  const LogCapture log;
  SensorTables tables = MakeGorlanTables({});
  tables.registers.frame_count_period = 0xFE;
  SensorDriverOptions options = Options();
  options.idle_told_by_frame_end = true;
  MakeFromTables(tables, {}, options);
  Configure(/*mode=*/0);  // whose readout fills the frame
  for (const bool frame_end_comes : {true, false}) {
    if (!frame_end_comes) machine().HoldEvent("csi", imaging_driver::CsiModel::FrameEndCode(0), 1'000'000);
    model().HoldFramesAfter(2);
    Stream({Exposure(1)});
    AdvanceTo(2);
    // A large scale keeps a slow machine from running into the timeout while the event is on its
    // way; a scale of 1 lets the timeout come quickly when no event will. The old value returns at
    // the end of each round.
    const platform::ScopedProperty scale("vendor.camera.sim.timeout_scale", frame_end_comes ? "50" : "1");
    ASSERT_OK(sensor_->StreamOff(std::nullopt));
    EXPECT_EQ(FrameCountRegister(), 0xFF);
  }
  EXPECT_THAT(log.text(), HasSubstr("sensor did not become idle in 100ms"));
  EXPECT_THAT(log.text(), Not(HasSubstr("IDLE with 0xFF framecount")));
}

// Converts exposures and gains, writes the resulting registers and lets the simulated sensor
// compute the exposure back from them. No stream is needed, because the registers are read
// directly.
TEST_F(GorlanTest, TheRegistersSayWhatTheDriverReportsOverTheWholeRange) {
  const SensorSetup setup(
      std::make_unique<SensorProduct>(MakeGorlanTables({.variant_name = std::string(kGorlanFirstVariant)})), {}, {});
  const auto client = OpenEnabledClient(kSensor);
  // The qualified name selects the base class's Submit, which takes a bare client. The ASSERT
  // leaves the lambda alone and not the test.
  const auto write = [&](SensorProgram& program) { ASSERT_OK(program.IoEntryBuilder::Submit(client.get())); };
  // Three values outside the possible range come first, to check the limits. The loop then covers
  // 4 microseconds to 40 seconds in steps of a factor of 1.9.
  std::vector<double> times = {-1, 0, 1e9};
  for (double ms = 0.004; ms < 40'000; ms *= 1.9) times.push_back(ms);
  for (const size_t index : {0, 2}) {
    const ActiveSensorMode mode(setup, index, Mode(index), {});
    const double line = ToDoubleSeconds(mode.info.line_time);
    // These counts lie around the limits of a 16-bit register. A frame needs about 10 lines more
    // than its exposure, so 65525 lines just reach 65535, and 131060 just reach 131070, which is
    // twice as much. The extra 1e-4 ms keeps the conversion, which rounds down, from losing a
    // line.
    for (const int lines : {65525, 65526, 65535, 65536, 131050, 131060, 131071})
      times.push_back(lines * line * 1e3 + 1e-4);
    SensorProgram program;
    program.Set(mode.mode.settings);
    write(program);
    for (const double ms : times) {
      for (const double gain : {0.0, 1.0, 1.001, 3.3, 15.99, 16.0, 16.1, 77.7, 128.0, 500.0}) {
        SCOPED_TRACE(testing::Message() << "mode " << index << ", " << ms << " ms, gain " << gain);
        SensorPerFrameSettings applied = Exposure(ms, gain);
        // Convert also writes what was really achieved back into applied, which the checks below
        // read.
        ASSERT_OK_AND_ASSIGN(const SensorExposureSet set, ExposureModel(setup, mode).Convert(applied));
        AppendRegisterSettings(setup, mode.info, set, true, program);
        write(program);

        const SensorModel::FrameSettings sensor = model().ReadSettings().value();
        const double seconds = ToDoubleSeconds(applied.exposure_time);
        const double wanted = std::clamp(ms / 1e3, line, ToDoubleSeconds(mode.exposure_time_range.max));
        ASSERT_NEAR(sensor.exposure.seconds, seconds, seconds * 2e-5);
        ASSERT_LE(seconds, wanted * (1 + 1e-9));
        // The exposure is rounded down by less than one step. A step is one line as long as there
        // is no shift; with a shift of 1 it is two lines.
        ASSERT_GT(seconds, wanted - line * (1 << set.frame_length_line_lshift) * 1.001);
        ASSERT_FLOAT_EQ(sensor.exposure.analog_gain, applied.gains.analog);
        ASSERT_FLOAT_EQ(sensor.exposure.digital_gain, applied.gains.digital);
        ASSERT_NEAR(applied.gains.analog, std::clamp(gain, 1.0, 16.0), 0.016 * applied.gains.analog);
        ASSERT_LE(applied.gains.digital, 8);
        // Analog, digital and ISP gain together make up the requested gain. A gain of 500 with 16
        // analog and 8 digital leaves 500 / 128 = 3.90625 for the ISP.
        ASSERT_NEAR(applied.gains.analog * applied.gains.digital * *applied.isp_gain, std::max(gain, 1.0), 1e-6);
        const double frame_seconds = sensor.frame_time.count() / 1e9;
        ASSERT_NEAR(frame_seconds, ToDoubleSeconds(applied.frame_duration), frame_seconds * 1e-3);
        // The frame has to hold the exposure and about 10 further lines, and it is not shorter
        // than the 33.3 ms of 30 frames a second.
        ASSERT_GE(frame_seconds, std::max(seconds + 9.9 * line, 0.0333));
      }
    }
  }
}

TEST_F(GorlanTest, ALongFrameIsNotRepeated) {
  Configure();
  model().HoldFramesAfter(0);
  // No request follows the 250 ms exposure. Once its frame is reached, the registers must already
  // hold a short exposure and the usual 5040 lines for the next one, or else the long frame would
  // come again.
  AdvanceTo(Stream({Exposure(1), Exposure(250)})[1].properties.sensor_frame_count);
  EXPECT_LT(model().ReadSettings()->exposure.seconds, 0.011);
  EXPECT_EQ(SensorWord(0x0340), 5040);
}

TEST_F(GorlanTest, AnAlternativeLinkRateChangesTheClockAndKeepsTheFrameRate) {
  ASSERT_OK(sensor_->PowerUpAndLoadSettings());
  ASSERT_OK(sensor_->SetMode(Mode(0), false, false, {.mipi_rates = {500'000, 694'000}}));
  // Rates are offered in thousands. The one near 694'000 is taken and comes out as 565 steps of
  // 1.2288 MHz, which is 694.272 MHz.
  EXPECT_NEAR(sensor_->GetModeInfo()->mipi_rate, 694.272e6, 1e3);
  Timestamp(Stream({Exposure(1)})[0]);
  EXPECT_EQ(SensorWord(0x0306), 113);
  EXPECT_NEAR(model().ReadSettings()->frame_time.count(), 1e9 / 30, 40'000);
}

TEST_F(GorlanTest, TestPatternsComeAndGo) {
  WatchFrames();
  Configure();
  SensorPerFrameSettings solid = Exposure(1);
  solid.test_pattern_mode = 1;
  // The 10-bit value 564 sits in the upper bits of a 32-bit word. The shifted number exceeds the
  // range of int32_t, hence the unsigned constant and the cast.
  solid.test_pattern_data.fill(static_cast<int32_t>(564u << 22));
  SensorPerFrameSettings black = solid;
  black.test_pattern_mode = 5;
  Stream({solid, black, Exposure(20)});
  // The signal is measured above a black level of 64: 564 - 64 = 500, and a black picture gives 0
  // - 64 = -64. The requests are on the frames 1, 3 and 4, so frame 4 shows that the pattern has
  // gone again.
  EXPECT_EQ(WaitForFrame(1).signal, 500);
  EXPECT_EQ(WaitForFrame(3).signal, -64);
  EXPECT_GT(WaitForFrame(4).signal, 10);
}

TEST_F(GorlanTest, AStopFenceLetsTheLastFrameThrough) {
  Configure();
  const std::vector<Request> requests = Stream({Exposure(1), Exposure(1), Exposure(1)});
  const std::shared_ptr<QmisFence> stop = sensor_->CreateStopFence();
  int64_t frames_at_last_shutter = 0;
  // The stop is signaled from the last shutter's listener, so StreamOff can end only after that
  // shutter was answered. The listener holds references to locals, which StreamOff keeps in use
  // until then.
  ASSERT_OK(requests[2].shutter->GetFence()->AddListener([&](const Status&) {
    frames_at_last_shutter = sensor_->GetCurrentFrameCount();
    stop->Signal(OkStatus());
  }));
  ASSERT_OK(sensor_->StreamOff(StandbyRequest{.stop_fence = stop}));
  // The third request belongs to frame 4, so the count must have reached 4 by the time its shutter
  // is answered.
  EXPECT_GE(frames_at_last_shutter, 4);
  EXPECT_EQ(FrameCountRegister(), 0xFF);
}

TEST_F(GorlanTest, StreamOffAnswersEveryShutterAndLeavesNothingForTheNextStream) {
  Configure();
  std::vector frames(4, Exposure(1));
  // The long exposures with gain 16 are still waiting when the stream ends. Their shutters have to
  // be answered all the same, and their gain serves below to recognise leftovers.
  frames.resize(12, Exposure(30, 16));
  const std::vector<Request> requests = Stream(frames);
  const int64_t first = Timestamp(requests[0]);
  ASSERT_OK(sensor_->StreamOff(std::nullopt));
  int64_t previous = 0;
  for (const Request& request : requests) {
    ASSERT_OK_AND_ASSIGN(const int64_t timestamp, request.shutter->GetTimestamp());
    // Compares with the timestamp before it and stores the new one in the same step; equal times
    // are allowed for shutters whose frames did not come.
    EXPECT_GE(timestamp, std::exchange(previous, timestamp));
  }
  EXPECT_EQ(Timestamp(requests[0]), first);

  // The front end keeps counting, so settings that were still waiting would now get their turn.
  Apply(*sensor_, Exposure(1));
  ASSERT_OK(sensor_->PrepareStart(false));
  ASSERT_OK(sensor_->StreamOn(0, nullptr));
  ASSERT_TRUE(model().StepTo(8));
  // A gain of 1 reads as 0 in this register, so another value at frame 8 would come from the
  // stream before.
  EXPECT_EQ(SensorWord(0x0204), 0);
}

TEST_F(GorlanTest, APauseLosesNoShutterAndGivesNoFrameTheSettingsOfAnother) {
  WatchFrames();
  Configure();
  model().HoldFramesAfter(4);
  const std::vector<Request> requests = Stream(
      {Exposure(20), Exposure(10), Exposure(20), Exposure(5), Exposure(20), Exposure(10), Exposure(20), Exposure(5)});
  AdvanceTo(4);
  // A pause stops the sensor, as the register shows, but the driver still counts as streaming, so
  // the queued requests stay valid.
  ASSERT_OK(sensor_->Pause(false, nullptr));
  EXPECT_EQ(FrameCountRegister(), 0xFF);
  EXPECT_TRUE(sensor_->IsStreaming());
  ASSERT_OK(sensor_->Pause(true, nullptr));
  model().HoldFramesAfter(std::nullopt);
  for (size_t i = 1; i < requests.size(); ++i) {
    EXPECT_GT(Timestamp(requests[i]), Timestamp(requests[i - 1]));
    const SensorProperties& properties = requests[i].properties;
    // Each frame is checked against the exposure reported for its own request: 5 ms against the 20
    // ms of frame 1 must give 0.25.
    EXPECT_NEAR(WaitForFrame(properties.sensor_frame_count).signal / WaitForFrame(1).signal,
                absl::FDivDuration(properties.exposure_time, requests[0].properties.exposure_time), 0.04)
        << "request " << i;
  }
}

// Goes through a whole recovery: frame starts are lost, the timeout is reported, the stream is
// paused with an abort, the counter is reset, and the same stream resumes. At the end a power
// cycle has to give an ordinary stream too.
TEST_F(GorlanTest, AFrameStartThatNeverComesIsReportedAndRecoveredFrom) {
  const LogCapture log;
  Configure();
  machine().HoldEvent("csi", imaging_driver::CsiModel::FrameStartCode(0), 1'000'000);
  std::optional<platform::ScopedProperty> scale(std::in_place, "vendor.camera.sim.timeout_scale", "1");
  const std::vector<Request> lost = Stream({Exposure(1), Exposure(2)});
  // At 30 frames a second, 36 frames take 1.2 seconds, while no start of them reaches the driver.
  ASSERT_TRUE(model().StepTo(36));  // more than a second of frames
  ASSERT_THAT(log.text(), HasSubstr("sof timeout, frame count register: "));
  scale.reset();
  model().HoldFramesAfter(std::nullopt);

  sensor_->SetAbortOnPause(true);
  ASSERT_OK(sensor_->Pause(false, nullptr));
  // From this call until ResetSyncCounter(true) the driver is in recovery. The lost shutters are
  // answered, and settings applied meanwhile are reported with a zero exposure.
  sensor_->ResetSyncCounter(false);
  for (const Request& request : lost) EXPECT_TRUE(request.shutter->GetFence()->IsSignaled());
  EXPECT_EQ(Apply(*sensor_, Exposure(25)).properties.exposure_time, ZeroDuration()) << "nothing is written";
  machine().HoldEvent("csi", imaging_driver::CsiModel::FrameStartCode(0), 0);
  // The front end begins to count anew, so it is restarted before the frames are watched and
  // before the driver's counter is released.
  RestartFrontEnd();
  WatchFrames();
  sensor_->ResetSyncCounter(true);
  const Request next = Apply(*sensor_, Exposure(20));
  ASSERT_OK(sensor_->Pause(true, nullptr));
  EXPECT_GE(Timestamp(next), WaitForFrame(next.properties.sensor_frame_count).start_ns);
  // The new request has 20 ms and must give twice the signal of frame 1, which was therefore
  // exposed for about 10 ms.
  EXPECT_NEAR(WaitForFrame(next.properties.sensor_frame_count).signal / WaitForFrame(1).signal, 2, 0.1);

  ASSERT_OK(sensor_->PowerDown(false));
  EXPECT_FALSE(IsPowered(kSensor));
  Configure();
  ExpectStreams();
}

TEST_F(GorlanTest, BatchesBeginWithTheSameFramesAfterARecovery) {
  // The settings are captured by value in a mutable lambda, because ApplyPerFrameSettings takes
  // them by reference and may change them.
  auto first_frame_of_next = [&, settings = Exposure(1)]() mutable {
    return sensor_->ApplyPerFrameSettings({.batch_size = 4}, settings)->properties.sensor_frame_count;
  };
  Configure();
  EXPECT_EQ(first_frame_of_next(), 1);
  ASSERT_OK(sensor_->PrepareStart(false));
  ASSERT_OK(sensor_->StreamOn(0, nullptr));
  ASSERT_OK(sensor_->Pause(false, nullptr));
  sensor_->ResetSyncCounter(false);
  sensor_->ResetSyncCounter(true);
  // The first two batches of four cover the frames 1 to 8, so the next one the driver can serve
  // begins at 9 and the one after it at 13.
  EXPECT_EQ(first_frame_of_next(), 9);  // the front end programs the first two itself
  EXPECT_EQ(first_frame_of_next(), 13);
}

TEST_F(GorlanTest, ARecoveryBeforeTheStartLeavesNoShutterPending) {
  Configure();
  const Request waiting = Apply(*sensor_, Exposure(1));
  sensor_->ResetSyncCounter(false);
  sensor_->ResetSyncCounter(true);
  // The stream has not started, so no frame start could answer this shutter; the reset has to do
  // it.
  EXPECT_TRUE(waiting.shutter->GetFence()->IsSignaled());
  ExpectStreams();
}

TEST_F(GorlanTest, WhatAnAbortingPauseHasCancelledIsWrittenAgain) {
  Configure();
  SensorPerFrameSettings solid = Exposure(1);
  solid.test_pattern_mode = 1;
  solid.test_pattern_data.fill(static_cast<int32_t>(564u << 22));
  model().HoldFramesAfter(1);
  Stream({Exposure(1), Exposure(1), Exposure(1), solid});
  AdvanceTo(1);
  sensor_->SetAbortOnPause(true);
  ASSERT_OK(sensor_->Pause(false, nullptr));
  ASSERT_OK(sensor_->Pause(true, nullptr));
  // The pattern was queued before the pause but cancelled. If the driver took it for already
  // written, it would leave it out here, and the color would be missing at frame 5.
  Apply(*sensor_, solid);
  ASSERT_TRUE(model().StepTo(5));
  EXPECT_EQ(model().ReadSettings()->solid_color[0], 564);
}

TEST_F(GorlanTest, AnAbortThatTheEndOfTheStreamHasOvertakenSparesTheNextOne) {
  Configure();
  ExpectStreams();
  // The request to abort arrives when the stream is already over. It must not be kept for the
  // pause of the next stream, which would then lose its fourth request.
  sensor_->SetAbortOnPause(true);
  ASSERT_OK(sensor_->Pause(false, nullptr));

  model().HoldFramesAfter(1);
  Stream({Exposure(1), Exposure(1), Exposure(1), Exposure(1, 2)});
  AdvanceTo(1);
  ASSERT_OK(sensor_->Pause(false, nullptr));
  ASSERT_OK(sensor_->Pause(true, nullptr));
  ASSERT_TRUE(model().StepTo(5));
  // The fourth request belongs to frame 5, and its gain of 2 reads as 512. Had the pause aborted,
  // this value would not be there.
  EXPECT_EQ(SensorWord(0x0204), 512);
}

TEST_F(GorlanTest, ARecoveryThatIsGivenUpDoesNotOutlastItsStream) {
  Configure();
  Timestamp(Stream({Exposure(1)})[0]);
  ASSERT_OK(sensor_->Pause(false, nullptr));
  // The recovery is begun and not ended. After the power cycle, settings must be applied in full
  // again and not reported as empty.
  sensor_->ResetSyncCounter(false);
  ASSERT_OK(sensor_->PowerDown(false));
  Configure();
  EXPECT_EQ(Apply(*sensor_, Exposure(1, 2)).properties.analog_gain, 2);
}

TEST_F(GorlanTest, ASensorThatRefusesToStopIsPoweredDownAllTheSame) {
  Configure();
  Timestamp(Stream({Exposure(1)})[0]);
  // The count of 100 makes retries fail too, so switching off cannot depend on a submitted
  // transaction.
  machine().FailCommand(kSensor, QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO, 100);
  EXPECT_OK(sensor_->PowerDown(/*reset_mode=*/true));
  EXPECT_FALSE(IsPowered(kSensor));
}

TEST_F(GorlanTest, AnAbortedStartAnswersItsShutterAndCanBeTriedAgain) {
  SensorDriverOptions options = Options();
  options.sensor_ispfe_sync_in_kernel_without_barrier = true;
  Make({}, options);
  Configure();
  // In the first round the front end reports an abort, in the second it succeeds. The second round
  // runs without a new Configure, so the abort must leave the driver ready for another start.
  for (const Status& front_end : {AbortedError("flushed"), OkStatus()}) {
    const Request request = Apply(*sensor_, Exposure(1));
    ASSERT_OK(sensor_->PrepareStart(false));
    ASSERT_OK_AND_ASSIGN(const auto fence, sensor_->StreamOn(request.shutter->request_id(), nullptr));
    // The driver counts as streaming from StreamOn on, before the fence tells how the front end
    // fared; an abort takes this back.
    EXPECT_TRUE(sensor_->IsStreaming());
    fence->Signal(front_end);
    Timestamp(request);
    EXPECT_EQ(sensor_->IsStreaming(), front_end.ok());
    EXPECT_EQ(sensor_->GetCurrentFrameCount() > 0, front_end.ok());
  }
}

TEST_F(GorlanTest, AWrongIdIsRetriedAndThenRefused) {
  const LogCapture log;
  SensorTables tables = MakeGorlanTables({});
  // The simulated sensor answers with 0x355, so this expectation cannot be met however often the
  // id is read.
  tables.sensor_id = 0x356;
  MakeFromTables(tables, {.retry_read_sensor_id = true});
  EXPECT_THAT(sensor_->PowerUpAndLoadSettings(),
              StatusIs(StatusCode::kFailedPrecondition, HasSubstr("ReadSensor id failed")));
  EXPECT_THAT(log.text(), HasSubstr("retry count:4"));
  EXPECT_THAT(log.text(), HasSubstr("Incorrect sensor ID: Expected: 356  Actual: 355"));
  EXPECT_THAT(sensor_->SetMode(Mode(0)), StatusIs(StatusCode::kFailedPrecondition));
  // Although the power-up was refused, the sensor may still have power, and PowerDown has to
  // switch it off.
  ASSERT_OK(sensor_->PowerDown(false));
  EXPECT_TRUE(IsOffWhenAllIsDone());
}

TEST_F(GorlanTest, AfterAnyRefusedCommandTheSensorGoesOffAndWorksAgain) {
  // The calls of a stream's life in the order they need, one per entry. To test a fault in one of
  // them, the loop below runs the entries before it normally.
  const std::function<Status()> steps[] = {
      [&]() -> Status {
        RETURN_IF_ERROR(sensor_->PowerUp(/*non_blocking=*/true, /*load_settings_in_early_stage=*/true));
        return sensor_->PowerUpAndLoadSettings();
      },
      [&] { return sensor_->SetMode(Mode(kSmallestMode)); },
      [&, settings = Exposure(1)]() mutable { return sensor_->ApplyPerFrameSettings({}, settings).status(); },
      [&] { return sensor_->PrepareStart(false); },
      [&] { return sensor_->StreamOn(0, nullptr).status(); },
      [&, settings = Exposure(1)]() mutable { return sensor_->ApplyPerFrameSettings({}, settings).status(); },
      [&] { return sensor_->StreamOff(std::nullopt); },
  };
  // Pairs of the step that should fail and the command that is refused in it. Transaction submits
  // are added for every step below, which makes 11 faults for the 7 steps.
  std::vector<std::pair<size_t, uint32_t>> faults = {{0, QMIS_CMD_ID_DEVICE_ENABLE},
                                                     {0, QMIS_CMD_ID_REGISTER_IO},
                                                     {0, QMIS_CMD_ID_EVENT_CONTROL_SET},
                                                     {4, QMIS_CMD_ID_EVENT_CONTROL_SET}};
  for (size_t step = 0; step < std::size(steps); ++step) faults.push_back({step, QMIS_CMD_ID_TRANSACTION_SUBMIT});
  for (const auto& [step, command] : faults) {
    SCOPED_TRACE(testing::Message() << "step " << step << ", command " << command);
    for (size_t i = 0; i < step; ++i) ASSERT_OK(steps[i]());
    // With 100 refusals a retry within the step cannot hide the fault. The count of 0 further down
    // lifts the fault again, so that PowerDown meets a working device.
    machine().FailCommand(kSensor, command, -EIO, 100);
    EXPECT_FALSE(steps[step]().ok());
    machine().FailCommand(kSensor, command, -EIO, 0);
    ASSERT_OK(sensor_->PowerDown(false));
    ASSERT_TRUE(IsOffWhenAllIsDone());
    EXPECT_FALSE(sensor_->IsStreaming());
    Configure();
    ExpectStreams();
    ASSERT_OK(sensor_->PowerDown(false));
  }
}

// Nobody waits for these two lists, so a disturbance of the bus shows only afterwards.
TEST_F(GorlanTest, SettingsThatWereLostOnTheirWayAreWrittenAgain) {
  // Waits until earlier transactions have run, so that the fault hits the next one and not one
  // that is still under way.
  const auto lose_next = [&] {
    ASSERT_TRUE(imaging_driver::WaitUntilIdle());
    machine().FailCommand(kSensor, imaging_driver::FaultPlan::kTransactionRun, -EIO);
  };
  // The first round loses the list of LoadInitSettings, the second the list of SetMode. Both calls
  // still succeed, since the loss happens after the submission.
  for (const bool loses_mode : {false, true}) {
    ASSERT_OK(sensor_->PowerUp(false, false));
    ASSERT_OK(sensor_->LoadOtpAndResetSettings());
    if (!loses_mode) lose_next();
    ASSERT_OK(sensor_->LoadInitSettings(false));
    if (loses_mode) lose_next();
    ASSERT_OK(sensor_->SetMode(Mode(kSmallestMode)));
    ASSERT_TRUE(imaging_driver::WaitUntilIdle());
    ExpectStreams();
    EXPECT_EQ(SensorWord(0x0136), 0x1893);
    // This word holds the picture's width, so it shows that the mode's list has arrived in the
    // end.
    EXPECT_EQ(SensorWord(0x034C), sensor_->GetModeInfo()->output.image.size.width);
    ASSERT_OK(sensor_->PowerDown(true));
  }
}

// Frames that were programmed for it wait for the start, so no further request may come that would try it again.
TEST_F(GorlanTest, AStartThatWasLostOnItsWayIsWrittenAgainOnce) {
  // With one loss the second attempt starts the sensor. With two the attempt is lost as well, and
  // the start is given up: the shutter is still answered, but the driver no longer counts as
  // streaming.
  for (const int losses : {1, 2}) {
    SCOPED_TRACE(losses);
    Configure();
    const Request request = Apply(*sensor_, Exposure(1));
    ASSERT_OK(sensor_->PrepareStart(false));
    // The fault has to hit the start itself, so the transactions before it must have run.
    ASSERT_TRUE(imaging_driver::WaitUntilIdle());
    machine().FailCommand(kSensor, imaging_driver::FaultPlan::kTransactionRun, -EIO, losses);
    ASSERT_OK(sensor_->StreamOn(request.shutter->request_id(), nullptr));
    Timestamp(request);
    EXPECT_EQ(sensor_->IsStreaming(), losses == 1);
    EXPECT_EQ(sensor_->GetCurrentFrameCount() > 0, losses == 1);
    ASSERT_OK(sensor_->PowerDown(false));
  }
}

// The parameter tells whether the sensor is streaming when it is suspended or has merely been
// given its settings.
class GorlanSuspendTest : public GorlanTest, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(WhileStreaming, GorlanSuspendTest, testing::Bool());

TEST_P(GorlanSuspendTest, ResumeRestoresWhatSuspensionHasTaken) {
  Configure();
  if (GetParam()) {
    Stream({Exposure(1, 2)});
    ASSERT_TRUE(model().StepTo(1));
  } else {
    Apply(*sensor_, Exposure(1, 2));
  }
  ASSERT_OK(sensor_->Suspend());
  EXPECT_FALSE(sensor_->IsStreaming());
  SensorPerFrameSettings settings = Exposure(1);
  // Even a request that would write nothing is refused while the sensor is suspended.
  EXPECT_THAT(sensor_->ApplyPerFrameSettings({.properties_only = true}, settings).status(),
              StatusIs(StatusCode::kFailedPrecondition, "Sensor device suspended."));
  ASSERT_OK(sensor_->Resume(false));
  ASSERT_OK(sensor_->PrepareStart(false));
  ASSERT_OK(sensor_->StreamOn(0, nullptr));
  ASSERT_TRUE(model().StepTo(1));
  EXPECT_GE(sensor_->GetCurrentFrameCount(), 1);
  EXPECT_EQ(SensorWord(0x0136), 0x1893);
  // The gain of 2, which reads as 512, was set before the suspension. No request came after it, so
  // Resume and the new start must have restored the value themselves.
  EXPECT_EQ(SensorWord(0x0204), 512);
}

TEST_F(GorlanTest, AModeThatWasOnlyChosenIsWrittenBeforeTheStart) {
  // A virtual mode can be set without power, so its list has not been written yet. The start
  // within ExpectStreams has to make up for it.
  ASSERT_OK(sensor_->SetMode(Mode(kSmallestMode), /*is_virtual=*/true));
  ASSERT_OK(sensor_->PowerUp(true, true));
  ASSERT_OK(sensor_->PowerUp(false, false));
  ExpectStreams();
}

// Or else a flash that waits for it would count as lit ever after.
TEST_F(GorlanTest, NobodyAwaitsAStartThatWasCalledOff) {
  Configure();
  const std::shared_ptr<QmisFence> called_off = Apply(*sensor_, Exposure(1)).properties.stream_start;
  // An empty result means that the fence is still pending: the start is neither done nor called
  // off.
  EXPECT_EQ(called_off->WaitForDone(ZeroDuration()), std::nullopt);
  const std::shared_ptr<QmisFence> next = Apply(*sensor_, Exposure(1)).properties.stream_start;
  // The second request before the start replaces the first, whose fence must now carry an error.
  // value_or turns a fence that is still pending into OK, so the check would fail for it too.
  EXPECT_FALSE(called_off->WaitForDone(ZeroDuration()).value_or(OkStatus()).ok());
  ASSERT_OK(sensor_->PrepareStart(false));
  ASSERT_OK(sensor_->StreamOn(0, nullptr));
  EXPECT_EQ(next->WaitForDone(kTestTimeout), OkStatus());
}

TEST_F(GorlanTest, SoftwareSyncDelaysTheStartAndPushesFramesBack) {
  Configure();
  const Time asked = SensorNow();
  sensor_->SetSyncSettings({.stream_on_delay = Milliseconds(80), .reference_time = asked});
  const Request first = Apply(*sensor_, Exposure(1));
  const std::shared_ptr<QmisFence> start = sensor_->CreateStopFence();
  ASSERT_OK(sensor_->PrepareStart(false));
  ASSERT_OK(sensor_->StreamOn(0, start));
  EXPECT_EQ(Apply(*sensor_, Exposure(1)).properties.sensor_frame_count, 3);
  sensor_->SetSyncSettings({.sync_offset = Milliseconds(70), .offset_frames = 2});
  // The frame after 3 would be 4; an offset of two frames moves it to 6.
  EXPECT_EQ(Apply(*sensor_, Exposure(1)).properties.sensor_frame_count, 6);
  start->Signal(OkStatus());
  EXPECT_GE(FromUnixNanos(Timestamp(first)) - asked, Milliseconds(80));

  ASSERT_TRUE(model().StepTo(2));
  sensor_->SetSyncSettings({.sync_offset = Milliseconds(12)});
  const SensorProperties lengthened = Apply(*sensor_, Exposure(1)).properties;
  // Of the 12 ms asked for, one frame takes up 5 ms: 5040 lines for 33.33 ms become about 5796.
  // The reported duration stays at 33.33 ms, and the next frame is back at 5040 lines.
  EXPECT_NEAR(lengthened.exposure_set->frame_length, 5040 * (1 + 5 / 33.33), 2);
  EXPECT_NEAR(ToDoubleMilliseconds(lengthened.frame_duration), 33.33, 0.02);
  EXPECT_EQ(Apply(*sensor_, Exposure(1)).properties.exposure_set->frame_length, 5040);
}

TEST_F(GorlanTest, SoftwareSyncLeavesOutFramesBeforeTheNextOneAlsoOfTheVirtualCamera) {
  Configure();
  GorlanSensorDriver twin(OpenClient(kSensor), {.module_spec = {.instance = SensorInstance::kVirtual}}, {});
  ASSERT_OK(twin.SetMode(Mode(kSmallestMode), /*is_virtual=*/true));
  sensor_->SetVirtualDriver(&twin);
  const Request first = Apply(*sensor_, Exposure(1));
  const std::shared_ptr<QmisFence> start = sensor_->CreateStopFence();
  ASSERT_OK(sensor_->PrepareStart(false));
  ASSERT_OK(sensor_->StreamOn(0, start));
  EXPECT_EQ(Apply(*sensor_, Exposure(1)).properties.sensor_frame_count, 3);
  sensor_->SetSyncSettings({.offset_frames = 1});
  SensorPerFrameSettings settings = Exposure(1);
  // The twin only computes the exposure and the physical driver writes it, so the skipped frame
  // must show in the driver that writes.
  ASSERT_OK_AND_ASSIGN(const SensorFrameResult computed,
                       twin.ApplyPerFrameSettings({.properties_only = true}, settings));
  ASSERT_OK_AND_ASSIGN(const SensorFrameResult written,
                       sensor_->ApplyPerFrameSettings({.precomputed = computed.properties.exposure_set}, settings));
  // The frame after 3 would be 4, and the offset of one makes it 5. The next request follows
  // directly with 6, so the offset is spent once.
  EXPECT_EQ(written.properties.sensor_frame_count, 5);
  EXPECT_EQ(Apply(*sensor_, Exposure(1)).properties.sensor_frame_count, 6);
  start->Signal(OkStatus());
  // The driver holds a pointer to twin, which is a local and would be destroyed before the
  // fixture's sensor_.
  sensor_ = nullptr;
}

TEST_F(GorlanTest, SoftwareSyncLengthensBothFramesOfAPairAndReportsWhatWasAskedFor) {
  SensorTables tables = MakeGorlanTables({});
  tables.modes[0].exposure_count = 2;
  tables.modes[0].post_process = rezaz_api::kPostProcessMultiframeHdr;
  MakeFromTables(tables);
  ASSERT_OK(sensor_->SetMode(Mode(0), /*is_virtual=*/true));
  // The mode is only virtual and no sensor runs, so the frame count that a stream would have
  // reached is set by hand.
  sensor_->SetCurrentFrameCount(2);
  sensor_->SetSyncSettings({.sync_offset = Milliseconds(12)});
  SensorPerFrameSettings settings = Exposure(1);
  settings.frame_duration = Milliseconds(100);
  ASSERT_OK_AND_ASSIGN(const SensorFrameResult result,
                       sensor_->ApplyPerFrameSettings({.properties_only = true}, settings));
  // Both frames of the pair are lengthened by 5 ms, so the settings go from 100 ms to 110 ms,
  // while the result reports the 100 ms that were requested.
  EXPECT_NEAR(ToDoubleMilliseconds(settings.frame_duration), 110, 0.1);
  EXPECT_NEAR(ToDoubleMilliseconds(result.properties.frame_duration), 100, 0.1);
}

TEST_F(GorlanTest, ARefusedStartWithTheVirtualOutputWritesItTheNextTime) {
  SensorTables tables = MakeGorlanTables({});
  tables.modes[kSmallestMode].virtual_state = false;
  tables.modes[kSmallestMode].virtual_transition_setting = {.to_virtual = {{0x034E, 1}, {0x034F, 0xCE}}};
  MakeFromTables(tables);
  Configure();
  // One refusal makes the first PrepareStart fail. The second must write the list again and not
  // assume that the output has already been switched.
  machine().FailCommand(kSensor, QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO, 1);
  EXPECT_FALSE(sensor_->PrepareStart(/*virtual_mode=*/true).ok());
  ASSERT_OK(sensor_->PrepareStart(/*virtual_mode=*/true));
  ASSERT_OK(sensor_->StreamOn(0, nullptr));
  ASSERT_TRUE(model().StepTo(1));
  // The list holds the height in two bytes: 1 x 256 + 0xCE = 462.
  EXPECT_EQ(SensorWord(0x034E), 462);
}

// The smallest mode gets a virtual camera with half its height: by a pair of lists, or as one of several transitions.
class GorlanTransitionTest : public GorlanTest, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(HasSeveralTransitions, GorlanTransitionTest, testing::Bool());

TEST_P(GorlanTransitionTest, ASwitchToTheVirtualCameraReachesTheFrameOfItsSettings) {
  constexpr uint32_t kWrittenAfterwards = 0x4000;
  // Splits a height into its high and low byte: 462 becomes 1 and 0xCE, 924 becomes 3 and 0x9C.
  const auto height = [](uint64_t lines) {
    return SensorRegisterSettings{{0x034E, lines >> 8}, {0x034F, lines & 0xFF}};
  };
  SensorTables tables = MakeGorlanTables({});
  rezaz_api::SensorMode& mode = tables.modes[kSmallestMode];
  mode.virtual_state = false;
  if (GetParam()) {
    // The entry with 100 rows belongs to another source mode and would show up as a wrong height
    // if it were picked. Entry 1 leads back to the full height, and entry 2 is the one that the
    // twin selects below.
    mode.transition_info = {{.settings = height(100), .source_mode_index = 0},
                            {.settings = height(924), .source_mode_index = kSmallestMode},
                            {.settings = height(462), .post_switch_settings = {{kWrittenAfterwards + 1, 7}}}};
  } else {
    mode.virtual_transition_setting = {.to_physical = height(924), .to_virtual = height(462)};
  }
  GorlanSensorDriver twin(OpenClient(kSensor), {.module_spec = {.instance = SensorInstance::kVirtual}}, {});
  MakeFromTables(tables);
  WatchFrames();
  Configure();
  ASSERT_OK(twin.SetMode(Mode(kSmallestMode), /*is_virtual=*/true));
  twin.SetTransitionIndex(2);
  sensor_->SetVirtualDriver(&twin);

  std::vector<Request> requests = {Apply(*sensor_, Exposure(10))};
  const std::shared_ptr<QmisFence> start = sensor_->CreateStopFence();
  ASSERT_OK(sensor_->PrepareStart(false));
  ASSERT_OK(sensor_->StreamOn(0, start));
  requests.push_back(Apply(*sensor_, Exposure(10)));
  SensorPerFrameSettings settings = Exposure(30);
  ASSERT_OK_AND_ASSIGN(const SensorFrameResult computed,
                       twin.ApplyPerFrameSettings({.properties_only = true}, settings));
  ASSERT_OK_AND_ASSIGN(const SensorFrameResult switched,
                       sensor_->ApplyPerFrameSettings({.precomputed = computed.properties.exposure_set}, settings));
  // A switch belongs to the request applied just before it, here the one for frame 4. The request
  // after it is for frame 5, and the second switch brings that frame back to the full height.
  ASSERT_OK(sensor_->TransitDuringStreaming(/*transit_to_virtual=*/true, /*transit=*/true, /*immediately=*/false));
  requests.push_back(Apply(*sensor_, Exposure(10)));
  ASSERT_OK(sensor_->TransitDuringStreaming(false, true, false));
  start->Signal(OkStatus());

  EXPECT_EQ(switched.properties.sensor_frame_count, 4);
  EXPECT_EQ(WaitForFrame(3).size.height, 924);
  EXPECT_EQ(WaitForFrame(4).size.height, 462);
  // 30 ms against 10 ms gives 3, which shows that the exposure and the new height reach the same
  // frame.
  EXPECT_NEAR(WaitForFrame(4).signal / WaitForFrame(3).signal, 3, 0.15);
  EXPECT_EQ(WaitForFrame(5).size.height, 924);
  EXPECT_GE(Timestamp(requests[2]), WaitForFrame(5).start_ns);
  EXPECT_GE(twin.GetCurrentFrameCount(), 4);
  // The post-switch list writes 7 into the low byte of this word. The pair of lists has no such
  // part, so the word stays 0 there.
  EXPECT_EQ(SensorWord(kWrittenAfterwards), GetParam() ? 7 : 0);
  EXPECT_EQ(twin.GetFrameTime(0, false), computed.properties.frame_duration);

  // The camera that leaves takes its frame time with it, for which the next immediate switch would wait.
  Apply(*sensor_, Exposure(900));
  ASSERT_OK(sensor_->TransitDuringStreaming(false, /*transit=*/false, false));
  EXPECT_EQ(sensor_->GetSensorProperties().frame_duration, Milliseconds(33));
  // The driver still points to twin, a local that goes before the fixture's members do, so it is
  // destroyed first.
  sensor_ = nullptr;
}

}  // namespace
}  // namespace rezaz
