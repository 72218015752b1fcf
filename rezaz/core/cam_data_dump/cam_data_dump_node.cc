#include "rezaz/core/cam_data_dump/cam_data_dump_node.h"

#include <span>
#include <utility>

#include "absl/algorithm/container.h"
#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/exposure_set_base.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/file.h"
#include "rezaz/core/data_types/awb_dump_records.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz_iq/z3_shared/protos/nibbe.pb.h"
#include "rezaz_iq/z3_shared/protos/register_dump.pb.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr std::string_view kSerialFile = "/data/vendor/camera/serial.txt";
constexpr std::string_view kSerialHint =
    "set using, adb shell \"getprop ro.serialno > /data/vendor/camera/serial.txt\"";

constexpr uint32_t kDeviceInfoType = 0;
constexpr uint32_t kNibbeParamsType = 0x14A;

// By DumpInput.
constexpr std::string_view kInputNames[] = {
    "sensor_node_dump_data",
    "front_end_node_dump_data",
    "camera_interface_node_dump_data",
    "tuning_node_dump_data",
    "raw_preprocessor_node_dump_data",
    "raw_to_yuv_node_dump_data",
    "tnr_merge_node_dump_data",
    "tnr_align_node_dump_data",
    "tnr_align_intra_frame_alignment_node_dump_data",
    "back_end_core_node_dump_data",
    "back_end_core_node_for_rawish_dump_data",
    "yuv_proc_node_dump_data",
    "statistics_node_dump_data",
    "preview_scaler_node_dump_data",
    "video_scaler_node_dump_data",
    "recomposition_scaler_node_dump_data",
    "scaler_node_dump_data_for_snapshot_exceeding_video",
    "mesh_warp_node_dump_data_for_snapshot_exceeding_video",
    "local_tone_mapping_node_dump_data",
    "local_tone_mapping_post_processing_node_dump_data",
    "davad_node_dump_data",
    "awb_node_dump_data",
    "ae_node_dump_data",
    "backend_ae_node_dump_data",
    "preview_mesh_warp_node_dump_data",
    "video_mesh_warp_node_dump_data",
    "face_detection_node_dump_data",
    "eis_node_preview_dump_data",
    "eis_node_video_dump_data",
    "motion_estimation_node_dump_data",
    "ilk_node_dump_data",
    "ml_aligner_node_dump_data",
    "ml_aligner_intra_frame_alignment_node_dump_data",
    "motion_refinement_node_dump_data",
    "motion_refinement_intra_frame_alignment_node_dump_data",
    "ois_luma_shading_node_dump_data",
    "software_post_sharpen_node_dump_data",
    "dsnr_node_dump_data",
    "refine_gmv_node_dump_data",
    "refine_gmv_intra_frame_alignment_node_dump_data",
    "pd_node_dump_data",
    "cinematic_rendering_node_dump_data",
    "jpeg_node_dump_data",
};
static_assert(std::size(kInputNames) == static_cast<size_t>(DumpInput::kJpeg) + 1);

// By bit of the dump bit map.
struct DumpKind {
  bool DumpOptions::* option;
  std::string_view label;
};
constexpr DumpKind kDumpKinds[] = {
    {&DumpOptions::sensor_raw, "SensorRAW "},
    {&DumpOptions::proto, "Proto "},
    {&DumpOptions::yuv, "YUV "},
    {&DumpOptions::buffer, "Buffer "},
    {&DumpOptions::crc, "CRC "},
    {&DumpOptions::pd_raw, "PDRAW "},
    {&DumpOptions::raw16, "RAW16 "},
    {&DumpOptions::register_dump, "RegisterDump "},
};

int32_t GetDumpBitMap(const DumpOptions& dumps) {
  int32_t bits = 0;
  for (size_t i = 0; i < std::size(kDumpKinds); ++i) bits |= dumps.*kDumpKinds[i].option << i;
  return bits;
}

void LogEnabledCamDataDumps(const DumpOptions& dumps) {
  std::string text;
  for (const DumpKind& kind : kDumpKinds) {
    if (dumps.*kind.option) text += kind.label;
  }
  LOG(INFO) << "Enabled Cam Data Dumps are: " << text;
}

