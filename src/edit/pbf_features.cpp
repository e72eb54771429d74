/*
 * Turns the features of one PBF layer edit into data objects. The constructor settles once which
 * layer fields the edit carries and under what name, and ReadAttributes goes through that list for
 * each feature. Read then adds the shape, which needs the layer header. Reading changes only the
 * row, not the reader.
 */
#include "edit/pbf_features.h"

#include <algorithm>

#include "geodatabase/features.pb.h"
#include "layer/graphic_feature_layer.h"
#include "module/log.h"

namespace orvane {
namespace {

constexpr char kGetDataObjectFromPBFFeature[] = "GraphicOrvane::GetDataObjectFromPBFFeature";

void TraceDecoding(const kelvoPBuffer::LayerHeader& header, ISpatialReference* reference) {
  if (!header.has_spatial_reference()) {
    LogMessage(kLogStep, kGetDataObjectFromPBFFeature, LogCode::Trace,
               "Missing input SpatialReference in PBF applyEdits request. Hence, using layer SpatialReference to parse "
               "geometry.");
  }
  // The texts below are costly to build, so they are made only when everything is logged.
  if (!WillLog(kLogEverything)) return;
  if (header.has_transform()) {
    LogTrace(kGetDataObjectFromPBFFeature, "Transform object used for decoding PBF geometry: %s",
             header.transform().Utf8DebugString());
  } else {
    LogTrace(kGetDataObjectFromPBFFeature, "Spatial Reference used for decoding PBF geometry: %s",
             reference ? Format("[fCode: %d, name: %s]", reference->Code(), reference->Name()) : "");
  }
}

}  // namespace

PbfFeatureReader::PbfFeatureReader(const GraphicFeatureLayer& layer, const kelvoPBuffer::LayerEdit& edit,
                                   const kelvoPBuffer::LayerHeader* header, ISpatialReference* otherwise,
                                   const FieldMap* fieldMap)
    : m_layer(layer), m_edit(edit), m_header(header), m_otherwise(otherwise) {
  for (const PropertyInfo& field : layer.fields.propertyInfos) {
    if (fieldMap && !fieldMap->contains(field.name)) continue;
    // With a map from "NAME" to "Title", an edit that carries "title" fills NAME, since case is
    // ignored. A layer field that the edit lacks gets no entry, so its property is never set.
    const String& source = fieldMap ? fieldMap->at(field.name) : field.name;
    const auto carried = [&](const String& name) { return EqualNoCase(name, source); };
    // `source` is only a view into the map or the layer's field, which is why both must outlive
    // the reader.
    if (std::any_of(edit.fields().begin(), edit.fields().end(), carried)) m_attributes.push_back({&field, source});
  }
}

void PbfFeatureReader::ReadAttributes(const kelvoPBuffer::KelvoTypes_Feature& feature, DataObject* row) const {
  row->state = m_layer.IsTable() ? ObjectState::DataObject : ObjectState::Feature;
  if (!row->properties) ThrowIfFailed(CreatePropertySet(row->properties.Out()));
  row->properties->RemoveAll();
  for (const auto& [field, source] : m_attributes) {
    const std::optional<Variant> value = DecodeValue(m_edit, feature, source, field->type);
    // One value that cannot be decoded fails the whole feature.
    if (!value) Fail(E_FIELD_VALUE, Format("A value does not fit the field %s.", field->name));
    ThrowIfFailed(row->properties->SetProperty(field->name, *value));
  }
}

void PbfFeatureReader::Read(const kelvoPBuffer::KelvoTypes_Feature& feature, DataObject* row) const {
  ReadAttributes(feature, row);
  // Comes before the early return, so a row used again does not keep the shape of the feature
  // before.
  row->geometry.Reset();
  if (!row->IsFeature() || (!feature.has_geometry() && !feature.has_compact_shape())) return;
  if (!m_header) {
    constexpr char kText[] = "Missing layer header information for parsing feature geometry in PBF applyEdits request.";
    LogMessage(kLogFailure, kGetDataObjectFromPBFFeature, LogCode::Trace, kText);
    Fail(E_FAIL, kText);
  }
  Shape shape;
  // The failure is held until the trace is written, so that the log shows what the decoding used.
  // The reference may still be null then.
  const HRESULT decoded = Guarded([&] { DecodeShape(m_header, feature, m_otherwise, &shape); });
  TraceDecoding(*m_header, shape.reference);
  ThrowIfFailed(decoded);
  row->geometry = MakeGeometry(std::move(shape));
}

}  // namespace orvane
