#include "host/picture_taker.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <array>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "host/console.h"
#include "host/frame_collector.h"
#include "host/image_file.h"
#include "host/phone_services.h"
#include "host/request_settings.h"
#include "host/video_file.h"
#include "host/zsl_snapshot.h"
#include "platform/android/services/remote_camera/remote_camera.h"
#include "platform/camera_framework/hal_utils.h"

namespace host {
namespace {

using android::OK;

constexpr std::chrono::seconds kPatience(40);
constexpr size_t kZslFrames = 3;
constexpr uint32_t kNormalRate = 30;  // frames a second; a high-speed session gets its requests in batches at that rate
constexpr uint32_t kRemoteCameraTag = 0x830000f3;  // names the camera that takes this one's place
constexpr uint32_t kReprocessingTag = 0x830000c1;  // streams beside the public ones: format, width, height, is input

struct Output {
  const StreamFormat* format;
  std::string name;  // "yuv", for the second stream of that format "yuv2", for one of camera 3 "yuv-cam3"
  hal::Stream stream;
  hal::HalStream hal_stream = {};
  bool last_frame_only = false;
  bool once_per_batch = false;
  std::shared_ptr<VideoFile> video = nullptr;  // takes all its frames
};

// One thread submits requests, which may block; the caller's writes the frames that come back. Together they are what
// an application would ask for as a repeating request.
class PictureTaker {
 public:
  PictureTaker(const CameraService& service, const Camera& camera, const Options& options,
               const hal::HalCameraMetadata& user_settings)
      : service_(service),
        camera_(camera),
        options_(options),
        user_settings_(user_settings),
        num_frames_(options.skip + options.frames),
        batch_size_(std::max(options.high_speed / kNormalRate, 1u)),
        num_requests_((num_frames_ + batch_size_ - 1) / batch_size_ * batch_size_),
        collector_(camera.Characteristic<int32_t>(ANDROID_REQUEST_PARTIAL_RESULT_COUNT, 1)) {}

  int Run() {
    std::string error;
    if (!CheckZoom(&error) || !ChooseOutputs(&error) || !ChooseReprocessing(&error) || !CheckHighSpeed(&error) ||
        !Configure(&error) || !MakeOutputDirectory(&error))
      return Fail(error);

    const std::unique_ptr<SceneSubscription> subscription =
        options_.service == ServiceOption::kIntelligent ? SceneSubscription::Start(&error) : nullptr;
    if (options_.service == ServiceOption::kIntelligent && subscription == nullptr) return Fail(error);

    const InterruptHandler on_interrupt([this] { collector_.Stop("interrupted"); });
    std::jthread submitter([this] { SubmitRequests(); });
    std::vector<Frame> kept;
    if (WriteFrames(&kept) && !kept.empty()) options_.zsl ? TakeZslPicture(kept) : Reprocess(kept.back());
    FinishVideos();
    if (const std::optional<std::string> reason = collector_.stop_reason()) {
      session_->Flush();  // lets go of a submission that is blocked
      submitter.join();
      session_->Flush();  // and of one that came after it
      return Fail(*reason);
    }
    return lost_picture_ ? kExitFailure : kExitSuccess;
  }

 private:
  bool CheckZoom(std::string* error) const {
    if (!options_.zoom) return true;
    const auto [least, most] = std::minmax(options_.zoom->from, options_.zoom->to);
    const ZoomOption range = camera_.ZoomRange();
    *error = fmt::format("camera {} zooms from {:g} to {:g}, not to {:g}", camera_.id(), range.from, range.to,
                         least < range.from ? least : most);
    return least >= range.from && most <= range.to;
  }

