#include "rezaz/core/data_types/multicam_state.h"

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

StatusOr<MulticamState> ReadBack(std::span<const uint8_t> bytes) {
  CameraMetadataImplementation request;
  UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, bytes, &request);
  return GetMulticamState(request);
}

TEST(MulticamStateTest, TravelsInItsTagAndRefusesMalformedBytes) {
  MulticamState state{.lead_camera_id = 2, .num_followers = 1, .followers = {{{.camera_id = 3}}}};
  ASSERT_OK_AND_ASSIGN(const MulticamState read, ReadBack(state.bytes()));
  EXPECT_EQ(read.lead_camera_id, 2);
  EXPECT_EQ(read.first_follower(), 3);

  EXPECT_THAT(GetMulticamState(CameraMetadataImplementation()), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(ReadBack(state.bytes().first(191)), StatusIs(StatusCode::kInvalidArgument));
  state.num_followers = 3;
  EXPECT_THAT(ReadBack(state.bytes()), StatusIs(StatusCode::kInvalidArgument));
}

}  // namespace
}  // namespace rezaz
