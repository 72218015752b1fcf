// One open descriptor of a simulated device node: decodes the driver's commands, and owns what they leave behind.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "platform/imaging_driver/descriptor.h"
#include "platform/imaging_driver/qmis_uapi.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

class DeviceNode;
class Machine;
class PeriodicRunner;

// Thread-safe.
class NodeClient {
 public:
  NodeClient(DeviceNode& node, Descriptor event_fd);
  ~NodeClient();  // runs the clean-up transactions, then gives back everything that the client still holds

  int fd() const { return fd_.get(); }

  // 0, or -1 and errno when there is no packet. The command's own answer is in the packet.
  int Command(qmis_cmd_header* packet);
  ssize_t ReadFeatures(void* buffer, size_t count) const;

 private:
  // One for each command; they return its answer.
  int Echo(qmis_cmd_echo& packet);
  int QueryTime(qmis_cmd_time& packet);
  int DescribeDevice(qmis_cmd_device_info& packet);
  int Enable(qmis_cmd_header& packet);
  int Disable(qmis_cmd_header& packet);
  int Reset(qmis_cmd_register_io& packet);
  int Suspend(qmis_cmd_header& packet);
  int Resume(qmis_cmd_header& packet);
  int DumpDebugState(qmis_cmd_header& packet);
  int QueryState(qmis_cmd_device_state& packet);
  int Enroll(qmis_cmd_buffer_enroll& packet);
  int Disenroll(qmis_cmd_buffer_disenroll& packet);
  int PrepareCpuAccess(qmis_cmd_buffer_cpu_access& packet);
  int Allocate(qmis_cmd_buffer_allocate& packet);
  int Free(qmis_cmd_buffer_free& packet);
  int RegisterIo(qmis_cmd_register_io& packet);
  int RegisterIoSkippingErrors(qmis_cmd_register_io_skip_error& packet);
  int GetEventControl(qmis_cmd_event_control_get& packet);
  int SetEventControls(qmis_cmd_event_control_set& packet);
  int DequeueEvent(qmis_cmd_event_dequeue& packet);
  int InjectEvent(qmis_cmd_header& packet);
  int SubmitTransaction(qmis_cmd_transaction_info& packet);
  int CancelTransaction(qmis_cmd_transaction_cancel& packet);
  int SubmitPeriodicIo(qmis_cmd_periodic_io& packet);
  int SubmitSharedPeriodicIo(qmis_cmd_shared_periodic_io& packet);
  int CancelPeriodicIo(qmis_cmd_periodic_io_cancel& packet);
  int UpdateClocks(qmis_cmd_list& packet);
  int UpdateQos(qmis_cmd_list& packet);
  int GetClockRate(qmis_cmd_get_clock_rate& packet);
  int GetOpLevel(qmis_cmd_op_level& packet);
  int CreateFence(qmis_cmd_fence& packet);
  int GetReleaseFence(qmis_cmd_fence& packet);

  int Dispatch(qmis_cmd_header& header);
  int RunRegisterIo(uint64_t entries, uint32_t count, bool skip_errors);
  template <typename Packet>
  int64_t StartPeriodicIo(Packet& packet);  // its id, or the error
  void ReleasePower();

  DeviceNode& node_;
  Machine& machine_;
  const Descriptor fd_;

  platform::Mutex mutex_;  // taken before any other lock of the driver
  bool powered_ ABSL_GUARDED_BY(mutex_) = false;
  std::vector<Descriptor> release_fences_ ABSL_GUARDED_BY(mutex_);  // their signal ends
  std::map<uint64_t, int> enrolled_ ABSL_GUARDED_BY(mutex_);        // descriptor by device address
  std::map<int, int32_t> allocated_ ABSL_GUARDED_BY(mutex_);        // cache partition by descriptor
  std::map<int64_t, std::shared_ptr<PeriodicRunner>> periodic_ ABSL_GUARDED_BY(mutex_);
  int64_t next_periodic_id_ ABSL_GUARDED_BY(mutex_) = 1;
};

}  // namespace imaging_driver
