#include "rezaz/controllers/eaf/murlane_eaf_controller.h"

#include <sys/mman.h>
#include <unistd.h>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/memory/make_image.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

constexpr Size kSize = {64, 48};
constexpr uint32_t kCamera = 3;

class MurlaneEafControllerTest : public testing::Test {
 protected:
  MurlaneEafControllerTest() {
    const int fd = memfd_create("picture", MFD_CLOEXEC);
    const int64_t bytes = kSize.area() * 3 / 2;
    EXPECT_EQ(ftruncate(fd, bytes), 0);
    auto buffer = std::make_shared<HwBuffer>(fd, bytes, BufferProperties{.cpu_access = true}, GetDoneFenceFactory());
    buffer->AddCleanup([fd](Buffer&) { close(fd); }, /*of_memory=*/true);
    picture_ = *MakeYuv420Image(kSize, {}, std::move(buffer));
  }

  std::unique_ptr<EafContext> MakeContext() {
    return *controller_.CreateContext({.camera = {&characteristics_, kCamera, kCamera}, .input_size = kSize});
  }

  // Whether a picture of single bright pixels comes out smoother.
  bool IsFiltered(EafContext& context, uint32_t request_id, std::optional<float> quantiser = {},
                  uint32_t lead = kCamera) {
    const auto mapped = *Image::MappedImage::Make(*picture_, BufferAccessMode::kReadWrite);
    uint8_t* const luma = mapped->GetPointer(0);
    for (int i = 0; i < kSize.area(); ++i) luma[i] = i % 5 == 0 ? 180 : 0;
    CameraMetadataImplementation request;
    const MulticamState state = {.current_camera_id = kCamera, .lead_camera_id = lead};
    UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, state.bytes(), &request);
    EafContextInput input = {.framework_request_id = request_id, .metadata = &request, .image = picture_.get()};
    if (quantiser) input.eco_session_data = EcoSessionData{.stats = EcoStats{.avg_qp = *quantiser}};
    EXPECT_OK(context.Process(heap_, input));
    return luma[kSize.width + 2] != 0;
  }

  HeapAllocator heap_{"heap"};
  CameraCharacteristics characteristics_;
  std::shared_ptr<Image> picture_;
  MurlaneEafController controller_;
};

TEST_F(MurlaneEafControllerTest, FiltersWhileTheEncoderIsShortOfBits) {
  const auto context = MakeContext();
  const auto other = MakeContext();  // shares the algorithm
  EXPECT_FALSE(IsFiltered(*context, 5));
  EXPECT_TRUE(IsFiltered(*context, 6, 40));
  EXPECT_TRUE(IsFiltered(*other, 7));
  EXPECT_FALSE(IsFiltered(*context, 6)) << "a late request";
  EXPECT_TRUE(IsFiltered(*context, 7)) << "the latest once more";
  EXPECT_FALSE(IsFiltered(*context, 8, 40, kCamera + 1)) << "a camera that only accompanies another";
  EXPECT_FALSE(IsFiltered(*context, 8, 20));
}

TEST_F(MurlaneEafControllerTest, ABufferThatOutlivesItsSessionKeepsNothingOfIt) {
  EXPECT_TRUE(IsFiltered(*MakeContext(), 100, 40));
  const auto next_session = MakeContext();
  EXPECT_FALSE(IsFiltered(*next_session, 1));
  EXPECT_TRUE(IsFiltered(*next_session, 2, 40));
  picture_.reset();
}

}  // namespace
}  // namespace rezaz
