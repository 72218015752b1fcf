#include "rezaz/core/cam_data_dump/cam_data_dump_node.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <random>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/core/data_types/awb_dump_records.h"
#include "rezaz/core/data_types/sensor_dump_metadata.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz_iq/cam_data_dump/ruz_cam_data_dump_controller.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"
#include "rezaz_iq/z3_shared/protos/register_dump.pb.h"

namespace rezaz {
namespace {

namespace fs = std::filesystem;
namespace tags = rezaz_vendor_tags;
using platform::ScopedProperty;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAre;

constexpr char kFolder[] = "/data/vendor/camera/dumps/";

RequestPayload Request(uint8_t intent = ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW) {
  return Settings().With(ANDROID_CONTROL_CAPTURE_INTENT, intent).With(tags::kNibbeType, 3).Request();
}

CamDataDumpNodeConfig MakeConfig(DumpMode mode, int32_t limit = 0) {
  return {.schedule = {.dump_directory = kFolder, .mode = mode, .limit = limit, .intent = DumpIntent::kNextRequests},
          .dumps = DumpOptions::FromBitMap(0xFF),
          .inputs = {DumpInput::kSensor, DumpInput::kAwb, DumpInput::kJpeg}};
}

std::shared_ptr<CamDataDumpNode> MakeNode(const CamDataDumpNodeConfig& config) {
  return std::make_shared<CamDataDumpNode>("dump", MakeRuzCamDataDumpController(), config);
}

// By name, without what tells the time.
std::map<std::string, std::string> ReadFiles() {
  constexpr size_t kStampLength = std::string_view("20240105_101502_007").size();
  std::map<std::string, std::string> files;
  for (const auto& entry : fs::recursive_directory_iterator(DevicePath(kFolder))) {
    if (!entry.is_regular_file()) continue;
    std::string name = entry.path().filename();
    if (name.starts_with("20")) name.erase(0, kStampLength);
    files[name] = *ReadFile(entry.path());
  }
  return files;
}

std::shared_ptr<HeapBuffer<uint8_t>> MakeBuffer(size_t size, uint8_t value = 0) {
  auto buffer =
      std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), size, BufferCompression::kNone, GetDoneFenceFactory());
  for (size_t i = 0; i < size; ++i) buffer->data()[i] = static_cast<uint8_t>(value + i * 31);
  return buffer;
}

std::string BytesOf(HeapBuffer<uint8_t>& buffer) {
  return {reinterpret_cast<const char*>(buffer.data()), buffer.GetSize()};
}

std::shared_ptr<Image> MakeImage(Size size, const std::shared_ptr<Buffer>& buffer) {
  return *Image::Make(*ImageFormat::Make(size, HalPixelFormat::Y8), {}, {buffer});
}

class CamDataDumpNodeTest : public testing::Test {
 protected:
  ~CamDataDumpNodeTest() override { fs::remove_all(DevicePath(kFolder)); }
};

TEST_F(CamDataDumpNodeTest, AnswersEveryFrame) {
  for (const DumpMode mode : {DumpMode::kResults, DumpMode::kFilesAndResults}) {
    const auto node = MakeNode(MakeConfig(mode));
    const auto dump = [](int64_t) { return CamDataDump(); };
    ExpectAnswersEveryFrame(
        node, {Feed(node->request(), [](int64_t) { return Request(/*photo*/ 2); }),
               Feed(node->dump_data(DumpInput::kSensor), dump), Feed(node->dump_data(DumpInput::kAwb), dump),
               Feed(node->dump_data(DumpInput::kJpeg), dump)});
  }
}

