/*
 * Hands each frame to the consumers in the order of their connection, then reports it to the
 * performance analyzer and counts it. A frame that is already done is reported at once; one still
 * in work gets a single listener, which tells the waiting consumers and the analyzer when its
 * fence is signalled. That listener may outlive the port, so it reaches the port through a shared
 * CompletionReport, which is closed when the analyzer changes or the port is destroyed.
 */
#include "rezaz/fabric/ports/output_port.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/port_key_hash.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/connector/connector.h"

namespace rezaz {
namespace {

// UINT32_MAX stands for a port that has no time domain yet.
uint32_t GetCameraId(const std::shared_ptr<TimeDomain>& domain) {
  return domain != nullptr ? domain->GetId() : UINT32_MAX;
}

}  // namespace

// Tells the analyzer that a frame has ended. That happens when its fence is signalled, perhaps after the session has
// replaced the analyzer or the graph is gone; the port closes the report before either.
class OutputPort::CompletionReport {
 public:
  using Inputs = absl::InlinedVector<AwaitedFrame, 4>;

  // For a frame that is in work. Adding a listener allocates, so one tells all that want to know of its end.
  static void Await(const OutputPort& port, Frame& frame, Inputs inputs) {
    const uint32_t camera = GetCameraId(port.GetTimeDomain());
    const int64_t number = frame.GetAbsoluteFrameNumber();
    // The frame counts as not dropped for now; whether it failed is known when the listener runs
    // and calls Report.
    port.performance_analyzer_.RecordPortDrop(camera, number, port.node_name_, port.name_, port.id_, /*dropped=*/false);
    // Read before the lambda below moves the inputs away, since the CHECK after it still needs the
    // answer.
    const bool is_awaited = !inputs.empty();
    if (!is_awaited && port.completion_report_ == nullptr) return;
    // Captures the numbers by value and shares the report, but holds no pointer to the port
    // itself, because the port may be gone when the fence is signalled.
    const Status status = frame.AddListener(
        [inputs = std::move(inputs), report = port.completion_report_, camera, number](const Status& status) {
          for (const AwaitedFrame& input : inputs) input.OnDone();
          if (report != nullptr) report->Report(camera, number, !status.ok());
        });
    // Without the listener the waiting consumers would not learn that the frame has ended, so that
    // is fatal. If just the analyzer would miss it, the failure is let go. A non-empty list of
    // inputs also means that consumers_ has a front.
    CHECK(status.ok() || !is_awaited) << "Failed to add listener to Frame in " << *port.consumers_.front() << ": "
                                      << status;
  }

  explicit CompletionReport(const OutputPort* port) : port_(port) {}

  // Returns when no report is under way.
  void Close() {
    MutexLock lock(mutex_);
    port_ = nullptr;
  }

 private:
  void Report(uint32_t camera, int64_t frame_number, bool failed) {
    // Held during the call to the analyzer as well, which is what makes Close wait for a report
    // that has begun.
    MutexLock lock(mutex_);
    if (port_ == nullptr) return;
    port_->performance_analyzer_.RecordPortOutput(camera, frame_number, port_->node_name_, port_->name_, port_->id_,
                                                  failed);
  }

