// A client in the same process, who knows classes and interfaces and none of the structs.

#include "faces/interfaces.h"
#include "service/fixtures.h"

namespace orvane::test {
namespace {

template <class Interface>
ComPtr<Interface> New(const Guid& classId = ValueTraits<typename Interface::Struct>::kClass.id) {
  ComPtr<Interface> object;
  Must(CreateObject(classId, object.Out()));
  return object;
}

template <class Interface, class Owner, class T>
T Read(const ComPtr<Interface>& object, HRESULT (Owner::*getter)(T*) noexcept) {
  T value{};
  EXPECT_OK((object.Get()->*getter)(&value));
  return value;
}

TEST(ValueFaces, AClientFillsEditsAndReadsTheirResultsAndRows) {
  TestGeodatabase town;
  const auto wells = town.Create(Class("wells").Points().Text("name"));
  Insert(wells, {{"name", "Dry"}});
  TestService running(town);
  const auto service = query<IGraphicOrvane>(&running.Service());

  const auto feature = New<IGraphicFeature>(kGraphicFeatureClass.id);
  const auto rows = New<IDataObjectArray>();
  const auto adds = New<IDataObjects>();
  const auto edit = New<ITableEdit>();
  const auto edits = New<ITableEdits>();
  ComPtr<ILongArray> deletes;
  Must(CreateList(deletes.Out()));
  Must(deletes->Add(1));
  Must(feature->putref_Properties(MakePropertySet({{"name", "New"}})));
  Must(feature->putref_Geometry(query<IGeometry>(Point(3, 4).Object())));
  Must(rows->Add(feature));
  Must(adds->putref_DataObjectArray(rows));
  Must(edit->put_LayerOrTableID(0));
  Must(edit->putref_Adds(adds));
  Must(edit->putref_Deletes(deletes));
  Must(edits->Add(edit));

  ComPtr<ITableEditResults> tables;
  ComPtr<ITableEditResult> table;
  ComPtr<IEditResults> results;
  ComPtr<IEditResult> added;
  ASSERT_OK(service->ApplyEdits(edits, tables.Out()));
  ASSERT_OK(tables->Element(0, table.Out()));
  ASSERT_OK(table->get_AddResults(results.Out()));
  ASSERT_OK(results->Element(0, added.Out()));
  EXPECT_TRUE(Read(added, &IEditResult::get_Succeeded));
  EXPECT_EQ(Read(added, &IEditResult::get_ObjectID), 2);
  EXPECT_THAT(Rows(wells, "name, global_id"), ElementsAre("New|" + Read(added, &IEditResult::get_GlobalID)));

  const auto options = New<IServiceDataOptions>();
  ComPtr<IServiceData> data;
  ComPtr<IUnknown> found;
  ComPtr<IDataObjectArray> list;
  ComPtr<IDataObjectEx> row;
  ComPtr<IGeometry> geometry;
  Must(options->put_Format("Native"));
  ASSERT_OK(service->Query(0, "1=1", MakeFilter({}), options, data.Out()));
  ASSERT_OK(data->get_Object(found.Out()));
  ASSERT_OK(query<IDataObjects>(found)->get_DataObjectArray(list.Out()));
  ASSERT_OK(list->Element(0, row.Out()));
  ASSERT_OK(query<IGraphicFeature>(row)->get_Geometry(geometry.Out()));
  EXPECT_EQ(geometry->Get().VertexAt(0).y, 4);
}

TEST(ValueFaces, TellWhatIsAbsentTooLargeOrOutside) {
  constexpr int64_t kLarge = int64_t{1} << 40;
  const CapturedLog log;
  const auto edit = ToFace(TableEdit{.deletes = {{7, kLarge}}});
  ComPtr<IDataObjects> adds;
  ComPtr<ILongArray> narrow;
  ComPtr<ILongLongArray> wide;
  EXPECT_EQ(edit->get_Adds(adds.Out()), S_FALSE);
  EXPECT_EQ(edit->get_Adds(nullptr), E_POINTER);
  EXPECT_EQ(edit->get_Deletes(narrow.Out()), E_ID_TOO_LARGE);
  ASSERT_OK(edit->get_Deletes64(wide.Out()));
  EXPECT_EQ(wide->Items()[1], kLarge);
  Must(edit->putref_Deletes(nullptr));
  EXPECT_EQ(edit->get_Deletes64(wide.Out()), S_FALSE);

  const auto fields = ToFace(PropertyInfos{{{.name = "b"}}});
  ComPtr<IPropertyInfo> field;
  ComPtr<IDomain> domain;
  EXPECT_EQ(fields->Insert(2, nullptr), E_INVALIDARG);
  Must(fields->Insert(0, ToFace(PropertyInfo{{.name = "a", .domain = Range("depths", 0, 9)}})));
  Must(fields->Remove(1));
  EXPECT_EQ(fields->Element(1, field.Out()), E_INVALIDARG);
  ASSERT_OK(fields->Element(0, field.Out()));
  EXPECT_EQ(Read(field, &IPropertyInfo::get_Name), "a");
  ASSERT_OK(field->get_Domain(domain.Out()));
  EXPECT_EQ(domain->Value().name, "depths");
}

}  // namespace
}  // namespace orvane::test
