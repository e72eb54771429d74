/*
 * Starts a server on a small planned geodatabase and sends it requests with a wrong name in them,
 * to see that each is refused by that name. The first test takes parameters from the tables of
 * routes, the second JSON bodies with nested objects, the third SOAP messages. The bodies and
 * messages are templates: ForEachMisspelt makes one wrong copy for each name in them and hands it
 * to a callback, which posts and checks it. In the last two tests a second connection to the
 * database watches that nothing is committed meanwhile.
 */
#include <gmock/gmock.h>

#include <regex>
#include <set>

#include "base/hash.h"
#include "base/sqlite.h"
#include "com/work.h"
#include "geometry/stored.h"
#include "routes/all_routes.h"
#include "support/plans.h"
#include "support/running_program.h"
#include "xml/namespaces.h"

// Some serialisers write names with a capital first, and some clients invent names. Where a request changes something,
// these are refused, at any depth, and nothing has been done.
namespace kelvo::test {
namespace {

// As a word of its own: in quotes of either kind, or at the end of a sentence.
auto Names(const String& name) { return testing::ContainsRegex(Format("['\" ]%s['\".]", name)); }

// The plan has history, shared templates, validation, attachments and a parcel fabric at once,
// since a single service has to answer for all the servers that the tests call.
constexpr char kDataOfAllServers[] = R"({"history": "branches", "sharedTemplates": true, "validation": true,
  "tables": [{"name": "wells", "geometry": "Point", "attachments": true}],
  "fabrics": [{"name": "cadastre", "parcelTypes": ["lots"]}]})";

// Requests with all that their readers know. Names of columns are left out, since they may be written in any case. An
// object that begins with ! takes no other names; the others are data, or templates and errors.
const String kReference = R"({"code": 4326, "currentCode": 4326, "verticalCode": 5773, "definition": "EPSG:4326",
  "tolerance": {"xy": 1, "xyResolution": 1, "z": 1, "zResolution": 1, "m": 1, "mResolution": 1}})";
// Mixes several ways to write a shape in one object: type, coordinates, bbox and crs as in
// GeoJSON, beside hasZ, curves and spatialReference. It need not be a sensible shape, since only
// its names are tried. These strings are put together at the start in the order of their
// definitions, so kReference must stand above this one, and this one above those that take it in.
const String kShape = Format(R"({"type": "LineString", "coordinates": [[0, 0], [1, 1]], "hasZ": false, "arcs": [1],
  "curves": [{"after": 0, "bezier": [[0, 0], [1, 1]], "ellipse": {"center": [0, 0], "major": 1, "ratio": 1,
              "rotation": 1, "clockwise": true}}],
  "bbox": [0, 0, 1, 1], "crs": {"properties": {"name": "EPSG:4326"}}, "spatialReference": %s})",
                             kReference);
// Both the transformation and its step have the mark, so an invented name is tried once in the
// outer object and once in the inner one.
const String kTransformation = R"({!"code": 1, "forward": true, "steps": [{!"code": 1, "forward": true}]})";
const String kFeatures = Format(R"([{"attributes": {}, "geometry": %s}])", kShape);
// Members without braces around them, so that a request can add its own: deleteFeatures only wraps
// them, calculate puts calcExpression behind them.
const String kRows = Format(R"("geometry": %s, "inSR": %s, "fullText": [{!"searchTerms": "a", "sqlExpression": "a",
  "searchKind": "words", "searchOperator": "or", "onFields": "a"}])",
                            kShape, kReference);
// Only the outer object has the mark. In the items of the lists the known names are misspelt, but
// none is invented.
constexpr char kFiles[] = R"({!"adds": [{"globalId": "a", "parentGlobalId": "a", "name": "a", "contentType": "a",
  "keywords": "a", "exifInfo": "a", "data": "a", "uploadId": "a"}], "updates": [{"globalId": "a"}], "deletes": ["a"]})";
