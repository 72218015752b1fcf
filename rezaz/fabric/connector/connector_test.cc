// What holds for every connector and every window, under random sequences of events and with real threads.

#include <algorithm>
#include <map>
#include <random>
#include <thread>

#include "rezaz/fabric/connector/edge_test_util.h"

namespace rezaz {
namespace {

class RandomSession {
 public:
  RandomSession(uint32_t seed, int cameras) : random_(seed), cameras_(cameras), edge_(window_, cameras) {}

  const WindowParams& window() const { return window_; }

  void Run() {
    for (int step = 0; step < 300 && !::testing::Test::HasFailure(); ++step) {
      const int event = Between(0, 99);
      if (event < 35) {
        SendNext();
      } else if (event < 62) {
        FinishSomeWork();
      } else if (event < 93) {
        if (edge_.ready()) TakeWindow();
      } else if (event < 95) {
        Flush(sent_ + Between(-3, 1));
      } else if (event < 97) {
        Standby();
      } else {
        ChangeFrameRate();
      }
      EXPECT_EQ(edge_.ready(), edge_.connector().IsInputReady());
    }
    Drain();
  }

 private:
  struct Sent {
    std::weak_ptr<TestWork> payload;
    bool may_be_lost = false;
  };

  int Between(int low, int high) { return low + static_cast<int>(random_() % (high - low + 1)); }
  bool OneIn(int count) { return Between(1, count) == 1; }
  int32_t nominal_offset() const { return window_.offset.GetValue(); }

  WindowParams MakeWindow() {
    WindowParams window = {.size = Between(1, 3), .skip = Between(1, 3), .offset = Between(-3, 2)};
    if (OneIn(2)) window.acceptable_slack = OneIn(4) ? WindowParams::kAlwaysReady : Between(1, 3);
    const int32_t offset = window.offset.GetValue();
    if (offset > 0 && window.acceptable_slack < offset) window.skip = window.size + offset;
    if (offset <= 0 && (window.size == 1 || window.skip == 1) && OneIn(2)) window.offset = {offset, Between(1, 4)};
    if (OneIn(5)) window.maximum_non_drops = Between(1, 4);
    window.asynchronous = OneIn(3);
    window.ignore_first_window = OneIn(6);
    window.drop_lookback = Between(0, 2);
    return window;
  }

  void SendNext() {
    const int64_t number = sent_++;
    for (int camera = 0; camera < cameras_; ++camera) {
      Sent& sent = frames_[{camera, number}];
      sent.may_be_lost = window_.maximum_non_drops.has_value() || number <= lost_up_to_ ||
                         (window_.ignore_first_window && number < window_.size);
      if (OneIn(8)) {
        sent.may_be_lost = true;
        edge_.SendDrop(number, camera);
      } else {
        sent.payload = in_work_.emplace_back(edge_.Send(number, camera));
      }
    }
  }

  void FinishSomeWork() {
    for (int camera = 0; camera < cameras_ && !in_work_.empty(); ++camera) {
      const auto work = in_work_.begin() + Between(0, std::min<int>(in_work_.size() - 1, 3));
      (*work)->fence.Signal(OkStatus());
      in_work_.erase(work);
    }
  }

  void Flush(int64_t mark) {
    edge_.Flush(mark, /*skip_abort=*/OneIn(2));
    EXPECT_TRUE(mark < 0 || !edge_.connector().IsWaitingForFrameDone() ||
                !edge_.connector().GetDebugState().unsignalled_rel_frames.empty());
    // A decimated window lies later than its nominal offset, but never ahead.
    lost_up_to_ = std::max(lost_up_to_, mark + (window_.offset.IsFixed() ? nominal_offset() : 0));
    for (auto& [key, sent] : frames_) sent.may_be_lost |= key.second <= lost_up_to_;
  }

  void Standby() {
    if (sent_ > 0) edge_.connector().OnStandby(sent_ - 1);
  }

  void ChangeFrameRate() {
    rate_change_ = std::max(rate_change_ + 2, taken_ * window_.skip + Between(0, 3));
    edge_.connector().UpdateFrameRate(1 << Between(0, 2), rate_change_);
  }

