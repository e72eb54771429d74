#include "geodatabase/feature_writers.h"
#include "json/amf_writer.h"
#include "json/document.h"
#include "json/vocabulary.h"

namespace kelvo {

namespace {

void StartObject(AMFWriter& writer, std::string_view className, std::initializer_list<const char*> members,
                 int32_t* classIndex) {
  if (*classIndex >= 0) return writer.ReferTypedObject(*classIndex);
  writer.StartTypedObject(className, static_cast<int32_t>(members.size()), false, classIndex);
  for (const char* member : members) writer.WriteMemberName(member);
  writer.EndTraits();
}

HRESULT WriteAsObject(AMFWriter& writer, std::string_view json) {
  ComPtr<IJSONObject> object;
  if (json != "null") RETURN_IF_FAILED(ParseJSON(json, object.Out()));
  writer.WriteVariant(object ? Variant(object) : Variant::Null());
  return S_OK;
}

}  // namespace

void FeatureAMF::StartFeature() {
  StartObject(m_writer, "com.kelvo.opx.tasks.Feature", {gAttributesName, gGeometryName}, &m_featureClass);
}

void FeatureAMF::StartField() {
  StartObject(m_writer, "com.kelvo.opx.tasks.Field", {gFieldName, gFieldAlias, gFieldType, gFieldLength},
              &m_fieldClass);
}

HRESULT FeatureAMF::WriteSpatialReference(ISpatialReference* reference) {
  String json;
  AppendReference(reference, false, &json);
  return WriteAsObject(m_writer, json);
}

HRESULT FeatureAMF::WriteGeometry(const Shape* shape) {
  String json;
  if (shape) AppendShape(*shape, false, &json);
  return WriteAsObject(m_writer, shape ? json : "null");
}

void FeatureAMF::WriteZMFlags(bool hasZ, bool hasM) {
  for (const auto& [name, has] : {std::pair(gHasZ, hasZ), std::pair(gHasM, hasM)}) {
    if (!has) continue;
    m_writer.WriteMemberName(name);
    m_writer.WriteBoolean(true);
  }
}

}  // namespace kelvo
