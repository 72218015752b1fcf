// Values that become known while a graph is built, after those who need them were made.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <sstream>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

namespace rezaz {

class DeferrableBase;

// Makes the value of one deferrable, its target, out of others, its sources, as soon as they all have one.
class DeferrableFunction : public std::enable_shared_from_this<DeferrableFunction> {
 public:
  virtual ~DeferrableFunction() = default;

  // Takes the values that are there, and listens to the sources that have none yet.
  void Register();
  void OnSourceResolved(bool broken);
  bool DependsOn(const DeferrableBase& deferrable) const;
  void ReplaceSource(const DeferrableBase& old_source, DeferrableBase& new_source);
  std::string Describe() const;

 protected:
  explicit DeferrableFunction(const std::vector<DeferrableBase*>& sources);

  // Copies the value of a source, which may move or end before the others have theirs.
  virtual void TakeValue(size_t index, const DeferrableBase& source) = 0;

  // Called once, when all values were taken.
  virtual void Resolve(DeferrableBase& target) = 0;

 private:
  friend class DeferrableBase;  // sets target_

  struct Source {
    DeferrableBase* pending;  // null once its value was taken
    std::string text;         // of the source at that time
  };

  std::vector<Source> sources_;
  DeferrableBase* target_ = nullptr;  // null once it was resolved or broken
};

// What deferrable values of all types have in common.
class DeferrableBase {
 public:
  // Without a value, what depends on this one is broken: it can never have a value either.
  virtual ~DeferrableBase();
  DeferrableBase& operator=(const DeferrableBase&) = delete;

  virtual bool HasValue() const = 0;

  // Whether it has a value, waits for one, or is broken.
  bool IsAssigned() const { return HasValue() || function_ != nullptr || broken_; }

  // "size = 5", "size = F(input = <?>)", "size = F(<broken>)" or "size = <?>".
  std::string ToString() const;

 protected:
  explicit DeferrableBase(std::string name) : name_(std::move(name)) {}

  // Takes over function and listeners, and tells them.
  DeferrableBase(DeferrableBase&& other) noexcept;

  virtual std::string ValueToString() const = 0;

  // For values without a text form: "<01 00 FF>".
  static std::string BytesToString(std::span<const std::byte> bytes);

  void CheckNotAssigned() const;
  void CheckHasValue() const;
  void SetFunction(std::shared_ptr<DeferrableFunction> function);
  void NotifyListeners();

 private:
  friend class DeferrableFunction;

  void Break();

  std::string name_;
  std::vector<std::weak_ptr<DeferrableFunction>> listeners_;  // in the order of registration
  std::shared_ptr<DeferrableFunction> function_;              // will produce the value
  bool broken_ = false;
};

// A value that an object gets once, after it was built: a node needs a size that is chosen when its consumers are.
//   Deferrable<Size> input_size;            // in the node
//   input_size.Set({1920, 1080});           // by the builder, or
//   input_size.Follow(scaler.output_size);  // whatever that will be, or
//   input_size.Compute([](Size a, Size b) { return Max(a, b); }, first, second);
// Assigned while a graph is built, by one thread; afterwards only read.
template <typename T>
class Deferrable : public DeferrableBase {
 public:
  explicit Deferrable(std::string name = "<unnamed>") : DeferrableBase(std::move(name)) {}
  Deferrable(Deferrable&&) noexcept = default;

  // Each of the three is fatal when the value IsAssigned already.
  void Set(T value) {
    CheckNotAssigned();
    Store(std::move(value));
  }

  void Follow(Deferrable& source) {
    Compute([](const T& value) { return value; }, source);
  }

  // `function` is called once, when all sources have a value; never, when one of them ends without.
  template <typename Function, typename... Sources>
  void Compute(Function function, Deferrable<Sources>&... sources) {
    SetFunction(std::make_shared<Computation<Function, Sources...>>(std::move(function), sources...));
  }

  // Fatal without a value.
  const T& Get() const {
    if (!value_.has_value()) CheckHasValue();
    return *value_;
  }

  bool HasValue() const override { return value_.has_value(); }

 private:
  template <typename Function, typename... Sources>
  class Computation : public DeferrableFunction {
   public:
    explicit Computation(Function function, Deferrable<Sources>&... sources)
        : DeferrableFunction({&sources...}), function_(std::move(function)) {}

   private:
    void TakeValue(size_t index, const DeferrableBase& source) override {
      const auto take = [&]<typename Source>(std::optional<Source>& value) {
        value.emplace(static_cast<const Deferrable<Source>&>(source).Get());
      };
      size_t position = 0;
      std::apply([&](auto&... values) { ((position++ == index ? take(values) : void()), ...); }, values_);
    }

    void Resolve(DeferrableBase& target) override {
      static_cast<Deferrable&>(target).Store(
          std::apply([&](const auto&... values) -> T { return function_(*values...); }, values_));
    }

    Function function_;
    std::tuple<std::optional<Sources>...> values_;
  };

  void Store(T value) {
    value_.emplace(std::move(value));
    NotifyListeners();
  }

  std::string ValueToString() const override {
    if constexpr (requires(std::ostream& out) { out << *value_; }) {
      return (std::ostringstream() << *value_).str();
    } else if constexpr (requires { value_->DebugStr(); }) {
      return value_->DebugStr();
    } else {
      return BytesToString(std::as_bytes(std::span(std::addressof(*value_), 1)));
    }
  }

  std::optional<T> value_;
};

}  // namespace rezaz
