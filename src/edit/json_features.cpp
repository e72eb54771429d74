/*
 * Turns features in JSON into data objects for one layer or table. OpenJSONSource looks through
 * the list for a spatial reference, rewinds it and hands it to a JSONSource, which then pulls one
 * feature per call and lets its JSONFeatureReader fill the row. The reader sets the state and
 * properties first and the geometry after them, and remembers the field lookups of the feature
 * before. What it throws passes through EditAnswers, which can ask for the feature's place in the
 * list.
 */
#include "edit/json_features.h"

#include "edit/edit_answers.h"
#include "geometry/encoding.h"
#include "geometry/parameters.h"
#include "json/vocabulary.h"
#include "layer/graphic_feature_layer.h"
#include "request/refusals.h"

namespace orvane {
namespace {

constexpr char kGetDataObjectFromJSONFeature[] = "GraphicOrvane::GetDataObjectFromJSONFeature";

void ConvertIso(IsoParts parts, Variant& value) {
  if (!value.IsText()) return;
  Date date = 0;
  int16_t offset = 0;
  if (!ParseIso(value.Text(), parts, &date, &offset)) return;
  // The two forms without an offset become a plain date, so `offset` is used only below.
  if (parts != IsoParts::withOffset) {
    value = Variant::FromDate(date);
    return;
  }
  ComPtr<ITimestampOffset> stamp;
  ThrowIfFailed(CreateTimestampOffset(date, offset, stamp.Out()));
  value = stamp;
}

void ConvertBase64(Variant& value) {
  // Text that does not decode gives nullopt and the variant keeps its text.
  std::optional<String> bytes = value.IsText() ? DecodeBase64(value.Text()) : std::nullopt;
  if (bytes) value = Variant::FromBytes(*std::move(bytes));
}

// What is not in the form that its type travels in stays as it is: the layer refuses it for that row alone.
void Convert(IJSONObject* attributes, std::string_view key, const Field& field, Variant& value) {
  switch (field.type) {
    case FieldType::Date:
      if (value.IsText()) return;  // "20240105" is no number of milliseconds.
      // The date is asked of the object by key, not taken from `value`; where none comes back,
      // `value` stays as it was.
      if (const std::optional<Date> date = attributes->GetDate(key)) value = Variant::FromDate(*date);
      return;
    case FieldType::DateOnly:
      return ConvertIso(IsoParts::dateOnly, value);
    case FieldType::TimeOnly:
      return ConvertIso(IsoParts::timeOnly, value);
    case FieldType::TimestampOffset:
      return ConvertIso(IsoParts::withOffset, value);
    case FieldType::Blob:
      return ConvertBase64(value);
    default:
      return;
  }
}

class JSONSource final : public EditSource {
 public:
  JSONSource(const GraphicFeatureLayer& layer, std::unique_ptr<FeatureList> features, const EditAnswers& answers)
      : m_reader(layer), m_features(std::move(features)), m_answers(answers) {}

  bool Next(DataObject* row) override {
    if (!ReadNext(&JSONFeatureReader::Read, row)) return false;
    // The comparison only feeds a log message, so it is skipped when steps are not logged. The row
    // is delivered either way.
    if (WillLog(kLogStep) && NamesAnotherReference(*row)) {
      LogStep("GraphicOrvane::GetDataObjects", "More than one Spatial References detected in features.");
    }
    return true;
  }
  bool NextKeys(DataObject* row) override { return ReadNext(&JSONFeatureReader::ReadAttributes, row); }
  void Rewind() override {
    m_features->Rewind();
    // The count restarts with the list, so a second pass reports the same places as the first.
    m_place = 0;
  }

 private:
  bool NamesAnotherReference(const DataObject& row) const {
    // A shape without a reference of its own counts as agreeing, as does a row without geometry.
    ISpatialReference* const own = row.geometry ? row.geometry->Get().reference.Get() : nullptr;
    return own && !SameReference(own, spatialReference);
  }

  // Next and NextKeys differ only in the reader method passed here. The place goes up before the
  // read, so the first feature is 1 and one that throws is reported under its own place, not that
  // of the one before.
  bool ReadNext(decltype(&JSONFeatureReader::Read) read, DataObject* row) {
    ++m_place;
    const auto readFeature = [&] {
      const ComPtr<IJSONObject> feature = m_features->Next();
      if (feature) (m_reader.*read)(feature, row);
      return feature != nullptr;
    };
    return m_answers.Answering(readFeature, [&] { return PlaceText(m_place); });
  }

