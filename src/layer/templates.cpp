/*
 * Fills a layer's types with edit templates and makes the copy of its map layer that shows them to
 * clients. AddLayerTableTemplate needs the types in place and runs a TemplateMaker in two steps:
 * the map's own templates are completed with default values and put under their type or the layer,
 * then a default template is added wherever one is still lacking. The second step looks at what
 * the first has made, so their order matters. GetFeatureLayer works apart from this: it cuts the
 * templates of a copied map layer down to the published fields and keeps the copy in the layer.
 */
#include "layer/templates.h"

#include <algorithm>

#include "geodatabase/dates.h"
#include "geodatabase/names.h"
#include "layer/feature_types.h"
#include "layer/fields.h"
#include "module/log.h"
#include "sql/conversions.h"

namespace orvane {
namespace {

constexpr char kOfMap[] = "GraphicFeatureLayer::AddLayerExtensionTemplates";

// Several geometry types may share a tool, as point and multipoint do. One that is not listed gets
// DrawingTool::None.
constexpr std::pair<GeometryType, DrawingTool> kToolsByGeometry[] = {{GeometryType::Point, DrawingTool::Point},
                                                                     {GeometryType::Multipoint, DrawingTool::Point},
                                                                     {GeometryType::Polyline, DrawingTool::Line},
                                                                     {GeometryType::Polygon, DrawingTool::Polygon},
                                                                     {GeometryType::Envelope, DrawingTool::Rectangle}};

// By the tool's id where it is a known one, else by what is to be drawn.
DrawingTool TranslateTemplateTool(const GraphicFeatureLayer& layer, const EditTemplate& of) {
  constexpr char kToolMethod[] = "GraphicOrvaneUtil::TranslateTemplateTool";
  const String subject = Format("Template: %s for Layer: %s", of.name, layer.name);
  if (const auto code = CodeOfNoCase(editTemplateTools, GuidText(GuidOf(of.tool).value_or(kNullGuid)))) {
    const auto tool = static_cast<DrawingTool>(*code);
    LogStep(kToolMethod, "Tool for ID: %s for %s matches the known tool: %s.", of.tool, subject,
            DrawingToolToString(tool));
    return tool;
  }
  // Both texts are given the same arguments, so they pick theirs by number; the first has no use
  // for the tool's id and leaves %1 out.
  LogStep(kToolMethod,
          of.tool.empty() ? "Generating a Tool for %2 matching the Layer's Geometry Type."
                          : "Tool ID: %1 for %2 did not match known tool ids. Generating a tool matching the Layer's "
                            "Geometry Type.",
          of.tool, subject);
  // Stays None for a layer whose geometry type is not in the table, such as one without geometry.
  DrawingTool tool = DrawingTool::None;
  for (const auto& [type, ofType] : kToolsByGeometry) {
    if (type == layer.geometry.geometryType) tool = ofType;
  }
  LogStep(kToolMethod, "Adding Tool: %s for Template: %s in Layer: %s", DrawingToolToString(tool), of.name, layer.name);
  return tool;
}

// A map has these as milliseconds or as texts.
Variant ConvertPrototypeDateValue(const Field& field, const Variant& value) {
  // Numbers for other date fields and values that are no dates pass through unchanged.
  if (value.IsInteger() && field.type == FieldType::DateOnly) return Variant::FromDate(ToDate(value.Integer()));
  if (value.IsInteger() && field.type == FieldType::TimeOnly) {
    // The remainder of a negative number is negative in C++, so a day is added and the remainder
    // taken again. -1 gives 86,399,999, the last millisecond of a day, and 86,400,001 gives 1.
    const int64_t ofDay = (value.Integer() % kMillisecondsPerDay + kMillisecondsPerDay) % kMillisecondsPerDay;
    return Variant::FromDate(ToDate(kDateOrigin + ofDay));
  }
  const bool isTimestamp = value.IsText() && field.type == FieldType::TimestampOffset;
  // A text that cannot be read as a timestamp is kept as it is instead of being dropped.
  return isTimestamp ? FitValue(value, field.type).value_or(value) : value;
}

// A qualified name counts too, unless it is the whole name of another field.
const Variant* FindValue(const LayerFields& fields, IPropertySet* values, std::string_view field) {
  if (!values) return nullptr;
  // The exact name goes first, so a qualified one cannot displace it. The result points into the
  // property set and is valid as long as the set is kept and not changed.
  if (const Variant* value = values->Find(field)) return value;
  for (const NamedValue& item : values->Items()) {
    if (!EqualNoCase(SplitColumnName(item.name).column, field)) continue;
    const auto isNamed = [&](const PropertyInfo& own) { return EqualNoCase(own.name, item.name); };
    // For the field NAME a value under T.NAME is taken, unless the layer has a field called
    // T.NAME, published or hidden, to which the value then belongs.
    if (!std::ranges::any_of(fields.propertyInfos, isNamed) && !fields.invisibleFields.contains(item.name)) {
      return &item.value;
    }
  }
  return nullptr;
}

// The values that a client may be shown, under the names and in the order of the layer's fields.
ComPtr<IPropertySet> FixPrototypeProps(const LayerFields& fields, IPropertySet* values) {
  // A new set is filled and the given one stays as it was. A field without a value is left out,
  // not set to null, so null input gives an empty set.
  ComPtr<IPropertySet> shown;
  ThrowIfFailed(CreatePropertySet(shown.Out()));
  for (const PropertyInfo& field : fields.propertyInfos) {
    // System fields are not the client's to fill in, and hidden ones must not show up through a
    // template.
    if (fields.systemFields.contains(field.name) || fields.invisibleFields.contains(field.name)) continue;
    if (const Variant* value = FindValue(fields, values, field.name)) {
      ThrowIfFailed(shown->SetProperty(field.name, ConvertPrototypeDateValue(field, *value)));
    }
  }
  return shown;
}

bool IsBasicDefault(const Field& field, const Variant& value) {
  // The value is fitted to the field's type before the comparison, so a different number type does
  // not matter. One that does not fit yields nothing and is unequal to any default.
  return !value.IsNothing() && FitValue(value, field.type) == BasicDefault(field.type);
}

// The values that make a class of the renderer, for the log.
String ClassText(std::span<const NamedValue> values) {
  std::vector<String> texts;
  for (const NamedValue& item : values) texts.push_back(item.value.AsText());
  return Join(texts, ",");
}

// Works on one layer for the length of AddLayerTableTemplate. Many methods are const although they
// add templates: the layer is held by reference and is what they change.
class TemplateMaker {
 public:
  explicit TemplateMaker(GraphicFeatureLayer& layer)
      : m_layer(layer), m_info(InUtc(layer.source.table->Info(), layer.time.dates)) {}

