/*
 * Plays an office from the outside: it writes plan, map and host files into one temporary folder,
 * runs the program on them and speaks to it over HTTP. The data file has to exist before Prepare,
 * and Serve has to come before requests, which take their address from the running program.
 * Requests carry `user` as their token. Helpers that go on working with an answer pass it through
 * Done, which turns a refusal into an exception, while Ask hands it back as it came. Field copies
 * travel as files, and are synchronised by their id and generation.
 */
#include "office.h"

#include "base/hash.h"
#include "base/process.h"
#include "support/gdal.h"
#include "support/paths.h"
#include "support/sound_file.h"
#include "support/test_service.h"

namespace kelvo::test {
namespace {

constexpr int kPauseMilliseconds = 20, kPausesInAMinute = 3000;

// The token of each account is the user's own name, of which the host file holds only the hash. So
// "Bearer ann" signs in as ann.
String Accounts() {
  std::vector<String> accounts;
  for (const std::string_view user : {"ann", "bob", "root"}) {
    accounts.push_back(Format(R"({"user": "%s", "tokenSha256": "%s", "administrator": %s})", user, Sha256Hex(user),
                              user == "root" ? "true" : "false"));
  }
  return Join(accounts, ",");
}

}  // namespace

HttpResult Done(HttpResult answer) {
  // An answer with status 200 can still report a refused row, so the body is searched too. One
  // such row among many is enough to throw, with the whole body as the message.
  if (answer.status != 200 || answer.body.find(R"("success":false)") != String::npos)
    throw std::runtime_error(answer.body);
  return answer;
}

String All(const HttpResult& answer, std::string_view path) { return JsonAt(answer.Json(), path); }

// Joins the lists without merging: a name that stands in both is sent twice, the one from `second`
// later.
Parameters operator+(Parameters first, const Parameters& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

// Port 0 lets the system choose a free one, which Url asks for afterwards. The server is the last
// member, so the mutex and the messages exist before it starts and outlive it.
Subscriber::Subscriber() : m_server(HttpServer::Start({.port = 0}, *this)) {}

String Subscriber::Url() const { return Format("http://127.0.0.1:%d/hook", m_server->Port()); }

String Subscriber::Await(std::string_view text) const {
  // 3000 pauses of 20 ms are 60 seconds. The pause comes after the body of the loop has released
  // the lock, so Answer can add messages meanwhile. Messages are kept, so one that came before the
  // call is found as well.
  for (int pauses = 0; pauses < kPausesInAMinute; ++pauses, SleepFor(kPauseMilliseconds)) {
    const std::lock_guard lock(m_mutex);
    for (const String& message : m_messages) {
      if (message.find(text) != String::npos) return message;
    }
  }
  return {};
}

HttpAnswer Subscriber::Answer(HttpRequest& request) const {
  String body;
  request.ReadBody({}, [&](std::string_view bytes) { return body.append(bytes), true; });
  // The body has been read before the lock is taken, so a slow sender does not hold up Await.
  const std::lock_guard lock(m_mutex);
  m_messages.push_back(body);
  return {200};
}

void Office::TearDown() {
  m_program.reset();
  // A test may have removed the file or never made one; then there is nothing to check.
  if (std::filesystem::exists(data)) CheckFile(data);
}

void Office::MakeWells() const {
  const path source = Save("wells.csv",
                           "WKT,name,depth,secret\nPOINT (1 1),one,10,SECRET\nPOINT (2 2),two,20,SECRET\n"
                           "POINT (3 3),three,30,SECRET\n");
  // The layer is called "wells" after the CSV file. The first option drops the WKT column once it
  // has become the geometry, and the second makes `depth` a number instead of text.
  Gdal({"ogr2ogr", data, source, "-oo", "KEEP_GEOM_COLUMNS=NO", "-oo", "AUTODETECT_TYPE=YES", "-nlt", "POINT", "-a_srs",
        "EPSG:25832"});
}

void Office::EditWithGdal(const path& file, const String& sql) { Gdal({"ogrinfo", "-q", file, "-sql", sql}); }

String Office::Prepare(std::string_view members) const {
  const path plan = Save("plan.json", Format(R"({"kelvoPlan": 1, %s})", members));
  const ToolResult prepared = RunTool({testing_paths::Program(), "prepare", data, plan});
  if (prepared.exitCode != 0) throw std::runtime_error(prepared.errors);
  return prepared.output;
}

void Office::Serve(std::string_view map, std::string_view service) {
  // The map names the database without a folder because both files lie in the same one. Without
  // map members, the service is given the data file itself.
  const String served =
      map.empty() ? data : Save("map.json", Format(R"({"kelvoMap": 1, "database": "data.gpkg", %s})", map)).string();
  // `service` follows directly after the closing quote of the map's path, which is why it has to
  // bring its own comma.
  const path host = Save("host.json", Format(R"({"accounts": [%s], "services": [{"name": "office", "map": "%s"%s}]})",
                                             Accounts(), served, service));
  // The first call passes port 0 and then remembers the port that was given; later calls pass that
  // number again.
  m_program.emplace(std::vector<String>{host, "--port", std::to_string(m_port)});
  m_port = m_program->Port();
}

String Office::WithPrivateRows(std::string_view sibling) {
  return Format(R"(, "extensions": {"%s": {}, "Orvane": {
      "capabilities": "Query,Create,Update,Delete,Uploads,Extract,Sync,ChangeTracking",
      "properties": {"enableOwnershipBasedAccessControl": true, "allowOthersToQuery": false}}})",
                sibling);
}

