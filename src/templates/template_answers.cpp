/*
 * Turns template rows into what clients receive, as JSON or as a protocol buffer. AnswerTemplates
 * first makes a ShownTemplate of each row through Show, which finds the layers, screens the texts
 * and decodes the definition, and then passes the whole list to one of two writers; both read the
 * same ShownTemplate, so screening and defaults are shared. AnswerTemplateFields describes the
 * table's columns under the client names, and WriteTemplateResults gives the short result of an
 * edit.
 */
#include "templates/template_answers.h"

#include "geodatabase/features.pb.h"
#include "geometry/encoding.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "layer/description_members.h"
#include "query/query_answers.h"
#include "request/answers.h"
#include "templates/template_parameters.h"

namespace orvane {
namespace {

constexpr int32_t kLayerIdsLength = 2047;
// In the protocol buffer.
constexpr int32_t kPrivate = 1, kProtected = 2, kNoLayer = -1;

// The column of the table comes first, then the name clients see; a column not listed goes out
// under its own name.
constexpr std::pair<std::string_view, std::string_view> kClientNames[] = {
    {c_fnEditingTemplatesObjectId, kTemplateId},     {c_fnEditingTemplatesGlobalId, c_globalId},
    {c_fnEditingTemplatesDefaultTool, kDefaultTool}, {c_fnEditingTemplatesUserIdentity, kUserIdentity},
    {c_fnEditingTemplatesDatasetGUID, c_layerIds},
};

// A template as it goes out: screened, with its layers, and with its definition in the client's reference.
struct ShownTemplate {
  // Refers to the caller's row without copying it, so the rows must outlive the list of shown
  // templates.
  const SharedTemplate& row;
  String name, description, tags, layerIds;
  std::optional<String> definition;

