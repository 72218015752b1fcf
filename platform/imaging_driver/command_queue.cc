#include "platform/imaging_driver/command_queue.h"

#include <array>
#include <cstring>
#include <span>
#include <utility>

namespace imaging_driver {
namespace {

enum Register : uint32_t {
  kCmdqEnable = 0x000,
  kSwReset = 0x010,
  kQueCmdH = 0x400,
  kQueCmdM = 0x404,
  kQueCmdL = 0x408,
  kAddToQueue = 0x40C,
  kFlushQueue = 0x460,
  kDebugStatus = 0x4EC,
  kIpVersion = 0xF00,
  kIdlenessStatus = 0xF0C,
};

constexpr uint32_t kVersion = 0x04000000;
constexpr uint32_t kDebugStatusBusy = 1 << 4;
constexpr uint32_t kIdle = 1;

constexpr uint32_t kModeProgramInMemory = 1;
constexpr uint32_t kAddressTypeConsecutive = 0;
constexpr uint32_t kWordsPerPayload = 16;
constexpr std::chrono::seconds kLongestWaitForLink(2);  // drivers give up sooner

constexpr uint32_t Bits(uint32_t word, int first, int width) { return word >> first & ((1u << width) - 1); }

}  // namespace

struct CommandQueue::Header {
  uint32_t control;
  uint32_t payload_address;
  uint32_t register_address;
  uint32_t type_map;  // two bits for each payload word; 0: unused
};

CommandQueue::CommandQueue(DeviceHost& host, int block, uint32_t bus_address, std::function<void(Frame)> start)
    : host_(host), mutex_(host.mutex()), block_(block), bus_address_(bus_address), start_(std::move(start)) {}

bool CommandQueue::Write(uint32_t offset, uint32_t value) {
  mutex_.AssertHeld();
  const bool set = (value & 1) != 0;
  switch (offset) {
    case kCmdqEnable:
      enabled_ = set;
      for (size_t i = 0; enabled_ && i < waiting_.size(); ++i) host_.Run([this] { RunNext(); });
      return true;
    case kSwReset:
      if (!set) return true;
      Reset();
      host_.model().mutex().AssertHeld();
      host_.model().Reset();
      return true;
    case kQueCmdH:
    case kQueCmdM:
    case kQueCmdL: host_.bank(block_).Set(offset, value); return true;
    case kAddToQueue:
      if (set) Enqueue();
      return true;
    case kFlushQueue:
      if (set) waiting_.clear();
      return true;
    default: return false;
  }
}

bool CommandQueue::Read(uint32_t offset, uint32_t* value) {
  mutex_.AssertHeld();
  const bool busy = running_ || (enabled_ && !waiting_.empty());
  switch (offset) {
    case kCmdqEnable: *value = enabled_ ? 1 : 0; return true;
    case kDebugStatus: *value = busy ? kDebugStatusBusy : 0; return true;
    case kIpVersion: *value = kVersion; return true;
    case kIdlenessStatus: *value = busy ? 0 : kIdle; return true;
    default: return false;
  }
}

void CommandQueue::Reset() {
  mutex_.AssertHeld();
  waiting_.clear();
  enabled_ = false;
  running_ = false;
  ++resets_;
  host_.machine().WakeLinkReaders();
}

bool CommandQueue::RaiseEvent(const Frame& frame, uint32_t code) const {
  return host_.RaiseEventIf([&] { return !WasReset(frame); }, code);
}

YuvFramePtr CommandQueue::TakeLink(const Frame& frame, int consumer_ip) const {
  return host_.machine().TakeLink(consumer_ip, /*dma=*/0, kLongestWaitForLink, [&] { return WasReset(frame); });
}

void CommandQueue::Enqueue() {
  const RegisterBank& bank = host_.bank(block_);
  waiting_.push_back({bank.Get(kQueCmdH), bank.Get(kQueCmdM), bank.Get(kQueCmdL)});
  if (enabled_) host_.Run([this] { RunNext(); });
}

void CommandQueue::RunNext() {
  Command command;
  uint64_t resets_before = 0;
  {
    const platform::MutexLock lock(mutex_);
    if (!enabled_ || waiting_.empty()) return;
    command = waiting_.front();
    waiting_.pop_front();
    running_ = true;
    resets_before = resets_;
    if (Bits(command.mode, 12, 2) == kModeProgramInMemory) RunProgram(command);
  }
  start_({.index = static_cast<int>(Bits(command.frame, 8, 4)),
          .first = Bits(command.frame, 0, 1) != 0,
          .last = Bits(command.frame, 1, 1) != 0,
          .resets_before = resets_before});
  const platform::MutexLock lock(mutex_);
  running_ = false;
}

// A page fault ends the program.
void CommandQueue::RunProgram(const Command& command) {
  std::span<const std::byte> headers = host_.Dma(command.header_address, Bits(command.mode, 0, 12) * sizeof(Header));
  for (; !headers.empty(); headers = headers.subspan(sizeof(Header))) {
    Header header;
    std::memcpy(&header, headers.data(), sizeof(header));
    if (!RunHeader(header)) return;
  }
}

bool CommandQueue::RunHeader(const Header& header) {
  std::array<uint32_t, kWordsPerPayload> words;
  const std::span<const std::byte> payload = host_.Dma(header.payload_address, sizeof(words));
  if (payload.empty()) return false;
  std::memcpy(words.data(), payload.data(), sizeof(words));

  RegisterBank& bank = host_.bank(block_);
  const bool consecutive = Bits(header.control, 16, 2) == kAddressTypeConsecutive;
  for (uint32_t k = 0; k < kWordsPerPayload; k += consecutive ? 1 : 2) {
    if (Bits(header.type_map, static_cast<int>(2 * k), 2) == 0) continue;
    if (consecutive) {
      bank.Set(header.register_address - bus_address_ + 4 * k, words[k]);
    } else {
      bank.Set(words[k] - bus_address_, words[k + 1]);
    }
  }
  return true;
}

}  // namespace imaging_driver
