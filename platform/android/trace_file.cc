/*
 * Writes a running trace as a stream of protobuf packets. Events arrive through AddThreadEvent,
 * AddAsyncEvent and SetCounter, which find or create a track, describe it in the file before its
 * first event, and pass the event through Add and Append into a buffer that Flush writes out. One
 * mutex guards the shared state, and fd_ marks a running trace: -1 means none.
 */
#include "platform/android/trace_file.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "platform/android/log.h"
#include "platform/android/trace.h"
#include "platform/android/utils.h"

namespace platform {
namespace {

constexpr size_t kFlushThresholdBytes = 64 * 1024;
constexpr uint32_t kPacketSequenceId = 1;

bool IsEnd(const trace::TrackEvent& event) { return event.type() == trace::TrackEvent::SLICE_END; }

}  // namespace

TraceFile& TraceFile::Instance() {
  [[clang::no_destroy]] static TraceFile file;
  // Runs Stop at a normal exit, so that the buffered tail reaches the file. The object itself is
  // not destroyed, as other threads may still trace then.
  [[maybe_unused]] static const int stops_at_exit = std::atexit([] { file.Stop(); });
  return file;
}

bool TraceFile::Start(const std::string& path, uint64_t atrace_tags) {
  constexpr mode_t kFileMode = 0666;
  MutexLock lock(mutex_);
  if (fd_ >= 0) return false;
  fd_ = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, kFileMode);
  if (fd_ < 0) return false;
  write_failed_ = false;

  trace::TrackDescriptor descriptor;
  descriptor.mutable_process()->set_pid(getpid());
  descriptor.mutable_process()->set_process_name(program_invocation_short_name);
  Describe(process_track_, std::move(descriptor));
  internal::enabled_trace_tags = atrace_tags | ATRACE_TAG_ALWAYS;
  return true;
}

void TraceFile::Stop() {
  MutexLock lock(mutex_);
  if (fd_ < 0) return;
  internal::enabled_trace_tags = 0;
  Flush();
  close(std::exchange(fd_, -1));
  // The next file needs descriptors of its own, so the tracks are forgotten, and their open slices
  // with them.
  thread_tracks_.clear();
  async_tracks_.clear();
  counter_tracks_.clear();
}

void TraceFile::AddThreadEvent(trace::TrackEvent event) {
  const pid_t tid = gettid();
  MutexLock lock(mutex_);
  if (fd_ < 0) return;
  Track& track = thread_tracks_[tid];
  if (IsEnd(event) && track.open_slices == 0) return;
  // Checked only outside any slice, so a rename within one shows at the next outermost event.
  if (track.open_slices == 0) DescribeThread(track, tid);
  Add(track, std::move(event));
}

void TraceFile::AddAsyncEvent(std::string_view track_name, int32_t cookie, trace::TrackEvent event) {
  MutexLock lock(mutex_);
  if (fd_ < 0) return;
  // Cookies 7 and 8 under one name give two tracks, so overlapping sections do not mix.
  Track& track = async_tracks_[{std::string(track_name), cookie}];
  if (IsEnd(event) && track.open_slices == 0) return;
  if (track.uuid == 0) {
    trace::TrackDescriptor descriptor;
    descriptor.set_name(std::string(track_name));
    Describe(track, std::move(descriptor));
  }
  Add(track, std::move(event));
}

void TraceFile::SetCounter(std::string_view name, int64_t value) {
  MutexLock lock(mutex_);
  if (fd_ < 0) return;
  Track& track = counter_tracks_[std::string(name)];
  if (track.uuid == 0) {
    trace::TrackDescriptor descriptor;
    descriptor.set_name(std::string(name));
    // Creating the empty submessage is what marks the track as a counter.
    descriptor.mutable_counter();
    Describe(track, std::move(descriptor));
  }
  trace::TrackEvent event;
  event.set_type(trace::TrackEvent::COUNTER);
  event.set_counter_value(value);
  Add(track, std::move(event));
}

// A pool's thread takes the name of each task, so a track is described again when its thread's name has changed.
void TraceFile::DescribeThread(Track& track, int tid) {
  char name[16] = {};
  prctl(PR_GET_NAME, name);
  // Without the uuid test, a new thread with an empty name would match the default and go
  // undescribed.
  if (track.uuid != 0 && track.thread_name == name) return;
  track.thread_name = name;
  trace::TrackDescriptor descriptor;
  descriptor.mutable_thread()->set_pid(getpid());
  descriptor.mutable_thread()->set_tid(tid);
  descriptor.mutable_thread()->set_thread_name(name);
  Describe(track, std::move(descriptor));
}

void TraceFile::Describe(Track& track, trace::TrackDescriptor descriptor) {
  // A renamed thread keeps its uuid, so the later descriptor applies to the same track.
  if (track.uuid == 0) track.uuid = ++last_uuid_;
  descriptor.set_uuid(track.uuid);
  if (&track != &process_track_) descriptor.set_parent_uuid(process_track_.uuid);
  trace::TracePacket packet;
  *packet.mutable_track_descriptor() = std::move(descriptor);
  Append(std::move(packet));
}

// Begin, begin, end takes open_slices through 1, 2 and 1; instants and counters leave it alone.
// Callers must drop an end at 0, or the count would go negative.
void TraceFile::Add(Track& track, trace::TrackEvent event) {
  if (event.type() == trace::TrackEvent::SLICE_BEGIN) ++track.open_slices;
  if (IsEnd(event)) --track.open_slices;
  event.set_track_uuid(track.uuid);
  trace::TracePacket packet;
  *packet.mutable_track_event() = std::move(event);
  Append(std::move(packet));
}

void TraceFile::Append(trace::TracePacket packet) {
  packet.set_timestamp(systemTime(SYSTEM_TIME_BOOTTIME));
  packet.set_trusted_packet_sequence_id(kPacketSequenceId);
  trace::Trace one_packet;
  *one_packet.add_packet() = std::move(packet);
  // Serialised messages that are joined parse as one, with their repeated fields appended, so the
  // file reads as a single Trace.
  one_packet.AppendToString(&buffer_);
  if (buffer_.size() >= kFlushThresholdBytes) Flush();
}

void TraceFile::Flush() {
  // Nothing behind a packet that was cut short could be read.
  if (!write_failed_ && !android::base::WriteFully(fd_, buffer_.data(), buffer_.size())) {
    PLOG(ERROR) << "Cannot write the trace file; it ends here";
    write_failed_ = true;
  }
  // Emptied after a failure as well, or the buffer would grow until Stop.
  buffer_.clear();
}

}  // namespace platform
