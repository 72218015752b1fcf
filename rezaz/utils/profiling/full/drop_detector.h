#pragma once

#include <array>
#include <cstdint>

#include "rezaz/utils/profiling/full/frame_record.h"
#include "rezaz/utils/profiling/full/frame_segments.h"
#include "rezaz/utils/profiling/full/post_actions.h"

namespace rezaz {

// Finds the trouble in one camera's timeline: sensor frames that never reached the graph, requests answered as dropped
// or flushed, frames configured too late. It notes each in the frame's record and segment, and leaves logs and trace
// triggers in `post`. The operations return whether the frames around this one should be kept. Not thread-safe.
class DropDetector {
 public:
  explicit DropDetector(uint32_t camera) : camera_(camera) {}

  // Each after the frame has its request or times. `follows_pause`: the sensor is always ahead of such a request.
  // `exempt`: the request resumes a repeating one, so gaps are expected.
  bool OnRequestAccepted(FrameRecord& frame, bool follows_pause);
  bool OnStartOfFrame(FrameRecord& frame, int64_t event_counter, bool exempt, PostActions& post);
  bool OnLateConfiguration(FrameRecord& frame, LateConfigurationStage stage, uint32_t cause, PostActions& post);
  bool OnFrameworkResponse(FrameRecord& frame, uint32_t reason, PostActions& post);

  // A sensor's second frame belongs to no request. Those beside it must leave one out too, or they would be a frame
  // ahead of it from then on: the next request comes late for them.
  void OnNeighbourStarted() { neighbour_started_ = true; }

  // For starts of frame that were not recorded, so that they do not count as missing.
  void SkipStartOfFrame(int64_t frame_number, int64_t event_counter);

  // The sensor served another camera meanwhile: its counter says nothing about the next frame.
  void ForgetEventCounter() { previous_event_counter_ = kUnknownCounter; }

  // Whether the latest response made a burst of drops complete.
  bool saw_frequent_drops() const { return saw_frequent_drops_; }
  const FrameSegments& segments() const { return segments_; }

 private:
  static constexpr int64_t kUnknownCounter = -1;

  struct DropWindow {  // the drops of the latest frames, by frame number
    std::array<int32_t, 30> slots = {};
    int32_t sum = 0;
  };

  void CountSensorDrops(FrameRecord& frame, int64_t event_counter, bool exempt, PostActions& post) const;
  void UpdateDropWindow(const FrameRecord& frame, PostActions& post);
  void CountInSegment(const FrameRecord& frame);

  uint32_t camera_;

  // Of the latest request.
  bool video_recording_ = false;
  bool is_leader_ = false;
  bool is_follower_ = false;

  int64_t previous_frame_number_ = -1;
  int64_t previous_event_counter_ = kUnknownCounter;
  bool neighbour_started_ = false;  // and no request has come late since
  bool flushed_ = false;            // the latest response was a flush

  DropWindow drop_window_;
  bool saw_frequent_drops_ = false;
  uint32_t video_frame_drops_ = 0;
  FrameSegments segments_;
};

}  // namespace rezaz
