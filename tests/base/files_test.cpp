#include "base/files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <zip.h>

#include "base/archive.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

namespace fs = std::filesystem;

class Files : public testing::Test {
 protected:
  static String Content(const path& file) {
    String bytes = "(unreadable)";
    test::Must(ReadWholeFile(file, &bytes));
    return bytes;
  }

  // A harmless entry, then the given one.
  path ArchiveWith(const char* name, mode_t kind = S_IFREG) const {
    const path file = m_root / "foreign.zip";
    zip_t* archive = zip_open(file.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
    zip_file_add(archive, "first.txt", zip_source_buffer(archive, "12345", 5, 0), 0);
    zip_file_add(archive, name, zip_source_buffer(archive, "67890", 5, 0), 0);
    zip_file_set_external_attributes(archive, 1, 0, ZIP_OPSYS_UNIX, (kind | 0644) << 16);
    zip_close(archive);
    return file;
  }

  void SetUp() override {
    test::Must(WriteWholeFile(m_inside / "first.txt", "old"));
    test::Must(WriteWholeFile(m_root / "inside2/secret", "secret"));
    fs::create_symlink("../inside2", m_inside / "out");
  }

  const TempFolder m_folder;
  const path m_root = canonical(m_folder.Path());
  const path m_inside = m_root / "inside";
};

TEST_F(Files, APathStaysInItsFolder) {
  fs::create_symlink("../not yet", m_inside / "dangling");
  fs::create_symlink("loop", m_inside / "loop");
  fs::create_symlink(m_inside / "sub", m_inside / "alias");
  path result;
  for (const String& name : {String("sub/new.txt"), String("sub\\new.txt"), String("x/../alias/./new.txt"),
                             (m_inside / "sub/new.txt").native()}) {
    EXPECT_EQ(ResolveInside(m_inside / "", name, &result), S_OK) << name;
    EXPECT_EQ(result, m_inside / "sub/new.txt");
  }
  for (const String& name : std::vector<String>{"..",
                                                "../inside2/secret",
                                                "..\\inside2",
                                                "/etc/passwd",
                                                "out/secret",
                                                "missing/../out/secret",
                                                "dangling",
                                                "loop",
                                                {"..\0/x", 5}}) {
    EXPECT_EQ(ResolveInside(m_inside, name, &result), E_ACCESSDENIED) << name;
  }
}

TEST_F(Files, NamesAreMadeHarmless) {
  const std::pair<String, String> cases[] = {{"../a\\b:c\n?.txt. ", "_a_b_c__.txt"},
                                             {" .. ", "_"},
                                             {"Größe.pdf", "Größe.pdf"},
                                             {String(198, 'a') + ".ö", String(198, 'a')}};
  for (const auto& [text, name] : cases) EXPECT_EQ(SafeFileName(text), name);
  EXPECT_EQ(ExtensionOf("Image/JPEG; quality=3"), "jpg");
  EXPECT_EQ(ExtensionOf("x/y"), "dat");
  EXPECT_EQ(ContentTypeOf(".PNG"), "image/png");
  EXPECT_EQ(ContentTypeOf("xyz"), "application/octet-stream");
}

TEST_F(Files, CopiesMovesAndRemoves) {
  const String large(600'000, 'x');
  test::Must(WriteWholeFile(m_root / "large", large));
  EXPECT_EQ(CopyFileTo(m_root / "large", m_root / "a/b/copy"), S_OK);
  EXPECT_EQ(MoveReplacing(m_root / "a/b/copy", m_inside / "first.txt"), S_OK);
  EXPECT_TRUE(Content(m_inside / "first.txt") == large);
  EXPECT_EQ(CreateFolder(m_root / "a/b"), S_FALSE);
  EXPECT_TRUE(Failed(CreateFolder(m_root / "large")));

  EXPECT_EQ(RemoveTree(m_inside), S_OK);
  EXPECT_EQ(RemoveTree(m_inside), S_FALSE);
  EXPECT_EQ(Content(m_root / "inside2/secret"), "secret");
}

TEST_F(Files, MovesAcrossFileSystems) {
  if (access("/dev/shm", W_OK) != 0) GTEST_SKIP() << "no second file system";
  const TempFolder other("/dev/shm");
  EXPECT_EQ(MoveReplacing(m_inside, other.Path() / "moved"), S_OK);
  EXPECT_EQ(Content(other.Path() / "moved/first.txt"), "old");
  EXPECT_FALSE(exists(m_inside));
}

TEST_F(Files, AnArchiveHoldsFilesAndFolders) {
  test::Must(WriteWholeFile(m_root / "data.gdb/deep/Größe", "deep"));
  test::Must(WriteWholeFile(m_root / "data.gdb/nothing", ""));
  test::Must(CreateFolder(m_root / "data.gdb/empty"));
  ASSERT_EQ(Zip(m_root / "all.zip", std::vector{m_root / "data.gdb/", m_inside / "first.txt"}), S_OK);
  ASSERT_EQ(Unzip(m_root / "all.zip", m_root / "back", 7), S_OK);
  EXPECT_EQ(Content(m_root / "back/data.gdb/deep/Größe"), "deep");
  EXPECT_EQ(Content(m_root / "back/data.gdb/nothing"), "");
  EXPECT_EQ(Content(m_root / "back/first.txt"), "old");
  EXPECT_TRUE(is_directory(m_root / "back/data.gdb/empty"));

  EXPECT_TRUE(Failed(Zip(m_root / "none.zip", std::vector{m_inside / "first.txt", m_root / "missing"})));
  EXPECT_EQ(Zip(m_root / "none.zip", std::vector{m_inside}), E_ACCESSDENIED);
  EXPECT_FALSE(exists(m_root / "none.zip"));
}

TEST_F(Files, AHostileArchiveChangesNothing) {
  for (const char* name : {"../evil", "a/../../evil", "..\\evil", "/evil", "C:\\evil", "out/evil"}) {
    EXPECT_EQ(Unzip(ArchiveWith(name), m_inside, 100), E_ACCESSDENIED) << name;
  }
  EXPECT_EQ(Unzip(ArchiveWith("link", S_IFLNK), m_inside, 100), E_ACCESSDENIED);
  EXPECT_EQ(Unzip(ArchiveWith("second.txt"), m_inside, 9), E_FAIL);
  EXPECT_EQ(Unzip(m_inside / "first.txt", m_inside, 100), E_FAIL);
  const path damaged = ArchiveWith("second.txt");
  String bytes = Content(damaged);
  bytes[bytes.find("second.txt") + 11] ^= 1;
  test::Must(WriteWholeFile(damaged, bytes));
  EXPECT_EQ(Unzip(damaged, m_inside, 100), E_FAIL);

  std::vector<path> entries;
  test::Must(ListFolder(m_inside, &entries));
  EXPECT_EQ(entries, (std::vector{m_inside / "first.txt", m_inside / "out"}));
  EXPECT_EQ(Content(m_inside / "first.txt"), "old");
}

}  // namespace
}  // namespace kelvo
