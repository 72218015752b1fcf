// What the statistics and pictures say about the scene, from the frame's settings through the registers to the outputs.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <malloc.h>

#include <cstring>
#include <numeric>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_rig_test_util.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_stats_layout.h"

namespace rezaz {
namespace {

using imaging_driver::RawFramePtr;
using testing::HasSubstr;

// Half of 3280x2464 each way. The width is a multiple of 4 and the height is even, as the Bayer
// input check demands.
constexpr Size kBinned = {1640, 1232};
// Turns a pixel's level into the sample value expected in the statistics: a level of 100 becomes
// about 3413, and 480 becomes 16384.
constexpr double kLevelToSample = 32768.0 / 960;

// Runs frames through the driver on the rig and reads back the statistics. A test that needs
// special requirements sets context_ before its first Measure; otherwise Measure acquires one with
// the default requirements and keeps it for later calls.
class Z3aaMeasurementTest : public testing::Test, public Z3aaRig {
 protected:
  Z3aaMeasurementTest() : Z3aaRig(kBinned) {}

  // Submits the settings first and only then steps the rig with the pixels, so the frame is
  // already queued when they arrive. It uses EXPECT because ASSERT cannot return from a function
  // that has a result.
  Z3aaStatisticsOutputs Measure(const Z3aaFrame& frame, const RawFramePtr& pixels) {
    if (context_ == nullptr) context_ = Acquire(Requirements());
    Z3aaStatisticsOutputs outputs;
    EXPECT_OK(driver().Process(context_, true, allocator(), frame, &outputs, std::nullopt, 1, &buffers_));
    Step(pixels);
    EXPECT_OK(WaitForStatisticsOutputs(outputs, kTestTimeout));
    return outputs;
  }

  // Adds a level for each position to a copy of the flat frame, so the original keeps its pixels.
  // The index runs row by row: 1640 is x = 0, y = 1. It moves on only after the addition, as the
  // comma binds more loosely than the assignment.
  RawFramePtr Paint(auto level_at) const {
    auto frame = std::make_shared<imaging_driver::RawFrame>(*FlatFrame(0));
    for (int i = 0; uint16_t& pixel : frame->pixels) pixel += level_at(i % kBinned.width, i / kBinned.width), ++i;
    return frame;
  }

