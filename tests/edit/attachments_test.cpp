/*
 * Tests how files attached to features are added, listed, read, replaced and deleted, and what is
 * refused. Some tests send HTTP requests to a running program through ServedFiles, the others put
 * operations to a TestService with Ask. Both start from the wells of WellsWithFiles, whose two
 * files take the ids 1 and 2, so the next file added gets 3. Uploaded writes a file into the
 * service's upload folder and returns the JSON input that names it. Stored reads the files
 * straight from the geodatabase, which shows what an operation left behind whatever its answer
 * said.
 */
#include "geodatabase/attachments.h"

#include <random>

#include "module/results.h"
#include "service/graphic_orvane.h"
#include "support/running_program.h"
#include "support/wells.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::MatchesRegex;

// The first well has the file 1, the second the file 2.
struct WellsWithFiles : Wells {
  // The order of the two Add calls fixes the ids that the tests spell out. The exifInfo of the
  // first file is valid JSON and that of the second is not, which the Exif test needs.
  explicit WellsWithFiles(Registration registration = Registration::NotVersioned) : Wells(registration) {
    files->Add(1, {.name = "a.txt", .contentType = "text/plain", .exifInfo = "[1]", .data = "one"});
    files->Add(2, {.name = "b.svg", .contentType = "image/svg+xml", .exifInfo = "{", .data = "<svg/>"});
  }

  // "parent name data".
  std::vector<String> Stored() const {
    std::vector<String> stored;
    // The bytes are asked for explicitly, since they are part of each line. Callers compare the
    // order too: file 3 of well 0 is expected before file 1 of well 1.
    files->Find({.data = true},
                [&](Attachment& file) { stored.push_back(Format("%d %s %s", file.parentId, file.name, file.data)); });
    return stored;
  }

  // Initialised after the Wells base and before the constructor body, so the wells exist here and
  // the body can already add files.
  ComPtr<IAttachments> files = EnableAttachments(wells);
};

struct ServedFiles : WellsWithFiles {
  // Declared before the program that gets its path. Members are destroyed in reverse order, so the
  // program goes first, then this folder, and the geodatabase in the base last.
  TempFolder state;
  RunningProgram program{{Path(), "--state", state.Path()}};
  HttpClient client = program.Service("test");
};

// Seeded with the size, so a failing run can be repeated with the same bytes. Zero bytes and line
// breaks can occur, which text would not cover; size 0 gives an empty string.
String Noise(size_t size) {
  std::minstd_rand random(size);
  String bytes(size, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random() >> 8);
  return bytes;
}

// The text in more is pasted in behind the attachment object, so it must start with a comma, as in
// , "attachmentId": "1". The path is not escaped for JSON.
String InputWithFile(const path& file, std::string_view more = "") {
  return Format(R"({"attachment": {"uploadedFilePath": "%s", "clientFileName": "c.txt"}%s})", file.string(), more);
}

// As the door would hand a file over.
String Uploaded(const TestService& service, std::string_view bytes, std::string_view more = "") {
  // The name is the same on each call, so a later upload to the same service overwrites the
  // earlier one. Use each input before making the next.
  const path file = service.Host().UploadFolder() / "sent";
  WriteWholeFile(file, bytes);
  return InputWithFile(file, more);
}

TEST(AttachmentsOverHttp, TheShortAddressOfAQueryLeadsToTheFile) {
  ServedFiles town;
  const HttpResult found = town.client.Get("/0/queryAttachments", {{"objectIds", "2"}, {"returnUrl", "true"}});
  const String url = found.At("attachmentGroups/0/attachmentInfos/0/url");
  ASSERT_THAT(url, ::testing::EndsWith("/Orvane/0/2/attachments/2")) << found.body;
  // The listed url is complete, so a client bound to no service fetches it.
  EXPECT_EQ(HttpClient().Get(url).body, "<svg/>");
  EXPECT_EQ(town.client.Get("/0").At("id"), "0");
}

