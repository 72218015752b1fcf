/*
 * Checks look-ups in both directions, with and without a stream, on a small table: one physical
 * camera with two internal cameras on stream 0 and one of them on stream 1.
 */
#include "rezaz/core/data_types/internal_camera_mapper.h"

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::EndsWith;
using ::testing::UnorderedElementsAre;

TEST(InternalCameraMapperTest, AnswersForOneStreamOrAny) {
  const CameraId physical(nullptr, 2, 2), binned(nullptr, std::nullopt, 7), cropped(nullptr, std::nullopt, 8);
  InternalCameraMapper mapper;
  mapper.Add(physical, 0, binned);
  mapper.Add(physical, 0, cropped);
  mapper.Add(physical, 1, cropped);

  EXPECT_THAT(mapper.InternalToPhysicalCameraId(binned, std::nullopt), IsOkAndHolds(physical));
  // The camera is known, but only on stream 0.
  EXPECT_THAT(mapper.InternalToPhysicalCameraId(binned, 1), StatusIs(StatusCode::kNotFound, EndsWith("stream id 1")));
  EXPECT_THAT(mapper.PhysicalToInternalCameraIds(physical, 0), IsOkAndHolds(UnorderedElementsAre(binned, cropped)));
  // An internal camera is not found when asked for as a physical one.
  EXPECT_THAT(mapper.PhysicalToInternalCameraIds(binned, std::nullopt), StatusIs(StatusCode::kNotFound));
}

}  // namespace
}  // namespace rezaz
