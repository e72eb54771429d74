// The members of a replica as the JSON of its row in the registry. One list of them serves writing and reading.

#include "geodatabase/replicas/registry.h"
#include "geometry/encoding.h"
#include "json/document.h"
#include "json/writer.h"

namespace kelvo::replicas {
namespace {

// Turns a replica into JSON text and back by walking one set of member lists with two kinds of
// visitor. Each ListMembers overload hands the visitor a key and a reference to the member;
// FactWriter writes the value it is handed, FactReader overwrites it with the stored one. Nested
// structs and vectors recurse through the same overloads, so both directions agree on keys and
// nesting. FactsOf and ReadFacts are the ways in, and ReadFacts also fills the members that the
// description repeats from its replica.
void ListMembers(auto& member, WithdrawnRow& row) {
  member("globalId", row.globalId);
  member("added", row.added);
}

// The strings are the stored format. The reader passes over a key that it doesn't find, so a
// renamed one makes rows written earlier lose that value without an error.
void ListMembers(auto& member, ReplicaDataset& dataset) {
  member("layerId", dataset.layerId);
  member("datasetId", dataset.datasetId);
  member("datasetType", dataset.datasetType);
  member("layerName", dataset.layerName);
  member("datasetName", dataset.datasetName);
  member("where", dataset.where);
  member("fields", dataset.fields);
  member("area", dataset.area);
  member("geometryType", dataset.geometryType);
  member("rows", dataset.rows);
  member("useGeometry", dataset.useGeometry);
  member("includeRelated", dataset.includeRelated);
  member("hasAttachments", dataset.hasAttachments);
  member("isAttachmentTable", dataset.isAttachmentTable);
  member("leaveOut", dataset.leaveOut);
  member("serverGen", dataset.serverGen);
  member("siblingGen", dataset.siblingGen);
  member("lastImport", dataset.lastImport);
  member("toCorrect", dataset.toCorrect);
  member("droppedAt", dataset.droppedAt);
  member("withdrawn", dataset.withdrawn);
  member("strays", dataset.strays);
  member("strayedAt", dataset.strayedAt);
  member("shown", dataset.shown);
  member("missedFrom", dataset.missedFrom);
  member("missedUntil", dataset.missedUntil);
}

void ListMembers(auto& member, Controller& controller) {
  member("layerId", controller.layerId);
  member("type", controller.type);
  member("name", controller.name);
}

void ListMembers(auto& member, Replica& replica) {
  member("versionId", replica.versionId);
  member("isTraditional", replica.isTraditional);
  member("model", replica.model);
  member("direction", replica.direction);
  member("target", replica.target);
  member("withAttachments", replica.withAttachments);
  member("attachments", replica.attachments);
  member("serverGen", replica.serverGen);
  member("handedOut", replica.handedOut);
  member("answers", replica.answers);
  member("siblingGen", replica.siblingGen);
  // The description gets no object of its own: its members lie beside the replica's, so a new key
  // must differ from all those above. The "area" of a dataset doesn't clash with this one, since
  // each dataset is an object within the array.
  ReplicaDescription& description = replica.description;
  member("datasets", description.datasets);
  member("controllers", description.controllers);
  member("area", description.area);
  member("reference", description.reference);
  member("transformations", description.transformations);
  member("registration", description.registration);
  member("data", description.data);
  member("hasPairsOfOneSide", description.hasPairsOfOneSide);
}

// bool is an integral type too, and would be written as 0 or 1 if it weren't excluded here.
template <class T>
concept Whole = (std::integral<T> || std::is_enum_v<T>) && !std::same_as<T, bool>;

struct FactWriter {
  template <class T>
  void operator()(const JSONName& name, T& value) {
    if constexpr (Whole<T>) {
      json.Write(name, static_cast<int64_t>(value));
    } else if constexpr (std::same_as<T, bool> || std::same_as<T, String>) {
      json.Write(name, value);
    } else {
      json.StartObject(name);
      ListMembers(*this, value);
      json.EndObject();
    }
  }
  // More specialised than the template above, so a vector comes here and not to the object branch.
  // Elements go in with an empty name.
  template <class T>
  void operator()(const JSONName& name, std::vector<T>& values) {
    json.StartArray(name);
    for (T& value : values) (*this)({}, value);
    json.EndArray();
  }
  // For the types below, a plain overload wins over the templates, which would otherwise look for
  // a ListMembers that doesn't exist.
  void operator()(const JSONName& name, SyncDataOptions& data) { json.Write(name, static_cast<int64_t>(data.Bits())); }
  void operator()(const JSONName& name, ComPtr<IGeometry>& area) {
    // A null shape writes no key at all, and on reading the member then stays as it was.
    if (area) AppendShape(area->Get(), true, json.Raw(name));
  }
  void operator()(const JSONName& name, ComPtr<ISpatialReference>& reference) {
    if (reference) AppendReference(reference, true, json.Raw(name));
  }
  void operator()(const JSONName& name, ComPtr<IGeoTransformation>& transformation) {
    AppendTransformation(transformation, json.Raw(name));
  }

