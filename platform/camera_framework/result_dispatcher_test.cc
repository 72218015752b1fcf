/*
 * Checks the ordering rules on the sequencer alone and the threading on the dispatcher. A journal
 * turns deliveries into lines of text, so an expected order can be written as a list. The
 * sequencer tests run on one thread and look at what is deliverable step by step. The dispatcher
 * tests that read a journal destroy the dispatcher first, because that joins the thread which
 * writes to it.
 */
#include "platform/camera_framework/result_dispatcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <future>
#include <random>
#include <string>
#include <thread>

namespace android::vorivu_camera_hal {
namespace {

using std::to_string;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Two parts are enough to make a gap: part 2 may come while part 1 is missing.
constexpr uint32_t kParts = 2;

// The metadata is empty but not null, and it is the null check that tells the sequencer whether a
// result carries a part.
std::unique_ptr<CaptureResult> Part(uint32_t frame, uint32_t part) {
  return std::make_unique<CaptureResult>(frame, HalCameraMetadata::Create(0, 0), std::vector<StreamBuffer>(),
                                         std::vector<StreamBuffer>(), part);
}

// Null metadata makes this a result of buffers only, which leaves the frame's parts open.
std::unique_ptr<CaptureResult> Image(uint32_t frame, int32_t stream) {
  return std::make_unique<CaptureResult>(frame, nullptr, std::vector<StreamBuffer>{{stream}});
}

// The frame stays pending until each listed stream has returned its buffer, by default just stream
// 0.
CaptureRequest Request(uint32_t frame, std::vector<StreamBuffer> outputs = {{0}}) {
  return {.frame_number = frame, .output_buffers = std::move(outputs)};
}

// Writes deliveries down as "frame:what".
struct Journal {
  void Add(const NotifyMessage& message) {
    if (const auto* shutter = std::get_if<ShutterMessage>(&message)) return Add(shutter->frame_number, "shutter");
    const auto& error = std::get<ErrorMessage>(message);
    Add(error.frame_number, error.error_code == ErrorCode::kErrorRequest ? "no request" : "no result");
  }
  // The part is written before the images, so a result with both reads as "2:part2", "2:image0".
  void Add(const std::unique_ptr<CaptureResult>& result) {
    if (result->result_metadata != nullptr) Add(result->frame_number, "part" + to_string(result->partial_result));
    for (const auto& buffer : result->output_buffers) Add(result->frame_number, "image" + to_string(buffer.stream_id));
  }
  void Add(const ResultSequencer::PendingBufferOverride& change) { Add(change.frame_number, "override"); }
  void Add(uint32_t frame, const std::string& what) { lines.push_back(to_string(frame) + ":" + what); }