void Office::StopServing() { EXPECT_EQ(m_program->Stop(), 0) << m_program->Log(); }

// `user` is read at each call, so a test that changes it acts as somebody else from the next
// request on. There must be a program, since the optional is not checked.
HttpClient Office::Client(std::string_view server) const {
  HttpClient client = m_program->Service("office", server);
  client.headers = {"Authorization: Bearer " + user};
  return client;
}

path Office::Save(const String& name, std::string_view bytes) const {
  const path file = folder.Path() / name;
  WriteWholeFile(file, bytes);
  return file;
}

HttpResult Office::Ask(std::string_view server, std::string_view resource, const Parameters& form) const {
  return Client(server).Post(resource, form);
}

String Office::Send(std::string_view message) const {
  HttpClient client(m_program->Url());
  client.headers = {"Authorization: Bearer " + user};
  const String envelope = Format("<Envelope><Body>%s</Body></Envelope>", message);
  return Done(client.PostBody("/services/office/Orvane", envelope, "text/xml")).body;
}

HttpResult Office::Fetch(const String& url) const {
  HttpClient client(url);
  client.headers = {"Authorization: Bearer " + user};
  return Done(client.Get(""));
}

HttpResult Office::AwaitResult(const HttpResult& submitted) const {
  // There is no limit of time here: a state other than Completed or Failed leads to another pause.
  for (;; SleepFor(kPauseMilliseconds)) {
    const HttpResult job = Fetch(Done(submitted).At("statusUrl"));
    if (job.At("status") == "Completed") return Fetch(job.At("resultUrl"));
    if (job.At("status") == "Failed") throw std::runtime_error(job.body);
  }
}

String Office::Values(int layer, const String& field, const Parameters& in) const {
  const Parameters query = {{"where", "1=1"}, {"outFields", field}};
  return All(Done(Ask(kFeatures, Format("/%d/query", layer), query + in)), "features/*/attributes/" + field);
}

void Office::Edit(int layer, const Parameters& edits) const {
  Done(Ask(kFeatures, Format("/%d/applyEdits", layer), edits));
}

void Office::Attach(int objectId, const String& name, const Parameters& in) const {
  Done(Client(kFeatures).PostFile(Format("/0/%d/addAttachment", objectId), {"attachment", name, "text/plain", name},
                                  in));
}

