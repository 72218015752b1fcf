// Frames reach memory, corrected as they were programmed.
#include <deque>
#include <thread>

#include "platform/imaging_driver/models/sensor.h"
#include "platform/test_support/rounds.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/receiver/receiver_test_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"

namespace rezaz {
namespace {

using ::testing::AllOf;
using ::testing::Each;
using ::testing::HasSubstr;

// The largest value of 14 bits, which is the range of the processed images.
constexpr double kFullScale = 16383;
// Offsets within the 2 x 2 colour pattern, as Pixels::Mean takes them. This green is the one in
// the blue rows.
constexpr Point kBlue{0, 0}, kGreen{1, 0}, kRed{1, 1};
// Blue, green of the blue rows, green of the red rows, red: the same order as the black levels of
// the optics.
constexpr Point kColors[] = {kBlue, kGreen, {0, 1}, kRed};

// With the sample tuning: a black level of 64, and nothing else.
void ExpectHoldsFrames(TestCamera& camera, const TestCamera::Batch& batch) {
  // A fatal assertion only leaves this function. Stream notices it through HasFatalFailure.
  ASSERT_OK(batch.status) << "frame " << batch.target;
  for (int i = 0; i < camera.options.batch_size; ++i) {
    SCOPED_TRACE(testing::Message() << "link " << camera.options.link << ", frame " << batch.target + i);
    // Both fences are awaited before the memory is read, since the devices may write until then.
    ASSERT_OK(Outcome(*batch.raw.images[i]));
    ASSERT_OK(Outcome(*batch.processed[i]));
    // Needs RecordFrames to have been called before the frame was sent. A frame that the link did
    // not deliver comes back empty and fails the comparison.
    const std::vector<uint16_t> sent = camera.TakeFrame(batch.target + i);
    ASSERT_TRUE(ReadPixels(*batch.raw.images[i]).values == sent);
    const Pixels processed = ReadPixels(*batch.processed[i]);
    // A sample is enough here, and as 37 is odd it reaches every colour. The 959 is 1023 less the
    // black level: 64 or below gives 0, 500 gives 7448 and 1023 gives 16383. One step of the input
    // is about 17 steps of the output, so the tolerance is little more than one input step.
    for (size_t p = 0; p < sent.size(); p += 37)
      ASSERT_NEAR(processed.values[p], std::max(sent[p] - 64, 0) * kFullScale / 959, 20);
    // Exactly one signal: a second would mean that the buffer had been completed twice.
    EXPECT_EQ(CountSignals(*batch.raw.images[i]), 1);
    EXPECT_EQ(CountSignals(*batch.processed[i]), 1);
  }
  if (camera.options.pyramids) EXPECT_OK(Outcome(*batch.pyramids.align_stats));
}

// Keeps three batches ahead. Without a sensor the camera steps its link itself.
void Stream(ReceiverRig& rig, TestCamera& camera, int batches, std::string_view sensor = "") {
  // Goes straight to the sensor's registers, one byte for each address, under the model's lock
  // because the machine uses the model at the same time. It must not be called without a sensor
  // name.
  const auto write_sensor = [&](std::initializer_list<std::pair<int, int>> bytes) {
    imaging_driver::DeviceNode& node = rig.machine().node(sensor);
    const MutexLock lock(node.model().mutex());
    for (const auto& [address, value] : bytes) node.model().WriteRegister(0, address, value);
  };
  const int size = camera.options.batch_size;
  std::deque<TestCamera::Batch> in_flight;
  // A fatal failure ends the loop early. The question covers the whole test, so a failure in one
  // camera's thread also stops the others.
  for (int next = 0, done = 0; done < batches && !testing::Test::HasFatalFailure(); ++done) {
    // The first round programs three batches, later ones a single batch, until none are left. With
    // batches of four the targets are 1, 5, 9 and so on.
    for (; next < std::min(done + 3, batches); ++next) in_flight.push_back(camera.Program(1 + next * size));
    if (sensor.empty()) {
      camera.Step(size);
    } else if (done == 0) {
      // 320 x 240 pixels of the whole array, a frame every 5 ms.
      rig.machine().node(sensor).AddPowerUser();
      // Values of two bytes have the high one at the lower address: 0x34C and 0x34D give 0x140, a
      // width of 320, and 0x348 and 0x349 give 0xCCF, or 3279, the last column of an array 3280
      // wide. Register 0x100 starts the stream and so comes last, when the rest is set and three
      // batches are waiting.
      write_sensor({{0x301, 10},
                    {0x303, 1},
                    {0x305, 2},
                    {0x307, 115},
                    {0x342, 0xE},
                    {0x343, 0x58},
                    {0x340, 1},
                    {0x341, 0x90},
                    {0x348, 0xC},
                    {0x349, 0xCF},
                    {0x34A, 0x9},
                    {0x34B, 0x9F},
                    {0x34C, 1},
                    {0x34D, 0x40},
                    {0x34F, 240},
                    {0x202, 1},
                    {0x204, 3},
                    {0x100, 1}});
    }
    // Waits for the oldest batch, which paces the loop to the frames.
    ExpectHoldsFrames(camera, in_flight.front());
    in_flight.pop_front();
  }
  // Also reached after a fatal failure, so the sensor does not go on sending into a camera that is
  // about to be released.
  if (!sensor.empty()) write_sensor({{0x100, 0}});
}

TEST(StreamingTest, ThreeLinksStoreEveryFrameAndOneThatLeavesCostsTheOthersNone) {
  const LogCapture warnings(android::base::WARNING);
  ReceiverRig rig;
  // The body of one camera's thread. Its camera is released on return, while the other threads may
  // still be streaming. The options are taken by value, as the thread outlives the expression that
  // made them.
  const auto run = [&](TestCamera::Options options, int frames, std::string_view sensor) {
    TestCamera camera(rig, options);
    // Switched on before the first frame, since TakeFrame finds only what was recorded.
    camera.RecordFrames();
    ASSERT_OK(camera.Acquire());
    ASSERT_OK(camera.SetPowerMode(PowerMode::kNormal));
    Stream(rig, camera, frames, sensor);
    ASSERT_OK(camera.SetPowerMode(PowerMode::kStandby));
  };
  const int frames = platform::Rounds(100);
  {
    // Twice the frames of the others, so this link has more to store after they have left. The
    // threads join at the end of the block, and with that all cameras are gone before the power is
    // checked.
    const std::jthread rear(run, TestCamera::Options{.channel = 0, .link = 0, .pyramids = true}, 2 * frames,
                            "sensor-gorlan-rear");
    const std::jthread front(run, TestCamera::Options{.channel = 1, .link = 4}, frames, "sensor-gorlan-front");
    const std::jthread third(run, TestCamera::Options{.channel = 2, .link = 2}, frames, "");
  }
  EXPECT_FALSE(rig.IsAnythingPowered());
  // A lost or late frame could still leave good images behind, so the log has to be empty as well.
  EXPECT_EQ(warnings.text(), "");
}

// Image i of a batch is compared with frame target + i, so one frame skipped or stored twice
// within a batch shows as a mismatch.
TEST(StreamingTest, BatchesOfFourHoldConsecutiveFrames) {
  const LogCapture warnings(android::base::WARNING);
  ReceiverRig rig;
  TestCamera camera(rig, {.batch_size = 4, .pyramids = true});
  camera.RecordFrames();
  ASSERT_OK(camera.Acquire());
  Stream(rig, camera, platform::Rounds(25) + 3, "sensor-gorlan-rear");
  // Released by hand so that warnings from the release are in the log when it is checked.
  ASSERT_OK(camera.Release());
  EXPECT_EQ(warnings.text(), "");
}

// Shoots single frames of an even grey scene and compares the raw image with the corrected one.
// Tests change the camera's tuning, configuration or optics between shots, and the next shot picks
// the change up.
class CorrectionTest : public testing::Test {
 protected:
  CorrectionTest() { EXPECT_OK(camera_.Acquire()); }