  bool CheckHighSpeed(std::string* error) const {
    if (options_.high_speed == 0) return true;
    // Rows of width, height, lowest and highest rate, and the most frames of a batch.
    const auto table =
        camera_.characteristics().Get<int32_t>(ANDROID_CONTROL_AVAILABLE_HIGH_SPEED_VIDEO_CONFIGURATIONS);
    for (const Output& output : outputs_) {
      const std::array row = {output.stream.width, output.stream.height, options_.high_speed, options_.high_speed};
      bool offered = false;
      for (size_t i = 0; i + 5 <= table.size(); i += 5) offered |= std::ranges::equal(table.subspan(i, 4), row);
      if (offered) continue;
      *error = fmt::format("camera {} has no video of {}x{} at {} frames a second", camera_.id(), output.stream.width,
                           output.stream.height, options_.high_speed);
      return false;
    }
    return true;
  }

  float ZoomOf(uint32_t number) const {
    const auto [from, to] = *options_.zoom;
    if (number <= options_.skip) return from;
    if (number + 1 >= num_frames_) return options_.frames > 1 ? to : from;
    const auto [least, most] = std::minmax(from, to);
    return std::clamp<float>(from * std::pow(1. * to / from, (number - options_.skip) / (options_.frames - 1.)), least,
                             most);
  }

  // "yuv2" counts only the streams of the same camera.
  std::string NameOutput(const StreamOption& option, const hal::Stream& stream) const {
    const auto earlier = std::ranges::count_if(outputs_, [&](const Output& output) {
      return output.format == option.format &&
             output.stream.is_physical_camera_stream == stream.is_physical_camera_stream &&
             output.stream.physical_camera_id == stream.physical_camera_id;
    });
    return fmt::format("{}{}{}", option.format->name, earlier > 0 ? std::to_string(earlier + 1) : "",
                       option.physical_camera ? fmt::format("-cam{}", *option.physical_camera) : "");
  }

  bool HasRole(StreamRole role) const { return std::ranges::count(options_.streams, role, &StreamOption::role) > 0; }
  bool HasRole() const { return HasRole(StreamRole::kPreview) || HasRole(StreamRole::kVideo); }
  bool IsLast(uint32_t number) const { return number + 1 == num_frames_; }
  bool IsAskedFor(const Output& output, uint32_t number) const {
    return (!output.last_frame_only || IsLast(number)) && (!output.once_per_batch || number % batch_size_ == 0);
  }

  bool ChooseOutputs(std::string* error) {
    for (const StreamOption& option : options_.streams) {
      const std::optional<hal::Stream> stream = camera_.MakeStream(outputs_.size(), option, error);
      if (!stream) return false;
      Output output = {option.format, NameOutput(option, *stream), *stream};
      output.last_frame_only = option.format->is_compressed() && HasRole();
      output.once_per_batch = !option.is_video();
      if (option.role == StreamRole::kVideo) output.name = fmt::format("video-{}.y4m", stream->id);
      outputs_.push_back(std::move(output));
    }
    if (!options_.zsl) return true;
    const hal::Stream& yuv = ZslSource().stream;
    zsl_stream_ = camera_.MakeStream(outputs_.size(), {kJpeg, Size{yuv.width, yuv.height}}, error);
    return zsl_stream_.has_value();
  }

  // The raw stream is as large as what the camera takes back, and so is the JPEG.
  bool ChooseReprocessing(std::string* error) {
    if (!options_.reprocess) return true;
    hal::Stream& raw = std::ranges::find(outputs_, kRaw10, &Output::format)->stream;
    const std::optional<Size> asked_size = std::ranges::find(options_.streams, kRaw10, &StreamOption::format)->size;
    const auto table = camera_.characteristics().Get<int32_t>(kReprocessingTag);
    for (size_t i = 0; i + 4 <= table.size(); i += 4) {
      if (table[i] != static_cast<int32_t>(raw.format) || table[i + 3] == 0) continue;
      const Size size = {static_cast<uint32_t>(table[i + 1]), static_cast<uint32_t>(table[i + 2])};
      if (asked_size.value_or(size) != size) {
        *error = fmt::format("camera {} takes raw10 frames back only at {}x{}", camera_.id(), size.width, size.height);
        return false;
      }
      raw.width = size.width;
      raw.height = size.height;
      const auto next_id = static_cast<int32_t>(outputs_.size());
      raw_input_ = raw;
      raw_input_->id = next_id;
      raw_input_->stream_type = hal::StreamType::kInput;
      const auto jpeg = camera_.MakeStream(next_id + 1, {kJpeg, Size{raw.width, raw.height}}, error);
      if (jpeg) reprocessed_ = {kJpeg, "reprocessed", *jpeg};
      return jpeg.has_value();
    }
    *error = fmt::format("camera {} takes no raw frames back", camera_.id());
    return false;
  }

