#include "geodatabase/attachments.h"

#include <gd.h>
#include <gmock/gmock.h>

#include "base/text.h"
#include "com/class_table.h"
#include "json/document.h"
#include "json/writer.h"
#include "version_helpers.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

Attachment File(String name, String type, String data, String keywords = "") {
  Attachment file;
  file.name = std::move(name);
  file.contentType = std::move(type);
  file.data = std::move(data);
  file.keywords = std::move(keywords);
  return file;
}

class Attachments : public ::testing::Test {
 protected:
  Attachments() {
    for (const char* name : {"Mill", "Inn"}) Insert(houses, {{"name", name}});
    files->Add(2, File("menu", "text/plain", "soup", "food, Prices"));
    files->Add(1, File("wheel", "image/png", String("\0\1\2\3\4\5", 6)));
    files->Add(2, File("door", "image/jpeg", "jp", "priceless"));
  }

  std::vector<Attachment> Find(const AttachmentQuery& query) {
    std::vector<Attachment> found;
    files->Find(query, [&](Attachment& file) { found.push_back(file); });
    return found;
  }

  TestGeodatabase database;
  ComPtr<ITable> houses = database.Create(Class("houses").Text("name").History(Registration::BranchVersioned));
  ComPtr<IAttachments> files = database.EnableAttachments(houses);
};

TEST_F(Attachments, AreFoundByEveryCriterion) {
  using Query = AttachmentQuery;
  const String mill = ToLower(ValueOf(houses, 1, "global_id").Text());
  const std::pair<std::function<void(Query&)>, const char*> cases[] = {
      {[](Query&) {}, "1:wheel 2:menu 2:door"},
      {[](Query& query) { query.parents = {2, 99}; }, "2:menu 2:door"},
      {[](Query& query) { query.parents = {99}; }, ""},
      {[&](Query& query) { query.parentGlobalIds = {mill}; }, "1:wheel"},
      {[](Query& query) { query.parentWhere = "name = 'Inn'"; }, "2:menu 2:door"},
      {[](Query& query) { query.ids = {2, 3}, query.parents = {2}; }, "2:door"},
      {[](Query& query) { query.globalIds = {GuidText(NewGuid())}; }, ""},
      {[](Query& query) { query.types = {"PNG", "text/plain"}; }, "1:wheel 2:menu"},
      {[](Query& query) { query.keywords = {"prices"}; }, "2:menu"},
      {[](Query& query) { query.minSize = 3, query.maxSize = 4; }, "2:menu"},
      {[](Query& query) { query.where = "name LIKE 'd%'"; }, "2:door"},
      {[](Query& query) { query.orderBy = "name", query.offset = 1, query.count = 1; }, "2:door"},
  };
  for (const auto& [narrow, expected] : cases) {
    Query query;
    narrow(query);
    std::vector<String> names;
    for (const Attachment& file : Find(query)) names.push_back(Format("%d:%s%s", file.parentId, file.name, file.data));
    EXPECT_EQ(Join(names, " "), expected);
  }
}

// With many files the houses are searched first, and the files again once most houses turn out to have none.
TEST_F(Attachments, OfManyHousesFillThePageInTheOrderOfTheirHouses) {
  database.Sql(
      "WITH RECURSIVE n(i) AS (SELECT 3 UNION ALL SELECT i + 1 FROM n WHERE i < 8000) "
      "INSERT INTO houses(object_id, name) SELECT i, 'House' FROM n");
  for (const int64_t first : {3, 6001}) {
    const String table = QuoteName(files->GetTable()->Name());
    database.Sql("DELETE FROM " + table);
    database.Sql(
        Format("INSERT INTO %s(name, parent_global_id, size, data) SELECT 'photo', global_id, 1, x'01' "
               "FROM houses WHERE object_id >= %d AND object_id < %d ORDER BY object_id DESC",
               table, first, first + 1500));
    for (const int64_t offset : {0, 740, 749, 750}) {
      AttachmentQuery query;
      query.parentWhere = "MOD(object_id, 2) = 1", query.offset = offset, query.count = 10;
      std::vector<int64_t> expected, found;
      for (int64_t i = offset; i < std::min<int64_t>(offset + 10, 750); ++i) expected.push_back(first + 2 * i);
      for (const Attachment& file : Find(query)) found.push_back(file.parentId);
      EXPECT_EQ(found, expected) << first << " from " << offset;
    }
  }
}

TEST_F(Attachments, AreChangedDeletedAndGoWithTheirParent) {
  AttachmentQuery withData;
  withData.data = true;
  Attachment wheel = Find(withData).at(0);
  EXPECT_EQ(wheel.data, String("\0\1\2\3\4\5", 6));
  wheel.data = "new";
  wheel.parentId = 2;
  files->Update(wheel);
  Delete(houses, 2);
  ASSERT_EQ(Find(withData).size(), 1u);
  EXPECT_EQ(Find(withData)[0].size, 3);
  EXPECT_THAT(Rows(database.Open("houses_attachments"), "data"), ElementsAre("new"));

  EXPECT_EQ(Guarded([&] { files->Add(2, wheel); }), E_NO_SUCH_ROW);
  files->Delete(wheel.id);
  EXPECT_EQ(Guarded([&] { files->Delete(wheel.id); }), E_NO_SUCH_ROW);
}