CamDataDumpDeviceInfo ReadDeviceInfo() {
  const auto property = [](std::string_view name) {
    return SystemProperties::GetInstance().GetAs<std::string>(name).value_or("unknown");
  };
  const StatusOr<std::string> serial = ReadFile(DevicePath(kSerialFile));
  return {.serial_number = serial.ok() ? serial->substr(0, serial->find('\n')) : std::string(kSerialHint),
          .board_platform = property("ro.board.platform"),
          .build_flavor = property("ro.build.flavor"),
          .build_version_incremental = property("ro.build.version.incremental"),
          .build_version_codename = property("ro.build.version.codename"),
          .build_product = property("ro.build.product")};
}

// Null when the request says nothing of it.
std::shared_ptr<CamDataDumpMetadata> MakeNibbeEntry(const CameraMetadata& settings) {
  auto entry = std::make_shared<TuningMetadataHolder<zeruzeve::NibbeParams>>(kNibbeParamsType, 0);
  const auto type = settings.GetFirst<int32_t>(tags::kNibbeType);
  const auto aura = settings.GetEntryData<float>(tags::kNibbeAura);
  const auto caps = settings.GetEntryData<float>(tags::kNibbeCaps);
  if (!type.has_value() && aura.empty() && caps.empty()) return nullptr;
  if (type.has_value()) entry->payload.set_type(*type);
  entry->payload.mutable_aura()->Add(aura.begin(), aura.end());
  entry->payload.mutable_caps()->Add(caps.begin(), caps.end());
  return entry;
}

std::span<const uint8_t> ToBytes(const std::string& text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// A node sends only what the session wants of it.
void CheckKinds(const DumpOptions& dumps, const CamDataDump& dump) {
  if (!dump.buffer_dumps.empty() || !dump.buffer_holder_dumps.empty() || !dump.pyramid_dumps.empty()) {
    CHECK(dumps.buffer) << "Buffer dump not enabled, unexpected " << dump.buffer_dumps.size() << " entries";
  }
  if (!dump.string_dumps.empty()) {
    CHECK(dumps.crc || dumps.proto) << "String dump not enabled, unexpected entries";
  }
  if (!dump.image_dumps.empty()) {
    CHECK(dumps.sensor_raw || dumps.pd_raw || dumps.raw16 || dumps.yuv) << "Image dump not enabled, unexpected entries";
  }
}

}  // namespace

StatusOr<std::shared_ptr<CamDataDumpNode>> CamDataDumpNode::Make(std::string_view name,
                                                                 const DeviceContext& device_context,
                                                                 CamDataDumpNodeConfig config) {
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<CamDataDumpController>(),
                   "CamDataDumpNode failed to get CamDataDumpController");
  return std::make_shared<CamDataDumpNode>(name, std::move(controller), std::move(config));
}

CamDataDumpNode::CamDataDumpNode(std::string_view name, std::shared_ptr<CamDataDumpController> controller,
                                 CamDataDumpNodeConfig config)
    : Node(name, /*instance_parallelizable=*/true),
      config_(std::move(config)),
      writes_files_(config_.schedule.mode == DumpMode::kFiles || config_.schedule.mode == DumpMode::kFilesAndResults),
      sends_results_(config_.schedule.mode == DumpMode::kResults ||
                     config_.schedule.mode == DumpMode::kFilesAndResults),
      logs_details_(kCamDataDumpDebug.Get()),
      device_info_(ReadDeviceInfo()),
      controller_(std::move(controller)),
      request_("request",
               MetadataAccessList({ANDROID_CONTROL_CAPTURE_INTENT, tags::k3aVideoMetadataMode, tags::kCaptureState,
                                   tags::kNibbeType, tags::kNibbeCaps, tags::kNibbeAura})),
      schedule_(config_.schedule) {
  CHECK(controller_ != nullptr) << "CamDataDumpController cannot be null";
  AddInputGroup({&request_}, {});
  if (sends_results_) AddInputGroup({}, {&metadata_, &register_metadata_});  // no run's: they answer in order
  for (const DumpInput input : config_.inputs) {
    const std::string_view input_name = kInputNames[static_cast<size_t>(input)];
    if (logs_details_) LOG(INFO) << "Enable input " << input_name;
    AddInputGroup({&dump_ports_.emplace_back(std::string(input_name))}, {});
  }
  if (logs_details_) {
    LOG(INFO) << fmt::format("Dump Mode: {:d}, Intent: {:d}, Limit: {:d}", static_cast<uint32_t>(config_.schedule.mode),
                             static_cast<int32_t>(config_.schedule.intent), config_.schedule.limit);
    LogEnabledCamDataDumps(config_.dumps);
  }
  if (sends_results_ && !config_.dumps.proto) {
    LOG(ERROR) << " Incorrect dump settings. Vendor tag interface enabled: "
               << (config_.schedule.mode == DumpMode::kResults) << " Dump Bit Map: " << GetDumpBitMap(config_.dumps);
  }
}