// Whatever comes first, and whatever is lost.
TEST_F(CamDataDumpNodeTest, AnswersInOrder) {
  constexpr int kRequests = 40;
  constexpr int kLimit = 12;
  for (uint32_t seed = 0; seed < 30; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const auto any_of = [&](int count) { return static_cast<int>(random() % count); };
    const auto node = MakeNode(MakeConfig(DumpMode::kResults, kLimit));
    ManualGraph graph;
    graph.AddNode(node);
    const auto domain = std::make_shared<CameraTimeDomain>(0);
    const auto requests = graph.Add<SourceNode<RequestPayload>>("requests", domain);
    PortProxy::ConnectOrDie(node->request(), requests->output());
    std::vector<std::shared_ptr<SourceNode<CamDataDump>>> dumps;
    for (const DumpInput input : MakeConfig(DumpMode::kResults).inputs) {
      dumps.push_back(graph.Add<SourceNode<CamDataDump>>("dumps", domain));
      PortProxy::ConnectOrDie(node->dump_data(input), dumps.back()->output());
    }
    const auto metadata = graph.AddSink(node->metadata());
    const auto registers = graph.AddSink(node->register_metadata());
    graph.StartAll();

    int dumped = 0;
    std::vector<int> next(1 + dumps.size());
    for (int sent = 0; sent < kRequests * std::ssize(next);) {
      const int source = any_of(std::ssize(next));
      if (next[source] == kRequests) continue;
      const int number = next[source]++;
      const bool is_lost = any_of(4) == 0;
      ++sent;
      if (source > 0) {
        TypedOutputPort<CamDataDump>& port = dumps[source - 1]->port;
        is_lost ? port.SendDrop(number) : port.SendPayload(number, CamDataDump());
      } else if (is_lost) {
        requests->port.SendDrop(number);
      } else {
        requests->port.SendPayload(number, Request());
        if (dumped < kLimit) ++dumped;
      }
      for (int runs = any_of(4); runs > 0; --runs) graph.RunOne();
    }
    graph.RunUntilIdle();

    for (const auto& sink : {metadata, registers}) {
      ASSERT_EQ(sink->frames.size(), kRequests);
      int entries = 0;
      for (int i = 0; i < kRequests; ++i) {
        EXPECT_EQ(sink->frames[i]->GetAbsoluteFrameNumber(), i);
        if (!sink->frames[i]->IsFrameDrop()) ++entries;
      }
      EXPECT_EQ(entries, dumped);
    }
  }
}

TEST_F(CamDataDumpNodeTest, WritesWhatTheNodesTell) {
  const ScopedProperty frames("vendor.camera.debug.force_cam_data_dump_on.dynamic", "1");
  const auto image = MakeBuffer(64 * 48);
  const auto buffer = MakeBuffer(100);
  auto text = std::make_shared<FencedText>();
  auto flushed_text = std::make_shared<FencedText>();
  flushed_text->fence.Signal(AbortedError("flushed"));
  SensorConfigMetadata sensor;
  sensor.analog_gain = 4;
  auto awb = std::make_shared<AwbDumpBlob>();
  awb->bytes = "blob";
  auto registers = std::make_shared<RegisterDumpRecord>();
  registers->entries = {{.block = zeruzeve::BE_RGBP, .offset = 16, .data = {1, 2}}};
  auto late = std::make_shared<SoftwareFence>();
  late->Signal(AbortedError("flushed"));

  auto node = MakeNode(MakeConfig(DumpMode::kFilesAndResults));
  std::optional<FedNode> fed(node);
  fed->Put(node->request(), Request()).Advance();  // reads the property
  fed->Put(node->request(), Request())
      .Put(node->dump_data(DumpInput::kSensor),
           CamDataDump{.string_dumps = {{"crc", ".txt", text}, {"lost", ".txt", flushed_text}},
                       .image_dumps = {{"raw.y8", MakeImage({64, 48}, image), true}, {"plain.y8", nullptr, false}},
                       .buffer_dumps = {{"map.dat", buffer}},
                       .tuning_records = {{"DmscTuning", nullptr},  // costs only itself
                                          {"SensorConfig", std::make_shared<SensorConfigMetadata>(sensor)}},
                       .register_dumps = {registers}})
      .Put(node->dump_data(DumpInput::kAwb),
           CamDataDump{.tuning_records = {{"AutoWhiteBalanceDebugBlob", awb}, {"AutoWhiteBalanceBgStats", awb, 2}}})
      .Put(node->dump_data(DumpInput::kJpeg),
           CamDataDump{.buffer_dumps = {{"of_flushed_frame.dat", buffer}}, .metadata_fence = late})
      .Advance();
  text->text = "42";
  text->fence.Signal(OkStatus());
  fed->Put(node->request(), Request()).Advance();

  EXPECT_EQ(fed->Pattern(node->metadata()), "-x-");
  EXPECT_EQ(fed->Pattern(node->register_metadata()), "-x-");
  const auto result = *fed->Sent(node->metadata())[1]->AsMetadata();
  const auto bytes = result->GetEntryData<uint8_t>(tags::kCamDataDumpRecords);
  EXPECT_EQ(result->GetFirst<int32_t>(tags::kCamDataDumpBitMap), 0xFF);
  fed.reset();
  node.reset();  // returns when the files are there

  std::map<std::string, std::string> files = ReadFiles();
  zeruzeve::TuningDebugMetadata record;
  ASSERT_TRUE(record.ParseFromString(files["_frame_1_metadata.binarypb"]));
  EXPECT_EQ(std::string(bytes.begin(), bytes.end()), files["_frame_1_metadata.binarypb"]);
  EXPECT_EQ(record.sensor_config().sensor_analog_gain_high_precision(), 4);
  EXPECT_EQ(record.offline_inputs().nibbe_params().type(), 3);
  EXPECT_THAT(record.device_info().device_serial_number(), HasSubstr("serial.txt"));
  zeruzeve::IspRegisterDump register_dump;
  ASSERT_TRUE(register_dump.ParseFromString(files["_frame_1_isp_register_dump.binarypb"]));
  EXPECT_THAT(register_dump.register_dump_data(0).data(), ElementsAre(1, 2));
  files.erase("_frame_1_metadata.binarypb");
  files.erase("_frame_1_isp_register_dump.binarypb");
  EXPECT_THAT(files, UnorderedElementsAre(testing::Pair("_Y8_64x48_RS_64_VS_48_PS_1_raw.y8", BytesOf(*image)),
                                          testing::Pair("_map.dat", BytesOf(*buffer)), testing::Pair("_crc.txt", "42"),
                                          testing::Pair("_frame_1_awb_debug.bin", "blob"),
                                          testing::Pair("_frame_1_long_exposure.bgStats", "blob")));
}

