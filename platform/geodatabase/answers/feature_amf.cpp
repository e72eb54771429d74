/*
 * Writes the parts of a feature answer as AMF objects. Shapes and spatial references are first
 * spelled as JSON and then parsed into a variant, so that they share the spelling of the JSON
 * answers.
 */
#include "geodatabase/feature_writers.h"
#include "json/amf_writer.h"
#include "json/document.h"
#include "json/vocabulary.h"

namespace kelvo {

namespace {

void WriteAsObject(AMFWriter& writer, std::string_view json) {
  // A bare null is passed as a null variant and never reaches the parser.
  writer.WriteVariant(json == "null" ? Variant::Null() : Variant(ParseJSON(json)));
}

}  // namespace

// The member values must follow in the order of the names given here.
void FeatureAMF::StartFeature() {
  m_writer.StartObject("com.kelvo.opx.tasks.Feature", {c_attributes, c_geometry}, false, &m_featureClass);
}

void FeatureAMF::StartField() {
  m_writer.StartObject("com.kelvo.opx.tasks.Field", {c_name, c_alias, c_type, c_length}, false, &m_fieldClass);
}

void FeatureAMF::WriteSpatialReference(ISpatialReference* reference) {
  String json;
  AppendReference(reference, false, &json);
  WriteAsObject(m_writer, json);
}

void FeatureAMF::WriteGeometry(const Shape* shape, ShapeEncoder& asJSON) {
  String json;
  if (shape) asJSON.Append(*shape, &json);
  WriteAsObject(m_writer, shape ? json : "null");
}

void FeatureAMF::WriteZMFlags(bool hasZ, bool hasM) {
  // A missing flag stands for false.
  for (const auto& [name, has] : {std::pair(c_hasZ, hasZ), std::pair(c_hasM, hasM)}) {
    if (!has) continue;
    m_writer.WriteMemberName(name);
    m_writer.WriteBoolean(true);
  }
}

}  // namespace kelvo