  // Collects warnings and worse; tests that compare its text with "" thereby demand a run without
  // any.
  LogCapture log_{android::base::WARNING};
  Z3aaContext* context_ = nullptr;
  Z3aaInternalBuffers buffers_;
};

TEST_F(Z3aaMeasurementTest, GreyIsFlatAndHasTheLightsColourOnceShadingIsCorrected) {
  imaging_driver::Scene scene({.scene = "grey"});
  const RawFramePtr grey = scene.Capture({0, 0, 3280, 2464, kBinned.width, kBinned.height}, {1 / 8.0f, 1}, 1, {},
                                         std::chrono::milliseconds(9));
  Z3aaFrame frame = FullFrame();
  frame.tuning.lsc = MakeLensShadingTuning(kBinned);
  for (int shadow_set = 0; shadow_set < 3; ++shadow_set) {  // the third finds its table in place
    const Z3aaStatisticsOutputs outputs = Measure(frame, grey);
    // Row 24, column 32 of the grid of 64x48 cells, which is cell 1568.
    constexpr size_t kCentre = 24 * 64 + 32;
    for (size_t cell = 0; cell < 64 * 48; ++cell) {
      const auto sums = outputs.awb_stats->GetRggbRegionStatsV2(cell);
      // Twice red over the sum of both greens is red over the mean green: with r = 50 and gr = gb
      // = 100 it is 0.50, the ratio expected of this light. ASSERT stops at the first bad cell,
      // where EXPECT could report thousands.
      ASSERT_NEAR(2.0 * sums.r / (sums.gr + sums.gb) / 0.50, 1, 0.03) << cell;
      ASSERT_NEAR(2.0 * sums.b / (sums.gr + sums.gb) / 0.62, 1, 0.03) << cell;
      ASSERT_NEAR(AeMean(*outputs.ae_stats, cell) / AeMean(*outputs.ae_stats, kCentre), 1, 0.03) << cell;
    }
    // The cells 0, 63, 3008 and 3071. These statistics must still show the darkening towards the
    // corners, which proves that the flatness above comes from the correction and not from the
    // scene.
    for (const size_t corner : {0, 63, 47 * 64, 48 * 64 - 1}) {
      EXPECT_LT(AeMean(*outputs.pre_lsc_ae_stats, corner), 0.8 * AeMean(*outputs.pre_lsc_ae_stats, kCentre));
      EXPECT_LT(outputs.lsc_stats->GetRggbRegionStatsV2(corner).gr,
                0.8 * outputs.lsc_stats->GetRggbRegionStatsV2(kCentre).gr);
    }
  }
  EXPECT_EQ(log_.text(), "");
}

TEST_F(Z3aaMeasurementTest, FramesWithoutShadingUseTheMemoryThatTheOthersLeft) {
  // Adds the bytes in use on the ordinary heap to those in mapped blocks, since malloc may serve
  // large buffers from either. The outputs of the three frames are dropped before the count.
  const auto heap_after = [&](const Z3aaFrame& frame) {
    for (int i = 0; i < 3; ++i) Measure(frame, FlatFrame(100));
    const struct mallinfo2 heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;
  };
  Z3aaFrame shaded = FullFrame();
  shaded.tuning.lsc = MakeLensShadingTuning(kBinned);
  // Shading runs first, so that its memory is there to be used again. The frames without it may
  // then add less than one byte per pixel, 2,020,480 in all.
  const size_t before = heap_after(shaded);
  EXPECT_LT(heap_after(FullFrame()), before + kBinned.area());  // its tiles would take twice that
}

TEST_F(Z3aaMeasurementTest, DigitalGainAppliesToItsOwnFrameThoughAllAreSubmittedAhead) {
  context_ = Acquire(Requirements());
  std::array<Z3aaStatisticsOutputs, 5> outputs;
  // All five frames are queued before the first pixels arrive. Only the third has a gain of 2, so
  // a gain applied at submission, or one frame early or late, would show up in a neighbour: about
  // 6827 is expected there and 3413 elsewhere.
  for (int i = 0; i < 5; ++i) {
    Z3aaFrame frame = FullFrame();
    frame.digital_gain = i == 2 ? 2 : 1;
    ASSERT_OK(driver().Process(context_, true, allocator(), frame, &outputs[i], i + 1, 1));
  }
  for (int i = 0; i < 5; ++i) {
    Step(FlatFrame(100));
    ASSERT_OK(WaitForStatisticsOutputs(outputs[i], kTestTimeout));
    EXPECT_NEAR(AeMean(*outputs[i].ae_stats), (i == 2 ? 200 : 100) * kLevelToSample, 10) << i;
  }
}

TEST_F(Z3aaMeasurementTest, APictureShowsWhatItsCropSays) {
  constexpr Point kCorner = {1000, 500};  // of a bright quadrant
  Z3aaFrame frame = FullFrame();
  // The middle half each way, which is columns 410 to 1230 and rows 308 to 924 of the input. The
  // corner of the bright quadrant falls inside it.
  frame.yuv_scalers[0] = {.enabled = true, .width = 320, .stride = 320, .height = 240, .crop = {0.25, 0.25, 0.5, 0.5}};
  frame.white_balance_gains = {2, 1, 1, 1};
  const Z3aaStatisticsOutputs outputs =
      Measure(frame, Paint([&](int x, int y) { return x >= kCorner.x && y >= kCorner.y ? 300 : 0; }));

  const Image& image = *(*outputs.scaled_yuv)[0];
  // The expectations below use the crop that the image reports, as it may differ slightly from the
  // one requested.
  const NormalizedCrop crop = *image.GetSideband().crop_region;
  EXPECT_NEAR(crop.x(), 0.25, 0.005);
  EXPECT_NEAR(crop.height(), 0.5, 0.005);
  ASSERT_OK_AND_ASSIGN(const auto mapped, Image::MappedImage::Make(image));
  const uint8_t* const luma = mapped->GetPointer(0);
  int dark_columns = 0;
  int dark_rows = 0;
  // Counts along the bottom row, which crosses the quadrant's left edge; the next loop goes down
  // the last column to find its top edge. With the crop as requested, the edges lie near column
  // 230 (0.360 / 0.5 * 320) and row 75 (0.156 / 0.5 * 240).
  for (int x = 0; x < 320; ++x) dark_columns += luma[239 * 320 + x] < 100;
  for (int y = 0; y < 240; ++y) dark_rows += luma[y * 320 + 319] < 100;
  EXPECT_NEAR(dark_columns, (1.0 * kCorner.x / kBinned.width - crop.x()) / crop.width() * 320, 2);
  EXPECT_NEAR(dark_rows, (1.0 * kCorner.y / kBinned.height - crop.y()) / crop.height() * 240, 2);

  ASSERT_OK_AND_ASSIGN(const auto cr, GetComponentFor(*mapped, ImageFormat::ComponentContent::kCr));
  // The last pair of the last of 120 chroma rows, where the picture is bright; pixel_phase picks
  // Cr within the pair. Neutral is 128, so a grey without the red gain would stay below the limit.
  EXPECT_GT(cr.address[119 * 320 + 318 + cr.component.pixel_phase], 145) << "the red gain";
  ASSERT_OK_AND_ASSIGN(const auto rgb, Image::MappedImage::Make(*outputs.scaled_rgb));
  for (int color = 0; color < 3; ++color) {
    // The last pixel of each colour's plane lies in the bright quadrant. Red has a gain of 2, so
    // its level of 300 counts as 600, or 20480, against 10240 for the others.
    const uint16_t last = reinterpret_cast<const uint16_t*>(rgb->GetPointer(color))[256 * 192 - 1];
    EXPECT_NEAR(last, (color == 0 ? 600 : 300) * kLevelToSample, 20);
  }
}

TEST_F(Z3aaMeasurementTest, TheSmallStatisticsFindStripes) {
  // Dark above; below, bright columns of 16 pixels.
  const auto outputs = Measure(FullFrame(), Paint([](int x, int y) { return y >= 96 && x / 16 % 2 == 0 ? 480 : 0; }));
  EXPECT_EQ(outputs.flicker_stats->GetValue(10), 0u);
  // 410 is a quarter of the width: half of a Bayer row is green, and about half of that lies in
  // bright columns.
  EXPECT_NEAR(outputs.flicker_stats->GetValue(100), 410 * 480 * kLevelToSample, 100'000);
  EXPECT_EQ(outputs.motion_metering->GetValue(0, 11), 0);
  // The first bright row of the grid, while row 11 is still dark: at 8 lines to a row, the edge at
  // y = 96 falls exactly between them.
  EXPECT_NEAR(outputs.motion_metering->GetValue(0, 12), 480 * kLevelToSample, 10);
  const Z3aaRgbyHistogram& histogram = *outputs.rgby_histograms[2];
  // The two levels in the scene fill just two bins, since 480 gives a sample of 16384, which is
  // 128 * 128. Luma is counted once for each 2x2 tile, so together they hold a quarter of the
  // pixels.
  EXPECT_EQ(histogram.GetLuma(0) + histogram.GetLuma(128), kBinned.area() / 4u);
  // Of the 616 rows of tiles the upper 48 are dark, and about 410 of the 820 tiles in each other
  // row are bright.
  EXPECT_NEAR(histogram.GetGreen(128), 410 * (616 - 48), 2000);

  EXPECT_EQ(outputs.cdaf_roi_stats->GetCdafStatsV1(0).values[0], 0u);
  // The last cell of the grid and the separate window both see stripes, which change along a row
  // but never down a column.
  for (const auto& striped :
       {outputs.cdaf_roi_stats->GetCdafStatsV1(63), outputs.cdaf_window_stats->GetCdafStatsV1(0)}) {
    EXPECT_GT(striped.values[0], 0u);
    EXPECT_EQ(striped.values[2], 0u) << "no vertical contrast";
  }
  const auto dark = outputs.bilateral_grid_stats->GetBgsRegionStatsV1(0, 0).values;
  // The region is dark, so most of its 256 counts belong in the lowest level.
  EXPECT_GT(dark[0], 200);
  EXPECT_EQ(std::accumulate(dark.begin(), dark.end(), 0), 256);
}

TEST_F(Z3aaMeasurementTest, TheDisparityIsThePeakOfEverySeries) {
  for (const int disparity : {-3, 0, 2}) {
    const Z3aaStatisticsOutputs outputs = Measure(FullFrame(), FlatFrame(100, disparity));
    for (const auto& [stats, window] :
         {std::pair(outputs.GetPdafFullFrameStats(), 0), {outputs.GetPdafWindowStats(), 1}}) {
      const auto& cells = *static_cast<const Z3aaPdafHwGridStats*>(stats->GetPdafStats().stats);
      std::array<uint32_t, 12> series;
      for (int i = 0; i < 12; ++i) series[i] = cells.GetNumerator(window, 1, 1, i);
      // Index 6 of the 12 shifts stands for no disparity, so a disparity of -3 must peak at index
      // 3 and one of 2 at index 8.
      EXPECT_EQ(std::ranges::max_element(series) - series.begin() - 6, disparity);
    }
  }
  // Frames without phase settings still run, and simply have no phase statistics.
  Z3aaFrame without = FullFrame();
  without.pdaf.reset();
  EXPECT_EQ(Measure(without, FlatFrame(100)).GetPdafFullFrameStats(), nullptr);
  EXPECT_EQ(log_.text(), "");
}

TEST_F(Z3aaMeasurementTest, SparsePhasePixelsAreCollectedLineByLine) {
  Z3aaRequirements requirements = Requirements();
  requirements.sparse_pd_left_pattern[2] = 1u << 28;  // column 3
  // The word gives the row and the bits count columns from the top: 31 - 26 is column 5 of row 6.
  requirements.sparse_pd_right_pattern[6] = 1u << 26;
  context_ = Acquire(requirements);
  Z3aaFrame frame = FullFrame();
  frame.sparse_pd_enabled = true;
  // Each level tells where its pixel was, as 64 for each pair of rows plus the column, so a
  // collected sample reveals its origin.
  Measure(frame, Paint([](int x, int y) { return y < 32 && x < 64 ? 64 * (y / 2) + x : 0; }));
  // Skips the first 32 bytes, then undoes the scale of 32 and the offset of 64 to give back the
  // painted level.
  const auto sample = [](const Z3aaDmaBuffer& window, int i) {
    return LoadStatsValue<uint16_t>(window.GetData().data(), 32 + 2 * i) / 32 - 64;
  };
  // The pattern repeats every 32 columns, so the second left sample comes from row 2, column 3 +
  // 32 = 35. The first right sample comes from row 6, column 5: 64 * 3 + 5.
  EXPECT_EQ(sample(*buffers_.left_sparse_pd_stats, 1), 64 + 35);
  EXPECT_EQ(sample(*buffers_.right_sparse_pd_stats, 0), 192 + 5);
}

TEST_F(Z3aaMeasurementTest, FramesFromMemoryRunAtOnce) {
  Z3aaRequirements requirements = Requirements();
  // The requirements check refuses phase input from the sensor beside Bayer input from memory. It
  // also wants no padding and the exact buffer size, hence the next lines.
  requirements.pdaf_pipeline_enabled = false;
  requirements.bayer_input_dma = true;
  requirements.bayer_msb_padding = 0;
  requirements.bayer_input_buffer_size = 2 * kBinned.area();
  context_ = Acquire(requirements);
  // While the first context reads from memory, a second one that wants to do so is turned away.
  requirements.context_index = 1;
  EXPECT_THAT(driver().AcquireProcessingContext(requirements), StatusIs(StatusCode::kResourceExhausted));

  Z3aaFrame frame = FullFrame();
  std::array<Z3aaStatisticsOutputs, 4> outputs;
  // No image is attached yet. The refused frame uses up no number, as the first accepted one below
  // still gets 1.
  EXPECT_THAT(driver().Process(context_, true, allocator(), frame, &outputs[0], std::nullopt, 1),
              StatusIs(StatusCode::kInvalidArgument, "Bayer Input-DMA is expected to be enabled"));
  for (int i = 0; i < 4; ++i) {
    const AllocationSpec spec(*ImageFormat::Make(kBinned, HalPixelFormat::RAW16), kAllocDefault);
    ASSERT_OK_AND_ASSIGN(frame.bayer_input_image, AllocateImage(*allocator(), {}, spec, {}));
    ASSERT_OK_AND_ASSIGN(auto mapped, Image::MappedImage::Make(*frame.bayer_input_image, BufferAccessMode::kWrite));
    // The level sits on an offset of 64 and is shifted up by 6 bits: the first frame holds 164 *
    // 64 = 10496 in each pixel.
    std::fill_n(reinterpret_cast<uint16_t*>(mapped->GetPointer(0)), kBinned.area(), (64 + 100 * (i + 1)) * 64);
    // Only the last frame is processed synchronously. Once that call returns all four must be
    // done, so the loop below waits for no time at all. No Step is needed, as the pixels come from
    // memory.
    ASSERT_THAT(driver().Process(context_, /*async=*/i < 3, allocator(), frame, &outputs[i], std::nullopt, 1),
                IsOkAndHolds(i + 1));
  }
  for (int i = 0; i < 4; ++i) {
    ASSERT_OK(WaitForStatisticsOutputs(outputs[i], ZeroDuration()));
    EXPECT_NEAR(AeMean(*outputs[i].ae_stats), 100 * (i + 1) * kLevelToSample, 10);
  }
  EXPECT_EQ(log_.text(), "");
}

TEST_F(Z3aaMeasurementTest, BadSettingsFailTheirFrameAloneAndLoseNoTable) {
  // Each case pairs a part of the expected message with the one change that spoils a good frame.
  // The roi at index 1 is the one that messages call window 0.
  const std::pair<const char*, void (*)(Z3aaFrame&)> kCases[] = {
      {"PDAF window 0 must be 1X1", [](Z3aaFrame& f) { f.pdaf->rois[1].grid_width = 2; }},
      {"PDAF window 0 is outside", [](Z3aaFrame& f) { f.pdaf->rois[1].start_x = 8000; }},
      {"cell_width_min", [](Z3aaFrame& f) { f.pdaf->rois[2].start_x = 1640; }},
      {"Too many PDAF windows", [](Z3aaFrame& f) { f.pdaf->rois.resize(11, f.pdaf->rois[1]); }},
      {"motion_grid_height", [](Z3aaFrame& f) { f.ae.motion_metering->grid_height = 192; }},
      {"filter is empty", [](Z3aaFrame& f) { f.ae.motion_metering->filter_coefficients.clear(); }},
      {"Ccm param matrix", [](Z3aaFrame& f) { f.ccm.emplace().matrix[4] = -32; }},
      {"BDS", [](Z3aaFrame& f) { f.yuv_scalers[0].crop = {0.4, 0.4, 0.2, 0.2}; }},
      {"grid depth", [](Z3aaFrame& f) { f.lightness->grid_depth = 11; }},
  };
  // Acquires the context, which the loop uses before its own first Measure, and runs one good
  // frame without shading.
  Measure(FullFrame(), FlatFrame(100));
  Z3aaFrame shaded = FullFrame();
  shaded.tuning.lsc = MakeLensShadingTuning(kBinned);
  for (auto spoiled = std::rbegin(kCases); spoiled != std::rend(kCases); ++spoiled) {
    Z3aaFrame frame = shaded;
    spoiled->second(frame);
    Z3aaStatisticsOutputs outputs;
    EXPECT_THAT(driver().Process(context_, true, allocator(), frame, &outputs, std::nullopt, 1),
                StatusIs(StatusCode::kInvalidArgument, HasSubstr(spoiled->first)));
    // Pixels arrive for the refused frame as well, and must not disturb the frames after it.
    Step(FlatFrame(100));
    // The outputs carry the error at once, so that whoever waits on them is not left hanging.
    EXPECT_THAT(WaitForStatisticsOutputs(outputs, ZeroDuration()), StatusIs(StatusCode::kInvalidArgument));
    // The refused frame carried the shading table too. Were the table lost with it, this good
    // frame would show the plain level of 100, about 3413, and not reach the limit of 6144.
    EXPECT_GT(AeMean(*Measure(shaded, FlatFrame(100)).ae_stats), 180 * kLevelToSample) << spoiled->first;
  }
}

}  // namespace
}  // namespace rezaz
