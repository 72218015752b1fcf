/*
 * Turns logical focus positions into driver codes, shifted by a temperature offset, and keeps
 * power, standby and sensor streaming in step. A move goes through DriveAndRecord, Drive and
 * ConvertFocusRequest to the driver, either at once from SetFocus or step by step from the
 * bracketer. UpdateTemperature renews the offset and drives a resting lens again to its last
 * target. `power_mutex_` guards the reference count, the standby mode and the streaming flag;
 * `mutex_` guards targets, recorded moves, the offset and streaming times. Where both are held,
 * `power_mutex_` is taken first.
 */
#include "rezaz/controllers/actuator/generic_actuator_controller.h"

#include <algorithm>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

constexpr Property<bool> kEnableLtc{"persist.vendor.camera.debug.actuator.enable_ltc", true,
                                    "false: the lens is not compensated for temperature"};
constexpr Property<bool> kLtcDebug{"persist.vendor.camera.af.ltc_debug_enable", false,
                                   "logs each change of the lens's temperature compensation"};
constexpr Property<bool> kTeleUsesCoil{"persist.vendor.camera.debug.actuator.tele.ltc_use_vcm_temperature", true,
                                       "a tele lens is compensated by its coil's temperature, not its sensor's"};
constexpr Property<bool> kBracketing{"vendor.camera.debug.enable_bracket_lens_position", true,
                                     "at high speed the lens moves a step with each frame"};

constexpr size_t kRememberedMoves = 20;
constexpr Duration kStreamOnDelay = Milliseconds(150);
constexpr Duration kRestBeforeReapplying = Seconds(1);
constexpr double kFacingGravity = 8;  // m/s² along the lens
// This table and the next are indexed by the number of an LtcMode and a LensFacing, so their order
// must follow the enumerators.
constexpr std::string_view kLtcModeNames[] = {"none", "firmware", "software"};
constexpr std::string_view kFacingNames[] = {"Undetermined", "Down", "Up"};

// Settles the compensation mode once, at construction. Afterwards kSoftware implies an
// `ltc_controller`, which later code dereferences without a check. The property is applied first,
// so switching compensation off also avoids the fatal check on firmware support.
ActuatorControllerOptions Resolve(ActuatorControllerOptions options, const ActuatorDriver& driver) {
  CHECK(options.motion_sensor_controller != nullptr);
  if (!kEnableLtc.Get()) options.ltc_mode = LtcMode::kNone;
  CHECK(options.ltc_mode != LtcMode::kFirmware || driver.SupportFirmwareLtc());
  if (options.ltc_mode == LtcMode::kSoftware && options.ltc_controller == nullptr) {
    LOG(WARNING) << driver.GetName() << " failed to enable software LTC since LTC controller is nullptr";
    options.ltc_mode = LtcMode::kNone;
  }
  return options;
}

// Judges by the z of the last gravity sample: -9.8 gives kUp, 9.8 gives kDown, and 5 is
// undetermined. Without a sample z counts as 0, which is undetermined too.
LensFacing FindFacing(GravityContext& gravity) {
  const auto packet = gravity.GetLastSamplePacket(1);
  const double along_lens = packet != nullptr && !packet->empty() ? packet->samples().back().z : 0;
  if (along_lens <= -kFacingGravity) return LensFacing::kUp;
  return along_lens >= kFacingGravity ? LensFacing::kDown : LensFacing::kUndetermined;
}

bool IsRearTele(const CameraId& camera) {
  const ModuleSpec& module = camera.GetModuleSpec();
  return module.position == CameraPosition::kRear && module.lens_type == LensType::kTele;
}

}  // namespace

// One reference on the power. Destroying it gives the reference back, with the choice about
// deferring that was made at PowerUp.
class GenericActuatorController::Handle : public ActuatorPowerHandle {
 public:
  Handle(GenericActuatorController& controller, bool defer) : controller_(controller), defer_(defer) {}
  ~Handle() override { controller_.ReleasePower(defer_); }