  const Output& ZslSource() const { return *std::ranges::find(outputs_, kYuv, &Output::format); }

  void ChooseSettings() {
    using enum hal::RequestTemplate;
    const bool has_jpeg = std::ranges::any_of(outputs_, &StreamFormat::is_compressed, &Output::format);
    const bool records = HasRole(StreamRole::kVideo);
    settings_ = MakeSettings(records ? kVideoRecord : has_jpeg && !HasRole() ? kStillCapture : kPreview);
    if (options_.high_speed > 0 && settings_ != nullptr) {
      const auto rate = static_cast<int32_t>(options_.high_speed);
      settings_->Set<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{rate, rate});
    }
    if (has_jpeg && HasRole()) last_settings_ = MakeSettings(records ? kVideoSnapshot : kStillCapture);
  }

  // Shown as fast as the requests let the frames come.
  void ChooseVideoFiles() {
    const auto range = settings_->Get<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
    const uint32_t rate = range.size() == 2 && range[1] > 0 ? range[1] : kNormalRate;
    for (size_t i = 0; i < options_.streams.size(); ++i) {
      if (options_.streams[i].role != StreamRole::kVideo) continue;
      Output& output = outputs_[i];
      output.video = std::make_shared<VideoFile>(options_.output + "/" + output.name, output.stream.width,
                                                 output.stream.height, rate);
    }
  }

  bool Configure(std::string* error) {
    ChooseSettings();
    hal::StreamConfiguration& config = config_;
    config.session_params = SettingsOf(0);
    if (options_.high_speed > 0) config.operation_mode = hal::StreamConfigurationMode::kConstrainedHighSpeed;
    for (const Output& output : outputs_) config.streams.push_back(output.stream);
    if (raw_input_) config.streams.insert(config.streams.end(), {*raw_input_, reprocessed_.stream});

    *error = fmt::format("camera {} cannot deliver these streams together", camera_.id());
    // The camera answers only for public streams, and an input is none.
    if (!raw_input_ && !camera_.device().IsStreamCombinationSupported(config, /*check_session_settings=*/false)) {
      return false;
    }
    session_ = camera_.Open([this](auto result) { collector_.AddResult(std::move(result)); },
                            [this](const auto& message) { collector_.AddMessage(message); });
    if (session_ == nullptr || settings_ == nullptr) {
      *error = fmt::format("camera {} did not open; the log above says why", camera_.id());
      return false;
    }
    if (session_->ConfigureStreams(config) != OK) return false;
    ChooseVideoFiles();

    max_open_frames_ = camera_.Characteristic<uint8_t>(ANDROID_REQUEST_PIPELINE_MAX_DEPTH, 1);
    for (Output& output : outputs_) {
      output.hal_stream = *std::ranges::find(session_->hal_streams(), output.stream.id, &hal::HalStream::id);
      if (output.last_frame_only) continue;
      max_open_frames_ = std::max<size_t>(1, std::min<size_t>(max_open_frames_, output.hal_stream.max_buffers));
    }
    if (raw_input_) {
      reprocessed_.hal_stream =
          *std::ranges::find(session_->hal_streams(), reprocessed_.stream.id, &hal::HalStream::id);
    }
    // A stabilised video comes long after the rest of its frame, and raw frames may come in batches. The camera itself
    // limits the other streams.
    for (const Output& output : outputs_) {
      if (hal::IsVideoStream(output.stream) || hal::IsRawStream(output.stream)) {
        max_open_frames_ = std::max<size_t>(max_open_frames_, output.hal_stream.max_buffers);
      }
    }
    return true;
  }

