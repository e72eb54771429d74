/*
 * Runs the file helpers against real files in a temporary folder and checks the resulting paths,
 * error codes and disk contents. The fixture lays out a folder that operations may touch, a
 * neighbour holding a secret, and a symbolic link from the first to the second. Tests then try to
 * get out of the folder through that link, through crafted names or through archive entries.
 * Archives with such entries are built directly with libzip, so that their names and types can be
 * chosen freely.
 */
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
  // A harmless entry, then the given one.
  path ArchiveWith(const char* name, mode_t kind = S_IFREG) const {
    // The same file is used on each call and truncated, so an archive must be used up before the
    // next one is made.
    const path file = m_root / "foreign.zip";
    zip_t* archive = zip_open(file.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
    // The last argument 0 leaves the buffer with the caller. libzip reads it as late as zip_close,
    // which a string literal outlives.
    zip_file_add(archive, "first.txt", zip_source_buffer(archive, "12345", 5, 0), 0);
    zip_file_add(archive, name, zip_source_buffer(archive, "67890", 5, 0), 0);
    // Index 1 is the entry added second. Unix keeps the mode in the upper 16 bits, so S_IFREG
    // gives 0100644 << 16, and S_IFLNK turns the entry into a symbolic link.
    zip_file_set_external_attributes(archive, 1, 0, ZIP_OPSYS_UNIX, (kind | 0644) << 16);
    zip_close(archive);
    return file;
  }

  void SetUp() override {
    // Nothing else creates the two folders, so this relies on WriteWholeFile making missing
    // parents, and the link below needs the first of them.
    WriteWholeFile(m_inside / "first.txt", "old");
    WriteWholeFile(m_root / "inside2/secret", "secret");
    fs::create_symlink("../inside2", m_inside / "out");
  }

  const TempFolder m_folder;
  // Resolved first, because a temporary folder that itself lies behind a link would make the
  // expected paths differ from the resolved ones.
  const path m_root = canonical(m_folder.Path());
  const path m_inside = m_root / "inside";
};

TEST_F(Files, APathStaysInItsFolder) {
  // Writing through a dangling link creates its target, so this one must be refused although
  // nothing exists there yet.
  fs::create_symlink("../not yet", m_inside / "dangling");
  fs::create_symlink("loop", m_inside / "loop");
  // The folder sub does not exist either, but it would lie inside, so this link is allowed.
  fs::create_symlink(m_inside / "sub", m_inside / "alias");
  for (const String& name : {String("sub/new.txt"), String("sub\\new.txt"), String("x/../alias/./new.txt"),
                             (m_inside / "sub/new.txt").native()}) {
    EXPECT_EQ(ResolveInside(m_inside / "", name), m_inside / "sub/new.txt") << name;
  }
  // The last name is given with its length of 5, as its zero byte would otherwise end it after the
  // two dots.
  for (const String& name : std::vector<String>{"..",
                                                "../inside2/secret",
                                                "..\\inside2",
                                                "/etc/passwd",
                                                "out/secret",
                                                "missing/../out/secret",
                                                "dangling",
                                                "loop",
                                                {"..\0/x", 5}}) {
    EXPECT_EQ(Guarded([&] { ResolveInside(m_inside, name); }), E_ACCESSDENIED) << name;
  }
}

TEST_F(Files, NamesAreMadeHarmless) {
  // In the first case separators, the colon, the line break and the question mark become
  // underscores, and dots and blanks at both ends go. The last text has 198 + 1 + 2 = 201 bytes:
  // the two bytes of ö are dropped together, and then the dot left at the end.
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
  WriteWholeFile(m_root / "large", large);
  CopyFileTo(m_root / "large", m_root / "a/b/copy");
  MoveReplacing(m_root / "a/b/copy", m_inside / "first.txt");
  EXPECT_TRUE(ReadWholeFile(m_inside / "first.txt") == large);
  CreateFolder(m_root / "a/b");
  EXPECT_THROW(CreateFolder(m_root / "large"), HResultError);

  EXPECT_TRUE(RemoveTree(m_inside));
  EXPECT_FALSE(RemoveTree(m_inside));
  // The link in the removed folder went, but what it pointed to stayed.
  EXPECT_EQ(ReadWholeFile(m_root / "inside2/secret"), "secret");
}