  JSONFeatureReader m_reader;
  std::unique_ptr<FeatureList> m_features;
  const EditAnswers& m_answers;
  int m_place = 0;
};

// One that cannot be read is refused later, with the id of its feature.
ComPtr<ISpatialReference> FindFirstReference(FeatureList& features) {
  ComPtr<ISpatialReference> reference;
  while (!reference) {
    const ComPtr<IJSONObject> feature = features.Next();
    if (!feature) break;
    ComPtr<IJSONObject> geometry;
    if (feature->Get(c_geometry, &geometry)) {
      try {
        reference = ReadReference(geometry->GetVariant(c_spatialReference));
      } catch (const HResultError&) {
        // `reference` is still null here, so the search goes on with the next feature.
        continue;
      }
    }
  }
  // Needed however the loop ended: the source that takes the list over must start at its first
  // feature.
  features.Rewind();
  return reference;
}

}  // namespace

constinit const ParameterName kFeatureNames[] = {{c_attributes}, {c_geometry, kShapeNames}, {kAnyName}};

// Remembers lookups by position: if one feature has "A", "B" and the next has them too, the second
// costs two string comparisons; if it starts with "B", slot 0 is looked up anew. Positions must
// rise by one from 0 within a feature, since at most one slot is added per call.
const Field* JSONFeatureReader::FieldAt(size_t position, const String& key) {
  if (position == m_attributes.size()) m_attributes.emplace_back();
  Attribute& attribute = m_attributes[position];
  if (attribute.key != key) {
    const PropertyInfos& fields = m_layer.fields.propertyInfos;
    // A negative result of Find turns into a huge number here, so the one comparison below also
    // covers it.
    const auto index = static_cast<size_t>(m_layer.fields.published.Find(key));
    attribute = {key, index < fields.size() ? &fields[index] : nullptr};
  }
  return attribute.field;
}

void JSONFeatureReader::ReadAttributes(IJSONObject* feature, DataObject* row) {
  CheckNames(feature, kFeatureNames);
  row->state = m_layer.IsTable() ? ObjectState::DataObject : ObjectState::Feature;
  ComPtr<IJSONObject> attributes;
  if (!feature->Get(c_attributes, &attributes)) {
    // `row` is used again, so the values of the feature before must not stay in it.
    row->properties.Reset();
    // Each would be stored as an empty row.
    const JSONKind kind = feature->Kind(c_attributes);
    // Relies on `absent` and `null` coming first in JSONKind: what lies above is a value such as a
    // number or an array.
    if (kind > JSONKind::null) {
      Fail(LogAndRefuse(E_INVALIDARG, kGetDataObjectFromJSONFeature,
                        R"(The "attributes" element value is not a JSON object.)"));
    }
    // {} and a feature with only "geometry" pass without properties. {"OBJECTID": 5} has neither
    // expected member and a count of 1, so it is refused, as is a feature whose values are in
    // "properties".
    const bool isBare = kind == JSONKind::absent && feature->Kind(c_geometry) == JSONKind::absent;
    if (feature->Kind(c_properties) <= JSONKind::null && (!isBare || feature->Count() == 0)) return;
    Fail(LogAndRefuse(E_INVALIDARG, kGetDataObjectFromJSONFeature, R"(A feature has its values in "attributes".)"));
  }
  if (!row->properties) ThrowIfFailed(CreatePropertySet(row->properties.Out()));
  row->properties->RemoveAll();
  // `i` also counts names that are no field, which keeps the slots of FieldAt in step with the
  // members.
  for (size_t i = 0; auto& [key, node] : attributes->Members()) {
    const Field* field = FieldAt(i++, key);
    if (!field) continue;
    Variant value = node.Value();
    Convert(attributes, key, *field, value);
    ThrowIfFailed(row->properties->SetProperty(field->name, value));
  }
}

void JSONFeatureReader::Read(IJSONObject* feature, DataObject* row) {
  // Must come first: it sets the state that IsFeature looks at and the ids that ReadGeometry puts
  // in its error text.
  ReadAttributes(feature, row);
  row->geometry.Reset();
  if (row->IsFeature()) ReadGeometry(feature, row);
}

void JSONFeatureReader::ReadGeometry(IJSONObject* feature, DataObject* row) const {
  ComPtr<IJSONObject> geometry;
  if (!feature->Get(c_geometry, &geometry)) {
    if (feature->Kind(c_geometry) == JSONKind::absent) return;
    Fail(LogAndRefuse(E_INVALIDARG, kGetDataObjectFromJSONFeature,
                      R"(The "geometry" element value is not a JSON object.)"));
  }
  // The failure is held back as a result so that it can be reported with the id of the row.
  const HRESULT result =
      GuardedOut(&row->geometry, [&] { return MakeGeometry(ReadShape(geometry, m_layer.geometry.geometryType)); });
  if (Succeeded(result)) return;
  // Taken before a new refusal is made, since the reason goes into the detail of that one.
  const std::optional<ErrorInfo> reason = TakeErrorInfo();
  const auto fail = [&](std::string_view text) {
    FailWithDetail(Refuse(result, text), reason ? reason->description : "");
  };
  const LayerFields& fields = m_layer.fields;
  // An id that is missing or no integer becomes -1, and the global id names the row instead.
  const int64_t id = Property<Variant>(row->properties, fields.oidPropName).value_or(nullptr).AsInteger().value_or(-1);
  if (id != -1) fail(Message(Msg::InvalidGeometryOfObjectId, id));
  const String globalId = Property<String>(row->properties, fields.globalIdPropName).value_or("");
  fail(Message(Msg::InvalidGeometryOfGlobalId, globalId));
}

std::unique_ptr<EditSource> OpenJSONSource(const GraphicFeatureLayer& layer, std::unique_ptr<FeatureList> features,
                                           const EditAnswers& answers, ISpatialReference* inSR) {
  if (!features) return nullptr;
  ComPtr<ISpatialReference> reference;
  // Has to run before the list is moved into the source. A table has no shapes, so it is spared
  // the extra pass.
  if (!layer.IsTable()) reference = FindFirstReference(*features);
  if (!reference) reference = inSR;
  auto source = std::make_unique<JSONSource>(layer, std::move(features), answers);
  source->spatialReference = reference;
  return source;
}

}  // namespace orvane