  void TakeWindow() {
    ASSERT_OK_AND_ASSIGN(const RelFrameBundle window, edge_.connector().GetInput());
    ASSERT_EQ(std::ssize(window), window_.size);
    const int64_t base = taken_++ * window_.skip;
    const int64_t start = window.front().relative_frame_number();
    EXPECT_GE(start, base + nominal_offset() - window_.acceptable_slack);
    EXPECT_LE(start, base + (window_.offset.IsFixed() ? nominal_offset() : window_.offset.GetValue(4)));
    if (window_.offset.IsFixed() || window_.acceptable_slack == 0) EXPECT_GE(start, last_start_);
    last_start_ = start;

    for (int i = 0; i < window_.size; ++i) {
      EXPECT_EQ(window[i].relative_frame_number(), start + i);
      for (int camera = 0; camera < cameras_; ++camera) {
        const Frame& frame = *window[i].frame();
        CheckFrame(cameras_ > 1 ? **frame.GetMulticamPayload(MulticamRole(camera)) : window[i], camera);
      }
    }
  }

  void CheckFrame(const RelFrame& entry, int camera) {
    const Frame& frame = *entry.frame();
    const int64_t number = frame.GetAbsoluteFrameNumber();
    EXPECT_EQ(number, entry.relative_frame_number());
    EXPECT_TRUE(window_.asynchronous || frame.IsDone()) << number;
    if (!frame.IsFrameDrop()) {
      EXPECT_EQ(*frame.GetPayload<TestWork>(), frames_.at({camera, number}).payload.lock().get());
    } else if (const auto sent = frames_.find({camera, number}); sent != frames_.end() && nominal_offset() <= 0) {
      EXPECT_TRUE(sent->second.may_be_lost) << "lost frame " << number;
    }
  }

  // After a flush of everything, the run of each frame takes place, and no payload stays behind.
  void Drain() {
    while (sent_ == 0 || sent_ % window_.skip != 0) SendNext();
    Flush(sent_ + 8);
    const int64_t reach = nominal_offset() <= 0 ? window_.offset.GetValue(4) : 0;
    while (taken_ * window_.skip + reach + window_.size <= sent_ && !::testing::Test::HasFailure()) {
      ASSERT_TRUE(edge_.ready()) << "window " << taken_ << " of " << sent_ << " frames";
      TakeWindow();
    }
    in_work_.clear();
    for (const auto& [key, sent] : frames_) EXPECT_TRUE(sent.payload.expired()) << "kept frame " << key.second;
  }

  std::mt19937 random_;
  const int cameras_;
  const WindowParams window_ = MakeWindow();
  TestEdge edge_;
  std::map<std::pair<int, int64_t>, Sent> frames_;  // by camera and number
  std::vector<std::shared_ptr<TestWork>> in_work_;
  int64_t sent_ = 0;
  int64_t taken_ = 0;
  int64_t last_start_ = INT64_MIN;
  int64_t lost_up_to_ = -1;
  int64_t rate_change_ = -2;
};

class ConnectorTest : public ::testing::TestWithParam<int> {};

TEST_P(ConnectorTest, KeepsItsPromisesUnderRandomEvents) {
  for (uint32_t seed = 0; seed < 1000 && !HasFailure(); ++seed) {
    RandomSession session(seed, GetParam());
    SCOPED_TRACE(::testing::Message() << "seed " << seed << ", " << session.window());
    session.Run();
  }
}

TEST_P(ConnectorTest, ProducersFencesAndFlushesComeFromDifferentThreads) {
  constexpr int64_t kFrames = 3000;
  TestEdge edge({.size = 2, .offset = -1}, GetParam());
  std::vector<std::jthread> threads;
  std::vector<std::shared_ptr<TestWork>> work(kFrames * GetParam());
  std::atomic<int64_t> sent[2] = {};
  for (int camera = 0; camera < GetParam(); ++camera) {
    threads.emplace_back([&, camera] {
      for (int64_t number = 0; number < kFrames; ++number) {
        work[camera * kFrames + number] = edge.Send(number, camera);
        ++sent[camera];
        sent[camera].notify_one();
      }
    });
    threads.emplace_back([&, camera] {
      for (int64_t number = 0; number < kFrames; ++number) {
        sent[camera].wait(number);
        work[camera * kFrames + number]->fence.Signal(OkStatus());
        if (number % 100 == 0) edge.Flush(number + 3);
      }
    });
  }
  for (int64_t number = 0; number < kFrames && !HasFailure(); ++number) {
    edge.WaitUntilReady();
    ASSERT_OK_AND_ASSIGN(const RelFrameBundle window, edge.connector().GetInput());
    EXPECT_EQ(window[1].frame()->GetAbsoluteFrameNumber(), number);
    EXPECT_TRUE(window[1].frame()->IsDone());
  }
  threads.clear();
  EXPECT_FALSE(edge.connector().IsWaitingForFrameDone());
}

INSTANTIATE_TEST_SUITE_P(Cameras, ConnectorTest, ::testing::Values(1, 2));

}  // namespace
}  // namespace rezaz
