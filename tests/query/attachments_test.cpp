/*
 * Queries the files attached to wells, by requests to a layer and by direct calls, and checks
 * which files come back and in what form. The fixture fills a geodatabase and describes a map; a
 * test may change the options and then builds a TestService from both. Groups turns a reply into
 * one short text, so that a table of cases compares results and errors alike. The ids in the
 * direct calls are those of the files, which follow from the order of the inserts.
 */
#include <gmock/gmock.h>

#include "faces/com_queries.h"
#include "service/graphic_orvane.h"
#include "support/test_service.h"

namespace orvane::test {
namespace {

using namespace kelvo::test;

// Ann's well 1 has three files and Bob's well 2 one; the map hides well 3 with its file.
class Attachments : public ::testing::Test {
 protected:
  Attachments() {
    wells = db.Create(Class("wells").Points().Text("name").Text("secret").Tracked());
    // Notes gets no attachments, so that layer 1 of the map can show how a query for them is
    // refused.
    db.Create(Class("notes").Text("text"));
    const auto files = db.EnableAttachments(wells);
    for (const char* name : {"old", "new", "closed"}) {
      Insert(wells, {{"name", name}, {"creator", *name == 'n' ? "bob" : "ann"}});
    }
    // File n holds n bytes and gets the id n, so a size or an id in a test points to one file. The
    // files of well 1 are not neighbours, as c.png comes between them, so the groups must be
    // formed by parent.
    const std::tuple<int64_t, const char*, const char*, const char*> rows[] = {{1, "a.png", "image/png", "1"},
                                                                               {1, "b.txt", "text/plain", "22"},
                                                                               {2, "c.png", "image/png", "333"},
                                                                               {1, "d.txt", "text/plain", "4444"},
                                                                               {3, "e.txt", "text/plain", "55555"}};
    for (const auto& [parent, name, type, data] : rows) {
      Attachment file;
      file.name = name;
      file.contentType = type;
      file.keywords = "survey";
      file.data = data;
      files->Add(parent, file);
    }
    // The field secret stays in the table but is hidden by the map, so a condition that names it
    // must fail as if it did not exist.
    options.map = R"({"layers": [{"id": 0, "name": "Wells", "source": "wells", "definition": "name <> 'closed'",
        "fields": [{"name": "secret", "visible": false}]}], "tables": [{"id": 1, "name": "Notes", "source": "notes"}]})";
  }

  // "1:a.png,b.txt 2:c.png" and "+" when more is left, or the error's message.
  static String Groups(TestService& service, std::string_view members, std::string_view layer = "layers/0") {
    // The members come without their braces, so an empty text becomes the request {}.
    const Answer answer = service.Ask(layer, "queryAttachments", Format("{%s}", members));
    if (answer.status != 200) return Format("%d %s", answer.status, answer.Error());
    std::vector<String> groups;
    // A path that leads nowhere reads as "absent", which ends the loop after the last group. A
    // reply without groups gives an empty text, while an error starts with its status.
    for (int i = 0; answer.At(Format("attachmentGroups/%d", i)) != "absent"; ++i) {
      groups.push_back(answer.At(Format("attachmentGroups/%d/parentObjectId", i)) + ":" +
                       answer.At(Format("attachmentGroups/%d/attachmentInfos/*/name", i)));
    }
    if (answer.At("exceededTransferLimit") == "true") groups.push_back("+");
    return Join(groups, " ");
  }

  TestGeodatabase db;
  ComPtr<ITable> wells;
  // Change these before the TestService is built from them.
  ServiceOptions options;
};

TEST_F(Attachments, AreChosenByParentAndByTheirOwnFacts) {
  TestService service(db, options);
  // The inserts name no global id, so it is read back from the row of well 2.
  const String globalId = ToLower(ValueOf(wells, 2, "global_id").AsText());
  // Criteria narrow each other: "1=1" beside the id 2 still gives well 2 alone. Offset and count
  // run over the files of all groups in the order a, b, d, c, so offset 3 reaches c.png and a
  // count of 3 leaves it as the "+". All files share one keyword, so distinct keywords keep only
  // a.png. A quote inside a keyword is part of the text and matches nothing.
  const std::pair<String, const char*> cases[] = {
      {R"("objectIds": "1,2,3")", "1:a.png,b.txt,d.txt 2:c.png"},
      {Format(R"("globalIds": "%s")", globalId), "2:c.png"},
      {R"("definitionExpression": "name <> 'old'")", "2:c.png"},
      {R"("objectIds": [2], "definitionExpression": "1=1")", "2:c.png"},
      {Format(R"("globalIds": ["%s"], "definitionExpression": "1=1")", globalId), "2:c.png"},
      {R"("objectIds": "1,2", "attachmentTypes": "image/png")", "1:a.png 2:c.png"},
      {R"("objectIds": "1,2", "size": "2,3")", "1:b.txt 2:c.png"},
      {R"("objectIds": "1,2", "size": [2, 3])", "1:b.txt 2:c.png"},
      {R"("objectIds": "1,2", "attachmentTypes": ["image/png"])", "1:a.png 2:c.png"},
      {R"("objectIds": "1,2", "keywords": ["repair"])", ""},
      {R"("objectIds": "1,2", "keywords": "x' OR '1'='1")", ""},
      {R"("objectIds": "1,2", "returnDistinctKeywords": true)", "1:a.png"},
      {R"("objectIds": "1", "orderByFields": "size DESC", "resultOffset": 1, "resultRecordCount": 1)", "1:b.txt +"},
      {R"("objectIds": "1,2", "resultRecordCount": 3)", "1:a.png,b.txt,d.txt +"},
      {R"("objectIds": "1,2", "resultOffset": 3, "resultRecordCount": 1)", "2:c.png"},
      {R"("definitionExpression": "1=1", "attachmentsDefinitionExpression": "size > 3")", "1:d.txt"},
  };
  for (const auto& [members, expected] : cases) EXPECT_EQ(Groups(service, members), expected) << members;
}