constexpr char kAssetMaps[] = R"({!"adds": [{"globalId": "a", "parentGlobalId": "a", "assetName": "a", "assetHash": "a",
  "assetType": "a", "assetURL": "a", "conversionStatus": "a", "sourceHash": "a", "flags": 1, "size": 1, "seqNo": 1,
  "complexity": 1}], "updates": [{"globalId": "a"}]})";
// Again a bare member, since append needs it twice: at the top of the request and within an item
// of layerMappings.
constexpr char kMappings[] = R"("fieldMappings": [{!"name": "a", "source": "a"}])";
constexpr char kParcels[] = R"([{!"id": "a", "layerId": "1"}])";

// What gateways, campaigns and forms write into any request.
constexpr char kOfOthers[] = R"("apikey": "a", "API_KEY": "a", "api-key": "a", "subscription-key": "a", "user_key": "a",
  "access_token": "a", "t": 1, "fbclid": "a", "gclid": "a", "utm_source": "a", "UTM_term": "a", "submit": "Save",
  "_method": "put", "_token": "a", "csrf_token": "a", "csrfmiddlewaretoken": "a", "MAX_FILE_SIZE": 1)";

// The type is the name of the server, the address a path below it. The body is not JSON yet: the
// test must first take out the marks and put the id of a real replica in place of $replica.
struct Request {
  const char *type, *address;
  String body;
};