InputProxy CamDataDumpNode::dump_data(DumpInput input) {
  const auto place = absl::c_find(config_.inputs, input);
  CHECK(place != config_.inputs.end()) << GetInstanceName() << " has no " << kInputNames[static_cast<size_t>(input)];
  return {this, &dump_ports_[place - config_.inputs.begin()]};
}

Status CamDataDumpNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.frames.contains(&request_)) return ProcessRequest(inputs);
  for (const DumpPort& port : dump_ports_) {
    if (!inputs.frames.contains(&port)) continue;
    ASSIGN_OR_RETURN(const std::shared_ptr<Frame> frame, GetSingleFrame(port, inputs));
    ProcessDump(port, frame);
  }
  return OkStatus();
}

Status CamDataDumpNode::StopImpl() {
  MutexLock lock(mutex_);
  pending_.clear();
  early_inputs_.clear();
  answers_.clear();
  last_request_ = -1;
  schedule_.Reset();
  return OkStatus();
}

// ---- Requests

Status CamDataDumpNode::ProcessRequest(const InputFrameMap& inputs) {
  ASSIGN_OR_RETURN(const std::shared_ptr<Frame> frame, GetSingleFrame(request_, inputs));
  const int64_t frame_number = frame->GetAbsoluteFrameNumber();
  std::optional<PendingDump> dump = MakePendingDump(*frame);
  const bool is_dumped = dump.has_value();
  std::vector<EarlyInput> early_inputs;
  {
    MutexLock lock(mutex_);
    last_request_ = frame_number;
    if (auto early = early_inputs_.extract(frame_number)) early_inputs = std::move(early.mapped());
    if (sends_results_) {
      Answer& answer = answers_.emplace_back(Answer{.frame_number = frame_number, .ready = !is_dumped});
      if (const auto state = frame->GetMulticamState(); state.ok()) answer.multicam_state = **state;
    }
    if (is_dumped) pending_.emplace(frame_number, *std::move(dump));
    SendReadyAnswers();
  }
  if (logs_details_ && is_dumped) {
    LOG(INFO) << "ProcessRequest frm: " << frame_number << " cnt: " << dump_ports_.size();
  }
  for (const EarlyInput& input : early_inputs) ProcessDump(*input.port, input.frame);
  return OkStatus();
}

std::optional<CamDataDumpNode::PendingDump> CamDataDumpNode::MakePendingDump(const Frame& request_frame) {
  if (!request_frame.IsUsable() || dump_ports_.empty()) return std::nullopt;
  const auto request = request_frame.GetPayload<RequestPayload>();
  CHECK(request.ok()) << "Failed to get request payload on CamDataDumpNode. " << request.status();
  std::optional<DumpTarget> target = schedule_.Decide(request_frame.GetAbsoluteFrameNumber(), **request);
  if (!target.has_value()) return std::nullopt;
  PendingDump dump = {.target = *std::move(target), .remaining_inputs = dump_ports_.size()};
  if (config_.dumps.proto) {
    if (auto entry = MakeNibbeEntry(*(*request)->request_metadata())) dump.metadata.push_back(std::move(entry));
  }
  return dump;
}

// ---- Dump inputs

void CamDataDumpNode::ProcessDump(const DumpPort& port, const std::shared_ptr<Frame>& frame) {
  const int64_t frame_number = frame->GetAbsoluteFrameNumber();
  DumpTarget target;
  {
    MutexLock lock(mutex_);
    if (frame_number > last_request_) {
      if (logs_details_) LOG(INFO) << "ProcessDump frm:" << frame_number << " caching OOO input from " << port.name();
      early_inputs_[frame_number].push_back({&port, frame});
      return;
    }
    const auto dump = pending_.find(frame_number);
    if (dump == pending_.end()) return;
    target = dump->second.target;
    if (logs_details_) {
      LOG(INFO) << "ProcessDump frm: " << frame_number << " cnt: " << dump->second.remaining_inputs << " "
                << port.name();
    }
  }
  Deliver(port, *frame, target);
}

