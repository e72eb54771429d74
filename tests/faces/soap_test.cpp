/*
 * Drives a test service over small tables in two ways: through SOAP messages, which Send wraps in
 * an envelope and whose answers are searched as text, and through the COM interfaces of the
 * service's object. Several tests run a table of messages against one service, so where messages
 * edit, each step starts from the rows that the previous one left. After edits the tests read the
 * rows themselves, because an answer alone does not prove what was stored. Capabilities limit the
 * messages but not the COM calls.
 */
#include <gmock/gmock.h>

#include "com/class_table.h"
#include "faces/com_queries.h"
#include "faces/com_values.h"
#include "faces/interfaces.h"
#include "geodatabase/versions.h"
#include "geometry/encoding.h"
#include "geometry_element.h"
#include "module/results.h"
#include "service/graphic_orvane.h"
#include "support/wells.h"

namespace orvane {
namespace {

using namespace kelvo::test;
using test::GeometryElement;
using testing::ElementsAre;
using testing::HasSubstr;

// The format uses %1 twice, so one name becomes both the opening and the closing tag. Declaring
// xsi and xs here lets the elements carry xsi:type and xsi:nil. Only the body is returned, so
// callers judge success by its text.
String Send(TestService& service, std::string_view name, std::string_view elements) {
  return service
      .Send(Format(R"(<Envelope xmlns:xsi="i" xmlns:xs="s"><Body><%1>%2</%1></Body></Envelope>)", name, elements))
      .body;
}

// The code is printed as a signed decimal, so a failure shows as a negative number: E_POINTER,
// 0x80004003, becomes -2147467261.
String Fault(HRESULT code) { return Format("<code>%d</code>", code); }

const String kWells = "<LayerOrTableID>0</LayerOrTableID>";
const String kDeep = "<QueryFilter><WhereClause>depth = 20</WhereClause></QueryFilter>";
const String kNative = "<ServiceDataOptions><Format>Native</Format></ServiceDataOptions>";
// Both conditions hold for all rows, so a count over the two tables gives three wells plus one
// visit, 4.
const String kBothTables =
    "<LayerOrTableDescriptions>"
    "<ZRNTableDescription><ID>0</ID><DefinitionExpression>1=1</DefinitionExpression></ZRNTableDescription>"
    "<ZRNTableDescription><ID>1</ID><DefinitionExpression>1=1</DefinitionExpression></ZRNTableDescription>"
    "</LayerOrTableDescriptions>";

// Each answer must contain the response element named after the operation, which shows that the
// right one ran, and a fragment taken from the data. The unreadable geometry is ignored and not
// refused, so that count stays 4.
TEST(Soap, ReadingMessagesReachTheirOperations) {
  const struct {
    const char* name;
    String elements;
    const char* expected;
  } cases[] = {
      {"GetCount", kWells + kDeep, "<Result>2</Result>"},
      {"GetCount", kWells + kDeep + "<DefinitionExpression>name = 'Far'</DefinitionExpression>", "<Result>1</Result>"},
      {"GetServiceObjectCount", kBothTables + "<Geometry>unreadable</Geometry>", "<Result>4</Result>"},
      {"GetLayers", "", "<Name>wells</Name>"},
      {"GetTables", "<IgnoreLayers>true</IgnoreLayers>", "<Name>visits</Name>"},
      {"GetServerInfo", "", "<MaxRecordCount>2000</MaxRecordCount>"},
      {"QueryIDs", kWells + kDeep, "<Int>2</Int><Int>3</Int>"},
      {"Query", kWells + kDeep + kNative, ">Far<"},
      {"QueryFromService", kBothTables + kNative, ">dry<"},
      {"QueryHTMLPopups", kWells + "<ObjectIDs><Int>2</Int></ObjectIDs>", "New"},
      {"QueryAttachmentInfos", kWells + "<ObjectIDs><Int>2</Int></ObjectIDs>", ">a.txt<"},
      {"QueryAttachmentData",
       kWells + "<AttachmentIDs><Int>1</Int></AttachmentIDs><TransportType>kelvoTransportTypeEmbedded</TransportType>",
       ">YWJj<"},
  };
  const ThreeWells data;
  TestService service(data, {.capabilities = "Query"});
  // The attachment has to exist before the loop. It belongs to row 2 and gets id 1, which the last
  // case asks for; its bytes abc come back in Base64 as YWJj.
  service.Service().layers.GetLayer(0)->attachments.manager->Add(2, {.name = "a.txt", .data = "abc"});
  for (const auto& [name, elements, expected] : cases) {
    const String answer = Send(service, name, elements);
    EXPECT_THAT(answer, HasSubstr(Format("%sResponse", name)));
    EXPECT_THAT(answer, HasSubstr(expected));
  }
  const int32_t relationship = service.Service().relationships.GetRelationships().begin()->first;
  EXPECT_THAT(
      Send(service, "QueryRelatedObjects",
           Format("<SourceLayerOrTableID>0</SourceLayerOrTableID><ObjectIDsInSource><Int>1</Int>"
                  "</ObjectIDsInSource><RelationshipID>%d</RelationshipID><TargetTableProps>*</TargetTableProps>"
                  "<GroupBySourceOIDs>true</GroupBySourceOIDs>%s",
                  relationship, kNative)),
      HasSubstr(">dry<"));
}

String Filter(const String& members) { return "<QueryFilter>" + members + "</QueryFilter>"; }

// The QueryIDs fragments run from the end of an opening tag to the start of a closing one, so they
// match only if the expected id is the sole entry. The other cases pin which odd input is
// forgiven: an unreadable OutSR leaves the answer in 3857 and an empty id list gives an empty
// result, but a missing IgnoreLayers is a fault.
TEST(Soap, FiltersAndOptionalElementsNarrowTheAnswer) {
  const Variant roundNew = Box(900, 900, 1100, 1100);
  const struct {
    const char* name;
    String elements;
    const char* expected;
  } cases[] = {
      {"QueryIDs", kWells + Filter(GeometryElement("FilterGeometry", roundNew)), "\"><Int>2</Int></"},
      {"QueryIDs", kWells + Filter("<ObjectIDs><Long>3</Long></ObjectIDs>"), "\"><Int>3</Int></"},
      {"QueryIDs", kWells + Filter("<KeyField>name</KeyField><Keys><String>Old</String></Keys>"), "\"><Int>1</Int></"},
      {"GetCount", kWells + Filter(""), "Operation without query criteria is not allowed."},
      {"GetCount", kWells + Filter("<WhereClause>dept = 20</WhereClause>"), "Field 'dept' does not exist."},
      // One well, and the table's row, to which no geometry applies.
      {"GetServiceObjectCount", kBothTables + GeometryElement("Geometry", roundNew), "<Result>2</Result>"},
      {"QueryFromService", kBothTables + kNative + R"(<OutSR><Definition>{"code":4326}</Definition></OutSR>)", "4326"},
      {"QueryFromService", kBothTables + kNative + "<OutSR>unreadable</OutSR>", "3857"},
      {"QueryAttachmentInfos", kWells + "<ObjectIDs/>", R"(<Result xsi:type="tns:ArrayOfAttachmentInfo"/>)"},
      {"Add", kWells + R"(<DataObjects xsi:nil="true"/>)", R"(<Result xsi:type="tns:ArrayOfEditResult"/>)"},
      {"GetTables", "", "Missing parameter: IgnoreLayers"},
      {"QueryAttachmentData", kWells + "<AttachmentIDs/><TransportType>pigeon</TransportType>",
       "Invalid value for parameter: TransportType."},
      {"GetCount", "<LayerOrTableID>7</LayerOrTableID>" + kDeep, "Invalid Layer or Table ID: 7."},
  };
  const ThreeWells data;
  TestService service(data);
  for (const auto& [name, elements, expected] : cases) {
    EXPECT_THAT(Send(service, name, elements), HasSubstr(expected)) << name << " " << elements;
  }
}

TEST(Soap, AGeometryWithoutReferenceIsInTheMaps) {
  const ThreeWells data;
  // The map declares 4326 and the box has no reference, so its numbers must be read as degrees.
  // Far has to be found and Old left out, and the log must confirm that the map's reference was
  // filled in.
  TestService service(data, {.map = R"({"spatialReference": {"code": 4326}, "layers": [{"id": 0, "source": "wells"}],
                                        "tables": [{"id": 1, "source": "visits"}]})"});
  const String answer =
      Send(service, "QueryFromService", kBothTables + GeometryElement("Geometry", Box(0.9, 0, 1.1, 1)) + kNative);
  EXPECT_THAT(answer, HasSubstr(">Far<"));
  EXPECT_THAT(answer, testing::Not(HasSubstr(">Old<")));
  EXPECT_THAT(service.log.Texts(), testing::Contains(HasSubstr("Setting Map's Spatial Reference in the Geometry")));
}

TEST(Soap, APageHasNoMoreRowsThanTheServiceAllows) {
  const ThreeWells data;
  // The service allows 2 rows and the filter asks for 3, so the smaller number wins. By depth the
  // wells are Old with 10, then New and Far with 20 each; the page ends after New.
  TestService service(data, {.map = R"({"maxRecordCount": 2, "layers": [{"id": 0, "source": "wells"}]})"});
  const String answer =
      Send(service, "Query",
           kWells + Filter("<WhereClause>1=1</WhereClause><OrderBy>depth</OrderBy><Count>3</Count>") + kNative);
  EXPECT_THAT(answer, HasSubstr(">Old<"));
  EXPECT_THAT(answer, HasSubstr(">New<"));
  EXPECT_THAT(answer, testing::Not(HasSubstr(">Far<")));
}

TEST(Soap, NoMemberOfAFilterReachesAHiddenField) {
  TestGeodatabase data;
  Insert(data.Create(Class("wells").Points().Text("name").FullText().Text("secret").FullText()), {{"secret", "gold"}});
  TestService service(
      data, {.map = R"({"layers": [{"id": 0, "source": "wells", "fields": [{"name": "secret", "visible": false}]}]})"});
  // The expression 1=1 supplies the criterion that GetCount demands, so a member such as SubFields
  // is refused for naming the hidden field and not for lack of a condition.
  const auto count = [&](const String& members) {
    return Send(service, "GetCount", kWells + "<DefinitionExpression>1=1</DefinitionExpression>" + Filter(members));
  };
  const auto search = [](const String& members) {
    return "<TextSearches><TextSearch>" + members + "</TextSearch></TextSearches>";
  };
  for (const String& members : std::vector<String>{
           "<WhereClause>secret = 'gold'</WhereClause>", "<OrderBy>secret</OrderBy>", "<SubFields>secret</SubFields>",
           "<KeyField>secret</KeyField><Keys><String>gold</String></Keys>",
           search("<SqlExpression>secret = 'gold'</SqlExpression>"),
           search("<SearchTerms>gold</SearchTerms><OnFields><String>secret</String></OnFields>")}) {
    EXPECT_THAT(count(members), HasSubstr(Fault(E_INVALID_SQL))) << members;
  }
  // A search that names no fields is no error, but it must pass over the hidden one: the only row
  // holds gold there and nowhere else, and still the count is 0.
  EXPECT_THAT(count(search("<SearchTerms>gold</SearchTerms>")), HasSubstr("<Result>0</Result>"));
}

// Element names are case-sensitive, and an unknown one must stop a delete. If the misspelt
// whereClause were skipped, the remaining 1=1 would match the whole table and remove all three
// wells instead of Old alone.
TEST(Soap, ADeleteRefusesElementsThatItDoesNotKnow) {
  const ThreeWells data;
  TestService service(data);
  const auto left = [&](const String& elements) {
    Send(service, "Delete", kWells + elements);
    return data.Names();
  };
  EXPECT_EQ(left("<DefinitionExpression>1=1</DefinitionExpression><QueryFilter><whereClause>depth = 10</whereClause>"
                 "</QueryFilter>"),
            "Old,New,Far");
  EXPECT_EQ(left("<definitionExpression>depth = 10</definitionExpression><QueryFilter><WhereClause>1=1</WhereClause>"
                 "</QueryFilter>"),
            "Old,New,Far");
  EXPECT_EQ(left("<QueryFilter><WhereClause>depth = 10</WhereClause></QueryFilter>"), "New,Far");
}

// The members of a DataObjects with one well.
String Well(const char* name, int32_t id = 0) {
  constexpr char kProperty[] = R"(<Property><Key>%s</Key><Value xsi:type="xs:%s">%s</Value></Property>)";
  // An id of 0 leaves object_id out, as for a new row; an update passes the id of its row, so
  // Well("Older", 1) renames well 1.
  return Format("<DataObjectArray><DataObject><Properties>%s%s</Properties></DataObject></DataObjectArray>",
                Format(kProperty, "name", "string", name), id > 0 ? Format(kProperty, "object_id", "int", id) : "");
}

String EditOfWells(const String& members) {
  return "<TableEdits><TableEdit>" + kWells + members + "</TableEdit></TableEdits>";
}

// The steps build on each other and cannot be reordered. The added well gets id 4; deleting 3 and
// then 1 leaves New and Added, and the last delete takes New, whose depth is 20. The expected
// columns give the whole state after a step.
TEST(Soap, EditingMessagesChangeRowsAndAttachments) {
  // The parent is 4, the well that the first step added. The update step changes it to 0 and must
  // still rename attachment 1, so the attachment is found by its own id.
  const auto file = [](const char* name) {
    return Format(
        "<AttachmentDataArray><AttachmentData><AttachmentID>1</AttachmentID><ParentID>4</ParentID><Name>%s</Name>"
        "<ContentType>text/plain</ContentType><Data>YWJj</Data></AttachmentData></AttachmentDataArray>",
        name);
  };
  const struct {
    const char* name;
    String elements;
    const char *wells, *files;
  } steps[] = {
      {"Add", kWells + "<DataObjects>" + Well("Added") + "</DataObjects>", "Old,New,Far,Added", ""},
      {"Update", kWells + "<DataObjects>" + Well("Older", 1) + "</DataObjects>", "Older,New,Far,Added", ""},
      {"DeleteByID", kWells + "<IDsOfObjectsToDelete><Int>3</Int></IDsOfObjectsToDelete>", "Older,New,Added", ""},
      {"ApplyEdits", EditOfWells("<Deletes><Int>1</Int></Deletes>"), "New,Added", ""},
      {"AddAttachments", kWells + file("a.txt"), "New,Added", "a.txt"},
      {"UpdateAttachments", kWells + Replace(file("b.txt"), "<ParentID>4", "<ParentID>0"), "New,Added", "b.txt"},
      {"DeleteAttachments", kWells + "<IDsOfAttachmentsToDelete><Int>1</Int></IDsOfAttachmentsToDelete>", "New,Added",
       ""},
      {"Delete", kWells + kDeep, "Added", ""},
  };
  const ThreeWells data;
  TestService service(data);
  for (const auto& [name, elements, wells, files] : steps) {
    const String answer = Send(service, name, elements);
    SCOPED_TRACE(answer);
    EXPECT_THAT(answer, HasSubstr(Format("%sResponse", name)));
    // Of these operations Delete alone answers without a result element, and the comparison checks
    // both directions. name becomes a String first because comparing it with the literal directly
    // would compare addresses.
    EXPECT_EQ(answer.find("<Result") == String::npos, String(name) == "Delete");
    EXPECT_EQ(Join(Rows(data.wells, "name"), ","), wells);
    String names;
    service.Service().layers.GetLayer(0)->attachments.manager->Find({},
                                                                    [&](Attachment& found) { names += found.name; });
    EXPECT_EQ(names, files);
  }
}

// The row is stored as 12:00 UTC, and Berlin is two hours ahead in July, so the query hands out
// 14:00 with a TimeReference. Sent back whole, that becomes 12:00 again; without the reference,
// 14:00 is taken as UTC and stored as it stands.
TEST(Soap, RowsThatAreSentBackKeepTheirDates) {
  TestGeodatabase town;
  const auto visits = town.Create(Class("visits").Date("seen"));
  Insert(visits, {{"seen", "2024-07-01T12:00:00"}});
  TestService service(town, {.map = R"({"timeZone": "Europe/Berlin", "tables": [{"id": 0, "source": "visits"}]})"});
  const String answer = Send(service, "Query", kWells + Filter("<WhereClause>1=1</WhereClause>") + kNative);
  const size_t start = answer.find("<DataObjectArray"), end = answer.rfind("</TimeReference>");
  // This must stop the test before the arithmetic below, since npos plus a length wraps round to a
  // small number.
  ASSERT_NE(end, String::npos) << answer;
  const String rows = answer.substr(start, end + strlen("</TimeReference>") - start);
  EXPECT_THAT(Send(service, "Update", kWells + "<DataObjects>" + rows + "</DataObjects>"),
              HasSubstr("<Succeeded>true</Succeeded>"));
  EXPECT_THAT(Rows(visits, "seen"), ElementsAre("2024-07-01 12:00:00"));
  // Without a word about the zone it is UTC.
  const size_t zone = rows.find("<TimeReference");
  Send(service, "Update", kWells + "<DataObjects>" + rows.substr(0, zone) + "</DataObjects>");
  EXPECT_THAT(Rows(visits, "seen"), ElementsAre("2024-07-01 14:00:00"));
}

TEST(Soap, EditsAndQueriesStayInTheirVersion) {
  const ThreeWells data(Registration::BranchVersioned);
  const ComPtr<IVersion> plan = query<IVersion>(data.Get())->CreateVersion({"plan", -1});
  plan->SetAccess(static_cast<int32_t>(VersionAccess::Public));
  TestService service(data);
  // Each message below names this version. There well 1 is renamed, well 2 deleted and one well
  // added, so the depth filter counts only Far, while the default version still has two such
  // wells.
  const String inPlan = kWells + "<GdbVersion>plan</GdbVersion>";
  Send(service, "Add", inPlan + "<DataObjects>" + Well("Added") + "</DataObjects>");
  Send(service, "Update", inPlan + "<DataObjects>" + Well("Older", 1) + "</DataObjects>");
  Send(service, "DeleteByID", inPlan + "<IDsOfObjectsToDelete><Int>2</Int></IDsOfObjectsToDelete>");
  EXPECT_THAT(Send(service, "GetCount", inPlan + kDeep), HasSubstr("<Result>1</Result>"));
  EXPECT_THAT(Send(service, "Query", inPlan + Filter("<WhereClause>1=1</WhereClause>") + kNative),
              HasSubstr(">Older<"));
  Send(service, "Delete", inPlan + kDeep);

  EXPECT_EQ(service.Ask("layers/0", "query", R"({"where": "1=1", "outFields": "name", "gdbVersion": "plan"})")
                .At("features/*/attributes/name"),
            "Older,Added");
  EXPECT_THAT(Rows(data.wells, "name"), ElementsAre("Old", "New", "Far"));
}

TEST(Soap, RollbackOnFailureDecidesAboutTheRowsThatSucceeded) {
  const ThreeWells data;
  TestService service(data);
  // Two calls of Well give two arrays; removing the seam makes one array with two rows. Row 1
  // exists and row 99 does not, so one update succeeds and one fails.
  const String two = Replace(Well("Older", 1) + Well("Nobody", 99), "</DataObjectArray><DataObjectArray>", "");
  const String update = kWells + "<DataObjects>" + two + "</DataObjects>";
  // The rollback comes first because it must leave the rows untouched. Without the element, the
  // successful half is kept and Old becomes Older.
  Send(service, "Update", update + "<RollbackOnFailure>true</RollbackOnFailure>");
  EXPECT_THAT(Rows(data.wells, "name"), ElementsAre("Old", "New", "Far"));
  Send(service, "Update", update);
  EXPECT_THAT(Rows(data.wells, "name"), ElementsAre("Older", "New", "Far"));
}

TEST(Soap, ApplyEditsMakesOnlyTheKindsOfEditsThatAreOffered) {
  const ThreeWells data;
  // Only Create is granted, so the delete of well 1 must have no effect, while an add through the
  // same operation goes through.
  TestService service(data, {.capabilities = "Create"});
  Send(service, "ApplyEdits", EditOfWells("<Deletes><Int>1</Int></Deletes>"));
  Send(service, "ApplyEdits", EditOfWells("<Adds>" + Well("Added") + "</Adds>"));
  EXPECT_THAT(Rows(data.wells, "name"), ElementsAre("Old", "New", "Far", "Added"));
}

// One service takes the messages in turn, and the check of the rows at the end covers them
// together. A bad filter is told apart by kind: a missing one is a missing parameter, an empty or
// nil one lacks criteria, and one of the wrong type gives E_POINTER.
TEST(Soap, ARefusedMessageChangesNothing) {
  const struct {
    const char* name;
    String elements, expected;
  } cases[] = {
      {"Delete", kWells, "Missing parameter: QueryFilter</faultstring><detail>" + Fault(E_MESSAGE_PARAMETER_MISSING)},
      {"Delete", "<LayerOrTableID>zero</LayerOrTableID>" + kDeep, Fault(E_INVALIDARG)},
      {"GetCount", kWells + kDeep, Fault(E_CAPABILITY_NOT_SUPPORTED)},
      {"Add", kWells + R"(<DataObjects xsi:type="ArrayOfInt"/>)",
       "DataObjects.</faultstring><detail>" + Fault(E_POINTER)},
      {"Delete", kWells + R"(<QueryFilter xsi:type="ArrayOfInt"/>)", Fault(E_POINTER)},
      {"Delete", kWells + "<QueryFilter/>", "without query criteria"},
      {"Delete", kWells + R"(<QueryFilter xsi:nil="true"/>)", "without query criteria"},
      {"Update",
       kWells + "<RollbackOnFailure>true</RollbackOnFailure><DataObjects>" + Well("Nobody", 99) + "</DataObjects>",
       "The object does not exist."},
      {"DeleteAttachments", kWells + "<IDsOfAttachmentsToDelete><Int>9</Int></IDsOfAttachmentsToDelete>",
       "There is no attachment 9."},
      {"DELETE", kWells + kDeep, "Unsupported request name."},
      {"deleteFeatures", kWells + kDeep, "Unsupported request name."},
  };
  const ThreeWells data;
  // Query is left out so that GetCount fails on its capability; the editing capabilities are
  // granted, so the edits get as far as their own faults.
  TestService service(data, {.capabilities = "Create,Update,Delete"});
  for (const auto& [name, elements, expected] : cases) {
    EXPECT_THAT(Send(service, name, elements), HasSubstr(expected));
    // The service lives on after a fault, so a flag left changed by one message would reach the
    // next.
    EXPECT_TRUE(service.Service().directComCall);
  }
  EXPECT_THAT(Rows(data.wells, "name"), ElementsAre("Old", "New", "Far"));
}

TEST(Soap, TimesAnOperationOnce) {
  const ThreeWells data;
  TestService service(data);
  service.log.Clear();
  Send(service, "GetLayers", "");
  EXPECT_THAT(service.log.Texts(kLogSummary), ElementsAre("GetLayers has started.", "GetLayers has completed."));
}

template <class List>
ComPtr<List> IdList(std::initializer_list<int64_t> ids) {
  return MakeIdList<List>(std::span(ids));
}

TEST(ComMethods, NeedNoCapabilityButTheirArguments) {
  const ThreeWells data;
  // No capability is granted, and yet the deletes, the count and the popups below must succeed
  // when called through the interfaces.
  const TestService service(data, {.capabilities = ""});
  const auto first = query<IGraphicOrvane>(service.Service().Unknown());
  const auto third = query<IGraphicOrvane3>(service.Service().Unknown());
  ComPtr<IEditResults> results;
  ASSERT_OK(first->DeleteByID(0, IdList<ILongArray>({1}), results.Out()));
  ASSERT_OK(third->DeleteByID("", 0, IdList<ILongLongArray>({3}), false, results.Out()));
  int32_t count = 0;
  ASSERT_OK(first->GetCount(0, "1=1", MakeFilter({}), &count));
  EXPECT_EQ(count, 1);
  ComPtr<IStringArray> popups;
  ASSERT_OK(third->QueryHTMLPopups("", 0, IdList<ILongLongArray>({2}), popups.Out()));
  EXPECT_THAT(popups->Items()[0], HasSubstr("New"));

  // Bad arguments must be refused before anything changes. The second call names well 2, which
  // exists, but has nowhere to put its results; New must survive all three calls.
  EXPECT_EQ(first->DeleteByID(0, nullptr, results.Out()), E_INVALIDARG);
  EXPECT_EQ(first->DeleteByID(0, IdList<ILongArray>({2}), nullptr), E_POINTER);
  EXPECT_EQ(first->Delete(0, "1=1", nullptr), E_POINTER);
  EXPECT_THAT(Rows(data.wells, "name"), ElementsAre("New"));
}

// The object is created by class id and never started. Calls wrapped in Ignore may succeed or fail
// as long as they return; GetServerInfo must work even now, and the others must report failure.
TEST(ComMethods, AskedBeforeTheStartTheyFailAndDoNotCrash) {
  ComPtr<IGraphicOrvane> first;
  ASSERT_OK(CreateObject(kGraphicOrvaneClass.id, first.Out()));
  const auto tables = ToFace(ZRNTableDescriptions{});
  ComPtr<IGraphicFeatureLayers> layers;
  ComPtr<IServiceData> found;
  ComPtr<ITableEditResults> results;
  int32_t count = 0;
  Ignore(first->GetLayers(layers.Out()));
  ComPtr<IOrvaneInfo> info;
  EXPECT_OK(query<IGraphicOrvane2>(first)->GetServerInfo(info.Out()));
  Ignore(first->GetServiceObjectCount(tables, nullptr, &count));
  EXPECT_TRUE(Failed(first->GetCount(0, "1=1", MakeFilter({}), &count)));
  EXPECT_TRUE(
      Failed(first->QueryFromService(tables, nullptr, nullptr, nullptr, ToFace(ServiceDataOptions{}), found.Out())));
  EXPECT_TRUE(Failed(first->ApplyEdits(ToFace(TableEdits{{.layerOrTableId = 0}}), results.Out())));
}

TEST(ComMethods, QueryTreatsShapesAsAsked) {
  const auto shapeOf = [](const char* json) { return Variant(MakeGeometry(ParseShape(json, GeometryType::Any))); };
  TestGeodatabase data;
  // The middle point lies 1 unit off the straight line between the ends, so an offset of 2 removes
  // it and 3 vertices become 2.
  Insert(data.Create(Class("bent").Lines()), {{"shape", Line({{0, 0}, {50, 1}, {100, 0}})}});
  Insert(data.Create(Class("round").Lines()),
         {{"shape", shapeOf(R"({"type": "LineString", "coordinates": [[0,0],[10,10],[20,0]], "arcs": [1]})")}});
  Insert(data.Create(Class("roofs").Shapes(GeometryType::MultiPatch, kTestReference, true)),
         {{"shape", shapeOf(R"({"type": "MultiPatch", "coordinates": [[[[0,0,0],[4,0,0],[4,2,5],[0,0,0]]]]})")}});
  const TestService service(data);
  // Layers are numbered in order of creation: bent 0, round 1, roofs 2. The format must be native
  // because std::get expects DataObjects in the result. A refused query throws from here, which
  // the last check relies on.
  const auto ask = [&](int32_t layer, const ComShapeOptions& shapes) {
    bool exceeded = false;
    ComPtr<IServiceData> result;
    Must(query<IGraphicOrvaneImpl>(service.Service().Unknown())
             ->Query("", layer, "1=1", MakeFilter({}), shapes, ToFace(ServiceDataOptions{.format = "Native"}),
                     &exceeded, result.Out()));
    return std::get<DataObjects>(ValueOf(result.Get()).objects).objects.at(0).geometry->Get();
  };
  EXPECT_EQ(ask(0, {}).VertexCount(), 3u);
  EXPECT_EQ(ask(0, {.maxAllowableOffset = 2}).VertexCount(), 2u);
  EXPECT_TRUE(ask(1, {}).HasArcs());
  const Shape straightened = ask(1, {.densifyTrueCurves = true});
  EXPECT_FALSE(straightened.HasArcs());
  EXPECT_GT(straightened.VertexCount(), 10u);
  EXPECT_EQ(ask(2, {}).type, GeometryType::MultiPatch);
  // The stored triangle has four points, as its ring is closed. The option decides how many
  // vertices come back, 4, 5 or 30 here, and 7 is refused.
  EXPECT_EQ(ask(2, {.multipatchOption = 1}).VertexCount(), 4u);
  EXPECT_EQ(ask(2, {.multipatchOption = 4}).VertexCount(), 5u);
  EXPECT_EQ(ask(2, {.multipatchOption = 5}).VertexCount(), 30u);
  EXPECT_ANY_THROW(ask(2, {.multipatchOption = 7}));
}

TEST(ComMethods, LargeIdsFitOnlyTheThirdInterface) {
  // The id is above the 32-bit maximum of 2,147,483,647. Cut to 32 bits it would become
  // 705,032,704, a plausible but wrong id, so the older interface must fail instead.
  constexpr int64_t kLarge = 5'000'000'000;
  const auto data = TestGeodatabase::Foreign(ForeignTable("notes", "note TEXT") +
                                             Format("; INSERT INTO notes(fid, note) VALUES(%d, 'far');", kLarge));
  const TestService service(data);
  IUnknown* object = service.Service().Unknown();
  const int32_t table = service.Service().layers.GetTables().begin()->first;
  ComPtr<ILongArray> narrow;
  ComPtr<ILongLongArray> wide;
  const auto all = MakeFilter({.where = "1=1"});
  EXPECT_EQ(query<IGraphicOrvane>(object)->QueryIDs(table, "", all, narrow.Out()), E_ID_TOO_LARGE);
  ASSERT_OK(query<IGraphicOrvane3>(object)->QueryIDs("", table, "", all, wide.Out()));
  EXPECT_THAT(IdsOf(wide.Get()), ElementsAre(kLarge));
}

}  // namespace
}  // namespace orvane
