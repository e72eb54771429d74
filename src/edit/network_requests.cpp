/*
 * Reads divide, combine and association edits from one applyEdits entry into TableChanges, and
 * writes the results of divides and combines. ReadList checks a list and passes each object to the
 * ReadEdit overload for its element type; WriteList goes the other way through WriteResult. Bad
 * input throws, and the edits read up to then stay in the vectors.
 */
#include "edit/network_requests.h"

#include "base/errors.h"
#include "base/request_errors.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "layer/graphic_feature_layer.h"
#include "module/results.h"
#include "request/request_values.h"

namespace orvane {
namespace {

// Keeps two cases apart: nullopt when there is no such text, kNullGuid when the text is no GUID. A
// divide refuses both, while EndIn refuses only the first.
std::optional<Guid> GuidIn(IJSONObject* object, std::string_view key) {
  const std::optional<String> text = Member<String>(object, key);
  return text ? std::optional(GuidOf(*text).value_or(kNullGuid)) : std::nullopt;
}

void ReadEdit(IJSONObject* json, DivideEdit& edit) {
  const std::optional<Guid> id = GuidIn(json, c_globalId);
  const ComPtr<IJSONArray> units = ArrayIn(json, "numUnits");
  if (!id || *id == kNullGuid || !units || units->Count() == 0) {
    Fail(E_INVALIDARG, "A divide needs a globalId and numUnits.");
  }
  edit.globalId = *id;
  for (int32_t i = 0; i < units->Count(); ++i) {
    // The number is read straight into a new element, so the order of `numUnits` is that of the
    // request.
    if (!units->Get(i, &edit.numUnits.emplace_back())) Fail(E_INVALIDARG, "numUnits must be whole numbers.");
  }
}

void ReadEdit(IJSONObject* json, CombineEdit& edit) {
  const ComPtr<IJSONArray> ids = ArrayIn(json, "globalIds");
  if (!ids || ids->Count() == 0) Fail(E_INVALIDARG, "A combine needs globalIds.");
  std::set<Guid> seen;
  for (int32_t i = 0; i < ids->Count(); ++i) {
    String text;
    ids->Get(i, &text);
    const Guid id = GuidOf(text).value_or(kNullGuid);
    // Duplicates are dropped and the first order is kept: A, B, A gives A, B. Texts that are no
    // GUID share kNullGuid, so several of them leave one entry.
    if (seen.insert(id).second) edit.globalIds.push_back(id);
  }
}

// With `side` "from" the keys are "fromGlobalId", "fromSourceId" and "fromTerminalId". If one of
// the three is missing, the whole end counts as missing.
std::optional<AssociationEnd> EndIn(IJSONObject* json, const String& side) {
  const auto id = GuidIn(json, side + "GlobalId");
  const auto source = Member<int32_t>(json, side + "SourceId"), terminal = Member<int32_t>(json, side + "TerminalId");
  return id && source && terminal ? std::optional(AssociationEnd{*id, *source, *terminal}) : std::nullopt;
}

void ReadEdit(IJSONObject* json, Association& association) {
  const std::optional<String> id = Member<String>(json, c_globalId), type = Member<String>(json, "associationType");
  const auto from = EndIn(json, "from"), to = EndIn(json, "to");
  // An id that is no GUID is refused even when the type and both ends are given.
  if (id && !GuidOf(*id)) Fail(RefuseRequest(E_NO_SUCH_ROW, Message(Msg::InvalidGuid, *id)));
  association.id = GuidOf(id.value_or("")).value_or(kNullGuid);
  // An association is named by its id or by its type and both ends. With the id alone, the type
  // and ends keep their defaults; an incomplete description without an id is refused, and the null
  // GUID counts as no id.
  if (!type || !from || !to) {
    if (association.id == kNullGuid) Fail(RefuseRequest(E_ASSOCIATION_NOT_NAMED, ErrorText(E_ASSOCIATION_NOT_NAMED)));
    return;
  }
  association.from = *from;
  association.to = *to;
  association.type = ParseAssociationType(*type);
}

template <class Edit>
void ReadList(IJSONObject* entry, std::string_view key, std::vector<Edit>& edits) {
  // A list that is not given leaves `edits` as it is; one that is given must be an array of
  // objects, or the parameter is refused by its key.
  if (!IsGiven(entry, key)) return;
  const ComPtr<IJSONArray> list = ArrayIn(entry, key);
  if (!list) Fail(RefuseParameter(E_INVALIDARG, key));
  for (int32_t i = 0; i < list->Count(); ++i) {
    ComPtr<IJSONObject> json;
    if (!list->Get(i, &json)) Fail(RefuseParameter(E_INVALIDARG, key));
    // The reference to the new element holds because ReadEdit does not touch the vector.
    ReadEdit(json, edits.emplace_back());
  }
}

void WriteTexts(JSONWriter& writer, const char* key, const std::vector<String>& texts) {
  writer.StartArray(key);
  for (const String& text : texts) writer.Write({}, text);
  writer.EndArray();
}

void WriteResult(JSONWriter& writer, const DivideEdit& edit) {
  writer.Write(c_globalId, GuidText(edit.globalId));
  // value() throws if the divide left no list, whereas the connected edges are simply omitted when
  // unset.
  WriteTexts(writer, "dividedGlobalIds", edit.dividedGlobalIds.value());
  if (edit.connectedEdgeGlobalIds) WriteTexts(writer, "connectedEdgeGlobalIds", *edit.connectedEdgeGlobalIds);
}

void WriteResult(JSONWriter& writer, const CombineEdit& edit) {
  writer.Write("combinedGlobalId", GuidText(edit.combinedGlobalId));
  writer.StartArray("deletedGlobalIds");
  for (const Guid& id : edit.deletedGlobalIds.value()) writer.Write({}, GuidText(id));
  writer.EndArray();
}

template <class Edit>
void WriteList(JSONWriter& writer, const char* key, const std::vector<Edit>& edits) {
  if (edits.empty()) return;
  writer.StartArray(key);
  for (const Edit& edit : edits) {
    writer.StartObject();
    WriteResult(writer, edit);
    writer.EndObject();
  }
  writer.EndArray();
}

}  // namespace

constinit const ParameterName kDivideNames[] = {{c_globalId}, {"numUnits"}};
constinit const ParameterName kCombineNames[] = {{"globalIds"}};
constinit const ParameterName kAssociationNames[] = {{c_globalId},     {"associationType"}, {"fromGlobalId"},
                                                     {"fromSourceId"}, {"fromTerminalId"},  {"toGlobalId"},
                                                     {"toSourceId"},   {"toTerminalId"}};

void ReadNetworkEdits(IJSONObject* entry, TableChanges& changes) {
  constexpr char kDeleteAssociations[] = "DeleteAssociations";
  const GraphicFeatureLayer& layer = *changes.layer;
  ReadList(entry, "divideGroupedObjects", changes.divides);
  ReadList(entry, "combineGroupedObjects", changes.combines);
  // Comes before the list is read, so a layer of another role is refused for the operation and not
  // for some element in it. An entry without such deletes passes for any role.
  if (IsFilled(entry, kDeleteAssociations) && layer.membership.role != ClassRole::Associations) {
    Fail(E_INVALIDARG, Message(Msg::OperationNotSupported, layer.name, kDeleteAssociations));
  }
  ReadList(entry, kDeleteAssociations, changes.associationDeletes);
}

void WriteNetworkResults(JSONWriter& writer, const TableEditResult& table) {
  WriteList(writer, "divideGroupedObjectResults", table.divideGroupedObjectResults);
  WriteList(writer, "combineGroupedObjectResults", table.combineGroupedObjectResults);
}

}  // namespace orvane
