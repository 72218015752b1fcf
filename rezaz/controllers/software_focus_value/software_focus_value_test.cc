/*
 * Runs the prebuilt focus-value controller on a synthetic image of known contrast and checks the
 * cells it returns. The tests go through Measure, which acquires a context, builds a frame and
 * processes it. A fake debug GUI is connected from the start but has to be enabled first; it then
 * keeps the latest published run, which a test can edit and feed back as the input of the next
 * frame.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "platform/algorithms/z3a/communication_manager.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/software_focus_value/prebuilt_software_focus_value_controller.h"
#include "rezaz/controllers/software_focus_value/swfv_debug.pb.h"
#include "rezaz/memory/heap_allocator.h"

namespace rezaz {
namespace {

// The left half is flat, and the right half a checker of single pixels.
std::shared_ptr<GaussianPyramidSet> MakePyramid(Size size) {
  // Static, so that the allocator outlives the buffers a returned pyramid still holds; no_destroy
  // also leaves out its destructor at exit.
  [[clang::no_destroy]] static HeapAllocator allocator("pyramid");
  const ImageFormat format = *ImageFormat::Make(size, HalPixelFormat::Y8);
  const auto image = *AllocateImage(allocator, GetDoneFenceFactory(), {}, AllocationSpec(format, kAllocHeap), {"test"});
  const auto mapped = *Image::MappedImage::Make(*image, BufferAccessMode::kWrite);
  const int stride = format.components().front().row_stride_bytes;
  // The checker alternates between 50 and 150. Its mean of 100 equals the flat half, so the halves
  // differ in the bands and not in luma.
  for (int y = 0; y < size.height; ++y) {
    for (int x = 0; x < size.width; ++x)
      mapped->GetPointer(0)[y * stride + x] = x < size.width / 2 ? 100 : (x + y) % 2 * 100 + 50;
  }
  const auto pyramid = *ImagePyramid::Make(0, 0, size, image->buffers(), HalPixelFormat::Y8);
  return std::make_shared<GaussianPyramidSet>(
      ExposureSetBase<std::shared_ptr<ImagePyramid>>(rezaz_api::ExposureMode::kSingleExposure, {pyramid}));
}

// Once it is enabled it watches the runs, and replaces their input unless `replacement` is empty.
class FakeGui : public z3a_coordinator::CommunicationManager {
 public:
  using CommunicationManager::SetEnabled;

  std::vector<uint8_t> FetchOverride(uint64_t key, int64_t) override {
    const bool is_asked = key == z3a_coordinator::HashKey("[z3a_debug_data.swfv.SwfvLibDebugData.replace]");
    return is_asked ? std::vector<uint8_t>(replacement.begin(), replacement.end()) : std::vector<uint8_t>();
  }
  bool IsKeyRequested(uint64_t key) override {
    return key == z3a_coordinator::HashKey("[z3a_debug_data.swfv.SwfvLibDebugData]");
  }
  // Parsing clears the message first, so `run` holds the latest run alone. The key goes unchecked,
  // as IsKeyRequested asks for just one.
  void Publish(SourceLocation, Property, std::string_view, uint64_t, DataType, std::span<const uint8_t> data, int64_t,
               int64_t) override {
    run.ParseFromArray(data.data(), static_cast<int>(data.size()));
  }
  bool IsActive() override { return true; }
  void PublishImage(SourceLocation, Property, std::string_view, uint64_t, const Image&, int64_t, uint32_t) override {}
  void CheckAndNotifyIdChange(uint32_t) override {}

  std::string replacement;
  z3a_debug_data::swfv::SwfvLibDebugData run;
};

struct AttachedGui : DebugInterceptController {
  std::string GetName() const override { return "AttachedGui"; }
  z3a_coordinator::CommunicationManager* GetCommunicationManager() const override { return &gui; }
  Status InterceptLocalToneMappingData(LocalToneMappingDataV1*, uint32_t) override { return OkStatus(); }

  mutable FakeGui gui;
};

class SoftwareFocusValueTest : public testing::Test {
 protected:
  // The context is dropped on return, so no state in it passes from one call to the next. The
  // frame names the camera of the context, since Process refuses any other.
  StatusOr<std::shared_ptr<SwfvData>> Measure(Size size, const RectF& region, int32_t pre_pixels = 8) {
    const auto context = *controller_.AcquireContext(CameraId());
    SwfvConfig config = {.enabled = true, .pyramid_level = 3, .iir_pre_pixels = pre_pixels, .focus_region = region};
    return context->Process({.camera_id = CameraId().GetVorivuCameraHalIdDeprecated(),
                             .request_id = 7,
                             .pyramids = MakePyramid(size),
                             .config = std::make_shared<SwfvConfig>(config),
                             .actuator_position = 0.25F});
  }

  // Declared before the controller, whose initialiser uses it.
  const std::shared_ptr<AttachedGui> debug_ = std::make_shared<AttachedGui>();
  PrebuiltSoftwareFocusValueController controller_{debug_};
};

TEST_F(SoftwareFocusValueTest, SharpCellsStandOutFromFlatOnes) {
  ASSERT_OK_AND_ASSIGN(const auto data, Measure({400, 240}, {0.25F, 0.25F, 0.75F, 0.75F}));
  ASSERT_EQ(data->cells.size(), 25u);
  // The region spans x from 100 to 300, and the flat half ends at 200. The first of the five
  // columns is thus all flat and the last all checker.
  for (const int row : {0, 4}) {
    const SwfvData::Cell& flat = data->cells[row * 5];
    const SwfvData::Cell& sharp = data->cells[row * 5 + 4];
    EXPECT_NEAR(flat.luma, 100, 1);
    EXPECT_EQ(flat.bands[0].horizontal + flat.bands[0].vertical, 0);
    EXPECT_NEAR(sharp.bands[0].horizontal, 100, 1);
    EXPECT_NEAR(sharp.bands[0].vertical, 100, 1);
    EXPECT_EQ(sharp.bands[1].horizontal, 0);  // pixels four apart are alike
  }
  EXPECT_EQ(data->request_id, 7u);
  EXPECT_EQ(data->actuator_position, 0.25F);
  // The configuration asks for level 3, but MakePyramid supplies a single image, and the result
  // names level 0.
  EXPECT_EQ(data->pyramid_level, 0u);
}

TEST_F(SoftwareFocusValueTest, TheGridFitsTheRegionAndTheRegionTheImage) {
  struct Case {
    RectF region;
    int grid;  // 0: refused
    Size size = {400, 240};
    int pre_pixels = 8;
  };
  // In pixels the first three regions are 40x48, 40x30 and 20x12. The first two are equally wide,
  // so the width of the grid depends on the height of the region too. A region that overhangs the
  // image still gets a full grid.
  for (const Case& c :
       {Case{{0.5F, 0.5F, 0.6F, 0.7F}, 5}, Case{{0.5F, 0.5F, 0.6F, 0.625F}, 3}, Case{{0.5F, 0.5F, 0.55F, 0.55F}, 1},
        Case{{0, 0, 1, 1}, 5}, Case{{0.95F, 0.95F, 1, 1}, 1}, Case{{-1, -1, 2, 2}, 5},
        Case{{0, 0, 1, 1}, 0, {32, 24}, 64}, Case{{0, 0, 1, 1}, 0, {400, 240}, -9}}) {
    const auto data = Measure(c.size, c.region, c.pre_pixels);
    SCOPED_TRACE(testing::Message() << c.region << " of " << c.size);
    if (c.grid == 0) {
      EXPECT_THAT(data, StatusIs(StatusCode::kInvalidArgument));
    } else {
      ASSERT_OK(data);
      EXPECT_EQ((*data)->grid_width, c.grid);
    }
  }
}

TEST_F(SoftwareFocusValueTest, TheGuiSeesTheInputAndMayReplaceItWithinTheImage) {
  constexpr Size kSize = {400, 240};
  FakeGui& gui = debug_->gui;
  gui.SetEnabled(true);
  ASSERT_OK(Measure(kSize, {0.25F, 0.25F, 0.75F, 0.75F}));
  EXPECT_EQ(gui.run.request_id(), 7);
  EXPECT_EQ(gui.run.swfv_lib_output().grid_width(), 5);

  // A copy, because each later run overwrites gui.run. Every change starts from it, so the edits
  // do not add up. Measure gets the whole image as its region, which by itself would give 25 cells
  // and not 10.
  const auto original = gui.run;
  const auto measure = [&](const std::function<void(z3a_debug_data::swfv::SwfvLibInput&)>& change) {
    auto replacement = original;
    change(*replacement.mutable_swfv_lib_input());
    gui.replacement = replacement.SerializeAsString();
    return Measure(kSize, {0, 0, 1, 1});
  };
  const std::string grey(original.swfv_lib_input().buffer().size(), 7);
  ASSERT_OK_AND_ASSIGN(const auto replaced, measure([&](auto& input) {
                         input.set_grid_width(2);
                         input.set_buffer(grey);
                       }));
  EXPECT_EQ(replaced->cells.size(), 10);
  EXPECT_EQ(replaced->cells[0].luma, 7);
  // One byte short, the buffer is not used and the frame's own pixels are: luma is 100, not 7.
  ASSERT_OK_AND_ASSIGN(const auto own_image, measure([&](auto& input) { input.set_buffer(grey.substr(1)); }));
  EXPECT_NEAR(own_image->cells[0].luma, 100, 1);
  // A start at 390 leaves 10 of the 400 columns to a grid that was made for a region 200 wide.
  // Further down, five rows of INT32_MAX exceed 32 bits, and that too must be refused and not wrap
  // round to a small height.
  EXPECT_THAT(measure([](auto& input) { input.set_start_x(390); }), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(measure([](auto& input) { input.set_stride(1 << 20); }), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(measure([](auto& input) { input.set_cell_height(INT32_MAX); }), StatusIs(StatusCode::kInvalidArgument));
}

}  // namespace
}  // namespace rezaz