// Each row is sent many times, once for each name before a colon and once for each mark, with a
// single error each time, so that the answer can be held against one name. The values may be
// nonsense, but a value that is refused before the names are looked at would give an answer
// without the name, and the test would fail.
const Request kRequests[] = {
    {"Orvane", "/layers/0/addFeatures",
     Format(R"({"features": %s, "applyEditsOptions": {!"utilityNetworkOptions": 1}})", kFeatures)},
    {"Orvane", "/layers/0/updateFeatures", Format(R"({"features": %s})", kFeatures)},
    {"Orvane", "/layers/0/deleteFeatures", Format("{%s}", kRows)},
    {"Orvane", "/layers/0/calculate",
     Format(R"({%s, "calcExpression": [{!"field": "a", "value": 1, "sqlExpression": "a"}]})", kRows)},
    {"Orvane", "/layers/0/applyEdits", Format(R"({"adds": %s})", kFeatures)},
    {"Orvane", "/layers/0/applyEdits", Format(R"({"updates": %s})", kFeatures)},
    {"Orvane", "/layers/0/applyEdits", Format(R"({"attachments": %s, "assetMaps": %s})", kFiles, kAssetMaps)},
    {"Orvane", "/layers/0/applyEdits",
     Format(R"({"datumTransformation": %s,
                "applyEditsOptions": {!"utilityNetworkOptions": 1, "editingOptions": 1}})",
            kTransformation)},
    {"Orvane", "/applyEdits", Format(R"({"edits": [{!"id": 0, "adds": %s}]})", kFeatures)},
    {"Orvane", "/applyEdits", Format(R"({"edits": [{!"id": 0, "updates": %s}]})", kFeatures)},
    {"Orvane", "/applyEdits",
     Format(R"({"edits": [{!"id": 0, "deletes": [1], "attachments": %s, "assetMaps": %s,
                           "splits": [{!"objectId": 1, "geometry": %s}]}]})",
            kFiles, kAssetMaps, kShape)},
    {"Orvane", "/applyEdits",
     R"({"edits": [{!"id": 0, "divideGroupedObjects": [{!"globalId": "a", "numUnits": [1]}],
                    "combineGroupedObjects": [{!"globalIds": ["a"]}],
                    "DeleteAssociations": [{!"globalId": "a", "associationType": "a", "fromGlobalId": "a",
                                            "fromSourceId": 1, "fromTerminalId": 1, "toGlobalId": "a", "toSourceId": 1,
                                            "toTerminalId": 1}]}]})"},
    {"Orvane", "/layers/0/append",
     Format(R"({%1, "layerMappings": [{!"id": 0, "sourceTableName": "a", "sourceId": 1, %1}],
                "appendSourceInfo": {!"coordinateFieldType": "XY", "coordinateFieldName": "a", "longitudeFieldName": "a",
                                     "latitudeFieldName": "a", "sourceSR": %2}})",
            kMappings, kReference)},
    {"Orvane", "/append", Format(R"({"layers": [0], "layerMappings": [{!"id": 0, %s}]})", kMappings)},
    {"Orvane", "/layers/0/uploadAssets", R"({"assets": [{"assetData": "a", "assetUploadId": "a", "assetType": "a"}]})"},
    {"Orvane", "/layers/0/convert3D", R"({"assets": [{"assetHash": "a", "assetName": "a"}]})"},
    {"Orvane", "/sharedTemplates/add",
     Format(R"({"sharedTemplates": [{"name": "a", "type": "group", "visible": true, "status": "a", "layerId": 0,
                                     "definition": {"basePart": "a", "parts": [{"geometry": %s}]}}]})",
            kShape)},
    {"Orvane", "/sharedTemplates/update",
     R"({"sharedTemplates": [{"globalId": "a", "name": "a", "defaultTool": "a", "type": "a", "layerId": 0, "subtype": 1,
                              "description": "a", "tags": "a", "visible": true, "thumbnail": "a", "status": "a"}]})"},
    {"Orvane", "/createReplica",
     Format(R"({"layerQueries": {"0": {!"where": "a", "queryOption": "a", "useGeometry": true, "includeRelated": true,
                                       "fields": "a"}},
                "geometry": %1, "inSR": %2, "replicaSR": %2, "datumTransformations": [%3],
                "replicaOptions": {!"syncDataOptions": 1, "returnDurableUrl": true, "exportFieldDomainDescription": true,
                                   "exportDateTimeFormat": "s", "registerExistingData": {!"refReplicaId": "a"},
                                   "registerReplicaForServer": {!
                                       "refReplicaId": "a", "refReplicaServerGen": 1, "refReplicaServerSibGen": 1,
                                       "refLayerServerGens": [{!"id": 0, "serverGen": 1, "serverSibGen": 1}]}}})",
            kShape, kReference, kTransformation)},
    {"Orvane", "/synchronizeReplica",
     R"({"syncLayers": [{!"id": 0, "syncDirection": "upload", "serverGen": 1, "serverSibGen": 1}]})"},
    {"Orvane", "/synchronizeReplica",
     Format(R"({"replicaID": "$replica", "replicaServerGen": 1, "edits": [
                {"id": 0, "features": {"adds": %1, "updates": %1, "deleteIds": ["a"]},
                 "attachments": {"adds": [{"globalId": "a", "parentGlobalId": "a", "uploadId": "a"}],
                                 "updates": [{"globalId": "a"}], "deleteIds": ["a"]}}]})",
            kFeatures)},
    {"VersionManagementServer", "/versions/0/post", R"({"rows": [{!"layerId": 0, "objectIds": [1]}]})"},
    {"VersionManagementServer", "/versions/0/partialPost", R"({"rows": [{!"layerId": 0, "objectIds": [1]}]})"},
    {"VersionManagementServer", "/versions/0/restoreRows", R"({"rows": [{!"layerId": 0, "objectIds": [1]}]})"},
    {"VersionManagementServer", "/versions/0/inspectConflicts",
     R"({"conflicts": [{!"layerId": 0, "features": [{!"objectId": 1, "note": "a"}]}]})"},
    {"ValidationServer", "/evaluate",
     Format(R"({"evaluationArea": %s, "selection": [{"id": 0, "objectIds": [1], "globalIds": ["a"]}]})", kShape)},
    {"ValidationServer", "/updateErrors",
     R"({"errorFeatures": [{"ruleType": "a", "errorType": "a", "features": [{"globalId": "a", "attributes": {}}]}]})"},
    {"ValidationServer", "/writeErrors",
     Format(R"({"errors": [{"id": 0, "errorFeatures": [
                {"errorType": "a", "errorMessage": "a", "severity": 1, "objectIds": [1], "geometries": [%1],
                 "objectIdSketchGeometryPairs": [{"objectId": 1, "geometry": %1}]}]}]})",
            kShape)},
    {"ParcelFabricServer", "/build", Format(R"({"buildExtent": %s})", kShape)},
    {"ParcelFabricServer", "/merge", Format(R"({"parentParcels": %s})", kParcels)},
    {"ParcelFabricServer", "/clip",
     Format(R"({"parentParcels": %1, "clippingParcels": %1, "clippingGeometry": %2})", kParcels, kShape)},
    {"ParcelFabricServer", "/duplicateParcels",
     Format(R"({"parcels": %s, "parcelFieldMap": [{!"sourceLayerId": "a", "sourceField": "a", "targetLayerId": "a",
                                                   "targetField": "a"}]})",
            kParcels)},
    {"ParcelFabricServer", "/createSeeds", Format(R"({"extent": %s})", kShape)},
    {"ParcelFabricServer", "/assignFeaturesToRecord", Format(R"({"parcelFeatures": %s})", kParcels)},
    {"ParcelFabricServer", "/transferParcel",
     Format(R"({"transferParcelFeature": {!"id": "a", "layerId": "1"}, "sourceParcelFeatures": %1,
                "targetParcelFeatures": %1})",
            kParcels)},
};

