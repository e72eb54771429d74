#include "layer/templates.h"

#include <algorithm>

#include "geodatabase/names.h"
#include "layer/feature_types.h"
#include "layer/fields.h"
#include "module/log.h"
#include "sql/conversions.h"

namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicFeatureLayer::AddLayerTableTemplate";
constexpr char kOfMap[] = "GraphicFeatureLayer::AddLayerExtensionTemplates";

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
  LogStep(kToolMethod,
          of.tool.empty() ? "Generating a Tool for %2 matching the Layer's Geometry Type."
                          : "Tool ID: %1 for %2 did not match known tool ids. Generating a tool matching the Layer's "
                            "Geometry Type.",
          of.tool, subject);
  DrawingTool tool = DrawingTool::None;
  for (const auto& [type, ofType] : kToolsByGeometry) {
    if (type == layer.geometry.geometryType) tool = ofType;
  }
  LogStep(kToolMethod, "Adding Tool: %s for Template: %s in Layer: %s", DrawingToolToString(tool), of.name, layer.name);
  return tool;
}

// A map has these as milliseconds or as texts.
Variant ConvertPrototypeDateValue(const Field& field, const Variant& value) {
  if (value.IsInteger() && field.type == FieldType::DateOnly) return Variant::FromDate(ToDate(value.Integer()));
  if (value.IsInteger() && field.type == FieldType::TimeOnly) {
    const int64_t ofDay = (value.Integer() % kMillisecondsPerDay + kMillisecondsPerDay) % kMillisecondsPerDay;
    return Variant::FromDate(ToDate(kDateOrigin + ofDay));
  }
  Variant timestamp;
  const bool isTimestamp = value.IsText() && field.type == FieldType::TimestampOffset;
  return isTimestamp && Succeeded(FitValue(value, field.type, &timestamp)) ? timestamp : value;
}

// A qualified name counts too, unless it is the whole name of another field.
const Variant* FindValue(const LayerFields& fields, IPropertySet* values, std::string_view field) {
  if (!values) return nullptr;
  if (const Variant* value = values->Find(field)) return value;
  for (const NamedValue& item : values->Items()) {
    const auto isNamed = [&](const PropertyInfo& own) { return EqualNoCase(own.name, item.name); };
    if (std::ranges::any_of(fields.propertyInfos, isNamed) || fields.invisibleFields.contains(item.name)) continue;
    if (EqualNoCase(SplitColumnName(item.name).column, field)) return &item.value;
  }
  return nullptr;
}

// The values that a client may be shown, under the names and in the order of the layer's fields.
HRESULT FixPrototypeProps(const LayerFields& fields, IPropertySet* values, IPropertySet** fixed) {
  ComPtr<IPropertySet> shown;
  RETURN_IF_FAILED(CreatePropertySet(shown.Out()));
  for (const PropertyInfo& field : fields.propertyInfos) {
    if (fields.systemFields.contains(field.name) || fields.invisibleFields.contains(field.name)) continue;
    if (const Variant* value = FindValue(fields, values, field.name)) {
      RETURN_IF_FAILED(shown->SetProperty(field.name, ConvertPrototypeDateValue(field, *value)));
    }
  }
  return shown.CopyTo(fixed);
}

bool IsBasicDefault(const Field& field, const Variant& value) {
  Variant fitted;
  return !value.IsNothing() && Succeeded(FitValue(value, field.type, &fitted)) && fitted == BasicDefault(field.type);
}

// The values that make a class of the renderer, for the log.
String ClassText(std::span<const NamedValue> values) {
  std::vector<String> texts;
  for (const NamedValue& item : values) texts.push_back(item.value.AsText());
  return Join(texts, ",");
}

class TemplateMaker {
 public:
  explicit TemplateMaker(GraphicFeatureLayer& layer) : m_layer(layer), m_info(layer.source.table->Info()) {}

  HRESULT AddLayerExtensionTemplates() {
    std::vector<EditTemplate> templates;
    RETURN_IF_FAILED(m_layer.source.mapLayer->GetTemplates(&templates));
    for (const EditTemplate& ofMap : templates) RETURN_IF_FAILED(AddExistingTemplate(ofMap));
    return S_OK;
  }

