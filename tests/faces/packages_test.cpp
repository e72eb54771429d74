// Replicas over SOAP and in the process, and the layer packages that they come in.

#include "base/archive.h"
#include "base/compound_file.h"
#include "com/class_table.h"
#include "com/persist.h"
#include "faces/packages/layer_file.h"
#include "faces/packages/layer_package.h"
#include "faces/packages/replication_interface.h"
#include "geometry_element.h"
#include "service/graphic_orvane.h"
#include "support/field_copy.h"
#include "support/well_field.h"
#include "xml/namespaces.h"

namespace orvane {
namespace {

using namespace kelvo::test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// The elements go in as raw XML, so callers must escape values themselves. They take the namespace
// of the operation's element as their default.
String SendToPackages(TestService& service, std::string_view name, std::string_view elements) {
  return service
      .Send(Format(R"(<Envelope xmlns:xsi="i"><Body><%1 xmlns="%3">%2</%1></Body></Envelope>)", name, elements,
                   PresentNamespace()))
      .body;
}

// Faults carry the code as a signed decimal: E_FAIL, 0x80004005, reads -2147467259.
String FaultCode(HRESULT code) { return Format("<code>%d</code>", code); }

// Finds the first element of that name written without attributes and gives the text up to the
// next tag, with entities left as they are.
String TextOf(std::string_view xml, std::string_view element) {
  return String(SplitOnce(SplitOnce(xml, Format("<%s>", element)).second, '<').first);
}

// The tests vary this request by replacing pieces of it, such as "a = 1", "<ID>0" or
// "</TableDescriptions>". A change to the wording here must keep those pieces, or the replacements
// no longer take effect.
const String kCreate =
    "<ReplicaName>north</ReplicaName><ReplicaDescription><TableDescriptions>"
    "<ZRNTableDescription><ID>0</ID><DefinitionExpression>a = 1</DefinitionExpression></ZRNTableDescription>"
    "<ZRNTableDescription><ID>9</ID></ZRNTableDescription></TableDescriptions></ReplicaDescription>"
    "<ReplicaOptions><ReturnAttachments>true</ReturnAttachments></ReplicaOptions>"
    "<ExportOptions><Compressed>true</Compressed></ExportOptions><TransportType>kelvoGDSTransportTypeURL</"
    "TransportType>";

std::vector<String> NamesIn(const path& folder) {
  const std::vector<path> entries = ListFolder(folder);
  std::vector<String> names;
  for (const path& entry : entries) names.push_back(entry.filename());
  return names;
}

// The geodatabase lies in a zip inside the package's own zip, as the first entry of the inner one.
// The copy is built before the two temporary folders are destroyed on return.
FieldCopy CopyIn(const path& package) {
  const TempFolder outer, inner;
  Unzip(package, outer.Path(), 1 << 24);
  Unzip(outer.Path() / "Result/Features/GdsData.zip", inner.Path(), 1 << 24);
  return FieldCopy(inner.Path() / NamesIn(inner.Path()).at(0));
}

// Creates the helper by class id, as a COM client would, so its registration is exercised too.
ComPtr<IReplicationHelper> MakeHelper() {
  ComPtr<IReplicationHelper> helper;
  Must(CreateObject(kReplicationHelperClass.id, helper.Out()));
  return helper;
}

ComPtr<ITable> TableOfLayerFile(const path& file) {
  ComPtr<ILayerIOImpl> files;
  ComPtr<IMapLayer> layer;
  Must(CreateObject(kLayerIOImplClass.id, files.Out()));
  Must(files->LoadLayer(file.native(), layer.Out()));
  return layer->GetTable();
}

TEST(SoapReplica, ComesAsAPackageWhoseLayersShowTheClientsOwnCopy) {
  const WellField data;
  // Puts a hidden field into the layer's own filter, so that the filter as well as the field list
  // could carry the word "secret" to the client.
  const String map = Replace(WellField::kMap, "b = 2", "b = 2 AND secret LIKE 'hush%'");
  // The layer's name holds a path step, and the template a value for the hidden field. The checks
  // on the layers folder and on the loaded template below rest on these two.
  OfflineService service(data, {}, kOfflineCapabilities,
                         Replace(map, R"("source": "wells")", R"("name": "../Wells", "source": "wells",
      "templates": [{"name": "Deep", "values": {"name": "New", "secret": "gold"}}])"));
  const String answer = SendToPackages(service, "CreateReplica", kCreate);
  ASSERT_THAT(answer, HasSubstr("_opx_Qvrp"));
  EXPECT_EQ(service.OutputFiles().size(), 1u);

  const TempFolder work, unpacked, layers;
  // Called back by the helper to put the data in place and open it. Detach passes the reference on
  // to the caller through the raw pointer. The unpacked folder belongs to the test and not to this
  // function, because the tables are read from it until the end.
  const auto receive = [&](const PackageDescription& package, IWorkspace** target) {
    Unzip(package.dataFolder / "GdsData.zip", unpacked.Path(), 1 << 24);
    *target = OpenWorkspace(kNullGuid, (unpacked.Path() / NamesIn(unpacked.Path()).at(0)).native()).Detach();
    return S_OK;
  };
  ASSERT_OK(MakeHelper()->ReadLayerPackage(receive, service.FileAt(TextOf(answer, "URL")).native(), false,
                                           work.Path().native(), layers.Path().native()));
  // Gathers the layer files as they were sent, from the work folder, and not the ones that the
  // helper writes for the client into the layers folder.
  String sent;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(work.Path())) {
    if (entry.path().extension() == ".lyr") sent += ReadWholeFile(entry.path());
  }
  // Shows that names can be found as plain text in these bytes. Without it the two checks for
  // absence would also pass on an empty string.
  EXPECT_THAT(sent, HasSubstr("wells"));
  EXPECT_THAT(sent, Not(HasSubstr("secret")));
  EXPECT_THAT(sent, Not(HasSubstr(data.Folder().native())));
  const std::vector<String> names = NamesIn(layers.Path());
  ASSERT_EQ(names.size(), 1u);
  const ComPtr<ITable> wells = TableOfLayerFile(layers.Path() / names[0]);
  // The client's own condition a = 1 leaves out the well named Other.
  EXPECT_THAT(Rows(wells, "name"), ElementsAre("Near", "Far"));
  // Find gives a negative index for a field that is not there.
  EXPECT_LT(wells->Info()->fields.Find("secret"), 0);
  const std::vector<EditTemplate> templates = LoadLayerFile(layers.Path() / names[0])->GetTemplates();
  EXPECT_TRUE(templates.at(0).values->Find("name"));
  EXPECT_FALSE(templates.at(0).values->Find("secret"));

  // Opened from the workspace of the layer's table, so this reads the visits in the client's copy,
  // and only those of the wells that were sent.
  const ComPtr<ITable> visits = wells->GetWorkspace()->OpenTable("visits");
  EXPECT_THAT(Rows(visits, "note"), ElementsAre("at Near", "at Far"));
}

TEST(SoapReplica, IsRefusedWithoutLeavingAnything) {
  // Each case swaps one piece of the valid request for another, so the failure can come only from
  // that piece.
  const struct {
    const char *what, *by;
    HRESULT failure;
  } cases[] = {
      {"TypeURL", "TypeEmbedded", E_INVALIDARG},
      {"<Compressed>true", "<Compressed>false", E_FAIL},
      {"<ReturnAttachments>", "<SyncModel>2</SyncModel><ReturnAttachments>", E_INVALIDARG},
      {"a = 1", "secret = 'x'", E_INVALID_SQL},
      {"<ID>0", "<ID>8", E_INVALIDARG},
  };
  const WellField data;
  // The second service lacks Query among its capabilities. For it any fault code will do, while
  // the cases above each expect a certain one.
  OfflineService service(data), blind(data, {}, "Create,Update,Delete,Sync");
  for (const auto& [what, by, failure] : cases) {
    EXPECT_THAT(SendToPackages(service, "CreateReplica", Replace(kCreate, what, by)), HasSubstr(FaultCode(failure)))
        << by;
  }
  EXPECT_THAT(SendToPackages(blind, "CreateReplica", kCreate), HasSubstr("<code>"));
  // A refused request must leave neither a registered replica nor a file in the output folder.
  EXPECT_EQ(service.Ask("replicas").body, "[]");
  EXPECT_THAT(service.OutputFiles(), IsEmpty());
}

TEST(SoapReplica, IsListedRenamedAndUnregisteredByItsOwnerAlone) {
  const WellField data;
  OfflineService service(data);
  SendToPackages(service, "CreateReplica", kCreate);
  // The name is already taken by the first request, so the same request fails the second time.
  EXPECT_THAT(SendToPackages(service, "CreateReplica", kCreate), HasSubstr(FaultCode(E_REPLICA_EXISTS)));
  const String id = TextOf(SendToPackages(service, "GetReplicas", ""), "ReplicaGuid");
  // The replica is addressed by its id, and the name given here is the new one.
  const String rename = Format("<AlteredReplica><Name>south</Name><ReplicaGuid>%s</ReplicaGuid></AlteredReplica>", id);

  service.caller = {.user = "ben"};
  // For another user the list simply omits the replica, while changing or unregistering it is
  // answered with a fault.
  EXPECT_THAT(SendToPackages(service, "GetReplicas", ""), Not(HasSubstr("north")));
  EXPECT_THAT(SendToPackages(service, "AlterReplica", rename), HasSubstr(FaultCode(E_NOT_OWNER)));
  EXPECT_THAT(SendToPackages(service, "UnregisterReplica", "<ReplicaName>north</ReplicaName>"),
              HasSubstr(FaultCode(E_NOT_OWNER)));

  service.caller = {.user = "ada"};
  EXPECT_THAT(SendToPackages(service, "AlterReplica", rename), HasSubstr("AlterReplicaResponse"));
  // The name north is gone after the renaming. Unregistering it still gets a normal response, and
  // the replica stays listed as south.
  EXPECT_THAT(SendToPackages(service, "UnregisterReplica", "<ReplicaName>north</ReplicaName>"), HasSubstr("Response"));
  EXPECT_EQ(service.Ask("replicas").At("items/*/replicaName"), "south");
  SendToPackages(service, "UnregisterReplica", "<ReplicaName>south</ReplicaName>");
  EXPECT_EQ(service.Ask("replicas").body, "[]");
}

TEST(SoapReplica, HoldsTheRowsInAnAreaThatNamesNoType) {
  const WellField data;
  OfflineService service(data);
  const auto area = [](double size) { return test::GeometryElement("QueryGeometry", Box(0, 0, size, size)); };
  // The area is inserted right after the table descriptions, which places it inside the replica
  // description.
  const String answer = SendToPackages(service, "CreateReplica",
                                       Replace(kCreate, "</TableDescriptions>", "</TableDescriptions>" + area(10)));
  const FieldCopy copy = CopyIn(service.FileAt(TextOf(answer, "URL")));
  // Near and Far both meet a = 1, but Far lies outside the box from 0 to 10.
  EXPECT_THAT(copy.Rows("SELECT name FROM wells"), ElementsAre("Near"));
  EXPECT_THAT(
      SendToPackages(service, "AlterReplica",
                     Format("<AlteredReplica><ReplicaGuid>%s</ReplicaGuid><ReplicaDescription>%s</ReplicaDescription>"
                            "</AlteredReplica>",
                            copy.Id(), area(20))),
      HasSubstr("AlterReplicaResponse"));
}

TEST(ComReplica, GoesOutAndExchangesChangesWhateverTheCapabilities) {
  // The service offers only Query, without Sync, yet the calls made in the process below are
  // expected to succeed.
  const WellField data;
  OfflineService service(data, {}, "Query");
  const auto replication = query<IGraphicOrvaneReplication>(service.Service().Unknown());
  ASSERT_TRUE(replication);
  // Asks for layer 0 without a condition of its own, so Other goes out here along with Near and
  // Far.
  const auto wells = ToFace(ZRNReplicaDescription{.tableDescriptions = {{{.id = 0}}}});
  const auto options = MakeObject(ReplicaOptions());
  const auto zipped = MakeObject(ExportOptions{.compressed = true});
  ComPtr<IValueObject<GeoData>> package, changes;
  // A replica needs a description of what it holds, so null is refused before the same name is
  // used for the real one.
  EXPECT_EQ(replication->CreateReplica("north", nullptr, options, zipped, GeoDataTransport::Url, package.Out()),
            E_INVALIDARG);
  ASSERT_OK(replication->CreateReplica("north", wells, options, zipped, GeoDataTransport::Url, package.Out()));
  FieldCopy copy = CopyIn(service.FileAt(package->Value().address));

  // The client changes Near and the server changes Other. As the two edits touch different rows,
  // no conflict may arise.
  copy.Run("UPDATE wells SET a = 5 WHERE name = 'Near'");
  Update(data.wells, 2, {{"a", 7}});
  const auto upload =
      MakeObject(GeoData{.transport = GeoDataTransport::Embedded, .bytes = service.BytesAt(copy.MakeUpload())});
  // Starts as true, so that false afterwards proves the call has written it.
  bool hasConflicts = true;
  ASSERT_OK(replication->ImportReplicaDataChanges(ReplicaImportSource::DeltaFileGdb, ReconcilePolicy::None, upload,
                                                  &hasConflicts));
  EXPECT_FALSE(hasConflicts);
  ASSERT_OK(replication->ExportReplicaDataChanges("north", MakeObject(ExportOptions()), GeoDataTransport::Url,
                                                  changes.Out()));
  // Brings the server's edit of Other into the copy. The client's edit went the other way in the
  // import, so both sides must now show 5, 7 and 1.
  copy.Apply(service.FileAt(changes->Value().address));
  EXPECT_THAT(copy.Rows("SELECT name, a FROM wells"), ElementsAre("Near|5", "Other|7", "Far|1"));
  // The condition b = 2 picks the rows on the server that the copy holds.
  EXPECT_THAT(Rows(data.wells, "name, a", "b = 2"), ElementsAre("Near|5", "Other|7", "Far|1"));

  ComPtr<IValueObject<std::vector<Replica>>> replicas;
  // Finds the replica by its id and renames it, after which it is unregistered by the new name.
  ASSERT_OK(replication->AlterReplica(MakeObject(Replica{.id = copy.Id(), .name = "south"})));
  ASSERT_OK(replication->get_Replicas(replicas.Out()));
  EXPECT_EQ(replicas->Value().at(0).name, "south");
  ASSERT_OK(replication->UnregisterReplica("south"));
  ASSERT_OK(replication->get_Replicas(replicas.Out()));
  EXPECT_THAT(replicas->Value(), IsEmpty());
  EXPECT_THAT(service.log.Texts(kLogSummary), testing::Contains("ImportReplicaDataChanges has completed."));
}

TEST(LayerPackage, HasTheLayersOfTheNamedTablesOnTheTargetsData) {
  const WellField data;
  OfflineService service(data);
  TestGeodatabase target;
  // This row exists only in the target, so reading it through the layer file shows that the layer
  // was moved from its old data to the springs table.
  Insert(target.Create(Class("springs").Points().Text("name")), {{"name", "Copied"}});
  const TempFolder folder;
  // Table names match whatever their case, as main.WELLS leads to wells.lyr. A name that no layer
  // uses is passed over and does not fail the call.
  const std::vector<String> tables = {"main.WELLS", "unknown"};
  ASSERT_OK(MakeHelper()->WriteLayerPackageContent(service.Service().map.map, target.Get(), {{"main.WELLS", "springs"}},
                                                   tables, folder.Path().native()));
  EXPECT_THAT(NamesIn(folder.Path()), ElementsAre("LayerTableAssociations.dat", "Layers"));
  EXPECT_THAT(NamesIn(folder.Path() / "Layers"), ElementsAre("wells.lyr"));
  EXPECT_THAT(Rows(TableOfLayerFile(folder.Path() / "Layers/wells.lyr"), "name"), ElementsAre("Copied"));
}

TEST(LayerFile, ThatIsSavedThroughTheObjectReplacesTheOldOne) {
  const WellField data;
  const OfflineService service(data);
  const path file = data.Folder() / "a.lyr";
  ComPtr<ILayerIOImpl> files;
  Must(CreateObject(kLayerIOImplClass.id, files.Out()));
  // Both layers are saved to the same path, so only layer 1, named trees, may be found there at
  // the end.
  for (const int32_t id : {0, 1}) {
    ASSERT_OK(files->SaveLayer(file.native(), kCurrentDocumentVersion,
                               service.Service().layers.GetLayer(id)->source.mapLayer));
  }
  // Comes before the loading, which thus also shows that a refused save leaves the earlier file in
  // place.
  EXPECT_EQ(files->SaveLayer(file.native(), kCurrentDocumentVersion, nullptr), E_INVALIDARG);
  ComPtr<IMapLayer> layer;
  Must(files->LoadLayer(file.native(), layer.Out()));
  EXPECT_EQ(layer->Info().name, "trees");
}

TEST(LayerFile, ThatHoldsNoLayerIsAFailure) {
  const TempFolder folder;
  const path file = folder.Path() / "a.lyr";
  // A valid compound file that has a picture stream but no layer in it. The second half of the
  // test then puts plain text at the same path, and both must fail with the same code.
  CompoundFile pictures;
  pictures.Create(file);
  pictures.CreateStream("LayerSmallImage");
  pictures.Commit();
  // Reads the file anew at each call, so it sees whatever was last written there.
  const auto load = [&] { LoadLayerFile(file); };
  EXPECT_EQ(Guarded(load), E_FAIL);
  WriteWholeFile(file, "no compound file");
  EXPECT_EQ(Guarded(load), E_FAIL);
}

}  // namespace
}  // namespace orvane