// The name of a list's elements does not matter: here it is "_".
const String kReferenceElement = "<SpatialReference><Definition>4326</Definition></SpatialReference>";

// XML cannot hold raw bytes, so the stored form of the point (1, 1) goes into the Shape element as
// base64.
String StoredPoint() {
  String bytes;
  WriteStored(ShapeOf(Point(1, 1)), 0, &bytes);
  return EncodeBase64(bytes);
}

// The second argument stands twice, once within the geometry and once beside the list of rows.
// Elements named "_" are not misspelt, since the pattern in the test wants a letter first.
const String kRowElements = Format(
    "<DataObjectArray><_><Properties><_><Key>name</Key><Value>a</Value></_></Properties><Geometry><Type>%1</Type>%2"
    "<Shape>%3</Shape></Geometry></_></DataObjectArray>%2<TimeReference><IanaName>UTC</IanaName>"
    "<RespectsDaylightSavingTime>false</RespectsDaylightSavingTime></TimeReference>",
    GeometryType::Point, kReferenceElement, StoredPoint());
// Serves AddAttachments and UpdateAttachments alike, so a name that is added here is tried in
// both.
constexpr char kAttachments[] =
    "<AttachmentDataArray><_><AttachmentID>1</AttachmentID><ParentID>1</ParentID><Name>a</Name><ContentType>a"
    "</ContentType><Size>1</Size><Keywords>a</Keywords><ExifInfo>a</ExifInfo><Data>YQ==</Data></_>"
    "</AttachmentDataArray>";
constexpr char kExport[] =
    "<ExportOptions><ExportFormat>1</ExportFormat><Compressed>true</Compressed></ExportOptions>"
    "<TransportType>kelvoGDSTransportTypeURL</TransportType>";

