#pragma once

#include <string>

namespace rezaz {

// Base of every controller: a long-lived object that the device context makes at start-up and that
// nodes look up to reach a driver or an algorithm. A feature's interface derives from it, adds its
// operations and names its place in the registry:
//
//   class FlashController : public Controller {
//    public:
//     static constexpr ControllerId kControllerId = ControllerId::kFlash;
//
// The lookup casts without a check, so a class with several interfaces is registered under each
// identifier through the interface that this identifier stands for.
class Controller {
 public:
  virtual ~Controller() = default;

  // A fixed text per class, for logs. Callable from any thread.
  virtual std::string GetName() const = 0;
};

}  // namespace rezaz
