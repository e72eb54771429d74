/*
 * Sends XML messages to a TestService and checks the text of the answer, and for edits also the
 * rows and attachments that remain. Send wraps a message name and its elements into an envelope;
 * the constants and small builders supply the elements, and tables of cases run through one
 * service. The editing steps share their data, so each starts from what the one before it left and
 * their order matters. The last test leaves messages aside and calls the query interfaces
 * directly.
 */
#include <gmock/gmock.h>

#include "module/results.h"
#include "rest/com_values.h"
#include "rest/interfaces.h"
#include "service/graphic_orvane.h"
#include "wells.h"

namespace orvane {
namespace {

using namespace kelvo::test;
using testing::ElementsAre;
using testing::HasSubstr;

// The name fills both the opening and the closing tag. The prefixes xsi and xs are declared here
// because elements with an xsi:type depend on them. Only the body is returned, so faults and
// results are examined alike.
String Send(TestService& service, std::string_view name, std::string_view elements) {
  return service
      .Send(Format(R"(<Envelope xmlns:xsi="i" xmlns:xs="s"><Body><%1>%2</%1></Body></Envelope>)", name, elements))
      .body;
}

// The code appears as a signed decimal, so failures are negative: E_INVALIDARG, 0x80070057, reads
// -2147024809.
String Fault(HRESULT code) { return Format("<code>%d</code>", code); }

const String kWells = "<LayerOrTableID>0</LayerOrTableID>";
// Matches the wells New and Far, which are rows 2 and 3.
const String kDeep = "<QueryFilter><WhereClause>depth = 20</WhereClause></QueryFilter>";
const String kNative = "<ServiceDataOptions><Format>Native</Format></ServiceDataOptions>";
// A condition that holds for every row, on both tables: three wells and one visit give the count
// of 4 expected below.
const String kBothTables =
    "<LayerOrTableDescriptions>"
    "<ZRNTableDescription><ID>0</ID><DefinitionExpression>1=1</DefinitionExpression></ZRNTableDescription>"
    "<ZRNTableDescription><ID>1</ID><DefinitionExpression>1=1</DefinitionExpression></ZRNTableDescription>"
    "</LayerOrTableDescriptions>";

TEST(Soap, ReadingMessagesReachTheirOperations) {
  // A DefinitionExpression narrows the filter further: depth = 20 finds two wells, and name =
  // 'Far' leaves one of them. The count over the service has to succeed in spite of its unreadable
  // Geometry. YWJj is "abc" in Base64, the content of the attachment added below.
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
  const Wells data;
  TestService service(data, {.capabilities = "Query"});
  // The file is added through the manager, since the service itself offers only Query. As the
  // first attachment it has the id 1 that QueryAttachmentData asks for.
  ASSERT_OK(
      service.Service().layers.GetLayer(0)->attachments.manager->Add(2, {.name = "a.txt", .data = "abc"}, nullptr));
  for (const auto& [name, elements, expected] : cases) {
    const String answer = Send(service, name, elements);
    EXPECT_THAT(answer, HasSubstr(Format("%sResponse", name)));
    EXPECT_THAT(answer, HasSubstr(expected));
  }
  // The id of the relationship is taken from the service rather than assumed.
  const int32_t relationship = service.Service().relationships.GetRelationships().begin()->first;
  // Well 2 has the one visit, so its note must be in the answer.
  EXPECT_THAT(
      Send(service, "QueryRelatedObjects",
           Format("<SourceLayerOrTableID>0</SourceLayerOrTableID><ObjectIDsInSource><Int>2</Int>"
                  "</ObjectIDsInSource><RelationshipID>%d</RelationshipID><TargetTableProps>*</TargetTableProps>"
                  "<GroupBySourceOIDs>true</GroupBySourceOIDs>%s",
                  relationship, kNative)),
      HasSubstr(">dry<"));
}

// The members of a DataObjects with one well.
String Well(const char* name, int32_t id = 0) {
  constexpr char kProperty[] = R"(<Property><Key>%s</Key><Value xsi:type="xs:%s">%s</Value></Property>)";
  // Without an id the object_id is left out, as for a new row; with one it names the row to
  // update.
  return Format("<DataObjectArray><DataObject><Properties>%s%s</Properties></DataObject></DataObjectArray>",
                Format(kProperty, "name", "string", name), id > 0 ? Format(kProperty, "object_id", "int", id) : "");
}

// The edits are always for layer 0, the wells.
String TableEdit(const String& members) {
  return "<TableEdits><TableEdit>" + kWells + members + "</TableEdit></TableEdits>";
}

TEST(Soap, EditingMessagesChangeRowsAndAttachments) {
  // The parent is row 4, the well that the first step adds, so the attachment steps cannot run
  // before it. Adding and updating send the same attachment id, 1.
  const auto file = [](const char* name) {
    return Format(
        "<AttachmentDataArray><AttachmentData><AttachmentID>1</AttachmentID><ParentID>4</ParentID><Name>%s</Name>"
        "<ContentType>text/plain</ContentType><Data>YWJj</Data></AttachmentData></AttachmentDataArray>",
        name);
  };
  // The last two members state the names of wells and files after the step. Far and Older go by
  // id, which leaves New and Added; the final Delete by depth = 20 then takes only New, since
  // Added was given no depth.
  const struct {
    const char* name;
    String elements;
    const char *wells, *files;
  } steps[] = {
      {"Add", kWells + "<DataObjects>" + Well("Added") + "</DataObjects>", "Old,New,Far,Added", ""},
      {"Update", kWells + "<DataObjects>" + Well("Older", 1) + "</DataObjects>", "Older,New,Far,Added", ""},
      {"DeleteByID", kWells + "<IDsOfObjectsToDelete><Int>3</Int></IDsOfObjectsToDelete>", "Older,New,Added", ""},
      {"ApplyEdits", TableEdit("<Deletes><Int>1</Int></Deletes>"), "New,Added", ""},
      {"AddAttachments", kWells + file("a.txt"), "New,Added", "a.txt"},
      {"UpdateAttachments", kWells + file("b.txt"), "New,Added", "b.txt"},
      {"DeleteAttachments", kWells + "<IDsOfAttachmentsToDelete><Int>1</Int></IDsOfAttachmentsToDelete>", "New,Added",
       ""},
      {"Delete", kWells + kDeep, "Added", ""},
  };
  const Wells data;
  TestService service(data);
  for (const auto& [name, elements, wells, files] : steps) {
    const String answer = Send(service, name, elements);
    SCOPED_TRACE(answer);
    EXPECT_THAT(answer, HasSubstr(Format("%sResponse", name)));
    // Both sides are truth values: a Result must be missing for Delete and present for every other
    // message.
    EXPECT_EQ(answer.find("<Result") == String::npos, String(name) == "Delete");
    // Rows are read from the table itself, so an answer that merely claims success is not enough.
    EXPECT_EQ(Join(Rows(data.wells, "name"), ","), wells);
    String names;
    // An empty filter visits all attachments. The names need no separator, as there is at most one
    // file after any step.
    ASSERT_OK(service.Service().layers.GetLayer(0)->attachments.manager->Find({}, [&](Attachment& found) {
      names += found.name;
      return S_OK;
    }));
    EXPECT_EQ(names, files);
  }
}

TEST(Soap, ApplyEditsMakesOnlyTheKindsOfEditsThatAreOffered) {
  const Wells data;
  TestService service(data, {.capabilities = "Create"});
  // The answer is not looked at; that Old is still there at the end shows that the delete had no
  // effect, and Added shows that the service does make the edits it offers.
  Send(service, "ApplyEdits", TableEdit("<Deletes><Int>1</Int></Deletes>"));
  Send(service, "ApplyEdits", TableEdit("<Adds>" + Well("Added") + "</Adds>"));
  EXPECT_THAT(Rows(data.wells, "name"), ElementsAre("Old", "New", "Far", "Added"));
}

TEST(Soap, ARefusedMessageChangesNothing) {
  // A Delete without a filter must fail instead of emptying the table, and "zero" must not pass
  // for layer 0. GetCount fails for want of Query. Message names are matched by case, and the REST
  // name deleteFeatures is not one of them.
  const struct {
    const char* name;
    String elements, expected;
  } cases[] = {
      {"Delete", kWells, "Missing parameter: QueryFilter</faultstring><detail>" + Fault(E_MESSAGE_PARAMETER_MISSING)},
      {"Delete", "<LayerOrTableID>zero</LayerOrTableID>" + kDeep, Fault(E_INVALIDARG)},
      {"GetCount", kWells + kDeep, Fault(E_CAPABILITY_NOT_SUPPORTED)},
      {"Add", kWells + R"(<DataObjects xsi:type="ArrayOfInt"/>)", Fault(E_POINTER)},
      {"DELETE", kWells + kDeep, "Unsupported request name."},
      {"deleteFeatures", kWells + kDeep, "Unsupported request name."},
  };
  const Wells data;
  TestService service(data, {.capabilities = "Create,Delete"});
  for (const auto& [name, elements, expected] : cases) {
    EXPECT_THAT(Send(service, name, elements), HasSubstr(expected));
    // The flag belongs to the service and outlives the message, so it has to read true after a
    // failure too.
    EXPECT_TRUE(service.Service().directComCall);
  }
  EXPECT_THAT(Rows(data.wells, "name"), ElementsAre("Old", "New", "Far"));
}

TEST(Soap, TimesAnOperationOnce) {
  const Wells data;
  TestService service(data);
  // Drops what starting the service may have logged, so that the list below holds this message
  // alone.
  service.log.Clear();
  Send(service, "GetLayers", "");
  // ElementsAre allows no further entries, so a second timing inside the operation would fail.
  EXPECT_THAT(service.log.Texts(kLogSummary), ElementsAre("GetLayers has started.", "GetLayers has completed."));
}

TEST(ComMethods, LargeIdsFitOnlyTheThirdInterface) {
  constexpr int64_t kLarge = 5'000'000'000;
  // The table has its own id column, fid, so the row can be inserted with an id beyond 32 bits.
  const auto data = TestGeodatabase::Foreign(ForeignTable("notes", "note TEXT") +
                                             Format("; INSERT INTO notes(fid, note) VALUES(%d, 'far');", kLarge));
  const TestService service(data);
  IUnknown* object = service.Service().Unknown();
  const int32_t table = service.Service().layers.GetTables().begin()->first;
  ComPtr<ILongArray> narrow;
  ComPtr<ILongLongArray> wide;
  const auto all = MakeFilter({.where = "1=1"});
  // The narrow array cannot hold 5000000000, and the call must fail rather than return a shortened
  // id.
  EXPECT_EQ(query<IGraphicOrvane>(object)->QueryIDs(table, "", all, narrow.Out()), E_ID_TOO_LARGE);
  ASSERT_OK(query<IGraphicOrvane3>(object)->QueryIDs("", table, "", all, wide.Out()));
  EXPECT_THAT(IdsOf(wide.Get()), ElementsAre(kLarge));
}

}  // namespace
}  // namespace orvane
