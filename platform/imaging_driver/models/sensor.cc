#include "platform/imaging_driver/models/sensor.h"

#include <algorithm>
#include <cmath>

#include "platform/imaging_driver/models/csi.h"
#include "platform/imaging_driver/models/vsync_sensor.h"

namespace imaging_driver {
namespace {

using namespace std::chrono_literals;

constexpr uint32_t kIdleFrameCount = 0xFF;
constexpr uint32_t kSolidPattern = 1;
constexpr uint32_t kNoisePattern = 4;
constexpr Nanoseconds kShortestFrame = 1ms;  // whatever the registers say, so that the timeline serves others too

Nanoseconds FromSeconds(double seconds) { return Nanoseconds(std::llround(std::min(seconds, 1e6) * 1e9)); }

// What a shift register of nine bits, set at the start of each frame, puts into pixels of ten bits.
void DrawNoisePattern(std::span<uint16_t> pixels) {
  constexpr size_t kPeriod = 511;  // of the bits, and so of the pixels
  uint32_t bits = 0x1FF;
  for (size_t i = 0; i < std::min(pixels.size(), kPeriod); ++i) {
    for (int shift = 0; shift < 10; ++shift) bits = bits << 1 | ((bits >> 8 ^ bits >> 4) & 1);
    pixels[i] = bits & kWhiteLevel;
  }
  for (size_t drawn = kPeriod; drawn < pixels.size(); drawn += kPeriod)
    std::copy_n(pixels.begin(), std::min(kPeriod, pixels.size() - drawn), pixels.begin() + drawn);
}

RawFramePtr DrawTestPattern(const SensorModel::FrameSettings& settings, uint32_t number, Nanoseconds start) {
  constexpr uint8_t kBars[] = {0b111, 0b011, 0b110, 0b010, 0b101, 0b001, 0b100, 0b000};  // a bit for each of Rgb
  auto frame = std::make_shared<RawFrame>(RawFrame{.width = settings.window.out_width,
                                                   .height = settings.window.out_height,
                                                   .order = settings.window.order,
                                                   .number = number,
                                                   .start = start,
                                                   .end = start + settings.readout_time});
  frame->has_pd_records = settings.optics.measures_phase;  // of a picture without defocus
  const size_t width = frame->width;
  frame->pixels = Pixels(width * frame->height);
  if (settings.test_pattern == kNoisePattern) {
    DrawNoisePattern(frame->pixels);
    return frame;
  }
  for (int y = 0; y < std::min(frame->height, 2); ++y) {
    for (int x = 0; x < frame->width; ++x) {
      const int place = BayerPlace(x, y, settings.window.order);
      const bool lit = kBars[x * std::size(kBars) / width] >> BayerColor(x, y, settings.window.order) & 1;
      const int bar = lit ? kWhiteLevel : settings.optics.black_levels[place];
      frame->pixels[y * width + x] = settings.test_pattern == kSolidPattern ? settings.solid_color[place] : bar;
    }
  }
  for (int y = 2; y < frame->height; ++y)
    std::copy_n(&frame->pixels[(y - 2) * width], width, &frame->pixels[y * width]);
  return frame;
}

}  // namespace

SensorModel::SensorModel(DeviceHost& host)
    : DeviceModel(host), module_(host.machine().module(host.description().name)), link_(module_.spec().link) {
  if (module_.spec().vsync_id != 0) InstallVsyncSensor(module_.spec().vsync_id);
}

std::optional<SensorModel::FrameSettings> SensorModel::ReadSettings() const {
  const SensorRegisters& at = module_.spec().registers;
  const RegisterBank bank = host().bank(0);
  const auto word = [&](uint32_t offset) -> int { return bank.Get(offset) << 8 | bank.Get(offset + 1); };

  FrameSettings settings;
  SensorWindow& window = settings.window;
  window = {.x = word(at.first_column),
            .y = word(at.first_row),
            .width = word(at.last_column) - word(at.first_column) + 1,
            .height = word(at.last_row) - word(at.first_row) + 1,
            .out_width = word(at.output_width),
            .out_height = word(at.output_height),
            .array_width = module_.spec().array_width,
            .array_height = module_.spec().array_height,
            .magnification = module_.spec().magnification * (bank.Get(at.double_density) == 1 ? 2 : 1),
            .order = module_.spec().bayer_order,
            .is_mirrored = bank.Get(at.orientation) == 1};
  const auto fits = [](int out, int size, int start, int array) {
    return out > 0 && out <= size && start + size <= array;
  };
  const auto divider = [&](uint32_t offset) { return offset == kNoRegister ? 1 : bank.Get(offset); };
  const uint32_t divisor = divider(at.pre_divider) * divider(at.system_clock_divider) * divider(at.pixel_clock_divider);
  const float analog_gain = at.analog.GainOf(word(at.analog_gain));
  const float digital_gain = at.digital.GainOf(word(at.digital_gain));
  if (!fits(window.out_width, window.width, window.x, window.array_width) ||
      !fits(window.out_height, window.height, window.y, window.array_height) || divisor == 0 ||
      word(at.multiplier) == 0 || word(at.line_length) == 0 || word(at.frame_length) < window.out_height ||
      !std::isfinite(analog_gain) || analog_gain <= 0) {
    return std::nullopt;
  }

  const double line_seconds =
      word(at.line_length) / (at.external_clock_hz * word(at.multiplier) / divisor * at.pixels_per_clock);
  const double stretched_line_seconds = line_seconds / host().machine().options().speed;
  const int shift = bank.Get(at.long_exposure_shift) & 7;
  settings.frame_time =
      std::max(FromSeconds((word(at.frame_length) << shift) * stretched_line_seconds), kShortestFrame);
  settings.readout_time = FromSeconds(window.out_height * stretched_line_seconds);
  settings.exposure = {
      .seconds = static_cast<float>((word(at.coarse_integration) << shift) * line_seconds),
      .analog_gain = analog_gain,
      .digital_gain = digital_gain == 0 ? 1 : digital_gain,
  };
  settings.exposure_time = FromSeconds(settings.exposure.seconds / host().machine().options().speed);
  settings.frames_per_request = bank.Get(at.frames_per_request) + 1;
  settings.test_pattern = bank.Get(at.test_pattern);
  for (int i = 0; i < 4; ++i) settings.solid_color[i] = std::min(word(at.solid_color[i]), kWhiteLevel);
  return settings;
}

void SensorModel::HoldFramesAfter(std::optional<uint32_t> number) {
  const platform::MutexLock lock(mutex_);
  last_allowed_frame_ = number;
  if (std::exchange(start_withheld_, false)) ScheduleFrame(stream_, host().machine().pacer().Now());
}

bool SensorModel::StepTo(uint32_t number) {
  platform::MutexLock lock(mutex_);
  const uint64_t stream = streaming_ ? stream_ : stream_ + 1;
  lock.unlock();
  HoldFramesAfter(number);
  lock.lock();
  const auto has_ended = [&] {
    mutex_.AssertHeld();
    return stream_ >= stream && last_ended_frame_ >= number;
  };
  if (!frame_ended_.WaitFor(mutex_, 1min, has_ended)) return false;
  lock.unlock();
  return WaitUntilIdle();
}

void SensorModel::PowerOff() {
  holding_ = streaming_ = false;
  held_writes_.clear();
  readout_end_ = {};
}

void SensorModel::Reset() {
  PowerOff();
  host().bank(0).Clear();
}

uint32_t SensorModel::ReadRegister(int block, uint32_t offset) {
  const SensorRegisters& at = module_.spec().registers;
  if (offset == at.sensor_id) return at.id >> 8;
  if (offset == at.sensor_id + 1) return at.id & 0xFF;
  if (offset == at.temperature) {
    return std::lround(std::clamp<float>(platform::SimProperty("sensor_celsius", 30), INT8_MIN, INT8_MAX)) & 0xFF;
  }
  if (offset != at.frame_count) return DeviceModel::ReadRegister(block, offset);
  return streaming_ || host().machine().pacer().Now() < readout_end_ ? frame_count_ % kIdleFrameCount : kIdleFrameCount;
}

void SensorModel::WriteRegister(int /*block*/, uint32_t offset, uint32_t value) {
  value &= 0xFF;
  if (offset != module_.spec().registers.group_hold) {
    if (!holding_) return Apply(offset, value);
    held_writes_.emplace_back(offset, value);
    return;
  }
  Apply(offset, value);
  holding_ = value != 0;
  if (holding_) return;
  for (const auto& [held_offset, held_value] : std::exchange(held_writes_, {})) Apply(held_offset, held_value);
}

void SensorModel::Apply(uint32_t offset, uint32_t value) {
  host().bank(0).Set(offset, value);
  if (offset != module_.spec().registers.mode_select) return;
  if (value == 0) {
    streaming_ = false;
  } else if (!streaming_) {
    StartStreaming();
  }
}

void SensorModel::StartStreaming() {
  const std::optional<FrameSettings> settings = ReadSettings();
  if (!settings) return;
  streaming_ = true;
  start_withheld_ = false;
  ++stream_;
  frame_count_ = last_ended_frame_ = 0;
  overdue_start_.reset();
  next_frame_ = *settings;
  const Nanoseconds idle_from = std::max(host().machine().pacer().BeginStream(), readout_end_);
  ScheduleFrame(stream_, idle_from + settings->exposure_time + 1ms);
}

void SensorModel::ScheduleFrame(uint64_t stream, Nanoseconds due) {
  host().machine().pacer().RunAt(due, [=, this] { StartFrame(stream, due); });
}

bool SensorModel::MayStartFrame(uint64_t stream) {
  if (!streaming_ || stream != stream_) return false;
  start_withheld_ = last_allowed_frame_ && frame_count_ >= *last_allowed_frame_;
  return !start_withheld_;
}

void SensorModel::StartFrame(uint64_t stream, Nanoseconds due) {
  Pacer& pacer = host().machine().pacer();
  platform::MutexLock lock(mutex_);
  if (!MayStartFrame(stream)) return;
  // However long the blocks take over a frame, the next one waits for them.
  if (has_frame_in_work_) return void(overdue_start_ = due);
  const Nanoseconds frame_time = next_frame_.frame_time;
  lock.unlock();
  const Nanoseconds paced_start = pacer.HoldFrameStart(this, due, frame_time);
  lock.lock();
  if (!MayStartFrame(stream)) return;
  const FrameSettings frame = TakeNextFrame();
  has_frame_in_work_ = true;
  // The next frame's exposure begins after this one's readout has.
  const Nanoseconds next_due = paced_start + std::max(frame.frame_time, next_frame_.exposure_time);
  const uint32_t number = ++frame_count_;
  const Nanoseconds paced_end = readout_end_ = paced_start + frame.readout_time;
  lock.unlock();

  // When the frame's start is reported, not when it was due: a busy workstation is late, and who steadies the picture
  // must be told when it was taken.
  const Nanoseconds start = BootTime();
  auto& csi = host().machine().model<CsiModel>("csi");
  if (module_.spec().vsync_id != 0) ReportVsync(module_.spec().vsync_id, number, start);
  const auto passage = csi.StartFrame(link_, start, [=, this] { return Capture(frame, number, start); });
  pacer.RunAt(paced_end, [=, this, &pacer] {
    pacer.Hold();
    if (frame.frames_per_request == 1) {
      ScheduleFrame(stream, next_due);
    } else {
      LeaveOutFrames(stream, frame, paced_start);
    }
    const auto end = [=, this] { EndFrame(stream, number); };
    passage != nullptr ? passage->EndReadout(end) : end();
  });
}

// Those after the frame that began at the paced time `start`. The last of them takes up the settings of the next frame
// that is sent.
void SensorModel::LeaveOutFrames(uint64_t stream, const FrameSettings& settings, Nanoseconds start) {
  const Nanoseconds frame_time = settings.frame_time;
  const Nanoseconds last_start = start + frame_time * (settings.frames_per_request - 1);
  host().machine().pacer().RunAt(last_start, [=, this] {
    platform::MutexLock lock(mutex_);
    if (stream != stream_) return;
    next_frame_ = ReadSettings().value_or(next_frame_);
    const Nanoseconds next_due = last_start + std::max(frame_time, next_frame_.exposure_time);
    lock.unlock();
    ScheduleFrame(stream, next_due);
  });
}

SensorModel::FrameSettings SensorModel::TakeNextFrame() {
  FrameSettings frame = std::exchange(next_frame_, ReadSettings().value_or(next_frame_));
  const CameraModuleSpec& spec = module_.spec();
  frame.optics = {.focal_length_pixels = spec.FocalLengthInPixels() * frame.window.magnification / spec.magnification,
                  .black_levels = spec.black_levels,
                  .has_phase_detection = spec.phase_detection != PhaseDetection::kNone,
                  .measures_phase = spec.phase_detection == PhaseDetection::kSparse,
                  .lens = module_.lens(),
                  .flash_milliamps = spec.faces_rear ? host().machine().flash_milliamps() : 0};
  return frame;
}

void SensorModel::EndFrame(uint64_t stream, uint32_t number) {
  const platform::MutexLock lock(mutex_);
  frame_ended_.SignalAll();
  if (stream == stream_) last_ended_frame_ = number;
  has_frame_in_work_ = false;
  if (const auto due = std::exchange(overdue_start_, std::nullopt)) ScheduleFrame(stream_, *due);
}

RawFramePtr SensorModel::Capture(const FrameSettings& settings, uint32_t number, Nanoseconds start) {
  if (settings.test_pattern != 0) return DrawTestPattern(settings, number, start);
  SceneOptions options = SceneOptions::FromProperties(host().machine().options());
  if (!scene_ || scene_->options() != options) scene_.emplace(host().machine().options(), std::move(options));
  return scene_->Capture(settings.window, settings.exposure, number, start, start + settings.readout_time,
                         settings.optics);
}

}  // namespace imaging_driver
