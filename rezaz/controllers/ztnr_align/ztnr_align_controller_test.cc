#include "rezaz/controllers/ztnr_align/ztnr_align_controller.h"

#include "gtest/gtest.h"

namespace rezaz {
namespace {

TEST(FillAlignInputsFromStatsTest, GivesTheVectorThatTheAlignBlockReads) {
  constexpr struct {
    int8_t x, y;
    uint32_t entry;
  } kCases[] = {{0, 0, 0}, {1, 1, 0x00100100}, {-1, 0, 0xFFF00000}, {3, -2, 0x003FFE00}, {-128, 127, 0xF8007F00}};
  for (const auto& [x, y, entry] : kCases) {
    TnrAlignStats stats;
    stats.gmv_x = x;
    stats.gmv_y = y;
    stats.pre_scaler_crop = Rect(4, 8, 100, 80);
    ZtnrAlignControllerInput input;
    FillAlignInputsFromStats(stats, &input);
    const auto& vector = std::get<AlignmentMapEntry>(input.msa_motion_vector_variant);
    EXPECT_EQ(vector.value, entry);
    EXPECT_EQ(Point(vector.x(), vector.y()), Point(x, y));
    EXPECT_EQ(input.pre_scaler_crop, stats.pre_scaler_crop);

    stats.motion_vector_field.emplace();
    FillAlignInputsFromStats(stats, &input);
    EXPECT_EQ(std::get<const MotionVectorField*>(input.msa_motion_vector_variant), &*stats.motion_vector_field);
  }
}

}  // namespace
}  // namespace rezaz