  HRESULT EnsureATemplateInEachType() {
    if (const Renderer* renderer = UniqueValueRenderer(m_layer)) {
      for (const RendererClass& of : renderer->classes) RETURN_IF_FAILED(EnsureTemplateOfClass(*renderer, of.value));
      return S_OK;
    }
    for (DataObjectType& type : m_layer.types.types) {
      if (!type.templates.empty()) continue;
      const NamedValue code{m_layer.types.typeIdPropName, type.typeId};
      const String name = type.name.empty() ? type.typeId.AsText() : type.name;
      RETURN_IF_FAILED(AddDefaultTemplate(name, {&code, 1}, nullptr, &type));
    }
    if (!KeepsLayerTemplates() || !m_layer.types.templates.empty()) return S_OK;
    return AddDefaultTemplate(m_layer.name, {}, nullptr, nullptr);
  }

 private:
  bool KeepsLayerTemplates() const { return m_layer.types.typeIdPropName.empty(); }

  const Subtype* SubtypeOf(const Variant* code) const {
    const std::optional<int64_t> number = code && !code->IsNothing() ? code->AsInteger() : m_info->defaultSubtype;
    return number && std::in_range<int32_t>(*number) ? m_info->FindSubtype(static_cast<int32_t>(*number)) : nullptr;
  }

  Variant DefaultOf(const PropertyInfo& field, const Subtype* subtype) const {
    if (subtype && field.name == m_layer.fields.subtypeFieldName) return subtype->code;
    const Variant value =
        subtype ? m_info->DefaultOf(m_info->fields.Find(field.name), subtype->code) : field.defaultValue;
    if (!value.IsNothing()) return value;
    const bool staysNull = field.nullable || m_layer.settings.setDefaultsToNullForNotNullFieldsInTemplates;
    return staysNull ? Variant::Null() : BasicDefault(field.type);
  }

  // `given` and, for the other fields, the defaults of the subtype or without one their own.
  HRESULT MakePrototype(std::span<const NamedValue> given, const Subtype* subtype, IPropertySet** prototype) const {
    ComPtr<IPropertySet> values;
    RETURN_IF_FAILED(CreatePropertySet(values.Out()));
    for (const NamedValue& item : given) RETURN_IF_FAILED(values->SetProperty(item.name, item.value));
    for (const PropertyInfo& field : m_layer.fields.propertyInfos) {
      if (FindValue(m_layer.fields, values, field.name)) continue;
      RETURN_IF_FAILED(values->SetProperty(field.name, DefaultOf(field, subtype)));
    }
    return FixPrototypeProps(m_layer.fields, values, prototype);
  }

  // Here and below a null type stands for the layer itself.
  HRESULT AddTemplate(const EditTemplate& from, DataObjectType* type) const {
    TemplateInfo made{.name = from.name,
                      .description = from.description,
                      .defaultTool = TranslateTemplateTool(m_layer, from),
                      .thumbnail = from.thumbnail};
    RETURN_IF_FAILED(SetPrototype(made, {ObjectState::Feature, from.values}, m_layer.fields.propertyInfos));
    (type ? type->templates : m_layer.types.templates).push_back(std::move(made));
    return S_OK;
  }

  HRESULT AddDefaultTemplate(const String& name, std::span<const NamedValue> given, const Subtype* subtype,
                             DataObjectType* type) const {
    const char* method = type ? "GraphicFeatureLayer::AddDefaultTemplateForUVROrTableWithSubtype"
                              : "GraphicFeatureLayer::AddDefaultTemplateForSimpleRendererOrTable";
    String target = "Layer: " + m_layer.name;
    if (type) {
      target = Format("Type with ID: %s (and UVRValue: %s) in %s", type->typeId.AsText(), ClassText(given), target);
      LogStep(method, "Adding a new Template to %s.", target);
    }
    EditTemplate made{.name = name};
    RETURN_IF_FAILED(MakePrototype(given, subtype, made.values.Out()));
    RETURN_IF_FAILED(AddTemplate(made, type));
    LogStep(method, "Added Template: %s to %s.", name, target);
    return S_OK;
  }

