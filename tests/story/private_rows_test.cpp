// Ownership and hidden fields hold on every road to rows, as they do in a query.

#include "office.h"
#include "support/gdal.h"
#include "support/paths.h"

namespace kelvo::test {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

// Ann has parcel 101, Bob has 102 and 103. The map hides the field "owner".
class PrivateParcels : public Office {
 protected:
  static constexpr int kLayer = 2;

  PrivateParcels() {
    std::filesystem::copy_file(testing_paths::SamplesFolder() / "cadastre.gpkg", data);
    Prepare(R"("tables": [{"name": "parcels", "tracking": true}])");
    EditWithGdal(data, "UPDATE parcels SET creator = iif(Name = '101', 'ann', 'bob'), owner = 'SECRET'");
    Serve(R"("layers": [{"id": 2, "source": "parcels", "fields": [{"name": "owner", "visible": false}]},
                        {"id": 7, "type": "Parcel Fabric Layer", "source": "cadastre",
                         "layers": [{"id": 8, "source": "cadastre_records"}]}])",
          WithPrivateRows(kParcels));
    user = "root";
    m_ids = Split(Values(kLayer, "global_id"), ",");
    m_record = Values(8, "global_id");
    user = "ann";
  }

  // By their positions, from 0.
  String Parcels(std::initializer_list<size_t> positions) const {
    std::vector<String> parcels;
    for (const size_t at : positions) parcels.push_back(Format(R"({"layerId": 2, "id": "%s"})", m_ids.at(at)));
    return "[" + Join(parcels, ",") + "]";
  }

  HttpResult Operate(const String& operation, const Parameters& form) const {
    return Ask(kParcels, "/" + operation,
               form + Parameters{{"gdbVersion", "DVN.DEFAULT"},
                                 {"sessionId", GuidText(NewGuid())},
                                 {"record", m_record},
                                 {"targetParcelType", "2"},
                                 {"targetParcelSubtype", "-1"}});
  }

  std::vector<String> Current() const {
    return RowsOfFile(data, "SELECT Name FROM parcels WHERE RetiredByRecord IS NULL ORDER BY object_id");
  }

 private:
  std::vector<String> m_ids;
  String m_record;
};

TEST_F(PrivateParcels, AreRetiredAndDeletedByTheirOwnersAndAdministratorsAlone) {
  for (const HttpResult& refused : {Operate("merge", {{"parentParcels", Parcels({0, 1})}}),
                                    Operate("deleteParcels", {{"parcels", Parcels({2})}})}) {
    EXPECT_EQ(refused.At("error/extendedCode"), std::to_string(E_ACCESSDENIED)) << refused.body;
  }
  EXPECT_THAT(Current(), ElementsAre("101", "102", "103"));

  user = "bob";
  const HttpResult merged =
      Done(Operate("merge", {{"parentParcels", Parcels({1, 2})}, {"attributeOverrides", R"({"Name": "104"})"}}));
  EXPECT_THAT(merged.body, AllOf(HasSubstr(R"("Name":"104")"), Not(HasSubstr("SECRET"))));
  user = "root";
  Done(Operate("deleteParcels", {{"parcels", Parcels({0})}}));
  EXPECT_THAT(Current(), ElementsAre("104"));
}

TEST_F(PrivateParcels, HaveAHiddenFieldThatNoOperationCopiesOrWrites) {
  const auto fieldMap = [](const char* layer, const char* from, const char* to) -> Parameters {
    return {{"parcelFieldMap",
             Format(R"([{"sourceLayerId": "%1", "sourceField": "%2", "targetLayerId": "%1", "targetField": "%3"}])",
                    layer, from, to)}};
  };
  const std::pair<const char*, Parameters> requests[] = {
      {"duplicateParcels", fieldMap("2", "OWNER", "Name")},
      {"duplicateParcels", fieldMap("parcels", "owner", "Name")},
      {"duplicateParcels", fieldMap("2", "Name", "owner")},
      {"duplicateParcels", {{"updateField", "owner"}}},
      {"merge", {{"attributeOverrides", R"({"owner": "Bob"})"}}},
  };
  user = "bob";
  const Parameters own = {{"parcels", Parcels({1})}, {"parentParcels", Parcels({1, 2})}};
  for (const auto& [operation, form] : requests)
    EXPECT_THAT(Operate(operation, own + form).body, HasSubstr("is not published")) << form[0].second;
  Done(Operate("duplicateParcels", own + fieldMap("2", "StatedArea", "Name")));
  EXPECT_EQ(Current().size(), 4u);
}

}  // namespace
}  // namespace kelvo::test
