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

  // The link takes the next one only when this one has passed.
  static void EndFrame(const std::shared_ptr<imaging_driver::FramePassage>& frame) {
    const auto passed = std::make_shared<SoftwareFence>();
    frame->EndReadout([passed] { passed->Signal(OkStatus()); });
    EXPECT_OK(Fence::WaitWithTimeout(passed.get(), kTestTimeout));
  }

  static bool IsUntouched(const Image& image) {
    const uint64_t size = image.format().GetBufferSizes().front();
    const auto mapped = *image.buffers().front()->Map(0, size, BufferAccessMode::kRead);
    return std::ranges::all_of(std::span(mapped->GetData(), size), [](uint8_t byte) { return byte == kUntouched; });
  }

  CsiDriver driver_{OpenClientWithEventThread("csi"), dpm(), ChipRevision::kRuzB0, nullptr};
};

// Where a camera takes a running sensor over, the first frame may come before its batch is written. Its end may be
// handled only when the next frame has begun.
TEST_F(CsiDriverTest, AFirstBatchThatIsWrittenTooLateLeavesItsMemoryAlone) {
  const ImageFormat format = *ImageFormat::Make(kSize, HalPixelFormat::RAW10);
  CsiRequirements requirements;
  requirements.sensor_mode.output.image = {kSize, rezaz_api::CsiDataType::kRaw10};
  requirements.sensor_mode.mipi_rate = 1e9;
  requirements.usage = UsageMask::kCsiLink | UsageMask::kCsiWdma;
  requirements.max_fps = 30;
  requirements.csi_link = 0;
  requirements.csi_info.num_lanes = 4;
  requirements.raw_output = {true, format};
  CsiContext* const context = *driver_.AcquireProcessingContext(requirements);
  ASSERT_OK(driver_.UpdatePowerMode(context, PowerMode::kNormal, 0, /*incomplete_request=*/true));

  const auto first = StartFrame();
  const std::shared_ptr<Image> image = NewImage(format);
  ASSERT_OK(driver_.Process(context, {}, /*target_frame=*/1, Milliseconds(33), {.images = {image}}).status());
  machine().HoldEvent("csi", CsiModel::FrameEndCode(0));
  EndFrame(first);
  const auto second = StartFrame();
  RaiseInterrupt("csi", CsiModel::FrameEndCode(0));
  EndFrame(second);
  EXPECT_FALSE(WaitFor(image).ok());
  EXPECT_TRUE(IsUntouched(*image));
  EXPECT_OK(driver_.ReleaseProcessingContext(context));
}

}  // namespace
}  // namespace rezaz
