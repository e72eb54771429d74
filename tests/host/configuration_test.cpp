/*
 * Tests how a host configuration is read from JSON, how a service definition is completed from its
 * map path, and how the editing rights of a service are put into words. The loading tests write
 * real files into a temporary folder and pass them to Load, while the owner test gives parsed JSON
 * and a folder straight to Read. Guarded turns a thrown error into an HRESULT, from which Explain
 * then gets the message. The log sink and level are shared state, so the test that changes them
 * puts both back.
 */
#include "host/configuration.h"

#include <gmock/gmock.h>

#include "base/log.h"
#include "base/text.h"
#include "host/door/accounts.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Pair;

TEST(HostConfiguration, ReadsPathsFromItsFolderAndSettingsAsTexts) {
  const TempFolder folder;
  const path file = folder.Path() / "host.json";
  // The 64 digits are a SHA-256 in hex, written here in capitals and expected in small letters
  // after loading. Two spellings of one digest thus end up as the same text.
  WriteWholeFile(folder.Path() / "accounts.json",
                 R"([{"user": "ann", "privileges": ["edit", "indoors"], "tokenSha256": ")" + String(64, 'A') + "\"}]");
  WriteWholeFile(file, R"({"port": 81, "publicUrl": "https://example.org/city/", "accounts": "accounts.json",
    "services": [{"name": "city/Roads", "map": "maps/roads.json", "access": "accounts",
      "properties": {"on": true, "seconds": 300, "layerCache": [{"id": 0}]},
      "extensions": {"Orvane": {"capabilities": "Query"}}}]})");

  HostConfiguration host;
  // Both files exist, hold JSON and end in .json, so the answer cannot rest on the extension
  // alone.
  EXPECT_TRUE(HostConfiguration::IsConfigurationFile(file.string()));
  EXPECT_FALSE(HostConfiguration::IsConfigurationFile((folder.Path() / "accounts.json").string()));
  host.Load(file.string());
  EXPECT_EQ(host.publicUrl, "https://example.org/city");
  EXPECT_EQ(host.accounts.at(0).privileges, "edit,indoors");
  EXPECT_EQ(host.accounts.at(0).tokenSha256, String(64, 'a'));
  const ServiceDefinition& service = host.services.at(0);
  EXPECT_EQ(service.map, folder.Path() / "maps/roads.json");
  EXPECT_FALSE(service.isPublic);
  // ElementsAre checks the order too: the properties come out sorted by name, not in the order of
  // the file. Each value becomes text, whatever its JSON type, and an array is written again
  // without spaces.
  EXPECT_THAT(service.properties,
              ElementsAre(Pair("layerCache", R"([{"id":0}])"), Pair("on", "true"), Pair("seconds", "300")));
  EXPECT_EQ(service.extensions.at(0).capabilities, "Query");
}

