#include "rezaz_hwl/session/result_batcher.h"

namespace rezaz {

void ResultBatcher::AddFrame(uint32_t frame_number, BatchPosition position) {
  if (batch_size_ < 2 || position == BatchPosition::kAlone) return;
  MutexLock lock(batch_mutex_);
  batch_frames_.emplace_back(frame_number, position);
}

std::optional<BatchPosition> ResultBatcher::TakeFrame(uint32_t frame_number) {
  if (batch_size_ < 2) return std::nullopt;
  MutexLock lock(batch_mutex_);
  while (!batch_frames_.empty() && batch_frames_.front().first <= frame_number) {
    const auto [number, position] = batch_frames_.front();
    batch_frames_.pop_front();
    if (number == frame_number) return position;
  }
  return std::nullopt;
}

void ResultBatcher::Add(zch::ShutterMessage message, BatchPosition position) {
  std::vector<zch::NotifyMessage> due;
  {
    MutexLock lock(batch_mutex_);
    batched_messages_.emplace_back(std::move(message));
    due = TakeIfDue(batched_messages_, position == BatchPosition::kLast);
  }
  if (!due.empty()) callback_.notify_batch(due);
}

void ResultBatcher::Add(ResultKind kind, std::unique_ptr<zch::HwlPipelineResult> result, BatchPosition position) {
  ResultList due;
  {
    MutexLock lock(batch_mutex_);
    batched_results_[kind].push_back(std::move(result));
    due = TakeIfDue(batched_results_[kind], position == BatchPosition::kLast);
  }
  if (!due.empty()) callback_.process_pipeline_batch_result(std::move(due));
}

void ResultBatcher::ReleaseMessages() {
  std::vector<zch::NotifyMessage> due;
  {
    MutexLock lock(batch_mutex_);
    due.swap(batched_messages_);
  }
  if (!due.empty()) callback_.notify_batch(due);
}

void ResultBatcher::Release(ResultKind kind) {
  ResultList due;
  {
    MutexLock lock(batch_mutex_);
    due.swap(batched_results_[kind]);
  }
  if (!due.empty()) callback_.process_pipeline_batch_result(std::move(due));
}

void ResultBatcher::ReleaseAll() {
  ReleaseMessages();
  for (const ResultKind kind : {kPartialMetadata, kFinalMetadata, kImages}) Release(kind);
}

}  // namespace rezaz
