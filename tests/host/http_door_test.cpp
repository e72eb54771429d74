/*
 * Tests the HTTP door from outside, over connections to a local port: addresses, input, uploads,
 * tokens, headers, caching, SOAP, framing, shutdown and TLS. Open starts the probe host with its
 * door and returns a client, so a test changes the configuration before it and may set a handler
 * after it. HttpClient sends ordinary requests, while RawConnection sends bytes just as written,
 * for tests in which the framing itself matters. Unless a handler replaces the answer, the probe
 * describes the request as it reached it, and At reads values from that JSON by their path.
 */
#include <openssl/pem.h>
#include <openssl/x509.h>

#include <future>
#include <thread>

#include "base/hash.h"
#include "base/log.h"
#include "host/environment.h"
#include "host/http/client_address.h"
#include "host/probe.h"
#include "host/uploads.h"

namespace kelvo::test {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

using DoorTest = ProbeHost;

const String kProbe = "/rest/services/town/Probe";

size_t CountEntries(const path& folder) {
  const std::vector<path> entries = ListFolder(folder);
  return entries.size();
}

TEST_F(DoorTest, SplitsAddressesByTheSchema) {
  configuration.services.push_back({.name = "north/Käse town", .map = Town().map});
  HttpClient client = Open();
  // The same word can be an operation or the name of a resource, depending on what stands before
  // it: under things, "add" is an operation and "run" is not. With a further part behind it,
  // "things/add" becomes the resource and "run" its operation. Operations match without regard to
  // case, a slash at the end is ignored, and a plus in the path stays a plus, unlike in a query.
  const struct {
    const char *path, *resource, *operation;
  } cases[] = {{"", "", ""},
               {"/", "", ""},
               {"/RUN", "", "run"},
               {"/things/add", "things", "add"},
               {"/things/run", "things/run", ""},
               {"/things/a%20b+c/", "things/a b+c", ""},
               {"/things/add/run", "things/add", "run"}};
  for (const auto& [path, resource, operation] : cases) {
    const HttpResult result = client.Get(kProbe + path);
    EXPECT_EQ(result.At("resource"), resource) << path;
    EXPECT_EQ(result.At("operation"), operation) << path;
  }
  RawConnection check(door->Port());
  // HTTP/1.0 allows a request without a Host header. The answer then has to build its links from
  // the address of the door itself.
  check.Send("GET " + kProbe + " HTTP/1.0\r\n\r\n");
  EXPECT_THAT(check.Finish(), HasSubstr(Format("http://127.0.0.1:%d/rest", door->Port())));
  const String url = client.Get("/rest/services/north").At("services/0/url");
  EXPECT_THAT(url, EndsWith("/rest/services/north/K%C3%A4se%20town/Probe"));
  // The listed address is used as it stands. It must lead to the service and come back unchanged,
  // so the encoding of the umlaut and the space has to survive the round trip.
  EXPECT_EQ(HttpClient().Get(url).At("url"), url);
}

TEST_F(DoorTest, AnAddressInFullNamesItsHostInPlaceOfTheHeader) {
  Open();
  // The scheme is matched without regard to case, and an address without a path means the root.
  // Later colons, slashes and question marks belong to the query and stay in its value. An empty
  // host, a user name before the host, a step upwards, another scheme and a missing scheme give
  // 400.
  const struct {
    String target, answer;
  } cases[] = {{"http://b:1" + kProbe + "/things/add?x=http://c?d", " 403 .*Under the name 'b:1'"},
               {"http://127.0.0.1:1" + kProbe + "/things/add?x=http://c?d?", R"(\{"x":"http://c\?d\?"\})"},
               {"HTTPS://b?f=json", R"("url":"http://b/rest/services/town/Probe")"},
               {"http://b/", R"("url":"http://b/rest/services/town/Probe")"},
               {"http://c@b/rest/services", " 400 "},
               {"http://" + kProbe, " 400 "},
               {"http://b/output/../rest/services", " 400 "},
               {"ftp://b/rest/services", " 400 "},
               {"b/rest/services", " 400 "}};
  for (const auto& [target, answer] : cases) {
    RawConnection proxy(door->Port());
    // The header says localhost in each case, so a "b" in the answer can only come from the
    // request line.
    proxy.Send("GET " + target + " HTTP/1.1\r\nHost: localhost\r\n\r\n");
    EXPECT_THAT(Replace(proxy.Finish(), "\r\n", " "), ::testing::ContainsRegex(answer)) << target;
  }
}

TEST_F(DoorTest, MakesOneInputOfQueryFormAndBody) {
  HttpClient client = Open();
  // The body wins over the query, so a is true, but an empty body value does not displace one from
  // the query: b stays "1 + 1". Empty parameters vanish, except record, which becomes null. Text
  // that is valid JSON is parsed, so "[1,2]" is an array, while "007" is no JSON number and
  // exifInfo stays text. A client's own uploadedFilePath is dropped with its parameter.
  const HttpResult form = client.Post(kProbe + "/run?a=query&b=1+%2B+1&f=pbf&empty=&record=",
                                      {{"a", "true"},
                                       {"b", ""},
                                       {"ids", "[1,2]"},
                                       {"zip", "007"},
                                       {"exifInfo", "[1]"},
                                       {"file", R"({"uploadedFilePath": "/etc/passwd"})"}});
  EXPECT_EQ(form.At("input"),
            R"({"a":true,"b":"1 + 1","f":"pbf","record":null,"ids":[1,2],"zip":"007","exifInfo":"[1]"})");
  EXPECT_EQ(form.At("format"), "pbf");
  EXPECT_EQ(
      client.PostBody(kProbe + "/run?a=1&b=2", R"({"a": "5", "x": {"uploadedFile\u0050ath": "/etc"}})").At("input"),
      R"({"a":"5","b":2})");
  // Files from Windows begin with a mark.
  const String formType = "application/x-www-form-urlencoded";
  // The mark is taken off before a JSON body, before the first name of a form and,
  // percent-encoded, before a value. The first body is JSON under a form's content type, and is
  // read as JSON all the same.
  for (const char* body : {"\xEF\xBB\xBF{\"ids\": [1]}", "\xEF\xBB\xBFids=[1]", "ids=%EF%BB%BF[1]"})
    EXPECT_EQ(client.PostBody(kProbe + "/run", body, formType).At("input"), R"({"ids":[1]})") << body;

  const String large(3'000'000, 'x');
  const HttpResult echoed = client.Post(kProbe + "/run", {{"text", large}});
  // EXPECT_TRUE keeps a failure from printing three million characters twice.
  EXPECT_TRUE(echoed.At("input/text") == large);
  EXPECT_EQ(echoed.Header("Content-Encoding"), "gzip");
}

TEST_F(DoorTest, AnEditTakesNoParameterTwice) {
  HttpClient client = Open();
  const String urlEncoded = "application/x-www-form-urlencoded", part = "--b\r\nContent-Disposition: form-data; name=";
  // A repeated name is refused within the query, within a form and within a multipart body. In the
  // last case the empty ids does not count and the body replaces the query's 1, which leaves 2. A
  // repeated f does no harm, as it is not among the edit's own parameters.
  const struct {
    String query, body, type;
    int status;
  } cases[] = {
      {"", "ids=1&ids=2", urlEncoded, 400},
      {"?ids=1&ids=2", "", urlEncoded, 400},
      {"", Format("%sids\r\n\r\n1\r\n%sids\r\n\r\n2\r\n--b--\r\n", part, part), "multipart/form-data; boundary=b", 400},
      {"?ids=1&f=pbf&f=json", "ids=&ids=2", urlEncoded, 200}};
  for (const auto& [query, body, type, status] : cases) {
    const HttpResult edit = client.PostBody(kProbe + "/things/add" + query, body, type);
    EXPECT_EQ(edit.status, status) << query << body;
    EXPECT_THAT(edit.body, HasSubstr(status == 200 ? R"("ids":2)" : "The parameter 'ids' comes more than once."));
  }
  // Outside an edit the last of the repeated values wins.
  EXPECT_EQ(client.Get(kProbe + "/run?ids=1&ids=2").At("input"), R"({"ids":2})");
}

TEST_F(DoorTest, AFileLiesInTheUploadFolderForTheLengthOfItsRequest) {
  HttpClient client = Open();
  // The length of 5 keeps the zero byte, at which a plain C string would end. The content begins
  // like a boundary line and is no valid UTF-8, so a parser that stops too early or treats it as
  // text would be noticed.
  const String bytes = String("\r\n--\0", 5) + String(100'000, '\xFF');
  // The checks run inside the handler because the file exists only during the request. The folders
  // in the client's file name are cut off, leaving "a.png".
  handler = [&](RestCall& call) {
    const HttpResult input{.body = String(call.request.input)};
    EXPECT_THAT(input.At("photo/uploadedFilePath"), StartsWith(UploadFolder() + "/"));
    const String stored = ReadWholeFile(input.At("photo/uploadedFilePath"));
    EXPECT_TRUE(stored == bytes);
    EXPECT_EQ(input.At("photo/clientFileName"), "a.png");
    EXPECT_EQ(input.At("photo/contentType"), "image/png");
    EXPECT_EQ(input.At("id"), "4");
  };
  EXPECT_EQ(client.PostFile(kProbe + "/run", {"photo", "../../a.png", "image/png", bytes}, {{"id", "4"}}).body, "{}");
  // Nobody has to delete the file: once the request is over, the folder is empty again.
  EXPECT_EQ(CountEntries(configuration.UploadFolder()), 0U);
}

TEST_F(DoorTest, UploadsBelongToTheirServiceAndNeedTheCapability) {
  Town().extensions = {{"Probe"}, {"Sibling"}};
  configuration.services.push_back({.name = "other", .map = Town().map});
  // The third value makes this account an administrator. Its token lets the upload to Sibling
  // through below, although that extension lacks the capability.
  configuration.accounts = {{"root", Sha256Hex("r"), true}};
  HttpClient client = Open();
  const FilePart file{"file", "edits.json", "application/json", "[1]"};
  const String id = client.PostFile(kProbe + "/uploads/upload", file).At("item/itemID");
  EXPECT_EQ(client.Get(kProbe + "/uploads/" + id).At("itemName"), "edits.json");
  // The handler looks the item up by its id alone. Which service is asking must therefore be known
  // from the running request.
  handler = [&](RestCall& call) {
    const UploadItem item = FindUpload(id);
    const String bytes = ReadWholeFile(path(item.folder) / item.fileName);
    AnswerBytes(call.response, bytes);
  };
  EXPECT_EQ(client.Get(kProbe).body, "[1]");

  // The same handler with the same id fails here, because the item was uploaded to another
  // service.
  EXPECT_EQ(client.Get("/rest/services/other/Probe").status, 400);
  const HttpResult refused = client.PostFile("/rest/services/town/Sibling/uploads/upload", file);
  EXPECT_EQ(refused.status, 403);
  EXPECT_EQ(refused.At("error/details/0"), "The service lacks the capability Uploads.");
  EXPECT_EQ(client.PostFile("/rest/services/town/Sibling/uploads/upload?token=r", file).status, 200);
  // A path sent as text is no upload. Were it accepted, a client could have any file of the server
  // taken for its own.
  EXPECT_EQ(client.Post(kProbe + "/uploads/upload", {{"file", R"({"uploadedFilePath":")" + Town().map + "\"}"}}).status,
            400);
  EXPECT_EQ(client.Post(kProbe + "/uploads/" + id + "/delete", {}).status, 200);
  EXPECT_EQ(client.Get(kProbe + "/uploads/" + id).status, 404);
  // The item that remains is the administrator's upload to Sibling, as the first one was deleted
  // above.
  EXPECT_EQ(CountEntries(configuration.UploadFolder()), 1U);
}

TEST_F(DoorTest, TokensNameAccounts) {
  Town().owner = "ann";
  configuration.services.push_back({.name = "closed", .map = Town().map, .isPublic = false});
  // The account with the empty name stands for callers without a token. Its empty privileges take
  // away the editing that they would otherwise have.
  configuration.accounts = {{"ann", Sha256Hex("a")}, {"bob", Sha256Hex("b"), false, "edit"}, {"", "", false, ""}};
  HttpClient client = Open();
  // The input is part of the text to show that the token is taken out before the extension sees
  // the parameters.
  const auto who = [](const HttpResult& result) {
    return Format("%s %s %s %s", result.At("user"), result.At("isOwner"), result.At("mayEdit"), result.At("input"));
  };
  EXPECT_EQ(who(client.Get(kProbe)), " false false {}");
  EXPECT_EQ(who(client.Post(kProbe, {{"token", "a"}})), "ann true true {}");
  // A wrong token is refused even at a public service. Falling back to a stranger's rights would
  // hide the mistake from the client.
  EXPECT_EQ(client.Get(kProbe, {{"token", "wrong"}}).At("error/code"), "401");
  // A closed service has to refuse on each way in: REST, its output files and SOAP. The listing
  // succeeds but leaves the service out.
  EXPECT_EQ(client.Get("/rest/services/closed/Probe").status, 401);
  EXPECT_EQ(client.Get("/output/closed/any").status, 401);
  EXPECT_EQ(client.PostBody("/services/closed/Probe", "<a/>", "text/xml").status, 401);
  EXPECT_THAT(client.Get("/rest/services").body, Not(HasSubstr("closed")));
  EXPECT_EQ(client.PostFile(kProbe + "/uploads/upload", {"file", "a", "text/plain", "a"}).status, 403);

  client.headers = {"Authorization: Bearer b"};
  // The bearer header does the same as the token parameter. This account has the word "edit" but
  // is not the owner, hence false and true.
  EXPECT_EQ(who(client.Get("/rest/services/closed/Probe")), "bob false true {}");
  EXPECT_THAT(client.Get("/rest/services").body, HasSubstr("closed"));
}

TEST_F(DoorTest, LogsWhatItRefusesItselfWithoutTheToken) {
  HttpClient client = Open();
  std::vector<String> lines;
  SetLogSink([&](std::string_view line) { lines.emplace_back(line); });
  SetLogLevel(kLogNotable);
  // The unknown token is refused by the door itself, so the line names path, status and client.
  // The second request reaches the container and is logged under its service.
  for (const char* target : {"/things?token=hush", "/things"}) client.Get(kProbe + target);
  SetLogLevel(0);
  SetLogSink({});
  ASSERT_EQ(lines.size(), 2U);
  // The status follows directly after the path, so the query with the token is not in the line.
  EXPECT_THAT(lines[0], HasSubstr("path=" + kProbe + "/things status=401 client=127.0.0.1\""));
  EXPECT_THAT(lines[1], HasSubstr("service=town/Probe"));
}

TEST_F(DoorTest, ResponsePropertiesBecomeHeaders) {
  HttpClient client = Open();
  // The handler turns the request's input into response properties, so each case can choose them
  // through its body.
  handler = [](RestCall& call) {
    AnswerBytes(call.response, "<script>");
    call.response.properties = ParseJSON(call.request.input);
  };
  // An empty value means that the header is absent, as for Secret, which is not among the
  // properties passed on. In the file name the umlaut is percent-encoded as UTF-8, and carriage
  // return and line feed become one underscore each. SVG and HTML are sent as attachments because
  // a browser would run scripts in them. A line break in Last-Modified gives 500 instead of a
  // second header.
  const struct {
    const char* properties;
    int status;
    const char *header, *value;
  } cases[] = {
      {R"({"ETag": "abc"})", 200, "ETag", "\"abc\""},
      {R"({"ETag": "abc", "Not-Modified": true})", 304, "ETag", "\"abc\""},
      {R"({"Content-Type": "text/plain"})", 200, "Content-Type", "text/plain; charset=utf-8"},
      {R"({"Secret": "x"})", 200, "Secret", ""},
      {R"({"Content-Disposition: attachment;filename=": "a.glb"})", 200, "Content-Disposition",
       "attachment;filename=a.glb"},
      {R"({"Content-Type": "image/png", "attachmentInfo": {"name": "ä\r\n.png"}})", 200, "Content-Disposition",
       "inline; filename*=UTF-8''%C3%A4__.png"},
      {R"({"Content-Type": "image/SVG+xml", "attachmentInfo": {"name": "a.svg"}})", 200, "Content-Disposition",
       "attachment; filename=\"a.svg\""},
      {R"({"Content-Type": "text/html"})", 200, "Content-Disposition", "attachment"},
      {R"({"Content-Type": "a/b\tc"})", 200, "Content-Type", "application/octet-stream"},
      {R"({"Last-Modified": "a\r\nSet-Cookie: b"})", 500, "Set-Cookie", ""},
  };
  for (const auto& [properties, status, header, value] : cases) {
    const HttpResult result = client.PostBody(kProbe, properties);
    EXPECT_EQ(result.status, status) << properties;
    EXPECT_EQ(result.Header(header), value) << properties;
    EXPECT_EQ(result.Header("X-Content-Type-Options"), "nosniff");
    EXPECT_THAT(result.Header("Date"), EndsWith(" GMT"));
    EXPECT_EQ(result.Header("Access-Control-Allow-Origin"), "*");
  }

  handler = [](RestCall& call) { AnswerBytes(call.response, RedactedText(call.request.properties)); };
  // The extension gets the bare tag: the weak mark W/ and the quotes are stripped, so it can
  // compare with the value that it once set as ETag.
  client.headers = {"If-None-Match: W/\"abc\""};
  EXPECT_EQ(client.Get(kProbe, {{"f", "json"}}).body, R"({"aggregate":false,"ETag":"abc"})");
  // Without f the format is the host's choice, and defaultFormat tells the extension so.
  EXPECT_EQ(client.Get(kProbe).At("defaultFormat"), "true");
}

TEST_F(DoorTest, OnlyAllowedOriginsMayReadAnswers) {
  configuration.allowedOrigins = {"https://a.example"};
  HttpClient client = Open();
  client.headers = {"Origin: https://a.example"};
  // With a list configured, the header names the one origin that asks instead of the star. An
  // origin outside the list gets no header, and its browser then keeps the answer from the page.
  EXPECT_EQ(client.Get(kProbe).Header("Access-Control-Allow-Origin"), "https://a.example");
  client.headers = {"Origin: https://b.example"};
  EXPECT_EQ(client.Get(kProbe).Header("Access-Control-Allow-Origin"), "");

  RawConnection browser(door->Port());
  // A browser sends this preflight before a request with an Authorization header. It goes on only
  // if the answer names both its origin and that header.
  browser.Send("OPTIONS " + kProbe +
               " HTTP/1.1\r\nHost: a\r\nOrigin: https://a.example\r\n"
               "Access-Control-Request-Headers: authorization\r\n\r\n");
  EXPECT_THAT(browser.Finish(), testing::AllOf(HasSubstr(" 204 "), HasSubstr("Allow-Origin: https://a.example"),
                                               HasSubstr("Allow-Headers: authorization")));
}

TEST_F(DoorTest, ACacheMayKeepForAllWhatAStrangerReads) {
  configuration.accounts = {{"ann", Sha256Hex("a")}};
  HttpClient client = Open();
  // The first value lets a shared cache keep an answer for one second but makes a browser ask
  // again each time. The second keeps answers out of shared caches.
  const String all = "max-age=0, s-maxage=1", nobody = "private, no-cache";
  EXPECT_EQ(client.Get(kProbe).Header("Cache-Control"), all);
  // Authorization in Vary keeps a shared cache from giving a stranger's answer to a caller with a
  // bearer token.
  EXPECT_EQ(client.Get(kProbe).Header("Vary"), "Accept-Encoding, Authorization");
  EXPECT_EQ(client.Get("/rest/services").Header("Cache-Control"), all);
  // The operation add, uploads, requests with a token and POST are not for sharing, even though
  // the service is public.
  EXPECT_EQ(client.Get(kProbe + "/things/add").Header("Cache-Control"), nobody);
  EXPECT_EQ(client.Get(kProbe + "/uploads/none").Header("Cache-Control"), nobody);
  EXPECT_EQ(client.Get(kProbe, {{"token", "a"}}).Header("Cache-Control"), nobody);
  EXPECT_EQ(client.Post(kProbe, {}).Header("Cache-Control"), nobody);
  client.headers = {"Authorization: Bearer a"};
  EXPECT_EQ(client.Get(kProbe).Header("Cache-Control"), nobody);
  // Else its missing body would go out to those who GET the same.
  RawConnection monitor(door->Port());
  monitor.Send("HEAD " + kProbe + " HTTP/1.1\r\nHost: a\r\n\r\n");
  EXPECT_THAT(monitor.Finish(), testing::AllOf(HasSubstr(" 200 "), HasSubstr(nobody)));
}

TEST(ClientAddress, IsThatOfAProxyOnlyFromThisMachine) {
  // The forwarded header counts only if the peer is this machine, also when its address is an IPv4
  // one mapped into IPv6. Of several entries the last is taken, since the nearest proxy appended
  // it and earlier ones may come from the client. An unreadable last entry falls back to the peer.
  // An IPv6 client is reduced to its first four groups, so one network counts as one client.
  const struct {
    const char *peer, *forwardedFor, *client;
  } cases[] = {{"192.0.2.1", "198.51.100.7", "192.0.2.1"},
               {"127.0.0.1", "", "127.0.0.1"},
               {"127.0.0.1", "203.0.113.9, 198.51.100.7", "198.51.100.7"},
               {"::1", " 2001:db8:1:2:3:4:5:6", "2001:db8:1:2::"},
               {"::ffff:127.0.0.1", "198.51.100.7", "198.51.100.7"},
               {"::ffff:192.0.2.1", "198.51.100.7", "192.0.2.1"},
               {"127.0.0.1", "198.51.100.7, unknown", "127.0.0.1"}};
  for (const auto& [peer, forwardedFor, client] : cases) EXPECT_EQ(ClientAddressOf(peer, forwardedFor), client) << peer;
}

TEST_F(DoorTest, SendsFilesOfTheOutputFolderAndNoOthers) {
  HttpClient client = Open();
  const path output = configuration.OutputFolder("town");
  const String content(700'000, 'c');
  WriteWholeFile(output / "DurableUrl/result.zip", content);
  // The link lies in the output folder but points to the map outside it. It must give 404 like a
  // folder or an absent file, else links would open up other files.
  std::filesystem::create_symlink(Town().map, output / "link");
  EXPECT_TRUE(client.Get("/output/town/DurableUrl/result.zip").body == content);
  RawConnection manager(door->Port());
  manager.Send("HEAD /output/town/DurableUrl/result.zip HTTP/1.1\r\nHost: a\r\n\r\n");
  EXPECT_THAT(manager.Finish(), testing::AllOf(HasSubstr(" 200 "), Not(HasSubstr("Accept-Ranges"))));
  for (const char* name : {"link", "DurableUrl", "absent"})
    EXPECT_EQ(client.Get(String("/output/town/") + name).status, 404);

  // With returnType set to "file" the body is not sent itself but read as JSON that names the file
  // and its content type. Here the request's own input serves as that JSON.
  handler = [](RestCall& call) {
    AnswerBytes(call.response, String(call.request.input));
    call.response.Properties()->Put("returnType", "file");
  };
  const HttpResult sent =
      client.Get(kProbe, {{"outputPath", output / "DurableUrl/result.zip"}, {"contentType", "image/png"}});
  EXPECT_TRUE(sent.body == content);
  EXPECT_EQ(sent.Header("Content-Type"), "image/png");
  // The map exists but lies outside the output folder, so the door answers with an error instead
  // of sending it.
  EXPECT_EQ(client.Get(kProbe, {{"outputPath", Town().map}}).At("error/code"), "500");
}

TEST_F(DoorTest, AnswersSoapMessagesAndFaults) {
  HttpClient client = Open();
  const auto send = [&](const char* operation) {
    return client.PostBody(
        "/services/town/Probe",
        Format(R"(<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/"><s:Body><%s/></s:Body></s:Envelope>)",
               operation),
        "text/xml");
  };
  EXPECT_THAT(send("GetCapabilities").body, ::testing::ContainsRegex("GetCapabilitiesResponse.*Query,Uploads"));
  EXPECT_THAT(send("Dance").body, ::testing::ContainsRegex("Fault.*Probe has no operation Dance"));
  EXPECT_EQ(send("GetCapabilities").status, 200);
  // SOAP 1.1 over HTTP sends a fault with status 500, even if the mistake is the client's.
  EXPECT_EQ(send("Dance").status, 500);
}

TEST_F(DoorTest, HostileRequestsGetAnErrorDocumentAndReachNoHandler) {
  configuration.maxUploadSize = 300'000;
  HttpClient client = Open();
  // Each request below has to be answered before the probe is called. Reaching this handler fails
  // the test.
  handler = [](RestCall& call) { ADD_FAILURE() << "Reached with " << call.request.input.substr(0, 100); };
  const auto get = [](const String& target, const String& headers = "") {
    return "GET " + target + " HTTP/1.1\r\nHost: a\r\n" + headers + "\r\n";
  };
  // The framing replaces the computed Content-Length, so a case can announce a length that its
  // body does not have.
  const auto post = [](const String& type, const String& body, const String& framing = "") {
    return "POST " + kProbe + " HTTP/1.1\r\nHost: a\r\nContent-Type: " + type + "\r\n" +
           (framing.empty() ? Format("Content-Length: %d", body.size()) : framing) + "\r\n\r\n" + body;
  };
  // Builds a row of dots and replaces each one by the text.
  const auto repeat = [](const String& text, int times) { return Replace(String(times, '.'), ".", text); };
  const String form = "application/x-www-form-urlencoded", parts = "multipart/form-data; boundary=b";
  // Of the two huge lengths the longer does not fit into 64 bits and is malformed, 400, while the
  // shorter fits unsigned and is merely too large, 413. The chunked body announces no total but
  // grows to 100 * 4096 = 409,600 bytes, above the limit of 300,000, so the limit has to be
  // checked while reading. Paths with a step upwards are refused in plain and in percent-encoded
  // form.
  const std::pair<String, int> cases[] = {
      {get("/output/town/../../host.sqlite"), 400},
      {get("/output/town/%2e%2e/%2E%2E/host.sqlite"), 400},
      {get("/output/town/..%2f..%2fhost.sqlite"), 400},
      {get("/output/town/..%5c..%5chost.sqlite"), 400},
      {get("/output/town/" + String(3000, 'a')), 404},
      {get(kProbe + "/things/a%00b"), 400},
      {get(kProbe + "/things/%ff"), 400},
      {get(kProbe + "/things\x1A"), 400},
      {get(kProbe + "?where=%ff"), 400},
      {get(kProbe + "/nothing"), 404},
      {get("/rest/services/town/Nothing"), 404},
      {get(repeat("/a", 4000)), 404},
      {get("/nothing?a=" + String(60'000, 'a')), 404},
      {get(kProbe + "?a=" + String(200'000, 'a')), 414},
      {get(kProbe, repeat("Header: value\r\n", 20'000)), 400},
      {get("/nothing", "Range: bytes=" + repeat("1-,", 2700) + "1-\r\n"), 404},
      {"GET " + kProbe + " HTTP/1.1\r\nHost: a\"/b\r\n\r\n", 400},
      {"DELETE " + kProbe + " HTTP/1.1\r\nHost: a\r\n\r\n", 405},
      {"\x16\x03\x01 nonsense\r\n\r\n", 400},
      {post("application/json", repeat("{\"a\":", 50'000)), 400},
      {post("application/json", "[1]"), 400},
      {post(form, "adds=" + String(100'000, '[') + String(100'000, ']')), 400},
      {post(form, repeat("a=1&", 5000)), 400},
      {post("text/csv", "a,b"), 415},
      {post(form, "a=1", "Content-Length: 100"), 400},
      {post(form, "a=1", "Content-Length: 99999999999999999999999"), 400},
      {post(form, "a=1", "Content-Length: 9999999999999999999"), 413},
      {post(form, repeat("1000\r\n" + String(4096, 'a') + "\r\n", 100), "Transfer-Encoding: chunked"), 413},
      {post(form, "zz\r\n", "Transfer-Encoding: chunked"), 400},
      {post("multipart/form-data", "a"), 400},
      {post(parts, "--b\r\nContent-Disposition: form-data; name=\"" + String(8000, 'a') + "\"\r\n\r\n"), 400},
      {post(parts, "--b\r\nContent-Disposition: form-data; name=\"f\"; filename=\"a\"\r\n\r\ncut off"), 400},
      {post(parts,
            repeat("--b\r\nContent-Disposition: form-data; name=\"f\"; filename=\"a\"\r\n\r\na\r\n", 2) + "--b--"),
       400},
      {post(parts, "--b\r\nContent-Disposition: form-data; name=\"" + String(250'000, 'a') + "\r\n\r\n"), 400},
  };
  for (const auto& [request, status] : cases) {
    RawConnection connection(door->Port());
    connection.Send(request);
    const String answer = connection.Finish();
    EXPECT_THAT(answer, StartsWith(Format("HTTP/1.1 %d", status))) << request.substr(0, 200);
    // The body repeats the status as its code, so clients that read only the JSON see the same
    // error.
    EXPECT_THAT(answer, HasSubstr(Format(R"({"error":{"code":%d,)", status))) << request.substr(0, 200);
  }
  // Some of the multipart bodies break off or repeat a file. What was stored of them by then has
  // to be gone.
  EXPECT_EQ(CountEntries(configuration.UploadFolder()), 0U);
}

TEST_F(DoorTest, RequestsOnOneConnectionStayApart) {
  Open();
  const String get = "GET " + kProbe + " HTTP/1.1\r\nHost: a\r\n\r\n";
  const auto answers = [&](const String& requests) {
    RawConnection connection(door->Port());
    connection.Send(requests);
    const String all = connection.Finish();
    // Each replacement takes away one character, so the difference in length is the number of
    // answers.
    return all.size() - Replace(all, "HTTP/1.1 ", "HTTP/1.1").size();
  };
  // A POST without a length has no body, so the bytes after its headers are the next request: one
  // POST and two GETs give three answers.
  EXPECT_EQ(answers("POST " + kProbe + " HTTP/1.1\r\nHost: a\r\n\r\n" + get + get), 3U);
  // Some clients end a body with an empty line.
  EXPECT_EQ(answers("\r\n" + get + "\r\n" + get), 2U);
  EXPECT_EQ(answers("\r" + get), 1U);
  EXPECT_EQ(answers("\r\n\r\n" + get), 1U);
  // Also of a client who never ends the connection itself.
  EXPECT_EQ(answers("GET " + kProbe + " HTTP/1.1\r\nHost: a\r\nConnection: Close\r\n\r\n" + get), 1U);
  // An old client is promised nothing that does not hold: a proxy would send the next request after it.
  RawConnection old(door->Port());
  old.Send("GET " + kProbe + " HTTP/1.0\r\nHost: a\r\nConnection: keep-alive\r\n\r\n" + get);
  EXPECT_THAT(old.Finish(), AllOf(HasSubstr("Connection: close"), Not(HasSubstr("Keep-Alive"))));
  // A body that nobody read is never taken for the next request.
  EXPECT_EQ(answers(Format("POST /nothing HTTP/1.1\r\nHost: a\r\nContent-Length: %d\r\n\r\n%s", get.size(), get)), 1U);
}

TEST_F(DoorTest, ABodyHasOneLengthForEverybody) {
  Open();
  // This second request follows each body. If the body's end is clear, it gets its own 200. If the
  // length is in doubt, there must be one 400 and nothing more, since the server cannot know where
  // the next request begins.
  const String hidden = "GET /rest/services HTTP/1.1\r\nHost: a\r\n\r\n", chunks = "Transfer-Encoding: chunked\r\n";
  // Chunk extensions and trailers are accepted. A Content-Range passes if it covers the whole, as
  // 0-2/3 does, but not as a part, as in 0-2/9. Two lengths are refused even when they agree, and
  // so is a length together with chunks. The rest are spellings that another server on the way
  // might read differently: a sign, a space before the colon, a bare line feed, a folded line, a
  // zero byte or a chunk longer than its size.
  const struct {
    String headers, body;
    std::vector<int> statuses;
  } cases[] = {
      {"Content-Length: 3\r\n", "a=1", {200, 200}},
      {chunks, "2\r\na=\r\n1\r\n1\r\n0\r\n\r\n", {200, 200}},
      {chunks, "3;of=file\r\na=1\r\n0\r\nChecksum: 1\r\nExpires: now\r\n\r\n", {200, 200}},
      {"Content-Length: 3\r\nContent-Range: bytes 0-2/3\r\n", "a=1", {200, 200}},
      {"Content-Length: 3\r\nContent-Range: bytes 0-2/9\r\n", "a=1", {400}},
      {"Content-Length: 3\r\nContent-Range: bytes 6-8/9\r\n", "a=1", {400}},
      {"Content-Length: 3\r\nContent-Length: 50\r\n", "a=1", {400}},
      {"Content-Length: 3\r\nContent-Length: 3\r\n", "a=1", {400}},
      {"Content-Length: 3\r\n" + chunks, "3\r\na=1\r\n0\r\n\r\n", {400}},
      {"Content-Length: +3\r\n", "a=1", {400}},
      {"Content-Length : 3\r\n", "a=1", {400}},
      {"Content-Length: 5,5\r\n", "a=123", {400}},
      {"Content-Length: 3\r\r\n", "a=1", {400}},
      {"A: b\nContent-Length: 3\r\n", "a=1", {400}},
      {"A: b\r\n c\r\nContent-Length: 3\r\n", "a=1", {400}},
      {"A: b" + String(1, '\0') + "\r\nContent-Length: 3\r\n", "a=1", {400}},
      {"Transfer-Encoding: gzip, chunked\r\n", "3\r\na=1\r\n0\r\n\r\n", {400}},
      {"Transfer-Encoding: chunked, identity\r\n", "3\r\na=1\r\n0\r\n\r\n", {400}},
      {"Transfer-Encoding: xchunked\r\n", "", {400}},
      {chunks, "0x3\r\na=1\r\n0\r\n\r\n", {400}},
      {chunks, "3\r\na=1 \r\n0\r\n\r\n", {400}},
      {chunks, "3\na=1\r\n0\r\n\r\n", {400}},
  };
  for (const auto& [headers, body, statuses] : cases) {
    RawConnection connection(door->Port());
    connection.Send("POST " + kProbe + "/run HTTP/1.1\r\nHost: a\r\n" + headers + "\r\n" + body + hidden);
    std::vector<int> got;
    const String answers = connection.Finish();
    // The 9 is the length of "HTTP/1.1 ", after which the three digits of the status follow.
    for (size_t at = 0; (at = answers.find("HTTP/1.1 ", at)) != answers.npos; at += 9) {
      got.push_back(static_cast<int>(LeadingInteger(answers.substr(at + 9, 3))));
    }
    EXPECT_EQ(got, statuses) << headers << body;
  }
}

TEST_F(DoorTest, IdleConnectionsHoldUpNeitherClientsNorTheEnd) {
  configuration.workers = 4;
  configuration.maxConnections = 1500;
  Open();
  std::vector<RawConnection> idle;
  // 2000 connections go beyond the limit of 1500 and far beyond the four workers. Half of them
  // send nothing, the other half stop within the request line.
  for (int i = 0; i < 2000; ++i) idle.emplace_back(door->Port()).Send(i % 2 ? "GET /rest" : "");

  const auto start = std::chrono::steady_clock::now();
  std::vector<std::jthread> clients;
  // 64 clients send ten requests each while the idle connections stay open. Each client has its
  // own number, so an answer that went to the wrong one would show.
  for (int number = 0; number < 64; ++number) {
    clients.emplace_back([&, number] {
      HttpClient client(door->Url());
      for (int i = 0; i < 10; ++i)
        EXPECT_EQ(client.Get(Format("%s?n=%d", kProbe, number)).At("input/n"), Format("%d", number));
    });
  }
  // This joins the clients, so Stop below meets only the idle connections.
  clients.clear();
  door->Stop();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(45));  // They would wait for a minute.
}

TEST_F(DoorTest, ARunningRequestGetsItsAnswerWhenTheDoorCloses) {
  HttpClient client = Open();
  std::atomic<bool> entered = false;
  handler = [&](RestCall& call) {
    // The flag is set before the pause, so Stop is called while the handler is still at work.
    entered = true;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    AnswerBytes(call.response, "late");
  };
  auto answer = std::async(std::launch::async, [&] { return client.Get(kProbe).body; });
  ASSERT_TRUE(Eventually([&] { return entered.load(); }));
  door->Stop();
  EXPECT_EQ(answer.get(), "late");
}

TEST_F(DoorTest, ARequestThatIsStillArrivingIsServedWhenTheDoorCloses) {
  Open();
  RawConnection connection(door->Port());
  // The length of 9 counts both halves of the body: 5 bytes here and 4 in "123}" later.
  connection.Send("POST " + kProbe + "/run HTTP/1.1\r\nHost: a\r\nContent-Type: application/json\r\n" +
                  "Content-Length: 9\r\nExpect: 100-continue\r\n\r\n{\"a\":");
  // The server has read so far, and waits for the rest.
  EXPECT_THAT(connection.Receive(), StartsWith("HTTP/1.1 100 "));
  // Stop gets its own thread because it may wait for the open request, and the rest of that
  // request is sent from here. The thread is joined at the end of the test, before the connection
  // is destroyed.
  const std::jthread closing([&] { door->Stop(); });
  // The pause gives Stop time to begin, so that the rest arrives at a door that is already
  // closing.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  connection.Send("123}");
  EXPECT_THAT(connection.Finish(), HasSubstr(R"({"a":123})"));
}

// Writes a certificate for localhost and its private key into one PEM file, so the configuration
// needs no separate privateKey.
void WriteSelfSignedCertificate(const String& file) {
  EVP_PKEY* key = EVP_EC_gen("P-256");
  X509* certificate = X509_new();
  // The offsets are seconds from now, so the certificate is valid for one hour.
  X509_gmtime_adj(X509_getm_notBefore(certificate), 0);
  X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
  X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate), "CN", MBSTRING_ASC,
                             reinterpret_cast<const unsigned char*>("localhost"), -1, -1, 0);
  // The issuer is the subject itself, which together with the signature by its own key makes the
  // certificate self-signed.
  X509_set_issuer_name(certificate, X509_get_subject_name(certificate));
  X509_set_pubkey(certificate, key);
  // The signature covers the fields set above, so it has to come after them.
  X509_sign(certificate, key, EVP_sha256());
  BIO* out = BIO_new_file(file.c_str(), "w");
  PEM_write_bio_X509(out, certificate);
  PEM_write_bio_PrivateKey(out, key, nullptr, nullptr, 0, nullptr, nullptr);
  BIO_free(out);
  X509_free(certificate);
  EVP_PKEY_free(key);
}

TEST_F(DoorTest, SpeaksTlsWithACertificate) {
  configuration.certificate = folder.Path() / "host.pem";
  WriteSelfSignedCertificate(configuration.certificate);
  HttpClient client = Open();
  // The answer's own address has to begin with https, which shows that the door takes the scheme
  // from its certificate setting.
  EXPECT_THAT(client.Post(kProbe, {{"a", String(100'000, 'a')}}).At("url"), StartsWith("https://127.0.0.1:"));

  configuration.privateKey = folder.Path() / "missing.pem";
  // The key file is read when a door is constructed, so a wrong path is reported at once and not
  // with the first connection.
  EXPECT_THAT(Explain(Guarded([&] { HttpDoor(*container, configuration); })), HasSubstr("'missing.pem': No such file"));
}

}  // namespace
}  // namespace kelvo::test