  void AddLayerExtensionTemplates() {
    for (EditTemplate& ofMap : m_layer.source.mapLayer->GetTemplates()) AddExistingTemplate(std::move(ofMap));
  }

  // With a renderer of unique values each of its classes needs a template; otherwise each type
  // does, or the layer itself where there is no type field.
  void EnsureATemplateInEachType() {
    if (const Renderer* renderer = UniqueValueRenderer(m_layer)) {
      // Classes are checked one by one even where their type already has templates, since several
      // classes can belong to the same type.
      for (const RendererClass& of : renderer->classes) EnsureTemplateOfClass(*renderer, of.value);
      return;
    }
    for (DataObjectType& type : m_layer.types.types) {
      if (!type.templates.empty()) continue;
      const NamedValue code{m_layer.types.typeIdPropName, type.typeId};
      // A type without a name lends its template the text of its id.
      const String name = type.name.empty() ? type.typeId.AsText() : type.name;
      AddDefaultTemplate(name, {&code, 1}, nullptr, &type);
    }
    // The layer gets a template of its own just when no field assigns types and the map has
    // supplied none.
    if (KeepsLayerTemplates() && m_layer.types.templates.empty())
      AddDefaultTemplate(m_layer.name, {}, nullptr, nullptr);
  }

 private:
  // Without a type field there is nothing to sort templates by, so they belong to the layer.
  bool KeepsLayerTemplates() const { return m_layer.types.typeIdPropName.empty(); }

  const Subtype* SubtypeOf(const Variant* code) const {
    // A missing or null code means the default subtype, but one that is no number means none at
    // all.
    const std::optional<int64_t> number = code && !code->IsNothing() ? code->AsInteger() : m_info->defaultSubtype;
    // The range is tested before the cast, which would otherwise turn 4294967297 into 1 and find a
    // wrong subtype.
    return number && std::in_range<int32_t>(*number) ? m_info->FindSubtype(static_cast<int32_t>(*number)) : nullptr;
  }

