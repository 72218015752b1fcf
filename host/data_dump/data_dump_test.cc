// What the camera tells of its frames for tuning, as files and in results.

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <filesystem>
#include <regex>

#include "host/test_support/loaded_device.h"
#include "platform/android/properties.h"
#include "platform/android/utils.h"

namespace host {
namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

constexpr char kDump[] = "vendor.camera.debug.force_cam_data_dump_on";
constexpr uint32_t kTuningUseCase = 0x830000b7;
constexpr uint32_t kRecords = 0x830000d3;
constexpr uint32_t kRegisters = 0x830000d4;

fs::path DumpFolder() { return android::base::GetProperty("ro.vendor.camera.root", "") + "/data/vendor/camera/dumps"; }

std::string ReadFile(const fs::path& path) {
  std::string content;
  CHECK(android::base::ReadFileToString(path, &content)) << path;
  return content;
}

// The one whose name ends so.
std::string FindFile(const std::vector<fs::path>& files, const std::string& ending) {
  for (const fs::path& file : files) {
    if (file.string().ends_with(ending)) return ReadFile(file);
  }
  ADD_FAILURE() << "no file ends with " << ending;
  return "";
}

std::vector<fs::path> FindFiles() {
  std::vector<fs::path> files;
  std::error_code missing;
  for (const auto& entry : fs::recursive_directory_iterator(DumpFolder(), missing)) {
    if (entry.is_regular_file()) files.push_back(entry.path());
  }
  return files;
}

std::string DecodeRecord(const std::string& record) {
  const std::string in = testing::TempDir() + "record.binarypb", out = testing::TempDir() + "record.txt";
  CHECK(android::base::WriteStringToFile(record, in));
  const std::string command =
      fmt::format("'{}' -I '{}' --decode=zeruzeve.TuningDebugMetadata {} < '{}' > '{}'", PROTOC, SOURCE_ROOT,
                  "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.proto", in, out);
  EXPECT_EQ(std::system(command.c_str()), 0);
  return ReadFile(out);
}

// Four pixels in five bytes, in rows of whole multiples of 64 bytes or none between them.
bool IsSamePicture(const std::string& raw10, const Image& image) {
  const size_t stride = raw10.size() / image.height;
  for (int y = 0; y < image.height; ++y) {
    for (int x = 0; x < image.width; ++x) {
      const size_t group = y * stride + x / 4 * 5;
      const int high = static_cast<uint8_t>(raw10[group + x % 4]);
      const int low = static_cast<uint8_t>(raw10[group + 4]) >> (x % 4 * 2) & 3;
      if ((high << 2 | low) != image.At(x, y)) return false;
    }
  }
  return true;
}

class DataDumpTest : public testing::Test {
 protected:
  ~DataDumpTest() override { fs::remove_all(DumpFolder()); }

  // A dump's own folder, since the camera keeps other things beside it.
  static std::vector<std::string> With(std::vector<std::string> properties) {
    properties.push_back("vendor.camera.debug.cam_data_dump_path=/data/vendor/camera/dumps");
    return properties;
  }