 private:
  GenericActuatorController& controller_;
  const bool defer_;
};

// `name_` and `options_` read the driver before it is moved into `driver_`, and `positions_` and
// `bracketer_` use `name_`; the order in which the members are declared must keep this so. The
// properties read here hold for the controller's lifetime, while the one for debug logs is read
// again at each power-up.
GenericActuatorController::GenericActuatorController(std::unique_ptr<ActuatorDriver> driver,
                                                     ActuatorControllerOptions options)
    : name_(driver->GetName()),
      options_(Resolve(std::move(options), *driver)),
      bracketing_enabled_(kBracketing.Get()),
      tele_ltc_uses_coil_(kTeleUsesCoil.Get()),
      positions_(name_, options_.alignment_interval),
      driver_(std::move(driver)),
      bracketer_(name_, [this](uint32_t camera, float position) { return DriveAndRecord(camera, position); }) {
  driver_->RegisterSamplingCallbacks(positions_.callbacks());
}

StatusOr<std::unique_ptr<ActuatorPowerHandle>> GenericActuatorController::PowerUp(bool defer_power_down) {
  MutexLock lock(power_mutex_);
  // After a deferred release the count is 0 with the driver still on, and PowerUpDriver then runs
  // again.
  if (power_ref_count_ == 0) {
    if (const Status status = PowerUpDriver(); !status.ok()) {
      // Undoes a start that got partway. The first error is the one returned, and the count stays
      // 0, so the next call tries again.
      PowerDownDriver().IgnoreError();
      return Annotate(status, name_);
    }
  }
  ++power_ref_count_;
  return std::make_unique<Handle>(*this, defer_power_down && options_.allow_deferred_power_down);
}

// Needs `power_mutex_` held, as does PowerDownDriver.
Status GenericActuatorController::PowerUpDriver() {
  const PerfTrace trace(0, [&] { return "Actuator Controller: Power Up " + name_; });
  ltc_debug_ = kLtcDebug.Get();
  RETURN_IF_ERROR(driver_->PowerUp());
  if (driver_->SupportFirmwareLtc()) {
    // Sent as false in the other modes too, else the firmware might shift the lens on top of the
    // software's offset.
    RETURN_IF_ERROR(driver_->EnableFirmwareLtc(options_.ltc_mode == LtcMode::kFirmware));
  }
  if (driver_->GetStandbyKind() == ActuatorStandbyKind::kNeedsFacing) {
    // Fetched just for drivers whose standby depends on the facing; EnterStandbyIfDue tells them
    // by `gravity_` not being null.
    ASSIGN_OR_RETURN(gravity_, options_.motion_sensor_controller->GetGravityContext());
  }
  // Set last, because ReadPosition looks at it without `power_mutex_` and must not reach a driver
  // that is still starting.
  powered_ = true;
  LOG(INFO) << "AF LTC: " << name_ << " is enabled with " << kLtcModeNames[static_cast<size_t>(options_.ltc_mode)]
            << " LTC";
  return OkStatus();
}

Status GenericActuatorController::PowerDownDriver() {
  const PerfTrace trace(0, [&] { return "Actuator Controller: Power Down " + name_; });
  powered_ = false;
  // Forgets a standby request, so that a later stream stop does not act on it.
  power_mode_ = PowerMode::kUndefined;
  gravity_.reset();
  {
    MutexLock lock(mutex_);
    if (options_.ltc_controller != nullptr) options_.ltc_controller->Reset();
    // Until the next SetFocus, BracketLensPosition is Unavailable and a new temperature moves
    // nothing. The recorded moves and the streamed time survive. All this is cleared even when the
    // driver then fails to power down.
    last_target_.reset();
    applied_ltc_offset_.reset();
  }
  return driver_->PowerDown();
}