  Variant DefaultOf(const PropertyInfo& field, const Subtype* subtype) const {
    // The subtype field takes the code itself, whatever default the table has for it, so that the
    // prototype agrees with the subtype whose defaults it carries.
    if (subtype && field.name == m_layer.fields.subtypeFieldName) return subtype->code;
    const Variant value =
        subtype ? m_info->DefaultOf(m_info->fields.Find(field.name), subtype->code) : field.defaultValue;
    if (!value.IsNothing()) return value;
    // What is left has no default. A nullable field stays null; one that is not gets the basic
    // default of its type, unless the settings ask for null there too.
    const bool staysNull = field.nullable || m_layer.settings.setDefaultsToNullForNotNullFieldsInTemplates;
    return staysNull ? Variant::Null() : BasicDefault(field.type);
  }

  // `given` and, for the other fields, the defaults of the subtype or without one their own.
  ComPtr<IPropertySet> MakePrototype(std::span<const NamedValue> given, const Subtype* subtype) const {
    ComPtr<IPropertySet> values;
    ThrowIfFailed(CreatePropertySet(values.Out()));
    // The given values go in first, so the loop below finds them, also under a qualified name, and
    // does not put a default over them.
    for (const NamedValue& item : given) ThrowIfFailed(values->SetProperty(item.name, item.value));
    for (const PropertyInfo& field : m_layer.fields.propertyInfos) {
      if (FindValue(m_layer.fields, values, field.name)) continue;
      ThrowIfFailed(values->SetProperty(field.name, DefaultOf(field, subtype)));
    }
    // Hidden and system fields are dropped at the end, and qualified names replaced by those of
    // the fields.
    return FixPrototypeProps(m_layer.fields, values);
  }

  // Here and below a null type stands for the layer itself.
  void AddTemplate(const EditTemplate& from, DataObjectType* type) const {
    TemplateInfo made{.name = from.name,
                      .description = from.description,
                      .defaultTool = TranslateTemplateTool(m_layer, from),
                      .prototype = PrototypeOf(from.values, m_layer.fields.propertyInfos),
                      .thumbnail = from.thumbnail};
    (type ? type->templates : m_layer.types.templates).push_back(std::move(made));
  }

  void AddDefaultTemplate(const String& name, std::span<const NamedValue> given, const Subtype* subtype,
                          DataObjectType* type) const {
    const char* method = type ? "GraphicFeatureLayer::AddDefaultTemplateForUVROrTableWithSubtype"
                              : "GraphicFeatureLayer::AddDefaultTemplateForSimpleRendererOrTable";
    String target = "Layer: " + m_layer.name;
    if (type) {
      target = Format("Type with ID: %s (and UVRValue: %s) in %s", type->typeId.AsText(), ClassText(given), target);
      LogStep(method, "Adding a new Template to %s.", target);
    }
    // No tool is named here, so TranslateTemplateTool chooses one by the layer's geometry.
    AddTemplate({.name = name, .values = MakePrototype(given, subtype)}, type);
    LogStep(method, "Added Template: %s to %s.", name, target);
  }

  // Null when its values name no type.
  DataObjectType* TypeOf(IPropertySet* prototype) {
    // The prototype is complete by now, so a template of the map that said nothing of its type is
    // found under the default value of the type field. If that field is hidden, the prototype
    // lacks it and no type is found.
    const PropertyInfo* field = FindPropertyInfo(m_layer, m_layer.types.typeIdPropName);
    const Variant* value = field ? prototype->Find(field->name) : nullptr;
    const std::optional<Variant> typeId = value ? FitValue(*value, field->type) : std::nullopt;
    return typeId ? FindType(m_layer, *typeId) : nullptr;
  }

  // Where the values come from that a template of the map lacks, and which of its own are kept from clients.
  void LogCompletion(const EditTemplate& ofMap, const Variant* code) const {
    // Writes to the log alone; the values are completed by MakePrototype.
    constexpr char kCompletion[] = "GraphicFeatureLayer::AddMissingFieldDefaultsInTemplates";
    if (m_info->subtypes.empty()) {
      LogTrace(kCompletion, "Dataset does not have subtypes. Add missing template prototypes using field defaults.");
    } else if (code && !code->IsNothing()) {
      LogTrace(kCompletion,
               "Subtype '%s' found in template prototypes. Adding missing fields' values to the template using default "
               "values for the subtype.",
               code->AsText());
    } else {
      LogTrace(kCompletion,
               "Subtype not found in template prototypes. Adding missing fields' values to the template by reading the "
               "fields' default values from the default subtype '%d'.",
               m_info->defaultSubtype);
    }
    for (const String& hidden : m_layer.fields.invisibleFields) {
      if (!ofMap.values || !ofMap.values->Find(hidden)) continue;
      LogStep("GraphicOrvaneUtil::FixPrototypeProps",
              "Property: %s in Template: %s for Layer: %s is excluded as it is marked as invisible in the Map.", hidden,
              ofMap.name, m_layer.name);
    }
  }