  // Null when its values name no type.
  DataObjectType* TypeOf(IPropertySet* prototype) {
    const PropertyInfo* field = FindPropertyInfo(m_layer, m_layer.types.typeIdPropName);
    const Variant* value = field ? prototype->Find(field->name) : nullptr;
    Variant typeId;
    if (!value || Failed(FitValue(*value, field->type, &typeId))) return nullptr;
    return FindType(m_layer, typeId);
  }

  // Where the values come from that a template of the map lacks, and which of its own are kept from clients.
  void LogCompletion(const EditTemplate& ofMap, const Variant* code) const {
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

  HRESULT ClearBasicDefaults(IPropertySet* prototype) const {
    for (const PropertyInfo& field : m_layer.fields.propertyInfos) {
      const Variant* value = prototype->Find(field.name);
      if (field.nullable || !value || field.name == m_layer.types.typeIdPropName) continue;
      if (IsBasicDefault(field, *value)) RETURN_IF_FAILED(prototype->SetProperty(field.name, Variant::Null()));
    }
    return S_OK;
  }

  HRESULT AddExistingTemplate(EditTemplate ofMap) {
    const ComPtr<IPropertySet> given = ofMap.values;
    const Variant* code = FindValue(m_layer.fields, given, m_layer.fields.subtypeFieldName);
    const Subtype* subtype = SubtypeOf(code);
    LogCompletion(ofMap, code);
    RETURN_IF_FAILED(
        MakePrototype(given ? given->Items() : std::span<const NamedValue>(), subtype, ofMap.values.Out()));
    DataObjectType* type = KeepsLayerTemplates() ? nullptr : TypeOf(ofMap.values);
    if (!type && !KeepsLayerTemplates()) {
      LogStep(kOfMap, "Template: %s of Layer: %s did not match with any Type, hence being ignored.", ofMap.name,
              m_layer.name);
      return S_OK;
    }
    if (m_layer.settings.setDefaultsToNullForNotNullFieldsInTemplates)
      RETURN_IF_FAILED(ClearBasicDefaults(ofMap.values));
    RETURN_IF_FAILED(AddTemplate(ofMap, type));
    LogPlacement(ofMap.name, type);
    return S_OK;
  }

  void LogPlacement(const String& name, const DataObjectType* type) const {
    const String id = type ? type->typeId.AsText() : "";
    const String within = type ? Format("Type with ID: %s and Name: %s in ", id, type->name) : "";
    LogStep("GraphicFeatureLayer::AddExistingTemplate", "Added Template: %s to %sLayer: %s.", name, within,
            m_layer.name);
    LogStep(kOfMap, type ? "Template: %1 in Layer: %2 added to Type ID: %3." : "Template: %1 added to Layer: %2.", name,
            m_layer.name, id);
  }

  // What a class of the renderer says of the published fields.
  HRESULT ValuesOfClass(const Renderer& renderer, const String& uniqueValue, std::vector<NamedValue>* values) const {
    const std::vector<String> parts = SplitUniqueValue(renderer, uniqueValue);
    if (parts.size() != renderer.fields.size()) {
      return Refuse(E_FAIL, Format("The renderer's value '%s' has not one part for each field.", uniqueValue));
    }
    for (size_t i = 0; i < parts.size(); ++i) {
      const PropertyInfo* field = FindPropertyInfo(m_layer, renderer.fields[i]);
      if (!field) continue;
      RETURN_IF_FAILED(ParseUniqueValue(parts[i], field->type, &values->emplace_back(NamedValue{field->name}).value));
    }
    return S_OK;
  }

  // A field that prototypes do not show contradicts nothing.
  bool Reproduces(const TemplateInfo& candidate, std::span<const NamedValue> values) const {
    return std::ranges::all_of(values, [&](const NamedValue& wanted) {
      const Variant* own = candidate.prototype->properties->Find(wanted.name);
      Variant fitted;
      if (!own) return true;
      if (Failed(FitValue(*own, FindPropertyInfo(m_layer, wanted.name)->type, &fitted))) return false;
      return fitted.IsText() && wanted.value.IsText() ? EqualNoCase(fitted.Text(), wanted.value.Text())
                                                      : fitted == wanted.value;
    });
  }

  HRESULT EnsureTemplateOfClass(const Renderer& renderer, const String& uniqueValue) {
    Variant typeId;
    // Such a class was told of when the types were made.
    if (Failed(GetTypeIdOfUniqueValue(m_layer, uniqueValue, &typeId))) return S_OK;
    DataObjectType* type = FindType(m_layer, typeId);
    if (!type) return S_OK;
    std::vector<NamedValue> values;
    RETURN_IF_FAILED(ValuesOfClass(renderer, uniqueValue, &values));
    if (std::ranges::any_of(type->templates, [&](const TemplateInfo& own) { return Reproduces(own, values); })) {
      return S_OK;
    }
    const bool bySubtype = m_layer.types.typesFromSubtypeField;
    return AddDefaultTemplate(bySubtype && renderer.fields.size() == 1 ? type->name : uniqueValue, values,
                              bySubtype ? SubtypeOf(&typeId) : nullptr, type);
  }

  GraphicFeatureLayer& m_layer;
  TableInfoPtr m_info;
};

HRESULT SynthesizeFeatureLayer(const GraphicFeatureLayer& layer, IMapLayer** featureLayer) {
  ComPtr<IUnknown> copy;
  RETURN_IF_FAILED(CloneOrShare(layer.source.mapLayer, copy.Out()));
  const auto drawn = query<IFeatureLayer>(copy);
  if (!drawn) return E_POINTER;
  std::vector<EditTemplate> templates;
  RETURN_IF_FAILED(layer.source.mapLayer->GetTemplates(&templates));
  std::erase_if(templates, [](const EditTemplate& of) { return !of.values; });
  for (EditTemplate& of : templates) {
    const ComPtr<IPropertySet> given = of.values;
    RETURN_IF_FAILED(FixPrototypeProps(layer.fields, given, of.values.Out()));
  }
  RETURN_IF_FAILED(drawn->PutTemplates(std::move(templates)));
  return query<IMapLayer>(copy).CopyTo(featureLayer);
}

}  // namespace