TEST_F(Attachments, BadRequestsAreNamed) {
  TestService service(db, options);
  // The condition with ") OR (" is balanced only once it is put inside brackets, where it would
  // undo the other criteria; it has to be judged on its own.
  const std::pair<const char*, const char*> cases[] = {
      {"", "400 Unable to get feature attachments."},
      {R"("objectIds": "x")", "400 Invalid value for parameter: objectIds."},
      {R"("objectIds": "-1", "definitionExpression": "1=1")", "400 Invalid value for parameter: objectIds."},
      {R"("globalIds": "x")", "400 Invalid value for parameter: globalIds."},
      {R"("objectIds": "1", "size": "1,big")", "400 Invalid value for parameter: size."},
      {R"("definitionExpression": "secret IS NULL")", "400 Invalid query"},
      {R"("objectIds": "1", "attachmentsDefinitionExpression": "1=1) OR (1=1")", "400 Invalid query"},
      {R"("objectIds": "1", "orderByFields": "1; DROP TABLE wells")", "400 Invalid query"},
  };
  for (const auto& [members, expected] : cases) EXPECT_EQ(Groups(service, members), expected) << members;
  EXPECT_EQ(
      service.Ask("layers/0", "queryAttachments", R"({"definitionExpression": "secret = 1"})").At("error/details/0"),
      "Field 'secret' does not exist.");
  EXPECT_EQ(Groups(service, R"("objectIds": "1")", "layers/1"), "400 This layer is NOT attachments enabled");

  options.capabilities = "Create";
  // The changed options need a service of their own; without the query capability even a
  // well-formed request must fail.
  TestService closed(db, options);
  EXPECT_NE(closed.Ask("layers/0", "queryAttachments", R"({"objectIds": "1"})").status, 200);
}

TEST_F(Attachments, ThoseOfOtherUsersAreMissingWithoutAnError) {
  options.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}};
  options.caller.user = "bob";
  TestService service(db, options);
  // Well 1 is Ann's, so Bob gets an empty result and no hint that it exists.
  EXPECT_EQ(Groups(service, R"("objectIds": "1")"), "");
  // The condition overflows for the sizes 4 and 5, which are not Bob's.
  EXPECT_EQ(Groups(service, R"("definitionExpression": "1=1",
                               "attachmentsDefinitionExpression": "9223372036854775804 + size > 0")"),
            "2:c.png");

  // Outside a request nobody asks, and so nothing is anybody's own.
  const std::vector<int64_t> ids{1, 3};
  // File 3 is Bob's and the options still name him, yet the direct call must not return it.
  EXPECT_TRUE(QueryAttachmentData(service.Service(), "", 0, ids, TransportType::Embedded)->Value().empty());
}

TEST_F(Attachments, TheirBytesComeEmbeddedOrByAddress) {
  TestService service(db, options);
  // File 5 belongs to the well that the map hides and 99 does not exist; both are left out
  // silently, and only b.txt remains.
  const std::vector<int64_t> ids{2, 5, 99};
  auto data = QueryAttachmentData(service.Service(), "", 0, ids, TransportType::Embedded);
  ASSERT_EQ(data->Value().size(), 1u);
  EXPECT_EQ(data->Value()[0]->Value().data, "22");

  data = QueryAttachmentData(service.Service(), "", 0, ids, TransportType::Url);
  const Attachment& file = data->Value().at(0)->Value();
  // The last part of the address is the name of a file in the output directory. The two are joined
  // without a separator, so the directory must end with one.
  const String bytes = ReadWholeFile(service.Service().map.outputDirectory + file.url.substr(file.url.rfind('/') + 1));
  EXPECT_EQ(bytes, "22");
  EXPECT_EQ(file.data, "");

  // An empty list of ids must mean no files, not a missing filter that lets all of them through.
  for (const std::vector<int64_t>& none : {std::vector<int64_t>{}, {-1}}) {
    EXPECT_TRUE(QueryAttachmentData(service.Service(), "", 0, none, TransportType::Embedded)->Value().empty());
    EXPECT_TRUE(QueryAttachmentInfos(service.Service(), "", 0, none)->Value().empty());
  }
  EXPECT_EQ(Guarded([&] { QueryAttachmentInfos(service.Service(), "", 1, ids); }), E_INVALIDARG);
  // This reads the error that the failed call above left behind, so no other call may come between
  // them.
  EXPECT_EQ(TakeErrorInfo().value().description, "Layer or Table with ID: 1 does not support Attachments.");
}

}  // namespace
}  // namespace orvane::test
