/*
 * Keeps the account of what one capture request is still owed and hands its buffers back. Outputs
 * start unreported; an image report or an abort flags them, and the input buffers leave with the
 * last image or with the abort. Apart from that, the shutter and the delivered results are counted
 * until nothing more is due. One mutex guards both accounts, and the methods hold it for their
 * whole run, so reports may come from several threads in varying order.
 */
#include "rezaz_hwl/session/intermediate_result.h"

#include <algorithm>

namespace rezaz {
namespace {

// Results carry no fences.
zch::StreamBuffer Finished(int32_t stream_id, const zch::StreamBuffer& buffer, bool failed) {
  return {.stream_id = stream_id,
          .buffer_id = buffer.buffer_id,
          .buffer = buffer.buffer,
          .status = failed ? zch::BufferStatus::kError : zch::BufferStatus::kOk};
}

// Leaves `inputs` empty, so a later call returns nothing and no input buffer goes back twice.
std::vector<zch::StreamBuffer> TakeInputs(std::vector<zch::StreamBuffer>& inputs) {
  for (zch::StreamBuffer& input : inputs) input = Finished(input.stream_id, input, /*failed=*/false);
  return std::exchange(inputs, {});
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const StreamKey& key) {
  return out << (key.type == StreamKey::kGroup ? "group " : "") << key.id;
}

IntermediateResult::IntermediateResult(Submission submission)
    : frame_number_(submission.frame_number),
      pipeline_id_(submission.pipeline_id),
      batch_position_(submission.batch_position),
      settings_(std::move(submission.settings)),
      input_buffers_(std::move(submission.input_buffers)) {
  for (const auto& [key, buffer] : submission.output_buffers) output_buffers_[key] = {buffer};
}

bool IntermediateResult::AddOutput(const StreamKey& key, int32_t stream_id) {
  MutexLock lock(mutex_);
  // An existing entry stays untouched, with its buffer and its reported flag.
  return output_buffers_.try_emplace(key, zch::StreamBuffer{.stream_id = stream_id}).second;
}

std::vector<zch::StreamBuffer> IntermediateResult::TakeUnusedBuffers(
    absl::FunctionRef<bool(const StreamKey&)> is_unused) {
  std::vector<zch::StreamBuffer> unused;
  MutexLock lock(mutex_);
  for (auto& [key, output] : output_buffers_) {
    if (output.reported || output.buffer.buffer == nullptr || !is_unused(key)) continue;
    // The entry still awaits its report, which must not hand the same buffer back again.
    unused.push_back(std::exchange(output.buffer, {.stream_id = key.id}));
  }
  return unused;
}

bool IntermediateResult::SwapOutputBuffer(const StreamKey& key, zch::StreamBuffer& buffer) {
  MutexLock lock(mutex_);
  const auto output = output_buffers_.find(key);
  // A reported output no longer owns its buffer, so a late exchange must not reach it.
  if (output == output_buffers_.end() || output->second.reported) return false;
  std::swap(output->second.buffer, buffer);
  return true;
}

bool IntermediateResult::ReportImage(const StreamKey& key, int32_t stream_id, bool failed,
                                     zch::HwlPipelineResult& result) {
  MutexLock lock(mutex_);
  const auto output = output_buffers_.find(key);
  // The flag is set in the same step that tests it, so a second image for the key, or one after an
  // abort, gets false.
  if (output == output_buffers_.end() || std::exchange(output->second.reported, true)) return false;
  if (!failed) picture_reported_ = true;
  result.output_buffers = {Finished(stream_id, output->second.buffer, failed)};
  // An output that was added without a buffer counts here too and holds the input buffers back
  // until its own report.
  if (std::ranges::all_of(output_buffers_, [](const auto& entry) { return entry.second.reported; })) {
    result.input_buffers = TakeInputs(input_buffers_);
  }
  return true;
}

bool IntermediateResult::EndMetadata() {
  MutexLock lock(mutex_);
  return !std::exchange(metadata_ended_, true);
}

void IntermediateResult::KeepPartialMetadata(std::shared_ptr<const CameraMetadata> metadata) {
  MutexLock lock(mutex_);
  last_partial_metadata_ = std::move(metadata);
}

std::shared_ptr<const CameraMetadata> IntermediateResult::last_partial_metadata() const {
  MutexLock lock(mutex_);
  return last_partial_metadata_;
}

bool IntermediateResult::Abort(zch::HwlPipelineResult& result) {
  MutexLock lock(mutex_);
  return AbortLocked(result);
}

std::optional<bool> IntermediateResult::AbortWithoutBuffers(zch::HwlPipelineResult& result) {
  MutexLock lock(mutex_);
  // With a picture out but no shutter yet, an abort would fail a frame whose image was already
  // delivered.
  if (picture_reported_ && !shutter_reported_) return std::nullopt;
  const auto has_buffer = [](const auto& entry) {
    return !entry.second.reported && entry.second.buffer.buffer != nullptr;
  };
  // Input buffers stay until the last image is reported, so a request that still has them is left
  // open.
  if (!input_buffers_.empty() || std::ranges::any_of(output_buffers_, has_buffer)) return std::nullopt;
  return AbortLocked(result);
}

bool IntermediateResult::AbortLocked(zch::HwlPipelineResult& result) {
  result.input_buffers = TakeInputs(input_buffers_);
  for (auto& [key, output] : output_buffers_) {
    // Outputs that were already reported are skipped; the others are flagged, so a later
    // ReportImage for them fails.
    if (std::exchange(output.reported, true)) continue;
    result.output_buffers.push_back(Finished(output.buffer.stream_id, output.buffer, /*failed=*/true));
  }
  return shutter_reported_;
}

bool IntermediateResult::CountShutter(uint32_t partial_result_count) {
  MutexLock lock(mutex_);
  shutter_reported_ = true;
  awaits_shutter_ = false;
  return IsComplete(partial_result_count);
}

bool IntermediateResult::CountResult(uint32_t partial_result_count) {
  MutexLock lock(mutex_);
  ++received_count_;
  return IsComplete(partial_result_count);
}

// Does not test for completion itself, so the caller has to count a result afterwards.
void IntermediateResult::ForgoShutter() {
  MutexLock lock(mutex_);
  awaits_shutter_ = false;
}

bool IntermediateResult::IsComplete(uint32_t partial_result_count) const {
  // With two outputs and a partial_result_count of 2, the fourth counted result completes the
  // request, provided the shutter is not awaited any more. An output added later raises the sum to
  // five.
  return !awaits_shutter_ && received_count_ == output_buffers_.size() + partial_result_count;
}

}  // namespace rezaz
