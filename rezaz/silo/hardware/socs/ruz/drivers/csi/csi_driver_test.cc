#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_driver.h"

#include <algorithm>
#include <memory>
#include <span>

#include "gtest/gtest.h"
#include "platform/imaging_driver/models/csi.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"

namespace rezaz {
namespace {

using imaging_driver::CsiModel;
using imaging_driver::RawFrame;

constexpr Size kSize = {64, 32};

// The test sends the frames.
class CsiDriverTest : public testing::Test, public BackEndRig {
 protected:
  std::shared_ptr<imaging_driver::FramePassage> StartFrame() const {
    return machine().model<CsiModel>("csi").StartFrame(/*link=*/0, machine().Now(), [] {
      return std::make_shared<RawFrame>(RawFrame{
          .width = kSize.width, .height = kSize.height, .pixels = imaging_driver::Pixels(kSize.width * kSize.height)});
    });
  }

  // One after the other, as the link takes the next one only when that before it has passed.
  void PassFrames(std::shared_ptr<imaging_driver::FramePassage> frame, int further_frames) const {
    for (; frame != nullptr; frame = further_frames-- > 0 ? StartFrame() : nullptr) {
      const auto passed = std::make_shared<SoftwareFence>();
      frame->EndReadout([passed] { passed->Signal(OkStatus()); });
      EXPECT_OK(Fence::WaitWithTimeout(passed.get(), kTestTimeout));
    }
  }

  StatusOr<int64_t> Program(int64_t target, const std::shared_ptr<Image>& image) {
    return driver_.Process(context_, {}, target, Milliseconds(33), {.images = {image}});
  }

  static bool IsUntouched(const Image& image) {
    const uint64_t size = image.format().GetBufferSizes().front();
    const auto mapped = *image.buffers().front()->Map(0, size, BufferAccessMode::kRead);
    return std::ranges::all_of(std::span(mapped->GetData(), size), [](uint8_t byte) { return byte == kUntouched; });
  }

  static CsiRequirements MakeRequirements() {
    CsiRequirements requirements;
    requirements.sensor_mode.output.image = {kSize, rezaz_api::CsiDataType::kRaw10};
    requirements.sensor_mode.mipi_rate = 1e9;
    requirements.usage = UsageMask::kCsiLink | UsageMask::kCsiWdma;
    requirements.max_fps = 30;
    requirements.csi_link = 0;
    requirements.csi_info.num_lanes = 4;
    requirements.raw_output = {true, kFormat};
    return requirements;
  }

  static inline const ImageFormat kFormat = *ImageFormat::Make(kSize, HalPixelFormat::RAW10);
  CsiDriver driver_{OpenClientWithEventThread("csi"), dpm(), ChipRevision::kRuzB0, nullptr};
  CsiContext* context_ = *driver_.AcquireProcessingContext(MakeRequirements());
};

// After a request that was lost, the first frame may come before the batch that another one has for it.
TEST_F(CsiDriverTest, AFirstBatchThatComesTooLateFailsAndLeavesItsMemoryAlone) {
  ASSERT_OK(driver_.UpdatePowerMode(context_, PowerMode::kNormal, 0, /*incomplete_request=*/true));
  const auto first = StartFrame();
  const std::shared_ptr<Image> image = NewImage(kFormat);
  EXPECT_THAT(Program(1, image), StatusIs(StatusCode::kNotFound));
  PassFrames(first, 1);
  EXPECT_FALSE(WaitFor(image).ok());
  EXPECT_TRUE(IsUntouched(*image));
  EXPECT_OK(driver_.ReleaseProcessingContext(context_));
}

// Its owner has it back, and the next batch lets frames pass.
TEST_F(CsiDriverTest, SoDoesOneForWhichTheDeviceRefusesACommand) {
  for (int granted = 0;; ++granted) {
    SCOPED_TRACE(granted);
    machine().node("csi").faults().FailCommand(QMIS_CMD_ID_REGISTER_IO, -EIO, 1, granted);
    const std::shared_ptr<Image> image = NewImage(kFormat), next = NewImage(kFormat);
    const bool is_programmed = Program(1, image).ok();
    machine().FailCommand("csi", QMIS_CMD_ID_REGISTER_IO, 0, 0);
    EXPECT_OK(Program(2, next));
    PassFrames(StartFrame(), 1);
    EXPECT_OK(WaitFor(next));
    EXPECT_EQ(IsUntouched(*image), !is_programmed);
    EXPECT_OK(driver_.ReleaseProcessingContext(context_));
    if (is_programmed) break;
    context_ = *driver_.AcquireProcessingContext(MakeRequirements());
  }
}

}  // namespace
}  // namespace rezaz
