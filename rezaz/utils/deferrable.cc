#include "rezaz/utils/deferrable.h"

#include <algorithm>

#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

DeferrableFunction::DeferrableFunction(const std::vector<DeferrableBase*>& sources) {
  for (DeferrableBase* source : sources) sources_.push_back({source, ""});
}

void DeferrableFunction::Register() {
  bool broken = false;
  for (const Source& source : sources_) {
    broken = broken || source.pending->broken_;
    if (!source.pending->HasValue()) source.pending->listeners_.push_back(weak_from_this());
  }
  OnSourceResolved(broken);
}

void DeferrableFunction::OnSourceResolved(bool broken) {
  if (target_ == nullptr) return;
  if (broken) return std::exchange(target_, nullptr)->Break();

  bool complete = true;
  for (size_t i = 0; i < sources_.size(); ++i) {
    Source& source = sources_[i];
    if (source.pending == nullptr) continue;
    // A source that is being destroyed breaks the target next; it must not be asked for its value.
    if (source.pending->broken_ || !source.pending->HasValue()) {
      complete = false;
      continue;
    }
    TakeValue(i, *source.pending);
    source = {nullptr, source.pending->ToString()};
  }
  if (complete) Resolve(*std::exchange(target_, nullptr));
}

bool DeferrableFunction::DependsOn(const DeferrableBase& deferrable) const {
  return std::any_of(sources_.begin(), sources_.end(), [&](const Source& source) {
    if (source.pending == nullptr) return false;
    const DeferrableFunction* const function = source.pending->function_.get();
    return source.pending == &deferrable || (function != nullptr && function->DependsOn(deferrable));
  });
}

void DeferrableFunction::ReplaceSource(const DeferrableBase& old_source, DeferrableBase& new_source) {
  for (Source& source : sources_) {
    if (source.pending == &old_source) source.pending = &new_source;
  }
}

std::string DeferrableFunction::Describe() const {
  std::vector<std::string> texts;
  for (const Source& source : sources_) {
    texts.push_back(source.pending != nullptr ? source.pending->ToString() : source.text);
  }
  return StrJoin(texts, ", ");
}

DeferrableBase::DeferrableBase(DeferrableBase&& other) noexcept
    : name_(std::move(other.name_)),
      listeners_(std::move(other.listeners_)),
      function_(std::move(other.function_)),
      broken_(other.broken_) {
  if (function_ != nullptr) function_->target_ = this;
  for (const std::weak_ptr<DeferrableFunction>& weak_listener : listeners_) {
    if (const auto listener = weak_listener.lock()) listener->ReplaceSource(other, *this);
  }
}

DeferrableBase::~DeferrableBase() { Break(); }

std::string DeferrableBase::ToString() const {
  if (HasValue()) return StrCat(name_, " = ", ValueToString());
  if (function_ != nullptr) return StrCat(name_, " = F(", function_->Describe(), ")");
  return StrCat(name_, broken_ ? " = F(<broken>)" : " = <?>");
}

std::string DeferrableBase::BytesToString(std::span<const std::byte> bytes) {
  constexpr size_t kMaxBytesShown = 32;
  const size_t count = std::min(bytes.size(), kMaxBytesShown);
  std::string text = "<";
  for (size_t i = 0; i < count; ++i) {
    if (i > 0) text += ' ';
    text += fmt::format("{:02X}", std::to_integer<int>(bytes[i]));
  }
  return text + (bytes.size() > count ? "...>" : ">");
}

void DeferrableBase::CheckNotAssigned() const {
  CHECK(!IsAssigned()) << "Detected reassignment of deferrable " << name_ << ", which is not allowed";
}

void DeferrableBase::CheckHasValue() const {
  if (HasValue()) return;
  if (function_ == nullptr) LOG(FATAL) << "Deferrable value " << name_ << " was never set";
  LOG(FATAL) << "Unresolved deferrable value " << ToString();
}

void DeferrableBase::SetFunction(std::shared_ptr<DeferrableFunction> function) {
  CheckNotAssigned();
  CHECK(!function->DependsOn(*this)) << "Deferrable value " << name_ << " would depend on itself";
  function->target_ = this;
  function_ = function;  // a copy: resolving lets go of function_, which may happen within Register
  function->Register();
}

void DeferrableBase::NotifyListeners() {
  function_.reset();
  for (const std::weak_ptr<DeferrableFunction>& weak_listener : std::exchange(listeners_, {})) {
    if (const auto listener = weak_listener.lock()) listener->OnSourceResolved(broken_);
  }
}

void DeferrableBase::Break() {
  broken_ = true;
  NotifyListeners();
}

}  // namespace rezaz
