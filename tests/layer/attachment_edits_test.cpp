/*
 * Adds, updates and deletes files attached to wells, by object id and by global id, and checks the
 * result of each file and what the store holds afterwards. The helpers run an operation inside
 * InUnit and hand it the fixture's layer, options and outcome; Results then gives an id and a code
 * or ok per file, with -1 where there is no id. Without rollback a failing file does not stop the
 * others, and the call itself succeeds.
 */
#include "edit/rows/attachment_edits.h"

#include "com/error_info.h"
#include "edit_fixture.h"
#include "host/environment.h"
#include "host/uploads.h"
#include "json/document.h"
#include "module/results.h"
#include "support/test_service.h"

namespace orvane::test {
namespace {

// Well 1 and its file 1 (C) are Ann's, well 2 and its file 2 (D) are Bob's.
class AttachmentEdits : public EditTest {
 protected:
  AttachmentEdits() {
    Insert(wells, {{"creator", "ann"}, {"global_id", kGuidA}});
    Insert(wells, {{"creator", "bob"}, {"global_id", kGuidB}});
    store->Add(1, {.globalId = kGuidC, .name = "ann", .data = "1"});
    store->Add(2, {.globalId = kGuidD, .name = "bob", .data = "2"});
  }

  HRESULT Edit(decltype(AddAttachments) operation, const std::vector<Attachment>& files) {
    return InUnit(*layer, [&] { operation(*layer, files, options, outcome); });
  }
  // $A to $D stand for the global ids, $a and $c for those in lower case without braces.
  HRESULT Edit(decltype(AddAttachments2) operation, String json) {
    // The character behind the opening brace names the id, so ids used here must differ in it.
    // Leaving out the first character and taking 36 drops both braces.
    for (const String id : {kGuidA, kGuidB, kGuidC, kGuidD}) {
      json =
          Replace(Replace(json, "$" + id.substr(1, 1), id), "$" + ToLower(id.substr(1, 1)), ToLower(id.substr(1, 36)));
    }
    const ComPtr<IJSONArray> array = ParseJSON<IJSONArray>(json);
    return InUnit(*layer, [&] { operation(*layer, array, options, outcome); });
  }
  // A parent of -1 accepts files of whichever well; another value requires that the files belong
  // to it.
  HRESULT DeleteIds(const std::vector<int64_t>& ids, int64_t parent = -1) {
    return InUnit(*layer, [&] { DeleteAttachments(*layer, ids, parent, options, outcome); });
  }
  HRESULT DeleteGlobalIds(const Texts& ids) {
    return InUnit(*layer, [&] { DeleteAttachmentsByGlobalIDs(*layer, ids, options, outcome); });
  }
  // "parent name data".
  Texts Files() {
    Texts files;
    store->Find({.data = true},
                [&](Attachment& file) { files.push_back(Format("%d %s %s", file.parentId, file.name, file.data)); });
    return files;
  }