  // Null when the camera has no such template.
  std::unique_ptr<hal::HalCameraMetadata> MakeSettings(hal::RequestTemplate type) const {
    std::unique_ptr<hal::HalCameraMetadata> settings;
    if (camera_.device().ConstructDefaultRequestSettings(type, &settings) != OK) return nullptr;
    return settings->Append(user_settings_.GetRawCameraMetadata()) == OK ? std::move(settings) : nullptr;
  }

  bool MakeOutputDirectory(std::string* error) const {
    std::error_code failure;
    std::filesystem::create_directories(options_.output, failure);
    if (failure) *error = fmt::format("cannot write {}: {}", options_.output, failure.message());
    return !failure;
  }

  // Null when those of the frame before hold on.
  std::unique_ptr<hal::HalCameraMetadata> SettingsOf(uint32_t number) const {
    if (last_settings_ != nullptr && IsLast(number))
      return WithZoom(hal::HalCameraMetadata::Clone(last_settings_.get()), number);
    if (number > 0 && (!options_.zoom || ZoomOf(number) == ZoomOf(number - 1))) return nullptr;
    return WithZoom(hal::HalCameraMetadata::Clone(settings_.get()), number);
  }

  std::unique_ptr<hal::HalCameraMetadata> WithZoom(std::unique_ptr<hal::HalCameraMetadata> settings,
                                                   uint32_t number) const {
    if (settings != nullptr && options_.zoom) settings->Set(ANDROID_CONTROL_ZOOM_RATIO, ZoomOf(number));
    return settings;
  }

  void SubmitRequests() {
    std::vector<hal::CaptureRequest> batch;
    for (uint32_t number = 0; number < num_requests_; ++number) {
      for (const ThermalOption& thermal : options_.thermal) {
        if (thermal.frame == number) SetThermalLevel(thermal.level);
      }
      hal::CaptureRequest request = {.frame_number = number, .settings = SettingsOf(number)};
      for (const Output& output : outputs_) {
        if (IsAskedFor(output, number)) request.output_buffers.push_back({.stream_id = output.stream.id});
      }
      if (!collector_.Open(number, request.output_buffers.size(), max_open_frames_)) return;
      batch.push_back(std::move(request));
      if (batch.size() < batch_size_) continue;
      const android::status_t status = options_.high_speed > 0
                                           ? session_->ProcessRequests(std::exchange(batch, {}))
                                           : session_->ProcessRequest(std::move(std::exchange(batch, {}).front()));
      if (status != OK) {
        return collector_.Stop(
            fmt::format("frame {}: the camera refused the request: {}", number, android::statusToString(status)));
      }
    }
    session_->NotifyRepeatingRequestEnd(num_requests_ - 1);
  }

  // False when stopped. The last frames stay open in `kept` if the snapshot needs them.
  bool WriteFrames(std::vector<Frame>* kept) {
    const size_t num_kept = options_.zsl ? std::min(kZslFrames, max_open_frames_) : options_.reprocess;
    for (uint32_t number = 0; number < num_requests_; ++number) {
      std::optional<Frame> frame = Await(number);
      const bool is_wanted = number >= options_.skip && number < num_frames_;  // others fill a batch
      if (!frame || (is_wanted && !Write(*frame, outputs_))) return false;
      if (number + num_kept >= num_requests_) {
        kept->push_back(*std::move(frame));
        continue;
      }
      for (const auto& [stream_id, buffer] : frame->buffers) session_->ReturnBuffer(buffer);
      collector_.Close(number);
    }
    return true;
  }