  Mutex mutex_;
  const OutputPort* port_ ABSL_GUARDED_BY(mutex_);
};

OutputPort::OutputPort(std::string name, FrameTypePattern pattern, TimeDomainHolder& time_domain_source)
    : name_(std::move(name)),
      frame_type_pattern_(std::move(pattern)),
      is_dpm_port_(frame_type_pattern_.IsDpmControlPattern()) {
  // The source passes its time domain on to this port's holder. A constructor has no Status to
  // return, so a refusal is fatal.
  CHECK_EQ(time_domain_source.AddConsumer(time_domain_holder_), OkStatus());
}

// Closes the report that unfinished frames still share, so their listeners no longer reach into
// this port.
OutputPort::~OutputPort() { SetPerformanceAnalyzer(nullptr); }

void OutputPort::Send(const std::shared_ptr<Frame>& frame) {
  // Has to precede the pushes, since a consumer may take up the frame as soon as it has it.
  if (donwstream_mutable_) frame->mutable_access_enabled_ = true;
  // A zero timeout just polls the fence: no value means that the frame is still in work. This one
  // reading decides how all consumers and the analyzer are served below.
  const FenceState state = frame->WaitForDone(ZeroDuration());
  // A frame whose fence already carries an error counts as a drop. One that fails after this point
  // does not; the analyzer alone hears of that.
  const bool is_drop = frame->IsFrameDrop() || (state.has_value() && !state->ok());
  CompletionReport::Inputs awaiting;
  for (Connector* consumer : consumers_) {
    // A consumer that returns an input wants to be told when the frame ends; the inputs are
    // collected so that one listener serves them all.
    if (auto input = consumer->PushFrame(frame, state.has_value())) awaiting.push_back(*std::move(input));
  }
  if (!state.has_value()) {
    CompletionReport::Await(*this, *frame, std::move(awaiting));
  } else if (performance_analyzer_) {
    ReportFrame(*frame, is_drop);
  }

  // Taken after the pushes, so a consumer can already hold a frame that GetCounters does not show
  // yet.
  MutexLock lock(mutex_);
  ++counters_.total_frames;
  counters_.last_frame_produced = frame->GetAbsoluteFrameNumber();
  counters_.has_produced = true;
  if (is_drop) ++counters_.total_drops;
  // A drop, a payload and two more drops give the streaks 1, 0, 1 and 2.
  counters_.drop_streak = is_drop ? counters_.drop_streak + 1 : 0;
}

// Of a frame that was done when it was sent.
void OutputPort::ReportFrame(Frame& frame, bool is_drop) {
  // A frame sent as a drop is dropped but not failed; a payload whose fence carries an error is
  // both.
  performance_analyzer_.RecordPortDropAndOutput(GetCameraId(GetTimeDomain()), frame.GetAbsoluteFrameNumber(),
                                                node_name_, name_, id_, is_drop,
                                                /*failed=*/is_drop && !frame.IsFrameDrop());
}

void OutputPort::SendOwnDrop(int64_t frame_number, const Frame::MulticamState* multicam_state) {
  if (is_dpm_port_) {                                          // whose consumers read the power mode of every frame
    StatusOr<Frame::MulticamState> state = NotFoundError("");  // nobody reads it
    // If the state stays an error, SendWithState builds a plain DpmFrame without multi-camera
    // routing.
    if (multicam_state != nullptr) state = *multicam_state;
    return SendWithState<DpmFrame>(state, frame_number, PowerMode::kUndefined, PowerModeUpdateInfo());
  }
  if (multicam_state == nullptr) return SendDrop<PlaceholderPayload>(frame_number);
  SendDrop<PlaceholderPayload>(frame_number, *multicam_state);
}

void OutputPort::SendRestampedClone(const Frame& frame, int64_t frame_number, std::optional<MulticamRole> multicam_role,
                                    bool flag) {
  Send(frame.CloneWithMulticamState(std::nullopt, multicam_role,
                                    FrameStamp{GetTimeDomain(), frame_number, frame_number}, flag));
}

void OutputPort::SetFrameworkStreamId(FrameworkStreamId id) {
  // Setting the same ID again is allowed; -1 means that none has been set.
  CHECK(stream_id_ == FrameworkStreamId(-1) || stream_id_ == id)
      << "SetFrameworkStreamId() called to change port stream ID. Typically it should be set only once during graph "
         "connection and changing its value at runtime is indicative of a bug";
  stream_id_ = id;
}

OutputPortCounters OutputPort::GetCounters() const {
  MutexLock lock(mutex_);
  return counters_;
}

void OutputPort::ResetCounters() {
  MutexLock lock(mutex_);
  counters_ = {};
}

std::string OutputPort::DebugStr() const {
  const OutputPortCounters counters = GetCounters();
  return BuildRezazDebugStr("OutputPort", {{"name", GetFullInstanceName()},
                                           {"total_frames", StrCat(counters.total_frames)},
                                           {"last_frame_produced", StrCat(counters.last_frame_produced)},
                                           {"total_drops", StrCat(counters.total_drops)},
                                           {"drop_streak", StrCat(counters.drop_streak)}});
}

// Hashes node_name_ too, so the node must have set that name before.
void OutputPort::ComputeId() { id_ = PortKeyHash(name_, node_name_); }

Status OutputPort::AddConnector(Connector* consumer) {
  CHECK(!donwstream_mutable_)
      << "Already connected to consumer with mutable payload access, cannot connect to other consumers or else risk "
         "consumers accessing frame payload while they're being mutated.";
  CHECK(consumer != nullptr) << "Attempting to connect a null consumer!";
  // From here on the CHECK above refuses a further consumer if this one may change payloads.
  donwstream_mutable_ = consumer->IsDownstreamMutable();
  consumers_.push_back(consumer);
  return OkStatus();
}

Status OutputPort::IntersectFrameTypePattern(const FrameTypePattern& consumer_pattern) {
  // Narrows the pattern in place, so each consumer is matched against what the earlier ones left,
  // and an empty pattern stays empty after the error.
  frame_type_pattern_.Intersect(consumer_pattern);
  if (!frame_type_pattern_.IsEmpty()) return OkStatus();
  return NotFoundErrorBuilder() << "Intersect failed, this[" << frame_type_pattern_ << "], other[" << consumer_pattern
                                << "]";
}

void OutputPort::SetPerformanceAnalyzer(CpaHandle analyzer) {
  // Comes first because Report reads performance_analyzer_ through the port: once Close returns,
  // no listener can read the handle while it is replaced. Frames sent earlier keep the closed
  // report, later ones share the new one.
  if (completion_report_ != nullptr) completion_report_->Close();
  performance_analyzer_ = analyzer;
  completion_report_ = analyzer ? std::make_shared<CompletionReport>(this) : nullptr;
}

}  // namespace rezaz