  int32_t Type() const { return static_cast<int32_t>(row.type.value_or(TemplateType::Feature)); }
  TemplateStatus Status() const { return row.status.value_or(TemplateStatus::Protected); }
};

ShownTemplate Show(const SharedTemplateManager& manager, ISpatialReference* reference, const SharedTemplate& row) {
  const std::set<int32_t>* layers = manager.LayersOf(row.dataset);
  // One template whose dataset has no layer fails the whole answer, not just its own entry.
  if (!layers) {
    const String text = Format("The service has no layer for datasetGUID: %s for templateId %d.",
                               row.dataset.value_or(kNullGuid), row.id);
    LogTrace("SharedTemplateHelpers::SharedTemplate::PopulateLayerIds", text);
    Fail(E_FAIL, text);
  }
  ShownTemplate shown{row};
  // The ids come from a set and so are ascending and distinct: layers 3 and 0 give "0,3".
  for (const int32_t id : *layers) shown.layerIds += Format(shown.layerIds.empty() ? "%d" : ",%d", id);
  shown.name = manager.ScreenedOutput(row.name);
  shown.description = manager.ScreenedOutput(row.description);
  shown.tags = manager.ScreenedOutput(row.tags);
  // Rows read without their definition stop here, and the writers then leave the member out.
  if (!row.definition) return shown;
  const ComPtr<ISpatialReference> output = manager.WithTransformation(reference, row);
  shown.definition = DecodeDefinition(manager.ForOutput(output), row);
  return shown;
}

void WriteJSON(const ShownTemplate& shown, JSONWriter& writer) {
  const SharedTemplate& row = shown.row;
  writer.StartObject();
  writer.Write(kTemplateId, row.id);
  writer.Write(c_globalId, GuidText(row.globalId));
  writer.Write(c_name, shown.name);
  writer.Write(kDefaultTool, row.defaultTool ? Variant(GuidText(*row.defaultTool)) : Variant::Null());
  writer.Write(c_type, String(TextOf(templateTypes, shown.Type())));
  writer.Write(c_layerIds, shown.layerIds);
  // An empty optional compares less than 0, so both a missing subtype and -1 become null, while 0
  // is written as 0.
  writer.Write(kSubtype, row.subtype >= 0 ? Variant(*row.subtype) : Variant::Null());
  writer.Write(c_description, shown.description);
  writer.Write(kTags, shown.tags);
  writer.Write(kVisible, row.visible.value_or(false));
  writer.Write(kHash, row.hash.value_or(""));
  writer.Write(kThumbnail, row.thumbnail ? Variant(EncodeBase64(*row.thumbnail)) : Variant::Null());
  writer.Write(c_status, String(TextOf(templateStatuses, static_cast<int32_t>(shown.Status()))));
  writer.Write(kUserIdentity, row.user ? Variant(*row.user) : Variant::Null());
  // The definition is JSON text already, and is therefore written raw and not as a string value.
  if (shown.definition) writer.WriteRaw(kDefinition, *shown.definition);
  writer.EndObject();
}

void WritePbf(const ShownTemplate& shown, kelvoPBuffer::SharedTemplate* message) {
  const SharedTemplate& row = shown.row;
  message->set_template_id(row.id);
  message->set_name(shown.name);
  // A type without a text in the table of types is sent as 0.
  message->set_editing_template_type(TextOf(templateTypes, shown.Type()).empty() ? 0 : shown.Type());
  // Members without a value stay unset in this message where the JSON has null; the thumbnail goes
  // out as bytes and not as Base64.
  if (row.subtype >= 0) message->set_subtype(*row.subtype);
  message->set_description(shown.description);
  if (row.thumbnail) message->set_thumbnail(*row.thumbnail);
  message->set_tags(shown.tags);
  message->set_visible(row.visible.value_or(false));
  message->set_hash(row.hash.value_or(""));
  if (row.user) message->set_user_identity(*row.user);
  message->set_status(shown.Status() == TemplateStatus::Private ? kPrivate : kProtected);
  message->set_global_id(GuidText(row.globalId));
  if (row.defaultTool) message->set_default_tool(GuidText(*row.defaultTool));
  // This field holds a single id while a template can have several layers, so it says -1 and the
  // list follows as text.
  message->set_layer_id(kNoLayer);
  message->set_layer_ids(shown.layerIds);
  if (shown.definition) message->set_definition(*shown.definition);
}

void AnswerJSON(std::span<const ShownTemplate> templates, ISpatialReference* reference, RestResponse& response) {
  JSONWriter writer;
  writer.StartObject();
  if (reference) AppendReference(reference, false, writer.Raw(c_spatialReference));
  writer.StartArray("templates");
  for (const ShownTemplate& shown : templates) WriteJSON(shown, writer);
  writer.EndArray();
  writer.EndObject();
  AnswerDocument(response, writer);
}

void AnswerPbf(std::span<const ShownTemplate> templates, ISpatialReference* reference, RestResponse& response) {
  kelvoPBuffer::SharedTemplates message;
  // A query passes no reference, and then neither the reference nor the grid is set.
  if (reference) {
    WriteReference(reference, message.mutable_spatial_reference());
    WriteGrid(GridOf(reference), message.mutable_transform());
  }
  for (const ShownTemplate& shown : templates) WritePbf(shown, message.add_templates());
  String bytes;
  if (!message.SerializeToString(&bytes)) Fail(E_FAIL);
  AnswerBytes(response, std::move(bytes), kProtobufType);
}

}  // namespace

void AnswerTemplateFields(const SharedTemplateManager& manager, RestResponse& response) {
  const auto fields = MakeJSONArray();
  const TableInfoPtr table = manager.store.Info();
  // Taken by value, since the changes below must not reach the table's own description.
  for (Field field : table->fields) {
    // Has to precede the renaming, after which the column name would no longer match.
    if (EqualNoCase(field.name, c_fnEditingTemplatesDatasetGUID)) {
      field.type = FieldType::String;
      field.length = kLayerIdsLength;
    }
    for (const auto& [column, name] : kClientNames) {
      if (EqualNoCase(field.name, column)) field.name = field.alias = name;
    }
    field.editable = false;
    field.modelName.clear();
    const auto described = MakeJSONObject();
    WriteFieldJSON(described, field, false);
    fields->Put(described);
  }
  const auto answer = MakeJSONObject();
  answer->Put("templateFields", fields);
  AddTexts(answer, "supportedPbfTemplateFeatureEncodings", {"kelvoDefault", "kelvoCompressedShapeBuffer"});
  answer->Put("supportedTrueCurveFormats", "JSON,PBF");
  AnswerDocument(response, answer);
}

void AnswerTemplates(const SharedTemplateManager& manager, std::span<const SharedTemplate> templates,
                     ISpatialReference* reference, RestCall& call) {
  // Every row is prepared before any writing starts, so a row that fails leaves the response
  // untouched. A format other than pbf is answered as JSON.
  std::vector<ShownTemplate> shown;
  for (const SharedTemplate& row : templates) shown.push_back(Show(manager, reference, row));
  (EqualNoCase(call.request.format, "pbf") ? AnswerPbf : AnswerJSON)(shown, reference, call.response);
}

void WriteTemplateResults(std::span<const SharedTemplate> templates, RestResponse& response) {
  JSONWriter writer;
  writer.StartArray();
  // Results follow the order given, which for added templates is the order of creation and not
  // that of the request, so the globalId and not the position identifies a result.
  for (const SharedTemplate& row : templates) {
    writer.StartObject();
    writer.Write(kTemplateId, row.id);
    writer.Write(c_globalId, GuidText(row.globalId));
    writer.Write(kHash, row.hash.value_or(""));
    writer.EndObject();
  }
  writer.EndArray();
  AnswerDocument(response, writer);
}

}  // namespace orvane
