#include "rezaz/memory/two_stage_software_fence_helper.h"

#include <algorithm>

#include "absl/functional/function_ref.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

constexpr Duration kLookInterval = Milliseconds(5);

// An image that fails meanwhile ends the wait: when a flush drops it on its way, the consumer never hears of it.
FenceState AwaitStart(const Buffer& buffer, const Fence& ready, absl::FunctionRef<Duration()> remaining) {
  while (true) {
    const Duration left = remaining();
    const FenceState started = ready.WaitForDone(std::min(left, kLookInterval));
    if (started.has_value()) return started;
    const FenceState done = buffer.WaitForDone(ZeroDuration());
    if (done.has_value() && !done->ok()) return done;
    if (left <= kLookInterval) return std::nullopt;
  }
}

Status WaitForFence(const Buffer& buffer, Fence& ready, int index, Duration timeout,
                    absl::FunctionRef<Duration()> remaining) {
  const Duration granted = remaining();
  const FenceState state = AwaitStart(buffer, ready, remaining);
  if (!state.has_value()) {
    ready.Signal(InternalError("Two stage fence is forfeit due to timeout waiting for ready-to-start with timeout: " +
                               FormatDuration(granted)));
    return DeadlineExceededError(StrCat("Timed out waiting for ready-to-start on fence #", index,
                                        " with a timeout of: ", FormatDuration(timeout)));
  }
  return state->ok() ? OkStatus() : Annotate(*state, StrCat("Error signaled on ready-to-start for fence #", index));
}

// `images` are pointers of any kind.
Status WaitForAll(const auto& images, Duration timeout) {
  const int64_t start_ns = GetCurrentBootTimeNanos();
  const auto remaining = [&] { return timeout - Nanoseconds(GetCurrentBootTimeNanos() - start_ns); };
  int index = 0;
  for (const auto& image : images) {
    for (const auto& buffer : image->buffers()) {
      Fence* ready = buffer->GetReadyToStartFence();
      if (ready == nullptr) {
        return FailedPreconditionError("The buffer fence is not TwoStageSoftwareFence, can't wait ready-to-start.");
      }
      if (const Status status = WaitForFence(*buffer, *ready, index++, timeout, remaining); !status.ok()) {
        const Status forfeit = InternalError("Forfeit as other fences in the same image are forfeit.");
        for (const auto& each : images) each->SignalFences(forfeit);
        return status;
      }
    }
  }
  return OkStatus();
}

}  // namespace

Status TwoStageSoftwareFenceHelper::WaitForReadyToStart(Image& image, Duration timeout) {
  Image* const images[] = {&image};
  return WaitForAll(images, timeout);
}

Status TwoStageSoftwareFenceHelper::WaitForReadyToStart(Span<const std::shared_ptr<Image>> images, Duration timeout) {
  return WaitForAll(images, timeout);
}

Status TwoStageSoftwareFenceHelper::SignalReadyToStart(Image& image, const Status& status) {
  for (const auto& buffer : image.buffers()) {
    Fence* ready = buffer->GetReadyToStartFence();
    if (ready == nullptr) {
      return FailedPreconditionError("The buffer fence is not TwoStageSoftwareFence, can't signal ready-to-start.");
    }
    ready->Signal(status);
  }
  return OkStatus();
}

Status TwoStageSoftwareFenceHelper::SignalReadyToStart(Span<const std::shared_ptr<Image>> images,
                                                       const Status& status) {
  for (const auto& image : images) RETURN_IF_ERROR(SignalReadyToStart(*image, status));
  return OkStatus();
}

}  // namespace rezaz