  std::vector<std::string> lines;
};

// Takes the deliverable items out, so each call shows only what has become deliverable since the
// last one.
std::vector<std::string> Delivered(ResultSequencer& sequencer) {
  Journal journal;
  for (const auto& delivery : sequencer.TakeDeliverable())
    std::visit([&](const auto& item) { journal.Add(item); }, delivery);
  return journal.lines;
}

TEST(ResultSequencerTest, ErrorsStandInForWhatIsLostAndAreToldOnce) {
  ResultSequencer sequencer(kParts, {});
  for (const uint32_t frame : {1, 2}) ASSERT_EQ(sequencer.AddRequest(Request(frame)), OK);
  EXPECT_EQ(sequencer.AddRequest(Request(2)), -EEXIST);
  // Frame 2 gets its shutter, a part, a loss and an image, yet nothing may go: frame 1 has no
  // notification, and notifications keep frame order.
  sequencer.AddShutter({2});
  sequencer.AddResult(Part(2, 1));
  sequencer.AddError({2, -1, ErrorCode::kErrorResult});
  sequencer.AddResult(Image(2, 0));
  EXPECT_THAT(Delivered(sequencer), IsEmpty());

  // The error stands in for frame 1's shutter and both its parts, which frees the notification and
  // metadata of frame 2. Frame 2's image stays, because frame 1 still owes its buffer on stream 0.
  sequencer.AddError({1, -1, ErrorCode::kErrorRequest});
  EXPECT_THAT(Delivered(sequencer), ElementsAre("1:no request", "2:shutter", "2:part1", "2:no result"));
  sequencer.AddResult(Image(1, 0));
  EXPECT_THAT(Delivered(sequencer), ElementsAre("1:image0", "2:image0"));

  // Both frames are finished and remembered as lost, so the repeated error and the late part,
  // which has no buffers, vanish.
  sequencer.AddError({1, -1, ErrorCode::kErrorRequest});
  sequencer.AddResult(Part(2, 2));
  EXPECT_THAT(Delivered(sequencer), IsEmpty());
}

TEST(ResultSequencerTest, ARemovedRequestHoldsNothingBackAndItsBuffersStillGetHome) {
  ResultSequencer sequencer(kParts, {});
  for (const uint32_t frame : {1, 2}) sequencer.AddRequest(Request(frame));
  sequencer.AddShutter({2});
  // With frame 1 gone, the shutter of frame 2 becomes deliverable at once, ahead of the image that
  // arrives for the removed frame.
  sequencer.RemoveRequest(1);
  EXPECT_EQ(sequencer.AddResult(Image(1, 0)), -ENOENT);
  EXPECT_THAT(Delivered(sequencer), ElementsAre("2:shutter", "1:image0"));
}

TEST(ResultSequencerTest, AnyStreamOfAGroupAnswersForIt) {
  // The requests name stream 0 only; since both streams are in group 5, an image from stream 1
  // settles frame 1.
  ResultSequencer sequencer(kParts, {.streams = {{.id = 0, .group_id = 5}, {.id = 1, .group_id = 5}}});
  for (const uint32_t frame : {1, 2}) {
    sequencer.AddRequest(Request(frame));
    sequencer.AddShutter({frame});
  }
  // Held until frame 1 has its buffer from the same group, while the shutters are not held up by
  // it.
  sequencer.AddResult(Image(2, 0));
  sequencer.AddResult(Image(1, 1));
  EXPECT_THAT(Delivered(sequencer), ElementsAre("1:shutter", "2:shutter", "1:image1", "2:image0"));
}

TEST(ResultDispatcherTest, RestoresTheOrderOfReportsThatComeShuffledFromSeveralThreads) {
  constexpr uint32_t kFrames = 50;
  constexpr size_t kThreads = 4;
  Journal journal;
  auto dispatcher = ResultDispatcher::Create(
      kParts, [&](auto result) { journal.Add(result); }, nullptr, [&](const auto& message) { journal.Add(message); },
      nullptr, nullptr, {}, "test");
  std::vector<std::function<status_t()>> reports;
  for (uint32_t frame = 0; frame < kFrames; ++frame) {
    // All frames are announced before the reporting threads start, because the order of
    // announcement is the order that gets restored.
    ASSERT_EQ(dispatcher->AddPendingRequest(Request(frame, {{0}, {1}})), OK);
    reports.push_back([&, frame] { return dispatcher->AddShutter({frame}); });
    for (const int i : {0, 1}) {
      reports.push_back([&, frame, i] { return dispatcher->AddResult(Part(frame, i + 1)); });
      reports.push_back([&, frame, i] { return dispatcher->AddResult(Image(frame, i)); });
    }
  }
  // The fixed seed repeats the same shuffle on each run; how the threads interleave still varies.
  std::ranges::shuffle(reports, std::mt19937(1));
  {
    std::vector<std::jthread> threads;
    for (size_t first = 0; first < kThreads; ++first) {
      threads.emplace_back([&, first] {
        // Thread 0 takes reports 0, 4, 8 and so on, so the 250 reports are made once each.
        for (size_t i = first; i < reports.size(); i += kThreads) EXPECT_EQ(reports[i](), OK);
      });
    }
  }
  // The reporting threads were joined at the end of the scope above and this joins the delivering
  // one, so the journal can be read without a lock.
  dispatcher.reset();

  // Five reports for each of 50 frames make 250 lines. A missing line would get the end as its
  // place and could pass comparisons below, so the count has to be checked first.
  ASSERT_EQ(journal.lines.size(), reports.size());
  const auto place = [&](uint32_t frame, const std::string& what) {
    return std::ranges::find(journal.lines, to_string(frame) + ":" + what) - journal.lines.begin();
  };
  for (uint32_t frame = 1; frame < kFrames; ++frame) {
    EXPECT_LT(place(frame, "part1"), place(frame, "part2"));
    for (const char* what : {"shutter", "part1", "part2", "image0", "image1"}) {
      EXPECT_LT(place(frame - 1, what), place(frame, what)) << frame << what;
      // Less or equal, because the shutter is also compared with itself.
      EXPECT_LE(place(frame, "shutter"), place(frame, what)) << frame << what;
    }
  }
}

TEST(ResultDispatcherTest, DeliversWhatItHoldsWhenItEnds) {
  Journal journal;
  auto dispatcher = ResultDispatcher::Create(
      kParts, [&](auto result) { journal.Add(result); }, nullptr, [](const auto&) {}, nullptr, nullptr, {}, "test");
  dispatcher->AddPendingRequest(Request(1));
  // No shutter ever comes, so the image is held until the destructor releases it without one.
  dispatcher->AddResult(Image(1, 0));
  dispatcher.reset();
  EXPECT_THAT(journal.lines, ElementsAre("1:image0"));
}

// For the thread sanitizer.
TEST(ResultDispatcherTest, MayGoOnceTheLastMessageIsDeliveredThoughItsReportHasNotReturned) {
  for (int round = 0; round < 200; ++round) {
    std::promise<void> delivered;
    auto dispatcher = ResultDispatcher::Create(
        kParts, [](auto) {}, nullptr, [&](const auto&) { delivered.set_value(); }, nullptr, nullptr, {}, "test");
    dispatcher->AddPendingRequest(Request(1));
    // Captures the dispatcher itself and not the unique_ptr, so that the reset below does not race
    // with a read of that pointer.
    const std::jthread reporter([&pipeline = *dispatcher] { pipeline.AddShutter({1}); });
    // The message can arrive while AddShutter is still running, so the reset overlaps the end of
    // that call.
    delivered.get_future().wait();
    dispatcher.reset();
  }
}

}  // namespace
}  // namespace android::vorivu_camera_hal
