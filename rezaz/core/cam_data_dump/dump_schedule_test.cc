#include "rezaz/core/cam_data_dump/dump_schedule.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <list>
#include <set>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr int32_t kVideoStream = 4;
constexpr char kBase[] = "/data/vendor/camera/";

// By letter: p preview, v recording, r preview while video records, s its end, j photo, t photo by its tag alone. A
// digit stands for no request: the dynamic frames are set to it.
RequestPayload MakeRequest(char kind) {
  const auto with_intent = [](uint8_t intent) { return Settings().With(ANDROID_CONTROL_CAPTURE_INTENT, intent); };
  switch (kind) {
    case 'v': return with_intent(ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_RECORD).Request({kVideoStream});
    case 'r': return with_intent(ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW).With(tags::k3aVideoMetadataMode, 1).Request();
    case 's': return with_intent(ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW).With(tags::k3aVideoMetadataMode, 0).Request();
    case 'j': return with_intent(ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE).Request();
    case 't':
      return with_intent(ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW).With(tags::kCaptureState, uint8_t{1}).Request();
    default: return with_intent(ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW).Request();
  }
}

struct Case {
  const char* name;
  DumpScheduleConfig config;
  std::map<std::string, std::string> properties;  // after "vendor.camera.debug."
  const char* requests;
  const char* dumps;  // - none, b into the base folder, 1 to 9 into the n-th new one, x without a folder; . ends a run
};

TEST(DumpScheduleTest, DumpsWhatWasAskedFor) {
  constexpr DumpMode kFiles = DumpMode::kFiles;
  constexpr DumpMode kResults = DumpMode::kResults;
  const std::string dynamic = "force_cam_data_dump_on.dynamic";
  const std::string recordings = "cam_data_dump.always_when_recording_video";
  const Case cases[] = {
      {"off", {}, {{dynamic, "3"}}, "pvj", "---"},
      {"unknown mode", {.mode = DumpMode{7}}, {{dynamic, "3"}}, "pvp", "---"},
      {"dynamic frames", {.mode = kFiles}, {{dynamic, "3"}}, "pppppp", "-111.--"},
      {"more dynamic frames", {.mode = kFiles}, {{dynamic, "2"}}, "pppp3ppp0p1ppp", "-11.--1.---2.-"},
      {"fewer dynamic frames", {.mode = kFiles}, {{dynamic, "3"}}, "ppppp1pp5pppp", "-111.----11.-"},
      {"static frames", {.mode = kFiles}, {{"force_cam_data_dump_on.static", "2"}}, "pvvvvpvv", "-11.---22."},
      {"static before dynamic",
       {.mode = kFiles},
       {{"force_cam_data_dump_on.static", "1"}, {dynamic, "3"}},
       "ppvvp",
       "--1.--"},
      {"whole recordings",
       {.mode = kFiles},
       {{recordings, "true"}, {"cam_data_dump.frame_interval", "2"}},
       "prppsprp",
       "-1-1-.-2-"},
      {"a photo in a recording", {.mode = kFiles}, {{recordings, "true"}}, "rpjpp", "11b.22"},
      {"every third frame number",
       {.mode = kFiles},
       {{recordings, "true"}, {"cam_data_dump.decimation_factor", "3"}},
       "rpppppp",
       "1--1--1"},
      {"photos", {.mode = kFiles}, {}, "pjpt", "-b.-b."},
      {"photos by tag", {.photo_by_tag_only = true, .mode = kFiles}, {}, "jt", "-b."},
      {"photos off", {.mode = kFiles}, {{"cam_data_dump.photo_on", "false"}}, "jt", "--"},
      {"next requests", {.mode = kResults, .limit = 2, .intent = DumpIntent::kNextRequests}, {}, "pppjp", "xx.---"},
      {"no limit", {.mode = kResults, .limit = 0, .intent = DumpIntent::kRecording}, {}, "pvp", "xxx"},
      {"recording", {.mode = kResults, .limit = 2, .intent = DumpIntent::kRecording}, {}, "vpvvvpv", "x-.xx.---"},
      {"all as photos", {.mode = kResults, .intent = DumpIntent::kPhotos}, {}, "pv", "b.b."},
      {"no intent", {.mode = kResults, .limit = 0}, {}, "pv", "--"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    std::list<platform::ScopedProperty> properties;
    for (const auto& [name, value] : test.properties) properties.emplace_back("vendor.camera.debug." + name, value);
    DumpScheduleConfig config = test.config;
    config.video_stream_id = kVideoStream;
    DumpSchedule schedule(config);
    std::string dumps;
    std::vector<std::string> folders;
    std::set<std::string> prefixes;
    std::optional<std::weak_ptr<const DumpRun>> run;
    int64_t frame_number = 0;
    for (const char kind : std::string_view(test.requests)) {
      if (kind >= '0' && kind <= '9') {
        platform::ForceProperty("vendor.camera.debug." + dynamic, std::string(1, kind));
        continue;
      }
      auto target = schedule.Decide(frame_number++, MakeRequest(kind));
      if (!target.has_value()) {
        dumps += '-';
      } else {
        EXPECT_TRUE(prefixes.insert(target->prefix).second) << target->prefix;
        if (!target->folder.empty()) EXPECT_TRUE(std::filesystem::is_directory(DevicePath(target->folder)));
        if (target->folder.size() > std::size(kBase) && (folders.empty() || folders.back() != target->folder)) {
          EXPECT_EQ(target->folder, kBase + target->prefix + "/");
          folders.push_back(target->folder);
        }
        dumps += target->folder.empty() ? 'x' : target->folder == kBase ? 'b' : static_cast<char>('0' + folders.size());
        run = target->run;
        target.reset();
      }
      if (run.has_value() && run->expired()) {
        dumps += '.';
        run.reset();
      }
    }
    EXPECT_EQ(dumps, test.dumps);
  }
}

TEST(DumpScheduleTest, AFolderThatCouldNotBeMadeIsTriedAgain) {
  const std::string blocked = StrCat(kBase, "blocked");
  ASSERT_OK(WriteFileAtomically(DevicePath(blocked), ""));
  const platform::ScopedProperty recordings("vendor.camera.debug.cam_data_dump.always_when_recording_video", "true");
  const platform::ScopedProperty path("vendor.camera.debug.cam_data_dump_path", blocked);
  DumpSchedule schedule({.mode = DumpMode::kFiles});
  EXPECT_FALSE(schedule.Decide(0, MakeRequest('r')).has_value());
  EXPECT_FALSE(schedule.Decide(1, MakeRequest('j')).has_value());
  std::filesystem::remove(DevicePath(blocked));
  const auto target = schedule.Decide(2, MakeRequest('p'));
  ASSERT_TRUE(target.has_value());
  EXPECT_EQ(target->folder, StrCat(blocked, "/", target->prefix, "/"));
}

}  // namespace
}  // namespace rezaz
