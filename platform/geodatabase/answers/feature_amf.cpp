#include "geodatabase/feature_writers.h"
#include "json/amf_writer.h"
#include "json/document.h"
#include "json/vocabulary.h"

namespace kelvo {

namespace {

HRESULT WriteAsObject(AMFWriter& writer, std::string_view json) {
  ComPtr<IJSONObject> object;
  if (json != "null") RETURN_IF_FAILED(ParseJSON(json, object.Out()));
  writer.WriteVariant(object ? Variant(object) : Variant::Null());
  return S_OK;
}

}  // namespace

void FeatureAMF::StartFeature() {
  m_writer.StartObject("com.kelvo.opx.tasks.Feature", {c_attributes, c_geometry}, false, &m_featureClass);
}

void FeatureAMF::StartField() {
  m_writer.StartObject("com.kelvo.opx.tasks.Field", {c_name, c_alias, c_type, c_length}, false, &m_fieldClass);
}

HRESULT FeatureAMF::WriteSpatialReference(ISpatialReference* reference) {
  String json;
  AppendReference(reference, false, &json);
  return WriteAsObject(m_writer, json);
}

HRESULT FeatureAMF::WriteGeometry(const Shape* shape, ShapeEncoder& asJSON) {
  String json;
  if (shape) RETURN_IF_FAILED(asJSON.Append(*shape, &json));
  return WriteAsObject(m_writer, shape ? json : "null");
}

void FeatureAMF::WriteZMFlags(bool hasZ, bool hasM) {
  for (const auto& [name, has] : {std::pair(c_hasZ, hasZ), std::pair(c_hasM, hasM)}) {
    if (!has) continue;
    m_writer.WriteMemberName(name);
    m_writer.WriteBoolean(true);
  }
}

}  // namespace kelvo
