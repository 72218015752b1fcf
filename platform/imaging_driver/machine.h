// The simulated phone: all device nodes, what passes between their models, and the faults that tests inject.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "platform/imaging_driver/camera_module.h"
#include "platform/imaging_driver/device_node.h"
#include "platform/imaging_driver/job_thread.h"
#include "platform/imaging_driver/pacer.h"
#include "platform/imaging_driver/pixel_memory.h"
#include "platform/imaging_driver/shared_resources.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

class EventTable;
class TransactionScheduler;

struct RawFrame {
  int width = 0;
  int height = 0;
  int order = kBggr;    // a BayerOrder
  uint32_t number = 0;  // 1 after stream on
  Nanoseconds start{};  // of the readout
  Nanoseconds end{};
  Pixels pixels;                    // 10 bits, the module's black levels included
  std::optional<int> pd_disparity;  // of a module with phase detection: by how many pixels its right image is shifted
  bool has_pd_records = false;      // the sensor sends what it has measured in place of the two images
};

struct YuvFrame {  // 10 bits, 4:2:0
  int width = 0;
  int height = 0;
  Pixels y;
  Pixels uv;  // interleaved
};

using RawFramePtr = std::shared_ptr<const RawFrame>;
using YuvFramePtr = std::shared_ptr<const YuvFrame>;
using StoredFrame = std::variant<std::monostate, RawFramePtr, YuvFramePtr>;

struct MachineOptions {
  std::string scene = "chart";  // "chart", "grey", "spiral", "portrait", or the path of a JPEG or PPM file
  float lux = 400;
  float color_temperature = 5000;  // K
  float speed = 1;                 // 0.5: half as many frames per second
  std::string eeprom_dir = "";     // holds <device name>.bin for each EEPROM
  Pacing pacing = Pacing::kPatient;
  bool shading = true;               // false: no crosstalk or falloff, for exact RAW values
  std::string device = "vistelpro";  // one of products.cc

  // With the device of "ro.hardware", and the speed and the EEPROMs of "vendor.camera.sim." and the member's name. The
  // properties of the other members win over any options, and are read when a stream or a frame starts.
  static MachineOptions FromProperties();
};

// Thread-safe. Outlives the descriptors of its nodes.
class Machine {
 public:
  explicit Machine(MachineOptions options);  // with every node of the device table
  ~Machine();

  // The one behind /dev/qmis-*, made from the properties when it is first needed.
  static Machine& Get();
  static void Replace(std::unique_ptr<Machine> machine);  // for tests, while no device is open; may be null

  const MachineOptions& options() const { return options_; }
  Nanoseconds Now() const { return BootTime(); }

  DeviceNode* Find(std::string_view name);  // null when there is none
  DeviceNode* FindById(uint32_t device_id);
  DeviceNode& node(std::string_view name);  // of a device that exists
  template <class Model>
  Model& model(std::string_view name) {
    return dynamic_cast<Model&>(node(name).model());
  }

  CameraModule& module(std::string_view sensor);  // by the name of a sensor that exists
  // The flash's model says how it burns; a rear frame that starts meanwhile is lit by it.
  void SetFlashMilliamps(float milliamps) { flash_milliamps_ = milliamps; }
  float flash_milliamps() const { return flash_milliamps_; }

  // Frames on an on-the-fly link never touch memory: they wait here for the consumer's read DMA.
  void PutLink(int consumer_ip, int dma, YuvFramePtr frame);
  // Also ends when `give_up` holds; whoever makes it hold calls WakeLinkReaders.
  YuvFramePtr TakeLink(int consumer_ip, int dma, Nanoseconds timeout,
                       const std::function<bool()>& give_up = nullptr);  // null when none came; stretches the limit
  void WakeLinkReaders();
  void FlushLink(int consumer_ip, int dma);

  // Compressed images are not encoded: they are kept under the key of their address until it is written again or
  // their buffer is disenrolled.
  void KeepCompressed(MemoryKey key, StoredFrame frame);
  StoredFrame Compressed(MemoryKey key);
  void DropCompressed(uint64_t inode);

  // The next `times` such commands do nothing and answer `ret_code`, a negative errno value.
  void FailCommand(std::string_view device, uint32_t command, int32_t ret_code, int times = 1);
  // The next `times` occurrences of the interrupt never come.
  void HoldEvent(std::string_view device, uint32_t code, int times = 1);
  int CommandCount(std::string_view device, uint32_t command);

  // What the nodes share.
  EventTable& events() { return *events_; }
  TransactionScheduler& transactions() { return *transactions_; }
  JobThread& timeline() { return timeline_; }
  Pacer& pacer() { return pacer_; }
  ClockVotes& votes() { return votes_; }
  CachePartitions& partitions() { return partitions_; }

 private:
  using Link = std::pair<int, int>;  // consumer and its DMA

  const MachineOptions options_;
  const std::unique_ptr<EventTable> events_;
  const std::unique_ptr<TransactionScheduler> transactions_;
  std::deque<CameraModule> modules_;
  std::atomic<float> flash_milliamps_ = 0;
  ClockVotes votes_;
  CachePartitions partitions_;
  JobThread timeline_{"SimTimeline"};
  Pacer pacer_{timeline_, options_.pacing};

  platform::Mutex frames_mutex_;
  platform::CondVar link_filled_;
  std::map<Link, std::deque<YuvFramePtr>> links_ ABSL_GUARDED_BY(frames_mutex_);
  std::map<MemoryKey, StoredFrame> compressed_ ABSL_GUARDED_BY(frames_mutex_);
  bool ending_ ABSL_GUARDED_BY(frames_mutex_) = false;

  std::vector<std::unique_ptr<DeviceNode>> nodes_;
};

}  // namespace imaging_driver