void GenericActuatorController::ReleasePower(bool defer_power_down) {
  MutexLock lock(power_mutex_);
  // The count falls before deferral is considered, so the last handle to go decides: of two
  // handles, the first takes the count from 2 to 1 and returns, and the second powers down unless
  // it was made with deferral.
  if (--power_ref_count_ > 0 || defer_power_down) return;
  if (const Status status = PowerDownDriver(); !status.ok())
    LOG(WARNING) << name_ << " failed to power down, " << status;
}

// While a handle is out this is OK and changes nothing. A count of 0 covers a deferred release as
// well as a driver that is already off, and PowerDownDriver runs for both.
Status GenericActuatorController::PowerDownIfIdle() {
  MutexLock lock(power_mutex_);
  return power_ref_count_ == 0 ? PowerDownDriver() : OkStatus();
}

void GenericActuatorController::NotifyCaptureSessionClose(const CameraId&) {
  if (const Status status = PowerDownIfIdle(); !status.ok()) {
    LOG(WARNING) << name_ << " failed to check and power down driver, " << status;
  }
}

Status GenericActuatorController::UpdatePowerMode(PowerMode mode) {
  if (mode == PowerMode::kUndefined) return OkStatus();
  if (static_cast<uint32_t>(mode) > static_cast<uint32_t>(PowerMode::kStandby)) {
    return UnknownErrorBuilder() << "Unsupported power mode " << static_cast<uint32_t>(mode);
  }
  MutexLock lock(power_mutex_);
  // Stored before acting: a standby requested while the sensor streams does nothing yet, and
  // OnStreamOff finds it here later.
  power_mode_ = mode;
  return mode == PowerMode::kStandby ? EnterStandbyIfDue() : driver_->UpdatePowerMode(/*standby=*/false, std::nullopt);
}

// Called with `power_mutex_` held, from both events that can make standby due: the request and the
// sensor's stop. Whichever comes first returns OK without effect, and the second one does the
// work.
Status GenericActuatorController::EnterStandbyIfDue() {
  if (power_mode_ != PowerMode::kStandby || streaming_) return OkStatus();
  if (gravity_ == nullptr) return driver_->UpdatePowerMode(/*standby=*/true, std::nullopt);
  const LensFacing facing = FindFacing(*gravity_);
  LOG(INFO) << name_ << " enters standby with lens facing to " << kFacingNames[static_cast<size_t>(facing)];
  return driver_->UpdatePowerMode(/*standby=*/true, facing);
}

// Needs a controller already owned by a shared_ptr, since weak_from_this is empty before that;
// this is why it cannot be part of the constructor. The weak pointer does not by itself keep the
// controller alive.
void GenericActuatorController::RegisterSensorObservers(MultiSensorController& sensor_controller,
                                                        const CameraId& camera) {
  using enum SensorEvent;
  sensor_events_.Subscribe(sensor_controller, camera,
                           {kStreamStarting, kStreamStopped, kSettingMode, kModeSet, kPoweredUp, kPoweredDown},
                           weak_from_this(), &GenericActuatorController::OnSensorEvent);
}

void GenericActuatorController::OnSensorEvent(SensorEvent event) {
  if (event == SensorEvent::kStreamStarting) return OnStreamOn();
  if (event == SensorEvent::kStreamStopped) return OnStreamOff();
  driver_->NotifySensorEvent(event);
}