  static std::vector<std::string> AskForResults(int mode, int bits) {
    return {fmt::format("com.vorivu.rezaz.CamDataDumpMode={}", mode),
            fmt::format("com.vorivu.rezaz.CamDataDumpBitMap={}", bits), "com.vorivu.rezaz.CamDataDumpIntent=1",
            "com.vorivu.rezaz.CamDataDumpLimit=3"};
  }
};

TEST_F(DataDumpTest, WritesTheNextFramesWithWhatTunedThem) {
  LoadedDevice tablet(kTablet, With({fmt::format("{}=7", kDump), fmt::format("{}.dynamic=3", kDump)}));
  std::vector<Photo> photos;
  {
    const auto session = tablet.Open(0, {"yuv:640x480", "raw10"});
    session->SetExposure();
    photos = session->TakeSeries(6);
  }
  const std::vector<fs::path> files = FindFiles();
  EXPECT_EQ(std::distance(fs::directory_iterator(DumpFolder()), {}), 1);
  EXPECT_EQ(std::ranges::count_if(files, [](const fs::path& file) { return file.extension() == ".binarypb"; }), 3);
  for (const int number : {1, 2, 3}) {  // the first request only asks whether there is to be a dump
    SCOPED_TRACE(number);
    const Photo& photo = photos[number];
    EXPECT_TRUE(IsSamePicture(FindFile(files, fmt::format("sensor_raw_output_frame_{}.raw", number)), photo.image(1)));
    const std::string record = DecodeRecord(FindFile(files, fmt::format("_frame_{}_metadata.binarypb", number)));
    EXPECT_THAT(record, AllOf(HasSubstr(fmt::format("camera_sensor: {}\n", photo.Get<int32_t>(kTuningUseCase))),
                              HasSubstr(fmt::format("sensor_width: {}\n", photo.image(1).width)),
                              HasSubstr("sensor_bit_depth: 10\n"), HasSubstr("device_serial_number: ")));
    // Of these cameras, the analog gain is all of the sensitivity.
    std::smatch gain;
    ASSERT_TRUE(std::regex_search(record, gain, std::regex("sensor_analog_gain_high_precision: (.+)")));
    EXPECT_NEAR(100 * std::stod(gain[1]), photo.Get<int32_t>(ANDROID_SENSOR_SENSITIVITY), 4);
    EXPECT_THAT(record, HasSubstr("\n        offsets_r: 64\n"));  // the black level
    EXPECT_THAT(record, AllOf(HasSubstr("\n  scaler_settings {"), HasSubstr("\n  common_zwe_settings {")));
    for (const char* const block :
         {"blc",   "clut",  "csc",       "disparity", "dmsc",      "dpc",           "edgedet", "gamma",
          "hqdns", "lsc",   "lsc_stats", "ltm",       "ltm_gamma", "nfltr",         "nsmix",   "prc",
          "sharp", "skind", "snadd",     "stk",       "ztnr",      "ztnr_sharpener"}) {
      EXPECT_THAT(record, HasSubstr(fmt::format("\n  {} {{", block)));
    }
  }
}

// More requests follow than the camera can hold.
TEST_F(DataDumpTest, AnApplicationGetsTheRecordsInItsResults) {
  LoadedDevice tablet(kTablet, With({}));
  const auto session = tablet.Open(0, {"yuv:640x480", "jpeg:640x480"}, {.settings = AskForResults(1, 130)});
  const std::vector<Photo> photos = session->TakeSeries(33);
  for (size_t i = 0; i < photos.size(); ++i) {
    const auto record = photos[i].result->Get<uint8_t>(kRecords);
    EXPECT_EQ(!record.empty(), i < 3) << i;
    EXPECT_EQ(photos[i].result->Get<uint8_t>(kRegisters).empty(), i >= 3) << i;
  }
  const auto record = photos[2].result->Get<uint8_t>(kRecords);
  EXPECT_THAT(DecodeRecord({record.begin(), record.end()}),
              AllOf(HasSubstr("tuning_point {"), HasSubstr("jpeg_compressor_data {")));
  EXPECT_THAT(FindFiles(), IsEmpty());
}

TEST_F(DataDumpTest, OnAUserBuildAnApplicationGetsItsResultsAndNoFiles) {
  LoadedDevice tablet(kTablet, With({"ro.build.type=user"}));
  for (const int mode : {1, 2, 3}) {
    std::vector<std::string> settings = AskForResults(mode, 255);
    settings[2] = "com.vorivu.rezaz.CamDataDumpIntent=3";
    const Photo photo = tablet.Open(0, {"yuv:640x480"}, {.settings = settings})->Take();
    EXPECT_EQ(!photo.result->Get<uint8_t>(kRecords).empty(), mode != 2) << mode;
    EXPECT_THAT(FindFiles(), IsEmpty()) << mode;
  }
}

// The camera application says which of its requests are photos; its still-capture intent alone does not.
TEST_F(DataDumpTest, APhotoIsDumpedAsOne) {
  constexpr char kFirstParty[] = "com.vorivu.rezaz.FirstPartyCamera=1";
  const std::pair<std::vector<std::string>, int> kSessions[] = {
      {{}, 1}, {{kFirstParty}, 0}, {{kFirstParty, "com.vorivu.rezaz.CameraExtension=1"}, 1}};
  LoadedDevice tablet(kTablet, With({fmt::format("{}=2", kDump)}));
  for (auto [settings, records] : kSessions) {
    SCOPED_TRACE(settings.size());
    settings.push_back("android.control.captureIntent=2");
    tablet.Open(0, {"jpeg:640x480"}, {.settings = settings})->Take();
    EXPECT_THAT(FindFiles(), SizeIs(records));
    fs::remove_all(DumpFolder());
  }
}

// The image processor was asked for its checksums when the camera started.
TEST_F(DataDumpTest, TheNextSessionMayDumpSomethingElse) {
  LoadedDevice tablet(kTablet, With({fmt::format("{}=16", kDump), fmt::format("{}.dynamic=1", kDump)}));
  tablet.Open(0, {"yuv:640x480"})->TakeSeries(3);
  FindFile(FindFiles(), "ruz-itp_frame_1.txt");
  fs::remove_all(DumpFolder());
  tablet.SetProperty(kDump, "4");
  tablet.Open(0, {"yuv:640x480"})->TakeSeries(3);
  const std::vector<fs::path> files = FindFiles();
  EXPECT_GT(std::ranges::count_if(files, [](const fs::path& file) { return file.extension() == ".yuv"; }), 0);
  EXPECT_EQ(std::ranges::count_if(files, [](const fs::path& file) { return file.extension() == ".txt"; }), 0);
}

// Everything that can be dumped, while the camera is flushed and closed in mid-sequence.
TEST_F(DataDumpTest, EveryRequestStillGetsItsAnswer) {
  for (const int mode : {1, 2, 3}) {
    SCOPED_TRACE(mode);
    std::vector<std::string> properties = {fmt::format("{}.dynamic=1000", kDump)};
    if (mode > 1) properties.push_back(fmt::format("{}=255", kDump));
    LoadedDevice tablet(kTablet, With(properties));
    tablet.warnings().Tolerate("");  // the drivers tell of each frame that a flush has cost
    std::vector<std::string> settings = AskForResults(mode == 2 ? 0 : 1, 255);
    settings.back() = "com.vorivu.rezaz.CamDataDumpLimit=0";
    WatchedSession session(tablet.camera(0), tablet.MakeStreams(0, {"yuv:640x480"}), {.settings = settings});
    for (int round = 0; round < 4; ++round) {
      for (int i = 0; i < 2 + round; ++i) ASSERT_EQ(session.Submit(), android::OK);
      session.Flush();
    }
    const int good = session.counts().good;
    for (int i = 0; i < 5; ++i) ASSERT_EQ(session.Submit(), android::OK);
    session.WaitUntilAllEnded();
    EXPECT_EQ(session.counts().good, good + 5);
    for (int i = 0; i < 5; ++i) ASSERT_EQ(session.Submit(), android::OK);
    session.Close();
    EXPECT_EQ(session.counts().ended, session.counts().accepted);
  }
  // What was begun is whole.
  const std::regex layout("_RS_([0-9]+)_VS_([0-9]+)_");
  for (const fs::path& file : FindFiles()) {
    std::smatch match;
    const std::string name = file.filename();
    if (!std::regex_search(name, match, layout)) continue;
    EXPECT_GE(fs::file_size(file), std::stoul(match[1]) * std::stoul(match[2])) << name;
  }
}

TEST_F(DataDumpTest, WithoutAFolderThePicturesAreTakenAllTheSame) {
  LoadedDevice tablet(kTablet, With({fmt::format("{}=7", kDump), fmt::format("{}.dynamic=3", kDump)}),
                      [] { CHECK(android::base::WriteStringToFile("", DumpFolder())); });
  EXPECT_THAT(tablet.Open(0, {"yuv:640x480"})->TakeSeries(5), SizeIs(5));
  EXPECT_THAT(tablet.warnings().Take(), AllOf(Contains(HasSubstr("create folder fail: /data/vendor/camera/dumps/")),
                                              Each(HasSubstr("create folder fail"))));
}

}  // namespace
}  // namespace host