  // A batch is programmed before the frame in front of it starts.
  TestCamera::Batch Shoot() {
    // Targets are 1, 3, 5 and so on. The first shot sends frame 1 alone; the second programs frame
    // 3, then sends frame 2, which has no batch, and frame 3.
    const TestCamera::Batch batch = camera_.Program(next_frame_);
    EXPECT_OK(batch.status);
    camera_.Step(next_frame_ == 1 ? 1 : 2);
    next_frame_ += 2;
    EXPECT_OK(Outcome(*batch.raw.images[0]));
    EXPECT_OK(Outcome(*batch.processed[0]));
    return batch;
  }

  // The largest share by which a colour differs anywhere from the centre.
  static double GetUnevenness(const Pixels& pixels) {
    // Divides 320 x 240 into 8 x 6 squares, all compared with the square around the centre, (160,
    // 120). Width and height must be multiples of the side, or the last squares would reach beyond
    // the image.
    constexpr int kSide = 40;
    double largest = 0;
    for (const Point color : kColors) {
      const double centre = pixels.Mean({140, 100}, kSide, color);
      for (int y = 0; y < pixels.size.height; y += kSide) {
        for (int x = 0; x < pixels.size.width; x += kSide)
          largest = std::max(largest, std::abs(pixels.Mean({x, y}, kSide, color) / centre - 1));
      }
    }
    return largest;
  }