// Asks for the rows 1 to 5 only, so a photo on a sixth row does not appear.
String Office::AttachmentNames(const Parameters& in) const {
  return All(Done(Ask(kFeatures, "/0/queryAttachments", Parameters{{"objectIds", "1,2,3,4,5"}} + in)),
             "attachmentGroups/*/attachmentInfos/*/name");
}

Draft Office::StartDraft(const String& name) const {
  const HttpResult made = Done(Ask(kVersions, "/create", {{"versionName", name}}));
  // The id comes in braces, 38 characters in all; 36 from the second on leave it bare for the
  // address.
  const Draft draft = {Format("/versions/%s/", made.At("versionInfo/versionGuid").substr(1, 36)),
                       {{"gdbVersion", made.At("versionInfo/versionName")}, {"sessionId", GuidText(NewGuid())}}};
  // Both steps name the same session, and reading comes before editing. A refusal throws, so a
  // draft that is returned can be edited.
  for (const char* step : {"startReading", "startEditing"}) Done(Ask(kVersions, draft.address + step, draft.in));
  return draft;
}

String Office::Post(const Draft& draft) const {
  // A reconcile that fails throws, so the post is not tried after it.
  Done(Ask(kVersions, draft.address + "reconcile", draft.in));
  return Done(Ask(kVersions, draft.address + "post", draft.in)).At("moment");
}

FieldCopy Office::TakeReplica(const Parameters& rows) const {
  // The box holds the three wells at (1 1), (2 2) and (3 3). Parameters in `rows` are added to
  // these and do not replace them.
  const Parameters wells = {{"layers", "0"}, {"geometry", "0,0,100,100"}, {"returnAttachments", "true"}};
  const HttpResult made = Done(Ask(kFeatures, "/createReplica", wells + rows));
  return FieldCopy(Save("taken.gpkg", Fetch(made.At("URL")).body));
}

String Office::Upload(const path& file) const {
  FilePart upload = {"file", file.filename(), "application/octet-stream", {}};
  upload.bytes = ReadWholeFile(file);
  return Done(Client(kFeatures).PostFile("/uploads/upload", upload)).At("item/itemID");
}

void Office::Synchronise(FieldCopy& copy) const {
  // The edits go up as a file first, because the request names them only by their upload id.
  const String item = Upload(copy.MakeUpload());
  const HttpResult answer = Done(Ask(kFeatures, "/synchronizeReplica",
                                     {{"replicaID", copy.Id()},
                                      {"replicaServerGen", std::to_string(copy.Generation())},
                                      {"editsUploadId", item},
                                      {"editsUploadFormat", "sqlite"}}));
  // An answer without a URL has nothing to bring down, and the copy stays as it is.
  if (const String url = answer.At("URL"); !url.empty()) copy.Apply(Save("down.gpkg", Fetch(url).body));
}

Parameters Office::Generations() const {
  const HttpResult root = Done(Ask(kFeatures, "", {{"returnUpdates", "true"}}));
  // The path picks the entry of one layer, and the brackets make it a list again, as the parameter
  // is sent. Take it before the changes that ChangesSince shall report.
  return {{"layerServerGens", "[" + root.At("changeTrackingInfo/layerServerGens/0") + "]"}};
}

HttpResult Office::ChangesSince(const Parameters& generations) const {
  Parameters form = {{"layers", "0"}, {"dataFormat", "json"}};
  for (const char* kind : {"Inserts", "Updates", "Deletes", "DeletedFeatures", "Attachments"})
    form.emplace_back(String("return") + kind, "true");
  return AwaitResult(Ask(kFeatures, "/extractChanges", form + generations));
}

path Office::Export(const String& format) const {
  const String url =
      Done(Ask(kFeatures, "/createReplica", {{"syncModel", "none"}, {"layers", "0"}, {"dataFormat", format}}))
          .At("URL");
  // The name from the URL is kept at the end, because readers tell the format by its extension.
  return Save("exported " + path(url).filename().native(), Fetch(url).body);
}

}  // namespace kelvo::test
