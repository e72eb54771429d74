// Replicas as clients see them: in JSON, and as the value objects of SOAP.

#include "base/text.h"
#include "com/class_table.h"
#include "geodatabase/replicas.h"
#include "geometry/encoding.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "xml/members.h"

namespace kelvo {

// Describes replicas, their options and their files to clients in two ways. For SOAP, tables of
// members tie C++ fields to XML names, value types join them with a class id, and a static
// registration makes the classes known when the program starts. For JSON, WriteReplicas lists the
// replicas that a service may synchronise and WriteReplica describes a single one, both beginning
// with Summary. ListLayers serves the two layer lists of WriteReplica, which differ only in the
// function that fills each entry.
template <>
struct ValueTraits<ReplicaDataset> {
  static const ValueType kType;
};
template <>
struct ValueTraits<ReplicaDescription> {
  static const ValueType kType;
};

namespace {

// The strings are the element names on the wire, which clients depend on; the C++ names may change
// freely.
constexpr ValueMember kOptionMembers[] = {
    MemberOf<&ReplicaOptions::model>("SyncModel"),
    MemberOf<&ReplicaOptions::returnAttachments>("ReturnAttachments"),
    MemberOf<&ReplicaOptions::attachments>("AttachmentsSyncDirection"),
};

constexpr ValueMember kExportMembers[] = {
    MemberOf<&ExportOptions::format>("ExportFormat"),
    MemberOf<&ExportOptions::compressed>("Compressed"),
};

// The last two are left out when empty, so data handed out by address carries a URL and no empty
// element for the bytes.
constexpr ValueMember kDataMembers[] = {
    MemberOf<&GeoData::compressed>("Compressed"),
    MemberOf<&GeoData::transport>("TransportType"),
    MemberOf<&GeoData::bytes, AsIs, AsBase64>("EmbeddedData").UnlessEmpty(),
    MemberOf<&GeoData::address>("URL").UnlessEmpty(),
};

// Without the where clause, which holds the layer's definition.
constexpr ValueMember kDatasetMembers[] = {
    MemberOf<&ReplicaDataset::datasetName>("DatasetName"), MemberOf<&ReplicaDataset::datasetType>("DatasetType"),
    MemberOf<&ReplicaDataset::layerId>("LayerID"),         MemberOf<&ReplicaDataset::rows>("RowsType"),
    MemberOf<&ReplicaDataset::useGeometry>("UseGeometry"), MemberOf<&ReplicaDataset::includeRelated>("IncludeRelated"),
};

// Of gives the XML type of what the member holds: for the datasets that of the elements, not of
// the array.
constexpr ValueMember kDescriptionMembers[] = {
    MemberOf<&ReplicaDescription::datasets>("ReplicaDatasets").Of("GPReplicaDataset"),
    MemberOf<&ReplicaDescription::area>("QueryGeometry").Of("Geometry"),
};

// Serves two value types, GPReplica and AlteredReplica, so a member added here appears in both.
constexpr ValueMember kReplicaMembers[] = {
    MemberOf<&Replica::name>("Name"),
    MemberOf<&Replica::id>("ReplicaGuid"),
    MemberOf<&Replica::owner>("Owner"),
    MemberOf<&Replica::version>("Version"),
    MemberOf<&Replica::created>("CreationDate"),
    MemberOf<&Replica::serverGen>("ServerGeneration"),
    MemberOf<&Replica::description>("ReplicaDescription"),
};

// A list has no named members, only its elements, each written as a GPReplica.
constexpr ValueMember kListElements[] = {ElementsOf<std::vector<Replica>>("GPReplica")};

}  // namespace

// Not in the unnamed namespace: json/parameters.h says why.
inline constexpr ValueType kAlteredReplicaType = {"A3D61F52-7E04-4C89-B5A7-6F19C2E8D340"_guid, "AlteredReplica",
                                                  kReplicaMembers};

// constinit demands that these are complete at compile time. The registration below runs during
// start-up and reads ids and names from them, so it must not depend on the order in which objects
// are initialised.
constinit const ValueType ValueTraits<ReplicaOptions>::kType = {"47C8B2E9-0A35-4D71-9F6C-E2B05D83A1F4"_guid,
                                                                "GPReplicaOptions", kOptionMembers};
constinit const ValueType ValueTraits<ExportOptions>::kType = {"14B1AA05-52E9-4A46-8E1F-901DA5A9A4F7"_guid,
                                                               "GDSExportOptions", kExportMembers};
constinit const ValueType ValueTraits<GeoData>::kType = {"9D2F60A8-B4C1-4E57-83D9-51A7E0C6F2B3"_guid, "GDSData",
                                                         kDataMembers};
constinit const ValueType ValueTraits<ReplicaDataset>::kType = {"BD36DB40-DCC5-4C14-9FE5-FD77B641F1FF"_guid,
                                                                "GPReplicaDataset", kDatasetMembers};
constinit const ValueType ValueTraits<ReplicaDescription>::kType = {"72477E3C-85CE-49DE-AA3E-5D55909C22EA"_guid,
                                                                    "GPReplicaDescription", kDescriptionMembers};
constinit const ValueType ValueTraits<Replica>::kType = {"6E15C9D3-28F7-4B0A-A64E-D93B7F150C82"_guid, "GPReplica",
                                                         kReplicaMembers};
constinit const ValueType ValueTraits<std::vector<Replica>>::kType = {"C58A1F36-D204-47B9-8E63-2B7F90D4A1E5"_guid,
                                                                      "ArrayOfGPReplica", kListElements};

namespace {

// Builds the registry row of a value type. The type defaults to the one in ValueTraits; naming
// another registers the same C++ struct a second time, under a different class id and XML name.
template <class T, const ValueType& type = ValueTraits<T>::kType>
ClassInfo RowOf() {
  return {type.classId, type.xmlType, nullptr, type.xmlType, true, CreateValueObject<T, type>};
}

// Datasets and descriptions have no rows here; they are reached as members of a replica.
const ClassInfo kClasses[] = {RowOf<ReplicaOptions>(),
                              RowOf<ExportOptions>(),
                              RowOf<GeoData>(),
                              RowOf<Replica>(),
                              RowOf<Replica, kAlteredReplicaType>(),
                              RowOf<std::vector<Replica>>()};
// Must stay below the table, since objects in one source file are initialised in the order of
// their definitions.
const ClassRegistration kRegistration(kClasses);

// The part that the list and the single description have in common. The list lets its caller
// choose the last two entries, the description has both.
ComPtr<IJSONObject> Summary(const Replica& replica, bool withVersion, bool withLastSync) {
  const ComPtr<IJSONObject> entry = MakeJSONObject();
  entry->Put("replicaName", replica.name);
  entry->Put("replicaID", replica.id);
  if (withVersion) entry->Put("replicaVersion", replica.version);
  if (withLastSync) entry->Put("lastSyncDate", replica.synced);
  return entry;
}

// One object for each layer, with what `describe` puts into it.
ComPtr<IJSONArray> ListLayers(const Replica& replica, void (*describe)(const ReplicaDataset&, IJSONObject*)) {
  const ComPtr<IJSONArray> layers = MakeJSONArray();
  for (const ReplicaDataset& dataset : replica.description.datasets) {
    // Takes out what a client doesn't see as a layer: datasets with a negative layer id,
    // attachment tables and those left out. Of layers 0 and 1 with an attachment table for 0, two
    // objects come out.
    if (dataset.layerId < 0 || dataset.isAttachmentTable || dataset.leaveOut) continue;
    if (dataset.datasetType == DatasetType::RelationshipClass) continue;
    const ComPtr<IJSONObject> layer = MakeJSONObject();
    layer->Put(c_id, dataset.layerId);
    // The id is in place already, so `describe` adds only its own keys.
    describe(dataset, layer);
    layers->Put(layer);
  }
  return layers;
}

void DescribeGenerations(const ReplicaDataset& dataset, IJSONObject* layer) {
  layer->Put("serverGen", dataset.serverGen);
  // A negative generation means that none was set, and the key is then absent instead of showing
  // -1.
  if (dataset.siblingGen >= 0) layer->Put("serverSibGen", dataset.siblingGen);
}

void DescribeRows(const ReplicaDataset& dataset, IJSONObject* layer) {
  layer->Put(c_name, dataset.layerName);
  // The enum's number selects the text, so the enumerators and the vocabulary must be kept in
  // step. The same holds for the models, targets and directions in WriteReplica.
  layer->Put("queryOption", TextOf(queryOptions, static_cast<int32_t>(dataset.rows)));
  layer->Put("useGeometry", dataset.useGeometry);
  layer->Put("includeRelated", dataset.includeRelated);
}

}  // namespace

HRESULT WriteReplicas(IWorkspace* workspace, std::string_view serviceUrl, bool withVersion, bool withLastSync,
                      std::string_view version, IJSONArray** list) {
  std::vector<Replica> replicas;
  // Outside of Guarded because it reports by HRESULT itself; on failure the list is not touched.
  RETURN_IF_FAILED(ListReplicas(workspace, &replicas));
  return Guarded([&] {
    const ComPtr<IJSONArray> entries = MakeJSONArray();
    for (const Replica& replica : replicas) {
      // An empty version stands for all of them. Otherwise the name must match as a whole, without
      // regard to case.
      const bool isInVersion = version.empty() || EqualNoCase(replica.version, version);
      // Replicas that may not be synchronised through this service are passed over silently, so
      // the list can be shorter than the registry, or empty.
      if (isInVersion && MaySynchronize(replica, serviceUrl)) entries->Put(Summary(replica, withVersion, withLastSync));
    }
    return entries.CopyTo(list);
  });
}

HRESULT WriteReplica(const Replica& replica, IJSONObject** object) {
  return Guarded([&] {
    const ComPtr<IJSONObject> entry = Summary(replica, true, true);
    entry->Put("replicaOwner", replica.owner);
    entry->Put(c_creationDate, replica.created);
    entry->Put("syncModel", TextOf(syncModels, static_cast<int32_t>(replica.model)));
    entry->Put("targetType", TextOf(replicaTargetTypes, static_cast<int32_t>(replica.target)));
    entry->Put("syncDirection", TextOf(syncDirections, static_cast<int32_t>(replica.direction)));
    // Where each layer synchronises by itself, one number for the replica would say too little, so
    // each layer gets its generations. In the other models the single number stands in their
    // place, and a client finds one key or the other, never both.
    if (replica.model == SyncModel::PerLayer) {
      entry->Put("layerServerGens", ListLayers(replica, DescribeGenerations));
    } else {
      entry->Put("replicaServerGen", replica.serverGen);
    }
    String reference;
    AppendReference(replica.description.reference, false, &reference);
    // AppendReference yields finished JSON text, which goes in raw; Put would make a quoted string
    // of it.
    entry->AddRaw(c_spatialReference, reference);
    entry->Put(c_layers, ListLayers(replica, DescribeRows));
    return entry.CopyTo(object);
  });
}

}  // namespace kelvo