  JSONWriter json;
};

struct FactReader {
  template <class T>
  void operator()(std::string_view name, T& value) {
    if (const Variant stored = json->GetVariant(name); stored.Type() != VT_EMPTY) Take(stored, value);
  }

  template <class T>
  static void Take(const Variant& stored, T& value) {
    // Enums are stored by number, so their enumerators must keep their values.
    if constexpr (Whole<T>) {
      value = static_cast<T>(stored.Integer());
    } else if (FactReader members{query<IJSONObject>(stored.Object())}; members.json) {
      ListMembers(members, value);
    }
  }
  template <class T>
  static void Take(const Variant& stored, std::vector<T>& values) {
    const auto list = query<IJSONArray>(stored.Object());
    for (int32_t i = 0; list && i < list->Count(); ++i) {
      // Elements are appended to what the vector holds, so the target should start out empty. An
      // element of the wrong kind still takes its place, with default members.
      Take(list->GetVariant(i), values.emplace_back());
    }
  }
  static void Take(const Variant& stored, bool& value) { value = stored.Boolean(); }
  static void Take(const Variant& stored, String& value) { value = stored.Text(); }
  static void Take(const Variant& stored, SyncDataOptions& data) { data = static_cast<uint64_t>(stored.Integer()); }
  static void Take(const Variant& stored, ComPtr<IGeometry>& area) {
    area = MakeGeometry(ReadShape(query<IJSONObject>(stored.Object()), GeometryType::Any));
  }
  static void Take(const Variant& stored, ComPtr<ISpatialReference>& reference) { reference = ReadReference(stored); }
  static void Take(const Variant& stored, ComPtr<IGeoTransformation>& transformation) {
    transformation = ReadTransformation(stored);
  }

  ComPtr<IJSONObject> json;
};

}  // namespace

// Taken by value because the lists want references that can be written through, which a const
// replica couldn't give.
String FactsOf(Replica replica) {
  FactWriter writer;
  writer({}, replica);
  writer.json.Finish();
  return writer.json.TakeText();
}

void ReadFacts(std::string_view facts, Replica* replica) {
  FactReader reader;
  reader.json = ParseJSON(facts);
  ReplicaDescription& description = replica->description;
  // Rows without this key must read as false, whatever the default of the member is.
  description.hasPairsOfOneSide = false;
  ListMembers(reader, *replica);
  // Only after the lists were read, since direction and target come out of the JSON. The service
  // URL and the owner are not in it, so the caller must have set them on the replica before.
  description.direction = replica->direction;
  description.target = replica->target;
  description.serviceUrl = replica->serviceUrl;
  description.user = replica->owner;
}

}  // namespace kelvo::replicas