  void TakeZslPicture(std::span<const Frame> frames) {
    if (!collector_.Open(num_frames_, 1, frames.size() + 1)) return;
    ZslSnapshot snapshot(ZslSource().stream, *zsl_stream_, collector_);
    hal::CaptureRequest request = {num_frames_,
                                   WithZoom(MakeSettings(hal::RequestTemplate::kStillCapture), num_frames_)};
    std::unique_ptr<hal::ProcessBlock> block = service_.snapshot_blocks()->Create(session_->hwl());
    if (snapshot.Start(std::move(block), config_, std::move(request), frames) != OK) {
      Write({.number = num_frames_, .lost = true}, {});
    } else if (const std::optional<Frame> frame = Await(num_frames_)) {
      Write(*frame, {{kJpeg, "zsl", *zsl_stream_, snapshot.hal_stream()}});
    }
  }

  // The settings are those of the frame's result, by which the camera knows it again.
  void Reprocess(const Frame& frame) {
    if (!collector_.Open(num_frames_, 1, 2)) return;
    const Output& raw = *std::ranges::find(outputs_, kRaw10, &Output::format);
    hal::CaptureRequest request = {num_frames_, MakeSettings(hal::RequestTemplate::kStillCapture)};
    request.settings->Append(frame.metadata->GetRawCameraMetadata());
    request.output_buffers.push_back({.stream_id = reprocessed_.stream.id});
    request.input_buffers.push_back(frame.buffers.at(raw.stream.id));
    request.input_buffers[0].stream_id = raw_input_->id;
    if (session_->ProcessRequest(std::move(request)) != OK) {
      Write({.number = num_frames_, .lost = true}, {});
    } else if (const std::optional<Frame> developed = Await(num_frames_)) {
      Write(*developed, {reprocessed_});
    }
  }

  void FinishVideos() {
    std::string error;
    for (const Output& output : outputs_) {
      if (output.video != nullptr && !output.video->Finish(&error)) collector_.Stop(error);
    }
  }

  // Nothing when stopped.
  std::optional<Frame> Await(uint32_t number) {
    std::optional<Frame> frame = collector_.Take(number, kPatience);
    if (frame || collector_.stop_reason()) return frame;
    Fail(fmt::format("frame {}: no answer from the camera for {} seconds", number, kPatience.count()));
    FinishVideos();
    // If the flush hangs too, its watchdog reports the graph's state. Destructors would wait for ever.
    session_->Flush();
    std::_Exit(kExitFailure);
  }

  // False, and stopped, when a file cannot be written.
  bool Write(const Frame& frame, const std::vector<Output>& outputs) {
    if (frame.lost) {
      lost_picture_ = true;
      Print(fmt::format("frame {}: lost\n", frame.number));
      return true;
    }
    std::vector<std::string> parts;
    if (const auto time = frame.metadata->Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME); !time.empty()) {
      parts.push_back(fmt::format("{:.1f} ms", time[0] / 1e6));
    }
    if (const auto iso = frame.metadata->Get<int32_t>(ANDROID_SENSOR_SENSITIVITY); !iso.empty()) {
      parts.push_back(fmt::format("ISO {}", iso[0]));
    }
    for (const Output& output : outputs) {
      if (!IsAskedFor(output, frame.number)) continue;
      const std::string file = output.video != nullptr ? output.name
                                                       : fmt::format("frame-{:04}-{}.{}", frame.number, output.name,
                                                                     output.format->extension);
      const std::optional<uint64_t> bytes = WriteFile(file, output, frame.buffers.at(output.stream.id));
      if (!bytes) return false;
      lost_picture_ |= *bytes == 0;
      parts.push_back(*bytes == 0 ? output.name + " lost" : fmt::format("{} ({} bytes)", file, *bytes));
    }
    if (options_.service == ServiceOption::kScale && IsLast(frame.number) && !WriteScaledPicture(frame)) return false;
    if (options_.results && !WriteResult(frame)) return false;
    Print(fmt::format("frame {}: {}\n", frame.number, fmt::join(parts, ", ")));
    return true;
  }