  // Order matters: the table must exist before attachments are enabled on it, and the layer is
  // opened last. These run before the constructor's body, which fills both tables.
  ComPtr<ITable> wells = db.Create(Class("wells").Points().Tracked());
  ComPtr<IAttachments> store = db.EnableAttachments(wells);
  ComPtr<GraphicFeatureLayer> layer = LayerOn("wells");
};

TEST_F(AttachmentEdits, ByObjectIdEachFileHasItsResult) {
  // Well 9 does not exist, so the first file fails, yet its byte is counted: 1 + 3 gives the 4
  // below.
  ASSERT_OK(Edit(AddAttachments, {{.parentId = 9, .data = "x"}, {.parentId = 1, .name = "new", .data = "345"}}));
  EXPECT_EQ(Results(), (Texts{"-1 9", "3 ok"}));
  EXPECT_EQ(outcome.dataBytes, 4);
  ASSERT_OK(
      Edit(UpdateAttachments,
           {{.id = 9, .parentId = 1}, {.id = 1, .parentId = 2}, {.id = 2, .parentId = 2, .name = "b", .data = "B"}}));
  // File 1 exists but belongs to well 1, so naming well 2 as its parent fails with the same code
  // as the missing file 9.
  EXPECT_EQ(Results(), (Texts{"9 10", "1 10", "2 ok"}));
  ASSERT_OK(DeleteIds({-1, 9, 1}));
  EXPECT_EQ(Results(), (Texts{"-1 11", "9 11", "1 ok"}));
  EXPECT_EQ(Files(), (Texts{"1 new 345", "2 b B"}));
}

TEST_F(AttachmentEdits, WithRollbackAFailureFailsTheCall) {
  options.rollbackOnFailure = true;
  EXPECT_EQ(DeleteIds({1, 9, 2}), E_NO_SUCH_ROW);
  // The call stops at the first failure, so file 2 has no result, and the success of file 1 is
  // turned into code 4 because it was rolled back.
  EXPECT_EQ(Results(), (Texts{"1 4", "9 11"}));
  EXPECT_EQ(DeleteGlobalIds({kGuidC, kGuidA}), E_ATTACHMENT_MISSING);
  EXPECT_EQ(Results(), (Texts{"1 4", "-1 62"}));
  EXPECT_EQ(TakeErrorInfo().value().description, Format("Attachment with globalId %s is missing.", kGuidA));
  EXPECT_EQ(Edit(AddAttachments2, R"([{"globalId": "$A", "parentGlobalId": "$A", "data": "eA=="},
                                      {"globalId": "$B", "parentGlobalId": "$C", "data": "eA=="}])"),
            E_PARENT_NOT_ACCESSIBLE);
  EXPECT_EQ(Results(), (Texts{"3 4", "-1 12"}));
  EXPECT_EQ(Files(), (Texts{"1 ann 1", "2 bob 2"}));
}

TEST_F(AttachmentEdits, ByGlobalIdAnyFormOfAnIdIsFound) {
  // Only the first is complete. The others, in turn: no global id, an unreadable one, an
  // unreadable parent, the id that file 1 already has, and an upload that is not known. A file may
  // carry the same global id as a well, as the first does with B.
  ASSERT_OK(Edit(AddAttachments2, R"([{"globalId": "$b", "parentGlobalId": "$a", "name": "new", "data": "eA=="},
      {"parentGlobalId": "$A"}, {"globalId": "x"}, {"globalId": "$A", "parentGlobalId": "x"},
      {"globalId": "$C", "parentGlobalId": "$A", "data": "eA=="},
      {"globalId": "$A", "parentGlobalId": "$A", "uploadId": "https://example.org/x"}])"));
  EXPECT_EQ(Results(), (Texts{"3 ok", "-1 19", "-1 80070057", "-1 29", "-1 9", "-1 28"}));
  // The id was sent in lower case without braces but is reported in its full form.
  EXPECT_EQ(outcome.results[0].globalId, kGuidB);

  ASSERT_OK(Edit(UpdateAttachments2, R"([{"globalId": "$A"}, {"globalId": "$d", "parentGlobalId": "$b", "name": "b"},
                                        {"globalId": "$C", "parentGlobalId": "$B", "name": "a"}])"));
  EXPECT_EQ(Results(), (Texts{"-1 62", "2 ok", "1 ok"}));
  EXPECT_EQ(Files()[0], "1 a 1") << "It stays at its parent.";
  // The same file named twice, in two spellings, is deleted once and reported as ok both times.
  ASSERT_OK(DeleteGlobalIds({"x", "", ToLower(kGuidC), kGuidC}));
  EXPECT_EQ(Results(), (Texts{"-1 80070057", "-1 20", "1 ok", "1 ok"}));
  EXPECT_EQ(Files(), (Texts{"1 new x", "2 b 2"}));
}

TEST_F(AttachmentEdits, TheBytesMayComeFromAnUpload) {
  const TestService hosted(db);
  ComPtr<IPropertySet> environment;
  Must(CreatePropertySet(environment.Out()));
  // Declared after the host and the environment it refers to, so it ends before they do.
  // StoreUpload and the edit both run within it.
  const RequestScope request(environment, &hosted.Host(), nullptr);
  WriteWholeFile(db.Folder() / "sent", "uploaded");
  const UploadItem item = StoreUpload((db.Folder() / "sent").string(), "photo.jpg");

  ASSERT_OK(Edit(UpdateAttachments2, Format(R"([{"globalId": "$C", "uploadId": "%s"}])", item.id)));
  // Only the bytes are replaced: the file keeps its name ann and does not become photo.jpg.
  EXPECT_EQ(Files(), (Texts{"1 ann uploaded", "2 bob 2"}));
  EXPECT_EQ(outcome.dataBytes, 8);
}

TEST_F(AttachmentEdits, FilesOfParentsOutOfReachStayAsTheyAre) {
  // The setting is on only while the first layer is opened, so the second one is guarded by
  // ownership alone.
  settings.enforceDefinitionQueryDuringEdit = true;
  const auto byDefinition = LayerOn("wells", R"("definition": "creator = CURRENT_USER")");
  settings.enforceDefinitionQueryDuringEdit = false;
  LetOnlyOwnersEdit();
  const auto byOwner = LayerOn("wells");
  // Refused edits leave no trace and file 1 is set to the same values again, so the second round
  // can expect the same files.
  for (const auto& guarded : {byDefinition, byOwner}) {
    layer = guarded;
    ASSERT_OK(Edit(AddAttachments, {{.parentId = 2, .data = "x"}}));
    EXPECT_EQ(Results(), Texts{"-1 8"});
    ASSERT_OK(Edit(UpdateAttachments, {{.id = 2, .parentId = 1}, {.id = 1, .parentId = 1, .name = "a", .data = "A"}}));
    EXPECT_EQ(Results(), (Texts{"2 64", "1 ok"}));
    ASSERT_OK(DeleteIds({2, -1}));
    // A file out of reach and one that does not exist get the same code, so a caller cannot tell
    // them apart.
    EXPECT_EQ(Results(), (Texts{"2 64", "-1 64"}));
    ASSERT_OK(DeleteIds({1}, 2));
    EXPECT_EQ(Results(), Texts{"1 64"});
    ASSERT_OK(Edit(AddAttachments2, R"([{"globalId": "$A", "parentGlobalId": "$B", "data": "eA=="}])"));
    // Hidden by the definition, Bob's well counts as not found, with the code that a missing
    // parent gets above; seen but owned by Bob, it gets a code of its own.
    EXPECT_EQ(Results(), Texts{guarded.Get() == byOwner.Get() ? "-1 13" : "-1 12"});
    // Naming Ann's well as the parent does not help: the well that file D really belongs to
    // decides.
    ASSERT_OK(Edit(UpdateAttachments2, R"([{"globalId": "$D", "parentGlobalId": "$A", "name": "mine"}])"));
    EXPECT_EQ(Results(), Texts{"-1 63"});
    ASSERT_OK(DeleteGlobalIds({kGuidD}));
    EXPECT_EQ(Results(), Texts{"-1 63"});
    EXPECT_EQ(Files(), (Texts{"1 a A", "2 bob 2"}));
  }
}

}  // namespace
}  // namespace orvane::test
