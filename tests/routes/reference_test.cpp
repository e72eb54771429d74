/*
 * Builds a guide in Markdown to the servers' addresses, the SOAP messages and the settings, and
 * compares it with the one kept in the source folder. ReferenceText joins the parts in the order
 * in which they are read: the heading, a table for each server, the messages with their objects
 * and values, and the settings. Rows come from the tables of routes, members, codes and notes in
 * the code, the rest is prose written here. When either changes, the test fails until the guide is
 * written anew, which it does itself if asked by an environment variable.
 */
#include <gmock/gmock.h>

#include <algorithm>

#include "faces/soap.h"
#include "faces/value_faces.h"
#include "geodatabase/attachments.h"
#include "geodatabase/filter.h"
#include "geodatabase/replicas.h"
#include "json/vocabulary.h"
#include "routes/all_routes.h"
#include "service/settings.h"
#include "support/geodatabase.h"
#include "support/paths.h"
#include "xml/members.h"

namespace kelvo::test {
namespace {

// The words in the last table are those of the column "who", which prints the callers of a route
// as they stand. A new kind of caller needs a row here, and no test asks for it.
constexpr char kHeading[] = R"(# All addresses

Made from the servers' tables of routes; a test keeps it true. Each server answers below
`/rest/services/<service>/<server>`. A value that cannot be read is refused with 400 and the name of its parameter; only
those in *italics* are then passed over. Addresses that only lead further, such as `/jobs`, and those of single
relationships answer 403. `Orvane` also has the addresses of [uploads](edits.md#uploads). The `MapServer` answers with
rows without shapes, so what says how shapes shall come has no effect there. The [SOAP messages](#soap-messages) and the
[settings](#settings) are at the end.

| who | may call it |
|---|---|
| everybody | whoever may reach the service |
| readers | the same, where the service's [capabilities](hosting.md#capabilities) allow the right |
| holders | readers, but not from a foreign page: it changes what the server keeps for its clients |
| editors | readers who have the privilege to edit |
)";

// With the parameters "a,b" and the lenient "b" this gives "a, *b*", which is the italics that the
// heading speaks of.
String ParametersOf(const RouteOfServer& route) {
  const std::vector<String> lenient = Split(route.lenient, ",");
  std::vector<String> names = Split(route.parameters, ",");
  for (String& name : names) {
    if (std::ranges::count(lenient, name) > 0) name = "*" + name + "*";
  }
  return Join(names, ", ");
}

// From the same rows by which the start refuses other names.
String SettingsText() {
  String text = "\n## Settings\n";
  // Two passes over the same notes, so that each lands in one of the two tables: first those of
  // the extension, then the service's own.
  for (const bool ofExtension : {true, false}) {
    text += Format("\n| in %s | default | meaning |\n|---|---|---|\n",
                   ofExtension ? "`extensions.Orvane.properties`" : "the service's own `properties`");
    // In their own order, since a row may speak of the one above it.
    for (const orvane::SettingNote& note : orvane::ServiceSettingNotes()) {
      if (note.ofExtension == ofExtension)
        text += Format("| `%s` | %s | %s |\n", note.name, note.standard, note.meaning);
    }
  }
  return text;
}

// Lists the members that are marked for XML, so a new one appears by itself. The name is given by
// hand, since messages may call an object otherwise than the code does: Attachment is
// "AttachmentData" there.
template <class Struct>
String SoapObject(const char* name) {
  std::vector<String> elements;
  for (const ValueMember& member : ValueTraits<Struct>::kType.members) {
    if (member.inXml) elements.emplace_back(member.name);
  }
  return Format("| `%s` | %s |\n", name, Join(elements, ", "));
}

String WordsOf(CodeTable table) {
  std::vector<String> words;
  for (const CodeText& row : table) words.push_back("`" + String(row.text) + "`");
  return Join(words, ", ");
}

String SoapValues() {
  // The line break at the beginning leaves an empty line, which ends the table of objects before.
  // The arguments fill the places in their order. Numbers such as those of Relation are written by
  // hand, so a change of these codes must be carried over here.
  return Format(R"(
| value | form |
|---|---|
| `Value` | a text, unless `xsi:type` says `xsd:int`, `xsd:double`, `xsd:dateTime` and so on; null with `xsi:nil="true"` |
| `Geometry`, `FilterGeometry`, `QueryGeometry` | `Type` (1 a point, 2 points, 3 a line, 4 a polygon), `Shape` (as in a GeoPackage, in base64) and `SpatialReference`, unless it is the map's |
| `TargetTableProps` | names of fields, or `*` for all; shapes come only where their field is named |
| `SpatialReference`, `OutSR`, `OutputSpatialReference` | `Definition`, such as `{"code": 25832}` |
| `Relation` | 1 the filter intersects the row, 2 their boxes intersect, 3 it contains the row, 4 it lies within, 5 touches, 6 overlaps, 7 crosses it |
| `TransportType` of `QueryAttachmentData` and `ServiceDataOptions` | %s; in `AttachmentData` 1 or 2 |
| `TransportType` of replicas | `%s`; in `GDSData` 0 for `EmbeddedData`, 2 for an upload, whose id is the `URL` |
| `ExportFormat` | 4 a GeoPackage, 2 a geodatabase folder; `CreateReplica` also needs `Compressed` to be true |
| `ReplicaDescription` of `AlteredReplica` | another choice of rows, for later edits: what lies there already does not come |
| `SyncModel` | 0 a replica is synchronised as a whole, 1 each layer by itself |
| `SourceType` | %s |
| `ReconcilePolicy` | %s |
)",
                WordsOf(transportTypes), TextOf(gdsTransportTypes, static_cast<int32_t>(GeoDataTransport::Url)),
                WordsOf(replicaImportSources), WordsOf(reconcilePolicies));
}

String SoapText() {
  using namespace orvane;
  String text = R"(
## SOAP messages

Posted to `/services/<service>/Orvane`. Elements in brackets may be missing; an empty object has its defaults. A list
has an element for each of its items: `ArrayOfTableEdit` a `TableEdit`, `ArrayOfInt` an `Int`, and `Properties` a
`Property` with `Key` and `Value`. The `Format` of `ServiceDataOptions` must be `Native`, `JSON` or `AMF`. Messages
about replicas need the XML namespace `urn:kelvo:schema`.

| message | elements |
|---|---|
)";
  for (const SoapMessageNote& note : SoapMessageNotes()) text += Format("| `%s` | %s |\n", note.name, note.elements);
  // The choice of objects is made by hand: a new one is missing from the guide, without a failing
  // test, until it gets a call here.
  return text + "\n| object | elements |\n|---|---|\n" + SoapObject<QueryFilter>("QueryFilter") +
         SoapObject<ServiceDataOptions>("ServiceDataOptions") + SoapObject<ZRNTableDescription>("ZRNTableDescription") +
         SoapObject<DataObjects>("DataObjects") + SoapObject<DataObject>("DataObject") +
         SoapObject<TableEdit>("TableEdit") + SoapObject<Attachment>("AttachmentData") +
         SoapObject<ZRNReplicaDescription>("ZRNReplicaDescription") + SoapObject<ReplicaOptions>("GPReplicaOptions") +
         SoapObject<ExportOptions>("GDSExportOptions") + SoapObject<GeoData>("GDSData") +
         SoapObject<Replica>("AlteredReplica") + SoapValues();
}

String ReferenceText() {
  std::vector<RouteOfServer> routes = AllRoutes();
  String text = kHeading;
  for (auto first = routes.begin(); first != routes.end();) {
    // Takes the run of routes with the same type, so those of one server must lie together in
    // AllRoutes; otherwise it would get two headings.
    const auto end = std::find_if(first, routes.end(), [&](auto& route) { return route.type != first->type; });
    // Sorts within the run only: the servers keep their order, and a route may stand anywhere
    // among those of its server without changing the guide.
    std::sort(first, end,
              [](auto& a, auto& b) { return std::tie(a.path, a.operation) < std::tie(b.path, b.operation); });
    text += Format("\n## %s\n\n| address | who | right | parameters |\n|---|---|---|---|\n", first->type);
    // Moves first on to the end of the run, where the next server begins, so the outer loop has no
    // step of its own.
    for (; first != end; ++first) {
      text += Format("| `%s` | %s | %s | %s |\n", first->Address("<id>"), first->callers, first->word,
                     ParametersOf(*first));
    }
  }
  return text + SoapText() + SettingsText();
}

TEST(Reference, ListsEveryRoute) {
  const path guide = testing_paths::SourceFolder() / "docs/reference.md";
  // Being set is enough, whatever the value. The comparison below then reads the file just
  // written, so such a run says nothing about the guide as it was.
  if (std::getenv("ORVANE_WRITE_REFERENCE")) WriteWholeFile(guide, ReferenceText());
  const String written = ReadWholeFile(guide);
  // The text is built anew for this, so it must come out the same each time.
  EXPECT_EQ(written, ReferenceText()) << "Run this test once with ORVANE_WRITE_REFERENCE=1.";
}

}  // namespace
}  // namespace kelvo::test