void GenericActuatorController::OnStreamOn() {
  // The exchange uses the request up, so one call of SetSensorStreamOnDelay delays one start.
  if (delay_next_stream_on_.exchange(false)) {
    LOG(INFO) << name_ << " delay sensor steam on for " << kStreamOnDelay;
    // Sleeps before taking either lock, so that SetFocus, which needs `mutex_`, can still move the
    // lens meanwhile.
    SleepFor(kStreamOnDelay);
  }
  MutexLock power_lock(power_mutex_);
  streaming_ = true;
  if (powered_ && driver_->GetStandbyKind() != ActuatorStandbyKind::kNone) {
    // Wakes the driver but leaves `power_mode_` at kStandby if it was, so the next stop returns to
    // standby without a new request.
    if (const Status status = driver_->UpdatePowerMode(/*standby=*/false, std::nullopt); !status.ok()) {
      LOG(WARNING) << name_ << " Failed to UpdatePowerMode to normal, " << status;
    }
  }
  MutexLock lock(mutex_);
  if (streaming_since_ns_) LOG(INFO) << "Sensor stream time reset without off event.";
  // When a start follows a start, the time since the earlier one is lost, except for what
  // UpdateLtcOffset has already added to `streamed_before_`.
  streaming_since_ns_ = GetCurrentBootTimeNanos();
}

void GenericActuatorController::OnStreamOff() {
  MutexLock power_lock(power_mutex_);
  // Must precede EnterStandbyIfDue, which does nothing while this is true. Standby is handled
  // before the time check below, so a stop without a start enters it as well.
  streaming_ = false;
  if (powered_ && driver_->GetStandbyKind() != ActuatorStandbyKind::kNone) {
    if (const Status status = EnterStandbyIfDue(); !status.ok()) {
      LOG(WARNING) << name_ << " Failed to UpdatePowerMode to standby, " << status;
    }
  }
  MutexLock lock(mutex_);
  if (!streaming_since_ns_) {
    LOG(INFO) << "Sensor stream time stopped without on event.";
    return;
  }
  // Adds the stretch that ends now and clears its start, so that a second stop cannot count it
  // twice.
  streamed_before_ += Nanoseconds(GetCurrentBootTimeNanos() - *std::exchange(streaming_since_ns_, std::nullopt));
}

void GenericActuatorController::SetAfMode(std::optional<uint8_t> af_mode) {
  MutexLock lock(mutex_);
  af_mode_ = af_mode;
}

void GenericActuatorController::SetSensorStreamOnDelay(const CameraId& camera, const std::set<CameraId>& configured) {
  if (!options_.allow_stream_on_delay || !IsRearTele(camera)) return;
  // Looks at the kind of the one configured camera and does not compare it with `camera`.
  if (configured.size() != 1 || !IsRearTele(*configured.begin())) return;
  MutexLock lock(mutex_);
  // A mode that was never set differs from both constants and so asks for no delay.
  if (af_mode_ != ANDROID_CONTROL_AF_MODE_OFF && af_mode_ != ANDROID_CONTROL_AF_MODE_AUTO) return;
  delay_next_stream_on_ = true;
  LOG(INFO) << name_ << " set " << kStreamOnDelay << " as sensor stream on delay";
}

StatusOr<ActuatorInfo> GenericActuatorController::GetActuatorInfo(const ActuatorConfiguration& configuration) {
  if (options_.converter == nullptr) return ActuatorInfo{.max_position = 324};
  return options_.converter->GetActuatorInfo(configuration);
}

Status GenericActuatorController::SetCalibration(const AutoFocusCalibration& calibration) {
  // Past construction, kSoftware guarantees the controller that is dereferenced here.
  const std::optional<float> golden =
      options_.ltc_mode == LtcMode::kSoftware ? options_.ltc_controller->GetGoldenAfSensitivity() : std::nullopt;
  if (golden) {
    CHECK(*golden != 0);
    // A sensitivity of 110 against a golden 1.0 gives 1.1, so a model offset of 20 becomes 22
    // codes. At 150 the ratio of 1.5 is refused and the previous one stays in use. The driver gets
    // the calibration either way.
    if (const float ratio = calibration.af_sensitivity / 100.0F / *golden; ratio > 0.8F && ratio < 1.2F) {
      LOG(INFO) << name_ << " applied LTC AF sensitivity ratio: " << ratio;
      MutexLock lock(mutex_);
      sensitivity_ratio_ = ratio;
    } else {
      LOG(WARNING) << name_ << " unexpected LTC AF sensitivity ratio: " << ratio
                   << ", won't adjust AF LTC offset values.";
    }
  }
  return driver_->SetCalibration(calibration);
}