// Also when files are all that is wanted.
TEST_F(CamDataDumpNodeTest, AnInputThatComesBeforeItsRequestIsKept) {
  const ScopedProperty frames("vendor.camera.debug.force_cam_data_dump_on.dynamic", "1");
  auto node = MakeNode(MakeConfig(DumpMode::kFiles));
  std::optional<FedNode> fed(node);
  fed->Put(node->request(), Request()).Advance();
  fed->Put(node->dump_data(DumpInput::kSensor), CamDataDump{.buffer_dumps = {{"early.dat", MakeBuffer(9)}}});
  fed->graph.RunUntilIdle();
  fed->Put(node->request(), Request()).Advance();
  fed.reset();
  node.reset();
  EXPECT_THAT(ReadFiles(), UnorderedElementsAre(testing::Key("_early.dat"), testing::Key("_frame_1_metadata.binarypb"),
                                                testing::Key("_frame_1_isp_register_dump.binarypb")));
}

TEST_F(CamDataDumpNodeTest, ResultsWithoutAFolderLeaveNoImages) {
  auto node = MakeNode(MakeConfig(DumpMode::kResults));
  std::optional<FedNode> fed(node);
  fed->Put(node->request(), Request())
      .Put(node->dump_data(DumpInput::kSensor),
           CamDataDump{.image_dumps = {{"stray.y8", MakeImage({64, 48}, MakeBuffer(64 * 48)), false}}})
      .Advance();
  EXPECT_EQ(fed->Pattern(node->metadata()), "x");
  fed.reset();
  node.reset();
  EXPECT_FALSE(fs::exists("stray.y8"));
  EXPECT_FALSE(fs::exists(DevicePath("stray.y8")));
}

// The pictures go on.
TEST_F(CamDataDumpNodeTest, AFileThatCannotBeWrittenCostsOnlyItself) {
  fs::create_directories(DevicePath(kFolder));
  fs::create_symlink("/dev/full", DevicePath(StrCat(kFolder, "full.y8")));
  ASSERT_OK(WriteFileAtomically(DevicePath(StrCat(kFolder, "file")), ""));
  const auto image = MakeImage({64, 48}, MakeBuffer(64 * 48));
  LogCapture log;
  auto node = MakeNode(MakeConfig(DumpMode::kFilesAndResults));
  std::optional<FedNode> fed(node);
  const auto take_photo = [&] {
    fed->Put(node->request(), Request(ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE))
        .Put(node->dump_data(DumpInput::kJpeg),
             CamDataDump{.image_dumps = {{"full.y8", image, false}, {"good.y8", image, false}}})
        .Advance();
  };
  take_photo();
  {
    const ScopedProperty path("vendor.camera.debug.cam_data_dump_path", StrCat(kFolder, "file/folder"));
    take_photo();
  }
  EXPECT_EQ(fed->Pattern(node->metadata()), "x-");
  fed.reset();
  node.reset();
  EXPECT_THAT(log.text(), AllOf(HasSubstr(StrCat("Write to \"", kFolder, "full.y8\" failed: ")),
                                HasSubstr("No space left on device"),
                                Not(HasSubstr("stored to file: /data/vendor/camera/dumps/full.y8")),
                                HasSubstr("stored to file: /data/vendor/camera/dumps/good.y8"),
                                HasSubstr("create folder fail: /data/vendor/camera/dumps/file/folder/")));
  EXPECT_EQ(ReadFiles().count("full.y8"), 0);
}

