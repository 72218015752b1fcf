// Describes the framework's buffers and heap memory, as two-plane YUV 4:2:0 images, to the capture-pipeline library.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "platform/algorithms/murlane/murlane.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/status/status.h"
#include "rezaz_hwl/snapshot/locked_buffer.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

// A description together with what keeps its addresses valid.
struct OwnedMurFrame : MurFrame {
  std::shared_ptr<Buffer> heap;
  std::optional<LockedBuffer> lock;
};

// By descriptor where the layout allows, else locked for the CPU. A BLOB buffer holds no image: it gets a heap frame of
// its stream's size. The buffer must outlive the frame.
StatusOr<OwnedMurFrame> WrapStreamBuffer(const zch::StreamBuffer& buffer, const zch::Stream& stream);

// ResourceExhausted when there is not that much memory.
StatusOr<OwnedMurFrame> MakeHeapMurFrame(uint32_t width, uint32_t height, MurFrameFormat format);

// A second frame over the descriptor of `source`, which must outlive it. InvalidArgument for a frame without one.
StatusOr<OwnedMurFrame> MakeAliasedMurFrame(const MurFrame& source);

}  // namespace rezaz