  // Of the first YUV stream, at half its size.
  bool WriteScaledPicture(const Frame& frame) {
    const Output& source = *std::ranges::find_if(
        outputs_, [](const Output& output) { return output.format == kYuv && output.video == nullptr; });
    const hal::StreamBuffer& buffer = frame.buffers.at(source.stream.id);
    if (buffer.status != hal::BufferStatus::kOk) return true;  // reported as lost
    Output half = {source.format, source.name + "-scaled", source.stream, source.hal_stream};
    half.stream.width = source.stream.width / 4 * 2;
    half.stream.height = source.stream.height / 4 * 2;
    std::string error;
    const auto scaled = ScaleThroughService(source.stream, buffer.buffer, half.stream, &error);
    if (scaled.get() == nullptr) {
      collector_.Stop(error);
      return false;
    }
    const std::string file = fmt::format("frame-{:04}-{}.{}", frame.number, half.name, half.format->extension);
    return WriteFile(file, half, {.buffer = AHardwareBuffer_getNativeHandle(scaled.get())}).has_value();
  }

  bool WriteResult(const Frame& frame) {
    std::string text = FormatSettings(*frame.metadata);
    for (const auto& [camera, metadata] : frame.physical_metadata) {
      text += fmt::format("# physical camera {}\n{}", camera, FormatSettings(*metadata));
    }
    std::string error;
    if (WriteWholeFile(fmt::format("{}/frame-{:04}.txt", options_.output, frame.number), text, &error)) return true;
    collector_.Stop(error);
    return false;
  }

  std::optional<uint64_t> WriteFile(const std::string& file, const Output& output, const hal::StreamBuffer& buffer) {
    if (buffer.status != hal::BufferStatus::kOk) return 0;
    std::string error;
    const std::optional<uint64_t> bytes =
        output.video != nullptr
            ? output.video->Append(buffer.buffer, &error)
            : WriteImageFile(std::filesystem::path(options_.output) / file, output.stream, output.hal_stream,
                             buffer.buffer, camera_.Characteristic<int32_t>(ANDROID_SENSOR_INFO_WHITE_LEVEL, 0xFFFF),
                             &error);
    if (!bytes) collector_.Stop(error);
    return bytes;
  }

  const CameraService& service_;
  const Camera& camera_;
  const Options& options_;
  const hal::HalCameraMetadata& user_settings_;
  const uint32_t num_frames_;
  const uint32_t batch_size_;
  const uint32_t num_requests_;  // in whole batches
  std::vector<Output> outputs_;
  hal::StreamConfiguration config_;
  std::optional<hal::Stream> zsl_stream_;
  std::optional<hal::Stream> raw_input_;  // with the next: for a frame that goes back
  Output reprocessed_ = {};
  std::unique_ptr<hal::HalCameraMetadata> settings_;
  std::unique_ptr<hal::HalCameraMetadata> last_settings_;  // of a last frame that alone has a JPEG
  size_t max_open_frames_ = 1;
  bool lost_picture_ = false;
  FrameCollector collector_;
  std::unique_ptr<hal::CameraSession> session_;  // calls the collector until it is gone
};

}  // namespace

int TakePictures(const CameraService& service, const Options& options) {
  std::string error;
  const std::unique_ptr<hal::HalCameraMetadata> settings = ParseSettings(options.settings, &error);
  if (settings == nullptr) return FailUsage(error);
  if (options.remote) settings->Set(kRemoteCameraTag, static_cast<int32_t>(platform::RemoteCamera::kId));
  const std::unique_ptr<Camera> camera = service.GetCamera(*options.camera, &error);
  return camera == nullptr ? Fail(error) : PictureTaker(service, *camera, options, *settings).Run();
}

}  // namespace host