  void ClearBasicDefaults(IPropertySet* prototype) const {
    for (const PropertyInfo& field : m_layer.fields.propertyInfos) {
      const Variant* value = prototype->Find(field.name);
      // The type field is spared: its basic default, such as 0, can be the code of a real type.
      // Nullable fields keep their value, since the setting concerns the others.
      if (field.nullable || !value || field.name == m_layer.types.typeIdPropName) continue;
      if (IsBasicDefault(field, *value)) ThrowIfFailed(prototype->SetProperty(field.name, Variant::Null()));
    }
  }

  void AddExistingTemplate(EditTemplate ofMap) {
    // The code and the values passed on below point into this set, so it is held while
    // ofMap.values is replaced.
    const ComPtr<IPropertySet> given = ofMap.values;
    const Variant* code = FindValue(m_layer.fields, given, m_layer.fields.subtypeFieldName);
    const Subtype* subtype = SubtypeOf(code);
    LogCompletion(ofMap, code);
    ofMap.values = MakePrototype(given ? given->Items() : std::span<const NamedValue>(), subtype);
    // Looked up in the completed prototype and not in the map's own values, which may lack the
    // type field.
    DataObjectType* type = KeepsLayerTemplates() ? nullptr : TypeOf(ofMap.values);
    // A template whose type is not found is left out with a note in the log, and the others are
    // still added.
    if (!type && !KeepsLayerTemplates()) {
      LogStep(kOfMap, "Template: %s of Layer: %s did not match with any Type, hence being ignored.", ofMap.name,
              m_layer.name);
      return;
    }
    // Comes after the search for the type, and clears values that the map gave as well as those
    // filled in here.
    if (m_layer.settings.setDefaultsToNullForNotNullFieldsInTemplates) ClearBasicDefaults(ofMap.values);
    AddTemplate(ofMap, type);
    LogPlacement(ofMap.name, type);
  }

  void LogPlacement(const String& name, const DataObjectType* type) const {
    const String id = type ? type->typeId.AsText() : "";
    const String within = type ? Format("Type with ID: %s and Name: %s in ", id, type->name) : "";
    LogStep("GraphicFeatureLayer::AddExistingTemplate", "Added Template: %s to %sLayer: %s.", name, within,
            m_layer.name);
    // Here too the arguments are shared, and the text for the layer makes no use of the id.
    LogStep(kOfMap, type ? "Template: %1 in Layer: %2 added to Type ID: %3." : "Template: %1 added to Layer: %2.", name,
            m_layer.name, id);
  }

  // What a class of the renderer says of the published fields.
  std::vector<NamedValue> ValuesOfClass(const Renderer& renderer, const String& uniqueValue) const {
    const std::vector<String> parts = SplitUniqueValue(renderer, uniqueValue);
    // Parts and fields are matched by position, so a different number would assign values to wrong
    // fields.
    if (parts.size() != renderer.fields.size()) {
      Fail(E_FAIL, Format("The renderer's value '%s' has not one part for each field.", uniqueValue));
    }
    std::vector<NamedValue> values;
    for (size_t i = 0; i < parts.size(); ++i) {
      const PropertyInfo* field = FindPropertyInfo(m_layer, renderer.fields[i]);
      // A renderer field that is not published is passed over, so there may be fewer values than
      // parts.
      if (field) values.push_back({field->name, ParseUniqueValue(parts[i], field->type)});
    }
    return values;
  }

  // A field that prototypes do not show contradicts nothing.
  bool Reproduces(const TemplateInfo& candidate, std::span<const NamedValue> values) const {
    // A template stands for a class when it has the same value in each of these fields. Texts
    // match without regard to case, other values after being fitted to the field's type. With no
    // values to compare, any template will do.
    return std::ranges::all_of(values, [&](const NamedValue& wanted) {
      const Variant* own = candidate.prototype->properties->Find(wanted.name);
      if (!own) return true;
      // The field is there, because ValuesOfClass took the name from the published ones.
      const std::optional<Variant> fitted = FitValue(*own, FindPropertyInfo(m_layer, wanted.name)->type);
      return fitted && fitted->IsText() && wanted.value.IsText() ? EqualNoCase(fitted->Text(), wanted.value.Text())
                                                                 : fitted == wanted.value;
    });
  }

