#include "io/files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include "io/descriptor.h"

using namespace quillmere;

TEST(RemovePath, TakesFewDescriptorsForDeepFolders) {
    const std::string root = testing::TempDir() + "quillmere-deep-" + std::to_string(getpid());
    const std::string outside = root + "-outside";
    ASSERT_TRUE(write_file(outside.c_str(), "kept"));
    ASSERT_EQ(mkdir(root.c_str(), 0700), 0);
    Descriptor folder(open(root.c_str(), O_RDONLY | O_DIRECTORY));
    const std::string name(100, 'd');
    for (int depth = 0; depth < 50; ++depth) {  // no path is as long as this
        for (const char* each : {name.c_str(), "empty"}) ASSERT_EQ(mkdirat(folder.number(), each, 0700), 0);
        ASSERT_EQ(symlinkat(outside.c_str(), folder.number(), "link"), 0);
        folder = Descriptor(openat(folder.number(), name.c_str(), O_RDONLY | O_DIRECTORY));
        ASSERT_TRUE(folder);
    }
    rlimit before;
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
    const rlimit few{static_cast<rlim_t>(folder.number()) + 10, before.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
    const Io<> removed = remove_path(root.c_str(), true);
    setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_TRUE(removed) << removed.error().text;
    EXPECT_NE(access(root.c_str(), F_OK), 0);
    EXPECT_TRUE(remove_path(outside.c_str(), false));
}

TEST(CopyFile, GivesTheCopyItsPermissions) {
    const std::string from = testing::TempDir() + "quillmere-copied-" + std::to_string(getpid()), to = from + "-copy";
    ASSERT_TRUE(write_file(from.c_str(), "new"));
    ASSERT_TRUE(write_file(to.c_str(), "older and longer"));
    ASSERT_EQ(chmod(from.c_str(), 0750), 0);
    EXPECT_TRUE(copy_file(from.c_str(), to.c_str()));
    struct stat copy;
    ASSERT_EQ(stat(to.c_str(), &copy), 0);
    EXPECT_EQ(copy.st_mode & 0777, 0750u);
    EXPECT_EQ(copy.st_size, 3);
    for (const std::string& path : {from, to}) EXPECT_TRUE(remove_path(path.c_str(), false));
}
