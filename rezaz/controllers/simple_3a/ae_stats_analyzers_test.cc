#include "rezaz/controllers/simple_3a/ae_stats_analyzers.h"

#include <cmath>

#include <gtest/gtest.h>

namespace rezaz {
namespace {

constexpr double kStep = 0.25;

TEST(AeStatsAnalyzersTest, TheGridSteersTowardItsTargetMean) {
  const struct {
    const char* name;
    uint32_t target;
    int32_t mean;
    uint16_t counted;
    uint16_t saturated;
    uint16_t dark;
    double stops;
  } cases[] = {
      {"on target", 4000, 4000, 100, 0, 0, 0},
      {"a little dark", 4000, 3800, 100, 0, 0, std::log2(4000.0 / 3800)},
      {"far too bright", 4000, 20000, 100, 0, 0, -kStep},
      {"black", 4000, 0, 100, 0, 0, kStep},
      {"a sum that has overflowed", 4000, -5, 100, 0, 0, kStep},
      {"nothing counted", 4000, 0, 0, 0, 0, 0},
      {"all saturated", 4000, 0, 0, 100, 0, -kStep},
      {"half dark", 4000, 4000, 50, 0, 50, kStep / 2},
      {"saturation outranks darkness", 4000, 4000, 25, 50, 25, -kStep / 3},
      {"saturation at its limit", 4000, 4000, 50, 25, 25, 0},
      {"target at the dark level", 1024, 500, 1, 0, 99, -kStep},
      {"target at the saturation level", 30000, 0, 0, 99, 1, kStep},
  };
  const auto stats = std::make_unique<ParsedSpatialStats>();
  stats->valid_region_count = UINT32_MAX;
  ParsedGridStats& grid = stats->post_lsc;
  for (const auto& [name, target, mean, counted, saturated, dark, stops] : cases) {
    grid.gb_sum.fill(mean * counted);
    grid.gb_counts.fill(counted);
    grid.red_saturation_counts.fill(saturated);
    grid.blue_dark_counts.fill(dark);
    EXPECT_NEAR(AnalyzeAeGridStats(*stats, target, std::nullopt, false, 0.25F, kStep), stops, 1e-9) << name;
  }
}

TEST(AeStatsAnalyzersTest, OneRegionIsMeteredOnlyWhenTheGridHasIt) {
  const auto stats = std::make_unique<ParsedSpatialStats>();
  stats->valid_region_count = 2;
  stats->post_lsc.red_sum = {2000, 6000, 1};
  stats->post_lsc.red_counts = {1, 1, 1};
  EXPECT_EQ(AnalyzeAeGridStats(*stats, 4000, 0, false, 0.01F, kStep), kStep);
  EXPECT_EQ(AnalyzeAeGridStats(*stats, 4000, 1, false, 0.01F, kStep), -kStep);
  EXPECT_EQ(AnalyzeAeGridStats(*stats, 4000, 2, false, 0.01F, kStep), 0);
}

TEST(AeStatsAnalyzersTest, TheHistogramSteersItsMedian) {
  const auto stops_for = [](std::initializer_list<std::pair<int, uint32_t>> counts) {
    std::vector<uint32_t> bins(256);
    for (const auto& [bin, count] : counts) bins[bin] = count;
    return SimpleHistogramExposureAnalyzer::AnalyzeHistogram(bins, 0.3F, kStep, false);
  };
  EXPECT_DOUBLE_EQ(stops_for({{80, 9}}), std::log2(76.0 / 80));
  EXPECT_DOUBLE_EQ(stops_for({{3, 4}, {70, 3}, {255, 5}}), std::log2(76.0 / 70));
  EXPECT_EQ(stops_for({{0, 9}}), kStep);
  EXPECT_EQ(stops_for({{0, 9}, {255, UINT32_MAX}}), -kStep);
  EXPECT_EQ(SimpleHistogramExposureAnalyzer::AnalyzeHistogram({}, 0.3F, kStep, false), 0);
}

}  // namespace
}  // namespace rezaz
