/*
 * Exercises the path helpers, then real files below the device root, including writes that fail
 * midway. The tests look at the status as well as at what is left on disk.
 */
#include "rezaz/api/util/file.h"

#include <google/protobuf/wrappers.pb.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

TEST(FileTest, BuildsAndSplitsPaths) {
  EXPECT_EQ(JoinPath("/a/", "", "/b", "c.d"), "/a/b/c.d");
  EXPECT_EQ(JoinPath("/", "a"), "/a");
  EXPECT_EQ(Basename("/a/b.tar.gz"), "b.tar.gz");
  EXPECT_EQ(Extension("/a/b.tar.gz"), "gz");
  EXPECT_EQ(Extension("/a.d/b"), "");
  for (const std::string root : {"", "/moved"}) {
    const platform::ScopedProperty property("ro.vendor.camera.root", root);
    EXPECT_EQ(DevicePath("/data/x"), root + "/data/x");
  }
}

TEST(FileTest, MessagesComeBackAndFaultsNameTheFile) {
  const std::string directory = DevicePath("/data/deep/er");
  const std::string path = JoinPath(directory, "message");
  google::protobuf::StringValue written, read;
  written.set_value("calibration");
  // The parent directory does not exist yet, so opening the temporary file fails, but the message
  // names the final path.
  EXPECT_THAT(WriteBinaryProto(path, written), StatusIs(StatusCode::kNotFound, testing::HasSubstr(path)));
  ASSERT_OK(RecursivelyCreateDir(directory));
  // A trailing slash makes the last round create a directory that exists, which must be accepted.
  ASSERT_OK(RecursivelyCreateDir(directory + "/"));
  EXPECT_THAT(ReadBinaryProto(path, &read), StatusIs(StatusCode::kNotFound));

  ASSERT_OK(WriteBinaryProto(path, written));
  ASSERT_OK(ReadBinaryProto(path, &read));
  EXPECT_EQ(read.value(), "calibration");
  // `path` is a regular file: mkdir reports that it exists, and the directory check then turns
  // that into an error.
  EXPECT_THAT(RecursivelyCreateDir(path + "/below"), StatusIs(StatusCode::kAlreadyExists));

  // The message takes 13 bytes: a tag, a length of 11 and the text. Five bytes leave three of the
  // eleven promised.
  std::filesystem::resize_file(path, 5);
  EXPECT_EQ(ReadBinaryProto(path, &read), DataLossError("Failed to parse " + path));
}

TEST(FileTest, AFailedWriteLeavesTheOldFileAndNothingElse) {
  const std::string directory = DevicePath("/data/full");
  const std::string path = JoinPath(directory, "file");
  ASSERT_OK(RecursivelyCreateDir(directory));
  ASSERT_OK(WriteFileAtomically(path, "old"));
  EXPECT_THAT(WriteTextProto(path, google::protobuf::StringValue(), false), StatusIs(StatusCode::kAlreadyExists));

  rlimit usual{};
  getrlimit(RLIMIT_FSIZE, &usual);
  const rlimit four_bytes = {4, usual.rlim_max};
  // Writing past the limit raises this signal, which would end the process by default; ignored, it
  // lets the write fail with an error.
  std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &four_bytes);
  const Status cut_short = WriteFileAtomically(path, "new and longer");
  // Restored before the checks, whose own output could hit the limit.
  setrlimit(RLIMIT_FSIZE, &usual);

  EXPECT_THAT(cut_short.message(), testing::StartsWith("Failed to write"));
  EXPECT_THAT(ReadFile(path), IsOkAndHolds("old"));
  // One entry means that the temporary files of both failed writes are gone.
  EXPECT_EQ(std::ranges::distance(std::filesystem::directory_iterator(directory)), 1);
}

}  // namespace
}  // namespace rezaz