TEST(AttachmentsOverHttp, ComeBackByteForByteAndLeaveNoFiles) {
  ServedFiles town;
  // An empty file, a small one, and one a single byte over the 5,000,000 that still go into the
  // answer's body; beyond that the service answers through a file on disk.
  for (const size_t size : {0, 1000, 5'000'001}) {
    const String bytes = Noise(size);
    const HttpResult added =
        town.client.PostFile("/layers/0/features/2/addAttachment", {"attachment", "deep well.png", "image/png", bytes});
    ASSERT_EQ(added.At("addAttachmentResult/success"), "true") << added.body;
    const String address = "/layers/0/features/2/attachments/" + added.At("addAttachmentResult/objectId");
    const HttpResult file = town.client.Get(address);
    // Compared inside EXPECT_TRUE so that a failure prints the two sizes and not five megabytes of
    // noise.
    EXPECT_TRUE(file.body == bytes) << size << ": " << file.body.size();
    EXPECT_EQ(file.Header("Content-Type"), "image/png");
    EXPECT_EQ(file.Header("Content-Disposition"), R"(inline; filename="deep well.png")");
    EXPECT_TRUE(town.client.Get(address, {{"f", "json"}}).At("Attachment") == EncodeBase64(bytes)) << size;
  }
  // Only folders, and files lying directly in the state folder, may remain. A file left in a
  // subfolder by the uploads or the large download fails the test.
  for (const auto& entry : std::filesystem::recursive_directory_iterator(town.state.Path())) {
    EXPECT_TRUE(entry.is_directory() || entry.path().parent_path() == town.state.Path()) << entry.path();
  }
}

TEST(AttachmentsOverHttp, AreAddedFromUploadsReplacedAndDeleted) {
  ServedFiles town;
  HttpClient& client = town.client;
  // The part has no content type, yet the listing below expects application/pdf, so the type has
  // to come from elsewhere than the request's header.
  const String upload = client.PostFile("/uploads/upload", {"file", "plan.pdf", "", "%PDF"}).At("item/itemID");
  EXPECT_EQ(client.Post("/layers/0/features/1/addAttachment", {{"uploadId", upload}, {"keywords", "plan,1920"}}).body,
            R"({"addAttachmentResult":{"objectId":3,"success":true}})");
  const HttpResult listed = client.Get("/layers/0/features/1/attachments");
  // The dots at both ends stand for the braces, which are special in a regular expression. A
  // global id has 38 characters: 32 digits, 4 hyphens and 2 braces.
  EXPECT_THAT(listed.At("attachmentInfos/1"),
              MatchesRegex(R"(."id":3,"contentType":"application/pdf","size":4,"name":"plan.pdf",)"
                           R"("keywords":"plan,1920","globalId":".{38}","parentGlobalId":".{38}".)"));
  EXPECT_EQ(listed.At("attachmentInfos/1/parentGlobalId"), town.GlobalId(1));

  const FilePart newer{"attachment", "blob", "text/plain", "two"};
  EXPECT_EQ(client.PostFile("/layers/0/features/1/updateAttachment", newer, {{"attachmentId", "1"}}).body,
            R"({"updateAttachmentResult":{"objectId":1,"success":true}})");
  // What upload widgets say beside a file passes, but no piece of a large one.
  const Parameters widgets[] = {
      {{"attachmentId", "1"}, {"name", "first.txt"}},
      {{"attachmentId", "1"}, {"qquuid", "7"}, {"qqfilename", "new.txt"}, {"qqtotalfilesize", "3"}}};
  for (Parameters form : widgets) {
    EXPECT_EQ(client.PostFile("/layers/0/features/1/updateAttachment", newer, form).status, 200);
    // Each name is tried alone, hence the pop_back after it. The value 0 makes sure that even a
    // first piece is refused.
    for (const char* ofPiece : {"chunk", "qqpartindex"}) {
      form.emplace_back(ofPiece, "0");
      EXPECT_EQ(client.PostFile("/layers/0/features/1/updateAttachment", newer, form).status, 400) << ofPiece;
      form.pop_back();
    }
  }
  // There is no file 9, so its result is false, but without rollbackOnFailure file 3 is still
  // deleted. The results keep the order of the ids.
  const HttpResult deleted = client.Post("/layers/0/features/1/deleteAttachments", {{"attachmentIds", "9, 3"}});
  EXPECT_EQ(JsonAt(deleted.Json(), "deleteAttachmentResults/*/success"), "false,true") << deleted.body;
  // The name new.txt comes from qqfilename in the last accepted form, which wins over the name
  // blob of the file part.
  EXPECT_THAT(town.Stored(), ElementsAre("1 new.txt two", "2 b.svg <svg/>"));
}