  // Null for a class whose value names no type, which was told of when the types were made.
  DataObjectType* TypeOfClass(const String& uniqueValue) {
    try {
      return FindType(m_layer, GetTypeIdOfUniqueValue(m_layer, uniqueValue));
    } catch (const HResultError&) {
      return nullptr;
    }
  }

  void EnsureTemplateOfClass(const Renderer& renderer, const String& uniqueValue) {
    DataObjectType* type = TypeOfClass(uniqueValue);
    if (!type) return;
    const std::vector<NamedValue> values = ValuesOfClass(renderer, uniqueValue);
    // A template of the map that already gives these values serves the class, so no second one is
    // added.
    if (std::ranges::any_of(type->templates, [&](const TemplateInfo& own) { return Reproduces(own, values); })) return;
    const bool bySubtype = m_layer.types.typesFromSubtypeField;
    // One field of subtypes means one class for a type, whose name then tells enough. With more
    // fields several classes share the type, and the whole unique value tells them apart.
    AddDefaultTemplate(bySubtype && renderer.fields.size() == 1 ? type->name : uniqueValue, values,
                       bySubtype ? SubtypeOf(&type->typeId) : nullptr, type);
  }

  GraphicFeatureLayer& m_layer;
  TableInfoPtr m_info;
};

ComPtr<IMapLayer> SynthesizeFeatureLayer(const GraphicFeatureLayer& layer) {
  // The map's own layer is left as it is; what follows changes the copy.
  const ComPtr<IMapLayer> copy = layer.source.mapLayer->MakeCopy();
  std::vector<EditTemplate> templates = copy->GetTemplates();
  // Taken out beforehand, because FixPrototypeProps would give them an empty set and they would be
  // shown as templates without values.
  std::erase_if(templates, [](const EditTemplate& of) { return !of.values; });
  for (EditTemplate& of : templates) of.values = FixPrototypeProps(layer.fields, of.values);
  copy->PutTemplates(std::move(templates));
  return copy;
}

}  // namespace

void AddLayerTableTemplate(GraphicFeatureLayer& layer) {
  if (!layer.types.typesAndTemplatesNeeded) return;
  // The steps in the order they must run: started first, the second would add default templates
  // beside those that the map brings itself.
  constexpr struct {
    void (TemplateMaker::*run)();
    const char *done, *failed;
  } kSteps[] = {
      {&TemplateMaker::AddLayerExtensionTemplates, "Added Templates available in the Extension of Layer: %s.",
       "Error in Adding Templates from Layer Extensions for Layer: %s."},
      {&TemplateMaker::EnsureATemplateInEachType, "Completed EnsureATemplateInEachType for Layer: %s.",
       "Error in EnsureATemplateInEachType for Layer: %s."},
  };
  TemplateMaker maker(layer);
  for (const auto& step : kSteps) {
    // The exception is caught as a result code so that the failure can be logged with the layer's
    // name before it is thrown on.
    const HRESULT result = Guarded([&] { (maker.*step.run)(); });
    LogStep("GraphicFeatureLayer::AddLayerTableTemplate", Failed(result) ? step.failed : step.done, layer.name);
    // While packaging, a failed step does not stop the rest: the second one still runs, and
    // templates added before the failure stay.
    if (!layer.settings.isUsedForPackaging) ThrowIfFailed(result);
  }
}

// Makes the copy at the first call and hands out the same object from then on, so a caller that
// changes it changes it for all.
ComPtr<IMapLayer> GetFeatureLayer(GraphicFeatureLayer& layer) {
  constexpr char kGetter[] = "GraphicFeatureLayer::get_FeatureLayer";
  if (layer.source.featureLayer) {
    LogTrace(kGetter, "GraphicFeatureLayer: %s has a FeatureLayer.", layer.name);
    return layer.source.featureLayer;
  }
  try {
    // Assigned when the copy is finished; after a failure the member is still null, and the next
    // call tries again.
    layer.source.featureLayer = SynthesizeFeatureLayer(layer);
  } catch (const HResultError&) {
    LogStep(kGetter, "Error while synthesizing FeatureLayer for %s.", layer.name);
    throw;
  }
  LogTrace(kGetter, "FeatureLayer for %s was synthesized successfully.", layer.name);
  return layer.source.featureLayer;
}

}  // namespace orvane
