// One connector between two ports of their own, with the test as producer and consumer.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/fabric/connector/multicam_connector.h"
#include "rezaz/fabric/connector/simple_connector.h"
#include "rezaz/fabric/ports/output_port.h"
#include "rezaz/fabric/test_support/test_payloads.h"

namespace rezaz {

// "3" for a payload, "x3" for a drop or a failure, "_-1" for a position that no producer filled, "3/x3" for cameras.
inline std::string Describe(const Frame& frame) {
  // A multicam bundle is taken apart first: each camera's frame goes through this function again,
  // so a usable frame 1 beside a dropped frame 1 reads "1/x1".
  if (const auto cameras = frame.GetPayload<MulticamFrameBundle>(); cameras.ok()) {
    std::string text;
    for (const RelFrame& camera : **cameras) text += (text.empty() ? "" : "/") + Describe(*camera.frame());
    return text;
  }
  // Decides before IsUsable does, because the connector's placeholders are drops too and would
  // otherwise read "x-1".
  const bool placeholder = frame.GetPayloadTypeId() == TypeIdOf<PlaceholderPayload>();
  return StrCat(placeholder ? "_" : frame.IsUsable() ? "" : "x", frame.GetAbsoluteFrameNumber());
}

// Frames that the test sends travel through output_ into the connector under test, and Take draws
// the windows out again. The class is the connector's observer too, so each report of readiness
// can be held against what GetInput then returns.
class TestEdge : public ConnectorObserver {
 public:
  // With more than one camera the connector is a MulticamConnector.
  explicit TestEdge(const WindowParams& window, int cameras = 1)
      : cameras_(cameras),
        input_(cameras > 1 ? MakeMulticamInputPort<TestWork>("in", window)
                           : InputPort("in", FrameTypePattern::For<TestWork>(), window)) {
    if (cameras > 1) {
      Connect(std::make_shared<MulticamConnector>(&output_, &input_, nullptr, cameras - 1));
    } else {
      Connect(std::make_shared<SimpleConnector>(&output_, &input_, nullptr));
    }
  }
  // After Reset, a late signal of a frame in work belongs to an earlier run, and the connector
  // ignores it instead of calling this observer while it goes away.
  ~TestEdge() override { connector_->Reset(); }

  // The payload is still in work.
  std::shared_ptr<TestWork> Send(int64_t number, int camera = 0) {
    // The caller finishes the frame by signalling the fence of the returned work; until then a
    // synchronous input keeps waiting for it.
    auto work = std::make_shared<TestWork>();
    Push(std::make_shared<SharedPayloadFrame<TestWork>>(domain(), false, number, number, work), camera);
    return work;
  }
  void SendDone(int64_t number, int camera = 0) {
    auto work = std::make_shared<TestWork>();
    work->fence.Signal(OkStatus());
    Push(std::make_shared<SharedPayloadFrame<TestWork>>(domain(), false, number, number, work), camera);
  }
  void SendDrop(int64_t number, int camera = 0) {
    Push(std::make_shared<DropPayloadFrame<TestWork>>(domain(), number), camera);
  }
  void Flush(int64_t number, bool skip_abort = false) { connector_->Flush({domain(), number}, skip_abort); }

  // The next window as "[0 x1]", or "-" while it is not ready.
  std::string Take() {
    // Read before GetInput, which moves the window on and may report the next one as not ready
    // while it runs.
    const bool told_ready = ready();
    const StatusOr<RelFrameBundle> window = connector_->GetInput();
    EXPECT_EQ(window.ok(), told_ready) << window.status();
    if (!window.ok()) return "-";
    std::string text;
    for (const RelFrame& entry : *window) text += (text.empty() ? "[" : " ") + Describe(*entry.frame());
    return text + "]";
  }

  void Restart() {
    connector_->Reset();
    // Reset does not report that readiness is gone, so the flag is cleared by hand, and before
    // Start, which may already report a window made of placeholders.
    ready_ = false;
    EXPECT_OK(connector_->Start());
  }

  bool ready() const { return ready_; }  // as the consumer was told
  void WaitUntilReady() const { ready_.wait(false); }
  Connector& connector() { return *connector_; }
  const std::shared_ptr<TimeDomain>& domain() const { return source_.domain(); }

  bool OnInputReadyChanged(ConnectorConsumerSide* connector, bool ready) override {
    EXPECT_EQ(connector, connector_.get());
    EXPECT_NE(ready_.exchange(ready), ready) << "told the same twice";
    ready_.notify_all();
    return ready;
  }
  void OnAllInputsReady(ConnectorConsumerSide* connector) override { connector->IsInputReady(); }  // needs the lock
  void OnStandby(int64_t) override {}

 private:
  template <typename ConcreteConnector>
  void Connect(const std::shared_ptr<ConcreteConnector>& connector) {
    connector_ = connector;
    EXPECT_OK(connector->Connect());
    // Comes before Start, which may find the first window complete and can tell only an observer
    // that is set.
    connector->SetObserver(this);
    EXPECT_OK(connector->Start());
  }

  void Push(const std::shared_ptr<Frame>& frame, int camera) {
    if (cameras_ == 1) return output_.Send(frame);
    // The cast accepts a number without a role too, which lets a test push a frame for a camera
    // that has no connector.
    output_.Send(frame->CloneWithMulticamState(std::nullopt, static_cast<MulticamRole>(camera), std::nullopt, false));
  }

  const int cameras_;
  TimeDomainHolder source_{std::make_shared<TimeDomain>("sensor")};
  TypedOutputPort<TestWork> output_{"out", source_};
  InputPort input_;
  std::shared_ptr<Connector> connector_;
  std::atomic<bool> ready_ = false;
};

}  // namespace rezaz
