#pragma once

#include <gmock/gmock.h>

#include "base/hash.h"
#include "geodatabase/edits.h"
#include "models.h"
#include "support/plans.h"
#include "support/test_service.h"

namespace kelvo::test {

inline String Id(int number) { return Format("{AAAAAAAA-0000-0000-0000-%012d}", number); }
inline String CodeOfKind(int32_t kind) { return std::to_string(ErrorOf(EditErrorKind{kind}).code); }

// An asset map with the id of that number, for the house of that number.
inline String Map(int number, int house, std::string_view name, std::string_view bytes) {
  return Format(R"({"globalId": "%s", "parentGlobalId": "%s", "assetName": "%s", "assetHash": "%s"})", Id(number),
                Id(house), name, Sha256Hex(bytes));
}

// Layer 0 has the houses 1 and 2, which stand at 100/200 and 300/200 and have no model yet. Layer 1 is plain.
class Street : public ::testing::Test {
 protected:
  explicit Street(std::string_view settings = R"("history": "branches")")
      : data(
            Format(R"({%s, "tables": [{"name": "houses", "geometry": "MultiPatch", "objects3d": true, "tracking": true},
                                       {"name": "wells", "geometry": "Point"}]})",
                   settings)) {
    for (const int house : {1, 2}) {
      Insert(
          houses,
          {{"global_id", Id(house)}, {"kelvo3do_ox", 200.0 * house - 100}, {"kelvo3do_oy", 200.0}, {"creator", "ann"}});
    }
  }

  // The first request starts it with `options`.
  TestService& Service() {
    if (!m_service) m_service.emplace(data, options);
    return *m_service;
  }
  Answer Ask(std::string_view operation, std::string_view input) { return Service().Ask("layers/0", operation, input); }

  void Upload(std::string_view bytes, std::string_view type = "3D_obj") {
    const Answer answer = Ask(
        "uploadAssets", Format(R"({"assets": [{"assetType": "%s", "assetData": "%s"}]})", type, EncodeBase64(bytes)));
    if (answer.At("uploadResults/0/success") != "true") throw std::runtime_error(answer.body);
  }
  bool Has(std::string_view bytes) {
    return Ask("hasAssets", Format(R"({"assetHashes": "%s"})", Sha256Hex(bytes))).At("assetHashes/0") ==
           Sha256Hex(bytes);
  }

  // `more` are further members, each with a comma before it.
  Answer Tie(const std::vector<String>& maps, std::string_view more = "", std::string_view list = "adds") {
    return Ask("applyEdits", Format(R"({"assetMaps": {"%s": [%s]}%s})", list, Join(maps, ","), more));
  }
  // The names of the files that a query shows.
  String Files(std::string_view format = "any", std::string_view more = "") {
    const Answer answer = Ask("query", Format(R"({"where": "1=1", "formatOf3DObjects": "%s"%s})", format, more));
    return answer.At("assetMaps").starts_with("[") ? answer.At("assetMaps/*/assetName") : answer.body;
  }

  PlannedGeodatabase data;
  const ComPtr<ITable> houses = data.Open("houses");
  ServiceOptions options{.caller = {.user = "ann"}};

 private:
  std::optional<TestService> m_service;
};

}  // namespace kelvo::test
