/*
 * Checks that reads and writes refuse a symbolic link unless told to follow it.
 */
#include "platform/android/utils.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace android::base {
namespace {

TEST(FileUtilsTest, LinksAreFollowedOnlyWhenAsked) {
  const std::string file = testing::TempDir() + "target";
  const std::string link = testing::TempDir() + "link";
  // Larger than the 16 KiB read chunk, so reading it takes several rounds.
  const std::string content(50'000, '\0');
  ASSERT_TRUE(WriteStringToFile(content, file));
  ASSERT_EQ(symlink(file.c_str(), link.c_str()), 0);

  std::string read;
  EXPECT_FALSE(WriteStringToFile("", link));
  EXPECT_FALSE(ReadFileToString(link, &read));
  EXPECT_EQ(errno, ELOOP);
  EXPECT_TRUE(ReadFileToString(link, &read, /*follow_symlinks=*/true));
  // Equal content also shows that the refused write did not truncate the target.
  EXPECT_EQ(read, content);
}

}  // namespace
}  // namespace android::base