// Holds only what is peculiar to each message; the test adds the version, the rollback and the
// table to those that are not about replicas. The first part is the name of the element in the
// body, and it also decides what is added, by whether it contains "Replica".
const std::pair<const char*, String> kMessages[] = {
    {"Add", Format("<DataObjects>%s</DataObjects>", kRowElements)},
    {"Update", Format("<DataObjects>%s</DataObjects>", kRowElements)},
    {"ApplyEdits", Format("<TableEdits><_><Adds>%1</Adds><Updates>%1</Updates><Deletes><_>1</_></Deletes>"
                          "<LayerOrTableID>0</LayerOrTableID></_></TableEdits>",
                          kRowElements)},
    {"Delete", "<DefinitionExpression>a</DefinitionExpression><QueryFilter><WhereClause>a</WhereClause></QueryFilter>"},
    {"DeleteByID", "<IDsOfObjectsToDelete><_>1</_></IDsOfObjectsToDelete>"},
    {"AddAttachments", kAttachments},
    {"UpdateAttachments", kAttachments},
    {"DeleteAttachments", "<IDsOfAttachmentsToDelete><_>1</_></IDsOfAttachmentsToDelete>"},
    {"CreateReplica",
     Format("<ReplicaName>a</ReplicaName><ReplicaDescription><TableDescriptions><_><DefinitionExpression>a"
            "</DefinitionExpression><ID>0</ID></_></TableDescriptions><SingleGeneration>true</SingleGeneration>"
            "<ModelType>a</ModelType></ReplicaDescription><ReplicaOptions><SyncModel>1</SyncModel><ReturnAttachments>"
            "true</ReturnAttachments><AttachmentsSyncDirection>1</AttachmentsSyncDirection></ReplicaOptions>%s",
            kExport)},
    {"UnregisterReplica", "<ReplicaName>a</ReplicaName>"},
    {"ExportReplicaDataChanges", Format("<ReplicaName>a</ReplicaName>%s", kExport)},
    {"ImportReplicaDataChanges",
     "<SourceType>a</SourceType><ReconcilePolicy>a</ReconcilePolicy><Data><Compressed>true</Compressed><TransportType>1"
     "</TransportType><EmbeddedData>YQ==</EmbeddedData><URL>a</URL></Data>"},
    {"AlterReplica", "<AlteredReplica><Name>a</Name><Owner>a</Owner></AlteredReplica>"},
};

// The two cases of an ASCII letter differ in one bit, so this turns either way: "where" becomes
// "Where", "DeleteAssociations" becomes "deleteAssociations". There must be such a letter at the
// place. The length stays the same, so places found earlier remain right.
void TurnFirstLetter(String& text, size_t place) { text[place] ^= 'a' ^ 'A'; }

// GoogleTest makes a new fixture for each test, so each has a database and a running program of
// its own, and the commits of one do not disturb the count of another.
class MisspeltNames : public testing::Test {
 protected:
  MisspeltNames() {
    const path file = m_data.Folder() / "host.json";
    // The file has only the hash of the token, while Client sends the token itself, so "ida" must
    // be the same in both places.
    WriteWholeFile(file, Format(R"({"workers": 1,
        "accounts": [{"user": "ida", "tokenSha256": "%s", "administrator": true}],
        "services": [{"name": "open", "map": "test.gpkg"}]})",
                                Sha256Hex("ida")));
    // The program gets the file as its argument, so it can be started only when the file is
    // written. That is why m_program is optional and filled here.
    m_program.emplace(std::vector<String>{file});
  }

  HttpClient Client(const char* type) const {
    HttpClient client = m_program->Service("open", type);
    client.headers = {"Authorization: Bearer ida"};
    return client;
  }

  // Must stand before m_program: the constructor needs its folder first, and since members are
  // destroyed in reverse order, the program goes before the data that it serves.
  const PlannedGeodatabase m_data{kDataOfAllServers};
  std::optional<RunningProgram> m_program;
};

// Counts the commits of all others.
class CommitCounter {
 public:
  // Read only, so that the counter cannot itself change what it watches.
  explicit CommitCounter(const path& file) { m_connection.Open(file.native(), SqliteOpen::readOnly); }

  // SQLite changes this value when another connection has committed, even one in another process,
  // but not for commits of the same connection. It is no number of commits: two values can only be
  // compared for being equal, and only if they come from the same connection.
  int64_t Count() {
    SqliteStatement pragma(m_connection, "PRAGMA data_version");
    pragma.Next();
    return pragma.Integer(0);
  }

 private:
  // Kept open between two counts, since values from different connections cannot be compared.
  SqliteConnection m_connection;
};