// Each file is by itself, and the log says what was wrong instead of showing the content.
TEST_F(CamDataDumpNodeTest, FailedWritesAreLoggedWithTheirCause) {
  struct BufferWithoutMemory : HeapBuffer<uint8_t> {
    using HeapBuffer::HeapBuffer;
    StatusOr<std::unique_ptr<BufferMapping>> Map(int64_t, uint64_t, BufferAccessMode) override {
      return UnavailableError("injected");
    }
  };
  fs::create_directories(DevicePath(kFolder));
  const char* const full[] = {"p_full.dat", "p_full.txt", "p_frame_7_full", "full.y8", "large.y8"};
  for (const char* const name : full) fs::create_symlink("/dev/full", DevicePath(StrCat(kFolder, name)));
  constexpr size_t kLarge = 15'000'000;
  const auto text = std::make_shared<FencedText>("content");
  text->fence.Signal(OkStatus());
  const auto unmappable =
      std::make_shared<BufferWithoutMemory>(Buffer::Sigil(), 9, BufferCompression::kNone, GetDoneFenceFactory());
  LogCapture log;
  {
    const DumpTarget target = {.folder = kFolder, .prefix = "p", .sequence_length = 31};
    DumpFileWriter writer;
    writer.WriteFrameFile(target, 7, "full", "content");
    writer.WriteImages(target, {.image_dumps = {{"full.y8", MakeImage({3, 3}, MakeBuffer(9)), false},
                                                {"unmappable.y8", MakeImage({3, 3}, unmappable), false},
                                                {"large.y8", MakeImage({kLarge, 1}, MakeBuffer(kLarge)), false}}});
    writer.WriteBuffersAndTexts(
        target,
        {.string_dumps = {{"full", ".txt", text}, {"good", ".txt", text}},
         .buffer_dumps = {{"unmappable.dat", unmappable}, {"full.dat", MakeBuffer(9)}, {"good.dat", MakeBuffer(9)}}});
  }
  const std::string text_of_log = log.text();
  const std::vector<std::string_view> lines = StrSplit(text_of_log, '\n');
  const auto expect_line = [&](const char* name, const char* cause) {
    EXPECT_THAT(lines, Contains(AllOf(HasSubstr(StrCat(kFolder, name)), HasSubstr(cause))).Times(1));
    EXPECT_THAT(lines, Not(Contains(HasSubstr(StrCat("stored to file: ", kFolder, name)))));
  };
  for (const char* const name : full) expect_line(name, "No space left on device");
  for (const char* const name : {"unmappable.y8", "p_unmappable.dat"}) expect_line(name, "injected");
  EXPECT_THAT(lines, Not(Contains(HasSubstr("content"))));
  EXPECT_THAT(ReadFiles(), UnorderedElementsAre(testing::Key("p_good.dat"), testing::Key("p_good.txt")));
}

TEST_F(CamDataDumpNodeTest, TheEndOfALargeImageFollowsLater) {
  constexpr size_t kSize = 15'000'001;
  fs::create_directories(DevicePath(kFolder));
  const auto buffer = MakeBuffer(kSize);
  {
    DumpFileWriter writer;
    writer.WriteImages({.folder = kFolder, .sequence_length = 31},
                       {.image_dumps = {{"large.y8", MakeImage({kSize, 1}, buffer), false}}});
  }
  EXPECT_TRUE(ReadFiles()["large.y8"] == BytesOf(*buffer));
}

}  // namespace
}  // namespace rezaz