TEST(AttachmentsOverHttp, TheListedAddressGivesTheFileAndMarkupOnlyAsADownload) {
  ServedFiles town;
  const HttpResult found = town.client.Get("/layers/0/queryAttachments", {{"objectIds", "2"}, {"returnUrl", "true"}});
  const HttpResult file = HttpClient().Get(found.At("attachmentGroups/0/attachmentInfos/0/url"));
  EXPECT_EQ(file.body, "<svg/>");
  EXPECT_EQ(file.Header("Content-Type"), "image/svg+xml");
  // An SVG can carry script that a browser would run when showing it in place, so it is sent as an
  // attachment, where the PNG above was inline.
  EXPECT_EQ(file.Header("Content-Disposition"), R"(attachment; filename="b.svg")");
}

TEST(AttachmentOperations, ReadNoFileOutsideTheUploadFolder) {
  WellsWithFiles town;
  TestService service(town);
  const path uploads = service.Host().UploadFolder(), secret = uploads.parent_path() / "secret";
  WriteWholeFile(secret, "secret");
  CreateFolder(uploads);
  std::filesystem::create_symlink(secret, uploads / "link");
  // In turn: a file outside the folder, a link inside that leads out, a path that climbs out, a
  // missing file, the folder itself and an empty path. All get the same message, so the answer
  // does not tell which paths exist.
  for (const path& file : {secret, uploads / "link", uploads / "../secret", uploads / "absent", uploads, path()}) {
    for (const auto& [operation, more, status] :
         {std::tuple{"addAttachment", "", 400}, {"updateAttachment", R"(, "attachmentId": "1")", 404}}) {
      const Answer answer = service.Ask("layers/0/features/1", operation, InputWithFile(file, more));
      EXPECT_EQ(answer.status, status) << file;
      EXPECT_EQ(answer.Error(), "Attachment file not found.") << file;
    }
  }
  EXPECT_THAT(town.Stored(), ElementsAre("1 a.txt one", "2 b.svg <svg/>"));
}

// Some programs count rows from 0.
TEST(AttachmentOperations, ReachTheFeatureZero) {
  WellsWithFiles town;
  town.Sql("INSERT INTO wells(object_id, name) VALUES(0, 'Zero')");
  TestService service(town);
  const auto ask = [&](const char* operation, const String& input) {
    return service.Ask("layers/0/features/0", operation, input).At(Format("%sResult/success", operation));
  };
  EXPECT_EQ(ask("addAttachment", Uploaded(service, "zero")), "true");
  // The id is given as a number here and as a string elsewhere; both forms have to work.
  EXPECT_EQ(ask("updateAttachment", Uploaded(service, "0", R"(, "attachmentId": 3)")), "true");
  EXPECT_THAT(town.Stored(), ElementsAre("0 c.txt 0", "1 a.txt one", "2 b.svg <svg/>"));
  EXPECT_EQ(service.Ask("layers/0/features/0/attachments/3").status, 200);
  // File 1 exists but belongs to well 1, so it is not found under feature 0. For the same reason
  // the deletion of "1,3" below removes only file 3.
  EXPECT_EQ(service.Ask("layers/0/features/0/attachments/1").status, 404);
  service.Ask("layers/0/features/0", "deleteAttachments", R"({"attachmentIds": "1,3"})");
  EXPECT_THAT(town.Stored(), ElementsAre("1 a.txt one", "2 b.svg <svg/>"));
}

