/*
 * Drives a frame synchronizer through made-up hardware starts and checks which requests stay
 * pending, which are abandoned and which number comes next. A bench plays the kernel and the
 * outputs: it submits frames, replays each start as an interrupt followed by a sync record, and
 * answers the synchronizer's callbacks from the count of the last start. Further tests cover
 * cancelled and failed submissions, the summary of dropped frames and the naming of events.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/z3aa_frame_synchronizer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>
#include <sstream>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using enum Z3aaInterrupt;
using testing::HasSubstr;

struct Start {
  uint32_t hw_frame;
  int64_t sw_frame;  // 0: invalid
  int64_t sof_count;
};

// The kernel and the outputs, for one synchronizer.
class Bench : public Z3aaFrameSynchronizer::Pipeline {
 public:
  explicit Bench(int batch_size) : batch_size_(batch_size) { sync.BeginSession(batch_size, false, true); }

  void Submit() {
    auto frame = std::make_unique<Z3aaFrameRecord>();
    frame->expected_interrupts = frame->pending_interrupts = ToMask(kBayerStartOfFrame) | ToMask(kBayerEndOfFrame);
    // Has to happen while the frame is still owned here, because OnSubmitted takes it away.
    sync.AssignNextFrame(*frame);
    sync.OnSubmitted(std::move(frame));
  }

  // Answers the frame that takes the end, or 0.
  int64_t Run(const Start& start) {
    // Set before the calls into `sync`, since CancelTransaction compares against it when it is
    // called back.
    sof_count_ = start.sof_count;
    sync.TakeInterrupt(kBayerStartOfFrame, sof_count_);
    sync.OnSofSync(SofSyncRecord::Make({start.hw_frame, 0, 0, start.sw_frame != 0, {start.sw_frame, 0}}, batch_size_,
                                       sof_count_, 0),
                   {});
    // A start without a valid software frame gets no end, so the answer is 0. That equals
    // start.sw_frame, which lets one comparison in the test serve both cases.
    const Z3aaFrameRecord* const ended = start.sw_frame != 0 ? sync.TakeInterrupt(kBayerEndOfFrame, 0) : nullptr;
    const int64_t number = ended != nullptr ? ended->frame_number : 0;
    sync.ReturnCompletedRequests();
    return number;
  }

  void Abandon(Z3aaFrameRecord& frame, const Status&) override { abandoned.insert(frame.frame_number); }
  // A transaction can be taken back while its trigger lies after the last start. At count 0,
  // triggers 1 and 2 can be cancelled and trigger 0 cannot.
  bool CancelTransaction(Z3aaFrameRecord& frame) override { return frame.trigger_count > sof_count_; }
  Status CheckOutputsSignalled(const Z3aaFrameRecord&) const override { return OkStatus(); }

  Z3aaFrameSynchronizer sync{"Bayer0", kBayerStartOfFrame, kBayerEndOfFrame, *this};
  std::set<int64_t> abandoned;

 private:
  const int batch_size_;
  int64_t sof_count_ = 0;
};

TEST(Z3aaFrameSynchronizerTest, ReconcilesWhatTheHardwareDid) {
  // With a batch of 1 the four submissions are frames 1 to 4 and the next is 5. With a batch of 4
  // they are 1, 5, 9 and 13, and the next is 17. In "batch early by two" the next trigger count is
  // 6 instead of 4, because frame 5 was already running at hardware frame 3.
  const struct {
    const char* name;
    int batch_size;
    std::vector<Start> starts;  // after four frames were submitted
    const char* pending;
    std::set<int64_t> abandoned;
    int64_t next_frame_number;
    int64_t next_trigger_count;
  } kCases[] = {
      {"good", 1, {{1, 1, 1}, {2, 2, 2}}, "[3 4]", {}, 5, 4},
      {"dropped, then stale", 1, {{1, 1, 1}, {2, 0, 2}, {3, 2, 3}}, "[4]", {2, 3}, 5, 4},
      {"future programming", 1, {{1, 1, 1}, {2, 3, 2}}, "[4]", {2, 3}, 5, 4},
      {"two starts lost", 1, {{1, 1, 1}, {4, 0, 2}}, "[]", {2, 3, 4}, 10, 7},
      {"the first start lost", 1, {{2, 0, 1}}, "[]", {1, 2, 3, 4}, 10, 8},
      {"hardware ahead", 1, {{1, 1, 1}, {2, 2, 2}, {3, 3, 3}, {4, 4, 4}, {5, 0, 5}, {6, 0, 6}}, "[]", {}, 7, 6},
      {"batch late by one", 4, {{1, 1, 1}, {5, 0, 2}, {6, 5, 3}}, "[9 13]", {}, 17, 4},
      {"batch early by two", 4, {{1, 1, 1}, {3, 5, 2}}, "[9 13]", {}, 17, 6},
      {"a whole batch early", 4, {{1, 1, 1}, {5, 9, 2}}, "[]", {5, 13}, 17, 10},
      {"a whole batch late", 4, {{1, 1, 1}, {5, 0, 2}, {9, 5, 3}}, "[13]", {5, 9}, 17, 4},
  };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(expected.name);
    const LogCapture log;
    Bench bench(expected.batch_size);
    for (int i = 0; i < 4; ++i) bench.Submit();
    for (const Start& start : expected.starts)
      EXPECT_EQ(bench.Run(start), start.sw_frame) << "owns the buffers written";
    EXPECT_EQ(FormatFrameNumbers(bench.sync.pending_requests()), expected.pending);
    EXPECT_EQ(bench.abandoned, expected.abandoned);
    EXPECT_EQ(bench.sync.state().next_frame_number, expected.next_frame_number);
    EXPECT_EQ(bench.sync.state().next_trigger_count, expected.next_trigger_count);
  }
}

TEST(Z3aaFrameSynchronizerTest, CancellingGivesNumbersBackAndAFailureUsesThemUp) {
  Bench bench(4);
  for (int i = 0; i < 3; ++i) bench.Submit();
  // No start has come yet, so frames 5 and 9 go and frame 1 stays.
  bench.sync.CancelPendingTransactions();
  EXPECT_EQ(FormatFrameNumbers(bench.sync.pending_requests()), "[1]");
  EXPECT_EQ(bench.sync.state().next_shadow_set, 1);
  EXPECT_THAT(bench.sync.AlignWithTarget(4), StatusIs(StatusCode::kNotFound));
  ASSERT_OK(bench.sync.AlignWithTarget(5));
  // The failure spends a whole batch of numbers: 5 + 4 = 9.
  bench.sync.OnSubmitFailed(InternalError(""), 0);
  EXPECT_EQ(bench.sync.state().next_frame_number, 9);
  EXPECT_EQ(bench.sync.state().next_trigger_count, 5);
}

TEST(Z3aaEventLoggerTest, SummarisesDropsByCauseAndForgetsOldFrames) {
  Z3aaEventLogger logger(5, 1, "Bayer0");
  for (const int64_t frame : {5, 7, 8, 9, 11}) logger.LogSubmission(frame, SubmissionStatus::kLate);
  logger.LogSubmission(12, SubmissionStatus::kSkipped);
  // Frame 355 pushes out frame 5, which is 350 back, but not frame 7, which is 348 back.
  for (const int64_t frame : {5, 7, 8, 9, 11, 12, 355}) logger.LogSof({.hw_frame_number = frame});
  logger.LogSof({.valid = true, .hw_frame_number = 10});
  std::ostringstream summary;
  // The six are 7, 8, 9 and 11 late, 355 missing and 12 skipped. Frame 10 was valid, so it splits
  // the late ones into two ranges.
  EXPECT_EQ(logger.Dump(summary, /*full=*/false, 0, 1000), 6);
  EXPECT_EQ(summary.str(), "[Bayer0] Frame Drop Dump; Late: [7-9, 11]. Missing: [355]. Skipped: [12]. ");
  EXPECT_EQ(logger.CountLostSubmissions(0, 1000), 4) << "nobody has asked for the others";
  std::ostringstream full;
  // Both bounds are included, and the full dump lists valid frames too.
  EXPECT_EQ(logger.Dump(full, /*full=*/true, 10, 11), 2);
  EXPECT_THAT(full.str(), HasSubstr("[Bayer0][Frame 10][SOF -1][ VALID ] frame_id: [0]:0"));
}

TEST(Z3aaEventsTest, NamesFollowFlagsAndCode) {
  EXPECT_EQ(AllZ3aaEvents().size(), 75u);
  EXPECT_EQ(GetZ3aaEventName(HwEvent(46)), "Z3aa.Interrupts.Context1PdafEarly");
  EXPECT_EQ(GetZ3aaEventName(TxErrorEvent(24)), "Z3aa.SwInterrupts.kContext2BayerConfigError");
  EXPECT_THAT(GetZ3aaEventName(HwEvent(77)), HasSubstr("Unknown Z3AA Event: "));
}

}  // namespace
}  // namespace rezaz