TEST_F(MisspeltNames, OfParametersAreRefusedWhereARequestChangesSomething) {
  // For these, and for sharedTemplates, no wholly invented name is tried. The near misses of known
  // names further down are tried for them as well.
  const std::set<String> open = {"differences", "conflicts", "evaluate", "updateErrors", "writeErrors"};
  for (const RouteOfServer& route : AllRoutes()) {
    // These two are left out altogether, even where their callers are editors or holders.
    const bool onlyTells = route.operation == "lockInfos" || route.operation == "verify";
    if (onlyTells || (route.callers != "editors" && route.callers != "holders")) continue;
    HttpClient server = Client(route.type.c_str());
    const std::vector<String> known = Split(route.parameters, ",");
    if (!open.contains(route.operation) && route.path != "sharedTemplates") {
      // The invented name stands behind those of gateways and forms, so an answer about it shows
      // that they were passed over.
      const String body = Format(R"({%s, "where": "1=1", "invented": 1})", kOfOthers);
      // The first name that is not known is told. In the address that may be a gateway's, unless others choose by it.
      for (const auto& [query, refused] : {std::pair("?mine=1", "invented"), {"?fid=1", "fid"}}) {
        // With "mine" in the address the answer must name "invented" from the body, so "mine" was
        // passed over. With "fid" it must name "fid", although the body has an unknown name too.
        const HttpResult answer = server.PostBody(route.Address("0") + query, body);
        EXPECT_EQ(answer.status, 400) << route.type << route.Address("0") << query;
        EXPECT_THAT(answer.body, Names(refused)) << route.type << route.Address("0") << query;
      }
    }
    for (const String& name : known) {
      String turned = name;
      TurnFirstLetter(turned, 0);
      // Two slips for each name: "where" gives "Where" and "wheres", "layers" gives "Layers" and
      // "layer".
      for (const String& slip : {turned, name.ends_with('s') ? name.substr(0, name.size() - 1) : name + "s"}) {
        // A slip may be a right name itself, as "layer" is where a route knows both "layer" and
        // "layers". Then there is nothing to refuse.
        if (std::ranges::count(known, slip) > 0) continue;
        // The slip is all that the body has. Where an operation needs parameters, the wrong name
        // must therefore be told before the missing ones.
        const HttpResult answer = server.PostBody(route.Address("0"), Format(R"({"%s": 1})", slip));
        EXPECT_EQ(answer.status, 400) << route.type << route.Address("0") << " " << slip;
        // The pattern heeds case and wants a quote or a full stop behind the name, so an answer
        // that speaks of 'layers' does not pass for "layer".
        EXPECT_THAT(answer.body, Names(slip)) << route.type << route.Address("0");
      }
    }
  }
}

// Sends the text once for each name that is found in it, with another first letter.
void ForEachMisspelt(const String& text, const std::regex& names,
                     const Work<void(const String&, const String&)>& send) {
  // The iterator points into the text and to the pattern, so both must outlive the loop, and each
  // change is made in a copy. A name that occurs twice is sent twice, each time turned in another
  // place.
  for (std::sregex_iterator name(text.begin(), text.end(), names), end; name != end; ++name) {
    String turned = text;
    // In XML the first closing tag of that name behind the opening one is taken, so an element
    // must not contain another of its own name. In JSON nothing is found, and the result is not
    // used.
    const size_t first = name->position(1), last = turned.find("</" + name->str(1) + ">", first);
    TurnFirstLetter(turned, first);
    // The closing tag must turn too, or the text would be refused as broken XML and not for the
    // name. In "<Shape>x</Shape>" first is 1 and last is 8, so the letter at 10 is turned.
    if (text[0] == '<') TurnFirstLetter(turned, last + 2);
    send(turned.substr(first, name->length(1)), turned);
  }
}

