/*
 * Checks how a plan creates a parcel fabric from polygon tables, which plans are refused and how
 * the id of a record is read from JSON. The first test follows a fabric from the plan through its
 * parcel types and topology to the ledger, so its steps build on one another.
 */
#include <gmock/gmock.h>

#include "base/text.h"
#include "json/document.h"
#include "networks/parcels/ledger.h"
#include "networks/topology.h"
#include "support/land.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// Sets the history to "branches", which a fabric requires. The one case below that leaves it out
// therefore spells out its own plan.
String PlanWithFabric(std::string_view types) {
  return Format(R"({"history": "branches", "fabrics": [{"name": "cadastre", "parcelTypes": [%s]}]})", types);
}

TEST(Fabric, APlanMakesItAndTakesInTheParcelsThatAreThere) {
  PlannedGeodatabase data(R"({"tables": [{"name": "tax", "geometry": "Polygon", "spatialReference": 25832,
                                          "fields": [{"name": "name", "type": "String"}]}]})");
  // The two parcels touch along x = 5. Their areas, 5 × 5 = 25 and 4 × 3 = 12, come back below as
  // CalculatedArea.
  Insert(data.Open("tax"), {{"name", "Old farm"}, {"shape", Box(0, 0, 5, 5)}});
  Insert(data.Open("tax"), {{"name", "Old mill"}, {"shape", Box(5, 0, 9, 3)}});
  EXPECT_THAT(Prepare(data, PlanWithFabric(R"("tax")")), ::testing::Contains("cadastre: new fabric"));
  // Preparing the same plan again must report no change. Adding a type extends the fabric that is
  // there and does not make a new one.
  EXPECT_THAT(Prepare(data, PlanWithFabric(R"("tax")")), IsEmpty());
  EXPECT_THAT(Prepare(data, PlanWithFabric(R"("lots", "tax")")), ElementsAre("cadastre: changed fabric"));
  data->Refresh();

  const ComPtr<IControllerDataset> controller = FindController(data.Open("lots_lines"), DatasetType::ParcelFabric);
  const auto fabric = query<IParcelFabric>(controller);
  const std::vector<ParcelType> types = parcels::ParcelTypesOf(fabric);
  ASSERT_EQ(types.size(), 2u);
  // The plan lists lots first, but tax was in the fabric before it and keeps its place at index 0.
  EXPECT_EQ(types[1].name, "lots");
  EXPECT_TRUE(SameObject(types[0].lines, data.Open("tax_lines")));
  // The calculated area comes from the shape. A stated area would have to come from a document, so
  // it stays null for parcels taken over from an existing table.
  EXPECT_THAT(Rows(types[0].polygons, "name, StatedArea, CalculatedArea"),
              ElementsAre("Old farm|null|25", "Old mill|null|12"));
  EXPECT_EQ(Rows(types[0].lines, "object_id").size(), 7u);

  const ComPtr<ITopology> topology = fabric->GetTopology();
  EXPECT_EQ(topology->GetControl()->rules.size(), 6u);
  // A new fabric starts out unvalidated, so there are dirty areas before the topology is validated
  // for the first time.
  EXPECT_THAT(Rows(data.Open("cadastre_topology_dirty_areas"), "object_id"), ::testing::Not(IsEmpty()));
  EXPECT_THAT(Validated(topology), IsEmpty());

  const auto records = data.Open("cadastre_records");
  const Guid record = *GuidOf(ValueOf(records, Insert(records, {{"Name", "Deed 1"}}), "global_id").Text());
  const parcels::Ledger ledger(fabric);
  // A known record is accepted by returning without an exception, so this call needs no further
  // check. The random id after it shows that unknown ones are not let through.
  ledger.CheckRecord(record, true);
  const HRESULT unknown = Guarded([&] { ledger.CheckRecord(NewGuid(), true); });
  EXPECT_EQ(unknown, E_NOT_FOUND);
}

TEST(Fabric, RefusesWhatCannotBeOne) {
  const PlannedGeodatabase data(R"({"tables": [{"name": "wells", "geometry": "Point"},
      {"name": "odd", "geometry": "Polygon", "fields": [{"name": "StatedArea", "type": "String"}]}]})");
  // Each plan breaks one condition: there is a type, it has polygons, an existing StatedArea holds
  // numbers, no table serves in two roles and the history is right. "lots_lines" clashes because
  // the type lots claims that name for its lines.
  const std::pair<String, const char*> cases[] = {
      {PlanWithFabric(""), "needs a parcel type"},
      {PlanWithFabric(R"("wells")"), "kelvoGeometryPolygon in 'wells'"},
      {PlanWithFabric(R"("odd")"), "kelvoFieldTypeDouble for the field 'StatedArea' of 'odd'"},
      {PlanWithFabric(R"("lots", "lots_lines")"), "another role"},
      {R"({"fabrics": [{"name": "cadastre", "parcelTypes": ["lots"]}]})", "'branches'"},
  };
  for (const auto& [plan, words] : cases) EXPECT_THAT(RefusalOf(data, plan), HasSubstr(words));
}

TEST(Fabric, ATypingErrorInARecordIsNotTakenForNoRecord) {
  // An absent, null or empty member means that no record is given. The fifth id is one digit
  // short, and the one made of zeros is well formed but stands for nothing; both are errors, as is
  // an object in place of text.
  const std::pair<const char*, HRESULT> cases[] = {
      {R"({})", S_FALSE},
      {R"({"record": null})", S_FALSE},
      {R"({"record": ""})", S_FALSE},
      {R"({"record": "{8F0C7E52-1D3A-4B6C-9E21-7A5B3C4D2E10}"})", S_OK},
      {R"({"record": "{8F0C7E52-1D3A-4B6C-9E21-7A5B3C4D2E1}"})", E_INVALIDARG},
      {R"({"record": "{00000000-0000-0000-0000-000000000000}"})", E_INVALIDARG},
      {R"({"record": {}})", E_INVALIDARG},
  };
  for (const auto& [text, expected] : cases) {
    const ComPtr<IJSONObject> input = ParseJSON(text);
    std::optional<Guid> record;
    const HRESULT read = Guarded([&] { record = ReadRecord(input, "record"); });
    // Folds three outcomes into one code: the failure itself, S_OK for a record and S_FALSE for
    // none.
    EXPECT_EQ(Failed(read) ? read : record ? S_OK : S_FALSE, expected) << text;
    EXPECT_NE(record, kNullGuid) << text;
  }
}

}  // namespace
}  // namespace kelvo::test
