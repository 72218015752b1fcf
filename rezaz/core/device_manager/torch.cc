/*
 * Drives one flash controller as a torch and keeps its current in step with the lens cover state.
 * TurnOn powers the flash, lights it and starts a thread that calls Light again at intervals;
 * TurnOff darkens it, wakes that thread and waits for its end. Light reads the cover state,
 * derives the level, applies it, records it and starts ranging if that can matter. torch_mutex_
 * guards the light's state, while switch_mutex_, taken first, keeps a whole switch from
 * overlapping another. The status told to observers is kept apart from the light itself.
 */
#include "rezaz/core/device_manager/torch.h"

#include <chrono>
#include <ctime>
#include <map>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

using rezaz_api::TorchMode;

// After switching on, the light is set again at 1.5 s, 2.0 s, 2.5 s and so on.
constexpr auto kFirstKeepAliveDelay = std::chrono::milliseconds(1500);
constexpr auto kKeepAlivePeriod = std::chrono::milliseconds(500);
constexpr size_t kMaxHistorySize = 100;

std::string FormatLocalTime() {
  const std::time_t now = std::time(nullptr);
  std::tm local;
  char text[32];
  // strftime returns 0 if the text does not fit; this format needs 19 characters and the
  // terminator.
  if (localtime_r(&now, &local) != nullptr && std::strftime(text, sizeof(text), "%F %H:%M:%S", &local) != 0)
    return text;
  LOG(WARNING) << "Failed to format timestamp";
  return "Error";
}

// The steps run in their order, whatever their results.
Status FirstError(std::initializer_list<Status> steps) {
  for (const Status& status : steps) RETURN_IF_ERROR(status);
  return OkStatus();
}

}  // namespace

// The map holds weak pointers, so it does not keep a torch alive once its last camera is gone. A
// living Torch owns its controller, so the address used as key cannot be reused meanwhile. The
// ranging controller and default level of the first caller hold for later ones.
std::shared_ptr<Torch> Torch::Of(std::shared_ptr<FlashController> flash, std::shared_ptr<TofController> tof,
                                 uint32_t default_level) {
  static Mutex mutex;
  static std::map<const FlashController*, std::weak_ptr<Torch>> torches;
  MutexLock lock(mutex);
  std::erase_if(torches, [](const auto& entry) { return entry.second.expired(); });
  std::weak_ptr<Torch>& known = torches[flash.get()];
  std::shared_ptr<Torch> torch = known.lock();
  if (torch == nullptr) known = torch = std::make_shared<Torch>(std::move(flash), std::move(tof), default_level);
  return torch;
}

// status_ must look at flash_controller_, since the argument flash is already moved from.
Torch::Torch(std::shared_ptr<FlashController> flash, std::shared_ptr<TofController> tof, uint32_t default_level)
    : flash_controller_(std::move(flash)),
      tof_controller_(std::move(tof)),
      default_torch_strength_level_(default_level),
      status_(flash_controller_ != nullptr ? RezazTorchModeStatus::kAvailableOff : RezazTorchModeStatus::kNotAvailable),
      torch_strength_level_(default_level) {}

Torch::~Torch() {
  // The keep-alive thread uses this object, so it must have ended before the members go.
  if (const Status status = TurnOff(); !status.ok()) LOG(WARNING) << "Failed to switch the torch off: " << status;
}

Status Torch::SetStatus(RezazTorchModeStatus status) {
  // Without a flash the status stays kNotAvailable for good, and a repeated status is not
  // announced.
  if (flash_controller_ == nullptr || status == status_) return OkStatus();
  // An observer must not add or remove observers from its callback, as that needs this lock
  // exclusively.
  ReaderLock lock(observers_mutex_);
  for (TorchStatusObserver* const observer : observers_) {
    const int32_t result = observer->OnTorchStatusChanged(status);
    if (result == 0) continue;
    return InternalErrorBuilder() << "torch_status_observer_->OnTorchStatusChanged(" << EnumToValue(status)
                                  << ") failed!, ret: " << result;
  }
  // Set only after all have accepted, so after a failure the same status can be sent again.
  status_ = status;
  return OkStatus();
}

void Torch::AddObserver(TorchStatusObserver* observer) {
  MutexLock lock(observers_mutex_);
  observers_.push_back(observer);
}

void Torch::RemoveObserver(TorchStatusObserver* observer) {
  MutexLock lock(observers_mutex_);
  std::erase(observers_, observer);
}

Status Torch::TurnOn(std::optional<uint32_t> level) {
  MutexLock switch_lock(switch_mutex_);
  MutexLock lock(torch_mutex_);
  torch_strength_level_ = level.value_or(torch_strength_level_);
  // Already lit: only the level changes, and the running thread goes on with it.
  if (is_lit_) return Light();

  RETURN_IF_ERROR(flash_controller_->PowerUp());
  // Light can fail after the current is applied, for instance when ranging does not start, so
  // everything is undone.
  if (const Status status = Light(); !status.ok()) return FirstError({status, Extinguish()});
  is_lit_ = true;
  // The new thread first waits for torch_mutex_, which is held until this method returns.
  torch_keep_alive_future_ = std::async(std::launch::async, &Torch::KeepAlive, this);
  return OkStatus();
}

Status Torch::TurnOff() {
  MutexLock switch_lock(switch_mutex_);
  Status status;
  {
    MutexLock lock(torch_mutex_);
    // A torch that is already dark has no thread to wait for, and its flash is left alone.
    if (!std::exchange(is_lit_, false)) return OkStatus();
    torch_condition_.Signal();
    status = Extinguish();
  }
  // Waits without torch_mutex_, which the thread needs to wake and return; holding it here would
  // deadlock. switch_mutex_ is still held, so no TurnOn can replace the future meanwhile.
  if (const Status kept = torch_keep_alive_future_.get(); !kept.ok())
    LOG(WARNING) << "Torch keep-alive failed: " << kept;
  return status;
}

