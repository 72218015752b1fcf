#include "rezaz/murlane/mur_node_wrapper.h"

#include <sys/mman.h>
#include <unistd.h>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/murlane/mur_metadata_info.h"

namespace rezaz {
namespace {

TEST(MurNodeWrapperTest, DataIsBoundedByItsTag) {
  MurNodeWrapper node(MurNodeType::kSnapshotEspNode);
  const int32_t values[5] = {};
  EXPECT_OK(node.SendData({{{mur_tags::kScalerCropRegion, 4, values}}}, 0));
  EXPECT_THAT(node.SendData({{{mur_tags::kScalerCropRegion, 5, values}}}, 0),
              StatusIs(StatusCode::kInvalidArgument,
                       "Incoming data size (5) > max data size (4) for tag [scaler_crop_region]"));
}

TEST(MurNodeWrapperTest, AFrameThatTheNodeCouldNotWriteIsRefusedWhenItIsBound) {
  const int fd = memfd_create("frame", MFD_CLOEXEC);
  const MurFrame good = {.format = kMurFormatNv12,
                         .memory_kind = kMurMemoryDescriptors,
                         .num_planes = 2,
                         .width = {64, 32},
                         .height = {4, 2},
                         .stride = {64, 64},
                         .plane_size = {256, 128},
                         .num_fds = 1,
                         .fd = {fd}};
  MurNodeWrapper node(MurNodeType::kSnapshotEspNode);
  ASSERT_EQ(ftruncate(fd, 383), 0);
  EXPECT_FALSE(node.BindFrame("frame_out_0", 0, &good).ok());
  ASSERT_EQ(ftruncate(fd, 384), 0);
  EXPECT_OK(node.BindFrame("frame_out_0", 0, &good));
  EXPECT_FALSE(node.BindFrame("frame_out_4", 0, &good).ok());

  for (void (*spoil)(MurFrame&) :
       {+[](MurFrame& frame) { frame.width[0] = 66; }, +[](MurFrame& frame) { frame.plane_size[1] = 127; },
        +[](MurFrame& frame) { frame.format = 0; },
        +[](MurFrame& frame) { frame.memory_kind = kMurMemoryAddresses; }}) {
    MurFrame bad = good;
    spoil(bad);
    EXPECT_FALSE(node.BindFrame("frame_out_0", 0, &bad).ok());
  }
  close(fd);
}

TEST(MurNodeWrapperTest, ThePhonesSettingWinsOverTheDefault) {
  const std::string name = "persist.vendor.camera.eis.vcmdelay";
  MurNodeWrapper node(MurNodeType::kEisNode);
  const auto read = [&] {
    int32_t value = -1;
    EXPECT_OK(node.GetProperty(name, MetadataType::Int32, 1, &value));
    return value;
  };
  ASSERT_OK(node.UpdateSystemProperties());
  EXPECT_FALSE(node.GetProperty(name, MetadataType::Int32, 1, nullptr).ok());  // nobody has set it
  ASSERT_OK(node.UpdateSystemProperty(name, 5));
  EXPECT_EQ(read(), 5);

  const platform::ScopedProperty setting(name, "-3");
  ASSERT_OK(node.UpdateSystemProperty(name, 5));
  EXPECT_EQ(read(), -3);
  const platform::ScopedProperty nonsense(name, "fast");
  EXPECT_THAT(node.UpdateSystemProperties(),
              StatusIs(StatusCode::kInternal, "Property value fast is not convertible to int"));
  EXPECT_THAT(node.UpdateSystemProperty("delay", 5),
              StatusIs(StatusCode::kInternal, "System property delay does not exist!"));
}

TEST(MurNodeWrapperTest, AStaticPropertyBelongsToItsType) {
  const bool on = true;
  bool read = false;
  ASSERT_OK(MurNodeWrapper::SetStaticProperty(MurNodeType::kNone, "enable_dsp", MetadataType::Bool, 1, &on));
  EXPECT_FALSE(
      MurNodeWrapper::GetStaticProperty(MurNodeType::kEisNode, "enable_dsp", MetadataType::Bool, 1, &read).ok());
  EXPECT_OK(MurNodeWrapper::GetStaticProperty(MurNodeType::kNone, "enable_dsp", MetadataType::Bool, 1, &read));
  EXPECT_TRUE(read);
}

}  // namespace
}  // namespace rezaz
