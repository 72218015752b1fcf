/*
 * Checks a ring sized at run time and one sized at compile time, which both overwrite their oldest
 * element when full, then a ring of timestamped samples that answers range requests at once or
 * through a callback.
 */
#include "rezaz/api/memory/ring_buffer.h"

#include <deque>
#include <thread>

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;

TEST(RingBufferTest, DropsAndDestroysTheOldest) {
  const auto owner = std::make_shared<int>();
  {
    RingBuffer<std::pair<int, std::shared_ptr<int>>> ring(3);
    // Assigning 3 and 4 reuses the slots of 0 and 1 and releases their pointers, so three slots
    // plus `owner` make the count of 4 below.
    for (int i = 0; i < 5; ++i) ring.Push() = {i, owner};
    EXPECT_THAT(std::vector(ring.begin(), ring.end()), ElementsAre(testing::Key(2), testing::Key(3), testing::Key(4)));
    EXPECT_EQ(ring.At(0).first, 2);
    EXPECT_EQ(owner.use_count(), 4);
  }
  EXPECT_EQ(owner.use_count(), 1);
}

TEST(FixedRingBufferTest, BehavesLikeABoundedQueue) {
  FixedRingBuffer<int, 3> ring;
  std::deque<int> model;
  int next = 0;
  // Pushes into a full ring four times and empties it twice, but never pops an empty one, where
  // front() of the model would be undefined.
  for (const char step : std::string_view("+-++-+++++---++++-+--")) {
    if (step == '+') {
      ring.Push(++next);
      model.push_back(next);
      if (model.size() > 3) model.pop_front();
    } else {
      ASSERT_EQ(ring.PopFront(), model.front());
      model.pop_front();
    }
    ASSERT_EQ(ring.Size(), model.size());
    ASSERT_EQ(ring.Full(), model.size() == 3);
  }
}

// Its samples are their own timestamps, ten apart.
using Timeline = SampleRingBuffer<int64_t, 4>;

TEST(SampleRingBufferTest, ARetrievalWaitsUntilNoFurtherSampleIsDue) {
  Timeline timeline(std::identity(), nullptr, 10);
  std::vector<std::vector<int64_t>> delivered;
  const auto retrieve = [&](int64_t start, int64_t end) {
    return timeline.RetrieveAsync(start, end, [&](Timeline::Samples samples) { delivered.push_back(*samples); });
  };
  timeline.PushBack({10, 20, 30, 40, 50});
  // After 50 the next sample is due at 60, so a range ending at 59 is already complete.
  EXPECT_THAT(**retrieve(0, 59), ElementsAre(20, 30, 40, 50));
  EXPECT_THAT(retrieve(2, 1), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_EQ(*retrieve(60, 200), nullptr);
  EXPECT_EQ(*retrieve(50, 60), nullptr);

  timeline.PushBack({60, 70});
  // With 70 the newest, more samples are due before 200, so the request for 60 to 200 waits for
  // its end time.
  EXPECT_EQ(timeline.FlushExpiredRetrievals(199), 0);
  EXPECT_EQ(timeline.FlushExpiredRetrievals(200), 1);
  EXPECT_THAT(delivered, ElementsAre(ElementsAre(50, 60), ElementsAre(60, 70)));
}

TEST(SampleRingBufferTest, ARetrievalThatRacesItsLastSampleIsAnsweredOnce) {
  for (int race = 0; race < 300; ++race) {
    Timeline timeline(std::identity(), nullptr, 10);
    int later = 0;
    std::thread sensor([&] { timeline.PushBack({10}); });
    const bool at_once = *timeline.RetrieveAsync(0, 10, [&](Timeline::Samples) { ++later; }) != nullptr;
    sensor.join();
    // The join comes first, so the plain int is no longer shared when it is read.
    ASSERT_EQ(at_once + later, 1);
  }
}

}  // namespace
}  // namespace rezaz
