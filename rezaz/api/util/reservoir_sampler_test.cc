#include "rezaz/api/util/reservoir_sampler.h"

#include <gtest/gtest.h>

#include <numeric>

namespace rezaz {
namespace {

TEST(ReservoirSamplerTest, FavoursNeitherEarlyNorLateValues) {
  ReservoirSampler<int> sampler(1000);
  for (int value = 0; value < 100'000; ++value) sampler.Add(value);
  EXPECT_EQ(sampler.count(), 100'000);
  ASSERT_EQ(sampler.samples().size(), 1000);
  // The mean of a fair sample has a standard deviation of about 900.
  EXPECT_NEAR(std::reduce(sampler.samples().begin(), sampler.samples().end()) / 1000, 50'000, 8000);
}

}  // namespace
}  // namespace rezaz
