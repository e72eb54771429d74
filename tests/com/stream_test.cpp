/*
 * Tests that memory and file streams seek, write and read alike, that a file reaches its target
 * only through Commit, and that failures to open are reported. Files live in a temporary folder,
 * and both kinds of stream go through the same steps behind IStream.
 */
#include "com/stream.h"

#include <gtest/gtest.h>

#include "base/files.h"
#include "com/error_info.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

TEST(Stream, MemoryAndFileBehaveAlike) {
  const TempFolder folder;
  const ComPtr<IMemoryStream> memory = CreateMemoryStream();
  const ComPtr<IStream> file = CreateFile((folder.Path() / "a").native());
  for (IStream* stream : {static_cast<IStream*>(memory), file.Get()}) {
    test::Must(WriteBytes(stream, "abcdef"));
    // Writing at position 4 replaces "ef" and extends the content to seven bytes. Seeking two
    // further leaves a gap that must read as zeros, and "!" lands at position 9, so the length is
    // 10.
    test::Must(stream->Seek(-2, SeekFrom::end));
    test::Must(WriteBytes(stream, "XYZ"));
    test::Must(stream->Seek(2, SeekFrom::position));
    test::Must(WriteBytes(stream, "!"));
    // Eleven before the end lies ahead of the start, and the next offset would overflow.
    EXPECT_EQ(stream->Seek(-11, SeekFrom::end), E_INVALIDARG);
    EXPECT_EQ(stream->Seek(INT64_MAX, SeekFrom::end), E_INVALIDARG);

    test::Must(stream->Seek(1, SeekFrom::start));
    const String rest = ReadRest(stream);
    EXPECT_EQ(rest, String("bcdXYZ\0\0!", 9));

    char byte;
    // The 7 shows that Read sets the count even at the end, where reading nothing is still S_OK.
    uint32_t read = 7;
    EXPECT_EQ(stream->Read(&byte, 1, &read), S_OK);
    EXPECT_EQ(read, 0u);
  }
}

TEST(Stream, AFileAppearsOnlyWhenCommitted) {
  const TempFolder folder;
  const path target = folder.Path() / "new/folder/answer.json";
  ComPtr<IStream> stream = CreateFile(target.native());
  test::Must(WriteBytes(stream, "first"));
  EXPECT_FALSE(exists(target));
  EXPECT_EQ(stream->Commit(), S_OK);
  EXPECT_EQ(WriteBytes(stream, "late"), E_ACCESSDENIED);

  stream = CreateFile(target.native());
  test::Must(WriteBytes(stream, "abandoned"));
  // Dropping the stream without Commit must keep the earlier content and leave no other file in
  // the folder, which the listing checks.
  stream.Reset();

  const String content = ReadWholeFile(target);
  const std::vector<path> entries = ListFolder(target.parent_path());
  EXPECT_EQ(content, "first");
  EXPECT_EQ(entries, std::vector{target});
}

TEST(Stream, AFailureNamesTheFileButNotItsFolder) {
  const TempFolder folder;
  const auto open = [](const path& file) { return Guarded([&] { OpenFile(file.native()); }); };
  EXPECT_EQ(open(folder.Path() / "gone.txt"), E_FILE_NOT_FOUND);
  // The message gives the bare file name, without the temporary folder's path.
  EXPECT_EQ(TakeErrorInfo().value().description, "File 'gone.txt': No such file or directory.");
  EXPECT_EQ(open(folder.Path()), E_ACCESSDENIED);
}

}  // namespace
}  // namespace kelvo