Status GenericActuatorController::SetMargins(int32_t macro_margin, int32_t infinity_margin) {
  return driver_->SetMargins(macro_margin, infinity_margin);
}

// The converter works in uncompensated codes, so the offset is added to a code that comes out and
// subtracted from one that goes in. With an offset of 12, a position whose code is 300 yields 312,
// and a raw 312 is converted as 300, which leads back to the same position. Takes `mutex_` through
// GetAppliedLtcOffset, so a caller must not hold it.
StatusOr<RawFocusTarget> GenericActuatorController::ConvertFocusRequest(const FocusRequest& request) {
  if (options_.converter == nullptr) return InternalError("External actuator interface is nullptr");
  // Widened to 64 bits, so that adding or subtracting it cannot overflow before ClampToRange.
  const std::optional<int64_t> offset = GetAppliedLtcOffset();
  FocusRequest uncompensated = request;
  if (offset && request.unit == kFocusUnitRaw) {
    uncompensated.code = ClampToRange(request.code - *offset, "an overflow input DAC from LTC offset (clamped)");
  }
  ASSIGN_OR_RETURN(RawFocusTarget target, options_.converter->Convert(uncompensated));
  if (offset && request.unit != kFocusUnitRaw) {
    target.code = ClampToRange(target.code + *offset, "an overflow out put DAC from LTC offset (clamped)");
  }
  return target;
}

// Brings a code into the driver's range: 1030 in a range of 0 to 1023 becomes 1023. The move goes
// ahead at the limit, and the warning appears at most once a second.
int32_t GenericActuatorController::ClampToRange(int64_t code, std::string_view what) const {
  const rezaz_api::Range<int32_t> range = driver_->GetRawPositionRange();
  const int32_t clamped = std::clamp<int64_t>(code, range.min, range.max);
  if (clamped != code) {
    LOG_EVERY_N_SEC(WARNING, 1) << name_ << ": position (" << code << "), which is " << what
                                << (code < clamped ? ", is less than the minimum position range ("
                                                   : ", is greater than the maximum position range (")
                                << clamped << ")";
  }
  return clamped;
}

StatusOr<TargetPositionRecord> GenericActuatorController::Drive(uint32_t camera_number, float position) {
  const StatusOr<RawFocusTarget> target = ConvertFocusRequest({.camera_id = camera_number, .position = position});
  // A failed conversion, also for want of a converter, is not reported: the driver gets the
  // logical position instead, without the offset kept here.
  return target.ok() ? driver_->SetRawFocus(*target) : driver_->SetFocus(position);
}

// The move behind SetFocus and behind each step of the bracketer. It leaves `last_target_` to
// those who know the final target, as a step is just a point on the way.
Status GenericActuatorController::DriveAndRecord(uint32_t camera_number, float position) {
  // Done before locking, since the conversion takes `mutex_` itself. A failed move is not
  // recorded.
  ASSIGN_OR_RETURN(const TargetPositionRecord record, Drive(camera_number, position));
  MutexLock lock(mutex_);
  if (moves_.size() == kRememberedMoves) moves_.pop_front();
  moves_.push_back(record);
  return OkStatus();
}

void GenericActuatorController::RememberTarget(float position) {
  MutexLock lock(mutex_);
  last_target_ = {GetCurrentBootTimeNanos(), position};
}

Status GenericActuatorController::SetFocus(uint32_t camera_number, float position) {
  bracketer_.ClearBracketQueue();  // else the last step of an earlier move would take the lens back
  // A failure returns here, so the last target remains that of an earlier move.
  RETURN_IF_ERROR(DriveAndRecord(camera_number, position));
  RememberTarget(position);
  return OkStatus();
}