TEST_F(Attachments, ALargeFileIsWholeInItsTableItsHistoryAndABranch) {
  String bytes(3'300'000, '\0');
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * 2654435761U >> 13);
  Attachment plan = File("plan", "image/tiff", "");
  plan.dataFile = (database.Folder() / "plan").string();
  WriteWholeFile(plan.dataFile, bytes);
  const auto isWhole = [&](ITable* parents, int64_t id) {
    AttachmentQuery query;
    query.ids = {id};
    query.data = true;
    bool same = false;
    parents->GetAttachments()->Find(
        query, [&](Attachment& file) { same = file.size == std::ssize(bytes) && file.data == bytes; });
    return same;
  };

  const int64_t added = files->Add(1, plan);
  EXPECT_TRUE(isWhole(houses, added));
  const Moment before = database->GetMoment();
  Attachment menu = plan;
  menu.id = 1;
  files->Update(menu);
  files->Delete(added);
  EXPECT_TRUE(isWhole(houses, 1));
  EXPECT_FALSE(isWhole(TableAt(houses, "", before), 1));
  EXPECT_TRUE(isWhole(TableAt(houses, "", before), added));

  const Branch branch = Branch::Create(database.Get(), "plan");
  const ComPtr<IAttachments> planned = branch.Open("houses")->GetAttachments();
  const int64_t inBranch = planned->Add(1, plan);
  EXPECT_TRUE(isWhole(branch.Open("houses"), inBranch));
  EXPECT_FALSE(isWhole(houses, inBranch));
  branch.Reconcile();
  branch->Post("");
  EXPECT_TRUE(isWhole(houses, inBranch));
}

TEST_F(Attachments, TravelAsJSON) {
  AttachmentQuery wheel;
  wheel.ids = {2};
  wheel.data = true;
  const Attachment original = Find(wheel).at(0);
  JSONWriter writer;
  files->WriteJSON(original, "", "", writer);
  const ComPtr<IJSONObject> json = ParseJSON(writer.TakeText());
  files->Delete(2);

  const ComPtr<IRow> row = database.Open("houses_attachments")->CreateRow();
  files->FillRow(json, true, {}, row);
  row->Store();
  wheel.ids = {row->Id()};
  Attachment copy = Find(wheel).at(0);
  copy.id = original.id;
  EXPECT_EQ(copy, original);

  json->Put("parentGlobalId", GuidText(NewGuid()));
  EXPECT_EQ(Guarded([&] { files->FillRow(json, true, {}, row); }), E_NO_SUCH_ROW);
  files->WriteJSON(original, (database.Folder() / "wheel").string(), "http://here/wheel", writer);
  EXPECT_THAT(writer.TakeText(), HasSubstr(R"("url":"http://here/wheel")"));
  EXPECT_EQ(std::filesystem::file_size(database.Folder() / "wheel"), 6u);
}

TEST(AttachmentObjects, AnArrayIsSavedWithItsElements) {
  ComPtr<IAttachmentArray> array, loaded;
  ASSERT_OK(CreateObject(kAttachmentDataArrayClass, array.Out()));
  array->Value().push_back(MakeObject(File("a", "text/plain", String("\0b", 2)), kAttachmentDataType));
  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  ASSERT_OK(SaveObject(array, stream, true));
  Must(stream->Seek(0, SeekFrom::start));
  ASSERT_OK(LoadObject(stream, loaded.Out()));
  EXPECT_EQ(loaded->Value().at(0)->Value(), array->Value()[0]->Value());
}

TEST(ResizeImage, ShrinksPicturesAndLeavesAllElse) {
  const std::pair<void* (*)(gdImagePtr, int*), gdImagePtr (*)(int, void*)> formats[] = {
      {gdImagePngPtr, gdImageCreateFromPngPtr},
      {gdImageGifPtr, gdImageCreateFromGifPtr},
      {gdImageWebpPtr, gdImageCreateFromWebpPtr},
      {[](gdImagePtr image, int* size) { return gdImageJpegPtr(image, size, 80); }, gdImageCreateFromJpegPtr}};
  using Image = std::unique_ptr<gdImage, decltype(&gdImageDestroy)>;
  for (const auto& [write, read] : formats) {
    int size = 0;
    void* bytes = write(Image(gdImageCreateTrueColor(40, 20), gdImageDestroy).get(), &size);
    Attachment picture = File("picture", "", String(static_cast<char*>(bytes), size));
    gdFree(bytes);
    EXPECT_EQ(ResizeImage(&picture, 40), S_FALSE);
    ASSERT_OK(ResizeImage(&picture, 10));
    const Image small(read(static_cast<int>(picture.size), picture.data.data()), gdImageDestroy);
    EXPECT_EQ(std::pair(gdImageSX(small), gdImageSY(small)), std::pair(10, 5));
  }
  // A phone held upright: the sensor's picture is wider than high, and a note has it turned.
  const String exif(
      "\xFF\xE1\0\x22"
      "Exif\0\0II\x2A\0\x08\0\0\0\1\0\x12\1\3\0\1\0\0\0\6\0\0\0\0\0\0\0",
      36);
  int size = 0;
  void* bytes = gdImageJpegPtr(Image(gdImageCreateTrueColor(40, 20), gdImageDestroy).get(), &size, 80);
  Attachment photo = File("photo", "", String(static_cast<char*>(bytes), size).insert(2, exif));
  gdFree(bytes);
  EXPECT_EQ(ResizeImage(&photo, 20), S_FALSE);
  ASSERT_OK(ResizeImage(&photo, 10));
  EXPECT_THAT(photo.data, HasSubstr(String("\1\x12\0\3\0\0\0\1\0\6", 10)));
  const Image small(gdImageCreateFromJpegPtr(static_cast<int>(photo.size), photo.data.data()), gdImageDestroy);
  EXPECT_EQ(std::pair(gdImageSX(small), gdImageSY(small)), std::pair(20, 10));

  Attachment text = File("text", "image/png", "no picture");
  EXPECT_EQ(ResizeImage(&text, 10), S_FALSE);
  EXPECT_EQ(text.data, "no picture");
}

}  // namespace
}  // namespace kelvo::test
