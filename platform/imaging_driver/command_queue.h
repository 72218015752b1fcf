// The command queue that every back-end block has in front of its registers. A block's model owns one and offers it
// each register access first:
//
//   void WriteRegister(int block, uint32_t offset, uint32_t value) override {
//     if (!queue_.Write(offset, value)) DeviceModel::WriteRegister(block, offset, value);
//   }
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/machine.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

// Called with the node's mutex held, like the model that owns it.
class CommandQueue {
 public:
  struct Frame {
    int index = 0;       // within the batch: the address slot
    bool first = false;  // of the batch: raise FrameStart
    bool last = false;   // raise FrameEnd
    uint64_t resets_before = 0;
  };

  // `start` processes one frame: on the engine thread, without the mutex, after the frame's register program has run.
  // Programs name registers by `bus_address` plus their offset.
  CommandQueue(DeviceHost& host, int block, uint32_t bus_address, std::function<void(Frame)> start);

  // True: the register is the queue's. A software reset resets the queue and the model.
  bool Write(uint32_t offset, uint32_t value);
  bool Read(uint32_t offset, uint32_t* value);

  // Disables the queue, drops the frames that have not begun and ends the running one. The model calls it when it is
  // reset or powered off.
  void Reset();

  // For `start`. A frame that a reset has ended leaves no trace when it holds the mutex from the first of these until
  // it has stored its pixels, and raises its events and waits for its input through the other two, without the mutex.
  bool WasReset(const Frame& frame) const { return frame.resets_before != resets_; }
  bool RaiseEvent(const Frame& frame, uint32_t code) const;         // false after a reset
  YuvFramePtr TakeLink(const Frame& frame, int consumer_ip) const;  // null after a reset, or when none came

 private:
  struct Command {
    uint32_t header_address = 0;
    uint32_t mode = 0;
    uint32_t frame = 0;
  };
  struct Header;

  void Enqueue() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void RunNext();
  void RunProgram(const Command& command);
  bool RunHeader(const Header& header);

  DeviceHost& host_;
  platform::Mutex& mutex_;  // the node's
  const int block_;
  const uint32_t bus_address_;
  const std::function<void(Frame)> start_;
  std::deque<Command> waiting_ ABSL_GUARDED_BY(mutex_);
  bool enabled_ ABSL_GUARDED_BY(mutex_) = false;
  bool running_ ABSL_GUARDED_BY(mutex_) = false;
  std::atomic<uint64_t> resets_ = 0;  // changes under the mutex
};

}  // namespace imaging_driver