Status GenericActuatorController::BracketLensPosition(std::span<const float> positions, Duration batch_duration,
                                                      int32_t batch_size, uint32_t camera_number, float target) {
  if (!bracketing_enabled_) return UnavailableError("The enable bracket lens position feature is disabled by setprop");
  // Held until the new target is stored, so that two calls cannot start from the same last
  // position. The bracketer's steps take this mutex too, so Queue must not run one before it
  // returns.
  MutexLock lock(mutex_);
  if (!last_target_) return UnavailableError("No last set lens position available for bracket lens position");
  const float last = last_target_->target_position;
  // The lens is there already or on its way, so nothing is queued.
  if (target == last) return OkStatus();
  RETURN_IF_ERROR(bracketer_.Queue({camera_number, last, target, positions, batch_duration, batch_size}));
  // Stored once queued, before the lens arrives, so the next bracket starts where this one will
  // end. A refused queue leaves the old target.
  last_target_ = {GetCurrentBootTimeNanos(), target};
  return OkStatus();
}

std::vector<TargetPositionRecord> GenericActuatorController::GetRecentSetFocusRecords(int64_t until_ns,
                                                                                      int32_t max_count) {
  MutexLock lock(mutex_);
  // Steps back over moves later than `until_ns`. With moves at 10, 20 and 30, a limit of 25 and a
  // `max_count` of 5, the end lands after 20 and the count is clamped to 2, which returns 10 and
  // 20. A negative count returns none.
  auto end = moves_.end();
  while (until_ns != 0 && end != moves_.begin() && std::prev(end)->applied_time_ns > until_ns) --end;
  return {end - std::clamp<ptrdiff_t>(max_count, 0, end - moves_.begin()), end};
}

StatusOr<std::vector<TargetPositionRecord>> GenericActuatorController::GetSetFocusRecords(int64_t start_ns,
                                                                                          int64_t end_ns) {
  // Replaced before the comparison, else an open end of 0 would be refused as earlier than the
  // start.
  if (end_ns == 0) end_ns = GetCurrentBootTimeNanos();
  if (start_ns > end_ns) return InvalidArgumentError("start time is larger than end time");
  // Asking for as many as are remembered leaves the count without effect; the start is applied
  // next. Both ends are inclusive.
  std::vector<TargetPositionRecord> records = GetRecentSetFocusRecords(end_ns, kRememberedMoves);
  std::erase_if(records, [&](const TargetPositionRecord& record) { return record.applied_time_ns < start_ns; });
  return records;
}

std::optional<ActuatorSample> GenericActuatorController::ReadPosition() {
  if (!powered_) return std::nullopt;  // nobody moves the lens
  const StatusOr<ActuatorSample> sample = driver_->ReadPosition();
  // An empty result stands for a failed read as well as for a lens without power; the log tells
  // them apart.
  if (sample.ok()) return *sample;
  LOG_EVERY_N_SEC(WARNING, 5) << name_ << " read position failed: " << sample.status();
  return std::nullopt;
}

// Returns the packet at once and lets the callback fill it. The callback shares ownership, so the
// packet stays valid even if the caller drops it first.
StatusOr<std::shared_ptr<ActuatorReadoutPacket>> GenericActuatorController::QueryPositionSamples(int64_t start_ns,
                                                                                                 int64_t end_ns) {
  auto packet = std::make_shared<ActuatorReadoutPacket>();
  packet->fence = std::make_shared<SoftwareFence>();
  // Noted before the query: with sampling off, an empty result is expected and the fence signals
  // OK.
  const bool expects_samples = positions_.sampling_enabled();
  RETURN_IF_ERROR(positions_.Query(start_ns, end_ns, [packet, expects_samples](std::vector<ActuatorSample> samples) {
    const bool failed = expects_samples && samples.empty();
    packet->readout_samples = std::move(samples);
    // Signalled after the samples are stored, so that whoever waits on the fence finds them there.
    packet->fence->Signal(failed ? InternalError("Data sets empty") : OkStatus());
  }));
  return packet;
}