TEST_F(Files, MovesAcrossFileSystems) {
  if (access("/dev/shm", W_OK) != 0) GTEST_SKIP() << "no second file system";
  const TempFolder other("/dev/shm");
  // A rename cannot cross file systems, so the tree has to be copied and then removed.
  MoveReplacing(m_inside, other.Path() / "moved");
  EXPECT_EQ(ReadWholeFile(other.Path() / "moved/first.txt"), "old");
  EXPECT_FALSE(exists(m_inside));
}

TEST_F(Files, AnArchiveHoldsFilesAndFolders) {
  WriteWholeFile(m_root / "data.gdb/deep/Größe", "deep");
  WriteWholeFile(m_root / "data.gdb/nothing", "");
  CreateFolder(m_root / "data.gdb/empty");
  Zip(m_root / "all.zip", std::vector{m_root / "data.gdb/", m_inside / "first.txt"});
  // The limit is met exactly: 4 bytes of "deep", 3 of "old" and none of the empty file.
  Unzip(m_root / "all.zip", m_root / "back", 7);
  EXPECT_EQ(ReadWholeFile(m_root / "back/data.gdb/deep/Größe"), "deep");
  EXPECT_EQ(ReadWholeFile(m_root / "back/data.gdb/nothing"), "");
  EXPECT_EQ(ReadWholeFile(m_root / "back/first.txt"), "old");
  EXPECT_TRUE(is_directory(m_root / "back/data.gdb/empty"));

  // The first source is fine, so the archive may already be begun when the second fails. No part
  // of it may remain.
  EXPECT_THROW(Zip(m_root / "none.zip", std::vector{m_inside / "first.txt", m_root / "missing"}), HResultError);
  EXPECT_EQ(Guarded([&] { Zip(m_root / "none.zip", std::vector{m_inside}); }), E_ACCESSDENIED);
  EXPECT_FALSE(exists(m_root / "none.zip"));
}

TEST_F(Files, AHostileArchiveChangesNothing) {
  const auto unzip = [&](const path& archive, uint64_t limit = 100) {
    return Guarded([&] { Unzip(archive, m_inside, limit); });
  };
  // The good entry first.txt precedes the bad one, so unpacking entry by entry would already have
  // overwritten "old". The name out/evil looks harmless and is caught by the link on disk.
  for (const char* name : {"../evil", "a/../../evil", "..\\evil", "/evil", "C:\\evil", "out/evil"}) {
    EXPECT_EQ(unzip(ArchiveWith(name)), E_ACCESSDENIED) << name;
  }
  EXPECT_EQ(unzip(ArchiveWith("link", S_IFLNK)), E_ACCESSDENIED);
  // Two entries of 5 bytes make 10, one more than allowed.
  EXPECT_EQ(unzip(ArchiveWith("second.txt"), 9), E_FAIL);
  EXPECT_EQ(unzip(m_inside / "first.txt"), E_FAIL);
  const path damaged = ArchiveWith("second.txt");
  String bytes = ReadWholeFile(damaged);
  // The name is first found in the entry's local header, in front of the content. Skipping its 10
  // letters and one byte more flips a bit of the content, which then no longer fits its checksum.
  bytes[bytes.find("second.txt") + 11] ^= 1;
  WriteWholeFile(damaged, bytes);
  EXPECT_EQ(unzip(damaged), E_FAIL);

  const std::vector<path> entries = ListFolder(m_inside);
  EXPECT_EQ(entries, (std::vector{m_inside / "first.txt", m_inside / "out"}));
  EXPECT_EQ(ReadWholeFile(m_inside / "first.txt"), "old");
}

}  // namespace
}  // namespace kelvo
