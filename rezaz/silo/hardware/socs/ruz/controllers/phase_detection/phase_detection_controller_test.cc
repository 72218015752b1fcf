/*
 * Runs contexts from a real RuzPhaseDetectionController on simulated statistics, views and raw
 * records whose disparity is known in advance. The simulated calibration has a constant slope, so
 * the expected defocus is that slope times the disparity, whichever path computes it. Results of
 * the batch calls come back through a payload, whose fence carries the status and has to be
 * checked before the payload is read. The tests cover matching results, a face that replaces a
 * window, pending frames, the layout of sparse records, and refusals.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/phase_detection/phase_detection_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/phase_detection/test_support/simulated_phase.h"

namespace rezaz {
namespace {

using namespace rezaz_api;
using testing::HasSubstr;

// Gives requirements that the controller accepts for the dual, quad and sparse types, so a test
// can spoil one field and know that this field caused the refusal. The data type 1 for sparse
// leads to the engine for sensors that send their own results.
PhaseDetectionRequirements MakeRequirements(PhaseDetectionSolutionType type) {
  return {.solution_type = type,
          .spec = PhaseDetectionSpec{.sensor_name = "bench",
                                     .sensor_output_size = kSimulatedBayerSize,
                                     .bayer_image_size = kSimulatedBayerSize,
                                     .pd_data_type = type == PhaseDetectionSolutionType::kSparse ? 1 : 0,
                                     .format = {.binning_factor = {2, 4}, .full_confidence = 1023},
                                     .horizontal = {kSimulatedPdSize, 0, MakeSimulatedCalibration(PdDataType::kVbin)}}};
}

class PhaseDetectionTest : public testing::Test {
 protected:
  std::unique_ptr<PhaseDetectionContext> Create(PhaseDetectionSolutionType type) {
    // Dereferences the answer unchecked, so it is only for types that must succeed; refusals are
    // tested on CreateContext() itself.
    return *controller_.CreateContext(MakeRequirements(type));
  }

  // Sends a batch of one sparse frame and returns the value of its first window. It suits only
  // frames that should succeed: EXPECT_OK notes a failure but does not stop, and the payload is
  // read next.
  static PdafDefocusValue Measure(PhaseDetectionContext& context, const std::shared_ptr<Image>& image,
                                  std::vector<PdafRoi> rois = {MakePdWindow()}) {
    const auto output = std::make_shared<PdafStatsPayload>();
    const SparsePdRequest request = {.raw_image = image,
                                     .config = std::make_shared<SparsePdafSettings>(SparsePdafSettings{rois})};
    context.ProcessSparse({&request, 1}, {&output, 1});
    EXPECT_OK(Fence::GetStatus(output->fence));
    return output->payload->primary_results->GetDefocusValues().front();
  }

  // A member of the fixture, so it outlives the contexts that are local to a test, and the library
  // is still set up when they go.
  RuzPhaseDetectionController controller_{RuzPhaseDetectionController::kCapabilityByFrameRate};
};

TEST_F(PhaseDetectionTest, TheDefocusFollowsTheDisparityOnBothSidesOfFocus) {
  // One dual context serves both the hardware and the software path below, which therefore share
  // an engine and a calibration.
  const auto dual = Create(PhaseDetectionSolutionType::kDual);
  const auto sparse = Create(PhaseDetectionSolutionType::kSparse);
  // Has values on either side of zero and zero itself, so that a lost sign or a constant offset
  // would show.
  for (const int disparity : {-5, -1, 0, 3}) {
    SCOPED_TRACE(disparity);
    const HardwarePdSettings settings = {.config = std::make_shared<PdafStatsConfig>(MakePdStatsConfig()),
                                         .stats = std::make_shared<SimulatedPdStats>(disparity)};
    const auto output = std::make_shared<PdafStatsPayload>();
    dual->ProcessDualHardware({&settings, 1}, {&output, 1});
    ASSERT_OK(Fence::GetStatus(output->fence));
    const PdafStatsResults& hardware = *output->payload;
    ASSERT_EQ(hardware.window_results.size(), 1u);
    EXPECT_EQ(hardware.window_results[0].value.defocus, kSimulatedSlope * disparity);
    EXPECT_EQ(hardware.window_results[0].value.confidence, 1);
    // The primary results hold a grid of 16 by 12, that is 192 values, besides the one window. The
    // simulated disparity is the same everywhere, so each of them must give the same defocus.
    EXPECT_EQ(hardware.primary_results->GetDefocusValues().size(), 16u * 12);
    for (const PdafDefocusValue& value : hardware.primary_results->GetDefocusValues())
      ASSERT_EQ(value.defocus, kSimulatedSlope * disparity);

    const SoftwarePdRequest request = {
        .images = {.horizontal = MakePdViews(disparity)},
        .config = std::make_shared<SwPdafSettings>(SwPdafSettings{.rois = {MakePdWindow()}})};
    const auto software = dual->ProcessDualSoftware(request);
    ASSERT_OK(software.status());
    EXPECT_EQ((*software)->primary_results->GetDefocusValues().front().defocus, kSimulatedSlope * disparity);
    EXPECT_EQ((*software)->debug_data.size(), 40u);

    // Records hold the disparity in sixteenths. For 3 the record says 52, which is 3.25; for -5 it
    // says -76, which is -4.75. The extra quarter shows that the fraction survives, also below
    // zero.
    EXPECT_EQ(Measure(*sparse, MakePdImage(MakePdRecord(16 * disparity + 4))).defocus,
              kSimulatedSlope * (disparity + 0.25F));
  }
}

TEST_F(PhaseDetectionTest, AFaceReplacesTheWindowWhereThatIsAllowed) {
  const auto context = Create(PhaseDetectionSolutionType::kDual);
  PdafRoi face = MakePdWindow(100, 100);
  face.type = PdafRoiType::kFace;
  for (const bool allowed : {false, true}) {
    SwPdafSettings config = {.rois = {MakePdWindow()}, .enable_roi_override = allowed};
    // The requested window is a face window itself, in both rounds; the only thing that differs
    // between them is whether the override is allowed.
    config.rois[0].type = PdafRoiType::kFace;
    const auto results = *context->ProcessDualSoftware({.info = {.roi_override = face},
                                                        .images = {.horizontal = MakePdViews(1)},
                                                        .config = std::make_shared<SwPdafSettings>(config)});
    // The face starts at 100 and the requested window at 400, so the start tells which of the two
    // was used. roi_source must agree with it.
    EXPECT_EQ(results->primary_results->GetRois().front().start_x, allowed ? 100 : 400);
    EXPECT_EQ(results->roi_source, allowed ? 2u : 0u);
    EXPECT_NE(results->secondary_results, nullptr);
  }
}

TEST_F(PhaseDetectionTest, APendingFrameFailsAloneAndAtOnce) {
  const auto context = Create(PhaseDetectionSolutionType::kQuad);
  std::vector<HardwarePdSettings> settings;
  std::vector<std::shared_ptr<PdafStatsPayload>> outputs;
  // The pending frame stands in the middle, so the test sees both that the frame before it is
  // unharmed and that the loop goes on after it.
  for (const bool pending : {false, true, false}) {
    settings.push_back({.config = std::make_shared<PdafStatsConfig>(MakePdStatsConfig()),
                        .stats = std::make_shared<SimulatedPdStats>(1, pending)});
    outputs.push_back(std::make_shared<PdafStatsPayload>());
  }
  context->ProcessDualHardware(settings, outputs);
  EXPECT_OK(Fence::GetStatus(outputs[0]->fence));
  // The wording is that of the controller, not of the fence, whose own state could change between
  // the two looks at it.
  EXPECT_THAT(Fence::GetStatus(outputs[1]->fence).ToString(), HasSubstr("final stats is not signaled"));
  EXPECT_NE(outputs[2]->payload, nullptr);
}

TEST_F(PhaseDetectionTest, SparseRecordsOfAnyWidthAreReadAndTheMapIsInterpolated) {
  struct Case {
    int confidence_bits;
    int disparity_bits;
    std::vector<uint8_t> record;
    float confidence;
    float disparity;
  };
  // A record starts with the confidence, highest bit first, followed directly by the disparity as
  // a signed number of sixteenths. With widths of 11 and 10, the last record has 1 and ten zeros,
  // which is 1024, then ten ones, which is -1 and so -0.0625. The 12-bit case reaches the largest
  // disparity, 2047 sixteenths or 127.9375.
  for (const Case& c :
       {Case{10, 10, {0xFF, 0xC0, 0x00}, 1023, 0}, Case{10, 10, {0x00, 0x3F, 0xF0}, 0, -0.0625F},
        Case{12, 12, {0x00, 0x07, 0xFF}, 0, 127.9375F}, Case{11, 10, {0x80, 0x1F, 0xF8}, 1024, -0.0625F}}) {
    PhaseDetectionRequirements requirements = MakeRequirements(PhaseDetectionSolutionType::kSparse);
    requirements.spec->format.confidence_bits = c.confidence_bits;
    requirements.spec->format.disparity_bits = c.disparity_bits;
    // With full confidence at 1, the expected confidence is the very number in the record, which
    // makes the bits easy to compare.
    requirements.spec->format.full_confidence = 1;
    std::vector<float>& slope = requirements.spec->horizontal.calibration.dcc[PdafDccDistance::kNormal].slope;
    // Each row of eight gets the values 0 to 7, so the slope depends on the column alone and the
    // window's height in the picture does not matter.
    for (size_t i = 0; i < slope.size(); ++i) slope[i] = i % 8;  // grows to the right
    const auto context = *controller_.CreateContext(requirements);
    const PdafDefocusValue value = Measure(*context, MakePdImage(c.record), {MakePdWindow(280, 300)});
    EXPECT_EQ(value.confidence, c.confidence);
    EXPECT_EQ(value.disparity, c.disparity);
    EXPECT_FLOAT_EQ(value.defocus, c.disparity * 2.5F);  // the centre is at 3 of 8 columns, half-way between two values
  }
}

TEST_F(PhaseDetectionTest, WhatDoesNotFitIsRefused) {
  // The return type has to be written out: a deduced one would be a copy, and the changes below
  // would be lost.
  const auto normal = [](PhaseDetectionSpec& spec) -> PdafDccData& {
    return spec.horizontal.calibration.dcc[PdafDccDistance::kNormal];
  };
  struct SpecCase {
    PhaseDetectionSolutionType type;
    std::function<void(PhaseDetectionSpec&)> change;
    const char* message;
  };
  using enum PhaseDetectionSolutionType;
  // Each case changes one thing in requirements that are otherwise accepted. The messages tell
  // apart where they are refused: the first comes from the choice of engine, and those about an
  // invalid PD specification from the test of the map before a sparse engine is made, once for a
  // height of zero and once for a missing map.
  for (const SpecCase& c : std::initializer_list<SpecCase>{
           {PhaseDetectionSolutionType{4}, [](auto&) {}, "Unrecognized phase detection solution type."},
           {kDual, [](auto& spec) { spec.pd_data_type = 1; }, "Unrecognized PD data type."},
           {kDual, [&](auto& spec) { normal(spec).slope.clear(); }, "Empty dcc slope map"},
           {kDual, [&](auto& spec) { normal(spec).slope.pop_back(); }, "dcc map"},
           {kQuad, [](auto& spec) { spec.horizontal.calibration.dcc.clear(); }, "normal dcc maps"},
           {kQuad, [](auto& spec) { spec.horizontal.calibration.dcc[PdafDccDistance::kMacro].map_width = 4; },
            "differ"},
           {kDual, [](auto& spec) { spec.format.binning_factor = {}; }, "sizes"},
           {kSparse, [&](auto& spec) { normal(spec).map_height = 0; }, "invalid PD specification"},
           {kSparse, [](auto& spec) { spec.horizontal.calibration.dcc.clear(); }, "invalid PD specification"}}) {
    // Made afresh for every case, so one case's damage does not reach the next.
    PhaseDetectionRequirements requirements = MakeRequirements(c.type);
    c.change(*requirements.spec);
    EXPECT_THAT(controller_.CreateContext(requirements).status().ToString(), HasSubstr(c.message));
  }

  // Of a sparse frame.
  const auto context = Create(kSparse);
  struct FrameCase {
    std::vector<PdafRoi> rois;
    const char* message;
  };
  for (const FrameCase& c :
       std::initializer_list<FrameCase>{{{}, "Unsupported ROI size"}, {{9, MakePdWindow()}, "Unsupported ROI size"}}) {
    const auto output = std::make_shared<PdafStatsPayload>();
    const SparsePdRequest request = {.raw_image = MakePdImage({}),
                                     .config = std::make_shared<SparsePdafSettings>(SparsePdafSettings{c.rois})};
    context->ProcessSparse({&request, 1}, {&output, 1});
    EXPECT_THAT(Fence::GetStatus(output->fence).ToString(), HasSubstr(c.message));
  }
  // A window out here is no error: Measure() expects an OK fence, and the result says through its
  // confidence of 0 that it is worthless.
  EXPECT_EQ(Measure(*context, MakePdImage(MakePdRecord(16)), {MakePdWindow(1000, 300)}).confidence, 0);

  // Of hardware statistics.
  const auto dual = Create(kDual);
  // The first configuration is left at its defaults. The second has one plain window and one whose
  // type is outside the known ones, so a single bad window fails the whole frame.
  for (const auto& config : {PdafStatsConfig(), PdafStatsConfig{.rois = {{}, {.type = PdafRoiType{9}}}}}) {
    const HardwarePdSettings settings = {.config = std::make_shared<PdafStatsConfig>(config),
                                         .stats = std::make_shared<SimulatedPdStats>(0)};
    const auto output = std::make_shared<PdafStatsPayload>();
    dual->ProcessDualHardware({&settings, 1}, {&output, 1});
    EXPECT_EQ(Fence::GetStatus(output->fence).code(), StatusCode::kInvalidArgument);
  }
}

}  // namespace
}  // namespace rezaz