StatusOr<std::vector<ActuatorSample>> GenericActuatorController::FetchPositionSamples(int64_t start_ns,
                                                                                      int64_t end_ns) {
  return positions_.Fetch(start_ns, end_ns);
}

Status GenericActuatorController::UpdateTemperature(const CameraId& camera, float temperature) {
  if (options_.ltc_mode == LtcMode::kNone) return OkStatus();
  if (options_.ltc_mode == LtcMode::kFirmware) {
    // The firmware gets whole degrees, truncated: 36.7 is sent as 36.
    return driver_->UpdateFirmwareLtcTemperature(SaturatingCast<int32_t>(temperature));
  }
  if (tele_ltc_uses_coil_ && camera.GetModuleSpec().lens_type == LensType::kTele) {
    // Replaces the sensor's temperature by the coil's. If the coil cannot be read, the error is
    // returned and the offset stays.
    ASSIGN_OR_RETURN(temperature, driver_->GetTemperature());
  }
  ASSIGN_OR_RETURN(const bool changed, UpdateLtcOffset(temperature));
  // An unchanged offset moves nothing, which spares the lens a command for each temperature
  // reading.
  const std::optional<float> position = changed ? GetPositionToReapply() : std::nullopt;
  if (!position) return OkStatus();
  if (ltc_debug_) LOG(INFO) << "AF LTC: " << name_ << " triggered SetFocus with updated AF raw lens position offset";
  // Calls Drive directly, so this correction, which keeps the logical position, does not appear
  // among the recorded moves.
  RETURN_IF_ERROR(Drive(camera.GetVorivuCameraHalIdDeprecated(), *position).status());
  RememberTarget(*position);
  return OkStatus();
}

// Feeds the model in software mode and returns whether the offset in whole codes has changed. If
// the model fails, the old offset stays.
StatusOr<bool> GenericActuatorController::UpdateLtcOffset(float temperature) {
  MutexLock lock(mutex_);
  const int64_t now = GetCurrentBootTimeNanos();
  // The model takes no time back, also when a start follows on a start.
  if (streaming_since_ns_) streamed_before_ += Nanoseconds(now - *std::exchange(streaming_since_ns_, now));
  RETURN_IF_ERROR(options_.ltc_controller->UpdateTemperature(now, streamed_before_, temperature));
  // Scaled, then truncated toward zero: 15 at a ratio of 1.1 is 16.5 and becomes 16.
  const auto offset = SaturatingCast<int32_t>(sensitivity_ratio_ * options_.ltc_controller->GetLensPositionOffset());
  // After a power-up the old offset is empty, which differs from any number, so even a first
  // offset of 0 counts as a change.
  if (std::exchange(applied_ltc_offset_, offset) == offset) return false;
  if (ltc_debug_) {
    LOG(INFO) << "AF LTC: " << name_ << " updated AF raw lens position offset to: " << offset
              << ", CIS temperature: " << temperature;
  }
  return true;
}

// A lens that is being moved gets the new offset with its next move.
std::optional<float> GenericActuatorController::GetPositionToReapply() {
  MutexLock lock(mutex_);
  // Half a second after a SetFocus this returns nothing, but the offset is already stored and
  // ConvertFocusRequest adds it to the next move. For a bracketed move the second counts from its
  // queueing.
  if (!last_target_ || Nanoseconds(GetCurrentBootTimeNanos() - last_target_->applied_time_ns) < kRestBeforeReapplying) {
    return std::nullopt;
  }
  return last_target_->target_position;
}

std::optional<int32_t> GenericActuatorController::GetAppliedLtcOffset() {
  MutexLock lock(mutex_);
  return applied_ltc_offset_;
}

}  // namespace rezaz