  // Declared before the camera and therefore destroyed after it, as the camera's release still
  // needs the drivers.
  ReceiverRig rig_{{.scene = "grey"}};
  TestCamera camera_{rig_, {}};
  int64_t next_frame_ = 1;
};

TEST_F(CorrectionTest, ShadingTablesMakeTheGreySceneFlat) {
  // The camera is acquired already, but its configuration shares this bundle, so the next shot
  // uses the tables.
  camera_.tuning->AddBlock(MakeShadingTuning());
  const TestCamera::Batch batch = Shoot();
  const Pixels raw = ReadPixels(*batch.raw.images[0]);
  // First shows that there is something to correct: above the black level of 64, the raw corner
  // has less than 0.8 of the centre's light.
  EXPECT_LT(raw.Mean({0, 0}, 20, kGreen) - 64, 0.8 * (raw.Mean({150, 110}, 20, kGreen) - 64));
  EXPECT_LT(GetUnevenness(ReadPixels(*batch.processed[0])), 0.03);

  // The override has to win over the good tables in the bundle. With red and blue exchanged, an
  // uneven image proves that it did.
  camera_.config.lsc_override = MakeShadingTuning(/*exchange_red_and_blue=*/true);
  EXPECT_GT(GetUnevenness(ReadPixels(*Shoot().processed[0])), 0.1);
  // Without an override the bundle's tables must return, with nothing left over from the frame
  // before.
  camera_.config.lsc_override = nullptr;
  EXPECT_LT(GetUnevenness(ReadPixels(*Shoot().processed[0])), 0.03);
  // Switches the correction off while the tables stay in place, which leaves the lens's full
  // falloff.
  camera_.config.shading_mode = 0;
  EXPECT_GT(GetUnevenness(ReadPixels(*Shoot().processed[0])), 0.3);
  EXPECT_EQ(camera_.output.applied_shading_mode, 0u);
}

TEST_F(CorrectionTest, ADarkFrameIsBlackWithALevelForEachColour) {
  // No light at all, so the image holds the black levels and noise alone.
  camera_.exposure = {.seconds = 0};
  camera_.optics.black_levels = {50, 60, 72, 90};
  const auto darkest_and_brightest = [&] {
    const Pixels pixels = ReadPixels(*Shoot().processed[0]);
    std::vector<double> means;
    for (const Point color : kColors) means.push_back(pixels.Mean({0, 0}, 200, color) / kFullScale);
    // Given a named vector, this returns copies of the two values, so they outlive the means.
    return std::ranges::minmax(means);
  };
  // The sample tuning takes 64 from every colour. Red has a level of 90, which leaves 26 of 959,
  // or 0.027.
  EXPECT_GT(darkest_and_brightest().max, 0.02);
  camera_.tuning->AddBlock(SampleBlock("BlcTuning", R"(dynamic_param {
    offsets_b: [50, 50, 50, 50] offsets_gb: [60, 60, 60, 60] offsets_gr: [72, 72, 72, 72] offsets_r: [90, 90, 90, 90] })"));
  const auto [darkest, brightest] = darkest_and_brightest();
  // Less than four steps of the 10-bit input.
  EXPECT_LT(brightest, 0.004);
  EXPECT_GT(darkest, 0);  // the noise: no colour has been pushed below black
  EXPECT_THAT(*camera_.output.dynamic_black_level, testing::ElementsAre(50, 60, 72, 90));
}

TEST_F(CorrectionTest, ALockedBlackLevelStaysWhileTheGainFollows) {
  constexpr uint32_t kGainShift = 0xB08;
  camera_.exposure = {.seconds = 0};
  const auto shoot = [&] { return ReadPixels(*Shoot().processed[0]).Mean({0, 0}, 200, kGreen) / kFullScale; };
  // This shot, with the sample's level of 64, sets the offsets that are held from here on.
  EXPECT_LT(shoot(), 0.004);

  // Three changes at once: the new gain must take effect while the new offsets must not. Taking
  // off 32 instead of 64 would leave 32 of 991, which a gain of 15 raises to about 0.48, far above
  // the limit of 0.1 below.
  camera_.config.hold_offsets = true;
  camera_.config.digital_gain = 15;
  camera_.tuning->AddBlock(
      SampleBlock("BlcTuning", "dynamic_param { offsets_gb: [32, 32, 32, 32] offsets_gr: [32, 32, 32, 32] }"));
  // Repeated so that a lock lasting for just one frame would fail.
  for (int frame = 0; frame < 3; ++frame) EXPECT_LT(shoot(), 0.1);
  EXPECT_EQ(rig_.Register("ipp", 0, kGainShift), 5u);
  camera_.config.hold_offsets = false;
  // Once unlocked, the offsets of 32 apply and the dark frame turns visibly grey.
  EXPECT_GT(shoot(), 0.3);
}

TEST_F(CorrectionTest, GainsShowInTheFrameThatTheyWereGivenFor) {
  std::vector<TestCamera::Batch> batches;
  for (int frame = 1; frame <= 4; ++frame) {
    // The configuration points at these gains, so assigning them is enough. All four frames are
    // programmed before the first is sent, so gains kept in one shared place would show in the
    // wrong frame.
    camera_.gains = frame == 3 ? WhiteBalanceConfig{.r = 3, .b = 0.5f} : WhiteBalanceConfig{};
    batches.push_back(camera_.Program(frame));
  }
  camera_.Step(4);
  const auto mean = [&](int frame, Point color) {
    // An expectation rather than an assertion, because a function that returns a value cannot use
    // a fatal one.
    EXPECT_OK(Outcome(*batches[frame - 1].processed[0]));
    return ReadPixels(*batches[frame - 1].processed[0]).Mean({100, 60}, 120, color);
  };
  // Frame 1 is the reference. Frame 3 must have three times its red and half its blue, and frame 4
  // must be back at the start, so the gains reach neither neighbour.
  for (int frame = 2; frame <= 4; ++frame) {
    EXPECT_NEAR(mean(frame, kRed) / mean(1, kRed), frame == 3 ? 3 : 1, 0.03);
    EXPECT_NEAR(mean(frame, kBlue) / mean(1, kBlue), frame == 3 ? 0.5 : 1, 0.01);
    EXPECT_NEAR(mean(frame, kGreen) / mean(1, kGreen), 1, 0.01);
  }
}

TEST_F(CorrectionTest, FixedRegistersAreWrittenAfterAFirstBatchThatFailed) {
  constexpr uint32_t kCgrasConfig = 0xC04, kRedGain = 0x190C, kRedShift = 0x192C;
  const auto input = rig_.NewImage(camera_.options.size, HalPixelFormat::RAW10);
  // Calls the correction driver alone, with target 1 on each try. Nothing is sent down the link,
  // as only the registers matter here.
  const auto process = [&] {
    return rig_.ipp.ProcessRaw(camera_.ipp_context, 1, *input, camera_.config, 1, camera_.output);
  };
  // A negative gain, one that is too large and one that is not a number are all refused with the
  // same message.
  for (const float gain : {-0.1f, 2048.f, std::nanf("")}) {
    camera_.gains.r = gain;
    EXPECT_THAT(process().status().message(), HasSubstr("R gain is invalid"));
  }
  camera_.gains.r = 1.99999f;
  // Fails the register access of the first batch whose settings are valid. The fixed registers are
  // then still unwritten, and the driver must not take them for done.
  rig_.machine().FailCommand("ipp", QMIS_CMD_ID_REGISTER_IO, -EIO);
  EXPECT_FALSE(process().ok());
  EXPECT_EQ(rig_.Register("ipp", 0, kCgrasConfig), 0u);

  // The same target is accepted again after the failure.
  EXPECT_THAT(process(), IsOkAndHolds(1));
  EXPECT_NE(rig_.Register("ipp", 0, kCgrasConfig), 0u);
  // At 2048 to a gain of one, 1.99999 comes to 4095.98. It has to stay at 4095 with no shift and
  // not be rounded up to 4096.
  EXPECT_EQ(rig_.Register("ipp", 0, kRedGain), 4095u);
  EXPECT_EQ(rig_.Register("ipp", 0, kRedShift), 0u);
}

TEST(PyramidTest, LevelsFollowTheLumaAndChecksumsAreDumped) {
  // Set before the rig exists, so that the drivers find it from their start, and restored at the
  // end of the test.
  const platform::ScopedProperty dump("vendor.camera.debug.force_cam_data_dump_on", "16");
  ReceiverRig rig;
  TestCamera camera(rig, {.size = {640, 480}, .pyramids = true});
  ASSERT_OK(camera.Acquire());
  CamDataDump dump_data;
  camera.output.dump_data = &dump_data;
  const TestCamera::Batch batch = camera.Program(1);
  camera.Step();
  ASSERT_OK(Outcome(*batch.pyramids.align_stats));
  ASSERT_OK(Outcome(*batch.processed[0]));
  EXPECT_EQ(batch.pyramids.align_stats->pre_scaler_crop, Rect(0, 0, 640, 480));

  // Whatever the tone curve, a brighter place is not darker.
  const Pixels image = ReadPixels(*batch.processed[0]);
  // The finest and the coarsest level of the pyramid.
  for (const int level : {2, 5}) {
    const Pixels luma = ReadPixels(**batch.pyramids.gaussian_pyramids[0]->GetImageForLevel(level));
    // Sorts the level's pixels by the brightness of the places they stand for. Of places with
    // equal brightness the last one is kept.
    std::map<double, int> by_brightness;
    for (int i = 0; i < luma.size.area(); ++i) {
      double mean = 0;
      // The block of the image behind one pixel: on level 2, which is 160 wide, pixel 165 is
      // column 5 of row 1 and covers 4 x 4 pixels from (20, 4). On level 5 a block is 32 x 32.
      const Point corner{i % luma.size.width << level, i / luma.size.width << level};
      for (const Point color : kColors) mean += image.Mean(corner, 1 << level, color);
      by_brightness[mean] = luma.values[i];
    }
    // The exchange hands back the previous value and keeps the current one for the next round. A
    // drop of one step is allowed for rounding.
    for (int darker = 0; const auto& [mean, value] : by_brightness) ASSERT_GE(value + 1, std::exchange(darker, value));
    // An even level would pass the check of the order, so a clear span from dark to bright is
    // required too.
    EXPECT_GT(by_brightness.rbegin()->second - by_brightness.begin()->second, 40) << "level " << level;
  }

  EXPECT_EQ(dump_data.tuning_records.size(), 4u);
  ASSERT_EQ(dump_data.string_dumps.size(), 1u);
  // The text has a fence of its own and must not be read before it is signalled.
  ASSERT_OK(Outcome(dump_data.string_dumps[0].text->fence));
  EXPECT_THAT(dump_data.string_dumps[0].text->text,
              AllOf(HasSubstr("ipp::blc_stream_crc: 0x37\n"), HasSubstr("ipp::gp_global_motion_vector: 0x0\n")));
}

// Runs phase detection once as RAW10 and once as a user-defined type, and expects the statistics
// only in the first case.
TEST(SideStreamTest, PhaseDetectionEmbeddedDataAndStatisticsTakeTheirChannels) {
  using rezaz_api::CsiDataType;
  constexpr Size kPdSize{128, 32}, kLines{64, 2};
  for (const CsiDataType pd_type : {CsiDataType::kRaw10, CsiDataType::kUserDefined7}) {
    ReceiverRig rig;
    TestCamera camera(rig, {});
    camera.optics.has_phase_detection = true;
    // Three dioptres away from the subject, so that the two views of the phase detection are
    // shifted against each other.
    camera.optics.lens.focus_diopters = imaging_driver::SubjectDiopters() + 3;
    const bool has_stats = pd_type == CsiDataType::kRaw10;  // otherwise phase detection has channel 3
    // A reference, so the changes reach the camera. They have to be made before Acquire reads the
    // requirements.
    CsiRequirements& requirements = camera.link_requirements;
    requirements.sensor_mode.output.sparse_pd = {kPdSize, pd_type, 1};
    requirements.sensor_mode.output.embedded_data = {kLines, CsiDataType::kEmbedded8};
    requirements.csi_info.image_stats = {kLines, CsiDataType::kRaw8};
    requirements.embedded_data_output =
        requirements.image_stats_output = {true, *ImageFormat::Make(kLines, HalPixelFormat::Y8)};
    ASSERT_OK(camera.Acquire());

    // The first batch has no side images and the second has them all, so the extra outputs must be
    // able to begin with a later frame.
    const TestCamera::Batch first = camera.Program(1);
    TestCamera::Batch batch = camera.NewBatch(2);
    const auto pd = batch.raw.pd_images[PdType::kSparse].emplace_back(rig.NewImage(kPdSize, HalPixelFormat::RAW10));
    const auto embedded = batch.raw.embedded_data_images.emplace_back(rig.NewImage(kLines, HalPixelFormat::Y8));
    const auto stats = batch.raw.image_stats_images.emplace_back(rig.NewImage(kLines, HalPixelFormat::Y8));
    ASSERT_OK(camera.Program(batch));
    camera.Step(2);

    ASSERT_OK(Outcome(*embedded));
    // The expected bytes equal the number of the frame that the batch was programmed for.
    EXPECT_THAT(ReadPixels(*embedded).values, Each(2));
    // When the statistics have lost their channel, their fence must end in an error or the wait
    // must time out.
    EXPECT_EQ(Outcome(*stats).ok(), has_stats);
    if (has_stats) EXPECT_THAT(ReadPixels(*stats).values, Each(2));
    ASSERT_OK(Outcome(*pd));
    const Pixels views = ReadPixels(*pd);
    // The two views alternate by column. The second view of a pair equals the first view three
    // pairs earlier: column 7 matches column 0. The loop starts at 3 because earlier pairs have no
    // such partner.
    for (int pair = 3; pair < kPdSize.width / 2; ++pair)
      ASSERT_EQ(views.at(2 * pair + 1, 9), views.at(2 * (pair - 3), 9));
    // More than the black level, so the equality above was not between empty views.
    EXPECT_GT(views.at(64, 9), 64);
  }
}

// Two kinds of phase detection image are asked for at once, with different data types, and both
// must be stored from the same frame.
TEST(SideStreamTest, TheVerticalViewsComeBesideTheHorizontalOnes) {
  using rezaz_api::CsiDataType;
  constexpr Size kPdSize{128, 32};
  ReceiverRig rig;
  TestCamera camera(rig, {});
  CsiRequirements& requirements = camera.link_requirements;
  requirements.sensor_mode.output.pd = {kPdSize, CsiDataType::kRaw10, 1};
  requirements.sensor_mode.output.vertical_pd = {kPdSize, CsiDataType::kUserDefined7, 1};
  requirements.pd_types = {PdType::kDual, PdType::kVertical};
  ASSERT_OK(camera.Acquire());
  TestCamera::Batch batch = camera.NewBatch(1);
  std::vector<std::shared_ptr<Image>> views;
  for (const PdType type : requirements.pd_types)
    views.push_back(batch.raw.pd_images[type].emplace_back(rig.NewImage(kPdSize, HalPixelFormat::RAW10)));
  ASSERT_OK(camera.Program(batch));
  camera.Step(1);
  for (const auto& image : views) {
    ASSERT_OK(Outcome(*image));
    // Above the black level of 64, so the image holds light from the scene.
    EXPECT_GT(ReadPixels(*image).at(64, 9), 64);
  }
}

TEST(ScalerTest, TheProcessorCropsOrHalves) {
  struct Case {
    PdpBayerScalerType type;
    Size size;
    // The pixel of the raw image that must turn up at (6, 3) of the processed one.
    Point source_of_6_3;
  };
  // The crop is centred: (320 - 160) / 2 + 6 = 86 and (240 - 200) / 2 + 3 = 23. Halving keeps
  // every other pair of columns and rows, so the colour order survives: 6 is the first of its pair
  // and comes from 12, while 3 is the second of its pair and comes from 5.
  for (const auto& [type, size, source] :
       {Case{PdpBayerScalerType::kCrop, {160, 200}, {86, 23}}, Case{PdpBayerScalerType::kQhdr, {160, 120}, {12, 5}}}) {
    ReceiverRig rig;
    TestCamera camera(rig, {});
    camera.pdp_requirements.routing.bayer_scaler_type = type;
    camera.pdp_requirements.raw_crop_size = size;
    // The stored image must have the size that leaves the scaler, not the sensor's.
    camera.zsl_requirements.zsl_output.format = *ImageFormat::Make(size, HalPixelFormat::RAW16);
    // Without tuning no black level is taken off, and the 10-bit value is only widened to 14 bits,
    // which is the factor of 16 below.
    camera.config.tuning_bundle = nullptr;
    ASSERT_OK(camera.Acquire());
    const TestCamera::Batch batch = camera.Program(1);
    camera.Step();
    ASSERT_OK(Outcome(*batch.raw.images[0]));
    ASSERT_OK(Outcome(*batch.processed[0]));
    EXPECT_EQ(ReadPixels(*batch.processed[0]).at(6, 3), 16 * ReadPixels(*batch.raw.images[0]).at(source.x, source.y));
  }
}

// No link: the processor makes the frames, and its output goes to a DMA that is programmed at once.
TEST(MemoryInputTest, FramesFromMemoryAndFromTheGeneratorPassTheProcessor) {
  constexpr Size kSize{128, 64};
  const LogCapture warnings(android::base::WARNING);
  for (const PdpInputType input_type : {PdpInputType::kReadDma, PdpInputType::kStreamGenerator}) {
    // The generator needs no input images, so the phase detection size stays empty for it and no
    // buffers are filled.
    const bool from_memory = input_type == PdpInputType::kReadDma;
    ReceiverRig rig;
    CsiRequirements dma;
    dma.usage = UsageMask::kPdpChannel | UsageMask::kPdpWdma | UsageMask::kImmediate;
    dma.max_fps = 30;
    dma.pdp_channel = 0;
    dma.raw_output.format = *ImageFormat::Make(kSize, HalPixelFormat::RAW16);
    CsiContext* const csi = *rig.csi.AcquireProcessingContext(dma);
    RuzPdpProcessingContext* const pdp = *rig.pdp.AcquireProcessingContext(
        {{},
         {.bayer_size = kSize,
          .pd_size = from_memory ? kSize : Size(),
          .enable_pdstats_output_to_wdma = true,
          .input_type = input_type,
          .lic_configuration = {LicInputContextMode::k2PdMode3, LicInputBitMode::k14Bits},
          .pdp_channel = 0},
         30});

    for (uint8_t frame = 1; frame <= 3; ++frame) {
      PdpFrameImages images{.pd_stats_output = rig.NewImage({16, 2}, HalPixelFormat::Y8)};
      if (from_memory) {
        images.bayer = rig.NewImage(kSize, HalPixelFormat::RAW10);
        images.pd = rig.NewImage(kSize, HalPixelFormat::RAW10);
        // Mapped inside this block only, so the writing has ended before the image is handed to
        // the processor.
        const auto mapped = *Image::MappedImage::Make(*images.bayer, BufferAccessMode::kReadWrite);
        // Bytes wrap at 256, and the pattern depends on the frame: the second begins 0, 2, 4. An
        // image left from the frame before would not match.
        for (size_t i = 0; i < images.bayer->GetSizeInBytes(); ++i) mapped->GetPointer(0)[i] = i * frame;
      }
      const CsiOutputImages outputs{{rig.NewImage(kSize, HalPixelFormat::RAW16)}};
      // The output gets its buffer first, because the processor makes the frame itself and no
      // later frame start would leave time for it.
      ASSERT_OK(rig.csi.Process(csi, {}, frame, Milliseconds(33), outputs));
      // The coefficient changes with the frame and is looked for below in both the statistics and
      // the register, so a setting that arrived a frame late would be noticed.
      ASSERT_OK(rig.pdp.Process(pdp, {.yextr_coefg = frame}, images));
      ASSERT_OK(Outcome(*outputs.images[0]));
      // Pixels from memory must pass unchanged from RAW10 to RAW16, while the generator fills the
      // frame with one constant.
      EXPECT_TRUE(ReadPixels(*outputs.images[0]).values ==
                  (from_memory ? ReadPixels(*images.bayer).values : std::vector<uint16_t>(kSize.area(), 0xAA)));
      EXPECT_THAT(ReadPixels(*images.pd_stats_output).values, Each(frame));
      EXPECT_EQ(rig.Register("pdp", 0, 0xE38), frame);
    }
    EXPECT_OK(rig.pdp.UpdatePowerMode(pdp, PowerMode::kStandby, 0));
    EXPECT_OK(rig.pdp.ReleaseProcessingContext(pdp));
    EXPECT_OK(rig.csi.ReleaseProcessingContext(csi));
  }
  // Checked after the loop, when both rigs are gone, so warnings from their shutdown count as
  // well.
  EXPECT_EQ(warnings.text(), "");
}

}  // namespace
}  // namespace rezaz
