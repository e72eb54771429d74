#pragma once

#include <optional>

#include "geodatabase/feature_writers.h"
#include "json/amf_writer.h"
#include "module/data_object.h"

namespace orvane {

class GraphicFeatureLayer;

// Each answer is one value. The caller writes the message header before it and finishes the writer.
class AMFSerializerZRN {
 public:
  explicit AMFSerializerZRN(AMFWriter& writer) : m_writer(writer), m_pieces(writer) {}

  HRESULT WriteFeatureSet(const GraphicFeatureLayer& layer, const DataObjects& set, bool exceeded);
  // The layer is the related one. E_ID_TOO_LARGE for a group whose id does not fit 32 bits.
  HRESULT WriteRelatedRecordSet(const GraphicFeatureLayer& layer, const DataObjects& set, bool exceeded);
  HRESULT WriteRelatedRecordSet(const GraphicFeatureLayer& layer, const DataObjectGroups& groups, bool exceeded);

 private:
  HRESULT WriteHeader(const GraphicFeatureLayer& layer, const DataObjectArray& objects, ISpatialReference* reference);
  void WriteFields(const GraphicFeatureLayer& layer, const DataObjectArray& objects);
  HRESULT WriteFeatures(const DataObjectArray& objects);
  HRESULT WriteFeature(const DataObject& object);
  void StartRelatedRecordSet();
  HRESULT WriteRelatedRecordGroup(std::optional<int64_t> objectId, const DataObjectArray& records);
  void EndSet(const DataObjectArray& objects, bool exceeded);

  AMFWriter& m_writer;
  FeatureAMF m_pieces;
  // Where each class is defined; -1 until its first object.
  int32_t m_featureSetClass = -1, m_recordSetClass = -1, m_groupClass = -1, m_attributesClass = -1;
};

}  // namespace orvane
