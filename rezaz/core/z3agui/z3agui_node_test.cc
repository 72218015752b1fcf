#include "rezaz/core/z3agui/z3agui_node.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "fmt/format.h"
#include "platform/android/properties.h"
#include "rezaz/api/util/file.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/z3agui/image_exchange.h"

namespace rezaz {
namespace {

namespace fs = std::filesystem;

fs::path MakeFolder() {
  const fs::path folder = fs::temp_directory_path() / fmt::format("z3agui_test_{}", getpid());
  fs::create_directories(folder);
  return folder;
}

TEST(Z3aguiNodeTest, AShownImageIsOverwrittenAsFarAsBothReach) {
  const fs::path folder = MakeFolder();
  const platform::ScopedProperty gui("vendor.camera.sim.debug_gui_dir", folder);
  const auto allocator = std::make_shared<OutputAllocator>();
  const auto node = *Z3aguiNode::Make("z3agui", allocator, {.raw_input_enabled = true});
  FedNode fed(node);
  const ImageFormat format = *ImageFormat::Make({64, 4}, HalPixelFormat::RAW10);
  const size_t size = format.GetSizeInBytes();
  for (const size_t bytes : {size_t{1}, size + 100}) {
    const fs::path file = folder / fmt::format("{:x}.override", GetPropertyId("37_64x4", 0));
    ASSERT_TRUE(WriteFileAtomically(file, std::string(bytes, 'a')).ok());
    const std::shared_ptr<Image> image = allocator->MakeFinishedImage(format);
    fed.Put(node->raw(), image).Advance();
    const auto mapped = *Image::MappedImage::Make(*image);
    EXPECT_EQ(mapped->GetPointer(0)[0], 'a');
    EXPECT_EQ(mapped->GetPointer(0)[size - 1] == 'a', bytes > size);
  }
  fs::remove_all(folder);
}

// The application may write the next picture into its buffer as soon as it has it.
TEST(Z3aguiNodeTest, AStreamsPictureIsShownBeforeItGoesOn) {
  const fs::path folder = MakeFolder();
  const platform::ScopedProperty gui("vendor.camera.sim.debug_gui_dir", folder);
  const auto allocator = std::make_shared<OutputAllocator>();
  const auto node = *Z3aguiNode::Make("z3agui", allocator, {.scaler_input_enabled = true});
  const InputProxy input = node->AddPreviewScalerYuvInput(7);
  const OutputProxy output = node->AddPreviewScalerYuvOutput(7);
  FedNode fed(node);
  const std::shared_ptr<Image> image = allocator->MakeFinishedImage(*ImageFormat::Make({64, 4}, HalPixelFormat::RAW10));
  fed.Put(input, image).Advance();
  EXPECT_TRUE(fs::exists(folder / "37_64x4_preview_scaler_yuv-0"));
  EXPECT_EQ(fed.Last<Image>(output), image.get());
  fs::remove_all(folder);
}

TEST(Z3aguiNodeTest, InjectsTheLatestBytesOfAFileOrTheGuiAndDropsWhatDoesNotFit) {
  const fs::path folder = MakeFolder();
  const platform::ScopedProperty gui("vendor.camera.sim.debug_gui_dir", folder);
  const Z3aguiNodeOptions options = {.raw_output_format = {{HalPixelFormat::RAW10, 64, 4}}, .camera_id = 1};
  const size_t size = ImageFormat::Make({64, 4}, HalPixelFormat::RAW10)->GetPlaneSizes()[0];
  const auto node = *Z3aguiNode::Make("z3agui", std::make_shared<OutputAllocator>(), options);
  FedNode fed(node);

  // The last byte of the image; '-' for a drop.
  const auto inject = [&](const std::string& file) -> char {
    const platform::ScopedProperty path("vendor.camera.debug.csi_rdma_bayer_raw_injection_image_path1", folder / file);
    fed.Put(node->process_request(), RequestPayload(std::make_shared<GraphRequestParam>())).Advance();
    const Image* const image = fed.Last<Image>(node->raw_output());
    return image != nullptr ? (*Image::MappedImage::Make(*image))->GetPointer(0)[size - 1] : '-';
  };
  const auto write = [&](const std::string& file, size_t bytes, char value) {
    ASSERT_TRUE(WriteFileAtomically(folder / file, std::string(bytes, value)).ok());
  };
  write("good", size, 'a');
  write("short", size - 1, 'b');
  EXPECT_EQ(inject("good"), 'a');
  EXPECT_TRUE(fs::exists(folder / "37_64x4-0"));
  write("good", size, 'c');
  EXPECT_EQ(inject("good"), 'a');
  EXPECT_EQ(inject("short"), '-');
  EXPECT_EQ(inject("missing"), '-');
  write(fmt::format("{:x}.override", GetPropertyId("37_64x4", 1)), size, 'd');
  EXPECT_EQ(inject("missing"), 'd');
  constexpr size_t kPaddedRow = 107;  // of 80 bytes
  std::string padded(4 * kPaddedRow, '-');
  for (size_t row = 0; row < 4; ++row) padded.replace(row * kPaddedRow, 80, 80, 'e');
  ASSERT_TRUE(WriteFileAtomically(folder / "padded", padded).ok());
  EXPECT_EQ(inject("padded"), 'e');
  EXPECT_EQ(inject("good"), 'c');
  fs::remove_all(folder);
}

}  // namespace
}  // namespace rezaz