HRESULT AddLayerTableTemplate(GraphicFeatureLayer& layer) {
  if (!layer.types.typesAndTemplatesNeeded) return S_OK;
  constexpr struct {
    HRESULT (TemplateMaker::*run)();
    const char *done, *failed;
  } kSteps[] = {
      {&TemplateMaker::AddLayerExtensionTemplates, "Added Templates available in the Extension of Layer: %s.",
       "Error in Adding Templates from Layer Extensions for Layer: %s."},
      {&TemplateMaker::EnsureATemplateInEachType, "Completed EnsureATemplateInEachType for Layer: %s.",
       "Error in EnsureATemplateInEachType for Layer: %s."},
  };
  TemplateMaker maker(layer);
  for (const auto& step : kSteps) {
    const HRESULT result = (maker.*step.run)();
    LogStep(kMethod, Failed(result) ? step.failed : step.done, layer.name);
    if (Failed(result) && !layer.settings.isUsedForPackaging) return result;
  }
  return S_OK;
}

HRESULT GetFeatureLayer(GraphicFeatureLayer& layer, IMapLayer** featureLayer) {
  constexpr char kGetter[] = "GraphicFeatureLayer::get_FeatureLayer";
  if (layer.source.featureLayer) {
    LogTrace(kGetter, "GraphicFeatureLayer: %s has a FeatureLayer.", layer.name);
  } else if (const HRESULT made = SynthesizeFeatureLayer(layer, layer.source.featureLayer.Out()); Failed(made)) {
    LogStep(kGetter, "Error while synthesizing FeatureLayer for %s.", layer.name);
    return made;
  } else {
    LogTrace(kGetter, "FeatureLayer for %s was synthesized successfully.", layer.name);
  }
  return layer.source.featureLayer.CopyTo(featureLayer);
}

}  // namespace orvane
