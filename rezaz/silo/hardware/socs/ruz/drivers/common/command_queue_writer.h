// How the drivers of the back-end blocks hand the frames of a batch to a block's command queue, and the registers that
// all these blocks have at the same place.
//
//   for (uint32_t k = 0; k < batch_size; ++k) QueueFrame(io, kBlock, MakeFrameCommand(k, batch_size));
#pragma once

#include <cstdint>

#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/qmis/register_descriptor.h"

namespace rezaz {

inline constexpr uint32_t kMaxFroBatchSize = 16;  // frames that a block runs from one set of registers

inline constexpr RegisterDescriptor kCmdqEnable{"back_end", "cmdq_enable", 0x000};
inline constexpr RegisterDescriptor kSwReset{"back_end", "sw_reset", 0x010};
inline constexpr RegisterDescriptor kIpProcessing{"back_end", "ip_processing", 0x030};
inline constexpr RegisterDescriptor kIpUseOtfPath{"back_end", "ip_use_otf_path", 0x080};
inline constexpr RegisterDescriptor kIpUseCinfifoNewFrameIn{"back_end", "ip_use_cinfifo_new_frame_in", 0x084};
inline constexpr RegisterDescriptor kCmdqQueCmdM{"back_end", "cmdq_que_cmd_m", 0x404};
inline constexpr RegisterDescriptor kCmdqQueCmdL{"back_end", "cmdq_que_cmd_l", 0x408};
inline constexpr RegisterDescriptor kCmdqAddToQueue{"back_end", "cmdq_add_to_queue_0", 0x40C};
inline constexpr RegisterDescriptor kSecuCtrlSeqid{"back_end", "secu_ctrl_seqid", 0xB00};
inline constexpr RegisterDescriptor kIpVersion{"back_end", "ip_version", 0xF00};

// Where a frame's registers come from.
enum class FrameSettingMode : uint32_t { kProgramInMemory = 1, kShadowSet = 2, kAsTheyStand = 3 };

// What differs between the blocks. The two lowest bits of a position code mark the first and the last frame.
struct FrameCommandCodes {
  FrameSettingMode first_mode = FrameSettingMode::kShadowSet;  // the others run with the registers as they stand
  uint32_t position = 0x0C;
  uint32_t position_of_only_frame = 0x0F;
};

struct FrameCommand {
  uint32_t mode_word = 0;   // for kCmdqQueCmdM
  uint32_t frame_word = 0;  // for kCmdqQueCmdL
};

constexpr FrameCommand MakeFrameCommand(uint32_t index, uint32_t batch_size, const FrameCommandCodes& codes = {}) {
  constexpr RegisterField kMode{12, 2}, kIndex{8, 4}, kFirst{0, 1}, kLast{1, 1};
  const uint32_t position = batch_size == 1 ? codes.position_of_only_frame
                                            : codes.position | kFirst(index == 0) | kLast(index + 1 == batch_size);
  return {kMode(static_cast<uint32_t>(index == 0 ? codes.first_mode : FrameSettingMode::kAsTheyStand)),
          kIndex(index) | position};
}

// At the builder's base offset. The first only prepares the command, for blocks that must start together.
inline void WriteFrameCommand(IoEntryBuilder& io, int32_t block, const FrameCommand& command) {
  io.Write(block, kCmdqQueCmdM, command.mode_word).Write(block, kCmdqQueCmdL, command.frame_word);
}

inline void QueueFrame(IoEntryBuilder& io, int32_t block, const FrameCommand& command) {
  WriteFrameCommand(io, block, command);
  io.Write(block, kCmdqAddToQueue, 1);
}

}  // namespace rezaz