TEST_F(MisspeltNames, AreRefusedAtAnyDepth) {
  HttpClient service = Client("Orvane");
  // A real replica, so that the request which synchronises by its id fails for the wrong name and
  // not for an unknown replica.
  const String replica =
      service
          .PostBody("/createReplica", R"({"replicaName": "a", "layers": [0], "syncModel": "perReplica",
                                             "dataFormat": "json", "geometry": "-9,-9,9,9"})")
          .At("replicaID");
  // Only now, since making the replica may itself commit.
  CommitCounter commits(m_data.Path());
  const int64_t before = commits.Count();
  for (const auto& [type, address, body] : kRequests) {
    HttpClient server = Client(type);
    const auto expectRefusal = [&, address](const String& name, const String& turned) {
      const HttpResult answer = server.PostBody(address, turned);
      EXPECT_EQ(answer.status, 400) << address << " " << name << answer.body;
      EXPECT_THAT(answer.body, Names(name)) << address << turned;
    };
    // The marks are still in this text. Both ways below start from it, the first without any mark,
    // the second with one of them used.
    const String marked = Replace(body, "$replica", replica);
    // A name counts only if a colon follows its closing quote, so values are left alone, and so is
    // the key "0" of layerQueries, which is a layer's id.
    ForEachMisspelt(Replace(marked, "{!", "{"), std::regex(R"re("([A-Za-z]\w*)":)re"), expectRefusal);
    // One request for each mark, with the invented name in that object only.
    for (size_t at = marked.find("{!"); at != String::npos; at = marked.find("{!", at + 1)) {
      String turned = marked;
      // The exclamation mark gives way to the new member, and the other marks are dropped: {!"id":
      // 0} becomes {"invented": 1, "id": 0}. The copy is changed in place, so each round needs a
      // fresh one.
      expectRefusal("invented", Replace(turned.replace(at + 1, 1, R"("invented": 1, )"), "{!", "{"));
    }
  }
  EXPECT_EQ(commits.Count(), before);
  // The counterpart: a right request must change the value. Without it, a counter that sees
  // nothing of the program's commits would pass as well.
  service.PostBody("/layers/0/addFeatures", R"({"features": [{"attributes": {}}]})");
  EXPECT_NE(commits.Count(), before);
}

TEST_F(MisspeltNames, AreRefusedInMessages) {
  // Messages are posted to one address for all, written out below, so this client starts from the
  // program's own URL and needs the token set by hand.
  HttpClient server(m_program->Url());
  server.headers = {"Authorization: Bearer ida"};
  CommitCounter commits(m_data.Path());
  const int64_t before = commits.Count();
  for (const auto& [message, own] : kMessages) {
    const bool isOfReplica = String(message).find("Replica") != String::npos;
    // "Delete" thus gets the version and the rollback before its own elements and the table behind
    // them. ApplyEdits names the table within each edit, so it gets none at the end. What is added
    // here is misspelt like the rest.
    const String elements =
        isOfReplica ? own
                    : "<GdbVersion>DVN.DEFAULT</GdbVersion><RollbackOnFailure>true</RollbackOnFailure>" + own +
                          (String(message) == "ApplyEdits" ? "" : "<LayerOrTableID>0</LayerOrTableID>");
    // Closing tags do not match, since a slash follows their bracket; ForEachMisspelt turns them
    // together with the opening ones.
    ForEachMisspelt(elements, std::regex("<([A-Za-z]\\w*)>"), [&](const String& name, const String& turned) {
      // Only the elements within the message are turned. The envelope, the message's name and its
      // namespace stay right, so the message itself is recognised.
      const HttpResult answer = server.PostBody(
          "/services/open/Orvane",
          Format(R"(<Envelope><Body><%1 xmlns="%2">%3</%1></Body></Envelope>)", message, PresentNamespace(), turned),
          "text/xml");
      // Here the refusal is known by the fault in the body; the status is not looked at.
      EXPECT_THAT(answer.body, testing::HasSubstr("Fault")) << message << turned;
      EXPECT_THAT(answer.body, Names(name)) << message << turned;
    });
  }
  EXPECT_EQ(commits.Count(), before);
}

}  // namespace
}  // namespace kelvo::test
