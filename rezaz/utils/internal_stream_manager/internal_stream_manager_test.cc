#include "rezaz/utils/internal_stream_manager/internal_stream_manager.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/hwl_types.h"

namespace rezaz {
namespace {

HwlStreamInfo Stream(int32_t id, int32_t width) { return {.stream_id = id, .width = width, .height = 480}; }

TEST(InternalStreamManagerTest, GivesEachCamerasShareOfAStreamItsOwnId) {
  const CameraId wide(nullptr, 2, 2), tele(nullptr, 3, 3);
  InternalStreamManager manager;
  EXPECT_THAT(manager.RegisterInternalStream(5, wide), IsOkAndHolds(32768));
  EXPECT_THAT(manager.RegisterInternalStream(5, wide), StatusIs(StatusCode::kAlreadyExists));
  EXPECT_THAT(manager.RegisterInternalStream(5, tele), IsOkAndHolds(32769));

  EXPECT_THAT(manager.FindInternalStream(5, tele), IsOkAndHolds(32769));
  EXPECT_THAT(manager.FindInternalStream(6, tele), StatusIs(StatusCode::kNotFound));
  EXPECT_THAT(manager.GetInternalStream(32768), IsOkAndHolds(5));
  EXPECT_THAT(manager.GetInternalStream(32770), StatusIs(StatusCode::kNotFound));
  EXPECT_TRUE(manager.IsInternalStream(32769));
  EXPECT_FALSE(manager.IsInternalStream(5));
}

TEST(InternalStreamManagerTest, FollowsStreamsThroughRenumbering) {
  InternalStreamManager manager;
  EXPECT_THAT(manager.GetOriginalStreamId(9), IsOkAndHolds(9));
  ASSERT_OK(manager.RegisterFrameworkStream(Stream(0, 640)));
  ASSERT_OK(manager.RegisterFrameworkStream(Stream(1, 800)));
  EXPECT_THAT(manager.RegisterFrameworkStream(Stream(2, 800)), StatusIs(StatusCode::kAlreadyExists));
  EXPECT_THAT(manager.GetCurrentStreamId(2), StatusIs(StatusCode::kNotFound));

  EXPECT_EQ(manager.RemapFrameworkStream(Stream(4, 800)), 1);
  HwlStreamInfo buffered_otherwise = Stream(7, 800);
  buffered_otherwise.framework_stream_flag = true;
  EXPECT_EQ(manager.RemapFrameworkStream(buffered_otherwise), 4);

  EXPECT_THAT(manager.GetCurrentStreamId(1), IsOkAndHolds(7));
  EXPECT_THAT(manager.GetCurrentStreamId(0), IsOkAndHolds(0));
  EXPECT_THAT(manager.GetOriginalStreamId(7), IsOkAndHolds(1));
  EXPECT_THAT(manager.GetOriginalStreamId(4), IsOkAndHolds(1));
  EXPECT_THAT(manager.GetOriginalStreamId(9), StatusIs(StatusCode::kNotFound));
}

}  // namespace
}  // namespace rezaz