TEST(AttachmentOperations, RefusalsChangeNothing) {
  WellsWithFiles town;
  TestService service(town);
  const String file = Uploaded(service, "x", R"(, "rollbackOnFailure": true)");
  // The first two rows differ only in operation and input: adding complains about the feature id
  // first, deleting about the layer. The last row names one good and one missing id, and with
  // rollbackOnFailure file 1 must survive.
  const struct {
    const char *resource, *operation;
    String input;
    int status;
    const char* text;
  } cases[] = {
      {"layers/1/features/x", "addAttachment", file, 404, "Wrong feature id."},
      {"layers/1/features/x", "deleteAttachments", "{}", 500, "Layer or table does not support attachments."},
      {"layers/0/features/1", "updateAttachment", file, 404, "attachment id missing."},
      {"layers/0/features/1", "addAttachment", "{}", 400, "Attachment file not found."},
      {"layers/0/features/1", "addAttachment", R"({"attachment": "@a.jpg"})", 400, "-F attachment=@photo.jpg"},
      {"layers/0/features/1", "addAttachment", R"({"uploadId": "https://example.org/a"})", 500, "cannot be a URL"},
      {"layers/0/features/9", "addAttachment", file, 400, "could not be added"},
      {"layers/0/features/1", "deleteAttachments", R"({"attachmentIds": "1,9", "rollbackOnFailure": true})", 400,
       "could not be deleted"},
  };
  for (const auto& [resource, operation, input, status, text] : cases) {
    const Answer answer = service.Ask(resource, operation, input);
    EXPECT_EQ(answer.status, status) << text;
    EXPECT_THAT(answer.body, HasSubstr(text));
  }
  TestService reader(town, {.capabilities = "Query"});
  // Holds the members all three operations need, so that the missing capability is the only reason
  // left to refuse.
  const String everything = Uploaded(reader, "x", R"(, "attachmentId": "1", "attachmentIds": "1")");
  for (const char* operation : {"addAttachment", "updateAttachment", "deleteAttachments"}) {
    EXPECT_EQ(reader.Ask("layers/0/features/1", operation, everything).result, orvane::E_CAPABILITY_NOT_SUPPORTED)
        << operation;
  }
  EXPECT_THAT(town.Stored(), ElementsAre("1 a.txt one", "2 b.svg <svg/>"));
}

TEST(AttachmentOperations, StayInTheirVersionAndTellTheirMoment) {
  WellsWithFiles town(Registration::BranchVersioned);
  town.Branch("plan");
  TestService service(town);
  const auto names = [&](std::string_view input) {
    return service.Ask("layers/0/features/1/attachments", "", input).At("attachmentInfos/*/name");
  };
  service.Ask("layers/0/features/1", "addAttachment", Uploaded(service, "x", R"(, "gdbVersion": "plan")"));
  EXPECT_EQ(names(R"({"gdbVersion": "plan"})"), "a.txt,c.txt");
  EXPECT_EQ(names(""), "a.txt");

  const Answer deleted =
      service.Ask("layers/0/features/1", "deleteAttachments", R"({"attachmentIds": "1", "returnEditMoment": true})");
  // Stops the test on a mismatch, because the moment is read from this answer below.
  ASSERT_THAT(deleted.body, MatchesRegex(R"(."editMoment":[0-9]+,"deleteAttachmentResults":.*)"));
  EXPECT_EQ(names(""), "");
  // One unit before the deletion, so a moment of 1000 asks for 999, when the file was still there.
  const String before = Format(R"({"historicMoment": %d})", LeadingInteger(deleted.At("editMoment")) - 1);
  EXPECT_EQ(names(before), "a.txt");
  EXPECT_EQ(service.Ask("layers/0/features/1/attachments/1", "", before).At("Attachment"), EncodeBase64("one"));
}

TEST(AttachmentOperations, InASessionNeedItAndAreUndoneWithIt) {
  WellsWithFiles town(Registration::BranchVersioned);
  const ComPtr<IVersion> plan = town.Branch("plan");
  const Guid session = StartEditSession(plan);
  TestService service(town);
  const auto names = [&] {
    return service.Ask("layers/0/features/1/attachments", "", R"({"gdbVersion": "plan"})").At("attachmentInfos/*/name");
  };
  const auto ask = [&](const char* operation, const String& members) {
    return service.Ask("layers/0/features/1", operation, Format(R"({%s, "gdbVersion": "plan"})", members));
  };
  // The rows build on each other: the added c.txt stays, the update turns a.txt into a second
  // c.txt, and the deletion of file 1 leaves one.
  for (const auto& [operation, id, after] : {std::tuple{"addAttachment", "", "a.txt,c.txt"},
                                             {"updateAttachment", R"(, "attachmentId": "1")", "c.txt,c.txt"},
                                             {"deleteAttachments", R"("attachmentIds": "1")", "c.txt"}}) {
    // The delete row's text starts with a quote and is used as it stands. The others take the
    // upload input without its outer braces, since ask puts its own around the members.
    const String file = Uploaded(service, "x", id), members = *id == '"' ? id : file.substr(1, file.size() - 2);
    EXPECT_EQ(ask(operation, members).result, E_LOCK_CONFLICT);
    const Answer answer = ask(operation, Format(R"(%s, "sessionId": "%s")", members, session));
    EXPECT_EQ(names(), after) << answer.body;
  }
  const auto sessions = query<IBranchSessions>(plan);
  sessions->Resume(session, true);
  // Passing false discards the session's edits, so all three operations are undone together.
  sessions->StopSessionEditing(false);
  EXPECT_EQ(names(), "a.txt");
}

TEST(AttachmentOperations, AFileThatCannotBeReadIsNotStored) {
  WellsWithFiles town;
  TestService service(town);
  // It opens like any file, and fails at the first read.
  const path folder = service.Host().UploadFolder();
  std::filesystem::remove_all(folder);
  // On Linux /proc/self/mem can be opened, but reading at offset 0 fails because nothing is mapped
  // there. Linking the whole folder keeps the file within the upload folder, so the path check
  // does not refuse it first.
  std::filesystem::create_directory_symlink("/proc/self", folder);
  const Answer answer = service.Ask("layers/0/features/1", "addAttachment", InputWithFile(folder / "mem"));
  // Removes the link itself and not what it points to.
  std::filesystem::remove(folder);
  EXPECT_EQ(answer.status, 500) << answer.body;
  EXPECT_THAT(town.Stored(), ElementsAre("1 a.txt one", "2 b.svg <svg/>"));
}

TEST(AttachmentResources, ShrinkAPictureToTheWidthAskedFor) {
  WellsWithFiles town;
  constexpr char kPicture[] =
      "iVBORw0KGgoAAAANSUhEUgAAAAgAAAAICAIAAABLbSncAAAADElEQVR42mNgGB4AAADIAAGTvaWOAAAAAElFTkSuQmCC";
  const Attachment picture{.contentType = "image/png", .data = DecodeBase64(kPicture).value()};
  town.files->Add(1, picture);
  const Answer small = TestService(town).Ask("layers/0/features/1/attachments/3", "", R"({"w": 2})", "");
  // A PNG starts with 8 bytes of signature, 4 of length and 4 of chunk type; the width follows
  // big-endian in bytes 16 to 19.
  constexpr size_t kLowByteOfWidth = 19;
  EXPECT_EQ(small.body.at(kLowByteOfWidth), 2);
  // The size told must be that of the shrunken picture, not of the stored one.
  EXPECT_EQ(JsonAt(small.properties, "attachmentInfo/size"), std::to_string(small.body.size()));
}

TEST(AttachmentResources, ShowExifWhereItIsEnabledAskedForAndReadable) {
  WellsWithFiles town;
  constexpr char kWanted[] = R"({"returnMetadata": true})";
  TestService service(town, {.properties = {{"exifInfoEnabled", "true"}}});
  const auto exif = [](const Answer& answer) { return answer.At("attachmentInfos/0/exifInfo"); };
  EXPECT_EQ(exif(service.Ask("layers/0/features/1/attachments", "", kWanted)), "[1]");
  EXPECT_EQ(exif(service.Ask("layers/0/features/1/attachments")), "absent");
  // The second file's Exif text is not valid JSON; the file must still be listed, just without
  // that member.
  const Answer unreadable = service.Ask("layers/0/features/2/attachments", "", kWanted);
  EXPECT_EQ(unreadable.At("attachmentInfos/0/name"), "b.svg") << unreadable.body;
  EXPECT_EQ(exif(unreadable), "absent");
  // Asked for singly, a file shows its Exif without returnMetadata; the service property is still
  // needed, as the last check shows.
  EXPECT_EQ(JsonAt(service.Ask("layers/0/features/1/attachments/1").properties, "attachmentInfo/exifInfo"), "[1]");

  TestService plain(town);
  EXPECT_EQ(exif(plain.Ask("layers/0/features/1/attachments", "", kWanted)), "absent");
  EXPECT_EQ(JsonAt(plain.Ask("layers/0/features/1/attachments/1").properties, "attachmentInfo/exifInfo"), "absent");
}

TEST(AttachmentResources, ALargeOneGoesThroughAFileOrFails) {
  WellsWithFiles town;
  town.files->Add(1, {.contentType = "image/png", .data = String(5'000'000, 'x')});
  town.files->Add(1, {.contentType = "image/png", .data = String(5'000'001, 'x')});
  // Without Base64 the body is the file itself, so its length can be compared directly; encoded,
  // 5,000,000 bytes would take 6,666,668 characters.
  TestService service(town, {.properties = {{"disableBase64EncodingForAttachments", "true"}}});
  EXPECT_EQ(service.Ask("layers/0/features/1/attachments/3").body.size(), 5'000'000U);
  const Answer large = service.Ask("layers/0/features/1/attachments/4");
  EXPECT_EQ(JsonAt(large.properties, "returnType"), "file");
  EXPECT_THAT(large.At("outputPath"), MatchesRegex(".*/_opx_map_attach[0-9A-Fa-f]{32}.png"));

  // The path just returned is a file, so a folder beneath it cannot exist, and the large
  // attachment has nowhere to be written.
  service.Service().map.outputDirectory = large.At("outputPath") + "/";  // No folder can be made there.
  EXPECT_EQ(service.Ask("layers/0/features/1/attachments/4").status, 500);
}

}  // namespace
}  // namespace kelvo::test
