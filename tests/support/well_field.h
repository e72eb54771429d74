/*
 * Builds a small geodatabase of wells, visits, photos and trees, and hosts it in a service that
 * can hand out replicas. A test makes the WellField first, passes it to an OfflineService with the
 * settings under test and sends requests through CreateReplica or Ask. Where an answer names a
 * file, its URL is turned back into a path in the output folder, so that the file can be opened.
 */
#pragma once

#include <gmock/gmock.h>

#include "base/url_text.h"
#include "geodatabase/attachments.h"
#include "geodatabase/history.h"
#include "support/json_keys.h"
#include "support/test_service.h"

namespace kelvo::test {

// Wells with visits and a photo each, and trees. Every value of "secret" begins with "hush".
//
//   well     at      a  b  creator
//   Near     1, 1    1  2  ada
//   Other    2, 2    0  2  ben
//   Unshown  3, 3    1  0  ada       outside the layer's definition
//   Far      50, 50  1  2  ada
class WellField : public TestGeodatabase {
 public:
  // Layer 0 shows Near, Other and Far, as Unshown has b = 0. The ids leave out 2, so an id is not
  // a position.
  static constexpr char kMap[] = R"({"spatialReference": 3857,
    "layers": [{"id": 0, "source": "wells", "definition": "b = 2", "fields": [{"name": "secret", "visible": false}]},
               {"id": 1, "source": "trees"}],
    "tables": [{"id": 3, "source": "visits"}]})";

  // The order of the AddWell calls gives the object ids by which tests address rows: 2 is Other.
  explicit WellField(Registration history = Registration::BranchVersioned) {
    wells = Create(Class("wells").Points().Text("name").Integer("a").Integer("b").Text("secret").Tracked());
    trees = Create(Class("trees").Points().Text("name"));
    visits = Create(Class("visits").Add("well", FieldType::GUID).Text("note"));
    Relate("well_visits", wells, visits, "well");
    photos = EnableAttachments(wells);
    AddWell("Near", 1, 1, 2, "ada");
    AddWell("Other", 2, 0, 2, "ben");
    AddWell("Unshown", 3, 1, 0, "ada");
    AddWell("Far", 50, 1, 2, "ada");
    Insert(trees, {{"name", "Oak"}, {"shape", Point(4, 4)}});
    Insert(visits, {{"note", "nowhere"}});
    // After the rows, as with a user's own data.
    for (const char* table : {"wells", "trees", "visits"}) {
      if (history != Registration::NotVersioned) MakeHistory(Get(), table, history);
    }
  }

  // `at` is both x and y. The visit refers to the well by its global id, so the well has to be
  // inserted first.
  int64_t AddWell(const String& name, double at, int32_t a, int32_t b, const String& creator) {
    const int64_t id = Insert(wells, {{"name", name},
                                      {"a", a},
                                      {"b", b},
                                      {"secret", "hush" + name},
                                      {"creator", creator},
                                      {"shape", Point(at, at)}});
    Insert(visits, {{"well", ValueOf(wells, id, "global_id")}, {"note", "at " + name}});
    photos->Add(id, {.name = name + ".png", .contentType = "image/png", .data = PhotoOf(name)});
    return id;
  }

  // The length is given because a plain C string would end at the leading zero byte.
  static String PhotoOf(const String& name) { return String("\0\xFF", 2) + "photo of " + name; }

  ComPtr<ITable> wells, trees, visits;
  ComPtr<IAttachments> photos;
};

inline constexpr char kOfflineCapabilities[] = "Query,Create,Update,Delete,Uploads,Sync,Extract";

// Together they show users the rows they created: ada gets Near but not Other, which is ben's.
inline Settings OnlyOwnRows() {
  return {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}};
}

// Their names, at every depth.
inline std::vector<String> FilesBelow(const path& folder) {
  std::vector<String> names;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    if (entry.is_regular_file()) names.push_back(entry.path().filename());
  }
  return names;
}

// A service that offers replicas, and the files that it has handed out.
class OfflineService : public TestService {
 public:
  explicit OfflineService(const TestGeodatabase& data, Settings properties = {},
                          String capabilities = kOfflineCapabilities, String map = WellField::kMap,
                          Deployment deployment = {})
      : TestService(data, {.map = std::move(map),
                           .capabilities = std::move(capabilities),
                           .properties = std::move(properties),
                           .caller = {.user = "ada"},
                           .deployment = deployment}) {}

  // Of the wells between 0 and 10, unless the members say otherwise.
  Answer CreateReplica(std::string_view members = "") {
    // `members` is the inside of a JSON object, without braces. A key given there replaces the
    // default: `"layers": [0, 3]` keeps the geometry, which leaves out Far at 50, 50.
    const ComPtr<IJSONObject> request = ParseJSON(R"({"layers": "0", "geometry": "0,0,10,10"})");
    const ComPtr<IJSONObject> given = ParseJSON(Format("{%s}", members));
    for (auto& [key, node] : given->Members()) request->Put(key, node.Value());
    return Ask("", "createReplica", request->ToText());
  }

  // The host does not matter, just what follows "/output/test/". Without the check an empty name
  // would give the folder itself.
  path FileAt(std::string_view url) const {
    const std::string_view name = SplitOnce(url, "/output/test/").second;
    if (name.empty()) throw std::runtime_error(Format("'%s' is no address of a file.", url));
    return Host().OutputFolder("test") / PercentDecode(name, false);
  }

  // Throws the body of a refusal, so that the test's output tells the reason.
  path FileOf(const Answer& answer) const {
    if (answer.status != 200) throw std::runtime_error(answer.body);
    return FileAt(answer.At("URL"));
  }

  String BytesAt(const path& file) const { return ReadWholeFile(file); }

  Answer DocumentAt(const path& file) const {
    Answer document{.body = BytesAt(file)};
    document.json = ParseJSON(document.body);
    return document;
  }

  std::vector<String> OutputFiles() const { return FilesBelow(Host().OutputFolder("test")); }
};

// GDAL goes by the extension.
inline path AsGeoPackage(const path& file) {
  // The copy lies beside the original, and copying fails if it is already there.
  const path copy = path(file).replace_extension(".gpkg");
  copy_file(file, copy);
  return copy;
}

}  // namespace kelvo::test