TEST(HostConfiguration, NamesThePlaceOfAMistake) {
  // Each case pairs a configuration with a part of the expected message. Places count from zero,
  // so services[1].acess is in the second service of the list.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"prot": 80})", "prot is not known"},
      {R"({"port": 70000})", "port must be a whole number"},
      {R"({"services": [{"map": "a"}, {"map": "b", "acess": "accounts"}]})", "services[1].acess is not known"},
      {R"({"services": [{"map": "a", "access": "private"}]})", "services[0].access must be"},
      {R"({"services": [{"name": "a"}]})", "services[0].map is missing"},
      {R"({"services": [{"map": "a", "webhooks": [{"url": "http://a", "events": "rowsMade"}]}]})", "'rowsMade'"},
      {R"({"publicUrl": "https://a.example "})", "publicUrl must be"},
      {R"({"publicUrl": "https://a.example/maps/rest/services/"})", "publicUrl must be what stands before"},
      {R"({"accounts": [{"user": "", "privileges": []}, {"user": ""}]})", "accounts[1].user is empty a second time"},
      {R"({"accounts": [{"user": "ann"}]})", "accounts[0].tokenSha256"},
      {R"({"accounts": [{"user": "ann", "tokenSha256": "%1"}, {"user": "ben", "tokenSha256": "g%2"}]})",
       "accounts[1].tokenSha256 must have 64 hex"},
      {R"({"accounts": [{"tokenSha256": "0", "administrator": true}]})", "accounts[0].user is missing"},
      {R"({"accounts": [{"user": "Anonymous", "tokenSha256": "%1"}]})", "accounts[0].user must be another"},
      {R"({"accounts": [{"user": "Jörg", "tokenSha256": "%1"}, {"user": "Jörg", "tokenSha256": "%1"},
                        {"user": "JÖRG", "tokenSha256": "%1"}]})",
       "accounts[2].user differs from 'Jörg' only in case"},
      {R"({"accounts": [{"user": "ann", "tokenSha256": "%1"}, {"user": "ben", "tokenSha256": "%1"}]})",
       "accounts[1].tokenSha256 is that of 'ann' too"},
      {R"({"accounts": [{"user": "ann", "tokenSha256": "%1", "privileges": ["edits"]}]})",
       "accounts[0].privileges has the unknown word 'edits'"},
      {R"({"privateKey": "key.pem"})", "privateKey needs a certificate"},
      {R"({"allowedOrigins": ["*", "null", "app://a:80", "https://a.example/"]})", "has 'https://a.example/'"},
      {R"({"allowedOrigins": ["https://a.example", "a.example"]})", "allowedOrigins has 'a.example'"},
      {R"({"allowedOrigins": ["https://A.example"]})", "allowedOrigins has 'https://A.example'"},
      {R"({"accounts": "missing.json"})", "missing.json': No such file"},
  };
  const TempFolder folder;
  const String file = folder.Path() / "host.json";
  for (const auto& [text, complaint] : cases) {
    HostConfiguration host;
    // %1 becomes a full digest of 64 digits and %2 one of 63. So "g%2" has the right length, 1 +
    // 63 = 64, and can be refused only because g is no hex digit.
    WriteWholeFile(file, Replace(Replace(text, "%1", String(64, 'a')), "%2", String(63, 'a')));
    const HRESULT result = Guarded([&] { host.Load(file); });
    EXPECT_EQ(result, E_INVALIDARG) << text;
    EXPECT_THAT(Explain(result), HasSubstr(complaint));
    // A failed load must leave no half-read services. In the case of services[1] the first entry
    // has no mistake, yet it may not stay behind either.
    EXPECT_TRUE(host.services.empty());
  }
}

TEST(HostConfiguration, TellsOfAnOwnerWithoutAnAccount) {
  std::vector<String> lines;
  SetLogSink([&](std::string_view line) { lines.emplace_back(line); });
  SetLogLevel(kLogDegraded);
  HostConfiguration host;
  // The owner "ann" finds the account "Ann" in spite of the case, "anne" finds none, and the third
  // service has no owner. That leaves one line to log.
  host.Read(ParseJSON(Replace(R"({"accounts": [{"user": "Ann", "tokenSha256": "%1"}],
      "services": [{"map": "a", "owner": "ann"}, {"map": "b", "owner": "anne"}, {"map": "c"}]})",
                              "%1", String(64, 'a'))),
            "/");
  SetLogLevel(0);
  // The sink refers to the local vector, so it has to go before the vector does.
  SetLogSink({});
  EXPECT_THAT(lines, ElementsAre(HasSubstr("The owner 'anne' of /b has no account.")));
}

TEST(CompleteDefinition, NamesAServiceAfterItsFileAndRefusesNamesThatLeaveTheirFolder) {
  // Both endings of "roads.map.json" are dropped, and a slash at the end, as in the path of a file
  // geodatabase, does not make the name empty.
  for (const char* map : {"data/roads.gpkg", "roads.map.json", "data/roads.gdb/"}) {
    EXPECT_EQ(CompleteDefinition({}, {.map = map}).name, "roads");
  }
  // One folder before the name is allowed, as in "city/Roads" above, but "a/b/c" has two.
  for (const char* name : {"..", "../a", "/a", "a/", "a/b/c", "a\\b", "a\n"}) {
    EXPECT_EQ(Guarded([&] { CompleteDefinition({}, {.name = name, .map = "roads.gpkg"}); }), E_INVALIDARG) << name;
  }
}

TEST(TellEditors, CountsTheRightsThatAnyServerGives) {
  // Words such as Sync or versionInfos do not count as editing. A single editing right in one
  // extension, here deleteParcels in the second, is enough to change the text for the whole
  // service.
  const struct {
    std::vector<ExtensionDefinition> extensions;
    const char* words;
  } cases[] = {{{}, "for reading only"},
               {{{"Orvane", "Query, Sync"}, {"VersionManagementServer", "versionInfos"}}, "for reading only"},
               {{{"Orvane", "Query"}, {"ParcelFabricServer", "deleteParcels"}}, "may be edited by everybody"}};
  for (const auto& [extensions, words] : cases)
    EXPECT_THAT(TellEditors({}, {.name = "land", .map = "land.gpkg", .extensions = extensions}), HasSubstr(words));
}

}  // namespace
}  // namespace kelvo::test
