// What every session must do, seen through the loaded library as a phone's framework sees it. A test program has that
// checked for its own sessions:
//
//   INSTANTIATE_TEST_SUITE_P(, Conformance, testing::Combine(testing::ValuesIn(kRows), testing::Bool()),
//                            NameConformance);
//
// Conformance: streaming again after each flush and each change of the streams, closing at any time without keeping
// anything, and running beside another camera. ConformanceMix: all of it in any order, from several threads at once.
// Soak: hundreds of openings, which take minutes, so only ./test --soak runs it.
#pragma once

#include <gtest/gtest.h>

#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "host/test_support/loaded_device.h"
#include "host/test_support/watched_session.h"
#include "platform/android/services/remote_camera/remote_camera.h"

namespace host {

struct ConformanceRow {
  std::string name;
  std::vector<std::string> streams;  // as for --stream, but without a size it is the smallest
  std::vector<std::string> settings = {};
  std::vector<std::string> properties = {};
  const Device* device = kTablet;
  bool is_remote = false;  // with another device's camera in place of camera 0
  bool zooms = false;      // from one request to the next, by any ratio
  int mix_steps = 25;      // of each thread
};

void PrintTo(const ConformanceRow& row, std::ostream* out);

// The parameter is the session, and whether its results come in one part and its graph may be recycled, as that of a
// logical camera is when the camera application launches it.
class Conformance : public testing::TestWithParam<std::tuple<ConformanceRow, bool>> {
 protected:
  Conformance();
  ~Conformance() override;

  static const ConformanceRow& row() { return std::get<ConformanceRow>(GetParam()); }

  // At the smallest sizes; or the last one larger.
  std::vector<hal::Stream> Streams(uint32_t camera = 0, int32_t first_id = 0, bool larger = false);

  WatchedSession Open(uint32_t camera = 0);
  // Each opening ends with requests still queued.
  void OpenAndStream(int openings, int requests_each);

  static void ExpectGoodFrames(WatchedSession& session, int count);

 private:
  std::optional<platform::RemoteCamera> remote_;
  LoadedDevice device_;
};

class ConformanceMix : public Conformance {};
class Soak : public Conformance {};

std::string NameConformance(const testing::TestParamInfo<Conformance::ParamType>& info);

}  // namespace host
