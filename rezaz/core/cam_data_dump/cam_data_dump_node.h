// Gathers what the nodes of a camera tell of the frames that are dumped: their images, texts and registers, and what
// tuned them. Writes them as files and, for an application that has asked, into the frame's result.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "absl/base/thread_annotations.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump_controller.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/cam_data_dump/dump_file_writer.h"
#include "rezaz/core/cam_data_dump/dump_schedule.h"
#include "rezaz/core/data_types/dump_input.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/frame/payload_frame.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

struct CamDataDumpNodeConfig {
  CameraId camera;
  DumpScheduleConfig schedule;
  DumpOptions dumps;
  std::vector<DumpInput> inputs;  // a dumped frame waits for all of them

  // No graph of this program sets these.
  rezaz_api::ExposureMode exposure_mode = rezaz_api::ExposureMode::kSingleExposure;
  bool per_exposure_file_names = false;
};

// With results, each of its two outputs sends an entry or a drop for every request. Its inputs run beside each other.
class CamDataDumpNode : public Node {
 public:
  static StatusOr<std::shared_ptr<CamDataDumpNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                         CamDataDumpNodeConfig config);
  CamDataDumpNode(std::string_view name, std::shared_ptr<CamDataDumpController> controller,
                  CamDataDumpNodeConfig config);

  InputProxy request() { return {this, &request_}; }
  InputProxy dump_data(DumpInput input);  // fatal unless the configuration names it
  OutputProxy metadata() { return ProxyOf(this, metadata_); }
  OutputProxy register_metadata() { return ProxyOf(this, register_metadata_); }

  std::string GetClassName() const override { return "CamDataDumpNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StopImpl() override;

 private:
  using DumpPort = TypedInputPort<CamDataDump>;

  // A frame that is dumped, until all inputs have delivered.
  struct PendingDump {
    DumpTarget target;
    size_t remaining_inputs = 0;
    std::vector<NamedTuningRecord> tuning_records;
    std::vector<std::shared_ptr<CamDataDumpMetadata>> metadata;
    std::vector<std::shared_ptr<RegisterDumpRecord>> registers;
  };

  // An input that came before its request.
  struct EarlyInput {
    const DumpPort* port;
    std::shared_ptr<Frame> frame;
  };

  // What a request gets. Null metadata is a drop.
  struct Answer {
    int64_t frame_number = 0;
    std::optional<Frame::MulticamState> multicam_state = {};
    bool ready = false;
    std::shared_ptr<const CameraMetadata> metadata = nullptr;
    std::shared_ptr<const CameraMetadata> registers = nullptr;
  };

  Status ProcessRequest(const InputFrameMap& inputs);
  std::optional<PendingDump> MakePendingDump(const Frame& request_frame);
  void ProcessDump(const DumpPort& port, const std::shared_ptr<Frame>& frame);
  void Deliver(const DumpPort& port, const Frame& frame, const DumpTarget& target);
  std::shared_ptr<CamDataDump> GetDump(const DumpPort& port, const Frame& frame) const;
  void WriteFiles(const CamDataDump& dump, int64_t frame_number, const DumpTarget& target);

  void Finish(int64_t frame_number, const PendingDump& dump);
  std::string MakeTuningRecord(const PendingDump& dump, uint32_t exposure_type) const;
  std::shared_ptr<const CameraMetadata> DumpTuning(int64_t frame_number, const PendingDump& dump);
  std::shared_ptr<const CameraMetadata> DumpRegisters(int64_t frame_number, const PendingDump& dump);
  std::string GetExposureFileName(std::string_view exposure, std::string_view name) const;
  void SendReadyAnswers() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const CamDataDumpNodeConfig config_;
  const bool writes_files_;
  const bool sends_results_;
  const bool logs_details_;
  const CamDataDumpDeviceInfo device_info_;
  const std::shared_ptr<CamDataDumpController> controller_;

  RequestInputPort request_;
  std::deque<DumpPort> dump_ports_;  // in the order of the configuration
  TypedOutputPort<Metadata> metadata_{"cam_data_dump_metadata", request_};
  TypedOutputPort<Metadata> register_metadata_{"cam_data_dump_register", request_};

  DumpSchedule schedule_;  // of the request's runs

  Mutex mutex_;  // held while answers are sent, so that they go out in order
  std::map<int64_t, PendingDump> pending_ ABSL_GUARDED_BY(mutex_);
  std::map<int64_t, std::vector<EarlyInput>> early_inputs_ ABSL_GUARDED_BY(mutex_);
  std::deque<Answer> answers_ ABSL_GUARDED_BY(mutex_);  // one for each open request
  int64_t last_request_ ABSL_GUARDED_BY(mutex_) = -1;

  DumpFileWriter files_;  // ends first
};

}  // namespace rezaz