Status Torch::KeepAlive() {
  const auto is_dark = [this] {
    torch_mutex_.AssertHeld();
    return !is_lit_;
  };
  MutexLock lock(torch_mutex_);
  // The wait releases the mutex, so switches and level reads get through between rounds. It ends
  // the loop as soon as is_lit_ is false; an error from Light ends it too and stays in the future
  // until TurnOff.
  for (auto delay = kFirstKeepAliveDelay; !torch_condition_.WaitFor(torch_mutex_, delay, is_dark);
       delay = kKeepAlivePeriod) {
    RETURN_IF_ERROR(Light());
  }
  return OkStatus();
}

Status Torch::Light() {
  const rezaz_api::FlashDeviceSpec& spec = flash_controller_->GetDeviceSpec();
  // On the first call ranging has not started, so there is no state and no covered limit. Later
  // calls have one, and until results arrive it is unknown, which limits the current as a cover
  // would.
  const std::optional<LensCoveredState> lens_state = SenseLensCover();
  ASSIGN_OR_RETURN(const uint32_t level, CalculateFlashlightLevel(spec, torch_strength_level_, lens_state));
  const std::vector<float> currents = spec.TorchCurrentsFromFlashLevel(level);
  RETURN_IF_ERROR(
      flash_controller_->Apply({.mode = FlashControlMode::kTorch, .currents = currents, .is_torch_control = true}));
  Record(TorchMode::kOn, currents.empty() ? 0 : currents.front(), lens_state);

  // With equal limits the cover state could not change the current, so the sensor is left off.
  const bool cover_matters = spec.torch_current_limit != spec.covered_lens_torch_current_limit;
  if (tof_controller_ == nullptr || lens_cover_ranging_context_ != nullptr || !cover_matters) return OkStatus();
  return StartLensCoverDetection();
}

Status Torch::Extinguish() {
  // The next TurnOn without a level thus starts from the default again.
  torch_strength_level_ = default_torch_strength_level_;
  if (!torch_history_.empty()) Record(TorchMode::kOff, 0, std::nullopt);  // else it never was on
  return FirstError(
      {flash_controller_->Apply({.mode = FlashControlMode::kOff, .currents = {}, .is_torch_control = true}),
       flash_controller_->PowerDown(), StopLensCoverDetection()});
}

std::optional<LensCoveredState> Torch::SenseLensCover() {
  if (lens_cover_ranging_context_ == nullptr) return std::nullopt;
  const LensCoveredState state = ClassifyLensCoveredState(lens_cover_ranging_context_->GetRangingResults().get());
  // Logs changes only, not each round of the thread.
  if (std::exchange(lens_covered_state_, state) != state)
    LOG(INFO) << "LensCoveredState: " << LensCoveredStateToString(state);
  return state;
}

// Each failure undoes the steps already taken, in reverse. The context is stored only at the end,
// so a non-null one means that the sensor is powered and initialised, which StopLensCoverDetection
// relies on.
Status Torch::StartLensCoverDetection() {
  RETURN_IF_ERROR(tof_controller_->PowerUp());
  if (const Status status = tof_controller_->Initialize(); !status.ok())
    return FirstError({status, tof_controller_->PowerDown()});
  StatusOr<std::shared_ptr<TofContext>> context = tof_controller_->AcquireContext({});
  if (!context.ok())
    return FirstError({context.status(), tof_controller_->Uninitialize(), tof_controller_->PowerDown()});
  lens_cover_ranging_context_ = *std::move(context);
  return OkStatus();
}

Status Torch::StopLensCoverDetection() {
  if (lens_cover_ranging_context_ == nullptr) return OkStatus();
  lens_cover_ranging_context_.reset();
  lens_covered_state_ = LensCoveredState::kUnknown;
  return FirstError({tof_controller_->Uninitialize(), tof_controller_->PowerDown()});
}

// Repeats are dropped, or the thread would fill the history in under a minute. A steady torch
// leaves one entry without a cover state and, once ranging runs, one for each change of state or
// current.
void Torch::Record(TorchMode mode, float current, std::optional<LensCoveredState> lens_covered_state) {
  if (!torch_history_.empty()) {
    const TorchHistoryEntry& newest = torch_history_.back();
    if (newest.mode == mode && newest.current == current && newest.lens_covered_state == lens_covered_state) return;
  }
  torch_history_.push_back({FormatLocalTime(), mode, current, lens_covered_state});
  if (torch_history_.size() > kMaxHistorySize) torch_history_.pop_front();
}

// Gives the level asked for, not the one Light may have lowered it to.
uint32_t Torch::GetStrengthLevel() const {
  MutexLock lock(torch_mutex_);
  return torch_strength_level_;
}

void Torch::DumpHistory(std::ostream& out) const {
  MutexLock lock(torch_mutex_);
  out << "Torch history:\n";
  if (torch_history_.empty()) out << "  <empty>\n";
  for (const TorchHistoryEntry& entry : torch_history_) {
    out << "  Timestamp: " << entry.timestamp << ", Mode: " << ToString(entry.mode);
    if (entry.mode == TorchMode::kOn) {
      out << ", Current(mA): " << entry.current << ", LensCoveredState: "
          << LensCoveredStateToString(entry.lens_covered_state.value_or(LensCoveredState::kUnknown));
    }
    out << "\n";
  }
}

}  // namespace rezaz
