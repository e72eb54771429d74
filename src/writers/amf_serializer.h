#pragma once

#include <optional>

#include "geodatabase/feature_writers.h"
#include "json/amf_writer.h"
#include "map/query_parameters.h"
#include "module/data_object.h"

// Data objects as the AMF that SOAP and COM callers may ask for.
namespace orvane {

class GraphicFeatureLayer;

// Each answer is one value; the caller finishes the writer. Shapes follow the options as in JSON.
// Writer and layer must outlive it.
class AMFSerializerZRN {
 public:
  AMFSerializerZRN(AMFWriter& writer, const GraphicFeatureLayer& layer, const ShapeParameters& shapes);

  void WriteFeatureSet(const DataObjects& set);
  // The layer is the related one. E_ID_TOO_LARGE for a group whose id does not fit 32 bits.
  void WriteRelatedRecordSet(const DataObjects& set);
  void WriteRelatedRecordSet(const DataObjectGroups& groups);

 private:
  void WriteHeader(const DataObjectArray& objects, ISpatialReference* reference);
  void WriteFields(const DataObjectArray& objects);
  void WriteFeatures(const DataObjectArray& objects);
  void WriteFeature(const DataObject& object, ShapeEncoder& shapes);
  void StartRelatedRecordSet();
  void WriteRelatedRecordGroup(std::optional<int64_t> objectId, const DataObjectArray& records);
  void EndSet(const DataObjectArray& objects, bool exceeded);

  AMFWriter& m_writer;
  const GraphicFeatureLayer& m_layer;
  ShapeOutput m_shapeOutput;
  FeatureAMF m_pieces;
  // Where each class is defined; -1 until its first object.
  int32_t m_featureSetClass = -1, m_recordSetClass = -1, m_groupClass = -1, m_attributesClass = -1;
};

}  // namespace orvane