// The frame is open until its last input has been here.
void CamDataDumpNode::Deliver(const DumpPort& port, const Frame& frame, const DumpTarget& target) {
  const int64_t frame_number = frame.GetAbsoluteFrameNumber();
  const std::shared_ptr<CamDataDump> dump = GetDump(port, frame);
  if (dump != nullptr) WriteFiles(*dump, frame_number, target);

  std::map<int64_t, PendingDump>::node_type complete;
  {
    MutexLock lock(mutex_);
    const auto pending = pending_.find(frame_number);
    if (pending == pending_.end()) return;  // the node was stopped
    PendingDump& gathered = pending->second;
    if (dump != nullptr) {
      absl::c_copy(dump->tuning_records, std::back_inserter(gathered.tuning_records));
      absl::c_copy(dump->metadata, std::back_inserter(gathered.metadata));
      absl::c_copy(dump->register_dumps, std::back_inserter(gathered.registers));
    }
    if (--gathered.remaining_inputs == 0) complete = pending_.extract(pending);
  }
  if (complete) Finish(frame_number, complete.mapped());
}

// Null for a node that has nothing to tell, or whose work was flushed.
std::shared_ptr<CamDataDump> CamDataDumpNode::GetDump(const DumpPort& port, const Frame& frame) const {
  Status status;
  if (frame.IsUsable()) {
    const auto dump = frame.GetSharedPayload<CamDataDump>();
    CHECK(dump.ok()) << port << ": " << dump.status();
    status = Fence::WaitWithTimeout((*dump)->metadata_fence.get(), InfiniteDuration());
    if (status.ok()) return *dump;
  }
  if (logs_details_) {
    LOG(INFO) << "CamDataDumpNode: frame drop from " << port.name() << " for frame " << frame.GetAbsoluteFrameNumber()
              << (status.ok() ? "" : StrCat(": ", status.ToString()));
  }
  return nullptr;
}

void CamDataDumpNode::WriteFiles(const CamDataDump& dump, int64_t frame_number, const DumpTarget& target) {
  CheckKinds(config_.dumps, dump);
  if (target.folder.empty()) return;
  files_.WriteImages(target, dump);
  if (!writes_files_) return;
  files_.WriteBuffersAndTexts(target, dump);
  for (const NamedTuningRecord& record : dump.tuning_records) {
    const bool is_blob = record.name == kAwbDumpDebugBlob;
    if (!is_blob && record.name != kAwbDumpStatistics) continue;
    const std::string_view statistics = record.exposure_type == 0 ? "short_exposure.bgStats" : "long_exposure.bgStats";
    files_.WriteFrameFile(target, frame_number, is_blob ? "awb_debug.bin" : statistics,
                          dynamic_cast<const AwbDumpBlob&>(*record.data).bytes);
  }
}

// ---- Complete frames

void CamDataDumpNode::Finish(int64_t frame_number, const PendingDump& dump) {
  auto metadata = config_.dumps.proto ? DumpTuning(frame_number, dump) : nullptr;
  auto registers = config_.dumps.register_dump ? DumpRegisters(frame_number, dump) : nullptr;
  MutexLock lock(mutex_);
  const auto answer =
      absl::c_find_if(answers_, [&](const Answer& answer) { return answer.frame_number == frame_number; });
  if (answer == answers_.end()) return;
  answer->metadata = std::move(metadata);
  answer->registers = std::move(registers);
  answer->ready = true;
  SendReadyAnswers();
}

std::string CamDataDumpNode::MakeTuningRecord(const PendingDump& dump, uint32_t exposure_type) const {
  auto device_info = std::make_shared<TuningMetadataHolder<CamDataDumpDeviceInfo>>(kDeviceInfoType, 0);
  device_info->payload = device_info_;
  TuningDebugBundleFiller bundle;
  bundle.AppendMetadata(dump.metadata, "");
  bundle.AppendMetadata({std::move(device_info)}, "DeviceInfoMetadata");
  for (const NamedTuningRecord& record : dump.tuning_records) {
    const Status status = controller_->DeprecatedGenerateSerializedTuningData({&record, 1}, &bundle, exposure_type);
    if (status.ok()) continue;
    if (status.code() == StatusCode::kUnimplemented) {  // not part of the chip's tuning
      LOG_EVERY_N_SEC(INFO, 1) << GetInstanceName() << ": " << status;
    } else {
      LOG_EVERY_N_SEC(ERROR, 1) << GetInstanceName() << " leaves out " << record.name << ": " << status;
    }
  }
  return bundle.Fill(static_cast<int32_t>(exposure_type));
}

