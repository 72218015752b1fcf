// One port of a routing group, for all cameras: keeps the frames of each request until every output that wants them has
// got to that request. Not thread-safe.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>

#include "rezaz/api/time/time.h"
#include "rezaz/fabric/frame/frame.h"
#include "rezaz/fabric/ports/output_port.h"

namespace rezaz {

// The camera in one role gets the frame that the camera in another role made, `delay` requests earlier.
struct FeedbackSettings {
  MulticamRole input = MulticamRole::kLeader;
  MulticamRole output = MulticamRole::kLeader;
  int32_t delay = 0;

  friend bool operator==(const FeedbackSettings&, const FeedbackSettings&) = default;
};

// Without feedback, lead and follower each get the frames of both, marked by role; or one merged node gets them.
struct RoutingRule {
  bool has_merged_feature_node_output = false;
  std::optional<FeedbackSettings> feedback_settings;
  std::optional<Duration> follower_timeout;  // then the lead goes on with a drop
};

class RoutedPort {
 public:
  RoutedPort(const RoutingRule& rule, bool logs_frames) : rule_(rule), logs_frames_(logs_frames) {}

  // While the node is made.
  void AddSource(uint32_t camera, InputPort* port) { sources_[camera].port = port; }
  void AddOutput(uint32_t camera, OutputPort* port);
  void AddMergedOutput(MulticamRole role, OutputPort* port);

  InputPort* source(uint32_t camera) const { return sources_.at(camera).port; }
  OutputPort* output(uint32_t camera) const { return streams_.at({camera, MulticamRole::kLeader}).port; }
  OutputPort* merged_output(MulticamRole role) const { return streams_.at({kMerged, role}).port; }

  // Each camera's requests come in order, as do its frames, one for each request; the two need not keep in step.
  void OnRequest(uint32_t camera, const FrameStamp& stamp, const Frame::MulticamState& state, Time now);
  void OnFrame(uint32_t camera, std::shared_ptr<Frame> frame, Time now);

  size_t CountPendingFrames() const;
  void LogPendingFrames() const;
  void Reset();

 private:
  static constexpr uint32_t kMerged = UINT32_MAX;  // in the place of a camera

  struct Source {
    InputPort* port = nullptr;
    std::deque<Frame::MulticamState> requests;  // without their frame yet; one of the two is empty
    std::deque<std::shared_ptr<Frame>> frames;
  };

  // What the cameras made for one request of the logical camera.
  struct Made {
    std::array<std::optional<std::shared_ptr<Frame>>, 2> frames;  // by role; null: there will be none
    std::optional<Time> lead_time;                                // since when the follower's is awaited
    int32_t takes_left = 0;  // counts down before it is set, too; then call EraseIfSpent
    bool takes_known = false;
  };

  // What an output is to send for one number.
  struct Want {
    std::optional<std::pair<int64_t, MulticamRole>> frame;  // request and role; empty: a drop
    Frame::MulticamState state;
    std::optional<FrameStamp> origin;  // the request of the camera in that role, where it is known
  };

  // A per-camera output carries two of these, one for each role.
  struct Stream {
    OutputPort* port = nullptr;
    std::optional<MulticamRole> role;  // with which frames are marked
    std::optional<int64_t> next_number;
    std::map<int64_t, Want> wants;
  };

  bool IsRouted(MulticamRole role) const { return !rule_.feedback_settings || rule_.feedback_settings->input == role; }
  void PairFramesWithRequests(uint32_t camera, Time now);
  void OnLeadRequest(const Frame::MulticamState& state, Time now);
  void AddWants(uint32_t camera, const FrameStamp& stamp, const Frame::MulticamState& state);
  void SendWhatIsReady(Time now);
  bool TrySend(Stream& stream, int64_t number, const Want& want, Time now);
  void EraseIfSpent(int64_t request);

  const RoutingRule rule_;
  const bool logs_frames_;
  std::map<uint32_t, Source> sources_;
  std::map<std::pair<uint32_t, MulticamRole>, Stream> streams_;  // by camera
  std::map<int64_t, Made> made_;                                 // by request
};

}  // namespace rezaz
