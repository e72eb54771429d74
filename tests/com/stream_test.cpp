#include "com/stream.h"

#include <gtest/gtest.h>

#include "base/files.h"
#include "com/error_info.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

TEST(Stream, MemoryAndFileBehaveAlike) {
  const TempFolder folder;
  ComPtr<IMemoryStream> memory;
  ComPtr<IStream> file;
  ASSERT_EQ(CreateMemoryStream(memory.Out()), S_OK);
  ASSERT_EQ(CreateFile((folder.Path() / "a").native(), file.Out()), S_OK);
  for (IStream* stream : {static_cast<IStream*>(memory), file.Get()}) {
    test::Must(WriteBytes(stream, "abcdef"));
    test::Must(stream->Seek(-2, SeekFrom::end));
    test::Must(WriteBytes(stream, "XYZ"));
    test::Must(stream->Seek(2, SeekFrom::position));
    test::Must(WriteBytes(stream, "!"));
    EXPECT_EQ(stream->Seek(-11, SeekFrom::end), E_INVALIDARG);
    EXPECT_EQ(stream->Seek(INT64_MAX, SeekFrom::end), E_INVALIDARG);

    String rest;
    test::Must(stream->Seek(1, SeekFrom::start));
    EXPECT_EQ(ReadRest(stream, &rest), S_OK);
    EXPECT_EQ(rest, String("bcdXYZ\0\0!", 9));

    char byte;
    uint32_t read = 7;
    EXPECT_EQ(stream->Read(&byte, 1, &read), S_OK);
    EXPECT_EQ(read, 0u);
  }
}

TEST(Stream, AFileAppearsOnlyWhenCommitted) {
  const TempFolder folder;
  const path target = folder.Path() / "new/folder/answer.json";
  ComPtr<IStream> stream;
  ASSERT_EQ(CreateFile(target.native(), stream.Out()), S_OK);
  test::Must(WriteBytes(stream, "first"));
  EXPECT_FALSE(exists(target));
  EXPECT_EQ(stream->Commit(), S_OK);
  EXPECT_EQ(WriteBytes(stream, "late"), E_ACCESSDENIED);

  ASSERT_EQ(CreateFile(target.native(), stream.Out()), S_OK);
  test::Must(WriteBytes(stream, "abandoned"));
  stream.Reset();

  String content;
  std::vector<path> entries;
  test::Must(ReadWholeFile(target, &content));
  test::Must(ListFolder(target.parent_path(), &entries));
  EXPECT_EQ(content, "first");
  EXPECT_EQ(entries, std::vector{target});
}

TEST(Stream, AFailureNamesTheFileButNotItsFolder) {
  const TempFolder folder;
  ComPtr<IStream> stream;
  EXPECT_EQ(OpenFile((folder.Path() / "gone.txt").native(), stream.Out()), E_FILE_NOT_FOUND);
  EXPECT_EQ(TakeErrorInfo().value().description, "File 'gone.txt': No such file or directory.");
  EXPECT_EQ(OpenFile(folder.Path().native(), stream.Out()), E_ACCESSDENIED);
}

}  // namespace
}  // namespace kelvo