// As messages of one type, the records of several exposures can be read as one.
std::shared_ptr<const CameraMetadata> CamDataDumpNode::DumpTuning(int64_t frame_number, const PendingDump& dump) {
  std::string records;
  const ExposureSetBase<bool> exposures(config_.exposure_mode);
  for (const auto& exposure : exposures.GetNamedExposures()) {
    std::string record = MakeTuningRecord(dump, exposure.exposure_type);
    if (sends_results_) records += record;
    if (writes_files_) {
      files_.WriteFrameFile(dump.target, frame_number, GetExposureFileName(exposure.name, "metadata.binarypb"),
                            std::move(record));
    }
  }
  if (!sends_results_) return nullptr;
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  const int32_t bit_map = GetDumpBitMap(config_.dumps);
  UpdateMetadataOrDie(tags::kCamDataDumpRecords, ToBytes(records), metadata.get());
  UpdateMetadataOrDie(tags::kCamDataDumpBitMap, bit_map, metadata.get());
  UpdateMetadataOrDie(tags::kCamDataDumpMode, static_cast<int32_t>(config_.schedule.mode), metadata.get());
  UpdateMetadataOrDie(tags::kCamDataDumpIntent, static_cast<int32_t>(config_.schedule.intent), metadata.get());
  UpdateMetadataOrDie(tags::kCamDataDumpLimit, config_.schedule.limit, metadata.get());
  LOG(INFO) << "ProcessDump Produce metadata entry at: " << frame_number << " with result bit map: " << bit_map;
  return metadata;
}

std::shared_ptr<const CameraMetadata> CamDataDumpNode::DumpRegisters(int64_t frame_number, const PendingDump& dump) {
  zeruzeve::IspRegisterDump message;
  message.set_board_platform(device_info_.board_platform);
  for (const std::shared_ptr<RegisterDumpRecord>& record : dump.registers) {
    if (const Status status = Fence::WaitWithTimeout(record->fence.get(), InfiniteDuration()); !status.ok()) {
      LOG(INFO) << "CamDataDumpNode: register dump data fence returned " << status;
    }
    for (const RegisterDumpEntry& entry : record->entries) {
      zeruzeve::RegisterDumpData* const data = message.add_register_dump_data();
      data->set_block(static_cast<zeruzeve::RegisterDumpBlock>(entry.block));
      data->set_offset(entry.offset);
      data->mutable_data()->Add(entry.data.begin(), entry.data.end());
      data->set_is_read_source(entry.is_read_source);
    }
  }
  const std::string bytes = message.SerializeAsString();
  const ExposureSetBase<bool> exposures(config_.exposure_mode);
  for (const auto& exposure : exposures.GetNamedExposures()) {
    if (!writes_files_) break;
    files_.WriteFrameFile(dump.target, frame_number, GetExposureFileName(exposure.name, "isp_register_dump.binarypb"),
                          bytes);
  }
  if (!sends_results_) return nullptr;
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(tags::kCamDataDumpRegisters, ToBytes(bytes), metadata.get());
  return metadata;
}

std::string CamDataDumpNode::GetExposureFileName(std::string_view exposure, std::string_view name) const {
  return config_.per_exposure_file_names ? StrCat(exposure, "_exp_", name) : std::string(name);
}

void CamDataDumpNode::SendReadyAnswers() {
  const auto send = [](TypedOutputPort<Metadata>& port, const Answer& answer, const CameraId& camera,
                       const std::shared_ptr<const CameraMetadata>& metadata) {
    const std::optional<Frame::MulticamState>& state = answer.multicam_state;
    if (metadata == nullptr) {
      port.SendOwnDrop(answer.frame_number, state.has_value() ? &*state : nullptr);
    } else if (state.has_value()) {
      port.SendPayload(answer.frame_number, Metadata(camera, metadata), *state);
    } else {
      port.SendPayload(answer.frame_number, Metadata(camera, metadata));
    }
  };
  for (; !answers_.empty() && answers_.front().ready; answers_.pop_front()) {
    const Answer& answer = answers_.front();
    send(metadata_, answer, config_.camera, answer.metadata);
    send(register_metadata_, answer, config_.camera, answer.registers);
  }
}

}  // namespace rezaz
