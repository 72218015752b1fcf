/*
 * Records real traces to a temporary file, reads the packets back and compares one short text for
 * each track. TracksOf does the recording and decoding, and each test hands it the work to trace.
 * The texts are compared in any order, as they come out sorted by track uuid.
 */
#include "rezaz/api/trace/trace.h"

#include <map>
#include <thread>

#include "platform/android/trace_packet.pb.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

using platform::trace::TrackEvent;
using ::testing::UnorderedElementsAre;

// Traces `work` and gives each track as "name:events", slices in brackets. On the way it checks what viewers rely on:
// tracks are described once and before use, time does not go back, and packets name their sequence.
std::vector<std::string> TracksOf(const std::function<void()>& work) {
  const std::string path = testing::TempDir() + "camera.trace";
  EXPECT_TRUE(platform::StartTrace(path));
  // Only one trace may run at a time, so a second start must fail.
  EXPECT_FALSE(platform::StartTrace(path));
  work();
  platform::StopTrace();

  platform::trace::Trace trace;
  EXPECT_OK(ReadBinaryProto(path, &trace));
  std::map<uint64_t, std::string> tracks;
  uint64_t time = 1;
  for (const auto& packet : trace.packet()) {
    EXPECT_NE(packet.trusted_packet_sequence_id(), 0);
    // exchange() hands back the previous time and stores this one, so equal times pass and earlier
    // ones fail. Starting at 1 also rejects a time of 0.
    EXPECT_LE(std::exchange(time, packet.timestamp()), packet.timestamp());
    if (packet.has_track_descriptor()) {
      const auto& track = packet.track_descriptor();
      // Only the process track may stand without a parent that was described earlier.
      EXPECT_TRUE(track.has_process() || tracks.contains(track.parent_uuid()));
      const std::string name = track.has_process() ? "process" : track.has_thread() ? "thread" : track.name();
      // emplace() reports false for a uuid that is already there, which catches a track described
      // twice.
      EXPECT_TRUE(tracks.emplace(track.uuid(), name + ":").second);
      continue;
    }
    const TrackEvent& event = packet.track_event();
    // at() fails for an unknown uuid, so an event cannot come before the description of its track.
    std::string& text = tracks.at(event.track_uuid());
    // The category follows the name without a gap, so "inner " from the SDK reads "inner camera",
    // while atrace sections show their name alone.
    if (event.type() == TrackEvent::SLICE_BEGIN) StrAppend(&text, "[", event.name(), StrJoin(event.categories(), ""));
    if (event.type() == TrackEvent::SLICE_END) text += "]";
    if (event.has_counter_value()) StrAppend(&text, event.counter_value(), ";");
  }
  std::vector<std::string> texts;
  for (const auto& [uuid, text] : tracks) texts.push_back(text);
  return texts;
}

TEST(TraceTest, SectionsNestOnTheirThreadsWhicheverEmitterWritesThem) {
  const auto unread = [] { return ADD_FAILURE() << "a name was built that nobody reads", std::string(); };
  const PerfTrace untraced(0, unread);
  EXPECT_THAT(TracksOf([&] {
                // An end without a begin must leave no stray bracket in the thread's text.
                atrace_end(ATRACE_TAG_CAMERA);
                const PerfTrace outer(0, "outer");
                const PerfTrace too_fine(1, unread);
                std::thread([] { PerfTrace(0, "other"); }).join();
                // Turns the native emitter on halfway: inner goes to it, while outer, begun
                // through atrace, must still end there.
                perfetto::Tracing::Initialize({});
                const PerfTrace inner(0, [] { return std::string("inner "); });
              }),
              UnorderedElementsAre("process:", "thread:[outer[inner camera]]", "thread:[other]"));
}

TEST(TraceTest, CountersAndAsynchronousSectionsGetTracksOfTheirOwn) {
  EXPECT_THAT(TracksOf([] {
                SetTraceCounter("in flight", 3);
                SetTraceCounter("in flight", 0);
                BeginAsyncTrace("request", 7);
                std::thread([] { EndAsyncTrace("request", 7); }).join();
                AsyncTraceFilter queue("queue");
                queue.End("never begun");
                for (const char* slice : {"a", "a", "b"}) queue.Begin(slice);
                // The second a is ignored. b overlaps a, so it gets cookie 1 and a row of its own,
                // and its second end finds nothing open.
                for (const char* slice : {"a", "b", "b"}) queue.End(slice);
              }),
              UnorderedElementsAre("process:", "in flight:3;0;", "request:[request]", "queue:[a]", "queue:[b]"));
}

TEST(TraceTest, ALongTraceOfSeveralThreadsLosesNothing) {
  std::string expected = "thread:";
  for (int i = 0; i < 3000; ++i) expected += "[x]";
  const auto work = [] {
    for (int i = 0; i < 3000; ++i) atrace_begin(ATRACE_TAG_CAMERA, "x"), atrace_end(ATRACE_TAG_CAMERA);
  };
  EXPECT_THAT(TracksOf([&] {
                // Joins at the end of the lambda, before the trace stops, so that its 6000 events
                // are all in.
                const std::jthread other(work);
                work();
              }),
              UnorderedElementsAre("process:", expected, expected));
}

}  // namespace
}  // namespace rezaz
